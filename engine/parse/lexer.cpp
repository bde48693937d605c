// The lexer reads each character once and looks at most two ahead.
#include "engine/parse/lexer.h"

#include "engine/base/advice.h"
#include "engine/base/masking.h"
#include "engine/base/trace.h"
#include "engine/parse/grammar.h"
#include "platform/digits.h"
#include "platform/sql_words.h"
#include "platform/text.h"

namespace engine {
namespace {

struct Keyword {
  std::string_view word;
  int token;
};
constexpr Keyword kKeywords[] = {
#include "engine/parse/keywords.inc"
};
static_assert(std::size(kKeywords) == 140 && std::ranges::is_sorted(kKeywords, {}, &Keyword::word));

int lookUpKeyword(std::u16string_view word) {
  char upper[sizeof "LONGVARBINARY"];  // the longest keyword
  if (word.size() > sizeof upper) return TOKEN_IDENTIFIER;
  for (size_t i = 0; i < word.size(); ++i) {
    if (word[i] >= 0x80) return TOKEN_IDENTIFIER;
    upper[i] = platform::asciiUpper(static_cast<char>(word[i]));
  }
  const std::string_view key(upper, word.size());
  const Keyword* found = std::ranges::lower_bound(kKeywords, key, {}, &Keyword::word);
  return found != std::end(kKeywords) && found->word == key ? found->token : TOKEN_IDENTIFIER;
}

using platform::isDigit;
bool isExponent(char16_t c) { return c == 'e' || c == 'E'; }
bool continuesWord(char32_t c) {
  return platform::isLetter(c) || isDigit(c) || platform::isSqlWordSign(c);
}

}  // namespace

Lexer::Lexer(XmTree& tree, std::u16string_view text, char decimalPoint)
    : tree_(tree), text_(text.substr(0, text.find(u'\0'))), decimalPoint_(decimalPoint) {}

int Lexer::sql_yylex(const char16_t*& value) {
  if (tracing(TM_INTERNAL_CALL)) traceCall();
  const int token = scan();
  value = lastText_.data();
  watchForPassword(token);
  return token;
}

// Reads the statement again, up to the word at which the parser has stumbled.
std::string Lexer::advice() const {
  Lexer again(tree_, text_, decimalPoint_);
  std::vector<std::string> words;
  do {
    again.scan();
    words.push_back(
        platform::toUtf8(text_.substr(again.tokenStart_, again.at_ - again.tokenStart_)));
  } while (again.tokenStart_ < tokenStart_);
  return adviceFor(words);
}

// For the trace this is no error yet: a provider may still take the text as a native command.
void Lexer::sql_yyerror(std::string_view message) const {
  const std::string text = formatted(damdrv_getErrorString(Message::SyntaxErrorAtToken), message,
                                     line_, lastIsSecret_ ? u"********" : lastText_) +
                           (inPassword_ ? "" : advice());
  TRACE(TM_INFORMATION, "%s", text);
  damdrv_addError(nullptr, nullptr, Message::SyntaxErrorAtToken, 0, text);
  throw Failure{};
}

// The trace shows the text that is still to be read. A password is known by the words before it, so
// in a statement that has one the whole masked text is shown instead.
void Lexer::traceCall() const {
  const std::string masked = maskStatement(text_);
  TRACE(TM_INTERNAL_CALL, "sql_yylex(\"%ls\") has been called",
        masked == platform::toUtf8(text_) ? platform::toUtf8(text_.substr(at_)) : masked);
}

// A syntax error quotes the last token, which must not be a password. One that is wrongly quoted
// may take any number of tokens, so all behind IDENTIFIED BY count as secret.
void Lexer::watchForPassword(int token) {
  if (++tokenCount_ == 1) mayHavePassword_ = token != TOKEN_SELECT;
  if (!mayHavePassword_) return;
  if (inPassword_ && token != TOKEN_YYEOF) lastIsSecret_ = lastIsSecret_ || token != TOKEN_BY;
  if (token == TOKEN_IDENTIFIED) inPassword_ = true;
}

int Lexer::scan() {
  do {
    for (; platform::isSpace(peek()); ++at_) line_ += peek() == '\n';
  } while (skipComment());
  tokenStart_ = at_;
  if (at_ == text_.size()) {
    TRACE(TM_INTERNAL_CALL, "sql_yylex() returning EOF");
    return TOKEN_YYEOF;
  }
  if (isDigit(peek()) || (peek() == '.' && isDigit(peek(1)))) return number();
  size_t end = at_;
  if (peek() == '_' || platform::isLetter(platform::nextCharacter(text_, end))) return word();

  switch (const char16_t sign = text_[at_++]) {
    case '=': return take('>') ? +TOKEN_GREATER_EQUAL : take('<') ? +TOKEN_LESS_EQUAL : '=';
    case '>': return take('=') ? +TOKEN_GREATER_EQUAL : '>';
    case '<': return take('=') ? +TOKEN_LESS_EQUAL : take('>') ? +TOKEN_NOT_EQUAL : '<';
    case '|': return take('|') ? +TOKEN_JOINED : +TOKEN_INVALID;
    case '!':
      if (take('=')) return TOKEN_NOT_EQUAL;
      TRACE(TM_ERROR, "Error. Found ! symbol without an equal sign.");
      return TOKEN_INVALID;
    case '.':
      if (peek()) return '.';
      TRACE(TM_ERROR, "Error. Found sign at EOF.");
      return TOKEN_INVALID;
    // Comments are gone by now. A "--" that is left stands before "(" and opens the long form of an
    // escape clause; a "/*" that is left is never closed.
    case '-': return lineComments && take('-') ? +TOKEN_LONG_ESCAPE_OPEN : '-';
    case '/': return peek() == '*' ? +TOKEN_INVALID : '/';
    case '\'': return quoted('\'', TOKEN_STRING_LITERAL);
    // A quoted name can't begin with a blank, nor one in brackets with a digit: a[1] is a
    // subscript.
    case '"': return platform::isSpace(peek()) ? TOKEN_DQUOTE_BLANK : quoted('"', TOKEN_IDENTIFIER);
    case '[':
      return platform::isSpace(peek()) || isDigit(peek()) ? TOKEN_LBRACKET_BLANK
                                                          : quoted(']', TOKEN_IDENTIFIER);
    default: return sign < 0x80 ? sign : +TOKEN_INVALID;
  }
}

bool Lexer::skipComment() {
  const size_t start = at_ + 2;
  std::u16string comment;
  if (peek() == '-' && peek(1) == '-' && peek(2) != '(' && lineComments) {
    at_ = std::min(text_.find('\n', start), text_.size());
    comment = text_.substr(start, at_ - start);
    std::erase(comment, '\r');
  } else if (peek() == '/' && peek(1) == '*') {
    const size_t end = text_.find(u"*/", start);
    if (end == text_.npos) return false;
    comment = text_.substr(start, end - start);
    moveTo(end + 2);
  } else {
    return false;
  }
  auto* node = tree_.make<SqlComment>();
  node->narrow = {tree_, platform::toUtf8(comment)};
  node->wide = {tree_, comment};
  comments.append(tree_, node);
  lastText_ = node->wide;
  return true;
}

int Lexer::word() {
  const size_t start = at_;
  for (size_t next = at_; at_ < text_.size(); at_ = next) {
    if (!continuesWord(peek() < 0x80 ? text_[next++] : platform::nextCharacter(text_, next))) break;
  }
  const std::u16string_view word = text_.substr(start, at_ - start);
  const int token = lookUpKeyword(word);
  // 2019_income is no number 2019 that is called _income. What is refused begins with a digit.
  if (token == TOKEN_IDENTIFIER && start && isDigit(text_[start - 1])) {
    --tokenStart_;
    return keep(TOKEN_INVALID, word);
  }
  // Only before a text is N more than a name.
  const size_t next = std::min(text_.find_first_not_of(u' ', at_), text_.size() - 1);
  return keep(token == TOKEN_N && text_[next] != '\'' ? +TOKEN_IDENTIFIER : token, word);
}

int Lexer::number() {
  const size_t start = at_;
  if (peek() == '0' && platform::asciiLower(peek(1)) == 'x') {
    // 0x4142 is the text '0x4142', which becomes bytes where it meets a binary type.
    for (at_ += 2; platform::hexValue(peek()) >= 0;) ++at_;
    return keep(TOKEN_STRING_LITERAL,
                u"0x" + std::u16string(text_.substr(start + 2, at_ - start - 2)));
  }
  int token = TOKEN_INTEGER_LITERAL;
  skipDigits();
  if (peek() == '.' || (peek() == decimalPoint_ && isDigit(peek(1)))) {
    token = TOKEN_DECIMAL_LITERAL;
    ++at_;
    skipDigits();
  }
  if (isExponent(peek())) {
    if (++at_ < text_.size()) token = TOKEN_DECIMAL_LITERAL;
    if (!take('+')) take('-');
    skipDigits();
  }
  return keep(token, text_.substr(start, at_ - start));
}

// A quote that is doubled belongs to the text.
int Lexer::quoted(char16_t closing, int token) {
  std::u16string value;
  while (true) {
    const size_t end = text_.find(closing, at_);
    if (end == text_.npos) return TOKEN_INVALID;
    value += text_.substr(at_, end - at_);
    moveTo(end + 1);
    if (!take(closing)) break;
    value += closing;
  }
  return value.empty() && token == TOKEN_IDENTIFIER ? +TOKEN_INVALID : keep(token, value);
}

void Lexer::skipDigits() {
  while (isDigit(peek())) ++at_;
}

void Lexer::moveTo(size_t position) {
  line_ += std::count(text_.begin() + at_, text_.begin() + position, '\n');
  at_ = position;
}

int Lexer::keep(int token, std::u16string_view text) {
  lastText_ = tree_.copy(text);
  return token;
}

}  // namespace engine
