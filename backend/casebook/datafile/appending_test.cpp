// What becomes of a file, and of all that belongs to it, while cases are added to it or it is saved
// anew.
#include <linux/posix_acl.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <filesystem>
#include <functional>
#include <span>

#include "backend/casebook/datafile/testing/fixture.h"
#include "platform/access_list.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "stashroom/temporary_folders.h"
#include "tests/support/full_disk.h"

namespace samples {
namespace {

namespace fs = std::filesystem;
using platform::FileStatus;
using platform::kAccessListAttribute;
using platform::listFolder;
using platform::readFile;
using testing::ElementsAre;

// Tests what a data file holds while it is being written, and what is left when writing fails.
// Typically a test writes a few numbers to survey.sav and lets a SteppedProcess append to it or
// save it anew, halting at system calls while the test reads the file, competes for it or kills
// the writer. Other tests take away disk space, rights, the folder or the name, and compare the
// file with its earlier bytes. ERROR_OF gives the number of a raised error, or 0 for success.
// Tests that act as other users need root.
constexpr uid_t kSomebody = 4711, kSomebodyElse = 4712;

// A child process that halts before and after each system call: all the states in which a kill
// can find the disk, but for those in the middle of a write.
class SteppedProcess {
 public:
  // The child asks to be traced and stops itself; the constructor waits for that stop, and the
  // work begins with the steps. _exit skips the exit handlers that fork has copied from the test
  // program, and an error in the work becomes exit status 1.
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
  // A child that is still stopped is killed and reaped. One that has ended was reaped already, and
  // its id, which may belong to another process by now, is left alone.
  ~SteppedProcess() {
    if (WIFSTOPPED(status_) && kill(id_, SIGKILL) == 0) waitpid(id_, nullptr, 0);
  }

  // False once it has ended.
  bool step() {
    // Runs the child up to the next entry into a system call or return from one, so a call takes
    // two steps. The last null keeps the signal that stopped the child, such as its first SIGSTOP,
    // from being delivered.
    if (WIFSTOPPED(status_) && ptrace(PTRACE_SYSCALL, id_, nullptr, nullptr) == 0)
      waitpid(id_, &status_, 0);
    return WIFSTOPPED(status_);
  }
  bool hasSucceeded() const { return status_ == 0; }
  // Tells whether the process has the file that is now at this path open, under whatever name it
  // opened it. The process must not have ended: its folder in /proc goes with it, and the iterator
  // would throw.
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
  // Changes the effective user alone, so that root can come back, and returns the error instead of
  // raising it, so that this happens after a failure too.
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
  for (const bool isAppended : {true, false}) {
    for (const Form form : kPlainForms) {
      writeNumbers(form, {1, 2.5, 3});
      std::vector<std::string> states = {readFile(path)};
      SteppedProcess writer(
          [&] { isAppended ? addNumbers(*open(), added) : writeNumbers(form, added); });
      // Records the content whenever it differs from the last one seen. Just two states may turn
      // up, the old content and the complete new one; a third would be a half-written file.
      while (writer.step()) {
        if (std::string now = readFile(path); now != states.back())
          states.push_back(std::move(now));
      }
      ASSERT_TRUE(writer.hasSucceeded());
      EXPECT_EQ(states.size(), 2u) << form;
      EXPECT_EQ(numbersOf(*open()).size(), (isAppended ? 3 : 0) + added.size());
    }
  }
}

TEST_F(Appending, WhatAKillLeavesBehindGoesWithTheNextAppend) {
  writeNumbers({2}, {1});
  {
    // A second file in the folder shows that the writer is in the middle of its append. Leaving
    // the block kills it there, so its 2 is lost and that file is left for the next append to
    // remove.
    SteppedProcess killed([&] { addNumbers(*open(), {2}); });
    while (listFolder(folder.path()).size() == 1) ASSERT_TRUE(killed.step());
  }
  addNumbers(*open(), {3});
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 3));
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("survey.sav"));
}

