// The string functions that search. None finds anything in the middle of a character.
#include <unicode/ustring.h>

#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Finds characters, substrings and leading runs of characters in terminated text. Where a search
// by units can't go wrong, it is left to the C library or ICU; otherwise the text is walked
// character by character, mostly through findIf. Results point into the caller's own text, or are
// null if nothing is found, and the exported functions cast the const away as the C library's do.
enum class Which { kFirst, kLast };

// The first or last character for which `matches(its address, the character)` holds.
template <typename Unit>
const Unit* findIf(const auto& encoding, const Unit* text, Which which, auto matches) {
  const Unit* found = nullptr;
  // A search for the last match has to run to the end. The terminator itself is never offered to
  // `matches`.
  while (*text && !(found && which == Which::kFirst)) {
    const Character character = decodeLoosely(encoding, text, kUnbounded);
    if (matches(text, character)) found = text;
    text += character.length;
  }
  return found;
}

const char* findCode(Utf8Text encoding, const char* text, int code, Which which) {
  // In UTF-8 an ASCII byte can't be part of a longer character, so a search by bytes is exact. It
  // also finds the terminator for code 0.
  if (code < static_cast<int>(kAsciiEnd))
    return which == Which::kFirst ? std::strchr(text, code) : std::strrchr(text, code);
  return findIf(encoding, text, which, [code](const char*, Character character) {
    // Malformed bytes never match, whatever value they were decoded to.
    return character.isWellFormed && character.value == static_cast<char32_t>(code);
  });
}

const char* findCode(const CodePageText& encoding, const char* text, int code, Which which) {
  // findIf stops before the terminator, so that is handled here; first and last are the same.
  if (code == 0) return text + std::strlen(text);
  // Only the first byte of each character is compared. In Shift JIS a backslash, 0x5C, is
  // therefore not found in the character 0x83 0x5C.
  return findIf(encoding, text, which,
                [code](const char* start, Character) { return *start == static_cast<char>(code); });
}

const char16_t* findCode(Utf16Text, const char16_t* text, int code, Which which) {
  // ICU finds a character beyond U+FFFF as a whole surrogate pair, and doesn't find a lone
  // surrogate inside a pair.
  return which == Which::kFirst ? u_strchr32(text, code) : u_strrchr32(text, code);
}

const char* findText(Utf8Text, const char* text, const char* pattern) {
  // A well-formed pattern starts with a byte that can't occur inside a character, so its matches
  // start at characters.
  return std::strstr(text, pattern);
}

const char* findText(const CodePageText& encoding, const char* text, const char* pattern) {
  while (const char* const match = std::strstr(text, pattern)) {
    while (text < match) text += encoding.announcedLength(text);
    // The walk by characters either lands on the match or steps over it, which means that it began
    // inside a character. With 0x83 0x5C and the pattern 0x5C the match is at 1 but the walk goes
    // from 0 to 2, and the search resumes there.
    if (text == match) return match;
  }
  return nullptr;
}

const char16_t* findText(Utf16Text, const char16_t* text, const char16_t* pattern) {
  return u_strstr(text, pattern);
}

// The length of the leading characters that are all in the set, or all outside it.
template <typename Unit>
int span(const auto& encoding, const Unit* text, const Unit* set, bool isInSet) {
  // Stops at the first character whose membership differs from `isInSet`. For "aab" and the set
  // "a" that is b, giving 2, when the run should be in the set; for a run outside it the first a
  // already stops, giving 0.
  const Unit* const stop =
      findIf(encoding, text, Which::kFirst, [&](const Unit*, Character character) {
        const auto isSame = [&](const Unit*, Character member) {
          return member.value == character.value;
        };
        // The set is decoded anew for each character of the text, so the cost grows with the
        // product of both lengths.
        return (findIf(encoding, set, Which::kFirst, isSame) != nullptr) != isInSet;
      });
  // If nothing stops the run, it is the whole text.
  return stop ? static_cast<int>(stop - text) : lengthWithin(text);
}

}  // namespace

#define DEFINE_FORM(FORM, Unit)                                               \
  Unit* DORVMBstrchr_##FORM(const Unit* text, int code) {                     \
    return const_cast<Unit*>(IN_##FORM(findCode, text, code, Which::kFirst)); \
  }                                                                           \
  Unit* DORVMBstrrchr_##FORM(const Unit* text, int code) {                    \
    return const_cast<Unit*>(IN_##FORM(findCode, text, code, Which::kLast));  \
  }                                                                           \
  Unit* DORVMBstrstr_##FORM(const Unit* text, const Unit* pattern) {          \
    return const_cast<Unit*>(IN_##FORM(findText, text, pattern));             \
  }                                                                           \
  int DORVMBstrspn_##FORM(const Unit* text, const Unit* set) {                \
    return IN_##FORM(span, text, set, true);                                  \
  }                                                                           \
  int DORVMBstrcspn_##FORM(const Unit* text, const Unit* set) {               \
    return IN_##FORM(span, text, set, false);                                 \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM
