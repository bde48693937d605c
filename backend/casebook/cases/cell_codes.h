// The one-byte codes that stand for common cells in compressed cases, in data files and in
// temporary ones. A cell is coded by its bits, whether it is a number or a piece of a string.
#pragma once

#include <bit>
#include <cstdint>

#include "backend/casebook/dictionary/cell_values.h"

namespace casebook {

// The codes 1 to 251 are the integers -99 to 151.
inline constexpr int kCodeBias = 100;
inline constexpr std::uint8_t kFirstNumberCode = 1;
inline constexpr std::uint8_t kLastNumberCode = 251;
inline constexpr std::uint8_t kRawCode = 253;  // No code fits.
inline constexpr std::uint8_t kBlanksCode = 254;
inline constexpr std::uint8_t kMissingCode = 255;

inline std::uint8_t codeOf(const OBS& cell) {
  const double number = std::bit_cast<double>(cell);
  if (number >= kFirstNumberCode - kCodeBias && number <= kLastNumberCode - kCodeBias) {
    const int integer = static_cast<int>(number);
    if (bitsOf(numberCell(integer)) == bitsOf(cell)) return integer + kCodeBias;
  }
  if (bitsOf(cell) == kBlankBits) return kBlanksCode;
  return number == kSystemMissing ? kMissingCode : kRawCode;
}

inline OBS cellOfCode(std::uint8_t code, double bias = kCodeBias) {
  if (code < kBlanksCode) return numberCell(code - bias);
  return code == kBlanksCode ? blankCell() : missingCell();
}

}  // namespace casebook
