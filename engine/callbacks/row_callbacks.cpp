// The road of a provider's data into the engine: rows, the values and arrays that go into them, the
// tests of a row, and handing it over. Every value is checked and converted to its column's type.
#include "engine/callbacks/callbacks.h"
#include "engine/provider/distribution.h"
#include "engine/tree/print.h"
#include "engine/types/date_time.h"
#include "engine/types/decimal.h"
#include "platform/bytes.h"
#include "platform/scoped_value.h"

using namespace engine;

namespace {

// A value as a provider passes it.
struct Given {
  // XO_TYPE_COLUMN stands for the type of the column that the value goes into. addAnyValue,
  // storeElement and dumpValue put the real type in its place before they read the data.
  XoType type;
  const void* data;
  // In bytes, or XO_NULL_DATA for a null, or XO_NTS for text that ends at its NUL.
  int length;
};

// A missing run is raised as a failure and not returned as null, so the callers here stand inside
// guarded, which turns it into the entry's own return code.
TableRun& runOf(const SqlStmtNode& node) {
  if (!node.run) [[unlikely]]
    failWithText(Message::General, "Statement is not initialized for the operation");
  return *node.run;
}

// A NUMERIC is held as text, digit by digit, so it can go wherever narrow characters can.
bool isNarrow(XoType type) { return isNarrowText(type) || type == SQL_NUMERIC; }

// The long type as which a value goes into a column, piece by piece, or XO_TYPE_NONE.
XoType pieceType(XoType given, XoType column) {
  if (column == SQL_LONGVARBINARY && (isNarrow(given) || isBinary(given))) return column;
  if (column == SQL_LONGVARCHAR && (isNarrow(given) || isWideText(given))) return column;
  // A long value for a column of another type keeps its own type here, and storePiece then refuses
  // it: LONGVARCHAR data for a VARCHAR column ends in IncompatibleLongData.
  if (isLong(given)) return given;
  return column == SQL_WLONGVARCHAR && (isNarrow(given) || isWideText(given)) ? column
                                                                              : XO_TYPE_NONE;
}

// The piece is added to what the cell already holds, so a long value may arrive over several
// calls, and the order of the calls is the order of the data.
void storePiece(SqlRow& row, int slot, const SqlColNode& column, XoType type, Value piece,
                Arena& arena) {
  if (type != column.type.code) fail(Message::IncompatibleLongData, type, column.type.code);
  // Characters are converted only where their width differs from the column's. Binary data is no
  // text and goes in byte for byte.
  if (isText(type) && isWideText(type) != isWideText(piece.type))
    piece = convert(piece, type, arena);
  row.appendPiece(slot, type, piece.bytes, piece.length);
}

// The checks come before the short cut for equal types, so that a value which needs no conversion
// is still tested: an impossible date is refused by a DATE column too. The result may lie in
// `arena`, so the caller has to store it before that memory is given back.
Value inColumnType(const SqlColNode& column, Value value, Arena& arena) {
  const XoType type = column.type.code;
  if (isDateTime(value.type)) {
    value = copyValue(value, arena);  // the provider's record may lie at any address
    if (!validateDateTime(*value.dateTime, value.type)) fail(Message::InvalidDateTimeLiteral);
  }
  value = checkedDecimal(value, arena);
  // A column of XO_TYPE_ANY takes the value with the type that it came with.
  if (value.type == type || type == XO_TYPE_ANY) return value;
  Value converted;
  // A DATE can't go into a TIME column, nor the other way round.
  const bool dateForTime = isDateTime(value.type) && isDateTime(type) &&
                           value.type != SQL_TIMESTAMP && type != SQL_TIMESTAMP;
  // DATE against TIME is ruled out before convertValue is tried. A TIMESTAMP on either side goes
  // through the normal conversion.
  const Conversion outcome =
      dateForTime ? Conversion::Unsupported : convertValue(value, type, arena, converted);
  if (outcome == Conversion::Done) return converted;
  // The cause is recorded first, then the message that names the column is raised on top of it.
  if (outcome != Conversion::BadDecimal) recordCause(outcome);
  // Narrow text that can't be converted, such as 'abc' for an INTEGER, is reported by the column's
  // name. For other values the message also gives both types.
  if (isNarrow(value.type)) fail(Message::ColumnValueConversion, column.name);
  fail(Message::IncompatibleColumnValue, column.name, type, value.type);
}

// With `toScale` a NUMERIC is cut or padded to the column's scale.
void store(const SqlStmtNode& node, SqlRow& row, int slot, const SqlColNode& column, Given given,
           bool toScale = false) {
  const XoType type = column.type.code;
  // A number of the column's own type and exact size needs no check or conversion and skips the
  // rest. A null has XO_NULL_DATA as its length, fails the size test and is dealt with below.
  if (given.type == type && (isInteger(type) || isFloating(type)) && given.data &&
      given.length == fixedSize(type))
    return row.set(slot, viewOfData(type, given.data, given.length));

  auto* array = given.type == XO_TYPE_ARRAY ? static_cast<const ValueArray*>(given.data) : nullptr;
  // An array without elements counts as a null, just like the length XO_NULL_DATA.
  if (given.length == XO_NULL_DATA || (array && array->count == 0)) {
    if (!column.type.nullable) fail(Message::NullForNotNull, column.name);
    // The null still carries a type: the element type for an array column, the provider's type for
    // a column of XO_TYPE_ANY, else the column's own.
    const XoType element = isArray(type) ? xo_get_element_type(type) : type;
    return row.set(slot, Value::null(element == XO_TYPE_ANY ? given.type : element));
  }
  // The data pointer may be null only for an empty value. Null data with length 0 is accepted, but
  // null data with length 10, or a null array, fails with InvalidValueLength.
  const bool valid = isValidLength(given.type, given.length) &&
                     (given.data || (given.length == 0 && given.type != XO_TYPE_ARRAY));
  // The data is looked at only once its length has passed the test. The view may turn out shorter
  // than the given length, since text ends at a NUL, so a decimal's length is tested again on the
  // view.
  const Value value = valid && !array ? viewOfData(given.type, given.data, given.length) : Value{};
  if (!valid || (isDecimal(given.type) && !isValidLength(given.type, value.length)))
    fail(Message::InvalidValueLength, column.name, given.length, given.type);
  if (array) {
    if (!isArray(type) && type != XO_TYPE_ANY)
      fail(Message::IncompatibleColumnValue, column.name, type, given.type);
    return row.set(slot, Value::ofArray(const_cast<ValueArray*>(array), type));
  }

  Arena& arena = node.hstmt->evaluator->scratch();
  // Converted values may lie in the scratch memory that this scope gives back, so the calls that
  // put them into the row have to stay inside it.
  const Arena::Scope scope(arena);
  if (const XoType pieces = pieceType(given.type, type); pieces != XO_TYPE_NONE) {
    // Text that goes in as bytes doesn't end at a NUL.
    const bool asBytes = pieces == SQL_LONGVARBINARY && given.length > 0;
    // With an explicit length the view is made again as bytes: "ab", a NUL and "cd" with length 5
    // go in as 5 bytes, not as 2. With XO_NTS the NUL is the one mark of the end, so the view from
    // above is kept.
    return storePiece(row, slot, column, pieces,
                      asBytes ? viewOfData(pieces, given.data, given.length) : value, arena);
  }
  Value stored = inColumnType(column, value, arena);
  // Needs the caller's wish, a known scale and the connection's property together. With scale 2,
  // 12.349 becomes 12.34, as digits are cut and not rounded, and 12.5 becomes 12.50.
  if (toScale && type == SQL_NUMERIC && column.type.scale >= 0 &&
      node.hstmt->connection.properties.convertNumericValues)
    stored = convertNumericText(stored, column.type.scale, arena, Rounding::TowardZero);
  row.set(slot, stored);
}

// Puts a value into the cell of a table's column. A column that the statement doesn't use, or that
// the row has no slot for, is passed over with DAM_SUCCESS, so a provider may hand over all its
// columns without asking which are wanted.
int storeColumn(const SqlStmtNode& node, SqlRow& row, const SqlColNode* column, Given given,
                bool toScale) {
  if (!column || !column->usage) return DAM_SUCCESS;
  const int slot = row.layout->slotOf(column->tableNumber, column->columnNumber);
  if (slot == RowLayout::kNoSlot) return DAM_SUCCESS;
  // A filled cell is worth a trace, except for a chain: there the next piece of a long value is
  // added and nothing is replaced.
  if (tracing(TM_DETAIL) && !row[slot].isEmpty() && row[slot].kind != ValueKind::Chain)
    TRACE(TM_DETAIL,
          "dam_addValToRow Previous value is being replaced(hstmt=0x%lx, hrow=0x%lx, hcol=0x%lx).",
          &node, &row, column);
  return guarded(DAM_FAILURE, [&] {
    store(node, row, slot, *column, given, toScale);
    return DAM_SUCCESS;
  });
}

// Null, after a trace, for a number that no result column has.
SqlColNode* resultColumn(const char* entry, const SqlResultTable* table, int number) {
  // Without a table the count is 0, so that any number is refused below and the null pointer isn't
  // followed.
  const int count = table ? table->outputColumns.size() : 0;
  if (number >= 0 && number < count) return table->outputColumns[number];
  TRACE(TM_ERROR, "%s() Invalid ResColNum:%d passed. Valid Range is 0-%d", entry, number,
        count - 1);
  return nullptr;
}

int storeResult(const char* entry, const SqlStmtNode& node, SqlRow& row,
                const SqlResultTable* table, int number, Given given) {
  const SqlColNode* column = resultColumn(entry, table, number);
  // The number is checked by resultColumn first, because it also indexes outputSlots. The slot is
  // then tested against this row, which may have fewer cells than the table's slots reach.
  if (!column || table->outputSlots[number] >= row.slotCount) return DAM_FAILURE;
  return guarded(DAM_FAILURE, [&] {
    store(node, row, table->outputSlots[number], *column, given);
    return DAM_SUCCESS;
  });
}

void dumpValue(DAM_HROW hrow, const SqlColNode* column, Given given) {
  dump("dam_addValToRow(hrow=0x%lx)\nColumn:<%ls> iXoType:<%d> lColVallen:<%ld>\n", hrow,
       column ? column->name.c_str() : u"NULL", given.type, given.length);
  // The dump runs before addAnyValue replaces XO_TYPE_COLUMN, so the type has to be looked up here
  // as well.
  if (given.type == XO_TYPE_COLUMN && column) given.type = column->type.code;
  Arena arena;
  // Data whose length doesn't fit its type is not read at all, but shown as <?>.
  const bool readable = given.length == XO_NULL_DATA || isValidLength(given.type, given.length);
  if (!readable) return dumpText("Value:<?>\n");
  const Value value = flatten(copyData(given.type, given.data, given.length, arena), arena);
  dumpText(value.isNull() ? "Value:<NULL>\n" : printTypedValue(value));
}

// The full road behind dam_addValToRow, for all that its short cuts leave: traced calls, nulls,
// values of another type, pieces of long data and cells that are already filled.
[[gnu::noinline]] int addAnyValue(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type,
                                  const void* data, int length) {
  TRACE(TM_CALL,
        "dam_addValToRow(hstmt=0x%lx, hrow=0x%lx, hcol=0x%lx, XoType=%d, Length=%ld) called.",
        hstmt, hrow, hcol, type, length);
  // The dump has a guard of its own, so that a failure while printing doesn't keep the value from
  // being stored.
  if (verbose(kVerboseRows)) guarded([&] { dumpValue(hrow, hcol, {type, data, length}); });
  // For an array column the data is a whole array, so the type becomes XO_TYPE_ARRAY. In
  // storeElement the same XO_TYPE_COLUMN means the element type.
  if (type == XO_TYPE_COLUMN && hcol)
    type = isArray(hcol->type.code) ? XO_TYPE_ARRAY : hcol->type.code;
  return storeColumn(*hstmt, *hrow, hcol, {type, data, length}, true);
}

// The short cuts for what most values are: of their column's type, and the first for their cell.
template <class Number, XoType kType>
bool storeNumber(Value& cell, XoType type, const void* data, int length) {
  // The size must match exactly, for instance 4 bytes for SQL_INTEGER. On a mismatch the cell
  // stays as it was and the caller tries the next type.
  if (type != kType || length != sizeof(Number)) return false;
  // The provider's buffer may lie at any address, so the number can't be read through a plain
  // pointer to its type.
  const auto number = platform::loadUnaligned<Number>(data);
  if constexpr (std::is_integral_v<Number>) {
    cell = Value::ofInteger(number, kType);
  } else {
    cell = Value::ofDouble(number, kType);
  }
  return true;
}

[[gnu::noinline]] int storeText(SqlRow& row, Value& cell, XoType type, const char* text,
                                int length) {
  return guarded(DAM_FAILURE, [&] {
    // A given length is an upper bound: the text ends at the first NUL before it, so "ab", a NUL
    // and "cd" with length 5 gives 2 characters.
    const size_t size = length == XO_NTS ? std::strlen(text) : strnlen(text, length);
    // The text is copied into the row's pool, which leaves the provider free to use its buffer
    // again.
    cell = copyText(std::string_view(text, size), type, *row.pool);
    // Has to come after the copy, because that assignment replaces the whole cell, flags included.
    cell.flags = Value::kPooled;
    return DAM_SUCCESS;
  });
}

int freeRow(SqlRow* row) {
  if (!row) return DAM_SUCCESS;
  TableRun& run = TableRun::of(*row);
  // The row is given back to the run only if reusedRow doesn't keep it. A kept row can be handed
  // out again by dam_allocRow, so the provider must not touch it after this call.
  if (!run.reusedRow().keepRejected(row)) guarded([&] { run.freeRow(row); });
  return DAM_SUCCESS;
}

// After a failure: whether it was the time-out, which is then traced.
bool noteTimeout(const char* entry) {
  // Looks at the latest error only, so it has to be called before another one is recorded.
  if (currentErrors().empty() ||
      currentErrors().back().sqlState != sqlStateOf(Message::QueryTimeout))
    return false;
  TRACE(TM_ERROR, "%s() Timeout elapsed.", entry);
  return true;
}

// A false from the run means that no more rows are wanted and becomes DAM_ABORT_OPERATION. A
// failure stays DAM_FAILURE, unless it was the time-out, which also tells the provider to stop.
int addRow(const SqlStmtNode& node, SqlRow* row, bool mayHoldResultsOnly) {
  const int status = guarded(DAM_FAILURE, [&] {
    return runOf(node).addRowToTable(row, mayHoldResultsOnly) ? DAM_SUCCESS : DAM_ABORT_OPERATION;
  });
  return status == DAM_FAILURE && noteTimeout("dam_addRowToTable") ? DAM_ABORT_OPERATION : status;
}

int traceVerdict(const char* entry, int verdict) {
  TRACE(TM_CALL, "%s() returns. %s.", entry,
        verdict == DAM_TRUE    ? "Target row is valid"
        : verdict == DAM_FALSE ? "Target row is invalid"
                               : "Error validating the row");
  return verdict;
}

DAM_HARRAY allocArray(const SqlStmtNode& node, int capacity) {
  // A negative capacity becomes 0. Such an array can be made, but storeElement refuses any element
  // for it.
  return newArray(std::max(capacity, 0), runOf(node).blockTree());
}

int storeElement(const SqlStmtNode& node, ValueArray& array, const SqlColNode& column, int element,
                 Given given) {
  return guarded(DAM_FAILURE, [&] {
    if (given.type == XO_TYPE_COLUMN) given.type = xo_get_element_type(column.type.code);
    // The capacity is fixed when the array is made: with capacity 3 the elements 0 to 2 are
    // accepted and 3 fails.
    if (element < 0 || element >= array.capacity) fail(Message::ArrayElement, column.name);
    // The value is copied into the run's block tree, where allocArray put the array too, so it
    // doesn't depend on the provider's buffer.
    const Value value =
        copyValue(viewOfData(given.type, given.data, given.length), runOf(node).blockTree());
    while (array.count < element) array.elements[array.count++] = Value::null(given.type);
    // The loop above has filled any gap with nulls. If the count is 1 and element 3 is stored,
    // elements 1 and 2 become null and the count becomes 4.
    array.elements[element] = value;
    array.count = element + 1;
    return DAM_SUCCESS;
  });
}

int storeBlock(const char* entry, const SqlStmtNode& node, ValueArray& array,
               const SqlColNode& column, int count, int first, Given block) {
  // A block is cut up by the fixed size of its type, so just SQL_INTEGER and the floating types
  // are accepted. With a count of 0 the type doesn't matter.
  if (count > 0 && block.type != SQL_INTEGER && !isFloating(block.type)) {
    TRACE(TM_ERROR, "%s() Not supported for XoType:%d", entry, block.type);
    return DAM_FAILURE;
  }
  for (int i = 0; i < count; ++i) {
    const char* data = static_cast<const char*>(block.data);
    // The third double of a block, with i = 2, starts at byte 16. A null block stays null for each
    // element and is not moved forward.
    if (data) data += static_cast<size_t>(i) * fixedSize(block.type);
    // The length describes one element, not the block. When an element fails, those before it stay
    // in the array.
    if (storeElement(node, array, column, first + i, {block.type, data, block.length})) {
      TRACE(TM_ERROR, "%s() Error adding value for element:%d", entry, first + i);
      return DAM_FAILURE;
    }
  }
  return DAM_SUCCESS;
}

}  // namespace

