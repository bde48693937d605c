// Where a word of SQL ends. The engine's lexer and the service's read-only check must agree on it:
// if they didn't, `SELECT~(5)` would be a query to one and a procedure call to the other.
#pragma once

#include <string_view>

namespace platform {

// The characters that continue a word beside letters and digits.
constexpr bool isSqlWordSign(char32_t character) {
  return std::u32string_view(U"_@#^$&~%").find(character) != std::u32string_view::npos;
}

}  // namespace platform
