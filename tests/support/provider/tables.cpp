/*
 * Keeps tables in memory: rows by number with indexes beside them, and series whose rows are
 * computed when read. Table::put changes a row, brings the indexes along and returns the former
 * row, which undo can put back. Readers walk a Rows, which holds its own references to the stored
 * rows it chose, so later changes don't disturb it. Making a Rows from a table takes no lock; that
 * is left to the caller.
 */
#include "tests/support/provider/tables.h"

#include <algorithm>
#include <charconv>

namespace provider {
namespace {

struct TypeRow {
  const char* name;
  int type, length, precision, scale = 0;
};
constexpr int kLong = INT32_MAX;
constexpr TypeRow kTypes[] = {{"BIT", SQL_BIT, 1, 1},
                              {"SMALLINT", SQL_SMALLINT, 2, 5},
                              {"INTEGER", SQL_INTEGER, 4, 10},
                              {"BIGINT", SQL_BIGINT, 8, 19},
                              {"NUMERIC", SQL_NUMERIC, 20, 18, 2},
                              {"DOUBLE", SQL_DOUBLE, 8, 15},
                              {"DATE", SQL_DATE, 6, 10},
                              {"TIME", SQL_TIME, 6, 8},
                              {"TIMESTAMP", SQL_TIMESTAMP, 16, 19},
                              {"VARCHAR", SQL_VARCHAR, 255, 255},
                              {"WVARCHAR", SQL_WVARCHAR, 510, 255},
                              {"VARBINARY", SQL_VARBINARY, 255, 255},
                              {"LONGVARCHAR", SQL_LONGVARCHAR, kLong, kLong},
                              {"LONGVARBINARY", SQL_LONGVARBINARY, kLong, kLong}};

template <class Number>
void overwrite(Cell& cell, Number number) {
  std::memcpy(cell.bytes.data(), &number, sizeof number);
}

}  // namespace

// Only wanted may leave parts out: the table A.T fits a request for T, while a table T without an
// owner doesn't fit a request for A.T.
bool Name::matches(const Name& wanted) const {
  const auto fits = [](const std::string& part, const std::string& asked) {
    return asked.empty() || sameName(part, asked);
  };
  return fits(name, wanted.name) && fits(owner, wanted.owner) && fits(qualifier, wanted.qualifier);
}

Column columnOf(std::string name, std::string_view typeName) {
  for (const TypeRow& row : kTypes) {
    if (sameName(row.name, typeName))
      return {std::move(name), row.type, row.name, row.length, row.precision, row.scale};
  }
  refuse("HY000", "No such type: " + std::string(typeName));
}

int Table::columnNamed(std::string_view column) const {
  for (size_t i = 0; i < columns.size(); ++i) {
    if (sameName(columns[i].name, column)) return i;
  }
  refuse("42S22", "No such column: " + std::string(column));
}

const Index* Table::indexOn(int column) const {
  for (const Index& index : indexes) {
    if (index.columns.front() == column) return &index;
  }
  return nullptr;
}

void Table::addIndex(Index index) {
  for (const auto& [number, row] : rows) index.rows.emplace((*row)[index.columns.front()], number);
  indexes.push_back(std::move(index));
  // The index has to be in the list by now, as checkKeys goes through indexes. A duplicate takes
  // it out again, so a refused index leaves the table as it was.
  try {
    for (const auto& [number, row] : rows) checkKeys(number, *row);
  } catch (const Refusal&) {
    indexes.pop_back();
    throw;
  }
}

// A null row deletes, and a null result means that the number had no row before.
RowRef Table::put(int64_t number, RowRef row) {
  const auto old = rows.extract(number);
  for (Index& index : indexes) {
    const int column = index.columns.front();
    if (old) {
      // Rows can share a key, so this walks on from the first of them to the entry of this number.
      // It relies on each stored row having an entry in every index.
      auto entry = index.rows.lower_bound((*old.mapped())[column]);
      while (entry->second != number) ++entry;
      index.rows.erase(entry);
    }
    if (row) index.rows.emplace((*row)[column], number);
  }
  if (row) rows.emplace(number, std::move(row));
  return old ? old.mapped() : nullptr;
}

void Table::checkKeys(int64_t number, const Row& row) const {
  for (const Index& index : indexes) {
    if (!index.unique) continue;
    // Entries are keyed by the first column alone, so this finds the candidates and the full key
    // is compared below. The row's own number is passed over, so the check also works with the row
    // already in place.
    for (auto [entry, end] = index.rows.equal_range(row[index.columns[0]]); entry != end; ++entry) {
      const Row& other = *rows.at(entry->second);
      const auto same = [&](int column) {
        return satisfies(row[column], SQL_OP_EQUAL, other[column]);
      };
      if (entry->second != number && std::ranges::all_of(index.columns, same))
        refuse("23000", "Duplicate key in index " + index.name);
    }
  }
}

TableRef makeSeries(Name name, int64_t rows) {
  auto table = std::make_shared<Table>();
  table->name = std::move(name);
  table->columns = {columnOf("NUM", "INTEGER"), columnOf("HALF", "INTEGER"),
                    columnOf("LABEL", "VARCHAR"), columnOf("X", "DOUBLE")};
  table->columns.front().nullable = false;
  table->indexes.push_back({table->name.name + "_NUM", {0}, true, true});
  table->computedRows = rows;
  return table;
}

Rows::Rows(const Table& table) : stored_(table.rows.begin(), table.rows.end()) {
  if (table.computedRows) spans_ = {{0, *table.computedRows}};
}

Rows::Rows(const Table& table, const Index& index, const std::vector<Range>& ranges) {
  for (const auto& [low, high] : ranges) {
    if (table.computedRows) {
      // Spans are half-open: 3 to 7 becomes {3, 8}, and ends beyond the table are cut off. The
      // bounds are taken as row numbers, which fits the NUM column of makeSeries.
      spans_.emplace_back(
          low.null ? 0 : std::max<int64_t>(low.integer(), 0),
          std::min(*table.computedRows, high.null ? INT64_MAX : high.integer() + 1));
    }
    for (auto entry = index.rows.lower_bound(low);
         entry != index.rows.end() && (high.null || compare(entry->first, high) <= 0); ++entry) {
      stored_.emplace_back(entry->second, table.rows.at(entry->second));
    }
  }
  // Ranges can overlap, and a row found through two of them must come once. Sorting also restores
  // the order of row numbers, on which next() relies for spans.
  std::ranges::sort(spans_);
  std::ranges::sort(stored_);
  stored_.erase(std::unique(stored_.begin(), stored_.end()), stored_.end());
}

Rows::Rows(std::vector<Row> rows) {
  for (Row& row : rows) stored_.emplace_back(stored_.size(), std::make_shared<Row>(std::move(row)));
}

const Row* Rows::next() {
  if (place_ < stored_.size()) {
    number_ = stored_[place_].first;
    return stored_[place_++].second.get();
  }
  // Passes over spans that are used up. After {3, 8} has given 7, a span {5, 10} goes on with 8
  // and 9, not with 5 again.
  while (place_ < spans_.size() &&
         std::max(number_ + 1, spans_[place_].first) >= spans_[place_].second) {
    ++place_;
  }
  if (place_ >= spans_.size()) return nullptr;
  number_ = std::max(number_ + 1, spans_[place_].first);

  // One Row serves for the computed rows and is overwritten in place, so a returned pointer holds
  // good until the next call. Number 7 gives 7, 3, "row 7" and 1.75.
  if (computed_.empty()) {
    computed_ = {Cell::ofNumber(SQL_INTEGER, 0), Cell::ofNumber(SQL_INTEGER, 0), Cell::ofText(""),
                 Cell::ofNumber(SQL_DOUBLE, 0.0)};
  }
  char label[32] = "row ";
  overwrite<int32_t>(computed_[0], number_);
  overwrite<int32_t>(computed_[1], number_ / 2);
  computed_[2].bytes.assign(label, std::to_chars(label + 4, std::end(label), number_).ptr - label);
  overwrite<double>(computed_[3], number_ / 4.0);
  return &computed_;
}

void undo(UndoLog& log, size_t keep) {
  // Newest first, so a row changed twice ends as it was before the first change. Entries up to
  // keep stay in the log.
  for (; log.size() > keep; log.pop_back())
    log.back().table->put(log.back().number, log.back().before);
}

TableRef Database::find(const Name& name) {
  const std::lock_guard lock(mutex);
  for (const TableRef& table : tables) {
    if (table->name.matches(name)) return table;
  }
  return nullptr;
}

TableRef Database::get(const Name& name) {
  // For callers that can't go on without the table; find leaves a missing one to its caller as
  // null.
  if (TableRef table = find(name)) return table;
  refuse("42S02", "No such table: " + name.name);
}

}  // namespace provider
