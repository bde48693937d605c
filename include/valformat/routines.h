// The C surface of the value formats. It needs no set-up, and C can include it.
//
// The upper-case routines take every argument by address. A text is a field of fixed length without
// a terminator, in the generic encoding, and positions in it count from 1. A `value` is a double,
// or for A and AHEX the string's cells of 8 bytes each. The type codes are FormatType of
// hostlayer/values.h. No routine touches a byte outside its field, and none whose width is below 1.
//
// Any number of threads may convert at once, while none changes a setting or a currency.
#pragma once

#include <stdint.h>

// What a conversion reports. Reading that fails gives the system-missing value, except where noted.
enum IocvError {
  IOCV_OK = 0,
  IOCV_DATE_OUT_OF_RANGE = 608,
  IOCV_BAD_HEX_DIGIT = 1101,
  IOCV_BAD_CHARACTER = 1102,
  IOCV_BAD_PACKED_DIGIT = 1103,
  IOCV_NO_CONVERTER = 1105,     // the field stays as it was; YMDHMS without Java gives blanks
  IOCV_BAD_PACKED_SIGN = 1106,  // the sign is taken for a digit, and the value is kept
  IOCV_BAD_ZONED_END = 1109,
  IOCV_NO_DIGITS = 1111,
  IOCV_TEXT_AFTER_NUMBER = 1114,
  IOCV_FIELD_TOO_WIDE = 1115,  // the value is that of the first 32767 characters
  IOCV_BAD_AHEX_DIGIT = 1117,  // the string is blank
  IOCV_PIB_NEGATIVE = 1120,
  IOCV_BINARY_MISSING = 1121,
  IOCV_PK_NEGATIVE = 1122,
  IOCV_PACKED_TOO_LARGE = 1123,
  IOCV_PACKED_MISSING = 1124,
  IOCV_BINARY_TOO_LARGE = 1125,
  IOCV_N_NEGATIVE = 1128,
  IOCV_EXPONENT_OUT_OF_RANGE = 1133,
  IOCV_PIBHEX_NEGATIVE = 1134,
  IOCV_BAD_ADATE = 1136,
  IOCV_BAD_DATE = 1137,
  IOCV_BAD_DTIME = 1138,
  IOCV_BAD_DATETIME = 1139,
  IOCV_BEFORE_CALENDAR = 1140,
  IOCV_BAD_INDEX = 1141,
  IOCV_BAD_JDATE = 1142,
  IOCV_BAD_MONTH = 1143,
  IOCV_BAD_MOYR = 1144,
  IOCV_BAD_QYR = 1145,
  IOCV_BAD_TIME = 1146,
  IOCV_BAD_WKDAY = 1147,
  IOCV_BAD_WKYR = 1148,
  IOCV_BINARY_INFINITE = 1149,
  IOCV_BAD_EDATE = 1151,
  IOCV_BAD_SDATE = 1152,
  IOCV_BINARY_NAN = 1154,
  IOCV_PACKED_NAN = 1155,
  IOCV_PACKED_INFINITE = 1156,
  IOCV_BAD_STRING_BYTE = 1158,  // the byte is replaced by "!"
  IOCV_MTIME_TOO_SHORT = 1169,
  IOCV_MTIME_TOO_FEW_DIGITS = 1179,
  IOCV_MTIME_BAD_FRACTION = 1189,
  IOCV_BAD_YMDHMS = 1190,
  IOCV_BAD_UNDELIMITED_TIME = 1192,
  IOCV_BAD_UNDELIMITED_SDATE = 1193,
  IOCV_BAD_UNDELIMITED_EDATE = 1194,
  IOCV_BAD_UNDELIMITED_ADATE = 1195,
  IOCV_BAD_UNDELIMITED_DATE = 1196,
  IOCV_BAD_UNDELIMITED_DATETIME = 1197
};

enum IocvValueClass {
  IOCV_ORDINARY = 0,
  IOCV_NEGATIVE_ZERO = 1,
  IOCV_POSITIVE_INFINITY = 2,
  IOCV_NEGATIVE_INFINITY = 3,
  IOCV_POSITIVE_NAN = 4,
  IOCV_NEGATIVE_NAN = 5,
  IOCV_INDEFINITE = 6  // the negative quiet NaN without a payload
};

// The codes of IOCVSET, with the block that each takes.
enum IocvSetting {
  IOCV_SET_MISSING_CHARACTER = 1,  // the character, in the first byte
  IOCV_SET_CURRENCY = 2,           // the number 1 to 5, then the terminated definition
  IOCV_SET_BASE_YEAR = 3           // a flag without effect, then the first year of the century
};

// What the routines that answer a question return.
enum { IOCV_FALSE = 0, IOCV_TRUE = -1 };

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

