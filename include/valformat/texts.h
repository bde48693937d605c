// Converting one value from C++: by a DORV_Format, to ISO 8601, and by a date pattern of Java. An
// error code is an IocvError (routines.h).
#pragma once

#include <string>
#include <string_view>

#include "hostlayer/values.h"

struct JNIEnv_;

#pragma GCC visibility push(default)

// The eight characters of a type's name, padded with blanks; empty for a code outside 1 to 86.
std::string_view FormatTypeName(int type);

// Reads the format's width of characters, or fewer if the text ends before with a zero byte, which
// counts as data only in the binary formats. A custom currency is read as F.
long FromString(const char* text, const DORV_Format& format, OBS* value);
// Writes the format's width of characters, and no terminator.
long ToString(const OBS* value, const DORV_Format& format, char* text);
// The same text without blanks and tabs at its ends. A DTIME below a day begins with "0 ".
std::string ToString(const OBS* value, const DORV_Format& format);

// "1999-12-31T23:59:59.50", "23:59:59.50" and "-P1DT2H3M4.50S". With `dropWholeFraction` whole
// seconds have no decimals. A value that has no such text gives the empty one; outside a day
// ToISOTime also reports IOCV_BAD_TIME.
long ToISODateTime(std::string& text, double value, int decimals, bool dropWholeFraction,
                   bool separateByT);
long ToISOTime(std::string& text, double value, int decimals, bool dropWholeFraction);
long ToISODuration(std::string& text, double value, int decimals, bool dropWholeFraction);

class mTimeInput {
 public:
  // The seconds of an MTIME text such as "12:34.5" or "1234". `decimals` has no effect.
  static OBS convertTimeStringToObs(std::string_view text, int decimals, long& error);
};

// Constructing one starts Java, if need be, and attaches the thread, which stays attached.
class customFormatter {
 public:
  customFormatter();

  // The date value in a pattern of java.time, such as "yyyy-MM-dd HH:mm"; empty without Java. Both
  // texts are in the generic encoding. Throws JNIException* (jnibridge/jnibridge.h).
  std::string convertDate(double value, std::string pattern);

 private:
  JNIEnv_* env_ = nullptr;
};

#pragma GCC visibility pop
