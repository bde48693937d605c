#include "engine/storage/record_appender.h"

#include <unistd.h>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/storage/sound_end.h"

namespace engine {
namespace {

// A write within one is done or not done when a process is killed.
constexpr size_t kPageBytes = 4096;

// What a server has refused to write would else be reported to whoever writes the file next.
void takeErrorOf(const platform::File& opened) { fsync(opened.descriptor()); }

// Synced first, since a file system may record the new length long before what was written in it.
// If that fails, as on a full file server, the file must be cut all the same.
void cutBack(platform::File& opened, uint64_t length) {
  fsync(opened.descriptor());
  if (opened.size() > length) opened.resize(length);
}

}  // namespace

RecordAppender::RecordAppender(const FolderLock& lock, RecordFile file)
    : lock_(lock), file_(std::move(file)), opened_(file_.open(lock, O_RDWR)) {
  lock.guard(opened_, file_.path);
  const uint64_t size = file_.reading([&] { return opened_.size(); });
  const SoundPart sound = file_.reading([&] { return soundPart(file_, opened_, size); });
  length_ = originalLength_ = sound.length;
  if (!sound.endsLine) pending_ = "\n";
  firstRecord_ = pending_.size();
  file_.writing([&] {
    if (size == length_) return;
    lock.confirmChange(file_.name());
    cutBack(opened_, length_);
  });
}

RecordAppender::~RecordAppender() {
  if (kept_ || !hasWritten_) return;
  const size_t errors = currentErrors().size();
  try {
    lock_.confirmChange(file_.name());
    try {
      cutBack(opened_, originalLength_);
    } catch (const std::system_error&) {  // by a descriptor of a connection that is lost
      opened_ = file_.open(lock_, O_RDWR);
      lock_.confirmChange(file_.name());  // it may be another machine's new one
      cutBack(opened_, originalLength_);
    }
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

void RecordAppender::finish(bool isLast) {
  if (pending_.size() == firstRecord_ && !isOpen_) return;
  write([&] {
    try {
      writeEnd(isLast);
    } catch (const std::system_error& error) {
      if (lock_.mayBeLost()) failAsMaybeStored(error.code().value());
      throw;
    }
    if (lock_.mayBeLost() && !isInPlace()) throw std::system_error(ESTALE, std::system_category());
  });
}

void RecordAppender::writeEnd(bool isLast) {
  if (!isOpen_ && (length_ + firstRecord_) / kPageBytes == (length_ + lastRecord_) / kPageBytes) {
    writeOnOnePage();
  } else {
    writeOpen(pending_.size());
    settle();  // a server may still refuse some of it, and we be killed before we hear
    opened_.writeAt(length_, kDone.data(), kDone.size());
  }
  // A power cut may take the last records away, as long as nothing refers to them: a table has its
  // columns before it is listed. On a server others may have seen them.
  if (file_.systemTable && (!isLast || lock_.isOnNetwork()))
    opened_.sync();
  else
    settle();
}

// What the server had got before the connection was lost can't be taken back if another machine has
// taken over since.
void RecordAppender::failAsMaybeStored(int code) {
  writeError_ = code;
  failIfDiskIsFull(code);
  failWithText(Message::General,
               formatted("This machine has lost touch with the file server at the end of writing "
                         "the file <%s>. The change may be stored or not: %s",
                         file_.path, platform::systemErrorText(code)));
}

// Whether others see what was written last.
bool RecordAppender::isInPlace() const {
  const std::string_view last = isOpen_ ? kDone : std::string_view(pending_);
  const platform::File current = file_.open(lock_, O_RDONLY);
  std::string found(last.size(), '\0');
  return current.readAt(length_, found.data(), found.size()) == last.size() && found == last;
}

template <class Work>
void RecordAppender::write(Work work) {
  if (writeError_) file_.failToWrite(writeError_);
  try {
    lock_.confirmChange(file_.name());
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
  size_t count = pending_.size();
  // A disk has room for all of a block or for nothing.
  if (lock_.isOnNetwork() || length_ / kSmallestBlock != (length_ + count - 1) / kSmallestBlock) {
    std::string hidden = pending_;
    for (size_t at = firstRecord_; at <= lastRecord_; at = hidden.find('\n', at) + 1)
      hidden[at] = kDeletedRecord;
    opened_.writeAt(length_, hidden.data(), count);
    count = lastRecord_ + 1;
  }
  opened_.writeAt(length_, pending_.data(), count);
}

void RecordAppender::writeOpen(size_t count) {
  // The last line comes first, so that there is one at every moment, also on a server.
  const std::string line = openLine(originalLength_, length_ + count);
  opened_.writeAt(length_ + count, line.data(), line.size());
  settle();
  opened_.writeAt(length_, pending_.data(), count);
  length_ += count;
  pending_.erase(0, count);
  isOpen_ = true;
}

}  // namespace engine
