// Parameters: binding them, checking a binding when it is first used, and handing the values to the
// driver row by row or column by column.
#include <algorithm>
#include <utility>

#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// The size of a timestamp without a fraction; one with a fraction has the point and its digits too.
constexpr int kTimestampSize = 19;
// A SQL_TIMESTAMP_STRUCT counts its fraction in billionths of a second, so a value has no tenth
// digit to give.
constexpr int kMostFractionDigits = 9;
constexpr int kMostDecimalDigits = 40;

// An input/output parameter counts as an output too, so code that needs to tell the two apart
// compares the type itself.
bool isOutput(SQLSMALLINT parameterType) {
  return parameterType == SQL_PARAM_OUTPUT || parameterType == SQL_PARAM_INPUT_OUTPUT;
}

// The size and scale with which a parameter is described, after the workarounds.
void adjustSize(const BaseConnection& connection, SQLSMALLINT type, SQLULEN& size,
                SQLSMALLINT& scale) {
  // The first workaround wins over the second: a decimal of size 0 becomes 40 digits with 20 after
  // the point where both are on, and 15 with none where only kDefaultZeroSize is.
  if (isDecimalType(type)) {
    if (connection.uses(Workaround::kLargeDecimalParameters)) {
      size = 40, scale = 20;
    } else if (size == 0 && connection.uses(Workaround::kDefaultZeroSize)) {
      size = 15, scale = 0;
    }
  } else if (type == SQL_TYPE_TIMESTAMP && connection.uses(Workaround2::kTimestampSizeOfType)) {
    // The table's types go through fromOdbc2Type before they are compared, so that an entry with
    // the ODBC 2 number of a timestamp is found as well. The first match decides.
    const auto known = std::ranges::find_if(connection.typeTable, [](const auto& info) {
      return fromOdbc2Type(info->sqlType) == SQL_TYPE_TIMESTAMP;
    });
    const bool found = known != connection.typeTable.end();
    size = found ? (*known)->columnSize : kTimestampSize;
    scale = found ? (*known)->maximumScale : 0;
  } else if (isLengthFieldType(type) && !isLongType(type)) {
    // `size` is unsigned, so a program's -1 arrives as the largest SQLULEN and needs the cast to
    // be recognized. Long types get neither default.
    if (size == 0 && connection.uses(Workaround::kDefaultZeroSize)) size = 256;
    if (size == SQLULEN(-1) && connection.uses(Workaround::kDefaultUnknownSize)) size = 2000;
  }
}

// The size says what a timestamp without a scale has: 23 has three digits of fraction, 16 ends with
// its minutes and 13 with its hours. Those two get the scales -2 and -4. Any other size says
// nothing, as programs declare what they please: a text's length with its NUL, that of a date, or
// none. The value then keeps all its digits.
bool validateTimestamp(BaseIPDRecord& record) {
  // The declared size and scale are read from the parameter... fields, and only `scale` is
  // written. A second check thus starts from what the program declared and not from what the first
  // one derived.
  const int number = record.parameterNumber, size = record.parameterPrecision;
  record.scale = record.parameterScale;
  // A negative scale is refused only as a declaration. The negative ones derived below are marks
  // of our own.
  if (record.scale < 0) return postFailure(SqlState::kHY021);
  if (record.scale > kMostFractionDigits)
    return postFailure(SqlState::kHY021, message::kTimestampScale, number, size, record.scale);
  // A declared scale outranks the size: size 16 with scale 3 keeps three digits. Size 19 with
  // scale 0 keeps 0, which means no fraction.
  if (record.scale > 0 || size == kTimestampSize) return true;
  if (size == kTimestampSize - 3 || size == kTimestampSize - 6) {
    record.scale = (size - kTimestampSize) / 3 * 2;
  } else if (size > kTimestampSize + 1 && size <= kTimestampSize + 1 + kMostFractionDigits) {
    // One more is taken off for the point: 23 - 19 - 1 gives 3. A size of 20 has a point without
    // digits and so falls through to the last case.
    record.scale = size - kTimestampSize - 1;
  } else {
    record.scale = kMostFractionDigits;
  }
  return true;
}

