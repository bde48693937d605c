// Whom a folder's lock keeps out, and whom the mark of a change belongs to.
#include "engine/storage/folder_lock.h"

#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <signal.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <chrono>
#include <future>

#include "engine/base/context.h"
#include "engine/base/errors.h"
#include "engine/storage/writers_file.h"
#include "platform/access_list.h"
#include "platform/file_status.h"
#include "platform/lock_holders.h"

namespace engine {
namespace {

// Checks, in a temporary folder of its own for each test, whom a change keeps out and whom it
// doesn't. The locks are real: a test takes them in this process or a forked child, then looks
// from outside, by a second lock, by the rights on the mark's file or by how long another change
// waits. Tests that act as other users switch the effective user and must be root again before
// they end, and they are skipped where that isn't possible.
class FolderLocks : public testing::Test {
 protected:
  platform::TemporaryFolder folder_;
};

// A flock belongs to the open file, which fork shares, so a child that kept the descriptor would
// keep the folder locked after its parent's death.
TEST_F(FolderLocks, TheLockOfAKilledProcessDoesNotLiveOnInItsChild) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t writer = fork();
  if (writer == 0) {
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    if (fork() == 0) {
      const pid_t self = getpid();
      // Sent only once the lock is held and the child exists, so the read below also tells the
      // parent that both are ready.
      std::ignore = write(ends[1], &self, sizeof self);
    }
    pause();
  }
  pid_t child = 0;
  ASSERT_EQ(read(ends[0], &child, sizeof child), ssize_t{sizeof child});
  // Opened separately, so its lock competes with the writer's.
  platform::File folder = platform::File::open(folder_.path());
  EXPECT_FALSE(folder.tryLock(platform::File::Lock::kShared));
  kill(writer, SIGKILL);
  // Once the writer can be waited for, its descriptors are closed, so the next check can't come
  // too early.
  waitpid(writer, nullptr, 0);
  EXPECT_TRUE(folder.tryLock(platform::File::Lock::kShared));
  kill(child, SIGKILL);
  for (const int end : ends) close(end);
}

TEST_F(FolderLocks, AChangeIsMarkedForThoseWhoCannotTellWhoMakesIt) {
  const std::string mark = folder_.pathOf(".change");
  const auto isMarked = [&] {
    // O_PATH needs no right to the file itself.
    return platform::isRecordLocked(platform::File::open(mark, O_PATH).descriptor());
  };
  {
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    EXPECT_TRUE(isMarked());
  }
  EXPECT_FALSE(isMarked());
}

TEST_F(FolderLocks, WhatRootMarksAChangeWithBelongsToTheFoldersOwner) {
  constexpr uid_t kOwner = 4711;
  if (chown(folder_.path().c_str(), kOwner, -1) != 0) GTEST_SKIP() << "Only root can do that.";
  { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); }
  // Without a change of owner this would be 0, as root makes the file.
  EXPECT_EQ(platform::FileStatus::ofEntry(folder_.pathOf(".change")).st_uid, kOwner);
}

// As in a public one on a file server, whose group few are in.
TEST_F(FolderLocks, InAFolderForEverybodyTheMarkIsForEverybody) {
  constexpr uid_t kGuest = 4711;
  constexpr gid_t kOthersGroup = 4712;
  const auto folder = platform::File::open(folder_.path(), O_RDONLY | O_DIRECTORY);
  // The folder is opened and changed as root. The guest then makes the mark without the right to
  // give it to group 4712, so only the rights of others can let everybody in.
  if (fchown(folder.descriptor(), -1, kOthersGroup) != 0 ||
      fchmod(folder.descriptor(), ACCESSPERMS) != 0 || seteuid(kGuest) != 0)
    GTEST_SKIP() << "Only root can do that.";
  const platform::File mark = makeWritersFile(folder, "mark");
  // Possible because only the effective user was changed; the real one is still root.
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_TRUE(platform::FileStatus::of(mark.descriptor()).st_mode & S_IWOTH);
}

