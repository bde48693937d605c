// The string functions that step through characters, and read and write single ones.
#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Steps forward and back through text and reads or writes single characters, in each supported
// encoding. The templates hold the logic once and take the encoding as their first argument; the
// macros at the end make the exported functions for each form from them. Stepping is lenient and
// returns a position or pointer, whereas measuring, reading and storing report bad characters with
// kInvalid.
constexpr int kInvalid = -1;

int announcedLength(const auto& encoding, const auto* text) {
  return encoding.announcedLength(text);
}

int isLead(const auto& encoding, int unit) { return encoding.isLead(unit); }

int wellFormedLength(const auto& encoding, const auto* text, int length) {
  // Zero means there is nothing to measure: no text, no room or the terminator. A malformed
  // character gives -1 instead, so callers can tell the two apart.
  if (!text || length == 0 || !*text) return 0;
  const Character character = encoding.decode(text, roomOf(length));
  return character.isWellFormed ? character.length : kInvalid;
}

template <typename Encoding>
int nextIndex(const Encoding& encoding, const UnitOf<Encoding>* text, int position) {
  // At the terminator the position is returned unchanged, so a loop must test for the end itself
  // or it will never advance.
  if (!text || !text[position]) return position;
  // A code page has to decode the character to learn its length; the other encodings take the
  // length announced at its start. A character of two units at position 3 gives 5 either way.
  if constexpr (Encoding::kIsCodePage)
    return position + decodeLoosely(encoding, text + position, kUnbounded).length;
  return position + encoding.announcedLength(text + position);
}

int previousIndex(const auto& encoding, const auto* text, int position) {
  // At position 0, or without text, there is nothing before, and the position comes back as it
  // was.
  return text && position > 0 ? encoding.startBefore(text, position) : position;
}

int findStart(const auto& encoding, const auto* text, int position) {
  // Unlike previousIndex, this returns 0 for null text and for a negative position.
  return text && position > 0 ? encoding.startOf(text, position) : 0;
}

template <typename Unit>
Unit* previousPointer(const auto& encoding, const Unit* start, const Unit* text) {
  // Works on the distance from `start`. If `text` equals `start` or lies before it, the distance
  // isn't positive and the pointer stays. With either pointer null, `text` is returned untouched.
  if (text && start) text = start + previousIndex(encoding, start, static_cast<int>(text - start));
  return const_cast<Unit*>(text);
}

// `converter` counts for a code page only.
template <typename Encoding>
int getCharacter(const Encoding& encoding, void* converter, char32_t* value,
                 const UnitOf<Encoding>* text, int position, int length) {
  *value = 0;
  // The range is tested before text[position] is read, so the order of these conditions matters.
  // The result 0 covers a bad position as well as the end of the text, and *value is 0 in both
  // cases.
  if (!text || position < 0 || position >= roomOf(length) || !text[position]) return 0;
  // A character that starts near the end is judged by the units left: with length 10 and position
  // 8, two remain.
  const int room = roomOf(length) - position;
  const Character character = [&] {
    if constexpr (Encoding::kIsCodePage) {
      // A caller's converter takes precedence over the encoding's own decoding. The U32Get
      // functions pass null and so never come here.
      if (converter) return decodeWith(converterOf(converter), text + position, room);
    }
    return encoding.decode(text + position, room);
  }();
  // On kInvalid *value is still 0, so the result must be looked at, not the value.
  if (!encoding.isValid(character)) return kInvalid;
  *value = character.value;
  return character.length;
}

// Returns the number of units written, 0 after storing a terminator, or kInvalid with the text
// unchanged.
template <typename Unit>
int storeCharacter(const auto& encoding, Unit* text, int position, int length, char32_t value) {
  if (!text || position < 0) return kInvalid;
  // With a negative length the room is measured from the text already there, so the buffer must be
  // terminated. A position beyond a given length makes the room negative, and the test below
  // refuses it.
  const int room = length < 0 ? lengthWithin(text + position) : length - position;
  Unit encoded[kMaxEncodedUnits] = {};
  // A terminator isn't encoded: the zeroed buffer already holds it, and one unit is copied.
  const int encodedLength = value == 0 ? 1 : encoding.encode(value, encoded);
  // Tested before copying, so a character that doesn't fit is never written in part: three units
  // into a room of two are refused.
  if (encodedLength == 0 || encodedLength > room) return kInvalid;
  copyUnits(text + position, encoded, encodedLength);
  return value == 0 ? 0 : encodedLength;
}

}  // namespace

// IN_ followed by the form runs a template with that form's encoding. strinc adds the announced
// length without looking for the end, while AnsiNext goes through nextIndex and stays at the
// terminator. The casts let callers with writable text go on writing through the result, so
// callers with constant text must not.
#define DEFINE_FORM(FORM, Unit)                                                              \
  int DORVMBmbclen_##FORM(const Unit* text) { return IN_##FORM(announcedLength, text); }     \
  int DORVMBmblen_##FORM(const Unit* text, int length) {                                     \
    return IN_##FORM(wellFormedLength, text, length);                                        \
  }                                                                                          \
  Unit* DORVMBstrinc_##FORM(const Unit* text) {                                              \
    return const_cast<Unit*>(text) + IN_##FORM(announcedLength, text);                       \
  }                                                                                          \
  int DORVMBNextIndex_##FORM(const Unit* text, int position) {                               \
    return IN_##FORM(nextIndex, text, position);                                             \
  }                                                                                          \
  int DORVMBPreviousIndex_##FORM(const Unit* text, int position) {                           \
    return IN_##FORM(previousIndex, text, position);                                         \
  }                                                                                          \
  int DORVMBFindStart_##FORM(const Unit* text, int position) {                               \
    return IN_##FORM(findStart, text, position);                                             \
  }                                                                                          \
  Unit* DORVMBAnsiNext_##FORM(const Unit* text) {                                            \
    return const_cast<Unit*>(text) + IN_##FORM(nextIndex, text, 0);                          \
  }                                                                                          \
  Unit* DORVMBAnsiPrev_##FORM(const Unit* start, const Unit* text) {                         \
    return IN_##FORM(previousPointer, start, text);                                          \
  }                                                                                          \
  int DORVMBIsLeadByte_##FORM(int unit) { return IN_##FORM(isLead, unit); }                  \
  int DORVMBU32Get_##FORM(char32_t* character, const Unit* text, int position, int length) { \
    return IN_##FORM(getCharacter, nullptr, character, text, position, length);              \
  }                                                                                          \
  int DORVMBU32Store_##FORM(Unit* text, int position, int length, char32_t character) {      \
    return IN_##FORM(storeCharacter, text, position, length, character);                     \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM

#define DEFINE_NARROW_FORM(FORM)                                                                 \
  int DORVMBU32GetC_##FORM(void* converter, char32_t* character, const char* text, int position, \
                           int length) {                                                         \
    return IN_##FORM(getCharacter, converter, character, text, position, length);                \
  }
DEFINE_NARROW_FORM(8)
DEFINE_NARROW_FORM(C)
DEFINE_NARROW_FORM(A)
