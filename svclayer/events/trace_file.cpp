// The events lie between the header's `begin` and `end`, and a record's tag is its serial number. A
// writer holds the file's lock. It first moves `begin` past the events that must give way, then
// writes, and last moves `end`, so a writer that is killed leaves a sound trace.
//
// A reader takes no lock, or a frozen tool would hold the applications up. It copies a record and
// then looks at `begin` again: if that has passed the record, the copy may be torn and is dropped.
#include "svclayer/events/trace_file.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace svclayer {

struct TraceHeader {
  char magic[8];
  uint32_t dataSize;
  uint32_t isMultiService;
  uint64_t begin, end;
  // With a terminator only when they are shorter.
  char service[64];
  char host[60];
};
static_assert(offsetof(TraceHeader, host) + sizeof TraceHeader::host == kBREVLOG_HEADER_SIZE);

namespace {

constexpr std::string_view kTraceMagic = "LFTRACE1";
constexpr uint32_t kSmallestRing = 1024;
constexpr uint64_t kExtentAt = offsetof(TraceHeader, begin);

TraceHeader headerOf(const SharedFile& file) { return file.load<TraceHeader>(0); }

Ring ringOf(const SharedFile& file) {
  return Ring(file, kBREVLOG_HEADER_SIZE, file.size() - kBREVLOG_HEADER_SIZE);
}

// No larger one is ever made, and a walk through it would take a reader's time and memory.
bool hasSoundHeader(const SharedFile& file) {
  if (file.size() < kBREVLOG_HEADER_SIZE + kSmallestRing ||
      file.size() > kBREVLOG_HEADER_SIZE + kBREVLOG_DATA_SIZE)
    return false;
  const TraceHeader header = headerOf(file);
  return std::string_view(header.magic, kTraceMagic.size()) == kTraceMagic &&
         header.dataSize == file.size() - kBREVLOG_HEADER_SIZE;
}

TraceHeader headerFor(const BREVLOG_Layout& layout) {
  const uint32_t dataSize = std::clamp(layout.dataSize, kSmallestRing, kBREVLOG_DATA_SIZE);
  TraceHeader header{{}, dataSize, layout.isMultiService};
  kTraceMagic.copy(header.magic, sizeof header.magic);
  const auto fill = [](std::span<char> field, std::string_view text) {
    platform::cutText(text, field.size()).copy(field.data(), field.size());
  };
  fill(header.service, layout.service);
  fill(header.host, platform::hostName());
  return header;
}

std::string_view bytesOf(const TraceHeader& header) {
  return {reinterpret_cast<const char*>(&header), kBREVLOG_HEADER_SIZE};
}

size_t fileSizeOf(const TraceHeader& header) {
  return size_t{kBREVLOG_HEADER_SIZE} + header.dataSize;
}

}  // namespace

void TraceWriter::append(RecordBatch& records) {
  std::lock_guard ownThreads(mutex_);
  // The file that we had may be gone, and the one in its place damaged.
  constexpr int kAttempts = 3;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const bool isOpen = file_ && file_->isOpen();
    // An administrator may have moved it away, to keep it. While we can't make another, as in a
    // folder that only others may write, it is still better than none.
    if (!isOpen || !file_->isInPlace()) {
      try {
        const TraceHeader header = headerFor(layout_);
        file_ = SharedFile::openOrCreate(path_, bytesOf(header), fileSizeOf(header), accounts_);
        knownEnd_ = nextSerial_ = 0;
      } catch (const std::system_error&) {
        if (!isOpen || !file_->isInUse()) {
          file_.reset();  // a deleted one keeps the room that the next one needs
          throw;
        }
      }
    }
    if (!file_->lock()) return;
    {
      const std::lock_guard otherProcesses(*file_, std::adopt_lock);
      if (file_->isInUse() && hasSoundHeader(*file_) && appendLocked(records)) return;
      retire();
    }
    file_.reset();
  }
  throw AdminError(kBREMDM_ERR_TRACE_CORRUPT, path_);
}

