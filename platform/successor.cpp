// Both files are reached by their descriptors, so neither a new current folder nor a renaming
// misleads it. Without /proc, names have to do.
#include "platform/successor.h"

#include <linux/limits.h>
#include <sys/file.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <optional>
#include <random>
#include <tuple>
#include <utility>

#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_properties.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/mounts.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr std::string_view kSpareStart = ".", kSpareEnd = ".before";

constexpr unsigned kPrivate = 0600, kUsual = 0666;

[[noreturn]] void fail(const std::string& path, int number = errno) {
  throw std::system_error(number, std::generic_category(), "Cannot write " + path);
}

std::string randomEnd() { return '-' + std::to_string(std::random_device()()); }

// Nothing when its last name is gone, or without /proc.
std::optional<std::string> currentPath(int descriptor) {
  std::string path(PATH_MAX, '\0');
  const ssize_t length = readlink(pathOfDescriptor(descriptor).c_str(), path.data(), path.size());
  path.resize(std::max<ssize_t>(length, 0));
  if (!FileStatus::ofEntry(path).isSameFile(FileStatus::of(descriptor))) return std::nullopt;
  return path;
}

// Without the spare name, by which another machine may have begun to replace the file.
std::string ownPath(const std::string& path) {
  std::string_view name = fileNameOf(path);
  if (name.size() <= kSpareStart.size() + kSpareEnd.size() || !name.starts_with(kSpareStart) ||
      !name.ends_with(kSpareEnd))
    return path;
  name.remove_prefix(kSpareStart.size());
  return joinPath(std::string(folderOf(path)), name.substr(0, name.size() - kSpareEnd.size()));
}

std::string pathOf(int descriptor, const std::string& path) {
  const auto current = currentPath(descriptor);
  return ownPath(current ? *current : canonicalPath(path));
}

File openFolderOf(const std::string& path) {
  return File::tryOpen(std::string(folderOf(path)), O_PATH | O_DIRECTORY);
}

Place findPlaceOf(const std::string& path) {
  auto place = tryFindToWrite(path);
  if (!place) fail(path);
  return std::move(*place);
}

// A living writer holds the lock on its draft, unless one on the old file keeps the others away.
bool removeIfDead(const std::string& name) {
  const File draft = File::tryOpen(name, O_RDWR | O_NOFOLLOW | O_NONBLOCK);
  return draft && changeFileLock(draft.descriptor(), LOCK_EX | LOCK_NB) &&
         FileStatus::ofEntry(name).isSameFile(FileStatus::of(draft.descriptor())) &&
         unlink(name.c_str()) == 0;
}

// Another may have come between, and taken it for a dead one's.
bool isClaimed(const File& draft) {
  return (changeFileLock(draft.descriptor(), LOCK_EX | LOCK_NB) || errno != EWOULDBLOCK) &&
         FileStatus::of(draft.descriptor()).st_nlink == 1;
}

// Makes the spare name the file's own again, unless there is a file of that. False if there is none
// after it.
bool renameBack(const std::string& path, bool isAlone) {
  const std::string spare = spareNameOf(path);
  // After a kill, SMB's client may still know the file by its old name. It first learns that the
  // server doesn't, and forgets the name when that is looked up again.
  struct statx status;
  for (int looks = 0; looks < 2; ++looks)
    statx(AT_FDCWD, path.c_str(), AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &status);
  if (link(spare.c_str(), path.c_str()) == 0) return unlink(spare.c_str()), true;
  // Not every file system has links.
  return errno == EEXIST || (isAlone && rename(spare.c_str(), path.c_str()) == 0);
}

// On SMB an open file keeps its name until it is closed, so it first gets one that nobody needs.
void removeAside(const std::string& spare, bool isSmb) {
  const std::string other = joinPath(std::string(folderOf(spare)), kDraftName + randomEnd());
  unlink(isSmb && rename(spare.c_str(), other.c_str()) == 0 ? other.c_str() : spare.c_str());
}

// Whether a server may have done what it was asked for, or may still do it.
bool mayBeDone(int error) {
  static constexpr int kErrors[] = {EIO, EINTR, ENOTCONN, ECONNABORTED, ETIMEDOUT};
  return std::ranges::count(kErrors, error) > 0;
}

