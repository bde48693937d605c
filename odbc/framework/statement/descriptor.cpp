// Records: their types and sizes, how they are copied, and how descriptors grow.
#include "odbc/framework/statement/descriptor.h"

#include <algorithm>

#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

constexpr SQLLEN kUndescribedLength = -11;
// The leading field of an interval has two digits unless the application says otherwise, as ODBC
// lays down.
constexpr SQLLEN kDefaultLeadingPrecision = 2;

}  // namespace

SQLLEN intervalTailSize(SQLSMALLINT type, SQLSMALLINT scale) {
  // By interval code: how many fields follow the leading one, each a separator and two digits.
  constexpr int kFurtherFields[] = {0, 0, 0, 0, 0, 0, 0, 1, 1, 2, 3, 1, 2, 1};
  // For SQL_INTERVAL_DAY_TO_SECOND with scale 6 this is 3 * 3 + 7 = 16, the length of "
  // hh:mm:ss.ffffff". The decimal point is only counted when digits follow it.
  return 3 * kFurtherFields[baseIntervalCode(type)] +
         (hasSeconds(type) && scale > 0 ? scale + 1 : 0);
}

bool hasSeconds(SQLSMALLINT type) {
  return type == SQL_TYPE_TIME || type == SQL_TYPE_TIMESTAMP || type == SQL_INTERVAL_SECOND ||
         type == SQL_INTERVAL_DAY_TO_SECOND || type == SQL_INTERVAL_HOUR_TO_SECOND ||
         type == SQL_INTERVAL_MINUTE_TO_SECOND;
}

void BaseRecord::copyFrom(const BaseRecord& source) {
  // Copies the common fields alone; the overrides add what their kind of record has besides.
  static_cast<RecordFields&>(*this) = source;
  // A parameter's `precision` and `scale` may have been completed by validation, so the copy takes
  // what the application reads back.
  if (const auto* parameter = dynamic_cast<const BaseIPDRecord*>(&source)) {
    precision = parameter->parameterPrecision;
    scale = parameter->parameterScale;
  } else if (dynamic_cast<const BaseIRDRecord*>(&source)) {
    scale = source.decimalDigits();
  }
}

void BaseRecord::setType(SQLSMALLINT conciseType) {
  type = conciseType;
  // SQL_TYPE_TIMESTAMP, for example, gives 93 - 91 + 1 = 3, which is SQL_CODE_TIMESTAMP.
  intervalCode =
      isDateTimeType(type) ? type - SQL_TYPE_DATE + SQL_CODE_DATE : baseIntervalCode(type);
}

SQLULEN BaseRecord::size() const { return isLengthFieldType(type) ? length : precision; }

SQLSMALLINT BaseRecord::decimalDigits() const {
  return type == SQL_TYPE_TIMESTAMP && scale < 0 ? 0 : scale;
}

std::optional<SQLLEN> BaseIRDRecord::narrowSize(SQLSMALLINT field, const BaseOutString& output,
                                                int bytesOfCharacter) const {
  const bool isSize = field == SQL_DESC_DISPLAY_SIZE || field == SQL_DESC_OCTET_LENGTH ||
                      field == SQL_COLUMN_LENGTH;
  if (!isSize || kvIsUtf16(output.codePage) || !isCharacterType(type)) return std::nullopt;
  // The length is cut before it is multiplied, so the product stays within INT32_MAX: at 4 bytes a
  // character, a length of 2147483647 gives 536870911 * 4 = 2147483644.
  const SQLULEN most = std::min<SQLULEN>(length, INT32_MAX / bytesOfCharacter) * bytesOfCharacter;
  return output.codePage == kCodePageUtf8 ? std::min(most, mostBytes.value_or(most)) : most;
}

