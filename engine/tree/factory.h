// Makes the nodes that need more than `tree.make<Node>()`, and finds nodes in their lists. Every
// node and text that is made lies in the tree given.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// Without a name, the type gets its own.
SqlTypeInfo sql_create_type_info(XmTree& tree, XoType code, std::u16string_view name, int length,
                                 int precision, int radix, int scale, int nullable);

// A named table. "LFUSER.T1" gives the owner LFUSER and the name T1.
SqlTableNode* sql_create_table(XmTree& tree, std::u16string_view name);
SqlColNode* sql_create_col(XmTree& tree, SqlTableNode* qualifier, std::u16string_view name);

// An expression that is one value. A literal's data is copied.
SqlValExp* sql_create_val_exp(XmTree& tree, SqlValType type);
SqlValExp* sql_create_val_exp(XmTree& tree, const Value& literal);
SqlValExp* sql_create_val_exp(XmTree& tree, SqlColNode* column);
SqlValExp* sql_create_val_exp(XmTree& tree, SqlStmtNode* query);
// Arithmetic.
SqlValExp* sql_create_val_exp(XmTree& tree, SqlExpType type, SqlValExp* left, SqlValExp* right);
SqlValExp* sql_create_scalar_call(XmTree& tree, std::string_view name, SqlValExpList arguments);

SqlCond* sql_create_cond(XmTree& tree, uint32_t op, SqlValExp* left, SqlValExp* right = nullptr,
                         SqlValExp* third = nullptr);
SqlLogicExp* sql_create_logic_exp(XmTree& tree, SqlCond* cond);
// AND, OR or NOT. An AND or OR that lacks a side is its other side, so chains can grow from null.
SqlLogicExp* sql_create_logic_exp(XmTree& tree, SqlLogicType type, SqlLogicExp* left,
                                  SqlLogicExp* right = nullptr);

SqlStmtNode* sql_create_stmt(XmTree& tree, DamStmtType type, SqlTableList tables = {});

// Makes `left` the tables of "left JOIN right ON condition". A single table joined to a nested join
// moves behind it, and LEFT and RIGHT change places. False when both sides are joins.
bool sql_join_table_lists(XmTree& tree, SqlTableList& left, const SqlTableList& right,
                          SqlJoinType type, SqlLogicExp* condition);

// The first match, or null. Names are compared as identifiers.
SqlTableNode* sql_find_table_by_num(int number, const SqlTableList& tables);
SqlColNode* sql_find_col_by_name(std::u16string_view name, const SqlColList& columns);
SqlColNode* sql_find_col_by_num(int number, const SqlColList& columns);

}  // namespace engine
