// What a table that is joined on the direct road has to meet.
#pragma once

#include <vector>

#include "engine/exec/join_table.h"
#include "engine/tree/chains.h"

namespace engine {

// The conditions of a joined table, by when they are decided.
struct JoinConditions {
  Operands local;  // on the table's record alone, before any outer row is known
  std::vector<JoinKeys::Equality> equalities;
  Operands matching;   // with an outer row; together these three decide what is a match
  Operands filtering;  // on a joined row, also on a LEFT JOIN's NULL row
};

// Those of the table of `node`, whose conditions `evaluator` will test.
JoinConditions conditionsOf(const SqlStmtNode& node, Evaluator& evaluator);

}  // namespace engine