// The characters of the longest text of a value: "-2147483648" for an INTEGER, "yyyy-mm-dd
// hh:mm:ss" and its fraction for a timestamp.
SQLLEN BaseRecord::displaySize() const {
  constexpr SQLULEN kLargestDoubled = 1 << 30;
  // Application records have no traits and count as signed.
  const auto* traits = dynamic_cast<const TypeTraits*>(this);
  const int sign = !traits || !traits->isUnsigned;
  const int fraction = scale > 0 ? scale + 1 : 0;
  if (isCharacterType(type) || type == SQL_GUID) return length;
  // Each byte is shown as two hexadecimal digits. From 2^30 bytes on, the doubled length would
  // pass INT32_MAX.
  if (isBinaryType(type)) return length < kLargestDoubled ? 2 * length : INT32_MAX;
  if (isIntervalType(type)) return intervalPrecision + intervalTailSize(type, scale);
  switch (type) {
    case SQL_BIT: return 1;
    case SQL_TINYINT: return 3 + sign;
    case SQL_SMALLINT: return 5 + sign;
    case SQL_INTEGER: return 10 + sign;
    // Either 19 digits and a sign, or the 20 digits of an unsigned value.
    case SQL_BIGINT: return 20;
    case SQL_NUMERIC:
    case SQL_DECIMAL:
      // A positive scale adds the decimal point, a negative one the zeros that follow the digits.
      // Signed, precision 5 and scale 2 give 7, as in "-123.45"; precision 3 and scale -2 give 6,
      // as in "-12300".
      return precision + (sign && !(traits && traits->noSignPosition)) + (scale > 0 ? 1 : -scale);
    case SQL_REAL: return 13;
    case SQL_FLOAT:
    case SQL_DOUBLE: return 22;
    case SQL_TYPE_DATE: return 10;
    case SQL_TYPE_TIME: return 8 + fraction;
    case SQL_TYPE_TIMESTAMP: return 19 + fraction;
    default: return 0;
  }
}

int BaseRecord::numPrecRadix() const {
  // The precision of approximate types counts bits, not decimal digits.
  if (isApproximateType(type)) return 2;
  return isIntegerType(type) || isDecimalType(type) || type == SQL_BIT ? 10 : 0;
}

SQLLEN BoundValue::lengthOrIndicator() const {
  // The indicator comes first, so NULL wins over whatever the length variable holds. Any other
  // value in the indicator is passed over.
  if (indicator && loadValue<SQLLEN>(indicator) == SQL_NULL_DATA) return SQL_NULL_DATA;
  return octetLength ? loadValue<SQLLEN>(octetLength) : SQL_NTS;
}

BaseAXDRecord::BaseAXDRecord() {
  type = SQL_C_DEFAULT;
  intervalPrecision = kDefaultLeadingPrecision;
}

void BaseAXDRecord::copyFrom(const BaseRecord& source) {
  BaseRecord::copyFrom(source);
  const auto* application = dynamic_cast<const BaseAXDRecord*>(&source);
  // Precision and scale that come from another kind of record count as set on purpose.
  ownPrecision = !application || application->ownPrecision;
  if (application) {
    binding = application->binding;
  } else {
    // Such a source has no addresses to give. Data and indicator stay bound, but without a length
    // variable a value that isn't NULL now reads as SQL_NTS.
    binding.octetLength = nullptr;
  }
}

SQLLEN BaseAXDRecord::elementSize(SQLSMALLINT cType) const {
  // A size of 0 marks the C types whose values vary in length; for these the buffer's length
  // counts.
  const SQLLEN fixed = baseCTypeSize(cType);
  return fixed ? fixed : octetLength;
}

void BaseAXDRecord::bind(SQLSMALLINT cType, SQLPOINTER data, SQLLEN bufferLength,
                         SQLLEN* lengthOrIndicator) {
  setType(cType);
  // Must be stored first, because `elementSize` falls back on it. With a `bufferLength` of 20,
  // SQL_C_CHAR keeps 20 and SQL_C_LONG gets 4.
  octetLength = bufferLength;
  octetLength = elementSize(cType);
  binding = {static_cast<char*>(data), lengthOrIndicator, lengthOrIndicator};
  ownPrecision = false;
}

void BaseIXDRecord::copyFrom(const BaseRecord& source) {
  BaseRecord::copyFrom(source);
  const auto* traits = dynamic_cast<const TypeTraits*>(&source);
  // A source without traits resets them, so that nothing of the former type remains.
  static_cast<TypeTraits&>(*this) = traits ? *traits : TypeTraits();
  collected.clear();
}

SqlTypeDescription BaseIXDRecord::description() const {
  return {type, size(), scale, isUnsigned, encoding};
}

// The field is unsigned, so until a column is described its length reads as a huge number, and as
// -11 again once converted to SQLLEN.
BaseIRDRecord::BaseIRDRecord() { length = kUndescribedLength; }

SQLSMALLINT BaseIRDRecord::exactCType() const {
  // Text can hold an interval of whatever kind.
  if (isIntervalType(type)) return SQL_C_CHAR;
  return type == SQL_BIGINT && isUnsigned ? SQL_C_UBIGINT : baseDefaultCType(type, false);
}

