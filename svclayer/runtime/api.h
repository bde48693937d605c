// What all functions of the runtime have in common. They are C functions of libsvclayer.so and
// never throw. Unless a header says otherwise, one that can fail returns kOk or kFailed and pushes
// its reasons on the error stack that is its last argument; a null stack reports nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/export.h"

#define SVCLAYER_API extern "C" EXPORTED

struct ERRLIB_ErrorStack;

namespace svclayer {

inline constexpr uint32_t kOk = 0;
inline constexpr uint32_t kFailed = 1;
// As a capacity: the target is large enough for whatever comes.
inline constexpr uint32_t kNoLimit = 0xFFFFFFFF;

}  // namespace svclayer