TEST_F(Appending, WhoOpensTheFileMeanwhileDoesNotWriteIntoItsOldSelf) {
  for (const bool hasBackup : {false, true}) {
    writeNumbers({2}, {1});
    SteppedProcess saver([&] { writeNumbers({2}, {9}); });
    while (!saver.holds(path)) ASSERT_TRUE(saver.step());  // opened, and not yet locked

    // The saver is halted with the present file open. Once this append has put a new file in its
    // place, the saver has to notice, or its 9 would go into the old one.
    const auto file = open();
    addOne(*file, 2);
    if (hasBackup) fs::create_hard_link(path, folder.pathOf("backup.sav"));
    EXPECT_THAT(numbersOf(*open()), ElementsAre(1));
    file->Close();
    EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2));
    while (saver.step()) continue;
    EXPECT_TRUE(saver.hasSucceeded());
    EXPECT_THAT(numbersOf(*open()), ElementsAre(9));
    if (hasBackup) {
      // The backup was linked after the case had been added but before Close, so it names the old
      // file. It must still hold just the 1: neither the append nor the save may write into it.
      EXPECT_THAT(numbersOf(SystemFileDataSource(folder.pathOf("backup.sav"), "", false)),
                  ElementsAre(1));
    }
  }
}

TEST_F(Appending, WhoFindsAWriterIsRefusedAtOnceAndEverySuccessIsInTheFile) {
  for (const Form form : kPlainForms) {
    bool isRunning = true;
    constexpr int kStride = 15;
    // Lets the slow writer go 15 steps further in each round before the rival append, until it
    // ends within its steps.
    for (int steps = 0; isRunning; steps += kStride) {
      writeNumbers(form, {1});
      SteppedProcess slow([&] { addNumbers(*open(), {2}); });
      while (!slow.holds(path)) ASSERT_TRUE(slow.step());
      for (int step = 0; step < steps; ++step) isRunning = slow.step();
      std::vector<double> expected = {1};
      const int error = ERROR_OF(addNumbers(*open(), {3}));
      if (error == 0) expected.push_back(3);
      while (slow.step()) continue;
      if (slow.hasSucceeded()) expected.push_back(2);
      EXPECT_THAT(error, testing::AnyOf(0, 1201));
      // One of the two writers may be refused, but not both. Whoever reported success must be in
      // the file: if both did, it holds 1, 2 and 3, with the last two in either order.
      ASSERT_GT(expected.size(), 1u);
      ASSERT_THAT(numbersOf(*open()), testing::UnorderedElementsAreArray(expected))
          << form << ", step " << steps;
    }
  }
}

