#include "odbc/framework/cursors/row_operations.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/cursors/column_sources.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using Capability = CursorCapabilities::Operation;

constexpr size_t kLongestTableText = 256;
// Longer ones would fill the memory when many rows are changed.
constexpr size_t kLongestShownValue = 1 << 16;
// A number behind the last row of any result, which every type of a bookmark can hold.
constexpr uint64_t kBookmarkBehindResult = INT32_MAX;
// By operation, from SQL_POSITION to SQL_ADD, and by lock type.
constexpr Capability kOperations[] = {Capability::kPosition, Capability::kRefresh,
                                      Capability::kUpdate, Capability::kDelete, Capability::kAdd};
constexpr Capability kLocks[] = {Capability::kLockNoChange, Capability::kLockExclusive,
                                 Capability::kUnlock};

bool changesRow(SQLUSMALLINT operation) { return operation >= SQL_UPDATE; }

bool checkLength(SQLLEN length) {
  return length >= 0 || length == SQL_NULL_DATA || length == SQL_NTS || isDataAtExecution(length) ||
         postFailure(SqlState::kHY090);
}

// Drops what a column of that type doesn't hold: decimal places, and blanks beyond its length;
// false if there are none.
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
    const bool isCut = cutToScale(digits, type.scale);
    storeValue(bytes.data(), digits);
    return isCut;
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

ReturnCode RowOperations::setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType) {
  if (statement_.asyncPending && work_) return perform();
  if (operation != SQL_ADD && !statement_.onRowset()) return postError(SqlState::k24000);
  if (operation != SQL_ADD && !statement_.scrollable()) return postError(SqlState::kHY109);
  if (lockType >= std::size(kLocks) || !statement_.cursorCapabilities().offers(kLocks[lockType]))
    return postError(SqlState::kHYC00);
  if (!checkOperation(operation)) return ReturnCode::kError;
  if (row == 0 && operation == SQL_POSITION) return postError(SqlState::kHY109);
  // SQL_ADD may take its values from beyond the rowset, where the application keeps a spare row.
  if (operation != SQL_ADD && row > statement_.rowStatus_.size())
    return postError(SqlState::kHY107);
  // The application's buffers may have shrunk since the fetch.
  if ((operation == SQL_REFRESH || operation == SQL_UPDATE) && row > statement_.rowsetSize())
    return postError(SqlState::kHY107);
  if (const auto done = statement_.setPosMode(row, operation, lockType)) return successIf(*done);
  if (row == 0 && (operation == SQL_UPDATE || operation == SQL_DELETE) &&
      statement_.rowsetSize() > 1)
    return postError(SqlState::kHYC00);
  return start(row, operation);
}

ReturnCode RowOperations::bulkOperations(SQLSMALLINT operation) {
  if (statement_.asyncPending) return perform();
  if (operation != SQL_ADD) return postError(SqlState::kHYC00);
  return checkOperation(SQL_ADD) ? start(0, SQL_ADD) : ReturnCode::kError;
}

bool RowOperations::checkOperation(SQLUSMALLINT operation) {
  if (operation >= std::size(kOperations) ||
      !statement_.cursorCapabilities().offers(kOperations[operation])) {
    return postFailure(SqlState::kHYC00);
  }
  if (!changesRow(operation)) return true;
  if (statement_.attributes.concurrency == SQL_CONCUR_READ_ONLY)
    return postFailure(SqlState::kHY092);
  if (statement_.statementKind == StatementKind::kCatalog) return postFailure(SqlState::kHYC00);
  return operation == SQL_DELETE || statement_.highestBoundColumn() > 0 ||
         postFailure(SqlState::k21S02);
}

ReturnCode RowOperations::start(SQLULEN row, SQLUSMALLINT operation) {
  // An application may give up a change that waits for data, and begin another.
  if (work_) finish(true);
  if (statement_.executionState != ExecutionState::kCursorOpen) return postError(SqlState::k24000);
  if (!statement_.prepareBindings() ||
      (changesRow(operation) && !statement_.connection.beginTransactionIfNeeded()))
    return ReturnCode::kError;
  Work& work = work_.emplace(Work());
  work.operation = operation;
  work.allRows = row == 0;
  work.index = row ? row - 1 : 0;
  work.end = row ? row
             : operation == SQL_ADD
                 ? statement_.rowsetSize()
                 : std::min<SQLULEN>(statement_.rowsetSize(), statement_.rowStatus_.size());
  work.rememberedIndex = statement_.rowIndex;
  statement_.affectedRows = 0;
  return perform();
}