// False means that the limit couldn't be read, not that the value is too long. A length above the
// limit is cut to it with a warning, and the binding stands.
bool limitToLiteralLength(BaseConnection& connection, BaseIPDRecord& record) {
  const auto longest = connection.infoNumber(isBinaryType(record.type) ? SQL_MAX_BINARY_LITERAL_LEN
                                                                       : SQL_MAX_CHAR_LITERAL_LEN);
  // An empty optional compares less than 0u, so this is false both for a failed query and for 0,
  // with which ODBC says that there is no known limit.
  if (longest > 0u && *longest < record.length) {
    record.length = *longest;
    basePostWarning(SqlState::k01004, message::kLiteralTooLong).addParam(record.parameterNumber);
  }
  return longest.has_value();
}

}  // namespace

ReturnCode BaseStatement::bindParameter(SQLUSMALLINT parameter, SQLSMALLINT parameterType,
                                        SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN columnSize,
                                        SQLSMALLINT decimalDigits, SQLPOINTER value,
                                        SQLLEN bufferLength, SQLLEN* lengthOrIndicator) {
  return call(SQL_API_SQLBINDPARAMETER, [&] {
    // SQLNumParams counts in a signed 16-bit number, and rewriteText refuses a text with more
    // parameters than that.
    if (parameter < 1 || parameter > INT16_MAX) return postFailure(SqlState::k07009);
    // This must see the type as it was passed. A call from SQLSetParam has a negative buffer
    // length and so isn't refused here for a null address.
    if (isOutput(parameterType) && bufferLength > 0 && !value &&
        comesInPieces(resolveCType(cType, sqlType))) {
      return postFailure(SqlState::kHY009);
    }
    // The driver manager turns SQLSetParam into an input/output parameter with this length.
    if (bufferLength == SQL_SETPARAM_VALUE_MAX) parameterType = SQL_PARAM_INPUT;
    // Both types are kept in the record. An input/output parameter that acts as an input is sent
    // like one, and reportMissingOutputs later recognizes it by the difference.
    SQLSMALLINT actsAs = parameterType;
    if (!connection.outputParametersSupported) {
      if (parameterType == SQL_PARAM_INPUT_OUTPUT) actsAs = SQL_PARAM_INPUT;
      // Parameter 1 may still be the return value of a call. Whether the text has one may not be
      // known yet, so checkParametersBound asks again.
      if (parameterType == SQL_PARAM_OUTPUT &&
          (parameter != 1 || !connection.returnValueSupported)) {
        return postFailure(SqlState::kHY105);
      }
    }
    if (connection.odbc2()) {
      cType = fromOdbc2Type(cType);
      sqlType = fromOdbc2Type(sqlType);
    }
    if (!checkParameterBinding(parameter, parameterType, cType, sqlType, columnSize, decimalDigits,
                               bufferLength)) {
      return false;
    }
    // The flag is cleared as it is read, so the warning comes with the first new binding and not
    // with those after it.
    if (std::exchange(apd->isGivenUp, false)) {
      apd->forgetArray();
      basePostWarning(SqlState::k01S02, message::kArrayForgotten);
    }
    // Parameters may be bound in any order. When 3 comes first, 1 and 2 are still without a value,
    // which checkParametersBound reports if they stay so.
    apd->ensureRecords(parameter);
    ipd->ensureRecords(parameter);

    BaseAXDRecord& source = apd->record(parameter);
    source.bind(cType, value, bufferLength, lengthOrIndicator);
    source.length = bufferLength;
    source.scale = decimalDigits;
    ++apd->version;

    BaseIPDRecord& record = ipd->record(parameter);
    adjustSize(connection, sqlType, columnSize, decimalDigits);
    // PHP's PDO declares what SQLDescribeParam says, which is this for a text without a limit.
    constexpr SQLULEN kUnlimited = UINT16_MAX;
    // This comes after adjustSize on purpose: the 0 set here means no limit, and kDefaultZeroSize
    // would make 256 of it.
    if (parameterType == SQL_PARAM_INPUT && isLengthFieldType(sqlType) && columnSize == kUnlimited)
      columnSize = 0;
    record.setType(sqlType);
    // The column size of an interval covers its whole text. Without the part behind the leading
    // field, the digits of that field remain.
    if (isIntervalType(sqlType))
      record.intervalPrecision = columnSize - intervalTailSize(sqlType, decimalDigits);
    // ODBC has no SQL type for an unsigned BIGINT, so the C type has to tell.
    record.isUnsigned = sqlType == SQL_BIGINT && cType == SQL_C_UBIGINT;
    record.length = record.octetLength =
        isDecimalType(sqlType) || isDateTimeType(sqlType) ? 0 : columnSize;
    // The size is capped here but stays whole in `length`: 100000 gives a precision of 32767.
    // Validation may change `precision` and `scale`, while the parameter... fields keep the
    // declaration.
    record.precision = record.parameterPrecision = std::min<SQLULEN>(columnSize, INT16_MAX);
    record.scale = record.parameterScale = decimalDigits;
    record.boundParameterType = parameterType;
    record.parameterType = actsAs;
    record.validated = false;
    // Outputs are validated at once. An input waits for checkValue, because its value may be NULL,
    // which is let through with a size that would otherwise be refused.
    if (isOutput(parameterType) && !validateParameterBinding(record, false)) return false;
    // The parameter data is released only when the statement has run since it was prepared and its
    // types may change. Without that workaround, checkSignature refuses a new type at the next
    // execution.
    return !executedSincePrepare_ || !connection.uses(Workaround::kParameterTypesMayChange) ||
           releaseParameterData(false);
  });
}

