// UTF-8 and UTF-16 text.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// Converts whole texts. What is malformed becomes U+FFFD.
std::u16string toUtf16(std::string_view text);
std::string toUtf8(std::u16string_view text);

}  // namespace platform
