// What text in the default code page needs beyond its table of first bytes.
#include "backend/hostlayer/encodings.h"

namespace hostlayer {

Character CodePageText::decodeSeveralBytes(const char* text, int room) const {
  if (page_.isUtf8()) return Utf8Text::decode(text, room);
  Character character = decodeWith(page_.threadConverter(), text, room);
  // A lead byte takes the next one with it, even one that can't follow.
  if (!character.isWellFormed && character.length == 1 && room > 1 && text[0] && text[1])
    character.length = 2;
  return character;
}

int CodePageText::encode(char32_t value, char* target) const {
  if (page_.isUtf8()) return Utf8Text::encode(value, target);
  // The shortcut holds only where the page maps the byte to the same value; other ASCII values go
  // through the converter.
  if (value < kAsciiEnd && page_.firstByte(static_cast<char>(value)) == value) {
    *target = static_cast<char>(value);
    return 1;
  }
  // Utf16Text::encode doesn't check its range, so larger values must stop here.
  if (value > 0x10FFFF) return 0;
  char16_t units[U16_MAX_LENGTH];
  const int unitCount = Utf16Text::encode(value, units);
  UErrorCode error = U_ZERO_ERROR;
  // ICU reports success when it writes a substitute, so the watch has to exist before the call to
  // turn that into 0.
  const SubstitutionWatch watch;
  const int length =
      ucnv_fromUChars(page_.threadConverter(), target, kMaxEncodedUnits, units, unitCount, &error);
  return U_FAILURE(error) || watch.sawOne() ? 0 : length;
}

// In code page 932, position 1 of "\x93\xFA" gives 0, because the step from 0 leads to 2, past the
// position.
int CodePageText::startOf(const char* text, int position) const {
  int start = 0;
  while (text[start]) {
    const int next = start + announcedLength(text + start);
    if (next > position) break;
    start = next;
  }
  return start;
}

int CodePageText::wholePrefix(const char* text, int room) const {
  const int length = lengthWithin(text, room);
  int end = 0;
  while (end < length) {
    const Character character = decode(text + end, length - end);
    // Only a broken character that touches the end is left out: in 932, "a\x93" gives 1. One
    // further in is copied as it is.
    if (!character.isWellFormed && end + character.length == length) break;
    end += character.length;
  }
  return end;
}

}  // namespace hostlayer
