// One lock covers the descriptor and every transfer. The flags that streams ask for with each
// record are atomic, so asking never waits for a worker's transfer.
#include "filestream/positional_file.h"

#include <mutex>
#include <optional>
#include <string_view>

#include "backend/filestream/enciphered_bytes.h"
#include "backend/filestream/failures.h"
#include "backend/hostlayer/making_names.h"
#include "platform/descriptor_path.h"
#include "platform/kept_file.h"
#include "platform/text.h"

using namespace filestream;

namespace {

// Each DORV_File reads this once, in its constructor, so a change reaches only the objects made
// afterwards.
std::atomic<bool> keepEncrypt = false;

// The letters may stand in any order, and unknown ones are ignored. "r+b" gives O_RDWR, "ab" gives
// O_WRONLY | O_CREAT | O_APPEND, and "w+" gives O_RDWR | O_CREAT | O_TRUNC. An empty mode means
// reading.
int flagsOf(std::string_view mode) {
  const auto has = [mode](char letter) { return mode.find(letter) != mode.npos; };
  const int creation = has('w') ? O_CREAT | O_TRUNC : has('a') ? O_CREAT | O_APPEND : 0;
  if (has('+')) return O_RDWR | creation;
  return has('r') || creation == 0 ? O_RDONLY : O_WRONLY | creation;
}

}  // namespace

void SetKeepEncrypt(bool keep) { keepEncrypt = keep; }

struct DORV_File::State {
  int64_t size() const { return enciphered ? enciphered->size() : file->size(); }
  // Goes by what the mode asked for, not by how the descriptor was opened: an enciphered file in
  // mode "wb" is opened O_RDWR, yet Read still refuses it. The access modes are values under a
  // mask, not separate bits, hence the comparison.
  bool allows(int access) const {
    return (flags & O_ACCMODE) == O_RDWR || (flags & O_ACCMODE) == access;
  }

  std::mutex mutex;
  ExtNameStr name;
  int flags = O_RDONLY;  // as the mode has asked for them
  int share = kDenyWrite;
  platform::KeptFile file;
  std::optional<EncipheredBytes> enciphered;
};

DORV_File::DORV_File() : DORV_File(false) {}

DORV_File::DORV_File(bool encrypt) : state_(std::make_unique<State>()) {
  // This settles enciphering for the whole life of the object, since later openings only look at
  // whether `enciphered` holds a value.
  if (encrypt && keepEncrypt) state_->enciphered.emplace(*state_->file);
}

DORV_File::~DORV_File() = default;

bool DORV_File::Open(const ExtNameStr& name, const char* mode, int share) {
  return OpenAs(name, name, mode, share);
}

// When the new mode fails, the file is opened again for reading, so after a false result it may
// still be open.
bool DORV_File::Reopen(const char* mode) {
  // This keeps hold of the file, but not of its lock.
  const auto pin = platform::File::tryOpen(platform::pathOfDescriptor(Descriptor()), O_PATH);
  // The path leads through the pin's descriptor, so it reaches the same file even if the name has
  // gone or now belongs to another one. The pin must therefore live until both attempts below are
  // over.
  const ExtNameStr path =
      pin ? hostlayer::utf8Name(platform::pathOfDescriptor(pin.descriptor())) : GetNameStr();
  const int share = state_->share;
  if (OpenAs(GetNameStr(), path, mode, share)) return true;
  // The second opening overwrites errno, but the caller needs the reason why the first one failed.
  const int cause = errno;
  OpenAs(GetNameStr(), path, "rb", share);
  errno = cause;
  return false;
}

// `name` is kept for messages and removal, `path` is what gets opened; they differ only when
// Reopen comes through its pin.
bool DORV_File::OpenAs(const ExtNameStr& name, const ExtNameStr& path, const char* mode,
                       int share) {
  // Close takes the same mutex, which isn't recursive, so this has to come before the lock.
  if (!succeeds([this] { Close(); })) return false;
  const std::string_view letters = platform::viewOf(mode);
  const std::lock_guard lock(state_->mutex);
  // Must be compared before the next line replaces the old name.
  const bool isSameFile = state_->name.GetU8() == name.GetU8();
  state_->name = name;
  state_->share = share;
  // The state keeps the request while the local copy may change. For an enciphered "ab", O_APPEND
  // stays in the state, where Write finds it, but doesn't reach the descriptor.
  int flags = state_->flags = flagsOf(letters);
  // Writing part of a cipher block means reading it, and writing it again where it was.
  if (state_->enciphered && state_->allows(O_WRONLY))
    flags = (flags & ~(O_ACCMODE | O_APPEND)) | O_RDWR;

  // Temporary files are open to their owner alone. "D" also removes the name once the file is
  // open, so that its contents last only as long as the descriptor.
  const bool isTemporary = letters.find_first_of("TD") != letters.npos;
  std::string nameForErrors = name.GetU8();  // first: without memory, the file would stay locked
  // A FIFO would keep us waiting for its other end, only to have no offsets then.
  const int descriptor = path.Sopen(flags | O_NONBLOCK, share, isTemporary ? 0600 : 0666);
  if (descriptor >= 0) {
    state_->file = platform::KeptFile(platform::File(descriptor, std::move(nameForErrors)));
    if (letters.find('D') != letters.npos) name.remove();
    if (state_->enciphered) state_->enciphered->attach(isSameFile);
  }
  // Counted even if the opening failed, since whatever was read before no longer belongs to this
  // file.
  ++changes_;
  atEnd_ = false;
  writeError_ = 0;
  return good_ = open_ = descriptor >= 0;
}

