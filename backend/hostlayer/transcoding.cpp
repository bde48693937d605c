// Converting: by ICU where it can, and by one plain loop where its results aren't the ones needed.
#include "backend/hostlayer/transcoding.h"

#include <unicode/ustring.h>

#include <utility>

#include "backend/hostlayer/encodings.h"

namespace hostlayer {
namespace {

// Converts text among the forms of Unicode and to and from code pages, reporting a length and
// whether the result is complete, cut or invalid. The strict path decodes and encodes one
// character at a time through small text types that serve as template arguments. The code page
// path drives ICU's resumable converters, which keep state between calls and so are reset before
// each new text. Results cut by a full buffer are then trimmed to whole characters.
struct Utf32Text {
  using Unit = char32_t;

  // Only surrogates are refused; values beyond Unicode's last code point pass and are left to the
  // encoder.
  static Character decode(const char32_t* text, int) { return {*text, 1, !U_IS_SURROGATE(*text)}; }
  static int encode(char32_t value, char32_t* target) {
    *target = value;
    return 1;
  }
};

// UTF-8 that takes all that four bytes can hold, beyond Unicode's last code point.
struct WideUtf8Text {
  using Unit = char;

  static int encode(char32_t value, char* target) {
    constexpr char32_t kFourBytesEnd = 0x200000;
    int length = 0;
    // 0x1FFFFF still gives four bytes, while 0x200000 and above become U+FFFD, which takes three.
    U8_APPEND_UNSAFE(target, length, value < kFourBytesEnd ? value : 0xFFFD);
    return length;
  }
};

enum class AtNul { kGoOn, kStop };

template <typename From, typename To>
Transcoded convertStrictly(UnitOf<To>* target, int room,
                           std::basic_string_view<UnitOf<From>> source, AtNul atNul) {
  int written = 0;
  while (!source.empty()) {
    const Character character = From::decode(source.data(), sizeOf(source));
    if (!character.isWellFormed) return {written, kConversionInvalid};
    UnitOf<To> units[kMaxEncodedUnits];
    const int length = To::encode(character.value, units);
    // Checked before anything is copied, so a character is written whole or not at all: with room
    // 4 and 3 written, one of 2 units is cut and the length stays 3.
    if (length > room - written) return {written, kConversionCut};
    if (target) copyUnits(target + written, units, length);
    // The NUL is copied but not counted, yet it needs room: "ab" and a NUL give length 2 either
    // way, done with room 3 but cut with room 2.
    if (character.value == 0 && atNul == AtNul::kStop) break;
    written += length;
    source.remove_prefix(character.length);
  }
  return {written, kConversionDone};
}

// Runs `convert(next, end, error)`, one of ICU's functions that advance `next` and can be called
// again when they have reached `end`. Without a target it counts in a buffer of its own.
template <typename Unit>
[[gnu::always_inline]] inline Transcoded runConverter(Unit* target, int room, auto convert) {
  const SubstitutionWatch watch;
  UErrorCode error = U_ZERO_ERROR;
  int length = 0;
  if (target) {
    Unit* next = target;
    convert(&next, target + room, &error);
    length = static_cast<int>(next - target);
  } else {
    Unit scratch[512];
    do {
      Unit* next = scratch;
      // ICU functions return at once when handed a failure, so the overflow of the last round must
      // be cleared. A text of 1200 units is counted as 512, 512 and 176.
      error = U_ZERO_ERROR;
      convert(&next, std::end(scratch), &error);
      length += static_cast<int>(next - scratch);
    } while (error == U_BUFFER_OVERFLOW_ERROR);
  }
  // A substitution turns success into kConversionInvalid, though the length still covers the whole
  // output.
  return {length, U_SUCCESS(error) && watch.sawOne() ? kConversionInvalid : statusOf(error)};
}

// ICU fills a buffer to its last byte, also with a part of a character.
Transcoded withWholeCharacters(UConverter* converter, const char* target, Transcoded result) {
  if (result.status == kConversionCut)
    result.length = wholeCharactersIn(converter, textOf(target, result.length));
  return result;
}

}  // namespace

// When ICU fails it doesn't say how much it has written; then the plain loop does it again.
Transcoded utf8ToUtf16(char16_t* target, int room, std::string_view source) {
  int length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(target, room, &length, source.data(), sizeOf(source), &error);
  // Output that fills the room exactly leaves no place for a terminator, for which ICU gives only
  // a warning; that isn't a failure, and the length stands.
  if (U_FAILURE(error))
    length = convertStrictly<Utf8Text, Utf16Text>(target, room, source, AtNul::kGoOn).length;
  return {length, statusOf(error)};
}

Transcoded utf16ToUtf8(char* target, int room, std::u16string_view source) {
  int length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strToUTF8(target, room, &length, source.data(), sizeOf(source), &error);
  // The status stays the one ICU gave; the loop supplies only the length of the whole characters
  // before the stop.
  if (U_FAILURE(error))
    length = convertStrictly<Utf16Text, Utf8Text>(target, room, source, AtNul::kGoOn).length;
  return {length, statusOf(error)};
}

Transcoded utf8ToUtf16UpToNul(char16_t* target, int room, std::string_view source,
                              ByteOrder order) {
  return order == ByteOrder::kNative
             ? convertStrictly<Utf8Text, Utf16Text>(target, room, source, AtNul::kStop)
             : convertStrictly<Utf8Text, ReversedUtf16Text>(target, room, source, AtNul::kStop);
}

Transcoded utf16ToUtf8UpToNul(char* target, int room, std::u16string_view source, ByteOrder order) {
  return order == ByteOrder::kNative
             ? convertStrictly<Utf16Text, Utf8Text>(target, room, source, AtNul::kStop)
             : convertStrictly<ReversedUtf16Text, Utf8Text>(target, room, source, AtNul::kStop);
}

Transcoded utf8ToUtf32UpToNul(char32_t* target, int room, std::string_view source) {
  return convertStrictly<Utf8Text, Utf32Text>(target, room, source, AtNul::kStop);
}

Transcoded utf32ToUtf8UpToNul(char* target, int room, std::u32string_view source) {
  return convertStrictly<Utf32Text, WideUtf8Text>(target, room, source, AtNul::kStop);
}

Transcoded decodeBytes(UConverter* from, char16_t* target, int room, std::string_view source) {
  // Kept outside the lambda, so that each further call while counting resumes where the last one
  // stopped.
  const char* unread = source.data();
  ucnv_resetToUnicode(from);
  Transcoded result =
      runConverter(target, room, [&](char16_t** next, char16_t* end, UErrorCode* error) {
        ucnv_toUnicode(from, next, end, &unread, source.end(), nullptr, true, error);
      });
  // A surrogate pair may be split by the end of the buffer: with room 2, "a" and a pair leave "a"
  // and a lone lead, so the length becomes 1. Counting never ends as cut, so `target` isn't null
  // here.
  if (result.status == kConversionCut && result.length > 0 &&
      U16_IS_LEAD(target[result.length - 1]))
    --result.length;
  return result;
}

Transcoded encodeUnits(UConverter* to, char* target, int room, std::u16string_view source) {
  const char16_t* unread = source.data();
  ucnv_resetFromUnicode(to);
  const Transcoded result =
      runConverter(target, room, [&](char** next, char* end, UErrorCode* error) {
        ucnv_fromUnicode(to, next, end, &unread, source.end(), nullptr, true, error);
      });
  return withWholeCharacters(to, target, result);
}

Transcoded recode(UConverter* from, UConverter* to, char* target, int room,
                  std::string_view source) {
  const char* unread = source.data();
  char16_t pivot[1024];
  // Units may remain in the pivot when the target is full, so both positions must survive from one
  // call to the next.
  char16_t* pivotRead = pivot;
  char16_t* pivotWritten = pivot;
  bool isFirst = true;
  const Transcoded result =
      runConverter(target, room, [&](char** next, char* end, UErrorCode* error) {
        // Only the first call resets the converters and the pivot; a reset on a later call would
        // lose what is still held in them.
        ucnv_convertEx(to, from, next, end, &unread, source.end(), pivot, &pivotRead, &pivotWritten,
                       std::end(pivot), /*reset=*/std::exchange(isFirst, false), /*flush=*/true,
                       error);
      });
  return withWholeCharacters(to, target, result);
}

UConverter* utf8Converter() { return threadConverter(ThreadConverter::kUtf8, "UTF-8"); }

UConverter* reversedUtf16Converter() {
  return threadConverter(ThreadConverter::kUtf16BigEndian, "UTF-16BE");
}

int wholeCharactersIn(UConverter* converter, std::string_view bytes) {
  const char* unread = bytes.data();
  ucnv_resetToUnicode(converter);
  runConverter<char16_t>(nullptr, 0, [&](char16_t** next, char16_t* end, UErrorCode* error) {
    // Without a flush, an incomplete character at the end stays pending in the converter instead
    // of being treated as an error.
    ucnv_toUnicode(converter, next, end, &unread, bytes.end(), nullptr, /*flush=*/false, error);
  });
  UErrorCode error = U_ZERO_ERROR;
  // The pending bytes are the cut-off character: "a" followed by the first two bytes of a
  // three-byte character gives 3 - 2 = 1. ICU returns -1 on an error, which is taken as none
  // pending.
  return sizeOf(bytes) - std::max(ucnv_toUCountPending(converter, &error), 0);
}

}  // namespace hostlayer