void BaseIPDRecord::copyFrom(const BaseRecord& source) {
  BaseIXDRecord::copyFrom(source);
  // The base copy has already put the declared values into `precision` and `scale`, so both pairs
  // start out equal and validation has to run again.
  parameterPrecision = precision;
  parameterScale = scale;
  const auto* parameter = dynamic_cast<const BaseIPDRecord*>(&source);
  parameterType = boundParameterType = parameter ? parameter->parameterType : SQL_PARAM_INPUT;
  validated = false;
}

namespace {

const BaseAXDRecord& applicationRecordOf(const BaseIPDRecord& record) {
  static const BaseAXDRecord kUnbound;
  const BaseAXD& apd = *record.statement->apd;
  return record.parameterNumber <= apd.count() ? apd.record(record.parameterNumber) : kUnbound;
}

}  // namespace

SQLSMALLINT BaseIPDRecord::valueCType() const {
  return statement->resolveCType(applicationRecordOf(*this).type, type);
}

// The addresses are worked out anew on each call, so a changed bind offset takes effect at once.
BoundValue BaseIPDRecord::value(SQLULEN row) const {
  return statement->apd->locate(applicationRecordOf(*this).binding, valueBufferLength(), row);
}

SQLLEN BaseIPDRecord::valueBufferLength() const {
  return applicationRecordOf(*this).elementSize(valueCType());
}

// The row doesn't matter, as there is one value for all of them. The addresses point into this
// record and hold only until `bytes` changes; callers must not write through them.
BoundValue BaseCofCRecord::value(SQLULEN) const {
  return {const_cast<char*>(bytes.data()), const_cast<SQLLEN*>(&valueLength), nullptr};
}

BaseDescriptor::BaseDescriptor(BaseConnection& connection, BaseStatement* statement, Kind kind)
    : connection(connection), statement(statement), kind(kind), diagnostics(&connection) {}

// A descriptor of a statement is guarded by that statement's lock. One that the application
// allocated uses the connection's shared mutex, and where there is none the returned lock holds
// nothing.
HandleLock BaseDescriptor::lock() {
  if (statement) return statement->lock();
  std::recursive_mutex* shared = connection.sharedLock();
  return shared ? HandleLock(*shared) : HandleLock();
}

// `number` must not be negative, since record 0 has to stay. Deleting records ends all references
// to them.
void BaseDescriptor::setHighestRecord(int number) {
  ++version;
  if (number < count()) records_.resize(number + 1);
  ensureRecords(number);
}

void BaseDescriptor::ensureRecords(int number) {
  // `count` is -1 while there are no records, so the first one made is record 0. Existing records
  // keep their addresses when the vector grows. Unlike `setHighestRecord`, this leaves `version`
  // alone.
  while (count() < number) {
    std::unique_ptr<BaseRecord> record = newRecord(count() + 1);
    // Parameter records find their application record through these two members, so they are set
    // before anything can use the record.
    if (auto* parameter = dynamic_cast<BaseIPDRecord*>(record.get())) {
      parameter->statement = statement;
      parameter->parameterNumber = count() + 1;
    }
    records_.push_back(std::move(record));
  }
}

BaseAXD::BaseAXD(BaseConnection& connection, BaseStatement* statement)
    : BaseDescriptor(connection, statement, Kind::kApplication) {
  // Works in a constructor because the class is final and overrides `newRecord` itself.
  ensureRecords(0);
}

// Makes no records, not even record 0: `newRecord` is still pure at this point, and a derived
// class's override can't be reached until its own construction. `ensureRecords` has to be called
// later.
BaseIXD::BaseIXD(BaseStatement& statement, Kind kind)
    : BaseDescriptor(statement.connection, &statement, kind) {}

std::unique_ptr<BaseRecord> BaseAXD::newRecord(int) { return std::make_unique<BaseAXDRecord>(); }
std::unique_ptr<BaseRecord> BaseIRD::newRecord(int) { return std::make_unique<BaseIRDRecord>(); }
std::unique_ptr<BaseRecord> BaseIPD::newRecord(int) { return std::make_unique<BaseIPDRecord>(); }
std::unique_ptr<BaseRecord> BaseCofC::newRecord(int) { return std::make_unique<BaseCofCRecord>(); }

}  // namespace odbc
