// Planning: from a parsed statement to one that can be executed any number of times.
//
// The stages run in a fixed order: links between the nodes, rewrites of the syntax, validation, the
// join chains and result tables, the provider's choice of a query mode, the replacement of views,
// and the rewrites that need to know types.
// What depends on a single execution, such as the provider's passes, is planned when that starts.
#pragma once

#include "engine/base/statement.h"

namespace engine {

// Plans `statement.query` in `statement.queryTree`. Replacing views gives it another root.
// Markers get their types here; binding them is the caller's business.
void planStatement(DamStmt& statement);

// The rewrites that precede validation, for a statement and all that is nested in it. Validation
// calls it for a query that it has parsed itself, such as a view's.
void transformStatementSyntax(DamStmt& statement, SqlStmtNode& node);

}  // namespace engine
