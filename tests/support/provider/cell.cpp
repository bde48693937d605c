/*
 * Copies the engine's values into cells and orders them without the engine's help. The family of a
 * value's SQL type picks the way to compare: numbers, decimals kept as text, narrow and wide text,
 * bytes and moments are ordered differently. `compare` expects a pair that `areComparable`
 * accepts, and `satisfies` turns its result into the truth of a condition. The rest converts text
 * between UTF-8 and UTF-16 and matches names.
 */
#include "tests/support/provider/cell.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace provider {
namespace {

// The order matters: `areComparable` lets different types of one family mix only if the family
// stands before kMoment.
enum class Family { kInteger, kFloating, kDecimal, kNarrow, kWide, kBytes, kMoment, kOther };

Family familyOf(int type) {
  switch (type) {
    case SQL_BIT:
    case SQL_TINYINT:
    case SQL_SMALLINT:
    case SQL_INTEGER:
    case SQL_BIGINT: return Family::kInteger;
    case SQL_REAL:
    case SQL_FLOAT:
    case SQL_DOUBLE: return Family::kFloating;
    case SQL_NUMERIC:
    case SQL_DECIMAL: return Family::kDecimal;
    case SQL_CHAR:
    case SQL_VARCHAR:
    case SQL_LONGVARCHAR: return Family::kNarrow;
    case SQL_WCHAR:
    case SQL_WVARCHAR:
    case SQL_WLONGVARCHAR: return Family::kWide;
    case SQL_BINARY:
    case SQL_VARBINARY:
    case SQL_LONGVARBINARY: return Family::kBytes;
    case SQL_DATE:
    case SQL_TIME:
    case SQL_TIMESTAMP: return Family::kMoment;
    default: return Family::kOther;
  }
}

template <class T>
int orderOf(const T& a, const T& b) {
  return a < b ? -1 : b < a;
}

double realOf(const Cell& cell) {
  if (isInteger(cell.type)) return static_cast<double>(cell.integer());
  return cell.type == SQL_REAL ? cell.as<float>() : cell.as<double>();
}

// Works on the digits, so no precision is lost. Signs, leading zeros and the fraction's trailing
// zeros are dropped, and the count of integer digits decides before the digits do: 12.50 becomes
// (2, "12", "5") and 9.7 becomes (1, "9", "7"), so 12.50 is greater. Between two negative numbers
// the sign reverses the result. -0.00 gets sign 0 and equals 0.
int compareDecimals(std::string_view a, std::string_view b) {
  const auto parts = [](std::string_view text) {
    const bool negative = text.starts_with('-');
    text.remove_prefix(std::min(text.find_first_not_of("+-0"), text.size()));
    const size_t point = std::min(text.find('.'), text.size());
    std::string_view fraction = text.substr(std::min(point + 1, text.size()));
    fraction = fraction.substr(0, fraction.find_last_not_of('0') + 1);
    const int sign = point == 0 && fraction.empty() ? 0 : negative ? -1 : 1;
    return std::pair(sign, std::tuple(point, text.substr(0, point), fraction));
  };
  const auto [signA, digitsA] = parts(a);
  const auto [signB, digitsB] = parts(b);
  return signA != signB ? orderOf(signA, signB) : signA * orderOf(digitsA, digitsB);
}

// Fields that the type doesn't use count as zero, whatever the structure holds there.
auto momentOf(const Cell& cell) {
  const auto t = cell.as<SqlDateTime>();
  if (cell.type == SQL_DATE) return std::tuple(t.year, t.month, t.day, 0, 0, 0, 0);
  if (cell.type == SQL_TIME) return std::tuple(0, 0, 0, t.hour, t.minute, t.second, 0);
  return std::tuple(t.year, t.month, t.day, t.hour, t.minute, t.second, t.fraction);
}

std::u16string_view unitsOf(const Cell& cell) {
  return {reinterpret_cast<const char16_t*>(cell.bytes.data()), static_cast<size_t>(cell.length())};
}

}  // namespace

void refuse(const char* sqlState, std::string text) { throw Refusal{sqlState, std::move(text)}; }

bool isInteger(int type) { return familyOf(type) == Family::kInteger; }
bool isWide(int type) { return familyOf(type) == Family::kWide; }
bool isLong(int type) {
  return type == SQL_LONGVARCHAR || type == SQL_WLONGVARCHAR || type == SQL_LONGVARBINARY;
}