// One of them forks in the middle of each save, and another is killed there.
TEST_F(Appending, ProgramsThatWriteOneFileLoseNothingAndItsReaderSeesWholeStates) {
  constexpr int kRounds = 15, kWriters = 3, kPatience = 100'000;
  for (const bool hasToStay : {false, true}) {
    writeNumbers({1}, {0});
    if (hasToStay) fs::create_hard_link(path, folder.pathOf("link.sav"));
    // Writes a case twice, which no reader may see alone.
    const auto append = [this](double number, const std::function<void()>& meanwhile) {
      const auto file = open();
      addOne(*file, number);
      meanwhile();
      addOne(*file, number);
      file->Close();
    };
    const auto isRefusal = [](int error) { return error == 1201 || error == 1209; };
    const std::function<void()> actions[kWriters] = {
        [] {},
        [] {
          // The child inherits the descriptors of the file being written and keeps them beyond the
          // save. That must not lock out the other writers for as long.
          if (fork() == 0) _exit(usleep(20'000));  // longer than the save takes
        },
        [] {
          // The child kills the process that is saving, which waits in pause() for it and so
          // doesn't reach Close. That is why writer 2 forks once more for each save.
          if (fork() == 0) {
            kill(getppid(), SIGKILL);
            _exit(0);
          }
          pause();
        }};
    std::vector<pid_t> writers;
    for (int writer = 0; writer < kWriters; ++writer) {
      if (const pid_t id = fork()) {
        writers.push_back(id);
        continue;
      }
      for (int round = 1; round <= kRounds; ++round) {
        int tries = 0, error = 0;
        const auto save = [&] {
          return error = ERROR_OF(append(round * 10 + writer, actions[writer]));
        };
        if (writer == 2) {
          if (const pid_t killed = fork())
            waitpid(killed, nullptr, 0);
          else
            _exit(save());
          continue;
        }
        while (isRefusal(save()) && ++tries < kPatience) usleep(100);
        if (error != 0) _exit(1);
      }
      _exit(0);
    }
    int running = kWriters, status;
    while (running > 0) {
      std::vector<double> seen;
      const int error = ERROR_OF(seen = numbersOf(*open()));
      EXPECT_TRUE(error == 0 || (hasToStay && isRefusal(error))) << error;
      // After the first case come pairs, such as 31 31 for round 3 of writer 1. Unequal
      // neighbours, or an even count of cases, would mean that the reader saw a state in the
      // middle of a save.
      for (std::size_t place = 1; place + 1 < seen.size(); place += 2)
        ASSERT_EQ(seen[place], seen[place + 1]);
      ASSERT_TRUE(error != 0 || seen.size() % 2 == 1);
      for (; waitpid(-1, &status, WNOHANG) > 0; --running) EXPECT_EQ(status, 0);
    }
    // The first case, and two cases from each of the 15 rounds of writers 0 and 1, make 61. The
    // killed saves of writer 2 add nothing.
    EXPECT_EQ(numbersOf(*open()).size(), 1u + 2 * 2 * kRounds);
  }
}

TEST_F(Appending, AKilledWriterKeepsNobodyOutNorDoesWhatItHadForked) {
  writeNumbers({1}, {1});
  int running[2];
  ASSERT_EQ(pipe(running), 0);
  const pid_t killed = fork();
  if (killed == 0) {
    const auto file = open();
    addOne(*file, 2);
    char started = 0;
    // The grandchild keeps the inherited descriptors for a second. The byte in the pipe tells its
    // parent that it is running, and then the parent kills itself; the append below has to succeed
    // although those descriptors are still open.
    if (fork() == 0) _exit(write(running[1], &started, 1) == 1 ? sleep(1) : 1);
    if (read(running[0], &started, 1) == 1) raise(SIGKILL);
  }
  waitpid(killed, nullptr, 0);
  EXPECT_EQ(ERROR_OF(addNumbers(*open(), {3})), 0);
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 3));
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
  const auto expectSame = [&] {
    const FileStatus after = FileStatus::of(path);
    EXPECT_EQ(std::tie(after.st_mode, after.st_uid, after.st_gid),
              std::tie(before.st_mode, before.st_uid, before.st_gid));
    EXPECT_EQ(getxattr(path.c_str(), "user.wave", nullptr, 0) == 1, hasAttribute);
    EXPECT_TRUE(fs::is_symlink(link));
  };
  expectSame();

  const auto saved = newFile(link, {});
  addVariable(*saved, "x");
  addNumbers(*saved, {3});
  EXPECT_THAT(numbersOf(*open()), ElementsAre(3));
  expectSame();
}

TEST_F(Appending, ARightThatIsWithdrawnMeanwhileStaysWithdrawn) {
  writeNumbers({1}, {1});
  for (const bool hasToStay : {false, true}) {
    if (hasToStay) fs::create_hard_link(path, folder.pathOf("link.sav"));
    chmod(path.c_str(), 0644);
    SteppedProcess appender([&] {
      const auto file = open();
      addOne(*file, 2);
      // The right is withdrawn between adding the case and saving it, when a second file may
      // already have been given the old permissions.
      chmod(path.c_str(), 0600);
      file->Close();
    });
    const auto isPrivate = [](const std::string& file) {
      return (FileStatus::of(file).st_mode & (S_IRWXG | S_IRWXO)) == 0;
    };
    while (appender.step()) {
      if (!isPrivate(path)) continue;
      // From now on no file in the folder may be open to others, not even a temporary copy, which
      // can hold the same cases.
      for (const std::string& name : listFolder(folder.path()))
        ASSERT_TRUE(isPrivate(folder.pathOf(name))) << name;
    }
    EXPECT_TRUE(appender.hasSucceeded() && isPrivate(path));
  }
}

