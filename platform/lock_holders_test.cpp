#include "platform/lock_holders.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/file.h"

namespace platform {
namespace {

// An overlay of two disks at "all" in the folder, seen by this process alone. A file there has
// another device's number than its locks, as on btrfs. False if there can be none here.
bool mountOverlay(const TemporaryFolder& folder) {
  const std::string disk = folder.pathOf("disk"), upper = disk + "/upper", work = disk + "/work";
  const std::string options =
      "lowerdir=" + folder.pathOf("lower") + ",upperdir=" + upper + ",workdir=" + work;
  return unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         mount("tmpfs", disk.c_str(), "tmpfs", 0, nullptr) == 0 &&
         mkdir(upper.c_str(), 0700) + mkdir(work.c_str(), 0700) == 0 &&
         mount("overlay", folder.pathOf("all").c_str(), "overlay", 0, options.c_str()) == 0;
}

// A hundred rounds ask about a few of the processes just as they end.
TEST(LockHolders, AProcessThatEndsLeavesNoLockBehind) {
  const TemporaryFolder folder;
  const File file = File::open(folder.path());
  for (int round = 0; round < 100; ++round) {
    const pid_t holder = fork();
    if (holder == 0) {
      File::open(folder.path()).lock(File::Lock::kShared);
      _exit(0);
    }
    while (waitpid(holder, nullptr, WNOHANG) == 0) {
      for (const LockHolder& each : lockHolders(file.descriptor())) EXPECT_FALSE(each.isDead);
    }
  }
}

TEST(LockHolders, AreFoundWhereAFileNamesAnotherDeviceThanItsLocks) {
  const TemporaryFolder folder;
  for (const char* name : {"lower", "disk", "all"})
    ASSERT_EQ(mkdir(folder.pathOf(name).c_str(), 0700), 0);
  folder.write("lower/file", "");
  enum { kFound, kMissed, kNoOverlay };
  const pid_t child = fork();
  if (child == 0) {
    if (!mountOverlay(folder)) _exit(kNoOverlay);
    File file = File::tryOpen(folder.pathOf("all/file"));
    // The system's list can lack a row while others lock and unlock.
    bool isFound = false;
    for (int look = 0; look < 100 && file.tryLock(File::Lock::kShared) && !isFound; ++look)
      isFound = !lockHolders(file.descriptor()).empty();
    _exit(isFound ? kFound : kMissed);
  }
  int status = 0;
  waitpid(child, &status, 0);
  if (WEXITSTATUS(status) == kNoOverlay) GTEST_SKIP() << "This machine allows no overlays.";
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace platform
