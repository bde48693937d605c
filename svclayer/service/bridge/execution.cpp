// Prepares and executes statements and walks from one result to the next. A text goes through the
// escape translator first, which also says what kind of statement it is; that decides whether a
// read-only data source lets it run.
#include <algorithm>

#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/bridge/translator.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

using protocol::ResultKind;

// BREMDB_Associate compares the whole text with this one, by exact case, so the same words inside
// a longer statement go to the engine as usual. BREMDB_ExecDirect gets to that test only when the
// statement has parameter fields.
constexpr std::u16string_view kDiagnosticTest = u"##Test@message##";

struct Translation {
  std::u16string sql;
  StatementKind kind;
};

// A text that cannot be translated, or holds several statements, is left for the engine to judge.
Translation translate(BREMLOGON& logon, const std::u16string& sql) {
  // The text goes in as raw bytes of its wide characters, so the lengths and offsets that come
  // back count bytes and not characters.
  const LRXLT_Output output =
      LRXLT_Translate({bytesOf(sql), CodeSet::kNamed, protocol::kWideCodePage});
  if (output.code != TranslatorCode::kNone)
    SERVICE_TRACE(logon.trace, kTraceWarning, "LRXLT_Translate failed: %s",
                  errorTextOf(output.code));
  // What is left untranslated goes on as the caller wrote it, not as the translator returned it.
  // Its kind, kOther, is refused in both read-only modes, so a text that was not understood does
  // not pass the check as a query.
  if (output.descriptions.size() != 1 || output.descriptions[0].kind == StatementKind::kOther)
    return {sql, StatementKind::kOther};
  const LRXLT_StmtDesc& description = output.descriptions[0];
  // The engine knows no FOR UPDATE.
  const size_t length =
      description.forUpdateOffset ? description.forUpdateOffset : output.text.size();
  // An offset of 0 means that there is no such clause. With an offset of 40 the first 40 bytes are
  // kept, which are 20 wide characters.
  return {
      Value::ofBytes(Value::kWideText, std::string_view(output.text).substr(0, length)).wideText(),
      description.kind};
}

// A plain query passes in every mode, and an escape also passes under SelectAndBatches. Anything
// else raises the error of the mode in force, and a data source in neither mode refuses nothing.
void BRLF_Stmt_CheckReadOnly(const BREMLOGON& logon, StatementKind kind) {
  if (kind == StatementKind::kSelect) return;
  // A lambda, so that the name is looked up only when there is a refusal to report.
  const auto name = [&] { return logon.dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_NAME); };
  if (logon.readOnly == ReadOnlyMode::Select) BREMERROR_Raise(message::kOnlySelectAllowed, name());
  if (logon.readOnly == ReadOnlyMode::SelectAndBatches && kind != StatementKind::kEscape)
    BREMERROR_Raise(message::kOnlySelectAndCallsAllowed, name());
}

// Makes the statement ready for a new text, and returns what the engine is to get of it.
std::u16string takeText(BREMSTMT& statement, const std::u16string& sql) {
  BREMDBSTMT& database = *statement.database;
  // This comes before the steps that can refuse the text, so a refusal leaves no result of the
  // earlier text open.
  database.beginResult();
  statement.outputAvailable = false;
  // A long value that an earlier text has used is not one of this text.
  std::erase_if(statement.parameters.fields,
                [](const BREMRECFLD& field) { return !field.isDefined && !field.cameInPieces; });
  Translation translation = translate(statement.logon, sql);
  // The kind is kept with the statement because BREMDB_Exec gets no text: a prepared statement may
  // run many times, and BREMDB_ExecArray and BRLF_ExecProcessing still have to know whether it is
  // a query.
  database.isSelect = translation.kind == StatementKind::kSelect;
  try {
    BRLF_Stmt_CheckReadOnly(statement.logon, translation.kind);
  } catch (const ServiceError&) {
    // An Exec after the refusal must not run the text that was prepared before it.
    database.discard();
    throw;
  }
  // A member of a local object is not moved by a plain return, so without the explicit move the
  // text would be copied.
  return std::move(translation.sql);
}

// The engine counts in 64 bits and the client in 32. A count of 3000000000 becomes 2147483647, and
// anything below -1 becomes -1, the value for an unknown count.
int32_t narrowed(int64_t rowCount) { return std::clamp<int64_t>(rowCount, -1, INT32_MAX); }