TEST_F(FolderLocks, TheMarkIsOnlyForThoseWhoMayWriteTheFolder) {
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kNobody = -1;
  constexpr gid_t kWriters = 4711, kReaders = 4712;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    // The kernel wants the entries in this order. With named groups in the list, the group bits of
    // the folder's mode show the mask, 7, although its own group has only 5.
    posix_acl_xattr_entry entries[6] = {{ACL_USER_OBJ, 7, kNoId}, {ACL_GROUP_OBJ, 5, kNoId},
                                        {ACL_GROUP, 7, kWriters}, {ACL_GROUP, 5, kReaders},
                                        {ACL_MASK, 7, kNoId},     {ACL_OTHER, 0, kNoId}};
  } list;
  const gid_t ofFolder = platform::FileStatus::of(folder_.path()).st_gid;
  const std::string mark = folder_.pathOf(".change");
  // The access list stays for the second round, which adds a default list. New files inherit that
  // one, and with it an entry for the readers.
  for (const char* kind : {platform::kAccessListAttribute, "system.posix_acl_default"}) {
    if (setxattr(folder_.path().c_str(), kind, &list, sizeof list, 0) != 0)
      GTEST_SKIP() << "This file system has no access control lists.";
    // Otherwise the second round would look at the mark of the first, made before there was a
    // default list.
    unlink(mark.c_str());
    { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); }
    // Both groups have 5 on the folder, so they can't write there, and a right to read the mark
    // would be enough for a shared lock on it.
    for (const gid_t group : {ofFolder, kReaders})
      EXPECT_FALSE(platform::hasRight({kNobody, group, {}}, mark, R_OK)) << kind << group;
  }
  EXPECT_TRUE(platform::hasRight({kNobody, kWriters, {}}, mark, W_OK));
}

// As after chmod -R a+r.
TEST_F(FolderLocks, WhoeverMayOnlyReadTheMarkKeepsNobodyOutByLockingIt) {
  const platform::File reader = platform::File::open(folder_.write(".change", ""), O_RDONLY);
  // Zeros mean the whole file, and a process number of 0, which F_OFD_SETLK demands.
  struct flock lock {};
  lock.l_type = F_RDLCK;
  // A lock of the open file, not of the process: one of the process wouldn't conflict with others
  // of its own.
  ASSERT_EQ(fcntl(reader.descriptor(), F_OFD_SETLK, &lock), 0);
  // Being kept out would show as an exception, since a wait without a statement ends with a
  // failure.
  EXPECT_NO_THROW(FolderLock(folder_.path(), FolderLock::kChange, nullptr));
}

// As by a machine that the folder is served to, whom the folder's own lock doesn't keep out.
TEST_F(FolderLocks, AMarkThatIsInUseIsRespectedByWhoeverCannotOpenIt) {
  constexpr uid_t kGuest = 4711;
  const auto folder = platform::File::open(folder_.path(), O_RDONLY | O_DIRECTORY);
  ChangeMark ofAnother(folder, false), ofGuest(folder, false);
  ASSERT_TRUE(ofAnother.tryTake());
  // Comes after the mark was made, so the guest may write in the folder but gains no right to the
  // existing file.
  if (fchmod(folder.descriptor(), ACCESSPERMS) != 0 || seteuid(kGuest) != 0)
    GTEST_SKIP() << "Only root can do that.";
  const bool isTakenTwice = ofGuest.tryTake();
  ofAnother.leave();
  const bool isTakenLater = ofGuest.tryTake();
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_FALSE(isTakenTwice);
  EXPECT_TRUE(isTakenLater);
}

TEST_F(FolderLocks, AChangeIsWaitedForThoughItsMakerLooksLikeAStranger) {
  const auto change = [&] { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); };
  const pid_t maker = fork();
  if (maker == 0) {
    // As a program that has its rights from its file. Who calls it could not write here.
    constexpr uid_t kCaller = 4711;
    // Only the real user becomes 4711; the effective one stays root, so the lock can still be
    // taken.
    if (setresuid(kCaller, 0, 0) != 0) _exit(EXIT_FAILURE);
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    // Stops with the lock held, which the parent notices through WUNTRACED.
    raise(SIGSTOP);
    _exit(EXIT_SUCCESS);
  }
  int status;
  waitpid(maker, &status, WUNTRACED);
  if (!WIFSTOPPED(status)) GTEST_SKIP() << "Only root can act as other users.";
  auto next = std::async(std::launch::async, change);
  constexpr std::chrono::milliseconds kLongerThanADetour(600);
  // If the maker were passed by as a stranger, the change would be done by now.
  EXPECT_EQ(next.wait_for(kLongerThanADetour), std::future_status::timeout);
  // The maker then ends by _exit, without destructors, and its lock goes with the process.
  kill(maker, SIGCONT);
  waitpid(maker, &status, 0);
  next.get();
}

TEST_F(FolderLocks, WhoeverCannotOpenTheFolderLearnsWhy) {
  const Settings settings;
  DamTls context(settings);
  const ContextScope scope(context);
  // The reason must be kept right after the folder fails to open, before another call changes
  // errno.
  EXPECT_THROW(FolderLock(folder_.pathOf("none"), FolderLock::kChange, nullptr), Failure);
  EXPECT_NE(context.ownErrors[0].text.find(platform::systemErrorText(ENOENT)), std::string::npos);
}

}  // namespace
}  // namespace engine
