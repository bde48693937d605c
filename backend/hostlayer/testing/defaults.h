// Sets the process's defaults for the time of a test.
#pragma once

#include "hostlayer/contract.h"
#include "hostlayer/converters.h"
#include "hostlayer/locales.h"

class Defaults {
 public:
  explicit Defaults(const char* codePage, bool utf8Mode = false) { set(codePage, utf8Mode); }
  ~Defaults() { set("UTF-8", false); }

 private:
  static void set(const char* codePage, bool utf8Mode) {
    REQUIRE(DORVMBConverterSet_C(codePage) && DORVMBLocaleSet_C("en_US"));
    SetUTF8mode(utf8Mode);
  }
};
