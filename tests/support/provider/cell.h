// The test provider's values, and how it gives up. It compares values by itself, so that a mode in
// which it applies conditions or sorts is a second opinion on the engine.
#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "sqlengine_provider.h"

namespace provider {

// Ends an entry point with `status`. With a text, that is recorded as an error first.
struct Refusal {
  std::string sqlState, text;
  int status = DAM_FAILURE;
};
[[noreturn]] void refuse(const char* sqlState, std::string text);

// For the results of callbacks, which have recorded their own errors.
inline void check(int status) {
  if (status != DAM_SUCCESS) throw Refusal{};
}
template <class Handle>
Handle* check(Handle* handle) {
  if (!handle) throw Refusal{};
  return handle;
}

// A value in the form in which the engine passes its type; texts have no terminator.
struct Cell {
  int type = XO_TYPE_NONE;
  bool null = true;
  std::string bytes;

  // From the engine's triple.
  static Cell of(int type, const void* data, int length);
  static Cell ofText(std::string_view text) { return {SQL_VARCHAR, false, std::string(text)}; }
  template <class Number>
  static Cell ofNumber(int type, Number number) {
    return of(type, &number, sizeof number);
  }

  template <class T>
  T as() const {
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  int64_t integer() const;
  int length() const;  // as the engine counts it
};
using Row = std::vector<Cell>;

bool isInteger(int type);
bool isWide(int type);
bool isLong(int type);
// Whether `compare` knows how the engine orders values of these two types.
bool areComparable(int a, int b);
// NULL comes first.
int compare(const Cell& a, const Cell& b);
// Whether a comparison with these SQL_OP_ bits is true. With NULL it never is.
bool satisfies(const Cell& a, int op, const Cell& b);

std::string narrow(const char* text);
std::string narrow(const char16_t* text);
std::u16string widen(std::string_view text);
bool sameName(std::string_view a, std::string_view b);

}  // namespace provider
