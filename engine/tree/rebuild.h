// Writes query trees back as SQL that parses again to a tree of the same meaning. A tree that SQL
// cannot express (a CALL, a name that no quotes can hold) fails with an error record. Callers
// that have a limit check the length of what they get.
#pragma once

#include <string>

#include "engine/tree/nodes.h"

namespace engine {

// A SELECT with its UNION chain and ORDER BY, or a change of rows. View mode takes a validated
// statement and puts the query of every table with kTableMerged in that table's place.
std::u16string rebuildSelectStatement(SqlStmtNode& stmt, bool viewMode = false);

// The same for whoever doesn't know our numbers of markers. Empty if one is needed, as of
// `? IN (a, b)`, which validation has written out.
std::u16string rebuildForOthers(SqlStmtNode& stmt, bool viewMode);

// A validated query in view mode, with `positionalName`s for its result columns. It is to be
// stored, so the views that it reads keep their names.
std::u16string rebuildWithPositionalNames(SqlStmtNode& query);
// "ResCol1" for the position 0.
std::u16string positionalName(int position);

// Whether the number may have more digits than are left when it is finished, or written as a value:
// a quotient has, and what is made of a DOUBLE that stands for no decimal.
bool losesDigits(SqlValExp& exp);

std::u16string rebuildTableList(const SqlTableList& tables);
std::u16string rebuildLogicExpression(SqlLogicExp* exp);
std::u16string rebuildValueExpression(SqlValExp& exp);
std::u16string rebuildValueExpressionList(const SqlValExpList& list);
std::u16string quotedName(std::u16string_view name);
// " AS name ", which can hold any name.
std::u16string aliasClause(std::u16string_view name);

}  // namespace engine
