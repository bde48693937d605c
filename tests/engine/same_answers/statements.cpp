/*
 * Makes random tables, and random statements that can be written in two ways with the same
 * meaning. Author expands a symbol of kGrammar into a tree of phrases and keeps track of the
 * aliases that may be named at each point. Phrase::write() turns this tree into SQL, plain or as
 * the twin, so both come from the same draws. shorten() cuts the tree down by putting parts of a
 * phrase in its place. Chance comes from the Random passed in alone, which is what lets a seed be
 * repeated.
 */
#include "tests/engine/same_answers/statements.h"

#include <algorithm>
#include <map>
#include <utility>

namespace same_answers {

// A new type is a row here, and $a.NAME one of "num", "text" or "time" below, as is a new function.
// No sum may depend on the order of its rows, so the columns that are summed have binary fractions.
const std::vector<Column> kColumns = {
    {"id", "INTEGER", {}},
    {"k", "INTEGER", {"1", "2", "3", "4"}},
    {"qty", "SMALLINT", {"0", "1", "2", "3", "7", "10", "-1"}},
    {"price", "NUMERIC(10, 2)", {"0.5", "1", "2.5", "3", "99.75", "-1.25"}},
    {"rate", "DECIMAL(6, 3)", {"0.1", "1.005", "2.5", "3", "12.3", "-0.001"}},
    {"paid", "BIT", {"0", "1"}},
    {"w", "DOUBLE", {"0.5", "1", "2", "2.5", "1000000", "-3"}},
    {"len", "DOUBLE", {"0.1", "21.989", "58.07", "0.30000000000000004"}},
    {"s", "VARCHAR(9)", {"'ab'", "'AB'", "'b'", "'abc'", "'a b'", "''", "'2'"}},
    {"mail", "VARCHAR(20)", {"'Anna@x.org'", "'anna@x.org'", "'bo@x.org'", "'Bo@X.org'"}},
    {"code", "VARCHAR(10)", {"'1'", "'2'", "'3'", "'01'", "'10'", "'2.5'", "'2024-02-29'"}},
    {"day", "DATE", {"'2024-01-01'", "'2024-02-29'", "'2023-12-31'", "'2024-05-01'"}},
    {"at",
     "TIMESTAMP",
     {"'2024-01-01 00:00:00'", "'2024-02-29 13:05:00'", "'2023-12-31 23:59:59'"}},
};

namespace {

// In a row, $name stands for any row of that name. The first row of a name has to lead to an end,
// as it is taken where a statement has become long. These have another meaning:
//
//   $table   t1, t2, t3 or a query, and a new alias
//   $1, $2   the tables of this FROM; $ids has the ids of all
//   $0       a table of the enclosing query
//   $a       any table, also of an enclosing query
//   $i, $o   a table of this FROM, and another table
//
// Of [a|b] the twin has b, and ?3? is a parameter with that value. What stands before a semicolon
// makes the view v for the rest. The tables of $1 and its like follow FROM and a blank, not FROM(.
const std::map<std::string_view, std::vector<std::string_view>> kGrammar = {
    {"query",
     {"SELECT $ids FROM $table WHERE $where",
      "SELECT $ids FROM $table WHERE $where",
      "SELECT $ids FROM $list WHERE $where",
      "SELECT $ids FROM $list WHERE $where",
      "SELECT $ids FROM $table LEFT JOIN $table ON $where",
      "SELECT $ids FROM $table LEFT JOIN $table ON $where WHERE $where",
      "SELECT $ids FROM $table JOIN $table ON $where LEFT JOIN $table ON $where",
      "SELECT $ids FROM $table LEFT JOIN $table ON $where[ JOIN|,] $table [ON|WHERE] $where",
      "SELECT $1.k, COUNT(*), SUM($1.qty), AVG($1.w), MAX($1.s) FROM $list WHERE $where "
      "GROUP BY $1.k",
      "SELECT $1.s, COUNT(DISTINCT $1.k), MIN($1.day) FROM $list WHERE $where GROUP BY $1.s HAVING "
      "COUNT(*) > 1",
      "SELECT [SUM|MIN]($1.qty) FROM $table WHERE $1.id = 3 AND $where",
      "SELECT $1.k, $1.id, $2.id FROM $pair WHERE $1.k = $2.k AND $alone "
      "ORDER BY [$1.k, $1.id DESC, $2.id|$1.k * 10000 - $1.id * 100 + $2.id]",
      "SELECT $1.id, $amount[| + 0] FROM $table WHERE $where",
      "SELECT $1.id, [|SUM(]$amount[|)] FROM $table WHERE $where[| GROUP BY $1.id]",
      "SELECT [|* FROM(SELECT ]$1.id, $amount[| n] FROM $table WHERE $where[|) x1]",
      "SELECT n * 3.0 FROM(SELECT [|DISTINCT ]$1.id, $amount n FROM $table WHERE $where) x1",
      "SELECT [DISTINCT |]n FROM(SELECT $amount n FROM $table WHERE $where) x1[| GROUP BY n]",
      "SELECT $ids FROM $pair WHERE $amount $sign $num[| + 0]",
      "[|CREATE VIEW v AS SELECT * FROM(]SELECT $1.id, $amount[| n] FROM $changed[|) x1; SELECT * "
      "FROM v]",
      "CREATE VIEW v AS SELECT * FROM(SELECT $1.id, $amount n FROM $changed) x1; "
      "SELECT x1.id FROM v x1, v x2 WHERE x1.id = x2.id AND [x1.n = x2.n + 0|x1.n IS NOT NULL]",
      "SELECT DISTINCT $num, $text FROM $list WHERE $where",
      "SELECT COUNT(*) FROM $list WHERE $where",
      "SELECT $ids FROM $list WHERE $where[| HINT JOIN QUERY ORDER]",
      "$keys UNION $keys",
      "$keys UNION ALL $keys",
      "SELECT $ids FROM $pair WHERE [$1.mail = $2.mail|$2.mail = $1.mail] AND $alone",
      "SELECT $ids FROM $pair WHERE [$1.s = $2.s|$2.s = $1.s] AND $alone",
      "SELECT $ids FROM $pair WHERE [$1.code > $2.k|$2.k < $1.code] AND $alone",
      "SELECT $ids FROM $pair WHERE $1.k = [1|?1?] AND $1.k = $2.code AND $alone",
      "SELECT $ids FROM $table[,| LEFT JOIN] $table [WHERE $1.k = $2.k (+) AND|ON $1.k = $2.k "
      "WHERE] $alone",
      "SELECT $ids FROM $table[,| LEFT JOIN] $table[,| ON $1.k = $2.k LEFT JOIN] $table [WHERE "
      "$2.qty = $3.k (+) AND $1.k = $2.k (+) AND|ON $2.qty = $3.k WHERE] $alone"}},
    {"keys", {"SELECT $1.k FROM $list WHERE $where"}},
    {"change",
     {"UPDATE $changed SET qty = 99 WHERE $where", "DELETE FROM $changed WHERE $where",
      "INSERT INTO t1 SELECT * FROM $table WHERE $where"}},
    {"list", {"$pair", "$pair", "$table, $table, $table"}},
    {"pair", {"$table, $table"}},
    {"source",
     {"t1", "t2", "t3", "t1", "t2", "t3", "t1", "t2", "t3", "(SELECT * FROM $table WHERE $where)"}},
    {"where",
     {"$cond", "$link", "$filter", "$link AND $filter", "$link AND $filter", "$link AND $filter",
      "$link AND $link AND $filter", "$link AND $link", "$link AND $cond", "$cond AND $cond",
      "$matches", "$link AND $matches", "$filter AND $matches"}},
    {"matches",
     {"EXISTS ($rows)", "NOT EXISTS ($rows)",
      "[$0.k NOT IN (SELECT $1.qty|NOT EXISTS (SELECT *] FROM $table WHERE [|($1.qty = $0.k OR "
      "$1.qty IS NULL OR $0.k IS NULL) AND ]($where))"}},
    {"alone", {"$i.id >= 0", "$filter"}},
    {"link",
     {"$i.k = $o.k", "$i.k = $o.k", "$i.k = $o.k", "$i.k = $o.qty", "$i.qty = $o.k", "$i.s = $o.s",
      "$i.mail = $o.mail", "$i.price = $o.w", "$i.day = $o.day", "$i.w = $o.qty",
      "$i.k + 1 = $o.qty", "YEAR($i.day) = YEAR($o.day)", "$i.qty > $o.qty",
      "$i.price BETWEEN $o.k AND $o.qty", "$i.k <> $o.k"}},
    {"filter",
     {"$i.k = $given", "$i.qty > $given", "$i.price <= $given", "$i.s = [?'ab'?|'ab']",
      "$i.day > ['2024-01-01'|?'2024-01-01'?]", "YEAR($i.day) = 2024", "$i.qty * $i.price > 3",
      "LEFT($i.s, 1) = 'a'", "$i.day < '2024-02-01'", "$i.s LIKE $pattern", "$i.price <= $i.w",
      "$i.k IN (1, 3)", "$i.w BETWEEN 1 AND 3", "$i.paid = 1", "$i.rate > 0.1", "$i.s IS NULL"}},

    {"given", {"[1|?1?]", "[?2?|2]", "[?2.5?|2.5]", "[?3?|3]"}},
    {"cond",
     {"$filter",
      "$filter",
      "$test",
      "$test",
      "$test",
      "$num BETWEEN $num AND $num",
      "$num IN ($number, $number, $number)",
      "$num NOT IN ($number, $number)",
      "$num IS NULL",
      "$text LIKE $pattern",
      "$text IN ('ab', 'B', '2')",
      "$text IS NOT NULL",
      "$time BETWEEN $time AND $time",
      "$link",
      "$a.code $sign $num",
      "$a.code $sign $time",
      "$a.paid = $num",
      "NOT ($cond)",
      "($cond OR $cond)",
      "$cond AND $cond",
      "EXISTS ($rows)",
      "NOT EXISTS ($rows)",
      "EXISTS ($rows)",
      "NOT EXISTS ($rows)",
      "$num IN ($numbers)",
      "$num NOT IN ($numbers)",
      "$num $sign ANY ($numbers)",
      "$num $sign ALL ($numbers)",
      "$num $sign ($figure)",
      "$text IN ($texts)",
      "$text NOT IN ($texts)",
      "$a.mail = 'anna@x.org'",
      "$a.mail IN ($mails)",
      "$a.mail NOT IN ($mails)"}},
    {"test", {"$num $sign $num", "$num $sign $num", "$text $sign $text", "$time $sign $time"}},
    {"sign", {"=", "=", "<>", "<", "<=", ">", ">="}},
    {"pattern", {"'a%'", "'%b'", "'_b%'", "'%'", "'AB'"}},

    {"rows", {"SELECT * FROM $table WHERE $where", "SELECT 1 FROM $pair WHERE $where"}},
    {"numbers",
     {"SELECT $1.k FROM $table WHERE $where", "SELECT $num FROM $table WHERE $where",
      "SELECT $num FROM $pair WHERE $where", "SELECT $1.k FROM $table WHERE $alone",
      "SELECT $1.qty FROM $table WHERE $alone",
      "SELECT MAX($1.qty) FROM $table WHERE $where GROUP BY $1.k"}},
    {"mails", {"SELECT $1.mail FROM $table WHERE $alone"}},
    {"texts", {"SELECT $1.s FROM $table WHERE $where", "SELECT $text FROM $table WHERE $where"}},
    {"figure",
     {"SELECT MAX($num) FROM $table WHERE $where", "SELECT COUNT(*) FROM $pair WHERE $where",
      "SELECT AVG($1.price) FROM $table WHERE $where",
      "SELECT SUM($1.qty) FROM $table WHERE $where"}},

    {"num",
     {"$a.k", "$a.k", "$a.qty", "$a.qty", "$a.price", "$a.rate", "$a.w", "$a.len", "$number",
      "$number", "$sum"}},
    {"number", {"1", "2", "3", "0", "2.5", "-1", "10", "100", "0.1", "1.1"}},
    {"sum",
     {"$num + $num", "$num - $num", "$num * $num", "$num / 2", "ABS($num)", "ROUND($num, 1)",
      "FLOOR($num)", "IFNULL($num, 0)", "CAST($num AS INTEGER)", "CAST($num AS NUMERIC(9, 1))",
      "MOD($a.k, 3)", "YEAR($time)", "MONTH($time)", "DAYOFMONTH($time)", "LENGTH($text)",
      "CASE WHEN $test THEN $num ELSE $num END"}},
    {"amount",
     {"$num / 7.0", "$num * 1.19", "$amount * $num", "$amount / 60.0", "$amount + $num",
      "ROUND($amount, 2)", "IFNULL($amount, 0)", "CASE WHEN $test THEN $amount ELSE $num END",
      "$sum"}},
    {"text",
     {"$a.s", "$a.s", "$a.s", "$a.code", "'ab'", "'b'", "''", "LEFT($text, 1)", "UPPER($text)",
      "LTRIM($text)", "SUBSTRING($text, 2, 1)", "IFNULL($text, 'ab')", "$text || 'b'",
      "CAST($a.k AS VARCHAR(9))", "CAST($a.day AS VARCHAR(7))"}},
    {"time",
     {"$a.day", "$a.day", "$a.at", "{d '2024-02-29'}", "{ts '2024-02-29 13:05:00'}", "$a.day + 1",
      "DATEADD(month, 1, $a.day)", "IFNULL($a.day, {d '2024-01-01'})"}},
};

// Beyond this depth the first row is taken: $where leads to $cond, $filter, $i.k = $given and a
// number, and ends. Otherwise $num and $sum could call each other without end.
constexpr int kDeepest = 7;

// Gives 0 to end - 1, and end may not be 0. A remainder is the same everywhere, while the results
// of std::uniform_int_distribution may differ between libraries.
size_t below(size_t end, Random& random) { return random() % end; }

class Author {
 public:
  explicit Author(Random& random) : random_(random) {}

