// The conversions into a caller's buffer, their sizing twins, validation and byte order.
#include "hostlayer/conversions.h"

#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/transcoding.h"

using namespace hostlayer;

namespace {

// Converts text between UTF-8, UTF-16, UTF-32 and code pages into buffers that the caller
// provides. The writing functions go through intoBuffer, which settles the room, the blanks, the
// terminator and the status. Their sizing twins, whose names end in Req, run a conversion without
// a target and return the length it would need. The generic functions pick a UTF-8 function or a
// code page function by isUtf8Mode(), at each call. Validation and the changes of byte order work
// in place and leave the length of the text as it is.
enum class Blanks { kNone, kAfterOutput };

// Runs `convert(target, room, text)` and adds the blanks and the terminator.
template <Blanks blanks, typename To, typename From>
[[gnu::always_inline]] inline int intoBuffer(To* target, int capacity, const From* source,
                                             int length, int* status, auto convert) {
  To nowhere;  // for the functions of transcoding.h, which take a null target as a wish to count
  // Without a usable buffer the conversion still gets a target that isn't null, but with no room.
  // It then reports what happens when nothing fits, instead of counting the length as the sizing
  // functions do.
  if (!target || capacity <= 0) {
    target = &nowhere;
    capacity = 0;
  }
  // A terminator is written only if the source was given as terminated, by a negative length. One
  // unit is set aside for it: a capacity of 10 leaves a room of 9.
  const bool terminates = length < 0 && capacity > 0;
  const int room = capacity - terminates;
  const Transcoded result = convert(target, room, textOf(source, length));
  if (blanks == Blanks::kAfterOutput && result.length < room) {
    // Output can be cut with room to spare when the next character doesn't fit whole. "€€" into 4
    // bytes yields 3 bytes of output, and the fourth becomes a blank. Complete output gets a
    // single blank after it, and what follows that stays as it was.
    if (result.status == kConversionCut)
      std::fill(target + result.length, target + room, ' ');
    else
      target[result.length] = ' ';
  }
  // Comes after the blanks because it takes the place of the first one. The index is within the
  // capacity, since the length is at most `room`. The returned length counts neither the blanks
  // nor the terminator.
  if (terminates) target[result.length] = 0;
  setStatus(status, result.status);
  return result.length;
}

int sized(Transcoded result, int* status) {
  setStatus(status, result.status);
  return result.length;
}

// What ICU's converter for reversed UTF-16 reads.
std::string_view bytesOf(std::u16string_view text) {
  // The length doubles, since the view now counts bytes: 3 units become 6.
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

// A conversion between two names for one encoding, which `converter` tells.
int copy(UConverter* converter, char* target, int capacity, const char* source, int length,
         int* status) {
  return intoBuffer<Blanks::kNone>(
      target, capacity, source, length, status, [&](char* out, int room, std::string_view text) {
        // The bytes are neither checked nor changed, so even ill-formed text that fits is reported
        // as done.
        Transcoded result = {sizeOf(text), kConversionDone};
        // Text that is too long is shortened to what wholeCharactersIn gives for its first `room`
        // bytes, as a plain cut at `room` could split a character.
        if (result.length > room)
          result = {wholeCharactersIn(converter, text.substr(0, room)), kConversionCut};
        copyUnits(out, text.data(), result.length);
        return result;
      });
}

int copyUtf8(char* target, int capacity, const char* source, int length, int* status) {
  return copy(utf8Converter(), target, capacity, source, length, status);
}

// The sizing twin of `copy`. A copy is as long as its source, so no converter is needed.
int copiedLength(const char* source, int length, int* status) {
  return sized({sizeOf(textOf(source, length)), kConversionDone}, status);
}

// `validLength(text, room)` is the length of the valid character there, or 0.
template <typename Unit>
int validate(Unit* text, int length, bool replaces, Unit substitute, auto validLength) {
  // The end is fixed before anything is replaced, so substitutes can't change how far the loop
  // runs.
  const int end = sizeOf(textOf(text, length));
  int invalidPlaces = 0;
  for (int position = 0; position < end;) {
    const int step = validLength(text + position, end - position);
    if (step == 0) ++invalidPlaces;
    if (step == 0 && replaces) text[position] = substitute;
    // Moves on by one unit after an invalid place, which keeps the loop from standing still. Two
    // stray 0xFF bytes between letters in UTF-8 thus count as 2 invalid places, and each is
    // replaced by itself.
    position += std::max(step, 1);
  }
  return invalidPlaces;
}

int lengthIfWellFormed(Character character) {
  return character.isWellFormed ? character.length : 0;
}

int lengthIfValid(Character character) {
  return Utf16Text::isValid(character) ? character.length : 0;
}

}  // namespace

int DORVMB16to8(char* target, int capacity, const char16_t* source, int length, int* status) {
  return intoBuffer<Blanks::kAfterOutput>(target, capacity, source, length, status, utf16ToUtf8);
}

int DORVMB16to8Req(const char16_t* source, int length, int* status) {
  // The null target asks for a count, and the unbounded room keeps the count from being cut short.
  return sized(utf16ToUtf8UpToNul(nullptr, kUnbounded, textOf(source, length), ByteOrder::kNative),
               status);
}

int DORVMB8to16(char16_t* target, int capacity, const char* source, int length, int* status) {
  return intoBuffer<Blanks::kAfterOutput>(target, capacity, source, length, status, utf8ToUtf16);
}

int DORVMB8to16Req(const char* source, int length, int* status) {
  return sized(utf8ToUtf16UpToNul(nullptr, kUnbounded, textOf(source, length), ByteOrder::kNative),
               status);
}

int DORVMB16Revto8(char* target, int capacity, const char16_t* source, int length, int* status) {
  // intoBuffer passes three arguments, the target, the room and the text; the lambda adds the byte
  // order as the fourth.
  return intoBuffer<Blanks::kNone>(target, capacity, source, length, status, [](auto... arguments) {
    return utf16ToUtf8UpToNul(arguments..., ByteOrder::kReversed);
  });
}

int DORVMB16Revto8Req(const char16_t* source, int length, int* status) {
  return sized(
      utf16ToUtf8UpToNul(nullptr, kUnbounded, textOf(source, length), ByteOrder::kReversed),
      status);
}

int DORVMB8to16Rev(char16_t* target, int capacity, const char* source, int length, int* status) {
  return intoBuffer<Blanks::kNone>(target, capacity, source, length, status, [](auto... arguments) {
    return utf8ToUtf16UpToNul(arguments..., ByteOrder::kReversed);
  });
}

int DORVMB32to8(char* target, int capacity, const char32_t* source, int length, int* status) {
  return intoBuffer<Blanks::kNone>(target, capacity, source, length, status, utf32ToUtf8UpToNul);
}

int DORVMB8to32(char32_t* target, int capacity, const char* source, int length, int* status) {
  return intoBuffer<Blanks::kNone>(target, capacity, source, length, status, utf8ToUtf32UpToNul);
}

int DORVMB16toCodePage(void* converter, char* target, int capacity, const char16_t* source,
                       int length, int* status) {
  return intoBuffer<Blanks::kAfterOutput>(
      target, capacity, source, length, status,
      [&](auto... arguments) { return encodeUnits(converterOf(converter), arguments...); });
}

int DORVMB16toCodePageReq(void* converter, const char16_t* source, int length, int* status) {
  // encodeUnits is asked for a count by a null target with a room of 0, as decodeBytes and recode
  // are further down. The UTF functions above take kUnbounded for that.
  return sized(encodeUnits(converterOf(converter), nullptr, 0, textOf(source, length)), status);
}

int DORVMB16RevtoCodePage(void* converter, char* target, int capacity, const char16_t* source,
                          int length, int* status) {
  return intoBuffer<Blanks::kAfterOutput>(
      target, capacity, source, length, status, [&](char* out, int room, std::u16string_view text) {
        // The reversed units aren't swapped first. ICU reads them as bytes through a converter for
        // that order, so the text goes from one converter to the other.
        return recode(reversedUtf16Converter(), converterOf(converter), out, room, bytesOf(text));
      });
}

int DORVMB16RevtoCodePageReq(void* converter, const char16_t* source, int length, int* status) {
  Transcoded result = recode(reversedUtf16Converter(), converterOf(converter), nullptr, 0,
                             bytesOf(textOf(source, length)));
  // Unlike the other sizing functions, this one reports any length above 0 as cut, whatever status
  // recode gave. An empty result keeps the status of recode.
  if (result.length > 0) result.status = kConversionCut;
  return sized(result, status);
}

int DORVMB8toCodePage(void* converter, char* target, int capacity, const char* source, int length,
                      int* status) {
  return intoBuffer<Blanks::kAfterOutput>(
      target, capacity, source, length, status, [&](auto... arguments) {
        // Both encodings are bytes, so recode gets two converters, the source's first and the
        // target's second. DORVMBCodePageto8 has them the other way round.
        return recode(utf8Converter(), converterOf(converter), arguments...);
      });
}

int DORVMB8toCodePageReq(void* converter, const char* source, int length, int* status) {
  return sized(recode(utf8Converter(), converterOf(converter), nullptr, 0, textOf(source, length)),
               status);
}

int DORVMBCodePageto16(void* converter, char16_t* target, int capacity, const char* source,
                       int length, int* status) {
  return intoBuffer<Blanks::kAfterOutput>(
      target, capacity, source, length, status,
      [&](auto... arguments) { return decodeBytes(converterOf(converter), arguments...); });
}

int DORVMBCodePageto16Req(void* converter, const char* source, int length, int* status) {
  return sized(decodeBytes(converterOf(converter), nullptr, 0, textOf(source, length)), status);
}

int DORVMBCodePageto16Rev(void* converter, char16_t* target, int capacity, const char* source,
                          int length, int* status) {
  const int written = DORVMBCodePageto16(converter, target, capacity, source, length, status);
  // Only the units that were written are swapped. A terminator after them needs no swap, because
  // zero is the same in both orders. When there is no buffer, `written` is 0 and `target` isn't
  // touched.
  std::transform(target, target + written, target, swapBytes);
  return written;
}

int DORVMBCodePageto8(void* converter, char* target, int capacity, const char* source, int length,
                      int* status) {
  return intoBuffer<Blanks::kAfterOutput>(
      target, capacity, source, length, status, [&](auto... arguments) {
        return recode(converterOf(converter), utf8Converter(), arguments...);
      });
}

int DORVMBCodePageto8Req(void* converter, const char* source, int length, int* status) {
  return sized(recode(converterOf(converter), utf8Converter(), nullptr, 0, textOf(source, length)),
               status);
}

// ---- Generic text: each of these is one call in the UTF-8 mode and another outside it.

#define CONVERSION(name, To, From, inUtf8Mode, otherwise)                               \
  int name(To* target, int capacity, const From* source, int length, int* status) {     \
    return isUtf8Mode() ? inUtf8Mode(target, capacity, source, length, status)          \
                        : otherwise(nullptr, target, capacity, source, length, status); \
  }
// The UTF-8 functions take no converter, while the others get a null one, which leaves the choice
// to converterOf.
#define SIZING(name, From, inUtf8Mode, otherwise)                     \
  int name(const From* source, int length, int* status) {             \
    return isUtf8Mode() ? inUtf8Mode(source, length, status)          \
                        : otherwise(nullptr, source, length, status); \
  }

// The arguments are the name, the target's and the source's unit, the function for the UTF-8 mode
// and the one for outside it. Where generic text and the other side are both UTF-8 in that mode,
// copyUtf8 and copiedLength do instead of a conversion.
CONVERSION(DORVMB16toGeneric, char, char16_t, DORVMB16to8, DORVMB16toCodePage)
CONVERSION(DORVMB16RevtoGeneric, char, char16_t, DORVMB16Revto8, DORVMB16RevtoCodePage)
CONVERSION(DORVMB8toGeneric, char, char, copyUtf8, DORVMB8toCodePage)
CONVERSION(DORVMBGenericto16, char16_t, char, DORVMB8to16, DORVMBCodePageto16)
CONVERSION(DORVMBGenericto16Rev, char16_t, char, DORVMB8to16Rev, DORVMBCodePageto16Rev)
CONVERSION(DORVMBGenericto8, char, char, copyUtf8, DORVMBCodePageto8)
SIZING(DORVMB16toGenericReq, char16_t, DORVMB16to8Req, DORVMB16toCodePageReq)
SIZING(DORVMB16RevtoGenericReq, char16_t, DORVMB16Revto8Req, DORVMB16RevtoCodePageReq)
SIZING(DORVMB8toGenericReq, char, copiedLength, DORVMB8toCodePageReq)
SIZING(DORVMBGenericto16Req, char, DORVMB8to16Req, DORVMBCodePageto16Req)
SIZING(DORVMBGenericto8Req, char, copiedLength, DORVMBCodePageto8Req)

int DORVMBGenerictoCodePage(void* converter, char* target, int capacity, const char* source,
                            int length, int* status) {
  // Outside the UTF-8 mode `converter` is ignored: the text is taken to be in the target's code
  // page already and is just copied. The converter behind the null handle tells where a character
  // ends if the copy has to be cut.
  return isUtf8Mode() ? DORVMB8toCodePage(converter, target, capacity, source, length, status)
                      : copy(converterOf(nullptr), target, capacity, source, length, status);
}

int DORVMBGenerictoCodePageReq(void* converter, const char* source, int length, int* status) {
  // Mirrors the choice in DORVMBGenerictoCodePage, so both must change together or the length
  // won't match what gets written.
  return isUtf8Mode() ? DORVMB8toCodePageReq(converter, source, length, status)
                      : copiedLength(source, length, status);
}

int DORVMBCodePagetoGeneric(void* converter, char* target, int capacity, const char* source,
                            int length, int* status) {
  // In this direction a cut copy goes by the caller's own converter, since that is the one for the
  // source.
  return isUtf8Mode() ? DORVMBCodePageto8(converter, target, capacity, source, length, status)
                      : copy(converterOf(converter), target, capacity, source, length, status);
}

int DORVMBCodePagetoGenericReq(void* converter, const char* source, int length, int* status) {
  return isUtf8Mode() ? DORVMBCodePageto8Req(converter, source, length, status)
                      : copiedLength(source, length, status);
}

// ---- Validation and byte order

int DORVMBValidate8(char* text, int length, int replace) {
  // kSubstitute is a single byte, so replacing the first byte of an invalid place doesn't move the
  // rest of the text.
  return validate(text, length, replace, kSubstitute, [](const char* start, int room) {
    return lengthIfWellFormed(decodeLoosely(Utf8Text(), start, room));
  });
}

int DORVMBValidate16(char16_t* text, int length, int replace) {
  // The unit has to be named here: kSubstitute is a char, and deducing the type from it and from
  // `text` would give two different answers.
  return validate<char16_t>(text, length, replace, kSubstitute,
                            [](const char16_t* start, int room) {
                              return lengthIfValid(Utf16Text::decode(start, room));
                            });
}

int DORVMBValidate16Rev(char16_t* text, int length, int replace) {
  // The substitute is swapped too, so that it reads correctly in the byte order of the text around
  // it.
  return validate(text, length, replace, swapBytes(kSubstitute),
                  [](const char16_t* start, int room) {
                    return lengthIfValid(ReversedUtf16Text::decode(start, room));
                  });
}

// The converter is reset only after an invalid place, because shift sequences set its state.
int DORVMBValidateCP(void* handle, char* text, int length, int replace) {
  UConverter* const converter = converterOf(handle);
  // Clears what an earlier text may have left in the converter, such as a shift state, which would
  // change the meaning of the first bytes.
  ucnv_resetToUnicode(converter);
  return validate(text, length, replace, kSubstitute, [&](const char* start, int room) {
    const char* next = start;
    // A converter that puts a substitute in place of bad bytes still returns success, so the error
    // code alone doesn't reveal them. The watch must exist before the first character is read.
    const SubstitutionWatch watch;
    UErrorCode error = U_ZERO_ERROR;
    // One sequence may stand for several characters, of which the later ones take no bytes.
    while (next == start && U_SUCCESS(error))
      ucnv_getNextUChar(converter, &next, start + room, &error);
    // ICU reports this error when the input ends without yielding a character. A closing shift
    // sequence does that, such as the three bytes ESC ( B at the end of ISO-2022-JP text, and it
    // counts as a valid step of 3.
    const bool isOnlyAShift = error == U_INDEX_OUTOFBOUNDS_ERROR;
    // The step spans all bytes that were consumed, including a shift sequence in front of the
    // character.
    if (!watch.sawOne() && (U_SUCCESS(error) || isOnlyAShift))
      return static_cast<int>(next - start);
    // Forgets the state from the failed attempt, because `validate` goes on just one byte further
    // and the converter must start there afresh.
    ucnv_resetToUnicode(converter);
    return 0;
  });
}

int DORVMBValidateGeneric(char* text, int length, int replace) {
  return isUtf8Mode() ? DORVMBValidate8(text, length, replace)
                      : DORVMBValidateCP(nullptr, text, length, replace);
}

void DORVMB16toNative(char16_t* text, int count, int swap) {
  // A count of 0 or less means up to the terminator, so it doesn't stand for an empty text. A null
  // text, or `swap` being 0, leaves everything as it is.
  if (swap && text)
    std::transform(text, text + (count > 0 ? count : lengthWithin(text)), text, swapBytes);
}

void DORVMB16fromNative(char16_t* text, int count, int swap) {
  // Swapping the two bytes of a unit is its own inverse, so one function serves both directions.
  DORVMB16toNative(text, count, swap);
}
