// Files, paths, libraries and INI texts.
#include "platform/file.h"

#include <gmock/gmock.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <functional>
#include <thread>

#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/kept_file.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/trusted_file.h"
#include "tests/support/own_process.h"

namespace platform {
namespace {

using testing::ElementsAre;

// Linux's /dev/full refuses each write with ENOSPC, so this sees a full disk without filling one.
TEST(File, FailuresCarryTheErrorNumberAndTheName) {
  try {
    File::open("/dev/full", O_WRONLY).write("x");
    FAIL();
  } catch (const std::system_error& error) {
    EXPECT_EQ(error.code().value(), ENOSPC);
    EXPECT_THAT(error.what(), testing::HasSubstr("/dev/full"));
  }
  // A folder can be opened for reading, and only the read itself fails, with EISDIR. That has to
  // come out as no content, not as an empty file.
  EXPECT_FALSE(tryReadFile("/"));
}

TEST(File, ATemporaryFileHasNoNameAndLongOffsets) {
  const TemporaryFolder folder;
  const File file = File::temporary(folder.path());
  // More than 32 bits can hold: an offset cut to them would be 705,032,704. The file is sparse, so
  // it takes hardly any room.
  constexpr uint64_t kFar = 5'000'000'000;
  file.writeAt(kFar, "abc", 3);
  char bytes[4] = {};
  // The file ends at kFar + 3, so of the four bytes asked for from kFar + 1 only two are there.
  // The rest of the array stays zero and ends the string for the next line.
  EXPECT_EQ(file.readAt(kFar + 1, bytes, sizeof bytes), 2u);
  EXPECT_STREQ(bytes, "bc");
  // Four bytes from where three are left: readAt would return 3, but this one must throw.
  EXPECT_THROW(file.readExactlyAt(kFar, bytes, 4), std::system_error);
  // Listed while the file is still open, so it has no name even during its use.
  EXPECT_THAT(listFolder(folder.path()), ElementsAre());
}

TEST(File, ReplacingKeepsPermissionsAndLeavesNoDraft) {
  const TemporaryFolder folder;
  const std::string path = folder.write("secret", "old"), content(100'000, 'n');
  // Not what a new file would get under the usual umask of 022, which is 0644. So the mode that is
  // found below must have come from the old file.
  chmod(path.c_str(), 0640);
  replaceFile(path, content);
  struct stat status;
  stat(path.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  EXPECT_EQ(readFile(path), content);
  // Whatever was written beside the file on the way must have taken its name or be gone.
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("secret"));
}

TEST(File, AWriteProtectedFileIsNotReplacedByItsOwner) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kOwner = 4711, kColleague = 4712;
  const TemporaryFolder folder;
  // Both users may make and rename files here. As far as the system is concerned either could
  // replace the file, so the refusal below can only come from replaceFile.
  chmod(folder.path().c_str(), 0777);
  const std::string path = folder.write("results", "old");
  // Each call gives 0 or -1, so the sum is 0 only if both succeed. Other tests here add up results
  // in the same way.
  ASSERT_EQ(chown(path.c_str(), kOwner, kOwner) + chmod(path.c_str(), 0444), 0);
  // Changes the effective user alone. The real one stays root, which lets the process come back;
  // it has to do so before it can become the colleague.
  ASSERT_EQ(seteuid(kOwner), 0);
  EXPECT_THROW(replaceFile(path, "new"), std::system_error);
  EXPECT_EQ(readFile(path), "old");
  // In a folder of a team, most of a colleague's files are such.
  ASSERT_TRUE(seteuid(0) == 0 && seteuid(kColleague) == 0);
  // Mode 0444 keeps the colleague from writing, too, but he isn't the owner, so the missing write
  // bit isn't taken for the owner's wish to keep the file as it is.
  EXPECT_NO_THROW(replaceFile(path, "new"));
  ASSERT_EQ(seteuid(0), 0);
}

// Were the list lost, the group's bits, which limit the rights of all whom it names, would become
// rights of the group.
TEST(File, ReplacingKeepsTheAccessListAndDropsTheRightToRunAsItsOwner) {
  const TemporaryFolder folder;
  const std::string path = folder.write("secret", "old"), copy = folder.pathOf("copy");
  // The list as raw bytes. An error's -1 becomes 0 and so an empty string, by which a lost list
  // differs from the old one. 200 bytes hold the header of 4 and up to 24 entries of 8.
  const auto listOf = [](const std::string& file) {
    char list[200];
    const ssize_t size = getxattr(file.c_str(), kAccessListAttribute, list, sizeof list);
    return std::string(list, std::max<ssize_t>(size, 0));
  };
  chmod(path.c_str(), S_ISUID | 0600);
  if (!support::nameReader(path)) GTEST_SKIP() << "This file system has no access control lists.";
  const std::string list = listOf(path);
  replaceFile(path, "new");
  // The copy doesn't exist yet and takes its properties from the third argument. So the loop
  // checks both a file that is its own model and one that has another.
  replaceFile(copy, "new", path);
  for (const std::string& each : {path, copy}) {
    EXPECT_EQ(listOf(each), list);
    // ALLPERMS takes in the set-user-ID bit, which must be gone, though the list is kept. The 4 in
    // the middle is the list's mask, which the system shows in place of the group's bits.
    EXPECT_EQ(FileStatus::of(each).st_mode & ALLPERMS, 0640u);
  }
}

// Sets one list after another on the same file and compares the writers found with those expected.
// The order counts, too, as vectors are compared.
TEST(AccessList, TheWritersOfAFileAreItsOwnerItsGroupAndWhomTheListNames) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kOwner = 4711, kColleague = 4712, kTeam = 4713,
                     kOthers = 4714;
  constexpr uint16_t kRead = ACL_READ, kBoth = ACL_READ | ACL_WRITE;
  const Account owner{kOwner, kNoId, {}}, named{kColleague, kNoId, {}}, team{kNoId, kTeam, {kTeam}},
      others{kNoId, kOthers, {kOthers}};
  const struct {
    // The limit is the list's mask: whom the list names, and the groups, have only those rights
    // that are in it as well. In the second case the colleague has read and write, the limit is
    // read, and so he drops out and the owner is left.
    uint16_t colleague, ofTeam, ofOthers, limit, everybody;
    // If everybody may write, as in the last case, a single account stands for all, one with
    // neither a user nor a group.
    std::vector<Account> writers;
  } cases[] = {
      {kBoth, kRead, kRead, kBoth, kRead, {owner, named}},
      {kBoth, kRead, kRead, kRead, kRead, {owner}},
      {kRead, kRead, kRead, kBoth, kRead, {owner}},
      {kBoth, kRead, kBoth, kBoth, kRead, {owner, named, others}},
      {kBoth, kBoth, kBoth, kBoth, kRead, {owner, team, others}},
      {kRead, kBoth, kBoth, kBoth, kBoth, {{kNoId, kNoId, {}}}},
  };
  const TemporaryFolder folder;
  const std::string path = folder.write("file", "");
  const File file = File::open(path);
  ASSERT_EQ(chown(path.c_str(), kOwner, kTeam) + chmod(path.c_str(), 0664), 0);
  // Without a list the mode alone decides: 0664 lets the owner and the group write, and all others
  // only read.
  EXPECT_EQ(writersOf(file.descriptor()), (std::vector{owner, team}));
  for (const auto& [colleague, ofTeam, ofOthers, limit, everybody, writers] : cases) {
    // Laid out as the attribute is: a version of 4 bytes, then entries of 8 each, here 52 bytes in
    // all. The system refuses a list whose entries are out of order: owner, named users, group,
    // named groups, mask, others.
    const struct {
      uint32_t version = POSIX_ACL_XATTR_VERSION;
      posix_acl_xattr_entry entries[6];
    } list = {.entries = {{ACL_USER_OBJ, kBoth, kNoId},
                          {ACL_USER, colleague, kColleague},
                          {ACL_GROUP_OBJ, ofTeam, kNoId},
                          {ACL_GROUP, ofOthers, kOthers},
                          {ACL_MASK, limit, kNoId},
                          {ACL_OTHER, everybody, kNoId}}};
    // This also sets the file's mode from the list, so no chmod is needed between the cases.
    if (setxattr(path.c_str(), kAccessListAttribute, &list, sizeof list, 0) != 0)
      GTEST_SKIP() << "This file system has no access control lists.";
    // The descriptor was opened before any list was set, so the answer has to come from the file
    // as it is now.
    EXPECT_EQ(writersOf(file.descriptor()), writers);
  }
}

// It names all who have owned the file before. The new owner's files may have another group.
TEST(File, ReplacingKeepsNobodyOutOnceTheAccessListIsFull) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kOwner = 4711, kColleague = 4712, kTeam = 4713;
  constexpr uint16_t kBoth = ACL_READ | ACL_WRITE;
  // The three cases differ in whether the file's group is the colleague's, too, and in what that
  // group and all others may do. In each, the entry for kTeam gives him reading and writing.
  const struct {
    uint32_t ownersGroup;
    uint16_t ofGroup, ofAll;
  } cases[] = {{kTeam, kBoth, 0}, {kOwner, 0, 0}, {kOwner, ACL_READ, ACL_READ}};
  for (const auto& [ownersGroup, ofGroup, ofAll] : cases) {
    const TemporaryFolder folder;
    const std::string path = folder.write("table", "old");
    std::string list;
    const auto add = [&](const auto& part) {
      list.append(reinterpret_cast<const char*>(&part), sizeof part);
    };
    // With 600 names the list has 605 entries and takes 4 + 605 * 8 = 4844 bytes, more than a
    // block of 4096. The loop drops one name at a time until the file system accepts the list,
    // which is then as full as it can be.
    uint32_t names = 600;  // more than ext4 has room for
    do {
      list.clear();
      add(posix_acl_xattr_header{POSIX_ACL_XATTR_VERSION});
      add(posix_acl_xattr_entry{ACL_USER_OBJ, kBoth, kNoId});
      // The numbers begin at 10,000 so that neither the owner nor the colleague is among them. The
      // colleague gets his rights by his group alone.
      for (uint32_t i = 0; i < names; ++i) add(posix_acl_xattr_entry{ACL_USER, kBoth, 10'000 + i});
      add(posix_acl_xattr_entry{ACL_GROUP_OBJ, ofGroup, kNoId});
      add(posix_acl_xattr_entry{ACL_GROUP, kBoth, kTeam});
      add(posix_acl_xattr_entry{ACL_MASK, kBoth, kNoId});
      add(posix_acl_xattr_entry{ACL_OTHER, ofAll, kNoId});
    } while (setxattr(path.c_str(), kAccessListAttribute, list.data(), list.size(), 0) != 0 &&
             --names > 0);
    // Zero means that even the shortest list was refused, so the cause wasn't its length.
    if (names == 0) GTEST_SKIP() << "This file system has no access control lists.";
    // The folder is opened to all because the colleague has to put a new file into it.
    ASSERT_EQ(chown(path.c_str(), kOwner, ownersGroup) + chmod(folder.path().c_str(), 0777), 0);
    {
      // Only root can give a file away, so the new one will be the colleague's and the old owner
      // would need an entry of his own, for which there is no room. This is the case for which
      // adoptProperties hands the list over a second time, as if the old owner were the new one.
      const Impersonation colleague(
          {kColleague, ownersGroup == kTeam ? kTeam : kColleague, {kTeam}});
      replaceFile(path, "new");
    }
    const FileStatus status = FileStatus::of(path);
    EXPECT_EQ(status.st_uid, kColleague);
    // 0660 is the mask in place of the group's bits, and ofAll adds the rights of all others:
    // 0660, 0660 and 0664 in the three cases. A mode of 0600 would mean that the list had been
    // given up and the team shut out.
    EXPECT_EQ(status.st_mode & ACCESSPERMS, 0660u | ofAll) << "of group " << ownersGroup;
  }
}

// As in a service under systemd's PrivateUsers. Whether the action gives true; it can't where there
// are no user namespaces.
template <class Action>
bool succeedsWhereOthersHaveNoNumber(Action action) {
  // A process can't go back to the user namespace that it has left, so a child enters the new one,
  // and the tests after this keep their accounts.
  const pid_t child = fork();
  if (child == 0) try {
      // The child leaves by _exit, which neither runs the exit handlers nor flushes output that
      // was buffered before the fork and that the parent will print itself.
      _exit(support::forgetOtherAccounts() && action() ? 0 : 1);
    } catch (...) {
      // An exception that got past this would take the child back into the test, and two processes
      // would then run all that follows.
      _exit(1);
    }
  int status = 0;
  waitpid(child, &status, 0);
  // A child that a signal has killed leaves a status other than 0, too, and so counts as failed.
  return status == 0;
}

// Returns the new file's permissions; -1 if it fails.
int replaceWhereOthersHaveNoNumber(const std::string& path) {
  // The comma makes true of a call that returns. One that throws ends the child with 1.
  const auto replace = [&] { return replaceFile(path, "new"), true; };
  // Asked by the parent, after the child has ended and outside its namespace.
  return succeedsWhereOthersHaveNoNumber(replace) ? int(FileStatus::of(path).st_mode & ACCESSPERMS)
                                                  : -1;
}

// The list gives reading and writing to a user and a group, and nothing to all others. Within the
// child neither of the two has a number.
TEST(AccessList, WhomItNamesWithoutANumberHereIsNotEverybody) {
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kColleague = 4711;
  constexpr uint16_t kBoth = ACL_READ | ACL_WRITE;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    posix_acl_xattr_entry entries[6] = {
        {ACL_USER_OBJ, kBoth, kNoId},  {ACL_USER, kBoth, kColleague},
        {ACL_GROUP_OBJ, kBoth, kNoId}, {ACL_GROUP, kBoth, kColleague},
        {ACL_MASK, kBoth, kNoId},      {ACL_OTHER, 0, kNoId}};
  } list;
  const TemporaryFolder folder;
  const std::string path = folder.write("file", "");
  // The action that just returns true tells whether user namespaces work here at all. Without
  // this, a failure below could mean either that or a wrong answer.
  if (setxattr(path.c_str(), kAccessListAttribute, &list, sizeof list, 0) != 0 ||
      !succeedsWhereOthersHaveNoNumber([] { return true; }))
    GTEST_SKIP() << "There are no access control lists or no user namespaces here.";
  // In the namespace the system gives -1 for a user or group without a number, and that is what
  // kNoId is, too. Compared by number alone, those entries would fit the account asked about here,
  // which is nobody in particular, and give it a right that the list denies to all others.
  const auto isKeptOut = [&] { return !hasRight({kNoId, kNoId, {}}, path, W_OK); };
  EXPECT_TRUE(succeedsWhereOthersHaveNoNumber(isKeptOut));
}

// A new file starts with the list that its folder hands down, and the child can't replace that by
// one that names users without a number. So what the file ends up with depends on whether the
// folder's list grants more than the old one did.
TEST(File, ReplacingKeepsTheFoldersListWhereItsUsersHaveNoNumber) {
  const TemporaryFolder folder;
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kUser = 4711, kGroup = 4712;
  constexpr uint16_t kBoth = ACL_READ | ACL_WRITE;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    posix_acl_xattr_entry entries[5] = {{ACL_USER_OBJ, kBoth, kNoId},
                                        {ACL_GROUP_OBJ, kBoth, kNoId},
                                        {ACL_GROUP, kBoth, kGroup},
                                        {ACL_MASK, kBoth, kNoId},
                                        {ACL_OTHER, 0, kNoId}};
  } ofFolder;
  // Writes the file anew with a list that differs only in the two rights, has the child replace
  // it, and returns the new mode, or -1 if either step fails.
  const auto replaced = [&](uint16_t usersRights, uint16_t groupsRights) {
    const std::string path = folder.write("table", "old");
    const struct {
      uint32_t version = POSIX_ACL_XATTR_VERSION;
      posix_acl_xattr_entry entries[6];
    } list{.entries = {{ACL_USER_OBJ, kBoth, kNoId},
                       {ACL_USER, usersRights, kUser},
                       {ACL_GROUP_OBJ, kBoth, kNoId},
                       {ACL_GROUP, groupsRights, kGroup},
                       {ACL_MASK, kBoth, kNoId},
                       {ACL_OTHER, 0, kNoId}}};
    if (setxattr(path.c_str(), kAccessListAttribute, &list, sizeof list, 0) != 0) return -1;
    return replaceWhereOthersHaveNoNumber(path);
  };
  // Set before any file is made, as files take it over only at their creation. If it fails for
  // want of such lists, the first call below fails likewise and the test is skipped.
  setxattr(folder.path().c_str(), "system.posix_acl_default", &ofFolder, sizeof ofFolder, 0);
  // Here the old list grants all that the folder's does, so the file may keep the inherited list
  // and its full mode. This call also finds out whether the test can run.
  const int mode = replaced(kBoth, kBoth);
  if (mode < 0) GTEST_SKIP() << "There are no access control lists or no user namespaces here.";
  EXPECT_EQ(mode, 0660);
  // The folder's list lets group 4712 write, where the old one let it only read. The group's bits
  // are the mask, so clearing them takes the rights from everyone named at once, and 0600 is left.
  EXPECT_EQ(replaced(kBoth, ACL_READ), 0600);  // or the group would get a right
  EXPECT_EQ(replaced(0, kBoth), 0600);         // or the user would, as one of the group
}

