// Readable pictures of query trees, for the dump stream and the trace. They look like SQL but are
// never parsed, and never fail. A null node gives an empty text.
#pragma once

#include <span>
#include <string>

#include "engine/tree/nodes.h"

namespace engine {

std::string sql_print_stmt(SqlStmtNode* stmt);
std::string sql_print_stmt_list(const SqlStmtList& list);
std::string sql_print_table(SqlTableNode* table);
std::string sql_print_logic_exp(SqlLogicExp* exp);
std::string sql_print_cond(SqlCond* cond);
std::string sql_print_cond_list(std::span<SqlCond* const> conds, bool joinedByAnd);
std::string sql_print_val_exp(SqlValExp* exp);
std::string sql_print_val(const Value& value);
std::string sql_print_typed_val(const Value& value);

}  // namespace engine
