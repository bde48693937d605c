// CREATE and DROP of tables and indexes in the schema database, for the built-in store and for a
// plug-in with a static schema.
//
// A table exists when LF_TABLES lists it, so that row is written last and deleted first. Whatever a
// killed process leaves under the name of a table that is not listed is cleared by the next CREATE.
#pragma once

#include <string>

#include "engine/tree/schema/table_definition.h"

namespace engine {

struct SqlStmtNode;

// Who keeps the rows of the table: the store, in a data file, or a plug-in.
enum class TableData { kInFolder, kWithProvider };

// Carries out one data-definition statement. Views and ALTER TABLE need nothing here.
void lfip_schema_ddl(SqlStmtNode& node, int statementType, TableData data);

}  // namespace engine
