// A pattern is cut at its % into segments. The first must stand at the start of the subject and the
// last at its end; each one between is taken where it first fits, which never has to be undone:
// a later place would only leave less of the subject to the segments behind it.
//
// 'a%b_d%e' has the segments "a", "b_d" and "e". In "axbbcdbxde" the first stands at 0, the second
// is found as "bcd" at 3, and the rest, "bxde", ends with the third.
#include "engine/tree/like.h"

#include "platform/text.h"
#include "platform/text_search.h"

namespace engine {
namespace {

constexpr size_t kNoMatch = std::string_view::npos;
constexpr char32_t kAnyCharacter = 0xFFFFFFFF;

template <class Char>
char32_t takeCharacter(std::basic_string_view<Char> text, size_t& position) {
  if (static_cast<std::make_unsigned_t<Char>>(text[position]) < 0x80) return text[position++];
  return platform::nextCharacter(text, position);
}

char32_t folded(char32_t c) {
  return c < 0x80 ? platform::asciiLower(c) : platform::simpleLower(platform::simpleUpper(c));
}

bool continuesCharacter(std::string_view text, size_t at) {
  return platform::isUtf8Continuation(text[at]);
}
bool continuesCharacter(std::u16string_view text, size_t at) {
  return platform::isTrailSurrogate(text[at]) && platform::isLeadSurrogate(text[at - 1]);
}

template <class Char>
size_t findBadEscape(std::basic_string_view<Char> pattern, char32_t escape) {
  for (size_t at = 0; escape && at < pattern.size();) {
    if (takeCharacter(pattern, at) != escape) continue;
    const size_t afterEscape = at;
    const char32_t next = at < pattern.size() ? takeCharacter(pattern, at) : 0;
    if (next != '%' && next != '_' && next != escape) return afterEscape;
  }
  return kNoMatch;
}

}  // namespace

template <class Char>
LikePattern<Char>::LikePattern(Text pattern, char32_t escape, unsigned flags)
    : segments_(1), flags_(flags) {
  for (size_t at = 0; at < pattern.size();) {
    size_t start = at;
    char32_t c = takeCharacter(pattern, at);
    Segment& segment = segments_.back();
    if (escape && c == escape && at < pattern.size()) {
      start = at;
      c = takeCharacter(pattern, at);
    } else if (c == '%') {
      segments_.emplace_back();
      continue;
    } else if (c == '_') {
      segment.characters += kAnyCharacter;
      segment.plain = false;
      continue;
    }
    if (flags & kLikeIgnoreCase) {
      if (platform::simpleLower(c) != c || platform::simpleUpper(c) != c) segment.plain = false;
      c = folded(c);
    }
    segment.characters += c;
    segment.exact += pattern.substr(start, at - start);
  }
}

// Where the segment ends if it stands at `start`.
template <class Char>
size_t LikePattern<Char>::matchAt(const Segment& segment, Text subject, size_t start) const {
  if (segment.plain) {
    return subject.substr(start).starts_with(segment.exact) ? start + segment.exact.size()
                                                            : kNoMatch;
  }
  for (char32_t wanted : segment.characters) {
    if (start == subject.size()) return kNoMatch;
    const char32_t c = takeCharacter(subject, start);
    if (wanted != kAnyCharacter && wanted != (flags_ & kLikeIgnoreCase ? folded(c) : c)) {
      return kNoMatch;
    }
  }
  return start;
}

// Where the segment's first occurrence from `start` on ends.
template <class Char>
size_t LikePattern<Char>::search(const Segment& segment, Text subject, size_t start) const {
  if (segment.plain) {
    start = platform::findText(subject, segment.exact, start);
    return start == kNoMatch ? kNoMatch : start + segment.exact.size();
  }
  for (; start < subject.size(); takeCharacter(subject, start)) {
    if (size_t end = matchAt(segment, subject, start); end != kNoMatch) return end;
  }
  return kNoMatch;
}

template <class Char>
bool LikePattern<Char>::endsWith(const Segment& segment, Text subject) const {
  if (segment.plain) return subject.ends_with(segment.exact);
  // Back from the end by as many characters as the segment has.
  size_t start = subject.size();
  for (size_t i = 0; i < segment.characters.size() && start > 0; ++i) {
    while (--start > 0 && continuesCharacter(subject, start)) {
    }
  }
  return matchAt(segment, subject, start) == subject.size();
}

template <class Char>
bool LikePattern<Char>::matches(Text subject) const {
  if (flags_ & kLikeIgnoreTrailingBlanks) subject = platform::withoutTrailingBlanks(subject);
  // Most patterns begin or end with %, where there is nothing to compare.
  size_t at = segments_.front().characters.empty() ? 0 : matchAt(segments_.front(), subject, 0);
  if (segments_.size() == 1) return at == subject.size();
  for (size_t i = 1; at != kNoMatch && i + 1 < segments_.size(); ++i) {
    at = search(segments_[i], subject, at);
  }
  return at != kNoMatch &&
         (segments_.back().characters.empty() || endsWith(segments_.back(), subject.substr(at)));
}

template class LikePattern<char>;
template class LikePattern<char16_t>;

size_t findBadLikeEscape(std::string_view pattern, char32_t escape) {
  return findBadEscape(pattern, escape);
}
size_t findBadLikeEscapeWide(std::u16string_view pattern, char32_t escape) {
  return findBadEscape(pattern, escape);
}

}  // namespace engine
