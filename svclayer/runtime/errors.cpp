// A heap record owns its four texts as blocks. The reserved record points into buffers of its stack
// instead, and is told from the others by its origin.
// It is what lets a stack report that memory has run out, when no record could be allocated.
#include "svclayer/runtime/errors.h"

#include <cstring>
#include <ctime>
#include <string_view>
#include <vector>

#include "platform/text.h"
#include "svclayer/runtime/owned.h"

using namespace svclayer;

// Collects error records and hands them back from either end. ERRLIB_ErrorStack_AddError copies
// its texts into a heap record that the vector owns, unless the error is the memory module's: that
// one is written into the reserved record without allocating. The allocators used on the way get
// the same stack, so their own failures land in that reserved record. A record that is taken off
// belongs to the caller until ERRLIB_Error_Release, which frees a heap record but only blanks the
// reserved one.
struct ERRLIB_ErrorStack {
  static constexpr size_t kNameSize = 51;
  static constexpr size_t kParamsSize = 101;

  std::vector<Owned<ERRLIB_Error>> records;  // oldest first
  // Only this flag says that the reserved record holds an error; its Origin is kMemoryModule even
  // while it is blank.
  bool reservedIsPending = false;
  ERRLIB_Error reserved{.Origin = kMemoryModule};
  char description[kNameSize], fromFunction[kNameSize], inFunction[kNameSize], params[kParamsSize];
};

namespace {

template <size_t size>
char* keepStart(char (&buffer)[size], const char* text) {
  // A null text stays a null field, which sameName tells apart from an empty name.
  if (!text) return nullptr;
  platform::copyTerminated(text, buffer, size);
  return buffer;
}

// The end of a long source path is what names the file.
template <size_t size>
char* keepEnd(char (&buffer)[size], const char* text) {
  const size_t length = platform::viewOf(text).size();
  // With a 51-byte buffer, a path of 60 characters is copied from index 10, so its last 50
  // characters and the terminator fit.
  return keepStart(buffer, length < size ? text : text + length - (size - 1));
}

// A null text succeeds and leaves the target as it was. False means that the copy failed, and
// MMFLAT_StrDup has then reported it on the stack already.
bool copyText(char*& target, const char* text, ERRLIB_ErrorStack* stack) {
  return !text || (target = MMFLAT_StrDup(text, stack));
}

// Looks without taking. Null stands for both a null stack and an empty one, so callers need a
// single test.
ERRLIB_Error* newest(ERRLIB_ErrorStack* stack) {
  if (!stack) return nullptr;
  if (stack->reservedIsPending) return &stack->reserved;
  return stack->records.empty() ? nullptr : stack->records.back().get();
}

uint32_t takeError(ERRLIB_ErrorStack* stack, bool oldest, ERRLIB_Error** error) {
  if (!error || !newest(stack)) return kFailed;
  // Testing and dropping the flag are one step. The pointer handed out leads into the stack
  // itself, so its contents last only until the next memory error, a clear or the stack's
  // destruction.
  if (std::exchange(stack->reservedIsPending, false)) {
    *error = &stack->reserved;
    return kOk;
  }
  // The vector cannot be empty here: newest found a record and it was not the reserved one.
  const auto place = oldest ? stack->records.begin() : stack->records.end() - 1;
  *error = place->release();
  // The slot was released first, so erasing it does not take the record away from the caller.
  stack->records.erase(place);
  return kOk;
}

}  // namespace

uint32_t ERRLIB_ErrorStack_Create(ERRLIB_ErrorStack** stack) {
  return stack && (*stack = new (std::nothrow) ERRLIB_ErrorStack) ? kOk : kFailed;
}

uint32_t ERRLIB_ErrorStack_Destroy(ERRLIB_ErrorStack* stack) {
  if (!stack) return kFailed;
  delete stack;
  return kOk;
}

uint32_t ERRLIB_ErrorStack_Clear(ERRLIB_ErrorStack* stack) {
  if (!stack) return kFailed;
  stack->records.clear();
  stack->reservedIsPending = false;
  // The reserved record keeps its Origin, so this call frees nothing and only blanks the fields.
  return ERRLIB_Error_Clear(&stack->reserved, stack);
}

