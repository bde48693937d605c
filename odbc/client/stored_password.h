// A password may be kept in the settings or in a connection string in a scrambled form, so that it
// cannot be read at a glance. That is no protection. The driver only reads the form.
//
// After the marker "@01#$" come letters, in a permuted order: one that counts the filler at the
// end, one that means nothing, and two from "a" to "p" for each masked byte of the password's
// UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace odbc::client {

// The password that a value stands for, in UTF-8, by the key word of the driver's settings.
// Nothing, with an error, for a value that is too long, or scrambled while there is no key word.
std::optional<std::string> decodeStoredPassword(std::u16string_view stored);

// A text without the marker is the password itself. `keyWord` must not be empty.
std::string unscramblePassword(std::string_view text, std::string_view keyWord);

}  // namespace odbc::client
