// The cursor is placed once and then fetches on, so a trace that grows meanwhile neither repeats an
// event nor hides one.
#include "admin/management/event_window.h"

#include <ctime>

#include "admin/management/activation.h"
#include "admin/management/attributes.h"
#include "admin/management/profiles.h"
#include "admin/management/services.h"
#include "platform/paths.h"
#include "svclayer/events/export.h"

namespace admin {
namespace {

using enum MAM_Error;

constexpr uint32_t kBlockSize = 256;
// In one exchange, since a manager pays more for each request than for a block.
constexpr size_t kBlocksAtOnce = 16;

void check(BRADMCLT_Result result, const BRADMCLT_EvLog& trace) {
  if (result != BRADMCLT_Result::Success)
    throw MAM_ForwardAdminErrors(result, BRADMCLT_EvLog_GetErrors(trace));
}

void openFile(const MAM_Handle& handle, BRADMCLT_EvLog& trace, const std::string& path) {
  if (BRADMCLT_EvLog_OpenFile(trace, path) != BRADMCLT_Result::Success)
    throw Failure(trace.reasons).causing(handle.failure(kCannotOpenTrace, {path}));
}

// Opens the trace and gives the filter to read it with.
std::string open(const MAM_Handle& handle, const EventWindow& window, BRADMCLT_EvLog& trace) {
  const MAM_Activation& active = handle.active();
  const bool isOffline = active.mode == MAM_Mode::kOffline;
  if (window.source == EventWindow::Source::kLocalFile) {
    openFile(handle, trace, window.file);
    return window.query;
  }
  if (window.source == EventWindow::Source::kRemoteFile) {
    if (isOffline) throw handle.failure(kNoTraceConnection, {window.file});
    BRADMCLT_EvLog_CreateRemote(trace, active.link->connection, true, window.file);
    return window.query;
  }

  const std::string& name = window.service.name;
  const AttributeList service = MAM_Service_GetAttributes(handle, window.service);
  requireSafeServiceName(handle, name);
  if (isOffline) {
    const std::string location = service.text(kBREM_ATTRIB_BREMSERVICE_EVENTTRACELOCATION);
    if (location.empty()) throw handle.failure(kNoTraceLocation, {name});
    const std::string folder = platform::joinPath(active.link->admin.model->folder, location);
    openFile(handle, trace, platform::joinPath(folder, name + ".trc"));
    return window.query;
  }
  const MAM_Link& link = MAM_ServiceConnection_Find(handle, name, kNoTraceConnection);
  BRADMCLT_EvLog_CreateRemote(trace, link.connection, false, "");
  if (name == active.endpointService) return window.query;
  const std::string own = filterForService(handle, name);
  return window.query.empty() ? own : "( " + own + " ) AND ( " + window.query + " )";
}

}  // namespace

TraceListing MAM_EventTrace_List(const MAM_Handle& handle, const EventWindow& window) {
  BRADMCLT_EvLog trace;
  const std::string filter = open(handle, window, trace);
  TraceListing listing;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_GetOrigin(trace, &list, listing.origin);
  BRADMCLT_EvLog_GetFileSize(trace, &list, listing.fileSize);
  BRADMCLT_EvLog_GetFreeSpace(trace, &list, listing.freeSpace);
  BRADMCLT_EvLog_GetEventCount(trace, &list, listing.eventCount);
  BRADMCLT_EvLog_GetFlag(trace, &list, listing.isOfOneService);
  uint32_t offset = window.offset;
  (window.startsAtOldest ? BRADMCLT_EvLog_Rewind : BRADMCLT_EvLog_SeekEnd)(trace, &list);
  (window.startsAtOldest ? BRADMCLT_EvLog_SkipNext : BRADMCLT_EvLog_SkipPrev)(trace, &list, filter,
                                                                              offset);
  check(BRADMCLT_EvLog_Execute(trace, list), trace);

  // A block that isn't full has reached the end. Asking on until one is empty might never stop: a
  // service that traces its packets adds events with every question.
  const auto fetch = window.goesForward ? BRADMCLT_EvLog_FetchNext : BRADMCLT_EvLog_FetchPrev;
  const size_t wanted = window.count.value_or(UINT32_MAX);
  for (size_t asked = 0; asked < wanted && listing.events.size() == asked;) {
    list.clear();
    while (asked < wanted && list.records().size() < kBlocksAtOnce) {
      const auto block = static_cast<uint32_t>(std::min<size_t>(kBlockSize, wanted - asked));
      fetch(trace, &list, filter, block, listing.events);
      asked += block;
    }
    check(BRADMCLT_EvLog_Execute(trace, list), trace);
  }
  return listing;
}

void MAM_EventTrace_Export(const MAM_Handle& handle, const std::string& file, int32_t format,
                           const EventWindow& window) {
  const TraceListing listing = MAM_EventTrace_List(handle, window);
  const BREVLOG_ExportHeader header{listing.origin, !listing.isOfOneService,
                                    static_cast<int32_t>(std::time(nullptr))};
  const auto eventName = [&](int32_t id) { return MAM_Event_GetName(handle.messages, id); };
  const auto attributeName = [&](int32_t id) { return MAM_Attribute_GetName(handle, id); };
  const auto errors = svclayer::makeErrorStack();
  BREVLOG_Export* target;
  if (BREVLOG_Export_Open(&target, file.c_str(), format, eventName, attributeName, header,
                          errors.get()) == 0) {
    if (BREVLOG_Export_Events(target, listing.events, false, errors.get()) != 0) {
      BREVLOG_Export_Abandon(target);
    } else if (BREVLOG_Export_Close(target, errors.get()) == 0) {
      return;
    }
  }
  throw Failure(takeErrors(errors.get()));
}

}  // namespace admin
