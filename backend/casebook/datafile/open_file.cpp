// Opening a data file, with both forms of its password, and extending it in a copy.
#include "backend/casebook/datafile/open_file.h"

#include <sys/sysmacros.h>

#include <cerrno>
#include <utility>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/hostlayer/making_names.h"
#include "platform/file_system.h"
#include "platform/paths.h"

namespace casebook {

namespace {

bool writes(std::string_view mode) { return mode.ends_with("+b"); }

// A file server may hold a file back from somebody who is allowed to open it.
[[noreturn]] void refuseToOpen(const ExtNameStr& path, const char* mode, const ExtNameStr& name) {
  const int error = errno;
  const auto access = writes(mode) ? ExtNameStr::AccessReadWrite : ExtNameStr::AccessRead;
  if (error == EWOULDBLOCK ||
      (error == EACCES && path.Access(access) == ExtNameStr::AccessAllowed)) {
    const DorvServerErrorText cause(kCasebookCatalogue, kLockedCause);
    ThrowError::String2(kCasebookCatalogue, SystemFileException::kCannotOpen, name.GetGenericZ(),
                        cause.Format({}).c_str());
  }
  errno = error;
  ThrowError::StringSys(kCasebookCatalogue, SystemFileException::kCannotOpen, name.GetGenericZ());
}

}  // namespace

void OpenFile::openEnciphered(const ExtNameStr& path, const char* mode) {
  auto stream = std::make_unique<CryptFileStream>();
  for (const bool mangled : {passwordIsMangled, !passwordIsMangled}) {
    ExtNameStr tried = password;
    if (mangled) PasswordCrypt::decrypt(tried);
    if (tried.Empty()) continue;
    if (stream->Open(path, tried, mode, ExtNameStr::ShareDenyNone)) {
      passwordIsMangled = mangled;
      enciphered_ = stream.get();
      stream_ = std::move(stream);
      return;
    }
    if (errno != EBADMSG) return;
  }
  ThrowError::String1(kCasebookCatalogue, kWrongPassword, name.GetGenericZ());
}

platform::File OpenFile::findPath() {
  absolutePath_ = platform::joinPath(platform::currentFolder(), name.GetU8());
  const auto found = platform::FileStatus::ofEntry(absolutePath_);
  const bool isOnDisk = major(found.st_dev) != 0;
  return !found || (!isOnDisk && platform::isOnSmb(std::string(platform::folderOf(absolutePath_))))
             ? platform::lookUpAnew(absolutePath_)
             : platform::File();
}

void OpenFile::open() {
  const platform::File known = findPath();
  openBy(name, "rb");
}

void OpenFile::create() {
  const platform::File known = findPath();
  const auto access = name.Access(ExtNameStr::AccessExists);
  if (access == ExtNameStr::AccessFailed) refuseToOpen(name, "w+b", name);
  wasThere_ = access == ExtNameStr::AccessAllowed;
  openBy(name, "w+b");
  isUnfinished_ = true;
}

// Late changes to the dictionary move the cases, so what is written can also be read.
void OpenFile::openPlain(const ExtNameStr& path, const char* mode) {
  const bool isNew = *mode == 'w';
  if (writes(mode) && !lock_.take(path.GetU8(), isNew)) return;
  if (isNew && lock_.status().st_size > 0) return expectWritten(turnToCopy(false));
  auto stream = std::make_unique<DORV_FileStream>();
  if (!stream->Open(path, ExtNameStr(), isNew ? "r+b" : mode, ExtNameStr::ShareDenyNone)) return;
  stream_ = std::move(stream);
}

void OpenFile::openBy(const ExtNameStr& path, const char* mode) {
  drop();
  password.Empty() ? openPlain(path, mode) : openEnciphered(path, mode);
  // A change that begins after the question will show in the file's version.
  const auto found = stream_ ? identity() : platform::FileVersion();
  if (stream_ && !enciphered_ && !writes(mode) &&
      platform::isBeingChanged(fileOf(*stream_).Descriptor())) {
    stream_.reset();
    errno = EWOULDBLOCK;
  }
  if (!stream_) drop(), refuseToOpen(path, mode, name);
  plain().DisablePreReading();  // every reader has a cursor, with its own buffer
  identity_ = found;
}

void OpenFile::openAgain(const char* mode) {
  const std::optional<platform::FileVersion> known = identity_;
  const bool nameMisleads = known && platform::FileStatus::of(name.GetU8()).version() != known;
  openBy(nameMisleads ? hostlayer::utf8Name(absolutePath_) : name, mode);
  if (!known || identity_ == known) return;
  drop();
  identity_ = known;
  refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
}

void OpenFile::continueInCopy(bool insist) {
  if (enciphered_ || turnToCopy(true)) return;  // the one has its working copy
  expectWritten(!insist);
  copy_.reset();
  if (!lock_.keepReadersOut()) refuseToOpen(name, "r+b", name);
}

bool OpenFile::turnToCopy(bool withContent) {
  copy_.emplace(lock_, absolutePath_);
  auto stream = std::make_unique<DORV_FileStream>();
  if ((withContent && !copy_->copyContent()) || !copy_->open(*stream)) return false;
  stream->DisablePreReading();
  stream_ = std::move(stream);
  return true;
}

void OpenFile::close() {
  // The copy would undo what another program has written meanwhile.
  if (copy_ && !isUnfinished_ && isOther(lock_.status().version()))
    refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
  const bool isWritten =
      stream_->Close() &&
      (copy_ ? copy_->takeOver() : enciphered_ || syncWithName(*stream_, absolutePath_));
  expectWritten(isWritten);
  identity_ = identity();
  isUnfinished_ = false;
  drop();
}

// Some of the cases would pass for all of them.
void OpenFile::abandon() {
  if (isUnfinished_ && stream_ && !copy_ && lock_.isHeld()) {
    stream_->ClearAndReset();
    makeWritable(fileOf(*stream_)) && fileOf(*stream_).Truncate(0);
  }
  const platform::FileStatus left = platform::FileStatus::ofEntry(absolutePath_);
  if (isUnfinished_ && !wasThere_ && left.isRegular() && left.st_size == 0 && identity_ &&
      left.st_ino == identity_->inode && left.st_dev == identity_->device)
    hostlayer::utf8Name(absolutePath_).remove();
  isUnfinished_ = false;
  drop();
}

// A full or missing temporary folder would else pass for a fault of the file's own.
void OpenFile::raise(const SystemFileException& failure) const try {
  const bool isRead = lock_.descriptor() < 0;
  if (isRead && hasChanged()) refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
  failure.Raise(name);
} catch (ErrorText& error) {
  if (failure.Number() == kFileNotWritten && copy_ && !copy_->temporaryFolder().Empty()) {
    const DorvServerErrorText hint(kCasebookCatalogue, kNeedsTemporaryRoom);
    error._text += ' ' + hint.Format({copy_->temporaryFolder().GetGenericZ()});
  }
  throw;
}

void OpenFile::drop() {
  const int cause = errno;
  enciphered_ = nullptr;
  stream_.reset();
  copy_.reset();
  lock_.release();
  errno = cause;
}

bool OpenFile::hasChanged() const { return isOpen() && !enciphered_ && isOther(identity()); }

bool OpenFile::isOther(platform::FileVersion now) const {
  // There a file that has just been written has this machine's time, and a second later the
  // server's.
  if (now != identity_ && platform::isOnSmb(std::string(platform::folderOf(absolutePath_))))
    now.modified = identity_->modified;
  return now != identity_;
}

platform::FileVersion OpenFile::identity() const {
  if (enciphered_) return platform::FileStatus::of(absolutePath_).version();
  const bool isOverwritten = copy_ && !copy_->isFaithful();
  return (isOverwritten ? lock_.status() : platform::FileStatus::of(fileOf(*stream_).Descriptor()))
      .version();
}

}  // namespace casebook
