// Error records and the stacks that collect them. A stack belongs to one thread at a time. It has
// one record in reserve, so that running out of memory can be reported without memory: an error of
// the memory module goes there, replaces the one before it, and is always delivered first.
#pragma once

#include <new>

#include "svclayer/runtime/api.h"
#include "svclayer/runtime/modules.h"

struct ERRLIB_Error {
  uint32_t Severity;
  int64_t Time;        // seconds since 1970
  uint32_t Id;         // the message number within the module
  uint32_t Origin;     // the module
  char* Description;   // when not null, it replaces the catalogue's text
  char* FromFunction;  // the call that failed
  char* InFunction;    // who reports
  uint32_t Line;
  char* Params;  // the argument of the message
};

SVCLAYER_API uint32_t ERRLIB_ErrorStack_Create(ERRLIB_ErrorStack** stack);
SVCLAYER_API uint32_t ERRLIB_ErrorStack_Destroy(ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ERRLIB_ErrorStack_Clear(ERRLIB_ErrorStack* stack);
// Copies the texts, each of which may be null.
SVCLAYER_API uint32_t ERRLIB_ErrorStack_AddError(ERRLIB_ErrorStack* stack, uint32_t severity,
                                                 uint32_t id, uint32_t origin,
                                                 const char* description, const char* fromFunction,
                                                 const char* inFunction, uint32_t line,
                                                 const char* params);
SVCLAYER_API uint32_t ERRLIB_ErrorStack_GetNumberofErrors(ERRLIB_ErrorStack* stack, int32_t* count);
// Take the oldest or the newest record off the stack; give it back with ERRLIB_Error_Release.
// They fail when the stack is empty.
SVCLAYER_API uint32_t ERRLIB_ErrorStack_GetFirstError(ERRLIB_ErrorStack* stack,
                                                      ERRLIB_Error** error);
SVCLAYER_API uint32_t ERRLIB_ErrorStack_GetLastError(ERRLIB_ErrorStack* stack,
                                                     ERRLIB_Error** error);
// The record stays on the stack.
SVCLAYER_API uint32_t ERRLIB_ErrorStack_PeekLastError(ERRLIB_ErrorStack* stack,
                                                      ERRLIB_Error** error);
// Sets `index` to the place of the oldest match or to -1. A null function name matches any. `error`
// may be null, and stays null for a memory error.
SVCLAYER_API uint32_t ERRLIB_ErrorStack_FindError(ERRLIB_ErrorStack* stack, uint32_t severity,
                                                  uint32_t id, uint32_t origin,
                                                  const char* fromFunction, const char* inFunction,
                                                  int32_t* index, ERRLIB_Error** error);
// Fails, and changes nothing, unless the newest record is that message.
SVCLAYER_API uint32_t ERRLIB_ErrorStack_RemoveLastError(ERRLIB_ErrorStack* stack, uint32_t id,
                                                        uint32_t origin);

SVCLAYER_API uint32_t ERRLIB_Error_Create(ERRLIB_Error** error, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ERRLIB_Error_Clear(ERRLIB_Error* error, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ERRLIB_Error_Release(ERRLIB_Error* error, ERRLIB_ErrorStack* stack);

namespace svclayer {

inline constexpr uint32_t kErrorSeverity = 50;
inline constexpr uint32_t kOutOfMemoryMessage = 1;  // of the memory module

struct ErrorTexts {
  const char* params = nullptr;
  const char* fromFunction = nullptr;
  const char* description = nullptr;
};

// Pushes an error in the name of the calling function and returns kFailed.
inline uint32_t pushError(ERRLIB_ErrorStack* stack, uint32_t module, uint32_t id,
                          ErrorTexts texts = {}, const char* inFunction = __builtin_FUNCTION(),
                          uint32_t line = __builtin_LINE()) {
  ERRLIB_ErrorStack_AddError(stack, kErrorSeverity, id, module, texts.description,
                             texts.fromFunction, inFunction, line, texts.params);
  return kFailed;
}

// Runs the C++ behind a C function: running out of memory becomes an error record and `failure`.
template <typename Work, typename Result = uint32_t>
Result reportingMemory(ERRLIB_ErrorStack* stack, Work work, Result failure = kFailed,
                       const char* inFunction = __builtin_FUNCTION(),
                       uint32_t line = __builtin_LINE()) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    pushError(stack, kMemoryModule, kOutOfMemoryMessage, {.fromFunction = "malloc"}, inFunction,
              line);
    return failure;
  }
}

}  // namespace svclayer
