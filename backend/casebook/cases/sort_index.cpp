// Finding a case by its key: first among the sampled rows, then among the cases between two of
// them.
#include "casebook/sort_index.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/case_iterator.h"
#include "hostlayer/collation.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"

namespace {

using Keys = std::span<const FileSort::SortKey>;
using Pairs = std::span<const SortIndexInfo::SortIndexKeyRowPair>;

constexpr std::size_t kNumberBytes = 41;
constexpr int kNumberDecimals = 16;
// Of texts that are compared without keys.
constexpr std::size_t kKeylessBytes = 75;

// As "%041.16f" would in the C locale, and cut to that width.
void appendNumber(std::string& text, double number) {
  char buffer[std::numeric_limits<double>::max_exponent10 + kNumberBytes];
  const char* end =
      std::to_chars(buffer, std::end(buffer), number, std::chars_format::fixed, kNumberDecimals)
          .ptr;
  std::string part(static_cast<const char*>(buffer), end);
  const std::size_t padding = kNumberBytes - std::min(part.size(), kNumberBytes);
  if (std::isfinite(number))
    part.insert(std::signbit(number) ? 1 : 0, padding, '0');
  else
    part.insert(0, padding, ' ');
  text.append(part, 0, kNumberBytes);
}

std::optional<double> numberIn(std::string_view part) {
  part.remove_prefix(std::min(part.find_first_not_of(' '), part.size()));
  double number = 0;
  if (std::from_chars(part.data(), part.data() + part.size(), number).ec != std::errc()) return {};
  return number;
}

bool lieInside(Keys keys, const DORV_DataSource& source) {
  return std::ranges::all_of(keys, [&](const FileSort::SortKey& key) {
    return key.cell >= 0 && key.width >= 0 &&
           std::int64_t{key.cell} + CellCount(key.width) <= source.GetObsAreaSize();
  });
}

void buildKeyText(Keys keys, const OBS* area, std::string& text) {
  text.clear();
  for (const FileSort::SortKey& key : keys)
    if (key.width == 0)
      appendNumber(text, area[key.cell].NUMBER);
    else
      text.append(casebook::bytesOf(area + key.cell), key.width);
}

class KeySearch {
 public:
  // The rows, from 1, in which the key lies if anywhere. Without `last` they go on to the end.
  struct Stretch {
    std::int64_t first;
    std::optional<std::int64_t> last;
  };

  KeySearch(Keys keys, std::string_view wanted) : keys_(keys), wanted_(wanted) {}

  // The pair with the wanted key if there is one; else null, and `stretch` is set.
  const SortIndexInfo::SortIndexKeyRowPair* amongPairs(Pairs pairs, Stretch& stretch) {
    std::size_t low = 0;
    std::size_t high = pairs.size() - 1;
    for (;;) {
      const std::size_t middle = low + (high - low) / 2;
      const int order = compareWith(pairs[middle].GetKeyValue());
      if (order == 0) return &pairs[middle];
      if (middle != low)
        (order > 0 ? low : high) = middle;
      else if (order > 0 && low + 2 == pairs.size())
        ++low;
      else
        break;
    }
    stretch = {low == 0 ? 1 : pairs[low == high ? low - 1 : low].GetRowIndex()};
    if (low != high) stretch.last = pairs[low + 1].GetRowIndex();
    return nullptr;
  }

  std::int64_t amongCases(DORV_InputCaseIterator& cases, Stretch stretch) {
    std::int64_t first = std::max<std::int64_t>(stretch.first, 1);
    std::int64_t last = stretch.last ? *stretch.last : rowNotBelow(cases, first);
    while (first <= last) {
      const std::int64_t middle = first + (last - first) / 2;
      const int order = compareWithRow(cases, middle);
      if (order == 0) return middle;
      if (order < 0)
        last = middle - 1;
      else
        first = middle + 1;
    }
    return -1;
  }

 private:
  // The last row, or where that is not known, one that is not below the wanted key.
  std::int64_t rowNotBelow(DORV_InputCaseIterator& cases, std::int64_t row) {
    if (const std::int64_t rows = cases.GetDataSource().RowCount(); rows >= 0) return rows;
    while (row <= INT64_MAX / 2 && compareWithRow(cases, row) > 0) row *= 2;
    return row;
  }

