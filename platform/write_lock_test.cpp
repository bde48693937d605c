// Two systems on which files could once not be written: one that refuses to open another user's old
// file with O_CREAT, as Linux does in a folder like /tmp, and one that knows no locks of open
// files.
#include "platform/write_lock.h"

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstddef>

#include "platform/paths.h"
#include "tests/support/own_process.h"

namespace platform {
namespace {

// From now on, the system refuses this process every such call whose argument `place` has these
// bits, or, if `isWhole`, is no other.
void refuse(unsigned call, size_t place, unsigned bits, bool isWhole, unsigned error) {
  const auto load = [](size_t offset) {
    return sock_filter BPF_STMT(BPF_LD | BPF_W | BPF_ABS, static_cast<unsigned>(offset));
  };
  const unsigned short test = BPF_JMP | BPF_K | (isWhole ? BPF_JEQ : BPF_JSET);
  sock_filter filter[] = {load(offsetof(seccomp_data, nr)),
                          BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 3),
                          load(offsetof(seccomp_data, args) + place * sizeof(__u64)),
                          BPF_JUMP(test, bits, 0, 1),
                          BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error),
                          BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog program{std::size(filter), filter};
  ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

TEST(WriteLock, OpensAnOldFileAsOne) {
  const TemporaryFolder folder;
  const std::string old = folder.write("old", "cases");
  support::inOwnProcess([&] {
    refuse(SYS_openat, 2, O_CREAT, false, EACCES);
    EXPECT_TRUE(WriteLock().take(old, true));
    EXPECT_FALSE(WriteLock().take(folder.pathOf("new"), true));
  });
}

TEST(WriteLock, KeepsWritersApartWhereOpenFilesHaveNoLocks) {
  const TemporaryFolder folder;
  support::inOwnProcess([&] {
    refuse(SYS_fcntl, 1, F_OFD_SETLK, true, EINVAL);
    const std::string path = folder.pathOf("new");
    WriteLock first, second;
    EXPECT_TRUE(first.take(path, true) && first.keepReadersOut() && first.isHeld());
    EXPECT_FALSE(second.take(path, true));
    EXPECT_EQ(errno, EWOULDBLOCK);
    first.release();
    EXPECT_TRUE(second.take(path, true));
  });
}

}  // namespace
}  // namespace platform
