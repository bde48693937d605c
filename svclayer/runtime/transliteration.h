// Conversion between the caller's code page (local) and the peer's (remote). Every kind of handle
// offers the same operations, called through the handle: `handle->ToRemote(handle, ...)`.
#pragma once

#include "svclayer/runtime/api.h"

// Bytes per character; for a maximum, per UTF-16 unit (so 3 for UTF-8 and 2 for UTF-16).
struct TranslitCharSizes {
  uint32_t localMin, localMax, remoteMin, remoteMax;
};

struct TransliterationHandle {
  // Converts a whole text and returns the bytes written, at most `capacity` (or kNoLimit), or -1
  // without memory. Only a handle between equal code pages may cut inside a character. Several
  // threads may call it at once, source and target may overlap, and the incremental state is left
  // alone.
  using Block = int32_t (*)(TransliterationHandle*, const void* source, int32_t length,
                            void* target, uint32_t capacity, ERRLIB_ErrorStack*);
  // Converts a text piece by piece, for one thread, and advances both cursors. A piece may end
  // inside a character. Returns true when the target filled up and output is pending.
  using Incremental = bool (*)(TransliterationHandle*, const char** source, const char* sourceEnd,
                               char** target, char* targetEnd, ERRLIB_ErrorStack*);
  // Writes pending output; returns true while some remains.
  using Flush = bool (*)(TransliterationHandle*, char** target, char* targetEnd,
                         ERRLIB_ErrorStack*);
  using Reset = void (*)(TransliterationHandle*);
  using Size = uint32_t (*)(TransliterationHandle*);

  void (*Release)(TransliterationHandle*, ERRLIB_ErrorStack*);
  void (*GetCharSizes)(TransliterationHandle*, TranslitCharSizes*);
  Block ToRemote, ToLocal;
  Size LocalMinCharSize, LocalMaxCharSize, RemoteMinCharSize, RemoteMaxCharSize;
  uint8_t valid;
  Incremental ToRemoteStream, ToLocalStream;
  Flush FlushToRemote, FlushToLocal;
  Reset ResetToRemote, ResetToLocal;
};

struct TranslitCodePages {
  const char* local;
  const char* remote;
};
struct TranslitTables {  // of 256 bytes each; they are copied
  const uint8_t* toRemote;
  const uint8_t* toLocal;
};
struct TranslitCopySizes {
  uint32_t min, max;
};

namespace svclayer {

// Between the two Japanese families a few characters are exchanged for their look-alikes.
enum CodePageFamily : uint32_t { kNoFamily, kShiftJisFamily, kEucJpFamily };

}  // namespace svclayer

// Each returns null on failure. An unknown code page pushes nothing: the caller reports it.
SVCLAYER_API TransliterationHandle* AllocTransliterationHandleIcu(const TranslitCodePages* names,
                                                                  ERRLIB_ErrorStack* stack);
SVCLAYER_API TransliterationHandle* AllocTransliterationHandleIcuExtended(
    const TranslitCodePages* names, uint32_t localFamily, uint32_t remoteFamily,
    ERRLIB_ErrorStack* stack);
SVCLAYER_API TransliterationHandle* AllocTransliterationHandleXlat(const TranslitTables* tables,
                                                                   ERRLIB_ErrorStack* stack);
SVCLAYER_API TransliterationHandle* AllocTransliterationHandleCopy(const TranslitCopySizes* sizes,
                                                                   ERRLIB_ErrorStack* stack);
SVCLAYER_API TransliterationHandle* AllocTransliterationHandlePassthrough(const void* reserved,
                                                                          ERRLIB_ErrorStack* stack);
