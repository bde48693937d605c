// The markers of a prepared statement and the values bound to them, which last for one execution.
//
// A value takes the type that its marker is described with, if a column tells it: one that the
// marker is compared with, or stored in. Any other marker is free, as in `id * ?`, ABS(?) or
// ? = ?. It counts just as the literal of its value would, and the statement is planned again when
// that literal has another type than the plan assumes (StatementDriver::planForOperands).
#pragma once

#include <vector>

#include "engine/base/statement.h"
#include "engine/tree/nodes.h"
#include "engine/types/arena.h"
#include "engine/types/conversion.h"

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
  // value that doesn't convert; any other refusal throws. A refused parameter is unset. Where the
  // plan has been made for other values, only `bindAll` can tell whether this one converts.
  bool set(int index, bool isNull, const void* data, XoType type, int64_t bytes, bool bindsAtOnce);
  void bindAll();

  // What DamStmt::operandTypes must be for the values that are set, given what it is now.
  std::vector<OperandType> operandTypes(const std::vector<OperandType>& planned) const;

  // Fails for the first input without a value.
  void checkParametersAreSet() const;
  void reset();

 private:
  struct Marker {
    void unset();
    std::vector<SqlValNode*> places;  // several, as :1 may have, or none
    SqlParam described;
    bool isFree = false, movesDate = false;
    XoType givenType = XO_TYPE_NONE;
    Value given;
    // Of a free marker that isn't NULL: the literal, and the number that it is or, as a text, says.
    Value literal, number;
    NarrowText written;  // that number's digits
    OperandType type;
  };

  void findPlaces(SqlStmtNode& root);
  void findLiteral(Marker& marker);
  bool bind(int index);
  Conversion convertGiven(const Marker& marker, XoType wanted, const SqlParam& param,
                          Value& result);
  bool storesAsGiven(const Marker& marker, SqlValNode& place);
  static bool suits(const Marker& marker, const OperandType& planned);

  std::vector<Marker> markers_;
  Arena values_;
};

}  // namespace engine
