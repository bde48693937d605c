// One call of a scalar function, as its body sees it. Arguments are counted from 0. Each is
// computed when it is first asked for and at most once; one that is never asked for is never
// computed.
#pragma once

#include <span>

#include "engine/eval/evaluator.h"
#include "engine/eval/functions/function_table.h"
#include "engine/types/conversion.h"

namespace engine {

// Runs `work`; if that fails, `message` follows the error that it has recorded.
template <class Work, class... Arguments>
auto explained(Work&& work, Message message, const Arguments&... arguments) {
  try {
    return work();
  } catch (const Failure&) {
    fail(message, arguments...);
  }
}

class Call {
 public:
  // The result in the call's type. It lies in the evaluator's scratch memory.
  // What is chosen among arguments stays unrounded if the whole `isExact`.
  static Value run(Evaluator& evaluator, const SqlScalarCall& node, const SqlRow* row,
                   bool isExact);

  // The body of every function that a provider has registered.
  static Value runRegistered(Call& call);
  // The call that a provider's function is serving on this thread with these arguments, or null.
  static Call* served(const SqlNode* arguments);

  const SqlScalarCall& node() const { return node_; }
  Evaluator& evaluator() const { return evaluator_; }
  Arena& arena() const { return evaluator_.scratch(); }
  int count() const { return node_.arguments.size(); }

  // The argument as it is, and converted. Whatever goes wrong is reported as it is.
  const Value& raw(int i);
  Value converted(int i, XoType type, int places = 0);
  // The argument as the result of a function that chooses among its arguments.
  Value chosen(int i, XoType type) {
    return evaluator_.convertChosen(*node_.arguments[i], raw(i), type);
  }
  // Any expression for the row of the call.
  Value valueOf(const SqlValExp& expression);

  // These add "Invalid input to scalar function". XO_TYPE_ANY converts nothing.
  Value argument(int i, XoType type);
  Value required(int i, XoType type);  // refuses a NULL
  int64_t requiredInteger(int i) { return required(i, SQL_INTEGER).integer; }
  XoType actualType(int i) { return argument(i, XO_TYPE_ANY).type; }
  // The type that validation found, or the actual one where it found none.
  XoType declaredType(int i);

  [[noreturn]] void failInput() const;
  // Errors name the function's wide form from now on.
  void useWideName() { wide_ = true; }

 private:
  Call(Evaluator& evaluator, const SqlScalarCall& node, const SqlRow* row, bool isExact);
  std::string messageName() const;

  Evaluator& evaluator_;
  const SqlScalarCall& node_;
  const SqlRow* row_;
  Value* values_;  // empty until computed
  bool isExact_;
  bool wide_ = false;
  Call* outerServed_ = nullptr;
};

// The units that the first `count` characters of a text take. No cut leaves half an emoji, at which
// Python would fail: its two units stay together.
size_t unitsOf(std::string_view text, int64_t count);
size_t unitsOf(std::u16string_view text, int64_t count);

// The built-in functions, by family.
std::span<const SqlScalarDesc> stringFunctions(), numericFunctions(), dateFunctions(),
    generalFunctions();

inline constexpr XoType kTypeOfFirst = SqlScalarDesc::typeOfArgument(1);
inline constexpr XoType kTypeOfThird = SqlScalarDesc::typeOfArgument(3);
inline constexpr bool kPerRow = false;  // for SqlScalarDesc::constant
using enum ResultIs;
// For SqlScalarDesc::numbers: these arguments, counted from 1.
consteval uint32_t numbersAt(auto... arguments) { return ((1U << (arguments - 1)) | ...); }

}  // namespace engine
