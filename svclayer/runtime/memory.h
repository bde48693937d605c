// Blocks that cross a library boundary. Whoever is handed one gives it back with MMFLAT_Free. A
// failure returns null and is reported under the caller's file and line, which C++ fills in.
#pragma once

#include "svclayer/runtime/api.h"

#define MMFLAT_CALLER                                                      \
  ERRLIB_ErrorStack *stack = nullptr, const char *file = __builtin_FILE(), \
                    uint32_t line = __builtin_LINE()

SVCLAYER_API void* MMFLAT_New(size_t size, MMFLAT_CALLER);
SVCLAYER_API void* MMFLAT_NewClear(size_t size, MMFLAT_CALLER);
// After a failure the old block is still valid.
SVCLAYER_API void* MMFLAT_Resize(void* block, size_t size, MMFLAT_CALLER);
SVCLAYER_API void MMFLAT_Free(void* block, MMFLAT_CALLER);
SVCLAYER_API char* MMFLAT_StrDup(const char* text, MMFLAT_CALLER);
SVCLAYER_API char16_t* MMFLAT_WcsDup(const char16_t* text, MMFLAT_CALLER);
SVCLAYER_API bool MMFLAT_ValidSize(uint64_t size);

#undef MMFLAT_CALLER
