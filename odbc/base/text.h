// The driver's texts: UTF-16 inside, UTF-8 where they are narrow. The string classes are the
// standard library's, so copying, exact searches and exact comparisons are its members and
// operators; platform/text.h converts, steps forward, cuts and copies into buffers. Here is the
// rest: character classes, work that ignores case, quoting, trimming and LIKE. Case is ignored by
// upper-casing each code point on its own.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/digits.h"
#include "platform/text.h"

namespace odbc {

using KvStringW = std::u16string;
using KvSubStringW = std::u16string_view;
using KvString = std::string;
using KvSubString = std::string_view;

// Where the character before `index` begins; 0 at the start.
size_t kvPrevCharIndex(KvSubStringW text, size_t index);
size_t kvPrevCharIndex(KvSubString text, size_t index);
inline size_t kvLastCharIndexW(KvSubStringW text) { return kvPrevCharIndex(text, text.size()); }
size_t kvCharCount(KvSubStringW text);
size_t kvCharCount(KvSubString text);

bool kvIsSpace(char32_t code);
bool kvIsAlpha(char32_t code);
bool kvIsDigit(char32_t code);  // of any script
inline bool kvIsAlnum(char32_t code) { return platform::isDigit(code) || kvIsAlpha(code); }
inline KvStringW kvStrUpperW(KvSubStringW text) { return platform::toUpper(text); }

// -1, 0 or 1, in the order of code points.
int kvStrCompareW(KvSubStringW a, KvSubStringW b);
int kvStrCompareNoCase(KvSubStringW a, KvSubStringW b);
int kvStrCompareNoCase(KvSubString a, KvSubString b);
inline bool kvStrEqualNoCase(KvSubStringW a, KvSubStringW b) {
  return a.size() == b.size() && kvStrCompareNoCase(a, b) == 0;
}
inline bool kvStrEqualNoCase(KvSubString a, KvSubString b) { return kvStrCompareNoCase(a, b) == 0; }
// Alike for texts whose first six units differ in case only.
size_t kvStrHashW(KvSubStringW text);

// The index of the first or last match, or npos. Half of a surrogate pair never matches, and an
// empty needle is not found.
size_t kvStrChrW(KvSubStringW text, char16_t unit, size_t from = 0);
size_t kvStrRChrW(KvSubStringW text, char16_t unit);
size_t kvStrStrNoCaseW(KvSubStringW text, KvSubStringW needle, size_t from = 0);
void kvReplaceAllW(KvStringW& text, KvSubStringW old, KvSubStringW replacement);

// For texts known to be ASCII; others go through platform::toUtf16.
inline KvStringW kvWiden(KvSubString ascii) { return {ascii.begin(), ascii.end()}; }
// Decodes UTF-8. Malformed text posts a diagnostic (01004).
[[nodiscard]] bool kvDecodeUtf8(KvSubString text, KvStringW& decoded);

// What ends a text that `quote` has opened: "]" for "[", and any other quote itself.
template <class Char>
constexpr Char closingQuote(Char quote) {
  return quote == '[' ? ']' : quote;
}

// The text between `open` and `close`, with every `close` inside it doubled.
template <class Char>
std::basic_string<Char> kvEnclose(std::basic_string_view<Char> text, Char open, Char close) {
  std::basic_string<Char> enclosed(1, open);
  for (const Char unit : text) enclosed.append(unit == close ? 2 : 1, unit);
  return enclosed + close;
}
inline KvStringW kvStrQuoteW(KvSubStringW text, char16_t quote) {
  return kvEnclose(text, quote, quote);
}
// The text within such quotes, or within brackets if `quote` is "[". One that doesn't stand in them
// is answered as it is.
KvStringW kvStrUnquoteW(KvSubStringW text, char16_t quote);

// The text without its white space at one end or at both.
KvSubStringW kvTrimLeft(KvSubStringW text);
KvSubStringW kvTrimRight(KvSubStringW text);
KvSubString kvTrimLeft(KvSubString text);
KvSubString kvTrimRight(KvSubString text);
inline KvSubStringW kvTrim(KvSubStringW text) { return kvTrimLeft(kvTrimRight(text)); }

struct KvLikeRules {
  char16_t anyString = u'%';
  char16_t anyCharacter = u'_';
  char16_t escape = 0;  // none
  bool caseSensitive = true;
  bool exactLengths = false;  // otherwise white space at the end of either text is ignored
};
bool kvStrLikeW(KvSubStringW text, KvSubStringW pattern, const KvLikeRules& rules = {});

// Rewrites a string from front to back in linear time, however many insertions there are. What has
// been passed is finished text; the window is what is still to come. The target is not to be used
// until the cursor is gone, and then holds the finished text and the rest of the window.
class KvReplaceStringW {
 public:
  explicit KvReplaceStringW(KvStringW& target) : target_(target) {}
  ~KvReplaceStringW() { target_.erase(position_, gapEnd_ - position_); }
  KvReplaceStringW(const KvReplaceStringW&) = delete;
  KvReplaceStringW& operator=(const KvReplaceStringW&) = delete;

  // Both views last until the next change.
  KvSubStringW finished() const { return KvSubStringW(target_).substr(0, position_); }
  KvSubStringW window() const { return KvSubStringW(target_).substr(gapEnd_); }

  // Takes the next units of the window over unchanged, or drops them.
  void skip(size_t count);
  void remove(size_t count);
  // Gives the finished text from `position` on back to the window.
  void backUpTo(size_t position);
  // Adds to the finished text. `text` may lie inside the target.
  void insert(KvSubStringW text);
  void insertQuoted(KvSubStringW text, char16_t quote) { insert(kvStrQuoteW(text, quote)); }

 private:
  KvStringW& target_;
  size_t position_ = 0;
  size_t gapEnd_ = 0;
};

}  // namespace odbc