// Looks at the result that the engine has just opened.
Outcome openedResult(BREMSTMT& statement, int64_t rowCount) {
  BREMDBSTMT& database = *statement.database;
  // Set before the engine is asked for the columns, so that a later closeCursor still closes the
  // cursor if that question throws.
  database.isCursorOpen = true;
  database.areFieldsPrepared = false;
  database.columnCount = database.engine().columnCount();
  // With columns, the cursor stays open for the rows to be fetched. Without them there is nothing
  // to fetch, so finishResult collects the output parameters and closes the cursor at once, unless
  // another result follows.
  if (database.columnCount > 0) return {narrowed(rowCount), ResultKind::ResultSet};
  finishResult(statement);
  return {narrowed(rowCount), ResultKind::RowCount};
}

// `call` is given the place for the row count.
template <typename Call>
Outcome BRLF_ExecProcessing(BREMSTMT& statement, const char* entry, Call call) {
  BREMDBSTMT& database = *statement.database;
  statement.logon.connection.checkInterrupt();
  int64_t rowCount = 0;
  const LFDS_STATUS status = call(&rowCount);
  // No data means that the statement ran and touched no row. It is not an error, so it must be
  // caught before check, and as no cursor is marked open there is nothing to finish.
  if (status == LFDS_NO_DATA) return {0, ResultKind::RowCount};
  database.engine().check(status, entry);
  if (!database.isSelect) database.engine().passWarningOn();

  Outcome outcome = openedResult(statement, rowCount);
  // For a result set the count is reported as unknown, whatever the engine said. For the default
  // engine, a statement without columns and with a count of -1 makes its output parameters
  // available right away.
  if (outcome.kind == ResultKind::ResultSet)
    outcome.rowCount = -1;
  else if (database.engine().environment().isDefaultEngine && rowCount == -1)
    statement.outputAvailable = true;
  return outcome;
}

}  // namespace

// Creates the engine's statement on first use, and again after discard. The timeout and row limit
// live in this object and are applied to each new handle, so they outlast the old one.
EngineStatement& BREMDBSTMT::engine() {
  if (handle) return *handle;
  handle.emplace(*logon.database);
  const int32_t seconds =
      queryTimeout.value_or(logon.dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_QUERYTIMEOUT));
  // The statement's own timeout goes before that of the data source, even when it is 0. If the
  // source says 30 and the statement nothing, 30 is sent; if the statement says 0, nothing is sent
  // and the new handle keeps its default.
  for (const auto& [key, value] : {std::pair(LFDS_STMT_INFO_QUERY_TIMEOUT, seconds),
                                   {LFDS_STMT_INFO_MAX_ROWS, maxRows.value_or(0)}})
    if (value > 0)
      handle->warnUnless(STATEMENT_CALL(*handle, LFDS_set_stmt_info, key, nullptr, 0, value),
                         "LFDS_set_stmt_info");
  return *handle;
}

// The flag has to fall together with the handle: closeCursor dereferences the handle whenever the
// flag is set.
void BREMDBSTMT::discard() {
  handle.reset();
  isCursorOpen = false;
  columnCount.reset();
}

// The flag is cleared before the call, so a close that fails is not tried again. The failure is
// only traced, as this clears away an old result; finishResult is the one that reports it.
void BREMDBSTMT::closeCursor() {
  if (!std::exchange(isCursorOpen, false)) return;
  if (const LFDS_STATUS status = STATEMENT_CALL(*handle, LFDS_close_cursor); status != LFDS_SUCCESS)
    traceFailure(logon.trace, kTraceWarning, logon.trace.step("BREMDB_CloseCursor"),
                 "LFDS_close_cursor", status);
}

// Dropping nextCatalogRow sends later fetches back to the engine's cursor, since BREMDB_FetchNext
// prefers the catalog source while there is one.
void BREMDBSTMT::closeResult() {
  closeCursor();
  columnCount.reset();
  areFieldsPrepared = false;
  nextCatalogRow = nullptr;
}

// BREMDB_BeginArray calls this before it sets isInSeries, so the shared folder is followed once
// for the whole series and not again for every set.
void BREMDBSTMT::beginResult() {
  closeResult();
  if (!isInSeries) logon.database->sharedFolder.follow(logon.dataSource);
}

