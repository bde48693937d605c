// The rules by which the two sides of a condition are compared: in which type, whether case and
// trailing blanks count, and what happens to a value that the type can't hold.
#pragma once

#include <string_view>

#include "engine/base/connection.h"
#include "engine/tree/nodes.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"

namespace engine {

// The type in which the operands are compared; `right` and `third` may be null. Fails for types
// that can't be compared.
XoType comparisonType(const SqlValExp& left, const SqlValExp* right, const SqlValExp* third,
                      uint32_t op = kOpEqual);
// The same for a condition: its `compareType`, if planning has set that.
XoType comparisonType(const SqlCond& condition);

// The flags for compareByType and compareValues, by the connection's options and by the columns
// among the operands, or behind their subqueries. Case doesn't count if one of these ignores it.
// Null operands are passed over.
unsigned comparisonFlags(const DamConn& connection, std::initializer_list<const SqlValExp*> sides);
inline unsigned comparisonFlags(const DamConn& connection, const SqlCond& condition) {
  return comparisonFlags(connection, {condition.left, condition.right, condition.third});
}
unsigned comparisonFlags(const DamConn& connection, const SqlColNode* column);
// Whether a column that ignores case is at `position` in the select list of `query` or of another
// member of its UNION, up to `end`.
bool ignoresCase(const SqlStmtNode& query, int position, const SqlStmtNode* end = nullptr);

// What fits a computed decimal into the places of its type, as the provider has chosen.
inline Rounding roundingOfResults(const DamConn& connection) {
  return connection.hasOption(kRoundNumericResults) ? Rounding::HalfAwayFromZero
                                                    : Rounding::TowardZero;
}

// Whether blanks at the end of the texts of `side` don't count, but those of another column in the
// condition do. They are then to be taken off before the comparison.
bool dropsBlanks(const DamConn& connection, const SqlCond& condition, const SqlValExp* side);
Value withoutBlanks(const Value& text);

// The same as LikeFlags.
unsigned likeFlags(const DamConn& connection, const SqlValExp* left);

// Makes `value` fit for a comparison in `type`; false if it can't be converted. Beside a number a
// text must be one as a whole, blanks aside, or '13-B' would equal 13. Only where texts are ordered
// by `op` does the number in front count: the house 12a is beyond 9. Where an integer type or DATE
// can't hold the value exactly (2.5, a time of day) it keeps its true value in a wider type, so
// results are to be compared with compareValues.
bool makeComparable(Value& value, XoType type, Arena& arena, uint32_t op = kOpEqual);

// `value`, which is that of `operand`, for a comparison in `type`; NULL if it can't be had there.
// But what the statement or a marker gives must fit, also in an order. If it doesn't, this fails,
// and names the `column` beside it.
Value comparedValue(const SqlValExp& operand, const Value& value, XoType type, uint32_t op,
                    Arena& arena, const SqlColNode* column = nullptr);

// The value of a subquery that makeComparable refused in `type`. One that is of no use there fails,
// and is named.
Value convertFound(const Value& value, XoType type, Arena& arena);

// Whether a text column is searched for the numbers of a subquery, or compared with its dates. Its
// texts then count by what they say, as in a join: '007' and '7.00' are 7, and '2024/2/29' is a
// date. Any other stays a text, so that NOT IN finds it. A provider, which only sees texts, can't
// do this.
bool readsTexts(const SqlCond& condition);

// What `text` says in such a comparison with values of the type `type`, in the text that those get
// there. Any other text comes back as it is.
Value asUsualText(const Value& text, XoType type, Arena& arena);

// `value`, which is that of `expression`, on its way to the type `wanted`. A number that stands in
// the statement becomes a decimal or a text from the digits that were written, of which its DOUBLE
// may have lost some. Anything else comes back as it is.
Value asWritten(const SqlValExp& expression, const Value& value, XoType wanted, Arena& arena);

// Whether a comparison that came out as `order` satisfies the operator bits.
constexpr bool isComparisonTrue(uint32_t op, int order) {
  const uint32_t wanted = order == 0 ? kOpEqual | kOpLike : order < 0 ? kOpLess : kOpGreater;
  return ((op & wanted) != 0) != ((op & kOpNot) != 0);
}

// Whether the expression has one value throughout an execution.
inline bool isConstant(const SqlValExp& e) {
  return e.evalClass == EvalClass::kConstant || e.evalClass == EvalClass::kConstantCall ||
         e.evalClass == EvalClass::kConstantArithmetic;
}

// Whether a catalog pattern has a % or _ that no backslash escapes.
bool hasLikeWildcards(std::u16string_view pattern);

}  // namespace engine
