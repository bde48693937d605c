// COUNT, SUM, AVG, MIN and MAX. What a group has accumulated is one block of bytes, zero at first,
// in which each function of the statement has its place.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "engine/exec/keys.h"

namespace engine {

class SetFunctions {
 public:
  // Those in the calculated slots of `table`. An input row has a function's operand in its slot.
  // The limit is for the distinct values.
  SetFunctions(DamStmt& statement, const SqlResultTable& table, MemoryLimit limit);
  SetFunctions();
  SetFunctions(SetFunctions&&) noexcept;
  ~SetFunctions();

  size_t stateBytes() const { return stateBytes_; }
  Slots operandSlots() const;

  // `group` numbers the groups, for the functions with DISTINCT. What the state points to is put
  // into `memory`.
  void accumulate(char* state, int64_t group, const SqlRow& row, Arena& memory);
  // After the last row of the groups so far, whose numbers may then be used again. `stateOf` gives
  // a group's state.
  void endGroups(const std::function<char*(int64_t)>& stateOf, Arena& memory);
  // Puts each result into its slot.
  void finish(const char* state, Value* cells, Arena& memory) const;

 private:
  struct Function;

  void take(const Function& function, char* state, const Value& value, Arena& memory);

  std::vector<Function> functions_;
  size_t stateBytes_ = 0;
  std::unique_ptr<Arena> scratch_;
};

}  // namespace engine
