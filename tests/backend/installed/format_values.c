// A C program that writes two values as text and reads them back, with no set-up.
#include <stdio.h>
#include <string.h>
#include <valformat/valformat.h>

enum { DOLLAR = 4, YMDHMS = 86 };

// For a build with the address sanitizer: Java's machine lives until the process ends.
const char* __asan_default_options(void) { return "detect_leaks=0:handle_segv=0"; }

static int comesBack(double value, int64_t type, int64_t decimals, const char* expected) {
  const int64_t width = (int64_t)strlen(expected);
  char text[40] = "";
  double read = 0;
  int64_t writeError, readError;
  OBOCV(&value, &type, &width, &decimals, text, &writeError, &width);
  OBICV(text, &type, &width, &decimals, &read, &readError, &width);
  printf("%g is \"%s\"\n", value, text);
  return writeError == IOCV_OK && readError == IOCV_OK && !strcmp(text, expected) && read == value;
}

int main(void) {
  if (!comesBack(-1234.5, DOLLAR, 2, "-$1,234.50")) return 1;
#ifndef __SANITIZE_THREAD__  // Java doesn't run under it
  if (!comesBack(86400, YMDHMS, 0, "1582-10-15 00:00:00")) return 1;
#endif
  return 0;
}