void RowOperations::finish(bool abandoned) {
  if (abandoned) statement_.discardRowChanges();
  statement_.dropChildStatement();
  work_.reset();
  statement_.executionState = ExecutionState::kCursorOpen;
}

ReturnCode RowOperations::perform() {
  Work& work = *work_;
  const ScopedValue keepAll(statement_.diagnostics.keepAll, true);
  for (; work.index < work.end; ++work.index, work.changing = false) {
    statement_.diagnostics.rowNumber = work.index + 1;
    if (!statement_.asyncPending) work.watermark = statement_.diagnostics.size();
    const bool done = statement_.cancelRequested && !work.changing && !statement_.asyncPending
                          ? postFailure(SqlState::kHY008)
                          : operateOnRow(work);
    statement_.diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
    if (done && statement_.asyncPending) return ReturnCode::kStillExecuting;
    if (done && statement_.awaitsData()) {
      // The diagnostics so far go out with this call, where few look for them.
      if (const auto first = std::exchange(work.firstError, {}); first && !work.failedRow)
        work.failedRow = static_cast<BaseError*>(statement_.diagnostics.at(*first))->rowNumber;
      return ReturnCode::kNeedData;
    }
    statement_.executionState = ExecutionState::kCursorOpen;
    statement_.dropChildStatement();
    if (done) continue;
    // A cancel ends the walk and fails the function, whatever the rows before have done.
    if (statement_.diagnostics.hasStateSince(work.watermark, u"HY008")) {
      work.end = work.index + 1;
      work.anySucceeded = false;
      work.firstError.reset();
    }
    statement_.noteFailedRow(work, work.allRows && statement_.extendedStatus_);
  }
  return successIf(conclude());
}

ReturnCode RowOperations::refuseValue() {
  // Only the application hears that its rows weren't added: those of the rowset stay readable.
  SQLUSMALLINT* const statuses = statement_.applicationRowStatus();
  if (work_->operation == SQL_ADD && statuses) {
    for (SQLULEN index = work_->index; index < std::min(work_->end, statement_.rowsetSize());
         ++index)
      if (!isLeftOut(index)) statuses[index] = SQL_ROW_ERROR;
  }
  statement_.discardRowChanges();
  conclude();
  return ReturnCode::kError;
}

// Whether the application has marked a row that is to be added as to be ignored.
bool RowOperations::isLeftOut(SQLULEN index) const {
  const SQLUSMALLINT* operations = statement_.extendedStatus_.value_or(statement_.ard->arrayStatus);
  return work_->allRows && operations && operations[index] == SQL_ROW_IGNORE;
}

bool RowOperations::conclude() {
  const Work finished = *work_;
  finish(false);
  if (finished.allRows) statement_.rowIndex = finished.rememberedIndex;
  if (finished.operation == SQL_ADD) statement_.lastRow_.reset();
  // The walk has taken the driver off the application's current row; it is put back there.
  const bool moved = finished.allRows || finished.operation == SQL_ADD;
  if (moved && statement_.scrollable() && statement_.onRowset() &&
      BaseStatement::isReadable(statement_.rowStatus_[statement_.rowIndex])) {
    RowWalk returning{.watermark = statement_.diagnostics.size()};
    const bool lock = statement_.locksRows() && finished.operation != SQL_ADD &&
                      finished.operation != SQL_REFRESH;
    statement_.diagnostics.rowNumber = statement_.rowIndex + 1;
    if (SQLUSMALLINT status; !statement_.moveToRow(statement_.currentRowNumber(), status, lock)) {
      statement_.setRowStatus(statement_.rowIndex, SQL_ROW_ERROR);
      statement_.noteFailedRow(returning, false);
    }
  }
  if (finished.failedRow) {
    statement_.diagnostics.rowNumber = *finished.failedRow;
    basePostWarning(SqlState::k01S01);
  }
  return statement_.concludeWalk(finished);
}

