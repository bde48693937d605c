// A file is examined only once it is open, so that nobody can exchange it in between.
#include "platform/trusted_file.h"

#include <linux/limits.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/file_status.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr int kMostLinks = 40;  // as the kernel

File refusal() {
  errno = EPERM;
  return {};
}

template <class Check>
File openIf(const std::string& path, int flags, unsigned permissions, Check isGood) {
  File file = File::tryOpen(path, (flags & ~O_TRUNC) | O_NOFOLLOW | O_NONBLOCK, permissions);
  if (!file) return file;
  const FileStatus status = FileStatus::of(file.descriptor());
  if (!status.isRegular() || !isGood(status)) return refusal();
  return flags & O_TRUNC && ftruncate(file.descriptor(), 0) != 0 ? File() : std::move(file);
}

}  // namespace

bool isTrusted(uid_t account, std::span<const uid_t> others) {
  return account == geteuid() || account == 0 || std::ranges::count(others, account);
}

bool isWrittenByTrusted(const FileStatus& file) {
  // With an access control list, the group's bits are the limit for everyone whom it names.
  return isTrusted(file.st_uid) && !(file.st_mode & (S_IWGRP | S_IWOTH));
}

File tryOpenTrusted(const std::string& path, int flags, unsigned permissions,
                    std::span<const uid_t> others) {
  const bool writes = (flags & O_ACCMODE) != O_RDONLY;
  const auto isGood = [&](const FileStatus& status) {
    return isTrusted(status.st_uid, others) && (!writes || status.st_nlink == 1);
  };
  // A stranger's lease must not cost even a moment.
  if (const auto entry = FileStatus::ofEntry(path); entry && !isGood(entry)) return refusal();
  File file = openIf(path, flags, permissions, isGood);
  return !file && errno == ELOOP ? refusal() : std::move(file);
}

File tryOpenShared(const std::string& path, int flags, unsigned permissions) {
  const auto open = [&](const std::string& place) {
    return openIf(place, flags, permissions, [](const FileStatus&) { return true; });
  };
  File file = open(path);
  std::string place = path;
  for (int links = 0; !file && errno == ELOOP && links < kMostLinks; ++links) {
    const File link = File::tryOpen(place, O_PATH | O_NOFOLLOW);
    const std::string folder(folderOf(place));
    const uid_t hosts[] = {FileStatus::of(folder.empty() ? "." : folder).st_uid};
    if (!isTrusted(FileStatus::of(link.descriptor()).st_uid, hosts)) return refusal();
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.descriptor(), "", target, sizeof target);
    if (length < 0) return {};
    place = joinPath(folder, {target, static_cast<size_t>(length)});
    file = open(place);
  }
  return file;
}

}  // namespace platform