// Returns 1 when it closed a file and 0 when none was open. The mark is cleared before closing, so
// a close that fails is reported once and not tried again.
int DORV_File::Close() {
  const std::lock_guard lock(state_->mutex);
  if (!open_.exchange(false)) return 0;
  try {
    state_->file.inUse().close();
  } catch (const std::system_error& failure) {
    NoteWriteError(failure.code().value());
    Raise(kCannotClose, writeError_);
  }
  return 1;
}

size_t DORV_File::Read(void* target, size_t count, int64_t offset) {
  const std::lock_guard lock(state_->mutex);
  if (!open_) return 0;
  if (offset < 0) Raise(kCannotSeekToRead, EINVAL);
  if (!state_->allows(O_RDONLY)) Raise(kCannotRead, EBADF);
  try {
    const platform::File& file = state_->file.inUse();
    const size_t done = state_->enciphered
                            ? state_->enciphered->read(static_cast<char*>(target), count, offset)
                            : file.readAt(offset, target, count);
    // A short transfer isn't the end yet: when 10 of 16 bytes arrive this stays false, and the
    // next read, which gets 0, sets it.
    atEnd_ = done == 0;
    return done;
  } catch (const std::system_error& failure) {
    Raise(kCannotRead, failure.code().value());
  } catch (const Failure& failure) {
    Raise(failure.message, failure.error);
  }
}

// Returns `count` on success and 0 when no file is open. A system error on a plain file gives -1,
// while an enciphered file raises a message.
int64_t DORV_File::Write(const void* source, size_t count, int64_t offset) {
  const std::lock_guard lock(state_->mutex);
  if (!open_) return 0;
  auto& enciphered = state_->enciphered;
  if (offset < 0) Raise(enciphered ? kCannotSeekEncrypted : kCannotSeekToWrite, EINVAL);
  // Raised under the lock and before the transfer. A reader that has noted the new count must wait
  // for the lock and gets the new bytes; one that noted the old count can tell that its bytes are
  // outdated.
  ++changes_;
  try {
    const platform::File& file = state_->file.inUse();
    if (enciphered) {
      // The descriptor of an enciphered file has no O_APPEND, so appending is done here by writing
      // at the present size.
      enciphered->write(static_cast<const char*>(source), count,
                        state_->flags & O_APPEND ? enciphered->size() : offset);
    } else {
      file.writeAt(offset, source, count);
    }
    return static_cast<int64_t>(count);
  } catch (const std::system_error& failure) {
    NoteWriteError(failure.code().value());
    if (enciphered) Raise(kCannotWriteEncrypted, writeError_);
  } catch (const Failure& failure) {
    NoteWriteError(failure.error);
    Raise(failure.message, failure.error);
  }
  return -1;
}

int64_t DORV_File::Size() const {
  const std::lock_guard lock(state_->mutex);
  return open_ ? state_->size() : 0;
}

// Failures of the system or the cipher layer aren't raised: the result is false, and errno and
// `writeError_` hold the cause.
bool DORV_File::Truncate(int64_t size) {
  const std::lock_guard lock(state_->mutex);
  if (!open_) return false;
  ++changes_;
  try {
    platform::File& file = state_->file.inUse();
    state_->enciphered ? state_->enciphered->truncate(size) : file.resize(size);
    return true;
  } catch (const std::system_error& failure) {
    NoteWriteError(failure.code().value());
  } catch (const Failure& failure) {
    NoteWriteError(failure.error);
  }
  return false;
}

int DORV_File::FinishEncryption() { return 0; }

bool DORV_File::IsWritable() const { return state_->allows(O_WRONLY); }
bool DORV_File::IsAppending() const { return state_->flags & O_APPEND; }
const ExtNameStr& DORV_File::GetNameStr() const { return state_->name; }

int DORV_File::Descriptor() const {
  const std::lock_guard lock(state_->mutex);
  return state_->file->descriptor();
}

// Leaves `atEnd_` as it is; the next Read or opening sets that.
void DORV_File::Clear() {
  writeError_ = 0;
  good_ = true;
}

void DORV_File::NoteWriteError(int error) {
  good_ = false;
  errno = writeError_ = error;
}

// errno is set after the name has been fetched, which could change it, because the message takes
// its system text from there.
void DORV_File::Raise(long message, int error) {
  good_ = false;
  const char* name = state_->name.GetGenericZ();
  errno = error;
  ThrowError::StringSys(kCasebookCatalogue, message, name);
}
