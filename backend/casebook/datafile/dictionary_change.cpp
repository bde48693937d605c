// The cases are moved as they are. Only the table of zlib blocks says where in the file they lie.
#include "backend/casebook/datafile/dictionary_change.h"

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/datafile/successor.h"

namespace casebook {
namespace {

constexpr std::int64_t kPiece = 4 << 20;

std::string readAt(DORV_File& file, std::int64_t offset, std::int64_t count) {
  std::string bytes(count, '\0');
  if (file.Read(bytes.data(), bytes.size(), offset) != bytes.size())
    fail(SystemFileException::kEndsEarly, "the cases are there");
  return bytes;
}

void writeAt(DORV_File& file, std::int64_t offset, std::string_view bytes) {
  expectWritten(file.Write(bytes.data(), bytes.size(), offset) == std::ssize(bytes));
}

// Everything from `start` on, forward or back.
void moveBytes(DORV_File& file, std::int64_t start, std::int64_t by) {
  const std::int64_t end = file.Size();
  for (std::int64_t moved = 0; moved < end - start;) {
    const std::int64_t count = std::min(kPiece, end - start - moved);
    const std::int64_t from = by > 0 ? end - moved - count : start + moved;
    writeAt(file, from + by, readAt(file, from, count));
    moved += count;
  }
  if (by < 0) expectWritten(file.Truncate(end + by));
}

// The heading has its own place, the table's place and the table's length. Each record of the table
// but the first begins with its block's position and offset.
void moveBlockTable(DORV_File& file, std::int64_t start, std::int64_t by) {
  constexpr std::size_t kRecord = 3;  // numbers of 64 bits
  const auto change = [&](std::int64_t offset, std::int64_t size, std::size_t first) {
    std::vector<std::int64_t> numbers(size / sizeof(std::int64_t));
    const std::string bytes = readAt(file, offset, size);
    std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(std::int64_t));
    for (std::size_t at = first; at + 1 < numbers.size(); at += kRecord) {
      numbers[at] += by;
      numbers[at + 1] += by;
    }
    writeAt(file, offset, {reinterpret_cast<const char*>(numbers.data()), bytes.size()});
    return numbers;
  };
  const std::vector<std::int64_t> heading = change(start, kRecord * sizeof(std::int64_t), 0);
  change(heading[1], heading[2], kRecord);
}

}  // namespace

void replaceDictionary(DORV_FileStream& stream, const CaseLayout& cases,
                       std::string_view dictionary) {
  DORV_File& file = fileOf(stream);
  expectWritten(makeWritable(file));
  writeAt(file, 0, std::string(sizeof(OBS), '\0'));
  if (const std::int64_t by = std::ssize(dictionary) - cases.start; by != 0) {
    moveBytes(file, cases.start, by);
    if (cases.compression == SystemFileDataSource::kZlibBlocks)
      moveBlockTable(file, std::ssize(dictionary), by);
  }
  writeAt(file, 0, dictionary);
}

}  // namespace casebook
