// The reader and the writers of record files.
#include "engine/storage/record_files.h"

#include <unistd.h>

#include <algorithm>

#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/storage/sound_end.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// From a file that has been taken in, where a copy costs no system call.
constexpr size_t kCopyBytes = 16 << 10;
constexpr int kCaseBit = 'a' ^ 'A';

// A write within one is done or not done when a process is killed.
constexpr size_t kPageBytes = 4096;
// No file system has smaller ones.
constexpr size_t kSmallestBlock = 512;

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

// After a change that everybody sees already. Whoever took it for undone would repeat it.
template <class Work>
void syncing(Work work) {
  try {
    work();
  } catch (const std::system_error& error) {
    failWithText(
        Message::General,
        formatted("The change is made, but may not outlast a power cut: %s", error.what()));
  }
}

struct DiskIsFull : Failure {};

void failIfDiskIsFull(int code) {
  if (code != ENOSPC && code != EDQUOT && code != EFBIG) return;
  addErrorWithState(sqlStateOf(Message::General),
                    formatted("Error writing record to the data file. The disk is full (%s).",
                              platform::systemErrorText(code)));
  throw DiskIsFull{};
}

std::string_view nameOf(const RecordFile& file) {
  return std::string_view(file.path).substr(file.folder.size());
}

platform::File openRecords(const FolderLock& lock, const RecordFile& file, int flags) {
  lock.lookUpAnew(file.path);
  const auto tryOpen = [&](std::string_view path) {
    return platform::tryOpenBeneath(file.folder, path.substr(file.folder.size()), flags);
  };
  platform::File opened = tryOpen(file.path);
  // While another machine replaces it, it may have only its second name, which that will need.
  if (!opened && errno == ENOENT) opened = tryOpen(platform::spareNameOf(file.path));
  if (!opened && errno == ENOENT) opened = tryOpen(file.path);
  if (!opened) file.failToOpen();
  return opened;
}

// What a server has refused to write would else be reported to whoever writes the file next.
void takeErrorOf(const platform::File& opened) { fsync(opened.descriptor()); }

