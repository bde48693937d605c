// A look at the first rows of a table, for the estimates by which joins are ordered.
#pragma once

#include <optional>
#include <vector>

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"

namespace engine {

struct TableSample {
  bool isWhole = false;          // the table has no further rows, and the numbers are exact
  double rows = 0;               // of the whole table, roughly
  double share = 1;              // of them that meet the condition
  std::vector<double> distinct;  // how many values each of the columns has, roughly
};

// `condition` may be null, and reads only this table, no marker and no subquery. Nothing if the
// table can't be read.
std::optional<TableSample> sampleTable(DamStmt& statement, XmTree& tree, const SqlTableNode& table,
                                       const std::vector<const SqlColNode*>& columns,
                                       SqlLogicExp* condition);

}  // namespace engine
