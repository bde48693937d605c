// Lists of the form keyword=value;keyword=value, such as connection strings: read into an ordered
// dictionary whose keywords ignore case, changed, and written back. The parser remembers which
// keywords were asked for, so that the others can be reported.
//
// ODBC's rules hold: the keyword ODBC stands alone and is dropped, and of DSN and DRIVER the first
// wins. With the quote characters off, a value in braces is one value, in which "}}" stands for
// "}". With them on, a value may hold the separator inside quotes, and the quotes stay part of it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/base/containers.h"
#include "odbc/base/errors.h"
#include "odbc/base/scanner.h"

namespace odbc {

template <class Char>
class KvBasicValueParser {
 public:
  using View = std::basic_string_view<Char>;
  using String = std::basic_string<Char>;
  // A view that lasts until the list is changed.
  using Found = std::optional<View>;

  // `text` must last until parse() has run. `listName` names the list in diagnostics; without one
  // it is a connection string. With `allowDuplicates` a keyword may recur, and keeps its first
  // value.
  explicit KvBasicValueParser(View text = {}, Char separator = ';', View listName = {},
                              bool allowDuplicates = false);
  // A parser with the settings of a connection string: no quotes, and "_.()" in keywords.
  static KvBasicValueParser forConnectString(View text = {}, bool allowDuplicates = false);

  // 0 switches a quote character off.
  void setQuoteChars(Char first, Char second, Char third) {
    scanner_.quotes = {first, second, third};
  }
  void addWordChars(View characters);

  // After a failure, the keywords before the fault are still there.
  [[nodiscard]] bool parse();

  // A keyword's value, without braces (but that of DRIVER as it was written). Marks it as used.
  Found find(View keyword);
  // The value under either keyword. Fails when both are there.
  [[nodiscard]] bool findEither(View longKeyword, View shortKeyword, Found& value);
  bool contains(View keyword) const { return entries_.contains(keyword); }

  size_t size() const { return entries_.size(); }
  View keyAt(size_t index) const { return entries_[index].key; }
  View valueAt(size_t index) const { return entries_[index].value.content; }
  // The keywords that nobody has asked for since parse() or resetUsed().
  std::vector<View> unmarked() const;
  void resetUsed();

  // Sets the value of `keyword`, or else of `alternative` when the list has that; or adds
  // `keyword`.
  void add(View keyword, View value, View alternative = {});
  void remove(View keyword) { entries_.remove(keyword); }
  // The list as a text that parses back to it. Parsed values appear as they were written.
  String toString() const;

 private:
  struct Value {
    String content;
    String written;
    bool used = false;
  };

  bool parseAttribute();
  bool readValue(View keyword, Value& value);
  bool usesBraces() const { return scanner_.quotes == std::array<Char, 3>{}; }
  Value valueToWrite(View keyword, View content) const;
  KvError& postSyntaxError(size_t position) const;

  KvBasicScanner<Char> scanner_;
  KvBasicToken<Char> token_;
  size_t offsetOrigin_ = 0;  // where the offsets in diagnostics count from
  KvSeqDictionary<Char, Value> entries_{/*ignoreCase=*/true};
  Char separator_;
  String listName_;
  bool allowDuplicates_;
};

// Reads the value in braces with which `text` begins into `content`, and answers the units that it
// takes up; 0 when the brace isn't closed.
template <class Char>
size_t kvReadBraced(std::basic_string_view<Char> text, std::basic_string<Char>& content) {
  content.clear();
  for (size_t at = 1; at < text.size(); content += text[at++]) {
    if (text[at] == '}' && (++at == text.size() || text[at] != '}')) return at;
  }
  return 0;
}

using KvValueParserW = KvBasicValueParser<char16_t>;
using KvValueParser = KvBasicValueParser<char>;

}  // namespace odbc
