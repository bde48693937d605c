// The stream of zlib blocks, on whole, damaged and full disks, and the codecs.
#include <gmock/gmock.h>

#include "backend/filestream/testing/stream_model.h"
#include "platform/file.h"
#include "tests/support/full_disk.h"

namespace {

using namespace stream_testing;
using platform::readFile;

// Writes streams behind 5000 plain bytes, reads them back and compares them with the bytes kept in
// memory. `write` starts a stream, `append` continues one, and both end in `finish`, which also
// checks that closing tells the truth about the disk. The tests share `file` and lay new streams
// over it, with and without threads. Damage and full disks are then tried at many offsets.
constexpr int64_t kStart = 5000;

class CompressedStream : public testing::Test {
 protected:
  // Whether all has been written. The caller must be told if not.
  bool write(std::string_view bytes, int mode = 0, bool encrypt = false) {
    SetKeepEncrypt(true);
    file = std::make_unique<DORV_FileStream>(encrypt);
    file->Open(path.c_str(), "wb");
    writeAll(*file, std::string(kStart, 'd'));
    zcmpsFilestr stream(*file);
    stream.setMultiThread(mode);
    stream.setRow0Pos(kStart);
    return finish(stream, bytes);
  }

  bool append(int64_t end, std::string_view bytes) {
    zcmpsFilestr stream(*file);
    // Mode 2 starts a thread that reads ahead, so that `setFileToAppend` has one to stop. The seek
    // matters as well, since replacing bytes is refused unless the position is at the new end.
    stream.setMultiThread(2);
    stream.readFilePosInfo(kStart, false);
    stream.Seek(kStart + end, SeekFromStart);
    stream.setFileToAppend(kStart + end, false);
    return finish(stream, bytes);
  }

  static bool finish(zcmpsFilestr& stream, std::string_view bytes) {
    writeAll(stream, bytes.substr(0, bytes.size() / 3));
    stream.Flush();
    writeAll(stream, bytes.substr(bytes.size() / 3));
    const bool closed = stream.Close();
    // A full disk must leave its errno behind, and closing again must repeat the first answer.
    EXPECT_TRUE(closed || errno == EFBIG);
    EXPECT_EQ(stream.Close(), closed);
    EXPECT_EQ(stream.Good(), closed);
    return closed;
  }

  std::string readAll(int mode = 0) {
    zcmpsFilestr stream(*file);
    stream.setMultiThread(mode);
    stream.readFilePosInfo(kStart, false);
    return readAt(stream, kStart, 3 * kBlock);
  }

  void replaceFile(const std::string& content) {
    platform::writeFile(path, content);
    file->Open(path.c_str(), "rb");
  }

