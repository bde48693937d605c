// The reader and the writers of record files.
#include "engine/storage/record_files.h"

#include <unistd.h>

#include <algorithm>

#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// Small enough to stay in the processor's cache between the system's copy and our reading.
constexpr size_t kTransferBytes = 128 << 10;
constexpr size_t kShortTailBytes = 64;
constexpr size_t kMaxLineBytes = kMaxRecordBytes + 2;  // with CR LF
constexpr int kCaseBit = 'a' ^ 'A';

template <class Work>
auto reading(const RecordFile& file, Work work) {
  try {
    return work();
  } catch (const std::system_error& error) {
    file.failToRead(error.code().value());
  }
}

template <class Work>
void writing(const RecordFile& file, Work work) {
  try {
    work();
  } catch (const std::system_error& error) {
    file.failToWrite(error.code().value());
  }
}

void failIfDiskIsFull(int code) {
  if (code != ENOSPC && code != EDQUOT && code != EFBIG) return;
  failWithText(Message::General,
               formatted("Error writing record to the data file. The disk is full (%s).",
                         platform::systemErrorText(code)));
}

platform::File openRecords(const RecordFile& file, int flags) {
  const std::string_view name = std::string_view(file.path).substr(file.folder.size());
  platform::File opened = platform::tryOpenBeneath(file.folder, name, flags);
  if (!opened) file.failToOpen();
  return opened;
}

std::string bytesBefore(const platform::File& opened, uint64_t end, size_t count) {
  std::string bytes(std::min<uint64_t>(count, end), '\0');
  opened.readExactlyAt(end - bytes.size(), bytes.data(), bytes.size());
  return bytes;
}

// The length of the file without blank lines at its end and without a last line that has no line
// end and is no complete record.
uint64_t soundLength(const RecordFile& file, const platform::File& opened) {
  uint64_t end = opened.size();
  // `end` walks back over line ends to the last text. If a line feed follows that text, the file is
  // sound up to there. Otherwise the last line is kept if it is complete, or the walk goes on
  // before it.
  for (std::optional<uint64_t> lineEnd; end > 0;) {
    const std::string tail = bytesBefore(opened, end, kShortTailBytes);
    const size_t text = tail.find_last_not_of("\r\n") + 1;
    if (const size_t feed = tail.find('\n', text); feed != std::string::npos)
      lineEnd = end - tail.size() + feed + 1;
    end -= tail.size() - text;
    if (text == 0) continue;
    if (lineEnd) return *lineEnd;

    std::string line = bytesBefore(opened, end, kMaxLineBytes);
    line.erase(0, line.rfind('\n') + 1);
    RecordFields fields(file.fieldCount);
    fields.start(line);
    // No writer of ours leaves a line that long, so it is reported rather than cut off.
    if (line.size() > kMaxRecordBytes || fields.isComplete()) return end;
    end -= line.size();
  }
  return 0;
}

}  // namespace

void RecordFile::failToOpen() const {
  const int cause = errno;
  TRACE(TM_ERROR, "%s: %s", path, platform::systemErrorText(cause));
  failIfDiskIsFull(cause);
  if (systemTable) engine::failToOpen(path, cause);
  const std::string reason = cause ? ": " + platform::systemErrorText(cause) : "";
  failWithText(Message::General, formatted("File:<%s> could not be opened%s\n", path, reason));
}

void RecordFile::failToRead(int code) const {
  if (systemTable) fail(Message::DamagedFile, systemTable, code);
  failWithText(Message::General, "csv_read_data_record_single() Error reading record.\n");
}

void RecordFile::failToWrite(int code) const {
  TRACE(TM_ERROR, "%s: %s", path, platform::systemErrorText(code));
  failIfDiskIsFull(code);
  if (systemTable) {
    TRACE(TM_ERROR, "ip_schema_write_data_record() Error writing record to the data file");
    fail(Message::CannotAppendRecord, code);
  }
  failWithText(Message::General, "csv_write_data_record() Error writing record to the data file\n");
}

