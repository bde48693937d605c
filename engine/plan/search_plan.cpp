#include "engine/plan/search_plan.h"

#include <tuple>

#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/plan/result_table.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/chains.h"
#include "engine/tree/print.h"

namespace engine {
namespace {

// A pass before its conditions are turned into lists.
struct Branch {
  SqlLogicExp* search;
  Operands rest;
};

const SqlCond& firstCondition(const SqlLogicExp* exp) {
  while (!exp->cond) exp = exp->left;
  return *exp->cond;
}

class Splitter {
 public:
  Splitter(XmTree& tree, const SqlStmtNode& node)
      : tree_(tree), node_(node), table_(*node.tables.front()) {}

  // The indexed column on which all alternatives of `exp` can be looked up, or kNotSet.
  int searchColumnOf(SqlLogicExp* exp) const {
    int number = kNotSet;
    for (SqlLogicExp* leaf : alternativesOf(exp)) {
      const SqlCond* cond = leaf->cond;
      if (!cond || cond->op == (kOpNot | kOpIn) || !isColumnRestriction(node_, nullptr, *cond)) {
        return kNotSet;
      }
      const int column = cond->left->column()->columnNumber;
      if (!findIndexOnColumn(table_, column) || (number != kNotSet && column != number)) {
        return kNotSet;
      }
      number = column;
    }
    return number;
  }

  // Adds the passes that together find the rows meeting all of `conjuncts`. One conjunct that can
  // be looked up is enough for a single pass. Failing that, an OR is divided if all its branches
  // can be. With indexes on id and name, (id = 1 OR id = 2 OR name = 'x') AND age > 30 gives
  //
  //   pass 1   search id = 1 OR id = 2   rest age > 30
  //   pass 2   search name = 'x'         rest age > 30
  void split(Operands conjuncts, std::vector<Branch>& branches) const {
    if (const auto best = bestSearch(conjuncts); best != conjuncts.end()) {
      SqlLogicExp* search = *best;
      conjuncts.erase(best);
      branches.push_back({search, std::move(conjuncts)});
      return;
    }
    const auto divided = std::ranges::find_if(conjuncts, [&](auto* e) { return optimizable(e); });
    if (divided == conjuncts.end()) {
      branches.push_back({nullptr, std::move(conjuncts)});
      return;
    }
    SqlLogicExp* alternatives = *divided;
    conjuncts.erase(divided);
    for (SqlLogicExp* alternative : groupedBySearchColumn(alternatives)) {
      Operands all = conjunctsOf(alternative);
      all.insert(all.end(), conjuncts.begin(), conjuncts.end());
      split(std::move(all), branches);
    }
  }

 private:
  // Whether every row that meets `exp` can be found through indexes.
  bool optimizable(SqlLogicExp* exp) const {
    if (exp->cond) return searchColumnOf(exp) != kNotSet;
    const Operands operands = chainOperands(exp, exp->type);
    const auto test = [&](SqlLogicExp* operand) { return optimizable(operand); };
    return exp->type == SqlLogicType::kAnd ? std::ranges::any_of(operands, test)
                                           : std::ranges::all_of(operands, test);
  }

  // Equality beats other operators, then a unique index, then more distinct keys, then the first.
  Operands::iterator bestSearch(Operands& conjuncts) const {
    auto best = conjuncts.end();
    std::tuple<bool, bool, int32_t> bestRank;
    for (auto each = conjuncts.begin(); each != conjuncts.end(); ++each) {
      const int column = searchColumnOf(*each);
      if (column == kNotSet) continue;
      const uint32_t op = firstCondition(*each).op;
      const SqlIndexCol& index = *findIndexOnColumn(table_, column)->front();
      const std::tuple rank(op == kOpEqual || op == kOpIn, index.nonUnique == 0, index.cardinality);
      if (best == conjuncts.end() || rank > bestRank)
        std::tie(best, bestRank) = std::tie(each, rank);
    }
    return best;
  }

