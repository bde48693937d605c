// The arguments of an ODBC function that exists twice, for UTF-16 and for narrow text. While the
// function runs, a `TextArguments` holds what its narrow texts are in UTF-16, which is all that the
// framework's objects take, and has them deliver narrow text where the application expects it.
#pragma once

#include <forward_list>
#include <string>
#include <string_view>

#include "odbc/framework/string_arguments.h"

namespace odbc {

// `length` counts units of `Char`, or is SQL_NTS.
template <typename Char>
struct Text {
  const Char* text;
  SQLLEN length;
};

template <typename Char, typename Length>
struct TextBuffer {
  Char* buffer;
  SQLLEN bytes;
  Length* length;
};

// The value of an attribute or a field, which is a text for some of them. Its length is then to be
// that of `lengthOfSetting`.
template <typename Char>
struct TextSetting {
  SQLPOINTER value;
  SQLINTEGER length;
  bool isText;
};
template <typename Char>
constexpr SQLINTEGER lengthOfSetting(SQLINTEGER given, bool isText) {
  return isText && sizeof(Char) == 1 ? SQL_NTS : given;
}

class TextArguments {
 public:
  // `codePage` is that of narrow text.
  explicit TextArguments(CodePage codePage) : codePage_(codePage) {}

  template <typename Other>
  Other operator()(Other argument) {
    return argument;
  }
  BaseInStringW operator()(Text<SQLWCHAR> input) { return {input.text, input.length}; }
  BaseInStringW operator()(Text<SQLCHAR> input);

  template <typename Char, typename Length>
  BaseOutString operator()(TextBuffer<Char, Length> output) {
    BaseOutString made(output.buffer, output.bytes, output.length);
    if constexpr (sizeof(Char) == 1) made.codePage = codePage_;
    return made;
  }

  SQLPOINTER operator()(TextSetting<SQLWCHAR> setting) { return setting.value; }
  SQLPOINTER operator()(TextSetting<SQLCHAR> setting);

  // Whether a text had bytes that its code page doesn't know.
  bool malformed() const { return malformed_; }

 private:
  std::u16string& decode(std::string_view text);

  const CodePage codePage_;
  std::forward_list<std::u16string> decoded_;
  bool malformed_ = false;
};

}  // namespace odbc
