// Whole statements, run by walking their tree. The walk turns the tree into closures first, and
// refuses what it doesn't know: that is how the provider decides on a query's mode. It knows joins,
// comparisons, IN, sums and differences. With post-processing left to the engine it gives the
// tables' columns; otherwise the select list, without groups, in the order asked for.
#include <algorithm>
#include <functional>

#include "tests/support/provider/row_writer.h"
#include "tests/support/provider/width.h"

namespace provider {
namespace {

constexpr double kMostCombinations = 1e5;
constexpr int kComparisons = SQL_OP_EQUAL | SQL_OP_SMALLER | SQL_OP_GREATER;

struct Operand {
  int type;  // XO_TYPE_NONE for NULL
  std::function<Cell()> value;
};
using Test = std::function<bool()>;

[[noreturn]] void decline(const std::string& what) {
  refuse("HYC00", "Can't pass through " + what);
}

class Walk {
 public:
  Walk(Connection& connection, DAM_HQUERY query) : connection_(connection), query_(query) {
    int all = 0;
    DAM_HQUERY next = nullptr;
    damex_describeUnionQuery(query, &all, &next);
    if (next && !all) decline("a UNION without ALL");
    if (next) next_ = std::make_unique<Walk>(connection, next);
    double combinations = 1;
    for (DAM_HTABLE handle = damex_getFirstTable(query); handle;
         handle = damex_getNextTable(query)) {
      if (damex_isTableSubQuery(handle)) decline("a derived table");
      Source& source =
          sources_.emplace_back(Source{handle, connection.database->get(tableNameOf(handle))});
      damex_describeTable(handle, &source.number, nullptr, nullptr, nullptr, nullptr, nullptr);
      combinations *= source.table->computedRows.value_or(source.table->rows.size()) + 1;
    }
    if (sources_.size() > 1 && combinations > kMostCombinations) decline("a large join");
    for (Source& source : sources_) {
      int type = 0;
      DAM_HLOGEXP on = nullptr;
      damex_describeTableJoinInfo(source.handle, &type, &on);
      source.optional = type == SQL_JOIN_LEFT_OUTER;
      source.on = testOf(on);
    }
    DAM_HLOGEXP where = nullptr;
    const int type = damex_getQueryType(query);
    if (type == DAM_UPDATE) {
      damex_describeUpdateQuery(query, nullptr, nullptr, &where);
    } else if (type == DAM_DELETE) {
      damex_describeDeleteQuery(query, nullptr, &where);
    } else if (type != DAM_INSERT) {
      damex_describeSelectQuery(query, nullptr, nullptr, &where, nullptr, nullptr, nullptr);
    }
    where_ = testOf(where);
  }

  const TableRef& firstTable() const { return sources_.front().table; }
  bool isUnion() const { return next_ != nullptr; }

  void addTableColumns(DAM_HSTMT hstmt) {
    std::vector<std::pair<DAM_HCOL, Operand>> columns;
    for (const Source& source : sources_) {
      for (DAM_HCOL column = damex_getFirstCol(source.handle, DAM_COL_IN_USE); column;
           column = damex_getNextCol(source.handle)) {
        columns.emplace_back(column, operandOf(column));
      }
    }
    forEachMatch([&] {
      DAM_HROW row = check(damex_allocRow(hstmt));
      for (const auto& [column, operand] : columns)
        giveCell(operand.value(), kIsWide,
                 std::bind_front(damex_addColValToRow, hstmt, row, column));
      check(damex_addRowToTable(hstmt, row));
    });
  }

