// Opening a data file, with both forms of its password, and extending it in a copy.
#include "backend/casebook/datafile/open_file.h"

#include <sys/file.h>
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

// A locked file gives the error of a forbidden one, but its user may be allowed to open it.
[[noreturn]] void refuseToOpen(const ExtNameStr& path, std::string_view mode, bool isEnciphered,
                               const ExtNameStr& name) {
  const int error = errno;
  const auto allows = [&](ExtNameStr::AccessType type) {
    return path.Access(type) == ExtNameStr::AccessAllowed;
  };
  const bool reads = isEnciphered || mode.find_first_of("r+") != mode.npos;
  const bool writes = mode.find_first_of("wa+") != mode.npos;
  if (error == EACCES && (!reads || allows(ExtNameStr::AccessRead)) &&
      (!writes || allows(ExtNameStr::AccessWrite))) {
    const DorvServerErrorText cause(kCasebookCatalogue, kLockedCause);
    ThrowError::String2(kCasebookCatalogue, SystemFileException::kCannotOpen, name.GetGenericZ(),
                        cause.Format({}).c_str());
  }
  errno = error;
  ThrowError::StringSys(kCasebookCatalogue, SystemFileException::kCannotOpen, name.GetGenericZ());
}

}  // namespace

// Leaves the cause in errno if the file cannot be opened at all.
void OpenFile::openEnciphered(const ExtNameStr& path, const char* mode) {
  auto stream = std::make_unique<CryptFileStream>();
  for (const bool mangled : {passwordIsMangled, !passwordIsMangled}) {
    ExtNameStr tried = password;
    if (mangled) PasswordCrypt::decrypt(tried);
    if (tried.Empty()) continue;
    if (stream->Open(path, tried, mode, DORV_File::kDenyWrite)) {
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

void OpenFile::open(const char* mode) {
  const platform::File known = findPath();
  openBy(name, mode);
}

void OpenFile::create() {
  const auto allows = [this](ExtNameStr::AccessType type) {
    return name.Access(type) == ExtNameStr::AccessAllowed;
  };
  const platform::File known = findPath();
  // Late changes to the dictionary move the cases, so the file is read, too. "w" would empty an old
  // file. One that can't be read opens only for appending.
  wasThere_ = allows(ExtNameStr::AccessExists);
  const bool isNew = !password.Empty() || !wasThere_;
  openBy(name, isNew ? "w+b" : allows(ExtNameStr::AccessRead) ? "r+b" : "ab");
  if (!isNew) {
    const DORV_File& file = fileOf(*stream_);
    file.Size() > 0 || file.IsAppending() ? makeCopy() : keepReadersOut();
  }
  isUnfinished_ = true;
  if (copy_) expectWritten(turnToCopy());
}

void OpenFile::makeCopy() {
  copy_.emplace(*stream_);
  if (!copy_->isSafeAmongOthers()) keepReadersOut();
}

void OpenFile::keepReadersOut() {
  if (!platform::changeFileLock(fileOf(*stream_).Descriptor(), LOCK_EX | LOCK_NB)) {
    errno = EACCES;
    refuseToOpen(name, "a", false, name);
  }
  // In between it had no lock.
  if (isOther(platform::FileStatus::of(absolutePath_).version()))
    refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
}

void OpenFile::openBy(const ExtNameStr& path, const char* mode) {
  drop();
  if (password.Empty()) {
    auto stream = std::make_unique<DORV_FileStream>();
    const int share = *mode == 'w' ? ExtNameStr::ShareDenyWrite : ExtNameStr::ShareReading;
    if (stream->Open(path, ExtNameStr(), mode, share)) stream_ = std::move(stream);
  } else {
    openEnciphered(path, mode);
  }
  if (!stream_) refuseToOpen(path, mode, !password.Empty(), name);
  plain().DisablePreReading();  // every reader has a cursor, with its own buffer
  identity_ = identity();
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
  if (enciphered_) return;  // it has its working copy
  makeCopy();
  if (copy_->copyContent() && turnToCopy()) return;
  expectWritten(!insist);
  copy_.reset();
  keepReadersOut();
}

bool OpenFile::turnToCopy() {
  auto stream = std::make_unique<DORV_FileStream>();
  if (!copy_->open(*stream)) return false;
  stream->DisablePreReading();
  original_ = std::exchange(stream_, std::move(stream));
  return true;
}

void OpenFile::close() {
  // The copy would undo what another program has written meanwhile.
  if (original_ && !isUnfinished_ &&
      isOther(platform::FileStatus::of(fileOf(*original_).Descriptor()).version()))
    refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
  const bool isWritten =
      stream_->Close() &&
      (copy_ ? copy_->takeOver() : enciphered_ || syncWithName(*stream_, absolutePath_));
  if (!isWritten && errno == ESTALE) refuse(kNotAllowedNow, kChangedSince, {name.GetGeneric()});
  expectWritten(isWritten);
  identity_ = identity();
  isUnfinished_ = false;
  drop();
}

// Some of the cases would pass for all of them.
void OpenFile::abandon() {
  if (isUnfinished_ && stream_ && !enciphered_ && !copy_) {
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
  failure.Raise(name);
} catch (ErrorText& error) {
  if (failure.Number() == kFileNotWritten && copy_ && !copy_->temporaryFolder().Empty()) {
    const DorvServerErrorText hint(kCasebookCatalogue, kNeedsTemporaryRoom);
    error._text += ' ' + hint.Format({copy_->temporaryFolder().GetGenericZ()});
  }
  throw;
}

void OpenFile::drop() {
  enciphered_ = nullptr;
  stream_.reset();
  copy_.reset();
  original_.reset();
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
  return platform::FileStatus::of(fileOf(isOverwritten ? *original_ : *stream_).Descriptor())
      .version();
}

}  // namespace casebook
