// Parsing and running the test driver's SQL.
#include "tests/support/driver/database.h"

#include <numeric>

#include "odbc/base/numbers.h"
#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/conversion/results.h"
#include "odbc/framework/sql/sql_tokens.h"
#include "platform/text.h"

namespace testdriver {

using namespace odbc;

namespace {

// Turns SQL text into `Command`s and runs them on tables held in memory. `parse` reads the whole
// text before anything runs, so a syntax error in a later statement stops the earlier ones too.
// `describe` gives a result's columns without running the command, and `run` builds on the same
// `resultOver`. Literals stay text until `run` converts them to the type of their column, and
// comparisons go through `Value::as` and `Value::text` as well. Errors leave as exceptions, either
// `SqlError` or `ConversionError`.
constexpr TypeName kTypeNames[] = {
    {u"BIT", SQL_BIT, 1},
    {u"TINYINT", SQL_TINYINT, 3},
    {u"BIGINT", SQL_BIGINT, 19},
    {u"BLOB", SQL_LONGVARBINARY, 1 << 30},
    {u"VARBINARY", SQL_VARBINARY, 8000},
    {u"CLOB", SQL_LONGVARCHAR, 1 << 30},
    {u"CHAR", SQL_CHAR, 255},
    {u"DECIMAL", SQL_DECIMAL, 38},
    {u"INTEGER", SQL_INTEGER, 10},
    {u"SMALLINT", SQL_SMALLINT, 5},
    {u"REAL", SQL_REAL, 7},
    {u"DOUBLE", SQL_DOUBLE, 15},
    {u"VARCHAR", SQL_VARCHAR, 8000},
    {u"DATE", SQL_TYPE_DATE, 10},
    {u"TIME", SQL_TYPE_TIME, 8},
    {u"TIMESTAMP", SQL_TYPE_TIMESTAMP, 26},
    {u"NVARCHAR", SQL_WVARCHAR, 4000},
    {u"NCLOB", SQL_WLONGVARCHAR, 1 << 30},
    {u"GUID", SQL_GUID, 16},
};

// A recursive descent parser without backtracking: `next_` only moves forward, so a method must
// test the current token before it consumes it.
class Parser {
 public:
  explicit Parser(std::u16string_view text) : tokens_(text, {u'\'', u'"', 0}) {}

  std::vector<Command> commands() {
    std::vector<Command> all;
    // A trailing ";" is allowed: after "DELETE FROM t;" `next_` equals the number of tokens, and
    // the loop ends with one command. Tokens left over without a ";" are refused below.
    do all.push_back(command());
    while (take(u";") && next_ < tokens_.size());
    if (next_ < tokens_.size()) refuse();
    return all;
  }

 private:
  // Reports the token at `next_`, so it has to be called before the offending token is consumed.
  [[noreturn]] void refuse() {
    throw SqlError{u"42000", u"Syntax error at '" + std::u16string(tokens_[next_].text) + u"'."};
  }
  // Moves on only if the word matches; the incremented index is not zero, so the result is then
  // true.
  bool take(std::u16string_view word) { return tokens_[next_].is(word) && ++next_; }
  void expect(std::u16string_view word) {
    if (!take(word)) refuse();
  }
  // Reads one item at least; an empty list is left to `item` to refuse.
  template <typename Item>
  auto list(Item item, std::u16string_view separator = u",") {
    std::vector<decltype((this->*item)())> items;
    do items.push_back((this->*item)());
    while (take(separator));
    return items;
  }
  template <typename Item>
  auto group(Item item) {
    expect(u"(");
    auto items = list(item);
    expect(u")");
    return items;
  }

  std::u16string name() {
    if (!tokens_[next_].isWord() && !tokens_[next_].text.starts_with(u'"')) refuse();
    return kvStrUnquoteW(tokens_[next_++].text, u'"');
  }
  int number() { return std::stoi(platform::toUtf8(tokens_[next_++].text)); }

  // Parameters are numbered from 1, so that 0 can mark a literal. NULL is a literal without bytes.
  Operand operand() {
    if (take(u"?")) return {++markers_};
    if (take(u"NULL")) return {};
    const std::string sign = take(u"-") ? "-" : "";
    const SqlToken& token = tokens_[next_];
    if (token.isWord() || token.kind == token::kEnd) refuse();
    ++next_;
    // The literal keeps the default long text type of `Value`, whatever it looks like: -5 becomes
    // the text "-5", and `Value::as` gives it a real type later.
    return {0, {.bytes = sign + platform::toUtf8(kvStrUnquoteW(token.text, u'\''))}};
  }

