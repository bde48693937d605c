// A bounded formatter and small string routines that behave the same everywhere.
#pragma once

#include <cstdarg>

#include "svclayer/runtime/api.h"

// Like snprintf, with these differences: every integer is 32 bits ("%ld" too), "%ls" and "%lc" are
// UTF-16, "%s" is UTF-8, "%o" starts with 0, and a backslash in the format starts an escape as in C
// source. Sizes and results are units of the buffer, which is always terminated; the result is
// GLIB_FORMAT_FAILED when the text was cut or the format is invalid.
inline constexpr uint32_t GLIB_FORMAT_FAILED = 0xFFFFFFFF;
SVCLAYER_API uint32_t GLIB_snprintf(char* buffer, uint32_t size, const char* format, ...);
SVCLAYER_API uint32_t GLIB_vsnprintf(char* buffer, uint32_t size, const char* format,
                                     va_list arguments);
SVCLAYER_API uint32_t GLIB_vsnprintfU2(char16_t* buffer, uint32_t size, const char16_t* format,
                                       va_list arguments);

enum GLIB_TrimOption : uint32_t {
  GLIB_TRIM_LEADING = 1,
  GLIB_TRIM_TRAILING = 2,
  GLIB_TRIM_TABS = 4,
  GLIB_TRIM_LINE_ENDS = 8,
};
SVCLAYER_API void GLIB_strtrim(char* text, uint32_t options);
SVCLAYER_API bool GLIB_AreDigits(const char* text);
SVCLAYER_API bool GLIB_strlike(const char* pattern, const char* text, char anyRun, char anyOne,
                               char escape, bool ignoreCase);
// With the wildcards "%" and "_", a backslash as escape, and exact case.
SVCLAYER_API bool GLIB_wcslike(const char16_t* pattern, const char16_t* text);
// The local time, as in "Fri Aug 14 13:05:09 2009".
SVCLAYER_API char* GLIB_ctime(int64_t time, char* buffer, uint32_t size);
// Null when the variable is not set, else a block to give to MMFLAT_Free.
SVCLAYER_API char* GLIB_getenv(const char* name, ERRLIB_ErrorStack* stack);

SVCLAYER_API char16_t* GLIB_wcscpy(char16_t* target, const char16_t* source);
SVCLAYER_API char16_t* GLIB_wcsncpy(char16_t* target, const char16_t* source, size_t count);
SVCLAYER_API size_t GLIB_wcslen(const char16_t* text);
SVCLAYER_API int GLIB_wcscmp(const char16_t* left, const char16_t* right);
SVCLAYER_API int GLIB_wcsicmp(const char16_t* left, const char16_t* right);  // folds ASCII only
SVCLAYER_API int32_t GLIB_wtoi(const char16_t* text);
SVCLAYER_API void GLIB_AsciiToWide(char16_t* target, const char* text);  // other bytes become "?"

// The name of a protocol verb, for traces.
SVCLAYER_API const char* CVPASSTR_cvpVerbAsString(uint32_t verb, const char* fallback);
