// The blocks are plain blocks of the C heap.
#include "svclayer/runtime/memory.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "svclayer/runtime/errors.h"

using namespace svclayer;

namespace {

// Allocates, resizes, copies and frees blocks of the C heap. Each allocating call refuses
// impossible sizes, asks the C allocator and passes the outcome through checked, which turns null
// into an error record. The text copies are built on MMFLAT_New, so their failures are reported in
// the same way.
constexpr uint32_t kNullTextMessage = 2;

void* checked(void* block, const char* allocator, size_t size, ERRLIB_ErrorStack* stack,
              const char* file, uint32_t line) {
  if (block) return block;
  // The longest 64-bit size has 20 digits, so it fits with its terminator.
  char sizeText[24];
  std::snprintf(sizeText, sizeof sizeText, "%zu", size);
  // The caller's file takes the place of the reporting function. With a null stack the report is
  // dropped and the null result is the only sign.
  pushError(stack, kMemoryModule, kOutOfMemoryMessage, {sizeText, allocator}, file, line);
  return nullptr;
}

template <typename Char>
Char* duplicate(const Char* text, const char* name, ERRLIB_ErrorStack* stack, const char* file,
                uint32_t line) {
  if (!text) {
    pushError(stack, kMemoryModule, kNullTextMessage, {.description = name}, file, line);
    return nullptr;
  }
  // Counts the terminator too: three char16_t units need (3 + 1) * 2 = 8 bytes.
  const size_t size = (std::char_traits<Char>::length(text) + 1) * sizeof(Char);
  void* copy = MMFLAT_New(size, stack, file, line);
  return copy ? static_cast<Char*>(std::memcpy(copy, text, size)) : nullptr;
}

// An empty block is a real one: null always means failure, and a resize never frees.
size_t atLeastOne(size_t size) { return std::max<size_t>(size, 1); }

}  // namespace

// Refuses the top 31 values, among them a -1 that was turned into a size.
bool MMFLAT_ValidSize(uint64_t size) { return size <= 0xFFFFFFFFFFFFFFE0; }

void* MMFLAT_New(size_t size, ERRLIB_ErrorStack* stack, const char* file, uint32_t line) {
  void* block = MMFLAT_ValidSize(size) ? std::malloc(atLeastOne(size)) : nullptr;
  return checked(block, "malloc", size, stack, file, line);
}

void* MMFLAT_NewClear(size_t size, ERRLIB_ErrorStack* stack, const char* file, uint32_t line) {
  void* block = MMFLAT_ValidSize(size) ? std::calloc(1, atLeastOne(size)) : nullptr;
  return checked(block, "calloc", size, stack, file, line);
}

void* MMFLAT_Resize(void* block, size_t size, ERRLIB_ErrorStack* stack, const char* file,
                    uint32_t line) {
  // Only the local pointer is overwritten, so on failure the caller must go on using, and later
  // free, its own.
  block = MMFLAT_ValidSize(size) ? std::realloc(block, atLeastOne(size)) : nullptr;
  return checked(block, "realloc", size, stack, file, line);
}

// Null is allowed, as with free; ERRLIB_Error_Clear relies on that for absent texts.
void MMFLAT_Free(void* block, ERRLIB_ErrorStack*, const char*, uint32_t) { std::free(block); }

char* MMFLAT_StrDup(const char* text, ERRLIB_ErrorStack* stack, const char* file, uint32_t line) {
  return duplicate(text, __func__, stack, file, line);
}

char16_t* MMFLAT_WcsDup(const char16_t* text, ERRLIB_ErrorStack* stack, const char* file,
                        uint32_t line) {
  return duplicate(text, __func__, stack, file, line);
}