DAM_HROW dam_allocRow(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  // A used row is handed out only while nobody traces or dumps. With no run or no such row,
  // control falls through to the full way, where runOf reports the missing run.
  if (hstmt->run && !tracing(TM_CALL) && !mayBeVerbose(kVerboseRows)) {
    if (SqlRow* const row = hstmt->run->reusedRow().take()) return row;
  }
  return guarded(nullptr, [&] {
    SqlRow* row = runOf(*hstmt).newRow();
    if (verbose(kVerboseRows)) dump("dam_allocRow(hstmt=0x%lx) returns hrow=0x%lx\n", hstmt, row);
    return row;
  });
}

DAM_HROW damex_allocRow(DAM_HSTMT hstmt) {
  SqlRow* row = guarded(nullptr, [&] { return runOf(*hstmt).newRow(); });
  TRACE(TM_CALL, "%s() returns. hrow=0x%lx.", __func__, row);
  return row;
}

DAM_HROW dam_allocOutputRow(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return guarded(nullptr, [&] { return runOf(*hstmt).newOutputRow(); });
}

DAM_HROW dam_copyRow(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE_HANDLE(hrow);
  return guarded(nullptr, [&] {
    SqlRow* copy = runOf(*hstmt).newRow();
    // The two rows may differ in their number of slots, so just the slots that both have are
    // copied. The others stay as newRow left them.
    for (int slot = 0; slot < std::min(copy->slotCount, hrow->slotCount); ++slot)
      copy->set(slot, (*hrow)[slot]);
    return copy;
  });
}

