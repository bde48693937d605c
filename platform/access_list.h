// A file's access control list, as the extended attribute in which Linux keeps it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/accounts.h"
#include "platform/file_status.h"

namespace platform {

inline constexpr char kAccessListAttribute[] = "system.posix_acl_access";

// The list of `old`, for a file that takes its place with another owner or group. Those of `old`
// keep their rights by name, and a new group gets no more than everybody. If ann:lab goes to
// bob:bob,
//
//     user::rw- user:bob:rw- group::r-- mask::rw- other::---    becomes
//     user::rw- user:ann:rw- user:bob:rw- group::--- group:lab:r-- mask::rw- other::---
std::string accessListHandedOver(std::string_view list, const FileStatus& old,
                                 const FileStatus& successor);

// Whether nobody has a right by `list` that he hasn't by the other one, if a file gets the same
// mode with it. False if that can't be told. An empty one can't be compared.
bool grantsNoMoreThan(std::string_view other, std::string_view list);

// Takes all rights from whom the open file's list lets read but not write it. False if it has none.
bool keepReadersOut(int file);

// Who may write an open file beside this process's own account and root: everybody, or else its
// owner, its group and whom the list names. For a group stands an account that is in no other, and
// for everybody one that is in none. Beside the file's group, accounts that the list names may only
// be earlier owners, and don't count.
std::vector<Account> writersOf(int file);

// Whether the account may write the file or folder, or search the folder, by its permissions and
// its list. `right` is W_OK or X_OK, as for access(2).
bool hasRight(const Account& account, const std::string& path, int right);

}  // namespace platform
