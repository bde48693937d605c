// What all of the provider shares: how it fails, and the texts that the engine speaks.
#pragma once

#include <string>
#include <string_view>

#include "sqlengine_provider.h"

namespace datafiles {

// Ends a call from the engine with this error. casebook's ErrorText does the same.
struct Refusal {
  const char* sqlState;
  std::string text;
  int number = 0;
};

// Ends it after a callback has failed, which has recorded why.
struct CallbackFailed {};

inline void check(int status) {
  if (status != DAM_SUCCESS) throw CallbackFailed();
}

// What is malformed becomes U+FFFD.
std::u16string wide(std::string_view text);
std::string narrow(std::u16string_view text);

// As the engine compares names.
inline bool sameName(const char16_t* left, const char16_t* right) {
  return glf_wstricmp(left, right) == 0;
}

}  // namespace datafiles