int dam_freeRow(DAM_HROW hrow) {
  TRACE_HANDLE(hrow);
  return freeRow(hrow);
}

int damex_freeRow(DAM_HROW hrow) {
  TRACE_HANDLE(hrow);
  return freeRow(hrow);
}

int dam_addValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type, const void* data,
                    int length) {
  // The short cut needs a value of the column's own type, which spares any conversion, and no
  // trace or dump, which addAnyValue would write.
  if (hcol && data && type == hcol->type.code && !tracing(TM_CALL) && !mayBeVerbose(kVerboseRows)) {
    const int slot = hrow->layout->slotOf(hcol->tableNumber, hcol->columnNumber);
    // Only an empty cell may be written directly. A filled one goes the full way, where a
    // replacement is traced and a piece of long data is appended.
    if (slot != RowLayout::kNoSlot && hcol->usage && (*hrow)[slot].isEmpty()) {
      Value& cell = hrow->cells()[slot];
      if (storeNumber<int32_t, SQL_INTEGER>(cell, type, data, length) ||
          storeNumber<double, SQL_DOUBLE>(cell, type, data, length) ||
          storeNumber<int64_t, SQL_BIGINT>(cell, type, data, length)) {
        return DAM_SUCCESS;
      }
      // XO_NULL_DATA is kept out, because the test whether the column admits nulls is made in
      // store.
      if ((type == SQL_VARCHAR || type == SQL_CHAR) && (length >= 0 || length == XO_NTS))
        return storeText(*hrow, cell, type, static_cast<const char*>(data), length);
    }
  }
  return addAnyValue(hstmt, hrow, hcol, type, data, length);
}

