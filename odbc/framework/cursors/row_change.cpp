#include "odbc/framework/cursors/row_change.h"

#include <algorithm>

#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/cursors/column_sources.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

constexpr size_t kLongestTableText = 256;
// Longer ones would fill the memory when many rows are changed.
constexpr size_t kLongestShownValue = 1 << 16;

bool checkLength(SQLLEN length) {
  return length >= 0 || length == SQL_NULL_DATA || length == SQL_NTS || isDataAtExecution(length) ||
         postFailure(SqlState::kHY090);
}

// Drops what a column of that type doesn't hold: decimal places, and blanks beyond its length;
// false if there are none. Another database may keep what our own drops.
bool cutToColumn(std::string& bytes, BaseValueKind kind, const SqlTypeDescription& type) {
  if (isCharacterType(type.sqlType) && type.size > 0) {
    const size_t unit = kvIsUtf16(type.encoding) ? 2 : 1, given = bytes.size();
    while (bytes.size() / unit > type.size && bytes[bytes.size() - unit] == ' ' &&
           (unit == 1 || bytes.back() == 0))
      bytes.resize(bytes.size() - unit);
    return bytes.size() < given;
  }
  if (kind == BaseValueKind::kDigitRecord) {
    auto digits = loadValue<BaseDigitRecord>(bytes.data());
    digits.approximate = 0;  // 1.00 and not 1
    const bool isRounded = roundToScale(digits, type.scale);
    storeValue(bytes.data(), digits);
    return isRounded;
  }
  if (kind != BaseValueKind::kTimestamp) return false;
  auto moment = loadValue<SQL_TIMESTAMP_STRUCT>(bytes.data());
  SQLUINTEGER unit = 1;
  for (int place = type.scale; place < 9; ++place) unit *= 10;
  const SQLUINTEGER rest = moment.fraction % unit;
  moment.fraction -= rest;
  storeValue(bytes.data(), moment);
  return rest > 0;
}

}  // namespace

bool RowChange::makeByHooks(bool fresh) {
  if (operation_ == SQL_DELETE) return statement_.deleteRow();
  const bool adding = operation_ == SQL_ADD;
  if (!statement_.asyncPending) {
    if (fresh && !statement_.runToEnd([&] {
          return adding ? statement_.beginRowAdd() : statement_.beginRowUpdate();
        }))
      return false;
    statement_.executionState = ExecutionState::kCursorOpen;
    const bool sent = fresh ? sendColumns(0)
                            : statement_.dataAtExecution_.deliver() &&
                                  sendColumns(statement_.dataAtExecution_.number());
    if (!sent) {
      statement_.discardRowChanges();
      return false;
    }
    if (statement_.awaitsData()) return true;
  }
  return adding ? statement_.completeRowAdd() : statement_.completeRowUpdate();
}

// Sends the columns after `lastSent`, up to one that comes at execution.
bool RowChange::sendColumns(int lastSent) {
  bool any = lastSent > 0;
  for (const BoundColumn& bound : statement_.boundColumns_) {
    if (bound.column <= lastSent ||
        statement_.ird->record(bound.column).updatable == SQL_ATTR_READONLY)
      continue;
    const BoundValue value = statement_.ard->locate(bound.binding, bound.elementSize, index_);
    const SQLLEN length = value.lengthOrIndicator();
    statement_.diagnostics.columnNumber = bound.column;
    if (length == SQL_COLUMN_IGNORE) continue;
    if (isDataAtExecution(length)) {
      statement_.dataAtExecution_.askFor(bound.column, length);
      return true;
    }
    if (!checkValue(bound, value) || !sendColumn(bound.column, value.data, length)) return false;
    any = true;
  }
  statement_.diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  return any || postFailure(SqlState::k21S02);
}

// A fetched value that was cut must not be written back.
bool RowChange::checkValue(const BoundColumn& bound, const BoundValue& value) const {
  return statement_.rowMemory_.isCut(bound, value) ? postFailure(SqlState::kHY090)
                                                   : checkLength(value.lengthOrIndicator());
}

// The application's new value in the form in which `type`, that of the column, is transferred.
std::optional<std::string> RowChange::toTransferForm(SQLUSMALLINT column, const void* data,
                                                     SQLLEN length,
                                                     const SqlTypeDescription& type) const {
  constexpr size_t kSmallestTarget = 512, kMostGrowth = 4;
  const BaseAXDRecord& binding = statement_.ard->record(column);
  CValue value{statement_.resolveCType(binding.type, type.sqlType), data};
  value.length = statement_.measure(value.cType, data, length);
  if (binding.ownPrecision) value.numericScale = binding.scale;
  if (!baseCanConvertParameter(column, value.cType, type.sqlType)) return std::nullopt;

  std::string target(std::max(kSmallestTarget, kMostGrowth * value.length), '\0');
  const size_t watermark = statement_.diagnostics.size();
  const auto written = baseConvertCToSql(statement_.conversionContext(), value, type,
                                         baseTransferKind(type.sqlType, type.isUnsigned), target);
  baseTagDiagnostics(statement_.diagnostics, watermark, message::kInColumn, column);
  if (!written) return std::nullopt;
  target.resize(*written);
  return target;
}

