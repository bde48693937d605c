// Cuts a text into tokens, for connection strings, SQL statements and escape clauses alike. A token
// is a view into the text. Scanning never fails: what isn't closed, or isn't known, has a kind of
// its own. The narrow twin reads UTF-8.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace odbc {

// An operator's kind is its character, or for two characters token::pair().
namespace token {
enum Kind : uint32_t {
  kEmptyValue = 0,  // nextValue met its stop character at once
  kEnd = 1,
  kWord = 2,
  kQuoted = 3,    // quoted text or a group, with its delimiters
  kUnclosed = 4,  // the same, running to the end of the text
  kNumber = 5,
  kRun = 6,   // of ScanMode::kRuns
  kName = 7,  // of ScanMode::kNames
  kValue = 8,
  kFinalDecimal = 9,  // a number with a decimal point that ends the text
  kOther = 10,        // any other single character
  kComment = 11,
  kOuterJoinMarker = 12,  // "(+)"
};
constexpr uint32_t pair(char first, char second) { return first * 256 + second; }
}  // namespace token

enum class ScanMode {
  kOrdinary = 0,
  kRuns = 1,   // anything up to white space or one of ,/()| is one token
  kNames = 2,  // a word may also begin with "#", and hold "#" and "$"
};

template <class Char>
struct KvBasicToken {
  std::basic_string_view<Char> text;
  uint32_t kind = token::kEnd;
  size_t position = 0;  // of its first unit in the scanned text

  size_t end() const { return position + text.size(); }
};

template <class Char>
class KvBasicScanner {
 public:
  using View = std::basic_string_view<Char>;
  using String = std::basic_string<Char>;
  using Token = KvBasicToken<Char>;

  // The text must outlive the scanner and its tokens.
  explicit KvBasicScanner(View text = {}) : text_(text) {}
  // Scans a string that replaceToken may change.
  static KvBasicScanner editing(String& target);
  // Starts on another text, with the same settings.
  void reset(View text);

  Token nextToken(ScanMode mode = ScanMode::kOrdinary);
  // Reads up to the next `stop` outside quotes, or to the end, without the white space around it.
  // The stop character is left to be read.
  Token nextValue(Char stop);

  // Whether `token`, the one read last, and those after it are the words of `phrase` (separated by
  // single blanks) in any case. If so they are consumed, and `token` grows to cover them.
  bool matchPhrase(Token& token, View phrase);
  bool matchAnyPhrase(Token& token, std::initializer_list<View> phrases);

  // Replaces a token that has been read in the string being edited. Scanning goes on where it was;
  // the texts of earlier tokens are no longer valid.
  void replaceToken(const Token& token, View replacement);

  View text() const { return text_; }
  size_t position() const { return position_; }
  void seek(size_t position) { position_ = position < text_.size() ? position : text_.size(); }

  std::array<Char, 3> quotes = {'\'', '"', '`'};  // 0 for none
  String wordStartExtras;                         // may begin a word, besides letters and "_"
  String wordExtras;                              // may go on with one, besides those and digits
  String delimiters;   // when there are any, a word is whatever lies between them
  Char groupOpen = 0;  // a pair of brackets that make one token; 0 for none
  Char groupClose = 0;
  bool braceGroups = false;        // {...} is one token
  bool parenthesisGroups = false;  // (...) is one token
  bool commentTokens = false;      // "--" and "/*" begin a token of kind kComment
  bool skipComments = false;       // or count as white space
  bool decimalNumbers = true;      // a "." belongs to a number

 private:
  bool atEnd() const { return position_ >= text_.size(); }
  Char peek(size_t ahead = 0) const {
    return position_ + ahead < text_.size() ? text_[position_ + ahead] : 0;
  }
  bool isQuote(char32_t code) const;
  template <class Predicate>
  void skipWhile(Predicate predicate);
  bool skipQuoted(Char quote);
  bool skipGroup(Char open, Char close);
  size_t skipComment(Char first);
  uint32_t scanRest(char32_t first, ScanMode mode);
  uint32_t scanNumber(bool afterPoint);
  Token tokenOf(size_t start, size_t end, uint32_t kind) const {
    return {text_.substr(start, end - start), kind, start};
  }

  View text_;
  size_t position_ = 0;
  String* target_ = nullptr;
};

using KvScannerW = KvBasicScanner<char16_t>;
using KvTokenW = KvBasicToken<char16_t>;
using KvScanner = KvBasicScanner<char>;
using KvToken = KvBasicToken<char>;

}  // namespace odbc
