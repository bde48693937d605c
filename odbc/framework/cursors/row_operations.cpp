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
constexpr size_t kLongestStoredValue = 1 << 16;
constexpr uint64_t kBeforeAnyFetch = UINT64_MAX;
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

// Drops the decimal places that a column of that scale doesn't hold; false if there are none.
bool cutToColumn(std::string& bytes, BaseValueKind kind, int scale) {
  if (kind == BaseValueKind::kDigitRecord) {
    auto digits = loadValue<BaseDigitRecord>(bytes.data());
    const bool isCut = cutToScale(digits, scale);
    storeValue(bytes.data(), digits);
    return isCut;
  }
  if (kind != BaseValueKind::kTimestamp) return false;
  auto moment = loadValue<SQL_TIMESTAMP_STRUCT>(bytes.data());
  SQLUINTEGER unit = 1;
  for (int place = scale; place < 9; ++place) unit *= 10;
  const SQLUINTEGER rest = moment.fraction % unit;
  moment.fraction -= rest;
  storeValue(bytes.data(), moment);
  return rest > 0;
}

bool holdsTerminator(const char* text, SQLLEN length, int unit) {
  for (SQLLEN at = 0; at + unit <= length; at += unit) {
    if (text[at] == 0 && text[at + unit - 1] == 0) return true;
  }
  return false;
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

// After a pause for data or for the driver it is called again for the same row. `work.changing`
// then says that the row has been reached and its change begun.
bool RowOperations::operateOnRow(Work& work) {
  const auto settle = [&](bool succeeded, SQLUSMALLINT status) {
    statement_.setRowStatus(work.index, succeeded ? status : SQL_ROW_ERROR);
    work.anySucceeded |= succeeded;
    return succeeded;
  };
  const bool emulated = statement_.cursorCapabilities().emulates(kOperations[work.operation]);
  if (work.operation == SQL_ADD) {
    if (isLeftOut(work.index)) return true;
  } else if (!work.changing) {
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
      return settle(false, 0);
    if (statement_.asyncPending) return true;
    if (!BaseStatement::isReadable(status)) {
      statement_.setRowStatus(work.index, status);
      return postFailure(SqlState::kHY109);
    }
    if (work.operation == SQL_POSITION) return work.anySucceeded = true;
    if (work.operation == SQL_REFRESH) {
      refreshStoredValues();
      return settle(statement_.transferBoundColumns(work.index), SQL_ROW_SUCCESS);
    }
  }

  const bool fresh = !std::exchange(work.changing, true);
  const bool changed = emulated ? changeRowBySql(work, fresh) : changeRowByHooks(work, fresh);
  if (changed && (statement_.asyncPending || statement_.awaitsData())) return true;
  // One count that is unknown makes the total unknown.
  if (changed && work.operation == SQL_ADD) returnBookmark(work.index);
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
  if (changed && work.operation == SQL_UPDATE && emulated) noteStoredValues(work);
  if (changed && work.operation == SQL_DELETE && emulated) noteUnknownValue(kWholeRow);
  return settle(changed, work.operation == SQL_ADD      ? SQL_ROW_ADDED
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

// A fetched value that was cut must not be written back. Its length is more than the buffer holds
// or, for a text that just lacked room for the terminator, takes that terminator in. A buffer
// without a size is taken at its word until a row has been fetched.
bool RowOperations::checkValue(const BoundColumn& bound, const BoundValue& value) const {
  return isCut(bound, value) ? postFailure(SqlState::kHY090)
                             : checkLength(value.lengthOrIndicator());
}

bool RowOperations::isCut(const BoundColumn& bound, const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  const int terminator = statement_.terminatorSize(bound.cType);
  if (length <= 0 || !comesInPieces(bound.cType) ||
      (bound.elementSize == 0 && !statement_.onRowset()))
    return false;
  return length > bound.elementSize || (length + terminator > bound.elementSize &&
                                        holdsTerminator(value.data, length, terminator));
}

// Compares the buffers with what a fetch puts there. That may be less than the stored value: the
// first kilobytes of a long text, 15 digits of a DOUBLE as text, or a "?" for what the
// application's code page lacks.
RowOperations::Change RowOperations::changeOf(const BoundColumn& bound, const BoundValue& value) {
  const SQLLEN length = value.lengthOrIndicator();
  if (isDataAtExecution(length) || (length != SQL_NULL_DATA && !value.data)) return {};
  if (const auto shown = longValues_.find({work_->index, bound.column});
      shown != longValues_.end() && shown->second == contentOf(bound, value))
    return {.any = false};
  // Where the new value isn't known, the cursor's copy is what a later fetch has shown.
  if (const StoredValues* const stored = storedValues(); stored && stored->contains(bound.column)) {
    const StoredValue& written = stored->at(bound.column);
    if (!written.isKnown && written.fetches == fetches_) return {};
  }
  // A length beyond the buffer may still be that of a value which had no room.
  const int terminator = statement_.terminatorSize(bound.cType);
  const bool saysCut = isCut(bound, value);
  if (saysCut && terminator && !holdsTerminator(value.data, bound.elementSize, terminator))
    return {};
  const SQLLEN given = length == SQL_NULL_DATA ? length
                       : !saysCut              ? statement_.measure(bound.cType, value.data, length)
                       : terminator ? statement_.measure(bound.cType, value.data, SQL_NTS)
                                    : bound.elementSize;
  // A buffer may be said to be of any size, but no more than the given value must fit.
  constexpr SQLLEN kTerminator = sizeof(char16_t), kLongestCharacter = 4;
  SQLLEN room = std::max<SQLLEN>(given, baseCTypeSize(bound.cType)) + 2 * kTerminator;
  // A text without a length that fills its buffer may have been cut, so it is cut here, too.
  const bool mayBeCut =
      saysCut || (length == SQL_NTS && terminator > 0 && bound.elementSize > given &&
                  bound.elementSize <= given + kLongestCharacter + kTerminator);
  if (mayBeCut) room = bound.elementSize;
  std::vector<char> fetched(room);
  const ScopedValue ownProgress(statement_.progress, {});
  const size_t watermark = statement_.diagnostics.size();
  SQLLEN whole = 0;
  BaseOutString output(fetched.data(), fetched.size(), &whole);
  const bool isRead = statement_.getData(bound.column, bound.cType, output);
  statement_.diagnostics.truncate(watermark);
  if (!isRead) return {};

  SQLLEN delivered = whole;
  if (mayBeCut && (whole >= room || whole == SQL_NO_TOTAL))
    delivered = terminator ? statement_.measure(bound.cType, fetched.data(), SQL_NTS) : room;
  const bool isSame = delivered == given && (!saysCut || whole == length) &&
                      (given <= 0 || std::memcmp(fetched.data(), value.data, given) == 0);
  return {.any = !isSame,
          .ofLength = whole != length,
          .hidesEnd = comesInPieces(bound.cType) &&
                      (whole == SQL_NO_TOTAL || whole + terminator > bound.elementSize ||
                       isCutInCursor(bound.column, whole))};
}

std::optional<std::string> RowOperations::contentOf(const BoundColumn& bound,
                                                    const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  if (length == SQL_NULL_DATA) return std::nullopt;
  const SQLLEN given = length >= 0 ? std::min(length, bound.elementSize)
                       : statement_.terminatorSize(bound.cType) ? SQL_NTS
                                                                : bound.elementSize;
  std::string content(value.data, statement_.measure(bound.cType, value.data, given));
  // Who then gives the length of what the buffer holds wants the rest to go.
  if (length == SQL_NO_TOTAL || isCut(bound, value)) content += '\0' + std::to_string(length);
  return content;
}

// Whether the cursor may have only the first part of a value, of which it gives `length` bytes.
bool RowOperations::isCutInCursor(SQLUSMALLINT column, SQLLEN length) const {
  constexpr SQLLEN kShortestPart = 256;
  const SQLULEN maxLength = statement_.attributes.maxLength;
  return (statement_.cutColumns.contains(column) && length >= kShortestPart) ||
         (maxLength && isLongType(statement_.ird->record(column).type) &&
          length >= static_cast<SQLLEN>(std::min<SQLULEN>(maxLength, INT32_MAX)));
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

bool RowOperations::prepareRowChange(Work& work) {
  const bool adding = work.operation == SQL_ADD;
  BaseSqlStringW query(statement_.sqlText);
  query.quotes = statement_.connection.quotes;
  const std::u16string table(query.tableText());
  if (!checkReadsOneTable(statement_)) return false;
  if (table.empty()) return postFailure(SqlState::kHY000, message::kRowChangeOnJoin);
  if (table.size() > kLongestTableText) {
    basePostError(SqlState::kHY000)
        .appendText(adding ? u" Table name too long for SqlAdd emulation"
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

  // Each column to be written becomes a parameter of the child, bound to this row's place in the
  // application's buffers: "UPDATE t SET a=?,b=? WHERE CURRENT OF c". Those that the application
  // has left as they were fetched are not written: many bind all columns, and change one.
  std::u16string columns, markers, unchanged;
  work.columns.clear();
  for (const BoundColumn& bound : statement_.boundColumns_) {
    const BaseIRDRecord& column = statement_.ird->record(bound.column);
    const BoundValue value = statement_.ard->locate(bound.binding, bound.elementSize, work.index);
    if (work.operation == SQL_DELETE || value.lengthOrIndicator() == SQL_COLUMN_IGNORE) continue;
    statement_.diagnostics.columnNumber = bound.column;
    const Change change = work.operation == SQL_UPDATE ? changeOf(bound, value) : Change();
    if (!sources[bound.column].isStored || column.updatable == SQL_ATTR_READONLY) {
      if (work.operation == SQL_UPDATE && bound.column > 0 && change.any && !isCut(bound, value))
        basePostWarning(SqlState::k01000, message::kColumnNotStored).addParam(bound.column);
      continue;
    }
    if (!change.any) {
      unchanged = sources[bound.column].text;
      continue;
    }
    if (!checkValue(bound, value)) return false;
    if (change.hidesEnd)
      basePostWarning(SqlState::k01004, message::kUnseenEndReplaced).addParam(bound.column);
    work.columns.push_back(bound.column);
    const int number = child.ipd->count() + 1;
    child.ipd->ensureRecords(number);
    child.apd->ensureRecords(number);
    child.ipd->record(number).copyFrom(column);
    child.apd->record(number).copyFrom(statement_.ard->record(bound.column));
    BaseAXDRecord& source = child.apd->record(number);
    source.binding = value;
    // Many programs put a shorter text into the buffer and leave the length of the old one.
    const int terminator = statement_.terminatorSize(bound.cType);
    if (!change.ofLength && terminator &&
        holdsTerminator(value.data, value.lengthOrIndicator(), terminator))
      source.binding.octetLength = nullptr;
    if (bound.cType == SQL_C_NUMERIC && !source.ownPrecision) {
      source.scale = loadValue<SQL_NUMERIC_STRUCT>(value.data).scale;
    }
    columns += (number > 1 ? u"," : u"") + sources[bound.column].text + (adding ? u"" : u"=?");
    markers += number > 1 ? u",?" : u"?";
  }
  statement_.diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  // A change without any new value still looks for its row.
  if (columns.empty() && !unchanged.empty()) columns = unchanged + u'=' + unchanged;
  if (columns.empty() && work.operation != SQL_DELETE) return postFailure(SqlState::k21S02);

  // A name that the application chose may be more than one word.
  const bool plain =
      std::ranges::all_of(statement_.cursorName,
                          [](char16_t unit) { return kvIsAlnum(unit) || unit == u'_'; }) &&
      !kvIsDigit(statement_.cursorName[0]);
  const std::u16string currentOf =
      u" WHERE CURRENT OF " +
      (plain ? statement_.cursorName : kvStrQuoteW(statement_.cursorName, u'"'));
  const std::u16string text =
      adding ? u"INSERT INTO " + table + u'(' + columns + u")values(" + markers + u')'
      : work.operation == SQL_UPDATE ? u"UPDATE " + table + u" SET " + columns + currentOf
                                     : u"DELETE FROM " + table + currentOf;
  // CURRENT OF demands a query with FOR UPDATE. For SQLSetPos the concurrency is enough.
  const ScopedValue updatable(statement_.forUpdate, true);
  return child.runToEnd([&] { return child.prepareCore(text); });
}

// From now on the cursor shows the new values, and finds the row by them. Those of a keyset are
// read anew by the next fetch.
void RowOperations::noteStoredValues(const Work& work) {
  const size_t watermark = statement_.diagnostics.size();
  StoredValues& stored = stored_[statement_.currentRowNumber()];
  for (size_t i = 0; i < work.columns.size(); ++i) {
    const SQLUSMALLINT column = work.columns[i];
    const BoundValue value = statement_.childStatement_->apd->record(i + 1).binding;
    const SQLLEN length = value.lengthOrIndicator();
    const SqlTypeDescription type = statement_.deliveredType(column);
    StoredValue& now = stored[column] = {baseTransferKind(type.sqlType, type.isUnsigned)};
    longValues_.erase({work.index, column});
    now.fetches = fetches_;
    now.isKnown = now.isNull = length == SQL_NULL_DATA;
    if (now.isNull || isDataAtExecution(length)) continue;
    auto bytes = toTransferForm(column, value.data, length, type);
    if (bytes && bytes->size() <= kLongestStoredValue) {
      now.bytes = *bytes;  // a copy takes no more memory than it needs
      now.isKnown = true;
      now.isExact = !cutToColumn(now.bytes, now.kind, type.scale);
    }
  }
  statement_.diagnostics.truncate(watermark);
  statement_.bufferedColumns_ = true;
}

void RowOperations::beginFetch() {
  ++fetches_;
  if (statement_.attributes.cursorType != SQL_CURSOR_STATIC) stored_.clear();
  longValues_.clear();
}

void RowOperations::noteLongValues(SQLULEN index) {
  if (statement_.attributes.cursorType != SQL_CURSOR_KEYSET_DRIVEN ||
      statement_.attributes.concurrency == SQL_CONCUR_READ_ONLY)
    return;
  for (const BoundColumn& bound : statement_.boundColumns_) {
    // Nothing was put into a buffer without a size.
    if (bound.elementSize > 0 && isLongType(statement_.ird->record(bound.column).type))
      longValues_[{index, bound.column}] =
          contentOf(bound, statement_.ard->locate(bound.binding, bound.elementSize, index));
  }
}

void RowOperations::noteUnknownValue(SQLUSMALLINT column) {
  // The buffers, and what the cursor shows, stay as they are.
  StoredValue& value = stored_[statement_.loadedRow_][column];
  value.isExact = false;
  value.fetches = kBeforeAnyFetch;
}

void RowOperations::refreshStoredValues() {
  const auto row = stored_.find(statement_.currentRowNumber());
  if (row == stored_.end()) return;
  for (auto& [column, value] : row->second) value.fetches = kBeforeAnyFetch;
  if (statement_.attributes.cursorType == SQL_CURSOR_KEYSET_DRIVEN) stored_.erase(row);
}

const RowOperations::StoredValues* RowOperations::storedValues() const {
  const auto row = stored_.find(statement_.loadedRow_);
  return row == stored_.end() ? nullptr : &row->second;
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
