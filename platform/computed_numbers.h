// Cutting numbers that were computed from doubles: (1000.07 - 1000) * 100 is 6.9999999999954525,
// and is meant to be 7.
#pragma once

#include <algorithm>
#include <cmath>

namespace platform {

// The places to which such a number is rounded before all but `scale` are cut off. A whole number
// may be a class or a day, so 0.99997 must not become 1.
constexpr int placesBeforeCut(int scale) { return scale > 0 ? scale + 4 : 8; }

// The next whole number if only the error of a computation is between them.
inline double wholeIfNearly(double x) {
  constexpr double kError = 0.5e-8, kErrorOfDigits = 1e-14, kMostError = 0.1;
  const double whole = std::nearbyint(x);
  const double error = std::clamp(std::abs(x) * kErrorOfDigits, kError, kMostError);
  return std::abs(x - whole) < error ? whole : x;
}

}  // namespace platform