// Runs until it has succeeded once for a binding: bindParameter clears `validated`, and checkValue
// comes here while it is clear. It also replaces the declared precision, length and scale by those
// that the type calls for.
bool BaseStatement::validateParameterBinding(BaseIPDRecord& record, bool isNull) {
  const int number = record.parameterNumber;
  const SQLSMALLINT type = record.type, cType = record.valueCType();
  if (!baseCanConvertParameter(number, cType, type)) return false;

  // A NULL needs no valid size. The next value is checked again.
  if (isNull && (isDecimalType(type) || type == SQL_TYPE_TIMESTAMP || type == SQL_GUID))
    return true;

  if (isDecimalType(type)) {
    if (record.scale < 0 && !connection.negativeScaleSupported) {
      return postFailure(SqlState::kHY021, message::kNegativeScale, number);
    }
    if (record.precision == 0) record.precision = kMostDecimalDigits;
  } else if (isIntegerType(type) || isApproximateType(type) || type == SQL_BIT) {
    // The type alone settles the size of these, so whatever the program declared is overwritten.
    record.precision =
        baseColumnSize(type, 0, BigintSize::kUnsigned, connection.settings.reportBinaryPrecision);
    record.length = baseKindSize(baseTransferKind(type, false));
    record.scale = 0;
  } else if (type == SQL_TYPE_TIMESTAMP) {
    if (!validateTimestamp(record)) return false;
  } else if (type == SQL_GUID) {
    // The size must be the 16 bytes of the structure. The 36 characters of a GUID's text are
    // refused.
    if (record.precision != sizeof(SQLGUID)) return postFailure(SqlState::kHY021);
  } else if (isLongType(type)) {
    // Without native parameters a long value is held to the longest literal that the data source
    // takes.
    if (!connection.nativeParameters && !limitToLiteralLength(connection, record)) return false;
  }
  return record.validated = true;
}

ReturnCode BaseStatement::numParams(SQLSMALLINT* count) {
  return call(SQL_API_SQLNUMPARAMS, [&] {
    // The return value is included, as rewriteText adds it to the number of markers.
    storeValue<SQLSMALLINT>(count, parameterCount);
    return true;
  });
}

ReturnCode BaseStatement::describeParam(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                                        SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  return callResumable(SQL_API_SQLDESCRIBEPARAM, [=, this] {
    if (statementKind == StatementKind::kNone) return postFailure(SqlState::kHY010);
    if (parameter < 1 || parameter > driverParameterCount() + hasReturnValue)
      return postFailure(SqlState::k07009);
    return positioned_.prepareToDescribe() &&
           describeParamHook(parameter, type, size, decimalDigits, nullable);
  });
}

bool BaseStatement::describeParamHook(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                                      SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  if (parameter + hasReturnValue > describedParameters->count()) return false;
  const BaseIPDRecord& record = describedParameters->record(parameter + hasReturnValue);
  storeValue(type, record.type);
  storeValue<SQLULEN>(size, record.size() ? record.size() : record.precision);
  storeValue(decimalDigits, record.scale);
  storeValue(nullable, record.nullable);
  return true;
}