TEST_F(Appending, AWriterWhomTheAccessListAdmitsLocksNobodyOutAndLetsNobodyIn) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  constexpr int kWriter = 4713, kTeam = 4714, kKeptOut = 4715, kNoId = ACL_UNDEFINED_ID;
  const auto entry = [](std::uint16_t kind, std::uint16_t rights, int id) {
    return numbers({kind, rights}) + numbers({id});
  };
  constexpr int kBoth = ACL_READ | ACL_WRITE;
  const std::string start = numbers({2}) + entry(ACL_USER_OBJ, kBoth, kNoId);
  const std::string writer = entry(ACL_USER, kBoth, kWriter);
  const std::string end = entry(ACL_GROUP, 0, kKeptOut) + entry(ACL_MASK, kBoth, kNoId) +
                          entry(ACL_OTHER, ACL_READ, kNoId);
  const std::string before = start + writer + entry(ACL_GROUP_OBJ, ACL_READ, kNoId) + end;

  writeNumbers({2}, {1});
  chmod(folder.path().c_str(), 0777);
  ASSERT_EQ(chown(path.c_str(), kSomebody, kTeam), 0);
  if (setxattr(path.c_str(), kAccessListAttribute, before.data(), before.size(), 0) != 0)
    GTEST_SKIP() << "This file system has no access control lists.";
  const auto list = [&] {
    std::string value(XATTR_SIZE_MAX, '\0');
    const ssize_t size = getxattr(path.c_str(), kAccessListAttribute, value.data(), value.size());
    return value.substr(0, std::max<ssize_t>(size, 0));
  };
  ASSERT_EQ(appendAs(kWriter), 0);
  EXPECT_EQ(list(), before);

  // A file that is replaced becomes the writer's.
  ASSERT_EQ(seteuid(kWriter), 0);
  EXPECT_NO_THROW(platform::replaceFile(path, readFile(path)));
  ASSERT_EQ(seteuid(0), 0);
  // The new file belongs to the writer, so the old owner gets an entry that keeps the right to
  // write, and the old group 4714 one to read. The new file's own group gets nothing, or its
  // members would gain a right. Entries of one kind are sorted by id: 4711 before 4713.
  const std::string expected = start + entry(ACL_USER, kBoth, kSomebody) + writer +
                               entry(ACL_GROUP_OBJ, 0, kNoId) + entry(ACL_GROUP, ACL_READ, kTeam) +
                               end;
  EXPECT_EQ(list(), expected);
  EXPECT_EQ(appendAs(kSomebody), 0);
  EXPECT_EQ(appendAs(kSomebodyElse), 1201);
}

TEST_F(Appending, AHardLinkStaysOneAndAFullDiskChangesNothing) {
  const std::string link = folder.pathOf("link.sav");
  for (const Form form : {Form{0}, Form{1}, Form{2}, Form{1, "sésame"}}) {
    writeNumbers(form, {1});
    fs::create_hard_link(path, link);
    const std::string before = readFile(path);
    {
      // Three such numbers need more than the four bytes beyond the old size. As a file with a
      // second name is written in place, the old bytes must be restored if some were already
      // written.
      const support::FullDisk disk(before.size() + 4);
      EXPECT_EQ(ERROR_OF(addNumbers(*open(form), {0.1, 0.2, 0.3})), 1202);
    }
    EXPECT_EQ(readFile(path), before) << form;
    addNumbers(*open(form), {2});
    EXPECT_THAT(numbersOf(*open(form)), ElementsAre(1, 2));
    EXPECT_TRUE(fs::equivalent(link, path)) << form;
    fs::remove(link);
  }
}

TEST_F(Appending, ALabelThatTheDiskHasRefusedIsSavedByTheNextClose) {
  for (const Form form : {Form{0}, Form{1}, Form{0, "sésame"}, Form{1, "sésame"}}) {
    writeNumbers(form, {1, 2, 3});
    const std::string before = readFile(path), link = folder.pathOf("link.sav");
    fs::create_hard_link(path, link);
    const auto source = open(form);
    source->GetVariable(0).SetLabel(std::string(50, 'x').c_str());
    {
      const support::FullDisk disk(before.size() + 4);
      EXPECT_EQ(ERROR_OF(source->Close()), 1202);
    }
    EXPECT_EQ(readFile(path), before) << form;
    EXPECT_THAT(numbersOf(*source), ElementsAre(1, 2, 3)) << form;
    // The failed Close must still count the label as unsaved, or this one would find nothing to
    // do.
    source->Close();
    const auto saved = open(form);
    EXPECT_EQ(std::string_view(saved->GetVariable(0).GetLabel()).size(), 50u) << form;
    EXPECT_THAT(numbersOf(*saved), ElementsAre(1, 2, 3)) << form;
    fs::remove(link);
  }
}

