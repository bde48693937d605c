// Walking the tokens of a statement. Strings, quoted names and comments hide what they hold, and
// parentheses tell a query's own clauses from those of its subqueries and function calls.
#include "odbc/framework/sql/sql_text.h"

#include "odbc/base/numbers.h"
#include "odbc/framework/diagnostics.h"
#include "odbc/framework/sql/sql_tokens.h"

namespace odbc {
namespace {

constexpr std::pair<std::u16string_view, StatementType> kFirstWords[] = {
    {u"SELECT", StatementType::kSelect}, {u"INSERT", StatementType::kInsert},
    {u"UPDATE", StatementType::kUpdate}, {u"DELETE", StatementType::kDelete},
    {u"CREATE", StatementType::kCreate}, {u"ALTER", StatementType::kAlter},
    {u"DROP", StatementType::kDrop},     {u"GRANT", StatementType::kGrant},
    {u"REVOKE", StatementType::kRevoke}, {u"WITH", StatementType::kSelect},
};
constexpr std::pair<std::u16string_view, ObjectType> kSecondWords[] = {
    {u"TABLE", ObjectType::kTable},
    {u"INDEX", ObjectType::kIndex},
    {u"VIEW", ObjectType::kView},
    {u"SYNONYM", ObjectType::kSynonym},
};

// Matching ignores case. The end of the text isn't a word either, so an empty statement, or one
// with nothing behind its first word, gives kNone, while a word that isn't in the table gives
// kOther.
template <typename Type, size_t N>
Type classify(const SqlToken& token, const std::pair<std::u16string_view, Type> (&words)[N]) {
  if (!token.isWord()) return Type::kNone;
  for (const auto& [word, type] : words) {
    if (token.is(word)) return type;
  }
  return Type::kOther;
}

// Expects the flags to be cleared beforehand, since it only ever sets them. All but
// hasSeveralTables and forUpdatePosition are raised at any depth, so a GROUP BY inside a subquery
// of the WHERE clause counts too.
void scanQueryClauses(const SqlTokens& tokens, SqlScan& scan) {
  const size_t first = tokens.firstWord();
  const int depth = tokens[first].depth;
  scan.hasWith = tokens[first].is(u"WITH");
  // What the common table expressions do is their own affair.
  for (size_t i = scan.hasWith ? tokens.find(first, depth, {u"SELECT"}) : first; i < tokens.size();
       ++i) {
    scan.hasGroupBy |= tokens.startsPhrase(i, {u"GROUP", u"BY"});
    scan.hasUnion |= tokens[i].is(u"UNION");
    scan.hasIntersect |= tokens[i].is(u"INTERSECT");
    scan.hasHaving |= tokens[i].is(u"HAVING");
    if (tokens[i].depth == 0 && tokens.startsPhrase(i, {u"FOR", u"UPDATE"})) {
      scan.forUpdatePosition = tokens[i].position;
    }
  }
  // A comma or JOIN must stand at the query's own depth and before its tables end, so neither "IN
  // (1,2)" nor "ORDER BY a, b" counts. Without a FROM both sides are `size()` and the answer is
  // no.
  const size_t from = tokens.outerFrom();
  scan.hasSeveralTables = tokens.find(from, depth, {u",", u"JOIN"}) < tokens.endOfTables(from);
}

}  // namespace

bool BaseSqlStringW::scanClauses() {
  // Clears the scan but not the text or its quotes. Without this, a repeated scan would append its
  // markers to the old ones and keep positions from before an edit.
  static_cast<SqlScan&>(*this) = {};
  const SqlTokens tokens(text, quotes);
  const size_t first = tokens.firstWord();
  statementType = classify(tokens[first], kFirstWords);
  objectType = classify(tokens[first + 1], kSecondWords);
  for (size_t i = 0; i < tokens.size(); ++i) {
    if (tokens[i].kind == '?') markers.push_back(tokens[i].position);
  }
  if (statementType == StatementType::kSelect) scanQueryClauses(tokens, *this);
  if (statementType != StatementType::kUpdate && statementType != StatementType::kDelete)
    return true;

  // Without a WHERE this is `size()`, and the reads behind it meet the end token, which matches no
  // word. In "DELETE FROM t WHERE CURRENT OF c" the position becomes 20, the length 12 and the
  // name's position 31.
  const size_t where = tokens.find(0, 0, {u"WHERE"});
  if (!tokens.startsPhrase(where + 1, {u"CURRENT", u"OF"})) return true;
  const SqlToken& name = tokens[where + 3];
  if (name.kind == token::kEnd) return postFailure(SqlState::k42000, message::kCursorNameMissing);
  currentOfPosition = tokens[where + 1].position;
  currentOfLength = name.end() - currentOfPosition;
  cursorNamePosition = name.position;
  return true;
}

// "SELECT a FROM t ORDER BY b DESC, 1" becomes "SELECT a ,b FROM t ORDER BY 2 DESC,1".
int BaseSqlStringW::rewriteOrderBy() {
  // Relies on a current scan for the set operators and the markers. The text is changed only after
  // the whole list has been read, so each early return leaves it untouched.
  const SqlTokens tokens(text, quotes);
  const size_t from = tokens.outerFrom();
  const size_t order = tokens.find(from, 0, {u"ORDER"});
  // Further columns would change what these queries answer.
  if (hasUnion || hasIntersect || tokens.find(0, 0, {u"DISTINCT", u"MINUS", u"EXCEPT"}) < order ||
      !tokens.startsPhrase(order, {u"ORDER", u"BY"}) || tokens[from].depth != 0) {
    return 0;
  }
  // One column more than there are commas. Those inside a call such as f(a, b) lie deeper and
  // don't count.
  int selected = 1;
  for (size_t i = tokens.find(0, 0, {u"SELECT"}); i < from; ++i) {
    selected += tokens[i].kind == ',' && tokens[i].depth == 0;
  }

  const size_t end = tokens.find(order, 0, {u"FOR", u"LIMIT", u"OFFSET", u"FETCH", u";"});
  // Moving a marker would change the order of the parameters.
  if (!markers.empty() && markers.back() > tokens[order].position) return 0;
  std::u16string columns, positions;
  int added = 0;
  // With two columns selected, "c DESC, d" gives the columns ",c,d" and the positions " 3 DESC,4".
  // ASC is dropped because it is the default.
  for (size_t first = order + 2, next; first < end; first = next + 1) {
    next = std::min(tokens.find(first, 0, {u","}), end);
    const bool descending = tokens[next - 1].is(u"DESC");
    const size_t last = next - (descending || tokens[next - 1].is(u"ASC"));
    // Nothing is left of the item, as in "ORDER BY ,".
    if (last <= first) return 0;
    const std::u16string_view item = tokens.textOf(first, last);
    positions += positions.empty() ? u' ' : u',';
    // A lone number is already a position in the select list. New columns go behind the old ones,
    // so it stays valid.
    if (last == first + 1 && tokens[first].kind == token::kNumber) {
      positions += item;
    } else {
      (columns += u',') += item;
      positions += kvFormatNumberW(selected + ++added);
    }
    if (descending) positions += u" DESC";
  }
  if (added == 0) return 0;
  // The later place is edited first: the tokens keep their old offsets, and the one of FROM still
  // holds after a change behind it. The replaced range takes in the blank before a following FOR,
  // hence the blank put back. The scan is renewed once, by `replaceRange`.
  const size_t listStart = tokens[order + 1].end();
  text.replace(listStart, tokens[end].position - listStart, positions + u' ');
  replaceRange(tokens[from].position, 0, columns + u' ');
  return added;
}

// Rescans the whole text, as any edit may shift every position behind it. Views from `cursorName`
// and `tableText` point into the text and must not be used after this.
void BaseSqlStringW::replaceRange(size_t position, size_t length, std::u16string_view replacement) {
  text.replace(position, length, replacement);
  static_cast<void>(scanClauses());  // no edit takes a cursor's name away
}

void BaseSqlStringW::appendForUpdate() { replaceRange(text.size(), 0, u" FOR UPDATE"); }

// Cuts to the end of the text, so a list after OF goes as well. The blank in front of FOR stays.
void BaseSqlStringW::removeForUpdate() {
  if (forUpdatePosition) replaceRange(forUpdatePosition, text.npos, u"");
}

// With the backquote no longer opening a name, each one arrives as a token of its own, while those
// inside other quotes stay hidden. For "SELECT `a` FROM t", `kept` becomes "SELECT a" and `copied`
// 10; what lies behind the last backquote is left in place.
void BaseSqlStringW::removeBackquotes() {
  QuoteCharacters others = quotes;
  std::ranges::replace(others, u'`', 0);
  const SqlTokens tokens(text, others);
  std::u16string kept;
  size_t copied = 0;
  for (size_t i = 0; i < tokens.size(); ++i) {
    if (tokens[i].text != u"`") continue;
    kept.append(text, copied, tokens[i].position - copied);
    copied = tokens[i].end();
  }
  replaceRange(0, copied, kept);
}

// Empty when the scan found no WHERE CURRENT OF, since all three values are then 0.
std::u16string_view BaseSqlStringW::cursorName() const {
  return std::u16string_view(text).substr(cursorNamePosition,
                                          currentOfPosition + currentOfLength - cursorNamePosition);
}

std::u16string_view BaseSqlStringW::tableText() const {
  const SqlTokens tokens(text, quotes);
  const bool updates = tokens[tokens.firstWord()].is(u"UPDATE");
  // The table follows UPDATE or the outer FROM. Without a FROM, `first` lies beyond the end and
  // the result is empty; a parenthesis right behind FROM, as of a derived table, also leaves it
  // empty.
  const size_t first = (updates ? tokens.firstWord() : tokens.outerFrom()) + 1;
  const size_t end = tokens.endOfTables(first - 1);
  size_t next = first;
  // The name goes on while its tokens touch or a dot joins them; a blank otherwise begins an alias.
  while (next < end && !tokens[next].isAny({u"(", u")", u",", u"{"}) &&
         (next == first || tokens[next].position == tokens[next - 1].end() ||
          tokens[next].is(u".") || tokens[next - 1].is(u"."))) {
    ++next;
  }
  return tokens.textOf(first, next);
}

// "S"."T" equals s.t, but t doesn't equal s.t, because no schema is filled in.
bool BaseSqlStringW::namesSameTable(const BaseSqlStringW& other) const {
  const auto bare = [](const BaseSqlStringW& sql) {
    std::u16string name(sql.tableText());
    std::erase_if(name, [](char16_t unit) {
      return std::u16string_view(u"\"`[]").find(unit) != std::u16string::npos;
    });
    return name;
  };
  return kvStrEqualNoCase(bare(*this), bare(other));
}

// In "(SELECT a FROM t) UNION (SELECT a FROM u)" the first word has depth 1 and UNION depth 0, so
// each level from the first word outwards is searched. A UNION in a deeper subquery doesn't
// matter.
bool BaseSqlStringW::readsOneTable() const {
  const SqlTokens tokens(text, quotes);
  for (int depth = tokens[tokens.firstWord()].depth; depth >= 0; --depth) {
    if (tokens.find(0, depth, {u"UNION"}) < tokens.size()) return false;
  }
  return !hasSeveralTables && !tableText().empty();
}

}  // namespace odbc