int damex_addColValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type, const void* data,
                         int length) {
  TRACE_HANDLE(hrow);
  // Passes false for `toScale`, so store doesn't cut or pad a NUMERIC to the column's scale as it
  // does for dam_addValToRow.
  return storeColumn(*hstmt, *hrow, hcol, {type, data, length}, false);
}

int damex_addResValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, int resultColumn, int type,
                         const void* data, int length) {
  TRACE_HANDLE(hrow);
  // The result table is that of the row, not of the statement. The parameter hides the function
  // resultColumn here, and storeResult does the lookup.
  return storeResult(__func__, *hstmt, *hrow, &resultTableOf(*hrow), resultColumn,
                     {type, data, length});
}

int dam_addColAliasValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcolAlias, int type,
                            const void* data, int length) {
  TRACE_HANDLE(hrow);
  // In a join the select list and result table are taken from the last statement, whichever
  // statement the provider is working on.
  const SqlStmtNode& last = joinOf(*hstmt) ? *joinOf(*hstmt)->joinStmts.back() : *hstmt;
  if (!last.resultTable) {
    TRACE(TM_ERROR, "%s(): Unexpected error. ResColMap not found", __func__);
    return DAM_FAILURE;
  }
  // The handle is one that dam_describeColResAlias gave out. Its resultPosition is the index into
  // the result table's columns.
  const int status = storeResult(__func__, *hstmt, *hrow, last.resultTable,
                                 hcolAlias->resultPosition, {type, data, length});
  TRACE(TM_CALL, "%s() Returning with RetCode=%d", __func__, status);
  return status;
}

