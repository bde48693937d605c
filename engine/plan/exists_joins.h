// EXISTS as a join. In
//
//   SELECT name FROM cust c WHERE NOT EXISTS (SELECT * FROM sale WHERE cust = c.id AND day > 100)
//
// the subquery only looks values up in a table. To do so for each row is slow once that table
// outgrows memory, while a join then sorts both sides. So `sale` becomes a further table of the
// join, which keeps the rows that have a match in it, or those that have none.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// For a validated SELECT on tables that the engine reads itself. Subqueries that do more stay as
// they are.
void joinExistsQueries(XmTree& tree, SqlStmtNode& node);

}  // namespace engine
