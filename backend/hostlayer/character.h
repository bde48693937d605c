// One character of a text, and the small things that all text functions of this library share.
#pragma once

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>
#include <string_view>

namespace hostlayer {

struct Character {
  char32_t value;  // of a broken character, its first unit
  int length;      // of a broken character, the units that belong together; at least 1
  bool isWellFormed;
};

// The room of a text that is only ended by its terminator.
inline constexpr int kUnbounded = INT_MAX;
inline constexpr char32_t kAsciiEnd = 0x80;
inline constexpr char kSubstitute = '?';

constexpr char32_t valueOf(char unit) { return static_cast<unsigned char>(unit); }
constexpr char32_t valueOf(char16_t unit) { return unit; }

// A caller's length as room: a negative one means up to the terminator.
constexpr int roomOf(int length) { return length < 0 ? kUnbounded : length; }

// The units before the terminator, at most `room`. Null counts as empty.
template <typename Unit>
int lengthWithin(const Unit* text, int room = kUnbounded) {
  if (!text) return 0;
  if constexpr (sizeof(Unit) == 1) return static_cast<int>(strnlen(text, room));
  int length = 0;
  while (length < room && text[length]) ++length;
  return length;
}

// A caller's text: counted, NULs included, or terminated when the length is negative. Never null.
template <typename Unit>
std::basic_string_view<Unit> textOf(const Unit* text, int length) {
  static constexpr Unit kEmpty[1] = {};
  if (!text) return {kEmpty, 0};
  return {text, static_cast<size_t>(length < 0 ? lengthWithin(text) : length)};
}

template <typename Text>
int sizeOf(const Text& text) {
  return static_cast<int>(text.size());
}

// The two may overlap, and be null if there is nothing to copy. Returns the end of the copy.
template <typename Unit>
Unit* copyUnits(Unit* target, const Unit* source, int length) {
  if (length > 0) std::memmove(target, source, length * sizeof(Unit));
  return target + length;
}

inline void setStatus(int* status, int value) {
  if (status) *status = value;
}

}  // namespace hostlayer