  platform::TemporaryFolder scratch;
  const std::string path = scratch.pathOf("file");
  std::unique_ptr<DORV_FileStream> file;
};

TEST_F(CompressedStream, ReadsBackFromAnyPosition) {
  const std::string all = sampleBytes(kBlock, 1, true) + sampleBytes(kBlock + 1, 2);
  std::mt19937 random(1);
  int variant = 0;
  for (const size_t size : {size_t{0}, size_t{1}, kBlock - 1, kBlock, 2 * kBlock, all.size()}) {
    const std::string_view bytes(all.data(), size);
    // Threads alternate between the two sides: an even `variant` writes without one and then reads
    // with one, an odd one the reverse. Every third stream is encrypted.
    ASSERT_TRUE(write(bytes, variant % 2, variant % 3 == 2));
    zcmpsFilestr stream(*file);
    stream.setMultiThread(++variant % 2 * 2);
    stream.readFilePosInfo(kStart, false);
    // Asks for one byte more than there is, since only a short read sets the end of file.
    EXPECT_TRUE(readAt(stream, kStart, size + 1) == bytes && stream.EndOfFile());
    for (const size_t border : {size, kBlock, size_t{10}, 2 * kBlock, size + 20}) {
      // Up to nine bytes before each border, so that reads of 100 bytes run across it or past the
      // end.
      const size_t position = border - std::min<size_t>(border, random() % 10);
      EXPECT_EQ(readAt(stream, kStart + position, 100),
                bytes.substr(std::min(position, size), 100));
    }
    EXPECT_EQ(readAt(stream, kStart - 1, 10), "");
  }
}

TEST_F(CompressedStream, OpeningAnotherFileFinishesTheFirst) {
  const std::string other = scratch.pathOf("other");
  zcmpsFilestr stream(DORV_FileStream{});
  for (const std::string& name : {path, other}) {
    ASSERT_TRUE(stream.Open(name.c_str(), "wb"));
    stream.setRow0Pos(kStart);
    writeAll(stream, name);
  }
  ASSERT_TRUE(stream.Open(path.c_str(), "rb"));
  // The copy shares the file but starts idle, and must keep the first file when `stream` opens the
  // other.
  zcmpsFilestr copy(stream);
  ASSERT_TRUE(stream.Open(other.c_str(), "rb"));
  for (const auto& [reader, name] : {std::pair{&copy, path}, {&stream, other}}) {
    reader->readFilePosInfo(kStart, false);
    EXPECT_EQ(readAt(*reader, kStart, kBlock), name);
  }
}

TEST_F(CompressedStream, AppendingContinuesTheDataOrReplacesItsLastBytes) {
  std::string model;
  ASSERT_TRUE(write(""));
  // The sizes become 100, kBlock, kBlock + 10, kBlock - 57 and the same again. So the steps fill a
  // block exactly, start a new one, and then replace 72 bytes although only 10 lie after the
  // border.
  const std::pair<size_t, size_t> steps[] = {{0, 100}, {40, kBlock - 60}, {0, 10}, {72, 5}, {0, 0}};
  for (const auto& [replaced, added] : steps) {
    const std::string bytes = sampleBytes(added, model.size());
    model.resize(model.size() - replaced);
    ASSERT_TRUE(append(model.size(), bytes));
    ASSERT_TRUE(readAll() == (model += bytes));
  }
  ASSERT_TRUE(append(model.size(), sampleBytes(1000, 1)));
  // The ends lie before the start, too far back, and one byte past the data, which is 1000 bytes
  // longer than `model`.
  for (const int64_t end : {int64_t{-1}, int64_t{5}, int64_t(model.size() + 1001)})
    EXPECT_EQ(errorOf([&] { append(end, "x"); }), 1204);

  file->Open(path.c_str(), "rb");
  // A second reader of the file prevents opening it for writing; reading must still work
  // afterwards.
  const DORV_FileStream reader(path.c_str(), "rb");
  EXPECT_EQ(errorOf([&] { append(model.size() + 1000, "x"); }), 1201);
  EXPECT_EQ(readAll().size(), model.size() + 1000);
}

TEST_F(CompressedStream, AFullDiskIsToldAndSparesTheOldData) {
  const std::string bytes = sampleBytes(2 * kBlock + 5000, 1);
  ASSERT_TRUE(write(bytes));
  const size_t length = readFile(path).size();
  // The disk fills up in the plain bytes, in the blocks, just before the table of 4 * 24 = 96
  // bytes, and one byte before the end.
  for (const size_t limit :
       {size_t{10}, size_t{6000}, length / 2 + 3000, length - 100, length - 1}) {
    for (const int mode : {0, 1}) {
      const support::FullDisk full(limit);
      EXPECT_FALSE(write(bytes, mode));
      EXPECT_FALSE(file->Good());
      EXPECT_THAT(errorOf([&] { write(bytes, mode, true); }), testing::AnyOf(100206, 100208));
    }
  }

  ASSERT_TRUE(write(bytes.substr(0, 9000)));
  const std::string before = readFile(path);
  // No room to grow, room for ten bytes, and one byte less than the whole needed. The old file
  // must come through byte for byte.
  for (const size_t limit : {before.size(), before.size() + 10, length - 1}) {
    const support::FullDisk full(limit);
    EXPECT_FALSE(append(9000, bytes.substr(9000)));
    EXPECT_TRUE(readFile(path) == before);
  }
}

TEST_F(CompressedStream, DamageIsAnErrorOfTheFormat) {
  const std::string bytes = sampleBytes(3000, 1);
  ASSERT_TRUE(write(bytes));
  const std::string whole = readFile(path);
  const auto outcome = [&](const std::string& content) {
    replaceFile(content);
    return errorOf([&] {
      zcmpsFilestr stream(*file);
      stream.readFilePosInfo(kStart, false);
      // Reached only when nothing was thrown, so damage that goes unreported must not have changed
      // the data.
      EXPECT_TRUE(readAt(stream, kStart, 4000) == bytes);
    });
  };
  for (size_t at = kStart; at < whole.size(); ++at) {
    EXPECT_EQ(outcome(whole.substr(0, at)), 1205);
    for (const int flip : {0x01, 0x80}) {
      std::string changed = whole;
      changed[at] ^= flip;
      EXPECT_THAT(outcome(changed), testing::AnyOf(0, 1204, 1205));  // 0: the data is unharmed
    }
  }
}

TEST_F(CompressedStream, ABadBlockFailsOnlyWhenItIsAskedFor) {
  const std::string bytes = sampleBytes(kBlock + 3000, 1);
  ASSERT_TRUE(write(bytes));
  std::string content = readFile(path);
  // The table has a header and two records, 3 * 24 = 72 bytes, so this is the last byte of the
  // second block.
  content[content.size() - 72 - 1] ^= 1;  // in the last block's checksum
  replaceFile(content);
  zcmpsFilestr stream(*file);
  stream.setMultiThread(2);
  stream.readFilePosInfo(kStart, false);
  // The thread may meet the bad block early, but the first must stay readable. The second round
  // shows that a failed read is not kept as a good block.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(readAt(stream, kStart, 10), bytes.substr(0, 10));
    EXPECT_EQ(errorOf([&] { readAt(stream, kStart + kBlock, 1); }), 1204);
  }
}

TEST(BlockCodecs, RefuseWhatDoesNotFitOrIsCut) {
  const std::string bytes = sampleBytes(5000, 1);
  char packed[1000], back[5000];
  size_t size = 10, room = sizeof back;
  EXPECT_EQ(zlibCompressBlock::compressBlock(bytes.data(), 5000, packed, size), 0);
  // `size` goes in as the room and comes back as the packed length, which the next call cuts by
  // one byte.
  ASSERT_GT(zlibCompressBlock::compressBlock(bytes.data(), 5000, packed, size = sizeof packed), 0);
  EXPECT_EQ(zlibCompressBlock::decompressBlock(packed, size - 1, back, room), 0);
  for (const int high : {0, 1}) {
    EXPECT_EQ(lz4CompressBlock::compressBlock(bytes.data(), 5000, packed, 10, high), 0u);
    size = lz4CompressBlock::compressBlock(bytes.data(), 5000, packed, sizeof packed, high);
    EXPECT_LT(static_cast<ssize_t>(lz4CompressBlock::decompressBlock(packed, size, back, 100)), 0);
    EXPECT_EQ(std::string(back, lz4CompressBlock::decompressBlock(packed, size, back, 5000)),
              bytes);
  }
}

}  // namespace
