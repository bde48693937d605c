// Decimal and hexadecimal digits of ASCII, whatever the locale and the width of a text's units.
#pragma once

namespace platform {

// An object and not a template, so that it can be handed to an algorithm.
inline constexpr auto isDigit = [](auto unit) { return unit >= '0' && unit <= '9'; };

// The upper-case digit for the lowest four bits.
constexpr char hexDigit(unsigned value) { return "0123456789ABCDEF"[value & 15]; }

// The value of a digit in either case, or -1.
constexpr int hexValue(char32_t digit) {
  if (isDigit(digit)) return static_cast<int>(digit - '0');
  digit |= 0x20;
  return digit >= 'a' && digit <= 'f' ? static_cast<int>(digit - 'a') + 10 : -1;
}

}  // namespace platform
