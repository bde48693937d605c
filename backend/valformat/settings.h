// The settings that all conversions of the process go by.
#pragma once

class IocvExtension;

namespace valformat {

// "." or ",".
char decimalOfLocale();

struct Settings {
  char localeDecimal = decimalOfLocale();
  char decimal = localeDecimal;
  char missingCharacter = '.';
  bool leadingZero = false;
  double small = 0.0001;
  long baseYear = 1900;  // the first of the hundred years that two digits stand for
  IocvExtension* extension = nullptr;
};

inline Settings& settings() {
  static Settings ofTheProcess;
  return ofTheProcess;
}

// Of "." and ",", the other one.
constexpr char otherMark(char mark) { return mark == '.' ? ',' : '.'; }

}  // namespace valformat
