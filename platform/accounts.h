// The machine's accounts as the system's user database knows them, and a thread that uses files
// with the rights of one. Passwords are the business of passwords.h.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace platform {

struct Account {
  uid_t user;
  gid_t group;
  std::vector<gid_t> otherGroups;

  bool operator==(const Account&) const = default;
};

std::optional<Account> findAccount(const std::string& name);
// One that the user database doesn't know has no groups.
Account accountOf(uid_t user);
// The account's name, or its number where it has none.
std::string accountName(uid_t user);
// As of a sandbox, whose root may be anybody outside.
bool isInUserNamespace();
// There all users that it doesn't map show under one number.
bool standsForUnmappedUsers(uid_t user);
bool isMemberOfGroup(const Account& account, const std::string& group);
// Whether the group is an ordinary user's own, of the same name and without other members. Many
// systems make one for each account, and then let it write all that the user makes.
bool isPrivateGroup(gid_t group, uid_t user);
// The names of all accounts, and of all groups.
std::vector<std::string> listAccounts();
std::vector<std::string> listGroups();
std::string hostName();

// While it lives, the thread that made it opens and creates files as the account. Other threads are
// not touched, and it must end on the same thread. Throws std::system_error, with nothing changed,
// when the process hasn't the right.
class Impersonation {
 public:
  explicit Impersonation(const Account& account);
  Impersonation(const Impersonation&) = delete;
  ~Impersonation();

 private:
  Account self_;
};

}  // namespace platform
