// Temporary space in a root that others can write to. Each test has a process of its own.
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>

#include "platform/file.h"
#include "platform/paths.h"
#include "stashroom/stashroom.h"
#include "tests/support/own_process.h"

namespace {

namespace fs = std::filesystem;
using platform::listFolder;
using platform::pathExists;
using support::inOwnProcess;
using testing::ElementsAre;
using testing::IsEmpty;

class TemporaryFolders : public testing::Test {
 protected:
  TemporaryFolders() {
    chmod(scratch.path().c_str(), 0755);
    for (const std::string& folder : {root, second}) {
      fs::create_directory(folder);
      chmod(folder.c_str(), 01777);
    }
    chmod(scratch.write("outside/precious", "data").c_str(), 0400);
    chmod(outside.c_str(), 0555);
    setenv("DORVTMPDIR", root.c_str(), 1);
    unsetenv("TMP");
  }
  ~TemporaryFolders() override {
    EXPECT_THAT(listFolder(outside), ElementsAre("precious"));
    EXPECT_EQ(fs::status(outside).permissions(), fs::perms{0555});
    EXPECT_EQ(fs::status(outside + "/precious").permissions(), fs::perms{0400});
    chmod(outside.c_str(), 0755);
  }

  static std::string ownName() { return "dorv" + std::to_string(getpid()); }

  std::string markedFolder(const std::string& name, int age) {
    platform::createFolders(root + name);
    platform::writeFile(root + name + "/work", "x");
    platform::writeFile(root + name + "/Tolk", "");
    fs::last_write_time(root + name + "/Tolk",
                        fs::file_time_type::clock::now() - std::chrono::seconds(age));
    return root + name;
  }

  // A copy of `sleep` under the name `program`, which holds the marked folder of its id if asked.
  pid_t startOwner(const std::string& program, bool holdsFolder) {
    fs::copy_file("/bin/sleep", scratch.pathOf(program), fs::copy_options::skip_existing);
    int started[2];
    EXPECT_EQ(pipe2(started, O_CLOEXEC), 0);
    const pid_t child = fork();
    if (child == 0) {
      const std::string folder = markedFolder(ownName(), 61);
      if (holdsFolder) flock(open(folder.c_str(), O_RDONLY), LOCK_EX);
      _exit(execl(scratch.pathOf(program).c_str(), "sleep", "600", nullptr));
    }
    close(started[1]);
    char none;
    EXPECT_EQ(read(started[0], &none, 1), 0);
    close(started[0]);
    return child;
  }

