// One comparison for each family of types, and the one that tells families apart.
#include "engine/types/compare.h"

#include <charconv>
#include <cmath>
#include <tuple>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// Gives exactly -1, 0 or 1, the last from the bool of `b < a`.
template <class T>
int orderOf(const T& a, const T& b) {
  return a < b ? -1 : b < a;
}

// NaN is neither below nor above anything, so it reaches the last line. There it ranks above every
// number and equal to another NaN, which keeps the order usable for sorting.
template <class Real>
int orderOfReals(Real a, Real b) {
  if (a < b) return -1;
  if (a > b) return 1;
  return std::isnan(a) - std::isnan(b);
}

int compareIntegers(const Value& a, const Value& b) { return orderOf(a.integer, b.integer); }
int compareFloating(const Value& a, const Value& b) {
  return orderOfReals(a.floating(), b.floating());
}
int compareDecimals(const Value& a, const Value& b) { return deccmp(a.text(), b.text()); }

// What a type doesn't have counts as 0, whatever the record holds there.
int compareDateTimes(const Value& a, const Value& b) {
  // With its time fields at 0, a DATE equals the TIMESTAMP of its midnight.
  auto fields = [](const Value& v) {
    const SqlDateTime& t = *v.dateTime;
    if (v.type == SQL_DATE) return std::tuple(t.year, t.month, t.day, 0, 0, 0, 0);
    if (v.type == SQL_TIME) return std::tuple(0, 0, 0, t.hour, t.minute, t.second, 0);
    return std::tuple(t.year, t.month, t.day, t.hour, t.minute, t.second, t.fraction);
  };
  const auto order = fields(a) <=> fields(b);
  return order < 0 ? -1 : order > 0;
}

// For values that are not plain literals: makes flat copies and runs the same comparison on them.
// The copies live in the local arena, so nothing may keep a pointer to them.
[[gnu::noinline]] int compareJoined(Compare compare, const Value& a, const Value& b) {
  Arena arena;
  return compare(flatten(a, arena), flatten(b, arena));
}

// Length decides before content: the single byte FF sorts before the two bytes 00 00. Only values
// of equal length are compared byte by byte.
int compareBytes(const Value& a, const Value& b) {
  if (!a.isLiteral() || !b.isLiteral()) return compareJoined(compareBytes, a, b);
  TRACE(TM_DETAIL, "Binary compare function is called for Binary Data with lengths:%d, %d",
        a.length, b.length);
  return a.length != b.length ? orderOf(a.length, b.length) : a.text().compare(b.text());
}

template <class Char>
int compareAsProviderDoes(std::basic_string_view<Char> a, std::basic_string_view<Char> b,
                          const StringFunctions<Char>& functions, bool ignoreCase) {
  const auto compare = ignoreCase ? functions.compareNoCase : functions.compare;
  // The provider's function needs terminators, which a text without its trailing blanks lacks.
  if (a.data()[a.size()] == 0 && b.data()[b.size()] == 0) return compare(a.data(), b.data());
  return compare(std::basic_string<Char>(a).c_str(), std::basic_string<Char>(b).c_str());
}

// Flags and `replaced` are template arguments, so what they choose is settled when the comparison
// is picked and not once per row.
template <class Char, unsigned flags, bool replaced>
int compareTexts(const Value& a, const Value& b) {
  if (!a.isLiteral() || !b.isLiteral()) [[unlikely]]
    return compareJoined(compareTexts<Char, flags, replaced>, a, b);
  auto textOf = [](const Value& v) {
    // `length` counts bytes, while the view counts units.
    std::basic_string_view<Char> text(reinterpret_cast<const Char*>(v.bytes),
                                      v.length / sizeof(Char));
    return flags & kCompareIgnoresBlanks ? platform::withoutTrailingBlanks(text) : text;
  };
  if constexpr (replaced && sizeof(Char) == 1) {
    return compareAsProviderDoes(textOf(a), textOf(b), narrowFunctions,
                                 flags & kCompareIgnoresCase);
  } else if constexpr (replaced) {
    return compareAsProviderDoes(textOf(a), textOf(b), wideFunctions, flags & kCompareIgnoresCase);
  } else if constexpr (flags & kCompareIgnoresCase) {
    return platform::compareIgnoreCase(textOf(a), textOf(b));
  } else {
    // Compares unit by unit, without regard to language. In wide texts a surrogate pair therefore
    // sorts before the characters from U+E000 to U+FFFF.
    return textOf(a).compare(textOf(b));
  }
}

// For types without a comparison of their own: the families are told apart anew for each pair. A
// Compare receives no flags, so they are built into the function.
template <unsigned flags>
int compareAny(const Value& a, const Value& b) {
  return compareValues(a, b, flags);
}

template <unsigned flags>
Compare comparisonOfTexts(XoType type) {
  if (!isText(type)) return compareAny<flags>;
  // Asked when the comparison is chosen. One chosen earlier goes on with the functions that held
  // then.
  if (stringFunctionsReplaced())
    return isWideText(type) ? compareTexts<char16_t, flags, true> : compareTexts<char, flags, true>;
  return isWideText(type) ? compareTexts<char16_t, flags, false> : compareTexts<char, flags, false>;
}

