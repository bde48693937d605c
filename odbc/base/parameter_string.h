// A message text with numbered markers. The n-th parameter added fills every "%sN" when it is a
// text and every "%dN" when it is a number; from the tenth on the markers read "%sx10". Only the
// markers of the message itself are filled, never what looks like one inside a parameter.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace odbc {

class KvParamStringW {
 public:
  KvParamStringW() = default;
  explicit KvParamStringW(std::u16string_view message) { appendMessage(message); }

  // Appends text whose markers are to be filled, or text to be left as it is.
  void appendMessage(std::u16string_view message);
  void appendLiteral(std::u16string_view text) { text_ += text; }
  // The next parameter is the first again.
  void restartParameters() { parameterCount_ = 0; }

  void addParam(std::u16string_view text) { fill(u's', text); }
  void addParam(__int128 number);

  const std::u16string& text() const { return text_; }

 private:
  void fill(char16_t kind, std::u16string_view value);

  std::u16string text_;
  std::vector<size_t> markers_;  // where the message's own "%" signs stand, ascending
  unsigned parameterCount_ = 0;
};

}  // namespace odbc
