// SELECT on LF_TABLES, LF_COLUMNS, LF_STATISTICS, LF_FKEYS, LF_PROC and LF_PROCCOLUMNS where the
// schema is dynamic. Simple restrictions become a search object, the schema sources are asked, and
// each object that they add becomes a row at once. The rows still pass the statement's conditions,
// so the search object only saves work.
#pragma once

#include <cstdint>

namespace engine {

struct SqlColNode;
struct SqlStmtNode;

// Serves one call of type `statementType` and returns the object kind of the table.
int executeSchemaQuery(SqlStmtNode& node, int statementType, const SqlColNode* searchColumn,
                       int64_t& rows);

}  // namespace engine
