// The steps of checking, making and comparing variable names, for the code that takes them singly.
#pragma once

#include <string>
#include <string_view>

namespace casebook {

// Whether all characters are whole ones that a name may have.
bool hasOnlyNameCharacters(std::string_view name);

// Whether a data file's variable keeps this name when it is read. Less strict than
// ValidateDORVName: a digit may come first, and no word is reserved.
bool isUsableName(std::string_view name);

// A valid name from any text; "V" and the number if the text gives none.
std::string validNameFrom(const char* text, int number);

// A valid name with its nth ending, from 0: "_A" to "_Z", "_AA" and so on. The name is cut to fit.
std::string nameWithEnding(const std::string& name, int n);

// A name as dictionaries compare it: without trailing blanks, in upper case, at most 128 bytes.
class UpperCaseName {
 public:
  explicit UpperCaseName(std::string_view name);
  std::string_view text() const { return {bytes_, length_}; }

 private:
  static constexpr int kCapacity = 128;

  char bytes_[kCapacity];
  std::size_t length_;
};

}  // namespace casebook
