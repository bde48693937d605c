// The rewrites that bring search conditions into the shapes that lists, joins and evaluation
// expect. Each is a step of its own that keeps the meaning, and each returns the new root.
#pragma once

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"

namespace engine {

// ---- Before validation

// Leaves no NOT node, and no NOT bit on an ordering comparison or a BETWEEN.
SqlLogicExp* dam_transform_not_exp(XmTree& tree, SqlLogicExp* exp);
// Spells out as comparisons the lists of IN, and those of ALL, SOME and ANY that hold expressions.
SqlLogicExp* dam_transform_in_cond(XmTree& tree, SqlLogicExp* exp);
// Moves the ON conditions into WHERE when no table is outer joined.
void dam_transform_inner_join(XmTree& tree, SqlStmtNode& node);
// Turns the bare words that name a date part or a type into text.
void dam_modify_scalar_exp(XmTree& tree, SqlScalarCall& call);

// ---- After validation

// Puts the column on the left, decides the comparison's type and gives it to markers and literals.
void dam_transform_simple_cond(XmTree& tree, SqlCond& cond);
// Merges neighbours that bound one column from both sides.
SqlLogicExp* dam_transform_and_exp_to_between(XmTree& tree, SqlLogicExp* exp);
// Puts plain comparisons before the first condition with a correlated subquery, which they may
// spare.
SqlLogicExp* moveSubqueriesBack(XmTree& tree, SqlLogicExp* exp);

// Describes a marker as an input of `type`, with that type's default sizes.
void dam_get_type_length_and_precision(XoType type, SqlParam& param);

}  // namespace engine
