// One table's part of a statement, in each reading mode. Whatever the engine hands out is taken at
// its word: rows outside a restriction are never offered, and what is marked as applied is applied.
#include <algorithm>
#include <functional>

#include "tests/support/provider/row_writer.h"
#include "tests/support/provider/width.h"

namespace provider {
namespace {

struct Condition {
  DAM_HCOND handle;
  int column;
  // A second operator of 0 means a simple condition. Otherwise the two parts form a pair such as
  // BETWEEN, with the low end in value[0] and the high end in value[1].
  int op[2];
  Cell value[2];
  bool leftToEngine;  // LIKE, and texts under an option

  bool holds(DAM_HSTMT hstmt, const Row& row) const {
    const Cell& cell = row[column];
    if (leftToEngine) {
      const int verdict =
          dam_evaluateColCond(hstmt, handle, cell.type, cell.bytes.data(), cell.length());
      if (verdict == DAM_ERROR) throw Refusal{};
      return verdict == DAM_TRUE;
    }
    const bool first = satisfies(cell, op[0], value[0]);
    if (!op[1]) return first;
    const bool second = satisfies(cell, op[1], value[1]);
    // Not (a and b) is (not a) or (not b): for NOT BETWEEN 3 AND 7, 2 passes by the first part and
    // 9 by the second.
    return op[0] & SQL_OP_NOT ? first || second : first && second;
  }

  // Both ends are inclusive, and a null cell leaves an end open. For < 5 the range still includes
  // 5; passesFilters tests the rows again and drops it. A negation or a null test is given no
  // range.
  std::optional<Range> range() const {
    if (leftToEngine || op[0] & (SQL_OP_NOT | SQL_OP_ISNULL)) return std::nullopt;
    if (op[1]) return Range{value[0], value[1]};
    return Range{op[0] & SQL_OP_SMALLER ? Cell{} : value[0],
                 op[0] & SQL_OP_GREATER ? Cell{} : value[0]};
  }
};

// Alternatives, each of conditions that must all hold. A table's rows must pass all its filters.
using Filter = std::vector<std::vector<Condition>>;

struct SortKey {
  int column;
  bool descending = false;
};

// The provider's own share of a join: the rows of the next table for one of this table.
struct JoinedTable {
  DAM_HSTMT hstmt;
  TableRef table;
  int column, op, outerColumn;
  RowWriter writer;
};

// Holds what the reading of one statement needs from fetch to fetch. open() collects the filters,
// picks the rows to walk and takes on the work of the connection's modes. nextTarget() then yields
// accepted rows, which addBlock() hands to the engine and changeTable uses to collect its changes.
// The engine's row from nextTarget() belongs to the caller, who must add it or free it.
class Reader final : public Cursor {
 public:
  Reader(Connection& connection, DAM_HSTMT hstmt)
      : connection_(connection),
        hstmt_(hstmt),
        table_(connection.database->get(tableNameOf(hstmt))),
        writer_(connection, hstmt, *table_) {}

  const TableRef& table() const { return table_; }
  int64_t rowNumber() const { return rows_->number(); }

  void open(bool isQuery) {
    const bool inBlocks = isQuery && ask<int16_t>(nullptr, hstmt_, DAM_INFO_BLOCK_JOIN);
    if (inBlocks) {
      // A refused option isn't an error: the statement is then served as a plain block join.
      const bool whole = connection_.has(kTableRowSet) &&
                         dam_setOption(DAM_STMT_OPTION, hstmt_, DAM_STMT_OPTION_TABLE_ROWSET,
                                       DAM_PROCESSING_ON) == DAM_SUCCESS;
      served(whole ? kTableRowSet : kBlockJoin);
    }
    // The order matters: chooseRows looks for ranges in the filters, and takeOverSteps sorts what
    // comes through both.
    takeConditions(inBlocks);
    chooseRows();
    if (isQuery && connection_.has(kJoinRowSets)) joinFurtherTables();
    if (isQuery && connection_.has(kOwnSteps)) takeOverSteps();
    if (isQuery && connection_.has(kFetchBlocks)) {
      blockSize_ = std::max<int>(ask<int16_t>(nullptr, hstmt_, DAM_INFO_FETCH_BLOCK_SIZE), 1);
      served(kFetchBlocks);
    }
    if (!servedInSomeMode_) served(Mode{});
  }

