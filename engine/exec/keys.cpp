// A part is a byte that tells NULL from a value, and then the value with its most significant byte
// first and in such a form that no value is the beginning of another. Descending inverts all of it.
//
//   NULL          00
//   -1            01 7F FF FF FF FF FF FF FF      the sign bit is inverted
//   5             01 80 00 00 00 00 00 00 05
//   'ab'          01 61 62 00
//   NUMERIC 12.5  01 02 80 00 00 02 31 32 35 00   positive, two digits before the point, "125"
#include "engine/exec/keys.h"

#include "engine/base/strings.h"
#include "engine/eval/comparison.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// One part without a byte form makes the constructor choose records for the whole key, not just
// for that part.
bool hasByteForm(const KeyPart& part) {
  if (isText(part.type)) return !stringFunctionsReplaced();
  return isNumber(part.type) || isDateTime(part.type) || isBinary(part.type);
}

// -1 becomes 7F FF FF FF and 0 becomes 80 00 00 00, so memcmp puts -1 first.
void putSigned(ByteBuffer& key, int32_t n) {
  key.put(__builtin_bswap32(static_cast<uint32_t>(n) ^ 0x8000'0000));
}

void invertFrom(ByteBuffer& key, size_t start) {
  for (size_t i = start; i < key.size(); ++i) key.data()[i] = static_cast<char>(~key.data()[i]);
}

void appendDecimal(ByteBuffer& key, const DecimalDigits& number) {
  // Negative numbers, then zero, then positive ones.
  key.put<uint8_t>(number.size() == 0 ? 1 : number.negative ? 0 : 2);
  if (number.size() == 0) return;
  // The sign byte stays outside the inversion. For -12.5 the rest becomes 7F FF FF FD CE CD CA FF.
  // The inverted terminator FF puts -1.2 behind -1.25.
  const size_t start = key.size();
  putSigned(key, number.magnitude);
  key.append(number.head);
  key.append(number.tail);
  key.put('\0');
  if (number.negative) invertFrom(key, start);
}

// Fields that `type` lacks are left out, so two SQL_DATE values with different hours get the same
// key. In 2024, month 1 day 31 gives 1036351 and month 2 day 1 gives 1036353.
void appendDateTime(ByteBuffer& key, const SqlDateTime& t, XoType type) {
  // Only the order counts, so any factors do that exceed the fields.
  if (type != SQL_TIME) putSigned(key, (t.year * 16 + t.month) * 32 + t.day);
  if (type != SQL_DATE) putSigned(key, (t.hour * 64 + t.minute) * 64 + t.second);
  if (type == SQL_TIMESTAMP) putSigned(key, t.fraction);
}

template <class Text>
Text significantPart(Text text, unsigned flags) {
  return flags & kCompareIgnoresBlanks ? platform::withoutTrailingBlanks(text) : text;
}

// Lower-case UTF-8 is in the order of lower-case code points.
void appendText(ByteBuffer& key, const Value& value, unsigned flags) {
  if (!isWideText(value.type)) {
    const std::string_view text = significantPart(value.text(), flags);
    // Both algorithms return the position behind the last byte they wrote, which is where the
    // terminator goes.
    char* target = key.extend(text.size() + 1);
    *(flags & kCompareIgnoresCase
          ? std::ranges::transform(text, target, platform::asciiLower<char>).out
          : std::ranges::copy(text, target).out) = '\0';
    return;
  }
  const std::u16string_view text = significantPart(value.wideText(), flags);
  if (flags & kCompareIgnoresCase) {
    key.append(platform::toUtf8(platform::toLower(text)));
  } else {
    // This is the order of UTF-16 units, not of code points: the surrogate D83D sorts before
    // U+FF21, while the UTF-8 above would put that character behind it.
    for (const char16_t unit : text) key.put(__builtin_bswap16(unit));
  }
  // A whole zero unit is needed, since a unit such as U+0100 has a zero byte of its own.
  key.put(u'\0');
}

}  // namespace

// The first family that holds `a` decides. Narrow and wide texts are apart because their bytes
// differ, and date and time types are alike only if they are equal.
bool encodeAlike(XoType a, XoType b) {
  if (a == b) return true;
  for (const auto family : {isInteger, isFloating, isDecimal, isNarrowText, isWideText, isBinary}) {
    if (family(a)) return family(b);
  }
  return false;
}

KeyPart asShown(const DamConn& connection, KeyPart part, int scale) {
  if (part.type == SQL_NUMERIC && connection.properties.convertNumericValues) part.places = scale;
  part.rounding = roundingOfResults(connection);
  return part;
}

// `asBytes_` reads the member, as the parameter has been moved from by then. So `parts_` must stay
// declared before it.
KeyEncoder::KeyEncoder(std::vector<KeyPart> parts)
    : parts_(std::move(parts)), asBytes_(std::ranges::all_of(parts_, hasByteForm)) {}

void KeyEncoder::appendAny(size_t number, const Value& value) {
  const KeyPart& part = parts_[number];
  // The rounded value goes through append again and then fails this test. The scope must last
  // until its bytes are in the key.
  if (part.places >= 0 && value.isLiteral() && isDecimal(value.type) &&
      DecimalDigits(value.text()).places() > part.places) [[unlikely]] {
    const Arena::Scope scope(scratch_);
    return append(number, withPlaces(value, part.places, scratch_, part.rounding));
  }
  // A record keeps the value's own type, and neither the flags nor the direction are applied here.
  // compareRecords does that.
  if (!asBytes_) return writer_.appendField(key_, number, value);
  const size_t start = key_.size();
  const bool null = value.isNull() || value.isEmpty();
  key_.put(!null);
  if (value.isLiteral() && value.type == part.type) {
    appendLiteral(part, value);
  } else if (!null) {
    const Arena::Scope scope(scratch_);
    const bool alike = encodeAlike(value.type, part.type);
    appendLiteral(part,
                  flatten(alike ? value : convertUncut(value, part.type, scratch_), scratch_));
  }
  // The first byte is inverted too: NULL becomes FF and the 01 of a value FE, so NULL comes last
  // when descending.
  if (part.descending) invertFrom(key_, start);
}

void KeyEncoder::appendLiteral(const KeyPart& part, const Value& value) {
  if (isInteger(part.type)) {
    key_.put(__builtin_bswap64(orderedBits(value.integer)));
  } else if (isFloating(part.type)) {
    key_.put(__builtin_bswap64(orderedBits(value.floating())));
  } else if (isText(part.type)) {
    appendText(key_, value, part.flags);
  } else if (isDecimal(part.type)) {
    appendDecimal(key_, DecimalDigits(value.text()));
  } else if (isDateTime(part.type)) {
    appendDateTime(key_, *value.dateTime, part.type);
  } else {
    // Shorter binary values sort first.
    putSigned(key_, value.length);
    // The length in front tells where the value ends, so it needs no terminator and may contain
    // zero bytes. 'z' sorts before 'aa'.
    key_.append(value.text());
  }
}

int KeyEncoder::compareRecords(std::string_view a, std::string_view b) const {
  const Arena::Scope scope(scratch_);
  FieldReader left(a, scratch_), right(b, scratch_);
  for (const KeyPart& part : parts_) {
    const Value x = left.nextField(), y = right.nextField();
    const bool noX = x.isNull() || x.isEmpty(), noY = y.isNull() || y.isEmpty();
    // If only x is NULL this is 0 - 1, so x comes first. Two NULLs give 0 and leave the decision
    // to the next part.
    const int order = noX || noY ? noY - noX : compareValues(x, y, part.flags);
    if (order) return (order < 0) != part.descending ? -1 : 1;
  }
  return 0;
}

}  // namespace engine
