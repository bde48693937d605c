/*
 * Charges steps to the innermost prepare on the current thread. Each budget remembers the one it
 * displaced and puts it back when it ends, so budgets must end in the reverse order of their
 * making.
 */
#include "engine/base/preparation_budget.h"

#include <atomic>

#include "engine/base/statement.h"

namespace engine {
namespace {

// For each 32,768 characters, which is the usual limit of a statement's size.
constexpr int64_t kSteps = 64'000'000, kCharacters = 32'768;

constinit thread_local PreparationBudget* innermost = nullptr;

std::atomic<uint32_t> lastNumber = 0;

}  // namespace

// A text of 65,536 characters gets 128,000,000 steps; one below 32,768 still gets 64,000,000.
PreparationBudget::PreparationBudget(DamStmt& statement)
    : statement_(statement),
      outer_(std::exchange(innermost, this)),
      stepsLeft_(std::max(kSteps, kSteps * std::ssize(statement.text) / kCharacters)),
      number_(++lastNumber & INT32_MAX) {}

PreparationBudget::~PreparationBudget() { innermost = outer_; }

void PreparationBudget::spend(int64_t steps) {
  if (!innermost) return;
  innermost->statement_.checkAbort();
  if ((innermost->stepsLeft_ -= steps) >= 0) return;
  failWithState("54001", "The statement is too complex to be prepared.");
}

int32_t PreparationBudget::currentNumber() { return innermost ? innermost->number_ : 0; }

}  // namespace engine
