#include "engine/cache/disk_cache.h"

#include <gmock/gmock.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <filesystem>

#include "engine/cache/record.h"
#include "engine/types/conversion.h"

// The disk of these tests, which has 100 blocks.
static fsblkcnt_t blocksFree = 100;

extern "C" int fstatvfs(int, struct statvfs* disk) noexcept {
  *disk = {.f_frsize = 1024, .f_blocks = 100, .f_bavail = blocksFree};
  return 0;
}

namespace engine {
namespace {

using Records = std::vector<std::string>;
constexpr int64_t kBlock = 1024;

class DiskCacheTest : public testing::Test {
 protected:
  std::shared_ptr<BlockFile> newFile(int64_t maxBytes = 0) {
    return std::make_shared<BlockFile>(folder_.pathOf("result.dat"), options_, maxBytes);
  }

  static void fill(RecordChain& chain, const Records& records) {
    for (const std::string& record : records) chain.append(record);
    chain.finish();
  }
  static Records readAll(const RecordChain& chain) {
    Records records;
    for (RecordChain::Reader reader(chain); const auto record = reader.next();) {
      records.emplace_back(*record);
    }
    return records;
  }

  // The index of the first message that `work` fails with.
  template <class Work>
  static Message failureOf(Work work) {
    currentErrors().clear();
    EXPECT_THROW(work(), Failure);
    return static_cast<Message>(currentErrors().at(0).nativeError - 10100);
  }

  platform::TemporaryFolder folder_;
  DiskCacheOptions options_{
      .initialBytes = 2 * kBlock, .incrementBytes = 2 * kBlock, .dataBlockBytes = kBlock};
};

TEST_F(DiskCacheTest, AUserWhoMayNotWriteTheFolderHasACacheToo) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  ASSERT_EQ(seteuid(4711), 0);
  EXPECT_NO_THROW({
    RecordChain chain(newFile());
    fill(chain, {"record"});
    EXPECT_EQ(readAll(chain), Records{"record"});
  });
  ASSERT_EQ(seteuid(0), 0);
}

TEST_F(DiskCacheTest, ChainsThatShareAFileKeepTheirRecordsWhereverBlocksEnd) {
  const auto file = newFile();
  RecordChain first(file), second(file);
  Records records;
  for (size_t size = 0; size < 1100; ++size) records.emplace_back(size, static_cast<char>(size));
  for (size_t size = 65531; size < 65536; ++size) records.emplace_back(size, 'L');
  for (const std::string& record : records) {
    first.append(record);
    second.append("x");
  }
  first.finish();
  second.finish();
  EXPECT_TRUE(readAll(first) == records);
  EXPECT_TRUE(readAll(first) == records);
  EXPECT_EQ(readAll(second), Records(records.size(), "x"));
}

TEST_F(DiskCacheTest, AChainThatHitsTheLimitGivesItsBlocksBackAndHarmsNoOther) {
  const auto file = newFile(6 * kBlock);
  const Records twoBlocks{std::string(1500, 'a')}, fourBlocks{std::string(3500, 'b')};
  RecordChain kept(file);
  fill(kept, twoBlocks);
  {
    RecordChain tooLong(file);
    EXPECT_EQ(failureOf([&] { fill(tooLong, {std::string(5000, 'c')}); }), Message::CacheSizeLimit);
  }
  RecordChain later(file);
  fill(later, fourBlocks);
  EXPECT_EQ(readAll(kept), twoBlocks);
  EXPECT_EQ(readAll(later), fourBlocks);
  EXPECT_EQ(file->fileBytes(), 6 * kBlock);
}

TEST_F(DiskCacheTest, WithTheGreatestLimitATenthOfTheDiskStaysFree) {
  options_.maxBytes = DiskCacheOptions::kMostBytes;
  const auto file = newFile();
  const Records threeBlocks{std::string(2500, 'a')};
  blocksFree = 11;
  EXPECT_EQ(failureOf([&] { fill(*std::make_unique<RecordChain>(file), threeBlocks); }),
            Message::CacheSizeLimit);
  blocksFree = 12;
  RecordChain chain(file);
  fill(chain, threeBlocks);
  EXPECT_EQ(readAll(chain), threeBlocks);
}

TEST_F(DiskCacheTest, NeverOpensWhatLiesUnderItsNameAndLeavesNoName) {
  const std::string victim = folder_.write("victim", "precious");
  std::filesystem::create_symlink(victim, folder_.pathOf("result.dat"));
  RecordChain chain(newFile());
  fill(chain, {"row"});
  EXPECT_EQ(platform::readFile(victim), "precious");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.path()), {}), 2);
}

