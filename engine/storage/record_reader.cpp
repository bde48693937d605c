#include "engine/storage/record_reader.h"

#include <unistd.h>

#include <algorithm>

#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/storage/sound_end.h"
#include "platform/file_system.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// From a file that has been taken in, where a copy costs no system call.
constexpr size_t kCopyBytes = 16 << 10;
constexpr int kCaseBit = 'a' ^ 'A';

}  // namespace

NameSearch::NameSearch(std::u16string_view name)
    : canRuleOut_(!name.empty() && !stringFunctionsReplaced() &&
                  std::ranges::all_of(
                      name, [](char16_t unit) { return unit > 0 && unit < 0x80 && unit != '"'; })),
      length_(name.size()),
      first_(canRuleOut_ ? static_cast<char>(name.front() | kCaseBit) : 0),
      last_(canRuleOut_ ? static_cast<char>(name.back() | kCaseBit) : 0) {}

size_t NameSearch::find(std::string_view lines) const {
  if (!canRuleOut_) return 0;
  // The compiler makes a few wide comparisons of each block. What is too short for one is left to
  // the caller.
  constexpr size_t kBlockBytes = 64;
  size_t at = 0;
  for (; at + kBlockBytes + length_ + 1 < lines.size(); at += kBlockBytes) {
    const char *const quote = lines.data() + at, *const first = quote + 1,
                      *const last = quote + length_, *const endQuote = last + 1;
    uint8_t found = 0;
    for (size_t i = 0; i < kBlockBytes; ++i) {
      found |= (static_cast<int8_t>(quote[i]) <= 0) |
               ((quote[i] == '"') & ((first[i] | kCaseBit) == first_) &
                ((last[i] | kCaseBit) == last_) & (endQuote[i] == '"'));
    }
    if (found) break;
  }
  return at;
}

OpenRecords::OpenRecords(const FolderLock& lock, RecordFile file, int openFlags)
    : file(std::move(file)),
      opened(this->file.open(lock, openFlags)),
      stamp(platform::FileStatus::of(opened->descriptor()).stamp()),
      length(this->file.reading([&] {
        if (stamp.isSettled) platform::awaitWrites(*opened);  // of other programs
        return soundPart(this->file, *opened, opened->size()).length;
      })) {
  lock.confirm();
}

void OpenRecords::read(uint64_t at, char* target, size_t size) const {
  if (*opened) return file.reading([&] { opened.inUse().readExactlyAt(at, target, size); });
  content_.copy(target, size, at);
}

bool OpenRecords::takeIn() {
  if (!stamp.isSettled || platform::isOnNetwork(opened->descriptor())) return false;
  std::string content(length, '\0');
  read(0, content.data(), length);
  content_ = std::move(content);
  opened = {};
  return true;
}

// Whoever has a lease on the file may hold changes back until somebody opens it.
bool OpenRecords::isCurrent() const {
  return platform::statusBeneath(file.folder, file.name()).stamp() == stamp;
}

RecordReader::RecordReader(const FolderLock& lock, RecordFile file, int openFlags)
    : RecordReader(std::make_shared<OpenRecords>(lock, std::move(file), openFlags)) {}

RecordReader::RecordReader(std::shared_ptr<const OpenRecords> records)
    : records_(std::move(records)),
      capacity_(std::min<uint64_t>(records_->length, opened() ? kTransferBytes : kCopyBytes)),
      buffer_(std::make_unique_for_overwrite<char[]>(capacity_ + 1 + kSlackBytes)) {
  rewind();
}

void RecordReader::skipTo(const NameSearch& name) {
  do {
    const std::string_view rest(next_, end_);
    const std::string_view lines = rest.substr(0, rest.rfind('\n') + 1);
    const size_t found = name.find(lines);
    if (found < lines.size()) {
      next_ += lines.substr(0, found).rfind('\n') + 1;
      return;
    }
    next_ += lines.size();
  } while (readMore());
}

std::string_view RecordReader::take(uint64_t end) {
  while (position() < end) {
    const std::string_view rest(next_, std::min<uint64_t>(end_ - next_, end - position()));
    if (const size_t size = rest.rfind('\n') + 1) {
      next_ += size;
      return rest.substr(0, size);
    }
    if (!readMore()) break;
  }
  return {};
}

bool RecordReader::readMore() {
  if (statement_) statement_->checkAbortAfterWait();
  const size_t begun = end_ - next_;
  const uint64_t length = records_->length;
  uint64_t unread = position() + begun;
  // As `fillHoles` leaves it at the end of a hole, which may go on for long.
  if (opened() && begun == 1 && *next_ == kDeletedRecord) {
    if (!std::exchange(isSynced_, true)) fsync(opened().descriptor());  // as in sound_end.cpp
    const uint64_t found = opened().skipHole(unread);
    unread = std::max(unread, found - found % kSmallestBlock);
  }
  if (unread >= length) return false;
  if (begun > kMaxLineBytes) {
    next_ = end_;
    failForLine();
  }
  char* buffer = buffer_.get();
  bufferAt_ = unread - begun;
  std::memmove(buffer, next_, begun);
  next_ = buffer;
  end_ = buffer + begun;

  size_t count = std::min<uint64_t>(capacity_ - begun, length - unread);
  if (count < length - unread) count -= (unread + count) % kSmallestBlock;
  records_->read(unread, buffer + begun, count);
  fillHoles(buffer + begun, count);
  char* end = buffer + begun + count;
  // A last line without a line end gets one; the buffer has a spare byte for it.
  if (unread + count == length && end[-1] != '\n') *end++ = '\n';
  end_ = end;
  return true;
}

// A power cut can keep blocks from the disk though others behind them had got there. Those are
// zeros then, and become deleted records, as do the one that they cut off and the one that goes on
// behind them. A block starts and ends with a short line, since what it meets there may be long.
void RecordReader::fillHoles(char* bytes, size_t size) const {
  for (char* block = bytes; block + kSmallestBlock <= bytes + size; block += kSmallestBlock) {
    if (*block || std::any_of(block, block + kSmallestBlock, [](char byte) { return byte; }))
      continue;
    const std::string_view before(buffer_.get(), block);
    buffer_[before.rfind('\n') + 1] = kDeletedRecord;
    std::fill_n(block, kSmallestBlock, kDeletedRecord);
    block[1] = block[kSmallestBlock - 2] = '\n';
  }
}

std::string RecordReader::place() const {
  constexpr size_t kPiece = 1 << 20;
  uint64_t line = 1;
  std::string piece;
  const uint64_t end = position() - 1;
  for (uint64_t at = 0; (at = opened().skipHole(at)) < end; at += piece.size()) {
    piece.resize(std::min<uint64_t>(kPiece, end - at));
    records_->read(at, piece.data(), piece.size());
    line += std::ranges::count(piece, '\n');
  }
  return formatted("File:<%s>, line %ld.", file().path, line);
}

void RecordReader::failForLine() const {
  if (file().systemTable) {
    failWithText(
        Message::CannotOpenFile,
        formatted("ip_schema_read_data_record_single() Error reading record. %s", place()));
  }
  failWithText(Message::General,
               formatted("csv_read_data_record_single() Error reading record. %s\n", place()));
}

}  // namespace engine