int dam_addResValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, int number, int type, const void* data,
                       int length) {
  TRACE_HANDLE(hrow);
  DatabaseExchange* exchange = hstmt->exchange;
  if (!exchange) {
    TRACE(TM_ERROR, "%s() The connection does not run distributed queries.", __func__);
    return DAM_FAILURE;
  }
  if (number < 0 || number >= exchange->columnCount()) {
    TRACE(TM_ERROR, "%s() Invalid ResColNum:%d passed. Valid Range is 0-%d", __func__, number,
          exchange->columnCount() - 1);
    return DAM_FAILURE;
  }
  return guarded(DAM_FAILURE, [&] {
    // The value goes to the exchange and not into the row. It is copied into the exchange's
    // rowMemory, so the provider's buffer is free afterwards.
    exchange->setValue(number, copyData(type, data, length, exchange->rowMemory));
    return DAM_SUCCESS;
  });
}

int dam_addCharValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type,
                        const DAM_WCHAR* data, int length, int alias, int passThrough,
                        int resultColumn) {
  TRACE(TM_CALL,
        "%s(hstmt=0x%lx, hrow=0x%lx, hcol=0x%lx, XoType=%d, data=0x%lx, "
        "Length=%ld,AliasFlag=%d,PassThroughFlag=%d,ResColFlag=%d) called.",
        __func__, hstmt, hrow, hcol, type, static_cast<const void*>(data), length, alias,
        passThrough, resultColumn);
  return guarded(DAM_FAILURE, [&] {
    Evaluation evaluation(*hstmt->hstmt);
    const Value text =
        convert(viewOfData(SQL_WCHAR, data, length), SQL_CHAR, evaluation->scratch());
    // The length of a null value doesn't say that it is null, so XO_NULL_DATA has to be passed on
    // in its place.
    const int size = text.isNull() ? XO_NULL_DATA : text.length;
    // With both flags, `hcol` is no handle but the number of a result column.
    if (passThrough && resultColumn)
      return damex_addResValToRow(hstmt, hrow, reinterpret_cast<intptr_t>(hcol), SQL_CHAR,
                                  text.bytes, size);
    // `passThrough` wins over `alias`, and `resultColumn` counts only together with `passThrough`.
    // So with alias = 1 and passThrough = 0 the text goes to dam_addColAliasValToRow.
    const auto add = passThrough ? damex_addColValToRow
                     : alias     ? dam_addColAliasValToRow
                                 : dam_addValToRow;
    return add(hstmt, hrow, hcol, SQL_CHAR, text.bytes, size);
  });
}