TEST_F(DiskCacheTest, ADamagedBlockAndASizeBelowOneBlockAreErrors) {
  const auto file = newFile();
  RecordChain chain(file);
  fill(chain, {std::string(1500, 'a')});
  file->write(1, std::string(12, '\0').data(), 12);
  EXPECT_EQ(failureOf([&] { readAll(chain); }), Message::CacheChainCorrupted);
  options_.initialBytes = kBlock - 1;
  EXPECT_EQ(failureOf([&] { newFile(); }), Message::CacheFileSize);
}

TEST_F(DiskCacheTest, EveryValueComesBackAsItWentIn) {
  Arena arena;
  const SqlDateTime time{.second = 1, .day = 29, .month = 1, .year = 2024, .fraction = 5};
  DataChain* pieces = newChain(arena);
  for (const char* piece : {"ab", "cd"}) appendPiece(*pieces, piece, 2, arena);
  ValueArray* array = newArray(2, arena);
  array->elements[array->count++] = Value::ofInteger(4);
  array->elements[array->count++] = Value::null(SQL_INTEGER);
  Value outerNull = Value::null(SQL_VARCHAR);
  outerNull.flags = Value::kOuterJoinNull;
  const Value values[] = {Value::ofInteger(200, SQL_TINYINT),
                          Value::ofInteger(-2, SQL_SMALLINT),
                          Value::ofInteger(-3),
                          Value::ofInteger(INT64_MIN, SQL_BIGINT),
                          Value::ofDouble(1.5, SQL_REAL),
                          Value::ofDouble(-1e300),
                          Value::ofText("-1.50", SQL_NUMERIC),
                          Value::ofText("text"),
                          Value::ofText(""),
                          Value::ofText(u"wïde"),
                          Value::ofText(u""),
                          Value::ofText("", SQL_VARBINARY),
                          Value::ofText(std::string_view("\0", 1), SQL_VARBINARY),
                          Value::ofText("long", SQL_LONGVARCHAR),
                          Value::ofChain(pieces, SQL_LONGVARCHAR),
                          Value::ofChain(newChain(arena), SQL_LONGVARBINARY),
                          Value::ofDateTime(&time, SQL_TIMESTAMP),
                          Value::ofArray(array, xo_make_array_type(SQL_INTEGER)),
                          Value::null(0),
                          Value::null(SQL_WVARCHAR),
                          Value::null(XO_TYPE_ANY),
                          outerNull};
  FieldWriter writer;
  ByteBuffer record;
  constexpr size_t kFirstNumber = 120;  // the numbers change their form at 128
  for (size_t i = 0; i < std::size(values); ++i)
    writer.appendField(record, kFirstNumber + i, values[i]);
  FieldReader reader(record.view(), arena);
  for (const Value& value : values) {
    const Value back = reader.nextField();
    EXPECT_EQ(std::tuple(back.type, back.kind, back.flags, back.length, displayText(back)),
              std::tuple(value.type, value.kind, value.flags, value.length, displayText(value)));
  }
  EXPECT_EQ(failureOf([&] { reader.nextField(); }), Message::CacheRecordLength);
}

TEST_F(DiskCacheTest, AFieldMayHave65535Bytes) {
  FieldWriter writer;
  ByteBuffer record;
  writer.appendField(record, 0, Value::ofText(std::string(65535, 'x')));
  writer.checkFieldLengths();
  writer.appendField(record, 1, Value::ofText(std::string(65536, 'x')));
  EXPECT_EQ(failureOf([&] { writer.checkFieldLengths(); }), Message::CacheFieldTooLong);
}

}  // namespace
}  // namespace engine
