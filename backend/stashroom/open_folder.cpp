// A descriptor opened with O_PATH needs no permission on the folder itself. That is how a folder of
// mode 000 is pinned down before its mode is changed.
#include "backend/stashroom/open_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/mounts.h"

namespace stashroom {
namespace {

// Opens folders relative to descriptors already held, and deletes whole trees that way.
// removeContent and removeFolder call each other: the first unlinks what it can and passes the
// rest on, the second pins a subfolder, has it emptied and then removes it.
constexpr int kFolderFlags = O_DIRECTORY | O_CLOEXEC;

}  // namespace

OpenFolder::OpenFolder(OpenFolder&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)) {}

OpenFolder& OpenFolder::operator=(OpenFolder&& other) noexcept {
  // Our former descriptor moves to `other` and is closed when that object ends.
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

OpenFolder::~OpenFolder() {
  if (descriptor_ >= 0) close(descriptor_);
}

OpenFolder OpenFolder::named(const std::string& path) {
  return OpenFolder(open(path.c_str(), O_PATH | kFolderFlags));
}

OpenFolder OpenFolder::child(const std::string& name) const {
  // O_RDONLY, because an O_PATH descriptor can be neither listed nor locked.
  return OpenFolder(openat(descriptor_, name.c_str(), O_RDONLY | O_NOFOLLOW | kFolderFlags));
}

OpenFolder OpenFolder::placeOf(const std::string& name) const {
  return OpenFolder(openat(descriptor_, name.c_str(), O_PATH | O_NOFOLLOW | kFolderFlags));
}

struct stat OpenFolder::status() const {
  return platform::FileStatus::of(descriptor_);
}

bool OpenFolder::is(const struct stat& other) const {
  const struct stat own = status();
  return own.st_dev == other.st_dev && own.st_ino == other.st_ino;
}

// Under an old kernel, only the device numbers tell.
bool OpenFolder::isMountedOn(const OpenFolder& parent) const {
  // A bind mount of the same file system has the same device number, so the first test is needed
  // too.
  return platform::isMountPoint(descriptor_) || status().st_dev != parent.status().st_dev;
}

std::vector<std::string> OpenFolder::names() const {
  // Opening "." again gives a readable descriptor with its own position, even if ours is O_PATH.
  OpenFolder readable = child(".");
  const std::unique_ptr<DIR, int (*)(DIR*)> listing(fdopendir(readable.descriptor_), closedir);
  if (!listing) return {};
  readable.descriptor_ = -1;  // the listing has taken it over

  std::vector<std::pair<ino_t, std::string>> entries;
  while (const dirent* entry = readdir(listing.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") entries.emplace_back(entry->d_ino, name);
  }
  // Sorts by inode number. All names are collected before the caller deletes anything, so
  // deletions cannot disturb the listing.
  std::ranges::sort(entries);
  std::vector<std::string> names;
  names.reserve(entries.size());
  for (auto& [inode, name] : entries) names.push_back(std::move(name));
  return names;
}

bool OpenFolder::tryLock() const {
  return platform::changeFileLock(descriptor_, LOCK_EX | LOCK_NB);
}

void OpenFolder::removeContent() const {
  // Listing needs the read bit, deleting the write and search bits. Mode 0050 becomes 0750; this
  // must come before names().
  if (const mode_t mode = status().st_mode; (mode & S_IRWXU) != S_IRWXU) {
    // fchmod refuses a descriptor that was opened with O_PATH.
    chmod(platform::pathOfDescriptor(descriptor_).c_str(), (mode & ALLPERMS) | S_IRWXU);
  }
  for (const std::string& name : names())
    if (unlinkat(descriptor_, name.c_str(), 0) != 0) removeFolder(name);
}

bool OpenFolder::removeFolder(const std::string& name) const {
  if (name == "." || name == "..") return false;
  const OpenFolder folder = placeOf(name);
  // A mounted folder is left untouched, content included.
  if (!folder || folder.isMountedOn(*this)) return false;
  folder.removeContent();
  // Fails if anything is left inside. Should the name now be a link, it fails as well, and the
  // link's target is not touched.
  return unlinkat(descriptor_, name.c_str(), AT_REMOVEDIR) == 0;
}

}  // namespace stashroom
