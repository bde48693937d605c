// The kernel keeps identities for each thread. The C library's setgroups would change them in all
// threads, so that call is made directly.
#include "platform/accounts.h"

#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <memory>
#include <mutex>
#include <sstream>
#include <system_error>

#include "platform/file.h"

namespace platform {
namespace {

// Asking for this id changes nothing, and like every such call answers with the present one.
constexpr uid_t kNoId = -1;

Account presentIdentity() {
  std::vector<gid_t> groups(std::max(getgroups(0, nullptr), 0));
  groups.resize(std::max(getgroups(groups.size(), groups.data()), 0));
  return {static_cast<uid_t>(setfsuid(kNoId)), static_cast<gid_t>(setfsgid(kNoId)), groups};
}

bool assume(const Account& account) {
  // Setting the groups needs a privilege. It is left out when the user stays the same, who then
  // keeps those of the session. setfsuid reports no failure, so both ids are read back.
  const bool isOtherUser = static_cast<uid_t>(setfsuid(account.user)) != account.user;
  setfsgid(account.group);
  const bool hasGroups = !isOtherUser || syscall(SYS_setgroups, account.otherGroups.size(),
                                                 account.otherGroups.data()) == 0;
  return hasGroups && static_cast<uid_t>(setfsuid(kNoId)) == account.user &&
         static_cast<gid_t>(setfsgid(kNoId)) == account.group;
}

// Whether another of the machine's own accounts has the group as its first one. The group's list of
// members lacks such ones.
bool isFirstGroupOfOthers(gid_t group, uid_t user) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen("/etc/passwd", "re"), fclose);
  passwd entry, *found = nullptr;
  std::vector<char> texts(1 << 16);
  while (file && fgetpwent_r(file.get(), &entry, texts.data(), texts.size(), &found) == 0) {
    if (entry.pw_gid == group && entry.pw_uid != user) return true;
  }
  return false;
}

// A walk through the user database has one position for the whole process.
template <typename Entry>
std::vector<std::string> listNames(void (*begin)(), Entry* (*next)(), void (*end)(),
                                   char* Entry::*name) {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  std::vector<std::string> names;
  begin();
  while (const Entry* entry = next()) names.emplace_back(entry->*name);
  end();
  return names;
}

}  // namespace

std::optional<Account> findAccount(const std::string& name) {
  passwd entry, *found = nullptr;
  std::vector<char> texts(1024);
  while (getpwnam_r(name.c_str(), &entry, texts.data(), texts.size(), &found) == ERANGE)
    texts.resize(2 * texts.size());
  if (!found) return std::nullopt;

  Account account{entry.pw_uid, entry.pw_gid, {entry.pw_gid}};
  int count = 1;
  while (getgrouplist(entry.pw_name, entry.pw_gid, account.otherGroups.data(), &count) < 0)
    account.otherGroups.resize(count);
  account.otherGroups.resize(count);
  return account;
}

Account accountOf(uid_t user) {
  return findAccount(accountName(user)).value_or(Account{user, kNoId, {}});
}

std::string accountName(uid_t user) {
  passwd entry, *found = nullptr;
  std::vector<char> texts(1024);
  while (getpwuid_r(user, &entry, texts.data(), texts.size(), &found) == ERANGE)
    texts.resize(2 * texts.size());
  return found ? entry.pw_name : std::to_string(user);
}

bool isInUserNamespace() {
  uint64_t inside = 0, outside = 0, count = UINT32_MAX;
  if (const auto map = tryReadFile("/proc/self/uid_map")) {
    count = 0;
    std::istringstream(*map) >> inside >> outside >> count;
  }
  // Outside any namespace the map is one line that covers all numbers.
  return count != UINT32_MAX;
}

bool standsForUnmappedUsers(uid_t user) {
  uid_t overflow = 65534;
  if (const auto text = tryReadFile("/proc/sys/kernel/overflowuid"))
    std::istringstream(*text) >> overflow;
  return isInUserNamespace() && user == overflow;
}

bool isMemberOfGroup(const Account& account, const std::string& name) {
  group entry, *found = nullptr;
  std::vector<char> texts(1024);
  while (getgrnam_r(name.c_str(), &entry, texts.data(), texts.size(), &found) == ERANGE)
    texts.resize(2 * texts.size());
  return found && std::ranges::count(account.otherGroups, entry.gr_gid) > 0;
}

bool isPrivateGroup(gid_t id, uid_t user) {
  const std::string name = accountName(user);
  const auto account = findAccount(name);
  if (user == 0 || !account || account->group != id) return false;
  group entry, *found = nullptr;
  std::vector<char> texts(1024);
  while (getgrgid_r(id, &entry, texts.data(), texts.size(), &found) == ERANGE)
    texts.resize(2 * texts.size());
  if (!found || name != entry.gr_name) return false;
  char** member = entry.gr_mem;
  while (*member && name == *member) ++member;
  return !*member && !isFirstGroupOfOthers(id, user);
}

std::vector<std::string> listAccounts() {
  return listNames(setpwent, getpwent, endpwent, &passwd::pw_name);
}

std::vector<std::string> listGroups() {
  return listNames(setgrent, getgrent, endgrent, &group::gr_name);
}

std::string hostName() {
  char name[HOST_NAME_MAX + 1] = "";
  return gethostname(name, HOST_NAME_MAX) == 0 ? name : "localhost";
}

Impersonation::Impersonation(const Account& account) : self_(presentIdentity()) {
  if (assume(account)) return;
  assume(self_);
  throw std::system_error(EPERM, std::generic_category(), "acting as another user");
}

Impersonation::~Impersonation() { assume(self_); }

}  // namespace platform
