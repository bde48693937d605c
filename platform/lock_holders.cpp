// The kernel lists all locks in /proc/locks, a waiting one with an arrow behind its number:
//
//   1: FLOCK  ADVISORY  WRITE 4711 fe:00:10969458 0 EOF
//   1: -> FLOCK  ADVISORY  READ 4712 fe:00:10969458 0 EOF
#include "platform/lock_holders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <sstream>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/mounts.h"
#include "platform/text.h"

namespace platform {
namespace {

struct Lock {
  std::string type;
  bool isExclusive;
  int process;

  bool operator==(const Lock&) const = default;
};

// The device by which the kernel lists a file's locks.
dev_t lockedDeviceOf(int descriptor) {
  for (const uint64_t number = mountNumberOf(descriptor); const Mount& mount : readMounts())
    if (mount.number == number) return mount.device;
  return FileStatus::of(descriptor).st_dev;
}

std::vector<Lock> locksOn(int descriptor) {
  std::vector<Lock> locks;
  const dev_t device = lockedDeviceOf(descriptor);
  char wanted[64];
  std::snprintf(wanted, sizeof wanted, "%02x:%02x:%lu", major(device), minor(device),
                FileStatus::of(descriptor).st_ino);
  // The kernel may leave a row out when others come and go while the list is read.
  constexpr int kReadings = 3;
  for (int reading = 0; reading < kReadings && locks.empty(); ++reading) {
    std::istringstream list(tryReadFile("/proc/locks").value_or(""));
    for (std::string line; std::getline(list, line);) {
      std::istringstream words(line);
      std::string number, type, kind, access, place;
      int process = 0;
      if (words >> number >> type >> kind >> access >> process >> place && place == wanted)
        locks.push_back({type, access == "WRITE", process});
    }
  }
  return locks;
}

std::string fileOf(int process, const char* name) {
  return tryReadFile("/proc/" + std::to_string(process) + "/" + name).value_or("");
}

LockHolder describeHolder(const Lock& lock) {
  LockHolder holder{lock.process, lock.isExclusive, kill(lock.process, 0) != 0 && errno == ESRCH};
  char state = 0;
  std::istringstream status(fileOf(lock.process, "status"));
  for (std::string line; std::getline(status, line);) {
    std::istringstream words(line);
    std::string key;
    words >> key;
    if (key == "State:") words >> state;
    if (key == "Uid:" || key == "Gid:") {
      holder.accounts.resize(2);
      for (Account& account : holder.accounts)
        words >> (key == "Uid:" ? account.user : account.group);
    }
    if (key == "Groups:")
      for (gid_t group; words >> group;)
        for (Account& account : holder.accounts) account.otherGroups.push_back(group);
    // Nobody has asked for its end yet. Its first thread can end before the others.
    int threads;
    if (key == "Threads:" && words >> threads) holder.isDead |= state == 'Z' && threads <= 1;
  }
  holder.isStopped = state == 'T' || state == 't';
  return holder;
}

}  // namespace

// A process that has ended since the list was made has taken its lock with it, as most do.
std::vector<LockHolder> lockHolders(int descriptor) {
  std::vector<LockHolder> holders;
  for (const Lock& lock : locksOn(descriptor)) {
    if (lock.type != "FLOCK") continue;
    const LockHolder holder = describeHolder(lock);
    if (!holder.isDead || std::ranges::count(locksOn(descriptor), lock)) holders.push_back(holder);
  }
  return holders;
}

bool isRecordLocked(int descriptor) {
  return std::ranges::any_of(locksOn(descriptor), [](const Lock& lock) {
    return (lock.type == "OFDLCK" || lock.type == "POSIX") && lock.isExclusive;
  });
}

std::string describe(const LockHolder& holder) {
  std::string text = "process " + std::to_string(holder.process);
  const std::string name(trim(fileOf(holder.process, "comm"), "\n"));
  if (!name.empty()) text += " (" + name + ")";
  return holder.accounts.empty() ? text : text + " of " + accountName(holder.accounts.front().user);
}

}  // namespace platform
