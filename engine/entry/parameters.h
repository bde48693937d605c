// The markers of a prepared statement and the values bound to them, which last for one execution.
//
// A value takes the type that its marker is described with. The exception is a number or a date for
// a marker that is an operand of arithmetic: in `id * ?` the value 1.5 must count as the
// literal 1.5 would, although the marker is described as an INTEGER. So it is for a marker that
// nothing describes, as in ABS(?) or ? = ?. Such a value keeps a type of its own, and the statement
// is planned again for that type (StatementDriver::requireReady).
#pragma once

#include <vector>

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

class Parameters {
 public:
  // Finds and describes the markers of a planned statement; null forgets them.
  void collect(SqlStmtNode* root);
  // Gives the values to the markers of another plan of the same text. The descriptions stay.
  void moveTo(SqlStmtNode& root);

  int count() const { return static_cast<int>(markers_.size()); }
  // `number` counts from 1. The second is what clients are told, who may bind a value just as its
  // marker is described.
  const SqlParam& describe(int number) const;
  bool areDescribedAs(const Parameters& others) const;
  SqlParam describeToClient(int number) const;

  // Takes a copy of a value; an index beyond the count is ignored. Binary and wide values are what
  // `type` says, all others are text. Returns false, with the error recorded, for a binary or wide
  // value that doesn't convert; any other refusal throws. A refused parameter is unset.
  bool set(int index, bool isNull, const void* data, XoType type, int64_t bytes);

  // What DamStmt::operandTypes must be for the values that are set, given what it is now.
  std::vector<OperandType> operandTypes(std::vector<OperandType> planned) const;

  // Fails for the first input without a value.
  void checkParametersAreSet() const;
  void reset();

 private:
  struct Marker {
    void unset();
    std::vector<SqlValNode*> places;  // several, as :1 may have, or none
    SqlParam described;
    XoType operation = XO_TYPE_NONE;  // the type of the arithmetic that it is an operand of
    XoType givenType = XO_TYPE_NONE;
    Value given, operand;  // `operand` is empty unless the value keeps its own type
  };

  void findPlaces(SqlStmtNode& root);
  void findOperand(Marker& marker);
  bool bind(int index);

  std::vector<Marker> markers_;
  Arena values_;
};

}  // namespace engine