TEST(File, ReplacingGivesNoOtherGroupTheRightsOfOneThatHasNoNumber) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  const TemporaryFolder folder;
  const std::string path = folder.write("table", "old");
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kOwner = 4711, kOwnersGroup = 4712, kTeam = 4713;
  constexpr uint16_t kBoth = ACL_READ | ACL_WRITE;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    // Names root, too. In the child he has no special power over a file whose owner has no number
    // there, so this entry is what lets him at the old content.
    posix_acl_xattr_entry entries[5] = {{ACL_USER_OBJ, kBoth, kNoId},
                                        {ACL_USER, kBoth, 0},
                                        {ACL_GROUP_OBJ, kBoth, kNoId},
                                        {ACL_MASK, kBoth, kNoId},
                                        {ACL_OTHER, 0, kNoId}};
  } list;
  if (setxattr(path.c_str(), kAccessListAttribute, &list, sizeof list, 0) != 0)
    GTEST_SKIP() << "This file system has no access control lists.";
  ASSERT_EQ(chown(path.c_str(), kOwner, kOwnersGroup) + chown(folder.path().c_str(), 0, kTeam), 0);
  // The set-group-ID bit gives each new file the folder's group, kTeam, and not that of the
  // process. The old file's group has no number in the child, so it can't be handed on.
  ASSERT_EQ(chmod(folder.path().c_str(), S_ISGID | 0770), 0);
  const int mode = replaceWhereOthersHaveNoNumber(path);
  if (mode < 0) GTEST_SKIP() << "There are no user namespaces here.";
  // Makes sure that the case has arisen: the new file has another group than the old one.
  EXPECT_EQ(FileStatus::of(path).st_gid, kTeam);
  // The old list gave 4712 reading and writing. Carried over as they are, the group's bits would
  // give that to 4713, which had no right before.
  EXPECT_EQ(mode, 0600);
}

