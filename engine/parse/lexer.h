// Cuts the text of one statement into the tokens of grammar.y and gathers its comments. A sign of
// one character is its own token code. The lexer also words syntax errors, since it knows the line
// and the last word that was read.
#pragma once

#include <string>
#include <string_view>

#include "engine/tree/nodes.h"

namespace engine {

class Lexer {
 public:
  // `decimalPoint` is accepted in numbers beside '.'. The text ends at a NUL.
  Lexer(XmTree& tree, std::u16string_view text, char decimalPoint);

  // The next token. `value` gets the text of a word, name or literal, which lies in the tree.
  int sql_yylex(const char16_t*& value);
  [[noreturn]] void sql_yyerror(std::string_view message) const;

  // Off inside the long form of an escape clause, which ends in two minus signs.
  bool lineComments = true;
  SqlCommentList comments;

 private:
  int scan();
  int word();
  int number();
  int quoted(char16_t closing, int token);
  bool skipComment();
  std::string advice() const;
  void traceCall() const;
  void watchForPassword(int token);

  char16_t peek(size_t ahead = 0) const {
    return at_ + ahead < text_.size() ? text_[at_ + ahead] : 0;
  }
  bool take(char16_t unit) { return peek() == unit && ++at_; }
  void skipDigits();
  void moveTo(size_t position);
  int keep(int token, std::u16string_view text);

  XmTree& tree_;
  std::u16string_view text_;
  char16_t decimalPoint_;
  size_t at_ = 0;
  size_t tokenStart_ = 0;
  int line_ = 1;
  std::u16string_view lastText_ = u"";  // of the last word, name, literal or comment
  int tokenCount_ = 0;
  bool mayHavePassword_ = false;  // the statement doesn't begin with SELECT
  bool inPassword_ = false;       // behind its IDENTIFIED
  bool lastIsSecret_ = false;
};

}  // namespace engine
