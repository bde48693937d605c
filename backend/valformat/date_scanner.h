// Takes the numbers, words and delimiters of a date or time off the front of a text.
#pragma once

#include <optional>
#include <string_view>

namespace valformat {

// What isn't there is not taken, and gives an empty view or false.
class DateScanner {
 public:
  explicit DateScanner(std::string_view text) : rest_(text) {}

  std::string_view rest() const { return rest_; }
  void skip(size_t count) { rest_.remove_prefix(count); }

  bool blanks();
  // Whether only blanks are left.
  bool atEnd();
  // One of the characters, with the blanks around it.
  bool mark(std::string_view characters);
  // A mark, or blanks alone.
  bool delimiter(std::string_view characters);

  std::string_view digits(size_t atMost = std::string_view::npos);
  std::optional<double> number();
  // Letters, "#", "$", "@" and all that is not ASCII.
  std::string_view word();
  // That word in either case, with the blanks around it.
  bool keyword(std::string_view expected);

 private:
  std::string_view take(size_t count);

  std::string_view rest_;
};

// 1 to 12 for a word that begins with a month's abbreviation, or is its Roman numeral.
std::optional<double> monthOfWord(std::string_view word);
// 1 to 7 for a word that begins with the first two letters of a weekday.
std::optional<double> weekdayOfWord(std::string_view word);

}  // namespace valformat