TEST(File, OneThatIsKeptLeavesItsNumberToWhoeverHasItByNow) {
  const TemporaryFolder folder;
  const File own = File::open(folder.write("own", "mine"));
  int number;
  {
    KeptFile kept(File::open(folder.write("kept", "ours")));
    EXPECT_EQ(kept.inUse().readRest(), "ours");
    // Closes the kept file and puts a copy of the other in its place, as happens when some code
    // closes a descriptor that isn't its own and the number is then given out again.
    number = dup2(own.descriptor(), kept->descriptor());
    EXPECT_THROW(kept.inUse(), std::system_error);
  }
  // Succeeds only if the number is still open, that is, if the end of the KeptFile has not closed
  // what now belongs to another.
  EXPECT_EQ(close(number), 0);
}

TEST(File, NoneGetsTheNumberOfAStandardStreamThatIsClosed) {
  const TemporaryFolder folder;
  // Keeps the standard input under another number, so that the last line can put it back for the
  // tests that follow.
  const File input(dup(STDIN_FILENO), "input");
  // The system gives the lowest free number to whatever is opened next. Without precautions that
  // would now be 0.
  close(STDIN_FILENO);
  const File file = File::open(folder.write("file", ""), O_RDWR);
  EXPECT_GT(file.descriptor(), STDERR_FILENO);
  // Something must have taken number 0 that accepts what is written there. The size of 0 below
  // shows that it isn't the file, which was opened for writing and would have taken the text.
  EXPECT_EQ(write(STDIN_FILENO, "printed", 7), 7);
  EXPECT_EQ(file.size(), 0u);
  dup2(input.descriptor(), STDIN_FILENO);
}

