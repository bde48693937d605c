#include "platform/lock_holders.h"

#include <gtest/gtest.h>
#include <sched.h>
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

// Or a service under systemd's PrivateUsers would take whoever changes a folder for a stranger.
TEST(LockHolders, AUserWhoHasNoNumberHereIsntTakenForAnother) {
  const TemporaryFolder folder;
  File file = File::open(folder.path());
  file.lock(File::Lock::kExclusive);
  enum { kUnknown, kTold, kNoNamespaces };
  const pid_t child = fork();
  if (child == 0) {
    if (unshare(CLONE_NEWUSER) != 0) _exit(kNoNamespaces);
    for (const LockHolder& each : lockHolders(file.descriptor()))
      if (!each.accounts.empty()) _exit(kTold);
    _exit(kUnknown);
  }
  int status = 0;
  waitpid(child, &status, 0);
  if (WEXITSTATUS(status) == kNoNamespaces) GTEST_SKIP() << "There are no user namespaces here.";
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace platform
