// The views that the engine keeps itself. A view is a row and its columns in the schema database,
// and a text in the view file. The text has one member for each query of a UNION,
//
//   1;FROM text;WHERE text;GROUP BY text [HAVING text]      (2 in front for DISTINCT)
//
// with "#LF#", 1 for UNION ALL or 0, and a blank between two. Each column's user data holds its
// expression in every member, joined by "#LF#" too. Separators count only outside quotes.
#pragma once

#include <string>

#include "engine/base/errors.h"
#include "engine/catalog/view_file.h"
#include "engine/tree/nodes.h"

namespace engine {

// Carries out a validated CREATE VIEW, wholly or not at all.
void createView(DamStmt& statement, SqlStmtNode& node);

// Fails if a view of this query couldn't be read. It lies with the other queries in FROM.
void tryToRead(DamStmt& statement, std::u16string_view viewQuery);

// Carries out DROP VIEW. Fails when there is no such view.
void dropView(DamStmt& statement, const SqlTableNode& view);

// The query of a view whose `viewText` and `columns` have been read.
std::u16string rebuildViewQuery(const SqlTableNode& view);

// The select item at `position` in each member of a UNION, joined as in a view column's user data.
std::u16string columnDefinition(SqlStmtNode& query, int position);

// The longest clause that a view, or a query that is merged like one, may have.
inline constexpr size_t kMaxClauseLength = 8192;

}  // namespace engine
