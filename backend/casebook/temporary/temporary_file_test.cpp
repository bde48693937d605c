// Temporary files of all kinds. The folders are settled once, so each test has its own process.
#include "casebook/temporary_file.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "backend/filestream/testing/stream_model.h"
#include "casebook/compression_pool.h"
#include "casebook/temporary_streams.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "stashroom/temporary_folders.h"
#include "tests/support/full_disk.h"
#include "tests/support/own_process.h"

namespace {

using namespace stream_testing;

constexpr const char* kPurposes[] = {"xfrm", "cache", "sort"};  // one for each kind

int64_t setCompression(int32_t mode) {
  int64_t status = -1;
  SETZCOMPRESSION(&mode, &status);
  return status;
}

class TemporaryFile : public testing::Test {
 protected:
  // Runs `body` in a process of its own with `count` usable folders. The list begins with one that
  // does not exist, so a count of 2 gives "/no/such;.../0;.../1", and a count of 0 leaves no
  // usable folder at all. Compression starts switched on.
  void withFolders(int count, const std::function<void()>& body) {
    std::string roots = "/no/such";
    for (int i = 0; i < count; ++i) {
      platform::createFolders(scratch.pathOf(std::to_string(i)));
      roots += ';' + scratch.pathOf(std::to_string(i));
    }
    support::inOwnProcess([&] {
      setenv("DORVTMPDIR", roots.c_str(), 1);
      GetDorvTempPath();
      SetKeepEncrypt(true);
      setCompression(1);
      body();
    });
  }

