// The scalar functions that a statement can call: the built-in ones and those that the provider of
// its connection has registered.
#pragma once

#include <deque>
#include <string_view>

#include "engine/types/value.h"

namespace engine {

class Call;

struct SqlScalarDesc {
  // A provider registers a function with one number for its result type, so "the type of argument
  // 1" must be a type code too: -899, and so on up to -801, where no real code lies. CONCAT and
  // CONVERT say "argument 1" and have rules of their own.
  static constexpr XoType kBeforeArgumentTypes = -900, kArgumentTypes = -801;
  static constexpr XoType typeOfArgument(int number) { return kBeforeArgumentTypes + number; }
  // The argument, counted from 1, whose type the result has; 0 if it has a type of its own.
  int typingArgument() const {
    return resultType <= kArgumentTypes && resultType != XO_TYPE_NONE
               ? resultType - kBeforeArgumentTypes
               : 0;
  }

  std::string_view name;
  Value (*body)(Call&) = nullptr;
  XoType resultType = XO_TYPE_NONE;
  int argumentCount = 0;         // -n: at most n
  std::string_view messageName;  // what errors call it
  bool constant = true;          // equal arguments give equal results throughout an execution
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

// Whether it is one of the built-in functions on texts.
bool isTextFunction(const SqlScalarDesc& function);

}  // namespace engine
