// The descriptor functions: every field by its number, with the kinds of descriptor that let the
// application read or write it.
#include <algorithm>

#include "odbc/base/numbers.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using Kind = BaseDescriptor::Kind;

// One bit for each kind, so that a table row can hold a set of kinds in an int and isAccessible
// can test it with one AND.
constexpr int bitOf(Kind kind) { return 1 << static_cast<int>(kind); }
constexpr int kA = bitOf(Kind::kApplication), kR = bitOf(Kind::kResult),
              kP = bitOf(Kind::kParameters);
constexpr int kAll = kA | kR | kP;

// The three numbers pick the integer type that getDescField stores, and kString sends the answer
// through the output string. readField must return the matching alternative of FieldValue, because
// std::get throws on the wrong one.
enum Width { kString = 0, kShort = 2, kInt = 4, kWide = 8 };

// A row that gives no writers is read-only, and one that leaves inHeader false is not tied to
// record 0.
struct Field {
  SQLSMALLINT id;
  Width width;
  int readers;
  int writers = 0;
  bool inHeader = false;
};

// A new row also needs a case in readField, or its answer is a plain 0, and one in writeField if
// it has writers. The sets of kinds guard the static casts in both, so widening a set means
// checking the cast behind that field.
constexpr Field kFields[] = {
    {SQL_DESC_ALLOC_TYPE, kShort, kAll},  // of the header, but read with any record number
    {SQL_DESC_ARRAY_SIZE, kWide, kA, kA, true},
    {SQL_DESC_ARRAY_STATUS_PTR, kWide, kAll, kAll, true},
    {SQL_DESC_BIND_OFFSET_PTR, kWide, kA, kA, true},
    {SQL_DESC_BIND_TYPE, kInt, kA, kA, true},
    {SQL_DESC_COUNT, kShort, kAll, kA | kP, true},
    {SQL_DESC_ROWS_PROCESSED_PTR, kWide, kR | kP, kR | kP, true},
    {SQL_DESC_AUTO_UNIQUE_VALUE, kInt, kR},
    {SQL_DESC_BASE_COLUMN_NAME, kString, kR},
    {SQL_DESC_BASE_TABLE_NAME, kString, kR},
    {SQL_DESC_CASE_SENSITIVE, kInt, kR | kP},
    {SQL_DESC_CATALOG_NAME, kString, kR},
    {SQL_DESC_CONCISE_TYPE, kShort, kAll, kA | kP},
    {SQL_DESC_DATA_PTR, kWide, kA, kA | kP},
    {SQL_DESC_DATETIME_INTERVAL_CODE, kShort, kAll, kA | kP},
    {SQL_DESC_DATETIME_INTERVAL_PRECISION, kInt, kAll, kA | kP},
    {SQL_DESC_DISPLAY_SIZE, kWide, kR},
    {SQL_DESC_FIXED_PREC_SCALE, kShort, kR | kP},
    {SQL_DESC_INDICATOR_PTR, kWide, kA, kA | kP},
    {SQL_DESC_LABEL, kString, kR},
    {SQL_DESC_LENGTH, kWide, kAll, kA | kP},
    {SQL_DESC_LITERAL_PREFIX, kString, kR},
    {SQL_DESC_LITERAL_SUFFIX, kString, kR},
    {SQL_DESC_LOCAL_TYPE_NAME, kString, kR | kP},
    {SQL_DESC_MAXIMUM_SCALE, kShort, kR},
    {SQL_DESC_MINIMUM_SCALE, kShort, kR},
    {SQL_DESC_NAME, kString, kAll, kP},
    {SQL_DESC_NULLABLE, kShort, kAll, kA | kP},
    {SQL_DESC_NUM_PREC_RADIX, kInt, kAll},
    {SQL_DESC_OCTET_LENGTH, kWide, kAll, kA | kP},
    {SQL_DESC_OCTET_LENGTH_PTR, kWide, kA, kA},
    {SQL_DESC_PARAMETER_TYPE, kShort, kP, kP},
    {SQL_DESC_PRECISION, kShort, kAll, kA | kP},
    {SQL_DESC_ROWVER, kShort, kR | kP},
    {SQL_DESC_SCALE, kShort, kAll, kA | kP},
    {SQL_DESC_SCHEMA_NAME, kString, kR},
    {SQL_DESC_SEARCHABLE, kShort, kR},
    {SQL_DESC_TABLE_NAME, kString, kR},
    {SQL_DESC_TYPE, kShort, kAll, kA | kP},
    {SQL_DESC_TYPE_NAME, kString, kR | kP},
    {SQL_DESC_UNNAMED, kShort, kR | kP, kP},
    {SQL_DESC_UNSIGNED, kShort, kR | kP},
    {SQL_DESC_UPDATABLE, kShort, kR},
    {SQL_DESC_ROW_IDENTIFYING, kShort, kR},
};