  platform::TemporaryFolder scratch;
};

TEST_F(TemporaryFile, EveryKindAgreesWithAByteArray) {
  for (const int folders : {1, 3}) {
    withFolders(folders, [folders] {
      unsigned seed = 10 * folders;
      for (const char* purpose : kPurposes) {
        for (const bool encrypt : {false, true}) {
          DORV_TempFile file(purpose, encrypt);
          // Comparing pointers is enough, since `purpose` is itself an element of kPurposes. The
          // flag is true for the two kinds whose Write refuses every position but the end.
          compareWithModel(file, purpose != kPurposes[0], ++seed);
        }
      }
    });
  }
}

TEST_F(TemporaryFile, WhatAWriteHasSkippedReadsAsZerosInEveryStripe) {
  withFolders(3, [] {
    for (const bool encrypt : {false, true}) {
      DORV_TempFile file("xfrm", encrypt);
      std::string model;
      // Three files make a round of 0x30000 bytes. Position 0x20003 is byte 3 of the third file,
      // 0x30000 is byte 0x10000 of the first, and at 0x7FFFF the text is split: "f" ends a stripe
      // of the second file and "ar" starts one in the third.
      for (const size_t position : {5, 0x20003, 0x30000, 0x7FFFF}) {
        file.Seek(position, SeekFromStart);
        ASSERT_EQ(writeAll(file, "far"), 3u);
        model.resize(position);
        EXPECT_TRUE(readAt(file, 0, 0x90000) == (model += "far")) << position;
      }
    }
  });
}

TEST_F(TemporaryFile, ItsPurposeAndTheSwitchChooseTheKind) {
  withFolders(2, [] {
    const std::pair<const char*, unsigned> cases[] = {
        {"xfrm", 4190264}, {"xfrm2", 0x7FF800}, {"sort", 0x3FF040}, {"merge", 0x3FF040}};
    for (const auto& [purpose, footprint] : cases)
      EXPECT_EQ(DORV_TempFile(purpose).Footprint(), 2 * footprint) << purpose;
    EXPECT_THAT(DORV_TempFile("a").Name(), testing::MatchesRegex(".*/1/.*/a.8,.*/0/.*/a.9"));
    EXPECT_EQ(errorOf([] { DORV_TempFile("../x"); }), 100101);
    EXPECT_EQ(errorOf([] { DORV_TempFile("no/such", true); }), 100102);

    for (const auto& [value, status] : {std::pair("0", 20), std::pair("no", 0)}) {
      setenv("CACHE_SYNTAX_OVERRIDE", value, 1);
      EXPECT_EQ(setCompression(0), status);
      EXPECT_TRUE(GETZCOMPRESSION() && !GETZCOMPRESSIONOA());
    }
    // A value beginning with 1 does not lock. Mode 2 does not mean on, so the switch goes off and
    // "sort" becomes a plain file.
    setenv("CACHE_SYNTAX_OVERRIDE", "1", 1);
    EXPECT_EQ(setCompression(2), 0);
    EXPECT_EQ(DORV_TempFile("sort").Footprint(), 2 * 4190264u);
  });
  withFolders(0, [] {
    DORV_TempFile file("cache");
    // Each call must give 0 for the next to be tried, so all four are checked.
    EXPECT_FALSE(file.Good() || file.Footprint() || writeAll(file, "x") || file.Close());
    EXPECT_EQ(readAt(file, 0, 1), "");
  });
}

TEST_F(TemporaryFile, CopiesOutliveTheirSourceAndASortFileIsOnlyItsOwners) {
  withFolders(1, [] {
    auto owner = std::make_unique<DORV_TempFile>("sort");
    writeAll(*owner, "abc");
    DORV_TempFile copy(*owner);
    copy.Seek(0, SeekFromEnd);
    // The size is shared, so the copy stands at 3, the true end, and passes the check in
    // DORV_TempFile::Write. It is the stripe, itself a copy, that refuses.
    EXPECT_EQ(writeAll(copy, "d"), 0u);
    EXPECT_EQ(errno, EINVAL);
    EXPECT_EQ(writeAll(*owner, "e"), 1u);
    EXPECT_EQ(owner->Close(), 1);
    // Closing detached the owner's stripe from its blocks. The copy still holds them, and sees the
    // "e" written after it was made.
    EXPECT_EQ(readAt(*owner, 0, 9), "");
    owner.reset();
    EXPECT_EQ(readAt(copy, 0, 9), "abce");
  });
}

TEST_F(TemporaryFile, TwentyFilesOnEightThreadsKeepTheirOwnData) {
  withFolders(1, [] {
    constexpr int kFiles = 20, kThreads = 8;
    const std::string bytes = sampleBytes(2 * kBlock + 5000, 1);
    const auto contentOf = [&](int file) { return std::string_view(bytes).substr(file); };
    std::vector<std::unique_ptr<DORV_TempFile>> files(kFiles);
    // The threads are joined when the vector goes out of scope, so the second round starts only
    // after all files are written.
    const auto onThreads = [&](auto work) {
      std::vector<std::jthread> threads;
      for (int thread = 0; thread < kThreads; ++thread) threads.emplace_back(work, thread);
    };
    onThreads([&](int thread) {
      for (int file = thread; file < kFiles; file += kThreads) {
        files[file] = std::make_unique<DORV_TempFile>(file % 2 ? "sort" : "cache", file % 3 == 0);
        DORV_TempFile early(*files[file]);
        // Reads while the file is being written, and so may see any prefix, even an empty one.
        // Being declared after `early`, the thread is joined before that copy is destroyed.
        const std::jthread reader([&] {
          const std::string seen = readAt(early, 0, bytes.size());
          EXPECT_TRUE(contentOf(file).starts_with(seen));
        });
        EXPECT_EQ(writeAll(*files[file], contentOf(file)), contentOf(file).size());
      }
    });
    onThreads([&](int thread) {
      // Threads 1 and 5 read the same files at the same time, each through its own copy with its
      // own position.
      for (int file = thread % 4; file < kFiles; file += 4) {
        DORV_TempFile copy(*files[file]);
        EXPECT_TRUE(readAt(copy, 0, bytes.size()) == contentOf(file));
      }
    });
    files.clear();
    EXPECT_LE(ZCompressionPool::Instance().IdleThreads(), 9u);
    EXPECT_EQ(ZCompressionPool::Instance().IdleBuffers(), 9u);
  });
}

TEST_F(TemporaryFile, OneThatHasLostDataSaysSoAndNeverJustEnds) {
  for (const int folders : {1, 3}) {
    withFolders(folders, [] {
      const std::string bytes = sampleBytes(2 * kBlock + 5000, 1);
      for (const char* purpose : kPurposes) {
        for (const bool encrypt : {false, true}) {
          DORV_TempFile file(purpose, encrypt);
          const support::FullDisk full(1000);
          // The loss may surface in any of these calls, as an exception or as a short count, so
          // errorOf takes them all and the outcome is checked afterwards.
          errorOf([&] { writeAll(file, std::string_view(bytes).substr(0, 100)); });
          errorOf([&] { writeAll(file, bytes); });
          errorOf([&] { file.Flush(); });
          for (int again = 0; again < 2; ++again) errorOf([&] { file.Flush(); });
          errno = 0;
          EXPECT_FALSE(file.Good() || writeAll(file, "x") || file.Close()) << purpose;
          EXPECT_EQ(errno, EFBIG);
          DORV_TempFile copy(file);
          EXPECT_EQ(errorOf([&] { readAt(copy, 0, bytes.size()); }), 100307) << purpose;
        }
      }
    });
  }
}

TEST_F(TemporaryFile, ADamagedBlockIsAnErrorAndTheOthersStayReadable) {
  withFolders(1, [&] {
    const std::string path = scratch.pathOf("blocks");
    ZCompressed_FileStream stream(path.c_str(), "w+b");
    EXPECT_TRUE(writeAll(stream, "first") && stream.Flush());
    // Flush has ended the first block, so its length is where the second will begin.
    const size_t firstLength = platform::readFile(path).size();
    EXPECT_EQ(firstLength % 16, 0u);
    EXPECT_TRUE(writeAll(stream, "second") && stream.Flush());
    platform::File::open(path, O_WRONLY).writeAt(firstLength + 4, "??", 2);
    EXPECT_EQ(readAt(stream, 0, 5), "first");
    // The sixth byte is the first of the damaged block.
    EXPECT_EQ(errorOf([&] { readAt(stream, 0, 6); }), 100307);
  });
}

TEST_F(TemporaryFile, WithoutAFolderItNamesTheWrongOneAndWhoChoseIt) {
  withFolders(0, [] { EXPECT_STREQ(DORV_TempFile("xfrm").Name(), "/no/such/ (DORVTMPDIR)"); });
}

TEST_F(TemporaryFile, NothingIsLeftAfterAKill) {
  withFolders(3, [&] {
    const pid_t child = fork();
    if (child == 0) {
      DORV_TempFile plain("xfrm"), compressed("cache");
      // If the write fails, the child exits normally, and the check of the signal fails in the
      // parent. SIGKILL leaves no destructor a chance to tidy up.
      if (writeAll(plain, "x") && plain.Flush()) raise(SIGKILL);
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WTERMSIG(status), SIGKILL);
  });
  for (const auto& entry : std::filesystem::recursive_directory_iterator(scratch.path()))
    EXPECT_TRUE(entry.is_directory()) << entry.path();
}

}  // namespace
