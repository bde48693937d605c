// What a provider can do: the questions asked when it connects, and the answers for one statement.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/base/statement.h"

namespace engine {

// Fills both support masks.
void getConnectionSupport(ProviderConnection& provider);
// Fills the properties of a connection that its provider has just accepted.
void initialiseConnectProperties(DamConn& connection);

// The provider's answer to an item that has a narrow and a wide form; none if it has no answer.
std::optional<std::u16string> providerText(DamConn& connection, int narrowItem, int wideItem);
// The same with the provider's status.
int askProviderText(DamConn& connection, int narrowItem, int wideItem, std::u16string& text);

bool isOnSystemTable(const SqlStmtNode& node);

// Whether tables are joined by any condition as soon as the last of those that it reads is there.
// For other providers all but plain ones are left to the end of a join.
bool joinsByAnyCondition(const DamConn& connection);

// Whether one kSupport* bit holds for the first table of `node`, or for the connection.
bool isProviderTableOperationSupported(const DamStmt& statement, const SqlStmtNode& node,
                                       uint32_t bit);
// Whether the provider takes conditions with all these operator bits on a column of `table`.
bool isProviderOperatorSupported(const DamStmt& statement, const SqlStmtNode& table,
                                 const SqlColNode& column, uint32_t operators);
// Fails unless the prepared statement is of a type that the provider or the engine runs.
void verifyStatementSupport(DamStmt& statement);

bool isPassThroughMode(const DamStmt& statement);
// Whether the provider, in pass-through mode, has also taken over all post-processing.
bool isPassThroughPostProcessing(const DamStmt& statement);

}  // namespace engine