int BaseStatement::driverParameterCount() const {
  // For a call with a return value and two markers parameterCount is 3, and the driver counts 2. A
  // positioned search with four values would add 4.
  return parameterCount - hasReturnValue +
         (isPositioned() ? positioned_.searchValues()->count() : 0);
}

// The driver counts without a return value that was taken out of the text, and with the values of a
// positioned search, which follow the application's parameters.
BaseIPDRecord& BaseStatement::parameterRecord(SQLUSMALLINT parameter) {
  // With a return value and a parameterCount of 3, the driver's parameter 2 is our record 3, and
  // its parameter 3 is the first value of the search.
  const int number = parameter + hasReturnValue;
  if (isPositioned() && number > parameterCount)
    return positioned_.searchValues()->record(number - parameterCount);
  ipd->ensureRecords(number);
  return ipd->record(number);
}

bool BaseStatement::checkParametersBound() {
  for (int number = 1; number <= parameterCount; ++number) {
    const auto missing = [&] {
      return postFailure(SqlState::k07001, message::kParameterValueMissing, number);
    };
    // The counts are compared first, since record() may be asked only for a record that exists.
    if (number > apd->count() || number > ipd->count()) return missing();
    const BaseIPDRecord& record = ipd->record(number);
    const BoundValue& binding = apd->record(number).binding;
    const bool output = record.parameterType == SQL_PARAM_OUTPUT;
    // An indicator alone is enough, as it can say that the value is NULL. An output needs neither,
    // because nothing is read from it.
    if (!binding.data && !binding.indicator && !output) return missing();
    if (record.type == 0) return postFailure(SqlState::kHY021);
    // bindParameter lets parameter 1 through when the connection supports return values at all.
    // Only now is it known whether this text has one.
    if (output && !connection.outputParametersSupported && !(number == 1 && hasReturnValue)) {
      return postFailure(SqlState::kHY105);
    }
  }
  return true;
}

// Sets `length` to the value's bytes, or to the mark that stands for it.
bool BaseStatement::checkValue(BaseIPDRecord& record, const BoundValue& value, SQLLEN& length) {
  const int number = record.parameterNumber;
  const bool outputOnly = record.parameterType == SQL_PARAM_OUTPUT;
  // The program needn't have set the length of a pure output, so it isn't read.
  length = outputOnly ? 0 : value.lengthOrIndicator();
  if (length == SQL_DEFAULT_PARAM) {
    return connection.defaultParameterSupported ||
           postFailure(SqlState::k07S01, message::kDefaultParameterUnsupported);
  }
  if (!record.validated && !validateParameterBinding(record, length == SQL_NULL_DATA)) return false;
  // For such a value the bound address is the program's own token, which must be neither tested
  // nor measured.
  if (isDataAtExecution(length)) return true;

  const SQLSMALLINT cType = record.valueCType();
  if (!outputOnly && length != SQL_NULL_DATA) {
    // An empty text needs no address.
    if (!value.data && (length != 0 || !comesInPieces(cType)))
      return postFailure(SqlState::k07001, message::kParameterValueMissing, number);
    // In column-wise binding the buffer length is the step from one row's value to the next, so a
    // negative one gives no address for the second row.
    if (parameterRows() > 1 && apd->bindType == SQL_BIND_BY_COLUMN &&
        record.valueBufferLength() < 0) {
      return postFailure(SqlState::k07001, message::kParamOptionsNeedBufferLength, number);
    }
    length = measure(cType, value.data, length);
    if (length < 0) return postFailure(SqlState::kHY090, message::kNegativeParameterLength, number);
  }
  return true;
}

// A prepared statement keeps the types that its parameters had at its first execution. Their sizes
// may be those of the values, and so differ each time.
bool BaseStatement::checkSignature(BaseIPDRecord& record) {
  if (connection.uses(Workaround::kParameterTypesMayChange)) return true;
  const BaseIPDRecord::Signature now{record.parameterType, record.type};
  // Until the statement has executed, each check stores the types anew, so rebinding from
  // SQL_INTEGER to SQL_VARCHAR is fine. Afterwards the stored types are compared, and the same
  // change fails.
  if (!executedSincePrepare_ || !record.firstExecution) record.firstExecution = now;
  return record.firstExecution == now ||
         postFailure(SqlState::kHY000, message::kParameterTypeChanged, record.parameterNumber);
}