  // A row with FROM is a query and gets a scope of its own, which is dropped at the end. Other
  // rows, such as conditions, are written in the scope they stand in.
  Phrase choose(std::string_view symbol) {
    const std::vector<std::string_view>& rows = kGrammar.at(symbol);
    std::string_view row = rows[depth_ > kDeepest ? 0 : below(rows.size(), random_)];
    // A query is written from FROM on, as that has the tables for what it selects.
    const size_t from = row.find(" FROM ");
    if (from == row.npos) return write(symbol, row);
    const Scope enclosing = scope_;
    // Has to come before own is moved, as it draws from the tables of the enclosing query. At the
    // top and in a derived table there are none, and outer stays empty.
    if (!scope_.aliases.empty()) scope_.outer = aliasFor("i");
    // If the enclosing query has a and b, own becomes 2 and visible 0, so c may be compared with
    // both. One level deeper own is 3 and visible 2: d sees c, but no longer a and b.
    scope_.visible = std::exchange(scope_.own, scope_.aliases.size());
    Phrase end = write(symbol, row.substr(from));
    // The selected values name this FROM's tables alone, while the conditions may also name the
    // enclosing query's.
    scope_.visible = scope_.own;
    Phrase phrase = write(symbol, row.substr(0, from));
    phrase.text += end.text;
    // Parts have to lie in the order of their marks in the text, so those of the SELECT come first
    // although they were written last.
    std::ranges::move(end.parts, std::back_inserter(phrase.parts));
    // nextAlias_ is not part of the scope and goes on counting, so a later table does not get a
    // letter of this query.
    scope_ = enclosing;
    return phrase;
  }

