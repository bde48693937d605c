// The rows of a text that runs on an ODBC connection. Numbers and times are fetched in arrays of
// rows. From the first text or binary column on, the rows come one by one and their values in
// order, each whole however long it is. Drivers offer shorter ways, but not all that do so keep
// their word.
#pragma once

#include "engine/distributed/odbc/cancel_watch.h"
#include "engine/distributed/odbc/lock_wait.h"
#include "engine/distributed/providers.h"

namespace engine {

// What a result needs of its connection, which outlives it.
struct OdbcSession {
  const std::u16string& database;
  const OdbcHandle& connection;
  CancelWatch& watch;
  const Dialect& dialect;
  LockWait lockWait;
  int& failures;  // of texts on the connection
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

// Executes the text of `call`.
std::unique_ptr<DatabaseResult> openOdbcResult(const OdbcSession& session, DatabaseCall& call);

}  // namespace engine
