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
#include "platform/file_system.h"
#include "platform/mounts.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr int kMostLinks = 40;  // as the kernel
constexpr char kProcesses[] = "/proc/";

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

// Whether the account could get to what is in an open folder.
bool canReach(const Account& account, const File& folder) {
  File at = File::tryOpen(lastingPathOf(folder), O_PATH | O_DIRECTORY);
  while (at && hasRight(account, pathOfDescriptor(at.descriptor()), X_OK)) {
    const FileStatus below = FileStatus::of(at.descriptor());
    at = openPlace({std::move(at), ".."}, O_PATH | O_DIRECTORY);
    if (below.isSameFile(FileStatus::of(at.descriptor()))) return true;  // the root
  }
  return false;
}

// Whether whoever may write the folder may also put another file at the place. With the sticky bit,
// that takes an owner. A missing file counts as somebody else's: it would become one of ours.
bool mayReplaceIn(const Account& writer, const Place& place) {
  const FileStatus folder = FileStatus::of(place.at()), file = FileStatus::ofEntry(place.path());
  return !(folder.st_mode & S_ISVTX) || writer.user == file.st_uid || writer.user == folder.st_uid;
}

// Whether the account could make, replace or remove a file there without our help.
bool couldReplace(const Account& account, const Place& place) {
  return hasRight(account, pathOfDescriptor(place.at()), W_OK) && mayReplaceIn(account, place) &&
         canReach(account, place.folder);
}

bool couldChange(const Account& account, const Place& place) {
  return couldReplace(account, place) ||
         (hasRight(account, place.path(), W_OK) && canReach(account, place.folder));
}

std::string targetOf(const File& link) {
  char target[PATH_MAX];
  const ssize_t length = readlinkat(link.descriptor(), "", target, sizeof target);
  return {target, static_cast<size_t>(std::max<ssize_t>(length, 0))};
}

// Whether an open file was reached by a mount that only other processes see. A user can make such
// ones for his own, which give any file or link of root's another name, and lead root there by
// /proc. Nobody else can be led there.
bool isAside(int file) {
  if (geteuid() != 0) return false;
  const uint64_t number = mountNumberOf(file);
  // The root isn't listed after chroot(2).
  if (number == mountNumberOf(AT_FDCWD, "/")) return false;
  const std::vector<Mount> mounts = readMounts();
  return !mounts.empty() && std::ranges::count(mounts, number, &Mount::number) == 0;
}

// Whether it has mounted the file itself, and so given it another name. Nobody writes such a one.
bool isMountedAside(int file) { return isMountPoint(file) && isAside(file); }

// Goes from a link to what it names, if a trusted account or `host` has laid it.
bool follow(Place& place, uid_t host) {
  const File link = openPlace(place, O_PATH | O_NOFOLLOW);
  const uid_t owner = guarantorOf(link.descriptor());
  if (!isTrusted(owner)) place.guide = owner;
  if (!isTrusted(owner, {&host, 1}) || isAside(link.descriptor())) {
    errno = EPERM;
    return false;
  }
  const std::string target = targetOf(link);
  place.name = joinPath(folderOf(place.name), target);
  return !target.empty();
}

// `isGood` gets the open file and its status.
template <class Check>
File openIf(const Place& place, int flags, unsigned permissions, Check isGood) {
  File file = openPlace(place, (flags & ~O_TRUNC) | O_NOFOLLOW | O_NONBLOCK, permissions);
  if (!file) return file;
  const FileStatus status = FileStatus::of(file.descriptor());
  if (!status) return {};  // a file server has deleted it since
  if (!status.isRegular() || !isGood(file, status)) return refusal();
  if ((flags & O_ACCMODE) != O_RDONLY && isMountedAside(file.descriptor())) return refusal();
  return flags & O_TRUNC && ftruncate(file.descriptor(), 0) != 0 ? File() : std::move(file);
}

bool couldChange(const Account& account, const File& file) {
  const std::string path = realPathOf(file.descriptor()), home(folderOf(path));
  const Place place{File::tryOpen(home, O_PATH | O_DIRECTORY), std::string(fileNameOf(path))};
  return FileStatus::of(file.descriptor()).isSameFile(FileStatus::ofEntry(place.path())) &&
         couldChange(account, place);
}

