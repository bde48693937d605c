// The readers of numbers in decimal digits. A blank text is missing without an error. Where a text
// has neither a point nor an exponent, the format's decimals are implied: "12345" as F8.2 is
// 123.45.
#pragma once

#include "backend/valformat/field.h"

namespace valformat {

NumberReader readNumber;      // F, COMMA, DOLLAR, DOT, PCT, E
NumberReader readZeroFilled;  // N
NumberReader readZoned;       // Z

}  // namespace valformat