uint32_t ERRLIB_ErrorStack_AddError(ERRLIB_ErrorStack* stack, uint32_t severity, uint32_t id,
                                    uint32_t origin, const char* description,
                                    const char* fromFunction, const char* inFunction, uint32_t line,
                                    const char* params) {
  if (!stack) return kFailed;
  ERRLIB_Error numbers{
      .Severity = severity, .Time = std::time(nullptr), .Id = id, .Origin = origin, .Line = line};
  // Nothing on this path allocates. It also ends the recursion: an allocation that fails further
  // down calls this function again with this origin.
  if (origin == kMemoryModule) {
    numbers.Description = keepStart(stack->description, description);
    numbers.FromFunction = keepStart(stack->fromFunction, fromFunction);
    numbers.InFunction = keepEnd(stack->inFunction, inFunction);
    numbers.Params = keepStart(stack->params, params);
    stack->reserved = numbers;
    stack->reservedIsPending = true;
    return kOk;
  }
  Owned<ERRLIB_Error> error;
  if (ERRLIB_Error_Create(into(error), stack) != kOk) return kFailed;
  *error = numbers;
  // The numbers are assigned before the texts, because that assignment sets all four pointers to
  // null and would lose blocks copied earlier.
  if (!copyText(error->Description, description, stack) ||
      !copyText(error->FromFunction, fromFunction, stack) ||
      !copyText(error->InFunction, inFunction, stack) || !copyText(error->Params, params, stack))
    return kFailed;
  // Growing the vector may throw, and no exception may leave a C function.
  return reportingMemory(stack, [&] {
    stack->records.push_back(std::move(error));
    return kOk;
  });
}

uint32_t ERRLIB_ErrorStack_GetNumberofErrors(ERRLIB_ErrorStack* stack, int32_t* count) {
  if (!stack || !count) return kFailed;
  *count = static_cast<int32_t>(stack->records.size()) + stack->reservedIsPending;
  return kOk;
}

uint32_t ERRLIB_ErrorStack_GetFirstError(ERRLIB_ErrorStack* stack, ERRLIB_Error** error) {
  return takeError(stack, true, error);
}

uint32_t ERRLIB_ErrorStack_GetLastError(ERRLIB_ErrorStack* stack, ERRLIB_Error** error) {
  return takeError(stack, false, error);
}

uint32_t ERRLIB_ErrorStack_PeekLastError(ERRLIB_ErrorStack* stack, ERRLIB_Error** error) {
  return error && (*error = newest(stack)) ? kOk : kFailed;
}

uint32_t ERRLIB_ErrorStack_FindError(ERRLIB_ErrorStack* stack, uint32_t severity, uint32_t id,
                                     uint32_t origin, const char* fromFunction,
                                     const char* inFunction, int32_t* index, ERRLIB_Error** error) {
  *index = -1;
  if (error) *error = nullptr;
  if (!stack) return kFailed;
  const auto sameName = [](const char* wanted, const char* name) {
    return !wanted || (name && std::strcmp(wanted, name) == 0);
  };
  const auto matches = [&](const ERRLIB_Error& record) {
    return record.Severity == severity && record.Id == id && record.Origin == origin &&
           sameName(fromFunction, record.FromFunction) && sameName(inFunction, record.InFunction);
  };
  // A match here gives 0, leaves `error` null and keeps the loop below from starting.
  if (stack->reservedIsPending && matches(stack->reserved)) *index = 0;
  // The index counts places in the vector, and the loop stops by itself once a match has made it
  // non-negative.
  for (size_t i = 0; *index < 0 && i < stack->records.size(); ++i) {
    if (!matches(*stack->records[i])) continue;
    *index = static_cast<int32_t>(i);
    if (error) *error = stack->records[i].get();
  }
  return kOk;
}

uint32_t ERRLIB_ErrorStack_RemoveLastError(ERRLIB_ErrorStack* stack, uint32_t id, uint32_t origin) {
  ERRLIB_Error* error = newest(stack);
  if (!error || error->Id != id || error->Origin != origin) return kFailed;
  // This takes the very record that newest has just shown, since both prefer the reserved one.
  takeError(stack, false, &error);
  return ERRLIB_Error_Release(error, stack);
}

uint32_t ERRLIB_Error_Create(ERRLIB_Error** error, ERRLIB_ErrorStack* stack) {
  if (!error) return kFailed;
  *error = static_cast<ERRLIB_Error*>(MMFLAT_NewClear(sizeof(ERRLIB_Error), stack));
  if (!*error) return kFailed;
  (*error)->Time = std::time(nullptr);
  return kOk;
}

// Keeps the time, and the origin only of the reserved record, whose texts are buffers of the stack
// and must not be freed.
uint32_t ERRLIB_Error_Clear(ERRLIB_Error* error, ERRLIB_ErrorStack*) {
  if (!error) return kFailed;
  const bool isReserved = error->Origin == kMemoryModule;
  if (!isReserved)
    for (char* text : {error->Description, error->FromFunction, error->InFunction, error->Params})
      MMFLAT_Free(text);
  *error = {.Time = error->Time, .Origin = isReserved ? error->Origin : 0};
  return kOk;
}

uint32_t ERRLIB_Error_Release(ERRLIB_Error* error, ERRLIB_ErrorStack* stack) {
  if (ERRLIB_Error_Clear(error, stack) != kOk) return kFailed;
  // Clearing left the reserved record's Origin alone and zeroed that of the others, so the test
  // still tells them apart.
  if (error->Origin != kMemoryModule) MMFLAT_Free(error);
  return kOk;
}