// Renames a draft to the name of an old file, which has its spare name meanwhile. Returns the
// errno, or 0.
int replaceOnServer(const std::string& draft, const std::string& path, bool isFoundAside) {
  const bool isSmb = isOnSmb(std::string(folderOf(path)));
  std::string spare = spareNameOf(path);
  // After another machine has given the old file its name back, SMB's client may still know it by
  // the spare one, too. It would then rename nothing, as to it both are the same file.
  if (isSmb && FileStatus::ofEntry(spare).isSameFile(FileStatus::ofEntry(path)))
    spare += randomEnd();
  // Without a file of that name, the spare one may be all that a killed writer has left, or that
  // another has at this moment.
  const bool stepsAside = isFoundAside || isSmb;
  int cause = 0;
  if (stepsAside) {
    if (rename(path.c_str(), spare.c_str()) != 0) {
      // What may still be done later must not move the new file away.
      if (mayBeDone(errno))
        cause = errno;
      else if (isSmb && errno != ENOENT)
        return errno;
    }
  } else if (link(path.c_str(), spare.c_str()) != 0 && errno == EEXIST) {
    unlink(spare.c_str());
    std::ignore = link(path.c_str(), spare.c_str());
  }
  if (!cause && rename(draft.c_str(), path.c_str()) != 0) cause = errno;
  // After a lost connection the system may be wrong about which names there are, and on SMB while
  // somebody here has an older file open, so only the server can tell.
  if (stepsAside && (mayBeDone(cause) || (cause && isSmb)))
    std::ignore = rename(spare.c_str(), path.c_str());
  else if (!cause || renameBack(path, true))
    removeAside(spare, isSmb);
  return cause;
}

}  // namespace

std::string spareNameOf(const std::string& path) {
  return joinPath(std::string(folderOf(path)),
                  std::string(kSpareStart).append(fileNameOf(path)).append(kSpareEnd));
}

bool giveBackName(const std::string& path, bool isAlone) {
  const std::string folder(folderOf(path));
  if (!FileStatus::ofEntry(spareNameOf(path))) return false;
  // A living writer is about to give that name to the new file. On SMB he would delete the old one
  // if he found it there.
  constexpr int kMostLooks = 100, kPause = 10'000;
  for (int looks = isAlone ? kMostLooks : 1;; ++looks) {
    bool hasDraft = false, isThere = false;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder.empty() ? "." : folder, error), end;
         !error && entry != end; entry.increment(error)) {
      hasDraft |= entry->path().filename().native().starts_with(kDraftName);
      isThere |= entry->path().filename() == fileNameOf(path);
    }
    // Who can't list the folder can't tell.
    if (!error && (isThere || !hasDraft)) return isThere;
    if (looks >= kMostLooks) return renameBack(path, isAlone);
    usleep(kPause);
  }
}

void removeDraftOf(const std::string& path) {
  const FileStatus file = FileStatus::ofEntry(path);
  const std::string draft =
      joinPath(std::string(folderOf(path)), kDraftName + std::to_string(file.st_ino));
  if (file) unlink(draft.c_str());
}

Successor::Successor(const std::string& path, const std::string& like)
    : Successor(findPlaceOf(path), like) {}

Successor::Successor(Place place, const std::string& like)
    : opened_(openDescriptor(place.name, O_PATH | O_NOFOLLOW, 0, place.at()), {}),
      model_(like.empty() ? File() : File::tryOpen(like, O_PATH)),
      old_(opened_.descriptor()),
      like_(model_ ? model_.descriptor() : old_),
      firstPath_(joinPath(place.folder.path(), place.name)),
      hasRivals_(true),
      home_(std::move(place.folder)) {
  // Taking its place asks only for the right to write the folder. But who has protected a file of
  // his own wants to keep it.
  if (old_ >= 0 && FileStatus::of(old_).st_uid == geteuid() &&
      faccessat(home_.descriptor(), place.name.c_str(), W_OK, AT_EACCESS) != 0 && errno == EACCES)
    fail(firstPath_);
  create();
}

Successor::Successor(int old, const std::string& path, const std::string& folder)
    : old_(old),
      like_(old),
      firstPath_(old < 0 ? path : pathOf(old, path)),
      folder_(folder),
      hasRivals_(old < 0) {
  create();
}

Successor::~Successor() {
  const int cause = errno;
  if (!name_.empty()) unlink(name_.c_str());
  file_ = {};
  errno = cause;
}

void Successor::create() {
  const bool isBeside = folder_.empty();
  if (old_ >= 0 && (!FileStatus::of(old_).isRegular() || (isBeside && isMountPoint(old_))))
    fail(firstPath_, EBUSY);
  const unsigned permissions = like_ < 0 ? kUsual : kPrivate;
  if (!home_)
    home_ = isBeside ? openFolderOf(target()) : File::tryOpen(folder_, O_PATH | O_DIRECTORY);
  file_ = File::tryOpen(lastingPathOf(home_), O_RDWR | O_TMPFILE, permissions);
  // Without /proc it could never get a name.
  if (file_ && !pathExists(path())) file_ = {};
  while (!file_) {
    std::string name = vacantName();
    file_ = File::tryOpen(name, O_RDWR | O_CREAT | O_EXCL, permissions);
    if (!file_ && errno != EEXIST) fail(firstPath_);
    if (file_ && hasRivals_ && !isClaimed(file_)) file_ = {};
    if (file_) name_ = std::move(name);
  }
  file_ = File(file_.release(), firstPath_);  // by which whoever can't write it knows it
  if (like_ < 0 || !isBeside) return;
  // A killed writer may have left the second name that it had for a moment.
  if (const FileStatus old = FileStatus::of(old_); old.st_nlink > 1) {
    const std::string spare = spareNameOf(target());
    if (old.isSameFile(FileStatus::ofEntry(spare))) unlink(spare.c_str());
  }
  // Of a file that can't be read, some attributes can't either.
  isFaithful_ = adoptProperties(file_.descriptor(), like_) && FileStatus::of(like_).st_nlink == 1 &&
                (fcntl(like_, F_GETFL) & O_ACCMODE) != O_WRONLY;
  // We may have got our rights to the old file as others than its owner.
  if (!isFaithful_)
    fchmod(file_.descriptor(), FileStatus::of(file_.descriptor()).st_mode | kPrivate);
}

