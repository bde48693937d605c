// Paths as texts. Inside this library a path is UTF-8, as the file system has it; callers give and
// get the active encoding, which is called generic here.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "hostlayer/file_name.h"

namespace stashroom {

// The bytes of a path in a caller's buffer, without the terminator.
inline constexpr size_t kLongestPath = 260;

// Nothing when a character is malformed or has no equivalent.
std::optional<std::string> fromGeneric(std::string_view text);
std::optional<std::string> toGeneric(std::string_view text);

// Copies that live until the process ends, one for each different text.
const std::string& keptText(std::string_view text);
const ExtNameStr& keptName(const std::string& path);
const std::string& keptGenericText(const std::string& path);

// Copies the text and a terminator if they fit into `size` bytes; else leaves the buffer alone.
bool copyIfFits(std::string_view text, char* buffer, long size);

// The absolute path, with "." and ".." resolved by text: "/a/./b/../c/" gives "/a/c/". Nothing for
// a relative path while the current folder is unknown.
std::optional<std::string> fullPath(std::string_view path);

// What lies between the separators, without empty pieces.
std::vector<std::string> piecesOf(std::string_view text, std::string_view separators);

// The file behind a dlopen handle, null being the program. Empty when it cannot be told.
std::string modulePath(void* module);

}  // namespace stashroom
