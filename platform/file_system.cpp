#include "platform/file_system.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <initializer_list>
#include <string_view>
#include <tuple>

#include "platform/file.h"
#include "platform/lock_holders.h"
#include "platform/mounts.h"
#include "platform/paths.h"
#include "platform/successor.h"

namespace platform {
namespace {

bool isOfNetwork(const struct statfs& facts) {
  // The last ones, which linux/magic.h lacks, are GFS2, Lustre, GPFS and BeeGFS.
  static constexpr uint32_t kKinds[] = {
      NFS_SUPER_MAGIC,   SMB_SUPER_MAGIC,  CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC, AFS_SUPER_MAGIC,
      AFS_FS_MAGIC,      CODA_SUPER_MAGIC, CEPH_SUPER_MAGIC, V9FS_MAGIC,       FUSE_SUPER_MAGIC,
      OCFS2_SUPER_MAGIC, 0x01161970,       0x0BD00BD0,       0x47504653,       0x19830326};
  return std::ranges::count(kKinds, static_cast<uint32_t>(facts.f_type)) > 0;
}

bool isSmb(const struct statfs& facts) {
  static constexpr uint32_t kKinds[] = {SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC};
  return std::ranges::count(kKinds, static_cast<uint32_t>(facts.f_type)) > 0;
}

bool isMountedWith(int descriptor, std::initializer_list<const char*> options) {
  const dev_t device = FileStatus::of(descriptor).st_dev;
  return std::ranges::any_of(readMounts(), [&](const Mount& mount) {
    return mount.device == device && std::ranges::any_of(options, [&](const char* option) {
             return mount.options.find(option) != mount.options.npos;
           });
  });
}

bool isListed(const std::string& folder, std::string_view name) {
  std::error_code error;
  std::filesystem::directory_iterator entry(folder, error), end;
  while (!error && entry != end && entry->path().filename() != name) entry.increment(error);
  return !error && entry != end;
}

// SMB's client takes a file that is open here for what its name leads to, though another machine
// has replaced it, until the folder is listed. Even then it gives it to whoever opens the name by
// the same flags. So this opens it by others: O_NOCTTY means nothing for a file.
File lookUpOnSmb(const std::string& folder, const std::string& path, bool isAlone) {
  constexpr int kMostTries = 5, kFlags = O_RDONLY | O_NOCTTY | O_NOFOLLOW | O_NONBLOCK;
  File opened;
  // It may be replaced between these steps.
  for (int tries = 0; !opened && tries < kMostTries; ++tries) {
    if (!isListed(folder, fileNameOf(path)) && !giveBackName(path, isAlone)) break;
    opened = File::tryOpen(path, kFlags);
    if (!opened && errno != ENOENT && errno != ESTALE && errno != EINVAL) break;
  }
  return opened;
}

}  // namespace

// A disk always says what it is, and a server that can't be reached doesn't.
bool isOnNetwork(int descriptor) {
  struct statfs facts;
  return fstatfs(descriptor, &facts) == 0 ? isOfNetwork(facts) : errno != EBADF;
}

bool hasNumbersOfItsOwn(int descriptor) {
  struct statfs facts;
  return fstatfs(descriptor, &facts) == 0 ? facts.f_type == FUSE_SUPER_MAGIC : errno != EBADF;
}

uid_t guarantorOf(int descriptor) {
  const uid_t owner = FileStatus::of(descriptor).st_uid;
  struct statfs facts;
  if (fstatfs(descriptor, &facts) != 0 || facts.f_type != FUSE_SUPER_MAGIC) return owner;
  constexpr std::string_view kUser = ",user_id=";
  for (const uint64_t number = mountNumberOf(descriptor); const Mount& mount : readMounts()) {
    const size_t at = mount.options.rfind(kUser);
    if (mount.number != number || at == mount.options.npos) continue;
    const uid_t user = std::strtoul(&mount.options[at + kUser.size()], nullptr, 10);
    return user == 0 || user == geteuid() ? owner : user;
  }
  return owner;
}

// To tell where a file has holes, these wait for a write, though reading doesn't. On others a read
// itself waits, and the question may cost a sync, as on ZFS.
void awaitWrites(const File& file) {
  static constexpr uint32_t kKinds[] = {EXT4_SUPER_MAGIC, TMPFS_MAGIC, BTRFS_SUPER_MAGIC,
                                        F2FS_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC};
  struct statfs facts;
  if (fstatfs(file.descriptor(), &facts) == 0 &&
      std::ranges::count(kKinds, static_cast<uint32_t>(facts.f_type)) > 0)
    lseek(file.descriptor(), 0, SEEK_DATA);
}

// As SMB does. The system keeps a lock there to itself until another machine opens the file, and
// may forget it then.
bool shutsLockedFiles(int descriptor) {
  struct statfs facts;
  return fstatfs(descriptor, &facts) == 0 ? isSmb(facts) && !isMountedWith(descriptor, {"nobrl"})
                                          : errno != EBADF;
}

bool isOnSmb(const std::string& path) {
  struct statfs facts;
  return statfs(path.c_str(), &facts) == 0 && isSmb(facts);
}

bool isLockedOnServer(int descriptor) {
  struct statfs facts;
  // Of those that a program serves, the system lists only the locks that it keeps itself.
  if (fstatfs(descriptor, &facts) == 0 && facts.f_type == FUSE_SUPER_MAGIC)
    return !isRecordLocked(descriptor);
  return !isMountedWith(descriptor, {"local_lock=all", "local_lock=posix", "nobrl"});
}

// NFS refuses to read by a descriptor whose lock is lost, but only notices when it asks the server.
bool hasKeptLock(const File& file, struct flock lock) {
  struct alignas(4096) {
    char bytes[4096];
  } block;
  const int flags = fcntl(file.descriptor(), F_GETFL);
  if (fcntl(file.descriptor(), F_SETFL, flags | O_DIRECT) == 0) {
    const ssize_t size = pread(file.descriptor(), block.bytes, sizeof block.bytes, 0);
    const bool isRefused = size < 0 && errno != EINVAL && errno != EOPNOTSUPP;
    fcntl(file.descriptor(), F_SETFL, flags);
    if (isRefused) return false;
  }
  return fcntl(file.descriptor(), F_OFD_SETLK, &lock) == 0;
}

// The server refuses what comes by a descriptor whose own lock it has given up. Other file systems
// might keep readers out.
void dropWritesWithLock(const File& file) {
  struct statfs facts;
  if (fstatfs(file.descriptor(), &facts) == 0 && facts.f_type == NFS_SUPER_MAGIC)
    changeFileLock(file.descriptor(), LOCK_EX | LOCK_NB);
}

File lookUpAnew(const std::string& path, bool isAlone) {
  const std::string parent(folderOf(path)), folder = parent.empty() ? "." : parent;
  struct statfs facts;
  if (statfs(folder.c_str(), &facts) == 0 && isOfNetwork(facts)) {
    if (isSmb(facts)) return lookUpOnSmb(folder, path, isAlone);
    // NFS asks for the state of a folder that is opened, and forgets its names if that has changed.
    File::tryOpen(folder, O_RDONLY | O_DIRECTORY);
    // Neither changes anything. But as they must fail if there is a file of that name, the system
    // makes sure. What serves a FUSE mount can hang for ever when it is to rename a file to itself,
    // which it is if the file is replaced meanwhile.
    if (facts.f_type == FUSE_SUPER_MAGIC) {
      std::ignore = link(folder.c_str(), path.c_str());
      // That program may itself remember how the file was, as sshfs does for 20 seconds, until
      // somebody opens it.
      File::tryOpen(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    } else {
      renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE);
    }
  }
  struct statx status;
  if (statx(AT_FDCWD, path.c_str(), AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &status) != 0 &&
      errno == ENOENT)
    giveBackName(path, isAlone);
  return {};
}

FileStatus currentStatus(const std::string& path) {
  const FileStatus status = FileStatus::of(path);
  if (major(status.st_dev) != 0) return status;  // on a disk
  const File known = lookUpAnew(path);
  return FileStatus::of(path);
}

}  // namespace platform