// `parameter` counts as the application does.
bool BaseStatement::handOver(int parameter, const void* value, SQLLEN length, ValuePiece piece,
                             MessageId tag) {
  // The driver never sees a return value that was taken out of the text. The others move down by
  // one: the application's parameter 2 is the driver's 1.
  if (parameter == 1 && hasReturnValue) return true;
  BaseErrorList& list = currentDiagnostics();
  const size_t watermark = list.size();
  const bool taken =
      runToEnd([&] { return setParameterValue(parameter - hasReturnValue, value, length, piece); });
  // Only the messages added by this call are tagged, and with the application's number rather than
  // the driver's.
  if (list.size() > watermark) baseTagDiagnostics(list, watermark, tag, parameter);
  return taken;
}

// True doesn't mean that the row is complete: at a value that comes at execution the function
// notes the request and stops. `firstParameter` lets a later call go on behind it.
bool BaseStatement::sendParameterRow(int firstParameter) {
  for (int number = firstParameter; number <= parameterCount; ++number) {
    BaseIPDRecord& record = ipd->record(number);
    const BoundValue value = record.value(parameterRow);
    SQLLEN length;
    if (!checkValue(record, value, length) || !checkSignature(record)) return false;
    if (isDataAtExecution(length)) {
      dataAtExecution_.askFor(number, length);
      return true;
    }
    if (!handOver(number, value.data, length, ValuePiece::kWhole)) return false;
  }
  // These come only after the application's last parameter. handOver takes off the return value,
  // which gives the same numbers that parameterRecord understands.
  for (int added = 1; isPositioned() && added <= positioned_.searchValues()->count(); ++added) {
    const BaseCofCRecord& record = positioned_.searchValues()->record(added);
    if (!handOver(parameterCount + added, record.bytes.data(), record.valueLength,
                  ValuePiece::kWhole))
      return false;
  }
  return true;
}

// Nothing is `sent` when a value comes at execution: such an array goes row by row.
bool BaseStatement::sendParameterColumns(bool& sent) {
  const SQLULEN rows = parameterRows();
  for (int number = 1; number <= parameterCount; ++number) {
    BaseIPDRecord& record = ipd->record(number);
    for (SQLULEN row = 0; row < rows; ++row) {
      // Messages about a value carry its row, counted from 1. The number is taken back after the
      // loop, or a failure of the whole column would be blamed on the last row.
      diagnostics.rowNumber = row + 1;
      storeValue<SQLULEN>(ipd->rowsProcessed, row + 1);
      SQLLEN length;
      if (!checkValue(record, record.value(row), length)) return failParameterRow(row);
      // Columns handed over before this one are released again, since the rows will be sent
      // singly. `sent` isn't touched, so the caller must have set it to false.
      if (isDataAtExecution(length)) return releaseParameterData(false);
    }
    diagnostics.rowNumber = SQL_NO_ROW_NUMBER;
    if (!checkSignature(record) || !handOver(number, nullptr, 0, ValuePiece::kAllRows))
      return false;
  }
  parameterRow = rows - 1;
  return sent = true;
}

// Outputs that the data source doesn't return read as NULL.
bool BaseStatement::reportMissingOutputs() {
  for (int number = 1; number <= parameterCount; ++number) {
    const BaseIPDRecord& record = ipd->record(number);
    // A record with no parameter type was never bound. The type as bound is tested, so that an
    // input/output parameter acting as an input is still found.
    if (!record.parameterType || !isOutput(record.boundParameterType)) continue;
    const BoundValue value = record.value(parameterRow);
    const bool returnValue = number == 1 && hasReturnValue;
    // NULL needs a length or indicator to be written to. An ordinary parameter with just a data
    // address passes, but a return value doesn't.
    if (!value.octetLength && !value.indicator && (returnValue || !value.data))
      return postFailure(SqlState::k22002);
    // Outputs that the driver fills itself are left alone. What remains is the return value and
    // the input/output parameters that were sent as inputs.
    if (!returnValue && isOutput(record.parameterType)) continue;
    storeValue<SQLLEN>(value.octetLength, SQL_NULL_DATA);
    storeValue<SQLLEN>(value.indicator, SQL_NULL_DATA);
  }
  return true;
}

}  // namespace odbc