TEST_F(Appending, UnderADictionaryInAnotherOrderThereAreNoNewCases) {
  const std::string other = folder.pathOf("other.sav");
  for (const auto& [name, first, second] :
       {std::tuple(path, "age", "pay"), {other, "pay", "age"}}) {
    const auto file = newFile(name, {});
    addVariable(*file, first);
    addVariable(*file, second);
    file->AddCase(DORV_Case(*file));
    file->Close();
  }
  const std::string before = readFile(path);
  const auto source = open();
  // Both files have the same two variables, but a case is a row of cells: in the other order, a
  // value for pay would land in the column of age.
  source->CopyDictionary(SystemFileDataSource(other, "", false));
  EXPECT_EQ(ERROR_OF(source->AddCase(DORV_Case(*source))), 1209);
  EXPECT_EQ(readFile(path), before);
}

TEST_F(Appending, AReadOnlyFolderAndAnotherOwnerAreNoObstacle) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  for (const Form form : kPlainForms) {
    writeNumbers(form, {1});
    chmod(path.c_str(), 0666);
    ASSERT_EQ(chown(path.c_str(), kSomebody, kSomebody), 0);
    // With mode 0755 this user can't create a file in root's folder. With 01777 the next user can,
    // but the sticky bit keeps them from replacing a file that belongs to somebody else.
    chmod(folder.path().c_str(), 0755);
    EXPECT_EQ(appendAs(kSomebody), 0) << form;
    chmod(folder.path().c_str(), 01777);
    EXPECT_EQ(appendAs(kSomebodyElse), 0) << form;
    EXPECT_EQ(numbersOf(*open()).size(), 3u);
    EXPECT_EQ(FileStatus::of(path).st_uid, kSomebody);
    EXPECT_EQ(FileStatus::of(path).st_mode & ALLPERMS, 0666u);
  }
}

TEST_F(Appending, ASaveThatFailsLeavesTheOldFile) {
  // Twelve bytes are one cell of eight and half of the next, so the first case can be read and the
  // second raises error 1205 in the middle of the save.
  const std::string torn =
      folder.write("torn.sav", header(0, 2) + variable("X") + kEnd + std::string(12, '\0'));
  const SystemFileDataSource source(torn, "", false);
  // Owns the file, so the error destroys it unclosed with a case already added. That must not
  // change what is on disk.
  const auto copySource = [&](const std::unique_ptr<SystemFileDataSource> file) {
    for (const Cases cases(source.MakeIterator(nullptr)); cases->NextCase();)
      file->AddRow(cases->GetObsPointer(0));
  };
  for (const bool isLinked : {false, true}) {
    for (const Form form : isLinked ? std::span<const Form>(kPlainForms) : kAllForms) {
      writeNumbers(form, {1, 2});
      const std::string before = readFile(path);
      if (isLinked) fs::create_hard_link(path, folder.pathOf("link.sav"));
      auto file = newFile(path, form);
      addVariable(*file, "x");
      EXPECT_EQ(ERROR_OF(copySource(std::move(file))), 1205);
      EXPECT_EQ(readFile(path), before) << form;
      EXPECT_EQ(ERROR_OF(copySource(open(form))), 1205);
      EXPECT_EQ(readFile(path), before) << form;
      {
        const support::FullDisk disk(before.size() - 1);
        EXPECT_EQ(ERROR_OF(writeNumbers(form, {3, 4})), 1202);
      }
      EXPECT_EQ(readFile(path), before) << form;
      fs::remove(folder.pathOf("link.sav"));
    }
  }
}