 private:
  struct Scope {
    std::vector<std::string> aliases;
    size_t own = 0;      // where those of this FROM begin
    size_t visible = 0;  // those that may be named: also of the enclosing query, but of no other
    std::string outer;   // one of the enclosing query
  };

  // In $1.k the name is 1, and .k remains text. A symbol or a table becomes a part with a mark in
  // the text, while an alias is written straight into the text.
  Phrase write(std::string_view symbol, std::string_view row) {
    Phrase phrase{.symbol = symbol};
    ++depth_;
    while (!row.empty()) {
      const size_t sign = std::min(row.find('$'), row.size());
      phrase.text += row.substr(0, sign);
      row.remove_prefix(std::min(sign + 1, row.size()));
      const auto end = std::ranges::find_if_not(row, isalnum);
      const std::string_view name(row.begin(), end);
      row.remove_prefix(name.size());
      if (kGrammar.contains(name)) {
        phrase.text += Phrase::kPart;
        phrase.parts.push_back(choose(name));
      } else if (name == "table") {
        phrase.text += Phrase::kPart;
        phrase.parts.push_back(chooseTable());
      } else if (!name.empty()) {
        phrase.text += aliasFor(name);
      }
    }
    --depth_;
    // In the grammar no AND follows these two. After a $cond one may, and (x) OR f AND (y) would
    // no longer ask for y.
    if (symbol == "where" || symbol == "alone") phrase.neverTrue = neverTrue();
    return phrase;
  }

