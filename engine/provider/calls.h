// Every call from the engine into a provider while a statement runs.
//
// A wrapper picks the entry, traces the call, and throws Failure when the entry is missing or
// fails, making sure that an error says why.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/statement.h"

namespace engine {

// Throws, after recording `message` if the provider has not said why it failed.
[[noreturn]] void failForProvider(DamConn& connection, Message message = Message::ProviderError);

// The only road to a table's rows. It also serves the system tables.
// Returns DAM_SUCCESS or DAM_RESULT_PENDING.
int callProviderExecute(DamStmt& statement, SqlStmtNode& table, int type, SqlColNode* searchColumn,
                        int64_t* rows);
// Lets the provider choose pass-through mode for `query`, if that is a SELECT on its tables.
void callProviderSetQueryMode(DamStmt& statement, SqlStmtNode& query);

// Return DAM_SUCCESS, DAM_RESULT_PENDING or DAM_MORE_RESULT_SETS.
int callProviderProcedure(DamStmt& statement, SqlStmtNode& call, int type, int64_t* rows);
int callProviderDynamicProcedure(DamStmt& statement, SqlStmtNode& call, int type, int64_t* rows);

void callProviderDdl(DamStmt& statement, SqlStmtNode& node, int type, int64_t* rows);
void callProviderDcl(DamStmt& statement, SqlStmtNode& node, int type, int64_t* rows);

// Asks for the user's privilege to run `command` on each object of `query` (not of its subqueries).
void callProviderAuthority(DamStmt& statement, SqlStmtNode& query, int command);

// Whether the provider takes a text that isn't SQL as a command of its own.
bool verifyNativeCommandSupport(DamStmt& statement, SqlStmtNode& node, std::u16string_view text);
// Runs the statement's text as such a command.
void callProviderNative(DamStmt& statement, SqlStmtNode& node, int64_t* rows);

// Add the matching schema objects to `list`. `search` is wide, or null for all.
void callProviderSchema(DamStmt& statement, XmTree& tree, int kind, DamObjList& list,
                        DamObj* search);
void callProviderSchemaEx(DamStmt& statement, SqlStmtNode& node, XmTree& tree, int kind,
                          DamObjList& list, DamObj* search);

// Lets the provider register its scalar functions.
void callProviderInitScalar(DamConn& connection);

// These two don't throw: they return the provider's status, DAM_NOT_AVAILABLE without an entry.
int callProviderGetInfo(DamConn& connection, int item, void* buffer, int size, int* length);
int callProviderSetInfo(DamConn& connection, int item, const void* value, int length);

// Options of an XA command.
enum : int { kXaAutomaticForget = 1, kXaReportRollback = 2, kXaStrictRollback = 4 };
// Returns the XA result, after recording an error if it isn't 0.
int callProviderXa(DamConn& connection, SqlStmtNode* node, int operation, const DamXid* xid,
                   int32_t flags, int options);
// Records an XA result as an error, and returns it.
int addXaError(int result);

}  // namespace engine