// Three threads replace one file 50 times each, which none of them may notice by an error.
TEST(File, WritersWhoReplaceAFileTogetherAllSucceed) {
  const TemporaryFolder folder;
  const std::string path = folder.pathOf("shared");
  std::vector<std::thread> writers;
  for (const char letter : {'a', 'b', 'c'})
    writers.emplace_back([&, letter] {
      for (int round = 0; round < 50; ++round)
        EXPECT_NO_THROW(replaceFile(path, std::string(99, letter)));
    });
  for (std::thread& writer : writers) writer.join();
  // All contents have the same length, so a mixture would show only by its letters: the whole has
  // to consist of whichever comes first. The file is read twice, which is fine as the writers have
  // ended.
  EXPECT_EQ(readFile(path), std::string(99, readFile(path)[0]));
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("shared"));
}

TEST(File, ALockKeepsOutOtherFilesOfTheSameProcess) {
  const TemporaryFolder folder;
  // Opened twice, not duplicated: a duplicate would share the lock. The traditional record locks,
  // which belong to the process, would let the second one in.
  File first = File::open(folder.write("lock", "")), second = File::open(first.path());
  first.lock(File::Lock::kExclusive);
  EXPECT_FALSE(second.tryLock(File::Lock::kShared));
  // Closes the first file, and its lock ends with it.
  first = File();
  EXPECT_TRUE(second.tryLock(File::Lock::kShared));
}

