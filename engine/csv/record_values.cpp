/*
 * Turns the text of a record's fields into typed values, and values back into the text of fields.
 * The header reads short, common forms inline, and convertField() gets whatever that road turns
 * down. addValue() goes the other way when rows are inserted or updated. Both use readField(): the
 * one for its result, the other to prove that a decimal about to be written can be read again.
 * What convertField() puts in the arena lives until RecordValues::start() begins the next record.
 */
#include "engine/csv/record_values.h"

#include <charconv>
#include <cmath>

#include "engine/base/trace.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "engine/types/number_text.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

[[noreturn]] void failUnsupported(const SqlColNode& column) {
  failWithText(Message::General, formatted("Column:[%s] has unsupported schema type:<%d>.\n",
                                           column.name, column.type.code));
}

bool isStorable(XoType type) { return isText(type) || isNumber(type) || isDateTime(type); }

// The usual 7 or 15 digits, or as many more as it takes to get the same number back.
std::string_view exactText(const Value& number, ShortText& buffer) {
  constexpr int kRealDigits = 7, kDoubleDigits = 15;
  std::string_view text = formatValue(number, buffer);
  const double x = number.floating();
  // NaN differs from itself, so the loop below would not end for it.
  if (!std::isfinite(x)) return text;
  int digits = number.type == SQL_REAL ? kRealDigits : kDoubleDigits;
  // Each turn adds a digit until the text reads back as x. The double 0.1 + 0.2 is 0.3 at 15 and
  // 16 digits, which is another number; at 17 it is 0.30000000000000004 and the loop stops.
  while (Value::ofDouble(parseDouble(text), number.type).floating() != x) {
    char* end =
        std::to_chars(buffer.bytes, std::end(buffer.bytes), x, std::chars_format::general, ++digits)
            .ptr;
    platform::makeUpper(std::span(buffer.bytes, end));
    text = {buffer.bytes, end};
  }
  return text;
}

Value readField(const SqlColNode& column, std::string_view text, Arena& arena) {
  const XoType type = column.type.code;
  Value value;
  const Conversion outcome = convertText(text, type, arena, value);
  // Other programs write 0.5 into the wide integers. It counts as 0, as 1.5 does as 1.
  if (outcome == Conversion::BadText && (type == SQL_INTEGER || type == SQL_BIGINT) &&
      readNumber(text).isWhole())
    return Value::ofInteger(0, type);
  if (outcome != Conversion::Done) fail(Message::ColumnValueConversion, column.name);
  return isDecimal(type) ? convertNumericText(value, column.type.scale, arena) : value;
}

}  // namespace

void traceColumnInfo(std::span<const CsvColumnInfo> columns) {
  if (columns.empty() || !tracing(kRecordTraceLevels)) return;
  TRACE(TM_CALL, "csv_buildColumnInfo() called.");
  for (const CsvColumnInfo& info : columns) {
    TRACE(TM_DETAIL, "csv_buildColumnInfo(): ColumnName:[%s] FieldNum:[%d] ColType:[%d]",
          info.column->name, info.field, info.type);
  }
}

void traceRecord(std::string_view line) {
  TRACE(TM_DETAIL, "csv_read_data_record_single() Read line:[%s]", line);
  TRACE(TM_CALL, "csv_build_row() called.");
}

void traceValues(std::span<const CsvColumnInfo> columns) {
  for (const CsvColumnInfo& info : columns)
    TRACE(TM_CALL, "csv_build_row() Adding value for column:[%s]", info.column->name);
}

// A null `tooLong` means that the record has no such field. A field that is too long ends in the
// same message, and only the trace tells the two apart.
void RecordValues::failMissing(const CsvColumnInfo& column, const RawField* tooLong) const {
  if (tooLong) {
    TRACE(TM_ERROR, "Data for Column:[%d] exceeds supported length of %d. Data length is %d",
          column.field + 1, kMaxFieldBytes, tooLong->size);
  }
  failWithText(Message::General,
               formatted("Invalid data line. Data for Column:[%s] is not found.%s\n",
                         column.column->name, place()));
}

Value RecordValues::convertField(const CsvColumnInfo& column, const RawField& field) {
  const XoType type = column.type;
  if (!isStorable(type)) failUnsupported(*column.column);
  // Set before the first allocation, so that start() clears the arena even if the conversion below
  // throws.
  arenaUsed_ = true;
  std::string_view text = field.raw();
  if (field.hasQuotes) {
    // Room for a text as long as the field itself, and for the terminator behind it.
    char* copy = arena_.allocateArray<char>(field.size + 1);
    text = field.unquoted(copy);
    copy[text.size()] = 0;
  }

  Value value;
  try {
    value = readField(*column.column, text, arena_);
  } catch (const Failure&) {
    // readField() knows the column but not the line, so the place is added to its message here.
    if (!currentErrors().empty()) currentErrors().back().text += place();
    throw;
  }
  // This limit counts units of the converted wide text, while fieldOf() checks the bytes of the
  // raw field.
  if (isWideText(type) && value.wideText().size() > kMaxWideUnits) {
    failWithText(Message::General, formatted("Data for Column:[%d] exceeds supported length of %d",
                                             column.field + 1, kMaxWideUnits));
  }
  // A long value is handed on as a chain, here of a single piece that holds it whole.
  if (!isLong(type)) return value;
  DataChain* chain = newChain(arena_);
  appendPiece(*chain, value.bytes, value.length, arena_);
  return Value::ofChain(chain, type);
}

void addValue(RecordBuilder& record, const SqlColNode& column, const Value& value, Arena& scratch) {
  if (value.isNull()) return record.add("");
  const XoType type = column.type.code;
  if (!isStorable(type)) failUnsupported(column);
  const Arena::Scope scope(scratch);
  const Value whole = flatten(convert(value, type, scratch), scratch);
  // An empty field is read back as NULL.
  if (isText(type) && whole.length == 0 && !column.type.nullable)
    fail(Message::NullForNotNull, column.name);
  if (isWideText(type)) return record.add(fittedText(whole.wideText(), column), column.name);
  if (isNarrowText(type)) return record.add(fittedText(whole.text(), column), column.name);
  ShortText buffer;
  const std::string_view text =
      isFloating(type) ? exactText(whole, buffer) : formatValue(whole, buffer);
  // One number that is too long for the reader would fail every query of its column.
  if (isDecimal(type)) readField(column, text, scratch);
  record.add(text);
}

}  // namespace engine
