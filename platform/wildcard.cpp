// Matches left to right. On a mismatch the latest any-run wildcard takes one character more;
// earlier ones never need to.
// For "%ab" and "aab", "%" first takes nothing, and "ab" fails on "aa"; then it takes "a", and "ab"
// matches.
#include "platform/wildcard.h"

#include "platform/text.h"

namespace platform {
namespace {

// Malformed units must not all equal each other, so each reads as a value beyond Unicode.
template <typename Char>
char32_t take(std::basic_string_view<Char> text, size_t& position) {
  constexpr char32_t kBeyondUnicode = 0x110000;
  const char32_t unit = static_cast<std::make_unsigned_t<Char>>(text[position]);
  const size_t start = position++;
  if (unit < 0x80) return unit;
  size_t next = start;
  const char32_t character = nextCharacter(text, next);
  if (character == kReplacementCharacter) {
    Char genuine[kMaxUtf8Bytes];
    const size_t size = encodeCharacter(character, genuine);
    if (text.substr(start, size) != std::basic_string_view(genuine, size))
      return kBeyondUnicode + unit;
  }
  position = next;
  return character;
}

template <typename Char>
bool matches(std::basic_string_view<Char> text, std::basic_string_view<Char> pattern,
             const Wildcards& rules) {
  const auto fold = [](char32_t c) { return sizeof(Char) == 1 ? asciiUpper(c) : simpleUpper(c); };
  size_t inText = 0, inPattern = 0, retryText = 0, retryPattern = pattern.npos;
  while (inPattern < pattern.size() || inText < text.size()) {
    if (inPattern < pattern.size()) {
      char32_t wanted = take(pattern, inPattern);
      const bool literal = rules.escape != 0 && wanted == rules.escape;
      if (literal && inPattern < pattern.size()) wanted = take(pattern, inPattern);
      if (!literal && wanted == rules.anyRun) {
        if (inPattern == pattern.size()) return true;
        retryPattern = inPattern;
        retryText = inText;
        continue;
      }
      if (inText == text.size()) return false;
      const char32_t found = take(text, inText);
      if (found == wanted || (!literal && wanted == rules.anyOne)) continue;
      if (rules.ignoreCase && fold(found) == fold(wanted)) continue;
    }
    if (retryPattern == pattern.npos) return false;
    take(text, retryText);
    inText = retryText;
    inPattern = retryPattern;
  }
  return true;
}

}  // namespace

bool matchesWildcards(std::string_view text, std::string_view pattern, const Wildcards& rules) {
  return matches(text, pattern, rules);
}
bool matchesWildcards(std::u16string_view text, std::u16string_view pattern,
                      const Wildcards& rules) {
  return matches(text, pattern, rules);
}

}  // namespace platform
