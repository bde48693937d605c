// The markers of a prepared statement and the values bound to them, which last for one execution.
#pragma once

#include <vector>

#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

class Parameters {
 public:
  // Finds the markers of a planned statement; null forgets them.
  void collect(SqlStmtNode* root);

  int count() const { return static_cast<int>(markers_.size()); }
  // `number` counts from 1.
  const SqlParam& describe(int number) const;

  // Takes a copy of a value; an index beyond the count is ignored. Binary and wide values are what
  // `type` says, all others are text. Returns false, with the error recorded, for a binary or wide
  // value that doesn't convert; any other refusal throws. A refused parameter is unset.
  bool set(int index, bool isNull, const void* data, XoType type, int64_t bytes);

  // Fails for the first input without a value.
  void dam_check_params_set() const;
  void reset();

 private:
  // By index. A marker may stand in several places, as :1 does, or in none.
  std::vector<std::vector<SqlValNode*>> markers_;
  Arena values_;
};

}  // namespace engine
