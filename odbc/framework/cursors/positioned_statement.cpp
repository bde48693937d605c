#include "odbc/framework/cursors/positioned_statement.h"

#include <algorithm>
#include <cmath>

#include "odbc/framework/cursors/column_sources.h"
#include "odbc/framework/cursors/positioned_search.h"
#include "odbc/framework/sql/sql_tokens.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using Comparison = PositionedSearch::Comparison;

// As a text is described that has no limit, as the keys of many databases. Without it a row would
// be taken for another with the same numbers.
constexpr SQLULEN kLongestSearchColumn = 65535;
constexpr char kLikeEscape = '\\';
// Up to here, any data source gives a whole DOUBLE digit by digit.
constexpr double kLargestExactNumber = 1e15;

bool isDouble(const BaseIRDRecord& column) {
  return column.type == SQL_DOUBLE || column.type == SQL_FLOAT;
}

// A fraction may have been rounded on its way, but the keys of some databases are whole DOUBLEs.
// And the beginning of a text would find another row, which has no more.
bool findsRow(const BaseIRDRecord& column, const std::optional<std::string>& value) {
  if (column.cutFrom && value && value->size() >= *column.cutFrom) return false;
  if (!isDouble(column)) return true;
  if (!value) return false;
  const double number = loadValue<double>(value->data());
  return std::abs(number) < kLargestExactNumber && std::trunc(number) == number;
}

// Turns a text, whose units have `unit` bytes, into a pattern that matches only itself. False when
// nothing had to be escaped.
bool escapePattern(std::string& text, size_t unit) {
  std::string pattern;
  for (size_t at = 0; at < text.size(); at += unit) {
    const char16_t code = unit == 2 ? loadValue<char16_t>(&text[at]) : text[at];
    if (code == '%' || code == '_' || code == kLikeEscape)
      (pattern += kLikeEscape).append(unit - 1, '\0');
    pattern.append(text, at, unit);
  }
  text.swap(pattern);
  return text.size() != pattern.size();
}

// The value of a search column, which must be whole: a part of it would find no row, or other ones.
bool readSearchValue(BaseStatement& target, SQLUSMALLINT column,
                     std::optional<std::string>& value) {
  BaseErrorList& list = currentDiagnostics();
  const size_t watermark = list.size();
  const ScopedValue unpadded(target.readsToSearch, true);
  const bool read = target.readWholeValue(column, target.ird->record(column).exactCType(), value);
  const bool cut =
      list.size() > watermark && list.last()->messageId == message::kLongColumnCutInCache;
  if (read && !cut) return true;
  if (list.size() == watermark) basePostError(SqlState::kHY000);
  list.last()->severity = Severity::kError;
  kvContinueError(message::kCurrentOfColumnUnreadable).addParam(column);
  return false;
}

std::u16string unquoted(std::u16string_view name) {
  const bool isQuoted = !name.empty() && (name[0] == u'"' || name[0] == u'`' || name[0] == u'[');
  return isQuoted ? kvStrUnquoteW(name, name[0]) : std::u16string(name);
}

// Two names that differ only in their case may still mean two columns.
bool mayBeSameColumn(std::u16string_view left, std::u16string_view right) {
  return kvStrEqualNoCase(unquoted(left), unquoted(right));
}

// The columns by which the rows of `target` can be found; nothing on failure.
std::optional<std::vector<PositionedSearch::Column>> searchColumnsOf(BaseStatement& target) {
  const auto quote = target.connection.infoCharacter(SQL_IDENTIFIER_QUOTE_CHAR);
  if (!quote || !target.runToEnd([&] { return target.describeOnDemand(); })) {
    return std::nullopt;
  }
  const std::vector<ColumnSource> sources = columnSources(target.sql, *target.ird, *quote);
  std::vector<PositionedSearch::Column> columns;
  for (SQLUSMALLINT number = 1; number < sources.size(); ++number) {
    const BaseIRDRecord& column = target.ird->record(number);
    const bool identifies = column.rowIdentifying || (isDouble(column) && sources[number].isStored);
    if (!identifies || sources[number].text.empty()) continue;
    // The cursor has fewer places of a quotient than a condition sees.
    if (!sources[number].isStored && isDecimalType(column.type)) continue;
    if (isLengthFieldType(column.type) && column.length > kLongestSearchColumn) continue;
    const bool likeOnly = column.searchable == SQL_PRED_CHAR && isCharacterType(column.type);
    columns.push_back({number, sources[number].text, !sources[number].isStored, likeOnly});
  }
  return columns;
}