  Column definition() {
    Column column{name()};
    // The predicate consumes the type's name as it matches. The search stops there, so exactly one
    // token is taken.
    const auto known =
        std::ranges::find_if(kTypeNames, [&](auto& type) { return take(type.name); });
    if (known == std::end(kTypeNames)) refuse();
    column.type = {known->type, known->size};
    // This default holds only without parentheses: TIMESTAMP has scale 6, TIMESTAMP(26) has 0 and
    // TIMESTAMP(26, 3) has 3.
    if (known->type == SQL_TYPE_TIMESTAMP) column.type.scale = 6;
    if (tokens_[next_].is(u"(")) {
      const std::vector<int> sizes = group(&Parser::number);
      column.type.size = sizes.front();
      column.type.scale = sizes.size() > 1 ? sizes.back() : 0;
    }
    column.likeOnly = take(u"LIKEONLY");
    column.type.isUnsigned = take(u"UNSIGNED");
    return column;
  }

  // Parentheses enclose a single term: "(a = 1) AND (b = 2)" is accepted, "(a = 1 AND b = 2)" is
  // refused at AND.
  Term term() {
    const bool enclosed = take(u"(");
    Term term{name()};
    if (take(u"IS")) {
      expect(u"NULL");
      term.kind = Term::kIsNull;
    } else {
      term.kind = take(u"LIKE") ? Term::kLike : (expect(u"="), Term::kEquals);
      term.operand = operand();
      if (take(u"ESCAPE")) term.escape = operand().literal.text()[0];
    }
    if (enclosed) expect(u")");
    return term;
  }

  // Fills either `cursor` or `where`. Without a WHERE both stay empty, and `run` then takes every
  // row that is not deleted.
  void where(Command& command) {
    if (!take(u"WHERE")) return;
    if (take(u"CURRENT")) {
      expect(u"OF");
      command.cursor = name();
    } else {
      command.where = list(&Parser::term, u"AND");
    }
  }

  Command select() {
    // The first token decides: a word, a quoted name or * begins a column list, anything else a
    // list of values.
    if (!tokens_[next_].isWord() && !tokens_[next_].is(u"*") &&
        !tokens_[next_].text.starts_with(u'"')) {
      return {.kind = Command::kValues, .operands = list(&Parser::operand)};
    }
    Command command;
    if (!take(u"*")) command.columns = list(&Parser::name);
    expect(u"FROM");
    // Returns at once, so the column list read before is dropped, and a WHERE after the series is
    // refused as leftover text.
    if (take(u"series")) return {.kind = Command::kSeries, .operands = group(&Parser::operand)};
    command.table = name();
    where(command);
    // The operand is read only to get past it. A ? here still takes a parameter number.
    if (take(u"ORDER") && take(u"BY")) operand();
    if (take(u"FOR")) expect(u"UPDATE");
    return command;
  }

  Command command() {
    if (take(u"SELECT")) return select();
    if (take(u"WAIT")) return {Command::kWait};
    Command command;
    if (take(u"CALL")) {
      command = {Command::kCall, name()};
      command.operands = group(&Parser::operand);
    } else if (take(u"CREATE") && take(u"TABLE")) {
      command = {Command::kCreate, name(), group(&Parser::definition)};
    } else if (take(u"INSERT") && take(u"INTO")) {
      command = {Command::kInsert, name()};
      if (tokens_[next_].is(u"(")) command.columns = group(&Parser::name);
      expect(u"VALUES");
      command.operands = group(&Parser::operand);
    } else if (take(u"DELETE") && take(u"FROM")) {
      command = {Command::kDelete, name()};
    } else {
      expect(u"UPDATE");
      command = {Command::kUpdate, name()};
      expect(u"SET");
      do {
        const SqlToken& column = tokens_[next_];
        command.columns.push_back(name());
        expect(u"=");
        // An assignment of a column to itself is dropped, so that names and operands stay paired:
        // "SET a = a, b = 5" leaves the column b and the operand 5. If nothing is left, `run`
        // still counts the matching rows but changes no value.
        if (take(column.text))  // a=a
          command.columns.pop_back();
        else
          command.operands.push_back(operand());
      } while (take(u","));
    }
    where(command);
    return command;
  }

