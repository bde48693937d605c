// The rows of a text that runs on an ODBC connection. They are fetched in arrays, with room for the
// usual value; a longer one is read again on its own, so nothing is ever cut.
#pragma once

#include "engine/distributed/odbc/cancel_watch.h"
#include "engine/distributed/providers.h"

namespace engine {

// What a result needs of its connection, which outlives it.
struct OdbcSession {
  const std::u16string& database;
  const OdbcHandle& connection;
  CancelWatch& watch;
  const Dialect& dialect;
  SQLUINTEGER getDataExtensions;
};

// Executes the text of `call`.
std::unique_ptr<DatabaseResult> openOdbcResult(const OdbcSession& session, DatabaseCall& call);

}  // namespace engine
