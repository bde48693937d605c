// The walk keeps what is left to visit in lists of its own, since a condition may be as deep as it
// is long.
#include "providers/datafiles/named_tables.h"

namespace datafiles {
namespace {

// Gathers the names of the tables that a statement reads, also those in its subqueries, derived
// tables and unions. A table that is named twice comes twice. The names come in the order of the
// visits and not of the text: for "FROM (SELECT x FROM a) d, b" the derived query is only put on
// its list, so b comes first and then a.
class Walk {
 public:
  explicit Walk(DAM_HQUERY statement) { add(statement); }

  std::vector<std::u16string> run() {
    for (;;) {
      // A visit may add to any of the three lists, so each round looks at them all again, and the
      // walk ends only when all are empty.
      if (!values_.empty()) {
        visit(take(values_));
      } else if (!conditions_.empty()) {
        visit(take(conditions_));
      } else if (!queries_.empty()) {
        visit(take(queries_));
      } else {
        return std::move(names_);
      }
    }
  }

 private:
  template <typename Handle>
  static Handle take(std::vector<Handle>& list) {
    // Copied before the visit, which may add to the same list and so move its elements.
    const Handle last = list.back();
    list.pop_back();
    return last;
  }

  void add(DAM_HQUERY query) {
    // Absent parts come as null and are dropped here, so the visits pass on what they get without
    // a check.
    if (query) queries_.push_back(query);
  }
  void add(DAM_HLOGEXP condition) {
    if (condition) conditions_.push_back(condition);
  }
  void add(DAM_HVALEXP value) {
    if (value) values_.push_back(value);
  }
  void addAll(DAM_HVALEXP_LIST list) {
    if (!list) return;
    for (DAM_HVALEXP value = damex_getFirstValExp(list); value; value = damex_getNextValExp(list))
      add(value);
  }

  void visit(DAM_HQUERY query) {
    if (damex_getQueryType(query) == DAM_TABLE) return;  // the list of an IN
    DAM_HVALEXP_LIST selected, groups, order;
    DAM_HLOGEXP where, having;
    damex_describeSelectQuery(query, nullptr, &selected, &where, &groups, &having, &order);
    for (DAM_HVALEXP_LIST list : {selected, groups, order}) addAll(list);
    add(where);
    add(having);
    // Tables are visited at once, which goes no deeper: that visit only puts conditions and
    // queries on their lists.
    for (DAM_HTABLE table = damex_getFirstTable(query); table; table = damex_getNextTable(query))
      visit(table);
    DAM_HQUERY next;
    damex_describeUnionQuery(query, nullptr, &next);
    add(next);
  }

  void visit(DAM_HTABLE table) {
    DAM_HLOGEXP condition;
    damex_describeTableJoinInfo(table, nullptr, &condition);
    // Before the derived table returns, so that its join condition is walked too.
    add(condition);
    if (const DAM_HQUERY derived = damex_isTableSubQuery(table)) return add(derived);
    char16_t name[DAM_NAME_SIZE];
    damex_describeTableW(table, nullptr, nullptr, nullptr, name, nullptr, nullptr);
    names_.emplace_back(name);
  }

  void visit(DAM_HLOGEXP condition) {
    DAM_HLOGEXP left, right;
    DAM_HCOND comparison;
    damex_describeLogicExp(condition, nullptr, &left, &right, &comparison);
    add(left);
    add(right);
    // Without a comparison there are only the two sides, which are already on the list.
    if (!comparison) return;
    DAM_HVALEXP operands[3];
    damex_describeCond(comparison, nullptr, &operands[0], &operands[1], &operands[2]);
    for (DAM_HVALEXP operand : operands) add(operand);
  }

  void visit(DAM_HVALEXP value) {
    DAM_HVALEXP left, right;
    DAM_HVAL single;
    DAM_HSCALAR_VALEXP call;
    DAM_HCASE_VALEXP choice;
    damex_describeValExp(value, nullptr, nullptr, &left, &right, &single, &call, &choice);
    add(left);
    add(right);
    // A single value may be a subquery, whose tables count as well.
    if (single) {
      DAM_HQUERY query;
      damex_describeVal(single, nullptr, nullptr, nullptr, nullptr, nullptr, &query);
      add(query);
    }
    if (call) {
      DAM_HVALEXP_LIST arguments;
      damex_describeScalarValExp(call, nullptr, &arguments);
      addAll(arguments);
    }
    if (choice) visit(choice);
  }

  void visit(DAM_HCASE_VALEXP choice) {
    DAM_HVALEXP operand, otherwise;
    DAM_HCASE_ELEM_LIST elements;
    damex_describeCaseValExp(choice, &operand, &elements, &otherwise);
    add(operand);
    add(otherwise);
    for (DAM_HCASE_ELEM each = damex_getFirstCaseElem(elements); each;
         each = damex_getNextCaseElem(elements)) {
      DAM_HVALEXP match, result;
      DAM_HLOGEXP condition;
      damex_describeCaseElem(each, &match, &condition, &result);
      add(match);
      add(condition);
      add(result);
    }
  }

  std::vector<std::u16string> names_;
  std::vector<DAM_HQUERY> queries_;
  std::vector<DAM_HLOGEXP> conditions_;
  std::vector<DAM_HVALEXP> values_;
};

}  // namespace

// Without a statement nothing is put on a list, and the result is empty.
std::vector<std::u16string> tablesNamedIn(DAM_HQUERY statement) { return Walk(statement).run(); }

}  // namespace datafiles