  // A subquery also names the enclosing query, or it would be run once for all rows.
  std::string neverTrue() const {
    // Ids count from 0, so neither c.id < 0 nor c.id + a.id < 0 holds for a row. The NULL id of an
    // outer join does not make it true either.
    const std::string also = scope_.outer.empty() ? "" : " + " + scope_.outer + ".id";
    return scope_.aliases.back() + ".id" + also + " < 0";
  }

  // A source may be a query, which cannot name the tables beside it, so it is written in an empty
  // scope. Its own tables take their letters first: (SELECT * FROM t1 a WHERE ...) b.
  Phrase chooseTable() {
    Scope enclosing;
    std::swap(enclosing, scope_);
    Phrase table = choose("source");
    std::swap(enclosing, scope_);
    scope_.aliases.push_back(std::string(1, nextAlias_++));
    table.text += " " + scope_.aliases.back();
    return table;
  }

  std::string aliasFor(std::string_view name) {
    std::vector<std::string>& aliases = scope_.aliases;
    if (name == "changed")
      return aliases.emplace_back("t" + std::to_string(1 + below(kTables, random_)));
    // This FROM must have a table by now, or below() divides by 0; that is why choose() writes
    // FROM first. The draw is made even for names that do not use it, so moving it changes what a
    // seed gives.
    const size_t own = scope_.own + below(aliases.size() - scope_.own, random_);
    if (name == "0") return scope_.outer;
    if (isdigit(name.front())) return aliases[scope_.own + name.front() - '1'];
    if (name == "i") return aliases[last_ = own];
    const size_t any = scope_.visible + below(aliases.size() - scope_.visible, random_);
    // Half of the time this is a table of this FROM, otherwise one of all that are visible.
    if (name == "a") return aliases[below(2, random_) ? own : any];
    // Looks for another table than $i took. With a, b and c visible, b gives way to a, and a to c.
    // A lone table is compared with itself.
    if (name == "o")  // follows an $i
      return any != last_             ? aliases[any]
             : last_ > scope_.visible ? aliases[last_ - 1]
                                      : aliases.back();
    std::string ids;
    for (size_t i = scope_.own; i < aliases.size(); ++i)
      ids += (ids.empty() ? "" : ", ") + aliases[i] + ".id";
    return ids;
  }

