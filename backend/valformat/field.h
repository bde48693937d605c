// What all writers and readers share: the field that they work on, and the forms of their calls.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

#include "hostlayer/values.h"
#include "platform/digits.h"
#include "valformat/routines.h"

namespace valformat {

// The characters that a writer has to fill.
struct Field {
  char* text;
  int width;

  char* end() const { return text + width; }
  Field part(int skipped, int length) const { return {text + skipped, length}; }
  void fill(char character) const { std::memset(text, character, width); }

  // These three fill the whole field. A text that is too long gives "*".
  void overflow() const { fill('*'); }
  void alignLeft(std::string_view content) const;
  void alignRight(std::string_view content) const;
  // Blanks, and the system-missing character before the last `columnsBehind`, or in the first.
  void showMissing(int columnsBehind = 0) const;
};

// What is asked of a writer or reader. The decimals are not negative, but may exceed the width.
struct Format {
  int type;
  int decimals;
};

// A reader's result. A failed one is missing, unless the reader says otherwise.
struct Reading {
  Reading(double value = kSystemMissing, IocvError error = IOCV_OK) : value(value), error(error) {}
  Reading(IocvError error) : Reading(kSystemMissing, error) {}

  // Returns the error. The cell need not be aligned.
  int store(void* cell) const {
    std::memcpy(cell, &value, sizeof value);
    return error;
  }

  double value;
  IocvError error;
};

// A field has at least one character; a text may be empty.
using NumberWriter = IocvError(double value, Format format, Field field);
using NumberReader = Reading(std::string_view text, Format format);

// The system-missing value, or no number at all.
inline bool isMissing(double value) { return value == kSystemMissing || !std::isfinite(value); }

using platform::isDigit;
constexpr bool isAllDigits(std::string_view text) { return std::ranges::all_of(text, isDigit); }

inline std::string_view withoutBlanks(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

// The bytes of the first character of a text that isn't empty; 0 for a zero or an invalid byte.
int characterLength(std::string_view text);

}  // namespace valformat
