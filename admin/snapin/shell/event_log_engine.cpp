// The session has one cursor, which others may move. So each exchange first puts it in its place,
// and ends by asking for the newest event: if that has another time, the indexes have moved.
#include "admin/snapin/shell/event_log_engine.h"

#include <unistd.h>

#include <cstdio>
#include <ctime>

#include "admin/management/attributes.h"
#include "admin/snapin/shell/admin_engine.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "svclayer/events/export.h"
#include "svclayer/runtime/modules.h"
#include "widgets/waiting.h"

namespace snapin {

using namespace admin;

namespace {

constexpr uint32_t kUsualBlockSize = 256;
constexpr uint32_t kLargeBlockSize = 4096;  // when all events are read
constexpr uint32_t kMostEvents = 0x3FFFFFF;
constexpr uint32_t kEventsKept = 16384;
constexpr int32_t kNoTraceFile = 83;  // a message of the common library

int32_t timeOfFirst(const Events& events) { return events.empty() ? 0 : events.front().number; }

}  // namespace

QueryEvLogEngine::QueryEvLogEngine(ProgressCallback progress, int32_t blockSize)
    : MAMEngine(std::move(progress)), blockSize_(blockSize < 1 ? kUsualBlockSize : blockSize) {}

void QueryEvLogEngine::SetRemote(const AgentConnection& connection, bool namesFile,
                                 std::string name) {
  Close();
  connection_.Share(connection);
  namesFile_ = namesFile;
  name_ = std::move(name);
}

void QueryEvLogEngine::Close() {
  connection_.Close();
  BRADMCLT_EvLog_Destroy(trace_);
}

bool QueryEvLogEngine::open() {
  const Connection number = connection_.IsConnected() ? connection_.EnsureConnected() : 0;
  BRADMCLT_EvLog_CreateRemote(trace_, number, namesFile_, name_);
  lastResult_ = BRADMCLT_Result::InvalidEventLog;
  lastErrors_.clear();
  return number != 0;
}

bool QueryEvLogEngine::Execute(BRADMCLT_EvLogList& list) {
  lastResult_ = BRADMCLT_EvLog_Execute(trace_, list);
  list.clear();
  if (lastResult_ == BRADMCLT_Result::Success) return true;
  lastErrors_ = BRADMCLT_EvLog_GetErrors(trace_);
  return false;
}

void QueryEvLogEngine::ShowLastFailure() const {
  CDlgDiagnostics diagnostics;
  diagnostics.AddError(lastResult_);
  diagnostics.AddRecords(lastErrors_);
  diagnostics.DoModal();
}

// ---- Loading ----

bool QueryEvLogEngine::LoadEvents() {
  const widgets::WaitCursor waiting;
  isLoaded_ = false;
  facts_ = {};
  available_ = 0;
  blocks_.clear();
  filtered_.reset();
  fetchFailure_ = lastFailure_ = Failure::kNone;
  if (!connection_.EnsureConnected() || !open()) return false;

  BRADMCLT_EvLogList list;
  Events oldest, newest;
  BRADMCLT_EvLog_GetFlag(trace_, &list, facts_.isOfOneService);
  BRADMCLT_EvLog_GetOrigin(trace_, &list, facts_.origin);
  BRADMCLT_EvLog_GetFileSize(trace_, &list, facts_.fileSize);
  BRADMCLT_EvLog_GetFreeSpace(trace_, &list, facts_.freeSpace);
  BRADMCLT_EvLog_GetEventCount(trace_, &list, facts_.eventCount);
  BRADMCLT_EvLog_FetchFirst(trace_, &list, "", 1, oldest);
  BRADMCLT_EvLog_FetchLast(trace_, &list, "", 1, newest);
  if (!Execute(list) || (!filter_.empty() && !loadFiltered())) {
    const bool hasNoFile = std::ranges::any_of(lastErrors_, [](const ErrorRecord& record) {
      return record.module == svclayer::kCommonLibraryModule && record.number == kNoTraceFile;
    });
    if (!hasNoFile) ShowLastFailure();
    return false;
  }
  facts_.oldestTime = timeOfFirst(oldest);
  facts_.newestTime = timeOfFirst(newest);
  available_ = std::min<size_t>(filtered_ ? filtered_->size() : facts_.eventCount, kMostEvents);
  return isLoaded_ = true;
}

// Nobody else uses the cursor between these exchanges.
bool QueryEvLogEngine::loadFiltered() {
  Events events;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_SeekEnd(trace_, &list);
  bool hasMore = true;
  while (hasMore) {
    const size_t had = events.size();
    BRADMCLT_EvLog_FetchPrev(trace_, &list, filter_, kLargeBlockSize, events);
    report(Progress::kFetching, std::min<size_t>(100, 100 * had / (facts_.eventCount + 1)));
    if (!Execute(list)) break;
    hasMore = events.size() > had && events.size() < kMostEvents;
  }
  report(Progress::kDone);
  if (!hasMore) filtered_ = std::move(events);
  return !hasMore;
}

// ---- Single events ----

const BREV_Event* QueryEvLogEngine::GetEvent(uint32_t index) {
  lastFailure_ = Failure::kNoSuchEvent;
  if (index >= available_) return nullptr;
  if (filtered_) return &(*filtered_)[index];
  const Block* block = findBlock(index / blockSize_);
  if (!block) lastFailure_ = fetchFailure_;
  if (!block || index % blockSize_ >= block->events.size()) return nullptr;
  return &block->events[index % blockSize_];
}

const QueryEvLogEngine::Block* QueryEvLogEngine::findBlock(uint32_t number) {
  if (const auto kept = std::ranges::find(blocks_, number, &Block::number); kept != blocks_.end()) {
    blocks_.splice(blocks_.begin(), blocks_, kept);
    return &*kept;
  }
  if (fetchFailure_ != Failure::kNone) return nullptr;
  fetchFailure_ = Failure::kRequestFailed;
  if (!open()) return nullptr;

  Block block{number, {}};
  Events newest;
  uint32_t skipped = number * blockSize_;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_SeekEnd(trace_, &list);
  if (skipped) BRADMCLT_EvLog_SkipPrev(trace_, &list, "", skipped);
  BRADMCLT_EvLog_FetchPrev(trace_, &list, "", blockSize_, block.events);
  BRADMCLT_EvLog_FetchLast(trace_, &list, "", 1, newest);
  if (!Execute(list)) return nullptr;
  fetchFailure_ =
      timeOfFirst(newest) == facts_.newestTime ? Failure::kNone : Failure::kTraceChanged;
  if (fetchFailure_ != Failure::kNone) return nullptr;

  if (blocks_.size() > std::max(kEventsKept / blockSize_, 2U)) blocks_.pop_back();
  return &blocks_.emplace_front(std::move(block));
}

// ---- Saving ----

bool QueryEvLogEngine::SaveEvents(const AttribInfoInfce& names, const std::string& path,
                                  int32_t format) {
  const widgets::WaitCursor waiting;
  connection_.EnsureConnected();
  const auto errors = svclayer::makeErrorStack();
  const Catalogue& messages = ModuleEnvironment::Get().messages;
  const auto eventName = [&](int32_t id) { return MAM_Event_GetName(messages, id); };
  const auto attributeName = [&](int32_t id) {
    return names.GetAttributeDisplayName(id).toStdString();
  };

  // Everything is read before the file is touched. A busy trace grows meanwhile, so the count that
  // it has at the start bounds the reading.
  Events events;
  uint32_t count = 0;
  BRADMCLT_EvLogList list;
  bool isRead = open();
  BRADMCLT_EvLog_GetEventCount(trace_, &list, count);
  BRADMCLT_EvLog_Rewind(trace_, &list);
  for (bool hasMore = true; isRead && hasMore;) {
    const size_t had = events.size();
    BRADMCLT_EvLog_FetchNext(trace_, &list, filter_, kLargeBlockSize, events);
    isRead = Execute(list);
    hasMore = events.size() > had && events.size() < count;
  }
  if (!isRead) {
    ShowLastFailure();
    return false;
  }
  const BREVLOG_ExportHeader header{facts_.origin, !facts_.isOfOneService,
                                    int32_t(std::time(nullptr))};
  const std::string target = platform::canonicalPath(path);
  const std::string draft = target + ".new" + std::to_string(getpid());
  CDlgDiagnostics diagnostics;
  BREVLOG_Export* file = nullptr;
  if (BREVLOG_Export_Open(&file, draft.c_str(), format, eventName, attributeName, header,
                          errors.get()) == 0) {
    const int written = BREVLOG_Export_Events(file, events, false, errors.get());
    if (const auto old = platform::FileStatus::of(target)) chmod(draft.c_str(), old.st_mode);
    if (BREVLOG_Export_Close(file, errors.get()) == 0 && written == 0 &&
        std::rename(draft.c_str(), target.c_str()) != 0)
      diagnostics.AddMessage(fromUtf8(path + ": " + platform::systemErrorText(errno)));
  }
  std::remove(draft.c_str());
  diagnostics.AddErrorStack(errors.get());
  diagnostics.DoModal();
  return diagnostics.IsEmpty();
}

}  // namespace snapin
