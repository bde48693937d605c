// Display formats as the 32-bit words that variables and data files hold; see DORV_VariableImpl.
#pragma once

#include <cstdint>

#include "hostlayer/values.h"

namespace casebook {

std::uint32_t packFormat(int type, int width, int decimals);
// A format of numbers comes back at most 40 wide, and all but A by their width's low byte.
DORV_Format unpackFormat(std::uint32_t word);

// F8.2 for a number, A and its width for a string, and 0 for a negative type.
std::uint32_t defaultFormat(int variableType);
// What becomes of a format when its variable gets another type.
std::uint32_t formatForNewType(std::uint32_t word, int variableType);

}  // namespace casebook