// ---- NameSearch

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

// ---- RecordReader

OpenRecords::OpenRecords(const FolderLock& lock, RecordFile file, int openFlags)
    : file(std::move(file)),
      opened(openRecords(this->file, openFlags)),
      length(reading(this->file, [&] { return soundLength(this->file, opened); })) {
  lock.confirm();
}

RecordReader::RecordReader(const FolderLock& lock, RecordFile file, int openFlags)
    : RecordReader(std::make_shared<OpenRecords>(lock, std::move(file), openFlags)) {}

RecordReader::RecordReader(std::shared_ptr<const OpenRecords> records)
    : records_(std::move(records)),
      capacity_(std::min<uint64_t>(records_->length, kTransferBytes)),
      buffer_(std::make_unique_for_overwrite<char[]>(capacity_ + 1 + kSlackBytes)) {
  rewind();
}

void RecordReader::rewind() {
  bufferAt_ = 0;
  next_ = end_ = buffer_.get();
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
  if (position() >= end || (next_ == end_ && !readMore())) return {};
  const char* const start = next_;
  next_ += std::min<uint64_t>(end_ - next_, end - position());
  return {start, next_};
}

bool RecordReader::readMore() {
  const size_t begun = end_ - next_;
  const uint64_t unread = position() + begun;
  const uint64_t length = records_->length;
  if (unread >= length) return false;
  if (begun > kMaxLineBytes) file().failToRead();
  char* buffer = buffer_.get();
  bufferAt_ = position();
  std::memmove(buffer, next_, begun);
  next_ = buffer;
  end_ = buffer + begun;

  const size_t count = std::min<uint64_t>(capacity_ - begun, length - unread);
  reading(file(), [&] { opened().readExactlyAt(unread, buffer + begun, count); });
  char* end = buffer + begun + count;
  // A last line without a line end gets one; the buffer has a spare byte for it.
  if (unread + count == length && end[-1] != '\n') *end++ = '\n';
  end_ = end;
  return true;
}

void RecordReader::failForLine(std::string_view line) const {
  if (line.empty() && file().systemTable) {
    failWithText(Message::CannotOpenFile,
                 "ip_schema_read_data_record_single() Error reading record.");
  }
  file().failToRead();
}

// ---- RecordAppender

RecordAppender::RecordAppender(const FolderLock&, RecordFile file)
    : file_(std::move(file)), opened_(openRecords(file_, O_RDWR)) {
  reading(file_, [&] {
    length_ = originalLength_ = soundLength(file_, opened_);
    if (length_ && bytesBefore(opened_, length_, 1) != "\n") pending_ = "\n";
  });
  writing(file_, [&] {
    if (opened_.size() != length_) opened_.resize(length_);
  });
}

RecordAppender::~RecordAppender() {
  if (!kept_ && ftruncate(opened_.descriptor(), originalLength_) != 0)
    TRACE(TM_ERROR, "%s could not be cut back: %s", file_.path, platform::systemErrorText(errno));
}

void RecordAppender::add(std::string_view record) {
  statusPlaces_.push_back(pending_.size());
  pending_ += kDeletedRecord;
  pending_ += record.substr(1);
  pending_ += '\n';
  if (pending_.size() >= kTransferBytes) flush();
}

void RecordAppender::flush() {
  if (writeError_) file_.failToWrite(writeError_);
  if (statusPlaces_.empty()) return;
  // The second write differs from the first only in the status characters, so wherever it stops,
  // every record is whole.
  try {
    opened_.writeAt(length_, pending_.data(), pending_.size());
    for (const size_t place : statusPlaces_) pending_[place] = kLiveRecord;
    opened_.writeAt(length_, pending_.data(), statusPlaces_.back() + 1);
  } catch (const std::system_error& error) {
    file_.failToWrite(writeError_ = error.code().value());
  }
  length_ += pending_.size();
  pending_.clear();
  statusPlaces_.clear();
}

