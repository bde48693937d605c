// Cutting computed numbers to whole ones.
#pragma once

#include <cmath>

namespace platform {

// The next whole number if only the error of a computation is between them, as in
// (1000.07 - 1000) * 100.
inline double wholeIfNearly(double x) {
  constexpr double kMostError = 0.5e-4;
  const double whole = std::nearbyint(x);
  return std::abs(x - whole) < kMostError ? whole : x;
}

}  // namespace platform