  // The rows are the select list; `columns` gets its names and types.
  std::vector<Row> results(std::vector<Column>& columns) {
    DAM_HVALEXP_LIST selected = nullptr, groups = nullptr, order = nullptr;
    int quantifier = 0;
    damex_describeSelectQuery(query_, &quantifier, &selected, nullptr, &groups, nullptr, &order);
    if (groups || quantifier == SQL_SELECT_DISTINCT) decline("groups");
    std::vector<Operand> items;
    for (DAM_HVALEXP item = damex_getFirstValExp(selected); item;
         item = damex_getNextValExp(selected)) {
      const int type = items.emplace_back(operandOf(item)).type;
      columns.push_back(columnOf(aliasOf(item), isInteger(type)      ? "BIGINT"
                                                : type == SQL_DOUBLE ? "DOUBLE"
                                                                     : "VARCHAR"));
    }
    std::vector<bool> descending;
    for (DAM_HVALEXP item = damex_getFirstValExp(order); item; item = damex_getNextValExp(order)) {
      int place = 0, direction = 0;
      damex_describeOrderByExp(item, &place, &direction);
      items.push_back(place < 0 ? operandOf(item) : Operand(items.at(place)));
      descending.push_back(direction == SQL_ORDER_DESC);
    }
    std::vector<Row> rows;
    forEachMatch([&] {
      Row& row = rows.emplace_back();
      for (const Operand& item : items) row.push_back(item.value());
    });
    std::stable_sort(rows.begin(), rows.end(), [&](const Row& a, const Row& b) {
      for (size_t i = 0, key = columns.size(); i < descending.size(); ++i, ++key) {
        if (const int order = compare(a[key], b[key])) return (order > 0) == descending[i];
      }
      return false;
    });
    for (Row& row : rows) row.resize(columns.size());
    if (next_) addNextMember(rows);
    return rows;
  }

  int64_t insert() {
    DAM_HCOL_LIST columns = nullptr;
    DAM_HROW_LIST rows = nullptr;
    damex_describeInsertQuery(query_, nullptr, &columns, &rows, nullptr);
    if (!rows) decline("INSERT with a query");
    int64_t count = 0;
    for (DAM_HROW values = damex_getFirstInsertRow(rows); values;
         values = damex_getNextInsertRow(rows)) {
      Row row = emptyRow(*firstTable());
      DAM_HCOL column = damex_getFirstColInList(columns);
      for (DAM_HVALEXP value = damex_getFirstInsertValueExp(query_, values); value;
           value = damex_getNextInsertValueExp(query_), column = damex_getNextColInList(columns)) {
        assign(row, column, value);
      }
      connection_.change(firstTable(), firstTable()->nextNumber++, std::move(row));
      ++count;
    }
    return count;
  }

  int64_t updateOrDelete(bool update) {
    int64_t count = 0;
    forEachMatch([&] {
      std::optional<Row> row;
      if (update) {
        row = *sources_.front().row;
        DAM_HROW assignments = nullptr;
        DAM_HCOL column = nullptr;
        damex_describeUpdateQuery(query_, nullptr, &assignments, nullptr);
        for (DAM_HVALEXP value = damex_getFirstUpdateSet(query_, assignments, &column); value;
             value = damex_getNextUpdateSet(query_, &column)) {
          assign(*row, column, value);
        }
      }
      connection_.change(firstTable(), sources_.front().rowNumber, std::move(row));
      ++count;
    });
    return count;
  }

 private:
  struct Source {
    DAM_HTABLE handle;
    TableRef table;
    int number = 0;
    bool optional = false;
    Test on;
    const Row* row = nullptr;  // null: the NULL row of an outer join
    int64_t rowNumber = 0;
  };

  void addNextMember(std::vector<Row>& rows) {
    int top = 0;
    damex_describeSelectTopClause(query_, &top, nullptr);
    if (top >= 0 && rows.size() > size_t(top)) rows.resize(top);
    std::vector<Column> columns;
    for (Row& row : next_->results(columns)) rows.push_back(std::move(row));
  }

  void forEachMatch(const std::function<void()>& visit, size_t depth = 0) {
    if (depth == sources_.size()) return where_() ? visit() : void();
    Source& source = sources_[depth];
    bool matched = false;
    for (Rows rows(*source.table); (source.row = rows.next());) {
      connection_.note("row", source.table->name.name);
      source.rowNumber = rows.number();
      if (!source.on()) continue;
      matched = true;
      forEachMatch(visit, depth + 1);
    }
    if (source.optional && !matched) forEachMatch(visit, depth + 1);
  }

