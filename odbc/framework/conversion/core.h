// The one routine that turns a value of any kind into a value of another, and what its helpers
// share. Results and parameters both map their types to kinds and call it. Text is read in any
// encoding, but always written as ASCII: the caller brings it into the encoding that it needs.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "odbc/base/errors.h"
#include "odbc/framework/conversion/value_kinds.h"
#include "odbc/framework/string_arguments.h"

namespace odbc {

// What the conversion is for, which decides how lost digits are reported.
enum class Purpose {
  kResultText,  // not at all: the caller compares the lengths
  kResult,      // as the warning 01S07
  kParameter,   // likewise for ODBC 2; as an error for ODBC 3
};

struct ConversionRules {
  Purpose purpose;
  bool odbc2;
  KvIcuCache* converters = nullptr;
  bool refusesLoss = false;

  bool sendsOdbc3() const { return purpose == Purpose::kParameter && (!odbc2 || refusesLoss); }
  // Reports lost digits, as `errorState` where that is an error. False in that case.
  bool reportLoss(SqlState errorState) const;
  // Posts that a text has no room.
  std::nullopt_t reportNoRoom() const;
};

struct SourceValue {
  BaseValueKind kind;
  std::string_view bytes;
  CodePage encoding = kCodePageUtf8;  // of text
  int scale = 0;                      // of a packed decimal

  template <class T>
  static SourceValue of(BaseValueKind kind, const T& value) {
    return {kind, {reinterpret_cast<const char*>(&value), sizeof value}};
  }
  template <class T>
  T as() const {
    return loadValue<T>(bytes.data());
  }
};

struct TargetValue {
  // For a digit record: the value's digits as they are.
  static constexpr int kAnyPrecision = -1;

  BaseValueKind kind;
  std::span<char> bytes;
  int precision = kAnyPrecision;  // of a packed decimal or digit record, or the digits of a text
  int scale = 0;                  // of those, or the fraction digits of a text

  template <class T>
  static TargetValue of(BaseValueKind kind, T& value) {
    return {kind, {reinterpret_cast<char*>(&value), sizeof value}};
  }
};

struct Written {
  size_t length;
  size_t fullLength = length;  // more when a text was cut
};

// Answers nothing after posting an error. Dates and times count as day numbers and seconds where
// they meet numbers.
std::optional<Written> baseConvertValue(const SourceValue& source, const TargetValue& target,
                                        const ConversionRules& rules);

// For the routines behind it.

inline std::nullopt_t refuse(SqlState state, MessageId id = message::kDefault) {
  basePostError(state, id);
  return std::nullopt;
}

template <class T>
std::optional<Written> writeFixed(const TargetValue& target, const T& value) {
  if (target.bytes.size() < sizeof value)
    return refuse(SqlState::k22003, message::kNumericOverflow);
  storeValue(target.bytes.data(), value);
  return Written{sizeof value};
}

// Writes as much as fits of a text whose first `essential` characters have to. Only dropping a
// digit other than zero is a loss.
std::optional<Written> writeCutText(std::string_view text, size_t essential,
                                    const TargetValue& target, const ConversionRules& rules);

// A short text in any encoding, such as a number or a date, as narrow text without the white space
// around it. What isn't ASCII comes out as something that no reader accepts.
class AsciiText {
 public:
  [[nodiscard]] bool read(const SourceValue& source, const ConversionRules& rules);
  std::string_view view() const { return view_; }

 private:
  static constexpr size_t kCapacity = 1024;

  std::string_view view_;
  char buffer_[kCapacity];
  std::string longText_;
};

inline constexpr size_t kMaxRealText = 13, kMaxDoubleText = 22;
inline constexpr size_t kGuidTextLength = 38;  // {XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}

}  // namespace odbc
