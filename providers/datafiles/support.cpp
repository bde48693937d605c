// Conversions through the engine's own functions.
#include "providers/datafiles/support.h"

namespace datafiles {

std::u16string wide(std::string_view text) {
  if (text.empty()) return {};
  // No byte of UTF-8 yields more than one UTF-16 unit, so this is room enough.
  std::u16string result(text.size(), u'\0');
  const int size = static_cast<int>(text.size());
  result.resize(utf8towcs(text.data(), size, result.data(), size));
  return result;
}

std::string narrow(std::u16string_view text) {
  if (text.empty()) return {};
  // A unit takes at most three bytes, and a surrogate pair takes four for its two units.
  std::string result(3 * text.size(), '\0');
  result.resize(wcstoutf8(text.data(), static_cast<int>(text.size()), result.data(),
                          static_cast<int>(result.size())));
  return result;
}

}  // namespace datafiles