  // The next row that the engine wants, as ours and as its own.
  std::pair<const Row*, DAM_HROW> nextTarget() {
    // Our filters come first, so a row they reject costs no engine row. The Row returned may be a
    // computed one that the next call overwrites, so keep a copy and not the pointer.
    while (const Row* row = rows_->next()) {
      if (!filters_.empty() && !passesFilters(*row)) continue;
      if (DAM_HROW target = writer_.accepted(*row)) {
        writer_.complete(target, *row);
        return {row, target};
      }
    }
    return {};
  }

  // False when the block is full, whether or not a row is left.
  bool addBlock() {
    for (int64_t added = 0; added != blockSize_; ++added) {
      // With a top of 2 the counter reads 2, 1, 0, and the third turn ends the reading without
      // asking for a row. Starting from -1 it moves away from 0 and sets no limit.
      const auto [row, target] = rowsLeft_-- ? nextTarget() : std::pair<const Row*, DAM_HROW>();
      if (!row) return true;
      attachRowSet(0, *row, target);
      check(dam_addRowToTable(hstmt_, target));
    }
    return false;
  }

 private:
  void served(Mode mode) {
    connection_.served(mode, table_->name.name);
    servedInSomeMode_ = true;
  }

  std::vector<Condition> conditionsOf(DAM_HCONDLIST list) const {
    std::vector<Condition> conditions;
    for (DAM_HCOND handle = dam_getFirstCond(hstmt_, list); handle;
         handle = dam_getNextCond(hstmt_, list)) {
      DAM_HCOL column = check(dam_getColInCond(handle));
      Condition& condition =
          conditions.emplace_back(Condition{handle, table_->columnNamed(columnNameOf(column))});
      for (int part = 0; part < 2; ++part) {
        const void* data = nullptr;
        int type = 0, length = 0;
        DAM_HVAL value = nullptr;
        check(dam_describeCondEx(hstmt_, handle, part + 1, &condition.op[part], &data, &type,
                                 &length, &value));
        // The cell is made before the value is freed, since data may point into it.
        condition.value[part] = Cell::of(type, data, length);
        dam_freeVal(value);
      }
      condition.leftToEngine =
          condition.op[0] & SQL_OP_LIKE || !connection_.comparesPlainly(column);
    }
    return conditions;
  }

  // The conditions of one list are joined by OR, so each becomes an alternative of its own. False,
  // with no filter added, when there is no list.
  bool addAlternatives(DAM_HCONDLIST list) {
    if (!list) return false;
    Filter& filter = filters_.emplace_back();
    for (Condition& condition : conditionsOf(list)) filter.push_back({std::move(condition)});
    return true;
  }

  // In a union each list is an alternative whose conditions must all hold: (a AND b) OR c makes
  // one filter. Otherwise each list is a filter of its own: (a OR b) AND c makes two.
  bool addSet(DAM_HSET_OF_CONDLIST set, int type) {
    if (!set) return false;
    if (type == SQL_SET_UNION) filters_.emplace_back();
    for (DAM_HCONDLIST list = dam_getFirstCondList(set); list; list = dam_getNextCondList(set)) {
      if (type == SQL_SET_UNION) {
        filters_.back().push_back(conditionsOf(list));
      } else {
        addAlternatives(list);
      }
    }
    dam_freeSetOfConditionList(set);
    return true;
  }

  bool applyList(DAM_HCONDLIST list) {
    if (!addAlternatives(list)) return false;
    // This tells the engine not to test the list, so the filter just added is what keeps unwanted
    // rows out.
    check(dam_setOption(DAM_CONDLIST_OPTION, list, DAM_CONDLIST_OPTION_EVALUATION,
                        DAM_PROCESSING_OFF));
    return true;
  }