// Synced first, since a file system may record the new length long before what was written in it.
// If that fails, as on a full file server, the file must be cut all the same.
void cutBack(platform::File& opened, uint64_t length) {
  fsync(opened.descriptor());
  opened.resize(length);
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
  failWithText(Message::General,
               formatted("csv_write_data_record() Error writing record to the data file: %s\n",
                         platform::systemErrorText(code)));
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
      opened(openRecords(lock, this->file, openFlags)),
      stamp(platform::FileStatus::of(opened->descriptor()).stamp()),
      length(reading(this->file, [&] {
        if (stamp.isSettled) platform::awaitWrites(*opened);  // of other programs
        return soundLength(this->file, *opened);
      })) {
  lock.confirm();
}

void OpenRecords::read(uint64_t at, char* target, size_t size) const {
  if (*opened) return reading(file, [&] { opened.inUse().readExactlyAt(at, target, size); });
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
  return platform::statusBeneath(file.folder, nameOf(file)).stamp() == stamp;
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

// ---- RecordAppender

RecordAppender::RecordAppender(const FolderLock& lock, RecordFile file)
    : lock_(lock), file_(std::move(file)), opened_(openRecords(lock, file_, O_RDWR)) {
  lock.guard(opened_, file_.path);
  reading(file_, [&] {
    length_ = originalLength_ = soundLength(file_, opened_);
    if (length_ && bytesBefore(opened_, length_, 1) != "\n") pending_ = "\n";
  });
  firstRecord_ = pending_.size();
  writing(file_, [&] {
    if (opened_.size() == length_) return;
    lock.confirmChange(nameOf(file_));
    cutBack(opened_, length_);
  });
}

RecordAppender::~RecordAppender() {
  if (kept_ || !hasWritten_) return;
  const size_t errors = currentErrors().size();
  try {
    lock_.confirmChange(nameOf(file_));
    cutBack(opened_, originalLength_);
  } catch (const std::system_error& error) {
    TRACE(TM_ERROR, "%s could not be cut back: %s", file_.path, error.what());
  } catch (const Failure&) {
    currentErrors().resize(errors);  // the next writer passes over what isn't finished
    takeErrorOf(opened_);
  }
}

void RecordAppender::add(std::string_view record) {
  lastRecord_ = pending_.size();
  pending_ += record;
  pending_ += '\n';
  // A part stays, so that the next one is longer than the last line, over which it is written.
  if (pending_.size() >= kTransferBytes)
    write([&] { writeOpen(pending_.size() - kOpenLineBytes); });
}

void RecordAppender::finish() {
  if (pending_.size() == firstRecord_ && !isOpen_) return;
  write([&] {
    if (!isOpen_ && (length_ + firstRecord_) / kPageBytes == (length_ + lastRecord_) / kPageBytes) {
      writeOnOnePage();
    } else {
      writeOpen(pending_.size());
      opened_.writeAt(length_, kDone.data(), kDone.size());
    }
    // A definition is there for good, and costs a sync. For rows that would be too much.
    file_.systemTable ? opened_.sync() : opened_.settle();
    if (lock_.mayBeLost() && !isInPlace()) throw std::system_error(ESTALE, std::system_category());
  });
}

// Whether others see what was written last.
bool RecordAppender::isInPlace() const {
  const std::string_view last = isOpen_ ? kDone : std::string_view(pending_);
  const platform::File current = openRecords(lock_, file_, O_RDONLY);
  std::string found(last.size(), '\0');
  return current.readAt(length_, found.data(), found.size()) == last.size() && found == last;
}

template <class Work>
void RecordAppender::write(Work work) {
  if (writeError_) file_.failToWrite(writeError_);
  try {
    lock_.confirmChange(nameOf(file_));
  } catch (...) {
    kept_ = true;  // what lies there now may be another's
    takeErrorOf(opened_);
    throw;
  }
  hasWritten_ = true;
  try {
    work();
  } catch (const std::system_error& error) {
    file_.failToWrite(writeError_ = error.code().value());
  }
}

void RecordAppender::writeOnOnePage() {
  std::string hidden = pending_;
  for (size_t at = firstRecord_; at <= lastRecord_; at = hidden.find('\n', at) + 1)
    hidden[at] = kDeletedRecord;
  opened_.writeAt(length_, hidden.data(), hidden.size());
  opened_.writeAt(length_ + firstRecord_, &pending_[firstRecord_], lastRecord_ - firstRecord_ + 1);
}

void RecordAppender::writeOpen(size_t count) {
  // The last line comes first, so that there is one at every moment.
  const std::string line = openLine(originalLength_, length_ + count);
  opened_.writeAt(length_ + count, line.data(), line.size());
  opened_.writeAt(length_, pending_.data(), count);
  length_ += count;
  pending_.erase(0, count);
  isOpen_ = true;
}

// ---- Replacement

Replacement::Replacement(RecordFile file, const platform::File* original) : file_(std::move(file)) {
  try {
    if (original) {
      successor_.emplace(original->descriptor(), file_.path);
    } else {
      successor_.emplace(-1, file_.path);
    }
  } catch (const std::system_error& error) {
    // It is the folder that refuses a new file, whoever may write the old one.
    if (error.code() == std::errc::permission_denied) file_.path = platform::folderOf(file_.path);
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

void Replacement::putInPlace(std::set<std::string>* unsynced) {
  writing(file_, [&] { successor_->takeOver(unsynced, true); });
}

// ---- RecordEditor

RecordEditor::RecordEditor(const FolderLock& lock, RecordFile file, DamStmt* statement)
    : lock_(lock), reader_(lock, std::move(file), O_RDWR) {
  reader_.stopWith(statement);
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
  reader_.stopWith(nullptr);  // what earlier statements of a series have changed is kept
  keepWalk();
  if (emptied_ ? reader_.opened().size() == 0 : !replacement_ && kept_.empty() && appended_.empty())
    return;
  const bool onlyRemoves =
      emptied_ ||
      (file().systemTable && !replacement_ && appended_.empty() &&
       std::ranges::all_of(kept_, [](const auto& edit) { return edit.second.empty(); }));
  const size_t errors = currentErrors().size();
  try {
    writeNextState();
  } catch (const DiskIsFull&) {
    // Emptying or dropping a table must still be possible, though who is reading the file will
    // notice.
    if (!onlyRemoves) throw;
    currentErrors().resize(errors);
    replacement_.reset();
    removesInPlace_ = true;
  }
}

void RecordEditor::writeNextState() {
  if (!replacement_) startReplacement();
  if (!emptied_) {
    if (!stored_.empty()) writeStored();
    for (copyToNextEdit(); nextStored(); copyToNextEdit()) writeStored();
  }
  for (const std::string& record : appended_) replacement_->add(record);
  replacement_->finish();
}

void RecordEditor::putInPlace(std::set<std::string>& unsynced) {
  if (hasChanges()) lock_.confirmChange(nameOf(file()));
  if (replacement_) replacement_->putInPlace(&unsynced);
  if (!removesInPlace_) return;
  lock_.guard(reader_.opened(), file().path);
  if (emptied_ && ftruncate(reader_.opened().descriptor(), 0) != 0) file().failToWrite(errno);
  writing(file(), [&] {
    for (const auto& [position, successor] : kept_)
      reader_.opened().writeAt(position, &kDeletedRecord, 1);
  });
  syncing([&] { reader_.opened().sync(); });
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
  RecordEditor& editor =
      known != editors_.end() ? *known : editors_.emplace_back(lock_, file, statement_);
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
  std::set<std::string> unsynced;
  for (RecordEditor& editor : editors_) editor.finish();
  for (RecordAppender& appender : appenders_) appender.finish();
  for (RecordEditor& editor : editors_) editor.putInPlace(unsynced);
  for (RecordAppender& appender : appenders_) appender.keep();
  if (statement_ && !statement_->connection.transaction.autocommit) {
    statement_->connection.transaction.hasWrittenThrough |=
        std::ranges::any_of(editors_, &RecordEditor::hasChanges) ||
        std::ranges::any_of(appenders_, &RecordAppender::hasChanges);
  }
  appenders_.clear();
  editors_.clear();
  inUse_.clear();
  syncing([&] {
    for (const std::string& folder : unsynced) platform::syncFolder(folder);
  });
}

}  // namespace engine
