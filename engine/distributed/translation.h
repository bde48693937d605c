// From the user's vocabulary to that of the databases. A statement is validated twice: as it was
// written, which is the global query, and as the coordinator restates it. The second is planned and
// run, once it has proved to have the same result and the same markers.
#pragma once

#include <string>

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"

namespace engine {

// Replaces the validated `statement.query` by its planned translation. False, and nothing done, for
// a translation itself and for a statement that reads no database.
bool planTranslation(DamStmt& statement);

// The validated query of one of the coordinator's views, for as long as this lives.
class ViewQuery {
 public:
  ViewQuery(DamConn& connection, std::u16string_view view, std::u16string text);
  SqlStmtNode& node() const { return *statement_.query; }

 private:
  XmTree tree_;
  DamStmt statement_;
};

// The translated query of `view`, whose result has the names of the view's columns.
std::u16string translatedViewQuery(DamStmt& statement, const SqlTableNode& view);

// The longest query that a database is sent. A change may be longer, since only its database can
// make it.
size_t maxTranslatedQueryLength(const DamConn& connection);
// Fails for a longer one.
void requireWithinLimit(const DamConn& connection, std::u16string_view text);

}  // namespace engine
