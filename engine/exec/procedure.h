// CALL: the provider's procedure entry gives result sets one after the other, each in blocks.
#pragma once

#include "engine/exec/execution.h"

namespace engine {

struct SqlValExp;
struct Value;

// The value of an argument, or of an item of VALUES, as `column` takes it, in the execution's tree.
Value checkedValue(Evaluator& evaluator, const SqlColNode& column, const SqlValExp& exp);

Execution& executeProcedureStatement(DamStmt& statement);

}  // namespace engine
