// A number that lies in memory as it travels, with its highest byte first, and is read and
// assigned like any other. A record made of these is its own wire format.
#pragma once

#include <cstddef>

template <typename Unsigned>
class BigEndian {
 public:
  BigEndian() = default;
  constexpr BigEndian(Unsigned value) {
    for (std::size_t place = sizeof value; place-- > 0; value >>= 8) bytes_[place] = value & 0xFF;
  }

  constexpr operator Unsigned() const {
    Unsigned value = 0;
    for (const unsigned char byte : bytes_) value = value << 8 | byte;
    return value;
  }

 private:
  unsigned char bytes_[sizeof(Unsigned)];
};
