// An ExtNameStr in one expression, for the libraries of the back end.
#pragma once

#include <string>

#include "hostlayer/file_name.h"

namespace hostlayer {

// From a text in the active encoding.
inline ExtNameStr genericName(const std::string& text) {
  ExtNameStr name;
  name.SetGeneric(text);
  return name;
}

inline ExtNameStr utf8Name(const std::string& text) {
  ExtNameStr name;
  name.SetU8(text);
  return name;
}

}  // namespace hostlayer
