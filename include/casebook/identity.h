// The numbers by which variables and value-label tables are known within one process.
#pragma once

#include <compare>
#include <cstdint>

#pragma GCC visibility push(default)

// A serial number in bits 4 to 31 and the tag of its originator in bits 0 to 3. With all bits set,
// as at first, it names nothing. `Subject` only keeps the kinds apart.
template <typename Subject>
class TaggedSerial {
 public:
  constexpr TaggedSerial() = default;
  constexpr explicit TaggedSerial(std::uint32_t word) : word_(word) {}
  constexpr TaggedSerial(std::uint32_t serial, std::uint32_t originator)
      : word_(serial << kTagBits | (originator & kTagMask)) {}

  [[nodiscard]] constexpr std::uint32_t Word() const { return word_; }
  [[nodiscard]] constexpr std::uint32_t Serial() const { return word_ >> kTagBits; }
  [[nodiscard]] constexpr std::uint32_t Originator() const { return word_ & kTagMask; }
  [[nodiscard]] constexpr bool IsEmpty() const { return word_ == kEmpty; }

  constexpr auto operator<=>(const TaggedSerial&) const = default;

 private:
  static constexpr int kTagBits = 4;
  static constexpr std::uint32_t kTagMask = (1U << kTagBits) - 1;
  static constexpr std::uint32_t kEmpty = UINT32_MAX;

  std::uint32_t word_ = kEmpty;
};

// A variable's identity. Copies keep it, so it survives renaming, moving and changing.
using LocallyUniqueID = TaggedSerial<class DORV_Variable>;

// The number of a value-label table in DORV_VLMapRegistry.
using DORV_VLMapID = TaggedSerial<class DORV_VLMapImpl>;

#pragma GCC visibility pop
