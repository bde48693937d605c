// The attribute is a version and then entries, which must be sorted by their kind and their id.
#include "platform/access_list.h"

#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>

#include <cstdint>
#include <map>

#include "platform/bytes.h"

namespace platform {

std::string accessListHandedOver(std::string_view list, const FileStatus& old,
                                 const FileStatus& successor) {
  using Entry = posix_acl_xattr_entry;
  constexpr std::uint32_t kNoId = ACL_UNDEFINED_ID;
  std::string result(list.substr(0, sizeof(posix_acl_xattr_header)));
  std::map<std::pair<std::uint16_t, std::uint32_t>, std::uint16_t> rights;
  for (std::size_t at = result.size(); at + sizeof(Entry) <= list.size(); at += sizeof(Entry)) {
    const auto entry = loadUnaligned<Entry>(&list[at]);
    rights[{entry.e_tag, entry.e_id}] = entry.e_perm;
  }

  if (successor.st_uid != old.st_uid)
    rights[{ACL_USER, old.st_uid}] = rights[{ACL_USER_OBJ, kNoId}];
  if (successor.st_gid != old.st_gid) {
    rights[{ACL_GROUP, old.st_gid}] |= rights[{ACL_GROUP_OBJ, kNoId}];
    rights[{ACL_GROUP_OBJ, kNoId}] &= rights[{ACL_OTHER, kNoId}];
  }

  for (const auto& [holder, granted] : rights) {
    const Entry entry{.e_tag = holder.first, .e_perm = granted, .e_id = holder.second};
    result.append(reinterpret_cast<const char*>(&entry), sizeof entry);
  }
  return result;
}

}  // namespace platform
