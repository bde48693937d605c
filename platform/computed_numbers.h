// Cutting a computed number to a whole one: (1000.07 - 1000) * 100 is 6.9999999999954525 as a
// double, and is meant to be 7. What lacks less than half a millionth counts as the next number.
// More would be wrong for classes and days: one second before midnight is 0.99999 of a day.
#pragma once

#include <algorithm>
#include <cmath>

namespace platform {

// Decimals are rounded to so many places first.
inline constexpr int kPlacesBeforeCut = 6;

inline double wholeIfNearly(double x) {
  constexpr double kError = 0.5e-6, kErrorOfDigits = 5e-16, kMostError = 0.1;
  const double whole = std::nearbyint(x);
  const double error = std::clamp(std::abs(x) * kErrorOfDigits, kError, kMostError);
  return std::abs(x - whole) < error ? whole : x;
}

}  // namespace platform
