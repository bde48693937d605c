// The number that a text begins with: where it ends, and what follows. All who take a text for a
// number ask here, and differ only in what may follow.
//
//   CAST to INTEGER or DOUBLE, and the order of texts   what ends it, as a unit: `endsThere`
//   all else                                            nothing: `isWhole`
//
// A field of a stored file is read more leniently, by `convertText`.
#pragma once

#include <string_view>

namespace engine {

// Of " +12.5e3 kg\r" the number is "12.5e3", and " kg" follows.
struct NumberText {
  // Digits with at most one point, which may be the locale's, and with an exponent. A minus may
  // stand in front. Empty if the text begins with no number.
  std::string_view number;
  std::string_view rest;

  bool isWhole() const { return !number.empty() && rest.empty(); }
  // False for "19,99", "1 000", "1_000", "123 -" and "0x1F", which go on where nobody can read
  // them.
  bool endsThere() const;
};

NumberText readNumber(std::string_view text);

}  // namespace engine
