// The plain and the enciphered stream, the file under them, and the counted handle.
#include <sys/stat.h>

#include "backend/filestream/testing/stream_model.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "tests/support/full_disk.h"

namespace {

using namespace stream_testing;
using platform::readFile;

class FileStream : public testing::Test {
 protected:
  // The setting outlives a test, and one of them turns it off.
  FileStream() { SetKeepEncrypt(true); }

  // Must be declared before `path`, which is built from it.
  platform::TemporaryFolder scratch;
  const std::string path = scratch.pathOf("file");
};

TEST_F(FileStream, AgreesWithAByteArrayInEveryWayOfReading) {
  // The lowest bit chooses the cipher, the rest the way of reading: 5 is enciphered without
  // pre-reading.
  for (unsigned variant = 0; variant < 6; ++variant) {
    DORV_FileStream stream(path.c_str(), "w+b", variant % 2 == 1);
    if (variant / 2 == 1) stream.EnableMultiThreadReading();
    if (variant / 2 == 2) stream.DisablePreReading();
    compareWithModel(stream, false, variant);
  }
}

TEST_F(FileStream, ModesDecideWhatIsKeptAndWhereBytesGo) {
  // Each case writes "1" and "2" after a seek to 0. With "r+b" they cover the first two letters of
  // "old"; the append modes ignore the seek.
  const std::pair<const char*, const char*> cases[] = {
      {"rb", "old"}, {"r+b", "12d"}, {"wb", "12"}, {"w+t", "12"}, {"ab", "old12"}, {"a+", "old12"}};
  for (const auto& [mode, content] : cases) {
    platform::writeFile(path, "old");
    DORV_FileStream stream(path.c_str(), mode);
    EXPECT_EQ(stream.Tell(), *mode == 'a' ? 3 : 0);
    stream.Seek(0, SeekFromStart);
    for (const char* piece : {"1", "2"}) {
      const int taken = writeAll(stream, piece);
      // With "rb" both are 0, because the refused write leaves an error that `Flush` repeats.
      EXPECT_EQ(stream.Flush(), taken);
    }
    EXPECT_EQ(stream.Close(), std::string(content) != "old") << mode;
    EXPECT_EQ(readFile(path), content) << mode;
  }

  DORV_FileStream stream;
  // Without a file every call has to answer false or null and not touch the missing object.
  EXPECT_FALSE(stream.Good() || stream.Name() || stream.Close() || writeAll(stream, "x"));
  EXPECT_EQ(stream.Open(scratch.pathOf("none").c_str(), "rb"), 0);
  EXPECT_EQ(errno, ENOENT);
  ASSERT_EQ(stream.Open(scratch.pathOf("private").c_str(), "wbT"), 1);
  struct stat status;
  stat(stream.Name(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  ASSERT_EQ(stream.Open(path.c_str(), "w+bD"), 1);
  EXPECT_FALSE(platform::pathExists(stream.Name()));
}

TEST_F(FileStream, AFifoFailsInsteadOfWaitingForItsOtherEnd) {
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  DORV_FileStream stream;
  // Nobody reads from the fifo, so opening it for writing reports ENXIO at once. Opening for
  // reading works, and only the read raises.
  EXPECT_EQ(stream.Open(path.c_str(), "wb"), 0);
  EXPECT_EQ(errno, ENXIO);
  ASSERT_EQ(stream.Open(path.c_str(), "rb"), 1);
  EXPECT_EQ(errorOf([&] { readAt(stream, 0, 1); }), 100307);
}

TEST_F(FileStream, OpenFlushesAndResetDiscards) {
  DORV_FileStream stream(path.c_str(), "wb");
  writeAll(stream, "discarded");
  stream.ClearAndReset();
  // Stays in the buffer until the `Open` below flushes it.
  writeAll(stream, "kept");
  EXPECT_FALSE(DORV_FileStream(path.c_str(), "wb").Good()) << "a second writer has got in";
  stream.EnableMultiThreadReading();
  for (int round = 0; round < 2; ++round) {
    // The name passed in belongs to the file that is being replaced. The second round also has to
    // end a worker that is still tied to that file.
    ASSERT_EQ(stream.Open(stream.GetNameStr(), "rb"), 1);
    EXPECT_EQ(readAt(stream, 0, 10), "kept");
  }
}

TEST_F(FileStream, CopiesWriteOnlyWhatTheyHaveChanged) {
  platform::writeFile(path, "......");
  DORV_FileStream one(path.c_str(), "r+b");
  DORV_FileStream other(one);
  EXPECT_EQ(readAt(one, 0, 1), ".");
  // Stays in the buffer of `one` while `other` puts its "B" into the file, which is then "..B...".
  writeAll(one, "a");
  other.Seek(2, SeekFromStart);
  writeAll(other, "B");
  other.Flush();
  one.Seek(1, SeekFromCurrent);
  // Position 3 leaves a gap after the "a" at 1, so "a" is flushed alone and "B" survives. The
  // window of `one` still has a dot at 2; the change count makes the last read fetch it again.
  writeAll(one, "c");
  EXPECT_EQ(readAt(one, 0, 9), ".aBc..");
}

TEST_F(FileStream, AnEncipheredFileIsWholeBlocksWithoutPlainText) {
  for (const bool keep : {true, false}) {
    SetKeepEncrypt(keep);
    DORV_FileStream stream(path.c_str(), "ab", true);
    for (int piece = 0; piece < 3; ++piece)
      ASSERT_TRUE(writeAll(stream, "secret!") && stream.Close());
    // Three times 7 bytes are 21, which fill two blocks of 16. The second round appends its 21
    // plain bytes to those 32.
    EXPECT_EQ(readFile(path).size(), keep ? 32u : 32u + 21);
    EXPECT_EQ(readFile(path).find("secret") == std::string::npos, keep);
  }
}

TEST_F(FileStream, WhatWasCutOffAnEncipheredFileNeverComesBack) {
  // Cuts to nothing, at the edge of a block, inside a block, and beyond the end, which makes the
  // file longer.
  for (const size_t size : {0, 32, 37, 110}) {
    ExtNameStr name;
    name.SetU8(path);
    DORV_File file(true);
    std::string model(100, 's'), read(200, '?');
    ASSERT_TRUE(file.Open(name, "w+b", DORV_File::kDenyWrite));
    ASSERT_TRUE(file.Write(model.data(), 100, 0) == 100 && file.Truncate(size));
    EXPECT_EQ(file.Size(), static_cast<int64_t>(size));
    ASSERT_EQ(file.Write("end", 3, 120), 3);
    // Cutting and then growing again fills with zeros, so for 37 the model has 37 letters and 83
    // zeros before "end".
    model.resize(size);
    model.resize(120);
    read.resize(file.Read(read.data(), read.size(), 0));
    EXPECT_EQ(read, model + "end") << size;
  }
}

TEST_F(FileStream, WorksBeyondFourGigabytesAndRefusesNegativeOffsets) {
  for (const bool encrypt : {false, true}) {
    DORV_FileStream stream(path.c_str(), "w+b", encrypt);
    // Needs more than 32 bits, and the 3 puts it off the edges of blocks.
    constexpr int64_t kFar = (int64_t{5} << 30) + 3;
    stream.Seek(kFar, SeekFromStart);
    writeAll(stream, "far");
    EXPECT_EQ(readAt(stream, kFar - 40, 50), std::string(40, '\0') + "far");
    EXPECT_EQ(errorOf([&] { readAt(stream, -1, 1); }), 100306);
    // The failed read has left the position at -1, so the write goes there too.
    EXPECT_EQ(errorOf([&] { writeAll(stream, "x"); }), encrypt ? 100204 : 100209);
    EXPECT_FALSE(stream.Good());
  }
}

TEST_F(FileStream, AFailedWriteIsToldAndLosesNothingThatWasTaken) {
  const std::string bytes = sampleBytes(2 * kBlock + 100, 1);
  for (const bool encrypt : {false, true}) {
    for (const size_t piece : {size_t{70001}, bytes.size()}) {
      // From no room at all to a single byte too little.
      for (const size_t limit : {size_t{0}, size_t{1001}, kBlock + 5, bytes.size() - 1}) {
        DORV_FileStream stream(path.c_str(), "w+b", encrypt);
        {
          const support::FullDisk full(limit);
          errorOf([&] {
            while (writeAll(stream, std::string_view(bytes).substr(stream.Tell(), piece))) continue;
            stream.Close();
          });
          // Cleared, so that the value below must come from the remembered failure and not from
          // the first one's leftovers.
          errno = 0;
          EXPECT_FALSE(stream.Good() || writeAll(stream, "x") || stream.Flush() || stream.Close());
          EXPECT_EQ(errno, EFBIG);
        }
        // There is room again, so bytes that waited in the buffer can still be written.
        stream.Clear();
        const size_t taken = stream.Tell();
        EXPECT_TRUE(readAt(stream, 0, taken) == bytes.substr(0, taken));
      }
    }
  }
  const support::FullDisk full(0);
  // The byte can't be written when the temporary stream ends, and its destructor must not raise.
  EXPECT_EQ(errorOf([&] { DORV_FileStream(path.c_str(), "wb", true).Write("x", 1); }), 0);
  DORV_FileStream stream(path.c_str(), "wb");
  writeAll(stream, "x");
  // The new file isn't the problem: the unwritten "x" of the old one makes `Open` fail.
  EXPECT_EQ(stream.Open("/dev/null", "rb"), 0);
}

TEST(RefCountPtr, CopiesOnWriteAndNeverSharesWhatIsUnshareable) {
  struct Value : DORV_RefCntObject {
    int number = 1;
  };
  RefCountPtr<Value> first(new Value);
  RefCountPtr<Value> second = first;
  EXPECT_TRUE(first == second && first->IsShared());
  // Gives `second` a copy of its own before the change, so `first` keeps 1.
  second.Unshared()->number = 2;
  EXPECT_TRUE(first->number == 1 && !first->IsShared());
  second->MarkUnshareable();
  // An unshareable value is copied at assignment, and the copy can be shared again.
  first = second;
  EXPECT_TRUE(first != second && first->number == 2 && first->IsShareable());
}

}  // namespace