const Field* findField(SQLSMALLINT id) {
  const Field* field = std::ranges::find(kFields, id, &Field::id);
  return field == std::end(kFields) ? nullptr : field;
}

// The caller passes &Field::readers or &Field::writers as kinds, so one check serves both
// directions. The kind is judged before the number: SQL_DESC_DATA_PTR on a result gives HY091
// whatever the number, while SQL_DESC_COUNT, which a result has, gives 07009 with record 1.
bool isAccessible(const Field* field, int Field::*kinds, Kind kind, int number) {
  if (!field || !(field->*kinds & bitOf(kind))) return postFailure(SqlState::kHY091);
  return !field->inHeader || number == 0 || postFailure(SqlState::k07009);
}

// Records store the concise type, and the verbose one is worked out here. SQL_TYPE_TIMESTAMP gives
// SQL_DATETIME, while SQL_INTEGER is the same in both forms.
SQLSMALLINT verboseType(SQLSMALLINT type) {
  return isDateTimeType(type) ? SQL_DATETIME : isIntervalType(type) ? SQL_INTERVAL : type;
}

// Takes a concise type, or a verbose one that the record's code makes concise.
void assignType(BaseRecord& record, SQLSMALLINT type) {
  const int code = record.intervalCode;
  if (type == SQL_DATETIME) {
    record.type = code == SQL_CODE_DATE   ? SQL_TYPE_DATE
                  : code == SQL_CODE_TIME ? SQL_TYPE_TIME
                                          : SQL_TYPE_TIMESTAMP;
  } else if (type == SQL_INTERVAL) {
    // The concise interval types are numbered in the order of their codes, from 101 for code 1.
    // SQL_CODE_DAY_TO_MINUTE is 9, so it gives 101 + 9 - 1 = 109. A code that leads outside the
    // interval types falls back on SQL_INTERVAL_YEAR.
    const int concise = SQL_INTERVAL_YEAR + code - SQL_CODE_YEAR;
    record.type = isIntervalType(concise) ? concise : SQL_INTERVAL_YEAR;
  } else if (isDateTimeType(type) || isIntervalType(type)) {
    // A concise type fixes the code too, so it goes through setType and not a bare assignment:
    // after SQL_TYPE_TIMESTAMP the code reads as 3.
    record.setType(type);
  } else {
    record.type = type;
  }
}

// The length read can differ from the one stored. Types shown as text answer with their display
// size, so a VARCHAR(20) column gives 20 and a TIMESTAMP one 26. Binary types and a record of type
// 0 give the stored length, and numbers such as BIGINT give 0.
SQLLEN lengthAsRead(const BaseRecord& record) {
  if (record.type == 0 || isBinaryType(record.type)) return record.length;
  const bool shownAsText = isCharacterType(record.type) || isDateTimeType(record.type) ||
                           isIntervalType(record.type) || record.type == SQL_GUID ||
                           record.type == SQL_BIT;
  return shownAsText ? record.displaySize() : 0;
}

// Lends an empty description to a record that has no typeInfo, so callers need no null test. It is
// static because a reference to it is returned.
const BaseTypeInfo& typeInfoOf(const BaseIXDRecord& record) {
  static const BaseTypeInfo kNone;
  return record.typeInfo ? *record.typeInfo : kNone;
}

SQLLEN numberOf(const void* pointer) { return reinterpret_cast<SQLLEN>(pointer); }

}  // namespace

