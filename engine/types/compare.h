// The order of values. Comparisons answer below, at or above zero and never see a NULL: what a NULL
// means is the caller's business. NaN sorts after every number and equals itself, and shorter
// binary values sort before longer ones.
#pragma once

#include "engine/types/value.h"

namespace engine {

// How texts compare. The bits are those of a column's traits.
inline constexpr unsigned kCompareIgnoresCase = DAM_COLUMN_IGNORES_CASE;
inline constexpr unsigned kCompareIgnoresBlanks = DAM_COLUMN_IGNORES_TRAILING_BLANKS;

using Compare = int (*)(const Value& a, const Value& b);

// The comparison of two values of `type`. It takes the other types of the family too: integers,
// floating-point numbers, decimals, narrow texts, wide texts, bytes; long values may be chains.
// Texts go through the engine's replaceable string functions. XO_TYPE_ANY gives compareValues.
Compare compareByType(XoType type, unsigned flags = 0);

// Compares values of any two types: numbers by their exact values, dates as timestamps, narrow with
// wide text. Values of unrelated families sort by family, so the order is total.
int compareValues(const Value& a, const Value& b, unsigned flags = 0);

// Whether compareValues judges the two types by their values.
bool areOfOneFamily(XoType a, XoType b);

}  // namespace engine