  bool applySet(int type) {
    int partial = 0;
    if (!addSet(dam_getSetOfConditionListsEx(hstmt_, type, nullptr, &partial), type)) return false;
    check(dam_setOption(DAM_STMT_OPTION, hstmt_, DAM_STMT_OPTION_SUBQUERY_CONDLISTS,
                        DAM_PROCESSING_OFF));
    return true;
  }

  void takeConditions(bool inBlocks) {
    if (connection_.has(kBlind)) return served(kBlind);
    if (connection_.has(kIndex)) {
      DAM_HINDEX index = nullptr;
      DAM_HSET_OF_CONDLIST set = nullptr;
      check(dam_getOptimalIndexAndConditions(hstmt_, &index, &set));
      // Unlike the lists and sets below, this set isn't marked as applied: it narrows the reading,
      // and the engine is left to test its conditions as well.
      if (addSet(set, SQL_SET_UNION)) {
        served(kIndex);
        connection_.note("using", indexNameOf(index));
      }
    } else if (connection_.modes && applyList(dam_getSearchList(hstmt_))) {
      served(kSearchList);
    }
    if (connection_.has(kUnionSets)) {
      if (applySet(SQL_SET_UNION)) served(kUnionSets);
    } else if (connection_.has(kIntersectSets) || inBlocks) {
      if (applySet(SQL_SET_INTERSECT)) served(kIntersectSets);
    }
    if (!connection_.has(kRestrictionLists)) return;
    for (DAM_HCOL column = dam_getFirstCol(hstmt_, DAM_COL_IN_CONDITION); column;
         column = dam_getNextCol(hstmt_)) {
      if (applyList(dam_getRestrictionList(hstmt_, column))) served(kRestrictionLists);
    }
  }

  // Through the first index in which every alternative of some filter has a range.
  void chooseRows() {
    const std::lock_guard lock(connection_.database->mutex);
    for (const Filter& filter : filters_) {
      for (const Index& index : table_->indexes) {
        std::vector<Range> ranges;
        for (const std::vector<Condition>& alternative : filter) {
          const auto found = std::ranges::find_if(alternative, [&](const Condition& each) {
            return each.column == index.columns.front() && each.range();
          });
          if (found != alternative.end()) ranges.push_back(*found->range());
        }
        // One range short means an alternative that could match rows anywhere: with A = 3 OR B =
        // 5, an index on A gives one range for two alternatives and is passed over. If no filter
        // fits an index, the whole table is read.
        if (ranges.size() == filter.size()) return void(rows_.emplace(*table_, index, ranges));
      }
    }
    rows_.emplace(*table_);
  }

  bool passesFilters(const Row& row) const {
    return std::ranges::all_of(filters_, [&](const Filter& filter) {
      return std::ranges::any_of(filter, [&](const std::vector<Condition>& alternative) {
        return std::ranges::all_of(alternative,
                                   [&](auto& each) { return each.holds(hstmt_, row); });
      });
    });
  }

  // For as long as each table is joined to the one before it by a comparison.
  void joinFurtherTables() {
    DAM_HSTMT outer = hstmt_;
    const Table* outerTable = table_.get();
    while (DAM_HSTMT next = dam_getNextJoinStmt(outer)) {
      const TableRef table = connection_.database->find(tableNameOf(next));
      int number = 0, op = 0, outerOrder = 0, outerNumber = 0;
      // attachRowSet compares with the row of the table directly before, so a table joined to an
      // earlier one ends the chain, and those after it aren't looked at.
      if (!table || dam_describeJoinCond(next, &number, &op, &outerOrder, &outerNumber) ||
          outerOrder != ask<int16_t>(nullptr, outer, DAM_INFO_TABLE_PROCESS_ORDER) ||
          op & SQL_OP_LIKE || !connection_.comparesPlainly(dam_getColByNum(next, number))) {
        break;
      }
      const int column = table->columnNamed(columnNameOf(dam_getColByNum(next, number)));
      const int outerColumn =
          outerTable->columnNamed(columnNameOf(dam_getColByNum(outer, outerNumber)));
      if (!areComparable(table->columns[column].type, outerTable->columns[outerColumn].type)) break;
      joined_.push_back({next, table, column, op, outerColumn, {connection_, next, *table}});
      outer = next;
      outerTable = table.get();
    }
    if (!joined_.empty()) served(kJoinRowSets);
  }

