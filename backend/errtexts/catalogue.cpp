// Every word is fetched through `word`, which answers -1 outside the file. No position, count or
// length may be negative, so the ordinary checks also catch a file that has been cut.
#include "backend/errtexts/catalogue.h"

#include <cstdlib>

#include "platform/bytes.h"
#include "platform/text.h"

namespace errtexts {
namespace {

constexpr int64_t kTopDirectoryWord = 0;
constexpr int64_t kLastGroupWord = 1;

}  // namespace

std::optional<Catalogue> Catalogue::from(std::string_view content) {
  Catalogue file(content);
  // A last group of 0 looks the same in both orders; then the other word of the header tells.
  const int64_t top = file.word(kTopDirectoryWord);
  const int64_t asStored = file.word(kLastGroupWord);
  file.reversed_ =
      asStored == 0 ? top < 0 || top >= file.wordCount() : std::abs(asStored) > kLastPossibleGroup;

  const int64_t lastGroup = file.word(kLastGroupWord);
  const auto directory = file.group(lastGroup);
  if (!directory) return std::nullopt;
  const auto lastMessage = file.find(lastGroup * kGroupSize + directory->extent);
  if (!lastMessage || file.word(lastMessage->position) <= 0) return std::nullopt;
  return file;
}

int64_t Catalogue::word(int64_t position) const {
  if (position < 0 || position >= wordCount()) return -1;
  const auto stored = platform::loadUnaligned<uint32_t>(&content_[position * kWordSize]);
  return static_cast<int32_t>(reversed_ ? __builtin_bswap32(stored) : stored);
}

std::optional<Catalogue::Entry> Catalogue::entry(int64_t directory, int64_t index) const {
  const Entry found = {word(directory + 2 * index), word(directory + 2 * index + 1)};
  if (directory <= 0 || found.position <= 0 || found.extent < 0) return std::nullopt;
  return found;
}

std::optional<Catalogue::Entry> Catalogue::group(int64_t number) const {
  if (number < 0 || number > word(kLastGroupWord)) return std::nullopt;
  return entry(word(kTopDirectoryWord), number);
}

std::optional<Catalogue::Entry> Catalogue::find(int64_t number) const {
  const auto directory = group(number / kGroupSize);
  if (number < 0 || !directory || number % kGroupSize > directory->extent) return std::nullopt;
  const auto message = entry(directory->position, number % kGroupSize);
  return message && message->extent > 0 ? message : std::nullopt;
}

std::string Catalogue::text(int64_t number) const {
  const auto message = find(number);
  if (!message) return {};
  std::string text;
  int64_t position = message->position;
  for (int64_t line = 0; line < message->extent; ++line) {
    const int64_t length = word(position++);
    if (length < 0 || length > wordCount() - position) return {};
    const std::string_view padded(content_.data() + position * kWordSize, length * kWordSize);
    if (!text.empty()) text += '\n';
    text += platform::withoutTrailingBlanks(padded);
    position += length;
  }
  return text;
}

}  // namespace errtexts
