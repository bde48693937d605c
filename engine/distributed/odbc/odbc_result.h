// The rows of a text that runs on an ODBC connection. Numbers and times are fetched in arrays of
// rows. From the first text or binary column on, the rows come one by one and their values in
// order, each whole however long it is. Drivers offer shorter ways, but not all that do so keep
// their word.
#pragma once

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

// Executes the text of `call`.
std::unique_ptr<DatabaseResult> openOdbcResult(OdbcSession& session, DatabaseCall& call);

}  // namespace engine
