// Makes the nodes that need more than `tree.make<Node>()`, and finds nodes in their lists. Every
// node and text that is made lies in the tree given.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// Without a name, the type gets its own.
SqlTypeInfo makeTypeInfo(XmTree& tree, XoType code, std::u16string_view name, int length,
                         int precision, int radix, int scale, int nullable);

// A named table. "LFUSER.T1" gives the owner LFUSER and the name T1.
SqlTableNode* makeTable(XmTree& tree, std::u16string_view name);
SqlColNode* makeColumn(XmTree& tree, SqlTableNode* qualifier, std::u16string_view name);

// An expression that is one value. A literal's data is copied.
SqlValExp* makeValueExpression(XmTree& tree, SqlValType type);
SqlValExp* makeValueExpression(XmTree& tree, const Value& literal);
SqlValExp* makeValueExpression(XmTree& tree, SqlColNode* column);
SqlValExp* makeValueExpression(XmTree& tree, SqlStmtNode* query);
// Arithmetic.
SqlValExp* makeValueExpression(XmTree& tree, SqlExpType type, SqlValExp* left, SqlValExp* right);
SqlValExp* makeScalarCall(XmTree& tree, std::string_view name, SqlValExpList arguments);

SqlCond* makeCondition(XmTree& tree, uint32_t op, SqlValExp* left, SqlValExp* right = nullptr,
                       SqlValExp* third = nullptr);
SqlLogicExp* makeLogicExpression(XmTree& tree, SqlCond* cond);
// AND, OR or NOT. An AND or OR that lacks a side is its other side, so chains can grow from null.
SqlLogicExp* makeLogicExpression(XmTree& tree, SqlLogicType type, SqlLogicExp* left,
                                 SqlLogicExp* right = nullptr);

SqlStmtNode* makeStatement(XmTree& tree, DamStmtType type, SqlTableList tables = {});

// Makes `left` the tables of "left JOIN right ON condition". A single table joined to a nested join
// moves behind it, and LEFT and RIGHT change places. False when both sides are joins.
bool joinTableLists(XmTree& tree, SqlTableList& left, const SqlTableList& right, SqlJoinType type,
                    SqlLogicExp* condition);

// The first match, or null. Names are compared as identifiers.
SqlTableNode* findTableByNumber(int number, const SqlTableList& tables);
SqlColNode* findColumnByName(std::u16string_view name, const SqlColList& columns);
SqlColNode* findColumnByNumber(int number, const SqlColList& columns);

}  // namespace engine