// ---- Replacement

Replacement::Replacement(RecordFile file, const platform::File* original) : file_(std::move(file)) {
  try {
    if (original) {
      successor_.emplace(original->descriptor(), file_.path);
    } else {
      successor_.emplace(file_.path);
    }
  } catch (const std::system_error& error) {
    errno = error.code().value();
    file_.failToOpen();
  }
}

void Replacement::add(std::string_view line) {
  pending_ += line;
  pending_ += '\n';
  if (pending_.size() >= kTransferBytes) flush();
}

void Replacement::copy(std::string_view bytes) {
  constexpr size_t kBytesWorthAWrite = 16 << 10;
  if (bytes.size() < kBytesWorthAWrite) {
    pending_ += bytes;
    if (pending_.size() >= kTransferBytes) flush();
    return;
  }
  flush();
  writing(file_, [&] { successor_->file().write(bytes); });
}

void Replacement::addDeleted(std::string_view line) {
  pending_ += kDeletedRecord;
  add(line.substr(1));
}

void Replacement::flush() {
  writing(file_, [&] { successor_->file().write(pending_); });
  pending_.clear();
}

void Replacement::finish() {
  flush();
  writing(file_, [&] { successor_->prepare(); });
}

void Replacement::putInPlace() {
  writing(file_, [&] { successor_->takeOver(); });
}

// ---- RecordEditor

RecordEditor::RecordEditor(const FolderLock& lock, RecordFile file)
    : reader_(lock, std::move(file), O_RDWR) {
  rewind();
}

void RecordEditor::rewind() {
  reader_.rewind();
  nextKept_.rewind(kept_);
  nextOfWalk_.rewind(walk_);
  stored_ = {};
}

bool RecordEditor::nextStored() {
  stored_ = {};
  storedAt_ = reader_.position();
  return reader_.nextLine(stored_);
}

bool RecordEditor::next(std::string_view& line, const NameSearch* name) {
  do {
    if (replacement_ && !stored_.empty()) writeStored();
    // A line can't be passed over while it must be written, or may have a successor with the name.
    if (name && !replacement_ && kept_.empty()) reader_.skipTo(*name);
    if (!nextStored()) return false;
    const std::string* kept = nextKept_.at(storedAt_);
    line = kept ? *kept : stored_;
  } while (line.empty() || line[0] == kDeletedRecord);
  ++walkedRecords_;
  return true;
}

void RecordEditor::replace(std::string_view record) {
  constexpr size_t kBytesPerEdit = 100;
  if (replacement_) {
    walk_.clear();
    walk_.emplace(storedAt_, record);
    nextOfWalk_.rewind(walk_);
    return;
  }
  walk_.emplace_hint(walk_.end(), storedAt_, record);
  walkBytes_ += record.size() + kBytesPerEdit;
  if (walkBytes_ <= kMostWaitingBytes) return;
  const uint64_t reached = storedAt_;
  startReplacement();
  while (nextStored() && storedAt_ < reached) writeStored();
}

// Whether the next state has more deleted records than others. In the middle of a walk, the rest is
// expected to go on like the part that lies behind.
bool RecordEditor::leavesDeletedOut() {
  if (file().keepsDeleted || file().systemTable) return false;
  uint64_t deleted = 0, live = 0;
  rewind();
  while (nextStored()) ++(stored_[0] == kDeletedRecord ? deleted : live);
  const Edits& edits = walk_.empty() ? kept_ : walk_;
  const uint64_t walked = walk_.empty() ? live : walkedRecords_;
  const auto inAll = [&](uint64_t count) { return walked ? count * live / walked : 0; };
  const uint64_t successors =
      std::ranges::count_if(edits, [](const auto& edit) { return !edit.second.empty(); });
  return deleted + inAll(edits.size()) > live - inAll(edits.size() - successors);
}

void RecordEditor::startReplacement() {
  writesDeleted_ = !leavesDeletedOut();
  replacement_.emplace(file(), &reader_.opened());
  rewind();
}

