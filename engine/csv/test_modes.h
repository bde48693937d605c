// What the test modes add to the execution of a query.
#pragma once

#include "engine/csv/connection.h"
#include "engine/plan/condition_lists.h"

namespace engine {

// Fails if the mode asks for that on a call of this type.
void failOnPurpose(TestMode mode, int type);

void traceComments(const SqlStmtNode& query);

// The conditions of the table as an OR of AND lists; null without any.
const SqlSetOfCondLists* unionListsOf(SqlStmtNode& node);

// Prints them. If they are complete it tells the engine not to test them, and returns them.
const SqlSetOfCondLists* printConditionLists(SqlStmtNode& node);

}  // namespace engine
