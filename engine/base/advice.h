// What to write in place of what other databases understand and this dialect doesn't. The errors
// that refuse it say so.
#pragma once

#include "engine/base/errors.h"

namespace engine {

// A sentence to put behind an error's text, or nothing. A statement is given as its words and
// signs, and the number of the one at which it was refused.
std::string adviceFor(std::span<const std::string> words, size_t refused);
// An error's text with that sentence. What validation refuses has rows of its own, and a call is
// "TRIM ( )".
std::string advised(std::string text, std::string_view refused);

template <class... Arguments>
[[noreturn]] void refuse(Message message, std::string_view refused, const Arguments&... arguments) {
  failWithText(message, advised(formatted(damdrv_getErrorString(message), arguments...), refused));
}

}  // namespace engine
