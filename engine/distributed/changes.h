// INSERT, UPDATE and DELETE on a database's table. Each is one text and one transaction. The engine
// can't find a row again once it has read it, so a change that can't be written whole is refused.
#pragma once

#include <span>

#include "engine/tree/nodes.h"

namespace engine {

// `rows` are an INSERT's. Returns the number of rows affected.
int64_t changeRemoteRows(SqlStmtNode& node, std::span<const std::span<Value>> rows);

}  // namespace engine
