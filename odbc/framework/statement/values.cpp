// Where a statement meets the conversions: it looks up the descriptor records, keeps the converter
// that was chosen for each column, and says in every diagnostic which column or parameter it was.
#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// The count is tested first, so `record` isn't asked for a number past the descriptor's end. A
// record without a precision of its own gives no shape either, and its precision and scale go
// unread.
std::optional<NumericShape> shapeOf(const BaseAXD& descriptor, int number) {
  if (number > descriptor.count() || !descriptor.record(number).ownPrecision) return std::nullopt;
  return NumericShape{descriptor.record(number).precision, descriptor.record(number).scale};
}

}  // namespace

// Built afresh for each use from the present settings of connection and statement. The contexts
// all point to this statement's one `codePages_`.
ConversionContext BaseStatement::conversionContext() {
  return {.odbc2 = connection.odbc2(),
          .narrowEncoding = encodings.narrowEncoding(),
          .wideEncoding = encodings.wideEncoding,
          .trimFractionZeros = connection.uses(Workaround::kTrimFractionZeros),
          .positiveScale = connection.settings.usePositiveScale,
          .converters = &codePages_,
          .refusesLoss = connection.refusesLossyParameters};
}

SQLSMALLINT BaseStatement::resolveCType(SQLSMALLINT cType, SQLSMALLINT sqlType) const {
  return cType == SQL_C_DEFAULT ? baseDefaultCType(sqlType, connection.attributes.narrowForWide)
                                : cType;
}

// Zero means that the type takes no terminator. Narrow text has one of two bytes where the narrow
// encoding is itself UTF-16.
int BaseStatement::terminatorSize(SQLSMALLINT cType) const {
  if (cType == SQL_C_WCHAR) return encodings.wideUnitSize();
  return cType != SQL_C_CHAR ? 0 : kvIsUtf16(encodings.narrowEncoding()) ? 2 : 1;
}

// Gives the size in bytes without the terminator. A type of fixed size answers with that size
// whatever `length` says, even SQL_NULL_DATA, so a null has to be recognised before this call.
SQLLEN BaseStatement::measure(SQLSMALLINT cType, const void* value, SQLLEN length) const {
  if (!comesInPieces(cType)) return baseCTypeSize(cType);
  const int terminator = terminatorSize(cType);
  const bool terminated = length == SQL_NTS;
  // Zero, SQL_NULL_DATA and other negative lengths go back as they came. So does the counted
  // length of a type without a terminator, where closing zeros are data.
  if (!terminated && (length <= 0 || terminator == 0)) return length;
  const char* bytes = static_cast<const char*>(value);
  // Only closing zeros are dropped from a counted length: "ab" with two zeros and length 4 gives
  // 2, while a zero between two letters stays and is counted.
  if (terminator < 2) {
    if (terminated) return std::strlen(bytes);
    while (length > 0 && !bytes[length - 1]) --length;
    return length;
  }
  // An odd byte at the end is no whole unit and is ignored: length 7 starts at 6, and if the unit
  // in bytes 4 and 5 is zero, the result is 4.
  SQLLEN end = terminated ? 0 : length - length % 2;
  if (terminated) {
    while (loadValue<char16_t>(bytes + end)) end += 2;
  } else {
    while (end > 0 && !loadValue<char16_t>(bytes + end - 2)) end -= 2;
  }
  return end;
}

// `convertColumnValue` compares only the C type and the kind, so a kept converter doesn't notice a
// changed column description or a new precision in the descriptor. Emptying the list makes it
// choose again.
void BaseStatement::forgetResolvedColumns() {
  boundVersion_.reset();
  converters_.clear();
}

