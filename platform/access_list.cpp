// The attribute is a version and then entries, which must be sorted by their kind and their id.
#include "platform/access_list.h"

#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <vector>

#include "platform/bytes.h"
#include "platform/file_system.h"
#include "platform/trusted_file.h"

namespace platform {

namespace {

using Entry = posix_acl_xattr_entry;

std::vector<Entry> entriesIn(std::string_view list) {
  std::vector<Entry> entries;
  for (std::size_t at = sizeof(posix_acl_xattr_header); at + sizeof(Entry) <= list.size();
       at += sizeof(Entry))
    entries.push_back(loadUnaligned<Entry>(&list[at]));
  return entries;
}

void append(std::string& list, const Entry& entry) {
  list.append(reinterpret_cast<const char*>(&entry), sizeof entry);
}

}  // namespace

std::string accessListHandedOver(std::string_view list, const FileStatus& old,
                                 const FileStatus& successor) {
  constexpr std::uint32_t kNoId = ACL_UNDEFINED_ID;
  std::string result(list.substr(0, sizeof(posix_acl_xattr_header)));
  std::map<std::pair<std::uint16_t, std::uint32_t>, std::uint16_t> rights;
  for (const Entry& entry : entriesIn(list)) rights[{entry.e_tag, entry.e_id}] = entry.e_perm;

  if (successor.st_uid != old.st_uid)
    rights[{ACL_USER, old.st_uid}] = rights[{ACL_USER_OBJ, kNoId}];
  if (successor.st_gid != old.st_gid) {
    // The members of a group may be in any of the others, too, and be kept out by that.
    const auto ofAll = [&] {
      std::uint16_t least = rights[{ACL_OTHER, kNoId}];
      for (const auto& [holder, granted] : rights)
        if (holder.first == ACL_GROUP) least &= granted;
      return least;
    };
    // One that may read and write no more and no less than they and everybody needn't take up room.
    const std::uint16_t ofGroup = rights[{ACL_GROUP_OBJ, kNoId}];
    const int differing = (ofGroup ^ rights[{ACL_OTHER, kNoId}]) | (ofGroup ^ ofAll()) |
                          (ofGroup & ~rights[{ACL_MASK, kNoId}]);
    if (differing & (ACL_READ | ACL_WRITE)) rights[{ACL_GROUP, old.st_gid}] |= ofGroup;
    rights[{ACL_GROUP_OBJ, kNoId}] = ofAll();
  }

  for (const auto& [holder, granted] : rights)
    append(result, {.e_tag = holder.first, .e_perm = granted, .e_id = holder.second});
  return result;
}

bool grantsNoMoreThan(std::string_view other, std::string_view list) {
  if (list.empty() || other.empty()) return false;
  const auto isNamed = [](const Entry& entry) {
    return entry.e_tag == ACL_USER || entry.e_tag == ACL_GROUP || entry.e_tag == ACL_GROUP_OBJ;
  };
  const std::vector<Entry> most = entriesIn(other), given = entriesIn(list);
  int limit = ACL_READ | ACL_WRITE;  // folders also grant the right to search them
  int ofAnybody = 0;
  for (const Entry& entry : most) {
    if (entry.e_tag == ACL_MASK) limit &= entry.e_perm;
    if (entry.e_tag == ACL_OTHER) ofAnybody = entry.e_perm & (ACL_READ | ACL_WRITE);
  }
  for (const Entry& entry : given)
    if (isNamed(entry)) ofAnybody |= entry.e_perm & limit;

  // Several may have the same id, which stands for all that have none here, so the order has to do.
  auto next = std::ranges::find_if(given, isNamed);
  for (const Entry& his : most) {
    if (!isNamed(his)) continue;
    if (next != given.end() && next->e_tag == his.e_tag && next->e_id == his.e_id &&
        next->e_perm == his.e_perm) {
      next = std::find_if(next + 1, given.end(), isNamed);
    } else if (ofAnybody & ~his.e_perm) {
      return false;  // he may have been named to be kept out
    }
  }
  return next == given.end();
}

bool keepReadersOut(int file) {
  std::string list(XATTR_SIZE_MAX, '\0');
  const ssize_t size = fgetxattr(file, kAccessListAttribute, list.data(), list.size());
  if (size <= 0) return false;
  list.resize(size);
  std::string writers = list.substr(0, sizeof(posix_acl_xattr_header));
  for (Entry entry : entriesIn(list)) {
    if (!(entry.e_perm & ACL_WRITE)) entry.e_perm = 0;
    append(writers, entry);
  }
  return fsetxattr(file, kAccessListAttribute, writers.data(), writers.size(), 0) == 0;
}

std::vector<Account> writersOf(int file) {
  constexpr uid_t kNobody = -1;
  FileStatus status = FileStatus::of(file);
  status.st_uid = guarantorOf(file);
  if (status.st_mode & S_IWOTH) return {{kNobody, kNobody, {}}};
  std::string list(XATTR_SIZE_MAX, '\0');
  list.resize(
      std::max<ssize_t>(fgetxattr(file, kAccessListAttribute, list.data(), list.size()), 0));
  std::vector<Entry> entries = entriesIn(list);
  if (entries.empty()) entries.push_back({.e_tag = ACL_GROUP_OBJ, .e_perm = ACL_WRITE, .e_id = 0});
  std::erase_if(entries, [&](const Entry& entry) {
    return !(status.st_mode & S_IWGRP && entry.e_perm & ACL_WRITE);
  });

  // The owner can name anybody in the list, also whom he wants to mislead. So it replaces nobody.
  const auto ofGroup = [](gid_t group) { return Account{kNobody, group, {group}}; };
  const bool isOfGroup = std::ranges::count(entries, ACL_GROUP_OBJ, &Entry::e_tag) > 0 &&
                         !isPrivateGroup(status.st_gid, status.st_uid);
  std::vector<Account> writers;
  if (!isTrusted(status.st_uid)) writers.push_back(accountOf(status.st_uid));
  if (isOfGroup) writers.push_back(ofGroup(status.st_gid));
  for (const Entry& entry : entries) {
    if (entry.e_tag == ACL_GROUP) writers.push_back(ofGroup(entry.e_id));
    if (entry.e_tag == ACL_USER && !isOfGroup) writers.push_back(accountOf(entry.e_id));
  }
  return writers;
}

bool hasRight(const Account& account, const std::string& path, int right) {
  const FileStatus file = FileStatus::of(path);
  if (!file) return false;
  // An owner can give himself the right.
  if (account.user == 0 || account.user == file.st_uid) return true;
  if (account.user == guarantorOf(File::tryOpen(path, O_PATH).descriptor())) return true;
  constexpr uid_t kUnknown = ACL_UNDEFINED_ID;
  static_assert(W_OK == ACL_WRITE && X_OK == ACL_EXECUTE);
  const mode_t ofOthers = right, ofGroup = ofOthers << 3;
  const auto isMember = [&](gid_t group) {
    return group == account.group || std::ranges::count(account.otherGroups, group) > 0;
  };

  std::string list(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(path.c_str(), kAccessListAttribute, list.data(), list.size());
  list.resize(std::max<ssize_t>(size, 0));
  bool isNamed = isMember(file.st_gid), isGranted = size < 0 && isNamed;
  for (const Entry& entry : entriesIn(list)) {
    // All whom a sandbox doesn't know have this id in it, and callers give it to one who is none of
    // them.
    if (entry.e_tag & (ACL_USER | ACL_GROUP) && entry.e_id == kUnknown) continue;
    const bool grants = entry.e_perm & right;
    if (entry.e_tag == ACL_USER && entry.e_id == account.user)
      return grants && file.st_mode & ofGroup;
    if (entry.e_tag == ACL_GROUP_OBJ ? isMember(file.st_gid)
                                     : entry.e_tag == ACL_GROUP && isMember(entry.e_id)) {
      isNamed = true;
      isGranted |= grants;
    }
  }
  return isNamed ? isGranted && file.st_mode & ofGroup : file.st_mode & ofOthers;
}

}  // namespace platform
