// Calls that the statement driver turns down. The caller is told the reason; the trace also says
// which step gave it.
#pragma once

#include "engine/base/trace.h"

namespace engine {

// For a wrong argument, or a cursor in the wrong state.
[[noreturn, gnu::cold]] inline void failInStep(const char* step, const char* reason) {
  TRACE(TM_ERROR, "%s() Error: %s", step, reason);
  failWithText(Message::General, reason);
}

// For a transaction in the wrong state.
[[noreturn, gnu::cold]] inline void failAsInvalidOperation(const char* step, const char* reason) {
  TRACE(TM_ERROR, "%s. Invalid operation. %s", step, reason);
  failWithText(Message::General, formatted("Invalid operation. %s", reason));
}

}  // namespace engine