bool BaseStatement::convertColumnValue(SQLUSMALLINT column, SQLSMALLINT cType,
                                       BaseOutString& output, const void* value, SQLLEN length,
                                       BaseValueKind kind) {
  // A null needs no converter. It fails if the application gave no variable to report it in.
  if (length == SQL_NULL_DATA) return output.setNull(terminatorSize(cType));
  // The size is tested before the element is read. Asking for the same column as another C type
  // replaces its converter.
  if (column >= converters_.size() || converters_[column].cType != cType ||
      converters_[column].kind != kind) [[unlikely]] {
    chooseConverter(column, cType, kind);
  }
  // A statement that reads another one's row posts on its own list.
  BaseErrorList& list = foreignList_ ? *foreignList_ : diagnostics;
  // Whatever the list gains from here on came from this conversion. Warnings are tagged too,
  // because the size of the list decides and not the result.
  const size_t watermark = list.size();
  const bool converted = converters_[column].convert(value, length, output, &progress);
  if (list.size() > watermark) [[unlikely]]
    baseTagDiagnostics(list, watermark, message::kInColumn, column);
  return converted;
}

SqlTypeDescription BaseStatement::deliveredType(SQLUSMALLINT column) const {
  // A copy, so the encoding set below doesn't reach the descriptor's record. With a row cache,
  // text comes in the encoding of the cache.
  SqlTypeDescription type = ird->record(column).description();
  if (rowCache_)
    type.encoding = isWideCharacterType(type.sqlType) ? kCodePageUtf16Le : kCodePageUtf8;
  return type;
}

void BaseStatement::chooseConverter(SQLUSMALLINT column, SQLSMALLINT cType, BaseValueKind kind) {
  const SqlTypeDescription type = deliveredType(column);
  // Indexed by column number, with a place for 0: three columns need four elements. `column`
  // mustn't exceed the number of result columns, or the assignment below would write past the end.
  if (column >= converters_.size()) converters_.resize(resultColumnCount() + 1);
  converters_[column] =
      ResultConverter(conversionContext(), type, kind, cType, shapeOf(*ard, column));
}

bool BaseStatement::convertOutputParameter(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                           BaseValueKind kind) {
  const BaseIPDRecord& record = parameterRecord(parameter);
  const BoundValue target = record.value(parameterRow);
  // A parameter without a buffer has nothing to deliver, which counts as success and not as an
  // error.
  if (!target.data) return true;
  BaseOutString output(target.data, record.valueBufferLength(), target.octetLength,
                       target.indicator);
  const SQLSMALLINT cType = record.valueCType();
  BaseErrorList& list = currentDiagnostics();
  const size_t watermark = list.size();
  // This converter serves a single value and isn't kept, unlike those of columns.
  const bool converted = length == SQL_NULL_DATA
                             ? output.setNull(terminatorSize(cType))
                             : ResultConverter(conversionContext(), record.description(), kind,
                                               cType, shapeOf(*apd, record.parameterNumber))
                                   .convert(value, length, output);
  // The diagnostic names the number in the record, which needn't be the `parameter` that was
  // passed in.
  baseTagDiagnostics(list, watermark, message::kInParameter, record.parameterNumber);
  return converted;
}

bool BaseStatement::convertInputParameter(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                          BaseValueKind kind, std::span<char> target,
                                          SQLLEN& targetLength) {
  const BaseIPDRecord& record = parameterRecord(parameter);
  ConversionContext context = conversionContext();
  // The cast turns SQL_NTS into a huge size, so the length has to be resolved beforehand, as
  // `measure` does.
  CValue source{record.valueCType(), value, static_cast<size_t>(length)};
  // `hasReturnValue` counts as one. With a `parameterCount` of 2, parameter 3 is the framework's
  // own, and with a return value parameter 2 is already.
  if (parameter + hasReturnValue > parameterCount) {
    // The framework's own values, as `readWholeValue` gave them.
    context.narrowEncoding = kCodePageUtf8;
    context.wideEncoding = kCodePageUtf16Le;
  } else if (record.parameterNumber <= apd->count()) {
    source.numericScale = apd->record(record.parameterNumber).scale;
  }
  // A type chosen for sending takes precedence over the one that the record describes.
  const SqlTypeDescription type = record.sentAs.value_or(record.description());
  const auto written = baseConvertCToSql(context, source, type, kind, target);
  // A failed conversion leaves a length of 0, which only the returned false tells from an empty
  // value.
  targetLength = written.value_or(0);
  return written.has_value();
}

}  // namespace odbc
