// The shared monitor: a small file, PATH/NAME.monitor, into which the "Sh" actions of a profile
// copy their values. A program on the same machine reads it without asking the service, and without
// a lock. Each has a copy of its own in memory, so that nobody who cuts the file short can kill it.
// It is found by the service's queue id, "VORLEN/Cvx/PATH/NAME", where PATH is the absolute logging
// path.
//
// The functions return 0, or 1 after recording why.
#pragma once

#include <span>

#include "svclayer/config/admin_error.h"

struct SharedMonitor_Entry {
  uint32_t unused;
  int32_t counters[9];
  uint32_t isInUse;
  // The references to its object.
  int32_t count;
  // Another process writes it, so don't rely on its terminator.
  char name[68];
};
static_assert(sizeof(SharedMonitor_Entry) == 116);

// The entries follow it.
struct SharedMonitor_Header {
  uint32_t size;
  uint32_t entryCount;
  uint32_t unused;
};

struct SharedMonitor {
  SharedMonitor_Header* header;
  // As many as the header named, and as fit, when it was attached.
  std::span<SharedMonitor_Entry> entries;
};

// The caller frees `*id` with BREV_FreeQueueId.
SVCLAYER_API int BREV_CreateQueueId(const char* name, const char* path, char** id,
                                    ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREV_FreeQueueId(char* id, ERRLIB_ErrorStack* errors);

// With `create`, a missing segment is made with `*size` bytes, or 4096 for null, and either is
// emptied. Without it, the segment can only be read.
SVCLAYER_API int SharedMonitor_Attach(SharedMonitor** monitor, const char* queueId, bool create,
                                      const int32_t* size, ERRLIB_ErrorStack* errors);
// Writes what the one who made the segment has changed; for anybody else, reads it anew.
SVCLAYER_API int SharedMonitor_Update(SharedMonitor* monitor);
// With `clear`, leaves a segment that was attached with `create` without entries.
SVCLAYER_API int SharedMonitor_Detach(SharedMonitor* monitor, bool clear);
