// A file is examined only once it is open, so that nobody can exchange it in between. The same
// holds for links and for the folders on the way.
#include "platform/trusted_file.h"

#include <linux/limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/access_list.h"
#include "platform/accounts.h"
#include "platform/descriptor_path.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr int kMostLinks = 40;  // as the kernel

File refusal() {
  errno = EPERM;
  return {};
}

File openPlace(const Place& place, int flags, unsigned permissions = 0) {
  std::string name = place.name;  // first, as in File::tryOpen
  const int descriptor = openDescriptor(name, flags, permissions, place.at());
  return {descriptor, std::move(name)};
}

// The path is taken from an open folder, as by openat(2).
uid_t ownerOf(std::string_view folder, int at = AT_FDCWD) {
  std::string path(folder.empty() ? "." : folder);
  const int descriptor = openDescriptor(path, O_PATH, 0, at);
  const File opened(descriptor, std::move(path));
  return FileStatus::of(opened.descriptor()).st_uid;
}

// Empty without /proc.
std::string realPathOf(int descriptor) {
  char text[PATH_MAX];
  const ssize_t length = readlink(pathOfDescriptor(descriptor).c_str(), text, sizeof text);
  return {text, static_cast<size_t>(std::max<ssize_t>(length, 0))};
}

// Whether all who may write the folder can put other files in place of those there.
bool letsReplace(const std::string& folder) {
  const FileStatus status = FileStatus::of(folder);
  return status && !(status.st_mode & S_ISVTX);
}

// Whether the account could change an open file or folder without our help.
bool couldChange(uid_t user, int descriptor) {
  const std::string path = realPathOf(descriptor), home(folderOf(path));
  const Account account = accountOf(user);
  const bool canReplace =
      FileStatus::of(descriptor).isRegular() && letsReplace(home) && hasRight(account, home, W_OK);
  if (!canReplace && !hasRight(account, path, W_OK)) return false;
  for (std::string folder = path; folder != "/";)
    if (!hasRight(account, folder = folderOf(folder), X_OK)) return false;
  return true;
}

// Goes from a link to what it names, if a trusted account or `host` has laid it.
bool follow(Place& place, uid_t host) {
  const File link = openPlace(place, O_PATH | O_NOFOLLOW);
  const uid_t owner = FileStatus::of(link.descriptor()).st_uid;
  if (!isTrusted(owner)) place.guide = owner;
  if (!isTrusted(owner, {&host, 1})) {
    errno = EPERM;
    return false;
  }
  char target[PATH_MAX];
  const ssize_t length = readlinkat(link.descriptor(), "", target, sizeof target);
  if (length < 0) return false;
  place.name = joinPath(folderOf(place.name), {target, static_cast<size_t>(length)});
  return true;
}

// `isGood` gets the open file and its status.
template <class Check>
File openIf(const Place& place, int flags, unsigned permissions, Check isGood) {
  File file = openPlace(place, (flags & ~O_TRUNC) | O_NOFOLLOW | O_NONBLOCK, permissions);
  if (!file) return file;
  const FileStatus status = FileStatus::of(file.descriptor());
  if (!status.isRegular() || !isGood(file, status)) return refusal();
  return flags & O_TRUNC && ftruncate(file.descriptor(), 0) != 0 ? File() : std::move(file);
}

// The owner of `folder` may lay the first link, and for each further one that of the link's folder.
File openShared(Place place, std::string_view folder, int flags, unsigned permissions,
                FileStatus* found = nullptr) {
  const auto open = [&] {
    const bool reads = (flags & O_ACCMODE) == O_RDONLY;
    return openIf(place, place.guide ? flags & ~O_CREAT : flags, permissions,
                  [&](const File& file, const FileStatus& status) {
                    if (found) *found = status;
                    return reads || !place.guide || couldChange(*place.guide, file.descriptor());
                  });
  };
  File file = open();
  for (int links = 0; !file && errno == ELOOP && links < kMostLinks; ++links) {
    const uid_t host = links == 0 ? ownerOf(folder) : ownerOf(folderOf(place.name), place.at());
    if (!follow(place, host)) return {};
    file = open();
  }
  return file;
}

std::optional<Place> findPlace(const std::string& folder, std::string_view path) {
  if (path.find('/') == path.npos) return Place{{}, joinPath(folder, path)};  // as most
  const auto steps = std::filesystem::path(path).relative_path().lexically_normal();
  auto step = steps.begin();
  if (steps.empty() || *step == "..") {
    errno = EPERM;
    return std::nullopt;
  }
  constexpr int kFolder = O_PATH | O_DIRECTORY;
  Place place{{}, joinPath(folder, step->native())};
  while (++step != steps.end()) {
    File inner = openPlace(place, kFolder | O_NOFOLLOW);
    if (!inner && errno == ENOTDIR && follow(place, ownerOf(folder)))
      inner = openPlace(place, kFolder);
    if (!inner) return std::nullopt;
    place = {std::move(inner), *step, place.guide};
  }
  return place;
}

}  // namespace

std::string Place::path() const {
  return folder ? joinPath(pathOfDescriptor(folder.descriptor()), name) : name;
}

bool isTrusted(uid_t account, std::span<const uid_t> others) {
  return account == geteuid() || account == 0 || std::ranges::count(others, account);
}

