// The tables behind the types: which two combine into what, and what they are called.
#include "engine/types/xo_types.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "engine/base/trace.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr XoType kLowestType = SQL_WLONGVARCHAR, kHighestType = SQL_VARCHAR;

// A row is found by its left type, and byRight is indexed by the right type's code minus
// kLowestType, so SQL_WLONGVARCHAR is at 0. Results must fit into an int8_t.
struct ResultTypes {
  XoType left;
  int8_t byRight[kHighestType - kLowestType + 1];  // 0: the two don't combine
};
constexpr ResultTypes kResultTypes[] = {
#include "engine/types/result_types.inc"
};

struct NamedType {
  std::string_view symbol;
  XoType type;
  const char* name;
};
// NAMED(INTEGER) gives "SQL_INTEGER", its code and "INTEGER". Since # and ## take the argument
// unexpanded, a macro that happens to be called like a type does not disturb the names.
#define NAMED(name) \
  { "SQL_" #name, SQL_##name, #name }
constexpr NamedType kNamedTypes[] = {
    NAMED(CHAR),
    NAMED(NUMERIC),
    NAMED(DECIMAL),
    NAMED(INTEGER),
    NAMED(SMALLINT),
    NAMED(FLOAT),
    NAMED(REAL),
    NAMED(DOUBLE),
    NAMED(DATE),
    NAMED(TIME),
    NAMED(TIMESTAMP),
    NAMED(VARCHAR),
    NAMED(BINARY),
    NAMED(VARBINARY),
    NAMED(LONGVARBINARY),
    NAMED(LONGVARCHAR),
    NAMED(BIGINT),
    NAMED(TINYINT),
    NAMED(BIT),
    NAMED(WCHAR),
    NAMED(WVARCHAR),
    NAMED(WLONGVARCHAR),
    {"SQL_SMALL", SQL_SMALLINT, "SMALLINT"},
};
#undef NAMED

constexpr struct {
  std::string_view name;
  ResultSpec spec;
} kForeignTypes[] = {
#include "engine/types/foreign_types.inc"
};

}  // namespace

bool isValidLength(XoType type, int length) {
  if (const int size = fixedSize(type)) return length == size;
  if (isText(type)) return length >= 0 || length == XO_NTS;
  if (isDecimal(type)) return length == XO_NTS || (length >= 1 && length <= kMaxDecimalText);
  // Bytes may contain zeros, so they need a real length and XO_NTS is refused. For the bare array
  // code any length will do.
  return isBinary(type) ? length >= 0 : type == XO_TYPE_ARRAY;
}

int defaultLengthOf(XoType type, int length) {
  if (const int size = fixedSize(type)) return size;
  // The length passed in is dropped here: the receiver has to rely on the terminator, which is why
  // texts in values must have one.
  if (isText(type) || isDecimal(type)) return XO_NTS;
  return type == XO_TYPE_ARRAY ? 0 : length;
}

XoType commonType(XoType a, XoType b) {
  // An open type takes on the other one; if both are open, the result is XO_TYPE_ANY. Arrays match
  // only an array of the very same type.
  if (a == XO_TYPE_ANY) a = b;
  if (b == XO_TYPE_ANY) b = a;
  if (a == b && (a == XO_TYPE_ANY || isArray(a))) return a;
  // Keeps the index into byRight within bounds. `a` needs no such check, as it is only compared.
  if (b < kLowestType || b > kHighestType) return XO_TYPE_NONE;
  // Only the pair (a, b) is looked up, not (b, a), so a pair that should combine in both orders
  // needs an entry for each. Equal scalar types go through the table too.
  for (const ResultTypes& row : kResultTypes)
    if (row.left == a && row.byRight[b - kLowestType]) return row.byRight[b - kLowestType];
  return XO_TYPE_NONE;
}

const char* getSqlTypeName(XoType type) {
  for (const NamedType& row : kNamedTypes)
    if (row.type == type) return row.name;
  return nullptr;
}

XoType getSqlTypeCode(std::string_view symbolicName) {
  for (const NamedType& row : kNamedTypes)
    if (platform::equalsIgnoreCase(row.symbol, symbolicName)) return row.type;
  return XO_TYPE_NONE;
}

std::optional<ResultSpec> mapResultSpecification(std::string_view text) {
  TRACE(TM_INFORMATION, "dam_map_ipsql_result_spec(%s) called.", text);
  const size_t open = text.find('(');
  for (auto [name, spec] : kForeignTypes) {
    if (!platform::equalsIgnoreCase(name, text.substr(0, open))) continue;
    // Without a parenthesis, or for a type whose default length is -1, the listed spec is the
    // answer and any size in the text is ignored.
    if (open == text.npos || spec.length == -1) return spec;
    // from_chars skips no blanks, hence the trim, and stops at the first character that is no
    // digit: "50)" gives 50. Without digits, as in "max)", or on overflow, size stays 0.
    const std::string_view digits = platform::trim(text.substr(open + 1));
    int size = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), size);
    if (size < 0) return spec;
    // A wide type is known by its default length being twice its precision.
    const bool twoBytesEach = spec.length == 2 * spec.precision;
    // "NVARCHAR(50)", if listed with two bytes each, gets length 100 and precision 50. The cap
    // keeps the doubling within an int; the precision is not capped.
    return ResultSpec{spec.type, twoBytesEach ? 2 * std::min(size, INT32_MAX / 2) : size, size, 0};
  }
  return std::nullopt;
}

}  // namespace engine

int xo_make_array_type(int elementType) {
  // The flag is set on the magnitude and the sign put back afterwards, because a negative code in
  // two's complement already has its high bits set.
  const int magnitude = std::abs(elementType) | XO_TYPE_ARRAY;
  return elementType > 0 ? magnitude : -magnitude;
}

int xo_get_element_type(int arrayType) {
  // The mask keeps the bits below the flag, so XO_TYPE_ARRAY must be a single bit above the
  // magnitude of every element type. The bare array code gives 0.
  const int magnitude = std::abs(arrayType) & (XO_TYPE_ARRAY - 1);
  return arrayType > 0 ? magnitude : -magnitude;
}