  platform::TemporaryFolder scratch;
  const std::string root = scratch.pathOf("root/");
  const std::string second = scratch.pathOf("second/");
  const std::string outside = scratch.pathOf("outside");
  char buffer[261] = "untouched";
};

TEST_F(TemporaryFolders, AreMadeOnRequestUsedInTurnAndGoneAfterExit) {
  // A blank belongs to the name, so that root doesn't exist either.
  setenv("DORVTMPDIR", ("/no/such;;" + root + "x/..,/proc, " + root + ',' + second).c_str(), 1);
  inOwnProcess([&] {
    PathFactory::getPathInstance()->GetStringTablePath();
    EXPECT_EQ(DorvUserStashrooms::Instance().Size(), 5);
    DorvUserStashrooms::Instance().Erase(0);
    EXPECT_EQ(DorvUserStashrooms::Instance()[1].GetU8(), "/proc/");
    EXPECT_FALSE(DorvStashrooms::Created() || getenv("TMP"));

    const std::string first = root + ownName() + '/', other = second + ownName() + '/';
    EXPECT_EQ(FormTempName("decrypt", buffer), first + "decrypt.0");
    EXPECT_EQ(FormTempName("tenletters", nullptr), other + "tenlette.1");
    EXPECT_EQ(GetDorvTempPath(), first);
    EXPECT_EQ(PathFactory::getPathInstance()->GetTmpPath(), other);
    EXPECT_EQ(getenv("TMP"), root + ownName());
    EXPECT_EQ(DorvUserStashrooms::Instance().Size(), 2);
    EXPECT_EQ(DorvStashrooms::Instance()[1].GetU8(), other);
    EXPECT_EQ(fs::status(first).permissions(), fs::perms::owner_all);
    EXPECT_GT(GetDorvTempVolSpace(), 0);

    // Somebody clears the roots of what is old.
    fs::remove_all(first);
    GetDorvTempPath();
    EXPECT_EQ(fs::status(first).permissions(), fs::perms::owner_all);
    platform::writeFile(first + "file", "x");
    inOwnProcess([&] { EXPECT_EQ(GetDorvTempPath(), root + ownName() + '/'); });
    inOwnProcess(CleanupStashroom);
    EXPECT_TRUE(pathExists(first + "file")) << "a child has removed its parent's folder";
    CleanupStashroom();
    EXPECT_FALSE(GetDorvTempPath() || FormTempName("x", buffer) || pathExists(first));
    InitDorvTmpDir();
    EXPECT_THAT(listFolder(GetDorvTempPath()), IsEmpty());
  });
  EXPECT_THAT(listFolder(root), IsEmpty());
  EXPECT_THAT(listFolder(second), IsEmpty());
}

TEST_F(TemporaryFolders, WhatWasPlantedUnderOurNameIsLeftAlone) {
  const std::function<void(const char*)> plants[] = {
      [&](const char* path) { fs::create_symlink(outside, path); },
      [](const char* path) { platform::writeFile(path, ""); },
      [](const char* path) { mkdir(path, 0700), chmod(path, 0777); },
      [](const char* path) { mkdir(path, 0700), flock(open(path, O_RDONLY), LOCK_EX); },
      [](const char* path) { mkdir(path, 0700), chown(path, 4711, -1) && chmod(path, 0750); },
  };
  for (const auto& plant : plants) {
    inOwnProcess([&] {
      plant((root + ownName()).c_str());
      EXPECT_THAT(GetDorvTempPath(), testing::StartsWith(root + ownName() + '_'));
    });
  }
  EXPECT_EQ(listFolder(root).size(), std::size(plants));

  inOwnProcess([&] {
    chmod(markedFolder(ownName(), 0).c_str(), 0700);
    EXPECT_EQ(GetDorvTempPath(), root + ownName() + '/');
    EXPECT_THAT(listFolder(root + ownName()), ElementsAre("work"));
  });
}

TEST_F(TemporaryFolders, DeletingFollowsNoLinkAndOpensClosedFolders) {
  inOwnProcess([&] {
    const uid_t user = geteuid();
    support::giveUpRoot();
    const std::string own = GetDorvTempPath();
    platform::createFolders(own + "a/closed/deep");
    chmod((own + "a/closed").c_str(), 0);
    EXPECT_EQ(RemoveFolderFromStashroom("a/"), 0);
    ASSERT_EQ(seteuid(user), 0);

    platform::createFolders(own + "b");
    fs::create_symlink(outside, own + "b/link");
    fs::create_symlink(scratch.path(), own + "up");
    fs::create_symlink(outside + "/marker", own + "Tolk");
    MarkStashroomDeletable();
    for (const char* path : {"b/link", "b/link/", "b/link/.", "b/..", "missing"})
      EXPECT_EQ(DorvStashrooms::RecursiveDeleteDirContents(own + path, 0), -1) << path;
    EXPECT_THROW(DorvStashrooms::RecursiveDeleteDirContents("", 0), std::out_of_range);
    for (const char* name : {"", ".", "/", "..", "../../outside", "up/outside", "b/.."})
      EXPECT_EQ(RemoveFolderFromStashroom(name), 1) << name;
    EXPECT_EQ(RemoveFolderFromStashroom(nullptr), 1);
    EXPECT_TRUE(pathExists(own + "b/link"));
    EXPECT_EQ(RemoveFolderFromStashroom(own.c_str()), 0);
  });
  EXPECT_THAT(listFolder(root), IsEmpty());
}

TEST_F(TemporaryFolders, AMountInsideIsNotEnteredAndTheFolderIsMarked) {
  inOwnProcess([&] {
    if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0)
      GTEST_SKIP() << "this user may not mount";
    const std::string own = GetDorvTempPath();
    ASSERT_EQ(mount(outside.c_str(), CreateTempFolder("mount", buffer), "", MS_BIND, nullptr), 0);
    CleanupStashroom();
    EXPECT_THAT(listFolder(own), ElementsAre("Tolk", "mount"));
  });
}

