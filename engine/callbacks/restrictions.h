// The conditions that a provider is handed for its table.
//
// It never gets the planner's lists, but copies made for one call, in which every operand is a
// literal of its column's type and IN is spelled out. One rule governs the copying: a copy admits
// every row that the original admits. Where a value has no exact form in the column's type (2.5 for
// an integer), or can't be computed yet, the bound is widened or the condition left out. The row
// test uses the originals, and trusts a provider's word only for lists whose copies were exact.
#pragma once

#include "engine/provider/table_run.h"

namespace engine {

struct Restriction {
  SqlSetOfCondLists* set = nullptr;  // null: none
  bool partial = false;
};

// The current pass's conditions on `column`, or on any column if that is null.
Restriction restrictionSet(SqlStmtNode& node, SetType type, const SqlColNode* column);
// All of them, also those that restrict no column by a value.
SqlSetOfCondLists* wholeSet(SqlStmtNode& node, SetType type);
SqlCondList* restrictionList(SqlStmtNode& node, const SqlColNode* column);
SqlCondList* searchList(SqlStmtNode& node);
TableRun::IndexConditions indexConditions(SqlStmtNode& node);

// Whether every value of type `from` is the same value in the type `to`.
bool holdsExactly(XoType to, XoType from);

// The provider says that it applies a list, or all that it gets of the current set, or no longer.
void claimList(SqlCondList& handedOut, bool applied);
void claimSet(SqlStmtNode& node, bool applied);

}  // namespace engine
