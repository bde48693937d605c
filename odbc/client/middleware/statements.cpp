// The verbs that begin and end logons and cursors, execute statements and end transactions.
#include <algorithm>

#include "odbc/client/middleware/chain.h"
#include "svclayer/config/attribute_wire.h"

namespace odbc::middleware {
namespace {

// Frees a context when the verb ends, however it ends, unless it is released before.
struct ContextFreer {
  // The parent's list of children owns the object, so this must not delete it directly.
  void operator()(CCContext* context) const { CTXT_Free(*context); }
};
using Doomed = std::unique_ptr<CCContext, ContextFreer>;

template <typename Child, typename Parent>
Child& adopt(CCWorkArea& work, std::vector<std::unique_ptr<Child>>& children, Parent& parent) {
  auto child = std::make_unique<Child>(parent);
  // The child joins its parent only after it has a handle. If there is none left, it is destroyed
  // here and the parent's list stays unchanged.
  work.require(CTXT_Alloc(*child), Message::HandlesExhausted);
  return *children.emplace_back(std::move(child));
}

// For the verbs whose request is only the number of their context.
void sendNumber(CCWorkArea& work) {
  CCQ_Exchange(work,
               {[&](STRM_Stream& stream) { stream.putUnsigned(work.context().serverNumber); }});
}

// Forgets the cursor's result, and an execution that was deferred and never sent.
void leaveResult(CCCursorContext& cursor) {
  // Parameter descriptions survive, and so do those of the columns unless they describe a later
  // result. Executing again starts with the first result, which these would not fit.
  cursor.resetPrefetch();
  cursor.rowsFetched = 0;
  cursor.deferred.reset();
  if (std::exchange(cursor.hasLaterResult, false)) cursor.descriptions.columns.reset();
}

// The same for a cursor that gets another statement, of which no description is known yet.
void leaveStatement(CCCursorContext& cursor) {
  leaveResult(cursor);
  cursor.descriptions = {};
}

void receiveOutcome(CCWorkArea& work, platform::Callback<void(STRM_Stream&)> write,
                    CCOutcome& outcome) {
  // The last function reads the reply to a request that failed. It still takes the outcome but
  // expects no output parameters.
  CCQ_Exchange(
      work,
      {write,
       [&](STRM_Stream& stream) { CL_RcveExecution(work, stream, work.verb, false, outcome); },
       [&](STRM_Stream& stream) { CL_RcveExecution(work, stream, work.verb, true, outcome); }});
}

Status execute(Handle handle, const Execution& execution, CCOutcome* outcome, bool defer) {
  // Outside the handler, so the caller gets what was received even if the verb fails. A deferred
  // execution reports the initial values.
  CCOutcome received;
  const Status status = LAMBIC_Dispatch(execution.verb, handle, [&](CCWorkArea& work) {
    // Exec runs the statement the cursor already has, so its descriptions remain valid; the other
    // verbs bring a new one.
    CCCursorContext& cursor = work.cursor();
    (execution.verb == Verb::Exec ? leaveResult : leaveStatement)(cursor);
    // The texts are copied, because the caller's may be gone by the time the execution is sent.
    if (defer)
      cursor.deferred = {execution.verb, std::string(execution.statement),
                         std::string(execution.cursorName), execution.request};
    else
      receiveOutcome(
          work, [&](STRM_Stream& stream) { CL_SendExecution(work, stream, execution); }, received);
  });
  setIfWanted(outcome, received);
  return status;
}

// Reads `count` numbers and keeps those that there is room for; returns how many.
size_t getCounts(STRM_Stream& stream, size_t count, std::span<int32_t> target) {
  // Numbers without room are read all the same, because the caller may have to read what follows
  // them. With a count of 5 and room for 3, five are read and the first three kept.
  size_t kept = 0;
  for (; count > 0; --count) {
    const int32_t value = stream.getSigned();
    if (stream.error != STRM_Stream::kSound) break;
    if (kept < target.size()) target[kept++] = value;
  }
  return kept;
}

}  // namespace

Status CQLogon(Handle handle, const svclayer::AttributeList& attributes, Handle* result) {
  setIfWanted(result, 0);
  return LAMBIC_Dispatch(Verb::Logon, handle, [&](CCWorkArea& work) {
    CCConnContext& connection = work.connection();
    CCLogonContext& logon = adopt(work, connection.logons, connection);
    // The logon already hangs on the connection. Unless everything below succeeds, this takes it
    // away again.
    Doomed untilAccepted(&logon);
    CodePages& pages = connection.codePages;
    const auto write = [&](STRM_Stream& stream) {
      BRADM_Stream_PutAttrListEx(&stream, attributes.get(), true);
    };
    const auto read = [&](STRM_Stream& stream) {
      logon.serverNumber = stream.getUnsigned();
      // Older services send no code page, and reading one would run past their reply. An empty
      // name leaves the page from an earlier logon in force.
      const std::string_view codePage =
          connection.level >= kLogonCodePageLevel ? stream.getRawString() : "";
      if (!codePage.empty()) pages.logon = codePage;
    };
    CCQ_Exchange(work, {write, read});
    // Done after the exchange, so that the transliterator does not change while the reply is being
    // read. A failure here also gives up the logon, although the service has accepted it.
    if (!pages.logon.empty()) {
      pages.server = pages.logon;
      selectTransliterator(work);
    }
    setIfWanted(result, untilAccepted.release()->handle);
  });
}

Status CQLogoff(Handle logon) {
  return LAMBIC_Dispatch(Verb::Logoff, logon, [](CCWorkArea& work) {
    // The logon goes whatever the service answers, so the diagnostics need another home.
    work.reportOn(work.connection());
    const Doomed doomed(&work.logon());
    sendNumber(work);
  });
}

// Only the service acts: the client leaves the cursors of the logon and their fetched blocks as
// they are.
Status CQCommit(Handle logon) {
  return LAMBIC_Dispatch(Verb::Commit, logon, [](CCWorkArea& work) { sendNumber(work); });
}

Status CQRollback(Handle logon) {
  return LAMBIC_Dispatch(Verb::Rollback, logon, [](CCWorkArea& work) { sendNumber(work); });
}

Status CQImmediate(Handle logon, std::span<const char* const> statements,
                   std::span<int32_t> rowCounts, int32_t* failedStatement, ResultKind* result) {
  // A statement for which the reply brings no count keeps -1.
  std::ranges::fill(rowCounts, -1);
  setIfWanted(failedStatement, 0);
  setIfWanted(result, ResultKind::Unknown);
  return LAMBIC_Dispatch(Verb::NImmediate, logon, [&](CCWorkArea& work) {
    work.require(statements.size() <= INT32_MAX, Message::BadStatementCount);
    // Statements are counted from 1, with 0 for none: a null in second place reports 2. Nothing
    // has been sent at that point.
    if (const auto missing = std::ranges::find(statements, nullptr); missing != statements.end()) {
      setIfWanted(failedStatement, missing - statements.begin() + 1);
      work.fail(Message::MissingArgument);
    }
    const auto write = [&](STRM_Stream& stream) {
      stream.putUnsigned(work.logon().serverNumber);
      stream.putSigned(statements.size());
      for (const char* statement : statements) stream.putString(statement);
    };
    // Serves for success and failure alike. The counts must be read in full, one for each
    // statement, to reach the kind of result behind them.
    const auto read = [&](STRM_Stream& stream) {
      setIfWanted(failedStatement, stream.getSigned());
      getCounts(stream, statements.size(), rowCounts);
      setIfWanted(result, static_cast<ResultKind>(stream.getSigned()));
    };
    CCQ_Exchange(work, {write, read, read});
  });
}

Status CQOpen(Handle logon, Handle* cursor) {
  setIfWanted(cursor, 0);
  return LAMBIC_Dispatch(Verb::Open, logon, [&](CCWorkArea& work) {
    // Only the client's context is made; no request is sent here.
    setIfWanted(cursor, adopt(work, work.logon().cursors, work.logon()).handle);
  });
}

Status CQClose(Handle cursor) {
  return LAMBIC_Dispatch(Verb::Close, cursor, [](CCWorkArea& work) {
    // The cursor is about to go, so its diagnostics are put on the logon.
    work.reportOn(work.cursor().logon);
    const Doomed doomed(&work.cursor());
    // The service has never heard of a cursor whose Open is still deferred.
    if (!work.cursor().isOpenPending) sendNumber(work);
  });
}

Status CQCloseCursor(Handle handle) {
  return LAMBIC_Dispatch(Verb::CloseCursor, handle, [](CCWorkArea& work) {
    CCCursorContext& cursor = work.cursor();
    leaveResult(cursor);
    // Assigning a new vector gives the memory back, which clear() would not do. The cursor keeps
    // its statement and can be executed again.
    for (CCVariable& column : cursor.columns) column.ownValues = std::vector<char>();
    if (!cursor.isOpenPending) sendNumber(work);
  });
}

Status CQAssociate(Handle cursor, std::string_view statement) {
  return LAMBIC_Dispatch(Verb::Associate, cursor, [&](CCWorkArea& work) {
    // Done before the request, so the old result and descriptions are gone even if the service
    // refuses the new statement.
    leaveStatement(work.cursor());
    CCQ_Exchange(work, {[&](STRM_Stream& stream) {
                   stream.putUnsigned(work.cursor().serverNumber);
                   stream.putString(statement);
                 }});
  });
}

void CL_SendExecution(CCWorkArea& work, STRM_Stream& stream, const Execution& execution) {
  // The order of the fields depends on the verb. ExecRSN sends request, number and parameters;
  // ExecDirect number, statement, cursor name and parameters; Exec the same without the statement.
  if (execution.verb == Verb::ExecRSN) putEnum(stream, execution.request);
  stream.putUnsigned(work.cursor().serverNumber);
  if (execution.verb == Verb::ExecDirect) stream.putString(execution.statement);
  if (execution.verb != Verb::ExecRSN) stream.putString(execution.cursorName);
  CL_PutParamRow(work, stream, work.cursor().parameters, 0);
}

void CL_RcveExecution(CCWorkArea& work, STRM_Stream& stream, Verb verb, bool hasFailed,
                      CCOutcome& outcome) {
  if (verb != Verb::ExecRSN) {
    // The braces matter: they guarantee that the two numbers are read from left to right, which
    // the arguments of a function call would not.
    CCOutcome read{stream.getSigned(), static_cast<ResultKind>(stream.getSigned())};
    if (verb != Verb::NextResult) read.transaction = static_cast<int16_t>(stream.getSigned());
    // A reply that breaks off leaves the caller's outcome untouched.
    if (stream.error == STRM_Stream::kSound) outcome = read;
    // A procedure may have been described without columns before it ran.
    auto& columns = work.cursor().descriptions.columns;
    // Forgetting the empty description makes the next CQGetDescribe ask the service again.
    if (outcome.result == ResultKind::ResultSet && columns && columns->empty()) columns.reset();
  }
  if (!hasFailed) CL_GetOutputParams(work, stream, work.cursor().parameters);
}

Status CQExec(Handle cursor, std::string_view cursorName, CCOutcome* outcome, bool defer) {
  return execute(cursor, {.verb = Verb::Exec, .cursorName = cursorName}, outcome, defer);
}

Status CQExecDirect(Handle cursor, std::string_view statement, std::string_view cursorName,
                    CCOutcome* outcome, bool defer) {
  return execute(cursor, {Verb::ExecDirect, statement, cursorName}, outcome, defer);
}

// The reply to this verb has no outcome, so none is offered to the caller.
Status CQExecRSN(Handle cursor, CatalogRequest request, bool defer) {
  return execute(cursor, {.verb = Verb::ExecRSN, .request = request}, nullptr, defer);
}

Status CQExecArray(Handle handle, uint32_t rows, int32_t* totalRows, std::span<int32_t> statuses,
                   int32_t* statusCount) {
  setIfWanted(totalRows, -1);
  setIfWanted(statusCount, 0);
  return LAMBIC_Dispatch(Verb::ExecArray, handle, [&](CCWorkArea& work) {
    CCCursorContext& cursor = work.cursor();
    // The statement stays associated, so its descriptions are kept.
    leaveResult(cursor);
    const auto write = [&](STRM_Stream& stream) {
      stream.putUnsigned(cursor.serverNumber);
      stream.putSigned(rows);
      for (size_t row = 0; row < rows; ++row) CL_PutParamRow(work, stream, cursor.parameters, row);
    };
    const auto read = [&](STRM_Stream& stream) {
      setIfWanted(totalRows, stream.getSigned());
      const int32_t count = stream.getSigned();
      // Checked before the conversion to size_t, where a negative count would become a huge one.
      // For 10 rows a count of 11 is refused, but fewer than 10 are accepted.
      if (count < 0 || static_cast<uint32_t>(count) > rows)
        return stream.fail(STRM_Stream::kBadValue);
      // Reports how many statuses were stored, not how many came: 10 statuses with room for 4 give
      // 4.
      setIfWanted(statusCount, getCounts(stream, count, statuses));
    };
    CCQ_Exchange(work, {write, read, read});
  });
}

Status CQNextResult(Handle handle, CCOutcome* outcome) {
  CCOutcome received;
  const Status status = LAMBIC_Dispatch(Verb::NextResult, handle, [&](CCWorkArea& work) {
    CCCursorContext& cursor = work.cursor();
    // All of this precedes the request, so the former result is gone even if there is no next one.
    cursor.resetPrefetch();
    cursor.rowsFetched = 0;  // the limit on rows applies to each result
    cursor.descriptions.columns.reset();
    // Tells leaveResult that any columns described from now on are not those of the statement's
    // first result.
    cursor.hasLaterResult = true;
    receiveOutcome(
        work, [&](STRM_Stream& stream) { stream.putUnsigned(cursor.serverNumber); }, received);
  });
  setIfWanted(outcome, received);
  return status;
}

}  // namespace odbc::middleware
