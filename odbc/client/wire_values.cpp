// Decimals go to the framework as digit records, which bring their own scale: a value that is
// larger or finer than its column was described to be arrives whole.
//
// On the wire, -12.5 is 03 01 12 5D, and 1200 may be 02 FE 01 2C: the digits 12 with a scale of -2.
#include "odbc/client/wire_values.h"

#include <algorithm>

#include "odbc/framework/conversion/digits.h"
#include "platform/packed_decimal.h"
#include "svclayer/runtime/character_sets.h"

namespace odbc::client {
namespace {

using enum BaseValueKind;

constexpr size_t kDecimalHeader = 2;
constexpr int kBigintDigits = 20;

Transfer transferOfDecimal(int precision, int scale) {
  constexpr int kMost = BaseDigitRecord::kCapacity;
  if (precision <= kMost && scale >= 0 && scale <= kMost)
    return {ValueType::Decimal, precision, kDigitRecord};
  // What no digit record holds travels as a text. Beside its digits that needs a sign and, by the
  // scale, the zeros that follow them, a point with an exponent, or just a point.
  return {ValueType::Text, precision + (scale < 0 ? 1 - scale : scale > precision ? 7 : 2), kChar};
}

int scaleOf(std::string_view wire) { return static_cast<int8_t>(wire[1]); }
platform::PackedDecimal digitsOfWire(std::string_view wire) {
  return {wire.substr(kDecimalHeader), platform::PackedDecimal::SignRule::kBothMinuses};
}

}  // namespace

std::optional<Transfer> transferOf(const BaseIXDRecord& record) {
  const auto fixed = [](ValueType type, BaseValueKind kind) {
    return Transfer{type, static_cast<int32_t>(baseKindSize(kind)), kind};
  };
  const auto size = static_cast<int32_t>(std::min<SQLULEN>(record.length, INT32_MAX));
  if (isCharacterType(record.type)) return Transfer{ValueType::Text, size, kChar};
  if (isBinaryType(record.type)) return Transfer{ValueType::Binary, size, kBinary};
  // The wire's integers are signed, so an unsigned one takes the next larger.
  switch (record.type) {
    case SQL_BIT: return fixed(ValueType::Int8, kSInt8);
    case SQL_TINYINT:
      return record.isUnsigned ? fixed(ValueType::Int16, kSInt16) : fixed(ValueType::Int8, kSInt8);
    case SQL_SMALLINT:
      return record.isUnsigned ? fixed(ValueType::Int32, kSInt32)
                               : fixed(ValueType::Int16, kSInt16);
    case SQL_INTEGER: return fixed(ValueType::Int32, kSInt32);
    case SQL_BIGINT: return transferOfDecimal(kBigintDigits, 0);
    case SQL_NUMERIC:
    case SQL_DECIMAL: return transferOfDecimal(record.precision, record.scale);
    case SQL_REAL: return fixed(ValueType::Real, kFloat);
    case SQL_FLOAT:
    case SQL_DOUBLE: return fixed(ValueType::Double, kDouble);
    case SQL_TYPE_DATE: return fixed(ValueType::Date, kDate);
    case SQL_TYPE_TIME: return fixed(ValueType::Time, kTime);
    case SQL_TYPE_TIMESTAMP: return fixed(ValueType::Timestamp, kTimestamp);
    default: return std::nullopt;
  }
}

SQLSMALLINT foldWideType(SQLSMALLINT sqlType) {
  switch (sqlType) {
    case SQL_WCHAR: return SQL_CHAR;
    case SQL_WVARCHAR: return SQL_VARCHAR;
    case SQL_WLONGVARCHAR: return SQL_LONGVARCHAR;
    default: return sqlType;
  }
}

bool wireToDigits(std::string_view wire, BaseDigitRecord& number) {
  if (wire.size() <= kDecimalHeader) return postFailure(SqlState::k22018);
  if (!unpackDecimal(wire.substr(kDecimalHeader), scaleOf(wire), number)) return false;
  number.negative = digitsOfWire(wire).isNegative() && !isZero(number);
  return true;
}

std::optional<int64_t> wireToInteger(std::string_view wire) {
  constexpr int kSafeDigits = 18;
  if (wire.size() <= kDecimalHeader || scaleOf(wire) > 0 ||
      digitsOfWire(wire).places() - scaleOf(wire) > kSafeDigits)
    return std::nullopt;
  int64_t value = 0;
  for (size_t place = 0; place < digitsOfWire(wire).places(); ++place) {
    if (digitsOfWire(wire).digit(place) > 9) return std::nullopt;
    value = value * 10 + digitsOfWire(wire).digit(place);
  }
  for (int zeros = -scaleOf(wire); zeros > 0; --zeros) value *= 10;
  return digitsOfWire(wire).isNegative() ? -value : value;
}

size_t digitsToWire(const BaseDigitRecord& number, char* wire, int places) {
  const int ownPlaces = number.digitCount - number.pointPosition;
  const bool hasZeros = places > 0 && places > ownPlaces && !isZero(number) &&
                        number.pointPosition + places <= BaseDigitRecord::kCapacity;
  const int scale = hasZeros ? places : ownPlaces;
  const int digitCount = number.pointPosition + scale;
  const std::span<char> packed(wire + kDecimalHeader, digitCount / 2 + 1);
  wire[0] = static_cast<char>(digitCount);
  wire[1] = static_cast<char>(scale);
  packDecimal(number, scale, packed);
  if (isZero(number)) packed.back() = platform::PackedDecimal::kPlus;
  return kDecimalHeader + packed.size();
}

// Some databases write each half of a surrogate pair as if it were a character: U+1F600 is then ED
// A0 BD ED B8 80, not F0 9F 98 80. Such pairs are picked out, and the rest is converted as usual.
std::u16string utf8ToUtf16(std::string_view text) {
  const auto surrogateAt = [&](size_t at) -> char16_t {
    const bool isOne = at + 2 < text.size() && text[at] == '\xED' &&
                       (text[at + 1] & 0xE0) == 0xA0 && platform::isUtf8Continuation(text[at + 2]);
    return isOne ? 0xD000 | (text[at + 1] & 0x3F) << 6 | (text[at + 2] & 0x3F) : 0;
  };
  std::u16string wide;
  size_t done = 0;
  for (size_t at = 0; (at = text.find('\xED', at)) != text.npos; ++at) {
    const char16_t lead = surrogateAt(at), trail = surrogateAt(at + 3);
    if (!platform::isLeadSurrogate(lead) || !platform::isTrailSurrogate(trail)) continue;
    platform::appendUtf16(wide, text.substr(done, at - done));
    wide += {lead, trail};
    done = at + 6;
  }
  platform::appendUtf16(wide, text.substr(done));
  return wide;
}

const char* getCodePageName(CodePage page) {
  if (page == kCodePageUtf8) return kNarrowCodePage;
  if (page == kCodePageUtf16Le) return kWideCodePage;
  const char* name = kvIanaToIcuName(page);
  return name ? name : "ISO_8859-1";
}

CodePage codePageNamed(const std::string& name) {
  if (name == kWideCodePage) return kCodePageUtf16Le;
  uint32_t number = 0;
  return name != kNarrowCodePage && IANACS_GetMibEnum(name.c_str(), &number) == svclayer::kOk
             ? number
             : kCodePageUtf8;
}

}  // namespace odbc::client