// The table of fields has made sure of the kind, so the casts below are safe.
FieldValue BaseDescriptor::readField(int number, SQLSMALLINT field) const {
  const BaseRecord& record = *records_[number];
  // The casts sit in lambdas so that each runs only in a case whose table row admits the kind.
  // Done up front, some would be wrong for the descriptor at hand.
  const auto header = [&]() -> auto& { return static_cast<const BaseAXD&>(*this); };
  const auto binding = [&] { return static_cast<const BaseAXDRecord&>(record).binding; };
  const auto described = [&]() -> auto& { return static_cast<const BaseIXDRecord&>(record); };
  const auto column = [&]() -> auto& { return static_cast<const BaseIRDRecord&>(record); };
  const auto parameter = [&]() -> auto& { return static_cast<const BaseIPDRecord&>(record); };
  const bool ofParameter = kind == Kind::kParameters;
  switch (field) {
    case SQL_DESC_ALLOC_TYPE: return statement ? SQL_DESC_ALLOC_AUTO : SQL_DESC_ALLOC_USER;
    case SQL_DESC_ARRAY_SIZE: return static_cast<SQLLEN>(header().arraySize);
    case SQL_DESC_ARRAY_STATUS_PTR: return numberOf(arrayStatus);
    case SQL_DESC_BIND_OFFSET_PTR: return numberOf(header().bindOffset);
    case SQL_DESC_BIND_TYPE: return static_cast<SQLLEN>(header().bindType);
    case SQL_DESC_COUNT: return visibleCount();
    case SQL_DESC_ROWS_PROCESSED_PTR:
      return numberOf(static_cast<const BaseIXD&>(*this).rowsProcessed);

    case SQL_DESC_CONCISE_TYPE: return record.type;
    case SQL_DESC_TYPE: return verboseType(record.type);
    case SQL_DESC_DATETIME_INTERVAL_CODE: return record.intervalCode;
    case SQL_DESC_DATETIME_INTERVAL_PRECISION: return record.intervalPrecision;
    case SQL_DESC_LENGTH: return lengthAsRead(record);
    case SQL_DESC_OCTET_LENGTH: return record.octetLength;
    case SQL_DESC_DISPLAY_SIZE: return record.displaySize();
    case SQL_DESC_NULLABLE: return record.nullable;
    case SQL_DESC_NUM_PREC_RADIX: return record.numPrecRadix();
    case SQL_DESC_PRECISION: return ofParameter ? parameter().parameterPrecision : record.precision;
    case SQL_DESC_SCALE: return ofParameter ? parameter().parameterScale : record.scale;
    case SQL_DESC_NAME:
      // A column's name is sought in three steps: its own, then that of the base column, then, if
      // the connection uses the workaround, a made-up one, "C2" for column 2. Other kinds answer
      // with what is stored, even if it is empty.
      if (kind != Kind::kResult || !record.name.empty()) return record.name;
      if (column().baseColumnName.empty() && connection.uses(Workaround::kNameUnnamedColumns)) {
        return u'C' + kvFormatNumberW(number);
      }
      return column().baseColumnName;

    case SQL_DESC_DATA_PTR: return numberOf(binding().data);
    case SQL_DESC_INDICATOR_PTR: return numberOf(binding().indicator);
    case SQL_DESC_OCTET_LENGTH_PTR: return numberOf(binding().octetLength);
    case SQL_DESC_PARAMETER_TYPE: return parameter().parameterType;

    case SQL_DESC_AUTO_UNIQUE_VALUE: return described().autoUnique;
    case SQL_DESC_CASE_SENSITIVE: return described().caseSensitive;
    case SQL_DESC_FIXED_PREC_SCALE: return described().fixedPrecisionScale;
    case SQL_DESC_ROWVER: return described().rowVersion;
    case SQL_DESC_UNNAMED:
      // A parameter has a flag for this, while a column goes by its effective name. A name made up
      // by the workaround does not count, so such a column still reads as unnamed.
      return ofParameter ? !described().named : column().effectiveName().empty();
    case SQL_DESC_UNSIGNED:
      // Types without a numeric radix count as unsigned, so a VARCHAR column answers 1 and a
      // DECIMAL one 0.
      return described().isUnsigned || record.numPrecRadix() == 0 || record.type == SQL_BIT;
    case SQL_DESC_LITERAL_PREFIX: return typeInfoOf(described()).literalPrefix.value_or(u"");
    case SQL_DESC_LITERAL_SUFFIX: return typeInfoOf(described()).literalSuffix.value_or(u"");
    case SQL_DESC_MAXIMUM_SCALE: return typeInfoOf(described()).maximumScale;
    case SQL_DESC_MINIMUM_SCALE: return typeInfoOf(described()).minimumScale;
    case SQL_DESC_LOCAL_TYPE_NAME:
      if (const MessageId id = typeInfoOf(described()).localNameMessage)
        return connection.messageText(id);
      [[fallthrough]];
    case SQL_DESC_TYPE_NAME: return typeInfoOf(described()).typeName;

    case SQL_DESC_BASE_COLUMN_NAME: return statement->baseColumnName(number);
    case SQL_DESC_BASE_TABLE_NAME:
    case SQL_DESC_TABLE_NAME: return column().tableName;
    case SQL_DESC_CATALOG_NAME: return column().catalogName;
    case SQL_DESC_SCHEMA_NAME: return column().schemaName;
    case SQL_DESC_LABEL: return column().label.empty() ? record.name : column().label;
    case SQL_DESC_SEARCHABLE: return column().searchable;
    case SQL_DESC_UPDATABLE: return column().updatable;
    case SQL_DESC_ROW_IDENTIFYING: return column().rowIdentifying;
  }
  return 0;
}