TEST(TrustedFile, IsARegularOneOfATrustedAccountAndOpensAtOnce) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kUser = 4711, kService = 4712, kStranger = 4713;
  const TemporaryFolder folder;
  // As /tmp is: anybody may add files, but remove only his own.
  chmod(folder.path().c_str(), 01777);
  // Made by root and then given away. With 0666 nobody is refused for the file's mode, so only its
  // owner and its kind can make a difference.
  const auto write = [&](const char* name, uid_t owner) {
    const std::string path = folder.write(name, "content");
    chmod(path.c_str(), 0666);
    std::ignore = chown(path.c_str(), owner, owner);
  };
  write("own", kUser);
  write("linked", kUser);
  write("root's", 0);
  write("service's", kService);
  write("stranger's", kStranger);
  const std::pair<const char*, uid_t> links[] = {
      {"link", kUser}, {"host's link", 0}, {"stranger's link", kStranger}};
  for (const auto& [name, owner] : links) {
    ASSERT_EQ(symlink("own", folder.pathOf(name).c_str()), 0);
    ASSERT_EQ(lchown(folder.pathOf(name).c_str(), owner, owner), 0);
  }
  // From now on the file has two names, and neither "linked" nor "hard link" is among those that
  // tryOpenTrusted may open below.
  ASSERT_EQ(link(folder.pathOf("linked").c_str(), folder.pathOf("hard link").c_str()), 0);
  // To open it for reading would wait until somebody writes, and the test would hang.
  ASSERT_EQ(mkfifo(folder.pathOf("fifo").c_str(), 0666), 0);

  // Names come in the order of listFolder, on which the expectations rely.
  const auto openedBy = [&](const std::function<File(const std::string&)>& open) {
    std::vector<std::string> names;
    for (const std::string& name : listFolder(folder.path()))
      if (open(folder.pathOf(name))) names.push_back(name);
    return names;
  };
  ASSERT_EQ(seteuid(kUser), 0);
  // The service's file is accepted only because its owner is passed in here. The user's own and
  // root's need no mention.
  const uid_t others[] = {kService};
  EXPECT_THAT(
      openedBy([&](const std::string& path) { return tryOpenTrusted(path, O_RDWR, 0, others); }),
      ElementsAre("own", "root's", "service's"));
  // This one also takes hard links, a stranger's file, and links of the user and root. Only the
  // fifo and the stranger's link are left out.
  EXPECT_THAT(openedBy([](const std::string& path) { return tryOpenShared(path); }),
              ElementsAre("hard link", "host's link", "link", "linked", "own", "root's",
                          "service's", "stranger's"));
  // The refusal has to come before the file is emptied, as O_TRUNC would do on opening. The last
  // line of the test checks that.
  EXPECT_FALSE(tryOpenTrusted(folder.pathOf("stranger's"), O_WRONLY | O_CREAT | O_TRUNC));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_EQ(readFile(folder.pathOf("stranger's")), "content");
}

TEST(TrustedFile, APathOfStrangersLeavesTheFolderOnlyByALinkThatItsOwnerMayUseHimself) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kUser = 4711, kHost = 4712, kStranger = 4713;
  const TemporaryFolder world;
  chmod(world.path().c_str(), 0755);
  const auto give = [&](const std::string& path, uid_t owner, mode_t mode) {
    std::ignore = chown(path.c_str(), owner, owner);
    chmod(path.c_str(), mode);
  };
  // Each folder gets a file "t" that the user owns and everybody may write, so that only the way
  // to it can matter.
  for (const auto& [folder, owner, mode] : {std::tuple{"private", kUser, 0700},
                                            {"common", kHost, 0777},
                                            {"store", kHost, 0777},
                                            {"store/inner", kStranger, 0777}}) {
    give(world.write(std::string(folder) + "/t", "content"), kUser, 0666);
    give(world.pathOf(folder), owner, mode);
  }
  // All of these lie in the store or in its inner folder. The targets are relative to the folder
  // of the link, not to the current one.
  const std::tuple<const char*, uid_t, const char*> links[] = {
      {"own", kUser, "../private"},           {"root's", 0, "../private"},
      {"host's", kHost, "../common"},         {"misleading", kHost, "../private"},
      {"stranger's", kStranger, "../common"}, {"inner/link", kStranger, "../../common/t"},
      {"file", kHost, "../common/t"},         {"misleading file", kHost, "../private/t"}};
  for (const auto& [name, owner, target] : links) {
    const std::string path = world.pathOf("store/" + std::string(name));
    ASSERT_EQ(symlink(target, path.c_str()), 0);
    ASSERT_EQ(lchown(path.c_str(), owner, owner), 0);
  }

  const struct {
    const char* path;
    // In this order: opening to read, opening to write, and finding the place for another file of
    // that name. For the last it doesn't matter where a link at the very end leads: "inner/link"
    // can't be read but its name can be taken. "misleading/t" may be read but not written, as the
    // host who owns the link can't enter the private folder himself.
    bool canRead, canWrite, canMakeAnother;
  } cases[] = {
      {"t", true, true, true},
      {"inner/t", true, true, true},
      {"/inner/.././t", true, true, true},
      {"../private/t", false, false, false},
      {"inner/../../private/t", false, false, false},
      {"own/t", true, true, true},
      {"root's/t", true, true, true},
      {"host's/t", true, true, true},
      {"misleading/t", true, false, false},
      {"stranger's/t", false, false, false},
      {"inner/link", false, false, true},
      {"file", true, true, true},
      {"misleading file", true, false, true},
      {"t/t", false, false, false},
  };
  ASSERT_EQ(seteuid(kUser), 0);
  for (const auto& [path, canRead, canWrite, canMakeAnother] : cases) {
    SCOPED_TRACE(path);
    // A leading slash and ".." count from here. So "/inner/.././t" is the store's own file, while
    // "../private/t" is refused although the user owns that file.
    const std::string folder = world.pathOf("store");
    EXPECT_EQ(bool(tryOpenBeneath(folder, path)), canRead);
    EXPECT_EQ(bool(tryOpenBeneath(folder, path, O_RDWR)), canWrite);
    EXPECT_EQ(bool(tryFindBeneath(folder, path)), canMakeAnother);
  }
  ASSERT_EQ(seteuid(0), 0);
}

