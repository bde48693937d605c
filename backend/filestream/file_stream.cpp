// The buffer is a window on the file: a run of its bytes, of which one range may be newer than the
// file. A write that doesn't continue that range flushes it first, so only what has changed is ever
// written. A range that could not be written stays, and is tried again after `Clear`.
#include "filestream/file_stream.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "backend/filestream/failures.h"
#include "backend/hostlayer/making_names.h"
#include "filestream/workers.h"
#include "hostlayer/file_name.h"
#include "platform/text.h"

namespace {

constexpr int64_t kAlignment = 512;  // of where a fill starts
// Fills grow while reading goes straight on, so that a jump for one record doesn't cost megabytes.
constexpr size_t kFillGrowth = 4;
constexpr unsigned kFootprint = 4190264;

// Elsewhere the file is asked at once, and refuses.
bool canBuffer(int64_t position) {
  // The margin of one buffer keeps `start + size` and `start + dirtyTo` from overflowing, since a
  // window starts at or before the position it serves.
  return position >= 0 && position < INT64_MAX - int64_t{DORV_FileStream::kBufferSize};
}

}  // namespace

// Holds `dirtyFrom <= dirtyTo <= size <= kBufferSize`. The first `size` bytes of the buffer stand
// for the file from `start` on.
struct DORV_FileStream::Data {
  bool isDirty() const { return dirtyFrom < dirtyTo; }
  // Beyond every size for a position before the window.
  uint64_t offsetOf(int64_t position) const { return static_cast<uint64_t>(position) - start; }
  // Gives 0 for a clean window, so that it never wins against the file's size in `Seek`. Elsewhere
  // ask `isDirty` first, because 0 is no real end.
  int64_t dirtyEnd() const { return isDirty() ? start + dirtyTo : 0; }
  // Both ends count: with a dirty range of 10 to 20, a write at 10 or at 20 continues it, and one
  // at 9 or 21 doesn't.
  bool continuesDirty(int64_t position) const {
    return isDirty() && offsetOf(position) >= dirtyFrom && offsetOf(position) <= dirtyTo;
  }

  // Drops the window without writing it, dirty bytes included. Whoever still needs those must
  // flush first.
  void restartAt(int64_t position) {
    start = position;
    size = dirtyFrom = dirtyTo = 0;
    knownChanges = file.IsValid() ? file->ChangeCount() : 0;
  }

  bool hasFailed() const {
    const int error = file.IsValid() ? file->WriteError() : 0;
    if (error != 0) errno = error;
    return error != 0;
  }

  bool flush() {
    // Comes before the dirty check, so that `Flush` and `Close` go on reporting an earlier failure
    // even when nothing is left to write.
    if (hasFailed()) return false;
    if (!isDirty()) return true;
    const int64_t written =
        file->Write(buffer.data() + dirtyFrom, dirtyTo - dirtyFrom, start + dirtyFrom);
    if (written == 0) errno = EBADF;  // the file has been closed under this stream
    if (written <= 0) return false;
    // Accounts for this stream's own write. If another stream has written too, the counts still
    // differ, and the next `Read` drops the window.
    ++knownChanges;
    dirtyFrom = dirtyTo = 0;
    return true;
  }

  // Reading past bytes that could not be written would give what was there before.
  void flushForReading() {
    // A clean window raises nothing, so reading still works after a failed write that left no
    // bytes behind.
    if (isDirty() && !flush())
      ThrowError::StringSys(kCasebookCatalogue, kCannotReadFile, file->GetNameStr().GetGenericZ());
  }

  // Takes as much as the window has room for; nothing when a flush fails.
  size_t put(const char* source, size_t count, int64_t position) {
    // A range that reaches the end of a full window is continued at offset `kBufferSize`, where no
    // room is left. It is flushed, and the window restarts at `position`.
    if (!continuesDirty(position) || offsetOf(position) == kBufferSize) {
      if (!flush()) return 0;
      // The window may grow only without a gap. With 100 bytes in it, a write at offset 100 joins
      // them, but one at 101 would leave a byte that was never read. A position before the window
      // has a huge offset and restarts it as well.
      if (offsetOf(position) > std::min(size, kBufferSize - 1)) restartAt(position);
      dirtyFrom = dirtyTo = offsetOf(position);
    }
    const size_t offset = offsetOf(position);
    count = std::min(count, kBufferSize - offset);
    std::memcpy(buffer.reserve(offset + count, size) + offset, source, count);
    // Rewriting the inside of the range must not shorten it: 3 bytes at offset 2 of a range of 0
    // to 10 leave its end at 10.
    dirtyTo = std::max(dirtyTo, offset + count);
    size = std::max(size, dirtyTo);
    return count;
  }

  // For pieces that skip the buffer. Older dirty bytes go out first, or they would later cover the
  // new ones, and the window is dropped because it may hold what this write replaces.
  size_t writeThrough(const char* source, size_t count, int64_t position) {
    if (!flush()) return 0;
    restartAt(0);
    return std::max<int64_t>(file->Write(source, count, position), 0);
  }