// With a list, the group's bits are the limit for everybody but the owner.
bool Successor::losesReaders() const {
  const mode_t now = FileStatus::of(file_.descriptor()).st_mode;
  return FileStatus::of(like_).st_mode & ~now & S_IRGRP &&
         getxattr(pathOfDescriptor(like_).c_str(), kAccessListAttribute, nullptr, 0) > 0;
}

std::string Successor::path() const {
  return name_.empty() ? pathOfDescriptor(file_.descriptor()) : name_;
}

std::string Successor::target() const {
  return hasRivals_ ? firstPath_ : ownPath(currentPath(old_).value_or(firstPath_));
}

// Fails if an open file has lost its name.
void Successor::requireOldAt(const std::string& path) const {
  const auto isAt = [this](const std::string& name) {
    return FileStatus::ofEntry(name).isSameFile(FileStatus::of(old_));
  };
  if (hasRivals_ || isAt(path)) return;
  if (isAt(spareNameOf(path))) giveBackName(path, false);
  if (!isAt(path)) fail(firstPath_, ESTALE);
}

std::string Successor::draftName(const char* start) const {
  const ino_t old = old_ < 0 ? 0 : FileStatus::of(old_).st_ino;
  const std::string name = start + std::to_string(old);
  // In another folder, that may be the number of another device's file, too.
  return joinPath(lastingPathOf(home_), folder_.empty() ? name : name + randomEnd());
}

std::string Successor::vacantName() const {
  std::string name = draftName(kDraftName);
  // Another machine that wakes up would put this one in place for its own.
  if (hasNumbersOfItsOwn(home_.descriptor())) return name + randomEnd();
  // A lock on the old file says that whoever has left a file of this name is dead.
  if (!FileStatus::ofEntry(name) || (hasRivals_ ? removeIfDead(name) : unlink(name.c_str()) == 0))
    return name;
  return name + randomEnd();
}

void Successor::prepare() {
  file_.sync();
  isPrepared_ = true;
  if (!name_.empty()) return;
  if (hasRivals_) changeFileLock(file_.descriptor(), LOCK_EX | LOCK_NB);
  std::string name = vacantName();
  while (linkat(AT_FDCWD, path().c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0) {
    if (errno != EEXIST) fail(firstPath_);
    name = vacantName();
  }
  name_ = std::move(name);
}

void Successor::takeOver(std::set<std::string>* unsynced, bool isFoundAside) {
  // Once more: a right that has been withdrawn meanwhile must not come back.
  if (like_ >= 0) adoptProperties(file_.descriptor(), like_);
  if (!isPrepared_) prepare();
  const std::string path = target();
  const File current = hasRivals_ ? File() : openFolderOf(path);
  const File& folder = hasRivals_ ? home_ : current;
  const std::string lasting = joinPath(lastingPathOf(folder), fileNameOf(path));
  requireOldAt(lasting);
  // Now, as a lack of memory must not pass for a failure once the file has its name.
  File home;
  if (unsynced)
    unsynced->insert(std::string(folderOf(path)));
  else
    home = openToSync(lastingPathOf(folder));
  const bool isOnServer = isOnNetwork(folder.descriptor());
  const int cause = isOnServer ? replaceOnServer(name_, lasting, isFoundAside)
                    : rename(name_.c_str(), lasting.c_str()) != 0 ? errno
                                                                  : 0;
  if (cause) fail(path, cause);
  name_.clear();
  syncFolder(home);
}

void Successor::overwrite() {
  constexpr uint64_t kStart = 4096;
  const uint64_t size = file_.size(), start = std::min(size, kStart);
  if (folder_.empty()) adoptProperties(file_.descriptor(), old_);  // as in takeOver
  prepare();
  const std::string path = target();
  requireOldAt(path);
  File old(fcntl(old_, F_DUPFD_CLOEXEC, 0), path);
  fcntl(old_, F_SETFL, 0);  // one that appends would write nowhere else
  old.reserve(size);

  // No later successor takes this name away before it is whole itself.
  std::string whole = draftName(".saved");
  if (rename(name_.c_str(), whole.c_str()) != 0) {  // another user has left one
    whole += randomEnd();
    if (rename(name_.c_str(), whole.c_str()) != 0) fail(whole);
  }
  name_.clear();
  syncFolder(std::string(folderOf(whole)));

  old.writeAt(0, std::string(start, '\0').data(), start);
  old.sync();
  copyBytes(file_.descriptor(), old_, start, size);
  old.resize(size);
  old.sync();
  copyBytes(file_.descriptor(), old_, 0, start);
  old.sync();
  unlink(whole.c_str());
}

}  // namespace platform