  // The branches of an OR, with neighbours that search the same column kept together.
  Operands groupedBySearchColumn(SqlLogicExp* exp) const {
    Operands groups;
    int previous = kNotSet;
    for (SqlLogicExp* alternative : alternativesOf(exp)) {
      const int column = searchColumnOf(alternative);
      if (column != kNotSet && column == previous) {
        groups.back() = makeLogicExpression(tree_, SqlLogicType::kOr, groups.back(), alternative);
      } else {
        groups.push_back(alternative);
      }
      previous = column;
    }
    return groups;
  }

  XmTree& tree_;
  const SqlStmtNode& node_;
  const SqlTableNode& table_;
};

// A later pass recognises the rows of an earlier one by their values, so these must not change.
bool changesItsOwnConditions(const SqlStmtNode& node) {
  return node.type == DAM_UPDATE && node.setRow.find([&](const SqlUpdateSet* assignment) {
    return node.tables.front()->columns[assignment->column->columnNumber]->usage & kUsedInCondition;
  });
}

bool allowsPasses(const SqlStmtNode& node, size_t count) {
  const DamConn& connection = node.hstmt->connection;
  const int limit = connection.properties.conditionListNormalizationLimit;
  if (limit > 0 && count > static_cast<size_t>(limit)) return false;
  // The store rewrites its file for each pass of a change, and its indexes only filter.
  if (connection.usesBuiltInStore() && !node.isQuery()) return false;
  return !changesItsOwnConditions(node);
}

std::vector<Branch> splitQuery(XmTree& tree, const SqlStmtNode& node) {
  SqlLogicExp* on = node.tables.front()->joinCondition;
  SqlLogicExp* whole = both(tree, on, node.where);
  TRACE(TM_CALL, "dam_split_query() called. Source Expression Type=%d", whole->type);
  const Operands all = conjunctsOf(whole);
  if (!node.hstmt->connection.hasOption(kIgnoreIndexes)) {
    const Splitter splitter(tree, node);
    // An ON that can be looked up as a whole wins over anything in WHERE.
    if (splitter.searchColumnOf(on) != kNotSet) return {{on, conjunctsOf(node.where)}};
    std::vector<Branch> branches;
    splitter.split(all, branches);
    if (branches.size() == 1 || allowsPasses(node, branches.size())) return branches;
  }
  return {{nullptr, all}};
}

std::string printed(const SqlCondList& list) {
  return printConditionList({list.conditions.begin(), list.conditions.end()},
                            list.type == ListType::kAnd);
}

std::string printed(const SqlSubquery& pass) {
  std::string text = pass.searchList ? formatted("Search List:\n%s\n\n", printed(*pass.searchList))
                                     : "No Search List\n\n";
  for (int i = 0; pass.set && i < pass.set->lists.size(); ++i) {
    if (i > 0) text += pass.set->type == SetType::kUnion ? "OR " : "AND ";
    text += formatted("Condition List:%d\n%s\n", i + 1, printed(*pass.set->lists[i]));
  }
  if (pass.rest && !pass.set) {
    text +=
        formatted("Condition Expression (Search expression which could not be normalized):\n%s\n",
                  printLogicExpression(pass.rest));
  }
  return text + "\n";
}

bool isColumnOf(const SqlStmtNode& node, const SqlColNode& column) {
  return findTableByNumber(column.tableNumber, node.tables);
}

bool readsOuterRow(SqlCond* cond, const SqlStmtNode& node) {
  return std::ranges::any_of(
      nodesOf<SqlColNode>(cond, Reach::kOwnStatement), [&](const SqlColNode* column) {
        return column->isCorrelated() || column->tableNumber != node.tables.front()->number;
      });
}

}  // namespace

SearchPlan planSearch(XmTree& tree, const SqlStmtNode& node) {
  TRACE(TM_CALL, "dam_generate_subquery_list() called.");
  SearchPlan plan;
  if (!node.where && !node.tables.front()->joinCondition) {
    TRACE(TM_INFORMATION, "No smart plan can be generated as there is no search condition");
    return plan;
  }
  const bool unionSets =
      isProviderTableOperationSupported(*node.hstmt, node, kSupportUnionConditionLists);
  plan.setType = unionSets ? SetType::kUnion : SetType::kIntersect;
  TRACE(TM_INFORMATION, "dam_generate_subquery_list() %s condition lists will be generated.",
        unionSets ? "UNION" : "INTERSECT");
  const int limit = node.hstmt->connection.properties.conditionListNormalizationLimit;
  for (const Branch& branch : splitQuery(tree, node)) {
    SqlSubquery& pass = plan.passes.emplace_back();
    pass.search = branch.search;
    if (pass.search) pass.searchList = generateConditionList(tree, pass.search, ListType::kOr);
    pass.rest = chainOf(tree, SqlLogicType::kAnd, branch.rest);
    if (pass.rest) pass.set = generateConditionLists(tree, pass.rest, plan.setType, limit);
    if (pass.rest && !pass.set) {
      TRACE(TM_INFORMATION,
            "Query normalization exceeds resource limits. Query will be processed without "
            "normalization.");
      TRACE(TM_INFORMATION,
            "dam_generate_subquery_list() Subquery will be created without normalized condition "
            "list.");
    }
  }
  return plan;
}

std::string dumpPlan(SqlStmtNode& node, const SearchPlan& plan, uint32_t offeredSteps) {
  std::string text =
      "\n********** Execution Plan for SIMPLE STMT *************\n" + printStatement(&node);
  const std::tuple<bool, Step, const char*> clauses[] = {
      {!node.groupBy.empty(), kStepGroupBy, "GROUP BY"},
      {!node.orderBy.empty(), kStepOrderBy, "ORDER BY"},
      {node.distinct, kStepDistinct, "DISTINCT"}};
  for (const auto& [present, step, name] : clauses) {
    if (!present) continue;
    text += formatted("**********\n%s processing %s\n**********\n", name,
                      offeredSteps & step ? "is OPTIMIZABLE by IP" : "can only be handled by DAM");
  }
  if (plan.passes.empty()) return text + "--  Sub Query has no WHERE expression  --\n\n";
  int number = 0;
  for (const SqlSubquery& pass : plan.passes) {
    text += formatted("**************  Sub Query:%d  **************\n%s", ++number, printed(pass));
  }
  return text + "\n***************** End of Plan ******************\n\n";
}

bool isFixedValue(const SqlColNode& column, SqlValExp* exp) {
  if (!exp) return true;
  if (exp->isArithmetic()) {
    for (; exp->isArithmetic(); exp = exp->left) {
      if (!isFixedValue(column, exp->right)) return false;
    }
    if (!isFixedValue(column, exp)) return false;
    TRACE(TM_INFORMATION, "dam_isExpValLiteral(): complex expression is found to be a literal.");
    return true;
  }
  // A column of a table that comes earlier in the join stands still while this one is read.
  if (exp->evalClass == EvalClass::kColumn) {
    const int order = exp->column()->table->processOrder;
    return order != kNotSet && order < column.table->processOrder;
  }
  if (exp->evalClass != EvalClass::kPerRow) return true;
  return exp->call && exp->call->constant && !exp->call->arguments.find([&](SqlValExp* argument) {
    return !isFixedValue(column, argument);
  });
}

SqlIndex* findIndexOnColumn(const SqlTableNode& table, int columnNumber) {
  return table.indexes.find([&](const SqlIndex* index) {
    return !index->empty() && index->front()->type != DAM_INDEX_TABLE_STAT &&
           index->front()->columnNumber == columnNumber;
  });
}

bool isColumnRestriction(const SqlStmtNode& node, const SqlColNode* column, const SqlCond& cond) {
  if (cond.left->evalClass != EvalClass::kColumn || (cond.op & kOpQuantifier)) return false;
  const SqlColNode& left = *cond.left->column();
  if (!isColumnOf(node, left) || left.arrayIndex != kNotSet) return false;
  if (column && (column->columnNumber != left.columnNumber || !isColumnOf(node, *column))) {
    return false;
  }
  return !readsTexts(cond) && isFixedValue(left, cond.right) && isFixedValue(left, cond.third) &&
         isProviderOperatorSupported(*node.hstmt, node, left, cond.op);
}

bool isColumnRestrictionList(const SqlStmtNode& node, const SqlColNode* column,
                             const SqlCondList& list) {
  return std::ranges::all_of(list.conditions, [&](const SqlCond* cond) {
    return isColumnRestriction(node, column, *cond);
  });
}

SqlCondList* getPartialConditionList(XmTree& tree, const SqlStmtNode& node,
                                     const SqlColNode* column, const SqlCondList& list) {
  auto* partial = tree.make<SqlCondList>(ListType::kAnd);
  for (SqlCond* cond : list.conditions) {
    if (isColumnRestriction(node, column, *cond)) partial->conditions.append(tree, cond);
  }
  return partial->conditions.empty() ? nullptr : partial;
}

bool isJoinColumnIn(SqlNode* root, const SqlStmtNode& node) {
  return std::ranges::any_of(nodesOf<SqlColNode>(root, Reach::kOwnStatement),
                             [&](const SqlColNode* column) {
                               return !column->isCorrelated() && !isColumnOf(node, *column);
                             });
}

bool canReadForAllOuterRows(const SqlStmtNode& node) {
  const ConnectionProperties& properties = node.hstmt->connection.properties;
  if (!properties.blockJoins || !properties.allowBlockJoinOnNonEqual ||
      properties.supportValueForResultAlias || isOnSystemTable(node)) {
    return false;
  }
  for (SqlLogicExp* exp : {node.tables.front()->joinCondition, node.where, node.joinExp}) {
    for (SqlCond* cond : nodesOf<SqlCond>(exp, Reach::kOwnStatement)) {
      if (readsOuterRow(cond, node) && isColumnRestriction(node, nullptr, *cond)) return false;
    }
  }
  return true;
}

IndexedCondition getSearchConditionAndIndex(DamStmt& statement, XmTree& tree, SqlTableNode& table,
                                            SqlLogicExp* exp) {
  SqlStmtNode node;
  node.hstmt = &statement;
  node.tables.append(tree, &table);
  std::vector<Branch> branches;
  Splitter(tree, node).split(conjunctsOf(exp), branches);
  SqlLogicExp* search = branches.front().search;
  if (!search) return {};
  SqlCond* cond = alternativesOf(search).front()->cond;
  return {cond, findIndexOnColumn(table, cond->left->column()->columnNumber)->front()};
}

std::vector<SqlCond*> joinEqualitiesOf(SqlLogicExp* exp) {
  std::vector<SqlCond*> equalities;
  for (SqlLogicExp* conjunct : conjunctsOf(exp)) {
    SqlCond* cond = conjunct->cond;
    if (cond && cond->op == kOpEqual && cond->left->evalClass == EvalClass::kColumn &&
        cond->right->evalClass == EvalClass::kColumn &&
        cond->left->column()->tableNumber != cond->right->column()->tableNumber) {
      equalities.push_back(cond);
    }
  }
  return equalities;
}

TablePushdown planPushdown(XmTree& tree, const SqlStmtNode& node) {
  TablePushdown whole{.tableExp = node.where};
  bool withheld = false;
  // For any table of a join but the first, the conjuncts are sorted by whether they name an earlier
  // table: of b.y = a.x AND b.z > 0, the first joins b and the second is on b alone.
  if (node.flags & kStmtInnerJoinMember) {
    const SqlTableNode& table = *node.tables.front();
    // A LEFT JOIN must see its matches before the join expression filters them.
    withheld = table.joinType == SqlJoinType::kLeft && node.joinExp;
    whole = {.joinExp = table.joinCondition};
    for (auto* conjunct : conjunctsOf(both(tree, node.where, withheld ? nullptr : node.joinExp))) {
      SqlLogicExp*& side = isJoinColumnIn(conjunct, node) ? whole.joinExp : whole.tableExp;
      side = both(tree, side, conjunct);
    }
  }
  // A subquery that depends on the row is the engine's to run.
  const auto keep = [](SqlCond& cond) { return !hasCorrelatedSubquery(&cond); };
  TablePushdown given{weakened(tree, whole.tableExp, keep), weakened(tree, whole.joinExp, keep)};
  given.partial = withheld || given.tableExp != whole.tableExp || given.joinExp != whole.joinExp;
  if (verbose(kVerboseStatements)) {
    dump(
        "Split search expression for Table expressions:\nSplit Join Expression:\n%s\n"
        "Split Table Expression:\n%s\n",
        printLogicExpression(given.joinExp), printLogicExpression(given.tableExp));
  }
  return given;
}

}  // namespace engine
