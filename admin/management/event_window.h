// A window on an event trace: which trace, where to start, how far to skip, which way to go and how
// many events to take. It is listed or exported.
//
// Of the events 1 to 9, skipping 2 from the newest and taking 3 gives 7 6 5 backward, and 8 9
// forward.
#pragma once

#include "admin/client/event_trace.h"
#include "admin/management/handle.h"

namespace admin {

struct EventWindow {
  enum class Source { kService, kLocalFile, kRemoteFile };
  Source source = Source::kService;
  ServiceNames service;
  std::string file;

  bool startsAtOldest = false;
  uint32_t offset = 0;  // like the count, of events that the query accepts
  bool goesForward = false;
  std::optional<uint32_t> count;  // all, if there is none
  std::string query;
};

struct TraceListing {
  BREVLOG_Origin origin;
  uint32_t fileSize = 0;
  uint32_t freeSpace = 0;
  uint32_t eventCount = 0;
  bool isOfOneService = false;
  Events events;
};

// A service's trace is read from its file offline, and else over the service's link.
TraceListing MAM_EventTrace_List(const MAM_Handle& handle, const EventWindow& window);
// `format` is a BREVLOG_ExportFormat. The file is touched only once the events have been read.
void MAM_EventTrace_Export(const MAM_Handle& handle, const std::string& file, int32_t format,
                           const EventWindow& window);

}  // namespace admin