// Header fields are finished in the first switch, and record fields go on to the second. The casts
// rely on the kind having been checked. setDescRec comes here without isAccessible, but with two
// fields that both writable kinds accept.
bool BaseDescriptor::writeField(SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                SQLINTEGER length) {
  // Depending on the field, the argument is a real pointer or a number in its place. wide keeps
  // the full value, small the low 16 bits for the fields of type SQLSMALLINT.
  const SQLLEN wide = numberOf(value);
  const auto small = static_cast<SQLSMALLINT>(wide);
  const auto header = [&]() -> auto& { return static_cast<BaseAXD&>(*this); };
  switch (field) {
    case SQL_DESC_ARRAY_SIZE:
      if (std::exchange(header().isGivenUp, false)) header().forgetArray();
      header().arraySize = wide;
      return true;
    case SQL_DESC_ARRAY_STATUS_PTR: arrayStatus = static_cast<SQLUSMALLINT*>(value); return true;
    case SQL_DESC_BIND_OFFSET_PTR:
      header().isGivenUp = false;
      header().bindOffset = static_cast<SQLLEN*>(value);
      return true;
    case SQL_DESC_BIND_TYPE: header().bindType = wide; return true;
    case SQL_DESC_ROWS_PROCESSED_PTR:
      static_cast<BaseIXD&>(*this).rowsProcessed = static_cast<SQLULEN*>(value);
      return true;
    case SQL_DESC_COUNT:
      if (small < 0) return postFailure(SqlState::kHY024);
      setHighestRecord(small);
      return true;
  }

  // mayWrite has made this record by now. The two fields that can be written on a result skip
  // mayWrite, but both belong to the header and have returned above.
  BaseRecord& record = *records_[number];
  // An IRD's records cannot be written, so exactly one of these two is not null.
  auto* application = dynamic_cast<BaseAXDRecord*>(&record);
  auto* parameter = dynamic_cast<BaseIPDRecord*>(&record);
  ++version;
  if (parameter) parameter->validated = false;
  switch (field) {
    case SQL_DESC_TYPE:
    case SQL_DESC_CONCISE_TYPE:
      assignType(record, small);
      // A new character type resets the length to 1, so an application has to write the type first
      // and the length after it.
      if (isCharacterType(small) && !isLongType(small)) {
        record.length = 1;
        record.precision = 0;
      }
      break;
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      record.intervalCode = small;
      // Going back to the verbose type and assigning it again makes the concise type follow the
      // new code: 101 with code 9 becomes SQL_INTERVAL and then 109. Types that are neither
      // datetime nor interval come out unchanged.
      assignType(record, verboseType(record.type));
      break;
    case SQL_DESC_DATETIME_INTERVAL_PRECISION: record.intervalPrecision = wide; break;
    case SQL_DESC_LENGTH: record.length = wide; break;
    case SQL_DESC_OCTET_LENGTH: record.octetLength = wide; break;
    case SQL_DESC_NULLABLE: record.nullable = small; break;
    case SQL_DESC_PRECISION:
      record.precision = small;
      if (parameter) parameter->parameterPrecision = small;
      if (application) application->ownPrecision = true;
      break;
    case SQL_DESC_SCALE:
      record.scale = small;
      if (parameter) parameter->parameterScale = small;
      if (application) application->ownPrecision = true;
      break;
    case SQL_DESC_DATA_PTR:
      // An IPD has no data pointer. Setting it is ODBC's way to ask for a check of the record.
      if (parameter) return record.type != 0 || postFailure(SqlState::kHY021);
      application->binding.data = static_cast<char*>(value);
      break;
    case SQL_DESC_INDICATOR_PTR:
      // The table lets an IPD take this field, but nothing is stored for it. The next field is
      // open to application descriptors alone, so it needs no null test.
      if (application) application->binding.indicator = static_cast<SQLLEN*>(value);
      break;
    case SQL_DESC_OCTET_LENGTH_PTR:
      application->binding.octetLength = static_cast<SQLLEN*>(value);
      break;
    case SQL_DESC_PARAMETER_TYPE:
      parameter->parameterType = parameter->boundParameterType = small;
      break;
    case SQL_DESC_UNNAMED: parameter->named = small == SQL_NAMED; break;
    case SQL_DESC_NAME:
      if (!value) return postFailure(SqlState::k07009);
      // The length counts bytes and the name 16-bit units, so 10 bytes make 5 units. Both checks
      // come before the assignment, so a failure leaves the old name in place.
      if (length < 0 && length != SQL_NTS) return postFailure(SqlState::kHY090);
      record.name = BaseInStringW(value, length == SQL_NTS ? SQL_NTS : length / 2);
      break;
  }
  return true;
}

