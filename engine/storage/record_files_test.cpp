// The ends of record files, where killed writers and editors leave their marks.
#include "engine/storage/record_files.h"

#include <gtest/gtest.h>

#include "engine/base/errors.h"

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
  const RecordFile file_{folder_.pathOf("t.csv"), 2};
  const std::string one_ = R"(!"1","a")", two_ = R"(!"2","b""")";
};

TEST_F(RecordFiles, WhatFollowsTheLastWholeRecordIsPassedOverAndThenCutOff) {
  const std::string first = one_ + "\n";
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

TEST_F(RecordFiles, ABlankOrOverlongLineIsAnError) {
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

}  // namespace
}  // namespace engine
