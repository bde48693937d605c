// Reads a packed decimal: two digits a byte, the most significant first, and the sign in place of
// the last. 12 5D is -125.
#pragma once

#include <cstddef>
#include <string_view>

namespace platform {

class PackedDecimal {
 public:
  static constexpr int kPlus = 0xC, kMinus = 0xD, kOtherMinus = 0xB;

  // Each of our contracts has its own idea of the sign.
  enum class SignRule {
    kStrict,      // C or D; any other is malformed
    kOnlyMinus,   // D is minus, and all else plus
    kBothMinuses  // so is B
  };

  // `bytes` is not empty, and outlives this.
  constexpr PackedDecimal(std::string_view bytes, SignRule rule) : bytes_(bytes), rule_(rule) {}

  constexpr size_t places() const { return 2 * bytes_.size() - 1; }
  // Above 9 in a malformed number.
  constexpr int digit(size_t place) const { return bytes_[place / 2] >> (place % 2 ? 0 : 4) & 15; }
  // The first place that isn't 0; `places()` if all are.
  constexpr size_t firstSignificantPlace() const {
    size_t place = 0;
    while (place + 2 < places() && bytes_[place / 2] == 0) place += 2;
    while (place < places() && digit(place) == 0) ++place;
    return place;
  }

  constexpr bool hasValidSign() const {
    return rule_ != SignRule::kStrict || sign() == kPlus || sign() == kMinus;
  }
  constexpr bool isNegative() const {
    return sign() == kMinus || (rule_ == SignRule::kBothMinuses && sign() == kOtherMinus);
  }

 private:
  constexpr int sign() const { return bytes_.back() & 15; }

  std::string_view bytes_;
  SignRule rule_;
};

}  // namespace platform
