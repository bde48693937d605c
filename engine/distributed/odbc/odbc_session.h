// A session at a database: its connection, made as the database's dialect needs it, and what all
// that use it share.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/distributed/odbc/cancel_watch.h"
#include "engine/distributed/odbc/lock_wait.h"
#include "engine/distributed/odbc/sqlite_file.h"
#include "engine/distributed/providers.h"

namespace engine {

// A row of a short answer, such as a catalog function's. Its columns count from 1. NULL is empty.
struct TextRow {
  const std::u16string& text(size_t column) const { return values.at(column - 1); }
  int64_t number(size_t column) const;

  std::vector<std::u16string> values;
};

// Whoever has a result open shares it, since a lost one is replaced.
struct OdbcSession : std::enable_shared_from_this<OdbcSession> {
  explicit OdbcSession(const std::u16string& database);
  ~OdbcSession();

  void connect(const ConnectionInformation& information);

  SQLRETURN prepare(const OdbcHandle& statement, const std::u16string& text) const;
  // Has the driver describe a query's result, which isn't run: it takes no lock that would outlast
  // it.
  SQLRETURN prepareResult(const OdbcHandle& statement, const std::u16string& query) const;
  std::vector<TextRow> rowsOf(const std::u16string& text);
  // The result of `ask`, an ODBC call on the statement that it is given.
  std::vector<TextRow> rowsAfter(const std::function<SQLRETURN(SQLHSTMT)>& ask,
                                 bool canBeCancelled = true);
  // Makes `call`, an ODBC call on `handle`, for the statement for which tables are described, if
  // any. Even its catalog may let a database wait for whoever has locked a table: PostgreSQL to
  // show a column's default.
  SQLRETURN describing(const OdbcHandle& handle, const std::function<SQLRETURN()>& call);
  // Fails in a forked child if the connection has lost its locks there. One to a server may go on
  // in a daemon. Fails also if another file has replaced an SQLite one.
  void requireOwnProcess() const;
  // Fails there also for an SQLite file that the parent had open.
  void requireLocks();
  // As DamDbIpInterface says. Within a second it isn't asked again, unless a text has failed.
  bool isLost();
  // Fails if that statement is to stop.
  void checkAsker() const;

  const std::u16string database;
  OdbcHandle environment, connection;
  CancelWatch watch;
  LockWait lockWait;
  const Dialect* dialect = &dialectOf({});
  bool takesAllTexts = true;
  std::u16string schema;
  std::string zoneFailure;  // why values of Dialect::zonedType would be wrong, if they would
  int failures = 0;         // of texts on the connection
  // Results that the driver reads from cursors. It begins a transaction for each query, and ends it
  // only with the last of them. A COMMIT keeps them.
  int openCursors = 0;
  bool mayBeInTransaction = false;
  // Of procedures that may have further results. MariaDB's driver would drop these if it freed the
  // statement of another result meanwhile, so that is kept until then.
  int openCalls = 0;
  std::vector<OdbcHandle> keptStatements;

 private:
  void logOn(const std::string& givenString) const;
  [[noreturn]] static void refuseDriver();
  void logOnAndFindDialect(const std::string& connectString);
  void findFile();
  void enterTimeZone();
  void enterSchema();
  void prepareCancel(const std::string& connectString);
  void trust();
  // The single value that a query of the dialect gives.
  std::u16string answerTo(std::string_view query);

  const DamConn* user_ = nullptr;
  int64_t nextLook_ = 0;
  int failuresBefore_ = 0;
  std::string presentOffset_;  // as platform::presentUtcOffset has it, with a `zoneFailure`
  const pid_t process_ = getpid();
  std::optional<SqliteFile> file_;
  std::optional<OdbcHandle> idleStatement_;  // for CancelWatch::cancelledInstead
};

// Does `work` with a statement, and has a failure that Dialect::collation may prevent be one.
template <class Work>
void noticeCollations(const OdbcHandle& statement, const Dialect& dialect, Work work) {
  try {
    work();
  } catch (const Failure&) {
    const int error = statement.nativeError();
    if ((error && std::ranges::count(dialect.collationErrors, error)) ||
        (!dialect.untranslatable.empty() &&
         statement.diagnostics().sqlState == dialect.untranslatable)) {
      throw CollationFailure{};
    }
    throw;
  }
}

}  // namespace engine
