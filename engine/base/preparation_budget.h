// What one prepare may cost. A short text can stand for a huge tree: an IN list repeats its left
// side for every value, * repeats all columns, and a view brings in its own text, each of them
// again at every level of nesting. So whatever grows with the tree counts its steps, and a
// statement that takes too many is refused. Counting steps, and not time, gives the same answer on
// every machine. The same places are where a time-out or a cancel ends the prepare.
#pragma once

#include <cstdint>

namespace engine {

struct DamStmt;

class PreparationBudget {
 public:
  // A step is a few nanoseconds or a few bytes.
  static constexpr int64_t kComparingNames = 2, kVisitingNode = 4, kParsingCharacter = 64,
                           kMakingNode = 512, kPairOfTables = 32;

  // Counts for `statement`, on this thread, until the end of the scope.
  explicit PreparationBudget(DamStmt& statement);
  PreparationBudget(const PreparationBudget&) = delete;
  ~PreparationBudget();

  // Fails if the running prepare has to end. Outside a prepare it does nothing.
  static void spend(int64_t steps);
  // Of the running prepare, another one than the last had; 0 outside a prepare.
  static int32_t currentNumber();

 private:
  DamStmt& statement_;
  PreparationBudget* outer_;  // a provider may prepare a statement of its own meanwhile
  int64_t stepsLeft_;
  int32_t number_;
};

}  // namespace engine
