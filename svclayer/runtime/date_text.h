// Dates and times to and from text by a pattern. A conversion is "%", a flag ("-" left-aligned, "0"
// zero-filled), a width, ".precision" and a letter:
//
//   D day     M month   Z year    Y two-digit year     E era name  J year of the era
//   H hour    I minute  S second  F fraction           P 12-hour   Q AM or PM
//   T, U weekday name, long and short                  V, W month name, long and short
//
// Results are the ConversionResult values of conversions.h.
//
// Nothing of ours calls these. They are exported for modules and hosts that others write.
#pragma once

#include "svclayer/runtime/conversions.h"

struct CONV_DateTime {
  static constexpr int16_t kNotSet = -32768;
  int16_t day = kNotSet, month = kNotSet, year = kNotSet;
  int16_t weekday = kNotSet;  // 0 is Sunday
  int16_t second = kNotSet, minute = kNotSet, hour = kNotSet;
  int32_t fraction = kNotSet;  // an integer of `fractionDigits` digits
  int16_t fractionDigits = kNotSet;
  int16_t era = kNotSet;  // of the Japanese calendar, 0 to 3
};

// Replaces built-in names: 7 weekdays, 7 short ones, 12 months, 12 short ones, AM, PM, 4 eras and
// the word for an era's first year. The last five have no built-in form.
struct CONV_DateNames {
  const char* names[45];
};

// `names`, `failedAt` (the index of the failing letter in the pattern, else 0xFFFF) and `count` (of
// conversions) may be null. The output is always terminated.
SVCLAYER_API uint32_t CONV_DateTimeToString(char* output, const CONV_DateTime* value, uint32_t size,
                                            const char* pattern, const CONV_DateNames* names,
                                            uint16_t* failedAt, uint16_t* count);
// Set `fractionDigits` before parsing a fraction that has a width.
SVCLAYER_API uint32_t CONV_StringToDateTime(CONV_DateTime* value, const char* text,
                                            const char* pattern, int16_t baseYear,
                                            const CONV_DateNames* names, uint16_t* failedAt,
                                            uint16_t* count);
SVCLAYER_API uint32_t CONV_EraFromDate(CONV_DateTime* value);
// Turns the year of an era into the Gregorian year.
SVCLAYER_API uint32_t CONV_DateFromEra(CONV_DateTime* value);
