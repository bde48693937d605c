// The texts that stand in for a message which cannot be had. They take UTF-8, and give the active
// encoding.
#pragma once

#include <string>

namespace errtexts {

std::string inActiveEncoding(const std::string& text);

std::string notFoundText(long number, const std::string& file);
// `error` is an errno, or 0 for a file that opens but is damaged.
std::string cannotOpenText(long number, const std::string& file, int error);

}  // namespace errtexts