void RecordEditor::writeStored() {
  const std::string* const kept = nextKept_.at(storedAt_);
  const std::string* const own = nextOfWalk_.at(storedAt_);
  const std::string* const successor = own ? own : kept;
  if (!successor && stored_[0] != kDeletedRecord) return replacement_->add(stored_);
  if (writesDeleted_) replacement_->addDeleted(stored_);
  if (successor && !successor->empty()) replacement_->add(*successor);
}

void RecordEditor::copyToNextEdit() {
  if (!writesDeleted_) return;
  const uint64_t here = reader_.position();
  const uint64_t end = std::min(nextKept_.firstFrom(here), nextOfWalk_.firstFrom(here));
  for (std::string_view bytes; !(bytes = reader_.take(end)).empty();) replacement_->copy(bytes);
}

void RecordEditor::removeAll() {
  emptied_ = true;
  for (std::string_view line; next(line);) continue;
  if (reader_.opened().size()) replacement_.emplace(file(), &reader_.opened());
}

void RecordEditor::keepWalk() {
  if (replacement_) return;
  for (auto& [position, successor] : walk_) kept_.insert_or_assign(position, std::move(successor));
  keptBytes_ += std::exchange(walkBytes_, 0);
  walk_.clear();
  walkedRecords_ = 0;
  rewind();
}

void RecordEditor::dropWalk() {
  replacement_.reset();
  emptied_ = false;
  walk_.clear();
  walkBytes_ = walkedRecords_ = 0;
  rewind();
}

void RecordEditor::finish() {
  keepWalk();
  if (!replacement_) {
    if (kept_.empty() && appended_.empty()) return;
    startReplacement();
  }
  if (!emptied_) {
    if (!stored_.empty()) writeStored();
    for (copyToNextEdit(); nextStored(); copyToNextEdit()) writeStored();
  }
  for (const std::string& record : appended_) replacement_->add(record);
  replacement_->finish();
}

void RecordEditor::putInPlace() {
  if (replacement_) replacement_->putInPlace();
}

// ---- FileChanges

RecordAppender* FileChanges::appenderOf(const std::string& path) {
  for (RecordAppender& appender : appenders_)
    if (appender.file().path == path) return &appender;
  return nullptr;
}

RecordAppender& FileChanges::appendTo(const RecordFile& file) {
  RecordAppender* open = appenderOf(file.path);
  return open ? *open : appenders_.emplace_back(lock_, file);
}

RecordEditor& FileChanges::edit(const RecordFile& file) {
  const auto known = std::ranges::find(
      editors_, file.path, [](const RecordEditor& editor) { return editor.file().path; });
  RecordEditor& editor = known != editors_.end() ? *known : editors_.emplace_back(lock_, file);
  if (std::ranges::count(inUse_, &editor)) file.failToWrite(EBUSY);
  inUse_.push_back(&editor);
  return editor;
}

void FileChanges::keepStatement() {
  for (RecordEditor& editor : editors_) editor.keepWalk();
  inUse_.clear();
  if (!std::ranges::all_of(editors_, &RecordEditor::canWait)) commit();
}

void FileChanges::dropStatement() {
  for (RecordEditor& editor : editors_) editor.dropWalk();
  inUse_.clear();
}

void FileChanges::commit() {
  for (RecordEditor& editor : editors_) editor.finish();
  for (RecordAppender& appender : appenders_) appender.flush();
  for (RecordEditor& editor : editors_) editor.putInPlace();
  for (RecordAppender& appender : appenders_) appender.keep();
  if (statement_ && !statement_->connection.transaction.autocommit) {
    statement_->connection.transaction.hasWrittenThrough |=
        std::ranges::any_of(editors_, &RecordEditor::hasChanges) ||
        std::ranges::any_of(appenders_, &RecordAppender::hasChanges);
  }
  appenders_.clear();
  editors_.clear();
  inUse_.clear();
}

}  // namespace engine
