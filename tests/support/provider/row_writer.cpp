/*
 * Turns rows of a table into rows of the engine, and the engine's value sets back into cells. The
 * constructor divides the columns in use into those that a condition needs and the rest.
 * accepted() fills the first kind and lets the engine test the row, and complete() adds the others
 * once it has passed; whole() fills both without a test.
 */
#include "tests/support/provider/row_writer.h"

#include "tests/support/provider/width.h"

namespace provider {

RowWriter::RowWriter(Connection& connection, DAM_HSTMT hstmt, const Table& table)
    : connection_(connection), hstmt_(hstmt), tableName_(table.name.name) {
  for (DAM_HCOL column = dam_getFirstCol(hstmt, DAM_COL_IN_USE); column;
       column = dam_getNextCol(hstmt)) {
    // A column used both in a condition and elsewhere goes into early_ alone, so its value is
    // given once.
    int usage = 0;
    dam_describeCol(column, nullptr, nullptr, nullptr, &usage);
    (usage & DAM_COL_IN_CONDITION ? early_ : late_)
        .emplace_back(column, table.columnNamed(columnNameOf(column)));
  }
}

void RowWriter::fill(DAM_HROW target, const Targets& columns, const Row& row) {
  for (const auto& [column, place] : columns) {
    giveCell(row[place], kIsWide, [&, column = column](int type, const void* data, int length) {
      return dam_addValToRow(hstmt_, target, column, type, data, spoiled_ ? length - 1 : length);
    });
  }
}

DAM_HROW RowWriter::accepted(const Row& row) {
  // Stays set until the next accepted(), so complete() shortens the values of the same row too: a
  // length of 5 is given as 4.
  spoiled_ = !connection_.note("row", tableName_);
  DAM_HROW target = check(dam_allocRow(hstmt_));
  fill(target, early_, row);
  const int verdict = dam_isTargetRow(hstmt_, target);
  if (verdict == DAM_TRUE) return target;
  dam_freeRow(target);
  if (verdict == DAM_ERROR) throw Refusal{};
  return nullptr;
}

void RowWriter::complete(DAM_HROW target, const Row& row) { fill(target, late_, row); }

DAM_HROW RowWriter::whole(const Row& row) {
  DAM_HROW target = check(dam_allocRow(hstmt_));
  fill(target, early_, row);
  fill(target, late_, row);
  return target;
}

std::vector<std::pair<std::string, Cell>> valuesOf(DAM_HSTMT hstmt, DAM_HROW row) {
  std::vector<std::pair<std::string, Cell>> values;
  for (DAM_HVALUESET pair = dam_getFirstValueSet(hstmt, row); pair;
       pair = dam_getNextValueSet(hstmt)) {
    DAM_HCOL column = dam_getColToSet(pair);
    int type = 0;
    dam_describeCol(column, nullptr, nullptr, &type, nullptr);
    // Long values are read as binary whatever their type, though the cell keeps the type of its
    // column.
    const int asked = isLong(type) ? SQL_LONGVARBINARY : type;
    Cell& cell = values.emplace_back(columnNameOf(column), Cell{type}).second;
    // Pieces of 1000 and 200 bytes, the first with DAM_RESULT_PENDING and the last with success,
    // add up to 1200.
    for (int status = DAM_RESULT_PENDING; status == DAM_RESULT_PENDING;) {
      const void* data = nullptr;
      int length = 0;
      status = dam_getValueToSet(pair, asked, &data, &length);
      if (status != DAM_RESULT_PENDING) check(status);
      cell.null = length == XO_NULL_DATA;
      cell.bytes += Cell::of(asked, data, length).bytes;
    }
  }
  return values;
}

Row emptyRow(const Table& table) {
  Row row;
  for (const Column& column : table.columns) row.push_back({column.type});
  return row;
}

}  // namespace provider
