#include "platform/lock_holders.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/file.h"

namespace platform {
namespace {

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

}  // namespace
}  // namespace platform
