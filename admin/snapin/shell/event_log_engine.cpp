// The session has one cursor, which others may move, and the trace goes on. So each exchange first
// puts the cursor in its place, which it knows by the numbers of the events.
#include "admin/snapin/shell/event_log_engine.h"

#include <ctime>

#include "admin/management/attributes.h"
#include "admin/snapin/shell/admin_engine.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"
#include "svclayer/events/export.h"
#include "svclayer/runtime/modules.h"
#include "widgets/waiting.h"

namespace snapin {

using namespace admin;

namespace {

constexpr uint32_t kUsualBlockSize = 256;
constexpr uint32_t kLargeBlockSize = 4096;  // with a filter, and for saving
constexpr uint32_t kMostEvents = 0x3FFFFFF;
// This bounds the blocks that findBlock keeps, and is what loadFiltered fetches ahead: 4 blocks of
// 4096.
constexpr uint32_t kEventsKept = 16384;
constexpr int32_t kNoTraceFile = 83;  // a message of the common library

int32_t timeOfFirst(const Events& events) { return events.empty() ? 0 : events.front().number; }

}  // namespace

EventLogEngine::EventLogEngine(ProgressCallback progress, int32_t blockSize)
    : ManagerEngine(std::move(progress)), blockSize_(blockSize < 1 ? kUsualBlockSize : blockSize) {}

void EventLogEngine::setRemote(const AgentConnection& connection, bool namesFile,
                               std::string name) {
  // The handle of the former trace must go before connection_ changes. What was loaded stays until
  // the next loadEvents.
  close();
  connection_.share(connection);
  namesFile_ = namesFile;
  name_ = std::move(name);
}

void EventLogEngine::close() {
  connection_.close();
  BRADMCLT_EvLog_Destroy(trace_);
}

bool EventLogEngine::open() {
  const Connection number = connection_.isConnected() ? connection_.ensureConnected() : 0;
  BRADMCLT_EvLog_CreateRemote(trace_, number, namesFile_, name_);
  // The result starts as a failure, so that saveEvents has something to show when there is no
  // connection and no request was ever made.
  lastResult_ = BRADMCLT_Result::InvalidEventLog;
  lastErrors_.clear();
  return number != 0;
}

// The calls gathered in the list take effect only here, and fill the variables that were passed to
// them. Those must therefore outlive this call, and are to be used only when it returns true. The
// list is emptied in either case, so the caller can fill it again.
bool EventLogEngine::execute(BRADMCLT_EvLogList& list) {
  runInBackground([&] { lastResult_ = BRADMCLT_EvLog_Execute(trace_, list); });
  list.clear();
  if (lastResult_ == BRADMCLT_Result::Success) return true;
  lastErrors_ = BRADMCLT_EvLog_GetErrors(trace_);
  return false;
}

void EventLogEngine::describeLastFailure(Diagnostics& diagnostics) const {
  diagnostics.addError(lastResult_);
  diagnostics.addRecords(lastErrors_);
}

void EventLogEngine::showLastFailure() const {
  Diagnostics diagnostics;
  describeLastFailure(diagnostics);
  diagnostics.doModal();
}

// ---- Loading ----

void EventLogEngine::setFilter(std::string filter) {
  // The mark stays until a load uses it up, even if the same filter is set again. The blocks at
  // hand still belong to the old filter while currentBlockSize already follows the new one, so
  // call loadEvents before the next getEvent.
  isNewFilter_ |= filter != filter_;
  filter_ = std::move(filter);
}

bool EventLogEngine::loadEvents() {
  const widgets::WaitCursor waiting;
  // Everything is reset before the first request, so that after a failed connection getEvent finds
  // no events. This also lifts the stop that hasFailed_ puts on requests.
  isLoaded_ = hasFailed_ = false;
  facts_ = {};
  available_ = readable_ = added_ = 0;
  blocks_.clear();
  lastFailure_ = Failure::kNoSuchEvent;
  if (!connection_.ensureConnected() || !open()) return false;

  BRADMCLT_EvLogList list;
  Events oldest, newest;
  uint32_t former = 0, added = kMostEvents, begin = 0, end = 0;
  BRADMCLT_EvLog_GetFlag(trace_, &list, facts_.isOfOneService);
  BRADMCLT_EvLog_GetOrigin(trace_, &list, facts_.origin);
  BRADMCLT_EvLog_GetFileSize(trace_, &list, facts_.fileSize);
  BRADMCLT_EvLog_GetFreeSpace(trace_, &list, facts_.freeSpace);
  // The order matters, as each call starts where the last one left the cursor. From the former end
  // it counts the matching events that were added, notes the new end and takes the newest event,
  // then goes to the start for the first number and the oldest event.
  BRADMCLT_EvLog_SeekNumber(trace_, &list, end_, former);
  BRADMCLT_EvLog_SkipNext(trace_, &list, filter_, added);
  BRADMCLT_EvLog_GetNumber(trace_, &list, end);
  BRADMCLT_EvLog_FetchPrev(trace_, &list, "", 1, newest);
  BRADMCLT_EvLog_Rewind(trace_, &list);
  BRADMCLT_EvLog_GetNumber(trace_, &list, begin);
  BRADMCLT_EvLog_FetchNext(trace_, &list, "", 1, oldest);
  bool isRead = execute(list);
  if (isRead) {
    // This must be compared before end_ is replaced. If the cursor did not land on the old end, or
    // the filter is new, the earlier rows cannot be kept and all events count as added.
    const bool keepsRows = !std::exchange(isNewFilter_, false) && former == end_;
    end_ = end;
    // With a first number of 200 and an end of 1040 there are 840 events. The unsigned difference
    // would also hold if the numbers wrapped round.
    facts_.eventCount = end - begin;
    facts_.oldestTime = timeOfFirst(oldest);
    facts_.newestTime = timeOfFirst(newest);
    available_ = std::min(facts_.eventCount, kMostEvents);
    isRead = filter_.empty() || loadFiltered();
    readable_ = available_;
    added_ = keepsRows ? std::min(added, available_) : available_;
  }
  if (isRead) return isLoaded_ = true;
  // A trace that has no file yet brings no dialog, only the result false.
  const bool hasNoFile = std::ranges::any_of(lastErrors_, [](const ErrorRecord& record) {
    return record.module == svclayer::kCommonLibraryModule && record.number == kNoTraceFile;
  });
  if (!hasNoFile) showLastFailure();
  return false;
}

bool EventLogEngine::loadFiltered() {
  // It must be a list: the queued fetches refer to the events of earlier blocks, which a vector
  // would move as it grows.
  std::list<Block> blocks;
  // It goes in as a limit and comes back as the number skipped. With 20000 matches the blocks take
  // 16384 and the skip finds 3616, which add up to 20000. The limit leaves room for the blocks, so
  // the sum stays within kMostEvents.
  uint32_t count = kMostEvents - kEventsKept;
  BRADMCLT_EvLogList list;
  uint32_t start = 0;
  BRADMCLT_EvLog_SeekNumber(trace_, &list, end_, start);
  for (uint32_t number = 0; number < kEventsKept / kLargeBlockSize; ++number)
    BRADMCLT_EvLog_FetchPrev(trace_, &list, filter_, kLargeBlockSize,
                             blocks.emplace_back(Block{number, {}}).events);
  BRADMCLT_EvLog_SkipPrev(trace_, &list, filter_, count);
  report(Progress::kFetching, 0);
  // While the request runs, getEvent answers null to whoever asks.
  available_ = 0;
  const bool isRead = execute(list);
  report(Progress::kDone);
  if (!isRead) return false;
  for (const Block& block : blocks) count += block.events.size();
  available_ = count;
  blocks_ = std::move(blocks);
  return true;
}

// ---- Single events ----

uint32_t EventLogEngine::currentBlockSize() const {
  return filter_.empty() ? blockSize_ : kLargeBlockSize;
}

// Also true where waiting would bring no event: past the readable ones, and after a failed
// request.
bool EventLogEngine::isAtHand(uint32_t index) const {
  const uint32_t number = index / currentBlockSize();
  return index >= readable_ || hasFailed_ ||
         std::ranges::count(blocks_, number, &Block::number) > 0;
}

// Index 0 is the newest event. In blocks of 256, index 600 is entry 88 of block 2. The pointer
// leads into blocks_, so it ends when its block is dropped or loadEvents clears them.
const BREV_Event* EventLogEngine::getEvent(uint32_t index) {
  lastFailure_ = Failure::kNoSuchEvent;
  if (index >= available_) return nullptr;
  const uint32_t size = currentBlockSize();
  const Block* block = findBlock(index / size);
  if (block && index % size < block->events.size()) return &block->events[index % size];
  // This is asked after findBlock, which may just have lowered readable_.
  lastFailure_ = index < readable_ ? Failure::kRequestFailed : Failure::kOverwritten;
  return nullptr;
}

const EventLogEngine::Block* EventLogEngine::findBlock(uint32_t number) {
  if (const auto kept = std::ranges::find(blocks_, number, &Block::number); kept != blocks_.end()) {
    // The block used last stands in front, so the one at the back is dropped first. Splicing moves
    // no events, and pointers to them stay valid.
    blocks_.splice(blocks_.begin(), blocks_, kept);
    return &*kept;
  }
  const uint32_t size = currentBlockSize(), first = number * size;
  if (hasFailed_ || first >= readable_ || !open()) return nullptr;

  // Without a filter the block's place is known. With one, its events are counted from the newest.
  const uint32_t leap = filter_.empty() ? first : 0, wanted = end_ - leap;
  Block block{number, {}};
  uint32_t reached = 0, skipped = first - leap;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_SeekNumber(trace_, &list, wanted, reached);
  if (skipped) BRADMCLT_EvLog_SkipPrev(trace_, &list, filter_, skipped);
  BRADMCLT_EvLog_FetchPrev(trace_, &list, filter_, size, block.events);
  hasFailed_ = !execute(list);
  if (hasFailed_) return nullptr;
  // The cursor landed later than asked because the place is overwritten, so what was fetched
  // belongs elsewhere. With a leap of 512 and 100 lost, 412 events stay readable. The empty block
  // is kept, which spares a second request for it.
  if (const uint32_t lost = reached - wanted; lost != 0) {
    block.events.clear();
    readable_ = lost <= leap ? leap - lost : 0;
  } else if (block.events.size() < size) {
    // A short block marks the end of what can be read: 512 before it and 100 in it make 612. The
    // minimum keeps the bound from rising again.
    readable_ = std::min<uint32_t>(readable_, leap + skipped + block.events.size());
  }

  // The check comes before the insertion, so up to 65 blocks of 256 are held, or 5 of 4096.
  if (blocks_.size() > std::max(kEventsKept / size, 2U)) blocks_.pop_back();
  return &blocks_.emplace_front(std::move(block));
}

// ---- Saving ----

// Block by block. A busy trace grows meanwhile, so the count that it has at the start bounds the
// reading. False when a request or a write has failed.
bool EventLogEngine::exportEvents(BREVLOG_Export* file, ERRLIB_ErrorStack* errors) {
  uint32_t count = 0, next = 0;
  size_t written = 0;
  BRADMCLT_EvLogList list;
  BRADMCLT_EvLog_GetEventCount(trace_, &list, count);
  BRADMCLT_EvLog_Rewind(trace_, &list);
  for (Events events;; events.clear()) {
    BRADMCLT_EvLog_FetchNext(trace_, &list, filter_, kLargeBlockSize, events);
    // The place is noted after each block, and the next request begins by seeking it, since others
    // may have moved the cursor in between.
    BRADMCLT_EvLog_GetNumber(trace_, &list, next);
    widgets::paintMeanwhile();
    if (!execute(list) || BREVLOG_Export_Events(file, events, false, errors) != 0) return false;
    written += events.size();
    // The count covers all events, so with a filter that leaves some out the end shows as an empty
    // block. It is tested after a whole block, so the last one may go past it.
    if (events.empty() || written >= count) return true;
    BRADMCLT_EvLog_SeekNumber(trace_, &list, next, next);
  }
}

bool EventLogEngine::saveEvents(const AttributeInformation& names, const std::string& path,
                                int32_t format) {
  const widgets::WaitCursor waiting;
  // The result is not needed, as open returns false without a connection.
  connection_.ensureConnected();
  if (!open()) {
    showLastFailure();
    return false;
  }
  const auto errors = svclayer::makeErrorStack();
  const Catalogue& messages = ModuleEnvironment::get().messages;
  const auto eventName = [&](int32_t id) { return MAM_Event_GetName(messages, id); };
  const auto attributeName = [&](int32_t id) {
    return names.getAttributeDisplayName(id).toStdString();
  };

  // The origin and the kind of trace come from the last loadEvents, which should therefore have
  // run before.
  const BREVLOG_ExportHeader header{facts_.origin, !facts_.isOfOneService,
                                    int32_t(std::time(nullptr))};
  Diagnostics diagnostics;
  BREVLOG_Export* file = nullptr;
  if (BREVLOG_Export_Open(&file, path.c_str(), format, eventName, attributeName, header,
                          errors.get()) == 0) {
    const bool isWritten = exportEvents(file, errors.get());
    // A failed write leaves the result at Success, and its reasons are on the error stack; only a
    // failed request is described here.
    if (lastResult_ != BRADMCLT_Result::Success) describeLastFailure(diagnostics);
    isWritten ? void(BREVLOG_Export_Close(file, errors.get())) : BREVLOG_Export_Abandon(file);
  }
  // The stack is read after closing, so that a failure to close the file also counts. Any message
  // makes the result false.
  diagnostics.addErrorStack(errors.get());
  diagnostics.doModal();
  return diagnostics.isEmpty();
}

}  // namespace snapin
