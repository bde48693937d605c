// The layout of the rows that execution builds for a statement: first the used columns of its
// tables, in process order, then the calculated slots. A table statement of a join covers the
// tables up to its own, so a column has the same slot in every row of the chain.
#pragma once

#include <span>

#include "engine/tree/nodes.h"
#include "engine/types/row.h"

namespace engine {

// The steps of post-processing, as bits.
enum Step : uint32_t {
  kStepOrderBy = 1,
  kStepGroupBy = 2,
  kStepDistinct = 4,
  kStepSetFunctions = 16,
  kStepUnion = 32,
  kStepHaving = 64,
  kAllSteps =
      kStepOrderBy | kStepGroupBy | kStepDistinct | kStepSetFunctions | kStepUnion | kStepHaving,
};

// Every row's `layout` is one of these.
struct SqlResultTable : RowLayout {
  struct Key {
    int slot;
    SqlValExp* expression;  // as it stands in the clause
  };

  SqlStmtNode* statement = nullptr;
  int columnSlotCount = 0;  // the slots before the calculated ones
  int firstOwnSlot = 0;     // the statement's own table has the slots from here to columnSlotCount
  std::span<SqlColNode*> ownColumns;  // those that are used, long binary ones last
  // With outputSlots: the select items, SET values or a procedure's columns. A select item that is
  // a table's column also has its `table`, `baseName`, `userData` and `resultFlags`.
  std::span<SqlColNode*> outputColumns;
  std::span<Key> groupBy;
  std::span<Key> orderBy;
  uint32_t setFunctions = 0;  // the SqlSetFunc bits of all calculated slots
  // The steps that a provider may take over; TableRun::offeredSteps has the last word.
  uint32_t offeredSteps = 0;

  // Of a procedure call: the layout of its output parameters, if it has any.
  SqlResultTable* outputParameters = nullptr;

  int slotOf(const SqlColNode& column) const {
    return RowLayout::slotOf(column.tableNumber, column.columnNumber);
  }
  using RowLayout::slotOf;
};

inline const SqlResultTable& resultTableOf(const SqlRow& row) {
  return static_cast<const SqlResultTable&>(*row.layout);
}

// Gives `node` its result table, if its type has one. `join` is the statement whose chain it is in.
void initialiseResultTable(XmTree& tree, SqlStmtNode& node, const SqlStmtNode* join = nullptr);

// Lays out a procedure's result set anew after columns have been excluded or, for a dynamic result,
// described. An excluded column keeps its slot. Sets `resultColumnCount`.
void updateProcedureResultTable(XmTree& tree, SqlStmtNode& call);

}  // namespace engine
