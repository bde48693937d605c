// Converts values between the form in which they are held and the type in which they travel.
#include "svclayer/service/wire.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>

#include "platform/text.h"
#include "svclayer/config/attribute_wire.h"
#include "svclayer/runtime/conversions.h"

namespace svclayer {
namespace {

using protocol::ValueType;

// Reads values from a stream into the form that suits their wire type, and writes them back in the
// type that a field asks for. Reader raises an error when the data is cut short, malformed or more
// than was announced. Writer::field() puts an indicator first and then lets putValue() choose the
// conversion; a false result from there means that the value doesn't suit the type, and becomes an
// error that names the field. Text or binary data that is merely too long is cut with a warning
// instead. The scratch strings of a Writer are reused, so a view into one lasts only until the
// next conversion.
[[noreturn]] void malformed(const char* what) { BREMERROR_Raise(message::kMalformedPacket, what); }

// The first `limit` characters.
template <typename View>
View firstCharacters(View text, size_t limit) {
  // No character takes less than one unit, so a text of at most `limit` units needs no counting.
  // Otherwise whole characters are stepped over, so that none is split: two characters of "aéb" in
  // UTF-8 are its first 3 bytes.
  if (text.size() <= limit) return text;
  size_t end = 0;
  for (; limit > 0 && end < text.size(); --limit) platform::nextCharacter(text, end);
  return text.substr(0, end);
}

bool isNumberText(const Value& value) {
  return value.form == Value::kDecimal || value.form == Value::kNarrowText;
}

template <typename Number>
bool parse(const std::string& text, Number& number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The whole text must be the number. "12x", an empty text, and "12.5" for an integer are all
  // refused rather than read in part.
  return error == std::errc() && end == text.data() + text.size();
}

bool toDouble(const Value& value, double& number) {
  // `number` means something only if the result is true: for a date, say, it is set here all the
  // same.
  number = value.form == Value::kInteger ? value.integer : value.number;
  if (isNumberText(value)) return parse(value.bytes, number);
  return value.form == Value::kInteger || value.form == Value::kReal ||
         value.form == Value::kDouble;
}

}  // namespace

void Reader::failed() const {
  if (stream.error == STRM_Stream::kNoMemory) throw std::bad_alloc();
  malformed(stream.error == STRM_Stream::kUnderflow ? "it ends too early"
                                                    : "it holds an invalid value");
}

void Reader::expectEnd() const {
  if (stream.remaining() > 0) malformed("it holds more values than were defined");
}

int32_t Reader::size() {
  const int32_t size = number();
  if (size < 0) malformed("it holds a negative size");
  return size;
}

size_t Reader::checkedCount(int64_t count) const {
  // The negative test comes first, as the cast would turn -1 into a huge number. With 4 bytes
  // left, a count of 5 is refused; this bound suits items that take at least a byte each.
  if (count < 0 || uint64_t(count) > stream.remaining()) malformed("a count exceeds its data");
  return count;
}

std::u16string Reader::text() {
  const std::string_view bytes = checked(stream.getRawString());
  if (isWide_ && bytes.size() % sizeof(char16_t) != 0) malformed("a text ends in half a character");
  std::u16string text =
      Value::ofBytes(isWide_ ? Value::kWideText : Value::kNarrowText, bytes).wideText();
  // Ends the text at its first NUL. Without one, find() gives npos and min() keeps the full size.
  text.resize(std::min(text.find(u'\0'), text.size()));
  return text;
}

AttributeList Reader::attributes(bool scrambled) {
  AttributeList list;
  BRADM_Stream_GetAttrListEx(&stream, list.address(), scrambled);
  check();
  return list;
}

void Reader::value(ValueType type, Value& value) {
  STRM_Timestamp time = {};
  // Takes `time` by reference, so it must be called after `time` has been filled in.
  const auto setTime = [&](Value::Form form) {
    value.form = form;
    value.time = {time.year,   time.month,  time.day,     time.hour,
                  time.minute, time.second, time.fraction};
  };
  switch (type) {
    case ValueType::Int8: value.setInteger(stream.getFixed<int8_t>()); break;
    case ValueType::Int16: value.setInteger(stream.getFixed<int16_t>()); break;
    case ValueType::Int32: value.setInteger(stream.getFixed<int32_t>()); break;
    case ValueType::Text: value.setBytes(Value::kWideText, stream.getRawString()); break;
    case ValueType::Binary: value.setBytes(Value::kBinary, stream.getBinary()); break;
    case ValueType::Real: value.setNumber(Value::kReal, stream.getFixed<float>()); break;
    case ValueType::Double: value.setNumber(Value::kDouble, stream.getFixed<double>()); break;
    case ValueType::Time: {
      STRM_Time clock = {};
      STRM_GetTime(&stream, &clock);
      time = {.hour = clock.hour, .minute = clock.minute, .second = clock.second};
      setTime(Value::kTime);
      break;
    }
    case ValueType::Date: {
      STRM_Date date = {};
      STRM_GetDate(&stream, &date);
      time = {date.year, date.month, date.day};
      setTime(Value::kDate);
      break;
    }
    case ValueType::Timestamp:
      STRM_GetTimestamp(&stream, &time);
      setTime(Value::kTimestamp);
      break;
    case ValueType::Decimal: {
      uint8_t packed[kMaxBcdSize];
      char text[kMaxBcdTextSize];
      int32_t size = sizeof packed;
      STRM_GetBCD(&stream, packed, &size);
      // Must come before the conversion, which would otherwise work on packed bytes that a failed
      // read never filled in.
      check();
      if (CONV_CVPBCDToString(text, packed) != kConverted)
        malformed("it holds an invalid decimal number");
      value.setBytes(Value::kDecimal, text);
      break;
    }
    default: malformed("it names an unknown type of value");
  }
  // The reads above don't stop at an error, so it surfaces here. By then `value` may already have
  // been overwritten.
  check();
}

void Writer::text(std::u16string_view text) {
  if (isWide_) return stream.putRawString(bytesOf(text));
  stream.putRawString(platform::toUtf8(text));
}

void Writer::field(const BREMRECFLD& field, BREMDIAG& diagnostics) {
  if (field.value.isNull()) return number(protocol::kNullIndicator);
  number(0);  // the indicator of a value that is there
  // The indicator, and for some types a value too, is in the stream by the time this raises, so
  // that output is of no use as a row.
  if (!putValue(field, diagnostics)) BREMERROR_Raise(message::kUnsuitableValue, field.name());
}

// The wire's integers are signed. An unsigned number that fits the width travels as its bits: 200
// as an Int8 is the byte C8.
template <typename Integer>
bool Writer::putInteger(const Value& value) {
  int64_t number = value.integer;
  // Text has to be a whole number: "12" is taken, but "12.5" is refused, not rounded.
  if (value.form != Value::kInteger && !(isNumberText(value) && parse(value.bytes, number)))
    return false;
  stream.putFixed(static_cast<Integer>(number));
  // Tested after the cast value was put; the caller learns of a misfit from the result. An Int8
  // takes -128 to 255, so 300 and -129 give false.
  return std::in_range<Integer>(number) || std::in_range<std::make_unsigned_t<Integer>>(number);
}

bool Writer::putDecimal(const Value& value) {
  if (value.form == Value::kBinary) return false;
  // The view is of a whole std::string, the value's or the scratch, so its data is terminated.
  std::string_view text = value.narrowText(narrowScratch_);
  // More than one point can only be there to group the digits: "1.234.567" is 1234567.
  if (text.starts_with(' ') || text.find('.') != text.rfind('.')) {
    // A copy, since `text` may be a view of the very scratch that is assigned below. A single
    // point stays a decimal point: " 1.234" only loses its space.
    std::string plain(platform::trim(text));
    if (plain.find('.') != plain.rfind('.')) std::erase(plain, '.');
    text = narrowScratch_ = plain;
  }
  uint8_t packed[kMaxBcdSize];
  // Nothing is put unless the conversion succeeds.
  if (CONV_StringToCVPBCD(packed, text.data()) != kConverted) return false;
  STRM_PutBCD(&stream, packed);
  return true;
}

void Writer::putText(const BREMRECFLD& field, BREMDIAG& diagnostics) {
  // Generic, as it cuts UTF-8 and UTF-16 views alike. The limit counts characters, while the sizes
  // compared are in units of the view.
  const auto cut = [&](auto whole) {
    const auto kept = firstCharacters(whole, field.size);
    if (kept.size() < whole.size()) diagnostics.warnOfTruncation(field.position);
    return kept;
  };
  // Bytes are no text to convert: they travel as they are.
  if (field.travelsAsUtf8 || field.value.form == Value::kBinary)
    stream.putRawString(cut(field.value.narrowText(narrowScratch_)));
  else
    stream.putRawString(bytesOf(cut(field.value.wideText(wideScratch_))));
}

bool Writer::putValue(const BREMRECFLD& field, BREMDIAG& diagnostics) {
  const Value& value = field.value;
  const DateTime& time = value.time;
  double number;
  switch (field.wireType) {
    case ValueType::Int8: return putInteger<int8_t>(value);
    case ValueType::Int16: return putInteger<int16_t>(value);
    case ValueType::Int32: return putInteger<int32_t>(value);
    case ValueType::Decimal: return putDecimal(value);
    case ValueType::Text: putText(field, diagnostics); return true;
    case ValueType::Binary:
      // Text goes out as the bytes it is held in, so a wide one travels as UTF-16. The limit is in
      // bytes here and may split a character.
      if (value.form != Value::kBinary && value.form != Value::kNarrowText &&
          value.form != Value::kWideText)
        return false;
      if (value.bytes.size() > size_t(field.size)) diagnostics.warnOfTruncation(field.position);
      stream.putBinary(std::string_view(value.bytes).substr(0, field.size));
      return true;
    case ValueType::Real:
      // A finite number beyond the range of a float, such as 1e39, is refused. Infinities and NaN
      // pass, as a float can hold them.
      if (!toDouble(value, number) || (std::isfinite(number) && std::abs(number) > FLT_MAX))
        return false;
      stream.putFixed(static_cast<float>(number));
      return true;
    case ValueType::Double:
      if (!toDouble(value, number)) return false;
      stream.putFixed(number);
      return true;
    case ValueType::Time: {
      const STRM_Time clock{time.hour, time.minute, time.second};
      STRM_PutTime(&stream, &clock);
      // A timestamp is refused too, as its date would be lost.
      return value.form == Value::kTime;
    }
    case ValueType::Date: {
      const STRM_Date date{time.year, time.month, time.day};
      STRM_PutDate(&stream, &date);
      return value.form == Value::kDate;
    }
    case ValueType::Timestamp: {
      STRM_Timestamp stamp{time.year, time.month, time.day};
      // A date becomes midnight of its day: the fields left out above stay zero. Any other form is
      // put as well, but returns false below.
      if (value.form == Value::kTimestamp)
        stamp = {time.year,   time.month,  time.day,        time.hour,
                 time.minute, time.second, time.nanoseconds};
      STRM_PutTimestamp(&stream, &stamp);
      return value.form == Value::kTimestamp || value.form == Value::kDate;
    }
  }
  // Reached only for a wire type that has no case above.
  return false;
}

}  // namespace svclayer
