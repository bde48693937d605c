// Big-endian numbers in strings of bytes: appended when sending, and taken from the front, never
// beyond the end, when receiving.
#pragma once

#include <string>
#include <string_view>

#include "admin/net/failure.h"

namespace net {

template <typename Number, typename Value>
void putNumber(std::string& bytes, Value value) {
  for (size_t place = sizeof(Number); place-- > 0;)
    bytes.push_back(static_cast<char>(static_cast<Number>(value) >> 8 * place));
}

class WireReader {
 public:
  // `ifShort` is thrown for a read beyond the end.
  WireReader(std::string_view bytes, Message ifShort) : rest_(bytes), ifShort_(ifShort) {}

  std::string_view rest() const { return rest_; }
  bool isEmpty() const { return rest_.empty(); }

  std::string_view bytes(size_t count) {
    require(count <= rest_.size(), ifShort_);
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }

  template <typename Number>
  Number number() {
    Number value = 0;
    for (const uint8_t byte : bytes(sizeof value)) value = value << 8 | byte;
    return value;
  }

 private:
  std::string_view rest_;
  Message ifShort_;
};

}  // namespace net
