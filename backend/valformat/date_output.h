// The writers of dates and times. Seconds are never rounded up; only their fraction is, and not to
// a whole second.
#pragma once

#include "backend/valformat/field.h"

namespace valformat {

NumberWriter writeDate;  // DATE, ADATE, EDATE, SDATE, JDATE, MOYR, QYR, WKYR
NumberWriter writeDateTime;
NumberWriter writeName;         // WKDAY, MONTH
NumberWriter writeDuration;     // TIME, DTIME
NumberWriter writeMinutes;      // MTIME
NumberWriter writeThroughJava;  // YMDHMS

}  // namespace valformat
