// How a program adds formats: for each type code that the library doesn't convert itself, in that
// direction, it asks the extension object.
#pragma once

#include "hostlayer/values.h"

#pragma GCC visibility push(default)

// Both calls return an error code, and keep to `width` characters. An exception counts as
// IOCV_NO_CONVERTER.
class IocvConverter {
 public:
  virtual ~IocvConverter() = default;
  virtual int input(OBS* value, const char* text, int width, int decimals) = 0;
  virtual int output(const OBS* value, char* text, int width, int decimals) = 0;
};

class IocvExtension {
 public:
  virtual ~IocvExtension() = default;
  // Null when it doesn't have the format. The converter stays the extension's.
  virtual IocvConverter* find(int type, int width, int decimals) = 0;
};

// Returns the one before. Either may be null, and both stay the caller's.
extern "C" IocvExtension* SetIocvExtension(IocvExtension* extension);

#pragma GCC visibility pop
