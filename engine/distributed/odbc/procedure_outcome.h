// How the call of a procedure ends. MariaDB's may leave a transaction of its own open, above all if
// it fails there. The next change would commit that, or a disconnect undo it. So it is committed at
// once if the call has succeeded, and otherwise undone.
#pragma once

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

class ProcedureOutcome {
 public:
  // `call` must live as long. If it is of no procedure, or of a database whose procedures have no
  // such transactions, nothing is pending.
  ProcedureOutcome(OdbcSession& session, const OdbcHandle& call, bool isOfProcedure);
  ProcedureOutcome(const ProcedureOutcome&) = delete;
  ~ProcedureOutcome() { end(); }

  bool isPending() const { return isPending_; }
  // A call that was cancelled, or is out of time, may only show it by being cut.
  void noticeStop(const DamStmt& owner);
  // After the last result set. Fails if the procedure hasn't come to its end.
  void settle(bool lastHasColumns);
  void undo();

 private:
  [[noreturn]] void failAsCut();
  void endTransaction(const std::string& text);
  // False if it has ended already.
  bool end();

  OdbcSession& session_;
  const OdbcHandle& call_;
  bool isPending_;
  const char* stateIfCut_ = "HY000";
};

}  // namespace engine
