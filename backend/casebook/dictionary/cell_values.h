// Cells as bits and as texts, and the small tests on texts that several classes share.
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

#include "casebook/cells.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace casebook {

inline constexpr std::uint64_t kBlankBits = 0x2020202020202020;

inline std::uint64_t bitsOf(const OBS& cell) { return std::bit_cast<std::uint64_t>(cell); }
inline OBS cellWithBits(std::uint64_t bits) { return std::bit_cast<OBS>(bits); }
inline OBS numberCell(double number) { return std::bit_cast<OBS>(number); }
inline OBS blankCell() { return cellWithBits(kBlankBits); }
inline OBS missingCell() { return numberCell(kSystemMissing); }

inline char* bytesOf(OBS* cells) { return reinterpret_cast<char*>(cells); }
inline const char* bytesOf(const OBS* cells) { return reinterpret_cast<const char*>(cells); }

// The first 8 bytes of `text`, padded with blanks.
OBS textCell(std::string_view text);

// Fills `size` bytes with the text up to a NUL, cut at a whole character and padded with blanks.
void storeText(OBS* target, std::size_t size, std::string_view text);

using platform::withoutTrailingBlanks;
inline std::string_view upToNul(std::string_view text) { return text.substr(0, text.find('\0')); }

using platform::isDigit;
inline bool isLetter(char byte) {
  return (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z');
}

}  // namespace casebook
