// What a file of records has, whatever killed writers and power cuts have left in it, and how its
// records are changed.
#include "engine/storage/record_files.h"

#include <gtest/gtest.h>

#include "engine/base/connection.h"
#include "engine/base/statement.h"
#include "engine/storage/file_changes.h"
#include "platform/text.h"

namespace engine {
namespace {

// Each test writes the raw bytes of one file with two fields, changes it through FileChanges, and
// compares either the raw bytes or what readAll() finds live. The second sample record ends in a
// doubled quote, so that the end of a field is not mistaken.
class RecordFiles : public testing::Test {
 protected:
  std::string readAll() {
    RecordReader reader(FolderLock(folder_.path(), FolderLock::kRead, nullptr), file_);
    std::string lines;
    for (std::string_view line; reader.next(line);) lines.append(line) += '\n';
    return lines;
  }

  // Must stay ahead of file_, whose paths are made from it.
  platform::TemporaryFolder folder_;
  const RecordFile file_{
      .path = folder_.pathOf("t.csv"), .fieldCount = 2, .folder = folder_.path()};
  const std::string one_ = R"(!"1","a")", two_ = R"(!"2","b""")";
};

TEST_F(RecordFiles, WhatFollowsTheLastWholeRecordIsPassedOverAndThenCutOff) {
  const std::string first = one_ + "\n", zeros(200000, '\0');
  // Writes each number right-aligned over its 20 zeros, which end at offsets 31 and 55. For 9 and
  // 18, the 9 goes to offset 30 and the 18 to 53.
  const auto openLine = [](size_t from, size_t to) {
    std::string line = "#open from 00000000000000000000 to 00000000000000000000\n";
    for (const auto& [number, end] : {std::pair{from, 31}, {to, 55}})
      line.replace(end - std::to_string(number).size(), std::to_string(number).size(),
                   std::to_string(number));
    return line;
  };
  // The last member is what is still there ahead of the appended record. A last record without a
  // line end is whole and gets one, while one with too few fields is cut off. An open line from 9
  // to 18 that lies at 18 takes back the record at 9. One from 0 to 18 that lies at 9 doesn't
  // count, and stays like any deleted record.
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
    // Compares raw bytes, since readAll() would also pass over an end that had not been cut off.
    EXPECT_EQ(platform::readFile(file_.path), kept + two_ + "\n");
  }
}

// The hole cuts one record off and begins in another, or lies between two.
TEST_F(RecordFiles, AHoleThatAPowerCutHasLeftCostsOnlyWhatItTouches) {
  for (const size_t firstBytes : {4096, 4090}) {
    std::string start = makeRecord(1, std::string(2040, 'x')) + "\n" + makeRecord(1, "") + "\n";
    // The 8 are the bytes around the text of record 2, its line end included, so the whole records
    // end exactly at firstBytes. With 4090, the first 6 bytes of record 3 follow and reach the
    // hole at 4096; with 4096, none do.
    start += makeRecord(2, std::string(firstBytes - start.size() - 8, 'y')) + "\n";
    start += makeRecord(3, "torn").substr(0, 4096 - firstBytes);
    const platform::File file = platform::File::open(file_.path, O_RDWR | O_CREAT | O_TRUNC);
    file.writeAt(0, start.data(), start.size());
    const std::string rest = "n\"\n" + two_ + "\n";
    std::string expected = start.substr(0, firstBytes);
    // The second end is 393216, three transfer buffers into the file. The first hole is still
    // there by then, so the second round reads across both and finds the record behind each.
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
    // Replacing one record rewrites the file, and the holes must not be copied along as zeros.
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
  // Writes the zero byte that ends the empty string, so the file is exactly a terabyte long with
  // nothing behind the hole yet.
  file.writeAt(kEnd - 1, "", 1);
  EXPECT_EQ(readAll(), first);
  // The line right behind a hole may be the rest of a record that it cut, so "torn" is passed over
  // and the record after it counts.
  file.writeAt(kEnd, rest.data(), rest.size());
  EXPECT_EQ(readAll(), first + two_ + "\n");
  FileChanges changes(folder_.path(), nullptr);
  RecordEditor& editor = changes.edit(file_);
  for (std::string_view line; editor.next(line);)
    if (line == two_) editor.replace(one_);
  changes.commit();
  EXPECT_EQ(readAll(), first + first);
  // The successor must hold the lines without the hole, or it would take a terabyte.
  EXPECT_LT(platform::readFile(file_.path).size(), 1u << 20);
}

TEST_F(RecordFiles, ABlankOrOverlongLineIsAnError) {
  // Blank lines at the end of a file are passed over, but here a whole record follows one.
  // Likewise a torn end of 3000 bytes is passed over in the first test, while one of 300,000 is an
  // error.
  for (const std::string& content :
       {one_ + "\n\n" + two_, std::string(kMaxRecordBytes + 1, '!') + "\n",
        one_ + "\n" + std::string(300000, '!')}) {
    platform::writeFile(file_.path, content);
    EXPECT_THROW(readAll(), Failure);
  }
}

TEST_F(RecordFiles, AnEditorKeepsEveryLineAcrossBufferBoundaries) {
  constexpr int kRecords = 30000, kFirstChanged = 20000;
  std::string before, after;
  for (int i = 0; i < kRecords; ++i) {
    // Up to 22 quotes, which are doubled in the file, vary the length of the lines so that they
    // cross the buffers' ends at different places.
    const std::string fields = makeRecord(i, std::string(i % 23, '"')).substr(1) + "\n";
    before += (i % 5 ? "!" : "#") + fields;
    after += i % 5 == 0                         ? "#" + fields
             : i >= kFirstChanged && i % 7 == 0 ? "#" + fields + one_ + "\n"
                                                : "!" + fields;
  }
  // The last record has no line end, and the successor must supply it.
  before.pop_back();
  platform::writeFile(file_.path, before);

  FileChanges changes(folder_.path(), nullptr);
  RecordEditor& editor = changes.edit(file_);
  for (std::string_view line; editor.next(line);) {
    // Skips the mark and the opening quote; the number ends at the closing one.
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
  // Every 50th record has one of the eight names, so each occurs 75 times. The first field, 0 to
  // 66 bytes long, shifts where they lie.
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
      // Without a search nothing is committed, so the first call only counts and leaves the file
      // as it was for the second.
      if (search) changes.commit();
      return std::pair(shown, removed);
    };
    const auto [all, wanted] = remove(nullptr);
    const NameSearch search(name);
    const auto [shown, removed] = remove(&search);
    EXPECT_EQ(removed, wanted);
    // For most names the search must pass over more than half of the records. For the one with the
    // Kelvin sign and the one with a quote, which the file holds doubled, it must still show at
    // least half.
    EXPECT_EQ(shown < all / 2, name != u"tas\u212A" && name != u"t\"sk");
    // A walk without a search confirms that just the wanted records have gone.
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
    // A deleted record stands ahead of each live one, so the two kinds are equal in number, and a
    // single edit is enough for the next state to leave the deleted ones out.
    content += "#" + one_.substr(1) + "\n" + model.back() + "\n";
  }
  platform::writeFile(file_.path, content);

  FileChanges changes(folder_.path(), nullptr);
  for (int statement = 0; statement < 9; ++statement) {
    SCOPED_TRACE(statement);
    const bool fails = statement % 3 == 1;
    // An edit in statement 6 counts for about 2100 bytes, in the others for about 400.
    const std::string value(statement == 6 ? 2000 : 300, static_cast<char>('a' + statement));
    RecordEditor& editor = changes.edit(file_);
    std::vector<std::string> after;
    size_t number = 0;
    for (std::string_view line; editor.next(line); ++number) {
      // Counts the records that this walk shows, not the numbers in them, since earlier statements
      // have removed some.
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
    // After statements 1, 4 and 7, which are dropped, the model stays as it was, and the next walk
    // must find it so.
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
  // The next walk fails and is dropped, but the commit must read the file again to write what the
  // first one kept. RecordEditor::finish() therefore stops heeding the statement.
  statement.cancelled = true;
  EXPECT_THROW(changes.edit(file_).next(line), Failure);
  changes.dropStatement();
  changes.commit();
  EXPECT_EQ(readAll(), two_ + "\n");
}

TEST_F(RecordFiles, DeletedRecordsGoOnceTheyOutnumberTheOthers) {
  // Replaces the first live record, which adds one deleted record and leaves the number of live
  // ones at two.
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
  // Before this update there is 1 deleted record, and 1 + 1 is not more than 2, so they stay.
  // Before the last there are 2, and 2 + 1 is more, so they all go.
  update();
  update();
  EXPECT_EQ(platform::readFile(file_.path), live + live);
}

}  // namespace
}  // namespace engine