  // Each inner row gets its own row set for the next depth before it is added to this one. Without
  // a match the outer row still receives its set, an empty one.
  void attachRowSet(size_t depth, const Row& outer, DAM_HROW target) {
    if (depth == joined_.size()) return;
    JoinedTable& next = joined_[depth];
    DAM_HROWSET set = check(dam_allocRowSet(next.hstmt));
    // Taken again at each further depth while the outer lock is held, so the mutex has to let one
    // thread lock it repeatedly.
    const std::lock_guard lock(connection_.database->mutex);
    for (Rows rows(*next.table); const Row* row = rows.next();) {
      if (!satisfies((*row)[next.column], next.op, outer[next.outerColumn])) continue;
      DAM_HROW inner = next.writer.whole(*row);
      attachRowSet(depth + 1, *row, inner);
      check(dam_addRowToRowSet(set, inner));
    }
    check(dam_addJoinRowSet(set, target));
  }

  // To group is to bring the rows of each group together.
  void takeOverSteps() {
    const auto offered = [&](int item) { return ask<int16_t>(nullptr, hstmt_, item); };
    std::vector<SortKey> keys;
    // The last step found is the one reported as done. Group columns followed by order columns
    // sort by both, with ORDER BY reported; DISTINCT replaces the keys as well.
    int step = 0;
    for (int i = 0; i < offered(DAM_INFO_GROUP_BY_COLUMNS); ++i) {
      keys.push_back({table_->columnNamed(groupByColumn(hstmt_, i))});
      step = DAM_STMT_OPTION_GROUP_BY;
    }
    for (int i = 0; i < offered(DAM_INFO_ORDER_BY_COLUMNS); ++i) {
      const auto [name, descending] = orderByColumn(hstmt_, i);
      keys.push_back({table_->columnNamed(name), descending});
      step = DAM_STMT_OPTION_ORDER_BY;
    }
    if (offered(DAM_INFO_DISTINCT)) {
      keys = selectedColumns();
      step = DAM_STMT_OPTION_DISTINCT;
    }
    if (step && connection_.comparesPlainly(dam_getFirstCol(hstmt_, DAM_COL_ALL))) {
      sortRows(keys, step == DAM_STMT_OPTION_DISTINCT);
      check(dam_setOption(DAM_STMT_OPTION, hstmt_, step, DAM_PROCESSING_OFF));
      served(kOwnSteps);
    }
    // 0 leaves rowsLeft_ at -1. The sort above doesn't use up the limit, since it reads through
    // nextTarget and the count is kept in addBlock.
    if (const int top = ask<int32_t>(nullptr, hstmt_, DAM_INFO_TOP_ROWS)) {
      rowsLeft_ = top;
      connection_.note("top", std::to_string(top));
    }
  }

  std::vector<SortKey> selectedColumns() const {
    std::vector<SortKey> keys;
    DAM_HVALEXP_LIST list = nullptr;
    damex_describeSelectQuery(dam_getQuery(hstmt_), nullptr, &list, nullptr, nullptr, nullptr,
                              nullptr);
    for (DAM_HVALEXP item = damex_getFirstValExp(list); item; item = damex_getNextValExp(list)) {
      DAM_HVAL value = nullptr;
      DAM_HCOL column = nullptr;
      damex_describeValExp(item, nullptr, nullptr, nullptr, nullptr, &value, nullptr, nullptr);
      check(damex_describeVal(value, nullptr, nullptr, nullptr, nullptr, &column, nullptr));
      keys.push_back({table_->columnNamed(columnNameOf(column))});
    }
    return keys;
  }