std::string trustedPath(const std::string& path) {
  std::string rest = joinPath(currentFolder(), path);
  for (int links = 0; links < kMostLinks && canonicalPath(rest) != rest; ++links) {
    std::string place = "/";
    const std::filesystem::path whole = rest;
    auto part = whole.begin();
    while (++part != whole.end() && !FileStatus::ofEntry(joinPath(place, part->native())).isLink())
      place = std::filesystem::path(joinPath(place, part->native())).lexically_normal();
    if (part == whole.end()) return place;
    Place link{{}, joinPath(place, part->native())};
    // Root's links look like a stranger's where a sandbox knows no other account than the user's.
    if (!follow(link, place == "/" ? ownerOf(place) : 0)) break;
    while (++part != whole.end()) link.name = joinPath(link.name, part->native());
    rest = std::move(link.name);
  }
  return rest;
}

bool isWrittenByTrusted(const File& file) {
  const FileStatus status = FileStatus::of(file.descriptor());
  if (!isTrusted(status.st_uid) || status.st_mode & S_IWOTH) return false;
  // With an access control list, the group's bits are the limit for everyone whom it names.
  return !(status.st_mode & S_IWGRP) ||
         (fgetxattr(file.descriptor(), kAccessListAttribute, nullptr, 0) < 0 &&
          isPrivateGroup(status.st_gid, status.st_uid));
}

File tryOpenTrusted(const std::string& path, int flags, unsigned permissions,
                    std::span<const uid_t> others) {
  const bool writes = (flags & O_ACCMODE) != O_RDONLY;
  const auto isGood = [&](const File&, const FileStatus& status) {
    return isTrusted(status.st_uid, others) && (!writes || status.st_nlink == 1);
  };
  // A stranger's lease must not cost even a moment.
  if (const auto entry = FileStatus::ofEntry(path); entry && !isGood({}, entry)) return refusal();
  File file = openIf({{}, path}, flags, permissions, isGood);
  return !file && errno == ELOOP ? refusal() : std::move(file);
}

File tryOpenShared(const std::string& path, int flags, unsigned permissions) {
  return openShared({{}, path}, folderOf(path), flags, permissions);
}

// It is opened by its folder, so that this can't be exchanged before it is examined.
File tryOpenChosen(const std::string& path, bool& isMisled) {
  const std::string place = trustedPath(path), home(folderOf(place));
  const File folder = File::tryOpen(home, O_PATH | O_DIRECTORY);
  File file = tryOpenShared(joinPath(lastingPathOf(folder), fileNameOf(place)));
  if (!file) return file;
  const std::string real = realPathOf(file.descriptor());
  const bool isLinked =
      !real.empty() && (folderOf(real) != home || realPathOf(folder.descriptor()) != home);
  isMisled = isLinked || (FileStatus::of(file.descriptor()).st_uid == geteuid() &&
                          !isTrusted(FileStatus::of(folder.descriptor()).st_uid));
  return file;
}

Target findToWrite(std::string path) {
  for (int links = 0; links < kMostLinks; ++links) {
    // These links are the system's, and lead to open files, which may have no path.
    if (path.starts_with("/proc/") || path.starts_with("/dev/fd/") || folderOf(path) == "/dev") {
      File file = File::tryOpen(path, O_PATH);
      std::string place = realPathOf(file.descriptor());
      const bool isThere = FileStatus::ofEntry(place).isSameFile(FileStatus::of(file.descriptor()));
      return {std::move(isThere ? place : path), std::move(file), true};
    }
    File entry = File::tryOpen(path, O_PATH | O_NOFOLLOW);
    const FileStatus status = FileStatus::of(entry.descriptor());
    if (!status.isLink()) return {std::move(path), std::move(entry)};
    Place next{{}, path};
    if (!follow(next, status.st_uid)) break;
    if (next.guide) {
      File file = File::tryOpen(next.name, O_PATH);
      std::string place = realPathOf(file.descriptor());
      // Whoever has laid a link beside the file may be gone, with all his groups.
      const std::string home(folderOf(place));
      const bool isBeside = folderOf(realPathOf(entry.descriptor())) == home && letsReplace(home);
      const bool isMisleading = !file || !(isBeside || couldChange(*next.guide, file.descriptor()));
      // Replaced at this moment, it had no path.
      if (file && FileStatus::of(file.descriptor()).st_nlink == 0) continue;
      if (isMisleading) break;
      return {std::move(place), std::move(file), true};
    }
    path = std::move(next.name);
  }
  return {std::move(path), {}};
}

int openToWrite(const std::string& path, int flags, unsigned permissions) {
  int descriptor = openDescriptor(path, flags | O_NOFOLLOW, permissions);
  if (descriptor >= 0 || errno != ELOOP) return descriptor;
  const Target target = findToWrite(path);
  descriptor = target.isElsewhere
                   ? openDescriptor(pathOfDescriptor(target.file.descriptor()), flags, permissions)
                   : openDescriptor(target.path, flags | O_NOFOLLOW, permissions);
  if (descriptor < 0 && errno == ELOOP) errno = EPERM;
  return descriptor;
}

File tryOpenBeneath(const std::string& folder, std::string_view path, int flags,
                    unsigned permissions) {
  auto place = findPlace(folder, path);
  return place ? openShared(std::move(*place), folder, flags, permissions) : File();
}

FileStatus statusBeneath(const std::string& folder, std::string_view path) {
  FileStatus status{};
  auto place = findPlace(folder, path);
  return place && openShared(std::move(*place), folder, O_RDONLY, 0, &status) ? status
                                                                              : FileStatus{};
}

std::optional<Place> tryFindBeneath(const std::string& folder, std::string_view path) {
  auto place = findPlace(folder, path);
  if (!place || !place->guide || couldChange(*place->guide, place->at())) return place;
  errno = EPERM;
  return std::nullopt;
}

}  // namespace platform
