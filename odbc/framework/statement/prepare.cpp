// From the application's text to a statement that the driver has prepared: escape clauses are
// translated, the text is scanned, and what the data source wouldn't take is rewritten.
#include <algorithm>

#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// Whether the select list may hold a "*", whose columns cannot be counted.
bool selectsAll(std::u16string_view text) {
  const size_t star = text.find(u'*');
  return star != text.npos && kvStrStrNoCaseW(text.substr(0, star), u"FROM") == text.npos;
}

// The scan's positions count UTF-16 units, and must count bytes in the narrow text.
bool toNarrow(BaseConnection& connection, const BaseSqlStringW& wide, BaseSqlString& narrow) {
  static_cast<SqlScan&>(narrow) = wide;
  size_t currentOfEnd = wide.currentOfPosition + wide.currentOfLength;
  size_t end = wide.text.size();
  std::vector<size_t*> positions{&narrow.forUpdatePosition, &narrow.currentOfPosition,
                                 &narrow.cursorNamePosition, &currentOfEnd, &end};
  for (size_t& marker : narrow.markers) positions.push_back(&marker);
  std::ranges::sort(positions, {}, [](size_t* position) { return *position; });

  // The text is converted from one position to the next, which gives each its new place.
  size_t converted = 0;
  for (size_t* position : positions) {
    std::string part;
    const auto text = std::u16string_view(wide.text).substr(converted, *position - converted);
    if (!connection.wideToAppString(text, part)) return false;
    converted = *position;
    *position = (narrow.text += part).size();
  }
  narrow.currentOfLength = currentOfEnd - narrow.currentOfPosition;
  return true;
}

}  // namespace

ReturnCode BaseStatement::prepare(BaseInStringW text) {
  return callResumable(SQL_API_SQLPREPARE, [this, text] {
    if (asyncPending) return prepareCore(sqlText);
    if (!text.valid()) return postFailure(SqlState::kHY090);
    if (!requireClosedCursor()) return false;

    // Applications often prepare the same text again and again. What the driver has prepared is
    // kept, unless something has happened since that may change or have deleted it.
    if (!sqlText.empty() && text == sqlText && !cursorAttributesChanged_ && !executionFailed_ &&
        !positioned_.namesCursor() && !connection.uses(Workaround2::kAlwaysPrepare)) {
      const auto behavior = connection.infoNumber(SQL_CURSOR_COMMIT_BEHAVIOR);
      if (!behavior) return false;
      if (behavior != SQL_CB_DELETE) {
        statementKind = StatementKind::kPrepared;
        // The parameters may come with other types than before.
        if (std::exchange(executedSincePrepare_, false) && !releaseParameterData(false))
          return false;
        return executionState == ExecutionState::kPrepared || closeResult();
      }
    }
    if (executionState != ExecutionState::kAllocated && !resetForExecute()) return false;
    statementKind = StatementKind::kPrepared;
    return prepareCore(text);
  });
}

bool BaseStatement::prepareCore(std::u16string_view text) {
  bool prepared = asyncPending || rewriteText(text);
  // A search for the cursor's row has its final text only once that row is known.
  if (prepared && (!isPositioned() || connection.prepareEmulatedText)) {
    const size_t watermark = currentDiagnostics().size();
    prepared = prepareSqlText();
    // The FOR UPDATE that we added may be what was refused, so the text is tried without it.
    if (!prepared && forUpdateAppended_) {
      currentDiagnostics().truncate(watermark);
      asyncPending = forUpdateAppended_ = forUpdate = false;
      sql.removeForUpdate();
      prepared = closeDriverResult(false) && prepareSqlText();
    }
  }
  if (!prepared) {
    static_cast<void>(resetForExecute());
    return false;
  }
  if (asyncPending) return true;
  if (described) completeColumnTypes();
  executionState = ExecutionState::kPrepared;
  executedSincePrepare_ = executionFailed_ = cursorAttributesChanged_ = planLost_ = false;
  return true;
}

bool BaseStatement::rewriteText(std::u16string_view text) {
  sqlText = text;
  sql = BaseSqlStringW(sqlText);
  sql.quotes = connection.quotes;
  describedParameters->setHighestRecord(0);
  if (connection.uses(Workaround::kQuotesToBackquotes)) std::ranges::replace(sql.text, u'"', u'`');

  EscapeSummary escapes;
  isCall_ = forUpdateAppended_ = false;
  if (!attributes.noScan && !connection.translateEscapes(sql.text, EscapeMode::kPrepare, escapes))
    return false;
  isCall_ = escapes.isCall;
  hasReturnValue = escapes.returnValueRemoved;
  if (!sql.scanClauses()) return false;
  parameterCount = static_cast<int>(sql.markers.size()) + hasReturnValue;
  if (parameterCount > INT16_MAX)
    return postFailure(SqlState::kHY000, message::kTooManyParameters, parameterCount, INT16_MAX);

  const bool isQuery = sql.statementType == StatementType::kSelect;
  if (isQuery && connection.uses(Workaround::kSelectOrderByColumns) &&
      statementKind != StatementKind::kCatalog && !selectsAll(sql.text)) {
    hiddenColumnCount = sql.rewriteOrderBy();
  }
  if (!connection.beginTransactionIfNeeded()) return false;

  const bool mayLock = connection.forUpdateSupported &&
                       !(connection.autocommit && connection.forUpdateManualCommitOnly);
  forUpdate = sql.forUpdatePosition != 0;
  if (!mayLock) {
    sql.removeForUpdate();
  } else if (isQuery && !forUpdate && connection.uses(Workaround::kAppendForUpdate) &&
             !sql.combinesRows() && attributes.concurrency != SQL_CONCUR_READ_ONLY) {
    sql.appendForUpdate();
    forUpdate = forUpdateAppended_ = true;
  }
  if (connection.uses(Workaround2::kBackquoteIdentifiers)) sql.removeBackquotes();
  return !sql.currentOfPosition || positioned_.setUp();
}

bool BaseStatement::prepareSqlText() {
  if (connection.wideDriverHooks) return prepareText(sql);
  BaseSqlString narrow;
  return toNarrow(connection, sql, narrow) && prepareParsed(narrow);
}

}  // namespace odbc