// False when the ring is damaged.
bool TraceWriter::appendLocked(RecordBatch& records) {
  const Ring ring = ringOf(*file_);
  auto [begin, end] = file_->load<TraceExtent>(kExtentAt);
  if (begin > end || end - begin > ring.capacity() || end > INT64_MAX) return false;
  // Unless another has written since, we know the newest event.
  if (begin == end) {
    nextSerial_ = std::random_device()();
  } else if (end != knownEnd_) {
    const auto newest = ring.sizeBefore(end, end - begin);
    if (!newest || ring.sizeAt(end - *newest, *newest) != newest) return false;
    nextSerial_ = ring.tagAt(end - *newest) + 1;
  }

  bool isSound = true;
  records.forEach([&](std::span<char> record) {
    if (record.size() > ring.capacity()) return;
    const uint64_t oldBegin = begin;
    while (isSound && end + record.size() - begin > ring.capacity()) {
      const auto oldest = ring.sizeAt(begin, end - begin);
      if ((isSound = oldest.has_value())) begin += *oldest;
    }
    if (!isSound) return;
    if (begin != oldBegin) file_->store<uint64_t>(kExtentAt, begin);
    RecordBatch::setTag(record, nextSerial_++);
    ring.write(end, record);
    end += record.size();
  });
  if (isSound) file_->store<uint64_t>(kExtentAt + sizeof begin, end);
  knownEnd_ = isSound ? end : 0;
  return isSound;
}

// The other writers find the same damage, and then the new file under the old name.
void TraceWriter::retire() {
  const TraceHeader header = headerFor(layout_);
  if (file_->isInPlace()) file_->replace(bytesOf(header), fileSizeOf(header), path_ + ".damaged");
  if (file_->isWhole() && hasSoundHeader(*file_)) file_->store<char>(0, '\0');
}

TraceReader::TraceReader(std::string path) : path_(std::move(path)) {
  platform::File file = platform::tryOpenShared(path_);
  if (!file) throw AdminError(kBREMDM_ERR_NO_TRACE, path_);
  file_ = std::make_unique<SharedFile>(std::move(file));
  check();
}

void TraceReader::damaged() const { throw AdminError(kBREMDM_ERR_TRACE_CORRUPT, path_); }

void TraceReader::check() const {
  if (!file_->isWhole() || !hasSoundHeader(*file_)) damaged();
}

bool TraceReader::isCurrent() const { return file_->isInPlace(); }

bool TraceReader::isMultiService() const { return headerOf(*file_).isMultiService; }

BREVLOG_Origin TraceReader::origin() const {
  const auto text = [](const auto& field) {
    return std::string(field, strnlen(field, sizeof field));
  };
  const TraceHeader header = headerOf(*file_);
  return {text(header.service), text(header.host)};
}

TraceExtent TraceReader::extent() const {
  const auto found = file_->loadSettled<TraceExtent>(kExtentAt);
  if (found.begin > found.end || found.end - found.begin > dataSize()) damaged();
  return found;
}

// Whether what was just read from there may have been overwritten meanwhile.
bool TraceReader::wasOvertaken(uint64_t position) const {
  return file_->loadSettled<TraceExtent>(kExtentAt).begin > position;
}

uint32_t TraceReader::freeSpace() const {
  const auto [begin, end] = extent();
  return dataSize() - (end - begin);
}

uint32_t TraceReader::eventCount() const {
  const Ring ring = ringOf(*file_);
  for (;;) {
    const auto [begin, end] = extent();
    if (begin == end) return 0;
    const auto newest = ring.sizeBefore(end, end - begin);
    // The serial numbers of the oldest and the newest record give the count without a walk.
    const uint32_t count = newest ? ring.tagAt(end - *newest) - ring.tagAt(begin) + 1 : 0;
    if (wasOvertaken(begin)) continue;
    if (count == 0 || count > end - begin) damaged();
    return count;
  }
}

