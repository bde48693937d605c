// A SELECT over several tables runs as a chain of statements of one table each, in process order.
// Each takes the conditions that can be decided when its table is read; what none can take is the
// join expression, decided on the last. The last also carries the select list and its clauses.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// Fills `joinStmts` and `joinExp` of `join`.
void planJoin(XmTree& tree, SqlStmtNode& join);

// What `exp` demands of `table`, given the tables before it in process order, as new nodes over the
// same conditions; null when that is nothing.
SqlLogicExp* generateTableExpression(XmTree& tree, const SqlTableNode& table, SqlLogicExp* exp);

// Whether there may be rows for which a side of the condition can't be computed, as x / y and
// CAST(code AS INTEGER). What is merely too large is not meant.
bool mayFail(const SqlCond& cond);

}  // namespace engine
