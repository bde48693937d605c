// Dates and durations as cells hold them. A date counts seconds from the start of 14 October 1582
// in the Gregorian calendar, without time zones; a duration counts seconds.
//
// Each function returns 1, or 0 for input out of range, and then writes nothing.
#pragma once

#pragma GCC visibility push(default)

// From 14 October 1582 to the end of 9999. Any month may have 31 days: 31 February is 3 March.
int iDMY2Dorv(long day, long month, long year, long hour, long minute, double seconds, double* out);

// Up to 743:59:59.
int iHMS2Dorv(long hours, long minutes, double seconds, double* out);

// Any of the pointers may be null.
int iDorv2DMY(double value, long* day, long* month, long* year, long* hour, long* minute,
              double* seconds);

// For less than 31 days. Whole days are dropped: 90,000 seconds give one hour. Any of the pointers
// may be null.
int iDorv2HMS(double value, long* hours, long* minutes, double* seconds);

#pragma GCC visibility pop
