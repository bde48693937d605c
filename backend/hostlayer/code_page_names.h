// The names and Windows numbers of code pages. ICU knows a code page under many aliases, most of
// which no other program understands; these functions choose among them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "backend/hostlayer/code_page.h"

namespace hostlayer {

// The number 1 to 99999 that the whole text is; else 0.
int parseCodePageNumber(std::string_view digits);

// What ICU knows for a name, or for a number in digits, that we know.
std::optional<std::string> icuAliasFor(const char* name);
// Opens a code page by a name or a number in digits. Null when there is none.
OwnedConverter openConverter(const char* name);

// The name to report for what ICU calls `icuName`: "windows-1252" for "ibm-5348_P100-1997".
std::string reportedName(const char* icuName);
// Empty, and 0, when there is none.
std::string nameOfCodePage(int number);
int numberOfCodePage(const char* name);
// Whether ICU knows both names, and takes them for one code page. An alias that several code pages
// have opens only one of them.
bool opensTheSame(const char* first, const char* second);

}  // namespace hostlayer
