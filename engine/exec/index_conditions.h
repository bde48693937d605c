// The conditions with which a provider drives an index: one AND list for each lookup. They begin as
// the search list, and are multiplied by the restrictions on an index's further columns.
#pragma once

#include "engine/provider/table_run.h"

namespace engine {

TableRun::IndexConditions optimalIndexConditions(XmTree& tree, const SqlStmtNode& node,
                                                 const SqlSubquery& pass);

// An operand that is a copy of `value`.
SqlValExp* constantOf(XmTree& tree, const Value& value);

}  // namespace engine
