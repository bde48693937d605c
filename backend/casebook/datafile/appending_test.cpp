// What becomes of a file, and of all that belongs to it, while cases are added to it.
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <filesystem>

#include "backend/casebook/datafile/testing/fixture.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "tests/support/full_disk.h"

namespace samples {
namespace {

namespace fs = std::filesystem;
using platform::FileStatus;
using platform::listFolder;
using platform::readFile;
using testing::ElementsAre;

constexpr uid_t kSomebody = 4711, kSomebodyElse = 4712;

// A child process that halts before and after each system call: all the states in which a kill
// can find the disk, but for those in the middle of a write.
class SteppedProcess {
 public:
  template <typename Work>
  explicit SteppedProcess(Work work) : id_(fork()) {
    if (id_ == 0) {
      if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(1);
      raise(SIGSTOP);
      _exit(ERROR_OF(work()) != 0);
    }
    waitpid(id_, &status_, 0);
  }
  SteppedProcess(const SteppedProcess&) = delete;
  ~SteppedProcess() {
    if (WIFSTOPPED(status_) && kill(id_, SIGKILL) == 0) waitpid(id_, nullptr, 0);
  }

  // False once it has ended.
  bool step() {
    if (WIFSTOPPED(status_) && ptrace(PTRACE_SYSCALL, id_, nullptr, nullptr) == 0)
      waitpid(id_, &status_, 0);
    return WIFSTOPPED(status_);
  }
  bool hasSucceeded() const { return status_ == 0; }
  bool holds(const std::string& path) const {
    for (const auto& link : fs::directory_iterator("/proc/" + std::to_string(id_) + "/fd")) {
      if (FileStatus::of(link.path()).isSameFile(FileStatus::of(path))) return true;
    }
    return false;
  }

 private:
  const pid_t id_;
  int status_ = 0;
};

class Appending : public DataFileTest {
 protected:
  ~Appending() override { fs::current_path(start_); }

  static void addOne(SystemFileDataSource& file, double number) {
    const OBS cell{number};
    file.AddRow(&cell);
  }
  int appendAs(uid_t user) const {
    EXPECT_EQ(seteuid(user), 0);
    const int error = ERROR_OF(addNumbers(*open(), {2}));
    EXPECT_EQ(seteuid(0), 0);
    return error;
  }

 private:
  const fs::path start_ = fs::current_path();
};

TEST_F(Appending, AtEveryMomentTheFileIsTheOldOrTheNewOne) {
  const std::vector<double> added(20'000, 0.5);  // several writes of byte codes
  for (const Form form : kPlainForms) {
    writeNumbers(form, {1, 2.5, 3});
    std::vector<std::string> states = {readFile(path)};
    SteppedProcess appender([&] { addNumbers(*open(), added); });
    while (appender.step()) {
      if (std::string now = readFile(path); now != states.back()) states.push_back(std::move(now));
    }
    ASSERT_TRUE(appender.hasSucceeded());
    EXPECT_EQ(states.size(), 2u) << form;
    EXPECT_EQ(numbersOf(*open()).size(), 3 + added.size());
  }
}

TEST_F(Appending, WhatAKillLeavesBehindGoesWithTheNextAppend) {
  writeNumbers({2}, {1});
  {
    SteppedProcess killed([&] { addNumbers(*open(), {2}); });
    while (listFolder(folder.path()).size() == 1) ASSERT_TRUE(killed.step());
  }
  addNumbers(*open(), {3});
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 3));
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("survey.sav"));
}

TEST_F(Appending, NobodyElseGetsTheFileMeanwhileNorItsOldSelfAfterwards) {
  writeNumbers({2}, {1});
  SteppedProcess saver([&] { writeNumbers({2}, {9}); });
  while (!saver.holds(path)) ASSERT_TRUE(saver.step());  // opened, and not yet locked

  const auto file = open();
  addOne(*file, 2);
  EXPECT_EQ(ERROR_OF(open()), 1201);
  file->Close();
  while (saver.step()) continue;
  EXPECT_FALSE(saver.hasSucceeded());
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2));
}

