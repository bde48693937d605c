// The readers of dates and times. A blank text is missing without an error, except in MTIME.
#pragma once

#include "backend/valformat/field.h"

namespace valformat {

NumberReader readDateOrTime;  // all but MTIME
NumberReader readMinutes;

}  // namespace valformat
