// These are the only texts of this library that no catalogue can translate.
#include "backend/errtexts/undefined_error.h"

#include "hostlayer/conversions.h"
#include "platform/file.h"

namespace errtexts {
namespace {

// Puts the texts together in UTF-8: the two functions for missing messages supply only the reason,
// and `undefinedError` adds the number and converts the whole once.
std::string undefinedError(long number, const std::string& reason) {
  return inActiveEncoding("Undefined error #" + std::to_string(number) + " - " + reason);
}

}  // namespace

std::string inActiveEncoding(const std::string& text) {
  std::string converted;
  DORVMBU8ToGeneric(nullptr, converted, text);
  // When the converter gives nothing, the UTF-8 text is used, so the message is not lost.
  return converted.empty() ? text : converted;
}

std::string notFoundText(long number, const std::string& file) {
  return undefinedError(number, "not found in file \"" + file + '"');
}

std::string cannotOpenText(long number, const std::string& file, int error) {
  const std::string cause = error == 0 ? "" : platform::systemErrorText(error);
  return undefinedError(number, "Cannot open text file \"" + file + "\": " + cause);
}

}  // namespace errtexts