TEST(TrustedFile, AStrangersLinkLeadsAWriterOnlyToWhatTheStrangerCouldChangeOrMake) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kUser = 4711, kStranger = 4713;
  const TemporaryFolder world;
  chmod(world.path().c_str(), 0755);
  // All files and folders belong to the user. What a stranger could do there depends on the modes
  // that follow.
  for (const char* name :
       {"private/file", "private/open", "common/file", "open/file", "sticky/file"}) {
    createFolders(world.pathOf(folderOf(name)));
    ASSERT_EQ(chown(world.write(name, "").c_str(), kUser, kUser), 0);
    ASSERT_EQ(chown(world.pathOf(folderOf(name)).c_str(), kUser, kUser), 0);
  }
  // In a folder open to all a stranger could replace any file. With the sticky bit he couldn't, as
  // only the owner of the file or folder may.
  chmod(world.pathOf("open").c_str(), 0777);
  chmod(world.pathOf("sticky").c_str(), 01777);
  // The stranger could write this file itself, though not its folder. That is enough for his link
  // to be followed.
  chmod(world.pathOf("private/open").c_str(), 0666);
  // Lays the link anew for each case. Only root can give it to another, so it has to run before
  // the change of user.
  const auto lay = [&](const std::string& link, uid_t owner, const char* target) {
    removeFile(link);
    return symlink(target, link.c_str()) == 0 && lchown(link.c_str(), owner, owner) == 0;
  };
  // Second links, for the cases that go through two. A stranger's link anywhere on the way is
  // judged by itself: "../open/back" is refused even if the first link is the user's own.
  ASSERT_TRUE(lay(world.pathOf("open/private"), kUser, "../private/file"));
  ASSERT_TRUE(lay(world.pathOf("open/back"), kStranger, "../common/file"));
  const struct {
    uid_t owner;
    const char* target;
    // A stranger's link to a neighbour in its own folder is followed, as "file" and "none" are.
    // The same common/file is refused when it is reached from another folder, by "../open/back".
    bool isFollowed;
  } links[] = {
      {kUser, "../private/file", true},
      {0, "../private/file", true},
      {kUser, "../private/none", true},
      {kStranger, "file", true},
      {kStranger, "../private/file", false},
      {kStranger, "../private/none", false},
      {kStranger, "../open/file", true},
      {kStranger, "../sticky/file", false},
      {kStranger, "../sticky/none", false},
      {kStranger, "../open/none", true},
      {kStranger, "none", true},
      {kStranger, "../private/open", true},
      {kStranger, "../open/private", false},
      {kUser, "../open/private", true},
      {kUser, "../open/back", false},
  };
  const std::string link = world.pathOf("common/link");
  const std::function<bool()> ways[] = {[&] {
                                          File file(openToWrite(link, O_WRONLY | O_CREAT | O_TRUNC),
                                                    link);
                                          if (file) file.write("new");
                                          return bool(file);
                                        },
                                        [&] {
                                          try {
                                            return replaceFile(link, "new"), true;
                                          } catch (const std::system_error& error) {
                                            // Only EPERM counts as a refusal. Any other error
                                            // passes for a write, and then fails the test either
                                            // way: by a refusal that was expected or by content
                                            // that isn't "new".
                                            return error.code().value() != EPERM;
                                          }
                                        }};
  for (const auto& [owner, target, isFollowed] : links) {
    for (const auto& write : ways) {
      SCOPED_TRACE(std::to_string(owner) + "'s link to " + target);
      // The target is relative to the link's folder, so this is the same file without the link
      // under test.
      const std::string path = world.pathOf("common/" + std::string(target));
      // Longer than "new", so that a write which didn't empty the file would show.
      if (pathExists(path)) writeFile(path, "long before");
      ASSERT_TRUE(lay(link, owner, target));
      ASSERT_EQ(seteuid(kUser), 0);
      const bool isWritten = write();
      ASSERT_EQ(seteuid(0), 0);
      EXPECT_EQ(isWritten, isFollowed);
      EXPECT_EQ(tryReadFile(path) == "new", isFollowed);
      // What is replaced must be the file that the link leads to, not the link.
      EXPECT_TRUE(FileStatus::ofEntry(link).isLink());
      // The second way of writing has to find the name missing as well.
      if (fileNameOf(path) == "none") removeFile(path);
    }
  }

  // As reports that take long and are both saved as the latest.
  ASSERT_TRUE(lay(link, kStranger, "file"));
  // Both have looked up the link before either takes over. When the last one's turn comes, the
  // link leads to another file than at its start, and that mustn't count as a link that has been
  // tampered with.
  Successor first(link), last(link);
  first.takeOver();
  last.file().write("last");
  EXPECT_NO_THROW(last.takeOver());
  EXPECT_EQ(readFile(world.pathOf("common/file")), "last");
  EXPECT_TRUE(FileStatus::ofEntry(link).isLink());
}

// mount(2) would follow it.
bool mountLink(const char* link, const char* place) {
  // Makes a mount of the link itself, which belongs to no place yet. The next call attaches it by
  // the descriptor alone, so that no path has to be followed.
  const int tree = open_tree(AT_FDCWD, link, OPEN_TREE_CLONE | AT_SYMLINK_NOFOLLOW);
  return move_mount(tree, "", AT_FDCWD, place, MOVE_MOUNT_F_EMPTY_PATH) == 0;
}

