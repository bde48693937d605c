// One line of the command language, taken apart word by word. Words are parted by white space, and
// a
// "#" where a word would begin ends the line. Double or single quotes, anywhere in a word, keep
// white space and the other kind of quote:
//
//   el Local query='${Text} = "a b"' # a comment
//
// has the words el, Local and query=${Text} = "a b".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace admin {

class CommandLine {
 public:
  explicit CommandLine(std::string text) : text_(std::move(text)) {}
  CommandLine(const CommandLine&) = default;
  // The line may have held a password, and is wiped.
  ~CommandLine();

  // The next word with its quotes; empty at the end of the line.
  std::string_view takeWord();
  // All that is left, from the next word on; empty at the end of the line.
  std::string_view rest() const;
  // What has been taken.
  std::string_view taken() const { return std::string_view(text_).substr(0, cursor_); }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
  size_t cursor_ = 0;
};

// Nothing when a quote is left open.
std::optional<std::string> withoutQuotes(std::string_view word);

}  // namespace admin
