// Validation binds a parsed statement to the schema, gives every expression its type and class,
// puts joins in order and refuses what the dialect doesn't allow. Each refusal fails with an error
// record.
//
// It works from the outside in and finishes the whole tree before anything is planned: when
// validateStatement returns, every usage bit is final, those of correlated columns included.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// Validates a query, INSERT, UPDATE, DELETE, CALL or CREATE VIEW with all that is nested in it, and
// asks the provider for the privileges unless the root has `viewsReplaced`. The tree must
// have been through transformStatementSyntax; the queries of views get that here.
//
// Afterwards a table with a `query` is either kTableSubquery, to be executed ahead, or
// kTableMerged, which is valid in the same way but asks for the statement to be rebuilt in view
// mode and planned again. The values of VALUES and SET stay expressions, to be computed at each
// execution.
void validateStatement(DamStmt& hstmt, XmTree& tree, SqlStmtNode& root);

// Checks the provider's limits on CREATE TABLE and CREATE INDEX.
void validateDdl(DamStmt& hstmt, SqlStmtNode& stmt);

// Asks the provider, if it has privileges, whether the user may run this one statement.
void checkStatementAuthority(DamStmt& hstmt, SqlStmtNode& stmt);

// A value that is about to be stored in `column` or passed as that parameter, in the column's type.
// What a conversion needs lies in `tree`. Fails for a NULL or a type that the column can't take.
Value valueForColumn(XmTree& tree, const SqlColNode& column, const Value& value);

// Asks the provider for the columns of a procedure's next result set, puts them in the place of the
// last one's, numbers them and sets resultColumnCount. Fails when there are none.
void describeNextResultSet(DamStmt& hstmt, XmTree& tree, SqlStmtNode& call);

}  // namespace engine
