// Parameters. A value is converted into its parameter's arrays, from which the client writes the
// request; a parameter array fills all rows of them and goes in one request. Only long input values
// take another way: they are sent ahead, in pieces.
#include <algorithm>
#include <cmath>

#include "odbc/base/numbers.h"
#include "odbc/client/statement.h"
#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/transcoding.h"
#include "svclayer/runtime/conversions.h"

namespace odbc::client {
namespace {

constexpr int32_t kUnknownRowCount = -2;
constexpr SQLULEN kAssumedTextSize = 999;
// What a number, a date or an interval may need as text.
constexpr size_t kLongestWrittenValue = 256;

VariableKind kindOf(SQLSMALLINT parameterType) {
  return parameterType == SQL_PARAM_OUTPUT         ? VariableKind::Output
         : parameterType == SQL_PARAM_INPUT_OUTPUT ? VariableKind::InputOutput
                                                   : VariableKind::Input;
}

PieceMode modeOf(ValuePiece piece) {
  switch (piece) {
    case ValuePiece::kFirst: return PieceMode::First;
    case ValuePiece::kNext: return PieceMode::Next;
    case ValuePiece::kEnd: return PieceMode::Last;
    default: return PieceMode::Whole;
  }
}

// Programs for statistics send one for a missing number.
bool isNaN(SQLSMALLINT cType, const void* value) {
  if (!value) return false;
  return cType == SQL_C_DOUBLE ? std::isnan(loadValue<double>(value))
                               : cType == SQL_C_FLOAT && std::isnan(loadValue<float>(value));
}

// Whether any text for a marker of the type `column` may as well be read as `declared`.
bool keepsTextsOf(SQLSMALLINT declared, SQLSMALLINT column) {
  if (baseDescribedType(declared) == baseDescribedType(column)) return true;
  if (isDateTimeType(declared)) return declared == SQL_TYPE_TIMESTAMP && isDateTimeType(column);
  return column == SQL_BIT ||
         (isDecimalType(declared) && (isDecimalType(column) || isIntegerType(column)));
}

template <class Char>
int placesIn(std::basic_string_view<Char> text) {
  const size_t point = text.find('.');
  if (point == text.npos) return 0;
  const auto isDigit = [](Char c) { return c >= '0' && c <= '9'; };
  return std::ranges::find_if_not(text.substr(point + 1), isDigit) - text.begin() - point - 1;
}

// How many places a decimal was written with, which a text that is made of it shows: EUR 2.50.
int writtenPlaces(SQLSMALLINT cType, const void* value, SQLLEN length) {
  if (cType == SQL_C_CHAR) {
    const auto* const text = static_cast<const char*>(value);
    return placesIn(length == SQL_NTS ? std::string_view(text) : std::string_view(text, length));
  }
  if (cType != SQL_C_WCHAR) return 0;
  const auto* const text = static_cast<const char16_t*>(value);
  return placesIn(length == SQL_NTS ? std::u16string_view(text)
                                    : std::u16string_view(text, length / sizeof(char16_t)));
}

}  // namespace

// ---- Bindings ----

// Makes room for `rows` values of `valueSize` bytes each, and keeps those that are stored. The size
// of an element doubles as the values need it, since a declared size is often far above theirs.
void CorvantisStatement::Binding::reserve(size_t rows, size_t valueSize) {
  if (rows <= lengths.size() && valueSize <= elementSize) return;
  rows = std::max(rows, lengths.size());
  const size_t size = valueSize <= elementSize
                          ? elementSize
                          : std::max(valueSize, std::min(2 * elementSize, longestValue));
  std::vector<char> larger(std::max<size_t>(rows * size, 1));
  for (size_t row = 0; row < lengths.size(); ++row)
    std::copy_n(data.data() + row * elementSize, lengths[row], larger.data() + row * size);
  data = std::move(larger);
  elementSize = size;
  lengths.resize(rows);
  indicators.resize(rows, kNullIndicator);
  hasMoved = true;
}

// Nothing unless the service has described the markers of the application's own text.
const CCDescription* CorvantisStatement::describedMarker(SQLUSMALLINT parameter) {
  if (!owner_.server.describesParameters() || prepared_ != Prepared::kOwnText) return nullptr;
  const std::lock_guard held(session_.requestLock);
  const CCDescription* description = nullptr;
  CQGetDescribe(cursor_, DescribeKind::Parameters, parameter, &description, nullptr);
  return description;
}

// Some programs declare a text as another type than its marker has: Tcl's tclodbc takes that of the
// marker before it. The text is then sent as what its marker is, so that 007 on its way to a column
// of texts doesn't become 7. Nothing if the declaration will do, or no column describes the marker.
std::optional<BaseIXDRecord> CorvantisStatement::markerOfText(SQLUSMALLINT parameter,
                                                              const BaseIPDRecord& declared) {
  const bool findsRowOfCursor = parameter + hasReturnValue > parameterCount;
  if (findsRowOfCursor || declared.parameterType != SQL_PARAM_INPUT ||
      terminatorSize(declared.valueCType()) == 0 || isCharacterType(declared.type) ||
      isBinaryType(declared.type))
    return std::nullopt;
  const CCDescription* const described = describedMarker(parameter);
  if (!described || described->integer(DescribeId::ColumnFlags) & svclayer::protocol::kFreeMarker)
    return std::nullopt;
  const SQLSMALLINT type = baseDescribedType(described->integer(DescribeId::Type));
  if (isBinaryType(type) || keepsTextsOf(declared.type, type)) return std::nullopt;
  // A DOUBLE would lose digits of a key, which SQLite's NUMERIC keeps.
  if (isApproximateType(type) && isDecimalType(declared.type)) return std::nullopt;
  BaseIXDRecord marker;
  // Whoever declares a DOUBLE may have a fraction for an INTEGER, which the data source cuts off.
  const bool goesAsText = isCharacterType(type) || (isApproximateType(declared.type) &&
                                                    (isIntegerType(type) || isDecimalType(type)));
  marker.setType(goesAsText ? SQL_VARCHAR : type);
  marker.scale = described->integer(DescribeId::Scale);
  marker.isUnsigned = owner_.isUnsignedType(type);
  marker.encoding = kCodePageUtf8;
  return marker;
}

// A marker that takes any value is described as a text. Some programs, as pyodbc with its
// fast_executemany, then declare numbers, booleans and pictures as texts, too. They are sent as
// what they are. So is a time for any text: with nine places it would be another than the one that
// the service makes of a time.
std::optional<BaseIXDRecord> CorvantisStatement::typeForAnyValue(SQLUSMALLINT parameter,
                                                                 const BaseIPDRecord& declared) {
  const SQLSMALLINT cType = declared.valueCType();
  const bool isFraction = cType == SQL_C_DOUBLE || cType == SQL_C_FLOAT || cType == SQL_C_NUMERIC;
  const bool isInteger =
      cType == SQL_C_SBIGINT || cType == SQL_C_LONG || cType == SQL_C_SLONG || cType == SQL_C_BIT;
  const bool isTime = cType == SQL_C_TYPE_TIMESTAMP;
  if (declared.parameterType != SQL_PARAM_INPUT || !isCharacterType(declared.type) ||
      !(isFraction || isInteger || isTime || cType == SQL_C_BINARY) ||
      parameter + hasReturnValue > parameterCount)
    return std::nullopt;
  const CCDescription* const described = describedMarker(parameter);
  if (!described) return std::nullopt;
  if (!isTime && !(described->integer(DescribeId::ColumnFlags) & svclayer::protocol::kAnyValue))
    return std::nullopt;
  BaseIXDRecord given;
  given.setType(isFraction  ? SQL_DOUBLE
                : isInteger ? SQL_BIGINT
                : isTime    ? SQL_TYPE_TIMESTAMP
                            : SQL_VARBINARY);
  return given;
}

// Without its arrays; nothing for a type that cannot travel.
std::optional<CorvantisStatement::Binding> CorvantisStatement::bindingFor(SQLUSMALLINT parameter) {
  BaseIPDRecord& record = parameterRecord(parameter);
  record.encoding = kCodePageUtf8;
  record.isUnsigned =
      owner_.isUnsignedType(record.type) || (record.type == SQL_BIGINT && record.isUnsigned);
  std::optional<BaseIXDRecord> marker = markerOfText(parameter, record);
  if (!marker) marker = typeForAnyValue(parameter, record);
  record.sentAs.reset();
  if (marker) record.sentAs = marker->description();
  const BaseIXDRecord& sent = marker ? *marker : record;
  std::optional<Transfer> transfer = transferOf(sent);
  if (!transfer) return std::nullopt;
  // The digits are the value's own, whatever size was declared.
  if (isDecimalType(sent.type) && record.parameterType == SQL_PARAM_INPUT)
    transfer = {ValueType::Decimal, BaseDigitRecord::kCapacity, BaseValueKind::kDigitRecord};
  const int64_t limit = owner_.switches.limitParameterBindSize;
  if (limit > 0 && isLengthFieldType(sent.type) && !isLongType(sent.type))
    transfer->length = transfer->length ? std::min<int64_t>(transfer->length, limit) : limit;
  return Binding{*transfer, sent.type, kindOf(record.parameterType), sent.precision, sent.scale};
}

bool CorvantisStatement::setUpBinding(SQLUSMALLINT parameter) {
  const BaseIPDRecord& record = parameterRecord(parameter);
  std::optional<Binding> fresh = bindingFor(parameter);
  if (!fresh) return postFailure(SqlState::kHY000, kUnsupportedSqlType, record.type);
  if (bindings_.size() < parameter) bindings_.resize(driverParameterCount());
  Binding& binding = bindings_.at(parameter - 1) = std::move(*fresh);
  const bool isOutput = binding.kind != VariableKind::Input;

  size_t longest = binding.transfer.length;
  if (binding.transfer.type == ValueType::Decimal)
    longest = isOutput ? svclayer::kMaxBcdSize : kLongestDecimal;
  if (binding.transfer.type == ValueType::Text) longest *= owner_.bytesPerChar;
  // Without a size a value may have any, and long types are often bound with one that means the
  // same.
  if (longest == 0 && !isOutput) longest = INT32_MAX;
  if (isOutput && (longest == 0 || isLongType(record.type))) {
    const size_t needed =
        platform::kMaxUtf8BytesPerUnit * std::max<SQLLEN>(record.valueBufferLength(), 0);
    longest = std::min(longest ? longest : SIZE_MAX,
                       std::max<size_t>(needed, connection.settings.defaultLongDataBytes));
  }
  binding.longestValue = std::min<size_t>(longest, INT32_MAX);
  if (!binding.isLongInput())
    binding.reserve(1, isOutput || !isLengthFieldType(binding.sqlType) ? binding.longestValue : 1);
  if (!isCharacterType(binding.sqlType)) return true;

  binding.serverCodePage = owner_.server.text(kRSRVC_PID_DEFAULT_DESCRIBEPARAM_ENCODING);
  if (session_.serverVersion < kVersion54) return true;
  // A parameter that cannot be described may still be given a value.
  const CCDescription* const marker = describedMarker(parameter);
  if (!marker) return true;
  binding.serverCodePage = marker->text(DescribeId::Encoding);
  // The declared size may be that of another column, too. This one's own is what counts, and
  // numbers and dates have none.
  if (isOutput || owner_.switches.limitParameterBindSize > 0) return true;
  const bool isText = isCharacterType(marker->integer(DescribeId::Type));
  const size_t columnSize = isText ? std::max(marker->integer(DescribeId::Length), 0) : 0;
  binding.longestValue = columnSize == 0 ? INT32_MAX
                                         : std::clamp<size_t>(columnSize * owner_.bytesPerChar,
                                                              binding.longestValue, INT32_MAX);
  return true;
}

bool CorvantisStatement::releaseParameterData(bool) {
  const bool freed = !std::exchange(parametersDefined_, false) || !cursor_ ||
                     request([&] { return CQFreeVariables(cursor_, VariableKind::Input); });
  bindings_.clear();
  return freed;
}

// Runs before the first value of an execution. Definitions that no longer fit must go now: later
// that would also drop the long values that were sent meanwhile.
ParameterArrayMode CorvantisStatement::parameterArrayMode() {
  arrayRows_.clear();
  bool isStale = prepared_ == Prepared::kKeysetQuery;
  arrayMode_ = parameterRows() > 1 && parameterCount > 0 &&
               sql.statementType != StatementType::kSelect && !isPositioned();
  for (int parameter = 1; parameter <= driverParameterCount(); ++parameter) {
    const BaseIPDRecord& record = parameterRecord(parameter);
    arrayMode_ &= record.parameterType == SQL_PARAM_INPUT && !isLongType(record.type);
    if (isStale || parameter > std::ssize(bindings_)) continue;
    const Binding& old = bindings_[parameter - 1];
    const std::optional<Binding> now = bindingFor(parameter);
    isStale = !now || now->transfer != old.transfer || now->sqlType != old.sqlType ||
              now->kind != old.kind;
  }
  if (isStale) releaseParameterData(false);
  return arrayMode_ ? ParameterArrayMode::kCollectRows : ParameterArrayMode::kRowByRow;
}

// ---- Values ----

bool CorvantisStatement::setParameterValue(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                           ValuePiece piece) {
  if ((bindings_.size() < parameter || !bindings_[parameter - 1].sqlType) &&
      !setUpBinding(parameter))
    return false;
  Binding& binding = bindings_[parameter - 1];
  const SQLSMALLINT cType = parameterRecord(parameter).valueCType();
  if (isNaN(cType, value)) value = nullptr, length = SQL_NULL_DATA;
  if (!isLongType(binding.sqlType)) return storeValueOf(parameter, value, length);

  const bool goesUnchanged =
      binding.isLongInput() && (binding.transfer.type == ValueType::Binary
                                    ? cType == SQL_C_BINARY
                                    : terminatorSize(cType) > 0 && !owner_.hasTranslationLibrary());
  // A long value that needs no conversion but of its code page is passed on piece by piece. Any
  // other is collected here, and converted when it is whole.
  if (goesUnchanged) return sendLongValue(parameter, value, length, piece);

  if (piece == ValuePiece::kFirst)
    binding.pieces = length == SQL_NULL_DATA ? std::nullopt : std::optional<std::string>("");
  if (piece == ValuePiece::kFirst || piece == ValuePiece::kNext) {
    if (length > 0) binding.pieces.value().append(static_cast<const char*>(value), length);
    return true;
  }
  const std::optional<std::string> pieces = std::exchange(binding.pieces, std::nullopt);
  if (piece == ValuePiece::kEnd) {
    value = pieces ? pieces->data() : nullptr;
    length = pieces ? std::ssize(*pieces) : SQL_NULL_DATA;
  }
  if (!binding.isLongInput()) return storeValueOf(parameter, value, length);
  if (length != SQL_NULL_DATA && !convertVarying(parameter, value, length, INT32_MAX)) return false;
  parametersDefined_ = true;
  const std::string converted = std::exchange(scratch_, {});
  return requestCancellable([&] {
    return CQPartialBind(cursor_, parameter, binding.transfer.type, foldWideType(binding.sqlType),
                         PieceMode::Whole, converted, length == SQL_NULL_DATA ? kNullIndicator : 0,
                         {nullptr, binding.serverCodePage.c_str()});
  });
}

bool CorvantisStatement::sendLongValue(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                       ValuePiece piece) {
  Binding& binding = bindings_[parameter - 1];
  const std::string_view bytes(static_cast<const char*>(value), std::max<SQLLEN>(length, 0));
  const CodePage encoding = conversionContext().encodingOf(parameterRecord(parameter).valueCType());
  if (binding.transfer.type == ValueType::Text && encoding == kCodePageUtf8) {
    // A character may go on in the next piece.
    if (piece == ValuePiece::kFirst || piece == ValuePiece::kWhole) binding.unfinished.clear();
    const std::string text = std::exchange(binding.unfinished, {}).append(bytes);
    const bool isLast = piece == ValuePiece::kEnd || piece == ValuePiece::kWhole;
    const size_t complete = isLast ? text.size() : platform::completeLength(text);
    if (!platform::isValidUtf8(std::string_view(text).substr(0, complete)))
      return postFailure(SqlState::k22018, message::kMalformedText, kvFormatNumberW(encoding));
    binding.unfinished = text.substr(complete);
  }
  parametersDefined_ = true;
  return requestCancellable([&] {
    return CQPartialBind(cursor_, parameter, binding.transfer.type, foldWideType(binding.sqlType),
                         modeOf(piece), bytes, length == SQL_NULL_DATA ? kNullIndicator : 0,
                         {getCodePageName(encoding), binding.serverCodePage.c_str()});
  });
}

// Leaves the text or the binary data in `scratch_`.
bool CorvantisStatement::convertVarying(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                        size_t limit) {
  const Binding& binding = bindings_[parameter - 1];
  scratch_.resize(std::min(limit, platform::kMaxUtf8BytesPerUnit * length + kLongestWrittenValue));
  if (!convertInputParameter(parameter, value, length, binding.transfer.kind, scratch_, length))
    return false;
  scratch_.resize(length);
  return !isCharacterType(binding.sqlType) ||
         owner_.translateText(TranslationLibrary::kToDataSource, scratch_);
}

bool CorvantisStatement::storeValueOf(SQLUSMALLINT parameter, const void* value, SQLLEN length) {
  Binding& binding = bindings_[parameter - 1];
  if (arrayMode_ && (arrayRows_.empty() || arrayRows_.back() != parameterRow))
    arrayRows_.push_back(parameterRow);
  // Sets that the application has left out take no row, so `row` may lag behind `parameterRow`.
  const size_t row = arrayMode_ ? arrayRows_.size() - 1 : 0;
  if (row >= binding.lengths.size()) binding.reserve(parameterRows(), 0);
  binding.indicators[row] = kNullIndicator;
  binding.lengths[row] = 0;
  if (length == SQL_NULL_DATA || binding.kind == VariableKind::Output) return true;

  const auto element = [&] { return binding.data.data() + row * binding.elementSize; };
  const Transfer& transfer = binding.transfer;
  if (transfer.type == ValueType::Text || transfer.type == ValueType::Binary) {
    if (!convertVarying(parameter, value, length, binding.longestValue)) return false;
    binding.reserve(1, scratch_.size());
    length = scratch_.copy(element(), scratch_.size());
  } else if (transfer.type == ValueType::Decimal) {
    BaseDigitRecord digits;
    const int places = writtenPlaces(parameterRecord(parameter).valueCType(), value, length);
    if (!convertInputParameter(parameter, value, length, transfer.kind,
                               {reinterpret_cast<char*>(&digits), sizeof digits}, length))
      return false;
    // No column has places beyond these, nor as many digits before the point.
    cutToScale(digits, BaseDigitRecord::kCapacity);
    if (digits.pointPosition > BaseDigitRecord::kCapacity) return postFailure(SqlState::k22003);
    length = digitsToWire(digits, element(), places);
  } else if (!convertInputParameter(parameter, value, length, transfer.kind,
                                    {element(), binding.elementSize}, length)) {
    return false;
  }
  binding.indicators[row] = 0;
  binding.lengths[row] = length;
  return true;
}

// ---- Executing ----

bool CorvantisStatement::defineParameters() {
  std::vector<CCVariableDescription> variables;
  for (uint16_t parameter = 1; parameter <= bindings_.size(); ++parameter) {
    Binding& binding = bindings_[parameter - 1];
    if (!std::exchange(binding.hasMoved, false)) continue;
    // A parameter is defined once. After that the client only needs to hear where its arrays are
    // now.
    variables.push_back({.ordinal = parameter,
                         .kind = std::exchange(binding.sent, true) ? kNewBuffers : binding.kind,
                         .type = binding.transfer.type,
                         .length = isLongType(binding.sqlType) || binding.transfer.length == 0
                                       ? static_cast<int32_t>(binding.longestValue)
                                       : binding.transfer.length,
                         .values = binding.data.data(),
                         .lengths = binding.lengths.data(),
                         .indicators = binding.indicators.data(),
                         .elementSize = static_cast<uint32_t>(binding.elementSize),
                         .sqlType = foldWideType(binding.sqlType),
                         .columnSize = isLengthFieldType(binding.sqlType) ? binding.transfer.length
                                                                          : binding.columnSize,
                         .decimalDigits = binding.decimalDigits,
                         .serverCodePage = binding.serverCodePage.c_str()});
  }
  if (variables.empty()) return true;
  parametersDefined_ = true;
  if (request([&] { return CQExtendedDefine(cursor_, variables); })) return true;
  releaseParameterData(false);
  return false;
}

// The service stops at the first row that fails; the rows before it stay.
bool CorvantisStatement::executeArray() {
  // A row that was refused has stored some of its values.
  if (!arrayRows_.empty() && arrayRows_.back() > parameterRow) arrayRows_.pop_back();
  std::vector<int32_t> statuses(arrayRows_.size());
  int32_t total = -1, answered = 0;
  const bool executed = requestCancellable([&] {
    const Status status = CQExecArray(cursor_, statuses.size(), &total, statuses, &answered);
    if (!succeeded(status) && answered > 0) diagnostics.rowNumber = arrayRows_[answered - 1] + 1;
    return status;
  });

  SQLLEN sum = 0;
  for (int32_t row = 0; row < answered; ++row) {
    // A status is the set's row count, kUnknownRowCount, or kFailedSetStatus.
    const bool isDone = statuses[row] >= 0 || statuses[row] == kUnknownRowCount;
    sum += std::max(statuses[row], 0);
    if (ipd->arrayStatus)
      ipd->arrayStatus[arrayRows_[row]] = isDone ? SQL_PARAM_SUCCESS : SQL_PARAM_ERROR;
  }
  // The set that failed is one of them, and what those before it have changed counts.
  storeValue<SQLULEN>(ipd->rowsProcessed, answered > 0 ? arrayRows_[answered - 1] + 1 : 0);
  if (!executed) affectedRows = sum;
  return executed && openResult({total == kUnknownRowCount ? static_cast<int32_t>(sum) : total,
                                 ResultKind::RowCount});
}

// Until a procedure has delivered its results, its outputs read as NULL; they are then returned
// again.
bool CorvantisStatement::returnOutputParameters(OutputMoment moment) {
  if (outputsReturned_ || !(owner_.switches.getOutputParams & moment)) return true;
  for (uint16_t parameter = 1; parameter <= bindings_.size(); ++parameter) {
    const Binding& binding = bindings_[parameter - 1];
    if (!binding.sent || binding.kind == VariableKind::Input) continue;
    const BaseValueKind kind = binding.transfer.kind;
    if (binding.indicators[0] < 0) {
      const BoundValue target = parameterRecord(parameter).value(parameterRow);
      // Having nowhere to say NULL is an error only once no value can come any more.
      if (!target.indicator && !target.octetLength && resultColumnCount() > 0) continue;
      if (!convertOutputParameter(parameter, nullptr, SQL_NULL_DATA, kind)) return false;
      continue;
    }
    outputsReturned_ = true;
    if (resultColumnCount() == 0) rowCount_ = -1;
    scratch_.assign(binding.data.data(), binding.lengths[0]);
    BaseDigitRecord digits;
    const bool returned =
        kind == BaseValueKind::kDigitRecord
            ? wireToDigits(scratch_, digits) &&
                  convertOutputParameter(parameter, &digits, sizeof digits, kind)
            : (!isCharacterType(binding.sqlType) ||
               owner_.translateText(TranslationLibrary::kToDriver, scratch_)) &&
                  convertOutputParameter(parameter, scratch_.data(), scratch_.size(), kind);
    if (!returned) return false;
  }
  return true;
}

// ---- Describing ----

bool CorvantisStatement::describeParamHook(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                                           SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  const auto answer = [&](SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT scale,
                          SQLSMALLINT mayBeNull) {
    storeValue<SQLSMALLINT>(type, connection.odbc2() && isDateTimeType(sqlType)
                                      ? sqlType - SQL_TYPE_DATE + SQL_DATE
                                      : sqlType);
    storeValue(size, columnSize);
    storeValue(decimalDigits, scale);
    storeValue(nullable, mayBeNull);
    return true;
  };
  if (owner_.switches.enableDescribeParam)
    return answer(SQL_VARCHAR, kAssumedTextSize, 0, SQL_NULLABLE);
  if (!owner_.server.describesParameters()) return postFailure(SqlState::kIM001);
  if (prepared_ == Prepared::kKeysetQuery && rows_ != Rows::kKeyset &&
      !(releaseParameterData(false) && associate(text_, Prepared::kOwnText)))
    return false;
  if (prepared_ != Prepared::kOwnText) return postFailure(SqlState::kHY010);

  int32_t count = 0;
  if (!request(
          [&] { return CQGetDescribe(cursor_, DescribeKind::Parameters, 0, nullptr, &count); }))
    return false;
  if (parameter > count) return postFailure(SqlState::k07009);
  const CCDescription* description = nullptr;
  if (!request([&] {
        return CQGetDescribe(cursor_, DescribeKind::Parameters, parameter, &description, nullptr);
      }))
    return false;

  using enum DescribeId;
  const SQLSMALLINT sqlType = baseDescribedType(description->integer(Type));
  const auto scale = static_cast<SQLSMALLINT>(description->integer(Scale));
  int64_t length = description->integer(Length);
  // The service's length counts the sign and the point; ODBC wants the digits. 9 for a signed
  // DECIMAL(7,2) becomes 7.
  if (isDecimalType(sqlType) && !owner_.switches.badParamDescribe54)
    length -= scale < 0 ? 1 : (scale > 0) + (description->integer(Unsigned) != 1);
  if (isApproximateType(sqlType))
    length = baseColumnSize(sqlType, length, BigintSize::kGiven,
                            connection.settings.reportBinaryPrecision);
  return answer(sqlType, std::max<int64_t>(length, 0), scale, description->integer(Nullable));
}

}  // namespace odbc::client
