// The file behind event_log.h, for libsvclayer.so itself. What goes wrong is thrown: an AdminError
// for a missing or damaged trace, else a std::system_error.
#pragma once

#include "svclayer/events/event_log.h"
#include "svclayer/events/filter.h"
#include "svclayer/events/ring.h"

namespace svclayer {

struct TraceHeader;

// Threads may share a writer. It opens its file when it has something to write.
class TraceWriter {
 public:
  TraceWriter(std::string path, BREVLOG_Layout layout)
      : path_(std::move(path)), layout_(std::move(layout)) {}

  // Drops the records when another writer is frozen.
  void append(RecordBatch& records);

 private:
  bool appendLocked(RecordBatch& records);
  void retire();

  const std::string path_;
  const BREVLOG_Layout layout_;
  std::mutex mutex_;
  std::unique_ptr<SharedFile> file_;
};

class TraceReader {
 public:
  explicit TraceReader(std::string path);

  // Throws when the trace has been cut short. To be called before each request.
  void check() const;
  // Whether the path still leads to this file.
  bool isCurrent() const;

  void releasePages() const { file_->releasePages(); }

  bool isMultiService() const;
  BREVLOG_Origin origin() const;
  uint32_t fileSize() const { return file_->bytes().size(); }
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
  struct Extent {
    uint64_t begin, end;
  };
  const TraceHeader& header() const;
  Extent extent() const;
  bool wasOvertaken(uint64_t position) const;
  [[noreturn]] void damaged() const;

  const std::string path_;
  std::unique_ptr<SharedFile> file_;
};

}  // namespace svclayer