template <typename Body>
ReturnCode BaseDescriptor::call(SQLUSMALLINT function, Body body) {
  const HandleLock held = lock();
  return diagnostics.serve(function, body);
}

int BaseDescriptor::visibleCount() const {
  return kind == Kind::kResult ? statement->visibleColumnCount() : count();
}

// Has to succeed before a result's records or visibleCount are used, as the columns may not have
// been described yet. Descriptors of other kinds pass at once.
bool BaseDescriptor::describeIfResult() {
  if (kind != Kind::kResult) return true;
  if (statement->statementKind == StatementKind::kNone) return postFailure(SqlState::kHY007);
  if (statement->asyncPending) return postFailure(SqlState::kHY010);
  return statement->runToEnd([&] { return statement->describeOnDemand(); });
}

// Describes first, so that the count is known. Record 0 passes, and with two columns 2 is found
// and 3 gives kNoData.
ReturnCode BaseDescriptor::findRecord(SQLSMALLINT number) {
  if (!describeIfResult()) return ReturnCode::kError;
  if (number < 0) return postError(SqlState::k07009);
  return number > visibleCount() ? ReturnCode::kNoData : ReturnCode::kSuccess;
}

// Where findRecord answers no data for a number above the count, this makes the records up to it,
// so that writeField can index them.
bool BaseDescriptor::mayWrite(SQLSMALLINT number) {
  if (number < 0) return postFailure(SqlState::k07009);
  if (kind == Kind::kResult) return postFailure(SqlState::kHY016);
  ensureRecords(number);
  return true;
}

ReturnCode BaseDescriptor::getDescField(SQLSMALLINT number, SQLSMALLINT id, BaseOutString output) {
  return call(SQL_API_SQLGETDESCFIELD, [&]() -> ReturnCode {
    if (const ReturnCode found = findRecord(number); found != ReturnCode::kSuccess) return found;
    char* const value = output.buffer;
    const Field* field = findField(id);
    // For a result, an id outside the table is not yet an error: the statement's hook may know it,
    // and gets the buffer both as text and as a number. For other kinds the null field leads to
    // HY091 in isAccessible.
    if (!field && kind == Kind::kResult) {
      const bool known =
          statement->columnAttributeHook(number, id, output, reinterpret_cast<SQLLEN*>(value));
      return successIf(known);
    }
    if (!isAccessible(field, &Field::readers, kind, number)) return ReturnCode::kError;
    FieldValue answer = readField(number, id);
    if (kind == Kind::kResult) {
      const auto& column = static_cast<const BaseIRDRecord&>(*records_[number]);
      if (const auto bytes = column.narrowSize(id, output, connection.encodings.appMaxCharBytes))
        answer = *bytes;
    }
    // The application's variable is as wide as the field. Storing a whole SQLLEN for a kShort
    // field would overwrite the bytes after it.
    switch (field->width) {
      case kShort: storeValue<SQLSMALLINT>(value, std::get<SQLLEN>(answer)); break;
      case kInt: storeValue<SQLINTEGER>(value, std::get<SQLLEN>(answer)); break;
      case kWide: storeValue(value, std::get<SQLLEN>(answer)); break;
      case kString: output.copyTextBytes(std::get<std::u16string>(answer));
    }
    return ReturnCode::kSuccess;
  });
}

ReturnCode BaseDescriptor::setDescField(SQLSMALLINT number, SQLSMALLINT id, SQLPOINTER value,
                                        SQLINTEGER length) {
  return call(SQL_API_SQLSETDESCFIELD, [&] {
    const Field* field = findField(id);
    // mayWrite refuses a result outright, so the fields that a result allows go around it, and
    // isAccessible still checks their record number. For the rest mayWrite must come first, as it
    // makes the record that writeField uses.
    const bool openOnResult = field && (field->writers & kR);
    return (openOnResult || mayWrite(number)) &&
           isAccessible(field, &Field::writers, kind, number) &&
           writeField(number, id, value, length);
  });
}