TEST_F(TemporaryFolders, NamesAreFreeAndStayInside) {
  inOwnProcess([&] {
    const std::string own = GetDorvTempPath();
    fs::create_symlink(outside, own + "link");
    for (const std::string name : {"../x", "link/x", "a/../../x"}) {
      EXPECT_EQ(FormTempName(name.c_str(), buffer), nullptr);
      EXPECT_STREQ(FormDesiredTempName(name.c_str(), buffer), "untouched");
      EXPECT_STREQ(CreateTempFolder(name.c_str(), buffer), "untouched");
    }
    const std::string longest(260 - own.size(), 'n');
    EXPECT_STREQ(FormDesiredTempName((longest + 'n').c_str(), buffer), "untouched");
    EXPECT_EQ(FormDesiredTempName(longest.c_str(), buffer), own + longest);

    fs::create_symlink("/no/such", own + "data.tar.gz");
    EXPECT_EQ(FormDesiredTempName("data.tar.gz", buffer), own + "data_1.tar.gz");
    for (const char* made : {"work.d", "work.d_1", "work.d_2"})
      EXPECT_EQ(CreateTempFolder("work.d", buffer), own + made);
    EXPECT_EQ(CreateTempFolder("work", nullptr), nullptr);
  });
}

TEST_F(TemporaryFolders, TheCleanUpRemovesOnlyWhatIsMarkedOldAndAbandoned) {
  const pid_t server = startOwner("dorvengine", true);
  const pid_t bystanders[] = {startOwner("dorvengine", false), startOwner("dorvengine", false),
                              startOwner("editor", true)};
  const auto nameOf = [](pid_t process) { return "dorv" + std::to_string(process); };
  platform::File lockedByAnother = platform::File::open(root + nameOf(bystanders[1]));
  lockedByAnother.lock(platform::File::Lock::kExclusive);
  markedFolder("dorv1_abc", 61);
  markedFolder("dorv2", 30);
  markedFolder("dorv3x", 61);
  fs::remove(markedFolder("dorv4", 61) + "/Tolk");
  fs::rename(markedFolder("dorv5", 61), second + "target");
  fs::create_symlink(second + "target", root + "dorv5");

  inOwnProcess([&] {
    GetDorvTempPath();
    const std::string own = markedFolder(ownName(), 61);
    fs::create_directory(markedFolder("dorv6", 61) + "/sub");
    EXPECT_EQ(TolkCleanupDir(), 3);
    EXPECT_TRUE(pathExists(root + "dorv6/Tolk"));
    fs::remove(root + "dorv6/sub");
    EXPECT_EQ(TolkCleanupDir(), 0);
    EXPECT_TRUE(pathExists(own + "/work"));
  });
  EXPECT_THAT(listFolder(root),
              testing::UnorderedElementsAre("dorv2", "dorv3x", "dorv4", "dorv5",
                                            nameOf(bystanders[1]), nameOf(bystanders[2])));
  EXPECT_THAT(listFolder(second + "target"), ElementsAre("Tolk", "work"));

  const auto signalThatEnded = [](pid_t process) {
    int status = 0;
    kill(process, SIGTERM);
    waitpid(process, &status, 0);
    return WTERMSIG(status);
  };
  EXPECT_EQ(signalThatEnded(server), SIGKILL);
  for (const pid_t process : bystanders) EXPECT_EQ(signalThatEnded(process), SIGTERM);
}

}  // namespace
