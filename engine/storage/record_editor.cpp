/*
 * Rewrites a file of records as a whole. Edits are noted by the position of the line they change,
 * in one map for the present walk and one for the statements before it, and are merged with the
 * stored lines into a successor file. If a walk's edits outgrow the limit, the successor is begun
 * at once, and the walk then writes each line as it leaves it. The calls come in this order: a
 * walk, keepWalk or dropWalk, finish, putInPlace.
 */
#include "engine/storage/record_editor.h"

#include <unistd.h>

#include <algorithm>

#include "engine/base/errors.h"
#include "platform/paths.h"

namespace engine {

Replacement::Replacement(RecordFile file, const platform::File* original) : file_(std::move(file)) {
  try {
    successor_.emplace(original ? original->descriptor() : -1, file_.path);
  } catch (const std::system_error& error) {
    // It is the folder that refuses a new file, whoever may write the old one.
    if (error.code() == std::errc::permission_denied) file_.path = platform::folderOf(file_.path);
    // failToOpen() takes the cause from errno, which may have changed since the exception was
    // thrown.
    errno = error.code().value();
    file_.failToOpen();
  }
  failIfReadersLoseIt(*successor_);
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
  // What waits must go first, or these bytes would land ahead of earlier lines.
  flush();
  file_.writing([&] { successor_->file().write(bytes); });
}

void Replacement::addDeleted(std::string_view line) {
  pending_ += kDeletedRecord;
  add(line.substr(1));
}

void Replacement::flush() {
  file_.writing([&] { successor_->file().write(pending_); });
  pending_.clear();
}

void Replacement::send() {
  flush();
  file_.writing([&] { successor_->file().settle(); });
}

void Replacement::finish() {
  flush();
  file_.writing([&] { successor_->prepare(); });
}

void Replacement::putInPlace(std::set<std::string>* unsynced) {
  file_.writing([&] { successor_->takeOver(unsynced, true); });
}

RecordEditor::RecordEditor(const FolderLock& lock, RecordFile file, DamStmt* statement)
    : lock_(lock), reader_(lock, std::move(file), O_RDWR) {
  reader_.stopWith(statement);
  rewind();
}

// The cursors only move forward, so they go back together with the reader. With no last line,
// next() has nothing to write from the earlier pass.
void RecordEditor::rewind() {
  reader_.rewind();
  nextKept_.rewind(kept_);
  nextOfWalk_.rewind(walk_);
  stored_ = {};
  shownAt_ = 0;
}

// A large file can take minutes over a slow connection.
void RecordEditor::showWork() {
  constexpr uint64_t kStep = 256 << 10;
  if (reader_.position() < shownAt_ + kStep) return;
  shownAt_ = reader_.position();
  if (!lock_.mustShowWork()) return;
  if (replacement_) replacement_->send();
  lock_.confirmChange(file().name());
}

bool RecordEditor::nextStored() {
  showWork();
  stored_ = {};
  storedAt_ = reader_.position();
  return reader_.nextLine(stored_);
}

bool RecordEditor::next(std::string_view& line, const NameSearch* name) {
  do {
    // The line before is written only now, since until this call the caller could still replace or
    // remove it.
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
    // Earlier edits of this walk are written already, so the map holds just the present one.
    // Clearing it invalidates the cursor.
    walk_.clear();
    walk_.emplace(storedAt_, record);
    nextOfWalk_.rewind(walk_);
    return;
  }
  walk_.emplace_hint(walk_.end(), storedAt_, record);
  // An edit counts for its record and 100 bytes more, so 41,943 removals can wait, and the next
  // one starts the replacement.
  walkBytes_ += record.size() + kBytesPerEdit;
  if (walkBytes_ <= kMostWaitingBytes) return;
  // Starting goes back to the beginning of the file. The loop writes all lines before this one and
  // stops with it in stored_, for next() or writeNextState() to write.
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
  // Projects a count onto the whole file. With 1000 live lines, 100 walked and 40 edits, 10 of
  // them with successors, 400 lines become deleted and 300 have no successor, so deleted + 400 is
  // compared with 700. Outside a walk the counts are exact.
  const auto inAll = [&](uint64_t count) { return walked ? count * live / walked : 0; };
  const uint64_t successors =
      std::ranges::count_if(edits, [](const auto& edit) { return !edit.second.empty(); });
  return deleted + inAll(edits.size()) > live - inAll(edits.size() - successors);
}

void RecordEditor::startReplacement() {
  lock_.confirmChange(file().name());  // so that the next writer removes it if we don't
  writesDeleted_ = !leavesDeletedOut();
  replacement_.emplace(file(), &reader_.opened());
  rewind();
}

// An edit of this walk wins over a kept one, as it was made on that one's result. If A became B
// and now becomes C, the file gets A as deleted and then C, but never B.
void RecordEditor::writeStored() {
  const std::string* const kept = nextKept_.at(storedAt_);
  const std::string* const own = nextOfWalk_.at(storedAt_);
  const std::string* const successor = own ? own : kept;
  if (!successor && stored_[0] != kDeletedRecord) return replacement_->add(stored_);
  if (writesDeleted_) replacement_->addDeleted(stored_);
  if (successor && !successor->empty()) replacement_->add(*successor);
}

// Lines without an edit go over in bulk, unsplit. That works only while deleted ones stay, since
// otherwise each line must be looked at.
void RecordEditor::copyToNextEdit() {
  if (!writesDeleted_) return;
  const uint64_t here = reader_.position();
  const uint64_t end = std::min(nextKept_.firstFrom(here), nextOfWalk_.firstFrom(here));
  for (std::string_view bytes; !(bytes = reader_.take(end)).empty(); showWork())
    replacement_->copy(bytes);
}

void RecordEditor::removeAll() {
  emptied_ = true;
  for (std::string_view line; next(line);) continue;
}

void RecordEditor::keepWalk() {
  // The reader must stay where it is, as finish() writes on from there.
  if (replacement_) return;
  for (auto& [position, successor] : walk_) kept_.insert_or_assign(position, std::move(successor));
  keptBytes_ += std::exchange(walkBytes_, 0);
  walk_.clear();
  walkedRecords_ = 0;
  rewind();
}

void RecordEditor::dropWalk() {
  // The edits of earlier statements are still in kept_, so another replacement can be made from
  // them.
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
  // These changes need no room: the file is cut to nothing, or one byte is overwritten for each
  // removal. A successor or an appended record would make it grow.
  const bool onlyRemoves =
      emptied_ ||
      (file().systemTable && !replacement_ && appended_.empty() &&
       std::ranges::all_of(kept_, [](const auto& edit) { return edit.second.empty(); }));
  // Emptying or dropping a table must still be possible, though who is reading the file will
  // notice.
  if (succeedsQuietly<DiskIsFull>([&] { writeNextState(); }, [&] { return onlyRemoves; })) return;
  replacement_.reset();
  removesInPlace_ = true;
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
  if (hasChanges()) lock_.confirmChange(file().name());
  if (replacement_) replacement_->putInPlace(&unsynced);
  if (!removesInPlace_) return;
  lock_.guard(reader_.opened(), file().path);
  if (emptied_ && ftruncate(reader_.opened().descriptor(), 0) != 0) file().failToWrite(errno);
  // Turns the first byte of each removed line into the mark of a deleted one, so no other byte
  // moves.
  file().writing([&] {
    for (const auto& [position, successor] : kept_)
      reader_.opened().writeAt(position, &kDeletedRecord, 1);
  });
  syncing([&] { reader_.opened().sync(); });
}

}  // namespace engine
