// Both files are reached by their descriptors, so neither a new current folder nor a renaming
// misleads it. Without /proc, names have to do.
#include "backend/casebook/datafile/successor.h"

#include <linux/limits.h>
#include <sys/sendfile.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <random>

#include "backend/casebook/datafile/access_list.h"
#include "backend/hostlayer/making_names.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/mount_point.h"
#include "platform/paths.h"

namespace casebook {
namespace {

using platform::FileStatus;

constexpr unsigned kPrivate = 0600;

using Attributes = std::map<std::string, std::string>;

// Access control lists are among them.
Attributes attributesOf(int descriptor) {
  std::string names(XATTR_LIST_MAX, '\0'), value(XATTR_SIZE_MAX, '\0');
  names.resize(std::max<ssize_t>(flistxattr(descriptor, names.data(), names.size()), 0));
  Attributes attributes;
  for (std::size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
    const ssize_t size = fgetxattr(descriptor, &names[at], value.data(), value.size());
    if (size >= 0) attributes[&names[at]] = value.substr(0, size);
  }
  return attributes;
}

bool setAttributes(int to, const Attributes& wanted) {
  // A new file inherits some from its folder.
  for (const auto& [name, value] : attributesOf(to)) {
    if (!wanted.contains(name)) fremovexattr(to, name.c_str());
  }
  for (const auto& [name, value] : wanted)
    fsetxattr(to, name.c_str(), value.data(), value.size(), 0);
  return attributesOf(to) == wanted;
}

// For a file that has changed its group: the new one gets no more than everybody.
mode_t withoutGroupPrivilege(mode_t mode) {
  constexpr int kBitsOfAClass = 3;
  return mode & (S_IRWXU | S_IRWXO | (mode & S_IRWXO) << kBitsOfAClass);
}

}  // namespace

DORV_File& fileOf(const DORV_FileStream& stream) {
  // Only a stream's own class can name the function.
  struct Insider : DORV_FileStream {
    using DORV_FileStream::GetFile;
  };
  return *(stream.*&Insider::GetFile)();
}

Successor::Successor(const DORV_FileStream& old)
    : old_(fileOf(old).Descriptor()),
      firstPath_(platform::canonicalPath(old.GetNameStr().GetU8())) {
  if (!FileStatus::of(old_).isRegular() || platform::isMountPoint(old_)) {
    failure_ = EBUSY;
    return;
  }
  create();
  if (file_) isFaithful_ = adoptProperties() && FileStatus::of(old_).st_nlink == 1;
}

Successor::~Successor() {
  const int cause = errno;
  if (!name_.empty()) unlink(name_.c_str());
  file_ = {};
  errno = cause;
}

void Successor::create() {
  const std::string name = vacantName();
  if (platform::pathExists(platform::pathOfDescriptor(old_))) {
    file_ = platform::File::tryOpen(std::string(platform::folderOf(name)), O_RDWR | O_TMPFILE,
                                    kPrivate);
    if (file_) return;
  }
  file_ = platform::File::tryOpen(name, O_RDWR | O_CREAT | O_EXCL, kPrivate);
  if (file_) {
    name_ = name;
  } else {
    failure_ = errno;
  }
}

bool Successor::adoptProperties() const {
  const FileStatus old = FileStatus::of(old_);
  const int made = file_.descriptor();
  // Only root can give a file away.
  const bool sameOwner = fchown(made, old.st_uid, old.st_gid) == 0;
  const bool sameGroup = sameOwner || fchown(made, -1, old.st_gid) == 0;
  Attributes attributes = attributesOf(old_);
  const auto list = attributes.find(kAccessListAttribute);
  if (list != attributes.end())
    list->second = accessListHandedOver(list->second, old, FileStatus::of(made));
  const bool sameAttributes = setAttributes(made, attributes);

  // With a list, the group's bits are the limit for everyone whom it names.
  const bool keepsGroupBits = sameGroup || (list != attributes.end() && sameAttributes);
  const mode_t mode = old.st_mode & (sameOwner ? ALLPERMS : ACCESSPERMS);
  fchmod(made, keepsGroupBits ? mode : withoutGroupPrivilege(mode));
  return sameOwner && sameAttributes && FileStatus::of(made).st_mode == old.st_mode;
}

bool Successor::exists() const {
  if (!file_) errno = failure_;
  return bool(file_);
}

std::string Successor::oldPath() const {
  const std::string now = platform::canonicalPath(platform::pathOfDescriptor(old_));
  return FileStatus::ofEntry(now).isSameFile(FileStatus::of(old_)) ? now : firstPath_;
}

// The lock on the old file says that whoever has left a file of this name is dead.
std::string Successor::vacantName() const {
  std::string name = platform::joinPath(platform::folderOf(oldPath()),
                                        ".saving" + std::to_string(FileStatus::of(old_).st_ino));
  if (unlink(name.c_str()) != 0 && errno != ENOENT)
    name += '-' + std::to_string(std::random_device()());  // another user's
  return name;
}

bool Successor::copyContent() const {
  if (!exists()) return false;
  const off_t size = FileStatus::of(old_).st_size;
  for (off_t done = 0; done < size;) {
    // The first shares the old file's blocks where the file system can.
    ssize_t count = copy_file_range(old_, &done, file_.descriptor(), nullptr, size - done, 0);
    if (count <= 0) count = sendfile(file_.descriptor(), old_, &done, size - done);
    if (count == 0) errno = EIO;
    if (count <= 0 && errno != EINTR) return false;
  }
  return true;
}

bool Successor::open(DORV_FileStream& stream) const {
  const std::string path = name_.empty() ? platform::pathOfDescriptor(file_.descriptor()) : name_;
  return exists() && stream.Open(hostlayer::utf8Name(path), "r+b");
}

bool Successor::takeOver() {
  if (!exists()) return false;
  adoptProperties();  // once more: a right that has been withdrawn meanwhile must not come back
  try {
    file_.sync();
  } catch (const std::system_error& failure) {
    errno = failure.code().value();
    return false;
  }
  const std::string target = oldPath();
  if (!FileStatus::ofEntry(target).isSameFile(FileStatus::of(old_))) {
    errno = ESTALE;
    return false;
  }
  if (name_.empty()) {
    const std::string name = vacantName(), made = platform::pathOfDescriptor(file_.descriptor());
    if (linkat(AT_FDCWD, made.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0)
      return false;
    name_ = name;
  }
  if (rename(name_.c_str(), target.c_str()) != 0) return false;
  name_.clear();
  return true;
}

}  // namespace casebook