std::unique_ptr<BREMDBSTMT> BREMDB_Open(BREMLOGON& logon) {
  TraceScope scope(logon.trace);
  auto database = std::make_unique<BREMDBSTMT>(logon);
  // Creates the handle now, so that a failure shows when the statement is opened and not at its
  // first use.
  database->engine();
  return database;
}

void BREMDB_Associate(BREMSTMT& statement, const std::u16string& sql) {
  TraceScope scope(statement.logon.trace);
  if (sql == kDiagnosticTest) {
    const std::string& locale = statement.logon.diagnostics.locale;
    SERVICE_TRACE(statement.logon.trace, kTraceDebug,
                  "##TestMessage## for language '%s' is looked up in the localized message file",
                  locale.c_str());
    BREMERROR_Raise(message::kTestMessage, locale);
  }
  const std::u16string text = takeText(statement, sql);
  EngineStatement& engine = statement.database->engine();
  engine.check(LONG_CALL(engine, LFDS_prepare_stmt, text.c_str()), "LFDS_prepare_stmt");
}

Outcome BREMDB_Exec(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  // Closes what the previous execution left open but keeps the handle, and with it the prepared
  // text, so one preparation serves many executions.
  statement.database->beginResult();
  statement.outputAvailable = false;
  EngineStatement& engine = statement.database->engine();
  BRLF_PutParams(statement);
  return BRLF_ExecProcessing(statement, "LFDS_execute_stmt", [&](int64_t* rowCount) {
    return LONG_CALL(engine, LFDS_execute_stmt, rowCount);
  });
}

Outcome BREMDB_ExecDirect(BREMSTMT& statement, const std::u16string& sql) {
  TraceScope scope(statement.logon.trace);
  // The engine takes values only for the markers of a text that it has prepared.
  if (!statement.parameters.fields.empty()) {
    BREMDB_Associate(statement, sql);
    return BREMDB_Exec(statement);
  }
  const std::u16string text = takeText(statement, sql);
  EngineStatement& engine = statement.database->engine();
  return BRLF_ExecProcessing(statement, "LFDS_execute_immed_stmt", [&](int64_t* rowCount) {
    return LONG_CALL(engine, LFDS_execute_immed_stmt, text.c_str(), rowCount);
  });
}

// The handler belongs to the whole function, so the refusal of a query is traced like a failure of
// the execution itself.
int32_t BREMDB_ExecArray(BREMSTMT& statement) try {
  if (statement.database->isSelect)
    BREMERROR_Raise(message::kSelectNotAllowedHere, "an array of parameters");
  return BREMDB_Exec(statement).rowCount;
} catch (...) {
  SERVICE_TRACE(statement.logon.trace, kTraceDebug, "BREMDB_ExecArray exit kCVP_RC_ERROR");
  throw;
}

// An engine that knows no series refuses the key, and runs each set by itself.
void BREMDB_BeginArray(BREMSTMT& statement) {
  statement.database->beginResult();
  EngineStatement& engine = statement.database->engine();
  statement.database->isInSeries = STATEMENT_CALL(engine, LFDS_set_stmt_info, LFDS_STMT_INFO_SERIES,
                                                  nullptr, 0, 1) == LFDS_SUCCESS;
}

// Does nothing if the engine refused the series. The flag falls before the call, so the statement
// is out of the series even if the engine reports an error here, which is raised.
void BREMDB_EndArray(BREMSTMT& statement) {
  if (!std::exchange(statement.database->isInSeries, false)) return;
  EngineStatement& engine = statement.database->engine();
  engine.check(STATEMENT_CALL(engine, LFDS_set_stmt_info, LFDS_STMT_INFO_SERIES, nullptr, 0, 0),
               "LFDS_set_stmt_info");
}

