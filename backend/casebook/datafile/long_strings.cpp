// Laying long strings into their segments, and joining them again.
#include "backend/casebook/datafile/long_strings.h"

#include "backend/casebook/datafile/cursor.h"
#include "backend/casebook/dictionary/cell_values.h"

namespace casebook {
namespace {

constexpr std::size_t kSlotBytes = 256;
// Only the last character can be cut short, and it gives up at most three bytes, so 255 - 3 are
// certain.
constexpr std::size_t kLeastInSlot = 252;
constexpr std::size_t kMostInSlot = kSegmentWidth;

std::size_t areaBytes(std::size_t width) { return roundedUp(width, sizeof(OBS)); }
// Must agree with segmentWidths: a width of 600 takes 2 * 256 + 96 = 608 bytes here, but 600 in
// the caller's area.
std::size_t fileBytes(std::size_t width) {
  return width / kLeastInSlot * kSlotBytes + areaBytes(width % kLeastInSlot);
}

void splitValue(std::string_view value, char* slot) {
  // Blanks first: they fill byte 256 of each slot and any segment the value never reaches. At
  // width 760, slots may take 255, 255 and 250 bytes, leaving the fourth segment blank.
  std::memset(slot, ' ', fileBytes(value.size()));
  for (; value.size() > kMostInSlot; slot += kSlotBytes) {
    const bool endsInBlank = value[kMostInSlot - 1] == ' ';
    const std::size_t size = endsInBlank ? kMostInSlot : CutToCharacters(value, kMostInSlot).size();
    std::memcpy(slot, value.data(), size);
    std::memset(slot + size, 0, kMostInSlot - size);
    value.remove_prefix(size);
  }
  std::memcpy(slot, value.data(), value.size());
}

void joinValue(const char* slot, std::size_t width, char* value) {
  // Done before the loop moves `value` and lowers `width`, which both place this padding.
  std::memset(value + width, ' ', areaBytes(width) - width);
  for (; width > kMostInSlot; slot += kSlotBytes) {
    // Zero bytes at the end mark a shortened slot; the search stops at 252, so at most three are
    // dropped.
    std::size_t size = kMostInSlot;
    while (size > kLeastInSlot && slot[size - 1] == 0) --size;
    value = std::copy_n(slot, size, value);
    width -= size;
  }
  std::memcpy(value, slot, width);
}

}  // namespace

std::vector<int> segmentWidths(int width) {
  // A multiple of 252 has no rest: 504 gives just 255 and 255.
  std::vector<int> widths(width / kLeastInSlot, kSegmentWidth);
  if (const int rest = width % kLeastInSlot) widths.push_back(rest);
  return widths;
}

// `strings` must be in ascending order of variable, since each step counts the cells from the end
// of the string before.
void SystemFileDechunker::Build(const DORV_DataSource& source,
                                const std::vector<LongString>& strings) {
  steps_.clear();
  if (strings.empty()) return;
  int cell = 0;
  for (const auto [variable, width] : strings) {
    steps_.push_back({(source.ObsIndex(variable) - cell) * sizeof(OBS), std::size_t(width)});
    cell = source.ObsIndex(variable + 1);
  }
  // Width 0 makes the copying of a string do nothing, so this step only carries the cells after
  // the last one.
  steps_.push_back({(source.GetObsAreaSize() - cell) * sizeof(OBS), 0});
}

void SystemFileDechunker::Dechunk(const OBS* fileCase, OBS* area) const {
  const char* from = bytesOf(fileCase);
  char* to = bytesOf(area);
  for (const auto [plainBytes, width] : steps_) {
    std::memcpy(to, from, plainBytes);
    joinValue(from + plainBytes, width, to + plainBytes);
    from += plainBytes + fileBytes(width);
    to += plainBytes + areaBytes(width);
  }
}

// The mirror of Dechunk, with the same steps; the two areas must not overlap.
void SystemFileDechunker::Chunk(const OBS* area, OBS* fileCase) const {
  const char* from = bytesOf(area);
  char* to = bytesOf(fileCase);
  for (const auto [plainBytes, width] : steps_) {
    std::memcpy(to, from, plainBytes);
    splitValue({from + plainBytes, width}, to + plainBytes);
    from += plainBytes + areaBytes(width);
    to += plainBytes + fileBytes(width);
  }
}

}  // namespace casebook
