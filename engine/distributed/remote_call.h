// A CALL of a database's procedure. Few catalogs know what a procedure returns, so each result set
// is described when it arrives, and that description lasts for one execution.
#pragma once

#include "engine/distributed/providers.h"
#include "engine/exec/execution.h"

namespace engine {

// The execution of `statement.query`, in the statement's execution tree.
Execution& makeRemoteCall(DamStmt& statement, const Location& procedure);

// The bytes that a value of the column can take.
int lengthOf(const CatalogColumn& column);

}  // namespace engine
