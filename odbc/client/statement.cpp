// A statement's life: preparing, executing, going from result to result, closing, and the
// attributes that the service must know.
#include "odbc/client/statement.h"

#include "odbc/base/utilities.h"

namespace odbc::client {
namespace {

// The limit on rows goes both to the service and to the client, since an old service knows none.
constexpr std::pair<SQLINTEGER, int32_t> kCursorItems[] = {
    {SQL_ATTR_NOSCAN, kRSRVC_PID_NOSCAN},
    {SQL_ATTR_QUERY_TIMEOUT, kRSRVC_PID_QUERY_TIMEOUT},
    {SQL_ATTR_MAX_ROWS, kRSRVC_PID_MAX_ROWS},
    {SQL_ATTR_MAX_ROWS, kCVP_PID_MAXROWS}};

}  // namespace

bool CorvantisStatement::initialize() {
  if (!BaseStatement::initialize() ||
      !session_.requestOnLogon([&] { return CQOpen(session_.logonNo, &cursor_); }))
    return false;
  for (const SQLINTEGER attribute : {SQL_ATTR_NOSCAN, SQL_ATTR_QUERY_TIMEOUT, SQL_ATTR_MAX_ROWS}) {
    if (attributes.get(attribute) && !sendOption(attribute, true)) return false;
  }
  return true;
}

// ---- Preparing and executing ----

bool CorvantisStatement::associate(std::string_view text, Prepared what) {
  prepared_ = Prepared::kNothing;
  if (!requestCancellable([&] { return CQAssociate(cursor_, text); })) return false;
  prepared_ = what;
  return true;
}

bool CorvantisStatement::prepareText(BaseSqlStringW& text) {
  prepared_ = Prepared::kNothing;
  if (!freeColumns() || !releaseParameterData(false) || !owner_.toDataSourceText(text.text, text_))
    return false;
  resetResultColumns();
  // SQLExecDirect saves a request by sending its text with the execution. Parameters and keysets
  // need the statement's descriptions before that, so it is prepared all the same.
  const bool goesWithExecution = statementKind == StatementKind::kDirect && text.markers.empty() &&
                                 attributes.cursorType != SQL_CURSOR_KEYSET_DRIVEN;
  return goesWithExecution || associate(text_, Prepared::kOwnText);
}

bool CorvantisStatement::executeStatement() {
  rows_ = Rows::kFromService;
  rowCount_ = -1;
  cursorRowCount = 0;
  outputsReturned_ = false;
  if (std::exchange(moreResultsSeen_, false)) resetResultColumns();
  if (!defineParameters()) return false;
  hasResults_ = true;
  if (arrayMode_) return executeArray();

  if (attributes.cursorType == SQL_CURSOR_KEYSET_DRIVEN &&
      sql.statementType == StatementType::kSelect && !openKeyset())
    return false;
  CCOutcome outcome;
  if (rows_ != Rows::kKeyset &&
      !(execute(outcome) && openResult(outcome) && returnOutputParameters(kAtExecution)))
    return false;
  checkConcurrency();
  return true;
}

bool CorvantisStatement::execute(CCOutcome& outcome) {
  if (prepared_ == Prepared::kKeysetQuery && !associate(text_, Prepared::kOwnText)) return false;
  const std::string name = platform::toUtf8(cursorName);
  return requestCancellable([&] {
    return prepared_ == Prepared::kOwnText ? CQExec(cursor_, name, &outcome)
                                           : CQExecDirect(cursor_, text_, name, &outcome);
  });
}

bool CorvantisStatement::openResult(const CCOutcome& outcome) {
  rows_ = Rows::kFromService;
  rowCount_ = outcome.rowCount;
  if (outcome.result != ResultKind::ResultSet) {
    if (!described || resultColumnCount() > 0) setResultColumns(0);
    return freeColumns();
  }
  // A procedure that seemed to have no result may have one when it has run.
  if ((resultColumnCount() == 0 && !describeResult()) || !defineColumns()) return false;
  return attributes.cursorType == SQL_CURSOR_FORWARD_ONLY || spoolRows();
}

void CorvantisStatement::checkConcurrency() {
  if (resultColumnCount() == 0 || attributes.concurrency == SQL_CONCUR_READ_ONLY ||
      (connection.odbc2() && attributes.cursorType == SQL_CURSOR_FORWARD_ONLY) ||
      isResultUpdatable())
    return;
  attributes.savedConcurrency = std::exchange(attributes.concurrency, SQL_CONCUR_READ_ONLY);
  basePostWarning(SqlState::k01S02, kCursorChanged);
}

bool CorvantisStatement::driverRowCount(SQLLEN& count) {
  count = rowCount_;
  return true;
}

bool CorvantisStatement::nextResult(bool& noMore) {
  if (rows_ == Rows::kKeyset) return true;
  CCOutcome outcome;
  if (!requestCancellable([&] { return CQNextResult(cursor_, &outcome); })) return false;
  noMore = outcome.result == ResultKind::NoMoreResults;
  if (noMore) return returnOutputParameters(kAfterAllResults);
  moreResultsSeen_ = true;
  resetResultColumns();
  return openResult(outcome);
}

// The request may not have reached the service yet, where a cancel would find nothing to end. So
// the cancel is repeated for a moment, as long as the request goes on.
void CorvantisStatement::cancelRunning() {
  constexpr int kTries = 20;
  for (int tries = 0; tries < kTries; ++tries) {
    if (const std::lock_guard held(cancelLock_); isRequesting_)
      CQCancel(session_.sessionNo);
    else
      return;
    bosSleep(1);
  }
}

// ---- Closing ----

bool CorvantisStatement::closeDriverCursor() {
  spool_.clear();
  rowset_.clear();
  rows_ = Rows::kFromService;
  for (Column& column : columns_) std::string().swap(column.whole);
  if (std::exchange(moreResultsSeen_, false)) {
    resetResultColumns();
    if (!freeColumns()) return false;
  }
  return !std::exchange(hasResults_, false) || request([&] { return CQCloseCursor(cursor_); });
}

bool CorvantisStatement::closeDriverResult(bool dropping) {
  if (savedCursorType_) attributes.cursorType = *std::exchange(savedCursorType_, std::nullopt);
  prepared_ = Prepared::kNothing;
  if (!cursor_) return true;
  // The service closes the old result itself when it gets a new text.
  if (dropping || functionId == SQL_API_SQLEXECDIRECT || functionId == SQL_API_SQLPREPARE)
    hasResults_ = false;
  if (!freeColumns() || !closeDriverCursor()) return false;
  if (!dropping) return true;

  // The cursor is gone whatever the service says, so the statement must be able to go too.
  const size_t watermark = currentDiagnostics().size();
  if (!session_.requestOnLogon([&] { return CQClose(std::exchange(cursor_, 0)); }))
    currentDiagnostics().demoteSince(watermark);
  return true;
}

// ---- Attributes ----

bool CorvantisStatement::sendOption(SQLINTEGER attribute, bool defer) {
  const auto value = static_cast<int32_t>(std::min<SQLULEN>(attributes.get(attribute), INT32_MAX));
  std::vector<CCProvideItem> items;
  for (const auto& [known, id] : kCursorItems) {
    if (known == attribute &&
        (id != kRSRVC_PID_MAX_ROWS || session_.serverVersion >= kVersionWithRowLimit))
      items.push_back(CCProvideItem::ofInteger(id, value));
  }
  return items.empty() || request([&] {
           return CQProvide(cursor_, ContextType::Cursor, Direction::Set, items, defer);
         });
}

bool CorvantisStatement::setStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  const SQLULEN before = attributes.get(attribute);
  if (!BaseStatement::setStmtOption(attribute, value, length)) return false;
  if (attribute == SQL_ATTR_CURSOR_TYPE) savedCursorType_.reset();
  if (attributes.get(attribute) == before || sendOption(attribute, false)) return true;
  attributes.set(attribute, before);
  return false;
}

// SQL_SCROLL_FORWARD_ONLY to SQL_SCROLL_STATIC are 0 to -3, the negated numbers of the cursor
// types. Setting the type lowers it to one that exists, and the framework is then given that one.
bool CorvantisStatement::setScrollOptions(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                                          SQLUSMALLINT rowsetSize) {
  if (keysetSize > 0 || keysetSize < SQL_SCROLL_STATIC) return postFailure(SqlState::kHYC00);
  return setStmtOption(SQL_ATTR_CURSOR_TYPE, attributePointer(-keysetSize), 0) &&
         BaseStatement::setScrollOptions(concurrency, -static_cast<SQLLEN>(attributes.cursorType),
                                         rowsetSize);
}

void CorvantisStatement::lowerCursorType(SQLULEN type, MessageId why) {
  savedCursorType_ = savedCursorType_.value_or(attributes.cursorType);
  attributes.cursorType = type;
  basePostWarning(SqlState::k01S02, why);
}

}  // namespace odbc::client