  // The window must be clean, as it is restarted here. May leave `position` outside the new
  // window, which `Read` takes for the end of the file.
  void fill(int64_t position, size_t wanted) {
    // Has to be worked out before the restart clears `size`. A read that goes on right behind a
    // window of 8192 bytes asks for 32768, within the limits below.
    const size_t grown = offsetOf(position) == size ? size * kFillGrowth : 0;
    restartAt(position - position % kAlignment);
    if (readsAhead) {
      size = worker().readBlock(buffer.reserve(kBufferSize), kBufferSize, start);
      return;
    }
    // Counts the bytes between the aligned start and the position too: 100 bytes at 1000 start at
    // 512 and need 488 + 100 = 588.
    const size_t length =
        std::clamp(std::max(grown, offsetOf(position) + wanted), StreamBuffer::kSmall, kBufferSize);
    size = file->Read(buffer.reserve(length), length, start);
  }

  // Made at the first fill that reads ahead, and kept until the next `Open`. It is tied to the
  // current file.
  multiThreadForFilestr& worker() {
    if (!reader) {
      reader = std::make_unique<multiThreadForFilestr>(*file, kBufferSize);
      reader->initWorker(true);
      reader->startWorker();
    }
    return *reader;
  }

  RefCountPtr<DORV_File> file;
  std::unique_ptr<multiThreadForFilestr> reader;  // after the file, so that it ends first
  bool encrypt = false;
  bool preReading = true;
  bool readsAhead = false;

  StreamBuffer buffer;
  int64_t start = 0;  // of the window, in the file
  size_t size = 0;
  size_t dirtyFrom = 0;
  size_t dirtyTo = 0;
  uint64_t knownChanges = 0;  // if the file counts more, another stream has written to it
};

DORV_StrBaseIO::~DORV_StrBaseIO() = default;

DORV_FileStream::DORV_FileStream() : DORV_FileStream(false) {}

DORV_FileStream::DORV_FileStream(bool encrypt) : data_(std::make_unique<Data>()) {
  data_->encrypt = encrypt;
}

DORV_FileStream::DORV_FileStream(const char* name, const char* mode, bool encrypt)
    : DORV_FileStream(encrypt) {
  // The result is lost here, so callers ask `Good`.
  DORV_FileStream::Open(name, mode);
}

// The copy shares the file, but has a window of its own. The source is flushed first so that the
// copy can read what was written; the position isn't copied.
DORV_FileStream::DORV_FileStream(const DORV_FileStream& source)
    : DORV_FileStream(source.data_->encrypt) {
  source.Close();
  data_->file = source.data_->file;
  data_->preReading = source.data_->preReading;
  data_->readsAhead = source.data_->readsAhead;
}

DORV_FileStream::~DORV_FileStream() {
  // An error must not leave a destructor, so a failure here goes unnoticed. Callers who need to
  // know call `Close` before.
  if (data_->isDirty()) filestream::succeeds([this] { data_->flush(); });
}

// If the flush fails now, the old file stays with its unwritten bytes. Otherwise the new file
// replaces it even when it can't be opened. The second name isn't used.
int DORV_FileStream::Open(const ExtNameStr& name, const ExtNameStr&, const char* mode, int share) {
  // An earlier failure has been reported, and doesn't keep the stream from another file.
  if (WriteError() == 0 && !Flush()) return 0;
  // NOLINTNEXTLINE(performance-unnecessary-copy-initialization): it may be the old file's own
  const ExtNameStr wanted = name;
  // The worker refers to the old file, which the next line may destroy.
  data_->reader.reset();
  data_->file = new DORV_File(data_->encrypt);
  const bool opened = data_->file->Open(wanted, mode, share);
  // Comes after the file has been replaced, so that the change count is the new file's. Bytes that
  // the old file refused are dropped.
  data_->restartAt(0);
  position_ = data_->file->IsAppending() ? data_->file->Size() : 0;
  atEnd_ = false;
  return opened;
}

int DORV_FileStream::Open(const char* name, const char* password, const char* mode, int share) {
  return Open(hostlayer::genericName(std::string(platform::viewOf(name))),
              hostlayer::utf8Name(std::string(platform::viewOf(password))), mode, share);
}

int DORV_FileStream::Open(const ExtNameStr& name, const char* mode) {
  return Open(name, ExtNameStr(), mode, DORV_File::kDenyWrite);
}

int DORV_FileStream::Open(const char* name, const char* mode) {
  return Open(name, "", mode, DORV_File::kDenyWrite);
}

