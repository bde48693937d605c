#include "platform/file_properties.h"

#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <string>

#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"

namespace platform {
namespace {

using Attributes = std::map<std::string, std::string>;

// A descriptor that was opened for its path alone answers only by that.
Attributes attributesOf(int descriptor) {
  ssize_t size = flistxattr(descriptor, nullptr, 0);
  const bool byPath = size < 0 && errno == EBADF;
  const std::string path = byPath ? pathOfDescriptor(descriptor) : "";
  const auto list = [&](char* names, size_t room) {
    return byPath ? listxattr(path.c_str(), names, room) : flistxattr(descriptor, names, room);
  };
  if (byPath) size = list(nullptr, 0);
  Attributes attributes;
  if (size <= 0) return attributes;
  std::string names(XATTR_LIST_MAX, '\0'), value(XATTR_SIZE_MAX, '\0');
  names.resize(std::max<ssize_t>(list(names.data(), names.size()), 0));
  for (size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
    const char* name = &names[at];
    size = byPath ? getxattr(path.c_str(), name, value.data(), value.size())
                  : fgetxattr(descriptor, name, value.data(), value.size());
    if (size >= 0) attributes[name] = value.substr(0, size);
  }
  return attributes;
}

// Returns what it has in the end.
Attributes setAttributes(int to, const Attributes& wanted) {
  // A new file inherits some from its folder.
  Attributes inherited = attributesOf(to);
  if (inherited == wanted) return inherited;
  for (const auto& [name, value] : inherited) {
    if (!wanted.contains(name)) fremovexattr(to, name.c_str());
  }
  for (const auto& [name, value] : wanted)
    fsetxattr(to, name.c_str(), value.data(), value.size(), 0);
  return attributesOf(to);
}

std::string accessListIn(const Attributes& attributes) {
  const auto list = attributes.find(kAccessListAttribute);
  return list == attributes.end() ? std::string() : list->second;
}

// Whether that is why the file hasn't got the list. Others hold names that mean nothing here.
bool isTooLong(const std::string& list, int file) {
  return fsetxattr(file, kAccessListAttribute, list.data(), list.size(), 0) != 0 &&
         (errno == ENOSPC || errno == E2BIG);
}

// For a file that has changed its group: whoever was in the old one is now among the others, and
// the other way round.
mode_t withoutGroupPrivilege(mode_t mode) {
  constexpr int kBitsOfAClass = 3;
  const mode_t common = mode & mode >> kBitsOfAClass & S_IRWXO;
  return (mode & S_IRWXU) | common << kBitsOfAClass | common;
}

}  // namespace

bool adoptProperties(int made, int model) {
  const FileStatus like = FileStatus::of(model);
  // Only root can give a file away.
  const bool sameOwner = fchown(made, like.st_uid, like.st_gid) == 0;
  // A service with users of its own, as of systemd's PrivateUsers, can neither give others a file
  // nor name them in a list. They keep what the folder gives them.
  const bool sameGroup =
      sameOwner || fchown(made, -1, like.st_gid) == 0 || FileStatus::of(made).st_gid == like.st_gid;
  Attributes wanted = attributesOf(model);
  const auto list = wanted.find(kAccessListAttribute);
  const bool hasList = list != wanted.end();
  const std::string oldList = accessListIn(wanted);
  const auto handOver = [&](const FileStatus& old) {
    if (hasList) list->second = accessListHandedOver(oldList, old, FileStatus::of(made));
    return setAttributes(made, wanted);
  };
  Attributes given = handOver(like);
  // Each owner before is named in the list, which has room for some 500. Once it is full, the last
  // one has to do with the rights that he has as one of a group.
  if (hasList && !sameOwner && accessListIn(given) != accessListIn(wanted) &&
      isTooLong(accessListIn(wanted), made)) {
    FileStatus unnamed = like;
    unnamed.st_uid = FileStatus::of(made).st_uid;
    given = handOver(unnamed);
  }

  mode_t mode = like.st_mode & ACCESSPERMS;
  // With a list, the group's bits are the limit for everyone whom it names, and no right of the
  // group's.
  if (accessListIn(given) != accessListIn(wanted) &&
      !grantsNoMoreThan(oldList, accessListIn(given))) {
    mode &= S_IRWXU;
  } else if (!sameGroup && !hasList) {
    mode = withoutGroupPrivilege(mode);
  }
  fchmod(made, mode);
  return sameOwner && given == wanted &&
         (FileStatus::of(made).st_mode & ACCESSPERMS) == (like.st_mode & ACCESSPERMS);
}

}  // namespace platform