int dam_addRowToTable(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  const int status = addRow(*hstmt, hrow, false);
  if (verbose(kVerboseRows)) {
    guarded([&] {
      dump("dam_addRowToTable(hrow=0x%lx) returns %s\n", hrow,
           status == DAM_SUCCESS           ? "DAM_SUCCESS"
           : status == DAM_ABORT_OPERATION ? "ABORT_OPERATION"
                                           : "DAM_FAILIRE");
    });
  }
  return status;
}

int damex_addRowToTable(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  // Differs from dam_addRowToTable in the last argument, which tells the run that the row may hold
  // nothing but result values.
  return addRow(*hstmt, hrow, true);
}

int dam_addOutputRow(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  return guarded(DAM_FAILURE, [&] {
    runOf(*hstmt).addOutputRow(hrow);
    return DAM_SUCCESS;
  });
}

int dam_isTargetRow(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  const int verdict = guarded(DAM_ERROR, [&]() -> int { return runOf(*hstmt).isTargetRow(*hrow); });
  // The time-out is just traced here. The verdict stays DAM_ERROR, whereas addRow turns it into
  // DAM_ABORT_OPERATION.
  if (verdict == DAM_ERROR) [[unlikely]]
    noteTimeout(__func__);
  if (verbose(kVerboseRows)) {
    guarded([&] {
      dump("dam_isTargetRow(hrow=0x%lx) returns %s\n", hrow,
           verdict == DAM_ERROR ? "ERROR"
           : verdict            ? "TRUE"
                                : "FALSE");
    });
  }
  return traceVerdict(__func__, verdict);
}

