// The ends of record files, where killed writers and editors leave their marks.
#include "engine/storage/record_files.h"

#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <signal.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <chrono>
#include <future>

#include "engine/base/connection.h"
#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/storage/file_changes.h"
#include "engine/storage/writers_file.h"
#include "platform/access_list.h"
#include "platform/lock_holders.h"
#include "platform/text.h"

namespace engine {
namespace {

class RecordFiles : public testing::Test {
 protected:
  std::string readAll() {
    RecordReader reader(FolderLock(folder_.path(), FolderLock::kRead, nullptr), file_);
    std::string lines;
    for (std::string_view line; reader.next(line);) lines.append(line) += '\n';
    return lines;
  }

  platform::TemporaryFolder folder_;
  const RecordFile file_{
      .path = folder_.pathOf("t.csv"), .fieldCount = 2, .folder = folder_.path()};
  const std::string one_ = R"(!"1","a")", two_ = R"(!"2","b""")";
};

TEST_F(RecordFiles, WhatFollowsTheLastWholeRecordIsPassedOverAndThenCutOff) {
  const std::string first = one_ + "\n", zeros(200000, '\0');
  const auto openLine = [](size_t from, size_t to) {
    std::string line = "#open from 00000000000000000000 to 00000000000000000000\n";
    for (const auto& [number, end] : {std::pair{from, 31}, {to, 55}})
      line.replace(end - std::to_string(number).size(), std::to_string(number).size(),
                   std::to_string(number));
    return line;
  };
  const struct {
    std::string content, read, keptByAppend;
  } cases[] = {
      {"", "", ""},
      {"\n\r\n", "", ""},
      {one_, first, first},
      {one_ + "\r", first, first},
      {one_ + "\r\n" + std::string(200, '\n'), first, one_ + "\r\n"},
      {first + "#", first, first},
      {first + R"(!"2")", first, first},
      {first + R"(!"2",)", first, first},
      {first + R"(!"2","b"")", first, first},
      {first + "\n" + R"(#"2",")" + std::string(3000, 'x'), first, first},
      {first + R"(#"2","b")", first, first + R"(#"2","b")" + "\n"},
      {first + zeros, first, first},
      {one_ + zeros, first, first},
      {first + R"(!"2",")" + zeros + "\n", first, first},
      {first + first + openLine(first.size(), 2 * first.size()), first, first},
      {first + first + openLine(first.size(), 2 * first.size()) + zeros + "#open fr", first, first},
      {one_ + first + openLine(one_.size(), one_.size() + first.size()), first, first},
      // Another program has changed the file since.
      {first + openLine(0, 2 * first.size()), first, first + openLine(0, 2 * first.size())},
  };
  for (const auto& [content, read, kept] : cases) {
    SCOPED_TRACE(content);
    platform::writeFile(file_.path, content);
    EXPECT_EQ(readAll(), read);
    FileChanges changes(folder_.path(), nullptr);
    changes.appendTo(file_).add(two_);
    changes.commit();
    EXPECT_EQ(platform::readFile(file_.path), kept + two_ + "\n");
  }
}

TEST_F(RecordFiles, TheLockOfAKilledProcessDoesNotLiveOnInItsChild) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t writer = fork();
  if (writer == 0) {
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    if (fork() == 0) {
      const pid_t self = getpid();
      std::ignore = write(ends[1], &self, sizeof self);
    }
    pause();
  }
  pid_t child = 0;
  ASSERT_EQ(read(ends[0], &child, sizeof child), ssize_t{sizeof child});
  platform::File folder = platform::File::open(folder_.path());
  EXPECT_FALSE(folder.tryLock(platform::File::Lock::kShared));
  kill(writer, SIGKILL);
  waitpid(writer, nullptr, 0);
  EXPECT_TRUE(folder.tryLock(platform::File::Lock::kShared));
  kill(child, SIGKILL);
  for (const int end : ends) close(end);
}

// The hole cuts one record off and begins in another, or lies between two.
TEST_F(RecordFiles, AHoleThatAPowerCutHasLeftCostsOnlyWhatItTouches) {
  for (const size_t firstBytes : {4096, 4090}) {
    std::string start = makeRecord(1, std::string(2040, 'x')) + "\n" + makeRecord(1, "") + "\n";
    start += makeRecord(2, std::string(firstBytes - start.size() - 8, 'y')) + "\n";
    start += makeRecord(3, "torn").substr(0, 4096 - firstBytes);
    const platform::File file = platform::File::open(file_.path, O_RDWR | O_CREAT | O_TRUNC);
    file.writeAt(0, start.data(), start.size());
    const std::string rest = "n\"\n" + two_ + "\n";
    std::string expected = start.substr(0, firstBytes);
    for (const size_t holeEnd : {8192, 3 * 128 << 10}) {
      file.writeAt(holeEnd, rest.data(), rest.size());
      expected += two_ + "\n";
      EXPECT_TRUE(readAll() == expected) << firstBytes << ' ' << holeEnd;
    }
    FileChanges changes(folder_.path(), nullptr);
    RecordEditor& editor = changes.edit(file_);
    std::string_view line;
    ASSERT_TRUE(editor.next(line));
    editor.replace(one_);
    changes.commit();
    EXPECT_EQ(platform::readFile(file_.path).find('\0'), std::string::npos);
    EXPECT_TRUE(readAll().ends_with(two_ + "\n"));
  }
}

// Anybody who may write a table can make one, and nobody could wait for its end.
TEST_F(RecordFiles, AHoleOfATerabyteIsPassedOver) {
  constexpr uint64_t kEnd = uint64_t{1} << 40;
  const std::string first = one_ + "\n", rest = "torn\n" + two_ + "\n";
  platform::writeFile(file_.path, first);
  const platform::File file = platform::File::open(file_.path, O_RDWR);
  file.writeAt(kEnd - 1, "", 1);
  EXPECT_EQ(readAll(), first);
  file.writeAt(kEnd, rest.data(), rest.size());
  EXPECT_EQ(readAll(), first + two_ + "\n");
  FileChanges changes(folder_.path(), nullptr);
  RecordEditor& editor = changes.edit(file_);
  for (std::string_view line; editor.next(line);)
    if (line == two_) editor.replace(one_);
  changes.commit();
  EXPECT_EQ(readAll(), first + first);
  EXPECT_LT(platform::readFile(file_.path).size(), 1u << 20);
}

// Every line that ends in up to eight quotes, commas and letters, before and across a window's end.
TEST(RecordFields, FindingAheadChangesNothing) {
  constexpr size_t kFields = 4;
  const auto fieldsOf = [](std::string_view line, size_t ahead) {
    RecordFields fields(kFields);
    fields.start(line);
    fields.findAhead(ahead);
    std::string found;
    for (size_t i = 0; i < kFields && fields.find(i); ++i)
      found.append(fields.find(i)->raw()) += fields.find(i)->hasQuotes ? '+' : '|';
    return found + (fields.isComplete() ? "whole" : "");
  };
  std::vector<std::string> ends{""};
  for (size_t i = 0; ends[i].size() < 8; ++i) {
    for (const char c : {'"', ',', 'a'}) ends.push_back(ends[i] + c);
  }
  std::string nextLines = "\n";
  while (nextLines.size() < RecordFields::kWindowBytes) nextLines += R"(",")";
  for (const std::string& start : {std::string("!"), R"(!"1",")" + std::string(55, 'x')}) {
    for (const std::string& end : ends) {
      const std::string buffer = start + end + nextLines;
      const std::string_view line(buffer.data(), start.size() + end.size());
      ASSERT_EQ(fieldsOf(line, kFields), fieldsOf(line, 0)) << line;
    }
  }
}

TEST_F(RecordFiles, ABlankOrOverlongLineIsAnError) {
  for (const std::string& content :
       {one_ + "\n\n" + two_, std::string(kMaxRecordBytes + 1, '!') + "\n",
        one_ + "\n" + std::string(300000, '!')}) {
    platform::writeFile(file_.path, content);
    EXPECT_THROW(readAll(), Failure);
  }
}

TEST_F(RecordFiles, AChangeIsMarkedForThoseWhoCannotTellWhoMakesIt) {
  const std::string mark = folder_.pathOf(".change");
  const auto isMarked = [&] {
    return platform::isRecordLocked(platform::File::open(mark, O_PATH).descriptor());
  };
  {
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    EXPECT_TRUE(isMarked());
  }
  EXPECT_FALSE(isMarked());
}

TEST_F(RecordFiles, WhatRootMarksAChangeWithBelongsToTheFoldersOwner) {
  constexpr uid_t kOwner = 4711;
  if (chown(folder_.path().c_str(), kOwner, -1) != 0) GTEST_SKIP() << "Only root can do that.";
  { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); }
  EXPECT_EQ(platform::FileStatus::ofEntry(folder_.pathOf(".change")).st_uid, kOwner);
}

// As in a public one on a file server, whose group few are in.
TEST_F(RecordFiles, InAFolderForEverybodyTheMarkIsForEverybody) {
  constexpr uid_t kGuest = 4711;
  constexpr gid_t kOthersGroup = 4712;
  const auto folder = platform::File::open(folder_.path(), O_RDONLY | O_DIRECTORY);
  if (fchown(folder.descriptor(), -1, kOthersGroup) != 0 ||
      fchmod(folder.descriptor(), ACCESSPERMS) != 0 || seteuid(kGuest) != 0)
    GTEST_SKIP() << "Only root can do that.";
  const platform::File mark = makeWritersFile(folder, "mark");
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_TRUE(platform::FileStatus::of(mark.descriptor()).st_mode & S_IWOTH);
}

TEST_F(RecordFiles, TheMarkIsOnlyForThoseWhoMayWriteTheFolder) {
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kNobody = -1;
  constexpr gid_t kWriters = 4711, kReaders = 4712;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    posix_acl_xattr_entry entries[6] = {{ACL_USER_OBJ, 7, kNoId}, {ACL_GROUP_OBJ, 5, kNoId},
                                        {ACL_GROUP, 7, kWriters}, {ACL_GROUP, 5, kReaders},
                                        {ACL_MASK, 7, kNoId},     {ACL_OTHER, 0, kNoId}};
  } list;
  const gid_t ofFolder = platform::FileStatus::of(folder_.path()).st_gid;
  const std::string mark = folder_.pathOf(".change");
  for (const char* kind : {platform::kAccessListAttribute, "system.posix_acl_default"}) {
    if (setxattr(folder_.path().c_str(), kind, &list, sizeof list, 0) != 0)
      GTEST_SKIP() << "This file system has no access control lists.";
    unlink(mark.c_str());
    { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); }
    for (const gid_t group : {ofFolder, kReaders})
      EXPECT_FALSE(platform::hasRight({kNobody, group, {}}, mark, R_OK)) << kind << group;
  }
  EXPECT_TRUE(platform::hasRight({kNobody, kWriters, {}}, mark, W_OK));
}

// As after chmod -R a+r.
TEST_F(RecordFiles, WhoeverMayOnlyReadTheMarkKeepsNobodyOutByLockingIt) {
  const platform::File reader = platform::File::open(folder_.write(".change", ""), O_RDONLY);
  struct flock lock {};
  lock.l_type = F_RDLCK;
  ASSERT_EQ(fcntl(reader.descriptor(), F_OFD_SETLK, &lock), 0);
  EXPECT_NO_THROW(FolderLock(folder_.path(), FolderLock::kChange, nullptr));
}

// As by a machine that the folder is served to, whom the folder's own lock doesn't keep out.
TEST_F(RecordFiles, AMarkThatIsInUseIsRespectedByWhoeverCannotOpenIt) {
  constexpr uid_t kGuest = 4711;
  const auto folder = platform::File::open(folder_.path(), O_RDONLY | O_DIRECTORY);
  ChangeMark ofAnother(folder, false), ofGuest(folder, false);
  ASSERT_TRUE(ofAnother.tryTake());
  if (fchmod(folder.descriptor(), ACCESSPERMS) != 0 || seteuid(kGuest) != 0)
    GTEST_SKIP() << "Only root can do that.";
  const bool isTakenTwice = ofGuest.tryTake();
  ofAnother.leave();
  const bool isTakenLater = ofGuest.tryTake();
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_FALSE(isTakenTwice);
  EXPECT_TRUE(isTakenLater);
}

TEST_F(RecordFiles, AChangeIsWaitedForThoughItsMakerLooksLikeAStranger) {
  const auto change = [&] { const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr); };
  const pid_t maker = fork();
  if (maker == 0) {
    // As a program that has its rights from its file. Who calls it could not write here.
    constexpr uid_t kCaller = 4711;
    if (setresuid(kCaller, 0, 0) != 0) _exit(EXIT_FAILURE);
    const FolderLock lock(folder_.path(), FolderLock::kChange, nullptr);
    raise(SIGSTOP);
    _exit(EXIT_SUCCESS);
  }
  int status;
  waitpid(maker, &status, WUNTRACED);
  if (!WIFSTOPPED(status)) GTEST_SKIP() << "Only root can act as other users.";
  auto next = std::async(std::launch::async, change);
  constexpr std::chrono::milliseconds kLongerThanADetour(600);
  EXPECT_EQ(next.wait_for(kLongerThanADetour), std::future_status::timeout);
  kill(maker, SIGCONT);
  waitpid(maker, &status, 0);
  next.get();
}

TEST_F(RecordFiles, WhoeverCannotOpenTheFolderLearnsWhy) {
  const Settings settings;
  DamTls context(settings);
  const ContextScope scope(context);
  EXPECT_THROW(FolderLock(folder_.pathOf("none"), FolderLock::kChange, nullptr), Failure);
  EXPECT_NE(context.ownErrors[0].text.find(platform::systemErrorText(ENOENT)), std::string::npos);
}

TEST_F(RecordFiles, AnEditorKeepsEveryLineAcrossBufferBoundaries) {
  constexpr int kRecords = 30000, kFirstChanged = 20000;
  std::string before, after;
  for (int i = 0; i < kRecords; ++i) {
    const std::string fields = makeRecord(i, std::string(i % 23, '"')).substr(1) + "\n";
    before += (i % 5 ? "!" : "#") + fields;
    after += i % 5 == 0                         ? "#" + fields
             : i >= kFirstChanged && i % 7 == 0 ? "#" + fields + one_ + "\n"
                                                : "!" + fields;
  }
  before.pop_back();
  platform::writeFile(file_.path, before);

  FileChanges changes(folder_.path(), nullptr);
  RecordEditor& editor = changes.edit(file_);
  for (std::string_view line; editor.next(line);) {
    const int number = std::atoi(&line[2]);
    if (number >= kFirstChanged && number % 7 == 0) editor.replace(one_);
  }
  changes.commit();
  EXPECT_TRUE(platform::readFile(file_.path) == after);
}

// The names lie at every place of a block and of a buffer. A Kelvin sign is a K in capitals.
TEST_F(RecordFiles, ASearchForANameMissesNone) {
  constexpr int kRecords = 30000;
  const std::string names[] = {"task",  "TASK",   "tas\u212A", "tank",
                               "tasks", "a task", "t\"sk",     "x"};
  std::string content;
  for (int i = 0; i < kRecords; ++i)
    content += makeRecord(std::string(i % 67, 'p'), i % 50 ? "other" : names[i / 50 % 8]) + "\n";
  for (const std::u16string name : {u"Task", u"tas\u212A", u"t\"sk", u"X", u"none"}) {
    SCOPED_TRACE(platform::toUtf8(name));
    platform::writeFile(file_.path, content);
    const auto remove = [&](const NameSearch* search) {
      FileChanges changes(folder_.path(), nullptr);
      RecordEditor& editor = changes.edit(file_);
      int shown = 0, removed = 0;
      for (std::string_view line; editor.next(line, search); ++shown) {
        RecordFields fields(file_.fieldCount);
        fields.start(line);
        char buffer[kMaxFieldBytes];
        const std::string_view field = fields.find(1)->unquoted(buffer);
        if (!platform::equalsIgnoreCase(platform::toUtf16(field), name)) continue;
        editor.remove();
        ++removed;
      }
      if (search) changes.commit();
      return std::pair(shown, removed);
    };
    const auto [all, wanted] = remove(nullptr);
    const NameSearch search(name);
    const auto [shown, removed] = remove(&search);
    EXPECT_EQ(removed, wanted);
    EXPECT_EQ(shown < all / 2, name != u"tas\u212A" && name != u"t\"sk");
    EXPECT_EQ(remove(nullptr), std::pair(all - wanted, 0));
  }
}

// Enough statements and long records that their changes go beyond what waits in memory, once in the
// middle of a walk. The model has the records as each statement should find them.
TEST_F(RecordFiles, StatementsInTurnSeeEachOthersChangesAndAFailedOneLeavesNone) {
  constexpr size_t kRecords = 6000;
  std::vector<std::string> model;
  std::string content;
  for (size_t i = 0; i < kRecords; ++i) {
    model.push_back(makeRecord(static_cast<int>(i), ""));
    content += "#" + one_.substr(1) + "\n" + model.back() + "\n";
  }
  platform::writeFile(file_.path, content);

  FileChanges changes(folder_.path(), nullptr);
  for (int statement = 0; statement < 9; ++statement) {
    SCOPED_TRACE(statement);
    const bool fails = statement % 3 == 1;
    const std::string value(statement == 6 ? 2000 : 300, static_cast<char>('a' + statement));
    RecordEditor& editor = changes.edit(file_);
    std::vector<std::string> after;
    size_t number = 0;
    for (std::string_view line; editor.next(line); ++number) {
      ASSERT_EQ(line, model[number]);
      if (number % 11 == static_cast<size_t>(statement)) {
        editor.remove();
        continue;
      }
      if (number % 2 == 0) {
        after.push_back(makeRecord(static_cast<int>(number), value));
        editor.replace(after.back());
      } else {
        after.emplace_back(line);
      }
    }
    ASSERT_EQ(number, model.size());
    fails ? changes.dropStatement() : changes.keepStatement();
    if (!fails) model = after;
  }
  changes.commit();
  std::string expected;
  for (const std::string& record : model) expected += record + "\n";
  EXPECT_TRUE(readAll() == expected);
}

// Deleted records and holes may go on for hours, and never get to the statement.
TEST_F(RecordFiles, AStatementThatIsToStopReadsNoFurtherButWhatItHasKeptIsWritten) {
  XmTree tree;
  DamConn connection(tree, threadContext());
  DamStmt statement(connection, tree);
  platform::writeFile(file_.path, one_ + "\n");
  FileChanges changes(folder_.path(), &statement);
  std::string_view line;
  RecordEditor& editor = changes.edit(file_);
  ASSERT_TRUE(editor.next(line));
  editor.replace(two_);
  changes.keepStatement();
  statement.cancelled = true;
  EXPECT_THROW(changes.edit(file_).next(line), Failure);
  changes.dropStatement();
  changes.commit();
  EXPECT_EQ(readAll(), two_ + "\n");
}

TEST_F(RecordFiles, DeletedRecordsGoOnceTheyOutnumberTheOthers) {
  const auto update = [&] {
    FileChanges changes(folder_.path(), nullptr);
    RecordEditor& editor = changes.edit(file_);
    std::string_view line;
    ASSERT_TRUE(editor.next(line));
    editor.replace(two_);
    changes.commit();
  };
  const std::string dead = "#" + one_.substr(1) + "\n", live = two_ + "\n";
  platform::writeFile(file_.path, one_ + "\n" + live);
  update();
  EXPECT_EQ(platform::readFile(file_.path), dead + live + live);
  update();
  update();
  EXPECT_EQ(platform::readFile(file_.path), live + live);
}

}  // namespace
}  // namespace engine