  SqlTokens tokens_;
  size_t next_ = 0;
  // Counts through the whole text, not per statement: in "DELETE FROM t WHERE a = ?; DELETE FROM t
  // WHERE a = ?" the second marker is parameter 2.
  int markers_ = 0;
};

// The reference points into the command or the parameters, so both must outlive it. A parameter
// that was not supplied makes `at` throw.
const Value& valueOf(const Operand& operand, const std::vector<Value>& parameters) {
  return operand.parameter ? parameters.at(operand.parameter - 1) : operand.literal;
}

bool holds(const Term& term, const Table& table, const Row& row,
           const std::vector<Value>& parameters) {
  const size_t index = table.find(term.column);
  const Value stored{table.columns[index].type, row.values[index]};
  const Value& given = valueOf(term.operand, parameters);
  if (term.kind == Term::kIsNull) return !stored.bytes;
  // As in SQL, a comparison with NULL on either side does not hold, not even NULL = NULL. IS NULL
  // must therefore be answered before.
  if (!stored.bytes || !given.bytes) return false;
  // The given value takes the column's type first, so that both sides are formatted by the same
  // rules. A LIKE pattern stays as it is, since "1%" could not become an INTEGER.
  if (term.kind == Term::kEquals)
    return stored.text() == Value{stored.type, given.as(stored.type)}.text();
  return kvStrLikeW(platform::toUtf16(stored.text()), platform::toUtf16(given.text()),
                    {.escape = term.escape, .exactLengths = true});
}

// No names means all columns in order. For a table (a, b, c) that gives 0, 1, 2, while the names
// c, a give 2, 0; `iota` then runs over an empty vector.
Result resultOver(std::shared_ptr<Table> table, const std::vector<std::u16string>& names = {}) {
  Result result{table, std::vector<size_t>(names.empty() ? table->columns.size() : 0)};
  std::iota(result.columns.begin(), result.columns.end(), 0);
  for (const std::u16string& name : names) result.columns.push_back(table->find(name));
  return result;
}

}  // namespace

std::span<const TypeName> typeNames() { return kTypeNames; }

std::vector<Command> parse(std::u16string_view text) { return Parser(text).commands(); }

std::string Value::text() const {
  if (!bytes) return "NULL";
  if (kind() == BaseValueKind::kChar) return *bytes;
  // Binary data doubles in length, as each byte becomes two hex digits; the 128 leave room for
  // short values that grow, such as numbers and timestamps.
  std::string text(2 * bytes->size() + 128, 0);
  SQLLEN length = 0;
  BaseOutString output(text.data(), text.size(), &length);
  if (!ResultConverter({}, type, kind(), SQL_C_CHAR).convert(bytes->data(), bytes->size(), output))
    throw ConversionError();
  return text.substr(0, length);
}

// Converts by way of the text, whatever the own type is. NULL returns first, because `text` would
// turn it into the word "NULL".
Bytes Value::as(const SqlTypeDescription& other) const {
  if (!bytes) return std::nullopt;
  const std::string source = text();
  // The extra room lets a short text such as "5" grow into a fixed-size form; `resize` then cuts
  // the buffer to the length written.
  std::string target(source.size() + sizeof(BaseDigitRecord), 0);
  const auto length = baseConvertCToSql({}, {SQL_C_CHAR, source.data(), source.size()}, other,
                                        baseTransferKind(other.sqlType, other.isUnsigned), target);
  if (!length) throw ConversionError();
  target.resize(*length);
  Value{other, target}.checkSize();
  return target;
}

// A size of 0 sets no limit, and NULL, long types and types that are not text pass too. VARCHAR(3)
// refuses 'abcd', since 4 > 3.
void Value::checkSize() const {
  if (bytes && type.size && isCharacterType(type.sqlType) && !isLongType(type.sqlType) &&
      kvCharCount(*bytes) > type.size) {
    throw SqlError{u"22001", u"The text is too long."};
  }
}

// Ignores case, and the first match wins if names repeat. An unknown name throws, so callers can
// use the index unchecked.
size_t Table::find(std::u16string_view column) const {
  for (size_t i = 0; i < columns.size(); ++i) {
    if (kvStrEqualNoCase(columns[i].name, column)) return i;
  }
  throw SqlError{u"42S22", u"No column " + std::u16string(column) + u'.'};
}

// The new row holds a NULL for each column that the table has now. The reference stays valid while
// `rows` grows, because the rows are allocated one by one.
Row& Table::addRow() {
  return *rows.emplace_back(std::make_shared<Row>(Row{std::vector<Bytes>(columns.size())}));
}

std::shared_ptr<Table> Database::find(std::u16string_view name) {
  const auto found = tables.find(kvStrUpperW(name));
  if (found == tables.end()) throw SqlError{u"42S02", u"No table " + std::u16string(name) + u'.'};
  return found->second;
}

std::optional<Result> Database::describe(const Command& command) {
  // The types of these columns come from the parameters, which are not known before `run`.
  if (command.kind == Command::kValues) return std::nullopt;
  if (command.kind == Command::kSelect) return resultOver(find(command.table), command.columns);
  if (command.kind != Command::kSeries) return Result();
  Result series = resultOver(std::make_shared<Table>(Table{u"series",
                                                           {{u"id", {SQL_INTEGER}},
                                                            {u"amount", {SQL_INTEGER}},
                                                            {u"ratio", {SQL_DOUBLE}},
                                                            {u"label", {SQL_VARCHAR, 16}}}}));
  series.generated = true;
  return series;
}

Result Database::run(const Command& command, const std::vector<Value>& parameters, Row* current) {
  switch (command.kind) {
    case Command::kCall:
    case Command::kWait: return {.count = -1};
    case Command::kCreate:
      // Replaces a table of the same name. Results that still hold the old one keep it alive.
      tables[kvStrUpperW(command.table)] =
          std::make_shared<Table>(Table{command.table, command.definitions});
      return {.count = -1};
    case Command::kSeries: {
      Result series = *describe(command);
      series.count = std::stoll(valueOf(command.operands[0], parameters).text());
      return series;
    }
    case Command::kValues: {
      const auto table = std::make_shared<Table>();
      Row& row = table->addRow();
      for (const Operand& operand : command.operands) {
        // The table began without columns and its row without values; both grow together here, and
        // `resultOver` has to wait until they are complete.
        table->columns.push_back({u"", valueOf(operand, parameters).type});
        row.values.push_back(valueOf(operand, parameters).bytes);
      }
      Result result = resultOver(table);
      result.rows = table->rows;
      result.count = 1;
      return result;
    }
    default: break;
  }

  const std::shared_ptr<Table> table = find(command.table);
  Result result = resultOver(table, command.columns);
  std::vector<Bytes> values;
  // All values are converted before a row is touched, so a failed conversion leaves the table as
  // it was. Too few values are accepted: INSERT INTO t VALUES (1) leaves the other columns NULL.
  for (const Operand& operand : command.operands) {
    if (values.size() == result.columns.size()) throw SqlError{u"21S01", u"Too many values."};
    values.push_back(
        valueOf(operand, parameters).as(table->columns[result.columns[values.size()]].type));
  }
  if (command.kind == Command::kInsert) {
    table->addRow();
    // The new row becomes the only match, so the loop at the end fills it like an updated one.
    result.rows = {table->rows.back()};
  } else {
    // The matches are collected before any of them changes, so an update cannot affect its own
    // condition. With a cursor but no `current`, no row matches.
    std::ranges::copy_if(table->rows, std::back_inserter(result.rows), [&](const auto& row) {
      return !row->deleted && (command.cursor.empty() || row.get() == current) &&
             std::ranges::all_of(command.where, [&](const Term& term) {
               return holds(term, *table, *row, parameters);
             });
    });
  }
  result.count = result.rows.size();
  if (command.kind == Command::kSelect) return result;
  for (const auto& row : result.rows) {
    // Deleted rows are only marked and stay in the table, so results that share them can still
    // read them. Matches were not deleted before, hence an update or insert may write false here.
    row->deleted = command.kind == Command::kDelete;
    for (size_t i = 0; i < values.size(); ++i) row->values[result.columns[i]] = values[i];
  }
  return {.count = result.count};
}

}  // namespace testdriver