TEST(TrustedFile, AStrangersLinkLeadsRootToNoFileThatTheStrangersProcessHasOpenOrMounted) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kStranger = 4713;
  const TemporaryFolder world;
  createFolders(world.pathOf("his"));
  const std::string path = world.write("file", "old"), place = world.write("his/place", "");
  ASSERT_EQ(
      chmod(world.path().c_str(), 0755) + chown(world.pathOf("his").c_str(), kStranger, kStranger),
      0);
  // Opened before the fork, so the child has it under the same number, which the path under /proc
  // below relies on.
  const File opened = File::open(path);
  // By this the child says when it is ready and whether it could mount. The parent waits for that,
  // as the paths under /proc lead nowhere before.
  int ready[2];
  ASSERT_EQ(pipe2(ready, O_CLOEXEC), 0);
  const pid_t process = fork();
  if (process == 0) {
    // With a user namespace, anybody may do so. Some sandboxes let nobody.
    const bool isMounted =
        unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
        mount(path.c_str(), place.c_str(), nullptr, MS_BIND, nullptr) == 0 &&
        mount("", "/dev", "tmpfs", 0, nullptr) == 0 && symlink(path.c_str(), "/dev/link") == 0 &&
        lchown("/dev/link", kStranger, kStranger) == 0 &&
        symlink(path.c_str(), "/dev/roots") == 0 && File::tryOpen("/dev/mounted", O_CREAT) &&
        mountLink("/dev/roots", "/dev/mounted");
    // Any program that he starts is as open as this makes it.
    const bool isHis = setresuid(kStranger, kStranger, kStranger) == 0 &&
                       prctl(PR_SET_DUMPABLE, 1) == 0 && ::write(ready[1], &isMounted, 1) == 1;
    // Stays until it is killed, since its folder under /proc lasts only as long as the process.
    if (isHis) pause();
    _exit(1);
  }
  // Else the read below would wait for ever if the child died without a word, as the parent itself
  // could still write.
  close(ready[1]);
  bool isMounted = false;
  EXPECT_EQ(::read(ready[0], &isMounted, 1), 1);
  close(ready[0]);
  const std::string home = "/proc/" + std::to_string(process);
  std::vector<std::string> targets{home + "/fd/" + std::to_string(opened.descriptor())};
  // Root may well use such a path if he names it himself. So it must be the stranger's part in the
  // ways below that makes the difference.
  EXPECT_TRUE(File(openToWrite(targets[0], O_WRONLY), path));
  // Where the sandbox allows no mounts, only the open descriptor is tested.
  if (isMounted) {
    targets.insert(targets.end(),
                   {home + "/root" + place, home + "/root/dev/link", home + "/root/dev/mounted"});
    // As the standard output that a sandbox has inherited from another.
    const File inherited = File::open(targets[1], O_WRONLY);
    // The descriptor's path goes through this process, not the stranger's, so it is accepted
    // although the file was reached by his mount.
    EXPECT_TRUE(File(openToWrite(pathOfDescriptor(inherited.descriptor()), O_WRONLY), path));
  }
  for (const std::string& target : targets) {
    const std::string link = world.pathOf("link"), folder = world.pathOf("folder");
    removeFile(link);
    removeFile(folder);
    // Two ways to each target: the stranger's link to the file, and root's own link to the folder
    // that holds it. By the second, no link of the stranger's need be on the way, only what his
    // process shows there.
    EXPECT_EQ(symlink(target.c_str(), link.c_str()) + lchown(link.c_str(), kStranger, kStranger) +
                  symlink(std::string(folderOf(target)).c_str(), folder.c_str()),
              0);
    for (const std::string& name : {link, joinPath(folder, fileNameOf(target))}) {
      SCOPED_TRACE(name + " to " + target);
      // O_TRUNC would empty the file at once if it were opened by mistake, and the comparison with
      // "old" after the loop would fail.
      EXPECT_FALSE(File(openToWrite(name, O_WRONLY | O_TRUNC), name));
      EXPECT_FALSE(tryOpenShared(name, O_WRONLY | O_TRUNC));
      EXPECT_THROW(replaceFile(name, "new"), std::system_error);
    }
  }
  EXPECT_EQ(readFile(path), "old");
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

TEST(TrustedFile, WhatAStrangersProcessHasMountedAtAPathIsChosenByHim) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const TemporaryFolder world;
  const std::string folder = world.pathOf("folder"), path = joinPath(folder, "file");
  int ready[2];
  ASSERT_EQ(pipe2(ready, O_CLOEXEC), 0);
  const pid_t process = fork();
  if (process == 0) {
    // Covers the test's folder with a file system of the child's own and makes the same folder and
    // file in it. The parent doesn't see that and finds the place still empty.
    const bool isMounted = unshare(CLONE_NEWNS) == 0 &&
                           mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                           mount("", world.path().c_str(), "tmpfs", 0, nullptr) == 0 &&
                           mkdir(folder.c_str(), 0755) == 0 && File::tryOpen(path, O_CREAT);
    if (::write(ready[1], &isMounted, 1) == 1) pause();
    _exit(1);
  }
  close(ready[1]);
  bool isMounted = false, isMisled = false;
  EXPECT_EQ(::read(ready[0], &isMounted, 1), 1);
  close(ready[0]);
  // Leads to the child's folder of the same name. Within the child's mounts the file has the very
  // path that is asked for below, so a comparison of paths alone couldn't tell that it is
  // another's.
  const std::string target = "/proc/" + std::to_string(process) + "/root" + folder;
  EXPECT_EQ(symlink(target.c_str(), folder.c_str()) + lchown(folder.c_str(), 4713, 4713), 0);
  // It has to do both: open the file and report who has chosen it. Nothing is tested where the
  // child couldn't mount.
  EXPECT_TRUE(!isMounted || (tryOpenChosen(path, isMisled) && isMisled));
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

// As for whoever has become another user in a folder of his own.
TEST(TrustedFile, TheCurrentFolderCanBeWrittenWhoseParentIsClosed) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr uid_t kUser = 4711;
  const TemporaryFolder world;
  createFolders(world.pathOf("inner"));
  ASSERT_EQ(chown(world.pathOf("inner").c_str(), kUser, kUser), 0);
  // The process has to leave the folder again before that is removed.
  const std::string before = currentFolder();
  // Done as root, who can pass through the parent. The user couldn't get here by a full path, so
  // the calls below must do with relative ones.
  ASSERT_EQ(chdir(world.pathOf("inner").c_str()), 0);
  ASSERT_TRUE(symlink("file", "link") == 0 && seteuid(kUser) == 0);
  // The name has no folder part, and the link's target doesn't exist until this call makes it.
  EXPECT_NO_THROW(replaceFile("link", "new"));
  EXPECT_TRUE(File(openToWrite("link", O_WRONLY | O_APPEND), "link"));
  ASSERT_TRUE(seteuid(0) == 0 && chdir(before.c_str()) == 0);
  EXPECT_EQ(readFile(world.pathOf("inner/file")), "new");
}

