// The file behind event_log.h, for libsvclayer.so itself. What goes wrong is thrown: an AdminError
// for a missing or damaged trace, else a std::system_error.
#pragma once

#include "svclayer/events/event_log.h"
#include "svclayer/events/filter.h"
#include "svclayer/events/ring.h"

namespace svclayer {

// The positions between which events lie.
struct TraceExtent {
  uint64_t begin, end;
};

// Threads may share a writer. It opens its file when it has something to write.
class TraceWriter {
 public:
  // A file that others have laid at the path is used only if it belongs to one of `accounts`.
  TraceWriter(std::string path, BREVLOG_Layout layout, std::vector<uid_t> accounts = {})
      : path_(std::move(path)), layout_(std::move(layout)), accounts_(std::move(accounts)) {}

  // Drops the records when another writer is frozen.
  void append(RecordBatch& records);

 private:
  bool appendLocked(RecordBatch& records);
  void retire();

  const std::string path_;
  const BREVLOG_Layout layout_;
  const std::vector<uid_t> accounts_;
  std::mutex mutex_;
  std::unique_ptr<SharedFile> file_;
  // Where our last event ended, and the serial number of the next.
  uint64_t knownEnd_ = 0;
  uint32_t nextSerial_ = 0;
};

class TraceReader {
 public:
  explicit TraceReader(std::string path);

  // Throws when the trace has been cut short. To be called before each request.
  void check() const;
  // Whether the path still leads to this file.
  bool isCurrent() const;

  bool isMultiService() const;
  BREVLOG_Origin origin() const;
  uint32_t fileSize() const { return file_->size(); }
  uint32_t freeSpace() const;
  uint32_t eventCount() const;

  // Positions. 0 is at or before the oldest event.
  uint64_t end() const { return extent().end; }
  enum Direction { kForward, kBackward };
  // Moves `position` over up to `count` accepted events, and returns their number. With `events`,
  // appends them.
  uint32_t walk(uint64_t& position, Direction direction, uint32_t count, const EventFilter* filter,
                std::vector<BREV_Event>* events) const;

  // See EventLogVerb::GetNumber.
  uint32_t numberAt(uint64_t& position) const;
  void moveTo(uint32_t number, uint64_t& position) const;

  // See BREVLOG_Cursor_Execute.
  void execute(uint64_t& position, BREVLOG_Record& record) const;

 private:
  uint64_t dataSize() const { return file_->size() - kBREVLOG_HEADER_SIZE; }
  TraceExtent extent() const;
  bool wasOvertaken(uint64_t position) const;
  [[noreturn]] void damaged() const;

  const std::string path_;
  std::unique_ptr<SharedFile> file_;
};

}  // namespace svclayer
