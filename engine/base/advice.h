// What to write in place of what other databases understand and this dialect doesn't. The errors
// that refuse it say so.
#pragma once

#include "engine/base/errors.h"

namespace engine {

// Each returns a sentence to put behind an error's text, or nothing.
//
// By one of a row's keys: a word, a call with its number of arguments as "TRIM(1)", or what
// validation calls that which it refuses.
std::string adviceFor(std::string_view key);
// By the words and signs of a statement up to the one at which the parser has stumbled.
std::string adviceFor(std::span<const std::string> words);

// An error's text with the sentence for `key`.
std::string advised(std::string text, std::string_view key);

template <class... Arguments>
[[noreturn]] void refuse(Message message, std::string_view key, const Arguments&... arguments) {
  failWithText(message, advised(formatted(damdrv_getErrorString(message), arguments...), key));
}

}  // namespace engine
