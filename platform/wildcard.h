// Matching a text against a pattern with wildcards, in time proportional at worst to the product
// of their lengths and without recursion. A wildcard stands for whole characters.
#pragma once

#include <string_view>

namespace platform {

struct Wildcards {
  char32_t anyRun = '%';
  char32_t anyOne = '_';
  char32_t escape = 0;      // makes the next character literal (itself, when last); 0 for none
  bool ignoreCase = false;  // narrow text: ASCII letters only
};

bool matchesWildcards(std::string_view text, std::string_view pattern, const Wildcards& rules);
bool matchesWildcards(std::u16string_view text, std::u16string_view pattern,
                      const Wildcards& rules);

}  // namespace platform
