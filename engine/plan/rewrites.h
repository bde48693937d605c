// The rewrites that bring search conditions into the shapes that lists, joins and evaluation
// expect. Each is a step of its own that keeps the meaning, and each returns the new root.
#pragma once

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"

namespace engine {

// ---- Before validation

// Leaves no NOT node, and no NOT bit on an ordering comparison.
SqlLogicExp* transformNotExpression(XmTree& tree, SqlLogicExp* exp);
// Spells out as comparisons the lists of IN, and those of ALL, SOME and ANY that hold expressions.
SqlLogicExp* transformInCondition(XmTree& tree, SqlLogicExp* exp);
// Moves the ON conditions into WHERE when no table is outer joined.
void transformInnerJoin(XmTree& tree, SqlStmtNode& node);
// Turns the bare words that name a date part or a type into text.
void modifyScalarExpression(XmTree& tree, SqlScalarCall& call);

// ---- After validation

// a NOT BETWEEN 1 AND 5 becomes a < 1 OR a > 5, both compared in the type of the BETWEEN. This
// comes first: a LEFT JOIN's row of NULLs can't meet most conditions on it, but may be outside a
// range.
SqlLogicExp* splitNotBetween(XmTree& tree, SqlLogicExp* exp);
// Puts the column on the left, decides the comparison's type and gives it to markers and literals.
void transformSimpleCondition(XmTree& tree, SqlCond& cond);
// Merges neighbours that bound one column from both sides.
SqlLogicExp* transformAndToBetween(XmTree& tree, SqlLogicExp* exp);
// Puts plain comparisons before the first condition with a correlated subquery, which they may
// spare.
SqlLogicExp* moveSubqueriesBack(XmTree& tree, SqlLogicExp* exp);

// Describes a marker as an input of `type`, with that type's default sizes.
void describeInput(XoType type, SqlParam& param);

}  // namespace engine
