// Reads a group of tables from its database. The first group of a join is asked once. A later one
// is asked for each block of the rows before it, with the block's keys as IN lists; the block is
// held in a hash table and the database's rows stream past it, so memory depends on the size of a
// block and never on that of a table.
#pragma once

#include "engine/exec/table_reader.h"

namespace engine {

std::unique_ptr<RemoteReader> makeRemoteReader(SqlStmtNode& query, int first, RowStream* outer);

}  // namespace engine
