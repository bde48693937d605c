// The writers of numbers in decimal digits.
#pragma once

#include "backend/valformat/field.h"

namespace valformat {

NumberWriter writePlain;    // F, and type 40
NumberWriter writeGrouped;  // COMMA, DOLLAR, DOT, CCA to CCE
NumberWriter writePercent;
NumberWriter writeScientific;  // E
NumberWriter writeZeroFilled;  // N
NumberWriter writeZoned;       // Z

// As F, but with this decimal character.
void writePlainWith(char point, double value, int decimals, Field field);

// The last character of a zoned number: three runs of the digits 0 to 9, the third negative.
inline constexpr std::string_view kZonedEnds = "0123456789{ABCDEFGHI}JKLMNOPQR";
inline constexpr size_t kFirstNegativeZonedEnd = 20;

}  // namespace valformat
