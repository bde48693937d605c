#include "platform/text.h"

#include <unicode/unistr.h>

namespace platform {

std::u16string toUtf16(std::string_view text) {
  const auto wide = icu::UnicodeString::fromUTF8(text);
  return {wide.getBuffer(), static_cast<size_t>(wide.length())};
}

std::string toUtf8(std::u16string_view text) {
  std::string narrow;
  return icu::UnicodeString(false, text.data(), static_cast<int>(text.size())).toUTF8String(narrow);
}

}  // namespace platform