void BREMDB_NImmediate(BREMLOGON& logon, const std::vector<std::u16string>& statements,
                       std::vector<int32_t>& rowCounts) {
  TraceScope scope(logon.trace);
  // The list gets a statement of its own, which goes away at the end, so no statement of the
  // client is disturbed.
  BREMDBSTMT database(logon);
  database.beginResult();
  EngineStatement& engine = database.engine();
  for (const std::u16string& sql : statements) {
    const StatementKind kind = translate(logon, sql).kind;
    // Each text is checked just before its turn. If the third is refused, the first two have
    // already run, and rowCounts has gained their two entries.
    BRLF_Stmt_CheckReadOnly(logon, kind);
    if (kind == StatementKind::kSelect)
      BREMERROR_Raise(message::kSelectNotAllowedHere, "a list of immediate statements");

    int64_t rowCount = 0;
    LFDS_STATUS status = LONG_CALL(engine, LFDS_prepare_stmt, sql.c_str());
    logon.connection.checkInterrupt();
    if (status == LFDS_SUCCESS) status = LONG_CALL(engine, LFDS_execute_stmt, &rowCount);
    if (status != LFDS_NO_DATA) engine.check(status, "LFDS_execute_stmt");
    // Closing commits a procedure's work.
    if (status == LFDS_SUCCESS)
      engine.check(STATEMENT_CALL(engine, LFDS_close_cursor), "LFDS_close_cursor");
    rowCounts.push_back(status == LFDS_NO_DATA ? 0 : narrowed(rowCount));
  }
}

void finishResult(BREMSTMT& statement) {
  BREMDBSTMT& database = *statement.database;
  EngineStatement& engine = database.engine();
  // While another result waits, the cursor must stay open, because BREMDB_NextResult goes on from
  // it. The output parameters are read only after the last result, and before the cursor is
  // closed.
  if (engine.has(LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE)) return;
  if (engine.has(LFDS_STMT_INFO_OUTPUT_RESULT_SET_AVAILABLE)) BRLF_GetDataForOutVar(statement);
  // Closing commits a procedure's work, so a failure here is the statement's.
  if (std::exchange(database.isCursorOpen, false))
    engine.check(STATEMENT_CALL(engine, LFDS_close_cursor), "LFDS_close_cursor");
}

Outcome BREMDB_NextResult(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  BREMDBSTMT& database = *statement.database;
  EngineStatement& engine = database.engine();
  // If the engine announces a result but then has no data, control falls through to the end of the
  // results as if none had been announced.
  if (database.isCursorOpen && engine.has(LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE)) {
    statement.logon.connection.checkInterrupt();
    int64_t rowCount = 0;
    const LFDS_STATUS status = LONG_CALL(engine, LFDS_open_next_cursor, &rowCount);
    if (status != LFDS_NO_DATA) {
      engine.check(status, "LFDS_open_next_cursor");
      return openedResult(statement, rowCount);
    }
  }
  // Skipped when the cursor is already closed, as after the last row was fetched, so the output
  // parameters are not read twice and repeated calls just report the end again.
  if (database.isCursorOpen) finishResult(statement);
  if (engine.environment().isDefaultEngine && !database.nextCatalogRow)
    statement.outputAvailable = true;
  database.columnCount = 0;
  return {0, ResultKind::NoMoreResults};
}

void BREMDB_CloseCursor(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  BREMDBSTMT& database = *statement.database;
  // Closing here first lets a failure reach the client as a warning. The flag is then down, so
  // closeResult does not close a second time and only resets the rest.
  if (std::exchange(database.isCursorOpen, false))
    database.engine().warnUnless(STATEMENT_CALL(database.engine(), LFDS_close_cursor),
                                 "LFDS_close_cursor");
  database.closeResult();
}

void BREMDB_SetStmtInfo(BREMSTMT& statement, int32_t id, int32_t value) {
  TraceScope scope(statement.logon.trace);
  BREMDBSTMT& database = *statement.database;
  const bool isTimeout = id == protocol::kRSRVC_PID_QUERY_TIMEOUT;
  if (!isTimeout && id != protocol::kRSRVC_PID_MAX_ROWS)
    return SERVICE_TRACE(statement.logon.trace, kTraceDebug,
                         "BREMDB_SetStmtInfo : BREMDB_SetStmtInfo: ignoring %d", id);
  EngineStatement& engine = database.engine();
  (isTimeout ? database.queryTimeout : database.maxRows) = value;
  // Unlike engine(), this also sends 0, which is needed to lift a limit that the handle already
  // has. The stored value serves handles created later.
  engine.warnUnless(
      STATEMENT_CALL(engine, LFDS_set_stmt_info,
                     isTimeout ? LFDS_STMT_INFO_QUERY_TIMEOUT : LFDS_STMT_INFO_MAX_ROWS, nullptr, 0,
                     value),
      "LFDS_set_stmt_info");
}

}  // namespace svclayer