// The owner of `folder` may lay the first link, and for each further one that of the link's folder.
File openShared(Place place, std::string_view folder, int flags, unsigned permissions,
                FileStatus* found = nullptr) {
  const auto open = [&] {
    const bool reads = (flags & O_ACCMODE) == O_RDONLY;
    return openIf(place, place.guide ? flags & ~O_CREAT : flags, permissions,
                  [&](const File& file, const FileStatus& status) {
                    if (found) *found = status;
                    return reads || !place.guide || couldChange(accountOf(*place.guide), file);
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

// Whether the links there are the system's, as /dev/stdout and /proc/self/fd/1. They lead to open
// files, which may have no path. A process may have a /dev of its own.
bool isOfSystem(const File& folder) {
  const bool isDev = FileStatus::of(folder.descriptor()).isSameFile(FileStatus::of("/dev"));
  return (isDev && !isAside(folder.descriptor())) || folder.path().starts_with(kProcesses);
}

// Whether a link may lead a writer to `target`: if whoever has laid it could change that himself.
// One beside its target shows that he could write the folder. He may be gone since, with his
// groups.
bool mayLead(const Place& link, uid_t owner, const Place& target) {
  if (isTrusted(owner)) return true;
  // By his own processes' there he could lead root to any file that he may read.
  if (target.folder.path().starts_with(kProcesses)) return false;
  const Account account = accountOf(owner);
  const bool isBeside = FileStatus::of(link.at()).isSameFile(FileStatus::of(target.at()));
  return (isBeside && mayReplaceIn(account, target)) || couldChange(account, target);
}

// Each link is judged by the place to which it leads in the end.
std::optional<Place> findBehindLinks(const std::string& path, int links = 0) {
  const std::string home(path.find('/') == path.npos ? "." : folderOf(path));
  File folder = File::tryOpen(home, O_PATH | O_DIRECTORY);
  if (!folder) return std::nullopt;
  std::string real = realPathOf(folder.descriptor());
  // A stranger's link to such a folder would lead root to any file that the stranger may read.
  if (real.starts_with(kProcesses) && !home.starts_with(kProcesses) &&
      !home.starts_with("/dev/fd")) {
    errno = EPERM;
    return std::nullopt;
  }
  if (real.empty()) real = canonicalPath(home);
  Place place{File(folder.release(), std::move(real)), std::string(fileNameOf(path))};
  const File entry = openPlace(place, O_PATH | O_NOFOLLOW);
  const FileStatus status = FileStatus::of(entry.descriptor());
  if (!status.isLink() || isOfSystem(place.folder)) return place;
  if (links == kMostLinks) {
    errno = ELOOP;
    return std::nullopt;
  }
  auto target = findBehindLinks(joinPath(lastingPathOf(place.folder), targetOf(entry)), links + 1);
  if (!target ||
      (!isAside(entry.descriptor()) && mayLead(place, guarantorOf(entry.descriptor()), *target)))
    return target;
  errno = EPERM;
  return std::nullopt;
}

// Whether others than its owner may write a file or a folder. With an access control list, the
// group's bits are the limit for everyone whom it names.
bool isOpenToOthers(const FileStatus& status, bool hasAccessList) {
  return status.st_mode & S_IWOTH ||
         (status.st_mode & S_IWGRP &&
          (hasAccessList || !isPrivateGroup(status.st_gid, status.st_uid)));
}

// Whether strangers can give the name of a file there to another of the same account's, such as a
// table that it has changed for them.
bool isExchangeable(const File& folder) {
  const FileStatus status = FileStatus::of(folder.descriptor());
  const std::string path = lastingPathOf(folder);
  return !isTrusted(status.st_uid) ||
         ((geteuid() != 0 || isInUserNamespace()) &&
          isOpenToOthers(status, getxattr(path.c_str(), kAccessListAttribute, nullptr, 0) >= 0));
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
  return isTrusted(guarantorOf(file.descriptor())) &&
         !isOpenToOthers(FileStatus::of(file.descriptor()),
                         fgetxattr(file.descriptor(), kAccessListAttribute, nullptr, 0) >= 0);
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
  isMisled = isLinked || isAside(file.descriptor()) ||
             (FileStatus::of(file.descriptor()).st_uid == geteuid() && isExchangeable(folder));
  return file;
}

std::optional<Place> tryFindToWrite(const std::string& path) { return findBehindLinks(path); }

int openToWrite(const std::string& path, int flags, unsigned permissions) {
  const int atFirst = flags & ~O_TRUNC;
  File file(openDescriptor(path, atFirst | O_NOFOLLOW, permissions), {});
  if (!file && errno == ELOOP) {
    const auto place = tryFindToWrite(path);
    if (!place) return -1;
    if (isOfSystem(place->folder))
      return openDescriptor(place->name, flags, permissions, place->at());
    file = File(openDescriptor(place->name, atFirst | O_NOFOLLOW, permissions, place->at()), {});
  }
  if (file && isMountedAside(file.descriptor())) file = refusal();
  if (!file) return -1;
  // Cutting an empty file would have ext4 write it to disk as soon as it is closed.
  const FileStatus status = FileStatus::of(file.descriptor());
  const bool isCut = flags & O_TRUNC && status.isRegular() && status.st_size > 0;
  return isCut && ftruncate(file.descriptor(), 0) != 0 ? -1 : file.release();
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
  if (!place || !place->guide || couldReplace(accountOf(*place->guide), *place)) return place;
  errno = EPERM;
  return std::nullopt;
}

}  // namespace platform
