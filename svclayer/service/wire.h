// The service's view of a request and of its reply. A wire stream only notes a failure; a Reader
// throws at once, so that no verb ever acts on a value that wasn't in the packet.
#pragma once

#include "svclayer/config/attribute_list.h"
#include "svclayer/runtime/wire_stream.h"
#include "svclayer/service/diagnostics.h"
#include "svclayer/service/variable.h"

namespace svclayer {

class Reader {
 public:
  // `isWide`: texts are in UTF-16 rather than UTF-8.
  Reader(STRM_Stream& stream, bool isWide) : stream(stream), isWide_(isWide) {}

  // Compact numbers, and one of four bytes.
  int32_t number() { return checked(stream.getSigned()); }
  uint32_t unsignedNumber() { return checked(stream.getUnsigned()); }
  int32_t fullNumber() { return checked(stream.getFixed<int32_t>()); }
  template <typename Enum>
  Enum code() {
    return Enum(number());
  }
  // A number that is not negative.
  int32_t size();
  // Passes on the count of things that are to follow, unless the packet is too short for them.
  size_t checkedCount(int64_t count) const;

  // A text ends at a terminator, if it has one.
  std::u16string text();
  void skipText() { checked(stream.getRawString()); }
  std::string_view binary() { return checked(stream.getBinary()); }
  AttributeList attributes(bool scrambled = false);
  // A parameter's value, whose text is always UTF-16; possibly a piece that ends in mid-character.
  void value(protocol::ValueType type, Value& value);

  // Throws if reading through `stream` itself has failed.
  void check() const {
    if (stream.error != STRM_Stream::kSound) failed();
  }
  void expectEnd() const;

  STRM_Stream& stream;

 private:
  template <typename T>
  T checked(T value) const {
    check();
    return value;
  }
  [[noreturn]] void failed() const;

  const bool isWide_;
};

// Lack of memory shows in the stream's error code.
class Writer {
 public:
  Writer(STRM_Stream& stream, bool isWide) : stream(stream), isWide_(isWide) {}

  template <typename Number>
  void number(Number value) {
    stream.putSigned(static_cast<int32_t>(value));
  }
  void unsignedNumber(uint32_t value) { stream.putUnsigned(value); }
  void fullNumber(int32_t value) { stream.putFixed(value); }
  // Leaves room for a full number that `fill` gives later, and returns its place.
  size_t placeholder() {
    fullNumber(0);
    return stream.position - sizeof(int32_t);
  }
  void fill(size_t place, int32_t value) { STRM_PutAtInt32(&stream, value, place); }
  void text(std::u16string_view text);

  // The indicator and the value of a column or output parameter, converted to its wire type. What
  // is longer than the field's size is cut with a warning; what doesn't suit the type is thrown.
  void field(const BREMRECFLD& field, BREMDIAG& diagnostics);

  STRM_Stream& stream;

 private:
  template <typename Integer>
  bool putInteger(const Value& value);
  bool putDecimal(const Value& value);
  void putText(const BREMRECFLD& field, BREMDIAG& diagnostics);
  bool putValue(const BREMRECFLD& field, BREMDIAG& diagnostics);

  const bool isWide_;
  std::string narrowScratch_;
  std::u16string wideScratch_;
};

}  // namespace svclayer
