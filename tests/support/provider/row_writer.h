// Puts the provider's rows into the engine's, and takes values the other way.
#pragma once

#include "tests/support/provider/connection.h"

namespace provider {

// Long values go in several pieces, and the wide provider gives ASCII texts as wide ones.
// `add` takes a type, data and a length.
template <class Add>
void giveCell(const Cell& cell, bool wide, Add add) {
  constexpr int kPieceUnits = 1000;
  if (cell.null || !isLong(cell.type)) {
    const bool asWide = wide && !cell.null && (cell.type == SQL_CHAR || cell.type == SQL_VARCHAR);
    const std::u16string units = asWide ? widen(cell.bytes) : u"";
    if (asWide && units.size() == cell.bytes.size() && units.find(u'\uFFFD') == units.npos)
      return check(add(SQL_WVARCHAR, units.c_str(), units.size()));
    return check(add(cell.type, cell.bytes.data(), cell.length()));
  }
  const size_t unit = isWide(cell.type) ? sizeof(DAM_WCHAR) : 1;
  for (int done = 0; done == 0 || done < cell.length(); done += kPieceUnits) {
    check(add(cell.type, cell.bytes.data() + done * unit,
              std::min(kPieceUnits, cell.length() - done)));
  }
}

class RowWriter {
 public:
  RowWriter(Connection& connection, DAM_HSTMT hstmt, const Table& table);

  // A row with the values of its conditions, if the engine's test accepts it; else null.
  DAM_HROW accepted(const Row& row);
  // Adds the other values.
  void complete(DAM_HROW target, const Row& row);
  // A row with all its values, untested.
  DAM_HROW whole(const Row& row);

 private:
  using Targets = std::vector<std::pair<DAM_HCOL, int>>;  // with the table's column
  void fill(DAM_HROW target, const Targets& columns, const Row& row);

  Connection& connection_;
  const DAM_HSTMT hstmt_;
  const std::string tableName_;
  Targets early_, late_;
  bool spoiled_ = false;
};

// The pairs of an INSERT, UPDATE or CALL, by the names of their columns.
std::vector<std::pair<std::string, Cell>> valuesOf(DAM_HSTMT hstmt, DAM_HROW row);
Row emptyRow(const Table& table);

}  // namespace provider
