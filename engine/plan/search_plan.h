// How a provider is asked for a table's rows. The search condition is split into passes. Each has a
// search list, alternatives on one indexed column that the provider can look up, and the rest of
// the condition. An OR whose branches can all be looked up becomes one pass for each.
//
// `node` is always the statement of one table; the columns of other tables in its conditions are
// called outer columns.
#pragma once

#include <vector>

#include "engine/plan/condition_lists.h"

namespace engine {

struct SearchPlan {
  SetType setType = SetType::kIntersect;
  std::vector<SqlSubquery> passes;  // none without a condition
};

// Plans the WHERE and ON conditions of `node`, in `tree`.
SearchPlan planSearch(XmTree& tree, const SqlStmtNode& node);
std::string dumpPlan(SqlStmtNode& node, const SearchPlan& plan, uint32_t offeredSteps);

// Whether the value of `exp`, which may be null, stays the same while the table of `column` is
// read.
bool isFixedValue(const SqlColNode& column, SqlValExp* exp);

// The first index of `table` that begins with this column, or null.
SqlIndex* findIndexOnColumn(const SqlTableNode& table, int columnNumber);

// Whether `cond` compares a column of the table (`column`, unless that is null) with values that
// are fixed while the table is read, by an operator that the provider supports.
bool isColumnRestriction(const SqlStmtNode& node, const SqlColNode* column, const SqlCond& cond);
bool isColumnRestrictionList(const SqlStmtNode& node, const SqlColNode* column,
                             const SqlCondList& list);
// An AND list of those conditions of `list` that are such restrictions; null without any.
SqlCondList* getPartialConditionList(XmTree& tree, const SqlStmtNode& node,
                                     const SqlColNode* column, const SqlCondList& list);

// Whether there is an outer column at or below `root`, subqueries aside.
bool isJoinColumnIn(SqlNode* root, const SqlStmtNode& node);

// Whether the engine may read the table of `node` once for all outer rows: its provider joins in
// blocks by any condition, and could not look up a row by the values of an outer one.
bool canReadForAllOuterRows(const SqlStmtNode& node);

// For join ordering: the first condition by which `table` would be looked up under `exp`, and the
// first column of its index. Both are null when it would be scanned.
struct IndexedCondition {
  SqlCond* cond = nullptr;
  SqlIndexCol* indexColumn = nullptr;
};
IndexedCondition getSearchConditionAndIndex(DamStmt& statement, XmTree& tree, SqlTableNode& table,
                                            SqlLogicExp* exp);
// The equalities between columns of two tables that `exp` demands of every row.
std::vector<SqlCond*> joinEqualitiesOf(SqlLogicExp* exp);

// The whole conditions of `node` for providers that walk expressions: those on the table alone, and
// those that join it. What a provider must not apply is left out, which makes them partial.
struct TablePushdown {
  SqlLogicExp* tableExp = nullptr;
  SqlLogicExp* joinExp = nullptr;
  bool partial = false;
};
TablePushdown planPushdown(XmTree& tree, const SqlStmtNode& node);

}  // namespace engine