int dam_isTargetRowForConditionList(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCONDLIST hCondList) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx, hCondList=0x%lx) called.", __func__, hstmt, hrow,
        hCondList);
  // Without a list there is nothing to test, and a list that the provider has applied itself is
  // taken as fulfilled.
  if (!hCondList || hCondList->appliedByProvider) return traceVerdict(__func__, DAM_TRUE);
  // The list is a copy that lasts for one call, so the evaluator must keep no notes on it.
  return traceVerdict(
      __func__, guarded(DAM_ERROR, [&]() -> int {
        // A row without an outer row borrows the run's for the length of the test, so that
        // conditions can refer to it. The old value is put back on leaving, also after a failure.
        const platform::ScopedValue outer(hrow->outer,
                                          hrow->outer ? hrow->outer : runOf(*hstmt).outerRow());
        // An OR list holds if some condition is true, an AND list if none is false or unknown.
        const bool any = hCondList->type == ListType::kOr;
        // For OR the search is for a condition that holds, and finding one gives true. For AND it
        // is for one that doesn't hold, and finding one gives false == true, hence false. An empty
        // AND list is therefore true and an empty OR list false.
        return any == std::ranges::any_of(hCondList->conditions, [&](const SqlCond* condition) {
                 return hstmt->hstmt->evaluator->holdsOnce(*condition, hrow) == any;
               });
      }));
}

DAM_HARRAY dam_allocArray(DAM_HSTMT hstmt, DAM_HCOL hcol, int capacity) {
  TRACE_HANDLE(hcol);
  return guarded(nullptr, [&] {
    if (!isArray(hcol->type.code)) fail(Message::NotAnArray, hcol->name);
    // A capacity below 1 asks for the column's declared length. If that is below 1 as well, the
    // call fails and doesn't return an array that can take nothing.
    if (capacity < 1) capacity = hcol->type.length;
    if (capacity < 1) fail(Message::InvalidCardinality, capacity, hcol->name);
    return allocArray(*hstmt, capacity);
  });
}

