// The way from SQL text to a query tree. All state belongs to one parse, so threads parse side by
// side. Every node of the result lies in `tree`; a text that is refused fails with its error
// record.
#pragma once

#include <string_view>

#include "engine/tree/nodes.h"

namespace engine {

// Parses a client's statement. The root gets the comments and the number of markers. A text that
// the grammar refuses is offered to the provider of `hstmt`, and becomes a DAM_NATIVE_COMMAND
// statement when the provider takes it. Without `hstmt` there is no such offer and no dump.
SqlStmtNode* parseStatement(DamStmt* hstmt, XmTree& tree, std::u16string_view text);

// Parses a text that the engine wrote, under the limit for translated queries.
SqlStmtNode* parseGenerated(DamStmt* hstmt, XmTree& tree, std::u16string_view text);

}  // namespace engine
