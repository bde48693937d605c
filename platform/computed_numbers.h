// Cutting numbers that were computed from doubles: (1000.07 - 1000) * 100 is 6.9999999999954525,
// and is meant to be 7. What lacks less than a millionth of the next number that stays counts as
// that. More would be wrong for whole numbers, which are often classes or days: one second before
// midnight is 0.99999 of a day.
#pragma once

#include <algorithm>
#include <cmath>

namespace platform {

// Decimals are rounded up to so many places, if the next digit isn't 0, before all but `scale` are
// cut off.
constexpr int placesBeforeCut(int scale) { return scale > 0 ? scale + 4 : 6; }

inline double wholeIfNearly(double x) {
  constexpr double kError = 0.9e-6, kErrorOfDigits = 5e-16, kMostError = 0.1;
  const double whole = std::nearbyint(x);
  const double error = std::clamp(std::abs(x) * kErrorOfDigits, kError, kMostError);
  return std::abs(x - whole) < error ? whole : x;
}

}  // namespace platform
