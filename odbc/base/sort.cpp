// Sorting records: views into a copy are ordered, and the records written back in that order.
#include "odbc/base/sort.h"

#include <unicode/ucol.h>

#include <algorithm>
#include <memory>
#include <string>

#include "odbc/base/errors.h"

namespace odbc {

int kvCompareTextA(std::string_view a, std::string_view b) {
  a = a.substr(0, a.find('\0'));
  b = b.substr(0, b.find('\0'));
  UErrorCode status = U_ZERO_ERROR;
  // Opened by the first call and shared by all later ones; if that fails, each call falls back to
  // byte order.
  static const std::unique_ptr<UCollator, void (*)(UCollator*)> collator(ucol_open("", &status),
                                                                         ucol_close);
  if (!collator) return a.compare(b);
  return ucol_strcollUTF8(collator.get(), a.data(), a.size(), b.data(), b.size(), &status);
}

bool KvSort::addKey(size_t offset, size_t length, Comparison comparison, bool descending) {
  if (keys_.size() == kMaxKeys) {
    kvPostError(message::kTooManySortKeys);
    return false;
  }
  keys_.push_back({offset, length, std::move(comparison), descending});
  return true;
}

void KvSort::sort(std::span<char> records) const {
  // A length of 0 would never end the loop below.
  if (recordLength_ == 0) return;
  // The views must point into a copy, as writing back overwrites the records they would otherwise
  // show.
  const std::string copy(records.begin(), records.end());
  std::vector<std::string_view> order;
  // An incomplete record at the end is left alone: of 10 bytes in records of 4, the last 2 stay.
  for (size_t at = 0; at + recordLength_ <= copy.size(); at += recordLength_) {
    order.emplace_back(&copy[at], recordLength_);
  }
  std::stable_sort(order.begin(), order.end(), [this](std::string_view a, std::string_view b) {
    for (const Key& key : keys_) {
      const int result =
          key.comparison(a.substr(key.offset, key.length), b.substr(key.offset, key.length));
      // Descending turns the test around, not the sequence, so that equal records still keep their
      // order.
      if (result != 0) return key.descending ? result > 0 : result < 0;
    }
    return false;
  });
  char* next = records.data();
  for (const std::string_view record : order) next += record.copy(next, recordLength_);
}

}  // namespace odbc
