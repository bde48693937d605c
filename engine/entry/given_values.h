// The values that applications bind to markers. Binary and wide ones arrive as they are, all others
// as texts, from which these functions make what the application meant.
#pragma once

#include "engine/tree/nodes.h"
#include "engine/types/arena.h"
#include "engine/types/value.h"

namespace engine {

inline bool arrivesAsItIs(XoType type) { return isWideText(type) || isBinary(type); }

Value copyOfGiven(const void* data, XoType type, int64_t bytes, Arena& arena);

// The fewest digits that give the same number back. All whole numbers that a double is sure of,
// such as the account 4539578763621486, have no exponent.
Value approximateAsText(double x, Arena& arena);

// The text of a REAL or a DOUBLE as the number that it stands for, in a form that becomes `wanted`
// without losing digits. Any other text stays as it is.
Value approximateFor(const Value& text, XoType wanted, const SqlParam& param, Arena& arena);

// A number in the type that its literal would have; empty for what is none. If it `keepsDigits`,
// one that a DOUBLE would cut stays exact. It must not do so beside others: the decimals of 1 / ?
// end after a few places, and CASE WHEN ... THEN ? ELSE score END would cut every score.
Value asNumber(const Value& given, XoType givenType, bool keepsDigits, Arena& arena);

}  // namespace engine