  Random& random_;
  Scope scope_;
  size_t last_ = 0;
  char nextAlias_ = 'a';
  int depth_ = 0;
};

// Tries to put something from inside the phrase in its place, and if nothing there still fails,
// does the same within each part. It stops at the first success and otherwise leaves the phrase as
// it was. So x AND y can become x. A part that does not fit makes bad SQL, which fails() has to
// turn down.
bool shortenOnce(Phrase& phrase, const std::function<bool()>& fails) {
  std::vector<Phrase> parts = phrase.parts;
  // The list grows while it is walked: parts of a rejected part go to its end, so larger pieces
  // are tried before the smaller ones in them.
  for (size_t i = 0; i < parts.size(); ++i) {
    std::swap(phrase, parts[i]);
    if (fails()) return true;
    std::swap(phrase, parts[i]);
    // This is a copy because the insertion may move the elements of parts while they are read.
    const std::vector<Phrase> smaller = parts[i].parts;
    parts.insert(parts.end(), smaller.begin(), smaller.end());
  }
  return std::ranges::any_of(phrase.parts, [&](Phrase& part) { return shortenOnce(part, fails); });
}

}  // namespace

Tables randomTables(Random& random) {
  Tables tables;
  for (std::vector<Row>& rows : tables) {
    rows.resize(3 + below(28, random));
    for (size_t i = 0; i < rows.size(); ++i) {
      // A column without values is the id and gets the row's number from 0, never NULL, as
      // neverTrue() needs it. Elsewhere about one cell in six is NULL.
      for (const auto& [name, type, values] : kColumns) {
        rows[i].push_back(values.empty()          ? std::to_string(i)
                          : below(6, random) == 0 ? "NULL"
                                                  : values[below(values.size(), random)]);
      }
    }
  }
  return tables;
}

std::string Phrase::write(bool asTwin) const {
  std::vector<std::string> texts;
  for (const Phrase& part : parts) texts.push_back(part.write(asTwin));
  // For the twin t1 a, t2 b becomes t2 b, t1 a. The aliases move with their tables, so the
  // conditions still fit.
  if (asTwin && (symbol == "list" || symbol == "pair")) std::ranges::reverse(texts);
  std::string written;
  bool isAlternative = false, isWanted = true;
  for (size_t next = 0; const char character : text) {
    if (character == '[' || (character == '|' && isAlternative)) {
      // exchange() gives false at [ and true at |, so of [1|?1?] the plain statement gets 1 and
      // the twin ?1?. Outside brackets a | is text, as in $text || 'b'.
      isWanted = asTwin == std::exchange(isAlternative, true);
    } else if (character == ']') {
      isAlternative = !(isWanted = true);
    } else {
      // The count moves on for an unwanted part too, to stay in step with the marks.
      const std::string piece = character == kPart ? texts[next++] : std::string(1, character);
      if (isWanted) written += piece;
    }
  }
  // The twin of a.k = 1 is (a.k = 1) OR a.id < 0. If x AND stands before it, AND binds first,
  // which changes nothing as the last condition is never true.
  return asTwin && !neverTrue.empty() ? "(" + written + ") OR " + neverTrue : written;
}

Phrase randomStatement(Random& random, bool mayChange) {
  // One statement in twenty changes rows. Where that is not allowed no number is drawn for it, so
  // a seed gives other statements for data files than for the store.
  return Author(random).choose(mayChange && below(20, random) == 0 ? "change" : "query");
}

// Each success leaves a smaller tree, so the loop ends, and then no single replacement keeps the
// failure.
void shorten(Phrase& statement, const std::function<bool()>& fails) {
  while (shortenOnce(statement, fails)) continue;
}

}  // namespace same_answers