Cell Cell::of(int type, const void* data, int length) {
  if (!data || length == XO_NULL_DATA) return {type};
  const char* bytes = static_cast<const char*>(data);
  if (length == XO_NTS)
    length = isWide(type) ? lfwcslen(static_cast<const DAM_WCHAR*>(data)) : std::strlen(bytes);
  // A wide length counts units, not bytes: 3 units of two bytes copy 6 bytes.
  return {type, false, std::string(bytes, length * (isWide(type) ? sizeof(DAM_WCHAR) : 1))};
}

// BIT and TINYINT take the default branch, as one unsigned byte. The type must be an integer one.
int64_t Cell::integer() const {
  switch (type) {
    case SQL_BIGINT: return as<int64_t>();
    case SQL_INTEGER: return as<int32_t>();
    case SQL_SMALLINT: return as<int16_t>();
    default: return as<uint8_t>();
  }
}

int Cell::length() const {
  return null ? XO_NULL_DATA : bytes.size() / (isWide(type) ? sizeof(DAM_WCHAR) : 1);
}

bool areComparable(int a, int b) {
  if (a == b) return familyOf(a) != Family::kOther;
  // A BIGINT such as 2^53 + 1 has no exact double, so it is comparable with integers only.
  const auto exactInDouble = [](int type) {
    return type == SQL_DOUBLE || type == SQL_FLOAT || (isInteger(type) && type != SQL_BIGINT);
  };
  if (exactInDouble(a) && exactInDouble(b)) return true;
  const Family family = familyOf(a);
  return family == familyOf(b) && family != Family::kFloating && family < Family::kMoment;
}

int compare(const Cell& a, const Cell& b) {
  // If only `a` is NULL this is 0 - 1, which puts it first; two NULLs are equal.
  if (a.null || b.null) return b.null - a.null;
  switch (familyOf(a.type)) {
    case Family::kInteger:
      if (isInteger(b.type)) return orderOf(a.integer(), b.integer());
      [[fallthrough]];
    case Family::kFloating: {
      const double x = realOf(a), y = realOf(b);
      // NaN is neither smaller nor greater, so it gets here: it comes after every number and
      // equals another NaN.
      return x < y ? -1 : x > y ? 1 : std::isnan(x) - std::isnan(y);
    }
    case Family::kDecimal: return compareDecimals(a.bytes, b.bytes);
    case Family::kWide: return orderOf(unitsOf(a), unitsOf(b));
    case Family::kMoment: return orderOf(momentOf(a), momentOf(b));
    case Family::kBytes:
      // A shorter value comes first, whatever its bytes; only equal sizes are compared byte by
      // byte.
      if (a.bytes.size() != b.bytes.size()) return orderOf(a.bytes.size(), b.bytes.size());
      [[fallthrough]];
    default: return orderOf(a.bytes, b.bytes);
  }
}

bool satisfies(const Cell& a, int op, const Cell& b) {
  const bool negated = op & SQL_OP_NOT;
  if (op & SQL_OP_ISNULL) return a.null != negated;
  if (a.null || b.null) return false;
  const int order = compare(a, b);
  // The order selects one bit, and NOT reverses the answer. For "smaller or equal" and equal
  // values the EQUAL bit is set, so this is false == false, which is true.
  return !(op & (order < 0 ? SQL_OP_SMALLER : order ? SQL_OP_GREATER : SQL_OP_EQUAL)) == negated;
}

std::string narrow(const char* text) { return text ? text : ""; }

std::string narrow(const char16_t* text) {
  const int length = text ? lfwcslen(text) : 0;
  // A UTF-16 unit needs at most 3 bytes of UTF-8, as a surrogate pair takes 4 for its two units.
  std::string result(3 * length, '\0');
  result.resize(length ? wcstoutf8(text, length, result.data(), result.size()) : 0);
  return result;
}

std::u16string widen(std::string_view text) {
  // UTF-8 never has fewer bytes than UTF-16 has units, so this is room enough.
  std::u16string result(text.size(), u'\0');
  result.resize(text.empty() ? 0 : utf8towcs(text.data(), text.size(), result.data(), text.size()));
  return result;
}

bool sameName(std::string_view a, std::string_view b) {
  return a.size() == b.size() && plib_strnicmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace provider
