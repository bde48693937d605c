// How the columns of other databases store what they are given. Any other column stores it in its
// own type. engine/distributed has these functions.
#pragma once

#include <functional>
#include <utility>

#include "engine/tree/nodes.h"

namespace engine {

bool isNumbered(const SqlColNode& column);  // a new row gets the next number

// The type in which a value of the type `given` is stored.
XoType typeStoredIn(const SqlColNode& column, XoType given);
// What becomes of a value before it is stored, and the type that it is then converted to.
std::pair<Value, XoType> storedIn(const SqlColNode& column, const Value& given, bool isCopied);
// The same type for a marker, which is described with the type `described`. A text may say a
// number, whose type `typeOfNumber` tells.
XoType typeOfStoredMarker(const SqlColNode& column, const Value& given, XoType givenType,
                          XoType described, const std::function<XoType()>& typeOfNumber);

}  // namespace engine