uint32_t TraceReader::walk(uint64_t& position, Direction direction, uint32_t count,
                           const EventFilter* filter, std::vector<BREV_Event>* events) const {
  Ring ring = ringOf(*file_);
  // What is appended meanwhile is left for the next call, so that this one ends.
  auto [begin, end] = extent();
  uint32_t found = 0;
  while (found < count) {
    position = std::max(position, begin);
    if (direction == kForward ? position >= end : position == begin) break;
    uint64_t start = position;
    // A size that makes no sense leads to the oldest event, which then doesn't end here.
    if (direction == kBackward)
      start -= ring.sizeBefore(position, position - begin).value_or(position - begin);
    const auto record = ring.read(start, (direction == kForward ? end : position) - start);
    if (wasOvertaken(start)) {
      begin = extent().begin;
      continue;
    }
    if (!record || (direction == kBackward && start + record->size != position)) damaged();
    position = direction == kForward ? start + record->size : start;
    if (!EventFilter_Accepts(filter, record->event)) continue;
    ++found;
    if (events) events->push_back(record->event.copy());
  }
  return found;
}

uint32_t TraceReader::numberAt(uint64_t& position) const {
  const Ring ring = ringOf(*file_);
  for (;;) {
    const auto [begin, end] = extent();
    position = std::clamp(position, begin, end);
    if (begin == end) return 0;
    const uint64_t last = end - ring.sizeBefore(end, end - begin).value_or(end - begin);
    const uint64_t next = std::min(position, last);
    const uint32_t number = ring.tagAt(next) + (position == end);
    if (!wasOvertaken(next)) return number;
  }
}

// From where it is or from the end, whichever is nearer. The oldest events may give way during a
// walk, which then goes too far and is taken back. Numbers with gaps, which no writer of ours
// leaves, would have us go back and forth for ever.
void TraceReader::moveTo(uint32_t number, uint64_t& position) const {
  constexpr int kMostWalks = 4;
  const auto stepsFrom = [&](uint64_t& start) {
    return int64_t{int32_t(number - numberAt(start))};
  };
  if (uint64_t last = end(); std::abs(stepsFrom(last)) < std::abs(stepsFrom(position)))
    position = last;
  for (int walks = 0; walks < kMostWalks; ++walks) {
    const int64_t steps = stepsFrom(position);
    const Direction direction = steps > 0 ? kForward : kBackward;
    if (steps == 0 || walk(position, direction, std::abs(steps), nullptr, nullptr) == 0) return;
  }
  damaged();
}

void TraceReader::execute(uint64_t& position, BREVLOG_Record& record) const {
  using enum protocol::EventLogVerb;
  const auto move = [&](uint64_t from, Direction direction, std::vector<BREV_Event>* events) {
    const auto filter = compileFilter(record.filter.c_str());
    record.count = walk(position = from, direction, record.argument, filter.get(), events);
  };
  check();
  record.events.clear();
  switch (record.subVerb) {
    case GetFirst: return move(0, kForward, &record.events);
    case GetLast: return move(end(), kBackward, &record.events);
    case GetNext: return move(position, kForward, &record.events);
    case GetPrevious: return move(position, kBackward, &record.events);
    case MoveForward: return move(position, kForward, nullptr);
    case MoveBackward: return move(position, kBackward, nullptr);
    case MoveBegin: position = 0; return;
    case MoveEnd: position = end(); return;
    case GetSize: record.count = fileSize(); return;
    case GetEventCount: record.count = eventCount(); return;
    case GetSingleService: record.flag = !isMultiService(); return;
    case GetService: record.origin = origin(); return;
    case GetFreeSpace: record.count = freeSpace(); return;
    case MoveToNumber: moveTo(record.argument, position); [[fallthrough]];
    case GetNumber: record.count = numberAt(position); return;
  }
  throw AdminError(protocol::AdminResult::InvalidArgument,
                   "sub-verb " + std::to_string(int32_t(record.subVerb)));
}

}  // namespace svclayer
