#include "platform/text_search.h"

#include <algorithm>
#include <vector>

namespace platform {
namespace {

// A part of so few units costs little at each place.
constexpr size_t kFewUnits = 16;

// Each place is tried in turn. For an ordinary text that is quickest, but for "aaa...ab" in one of
// nothing but "a" it compares the whole part at each place. When it has compared as many units as
// the text has, it goes on as Knuth, Morris and Pratt do, who look at no unit of the text twice.
template <typename View>
size_t findIn(View text, View part, size_t start) {
  if (part.size() <= kFewUnits) return text.find(part, start);
  for (size_t compared = 0; compared <= text.size(); ++start) {
    start = text.find(part.front(), start);
    if (start == text.npos || part.size() > text.size() - start) return text.npos;
    const size_t same =
        std::mismatch(part.begin(), part.end(), text.begin() + start).first - part.begin();
    if (same == part.size()) return start;
    compared += same;
  }
  // After each unit of the part: how much of the part's beginning ends there, short of all.
  std::vector<size_t> overlaps(part.size());
  const auto advance = [&](size_t matched, auto unit) {
    while (matched > 0 && part[matched] != unit) matched = overlaps[matched - 1];
    return matched + (part[matched] == unit);
  };
  for (size_t i = 1; i < part.size(); ++i) overlaps[i] = advance(overlaps[i - 1], part[i]);
  for (size_t matched = 0; start < text.size(); ++start) {
    matched = advance(matched, text[start]);
    if (matched == part.size()) return start + 1 - matched;
  }
  return text.npos;
}

}  // namespace

size_t findText(std::string_view text, std::string_view part, size_t start) {
  return findIn(text, part, start);
}
size_t findText(std::u16string_view text, std::u16string_view part, size_t start) {
  return findIn(text, part, start);
}

}  // namespace platform
