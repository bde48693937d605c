// The DEFAULT of a column of the store. CREATE TABLE keeps it as the column's user data:
// "DEFAULT new", or "DEFAULT NOW()" for a function.
#pragma once

#include <string_view>

#include "engine/types/value.h"

namespace engine {

struct XmTree;

bool isDefault(std::u16string_view userData);
// Whether it can be filled in. Of functions only the clock's can, in a column of dates or times.
bool hasDefault(std::u16string_view userData, XoType type);
// What an INSERT puts into a column that it leaves out, still to be converted; else NULL.
Value defaultOf(std::u16string_view userData, XoType type, XmTree& tree);

}  // namespace engine
