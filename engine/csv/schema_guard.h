// What SQL may not do to the rows of the system tables. They are ordinary rows, and a static schema
// is set up by changing them; but without the definitions of the system tables nobody can connect,
// and a path names a file that later statements read and write.
#pragma once

#include <string_view>

#include "engine/tree/nodes.h"

namespace engine {

// Fails if the statement `node`, which is on a system table, may not turn the record `before` into
// `after`. A new row has no `before` and a deleted one no `after`. A path that stays as it was is
// not judged here; one that leads out of the folder is refused when it is opened.
void checkSchemaChange(const SqlStmtNode& node, std::string_view before, std::string_view after);

}  // namespace engine
