#include "engine/distributed/odbc/procedure_outcome.h"

#include "platform/text.h"

namespace engine {

ProcedureOutcome::ProcedureOutcome(OdbcSession& session, const OdbcHandle& call, bool isOfProcedure)
    : session_(session),
      call_(call),
      isPending_(isOfProcedure && !session.dialect->askOpenTransaction.empty()) {
  session_.openCalls += isPending_;
}

bool ProcedureOutcome::end() {
  if (!std::exchange(isPending_, false)) return false;
  if (--session_.openCalls == 0) session_.keptStatements.clear();
  return true;
}

void ProcedureOutcome::noticeStop(const DamStmt& owner) {
  if (owner.isAskedToStop()) stateIfCut_ = owner.cancelled ? "HY008" : "HYT00";
}

// MariaDB ends a call with a result without columns. If that is missing, the call has failed in a
// later result set, of which its driver then shows no row, as if it were empty.
void ProcedureOutcome::settle(bool lastHasColumns) {
  if (lastHasColumns && session_.dialect->listsWarnings) failAsCut();
  endTransaction("COMMIT");
}

void ProcedureOutcome::undo() {
  if (!isPending_) return;
  odbc().FreeStmt(call_, SQL_CLOSE);  // after a cancel the driver may still wait for results
  succeedsQuietly([&] { endTransaction("ROLLBACK"); });
}

// After many warnings the list has no room for the error.
void ProcedureOutcome::failAsCut() {
  constexpr int kLevel = 1, kMessage = 3;
  std::u16string reason = u"the procedure has failed within this result.";
  for (const TextRow& row : session_.rowsOf(u"SHOW WARNINGS")) {
    if (row.text(kLevel) == u"Error") reason = row.text(kMessage);
  }
  undo();
  failWithState(stateIfCut_, formatted("Database %ls: %ls", session_.database, reason));
}

void ProcedureOutcome::endTransaction(const std::string& text) {
  if (!end()) return;
  bool isOpen = true;
  const bool isKnown = succeedsQuietly([&] {
    const std::u16string question = platform::toUtf16(session_.dialect->askOpenTransaction);
    isOpen = session_.rowsOf(question).at(0).text(1) == u"1";
  });
  if (!isOpen) return;
  const auto end = [&] {
    for (const std::string& each : {text, std::string("SET autocommit = 1")}) {
      const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
      handle.check(odbc().ExecDirect(handle, argument(each), SQL_NTS), true);
    }
  };
  if (isKnown) return end();
  if (succeedsQuietly(end)) return;
  failWithState("08S01", formatted("Database %ls: the connection was lost after the call, "
                                   "whose changes may be stored or not.",
                                   session_.database));
}

}  // namespace engine