TEST_F(Appending, OfAFileThatHasToStayAKillLeavesTheOldOrTheNewContent) {
  const std::vector<double> added(2'000, 0.5);
  for (const bool isFolderClosed : {false, true}) {
    if (isFolderClosed && geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
    const std::string place =
        isFolderClosed ? DorvUserStashrooms::Instance()[0].GetU8() : folder.path();
    for (const Form form : kPlainForms) {
      writeNumbers(form, {1, 2.5, 3});
      const std::string link = folder.pathOf("link.sav");
      const std::string start = ".saved" + std::to_string(FileStatus::of(path).st_ino);
      fs::create_hard_link(path, link);
      chmod(folder.path().c_str(), 0755);
      const auto save = [&] {
        if (isFolderClosed && (chown(path.c_str(), kSomebody, -1) != 0 || seteuid(kSomebody) != 0))
          _exit(1);
        writeNumbers(form, added);
      };
      const auto isWhole = [&](const std::string& file) {
        return readFile(file).starts_with("$FL") &&
               numbersOf(SystemFileDataSource(file, "", false)) == added;
      };
      const auto copy = [&] {
        for (const std::string& name : listFolder(place)) {
          if (name.starts_with(start)) return platform::joinPath(place, name);
        }
        return std::string();
      };

      std::string beside;
      SteppedProcess saver(save);
      while (saver.step()) {
        // While the file is overwritten it lacks its first bytes, and then a copy must lie beside
        // it. The last content seen there is compared with the finished file.
        if (!readFile(path).starts_with("$FL")) beside = readFile(copy());
      }
      EXPECT_TRUE(saver.hasSucceeded());
      EXPECT_TRUE(isWhole(path)) << form;
      EXPECT_EQ(readFile(path), beside) << form;
      EXPECT_EQ(copy(), "") << form;

      {
        // The file already holds what this second save writes again, so a difference means that
        // overwriting has begun. The kill comes there, and the copy left behind must be the whole
        // new content.
        SteppedProcess killed(save);
        while (readFile(path) == beside) ASSERT_TRUE(killed.step());
      }
      EXPECT_EQ(ERROR_OF(open()), 1204) << form;
      const std::string left = copy();
      ASSERT_TRUE(isWhole(left)) << form;
      writeNumbers(form, {4});
      // The result tells whether the copy was still there: the next save clears it from the file's
      // own folder, but not from the temporary one.
      EXPECT_EQ(fs::remove(left), isFolderClosed) << form;
      fs::remove(link);
    }
  }
}

TEST_F(Appending, WithNoPlaceForASecondFileOnlyPlainCasesCanBeAdded) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const auto succeeds = [&](auto work) {
    // Giving up the temporary folders and the user is confined to this process, so the test itself
    // stays root and keeps its folders.
    SteppedProcess writer([&] {
      auto& temporaryFolders = DorvUserStashrooms::Instance();
      while (temporaryFolders.Size() > 0) temporaryFolders.Erase(0);
      if (seteuid(kSomebody) == 0) work();
    });
    while (writer.step()) continue;
    return writer.hasSucceeded();
  };
  for (const Form form : kPlainForms) {
    writeNumbers(form, {1});
    const std::string before = readFile(path);
    ASSERT_EQ(chown(path.c_str(), kSomebody, kSomebody), 0);
    chmod(folder.path().c_str(), 0755);
    EXPECT_FALSE(succeeds([&] { writeNumbers(form, {3}); }));
    EXPECT_FALSE(succeeds([&] {
      const support::FullDisk disk(before.size() + 4);
      addNumbers(*open(), {0.1, 0.2, 0.3});
    }));
    EXPECT_FALSE(succeeds([&] {
      // The error comes while an added case is unsaved, and the file is destroyed without a Close.
      // The case must not get into it.
      const auto file = open();
      addOne(*file, 4);
      char name[64];
      file->GetCompatName("missing", name);  // raises an error
    }));
    EXPECT_EQ(readFile(path), before) << form;
    // With compression 2 even an added case needs a second file, so the append is refused and the
    // count stays at one.
    EXPECT_EQ(succeeds([&] { addNumbers(*open(), {2}); }), form.compression != 2);
    EXPECT_EQ(numbersOf(*open()).size(), form.compression != 2 ? 2u : 1u);
  }

  // What a killed writer has left doesn't pass for a whole file afterwards.
  const auto unfinished = newFile(folder.pathOf("new.sav"), {});
  addVariable(*unfinished, "x");
  // The dictionary is on disk, but the file hasn't been closed, as after a kill. The failed append
  // has to put back these very bytes.
  unfinished->CommitDictionary();
  const std::string before = readFile(folder.pathOf("new.sav"));
  platform::writeFile(path, before);
  EXPECT_FALSE(succeeds([&] {
    const support::FullDisk disk(before.size() + 4);
    addNumbers(*open(), {0.1, 0.2, 0.3});
  }));
  EXPECT_EQ(readFile(path), before);
}

TEST_F(Appending, WhereNothingCanTakeItsPlaceAFileIsSavedInPlace) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const std::string link = folder.pathOf("link.sav");
  const auto saveAs = [&](uid_t user, double number) {
    EXPECT_EQ(seteuid(user), 0);
    const int error = ERROR_OF(writeNumbers({}, {number}));
    EXPECT_EQ(seteuid(0), 0);
    EXPECT_EQ(error, 0);
    EXPECT_THAT(numbersOf(*open()), ElementsAre(number));
    EXPECT_EQ(FileStatus::of(path).st_uid, kSomebody);
  };
  writeNumbers({}, {1, 2, 3});
  ASSERT_EQ(chown(path.c_str(), kSomebody, kSomebody), 0);
  chmod(path.c_str(), 0666);
  chmod(folder.path().c_str(), 0755);
  saveAs(kSomebody, 4);
  EXPECT_EQ(seteuid(kSomebody), 0);
  EXPECT_THAT(
      [&] {
        const support::FullDisk disk(0);
        writeNumbers({}, {5});
      },
      testing::Throws<ErrorText>(testing::Field(
          &ErrorText::_text, testing::HasSubstr(DorvUserStashrooms::Instance()[0].GetU8()))));
  EXPECT_EQ(seteuid(0), 0);
  // The folder now admits a new file, but it would belong to user 4712. Writing in place keeps the
  // owner 4711.
  chmod(folder.path().c_str(), 0777);
  saveAs(kSomebodyElse, 5);
  chmod(path.c_str(), 0622);  // which its writer can't read
  EXPECT_EQ(seteuid(kSomebodyElse), 0);
  EXPECT_EQ(ERROR_OF(writeNumbers({}, {6})), 0);
  EXPECT_EQ(seteuid(0), 0);
  fs::create_hard_link(path, link);
  saveAs(0, 7);
  EXPECT_EQ(readFile(link), readFile(path));
}

