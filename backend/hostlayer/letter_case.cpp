// The string functions that change letter case, and the classes of ASCII characters.
#include <unicode/uchar.h>

#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Changes letter case one character at a time through ICU's one-to-one mappings, either in place
// or into a second buffer. Both loops decode a character, ask mapCharacter for its counterpart,
// and copy that or the original units. In place the result must fit into the units already read,
// so some characters stay unchanged there that the copying functions do map. The macros then
// produce the exported functions for each form; the character classes look at ASCII alone and need
// no encoding.
struct Mapping {
  UChar32 (*map)(UChar32);
  // Mapped in place these would turn into another letter, from which there is no way back.
  std::u32string_view keptInPlace;
};

// The dotless i, the long s and the prosgegrammeni; the dotted I and the signs ohm, kelvin,
// angstrom.
constexpr Mapping kToUpper = {u_toupper, U"\u0131\u017F\u1FBE"};
// The kelvin sign, for example, would become k, and k goes back up to the plain letter K. Only
// mapInPlace heeds these lists; mapInto leaves its source intact and maps such characters too.
constexpr Mapping kToLower = {u_tolower, U"\u0130\u2126\u212A\u212B"};

template <typename Unit>
struct Mapped {
  // Not filled in when `length` is 0, so look at the length first.
  Unit units[kMaxEncodedUnits];
  int length;  // 0: the character stays as it is
};

// A length of 0 from `encode` has the same effect on the callers as a character without a
// counterpart: they keep the original units.
template <typename Encoding>
Mapped<UnitOf<Encoding>> mapCharacter(const Encoding& encoding, const Mapping& mapping,
                                      char32_t value) {
  Mapped<UnitOf<Encoding>> mapped;
  const char32_t other = mapping.map(value);
  mapped.length = other == value ? 0 : encoding.encode(other, mapped.units);
  return mapped;
}

// `end` is where the next output goes and `position` where the next input is read. A character is
// replaced only by one of at most its own length, so `end` can't overtake `position` and overwrite
// unread text.
template <typename Encoding, typename Unit>
Unit* mapInPlace(const Encoding& encoding, const Mapping& mapping, Unit* text, int size) {
  if (!text || size <= 0) return text;
  Unit* end = text;
  for (int position = 0; position < size && text[position];) {
    const Character character = encoding.decode(text + position, size - position);
    // The zero length sends malformed and kept characters to the copying branch below, as
    // `fewestUnits` is at least 1.
    Mapped<Unit> mapped{};
    if (character.isWellFormed &&
        mapping.keptInPlace.find(character.value) == mapping.keptInPlace.npos)
      mapped = mapCharacter(encoding, mapping, character.value);
    // In a code page the counterpart must have exactly the same length. Elsewhere it may be
    // shorter: in UTF-8, U+2C65 takes 3 bytes and its capital U+023A takes 2. The other way round,
    // lowering U+023A would need a third byte, so it stays.
    const int fewestUnits = Encoding::kIsCodePage ? character.length : 1;
    if (mapped.length >= fewestUnits && mapped.length <= character.length) {
      end = copyUnits(end, mapped.units, mapped.length);
      position += character.length;
    } else {
      // After a malformed unit decoding resumes at the very next one, so that a good character
      // behind it is still mapped.
      const int length = character.isWellFormed ? character.length : 1;
      end = copyUnits(end, text + position, length);
      position += length;
    }
  }
  // Fills the units that shorter counterparts have freed, so the size stays the same: U+2C65 alone
  // in UTF-8 becomes 2 bytes and a blank. Code page text can't shrink and needs no filling.
  if (!Encoding::kIsCodePage) std::fill(end, text + size, ' ');
  return text;
}

