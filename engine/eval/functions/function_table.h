// The scalar functions that a statement can call: the built-in ones and those that the provider of
// its connection has registered.
#pragma once

#include <algorithm>
#include <deque>
#include <numeric>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/types/value.h"

namespace engine {

class Call;
struct SqlValExp;

// What the result of a function is, for its type.
enum class ResultIs : uint8_t {
  kComputed,
  kChosen,     // one of the arguments
  kDecoded,    // one of the third, the fifth ... and the last, as the others compare
  kConverted,  // in the type that the call names
  // These take any argument by its text, but for those that are numbers.
  kOfText,
  kJoined,
};

// What the size of a result follows from: of a text its characters, of a decimal its places.
struct ArgumentSizes {
  std::vector<int64_t> each;
  std::optional<int64_t> last;  // the last argument itself, if the statement has it as an integer
};
using SizeRule = int64_t (*)(const ArgumentSizes&);

inline int64_t largestSize(const ArgumentSizes& sizes) {
  return sizes.each.empty() ? 0 : std::ranges::max(sizes.each);
}
// Of texts that are joined, and of numbers that are multiplied.
inline int64_t totalSize(const ArgumentSizes& sizes) {
  return std::accumulate(sizes.each.begin(), sizes.each.end(), int64_t{0});
}

// A result's type, and the rule for its size. As decimals are rounded to their places, a function
// that makes one must name its rule.
struct ResultType {
  consteval ResultType(XoType code) : code(code) {
    if (isDecimal(code)) throw "Name a rule for its places, as in {SQL_NUMERIC, totalSize}";
  }
  constexpr ResultType(XoType code, SizeRule size) : code(code), size(size) {}

  XoType code;
  SizeRule size = largestSize;
};

struct SqlScalarDesc {
  // A provider registers a function with one number for its result type, so "the type of argument
  // 1" must be a type code too: -899, and so on up to -801, where no real code lies. What is joined
  // or converted says "argument 1" and has a rule of its own.
  static constexpr XoType kBeforeArgumentTypes = -900, kArgumentTypes = -801;
  static constexpr XoType typeOfArgument(int number) { return kBeforeArgumentTypes + number; }
  // The argument, counted from 1, whose type the result has; 0 if it has a type of its own.
  int typingArgument() const {
    return resultType.code <= kArgumentTypes && resultType.code != XO_TYPE_NONE
               ? resultType.code - kBeforeArgumentTypes
               : 0;
  }
  // These count the arguments of a call from 0.
  bool mayGive(int argument, int count) const {
    return result == ResultIs::kChosen || (result == ResultIs::kDecoded && argument >= 2 &&
                                           (argument % 2 == 0 || argument + 1 == count));
  }
  bool takesNumber(int argument) const { return argument < 32 && numbers >> argument & 1; }
  bool takesTexts() const { return result >= ResultIs::kOfText; }

  std::string_view name;
  Value (*body)(Call&) = nullptr;
  ResultType resultType = XO_TYPE_NONE;
  int argumentCount = 0;         // -n: at most n
  std::string_view messageName;  // what errors call it
  ResultIs result = ResultIs::kComputed;
  uint32_t numbers = 0;  // a bit for each argument that is one: see numbersAt
  bool constant = true;  // equal arguments give equal results throughout an execution
  bool mapAsColumn = false;
  int length = -1, precision = -1, scale = -1;
  DAM_SCALAR_FUNCTION registered = nullptr;  // what `body` calls, for a provider's function
};

// In the order of registration.
struct ScalarFunctionList {
  std::deque<SqlScalarDesc> functions;
};

// The function of this name, in any case, or null. A provider's function hides a built-in one; its
// CONVERT does so only for its own number of arguments. The result lasts as long as the connection.
const SqlScalarDesc* findScalarFunction(const DamConn& connection, std::string_view name,
                                        int argumentCount);
const SqlScalarDesc* findBuiltInFunction(std::string_view name);

// The values between which CASE, DECODE or IFNULL chooses; none for any other expression.
std::vector<SqlValExp*> resultsOfChoice(const SqlValExp& exp);
// For a call that may not know its `function` yet.
std::vector<SqlValExp*> resultsOfChoice(const SqlValExp& exp, const SqlScalarDesc* function);

}  // namespace engine