// How the cursor's row is found; nothing on failure. One that was changed through the cursor is
// found by its `newValues`. Left out are those that aren't known, and what other columns of the
// cursor have of the old ones: these may be the values of another row by now.
std::optional<SearchedRow> searchedRow(BaseStatement& target, const PositionedSearch& search,
                                       const RowMemory::NewValues* newValues) {
  SearchedRow row;
  if (newValues && newValues->contains(RowMemory::kWholeRow)) {  // it was deleted
    row.comparisons.assign(search.columns.size(), Comparison::kNever);
    return row;
  }
  const auto isOutOfDate = [&](const PositionedSearch::Column& column) {
    if (!newValues) return false;
    if (const auto own = newValues->find(column.number); own != newValues->end())
      return !own->second.findsRow;
    return column.isComputed ||
           std::ranges::any_of(search.columns, [&](const PositionedSearch::Column& other) {
             return newValues->contains(other.number) &&
                    mayBeSameColumn(other.source, column.source);
           });
  };
  for (const PositionedSearch::Column& column : search.columns) {
    if (isOutOfDate(column)) {
      row.comparisons.push_back(Comparison::kNone);
      continue;
    }
    std::optional<std::string> value;
    if (!readSearchValue(target, column.number, value)) return std::nullopt;
    const BaseIRDRecord& record = target.ird->record(column.number);
    if (!findsRow(record, value)) {
      row.comparisons.push_back(Comparison::kNone);
      continue;
    }
    // Some data sources keep an empty text as NULL.
    const bool mayBeNull = newValues && value && value->empty() && isCharacterType(record.type);
    if (!value || mayBeNull) {
      row.comparisons.push_back(value ? Comparison::kIsEmpty : Comparison::kIsNull);
      continue;
    }
    const bool escaped =
        column.likeOnly && escapePattern(*value, isWideCharacterType(record.type) ? 2 : 1);
    row.comparisons.push_back(escaped           ? Comparison::kLikeEscaped
                              : column.likeOnly ? Comparison::kLike
                                                : Comparison::kEquals);
    row.values.push_back({&record, std::move(*value)});
  }
  if (std::ranges::count(row.comparisons, Comparison::kNone) == std::ssize(row.comparisons)) {
    postFailure(SqlState::kHY000, message::kCurrentOfNoUsableColumns);
    return std::nullopt;
  }
  return row;
}

}  // namespace

// On a row (7, NULL) of the columns id and name, "DELETE FROM t WHERE CURRENT OF c" becomes
//
//   DELETE FROM t WHERE (id =     ?) AND (name IS NULL)
//
// The texts are in the order of `Comparison`.
std::u16string PositionedSearch::textFor(const std::vector<Comparison>& comparisons) const {
  constexpr std::u16string_view kTexts[] = {u" =     ?)", u" LIKE  ?)", u" LIKE  ? ESCAPE '\\')",
                                            u" IS NULL)", u" IS NULL)", u" = NULL)"};
  std::u16string text = before;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (comparisons[i] == Comparison::kNone) continue;
    text += (text.size() > before.size() ? u" AND (" : u"(") + columns[i].source;
    if (comparisons[i] == Comparison::kIsEmpty) text += u" = '' OR " + columns[i].source;
    text += kTexts[static_cast<int>(comparisons[i])];
  }
  return text + after;
}

// Those of a row without a NULL.
std::vector<Comparison> PositionedSearch::usualComparisons() const {
  std::vector<Comparison> comparisons;
  for (const Column& column : columns)
    comparisons.push_back(column.likeOnly ? Comparison::kLike : Comparison::kEquals);
  return comparisons;
}

bool checkReadsOneTable(const BaseStatement& query) {
  return query.connection.updatableJoins || query.sql.readsOneTable() ||
         postFailure(SqlState::kHY000, message::kRowChangeOnJoin);
}

void PositionedStatement::reset() {
  target_.reset();
  search_.reset();
}

BaseCofC* PositionedStatement::searchValues() const {
  return search_ ? search_->parameters.get() : nullptr;
}