// NULL elements sort first, and of two arrays that begin alike the shorter.
int compareArrays(const Value& a, const Value& b) {
  // {1} sorts before {1, NULL}, and that before {1, 2}. The elements are compared without the
  // caller's flags.
  for (int i = 0; i < a.array->count && i < b.array->count; ++i) {
    const Value &x = a.array->elements[i], &y = b.array->elements[i];
    const int order = x.isNull() || y.isNull() ? y.isNull() - x.isNull() : compareValues(x, y);
    if (order) return order;
  }
  return orderOf(a.array->count, b.array->count);
}

// A floating-point number stands for the shortest decimal that reads back as it.
int compareWithDecimal(const Value& number, const Value& decimal) {
  if (isDecimal(number.type)) return compareDecimals(number, decimal);
  ShortText buffer;
  char *start = buffer.bytes, *end = std::end(buffer.bytes);
  if (isInteger(number.type)) {
    end = std::to_chars(start, end, number.integer).ptr;
  } else if (!std::isfinite(number.floating())) {
    // Infinities lie beyond all decimals. NaN is not below 0 and so lands above them, as in
    // orderOfReals.
    return number.floating() < 0 ? -1 : 1;
  } else {
    end = (number.type == SQL_REAL ? std::to_chars(start, end, number.single)
                                   : std::to_chars(start, end, number.real))
              .ptr;
  }
  return deccmp({start, end}, decimal.text());
}

// Two integers never pass through floating point. When only `a` is a decimal the operands are
// swapped, and the sign of the result with them.
int compareNumbers(const Value& a, const Value& b) {
  if (isInteger(a.type) && isInteger(b.type)) return compareIntegers(a, b);
  if (isDecimal(b.type)) return compareWithDecimal(a, b);
  if (isDecimal(a.type)) return -compareWithDecimal(b, a);
  // As a double, the BIGINT 9007199254740993 would round to 9007199254740992 and seem equal to it.
  auto widest = [](const Value& v) {  // holds every BIGINT and every double
    return isInteger(v.type) ? static_cast<long double>(v.integer) : v.floating();
  };
  return orderOfReals(widest(a), widest(b));
}

// The order of these names is the order in which values of different families sort: every number
// comes before every text.
enum class Family { Number, Text, Binary, Time, Date, Array, None };

Family familyOf(XoType type) {
  if (isNumber(type)) return Family::Number;
  if (isText(type)) return Family::Text;
  if (isBinary(type)) return Family::Binary;
  // TIME stands apart because it shares no field with DATE, whereas DATE and TIMESTAMP can be
  // compared.
  if (isDateTime(type)) return type == SQL_TIME ? Family::Time : Family::Date;
  return isArray(type) ? Family::Array : Family::None;
}

}  // namespace

// The result suits two values of this same type or of its close kin. The flags affect only texts
// and the fallback for remaining types.
Compare compareByType(XoType type, unsigned flags) {
  if (isInteger(type)) return compareIntegers;
  if (isFloating(type)) return compareFloating;
  if (isDecimal(type)) return compareDecimals;
  if (isDateTime(type)) return compareDateTimes;
  if (isBinary(type)) return compareBytes;
  // Other bits are masked out, so `default` is left with just the case of both flags set.
  switch (flags & (kCompareIgnoresCase | kCompareIgnoresBlanks)) {
    case 0: return comparisonOfTexts<0>(type);
    case kCompareIgnoresCase: return comparisonOfTexts<kCompareIgnoresCase>(type);
    case kCompareIgnoresBlanks: return comparisonOfTexts<kCompareIgnoresBlanks>(type);
    default: return comparisonOfTexts<kCompareIgnoresCase | kCompareIgnoresBlanks>(type);
  }
}

// Says nothing special about NULL, so callers have to order NULLs first, as compareArrays does.
int compareValues(const Value& a, const Value& b, unsigned flags) {
  auto family = [](const Value& v) {
    // An array is known by its kind, whatever its type says.
    return v.kind == ValueKind::Array ? Family::Array : familyOf(v.type);
  };
  if (family(a) != family(b)) return orderOf(family(a), family(b));
  switch (family(a)) {
    case Family::Number: return compareNumbers(a, b);
    case Family::Array: return compareArrays(a, b);
    case Family::None: return 0;
    default: break;
  }
  // Texts of one width go straight to their comparison, and so do binaries, dates and times, for
  // which both sides are false. Each of these families has its own function in compareByType, so
  // the call cannot come back here through compareAny.
  if (isWideText(a.type) == isWideText(b.type)) return compareByType(a.type, flags)(a, b);
  // A narrow and a wide text meet as wide ones. The converted copies last until the comparison has
  // returned.
  Arena arena;
  return compareByType(SQL_WVARCHAR, flags)(convert(a, SQL_WVARCHAR, arena),
                                            convert(b, SQL_WVARCHAR, arena));
}

bool areOfOneFamily(XoType a, XoType b) { return familyOf(a) == familyOf(b); }

}  // namespace engine
