// One value on its way between the engine and the wire. It says itself in which form it is held, so
// whoever takes it can convert it, or refuse it, without trusting a declaration. A value keeps its
// storage from row to row, so fetching allocates only while values grow.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace svclayer {

struct DateTime {
  int16_t year = 0;
  uint16_t month = 0, day = 0, hour = 0, minute = 0, second = 0;
  uint32_t nanoseconds = 0;
};

struct Value {
  enum Form : uint8_t {
    kNull,
    kInteger,     // `integer`
    kReal,        // `number`, which came from a float
    kDouble,      // `number`
    kDecimal,     // `bytes`: a decimal number as ASCII text
    kNarrowText,  // `bytes`: UTF-8
    kWideText,    // `bytes`: UTF-16
    kBinary,      // `bytes`
    kDate,        // `time`
    kTime,
    kTimestamp,
  };

  static Value ofInteger(int64_t integer) { return {.form = kInteger, .integer = integer}; }
  static Value ofBytes(Form form, std::string_view bytes) {
    return {.form = form, .bytes = std::string(bytes)};
  }
  static Value ofText(std::u16string_view text);

  bool isNull() const { return form == kNull; }
  void setInteger(int64_t value) { form = kInteger, integer = value; }
  void setNumber(Form newForm, double value) { form = newForm, number = value; }
  void setBytes(Form newForm, std::string_view value) { form = newForm, bytes = value; }

  // Of a wide text.
  std::u16string_view units() const {
    return {reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / sizeof(char16_t)};
  }

  // Any value but a binary one as text, which reads back as the same value in any locale. Null is
  // empty. The result lies in the value or in `scratch`.
  std::string_view narrowText(std::string& scratch) const;
  std::u16string_view wideText(std::u16string& scratch) const;
  std::u16string wideText() const;

  Form form = kNull;
  int64_t integer = 0;
  double number = 0;
  DateTime time = {};
  std::string bytes = {};
};

inline std::string_view bytesOf(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

}  // namespace svclayer