// Returns the units written, without the terminator. A negative `length` means that the source is
// terminated, and the result then is too. With a null target nothing is written, and the result is
// the length needed.
template <typename Unit>
int mapInto(const auto& encoding, const Mapping& mapping, Unit* target, int capacity,
            const Unit* source, int length, int* status) {
  const bool terminates = length < 0 && target && capacity > 0;
  // Sets aside one unit for the terminator: a capacity of 10 leaves room for 9 units of text.
  const int room = target ? capacity - terminates : kUnbounded;
  int written = 0;
  setStatus(status, kConversionDone);
  for (int left = lengthWithin(source, roomOf(length)); left > 0;) {
    const Character character = encoding.decode(source, left);
    // In UTF-16 a lone surrogate is copied like any character.
    if (!character.isWellFormed && sizeof(Unit) == 1) {
      // What was mapped before the malformed character stays in the target and is counted in the
      // result.
      setStatus(status, kConversionInvalid);
      break;
    }
    const Mapped<Unit> mapped = mapCharacter(encoding, mapping, character.value);
    const int units = mapped.length > 0 ? mapped.length : character.length;
    // A character is written whole or not at all, so a cut text doesn't end in half a character.
    if (units > room - written) {
      setStatus(status, kConversionCut);
      break;
    }
    if (target) copyUnits(target + written, mapped.length > 0 ? mapped.units : source, units);
    written += units;
    source += character.length;
    left -= character.length;
  }
  // There is room for this, because `written` is at most `capacity` - 1 here.
  if (terminates) target[written] = 0;
  return written;
}

bool isBetween(int code, char first, char last) { return code >= first && code <= last; }
// Lowering the letter first lets one range cover both cases.
bool isAlpha(int code) { return isBetween(platform::asciiLower(code), 'a', 'z'); }
bool isDigit(int code) { return isBetween(code, '0', '9'); }

}  // namespace

// The functions for terminated text pass on the length without the terminator, so the blanks that
// mapInPlace may add can't overwrite it.
#define DEFINE_FORM(FORM, Unit)                                                                   \
  Unit* DORVMBstrupr_##FORM(Unit* text) { return DORVMBmemupr_##FORM(text, lengthWithin(text)); } \
  Unit* DORVMBstrlwr_##FORM(Unit* text) { return DORVMBmemlwr_##FORM(text, lengthWithin(text)); } \
  Unit* DORVMBmemupr_##FORM(Unit* text, int size) {                                               \
    return IN_##FORM(mapInPlace, kToUpper, text, size);                                           \
  }                                                                                               \
  Unit* DORVMBmemlwr_##FORM(Unit* text, int size) {                                               \
    return IN_##FORM(mapInPlace, kToLower, text, size);                                           \
  }                                                                                               \
  int DORVMBMvUpper_##FORM(Unit* target, int capacity, const Unit* source, int length,            \
                           int* status) {                                                         \
    return IN_##FORM(mapInto, kToUpper, target, capacity, source, length, status);                \
  }                                                                                               \
  int DORVMBMvLower_##FORM(Unit* target, int capacity, const Unit* source, int length,            \
                           int* status) {                                                         \
    return IN_##FORM(mapInto, kToLower, target, capacity, source, length, status);                \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM

// `Code` is as much of the argument as the form looks at.
#define DEFINE_CLASSES(FORM, Code)                                                        \
  int DORVisalpha_##FORM(int code) { return isAlpha(Code(code)); }                        \
  int DORVisdigit_##FORM(int code) { return isDigit(Code(code)); }                        \
  int DORVisalnum_##FORM(int code) { return isAlpha(Code(code)) || isDigit(Code(code)); } \
  int DORVisascii_##FORM(int code) { return isBetween(Code(code), '\0', '\x7F'); }        \
  int DORVtolower_##FORM(int code) { return platform::asciiLower(Code(code)); }           \
  int DORVtoupper_##FORM(int code) { return platform::asciiUpper(Code(code)); }
DEFINE_CLASSES(8, int)
DEFINE_CLASSES(W, char16_t)
