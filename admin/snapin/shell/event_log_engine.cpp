// The session has one cursor, which others may move. So each exchange first puts it in its place,
// and ends by asking for the first row's event: if that has another time, the indexes have moved.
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
constexpr uint32_t kLargeBlockSize = 4096;  // with a filter, and for saving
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

void QueryEvLogEngine::describeLastFailure(CDlgDiagnostics& diagnostics) const {
  diagnostics.AddError(lastResult_);
  diagnostics.AddRecords(lastErrors_);
}

void QueryEvLogEngine::ShowLastFailure() const {
  CDlgDiagnostics diagnostics;
  describeLastFailure(diagnostics);
  diagnostics.DoModal();
}

// ---- Loading ----

bool QueryEvLogEngine::LoadEvents() {
  const widgets::WaitCursor waiting;
  isLoaded_ = false;
  facts_ = {};
  available_ = 0;
  blocks_.clear();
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
  if (filter_.empty()) {
    available_ = std::min(facts_.eventCount, kMostEvents);
    timeOfFirstRow_ = facts_.newestTime;
  }
  return isLoaded_ = true;
}

// A list that the kept blocks hold whole thus stays readable, however busy the trace is.
bool QueryEvLogEngine::loadFiltered() {
  std::list<Block> blocks;
  uint32_t count = kMostEvents - kEventsKept;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_SeekEnd(trace_, &list);
  for (uint32_t number = 0; number < kEventsKept / kLargeBlockSize; ++number)
    BRADMCLT_EvLog_FetchPrev(trace_, &list, filter_, kLargeBlockSize,
                             blocks.emplace_back(Block{number, {}}).events);
  BRADMCLT_EvLog_SkipPrev(trace_, &list, filter_, count);
  report(Progress::kFetching, 0);
  const bool isRead = Execute(list);
  report(Progress::kDone);
  if (!isRead) return false;
  for (const Block& block : blocks) count += block.events.size();
  available_ = count;
  timeOfFirstRow_ = timeOfFirst(blocks.front().events);
  blocks_ = std::move(blocks);
  return true;
}

// ---- Single events ----

uint32_t QueryEvLogEngine::currentBlockSize() const {
  return filter_.empty() ? blockSize_ : kLargeBlockSize;
}

const BREV_Event* QueryEvLogEngine::GetEvent(uint32_t index) {
  lastFailure_ = Failure::kNoSuchEvent;
  if (index >= available_) return nullptr;
  const uint32_t size = currentBlockSize();
  const Block* block = findBlock(index / size);
  if (!block) lastFailure_ = fetchFailure_;
  if (!block || index % size >= block->events.size()) return nullptr;
  return &block->events[index % size];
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
  const uint32_t size = currentBlockSize();
  uint32_t skipped = number * size;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_SeekEnd(trace_, &list);
  if (skipped) BRADMCLT_EvLog_SkipPrev(trace_, &list, filter_, skipped);
  BRADMCLT_EvLog_FetchPrev(trace_, &list, filter_, size, block.events);
  BRADMCLT_EvLog_FetchLast(trace_, &list, filter_, 1, newest);
  if (!Execute(list)) return nullptr;
  fetchFailure_ = timeOfFirst(newest) == timeOfFirstRow_ ? Failure::kNone : Failure::kTraceChanged;
  if (fetchFailure_ != Failure::kNone) return nullptr;

  if (blocks_.size() > std::max(kEventsKept / size, 2U)) blocks_.pop_back();
  return &blocks_.emplace_front(std::move(block));
}

// ---- Saving ----

// Block by block. A busy trace grows meanwhile, so the count that it has at the start bounds the
// reading. False when a request or a write has failed.
bool QueryEvLogEngine::exportEvents(BREVLOG_Export* file, ERRLIB_ErrorStack* errors) {
  uint32_t count = 0;
  size_t written = 0;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_GetEventCount(trace_, &list, count);
  BRADMCLT_EvLog_Rewind(trace_, &list);
  for (Events events;; events.clear()) {
    BRADMCLT_EvLog_FetchNext(trace_, &list, filter_, kLargeBlockSize, events);
    if (!Execute(list) || BREVLOG_Export_Events(file, events, false, errors) != 0) return false;
    written += events.size();
    if (events.empty() || written >= count) return true;
  }
}

bool QueryEvLogEngine::SaveEvents(const AttribInfoInfce& names, const std::string& path,
                                  int32_t format) {
  const widgets::WaitCursor waiting;
  connection_.EnsureConnected();
  if (!open()) {
    ShowLastFailure();
    return false;
  }
  const auto errors = svclayer::makeErrorStack();
  const Catalogue& messages = ModuleEnvironment::Get().messages;
  const auto eventName = [&](int32_t id) { return MAM_Event_GetName(messages, id); };
  const auto attributeName = [&](int32_t id) {
    return names.GetAttributeDisplayName(id).toStdString();
  };

  const BREVLOG_ExportHeader header{facts_.origin, !facts_.isOfOneService,
                                    int32_t(std::time(nullptr))};
  const std::string target = platform::canonicalPath(path);
  const std::string draft = target + ".new" + std::to_string(getpid());
  CDlgDiagnostics diagnostics;
  BREVLOG_Export* file = nullptr;
  if (BREVLOG_Export_Open(&file, draft.c_str(), format, eventName, attributeName, header,
                          errors.get()) == 0) {
    const bool isWritten = exportEvents(file, errors.get());
    if (lastResult_ != BRADMCLT_Result::Success) describeLastFailure(diagnostics);
    if (const auto old = platform::FileStatus::of(target)) chmod(draft.c_str(), old.st_mode);
    if (BREVLOG_Export_Close(file, errors.get()) == 0 && isWritten &&
        std::rename(draft.c_str(), target.c_str()) != 0)
      diagnostics.AddMessage(fromUtf8(path + ": " + platform::systemErrorText(errno)));
  }
  std::remove(draft.c_str());
  diagnostics.AddErrorStack(errors.get());
  diagnostics.DoModal();
  return diagnostics.IsEmpty();
}

}  // namespace snapin
