// The kernel lists all locks in /proc/locks, a waiting one with an arrow behind its number:
//
//   1: FLOCK  ADVISORY  WRITE 4711 fe:00:10969458 0 EOF
//   1: -> FLOCK  ADVISORY  READ 4712 fe:00:10969458 0 EOF
#include "platform/lock_holders.h"

#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <sstream>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/text.h"

namespace platform {
namespace {

std::string fileOf(int process, const char* name) {
  return tryReadFile("/proc/" + std::to_string(process) + "/" + name).value_or("");
}

// Of the effective user.
std::optional<Account> accountOf(int process) {
  std::optional<Account> account;
  std::istringstream status(fileOf(process, "status"));
  for (std::string line; std::getline(status, line);) {
    std::istringstream words(line);
    std::string key;
    unsigned real = 0, effective = 0;
    words >> key;
    if (key == "Uid:" && words >> real >> effective) account = {effective, 0, {}};
    if (!account) continue;
    if (key == "Gid:" && words >> real >> effective) account->group = effective;
    if (key == "Groups:")
      for (gid_t group; words >> group;) account->otherGroups.push_back(group);
  }
  return account;
}

}  // namespace

std::vector<LockHolder> lockHolders(int descriptor) {
  std::vector<LockHolder> holders;
  const FileStatus file = FileStatus::of(descriptor);
  char place[64];
  std::snprintf(place, sizeof place, "%02x:%02x:%lu", major(file.st_dev), minor(file.st_dev),
                file.st_ino);
  std::istringstream locks(tryReadFile("/proc/locks").value_or(""));
  for (std::string line; std::getline(locks, line);) {
    std::istringstream words(line);
    std::string number, type, kind, access, where;
    int process = 0;
    if (!(words >> number >> type >> kind >> access >> process >> where) || type != "FLOCK" ||
        where != place)
      continue;
    holders.push_back(
        {process, access == "WRITE", kill(process, 0) != 0 && errno == ESRCH, accountOf(process)});
  }
  return holders;
}

std::string describe(const LockHolder& holder) {
  std::string text = "process " + std::to_string(holder.process);
  const std::string name(trim(fileOf(holder.process, "comm"), "\n"));
  if (!name.empty()) text += " (" + name + ")";
  return holder.account ? text + " of " + accountName(holder.account->user) : text;
}

}  // namespace platform
