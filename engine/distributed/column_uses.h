// What a query does with the columns of other databases' tables. Some can tell only from the values
// which type a column has, and needn't look at them for a column that is only read.
#pragma once

#include <vector>

#include "engine/tree/nodes.h"

namespace engine {

// The remote columns that the query compares, groups or sorts by, or computes set functions of. So
// may be what a query within it gives. And the engine computes otherwise with texts: 7 / 2 is 3.
std::vector<SqlColNode*> comparedColumnsIn(SqlStmtNode& query);
// The columns that it takes for numbers. The + of two texts joins them.
std::vector<const SqlColNode*> numbersIn(SqlStmtNode& query);

}  // namespace engine
