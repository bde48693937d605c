// Rewrites "{oj a LEFT OUTER JOIN b ON a.x = b.x}" for data sources that know only the older ways
// to write an outer join: the tables stay in the FROM list, and the condition opens the WHERE
// clause, which keeps the parameter markers in their order.
//
//   kAsterisk      FROM a, b WHERE a.x *= b.x
//   kPlusMarker    FROM a, b WHERE a.x = b.x(+)
//   kOuterKeyword  FROM a, OUTER (b) WHERE a.x = b.x
//
// Our engine reads the clause itself. This is offered to other drivers on the framework.
#include "odbc/framework/connection/connection.h"
#include "odbc/framework/sql/sql_tokens.h"

namespace odbc {
namespace {

constexpr int kDeepestJoin = 64;

class JoinRewriter {
 public:
  JoinRewriter(const SqlTokens& tokens, OuterJoinStyle style) : tokens_(tokens), style_(style) {}

  // Reads the joined tables from token `first` up to `end` into a FROM list.
  bool rewrite(size_t first, size_t end, std::u16string& tables, int nesting = 0) {
    if (nesting > kDeepestJoin) return postFailure(SqlState::k42000);
    size_t join = nextJoin(first, end);
    tables = tokens_.textOf(first, join);
    while (join < end) {
      const size_t inner = join + 3;  // behind LEFT OUTER JOIN
      const size_t on = matchingOn(inner, end);
      if (on == end) return postFailure(SqlState::k42000, message::kOuterJoinOnMissing);
      std::u16string joined;
      if (!rewrite(inner, on, joined, nesting + 1)) return false;

      const Sides sides{{first, join, !tokens_[join].is(u"LEFT")},
                        {inner, on, !tokens_[join].is(u"RIGHT")}};
      const auto listed = [&](const std::u16string& text, const Side& side) {
        return side.optional && style_ == OuterJoinStyle::kOuterKeyword ? u"OUTER (" + text + u')'
                                                                        : text;
      };
      tables = listed(tables, sides.left) + u", " + listed(joined, sides.right);
      join = nextJoin(on, end);
      addCondition(on + 1, join, sides);
    }
    return true;
  }

  const std::u16string& condition() const { return condition_; }

 private:
  struct Side {
    size_t first, end;
    bool optional;  // it supplies NULLs where nothing matches
  };
  struct Sides {
    Side left, right;
  };

  bool isJoin(size_t index) const {
    return tokens_[index].isAny({u"LEFT", u"RIGHT", u"FULL"}) &&
           tokens_.startsPhrase(index + 1, {u"OUTER", u"JOIN"});
  }

  size_t nextJoin(size_t index, size_t end) const {
    while (index < end && !isJoin(index)) ++index;
    return index;
  }

  size_t matchingOn(size_t index, size_t end) const {
    for (int nested = 0; index < end; ++index) {
      nested += isJoin(index);
      if (tokens_[index].is(u"ON") && nested-- == 0) break;
    }
    return std::min(index, end);
  }

  // Whether the column that ends at token `index` is qualified by a table of an optional side.
  bool isOptionalColumn(size_t index, const Sides& sides) const {
    if (index < 2 || !tokens_[index - 1].is(u".") || tokens_[index + 1].is(u".")) return false;
    for (const Side& side : {sides.right, sides.left}) {
      for (size_t i = side.first; i < side.end; ++i) {
        if (tokens_[i].is(tokens_[index - 2].text) && !tokens_[i + 1].is(u"."))
          return side.optional;
      }
    }
    return false;
  }

  // The asterisk stands on the side whose rows are all kept.
  std::u16string markedComparison(size_t index, size_t end, const Sides& sides) const {
    size_t next = index + 1;
    while (next + 2 < end && tokens_[next + 1].is(u".")) next += 2;
    const bool starBefore = isOptionalColumn(next, sides),
               starAfter = isOptionalColumn(index - 1, sides);
    return (starBefore ? u"*" : u"") + std::u16string(tokens_[index].text) +
           (starAfter ? u"*" : u"");
  }

  void addCondition(size_t first, size_t end, const Sides& sides) {
    std::u16string text;
    bool hasOr = false;
    for (size_t i = first; i < end; ++i) {
      const SqlToken& token = tokens_[i];
      hasOr |= token.is(u"OR");
      if (i > first && token.position > tokens_[i - 1].end()) text += u' ';
      const bool compares = token.isAny({u"=", u">=", u"<=", u"!=", u"<>", u">", u"<"});
      text += compares && style_ == OuterJoinStyle::kAsterisk ? markedComparison(i, end, sides)
                                                              : token.text;
      if (style_ == OuterJoinStyle::kPlusMarker && isOptionalColumn(i, sides)) text += u"(+)";
    }
    condition_ += (condition_.empty() ? u"" : u" AND ") + (hasOr ? u'(' + text + u')' : text);
  }

  const SqlTokens& tokens_;
  OuterJoinStyle style_;
  std::u16string condition_;
};

}  // namespace

bool BaseConnection::rewriteOuterJoin(std::u16string& text, OuterJoinStyle style) {
  // From the last clause to the first, since each puts its condition in front.
  for (;;) {
    const SqlTokens tokens(text, quotes);
    size_t open = tokens.size();
    do {
      if (open-- == 0) return true;
    } while (!tokens.startsPhrase(open, {u"{", u"OJ"}));
    size_t close = open;
    for (int braces = 0; (braces += tokens[close].is(u"{") - tokens[close].is(u"}")) > 0;) {
      if (++close >= tokens.size()) return postFailure(SqlState::k42000, message::kEscapeNotEnded);
    }

    JoinRewriter rewriter(tokens, style);
    std::u16string tables;
    if (!rewriter.rewrite(open + 2, close, tables)) return false;
    if (rewriter.condition().empty())
      return postFailure(SqlState::k42000, message::kOuterJoinKeywordsMissing);

    const size_t where = tokens.endOfTables(close);
    const size_t end = tokens.endOfCondition(close);
    std::u16string clause = u" WHERE " + rewriter.condition();
    if (where < end) clause.append(u" AND (").append(tokens.textOf(where + 1, end)) += u')';
    const size_t tablesEnd = tokens[where - 1].end();
    text.replace(tablesEnd, tokens[end - 1].end() - tablesEnd, clause);
    text.replace(tokens[open].position, tokens[close].end() - tokens[open].position, tables);
  }
}

}  // namespace odbc