bool RowChange::sendColumn(SQLUSMALLINT column, const void* data, SQLLEN length) {
  if (length == SQL_NULL_DATA) return statement_.setRowColumn(column, {});
  const SqlTypeDescription type = statement_.ird->record(column).description();
  const auto value = toTransferForm(column, data, length, type);
  return value &&
         statement_.setRowColumn(column, {value->data(), std::ssize(*value),
                                          baseTransferKind(type.sqlType, type.isUnsigned)});
}

bool RowChange::makeBySql(bool fresh) {
  if (fresh && !prepareStatement()) return false;
  BaseStatement& child = *statement_.childStatement_;
  const bool afterData = !fresh && !statement_.asyncPending;
  const bool running = afterData ? child.dataAtExecution_.deliver() &&
                                       child.continueExecution(child.dataAtExecution_.number() + 1)
                                 : child.executeCore();
  statement_.asyncPending = running && child.asyncPending;
  statement_.executionState =
      running && child.awaitsData() ? ExecutionState::kNeedData : ExecutionState::kCursorOpen;
  return running;
}

// Has the child prepare the statement that makes the change, with the bound columns' new values as
// its parameters.
bool RowChange::prepareStatement() {
  BaseSqlStringW query(statement_.sqlText);
  query.quotes = statement_.connection.quotes;
  const std::u16string table(query.tableText());
  if (!checkReadsOneTable(statement_)) return false;
  if (table.empty()) return postFailure(SqlState::kHY000, message::kRowChangeOnJoin);
  if (table.size() > kLongestTableText) {
    basePostError(SqlState::kHY000)
        .appendText(operation_ == SQL_ADD ? u" Table name too long for SqlAdd emulation"
                                          : u" Table name too long for SqlOp emulation");
    return false;
  }
  const auto quote = statement_.connection.infoCharacter(SQL_IDENTIFIER_QUOTE_CHAR);
  if (!quote) return false;
  const std::vector<ColumnSource> sources = columnSources(statement_.sql, *statement_.ird, *quote);
  statement_.exchangeChildStatement(statement_.connection.newStatement());
  if (!statement_.childStatement_) return false;
  BaseStatement& child = *statement_.childStatement_;
  child.encodings = statement_.encodings;
  child.attributes.asyncEnable = statement_.attributes.asyncEnable;
  const SQLULEN timeout = statement_.attributes.queryTimeout;
  if (timeout && !child.setStmtOption(SQL_ATTR_QUERY_TIMEOUT, attributePointer(timeout), 0))
    return false;
  child.statementKind = StatementKind::kDirect;

  const std::optional<std::u16string> columns = bindNewValues(sources);
  if (!columns) return false;
  const std::u16string text = textOfChange(table, *columns);
  // CURRENT OF demands a query with FOR UPDATE. For SQLSetPos the concurrency is enough.
  const ScopedValue updatable(statement_.forUpdate, true);
  return child.runToEnd([&] { return child.prepareCore(text); });
}

// As "INSERT INTO t(a,b)values(?,?)" or "UPDATE t SET a=?,b=? WHERE CURRENT OF c", for the
// `columns` that bindNewValues gives.
std::u16string RowChange::textOfChange(const std::u16string& table,
                                       const std::u16string& columns) const {
  if (operation_ == SQL_ADD) {
    std::u16string markers = u"?";
    for (size_t i = 1; i < columns_.size(); ++i) markers += u",?";
    return u"INSERT INTO " + table + u'(' + columns + u")values(" + markers + u')';
  }
  // A name that the application chose may be more than one word.
  const std::u16string& cursor = statement_.cursorName;
  const bool isPlain =
      std::ranges::all_of(cursor, [](char16_t unit) { return kvIsAlnum(unit) || unit == u'_'; }) &&
      !kvIsDigit(cursor[0]);
  const std::u16string currentOf =
      u" WHERE CURRENT OF " + (isPlain ? cursor : kvStrQuoteW(cursor, u'"'));
  return operation_ == SQL_UPDATE ? u"UPDATE " + table + u" SET " + columns + currentOf
                                  : u"DELETE FROM " + table + currentOf;
}

