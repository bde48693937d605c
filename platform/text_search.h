// Finding a text in another in a time that grows with their lengths, and never with the product of
// these.
#pragma once

#include <cstddef>
#include <string_view>

namespace platform {

// As text.find(part, start).
size_t findText(std::string_view text, std::string_view part, size_t start = 0);
size_t findText(std::u16string_view text, std::u16string_view part, size_t start = 0);

}  // namespace platform