ReturnCode BaseDescriptor::getDescRec(SQLSMALLINT number, BaseOutString name, SQLSMALLINT* type,
                                      SQLSMALLINT* subtype, SQLLEN* length, SQLSMALLINT* precision,
                                      SQLSMALLINT* scale, SQLSMALLINT* nullable) {
  return call(SQL_API_SQLGETDESCREC, [&]() -> ReturnCode {
    if (const ReturnCode found = findRecord(number); found != ReturnCode::kSuccess) return found;
    const BaseRecord& record = *records_[number];
    const auto* column = dynamic_cast<const BaseIRDRecord*>(&record);
    name.copyText(column ? column->effectiveName() : record.name);
    storeValue(type, verboseType(record.type));
    storeValue(subtype, record.intervalCode);
    storeValue<SQLLEN>(length, isLengthFieldType(record.type) ? record.octetLength : 0);
    // These two go through readField because an IPD record answers with its parameter precision
    // and scale, not with the record's own.
    storeValue<SQLSMALLINT>(precision, std::get<SQLLEN>(readField(number, SQL_DESC_PRECISION)));
    storeValue<SQLSMALLINT>(scale, std::get<SQLLEN>(readField(number, SQL_DESC_SCALE)));
    storeValue(nullable, record.nullable);
    return ReturnCode::kSuccess;
  });
}

ReturnCode BaseDescriptor::setDescRec(SQLSMALLINT number, SQLSMALLINT type, SQLSMALLINT subtype,
                                      SQLLEN length, SQLSMALLINT precision, SQLSMALLINT scale,
                                      const BoundValue& binding) {
  return call(SQL_API_SQLSETDESCREC, [&] {
    if (!mayWrite(number)) return false;
    if (number == 0 && withoutBookmark) return postFailure(SqlState::k07009);
    BaseRecord& record = *records_[number];
    // The code goes in before the type, as assignType needs it to turn SQL_DATETIME or
    // SQL_INTERVAL into a concise type.
    record.intervalCode = subtype;
    assignType(record, type);
    record.octetLength = length;
    if (auto* application = dynamic_cast<BaseAXDRecord*>(&record)) {
      application->binding = binding;
    } else if (isLengthFieldType(record.type)) {
      record.length = length;  // the only size that this function can give a parameter
    }
    // writeField also raises version, clears the validated mark of an IPD record and sets
    // ownPrecision on an application one, which covers the direct assignments above as well.
    return writeField(number, SQL_DESC_PRECISION, attributePointer(precision), 0) &&
           writeField(number, SQL_DESC_SCALE, attributePointer(scale), 0);
  });
}

// A result can be the source but not the target. It is described before its columns are counted,
// and a descriptor copied onto itself stays as it is.
ReturnCode BaseDescriptor::copyDesc(BaseDescriptor& source) {
  return call(SQL_API_SQLCOPYDESC, [&] {
    if (kind == Kind::kResult) return postFailure(SqlState::kHY016);
    if (&source == this) return true;
    if (!source.describeIfResult()) return false;
    setHighestRecord(source.visibleCount());
    for (int i = 0; i <= count(); ++i) records_[i]->copyFrom(*source.records_[i]);
    arrayStatus = source.arrayStatus;
    // Two application descriptors also share the array size and binding layout, and two
    // implementation descriptors the pointer to the rows processed. A mixed pair gets just the
    // records and the status pointer.
    if (kind == Kind::kApplication && source.kind == kind) {
      auto& target = static_cast<BaseAXD&>(*this);
      const auto& from = static_cast<const BaseAXD&>(source);
      target.arraySize = from.arraySize;
      target.bindOffset = from.bindOffset;
      target.bindType = from.bindType;
    } else if (kind != Kind::kApplication && source.kind != Kind::kApplication) {
      static_cast<BaseIXD&>(*this).rowsProcessed = static_cast<BaseIXD&>(source).rowsProcessed;
    }
    return true;
  });
}

// Descriptors that belong to a statement are refused. Passing that test is also what lets the cast
// below take the rest for application descriptors.
ReturnCode BaseDescriptor::freeHandle() {
  if (statement) return ReturnCode::kError;
  return guarded([this] {
    connection.dropDescriptor(static_cast<BaseAXD&>(*this));
    return true;
  });
}

}  // namespace odbc