bool PositionedStatement::setUp() {
  std::shared_ptr<BaseStatement> target =
      statement_.connection.findStatementByCursorName(statement_.sql.cursorName());
  for (const char16_t quote : statement_.sql.quotes) {
    if (!target && quote)
      target = statement_.connection.findStatementByCursorName(
          kvStrUnquoteW(statement_.sql.cursorName(), quote));
  }
  if (!target) return postFailure(SqlState::k34000, message::kCurrentOfCursorNotFound);
  const HandleLock held = target->lock();
  if (!target->forUpdate) return postFailure(SqlState::k34000, message::kCurrentOfNotForUpdate);
  target_ = target;

  const bool offered = statement_.sql.statementType == StatementType::kUpdate
                           ? statement_.connection.positionedUpdate
                           : statement_.connection.positionedDelete;
  if (!offered || target->cursorCapabilities().rowCache ||
      (statement_.connection.autocommit && statement_.connection.forUpdateManualCommitOnly)) {
    return buildSearch(*target);
  }
  const std::u16string name = target->nativeCursorName();
  if (name != target->cursorName)
    statement_.sql.replaceRange(statement_.sql.cursorNamePosition,
                                statement_.sql.cursorName().size(), name);
  return true;
}

// The values of a row of one table would find some unrelated row in another.
bool PositionedStatement::checkTable(const BaseStatement& target) const {
  return checkReadsOneTable(target) &&
         (statement_.connection.updatableJoins || statement_.sql.namesSameTable(target.sql) ||
          postFailure(SqlState::k34000, message::kCurrentOfOtherTable));
}

bool PositionedStatement::buildSearch(BaseStatement& target) {
  if (!checkTable(target)) return false;
  auto columns = searchColumnsOf(target);
  if (!columns) return false;
  if (columns->empty()) return postFailure(SqlState::k34000, message::kCurrentOfNoUsableColumns);
  auto search = std::make_shared<PositionedSearch>();
  search->before = statement_.sql.text.substr(0, statement_.sql.currentOfPosition);
  search->after =
      statement_.sql.text.substr(statement_.sql.currentOfPosition + statement_.sql.currentOfLength);
  search->resultVersion = target.ird->version;
  search->columns = std::move(*columns);
  const std::vector<Comparison> comparisons = search->usualComparisons();
  search->parameters = statement_.createCofC();
  if (!search->parameters) return false;
  search->parameters->setHighestRecord(comparisons.size());
  if (statement_.connection.prepareEmulatedText) search->prepared = comparisons;
  statement_.sql.replaceRange(0, statement_.sql.text.size(), search->textFor(comparisons));
  search_ = std::move(search);
  return true;
}

bool PositionedStatement::prepareToDescribe() {
  if (!search_ || !search_->prepared.empty()) return true;
  const std::vector<Comparison> comparisons = search_->usualComparisons();
  search_->parameters->setHighestRecord(comparisons.size());
  statement_.sql.replaceRange(0, statement_.sql.text.size(), search_->textFor(comparisons));
  if (!statement_.runToEnd([&] { return statement_.prepareSqlText(); })) return false;
  search_->prepared = comparisons;
  return true;
}

std::shared_ptr<BaseStatement> PositionedStatement::lockTarget() {
  std::shared_ptr<BaseStatement> target = target_->lock();
  if (!target) basePostError(SqlState::k34000, message::kCurrentOfCursorNotFound);
  return target;
}

bool PositionedStatement::checkTarget() {
  const auto target = lockTarget();
  if (!target) return false;
  const HandleLock held = target->lock();
  if (!target->onRowset()) return postFailure(SqlState::k24000, message::kCurrentOfNotOnRow);
  return target->checkRowReadable();
}

bool PositionedStatement::prepareForCurrentRow() {
  if (!readCurrentRow()) return false;
  // The query of `checkMatches` comes through here too, and must not count again.
  const bool isTheCount = statement_.sql.statementType == StatementType::kSelect;
  if (isTheCount || !statement_.connection.countsSearchedRows) return true;
  const bool findsOneAtMost = checkMatches();
  statement_.dropChildStatement();
  return findsOneAtMost;
}

