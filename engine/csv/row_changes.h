// INSERT, UPDATE and DELETE on a data file. Each returns the number of rows, and leaves it to
// `changes` to make them last.
#pragma once

#include "engine/csv/row_source.h"

namespace engine {

int64_t insertRows(SqlStmtNode& node, const DataTable& table, FileChanges& changes);
int64_t updateRows(SqlStmtNode& node, const DataTable& table, RowSource& rows,
                   FileChanges& changes);
int64_t deleteRows(SqlStmtNode& node, const DataTable& table, RowSource& rows,
                   FileChanges& changes);

}  // namespace engine
