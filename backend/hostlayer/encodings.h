// The three encodings that the string functions are written over. Each says:
//
//   decode(text, room)        the character there; `room` is at least 1, and a NUL ends the text
//   announcedLength(text)     how far to step, whether or not the character is well-formed
//   encode(value, target)     writes up to kMaxEncodedUnits and returns them; 0 if it can't
//   isValid(character)        whether a caller may be given it
//   isLead(unit)              whether it begins a character of several units
//   startOf(text, position)   the start of the character that holds the position
//   startBefore(text, end)    the start of the character before a position above 0
//   wholePrefix(text, room)   how much of the text a copy takes: it ends in a whole character
#pragma once

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include "backend/hostlayer/character.h"
#include "backend/hostlayer/code_page.h"
#include "platform/bytes.h"

namespace hostlayer {

inline constexpr int kMaxEncodedUnits = 8;

// What UTF-8 and UTF-16 have in common: a text can be read backwards, and noncharacters are
// invalid.
template <typename Encoding, typename UnitType>
struct UnicodeText {
  using Unit = UnitType;
  static constexpr bool kIsCodePage = false;

  static bool isValid(Character character) {
    return character.isWellFormed && U_IS_UNICODE_CHAR(character.value);
  }

  static int wholePrefix(const Unit* text, int room) {
    int end = lengthWithin(text, room);
    while (end > 0) {
      const int start = Encoding::startOf(text, end - 1);
      if (isValid(Encoding::decode(text + start, end - start))) break;
      end = start;
    }
    return end;
  }
};

struct Utf8Text : UnicodeText<Utf8Text, char> {
  static Character decode(const char* text, int room) {
    int length = 0;
    UChar32 value;
    U8_NEXT(text, length, room, value);
    if (value < 0) return {valueOf(*text), length, false};
    return {static_cast<char32_t>(value), length, true};
  }

  static int announcedLength(const char* text) {
    return std::max(lengthWithin(text, 1 + U8_COUNT_TRAIL_BYTES(*text)), 1);
  }

  static int encode(char32_t value, char* target) {
    if (U_IS_SURROGATE(value) || value > 0x10FFFF) return 0;
    int length = 0;
    U8_APPEND_UNSAFE(target, length, value);
    return length;
  }

  static bool isLead(int unit) { return U8_IS_LEAD(unit); }

  static int startOf(const char* text, int position) {
    U8_SET_CP_START(reinterpret_cast<const uint8_t*>(text), 0, position);
    return position;
  }

  static int startBefore(const char* text, int end) {
    const int start = startOf(text, end - 1);
    return isValid(decode(text + start, end - start)) ? start : end - 1;
  }
};

struct Utf16Text : UnicodeText<Utf16Text, char16_t> {
  static Character decode(const char16_t* text, int room) {
    int length = 0;
    char32_t value;
    U16_NEXT(text, length, room, value);
    return {value, length, !U_IS_SURROGATE(value)};
  }

  static int announcedLength(const char16_t* text) { return decode(text, kUnbounded).length; }

  static int encode(char32_t value, char16_t* target) {
    int length = 0;
    U16_APPEND_UNSAFE(target, length, value);
    return length;
  }

  static bool isLead(int unit) { return U16_IS_LEAD(unit); }

  static int startOf(const char16_t* text, int position) {
    U16_SET_CP_START(text, 0, position);
    return position;
  }

  static int startBefore(const char16_t* text, int end) { return startOf(text, end - 1); }
};

constexpr char16_t swapBytes(char16_t unit) { return __builtin_bswap16(unit); }

// UTF-16 in the other byte order, which is only converted. It comes out of files, at any address.
struct ReversedUtf16Text {
  using Unit = char16_t;

  static Character decode(const char16_t* text, int room) {
    const auto unitAt = [&](int i) {
      return swapBytes(platform::loadUnaligned<char16_t>(text + i));
    };
    const char16_t units[] = {unitAt(0), room > 1 ? unitAt(1) : u'\0'};
    return Utf16Text::decode(units, room);
  }
  static int encode(char32_t value, char16_t* target) {
    const int length = Utf16Text::encode(value, target);
    std::transform(target, target + length, target, swapBytes);
    return length;
  }
};

// The default code page, as it is when this is made. A trail byte may look like any other, so all
// positions are found by walking from the start of the text.
class CodePageText {
 public:
  using Unit = char;
  static constexpr bool kIsCodePage = true;

  const CodePage& page() const { return page_; }

  Character decode(const char* text, int room) const {
    const char32_t value = page_.firstByte(*text);
    if (value < CodePage::kLeadByte) return {value, 1, true};
    if (value == CodePage::kBadByte) return {valueOf(*text), 1, false};
    return decodeSeveralBytes(text, room);
  }

  int announcedLength(const char* text) const { return decode(text, kUnbounded).length; }
  int encode(char32_t value, char* target) const;
  static bool isValid(Character character) { return character.isWellFormed; }
  bool isLead(int unit) const {
    return page_.firstByte(static_cast<char>(unit)) == CodePage::kLeadByte;
  }
  int startOf(const char* text, int position) const;
  int startBefore(const char* text, int end) const { return startOf(text, end - 1); }
  int wholePrefix(const char* text, int room) const;

 private:
  Character decodeSeveralBytes(const char* text, int room) const;

  const CodePage& page_ = defaultCodePage();
};

template <typename Encoding>
using UnitOf = typename Encoding::Unit;

// Reads for searching and comparing: a broken character counts unit by unit.
template <typename Encoding>
Character decodeLoosely(const Encoding& encoding, const UnitOf<Encoding>* text, int room) {
  const Character character = encoding.decode(text, room);
  if (character.isWellFormed) return character;
  if constexpr (std::is_same_v<Encoding, Utf8Text>) {
    // A surrogate that is encoded by itself, as some programs write them, passes: ED A0 80 is D800.
    const bool isSurrogate =
        room >= 3 && text[0] == '\xED' && U8_IS_TRAIL(text[1]) && U8_IS_TRAIL(text[2]);
    if (isSurrogate) return {0xD000u | (text[1] & 0x3F) << 6 | (text[2] & 0x3F), 3, true};
  }
  return {character.value, 1, false};
}

// The length of the well-formed characters that a text begins with.
template <typename Encoding>
int wellFormedPrefix(const Encoding& encoding, const UnitOf<Encoding>* text, int room) {
  int end = 0;
  while (text && end < room && text[end]) {
    const Character character = encoding.decode(text + end, room - end);
    if (!character.isWellFormed) break;
    end += character.length;
  }
  return end;
}

struct LeadingCharacters {
  int count = 0;
  int length = 0;
};

// The first `count` characters of a text. Unicode text ends before a broken character; in a code
// page that is only left out when it is the last.
template <typename Encoding>
LeadingCharacters leadingCharacters(const Encoding& encoding, const UnitOf<Encoding>* text,
                                    int count) {
  LeadingCharacters found;
  while (text && found.count < count && text[found.length]) {
    const Character character = encoding.decode(text + found.length, kUnbounded);
    if (!character.isWellFormed && (!Encoding::kIsCodePage || found.count + 1 == count ||
                                    !text[found.length + character.length]))
      break;
    ++found.count;
    found.length += character.length;
  }
  return found;
}

}  // namespace hostlayer