void PositionedStatement::noteChange() {
  const auto target = target_->lock();
  if (!target) return;
  const HandleLock held = target->lock();
  if (target->childStatement_.get() == &statement_) return;  // SQLSetPos knows what it has done
  if (statement_.sql.statementType == StatementType::kDelete) {
    target->rowMemory_.noteUnknownValue(RowMemory::kWholeRow);
    return;
  }
  for (const PositionedSearch::Column& column : search_->columns)
    if (column.isComputed) target->rowMemory_.noteUnknownValue(column.number);
  const SqlTokens tokens(search_->before, statement_.sql.quotes);
  for (size_t at = tokens.find(0, 0, {u"SET"}) + 2; at < tokens.size(); ++at) {
    if (tokens[at].depth > 0 || tokens[at].kind != '=') continue;
    for (const PositionedSearch::Column& column : search_->columns) {
      if (mayBeSameColumn(column.source, tokens[at - 1].text))
        target->rowMemory_.noteUnknownValue(column.number);
    }
  }
}

// Two equal rows cannot be told apart by their values, and the search would change both. So a child
// statement counts what it finds first.
bool PositionedStatement::checkMatches() {
  statement_.exchangeChildStatement(statement_.connection.newStatement());
  if (!statement_.childStatement_) return false;
  BaseStatement& count = *statement_.childStatement_;
  count.encodings = statement_.encodings;
  count.statementKind = StatementKind::kDirect;
  count.attributes.cursorType = SQL_CURSOR_FORWARD_ONLY;
  count.attributes.concurrency = SQL_CONCUR_READ_ONLY;
  count.attributes.maxLength = 0;
  count.sql.quotes = statement_.sql.quotes;
  count.positioned_.target_ = target_;
  count.positioned_.search_ = std::make_shared<PositionedSearch>(PositionedSearch{
      .before = u"SELECT COUNT(*) FROM " + std::u16string(statement_.sql.tableText()) + u" WHERE ",
      .resultVersion = search_->resultVersion,
      .columns = search_->columns,
      .parameters = count.createCofC()});

  bool isEmpty = false;
  std::optional<std::string> rows;
  if (!count.runToEnd([&] { return count.executeCore(); }) ||
      !count.runToEnd([&] { return count.fetchRowset(isEmpty); }) ||
      (!isEmpty && !count.readWholeValue(1, SQL_C_SBIGINT, rows))) {
    return false;
  }
  return !rows || loadValue<int64_t>(rows->data()) <= 1 ||
         postFailure(SqlState::kHY000, message::kCurrentOfAmbiguous);
}

bool PositionedStatement::readCurrentRow() {
  const auto target = lockTarget();
  if (!target) return false;
  const HandleLock held = target->lock();
  // The cursor's statement may have run another query, or gone on to another result.
  if (target->ird->version != search_->resultVersion) {
    const auto columns = searchColumnsOf(*target);
    if (!columns) return false;
    if (*columns != search_->columns)
      return postFailure(SqlState::k34000, message::kCurrentOfCursorNotFound);
    if (!checkTable(*target)) return false;
    search_->resultVersion = target->ird->version;
  }
  auto row = searchedRow(*target, *search_, target->rowMemory_.newValues());
  return row && searchFor(std::move(*row));
}

// Prepares the statement for these comparisons unless it is, and gives it the values.
bool PositionedStatement::searchFor(SearchedRow row) {
  const bool changed = row.comparisons != search_->prepared;
  if (changed) {
    if (!search_->prepared.empty() &&
        (!statement_.releaseParameterData(false) || !statement_.closeDriverResult(false)))
      return false;
    search_->prepared.clear();
    search_->parameters->setHighestRecord(0);
    search_->parameters->setHighestRecord(row.values.size());
    statement_.resetResultColumns();
    statement_.sql.replaceRange(0, statement_.sql.text.size(), search_->textFor(row.comparisons));
  }
  for (size_t i = 0; i < row.values.size(); ++i) {
    BaseCofCRecord& parameter = search_->parameters->record(i + 1);
    const BaseIRDRecord& column = *row.values[i].column;
    const CodePage encoding = parameter.encoding;  // the driver's choice for what it sends
    parameter.copyFrom(column);
    parameter.encoding = encoding;
    // Room for an escape before every character.
    if (column.searchable == SQL_PRED_CHAR) parameter.length *= 2;
    parameter.cType = column.exactCType();
    parameter.bytes = std::move(row.values[i].bytes);
    parameter.valueLength = parameter.bytes.size();
  }
  if (!changed) return true;
  if (!statement_.runToEnd([&] { return statement_.prepareSqlText(); })) return false;
  search_->prepared = std::move(row.comparisons);
  statement_.executedSincePrepare_ = false;
  return true;
}

}  // namespace odbc
