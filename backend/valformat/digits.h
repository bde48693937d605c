// Between doubles and decimal digits: the rounding of all writers, and the value of what readers
// have gathered.
//
// A number is rounded half away from zero, and also when it lies just below the half: 2.675 is
// stored as 2.67499999999999982, and with two decimals becomes 2.68. "Just below" is 4096 units in
// the last place, but never more than 1/1024 of the last digit that is kept.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "backend/valformat/field.h"

namespace valformat {

// A whole number of at most 19 significant digits, and any number of zeros behind them.
class Digits {
 public:
  explicit Digits(uint64_t significand = 0, int zeros = 0)
      : significand_(significand), zeros_(significand ? zeros : 0) {}

  // `magnitude` * 10^scale, to 16 significant digits. A magnitude is finite and not negative.
  static Digits rounded(double magnitude, int scale = 0);
  // The same with as many digits as it takes to get the double back.
  static Digits roundedInFull(double magnitude, int scale);
  // The same cut off, from the shortest decimal that stands for the double: 0.29 gives 29, not 28.
  static Digits cut(double magnitude, int scale);

  bool isZero() const { return significand_ == 0; }
  int count() const;  // 0 for zero
  long double value() const;

  // Takes off the last digit and returns it; 0 when none is left.
  int takeLast() {
    if (zeros_ > 0) {
      --zeros_;
      return 0;
    }
    const int digit = int(significand_ % 10);
    significand_ /= 10;
    return digit;
  }

 private:
  uint64_t significand_;
  int zeros_;
};

// floor(log10(magnitude)), for one above 0.
int decimalExponent(double magnitude);
// The nearest whole number, for a magnitude of any size.
double roundedWhole(double magnitude);
// The whole number below, or the one just above as seen from a text with these decimals.
double truncatedWhole(double magnitude, int decimals = 0);

// Writes a text from its end towards its start. The caller has made sure that it fits.
class Backwards {
 public:
  explicit Backwards(char* end) : start_(end) {}

  char* start() const { return start_; }
  void put(char character) { *--start_ = character; }
  void put(std::string_view text) { start_ = std::ranges::copy_backward(text, start_).out; }
  // Takes the last `count` digits off, zeros included.
  void putLast(Digits& digits, int count) {
    while (count-- > 0) put(char('0' + digits.takeLast()));
  }
  // All digits, and zeros before them up to `atLeast`.
  void putAll(Digits digits, int atLeast = 1) {
    while (atLeast-- > 0 || !digits.isZero()) putLast(digits, 1);
  }
  // The last `decimals` digits with the point before them; nothing without decimals.
  void putFraction(Digits& digits, int decimals, char point) {
    putLast(digits, decimals);
    if (decimals > 0) put(point);
  }

 private:
  char* start_;
};

// Gathers the digits of a text, however many.
class DigitCollector {
 public:
  void add(int digit) {
    if (count_ == 0 && digit == 0) return;
    if (count_ < kKept) {
      text_[count_] = char('0' + digit);
      whole_ = whole_ * 10 + digit;
    } else {
      hasLostDigit_ |= digit != 0;
    }
    ++count_;
  }
  void add(std::string_view digits) {
    for (const char digit : digits) add(digit - '0');
  }

  // The double nearest to the digits * 10^exponent. Outside the normal doubles, zero apart, it is
  // IOCV_EXPONENT_OUT_OF_RANGE.
  Reading read(long exponent, bool isNegative = false);

 private:
  static constexpr int kKept = 780;  // beyond 768 digits it only matters whether any is not 0
  static constexpr int kExponentRoom = 24;

  char text_[kKept + kExponentRoom];
  uint64_t whole_ = 0;  // of use while there are few
  long count_ = 0;
  bool hasLostDigit_ = false;
};

// The value of a run of digits, of which the last `decimals` follow the point. Infinite when it is
// too large, and 0 when too small.
double valueOfDigits(std::string_view digits, long decimals = 0);

}  // namespace valformat