  // A row beyond the end is above every key.
  int compareWithRow(DORV_InputCaseIterator& cases, std::int64_t row) {
    if (!cases.Seek(row - 1) || !cases.NextCase()) return -1;
    buildKeyText(keys_, cases.GetObsPointer(0), rowText_);
    return compareWith(rowText_);
  }

  // Negative when the wanted key is below `text`.
  int compareWith(std::string_view text) {
    if (keys_.empty())
      return collate(wanted_.substr(0, kKeylessBytes), text.substr(0, kKeylessBytes),
                     kKeylessBytes);
    std::size_t start = 0;
    for (const FileSort::SortKey& key : keys_) {
      const std::size_t bytes = key.width == 0 ? kNumberBytes : key.width;
      const std::string_view left = wanted_.substr(start, bytes);
      // A sample comes from a file, and may be cut anywhere.
      const std::string_view right = text.substr(std::min(start, text.size()), bytes);
      if (const int order =
              key.width == 0 ? compareNumbers(left, right) : collate(left, right, bytes))
        return order;
      start += bytes;
    }
    return 0;
  }

  // NaNs come last.
  int compareNumbers(std::string_view leftText, std::string_view rightText) {
    const std::optional<double> left = numberIn(leftText);
    const std::optional<double> right = numberIn(rightText);
    if (!left || !right) return collate(leftText, rightText, kNumberBytes);
    if (std::isunordered(*left, *right)) return std::isnan(*left) - std::isnan(*right);
    return (*left > *right) - (*left < *right);
  }

  // As ObsValue does, by which the cases may have been sorted: all with their blanks.
  static int collate(std::string_view left, std::string_view right, std::size_t bytes) {
    std::string whole[] = {std::string(left), std::string(right)};
    for (std::string& text : whole) text.resize(bytes, ' ');
    const int length = static_cast<int>(bytes);
    return DORVMBStringNColl_A(whole[0].data(), length, whole[1].data(), length, nullptr);
  }

  Keys keys_;
  std::string_view wanted_;
  std::string rowText_;
};

}  // namespace

std::string SortIndexInfo::BuildKeyValuesFromCase(DORV_InputCaseIterator* iterator) const {
  std::string text;
  if (lieInside(keys_, iterator->GetDataSource()))
    buildKeyText(keys_, iterator->GetObsPointer(0), text);
  return text;
}

const DORV_DataSource* SortIndexInfo::GetDataSource() const {
  if (fDataSource) return fDataSource;
  const DORV_DataSource* source = owner_.lock().get();
  while (source && source->GetParentSource()) source = source->GetParentSource();
  return source;
}

std::int64_t SortIndexInfo::FindRecordFromKeyValues(const std::string& key) const {
  bool unused = false;
  return FindRecordFromKeyValues(key, unused, nullptr);
}

std::int64_t SortIndexInfo::FindRecordFromKeyValues(const std::string& key, bool&,
                                                    DORV_InputCaseIterator* iterator) const {
  const DORV_DataSource* source = iterator ? &iterator->GetDataSource() : GetDataSource();
  if (pairs_.empty() || (source && !lieInside(keys_, *source))) return -1;
  // Both the cases' texts and the key's are in the source's encoding.
  const ThreadEncoding ofSource(source ? casebook::WholeDictionary::encodingInUse(*source)
                                       : casebook::activeEncodingName());
  KeySearch search(keys_, key);
  KeySearch::Stretch stretch{};
  if (const SortIndexKeyRowPair* pair = search.amongPairs(pairs_, stretch))
    return pair->GetRowIndex();
  if (keys_.empty()) return -1;
  REQUIRE_AS(source, "fDataSource != NULL");
  const std::unique_ptr<DORV_InputCaseIterator> own(iterator ? nullptr
                                                             : source->MakeIterator(nullptr));
  if (!iterator) iterator = own.get();
  return iterator ? search.amongCases(*iterator, stretch) : -1;
}

std::string SortIndexInfo::LRTrim(const std::string& text) {
  const std::string_view trimmed = casebook::withoutTrailingBlanks(text);
  return std::string(trimmed.substr(trimmed.empty() ? 0 : trimmed.find_first_not_of(' ')));
}
