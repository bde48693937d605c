// Character classes, comparisons, quoting and the edit cursor.
#include "odbc/base/text.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "odbc/base/errors.h"
#include "platform/wildcard.h"

namespace odbc {
namespace {

using platform::nextCharacter;

template <class View>
size_t charCount(View text) {
  size_t count = 0;
  for (size_t at = 0; at < text.size(); ++count) nextCharacter(text, at);
  return count;
}

template <class View, class Map>
int compareMapped(View a, View b, Map map) {
  size_t atA = 0, atB = 0;
  while (atA < a.size() && atB < b.size()) {
    const size_t startA = atA, startB = atB;
    char32_t codeA = nextCharacter(a, atA), codeB = nextCharacter(b, atB);
    // Malformed units all read as the same character, yet they differ.
    if (codeA == platform::kReplacementCharacter && codeA == codeB) {
      codeA = a[startA];
      codeB = b[startB];
    } else if (codeA != codeB) {
      codeA = map(codeA);
      codeB = map(codeB);
    }
    if (codeA != codeB) return codeA < codeB ? -1 : 1;
  }
  return (atA < a.size()) - (atB < b.size());
}

template <class View>
View trimLeft(View text) {
  for (size_t next = 0; !text.empty() && kvIsSpace(nextCharacter(text, next)); next = 0) {
    text.remove_prefix(next);
  }
  return text;
}

template <class View>
View trimRight(View text) {
  while (!text.empty()) {
    const size_t last = kvPrevCharIndex(text, text.size());
    if (size_t at = last; !kvIsSpace(nextCharacter(text, at))) break;
    text = text.substr(0, last);
  }
  return text;
}

bool isInsidePair(KvSubStringW text, size_t index) {
  return index > 0 && index < text.size() && platform::isTrailSurrogate(text[index]) &&
         platform::isLeadSurrogate(text[index - 1]);
}

bool isWholeCharacter(KvSubStringW text, size_t index) {
  return !isInsidePair(text, index) && !isInsidePair(text, index + 1);
}

}  // namespace

size_t kvPrevCharIndex(KvSubStringW text, size_t index) {
  if (index == 0) return 0;
  return index - (isInsidePair(text, index - 1) ? 2 : 1);
}

size_t kvPrevCharIndex(KvSubString text, size_t index) {
  if (index == 0) return 0;
  size_t start = index - 1;
  while (start > 0 && index - start < platform::kMaxUtf8Bytes &&
         platform::isUtf8Continuation(text[start])) {
    --start;
  }
  size_t end = start;
  nextCharacter(text.substr(0, index), end);
  return end == index ? start : index - 1;
}

size_t kvCharCount(KvSubStringW text) { return charCount(text); }
size_t kvCharCount(KvSubString text) { return charCount(text); }

bool kvIsSpace(char32_t code) { return code == ' ' || u_isWhitespace(code); }

bool kvIsAlpha(char32_t code) {
  return code < 0x80 ? (code | 0x20) >= 'a' && (code | 0x20) <= 'z' : u_isalpha(code);
}

bool kvIsDigit(char32_t code) { return code < 0x80 ? platform::isDigit(code) : u_isdigit(code); }

int kvStrCompareW(KvSubStringW a, KvSubStringW b) {
  return compareMapped(a, b, [](char32_t code) { return code; });
}

int kvStrCompareNoCase(KvSubStringW a, KvSubStringW b) {
  return compareMapped(a, b, platform::simpleUpper);
}

int kvStrCompareNoCase(KvSubString a, KvSubString b) {
  return compareMapped(a, b, platform::simpleUpper);
}

size_t kvStrHashW(KvSubStringW text) {
  constexpr size_t kUnitsHashed = 6;
  size_t hash = 0, shift = 0;
  for (const size_t unit : kvStrUpperW(text.substr(0, kUnitsHashed))) {
    hash += unit << shift;
    shift += 3;
  }
  return hash;
}

size_t kvStrChrW(KvSubStringW text, char16_t unit, size_t from) {
  while ((from = text.find(unit, from)) != text.npos && !isWholeCharacter(text, from)) ++from;
  return from;
}

size_t kvStrRChrW(KvSubStringW text, char16_t unit) {
  for (size_t at = text.size(); at-- > 0;) {
    if (text[at] == unit && isWholeCharacter(text, at)) return at;
  }
  return text.npos;
}

size_t kvStrStrNoCaseW(KvSubStringW text, KvSubStringW needle, size_t from) {
  if (needle.empty()) return text.npos;
  for (; from + needle.size() <= text.size(); nextCharacter(text, from)) {
    if (kvStrEqualNoCase(text.substr(from, needle.size()), needle)) return from;
  }
  return text.npos;
}

void kvReplaceAllW(KvStringW& text, KvSubStringW old, KvSubStringW replacement) {
  if (old.empty()) return;
  KvReplaceStringW cursor(text);
  for (size_t at; (at = cursor.window().find(old)) != text.npos;) {
    cursor.skip(at);
    cursor.remove(old.size());
    cursor.insert(replacement);
  }
}

bool kvDecodeUtf8(KvSubString text, KvStringW& decoded) {
  if (!platform::isValidUtf8(text)) {
    basePostError(SqlState::k01004, message::kConversionFailed);
    return false;
  }
  decoded = platform::toUtf16(text);
  return true;
}

KvStringW kvStrUnquoteW(KvSubStringW text, char16_t quote) {
  const char16_t closing = closingQuote(quote);
  if (text.size() < 2 || text.front() != quote || text.back() != closing) return KvStringW(text);
  KvStringW plain;
  for (size_t at = 1; at + 1 < text.size(); at += text[at] == closing ? 2 : 1) plain += text[at];
  return plain;
}

KvSubStringW kvTrimLeft(KvSubStringW text) { return trimLeft(text); }
KvSubStringW kvTrimRight(KvSubStringW text) { return trimRight(text); }
KvSubString kvTrimLeft(KvSubString text) { return trimLeft(text); }
KvSubString kvTrimRight(KvSubString text) { return trimRight(text); }

bool kvStrLikeW(KvSubStringW text, KvSubStringW pattern, const KvLikeRules& rules) {
  if (!rules.exactLengths) {
    text = kvTrimRight(text);
    pattern = kvTrimRight(pattern);
  }
  return platform::matchesWildcards(
      text, pattern, {rules.anyString, rules.anyCharacter, rules.escape, !rules.caseSensitive});
}

// The target is a gap buffer: the finished text up to `position_`, unused room up to `gapEnd_`,
// then the window. Skipping moves text across the gap, removing widens it, and inserting fills it.
void KvReplaceStringW::skip(size_t count) {
  count = std::min(count, window().size());
  KvStringW::traits_type::move(&target_[position_], &target_[gapEnd_], count);
  position_ += count;
  gapEnd_ += count;
}

void KvReplaceStringW::remove(size_t count) { gapEnd_ += std::min(count, window().size()); }

void KvReplaceStringW::backUpTo(size_t position) {
  const size_t count = position_ - position;
  gapEnd_ -= count;
  position_ = position;
  KvStringW::traits_type::move(&target_[gapEnd_], &target_[position_], count);
}

void KvReplaceStringW::insert(KvSubStringW text) {
  KvStringW copy;
  if (text.size() > gapEnd_ - position_) {
    text = copy = text;  // growing moves a text that lies in the target
    const size_t growth = text.size() + target_.size();
    target_.insert(gapEnd_, growth, u'\0');
    gapEnd_ += growth;
  }
  KvStringW::traits_type::move(&target_[position_], text.data(), text.size());
  position_ += text.size();
}

}  // namespace odbc