union OBS;

// ---- Converting

// Writes and reads the first min(width, textLength) characters of `text`.
void OBOCV(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
           char* text, int64_t* error, const int64_t* textLength);
void OBICV(const char* text, const int64_t* type, const int64_t* width, const int64_t* decimals,
           void* value, int64_t* error, const int64_t* textLength);

// The same for the field at `position`, of which at most 32767 characters are converted. The rest
// of a wider one is written as blanks.
void OBOCVN(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
            char* text, const int64_t* position, int64_t* error);
void OBICVN(const char* text, const int64_t* position, const int64_t* type, const int64_t* width,
            const int64_t* decimals, void* value, int64_t* error);

// The doors for MTIME, YMDHMS and the extension object. They do what OBOCV and OBICV do.
void OBOCVEXT(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
              char* text, int64_t* error, const int64_t* textLength);
void OBICVEXT(const char* text, const int64_t* type, const int64_t* width, const int64_t* decimals,
              void* value, int64_t* error, const int64_t* textLength);

// OBOCVN and OBICVN with plain arguments. They return the error code.
int IocvConvertOutput(const union OBS* value, int type, int decimals, char* text, int width);
int IocvConvertInput(const char* text, unsigned width, int type, int decimals, union OBS* value);

// Read "31121999" or "31DEC99" in the order of `type`, and "2359", "235959" or "235959.5". `end` is
// the position of the text's last character. IOCV_FALSE says that the text has another form, and
// nothing is stored. `charactersRead` counts from `position`.
int64_t OBIDATENODLMT(const char* text, const int64_t* position, const int64_t* width,
                      const int64_t* type, double* result, int64_t* charactersRead, int64_t* error);
int64_t OBITIMENODLMT(const char* text, const int64_t* position, const int64_t* end, double* result,
                      int64_t* charactersRead, int64_t* error);

// Writes a whole number at the right end of the field at `start`, with the decimal character in the
// column `pointPosition` of the field, or none for 0: 5 with the point two columns from the end is
// ".05". Other columns stay. A number that doesn't fit fills the field with "*".
void ENCNTC(const double* value, char* text, const int64_t* start, const int64_t* width,
            const int64_t* pointPosition, int64_t* charactersWritten);

// The parts of a date value. For one that is missing or has no date, only `seconds` is set: to the
// system-missing value.
void OBDTEXP(const double* value, int64_t* year, int64_t* month, int64_t* day, int64_t* hour,
             int64_t* minute, double* seconds);

// An IocvValueClass, and whether the value is a NaN.
int64_t FTYPLR(const double* value);
int64_t FTYPSR(const float* value);
int64_t QBADL(const double* value);
int64_t QBADS(const float* value);

// ---- Settings

// Gives the settings their first values, once. Every other routine does so too.
void IOCVINIT(void);
// The decimal character starts as the locale's: the C library's numeric locale, or under "C" the
// user's (hostlayer/locales.h). SETIOCVLOCALE takes it from there again.
void IOCVSETDECCHARDOT(void);
void IOCVSETDECCHARCOMMA(void);
void SETIOCVLOCALE(void);
int64_t IOCVGETDECCHAR(void);
// "0.50" or, as at first, ".50".
void IOCVSETLEADZEROON(void);
void IOCVSETLEADZEROOFF(void);
// Type 40 writes numbers below this with an exponent; 0.0001 at first.
void IOCVSETSMALL(const double* small);
// `code` is an IocvSetting. Returns 0, or 1 for an unknown code; for a currency 2 when there is no
// such number, else what IocvSetCCFormat does.
int IOCVSET(const int32_t* code, const int32_t* block);

// ---- The custom currencies CCA to CCE (currencies.h), and their save slots; both numbered 1 to 5

// Copy at most 256 bytes of the definition, and tell whether there is one.
int64_t GETCUSTOMCURRENCY(const int64_t* number, char* buffer, int64_t* length,
                          const int64_t* bufferSize);
int64_t GETCUSTOMCURRENCYESCAPED(const int64_t* number, char* buffer, int64_t* length);
// Tells whether the decimal character is ".".
int64_t GETCUSTOMCURRENCYLENGTHS(const int64_t* number, int64_t* prefix, int64_t* suffix,
                                 int64_t* negativePrefix, int64_t* negativeSuffix);
// Both return 1 when the definition has changed, else 0. `index` is 0 to 4.
int64_t SETCUSTOMCURRENCY(const int64_t* number, const char* text, const int64_t* textLength);
int IocvSetCCFormat(int index, const char* text);
// Tell whether there is such a slot.
int64_t SAVECUSTOMCURRENCY(const int64_t* slot);
int64_t RESTORECUSTOMCURRENCY(const int64_t* slot);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop
