// The changes of a database's rows, and the transactions that make them whole or nothing.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

class OdbcChanges {
 public:
  using Change = DamDbIpInterface::Change;

  explicit OdbcChanges(OdbcSession& session) : session_(session) {}
  OdbcChanges(const OdbcChanges&) = delete;
  ~OdbcChanges();

  // As DamDbIpInterface::hold and its `change`.
  std::shared_ptr<void> hold(DamStmt& owner, const std::u16string& table);
  int64_t run(DamStmt& owner, std::span<const Change> changes);
  // For whatever comes after a change. It must not run in that one's transaction, so if this is
  // still open, it is ended first, or nothing runs.
  void endOpenTransaction();
  // Before a change or a procedure. Where PostgreSQL's driver reads from cursors, it may have a
  // transaction open, whose ROLLBACK would undo what a procedure changes.
  void endTransactionOfCursors(DamStmt& owner);

 private:
  void execute(DamStmt& owner, const std::string& text);
  // False for a user who has no right to it, as he may only INSERT.
  bool lockTable(DamStmt& owner, const std::u16string& table);
  void release();
  void execute(DamStmt& owner, const OdbcHandle& handle, const Change& change, int64_t& total,
               std::vector<OdbcHandle::Diagnostics>& warnings);
  // For each set of parameters.
  void executeForEach(DamStmt& owner, const OdbcHandle& handle, const Change& change,
                      int64_t& total, std::vector<OdbcHandle::Diagnostics>& warnings);
  // Whether that has undone everything.
  bool rollBack();
  // After a ROLLBACK.
  bool hasKeptRows();
  SQLRETURN endTransaction(SQLSMALLINT how);
  SQLRETURN setAutocommit(uintptr_t mode);

  OdbcSession& session_;
  bool inTransaction_ = false;  // of a change, or of one that could not be ended
  bool isHeld_ = false;         // that transaction has begun, but not the change
  bool mayNotLock_ = false;
};

}  // namespace engine