// Each column to be written becomes a parameter of the child. Many applications bind all columns,
// and change one. Gives those columns as "a,b" for a new row, and as "a=?,b=?" for an old one;
// nothing on failure.
std::optional<std::u16string> RowChange::bindNewValues(const std::vector<ColumnSource>& sources) {
  if (operation_ == SQL_DELETE) return u"";
  const bool adding = operation_ == SQL_ADD;
  std::u16string columns, unchanged;
  RowMemory& memory = statement_.rowMemory_;
  for (const BoundColumn& bound : statement_.boundColumns_) {
    const ColumnSource& source = sources[bound.column];
    const BoundValue value = adding
                                 ? statement_.ard->locate(bound.binding, bound.elementSize, index_)
                                 : memory.locate(index_, bound);
    if (value.lengthOrIndicator() == SQL_COLUMN_IGNORE) continue;
    statement_.diagnostics.columnNumber = bound.column;
    const RowMemory::BufferState* const before =
        adding ? nullptr : memory.stateOf(index_, bound.column);
    const bool isChanged = !before || !memory.isUnchanged(*before, bound, value);
    if (!source.isStored || statement_.ird->record(bound.column).updatable == SQL_ATTR_READONLY) {
      if (!adding && bound.column > 0 && isChanged && !memory.isCut(bound, value))
        basePostWarning(SqlState::k01000, message::kColumnNotStored).addParam(bound.column);
      continue;
    }
    if (!isChanged) {
      unchanged = source.text;
      continue;
    }
    if (!checkValue(bound, value)) return std::nullopt;
    if (before && before->hidesEnd)
      basePostWarning(SqlState::k01004, message::kUnseenEndReplaced).addParam(bound.column);
    addParameter(bound, value, before && memory.keepsOldLength(*before, bound, value));
    columns += (columns_.empty() ? u"" : u",") + source.text + (adding ? u"" : u"=?");
    columns_.push_back(bound);
  }
  statement_.diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  // A change without any new value still looks for its row.
  if (columns.empty() && !unchanged.empty()) columns = unchanged + u'=' + unchanged;
  if (!columns.empty()) return columns;
  postFailure(SqlState::k21S02);
  return std::nullopt;
}

// Binds the child's next parameter to the application's buffer. With `endsEarly`, a terminator
// tells the value's length, and not the variable for it.
void RowChange::addParameter(const BoundColumn& bound, const BoundValue& value, bool endsEarly) {
  BaseStatement& child = *statement_.childStatement_;
  const int number = child.ipd->count() + 1;
  child.ipd->ensureRecords(number);
  child.apd->ensureRecords(number);
  child.ipd->record(number).copyFrom(statement_.ird->record(bound.column));
  BaseAXDRecord& source = child.apd->record(number);
  source.copyFrom(statement_.ard->record(bound.column));
  source.binding = value;
  if (endsEarly) source.binding.octetLength = nullptr;
  if (bound.cType == SQL_C_NUMERIC && !source.ownPrecision)
    source.scale = loadValue<SQL_NUMERIC_STRUCT>(value.data).scale;
}

void RowChange::noteSentPiece(const void* data, SQLLEN length) {
  // In the driver's form a text may take half the room.
  constexpr size_t kEnough = 2 * kLongestShownValue;
  if (operation_ != SQL_UPDATE || !statement_.childStatement_) return;
  const int number = statement_.childStatement_->dataAtExecution_.number();
  SentValue& value = sentValues_[number];
  value.isNull = length == SQL_NULL_DATA;
  if (value.isNull || value.bytes.size() > kEnough) return;
  const SQLSMALLINT cType = columns_[number - 1].cType;
  if (length == SQL_NTS || !comesInPieces(cType)) length = statement_.measure(cType, data, length);
  value.bytes.append(static_cast<const char*>(data), length);
}

// Those of a keyset are read anew by the next fetch.
void RowChange::noteNewValues() {
  const size_t watermark = statement_.diagnostics.size();
  for (size_t i = 0; i < columns_.size(); ++i) {
    const BoundColumn& bound = columns_[i];
    BoundValue written = statement_.childStatement_->apd->record(i + 1).binding;
    SQLLEN length = written.lengthOrIndicator();
    if (const auto sent = sentValues_.find(i + 1); sent != sentValues_.end()) {
      statement_.rowMemory_.forgetBuffer(index_, bound);
      written.data = sent->second.bytes.data();
      length = sent->second.isNull ? SQL_NULL_DATA : std::ssize(sent->second.bytes);
    } else {
      statement_.rowMemory_.noteWritten(index_, bound);
    }
    const SqlTypeDescription type = statement_.deliveredType(bound.column);
    RowMemory::NewValue& now = statement_.rowMemory_.newValue(bound.column);
    now = {.kind = baseTransferKind(type.sqlType, type.isUnsigned)};
    now.isShown = now.findsRow = length == SQL_NULL_DATA;
    if (now.isShown) continue;
    const auto bytes = toTransferForm(bound.column, written.data, length, type);
    if (!bytes || bytes->size() > kLongestShownValue) continue;
    now.bytes = *bytes;  // a copy takes no more memory than it needs
    now.isShown = true;
    // The data source may write a time with fewer places.
    const bool isWrittenTime = bound.cType == SQL_C_TYPE_TIMESTAMP && isCharacterType(type.sqlType);
    now.findsRow = !cutToColumn(*now.bytes, now.kind, type) && !isWrittenTime;
  }
  statement_.diagnostics.truncate(watermark);
  statement_.bufferedColumns_ = true;
}

}  // namespace odbc