  void assign(Row& row, DAM_HCOL column, DAM_HVALEXP value) {
    const int place = firstTable()->columnNamed(columnNameOf(column));
    const int type = firstTable()->columns[place].type;
    const Cell cell = operandOf(value).value();
    if (!cell.null && (!areComparable(cell.type, type) || isInteger(cell.type) != isInteger(type) ||
                       (isInteger(type) && type != SQL_INTEGER))) {
      decline("a conversion");
    }
    row[place] =
        !cell.null && isInteger(type) ? Cell::ofNumber<int32_t>(type, cell.integer()) : cell;
    row[place].type = type;
  }

  Operand operandOf(DAM_HCOL column) {
    if (!connection_.comparesPlainly(column)) decline("texts under an option");
    int number = 0;
    damex_describeCol(column, &number, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    const Source& source = *std::ranges::find(sources_, number, &Source::number);
    const int place = source.table->columnNamed(columnNameOf(column));
    const int type = source.table->columns[place].type;
    return {type,
            [&source, place, type] { return source.row ? (*source.row)[place] : Cell{type}; }};
  }

  Operand operandOf(DAM_HVAL value) {
    int kind = 0, type = 0, length = 0;
    const void* data = nullptr;
    DAM_HCOL column = nullptr;
    check(damex_describeVal(value, &kind, &type, &data, &length, &column, nullptr));
    if (kind == SQL_VAL_COL) return operandOf(column);
    if (kind == SQL_VAL_NULL) return {XO_TYPE_NONE, [] { return Cell{SQL_INTEGER}; }};
    // A marker has no value yet while the query's mode is chosen.
    if (kind == SQL_VAL_PARAMETER) return {type, {}};
    if (kind != SQL_VAL_LITERAL) decline("this kind of value");
    return {type, [cell = Cell::of(type, data, length)] { return cell; }};
  }

  Operand operandOf(DAM_HVALEXP expression) {
    int kind = 0, functions = 0, negated = 0;
    DAM_HVALEXP left = nullptr, right = nullptr;
    DAM_HVAL value = nullptr;
    damex_describeValExp(expression, &kind, &functions, &left, &right, &value, nullptr, nullptr);
    damex_describeValExpEx(expression, nullptr, &negated);
    if (functions || kind > SQL_VAL_EXP_SUBTRACT) decline("this expression");
    const Operand plain =
        kind == SQL_VAL_EXP_VAL
            ? operandOf(value)
            : sum(operandOf(left), kind == SQL_VAL_EXP_ADD ? 1 : -1, operandOf(right));
    return negated ? sum({SQL_INTEGER, [] { return Cell::ofNumber(SQL_INTEGER, 0); }}, -1, plain)
                   : plain;
  }

  static Operand sum(Operand a, int sign, Operand b) {
    if (a.type != SQL_INTEGER || b.type != SQL_INTEGER) decline("arithmetic on this type");
    return {SQL_INTEGER, [=] {
              const Cell x = a.value(), y = b.value();
              if (x.null || y.null) return Cell{SQL_INTEGER};
              const int64_t result = x.integer() + sign * y.integer();
              if (result != static_cast<int32_t>(result)) refuse("22003", "Out of range");
              return Cell::ofNumber<int32_t>(SQL_INTEGER, result);
            }};
  }

  static Test comparison(Operand a, int op, Operand b) {
    if (a.type != XO_TYPE_NONE && b.type != XO_TYPE_NONE && !areComparable(a.type, b.type))
      decline("a comparison of these types");
    return [=] { return satisfies(a.value(), op, b.value()); };
  }

  static Test combined(Test a, bool either, Test b) {
    return [=] { return either ? a() || b() : a() && b(); };
  }

  Test testOf(DAM_HCOND condition) {
    int op = 0;
    DAM_HVALEXP left = nullptr, right = nullptr, third = nullptr;
    damex_describeCond(condition, &op, &left, &right, &third);
    if (op >= SQL_OP_ALL || op & SQL_OP_LIKE) decline("this predicate");
    const int negation = op & SQL_OP_NOT;
    const Operand subject = operandOf(left);
    if (op & SQL_OP_ISNULL) return [=] { return satisfies(subject.value(), op, {}); };
    if (op & SQL_OP_BETWEEN) {
      const auto end = [&](int side, int open) {
        return side | negation | (op & open ? 0 : SQL_OP_EQUAL);
      };
      return combined(
          comparison(subject, end(SQL_OP_GREATER, SQL_OP_OPEN_LEFT), operandOf(right)), negation,
          comparison(subject, end(SQL_OP_SMALLER, SQL_OP_OPEN_RIGHT), operandOf(third)));
    }
    if (!(op & SQL_OP_IN))
      return comparison(subject, op & (kComparisons | SQL_OP_NOT), operandOf(right));

    DAM_HVAL value = nullptr;
    DAM_HQUERY list = nullptr;
    DAM_HROW_LIST rows = nullptr;
    damex_describeValExp(right, nullptr, nullptr, nullptr, nullptr, &value, nullptr, nullptr);
    check(damex_describeVal(value, nullptr, nullptr, nullptr, nullptr, nullptr, &list));
    if (damex_getQueryType(list) != DAM_TABLE) decline("a subquery");
    damex_describeTableQuery(list, &rows);
    Test test = [=] { return negation != 0; };
    for (DAM_HROW row = damex_getFirstInsertRow(rows); row; row = damex_getNextInsertRow(rows)) {
      const Operand element = operandOf(damex_getFirstInsertValueExp(list, row));
      test = combined(test, !negation, comparison(subject, SQL_OP_EQUAL | negation, element));
    }
    return test;
  }

  // The engine has moved every NOT into the comparisons, so "unknown" may count as false.
  Test testOf(DAM_HLOGEXP expression) {
    if (!expression) return [] { return true; };
    int kind = 0;
    DAM_HLOGEXP left = nullptr, right = nullptr;
    DAM_HCOND condition = nullptr;
    damex_describeLogicExp(expression, &kind, &left, &right, &condition);
    if (kind == SQL_EXP_NOT) decline("NOT");
    return kind == SQL_EXP_COND ? testOf(condition)
                                : combined(testOf(left), kind == SQL_EXP_OR, testOf(right));
  }

  Connection& connection_;
  const DAM_HQUERY query_;
  std::vector<Source> sources_;
  Test where_;
  std::unique_ptr<Walk> next_;  // the next member of a UNION ALL
};

}  // namespace

bool canRunWholeQuery(Connection& connection, DAM_HSTMT hstmt) {
  try {
    const std::lock_guard lock(connection.database->mutex);
    if (Walk(connection, damex_getQuery(hstmt)).isUnion()) decline("a UNION");
    return true;
  } catch (const Refusal& refusal) {
    connection.note("declined", refusal.text);
    return false;
  }
}

int64_t runWholeStatement(Connection& connection, DAM_HSTMT hstmt, int type) {
  const std::lock_guard lock(connection.database->mutex);
  Walk walk(connection, damex_getQuery(hstmt));
  connection.served(kPassThrough, walk.firstTable()->name.name);
  if (type == DAM_INSERT) return walk.insert();
  if (type == DAM_UPDATE || type == DAM_DELETE) return walk.updateOrDelete(type == DAM_UPDATE);
  if (!connection.postProcesses && !walk.isUnion()) return walk.addTableColumns(hstmt), 0;
  std::vector<Column> columns;
  std::vector<Row> results = walk.results(columns);
  const size_t top = ask<int32_t>(nullptr, hstmt, DAM_INFO_TOP_ROWS);
  if (top && results.size() > top) results.resize(top);
  for (const Row& values : results) {
    DAM_HROW row = check(damex_allocRow(hstmt));
    for (size_t i = 0; i < values.size(); ++i)
      giveCell(values[i], kIsWide, std::bind_front(damex_addResValToRow, hstmt, row, i));
    check(damex_addRowToTable(hstmt, row));
  }
  return 0;
}

// A view of the provider's own holds the rows that its query had when it was made.
TableRef tableOfQuery(Connection& connection, DAM_HQUERY query) {
  auto table = std::make_shared<Table>();
  table->type = "VIEW";
  for (Row& row : Walk(connection, query).results(table->columns))
    table->put(table->nextNumber++, std::make_shared<Row>(std::move(row)));
  return table;
}

}  // namespace provider