// Notes whether the operation has succeeded on the row, which then has that status.
bool RowOperations::settle(Work& work, bool succeeded, SQLUSMALLINT status) {
  statement_.setRowStatus(work.index, succeeded ? status : SQL_ROW_ERROR);
  work.anySucceeded |= succeeded;
  return succeeded;
}

// Puts the cursor on the row. Gives the outcome, unless the row is now to be changed.
std::optional<bool> RowOperations::reachRow(Work& work) {
  const bool refreshesAll = work.allRows && work.operation == SQL_REFRESH;
  if (!refreshesAll && !statement_.unlockCurrentRow()) return false;
  if (!BaseStatement::isReadable(statement_.rowStatus_[work.index])) {
    if (changesRow(work.operation) && !work.allRows) return postFailure(SqlState::kHY109);
    statement_.rowIndex = work.index;
    return true;
  }
  statement_.rowIndex = work.index;
  SQLUSMALLINT status;
  if (!statement_.fetchRowByNumber(statement_.currentRowNumber(), status,
                                   statement_.locksRows() && !refreshesAll))
    return settle(work, false, 0);
  if (statement_.asyncPending) return true;
  if (!BaseStatement::isReadable(status)) {
    statement_.setRowStatus(work.index, status);
    return postFailure(SqlState::kHY109);
  }
  if (work.operation == SQL_POSITION) return work.anySucceeded = true;
  if (work.operation != SQL_REFRESH) return std::nullopt;
  statement_.rowMemory_.noteRefresh();
  return settle(work, statement_.transferBoundColumns(work.index), SQL_ROW_SUCCESS);
}

// After a pause for data or for the driver it is called again for the same row. `work.changing`
// then says that the row has been reached and its change begun.
bool RowOperations::operateOnRow(Work& work) {
  if (work.operation == SQL_ADD) {
    if (isLeftOut(work.index)) return true;
  } else if (!work.changing) {
    if (const auto outcome = reachRow(work)) return *outcome;
  }

  const bool emulated = statement_.cursorCapabilities().emulates(kOperations[work.operation]);
  const bool fresh = !std::exchange(work.changing, true);
  const bool changed = emulated ? changeRowBySql(work, fresh) : changeRowByHooks(work, fresh);
  if (changed && (statement_.asyncPending || statement_.awaitsData())) return true;
  if (changed && work.operation == SQL_ADD) returnBookmark(work.index);
  // One count that is unknown makes the total unknown.
  const SQLLEN rows = !changed ? 0 : emulated ? statement_.childStatement_->affectedRows : 1;
  statement_.affectedRows =
      rows < 0 || statement_.affectedRows < 0 ? -1 : statement_.affectedRows + rows;
  // The search found no row: somebody else changed it first. The child statement has posted that
  // warning, and the row keeps its status.
  if (changed && rows == 0 && work.operation != SQL_ADD) return work.anySucceeded = true;
  // The statement has left the row as it was, so the application may correct its values and try
  // again.
  if (!changed && emulated) {
    if (statement_.applicationRowStatus() && work.index < statement_.rowsetSize())
      statement_.applicationRowStatus()[work.index] = SQL_ROW_ERROR;
    return false;
  }
  if (changed && work.operation == SQL_UPDATE && emulated) noteNewValues(work);
  if (changed && work.operation == SQL_DELETE && emulated)
    statement_.rowMemory_.noteUnknownValue(RowMemory::kWholeRow);
  return settle(work, changed,
                work.operation == SQL_ADD      ? SQL_ROW_ADDED
                : work.operation == SQL_UPDATE ? SQL_ROW_UPDATED
                                               : SQL_ROW_DELETED);
}

// Applications go to the new row by the bookmark that they get back for it. The cursor doesn't show
// that row, so the bookmark leads behind the last one, where nothing can be changed by mistake.
void RowOperations::returnBookmark(SQLULEN index) {
  const std::vector<BoundColumn>& columns = statement_.boundColumns_;
  if (columns.empty() || columns[0].column != 0 ||
      !statement_.cursorCapabilities().emulates(Capability::kBookmarks))
    return;
  const BoundValue target =
      statement_.ard->locate(columns[0].binding, columns[0].elementSize, index);
  BaseOutString output(target.data, columns[0].elementSize, target.octetLength, target.indicator);
  const size_t watermark = statement_.diagnostics.size();
  if (!statement_.convertColumnValue(0, columns[0].cType, output, &kBookmarkBehindResult,
                                     sizeof kBookmarkBehindResult, BaseValueKind::kUInt64))
    statement_.diagnostics.demoteSince(watermark);
}