// As a file server's on a file that a client has open.
TEST(File, AnotherProgramsLeaseCostsAMomentAndNoError) {
  const TemporaryFolder folder;
  const std::string path = folder.write("leased", "content");
  // The system tells the holder of a lease by SIGIO that somebody wants the file. Unless it is
  // ignored, that signal ends the process, which is the holder here.
  const auto formerHandler = signal(SIGIO, SIG_IGN);
  const std::function<File()> openings[] = {
      [&] { return File::tryOpen(path, O_RDWR | O_NONBLOCK); },
      [&] { return tryOpenTrusted(path, O_RDWR); }, [&] { return tryOpenShared(path, O_RDWR); }};
  for (const auto& open : openings) {
    File holder = File::open(path);
    // A lease for writing is granted only while nobody else has the file open, so each round opens
    // it anew.
    if (fcntl(holder.descriptor(), F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "no leases here";
    std::thread server([&] {
      while (fcntl(holder.descriptor(), F_GETLEASE) == F_WRLCK) usleep(1000);
      // By now the lease is called back and an opening is under way. The delay makes sure that a
      // single attempt with O_NONBLOCK, which fails at once with EWOULDBLOCK, wouldn't do.
      usleep(20'000);
      holder.close();
    });
    EXPECT_TRUE(open()) << systemErrorText(errno);
    server.join();
  }
  signal(SIGIO, formerHandler);
}

TEST(Paths, SplitAtTheLastSlashAndDot) {
  const auto parts = [](const char* path) {
    return std::vector{folderOf(path), stemOf(path), extensionOf(path)};
  };
  // The dot in the folder's name doesn't count, and only the last one of the file's name splits
  // it.
  EXPECT_THAT(parts("/a.d/b.tar.gz"), ElementsAre("/a.d", "b.tar", ".gz"));
  // A dot at the start belongs to the name, not to an extension. The root folder keeps its slash,
  // or it would look like no folder at all.
  EXPECT_THAT(parts("/.hidden"), ElementsAre("/", ".hidden", ""));
  EXPECT_THAT(parts("name"), ElementsAre("", "name", ""));
  // The three results are "b", "a/b" and "/b": no slash is put before a lone name or doubled, and
  // an absolute second part replaces the first.
  EXPECT_EQ(joinPath("", "b") + joinPath("a/", "b") + joinPath("a", "/b"), "ba/b/b");
}

TEST(Library, TellsAMissingFileFromADamagedOne) {
  const TemporaryFolder folder;
  folder.write("damaged.so", std::string(4096, 'x'));
  EXPECT_EQ(Library::loadFrom(folder.path(), "damaged.so").failure(),
            Library::Failure::kWrongFormat);
  EXPECT_EQ(Library::loadFrom(folder.path(), "missing.so").failure(), Library::Failure::kNotFound);
  // The folder has no such library, so it has to come from where the system keeps its own.
  EXPECT_EQ(Library::loadFrom(folder.path(), "libm.so.6").find<double(double)>("cbrt")(8), 2);
  EXPECT_EQ(ownLibraryFolder(), canonicalPath(PROGRAM_FOLDER));
}

TEST(IniFile, TheDialectsDifferOnlyInWhatTheyForgive) {
  const std::string text =
      "\xEF\xBB\xBF[ One ]\r\n Key = a=b ; c \r\n ;note=1\nkey=second\n[Two]x\nlast=" +
      std::string(5000, 'v');
  // Only the lenient one gets the two bad lines at the front. The strict one would stop there, as
  // the last two checks show.
  const IniFile lenient = IniFile::parse("stray=1\n[broken\n" + text),
                strict = IniFile::parse(text, IniFile::Dialect::kStrict);
  // Sections and keys are found whatever their case, and the first of two equal keys wins, not
  // "second". A semicolon within a value starts no comment.
  EXPECT_EQ(lenient.value("one", "KEY"), "a=b ; c");
  // The strict dialect keeps the spaces within the brackets as part of the name, but not those
  // before a key.
  EXPECT_EQ(strict.value(" one ", "KEY"), "a=b ; c");
  EXPECT_FALSE(lenient.find("One", ";note"));
  // To the strict dialect a semicolon at the start of a line is part of the key.
  EXPECT_TRUE(strict.find(" One ", ";note"));
  EXPECT_EQ(strict.value("Two", "last").size(), 5000u);
  // Lines are counted from 1, and an unclosed bracket is an error of its own line.
  EXPECT_EQ(IniFile::parse("[a]\n[broken\n", IniFile::Dialect::kStrict).errorLine(), 2u);
  EXPECT_EQ(IniFile::parse("stray=1", IniFile::Dialect::kStrict).errorLine(), 1u);
}

TEST(IniFile, AnEditTouchesOnlyItsOwnLine) {
  const std::string text = "; top\n[a]\nx=1\ny=2\n\n[b]\nx=3";
  // The line is written anew with the key as given, X for x, while the section keeps its spelling.
  // The last line gets the line break that it lacked.
  EXPECT_EQ(editIniText(text, "A", "X", "9"), "; top\n[a]\nX=9\ny=2\n\n[b]\nx=3\n");
  // A new key goes after the last one of its section, before the empty line that separates it from
  // the next.
  EXPECT_EQ(editIniText(text, "a", "z", "9"), "; top\n[a]\nx=1\ny=2\nz=9\n\n[b]\nx=3\n");
  // The first line break only ends "x=3", so no empty line comes before the new section.
  EXPECT_EQ(editIniText(text, "c", "z", "9"), text + "\n[c]\nz=9\n");
  EXPECT_EQ(editIniText(text, "b", "x", std::nullopt), "; top\n[a]\nx=1\ny=2\n\n[b]\n");
  // With neither key nor value the whole section goes, along with the empty line after it. The
  // comment above stays.
  EXPECT_EQ(editIniText(text, "a", std::nullopt, std::nullopt), "; top\n[b]\nx=3\n");
  // Written as it is, the line break would let the value start a section of its own.
  EXPECT_THROW(editIniText(text, "a", "x", "1\n[evil]"), std::invalid_argument);
}

}  // namespace
}  // namespace platform
