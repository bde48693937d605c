// Reads the text of an interval literal, such as '1 2:03:04.5' for DAY TO SECOND.
#pragma once

#include "engine/types/date_time.h"

namespace engine {

// Fills the fields from `text`, between `leading` and `trailing`. A minus at the start of the text
// turns the sign round. Returns the first field that is missing or no number, or None.
IntervalField validateIntervalLiteral(SqlInterval& interval);

// Whether the text itself starts with a minus.
bool hasMinusInText(const SqlInterval& interval);

// "Year" to "Second".
const char* intervalFieldName(IntervalField field);

}  // namespace engine
