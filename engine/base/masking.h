// Keeps passwords out of traces, dumps and messages: each is shown as "********".
#pragma once

#include <string>
#include <string_view>

namespace engine {

// Masks the value of every key that has a word like "password", "pwd" or "token" in its name, in
// pairs separated by ";".
std::string maskProperties(std::string_view text);
// Masks every value: nobody knows which of a client's own properties are secret.
std::string maskCustomProperties(std::string_view text);
// The same for an INI file, where the value of a line's own key runs to the end of the line.
std::string maskConfiguration(std::string_view text);
// Masks what follows IDENTIFIED BY, or stands where that should.
std::string maskStatement(std::u16string_view sql);

}  // namespace engine
