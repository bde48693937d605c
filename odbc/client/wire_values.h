// How the values of each SQL type travel, and the two forms that the wire and the framework hold
// differently: exact decimals and texts.
//
// A decimal on the wire is a byte with the number of digits, a signed byte with the scale, and the
// digits, two a byte and aligned to the right, with the sign in the last half.
#pragma once

#include <optional>

#include "odbc/client/server_diagnostics.h"
#include "odbc/framework/statement/descriptor.h"

namespace odbc::client {

struct Transfer {
  ValueType type{};
  int32_t length = 0;  // as the service is told: characters, bytes or digits
  BaseValueKind kind{};

  bool operator==(const Transfer&) const = default;
};

// For a column or parameter. Nothing for a type that cannot travel; nothing is posted.
std::optional<Transfer> transferOf(const BaseIXDRecord& record);
// The service knows wide text by the narrow types.
SQLSMALLINT foldWideType(SQLSMALLINT sqlType);

// False, with 22003, for a number of more digits than a record holds.
[[nodiscard]] bool wireToDigits(std::string_view wire, BaseDigitRecord& number);
// Nothing unless it is a whole number of at most 18 digits.
std::optional<int64_t> wireToInteger(std::string_view wire);
// Answers the bytes written, at most kLongestDecimal. The scale must fit a byte.
inline constexpr size_t kLongestDecimal = BaseDigitRecord::kCapacity / 2 + 3;
// `places` behind the point are written if there are fewer digits.
size_t digitsToWire(const BaseDigitRecord& number, char* wire, int places = 0);

// Also reads a surrogate pair that was written as two sequences of three bytes.
std::u16string utf8ToUtf16(std::string_view text);
// Between the numbers and the names of code pages. What is unknown is ISO 8859-1 and UTF-8.
const char* getCodePageName(CodePage page);
CodePage codePageNamed(const std::string& name);

}  // namespace odbc::client
