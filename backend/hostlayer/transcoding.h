// The work of converting, without the rules for blanks and terminators. Each function converts a
// counted source into `room` units and writes whole characters only.
#pragma once

#include <unicode/ucnv.h>

#include <new>
#include <string>
#include <string_view>

#include "backend/hostlayer/character.h"
#include "hostlayer/conversions.h"

namespace hostlayer {

struct Transcoded {
  int length;
  int status;
};

inline int statusOf(UErrorCode error) {
  if (U_SUCCESS(error)) return kConversionDone;
  return error == U_BUFFER_OVERFLOW_ERROR ? kConversionCut : kConversionInvalid;
}

// ---- Among the forms of Unicode. These stop at ill-formed input.

Transcoded utf8ToUtf16(char16_t* target, int room, std::string_view source);
Transcoded utf16ToUtf8(char* target, int room, std::u16string_view source);

// These also stop at a NUL, which they write but don't count. With a null target they only count.
enum class ByteOrder { kNative, kReversed };
Transcoded utf8ToUtf16UpToNul(char16_t* target, int room, std::string_view source, ByteOrder order);
Transcoded utf16ToUtf8UpToNul(char* target, int room, std::u16string_view source, ByteOrder order);
Transcoded utf8ToUtf32UpToNul(char32_t* target, int room, std::string_view source);
Transcoded utf32ToUtf8UpToNul(char* target, int room, std::u32string_view source);

// ---- With code pages. These write "?" for what they can't convert. With a null target they only
// count.

Transcoded decodeBytes(UConverter* from, char16_t* target, int room, std::string_view source);
Transcoded encodeUnits(UConverter* to, char* target, int room, std::u16string_view source);
Transcoded recode(UConverter* from, UConverter* to, char* target, int room,
                  std::string_view source);

// The calling thread's converters for the Unicode side of `recode`.
UConverter* utf8Converter();
UConverter* reversedUtf16Converter();

// The length of the characters that lie wholly within bytes that were cut off anywhere.
int wholeCharactersIn(UConverter* converter, std::string_view bytes);

// Makes `target` the whole output of `convert(buffer, room)`, however long, and returns the status.
// `target` is replaced last, so it may be the source.
template <typename Unit>
int transcodeAll(std::basic_string<Unit>& target, size_t likelyLength, auto convert) {
  try {
    constexpr size_t kLocalUnits = 1024;
    Unit local[kLocalUnits];
    std::basic_string<Unit> large;
    for (size_t room = std::max(likelyLength, kLocalUnits); room <= INT_MAX; room *= 2) {
      if (room > kLocalUnits) large.resize(room);
      Unit* const buffer = room > kLocalUnits ? large.data() : local;
      const Transcoded result = convert(buffer, static_cast<int>(room));
      if (result.status == kConversionCut) continue;
      target.assign(buffer, result.length);
      return result.status;
    }
  } catch (const std::bad_alloc&) {
  }
  target.clear();
  return kConversionNoMemory;
}

}  // namespace hostlayer