bool RowOperations::changeRowByHooks(Work& work, bool fresh) {
  if (work.operation == SQL_DELETE) return statement_.deleteRow();
  const bool adding = work.operation == SQL_ADD;
  if (!statement_.asyncPending) {
    if (fresh && !statement_.runToEnd([&] {
          return adding ? statement_.beginRowAdd() : statement_.beginRowUpdate();
        }))
      return false;
    statement_.executionState = ExecutionState::kCursorOpen;
    const bool sent = fresh ? sendColumns(work.index, 0)
                            : statement_.dataAtExecution_.deliver() &&
                                  sendColumns(work.index, statement_.dataAtExecution_.number());
    if (!sent) {
      statement_.discardRowChanges();
      return false;
    }
    if (statement_.awaitsData()) return true;
  }
  return adding ? statement_.completeRowAdd() : statement_.completeRowUpdate();
}

// Sends the columns after `lastSent`, up to one that comes at execution.
bool RowOperations::sendColumns(SQLULEN index, int lastSent) {
  bool any = lastSent > 0;
  for (const BoundColumn& bound : statement_.boundColumns_) {
    if (bound.column <= lastSent ||
        statement_.ird->record(bound.column).updatable == SQL_ATTR_READONLY)
      continue;
    const BoundValue value = statement_.ard->locate(bound.binding, bound.elementSize, index);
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
bool RowOperations::checkValue(const BoundColumn& bound, const BoundValue& value) const {
  return statement_.rowMemory_.isCut(bound, value) ? postFailure(SqlState::kHY090)
                                                   : checkLength(value.lengthOrIndicator());
}

// The application's new value in the form in which `type`, that of the column, is transferred.
std::optional<std::string> RowOperations::toTransferForm(SQLUSMALLINT column, const void* data,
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

bool RowOperations::sendColumn(SQLUSMALLINT column, const void* data, SQLLEN length) {
  if (length == SQL_NULL_DATA) return statement_.setRowColumn(column, {});
  const SqlTypeDescription type = statement_.ird->record(column).description();
  const auto value = toTransferForm(column, data, length, type);
  return value &&
         statement_.setRowColumn(column, {value->data(), std::ssize(*value),
                                          baseTransferKind(type.sqlType, type.isUnsigned)});
}

bool RowOperations::changeRowBySql(Work& work, bool fresh) {
  if (fresh && !prepareRowChange(work)) return false;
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
bool RowOperations::prepareRowChange(Work& work) {
  BaseSqlStringW query(statement_.sqlText);
  query.quotes = statement_.connection.quotes;
  const std::u16string table(query.tableText());
  if (!checkReadsOneTable(statement_)) return false;
  if (table.empty()) return postFailure(SqlState::kHY000, message::kRowChangeOnJoin);
  if (table.size() > kLongestTableText) {
    basePostError(SqlState::kHY000)
        .appendText(work.operation == SQL_ADD ? u" Table name too long for SqlAdd emulation"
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
  child.statementKind = StatementKind::kDirect;

  const std::optional<std::u16string> columns = bindNewValues(work, sources);
  if (!columns) return false;
  const std::u16string text = textOfChange(work, table, *columns);
  // CURRENT OF demands a query with FOR UPDATE. For SQLSetPos the concurrency is enough.
  const ScopedValue updatable(statement_.forUpdate, true);
  return child.runToEnd([&] { return child.prepareCore(text); });
}

// As "INSERT INTO t(a,b)values(?,?)" or "UPDATE t SET a=?,b=? WHERE CURRENT OF c", for the
// `columns` that bindNewValues gives.
std::u16string RowOperations::textOfChange(const Work& work, const std::u16string& table,
                                           const std::u16string& columns) const {
  if (work.operation == SQL_ADD) {
    std::u16string markers = u"?";
    for (size_t i = 1; i < work.columns.size(); ++i) markers += u",?";
    return u"INSERT INTO " + table + u'(' + columns + u")values(" + markers + u')';
  }
  // A name that the application chose may be more than one word.
  const std::u16string& cursor = statement_.cursorName;
  const bool isPlain =
      std::ranges::all_of(cursor, [](char16_t unit) { return kvIsAlnum(unit) || unit == u'_'; }) &&
      !kvIsDigit(cursor[0]);
  const std::u16string currentOf =
      u" WHERE CURRENT OF " + (isPlain ? cursor : kvStrQuoteW(cursor, u'"'));
  return work.operation == SQL_UPDATE ? u"UPDATE " + table + u" SET " + columns + currentOf
                                      : u"DELETE FROM " + table + currentOf;
}

// Each column to be written becomes a parameter of the child. Many applications bind all columns,
// and change one. Gives those columns as "a,b" for a new row, and as "a=?,b=?" for an old one;
// nothing on failure.
std::optional<std::u16string> RowOperations::bindNewValues(
    Work& work, const std::vector<ColumnSource>& sources) {
  work.columns.clear();
  work.sentValues.clear();
  if (work.operation == SQL_DELETE) return u"";
  const bool adding = work.operation == SQL_ADD;
  std::u16string columns, unchanged;
  RowMemory& memory = statement_.rowMemory_;
  for (const BoundColumn& bound : statement_.boundColumns_) {
    const ColumnSource& source = sources[bound.column];
    const BoundValue value =
        adding ? statement_.ard->locate(bound.binding, bound.elementSize, work.index)
               : memory.locate(work.index, bound);
    if (value.lengthOrIndicator() == SQL_COLUMN_IGNORE) continue;
    statement_.diagnostics.columnNumber = bound.column;
    const RowMemory::BufferState* const before =
        adding ? nullptr : memory.stateOf(work.index, bound.column);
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
    columns += (work.columns.empty() ? u"" : u",") + source.text + (adding ? u"" : u"=?");
    work.columns.push_back(bound);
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
void RowOperations::addParameter(const BoundColumn& bound, const BoundValue& value,
                                 bool endsEarly) {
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

void RowOperations::noteSentPiece(const void* data, SQLLEN length) {
  // In the driver's form a text may take half the room.
  constexpr size_t kEnough = 2 * kLongestShownValue;
  if (work_->operation != SQL_UPDATE || !statement_.childStatement_) return;
  const int number = statement_.childStatement_->dataAtExecution_.number();
  SentValue& value = work_->sentValues[number];
  value.isNull = length == SQL_NULL_DATA;
  if (value.isNull || value.bytes.size() > kEnough) return;
  const SQLSMALLINT cType = work_->columns[number - 1].cType;
  if (length == SQL_NTS || !comesInPieces(cType)) length = statement_.measure(cType, data, length);
  value.bytes.append(static_cast<const char*>(data), length);
}

// From now on the cursor shows the new values, and finds the row by them. Those of a keyset are
// read anew by the next fetch.
void RowOperations::noteNewValues(Work& work) {
  const size_t watermark = statement_.diagnostics.size();
  for (size_t i = 0; i < work.columns.size(); ++i) {
    const BoundColumn& bound = work.columns[i];
    BoundValue written = statement_.childStatement_->apd->record(i + 1).binding;
    SQLLEN length = written.lengthOrIndicator();
    if (const auto sent = work.sentValues.find(i + 1); sent != work.sentValues.end()) {
      statement_.rowMemory_.forgetBuffer(work.index, bound);
      written.data = sent->second.bytes.data();
      length = sent->second.isNull ? SQL_NULL_DATA : std::ssize(sent->second.bytes);
    } else {
      statement_.rowMemory_.noteWritten(work.index, bound);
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
    now.findsRow = !cutToColumn(*now.bytes, now.kind, type);
  }
  statement_.diagnostics.truncate(watermark);
  statement_.bufferedColumns_ = true;
}

void RowOperations::abandon() {
  if (work_) statement_.discardRowChanges();
  work_.reset();
}

// ---- The ODBC functions ----

ReturnCode BaseStatement::setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType) {
  return callResumable(SQL_API_SQLSETPOS,
                       [=, this] { return rowOperations_.setPos(row, operation, lockType); });
}

ReturnCode BaseStatement::bulkOperations(SQLSMALLINT operation) {
  return callResumable(SQL_API_SQLBULKOPERATIONS,
                       [=, this] { return rowOperations_.bulkOperations(operation); });
}

}  // namespace odbc
