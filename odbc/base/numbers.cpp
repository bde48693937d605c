// Reading decimal and hexadecimal text.
#include "odbc/base/numbers.h"

#include <unicode/uchar.h>

#include <limits>

#include "odbc/base/errors.h"
#include "platform/digits.h"

namespace odbc {
namespace {

// Reads `digits`, after which only white space may stand. Diagnostics quote `shown`.
template <class Number, class View>
std::optional<Number> parseDigits(View digits, View shown,
                                  Number limit = std::numeric_limits<Number>::max()) {
  // Wide and narrow text follow different rules: wide text may use the decimal digits of other
  // scripts but must not be empty, while narrow text takes only ASCII digits and reads as 0 when
  // nothing is left.
  constexpr bool kWide = std::is_same_v<View, KvSubStringW>;
  digits = kvTrimRight(digits);
  MessageId failure = kWide && digits.empty() ? message::kNumberInvalid : 0;
  // With 128 bits the next step can't overflow before it is compared, as the value so far is
  // within a limit of at most 64 bits. For uint16_t, "65536" goes from 6553 to 65536 and fails.
  unsigned __int128 value = 0;
  for (size_t at = 0; at < digits.size() && !failure;) {
    const char32_t code = platform::nextCharacter(digits, at);
    if (!kvIsDigit(code) || (!kWide && code > '9')) {
      failure = message::kNumberInvalid;
    } else if (value = value * 10 + u_charDigitValue(code); value > limit) {
      failure = message::kNumberTooLarge;
    }
  }
  if (!failure) return static_cast<Number>(value);
  kvPostError(failure).addParam(shown);
  return std::nullopt;
}

// One plus is dropped, and only as the very first character: "+ 5" reads as 5, but " +5" is
// invalid.
template <class Number>
std::optional<Number> parseWide(KvSubStringW text,
                                Number limit = std::numeric_limits<Number>::max()) {
  return parseDigits<Number>(kvTrimLeft(text.substr(text.starts_with(u'+'))), text, limit);
}

// Any run of pluses and white space may come first, so " + +5" reads as 5. The diagnostic quotes
// what follows that run.
template <class Number>
std::optional<Number> parseNarrow(KvSubString text) {
  while ((text = kvTrimLeft(text)).starts_with('+')) text.remove_prefix(1);
  return parseDigits<Number>(text, text);
}

// The target needs room for half the digits, rounded up. On a bad digit, the bytes before it are
// already written.
template <class Char>
std::optional<size_t> unhexify(void* target, std::basic_string_view<Char> digits) {
  auto* bytes = static_cast<unsigned char*>(target);
  size_t count = 0;
  for (const Char unit : digits) {
    // Zero units in wide text are skipped and don't count as digits.
    if (sizeof unit > 1 && unit == 0) continue;
    const int digit = platform::hexValue(unit);
    if (digit < 0) {
      kvPostError(message::kInvalidHexDigit);
      return std::nullopt;
    }
    // The first digit of a pair overwrites the byte and clears its low half, so "ABC" gives AB C0
    // and the answer 2.
    bytes[count / 2] = count % 2 ? bytes[count / 2] | digit : digit << 4;
    ++count;
  }
  return (count + 1) / 2;
}

}  // namespace

std::optional<uint64_t> kvParseUInt64W(KvSubStringW text) { return parseWide<uint64_t>(text); }
std::optional<uint32_t> kvParseUInt32W(KvSubStringW text) { return parseWide<uint32_t>(text); }
std::optional<uint16_t> kvParseUInt16W(KvSubStringW text) { return parseWide<uint16_t>(text); }
std::optional<uint64_t> kvParseUInt64A(KvSubString text) { return parseNarrow<uint64_t>(text); }
std::optional<uint16_t> kvParseUInt16A(KvSubString text) { return parseNarrow<uint16_t>(text); }

std::optional<int32_t> kvParseInt32W(KvSubStringW text) {
  KvSubStringW digits = kvTrimLeft(text);
  const bool negative = digits.starts_with(u'-');
  digits.remove_prefix(negative);
  digits = kvTrimLeft(digits.substr(digits.starts_with(u'+')));
  // A negative number may be one larger: 2147483648 passes only after a minus.
  const auto magnitude = parseDigits<uint32_t>(digits, text, uint32_t{INT32_MAX} + negative);
  if (!magnitude) return std::nullopt;
  // Negating in unsigned arithmetic avoids signed overflow, and 2147483648 becomes INT32_MIN.
  return static_cast<int32_t>(negative ? 0 - *magnitude : *magnitude);
}

std::optional<size_t> kvUnhexify(void* bytes, KvSubString digits) {
  return unhexify(bytes, digits);
}

std::optional<size_t> kvUnhexify(void* bytes, KvSubStringW digits) {
  return unhexify(bytes, digits);
}

}  // namespace odbc
