#include "engine/distributed/odbc/odbc_changes.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/distributed/odbc/odbc_values.h"

namespace engine {
namespace {

// That a change passes on.
constexpr size_t kMostWarnings = 10;

}  // namespace

// A driver may refuse to disconnect within a transaction.
OdbcChanges::~OdbcChanges() {
  if (inTransaction_) succeeds([&] { rollBack(); });
}

std::shared_ptr<void> OdbcChanges::hold(DamStmt& owner, const std::u16string& table) {
  // A change of many rows may be overtaken each time.
  constexpr int kRepeatsWithoutLock = 3;
  const Dialect& dialect = *session_.dialect;
  if (dialect.beginHeld[0].empty()) return {};
  endOpenTransaction();
  endTransactionOfCursors(owner);
  session_.connection.check(setAutocommit(SQL_AUTOCOMMIT_OFF));
  inTransaction_ = isHeld_ = true;
  std::shared_ptr<void> held(this, [](OdbcChanges* changes) { changes->release(); });
  for (const std::string_view text : dialect.beginHeld)
    if (!text.empty()) execute(owner, std::string(text));
  if (owner.repeats <= kRepeatsWithoutLock || dialect.lockTable.empty() || mayNotLock_) return held;
  if (lockTable(owner, table)) return held;
  // The failure may have ended the transaction.
  mayNotLock_ = true;
  held.reset();
  return hold(owner, table);
}

bool OdbcChanges::lockTable(DamStmt& owner, const std::u16string& table) {
  const size_t errors = currentErrors().size();
  if (succeeds([&] { execute(owner, formatted(session_.dialect->lockTable, table)); })) return true;
  DamError& error = currentErrors().at(errors);
  const bool hasNoRight = error.sqlState == "42501", isTaken = error.sqlState == "55P03";
  if (hasNoRight) {
    currentErrors().resize(errors);
    return false;
  }
  if (isTaken)
    error.text +=
        " (Others go on changing the rows that this change reads, and one of them has a "
        "transaction open.)";
  throw Failure{};
}

void OdbcChanges::execute(DamStmt& owner, const std::string& text) {
  const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
  const auto execute = [&] { return odbc().ExecDirect(handle, argument(text), SQL_NTS); };
  handle.check(session_.lockWait.run(
      handle, [&] { return session_.watch.run(owner, handle, execute); },
      [&] { owner.checkCancelAndTimeout(); }));
}

// If the change hasn't begun, nothing has been changed, and a ROLLBACK would end the results that
// are open.
void OdbcChanges::release() {
  if (!std::exchange(isHeld_, false)) return;
  if (SQL_SUCCEEDED(endTransaction(SQL_COMMIT)))
    inTransaction_ = !SQL_SUCCEEDED(setAutocommit(SQL_AUTOCOMMIT_ON));
  else
    succeeds([&] { rollBack(); });
}

int64_t OdbcChanges::run(DamStmt& owner, std::span<const Change> changes) {
  // A single text of our own kind is whole or nothing by itself, and without a transaction, whose
  // end would close the results that are open.
  const bool isWhole =
      session_.dialect->isOurs && changes.size() == 1 && changes.front().parameters.size() == 1;
  const bool isHeld = std::exchange(isHeld_, false);
  if (isHeld && session_.dialect->endsTransactions) {
    // As after a reading that has run out of disk or memory. Otherwise this only fails.
    const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
    odbc().ExecDirect(handle, argument(std::string("BEGIN")), SQL_NTS);
  } else if (!isHeld) {
    endOpenTransaction();
    endTransactionOfCursors(owner);
    if (!isWhole) {
      session_.connection.check(setAutocommit(SQL_AUTOCOMMIT_OFF));
      inTransaction_ = true;
    }
  }
  const size_t knownErrors = currentErrors().size();
  int64_t rows = 0;
  std::vector<OdbcHandle::Diagnostics> warnings;
  bool mixesCollations = false, isAtCommit = false;
  const bool committed = succeeds([&] {
    // The last one lives until the COMMIT. If PostgreSQL's driver finds out that the connection is
    // lost when it frees a statement, it takes the COMMIT after that for done.
    std::optional<OdbcHandle> handle;
    try {
      for (const Change& change : changes) {
        handle.emplace(SQL_HANDLE_STMT, session_.database, &session_.connection);
        execute(owner, *handle, change, rows, warnings);
      }
    } catch (const CollationFailure&) {
      mixesCollations = true;
      throw;
    }
    if (isWhole) return;
    isAtCommit = true;
    const SQLRETURN status = session_.lockWait.run(
        session_.connection, [&] { return endTransaction(SQL_COMMIT); },
        [&] { owner.checkCancelAndTimeout(); });
    session_.connection.check(status, true);
  });
  if (committed) {
    inTransaction_ = inTransaction_ && !SQL_SUCCEEDED(setAutocommit(SQL_AUTOCOMMIT_ON));
    for (const auto& [sqlState, text] : warnings)
      addErrorWithState(sqlState.starts_with("01") ? sqlState : "01000", text);
    return rows;
  }
  // The database has refused the first text as it stands, and so changed nothing.
  if (mixesCollations && isHeld && rows == 0) {
    isHeld_ = true;
    throw CollationFailure{};
  }
  bool undone = true;
  const bool isKnown = !inTransaction_ || succeeds([&] { undone = rollBack(); });
  // Where the connection is lost, the database undoes what it can, and nobody can ask what it kept.
  // The error of a COMMIT says already that all may be stored.
  if (!isKnown) undone = isAtCommit || rows == 0 || !session_.dialect->listsWarnings;
  if (!undone) {
    // In the first error, which is all that an ODBC client sees. Class 40 would say that all is
    // undone, so that it can run again.
    DamError& error = currentErrors().at(knownErrors);
    if (error.sqlState.starts_with("40")) error.sqlState = "HY000";
    error.text +=
        formatted(" (%s before that, which stays so%s the table has no transactions.)",
                  rows > 0 ? formatted("%d %s stored", rows, rows == 1 ? "row was" : "rows were")
                           : "Rows were changed",
                  isKnown ? ", as" : " if");
  } else if (mixesCollations) {
    throw CollationFailure{};
  }
  throw Failure{};
}

void OdbcChanges::endOpenTransaction() {
  if (inTransaction_ && !isHeld_) rollBack();
}

// The cursors stay, unless one of their rows can't be computed, as all are now. The driver commits
// by itself before a change, but doesn't say if that fails.
void OdbcChanges::endTransactionOfCursors(DamStmt& owner) {
  if (!std::exchange(session_.mayBeInTransaction, false)) return;
  const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
  const std::string text = "COMMIT";
  ++session_.failures;  // unless it succeeds
  const SQLRETURN status = session_.watch.run(
      owner, handle, [&] { return odbc().ExecDirect(handle, argument(text), SQL_NTS); }, true);
  // With ReadOnly=1 the driver itself refuses the text, and no result ends.
  session_.failures -= SQL_SUCCEEDED(status) || handle.diagnostics().sqlState == "HY000";
}

void OdbcChanges::execute(DamStmt& owner, const OdbcHandle& handle, const Change& change,
                          int64_t& total, std::vector<OdbcHandle::Diagnostics>& warnings) {
  noticeCollations(handle, *session_.dialect,
                   [&] { executeForEach(owner, handle, change, total, warnings); });
}

void OdbcChanges::executeForEach(DamStmt& owner, const OdbcHandle& handle, const Change& change,
                                 int64_t& total, std::vector<OdbcHandle::Diagnostics>& warnings) {
  // MariaDB waits already then for whoever alters the table.
  handle.check(
      session_.watch.run(owner, handle, [&] { return session_.prepare(handle, change.text); }));
  const auto check = [&] { owner.checkCancelAndTimeout(); };
  const auto execute = [&] {
    return session_.watch.run(
        owner, handle, [&] { return odbc().Execute(handle); }, !inTransaction_);
  };
  for (const std::vector<Value>& values : change.parameters) {
    check();
    const BoundParameters bound(handle, values, *session_.dialect);
    const SQLRETURN status = session_.lockWait.run(handle, execute, check);
    if (!handle.check(status, !inTransaction_)) continue;
    const bool warned = status == SQL_SUCCESS_WITH_INFO;
    const OdbcHandle::Diagnostics said = warned ? handle.diagnostics() : OdbcHandle::Diagnostics();
    SQLLEN rows = 0;
    handle.check(odbc().RowCount(handle, &rows));
    if (warned && rows <= 0 && session_.dialect->warnsOfFailures) handle.fail(said);
    if (warned && warnings.size() < kMostWarnings &&
        !std::ranges::count(warnings, said.text, &OdbcHandle::Diagnostics::text)) {
      warnings.push_back(said);
    }
    total += std::max<SQLLEN>(rows, 0);
  }
}

bool OdbcChanges::rollBack() {
  const OdbcHandle& connection = session_.connection;
  SQLRETURN status = endTransaction(SQL_ROLLBACK);
  if (!SQL_SUCCEEDED(status)) {
    // SQLite has ended it by itself, after an interrupt or on a full disk. Its driver goes on to
    // take it for open, and would report every later change as failed, until one has ended.
    if (session_.dialect->endsTransactions) {
      const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &connection);
      handle.check(odbc().ExecDirect(handle, argument(std::string("BEGIN")), SQL_NTS));
    }
    connection.check(status = endTransaction(SQL_ROLLBACK));
  }
  const bool undone = status == SQL_SUCCESS && !hasKeptRows();
  // This would commit what a failed rollback has left.
  connection.check(setAutocommit(SQL_AUTOCOMMIT_ON));
  inTransaction_ = false;
  return undone;
}

bool OdbcChanges::hasKeptRows() {
  constexpr int kCode = 2, kSomeTablesNotRolledBack = 1196;
  if (!session_.dialect->listsWarnings) return false;
  return std::ranges::any_of(session_.rowsOf(u"SHOW WARNINGS"), [](const TextRow& row) {
    return row.number(kCode) == kSomeTablesNotRolledBack;
  });
}

SQLRETURN OdbcChanges::endTransaction(SQLSMALLINT how) {
  return odbc().EndTran(SQL_HANDLE_DBC, session_.connection, how);
}

SQLRETURN OdbcChanges::setAutocommit(uintptr_t mode) {
  return odbc().SetConnectAttr(session_.connection, SQL_ATTR_AUTOCOMMIT, numberArgument(mode), 0);
}

}  // namespace engine
