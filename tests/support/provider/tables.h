// Tables in memory. Rows never change: an update puts another row under the same number, so a
// cursor keeps what it has seen and a rollback only has to put the old rows back. Connections see
// each other's changes at once.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "tests/support/provider/cell.h"

namespace provider {

struct Name {
  std::string qualifier, owner, name;
  // Parts that `wanted` leaves empty match anything.
  bool matches(const Name& wanted) const;
};

struct Column {
  std::string name;
  int type;
  std::string typeName;
  int length, precision, scale;
  bool nullable = true;
};
// From a type's SQL name, such as INTEGER or VARCHAR.
Column columnOf(std::string name, std::string_view typeName);

struct CellOrder {
  bool operator()(const Cell& a, const Cell& b) const { return compare(a, b) < 0; }
};

struct Index {
  std::string name;
  std::vector<int> columns;
  bool unique = false, primary = false;
  std::multimap<Cell, int64_t, CellOrder> rows;  // their numbers, by the first column
};

struct ForeignKey {
  std::string name, column;
  Name referenced;
  std::string referencedColumn;
  int sequence;
};

using RowRef = std::shared_ptr<const Row>;

struct Table {
  Name name;
  std::string type = "TABLE";
  std::vector<Column> columns;
  std::vector<Index> indexes;
  std::vector<ForeignKey> foreignKeys;
  std::map<int64_t, RowRef> rows;
  int64_t nextNumber = 0;
  std::optional<int64_t> computedRows;  // a series has no rows but these

  int columnNamed(std::string_view column) const;
  const Index* indexOn(int column) const;
  void addIndex(Index index);
  // Null removes the row. Returns the one that was there.
  RowRef put(int64_t number, RowRef row);
  // Refuses a row whose key another row has.
  void checkKeys(int64_t number, const Row& row) const;
};
using TableRef = std::shared_ptr<Table>;

// NUM from 0, HALF = NUM / 2, LABEL = "row NUM" and X = NUM / 4.0, with a unique index on NUM.
TableRef makeSeries(Name name, int64_t rows);

// Both ends belong to it; an end that is NULL is open.
struct Range {
  Cell low, high;
};

// The rows of a table in the order of their numbers, as they were when it was made.
class Rows {
 public:
  explicit Rows(const Table& table);
  // At least those in which the first column of `index` lies in one of the ranges.
  Rows(const Table& table, const Index& index, const std::vector<Range>& ranges);
  explicit Rows(std::vector<Row> rows);

  // It lasts until the next call.
  const Row* next();
  int64_t number() const { return number_; }

 private:
  std::vector<std::pair<int64_t, RowRef>> stored_;
  std::vector<std::pair<int64_t, int64_t>> spans_;  // of a series, without their ends
  size_t place_ = 0;
  int64_t number_ = -1;
  Row computed_;
};

// What a transaction has replaced.
struct Change {
  TableRef table;
  int64_t number;
  RowRef before;
};
using UndoLog = std::vector<Change>;
void undo(UndoLog& log, size_t keep = 0);

struct Branch {
  DamXid xid;
  UndoLog changes;
  bool prepared = false;
};

struct Database {
  std::recursive_mutex mutex;
  std::vector<TableRef> tables;
  std::vector<Branch> branches;

  TableRef find(const Name& name);
  TableRef get(const Name& name);  // or refuses
};

}  // namespace provider
