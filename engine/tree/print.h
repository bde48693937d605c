// Readable pictures of query trees, for the dump stream and the trace. They look like SQL but are
// never parsed, and never fail. A null node gives an empty text.
#pragma once

#include <span>
#include <string>

#include "engine/tree/nodes.h"

namespace engine {

std::string printStatement(SqlStmtNode* stmt);
std::string printStatementList(const SqlStmtList& list);
std::string printTable(SqlTableNode* table);
std::string printLogicExpression(SqlLogicExp* exp);
std::string printCondition(SqlCond* cond);
std::string printConditionList(std::span<SqlCond* const> conds, bool joinedByAnd);
std::string printValueExpression(SqlValExp* exp);
std::string printValue(const Value& value);
std::string printTypedValue(const Value& value);

}  // namespace engine
