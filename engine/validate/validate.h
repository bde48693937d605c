// Validation binds a parsed statement to the schema, gives every expression its type and class,
// puts joins in order and refuses what the dialect doesn't allow. Each refusal fails with an error
// record.
//
// It works from the outside in and finishes the whole tree before anything is planned: when
// validateStatement returns, every usage bit is final, those of correlated columns included.
#pragma once

#include <vector>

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
// What a conversion needs lies in `tree`. Fails for a NULL or a type that the column can't take,
// and for what is longer than a column of a provider, who may copy it into a buffer of that size.
// What a query gives `isCopied`: its text 1984 stays one, as it is no number that PHP has sent.
Value valueForColumn(const DamConn& connection, XmTree& tree, const SqlColNode& column,
                     const Value& given, bool isCopied = false);

// The text, without the blanks at its end that the column has no room for. Fails with 22001 if that
// is not enough. The column's size counts characters.
std::string_view fittedText(std::string_view text, const SqlColNode& column,
                            size_t mostBytes = SIZE_MAX);
std::u16string_view fittedText(std::u16string_view text, const SqlColNode& column,
                               size_t mostBytes = SIZE_MAX);

// The column that stores the marker's value if a choice gives it, as in SET pay = IFNULL(?, pay);
// with `mayChange` also what a function such as ROUND makes of it. Null if there is none.
const SqlColNode* columnStoring(const SqlValNode& marker, bool mayChange = false);

// Asks the provider for the columns of a procedure's next result set, puts them in the place of the
// last one's, numbers them and sets resultColumnCount. Fails when there are none.
void describeNextResultSet(DamStmt& hstmt, XmTree& tree, SqlStmtNode& call);

}  // namespace engine