DAM_HARRAY damex_allocArray(DAM_HSTMT hstmt, int capacity) {
  TRACE_HANDLE(hstmt);
  return guarded(nullptr, [&] { return allocArray(*hstmt, capacity); });
}

int dam_addValToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, DAM_HCOL hcol, int element, int type,
                      const void* data, int length) {
  TRACE_HANDLE(hArray);
  // Elements for a column that the statement doesn't use are dropped with DAM_SUCCESS, as
  // storeColumn does with single values.
  if (!hcol->usage) return DAM_SUCCESS;
  return storeElement(*hstmt, *hArray, *hcol, element, {type, data, length});
}

int dam_addBlockValuesToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, DAM_HCOL hcol, int count,
                              int firstElement, int type, const void* block, int length) {
  TRACE_HANDLE(hArray);
  if (!hcol->usage) return DAM_SUCCESS;
  return storeBlock(__func__, *hstmt, *hArray, *hcol, count, firstElement, {type, block, length});
}

int damex_addResValToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, int number, int element, int type,
                           const void* data, int length) {
  TRACE_HANDLE(hArray);
  // The number is looked up in this statement's own result table, and the column found supplies
  // the element type and the name for messages.
  const SqlColNode* column = resultColumn(__func__, hstmt->resultTable, number);
  if (!column) return DAM_FAILURE;
  return storeElement(*hstmt, *hArray, *column, element, {type, data, length});
}

int damex_addBlockResValuesToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, int number, int count,
                                   int firstElement, int type, const void* block, int length) {
  TRACE_HANDLE(hArray);
  const SqlColNode* column = resultColumn(__func__, hstmt->resultTable, number);
  if (!column) return DAM_FAILURE;
  return storeBlock(__func__, *hstmt, *hArray, *column, count, firstElement, {type, block, length});
}

DAM_HROWSET dam_allocRowSet(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return guarded(nullptr, [&] {
    // Without a run the result is null and no error is recorded, unlike in dam_allocRow.
    SqlRowList* set = hstmt->run ? hstmt->run->newRowSet() : nullptr;
    TRACE(TM_CALL, "dam_allocRowSet(hstmt=0x%lx) returns. hrowset=0x%lx.", hstmt, set);
    if (verbose(kVerboseRows)) dump("dam_allocRowSet returns hrowset=0x%lx\n", set);
    return set;
  });
}

int dam_addRowToRowSet(DAM_HROWSET hrowset, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hrowset=0x%lx, hrow=0x%lx) called.", __func__, hrowset, hrow);
  return guarded(DAM_FAILURE, [&] {
    hrowset->rows.push_back(hrow);
    if (verbose(kVerboseRows))
      dump("dam_addRowToRowSet(hrowset=0x%lx, hrow=0x%lx) returns DAM_SUCCESS\n", hrowset, hrow);
    return DAM_SUCCESS;
  });
}

int dam_addJoinRowSet(DAM_HROWSET hrowset, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hrowset=0x%lx, hrow=0x%lx) called.", __func__, hrowset, hrow);
  return guarded(DAM_FAILURE, [&] {
    // The run is found through the row, since the call gets no statement handle.
    TableRun::of(*hrow).attachRowSet(*hrow, hrowset);
    if (verbose(kVerboseRows))
      dump("dam_addJoinRowSet(hrowset=0x%lx, hrow=0x%lx) returns DAM_SUCCESS\n", hrowset, hrow);
    return DAM_SUCCESS;
  });
}

int dam_freeRowSet(DAM_HROWSET hrowset) {
  TRACE_HANDLE(hrowset);
  // The set knows the run that owns it, so no statement is needed. A null handle is accepted.
  if (hrowset) guarded([&] { hrowset->owner->freeRowSet(hrowset); });
  return DAM_SUCCESS;
}