  // Reads to the end through nextTarget, keeps copies and frees the engine's rows, then puts the
  // sorted copies in place of rows_. Later calls of nextTarget test them once more and make new
  // engine rows. Row numbers are then places in the sorted order and no longer those of the table,
  // so this must not precede a change.
  void sortRows(const std::vector<SortKey>& keys, bool distinct) {
    std::vector<Row> rows;
    for (std::pair<const Row*, DAM_HROW> next; (next = nextTarget()).first;) {
      rows.push_back(*next.first);
      dam_freeRow(next.second);
    }
    const auto before = [&](const Row& a, const Row& b) {
      for (const auto [column, descending] : keys) {
        // Ascending, 1 against 2 gives a negative order, and false == false puts 1 first;
        // descending, false == true doesn't.
        if (const int order = compare(a[column], b[column])) return (order > 0) == descending;
      }
      return false;
    };
    std::stable_sort(rows.begin(), rows.end(), before);
    // Among sorted rows, one that isn't before its successor has equal keys, so the first of each
    // run is kept.
    if (distinct)
      rows.erase(std::unique(rows.begin(), rows.end(), std::not_fn(before)), rows.end());
    rows_.emplace(std::move(rows));
  }

  Connection& connection_;
  const DAM_HSTMT hstmt_;
  const TableRef table_;
  RowWriter writer_;
  std::vector<Filter> filters_;
  std::optional<Rows> rows_;
  std::vector<JoinedTable> joined_;
  int64_t blockSize_ = -1, rowsLeft_ = -1;  // no limits
  bool servedInSomeMode_ = false;
};

}  // namespace

int readTable(Connection& connection, DAM_HSTMT hstmt, int type) {
  std::unique_ptr<Cursor> cursor = connection.takeCursor(hstmt);
  if (!cursor == (type == DAM_FETCH)) refuse("HY010", cursor ? "Not closed" : "Nothing to fetch");
  if (!cursor) cursor = std::make_unique<Reader>(connection, hstmt);
  auto& reader = static_cast<Reader&>(*cursor);
  connection.note(type == DAM_FETCH ? "fetch" : "select", reader.table()->name.name);
  if (type != DAM_FETCH) reader.open(true);
  // The cursor goes back into cursors only while more may come. At the end, or when something
  // throws, it is destroyed here.
  if (reader.addBlock()) return DAM_SUCCESS;
  connection.cursors[hstmt] = std::move(cursor);
  return DAM_RESULT_PENDING;
}

int64_t changeTable(Connection& connection, DAM_HSTMT hstmt, int type) {
  Reader reader(connection, hstmt);
  const TableRef& table = reader.table();
  connection.note(type == DAM_INSERT   ? "insert"
                  : type == DAM_UPDATE ? "update"
                                       : "delete",
                  table->name.name);
  // Works on a copy of the row, so columns that the statement doesn't name keep their old value,
  // or null in an INSERT.
  const auto assigned = [&](Row row, DAM_HROW values) {
    for (auto& [name, cell] : valuesOf(hstmt, values)) row[table->columnNamed(name)] = cell;
    return row;
  };
  if (type == DAM_INSERT) {
    int64_t count = 0;
    const std::lock_guard lock(connection.database->mutex);
    for (DAM_HROW values = dam_getFirstInsertRow(hstmt); values;
         values = dam_getNextInsertRow(hstmt), ++count) {
      connection.note("row", table->name.name);
      connection.change(table, table->nextNumber++, assigned(emptyRow(*table), values));
    }
    return count;
  }
  // As this is no query, the filters are set up but no joined tables, sorting or top limit.
  reader.open(false);
  // A subquery in the condition reads the table again for each row, and mustn't see the changes.
  std::vector<std::pair<int64_t, std::optional<Row>>> changes;
  for (std::pair<const Row*, DAM_HROW> next; (next = reader.nextTarget()).first;) {
    std::optional<Row> row;
    // The new values are asked for by the engine's row, so that is freed afterwards. A DELETE
    // leaves row empty.
    if (type == DAM_UPDATE)
      row = assigned(*next.first, check(dam_getUpdateRow(hstmt, next.second)));
    dam_freeRow(next.second);
    changes.emplace_back(reader.rowNumber(), std::move(row));
  }
  for (auto& [number, row] : changes) connection.change(table, number, std::move(row));
  return std::ssize(changes);
}

}  // namespace provider
