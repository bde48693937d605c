// The tokens of an SQL text in a row, without its comments, each with the number of parentheses
// around it. Any index may be read: beyond the last token stands the end of the text.
#pragma once

#include <algorithm>
#include <vector>

#include "odbc/base/scanner.h"
#include "odbc/base/text.h"
#include "odbc/framework/sql/sql_text.h"

namespace odbc {

using SqlWords = std::initializer_list<std::u16string_view>;

struct SqlToken : KvTokenW {
  int depth = 0;  // a parenthesis itself counts as outside

  bool isWord() const { return kind == token::kWord || kind == token::kName; }
  bool is(std::u16string_view word) const { return kvStrEqualNoCase(text, word); }
  bool isAny(SqlWords words) const {
    return std::ranges::any_of(words, [&](std::u16string_view word) { return is(word); });
  }
};

class SqlTokens {
 public:
  SqlTokens(std::u16string_view text, const QuoteCharacters& quotes) : text_(text) {
    KvScannerW scanner(text);
    scanner.quotes = quotes;
    scanner.skipComments = true;
    int depth = 0;
    for (KvTokenW next; (next = scanner.nextToken(ScanMode::kNames)).kind != token::kEnd;) {
      depth -= next.kind == ')';
      tokens_.push_back({next, depth});
      depth += next.kind == '(';
    }
    tokens_.push_back({{{}, token::kEnd, text.size()}});
  }

  size_t size() const { return tokens_.size() - 1; }
  const SqlToken& operator[](size_t index) const { return tokens_[std::min(index, size())]; }

  // The first of `words` at that depth, from token `from` on; else `size()`.
  size_t find(size_t from, int depth, SqlWords words) const {
    while (from < size() && !(tokens_[from].depth == depth && tokens_[from].isAny(words))) ++from;
    return std::min(from, size());
  }
  // The first token after the opening parentheses.
  size_t firstWord() const {
    size_t first = 0;
    while ((*this)[first].kind == '(') ++first;
    return first;
  }
  // The query's own FROM; `size()` when it has none.
  size_t outerFrom() const { return find(firstWord(), (*this)[firstWord()].depth, {u"FROM"}); }
  bool startsPhrase(size_t index, SqlWords words) const {
    return std::ranges::all_of(words, [&](auto word) { return (*this)[index++].is(word); });
  }
  // Where the clause that token `index` lies in ends: at the first of `words` or with its query.
  size_t endOfClause(size_t index, SqlWords words) const {
    const int depth = (*this)[index].depth;
    const size_t found = find(index, depth, words);
    while (index < found && tokens_[index].depth >= depth) ++index;
    return std::min(index, size());
  }
  size_t endOfTables(size_t index) const {
    return std::min(endOfClause(index, {u"WHERE"}), endOfCondition(index));
  }
  size_t endOfCondition(size_t index) const {
    return endOfClause(index, {u"GROUP", u"HAVING", u"ORDER", u"FOR", u"UNION", u"INTERSECT",
                               u"MINUS", u"EXCEPT", u";"});
  }
  // The text from token `first` up to token `end`, which is left out.
  std::u16string_view textOf(size_t first, size_t end) const {
    if (end <= first) return {};
    return text_.substr((*this)[first].position, (*this)[end - 1].end() - (*this)[first].position);
  }

 private:
  std::u16string_view text_;
  std::vector<SqlToken> tokens_;
};

}  // namespace odbc
