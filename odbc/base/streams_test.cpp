// Sinks, sources, the temporary store, and the files under them.
#include "odbc/base/streams.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <random>

#include "odbc/base/temporary_file.h"
#include "odbc/base/test_support.h"
#include "platform/paths.h"
#include "tests/support/full_disk.h"

namespace odbc {
namespace {

std::string randomBytes(size_t count) {
  static std::mt19937 random(3);
  std::string bytes(count, '\0');
  for (char& byte : bytes) byte = random();
  return bytes;
}

TEST(Streams, EveryKindGivesBackWhatItWasGivenAndForgetsItAfterwards) {
  char block[1000];
  KvMemorySink memory(block);
  KvMultiMemorySink chain(64);
  KvTmpFileSink file(64);
  for (KvDataSink* sink : std::initializer_list<KvDataSink*>{&memory, &chain, &file}) {
    // 1000 fills the caller's block to the last byte; 64 and 65 lie on either side of the edge of
    // a block or buffer.
    for (const size_t size : {1000, 0, 64, 65, 128, 7}) {
      const std::string value = randomBytes(size);
      // Pieces of 50 do not fit evenly into 64, so writes are split across blocks: the second as
      // 14 and 36.
      for (size_t at = 0; at < size; at += 50)
        ASSERT_TRUE(sink->write(&value[at], std::min<size_t>(50, size - at)));
      EXPECT_EQ(file.hasFile(), sink == &file && size > 64);

      const auto source = sink->source();
      std::string read, lent;
      for (char piece[37]; source->more();)
        read.append(piece, source->read(piece, sizeof piece).value());
      source->rewind();
      while (source->more()) lent += source->nextBuffer().value();
      EXPECT_EQ(read, value);
      EXPECT_EQ(lent, value);
      size % 2 ? sink->close() : sink->rewind();
    }
  }
  ASSERT_TRUE(memory.write(randomBytes(1001).data(), 1001));
  EXPECT_TRUE(memory.truncated());
}

TEST(TemporaryStore, ReadsWhatWasWrittenAnywhere) {
  KvTmpFile store;
  // Exactly the 16 pages of the cache, two for each of its 8 sets, so none has to leave.
  std::string model = randomBytes(KvTmpFile::kCacheSize);
  ASSERT_TRUE(store.write(0, model.data(), model.size()));
  EXPECT_FALSE(store.hasFile());
  // The added zeros stand for what was never written. The furthest access ends at 139 * 2048 +
  // 4999 = 289671, within the model.
  model.resize(300'000);
  std::mt19937 random(4);
  for (int round = 0; round < 600; ++round) {
    // Odd rounds start at a page boundary and every fifth round takes 2048 bytes, so some writes
    // cover exactly one page and skip loading its old bytes.
    const size_t count = round % 5 ? random() % 5000 : 2048,
                 offset = random() % 140 * (round % 2 ? 2048 : 2001);
    std::string bytes = randomBytes(count);
    if (random() % 2) {
      ASSERT_TRUE(store.write(offset, bytes.data(), count));
      model.replace(offset, count, bytes);
    } else {
      ASSERT_TRUE(store.read(offset, bytes.data(), count));
      ASSERT_TRUE(bytes == model.substr(offset, count)) << round;
    }
  }
  EXPECT_TRUE(store.hasFile());
  store.reset();
  EXPECT_FALSE(store.hasFile());
}

TEST(TemporaryStore, AFullDiskIsReportedAndLeavesNoFile) {
  CapturedErrors errors;
  const platform::TemporaryFolder folder;
  const std::string oldFolder = platform::temporaryFolder(), value = randomBytes(200'000);
  setenv("TMPDIR", folder.path().c_str(), 1);
  KvTmpFile store;
  KvTmpFileSink sink;
  errors.keepAll = true;
  bool written;
  {
    const support::FullDisk disk(10'000);
    // Both values outgrow their memory of 32768 and 65536 bytes. The sink is tried only if the
    // store failed, so the two errors prove that both did.
    written = store.write(0, value.data(), value.size()) || sink.write(value.data(), value.size());
  }
  setenv("TMPDIR", oldFolder.c_str(), 1);
  EXPECT_FALSE(written);
  EXPECT_EQ(errors.takeTexts(), "Insufficient disk space.|Insufficient disk space.");
  // The store and the sink are still alive here, so the folder must be empty before their
  // destructors run.
  EXPECT_TRUE(platform::listFolder(folder.path()).empty());
}

TEST(Files, FailuresNameTheFile) {
  CapturedErrors errors;
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("a", "text"), missing = folder.pathOf("b");
  KvFile file, second;
  EXPECT_FALSE(file.open(path, KvFile::kCreate | KvFile::kExclusive));
  EXPECT_EQ(errors.takeTexts(), "Cannot create file '" + path + "'.");
  EXPECT_FALSE(bosTruncateFile(missing, 0));
  EXPECT_EQ(errors.takeTexts(), "File not found '" + missing + "'.");
  EXPECT_TRUE(bosFileDelete(missing));
  ASSERT_TRUE(file.open(path, KvFile::kDenyAll));
  // The lock holds between two handles of one process too.
  EXPECT_FALSE(second.open(path, KvFile::kDenyWrite));
  errors.clear();
  EXPECT_FALSE(file.write("x"));
  EXPECT_EQ(errors.takeTexts(), "Invalid file handle.");
  EXPECT_TRUE(second.open("sh", KvFile::kSearchPath));
  // Linux opens this device for writing, but answers each write with a full disk.
  ASSERT_TRUE(file.open("/dev/full", KvFile::kReadWrite));
  EXPECT_FALSE(file.write("x"));
  EXPECT_EQ(errors.takeTexts(), "Insufficient disk space.");
}

TEST(Files, AreWrittenWhereTheyStandAndCanBeCut) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("a", "abcdef");
  KvFile file;
  ASSERT_TRUE(file.open(path, KvFile::kReadWrite));
  EXPECT_EQ(file.seek(-4, SEEK_END), 2u);
  // Writes at 2, where seek() left the position: "abcdef" becomes "abXdef", then is cut to 4
  // bytes.
  EXPECT_TRUE(file.write("X"));
  EXPECT_TRUE(bosTruncateFile(path, 4));
  EXPECT_EQ(platform::readFile(path), "abXd");
}

TEST(Files, AttributesAndLibrariesAreFoundByName) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("a", "text");
  EXPECT_EQ(bosFileAttr(folder.path()), FileAttribute::kFolder);
  EXPECT_EQ(bosFileAttr(folder.pathOf("A")), FileAttribute::kMissing);
  EXPECT_EQ(bosFileAttr(path), FileAttribute::kFile);
  ASSERT_EQ(chmod(path.c_str(), S_IRUSR), 0);
  EXPECT_EQ(bosFileAttr(path), FileAttribute::kReadOnlyFile);
  EXPECT_TRUE(bosLoadLibrary("libm.so.6", false));
  EXPECT_FALSE(bosLoadLibrary("libm.so.6", true));
}

TEST(Files, PathsAreSplitAndMade) {
  // The extension starts at the first point of the file name; the one in the folder does not
  // count.
  const KvPathParts parts = bosSplitPath("/d.d/a.b.c").value();
  EXPECT_EQ(parts.folder + "|" + parts.baseName + "|" + parts.extension, "/d.d/|a|b.c");
  // ".." takes back "b", and the point and blank at the end of the name go before "dat" is added.
  EXPECT_EQ(bosMakePath("/a.x/b/..", "File. ", "dat"), "/a.x/File.dat");
  // An absolute name overrides the folder, and its own extension the default.
  EXPECT_EQ(bosMakePath("/a", "/f.txt", "dat"), "/f.txt");
}

}  // namespace
}  // namespace odbc
