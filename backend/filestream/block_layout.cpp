// The table is read in portions, each checked before the next, so the memory that it takes is
// bounded by the blocks that the file really has room for.
#include "backend/filestream/block_layout.h"

#include <algorithm>

#include "filestream/block_codecs.h"
#include "filestream/system_file_exception.h"

// Reads, checks and writes the heading and table around a stream's blocks, and inflates single
// blocks. `BlockLayout::read` takes the heading, the table's header and then the records, and
// `addChecked` holds each record against the end of those accepted before it. `headingBytes` and
// `tableBytes` go the other way. `ordered` swaps the numbers in both directions, so those in
// memory are in our own order. `DEMAND` throws with the failed condition as its text.
#define DEMAND(condition, number) \
  if (!(condition))               \
  throw SystemFileException(SystemFileException::number, #condition, "block_layout", __LINE__)

// Takes the last block that starts at or before `position`, then checks that it reaches that far.
// With blocks at 5000 and 4195208, the second of 809792 bytes, position 5004999 is in the second
// and 5005000 is in none.
filePosRecord filePosInfo::find(int64_t position) const {
  const auto after = std::ranges::upper_bound(blocks, position, {}, &filePosRecord::orginalPos);
  if (after == blocks.begin() || position - after[-1].orginalPos >= after[-1].orginalSize)
    return {kNoBlock};
  return after[-1];
}

namespace filestream {
namespace {

struct Heading {
  int64_t start;
  int64_t tableOffset;
  int64_t tableLength;
};

constexpr int64_t kRecordSize = 24;
// Records are read and written as raw bytes, so padding or a new field would change the format.
static_assert(sizeof(Heading) == kRecordSize && sizeof(filePosRecord) == kRecordSize);
constexpr int64_t kTableMark = -100;
constexpr size_t kRecordsAtOnce = 1024;

void reverse(int64_t& number) { number = __builtin_bswap64(number); }
void reverse(int32_t& number) { number = __builtin_bswap32(number); }

// From the file's order to ours, or back.
Heading ordered(Heading heading, bool reversed) {
  if (!reversed) return heading;
  reverse(heading.start);
  reverse(heading.tableOffset);
  reverse(heading.tableLength);
  return heading;
}

filePosRecord ordered(filePosRecord record, bool reversed) {
  if (!reversed) return record;
  reverse(record.orginalPos);
  reverse(record.translatePos);
  reverse(record.orginalSize);
  reverse(record.translateSize);
  return record;
}

template <typename Record>
std::string bytesOf(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

void readWhole(DORV_File& file, void* target, size_t count, int64_t offset) {
  DEMAND(file.Read(target, count, offset) == count, kEndsEarly);
}

template <typename Record>
Record readRecord(DORV_File& file, int64_t offset, bool reversed) {
  Record record;
  readWhole(file, &record, sizeof record, offset);
  return ordered(record, reversed);
}

// Each block must begin where the one before ends, in the data and in the file, and only the last
// may be short. `find` relies on this order. The limit on `translateSize` also bounds the buffer
// that `inflateBlock` reserves.
void addChecked(BlockLayout& layout, const filePosRecord& block, bool isLast) {
  const auto blockSize = static_cast<int32_t>(layout.table.blockSize);
  const auto mostStored =
      static_cast<int32_t>(zlibCompressBlock::bound(filePosInfo::kLargestBlock));
  DEMAND(block.orginalPos == layout.dataEnd(), kBadFormat);
  DEMAND(block.translatePos == layout.blocksEnd(), kBadFormat);
  DEMAND(block.orginalSize > 0 && block.orginalSize <= blockSize, kBadFormat);
  DEMAND(isLast || block.orginalSize == blockSize, kBadFormat);
  DEMAND(block.translateSize > 0 && block.translateSize <= mostStored, kBadFormat);
  layout.table.blocks.push_back(block);
}

}  // namespace

BlockLayout BlockLayout::read(DORV_File& file, int64_t start, bool reversed) {
  BlockLayout layout = {start, reversed};
  const auto heading = readRecord<Heading>(file, start, reversed);
  // A wrong `reversed` shows here too, unless the offset reads the same both ways, as 0 does.
  DEMAND(heading.start == start, kBadFormat);
  DEMAND(heading.tableOffset >= layout.blocksEnd(), kBadFormat);
  DEMAND(heading.tableLength > 0 && heading.tableLength % kRecordSize == 0, kBadFormat);
  // Subtracts instead of adding offset and length, since a damaged heading could make that sum
  // overflow.
  DEMAND(heading.tableLength <= file.Size() - heading.tableOffset, kEndsEarly);

  const auto header = readRecord<filePosRecord>(file, heading.tableOffset, reversed);
  // The length is at least one record by now, so this cannot go below zero: 72 / 24 - 1 = 2
  // blocks.
  const size_t count = heading.tableLength / kRecordSize - 1;
  DEMAND(header.orginalPos == kTableMark, kBadFormat);
  DEMAND(header.translateSize >= 0 && static_cast<size_t>(header.translateSize) == count,
         kBadFormat);
  layout.table.blockSize = header.orginalSize;
  DEMAND(header.orginalSize > 0 && layout.table.blockSize <= filePosInfo::kLargestBlock,
         kBadFormat);

  std::vector<filePosRecord> portion;
  for (size_t done = 0; done < count;) {
    portion.resize(std::min(count - done, kRecordsAtOnce));
    readWhole(file, portion.data(), portion.size() * kRecordSize,
              heading.tableOffset + (1 + done) * kRecordSize);
    // `done` counts over the whole table, so the end of a portion does not pass for the last
    // block.
    for (const filePosRecord& block : portion)
      addChecked(layout, ordered(block, reversed), ++done == count);
  }
  // Leaves no gap before the table. Without blocks the table must follow the heading directly.
  DEMAND(layout.blocksEnd() == heading.tableOffset, kBadFormat);
  return layout;
}

int64_t BlockLayout::dataEnd() const {
  if (table.blocks.empty()) return start;
  return table.blocks.back().orginalPos + table.blocks.back().orginalSize;
}

int64_t BlockLayout::blocksEnd() const {
  if (table.blocks.empty()) return start + kRecordSize;
  return table.blocks.back().translatePos + table.blocks.back().translateSize;
}

std::string BlockLayout::headingBytes() const {
  const int64_t tableLength = (std::ssize(table.blocks) + 1) * kRecordSize;
  return bytesOf(ordered(Heading{start, blocksEnd(), tableLength}, reversed));
}

std::string BlockLayout::tableBytes() const {
  const filePosRecord header = {kTableMark, 0, static_cast<int32_t>(table.blockSize),
                                static_cast<int32_t>(table.blocks.size())};
  std::string bytes = bytesOf(ordered(header, reversed));
  for (const filePosRecord& block : table.blocks) bytes += bytesOf(ordered(block, reversed));
  return bytes;
}

void inflateBlock(DORV_File& file, const filePosRecord& block, StreamBuffer& scratch,
                  void* target) {
  readWhole(file, scratch.reserve(block.translateSize), block.translateSize, block.translatePos);
  size_t room = block.orginalSize;
  const int made =
      zlibCompressBlock::decompressBlock(scratch.data(), block.translateSize, target, room);
  // A failure gives 0, which cannot equal the size of a checked block.
  DEMAND(made == block.orginalSize, kBadFormat);
}

}  // namespace filestream