TEST_F(Appending, WritingFollowsTheFileWhenItsNameNoLongerDoes) {
  const std::string moved = folder.pathOf("moved.sav");
  for (const Form form : {Form{0}, Form{1}, Form{2}, Form{1, "sésame"}}) {
    fs::current_path(folder.path());
    const auto file = newFile("survey.sav", form);
    addVariable(*file, "x");
    addOne(*file, 1);
    // The file was created by a relative name, which after this change of folder leads elsewhere.
    fs::current_path("/");
    file->Close();

    addOne(*file, 2);
    fs::rename(path, moved);
    // The open file is now called moved.sav, and another has its old name. The 2 must go into the
    // former and leave the latter as it is.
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
  for (const bool isNew : {false, true}) {
    for (const Form form : {Form{2}, Form{1, "sésame"}}) {
      fs::remove(path);
      if (!isNew) writeNumbers(form, {1});
      const auto file = isNew ? newFile(path, form) : open(form);
      if (isNew) addVariable(*file, "x");
      addOne(*file, 2);
      // Unlike a renamed file, the old one has no name left here, so the cases have nowhere to go:
      // Close fails, spares the newcomer and leaves no temporary file behind.
      platform::replaceFile(path, "another file");
      EXPECT_EQ(ERROR_OF(file->Close()), 1202) << isNew << form;
      EXPECT_EQ(readFile(path), "another file");
      EXPECT_THAT(listFolder(folder.path()), ElementsAre("survey.sav"));
    }
  }
}

}  // namespace
}  // namespace samples
