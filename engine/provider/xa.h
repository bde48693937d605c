// The flags and results of X/Open XA that the engine itself looks at.
#pragma once

#include <cstdint>

namespace engine {

enum : int32_t {
  TMENDRSCAN = 0x00800000,
  TMSTARTRSCAN = 0x01000000,
  TMSUSPEND = 0x02000000,
  TMSUCCESS = 0x04000000,
  TMRESUME = 0x08000000,
  TMFAIL = 0x20000000,
};

enum : int { XA_OK = 0, XAER_INVAL = -5, XAER_PROTO = -6, XAER_RMFAIL = -7, XAER_OUTSIDE = -9 };

// XA_HEURMIX to XA_HEURHAZ, and XA_RBBASE to XA_RBEND.
constexpr bool isHeuristicOutcome(int result) { return result >= 5 && result <= 8; }
constexpr bool isRolledBack(int result) { return result >= 100 && result <= 107; }

}  // namespace engine