TEST_F(Appending, TheFileKeepsItsOwnerPermissionsAttributesAndSymbolicLinks) {
  writeNumbers({2}, {1});
  const std::string link = folder.pathOf("link.sav");
  fs::create_symlink("survey.sav", link);
  chmod(path.c_str(), 0640);
  std::ignore = chown(path.c_str(), kSomebody, kSomebodyElse);  // if we are root
  const bool hasAttribute = setxattr(path.c_str(), "user.wave", "7", 1, 0) == 0;
  const FileStatus before = FileStatus::of(path);

  SystemFileDataSource linked(link, "", false);
  addNumbers(linked, {2});
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2));
  const FileStatus after = FileStatus::of(path);
  EXPECT_EQ(std::tie(after.st_mode, after.st_uid, after.st_gid),
            std::tie(before.st_mode, before.st_uid, before.st_gid));
  EXPECT_EQ(getxattr(path.c_str(), "user.wave", nullptr, 0) == 1, hasAttribute);
  EXPECT_TRUE(fs::is_symlink(link));
}

TEST_F(Appending, AHardLinkHasItDoneInPlaceUnlessThatCouldCostTheOldCases) {
  const std::string link = folder.pathOf("link.sav");
  for (const Form form : kPlainForms) {
    writeNumbers(form, {1});
    fs::create_hard_link(path, link);
    const std::string before = readFile(path);
    {
      const support::FullDisk disk(before.size() + 4);
      EXPECT_EQ(ERROR_OF(addNumbers(*open(), {0.1, 0.2, 0.3})), 1202);
    }
    EXPECT_EQ(readFile(path), before) << form;
    addNumbers(*open(), {2});
    EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2));
    EXPECT_EQ(readFile(link), form.compression == 2 ? before : readFile(path)) << form;
    fs::remove(link);
  }
}

TEST_F(Appending, SoHaveAReadOnlyFolderAndAnotherOwner) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  for (const Form form : kPlainForms) {
    const bool isZlib = form.compression == 2;
    writeNumbers(form, {1});
    chmod(path.c_str(), 0666);
    ASSERT_EQ(chown(path.c_str(), kSomebody, -1), 0);
    chmod(folder.path().c_str(), 0755);
    EXPECT_EQ(appendAs(kSomebody), isZlib ? 1202 : 0) << form;
    chmod(folder.path().c_str(), 0777);
    EXPECT_EQ(appendAs(kSomebodyElse), 0) << form;
    EXPECT_EQ(numbersOf(*open()).size(), isZlib ? 2u : 3u);
    EXPECT_EQ(FileStatus::of(path).st_uid, isZlib ? kSomebodyElse : kSomebody);
  }
}

TEST_F(Appending, WritingFollowsTheFileWhenItsNameNoLongerDoes) {
  const std::string moved = folder.pathOf("moved.sav");
  for (const Form form : {Form{0}, Form{1}, Form{2}, Form{1, "sésame"}}) {
    fs::current_path(folder.path());
    const auto file = newFile("survey.sav", form);
    addVariable(*file, "x");
    addOne(*file, 1);
    fs::current_path("/");
    file->Close();

    addOne(*file, 2);
    fs::rename(path, moved);
    platform::writeFile(path, "another file");
    file->Close();
    EXPECT_EQ(readFile(path), "another file");
    fs::rename(moved, path);
    EXPECT_THAT(numbersOf(*open(form)), ElementsAre(1, 2)) << form;
  }

  const auto file = newFile(path, {2});
  addVariable(*file, "x");
  addOne(*file, 3);
  fs::rename(path, moved);
  file->Close();
  EXPECT_THAT(numbersOf(SystemFileDataSource(moved, "", false)), ElementsAre(3));
}

TEST_F(Appending, AFileThatHasTakenThePlaceMeanwhileIsSpared) {
  writeNumbers({2}, {1});
  const auto file = open();
  addOne(*file, 2);
  platform::replaceFile(path, "another file");
  EXPECT_EQ(ERROR_OF(file->Close()), 1202);
  EXPECT_EQ(readFile(path), "another file");
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("survey.sav"));
}

}  // namespace
}  // namespace samples