// Serves what it can from the window, dirty bytes included, and refills it as often as needed. A
// short count means the end of the file.
size_t DORV_FileStream::Read(void* target, size_t count) {
  if (count == 0 || !DataReady()) return 0;
  Data& data = *data_;
  if (data.knownChanges != data.file->ChangeCount() || !data.preReading) {
    data.flushForReading();
    data.restartAt(0);
  }

  size_t done = 0;
  while (done < count) {
    char* const next = static_cast<char*>(target) + done;
    const size_t wanted = count - done;
    // Also true for a position before the window, whose offset wraps to a huge number.
    if (data.offsetOf(position_) >= data.size) {
      data.flushForReading();
      // Large reads gain nothing from the extra copy. With read-ahead they still go through the
      // window, as the worker fills it.
      if (!data.preReading || !canBuffer(position_) ||
          (wanted >= kBufferSize && !data.readsAhead)) {
        const size_t direct = data.file->Read(next, wanted, position_);
        position_ += direct;
        done += direct;
        break;
      }
      data.fill(position_, wanted);
      if (data.offsetOf(position_) >= data.size) break;
    }
    const size_t offset = data.offsetOf(position_);
    const size_t piece = std::min(wanted, data.size - offset);
    std::memcpy(next, data.buffer.data() + offset, piece);
    position_ += piece;
    done += piece;
  }
  // Set only when a read came short. One that ends exactly at the last byte leaves it 0.
  atEnd_ = done < count;
  return done;
}

size_t DORV_FileStream::Write(const void* source, size_t count) {
  if (count == 0 || !DataReady() || data_->hasFailed()) return 0;
  Data& data = *data_;
  const bool continues = data.isDirty() && position_ == data.dirtyEnd();
  // Other streams may have made the file longer, so a new run looks up the end again. A run in
  // progress keeps its place in the buffer.
  if (!continues && data.file->IsAppending()) {
    if (!data.flush()) return 0;
    position_ = data.file->Size();
  }
  // A file that can't be written gets the bytes directly, so the refusal shows here and not at a
  // later flush.
  const bool isBuffered = canBuffer(position_) && (continues || data.file->IsWritable());

  size_t done = 0;
  while (done < count) {
    const char* const next = static_cast<const char*>(source) + done;
    const size_t left = count - done;
    // `put` may take only part: with 10 bytes of room left, 100 bytes go in as 10, then a flush
    // and 90 in a new window.
    const size_t piece = isBuffered && left < kBufferSize
                             ? data.put(next, left, position_)
                             : data.writeThrough(next, left, position_);
    if (piece == 0) break;
    position_ += piece;
    done += piece;
  }
  return done;
}

int DORV_FileStream::Seek(int64_t offset, SeekDirection direction) {
  if (!DataReady()) return -1;
  // Bytes not yet flushed count: with 100 in the file and a dirty end of 130, the end is 130.
  return MoveTo(offset, direction,
                direction == SeekFromEnd ? std::max(data_->file->Size(), data_->dirtyEnd()) : 0);
}

int DORV_FileStream::MoveTo(int64_t offset, SeekDirection direction, int64_t size) {
  // Unsigned, since a signed sum could overflow. A negative result is accepted here and refused by
  // the next read or write.
  const uint64_t origin = direction == SeekFromCurrent ? position_
                          : direction == SeekFromEnd   ? size
                                                       : 0;
  position_ = static_cast<int64_t>(origin + offset);
  atEnd_ = false;
  return 0;
}

int64_t DORV_FileStream::Tell() const { return position_; }
int DORV_FileStream::EndOfFile() const { return atEnd_; }

// Throws away unwritten bytes; those already flushed stay in the file.
void DORV_FileStream::ClearAndReset() {
  MoveTo(0, SeekFromStart, 0);
  data_->restartAt(0);
}

int DORV_FileStream::Flush() const { return data_->flush(); }
int DORV_FileStream::Close() const { return DataReady() && Flush(); }
// Only flushes. The file stays open, and the stream can be used further.
int DORV_FileStream::Close() { return DataReady() && Flush(); }

void DORV_FileStream::Clear() {
  // The dirty range is left alone, so the next flush tries it again. Copies share the file, and
  // its error with it.
  if (GetFile()) GetFile()->Clear();
}

int DORV_FileStream::Good() const { return GetFile() && GetFile()->Good(); }
int DORV_FileStream::WriteError() const { return GetFile() ? GetFile()->WriteError() : 0; }
int DORV_FileStream::IsShared() const { return GetFile() && GetFile()->IsShared(); }
int DORV_FileStream::DataReady() const { return GetFile() && GetFile()->IsOpen(); }
DORV_File* DORV_FileStream::GetFile() const { return data_->file.get(); }

const ExtNameStr& DORV_FileStream::GetNameStr() const {
  if (GetFile()) return GetFile()->GetNameStr();
  // Never freed, so the reference stays good even while the program's static objects are
  // destroyed.
  static const ExtNameStr& none = *new ExtNameStr;
  return none;
}

const char* DORV_FileStream::Name() const {
  return GetFile() ? GetFile()->GetNameStr().GetGenericZ() : nullptr;
}

unsigned DORV_FileStream::Footprint() const { return kFootprint; }

void DORV_FileStream::EnablePreReading() { data_->preReading = true; }
// Takes effect at the next `Read`, which flushes and drops the window.
void DORV_FileStream::DisablePreReading() { data_->preReading = false; }
void DORV_FileStream::EnableMultiThreadReading() { data_->readsAhead = true; }
void DORV_FileStream::DisableMultiThreadReading() { data_->readsAhead = false; }
