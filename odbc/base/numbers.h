// Whole numbers as decimal text, and bytes as hexadecimal text.
#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>

#include "odbc/base/text.h"
#include "platform/digits.h"

namespace odbc {

// Each reads a whole text, which may have white space around the number and a "+" before it. A
// number that is too large, or any other character, posts a diagnostic that quotes the text.
// An empty wide text is an error; an empty narrow one is 0.
std::optional<uint64_t> kvParseUInt64W(KvSubStringW text);
std::optional<uint32_t> kvParseUInt32W(KvSubStringW text);
std::optional<uint16_t> kvParseUInt16W(KvSubStringW text);
std::optional<int32_t> kvParseInt32W(KvSubStringW text);
std::optional<uint64_t> kvParseUInt64A(KvSubString text);
std::optional<uint16_t> kvParseUInt16A(KvSubString text);

// Writes a number without a terminator, and answers its length; 0 when it doesn't fit.
template <class Char, std::integral Number>
size_t kvFormatNumber(std::span<Char> buffer, Number number) {
  char digits[24];
  const size_t length = std::to_chars(digits, std::end(digits), number).ptr - digits;
  if (length > buffer.size()) return 0;
  std::copy_n(digits, length, buffer.data());
  return length;
}
template <std::integral Number>
KvStringW kvFormatNumberW(Number number) {
  return kvWiden(std::to_string(number));
}

// Writes two upper-case digits for each of `count` bytes, without a terminator. `digits` may begin
// where `bytes` does.
template <class Char>
void kvHexify(Char* digits, const void* bytes, size_t count) {
  while (count-- > 0) {
    const unsigned char byte = static_cast<const unsigned char*>(bytes)[count];
    digits[2 * count] = platform::hexDigit(byte >> 4);
    digits[2 * count + 1] = platform::hexDigit(byte);
  }
}
// Writes a byte for each two digits, and answers how many; an odd last digit is a byte's high half.
// Any other character posts a diagnostic, except that wide text may hold NULs, which are skipped.
std::optional<size_t> kvUnhexify(void* bytes, KvSubString digits);
std::optional<size_t> kvUnhexify(void* bytes, KvSubStringW digits);

}  // namespace odbc
