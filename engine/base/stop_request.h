// Whether a statement is to end before its work is done, for those who then say so in their own
// way.
#pragma once

#include "engine/base/statement.h"

namespace engine {

inline bool isAskedToStop(const DamStmt& statement) {
  return statement.cancelled || (statement.deadline && coarseMilliseconds() > statement.deadline);
}

}  // namespace engine
