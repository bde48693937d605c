/*
 * Calls a data provider through the function table of its connection and gives callers one way to
 * see the outcome. Statuses that count as success are returned. Others go through failForProvider,
 * which makes sure an error is recorded and throws Failure; the info and XA calls return their
 * codes instead. Execution first splits by table: system tables are answered by provider hooks,
 * the XA log, the schema server or the engine's own schema query, and other tables by the
 * provider's execute entry. Schema searches are split in a like way between engine and provider.
 * Before an execute, procedure, DDL or DCL entry runs, its node is stored in the statement's
 * currentTableStatement.
 */
#include "engine/provider/calls.h"

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/system_catalog.h"
#include "engine/eval/comparison.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/catalog_queries.h"
#include "engine/provider/condition_dumps.h"
#include "engine/provider/table_run.h"
#include "engine/provider/xa.h"
#include "engine/tree/schema/object_dumps.h"
#include "engine/tree/schema/object_fields.h"

namespace engine {
namespace {

// The number of errors that the statement's caller would be shown.
size_t errorCount(const DamStmt& statement) {
  // Errors collect in two places, so both are added up. callProviderExecute compares the sum
  // before and after a call, and so the errors that were there earlier don't make a later call
  // fail.
  return statement.errors.size() + statement.connection.context.ownErrors.size();
}

// A connection made for recovery may only run XA commands.
void checkXaRecoveryAuthority(const char* wrapper, const DamStmt& statement) {
  // The name is compared exactly, case included. callEntry, callNative and executeOnProvider check
  // this before they enter the provider. executeOnSystemTable does not, so this test doesn't stop
  // a recovery connection from reading LF_XA_LOG.
  if (statement.connection.user != u"XA_RECOVERY") return;
  TRACE(TM_ERROR, "%s() %s function returned error.", wrapper, "dam_checkXaRecoveryAuth");
  fail(Message::NoPrivilegeForCommand);
}

// Catches the failure just to trace its cause, and throws the same one on. Timeout is asked about
// first, so a statement that is both out of time and cancelled is traced as out of time.
void checkAbortBeforeExecute(DamStmt& statement) {
  try {
    checkQueryAbort(statement);
  } catch (const Failure&) {
    TRACE(TM_ERROR, "dam_call_ip_exec() %s.",
          statement.isOutOfTime() ? "Timeout elapsed"
          : statement.cancelled   ? "Query is cancelled"
                                  : "Connection is not alive");
    throw;
  }
}

// The statuses that callProviderExecute takes as success. DAM_MORE_RESULT_SETS is not among them;
// callEntry accepts that one, and just for entries with results.
bool carriesRows(int status) { return status == DAM_SUCCESS || status == DAM_RESULT_PENDING; }

// A node without a run has handed over nothing yet. Callers read this before and after a provider
// call and trace the difference, which also works when the run first appears during the call.
int64_t rowsHandedOver(const SqlStmtNode& node) {
  return node.run ? node.run->rowsHandedOver() : 0;
}

// How one of the entries that take (connection, statement, type, rows) is called.
struct StatementEntry {
  const char* wrapper;
  const char* name;
  // A pointer to a member picks the slot of the provider's table. The type is taken from LFIP_ddl,
  // so an entry can be called this way only if it has exactly that signature.
  decltype(&LFIP_ddl) DamIpInterface::*entry;
  // `missing` is raised when the slot is null. `failed` is a fallback, added when the provider has
  // returned a bad status without leaving an error of its own.
  Message missing;
  Message failed;
  // Allows DAM_RESULT_PENDING and DAM_MORE_RESULT_SETS as good outcomes. Without it, anything but
  // DAM_SUCCESS is a failure, which is why the DDL and DCL callers can ignore the returned status.
  bool hasResults = false;
  // Used in trace lines only, where the second one puts an "i" before it: iStmtType or iType.
  const char* typeName = "StmtType";
};

// The common path of the procedure, DDL and DCL calls. It returns only with a status that the row
// allows; otherwise failForProvider throws, so there is no return at the end.
int callEntry(const StatementEntry& row, DamStmt& statement, SqlStmtNode& node, int type,
              int64_t* rows) {
  const ProviderConnection& provider = statement.connection.provider;
  TRACE(TM_CALL | TM_INFORMATION, "%s(%s=%d) called.", row.wrapper, row.typeName, type);
  if (!(provider.entries.*row.entry)) fail(row.missing);
  checkXaRecoveryAuthority(row.wrapper, statement);
  statement.currentTableStatement = &node;

  TRACE(TM_INFORMATION, "%s(): Calling IP %s(ip_hdbc=0x%lx, dam_hstmt=0x%lx, i%s=%d).", row.wrapper,
        row.name, provider.hdbc, &node, row.typeName, type);
  // The entry writes to a local count, so it has a valid place for it whatever the caller passed.
  // The count is handed on before the status is judged, and so reaches the caller even when the
  // call then fails.
  int64_t count = 0;
  const int64_t rowsBefore = rowsHandedOver(node);
  const int status = (provider.entries.*row.entry)(provider.hdbc, &node, type, &count);
  setOut(rows, count);
  TRACE(TM_INFORMATION, "%s(): Returning from IP %s().Return code=%d", row.wrapper, row.name,
        status);
  if (row.hasResults) {
    TRACE(TM_INFORMATION, "%s() Returning from IP %s(). Return status=%d. ResultRows=%d",
          row.wrapper, row.name, status, rowsHandedOver(node) - rowsBefore);
  }
  if (status == DAM_SUCCESS ||
      (row.hasResults && (status == DAM_RESULT_PENDING || status == DAM_MORE_RESULT_SETS))) {
    return status;
  }
  TRACE(TM_ERROR, "%s() IP %s function returned error. Return status=%d.", row.wrapper, row.name,
        status);
  failForProvider(statement.connection, row.failed);
}

// Returns the provider's status unjudged; callProviderExecute decides what is a failure. The node
// must have at least one table, since the first is read for the trace.
int executeOnProvider(DamStmt& statement, SqlStmtNode& node, int type, SqlColNode* searchColumn,
                      int64_t* rows) {
  if (verbose(kVerbosePrompt) && (type == DAM_SELECT || type == DAM_UPDATE || type == DAM_DELETE)) {
    debugConditionsPrompt(node);
  }
  checkXaRecoveryAuthority("dam_call_ip_exec", statement);
  const ProviderConnection& provider = statement.connection.provider;
  const SqlTableNode& table = *node.tables.front();
  TRACE(TM_INFORMATION,
        "dam_call_ip_exec() Calling IP execute() function for Table:%ls(%ls) with (ip_hdbc=0x%lx, "
        "dam_hstmt=0x%lx, StmtType=%d)",
        table.qualifier, table.name, provider.hdbc, &node, type);
  const int64_t rowsBefore = rowsHandedOver(node);
  const int status = provider.entries.execute(provider.hdbc, &node, type, searchColumn, rows);
  // The rows of a query go through its run, so their number is the growth of the run's count: 100
  // before and 150 after is traced as 50. For other statements the provider's own count in `rows`
  // is shown.
  TRACE(TM_INFORMATION,
        "dam_call_ip_exec() Returning from IP execute() function. Return status=%d. ResultRows=%d",
        status, node.isQuery() ? rowsHandedOver(node) - rowsBefore : *rows);
  return status;
}

// Answers LF_XA_LOG by asking the provider for its recoverable transactions. The order of the
// tests matters: without the XA property each call fails, even one that merely starts or ends a
// query, and with it those calls succeed with nothing to do. The statement test looks at the
// node's own type, not at `type`.
int executeOnXaLog(DamConn& connection, SqlStmtNode& node, int type) {
  if (!connection.properties.xa) return DAM_FAILURE;
  if (type == DAM_START_QUERY || type == DAM_END_QUERY || type == DAM_CLOSE) return DAM_SUCCESS;
  if (node.type != DAM_SELECT) fail(Message::SchemaTableStatementType, node.type);
  // Both scan flags together start and end the recovery scan in one call, so no scan stays open
  // between calls. Only XA_OK counts as success here; a positive number would be reported as an XA
  // error.
  const int result =
      callProviderXa(connection, &node, DAM_XA_RECOVER, nullptr, TMSTARTRSCAN | TMENDRSCAN, 0);
  return result == XA_OK ? DAM_SUCCESS : DAM_FAILURE;
}

// Picks the source by table name, ignoring case. The three special tables are dealt with first, as
// they don't need the schema server. For the rest, a static schema is read wholly from that
// server, while a dynamic one is built by the engine and may have views from the server added.
// `rows` must not be null and must start at 0, which callProviderExecute sees to.
int executeOnSystemTable(DamConn& connection, SqlStmtNode& node, int type, SqlColNode* searchColumn,
                         int64_t* rows) {
  const SqlTableNode& table = *node.tables.front();
  TRACE(TM_INFORMATION, "dam_call_ip_exec() Processing query on Schema Table:%ls(%ls)",
        table.qualifier, table.name);
  const DamIpInterface& hooks = connection.provider.entries;
  const auto is = [&](const char16_t* name) {
    return platform::equalsIgnoreCase(table.name, name);
  };
  if (is(u"LF_TYPES")) return hooks.execute_system_table_lf_types(&node, type, rows);
  if (is(u"LF_INFO")) return hooks.execute_system_table_lf_info(&node, type, rows);
  if (is(u"LF_XA_LOG")) return executeOnXaLog(connection, node, type);

  // Dereferenced without a test, so the connection must have its schema server before a system
  // table other than the three above is queried.
  const ProviderConnection& server = *connection.schemaServer;
  const ConnectionProperties& properties = connection.properties;
  if (!properties.dynamicSchema) {
    TRACE(TM_INFORMATION, "dam_call_ip_exec() Processing STATIC schema records.");
    return server.entries.execute(server.hdbc, &node, type, searchColumn, rows);
  }

  TRACE(TM_INFORMATION, "dam_call_ip_exec() Processing DYNAMIC schema records.");
  // A dynamic schema gives all its rows at once: only the views can have left some pending.
  if (type != DAM_FETCH && type != DAM_CLOSE) executeSchemaQuery(node, type, searchColumn, *rows);
  // A DAM_FETCH or DAM_CLOSE arrives here with nothing done, and is finished unless the server may
  // still have view rows to give or to close.
  if (!properties.viewsInEngine || !(is(u"LF_TABLES") || is(u"LF_COLUMNS"))) return DAM_SUCCESS;

  TRACE(TM_INFORMATION, "dam_call_ip_exec()Processing VIEW schema records.");
  // The filter is set after the engine's own rows have been produced and taken off right after the
  // server's call, so it covers the view rows alone. It is on for LF_TABLES only, and only if the
  // property asks for it.
  node.run->filterByQualifier(is(u"LF_TABLES") && properties.filterViewsWithQualifierName);
  // The views are counted apart and then added, because `rows` already holds the dynamic rows: 3
  // tables and 2 views give 5. Passing `rows` itself would let the server overwrite the first
  // count.
  int64_t viewRows = 0;
  const int status = server.entries.execute(server.hdbc, &node, type, searchColumn, &viewRows);
  node.run->filterByQualifier(false);
  *rows += viewRows;
  return status;
}

// Asks the provider about one object, or about the command as a whole when all three names are
// empty. Returning means that it was allowed; a refusal throws.
void checkPrivilege(DamConn& connection, int command, WideText qualifier, WideText owner,
                    WideText name) {
  const ProviderConnection& provider = connection.provider;
  TRACE(TM_INFORMATION, "Check privilege for command %d or object %ls for user %ls", command, name,
        connection.user);
  TRACE(TM_INFORMATION, "dam_call_ip_authority(): Calling IP privilege().");
  using platform::toUtf8;
  // The wide entry is preferred, and a narrow one gets UTF-8. The converted strings are
  // temporaries that live until the end of this statement, so a provider can't keep the pointers
  // after it returns. A result other than zero is a refusal.
  const int refused =
      provider.entries.privilegeW
          ? provider.entries.privilegeW(provider.hdbc, command, connection.user.c_str(),
                                        qualifier.c_str(), owner.c_str(), name.c_str())
          : provider.entries.privilege(provider.hdbc, command, toUtf8(connection.user).c_str(),
                                       toUtf8(qualifier).c_str(), toUtf8(owner).c_str(),
                                       toUtf8(name).c_str());
  TRACE(TM_INFORMATION, "dam_call_ip_authority(): Returning from IP privilege().Return code=%d",
        refused);
  if (!refused) return;
  // Without a name there is no object to put into the message, so the text about the command takes
  // its place.
  if (!name.empty()) fail(Message::NoPrivilegeOnObject, name);
  failWithText(Message::NoPrivilegeOnObject, damdrv_getErrorString(Message::NoPrivilegeForCommand));
}

// Serves both validation and execution of a native command, through the wide entry if there is
// one. `rows` is passed on as it is, and is null for a validation.
int callNative(const char* wrapper, DamStmt& statement, SqlStmtNode& node, int mode,
               const std::u16string& text, int64_t* rows) {
  TRACE(TM_CALL, "%s() called.", wrapper);
  const ProviderConnection& provider = statement.connection.provider;
  checkXaRecoveryAuthority(wrapper, statement);
  if (!provider.entries.native && !provider.entries.nativeW) fail(Message::NoNativeEntry);
  TRACE(TM_INFORMATION, "%s(): Calling IP native(ip_hdbc=0x%lx, dam_hstmt=0x%lx, %s).", wrapper,
        provider.hdbc, &node, mode == DAM_NC_VALIDATE ? "DAM_NC_VALIDATE" : "DAM_NC_EXECUTE");
  const int status = provider.entries.nativeW
                         ? provider.entries.nativeW(provider.hdbc, &node, mode, text.c_str(), rows)
                         : provider.entries.native(provider.hdbc, &node, mode,
                                                   platform::toUtf8(text).c_str(), rows);
  TRACE(TM_INFORMATION, "%s(): Returning from IP native().Return code=%d", wrapper, status);
  // In a validation DAM_NOT_AVAILABLE is an answer, "not supported", and goes back to the caller.
  // In an execution the same status is a failure.
  if (status == DAM_SUCCESS || (mode == DAM_NC_VALIDATE && status == DAM_NOT_AVAILABLE)) {
    return status;
  }
  TRACE(TM_ERROR, "%s() IP native command function returned error. Return status=%d.", wrapper,
        status);
  failForProvider(statement.connection);
}

// Whether a search object can match one table name only.
bool isTableNameDefined(int kind, const DamObj* search) {
  // This relies on the numbering of the kinds: a new kind numbered at or below DAMOBJ_TYPE_FKEY
  // would be taken as one that describes tables.
  const bool describesTables = kind <= DAMOBJ_TYPE_FKEY || kind == DAMOBJ_TYPE_PKEY;
  if (!search || !describesTables) return false;
  const char16_t* name = getField(*search, layoutOf(kind)->fields[kNameField]).wide;
  // Wildcards count only in a pattern object. SALES% in a pattern may match several tables and
  // gives false, but in an ordinary search object it is a literal name and gives true. A null name
  // gives false.
  return name && !(isPatternObject(*search) && hasLikeWildcards(name));
}

// Common end of both schema calls. Cancel and timeout are looked at before the general failure, so
// that the real cause can be reported rather than the fallback message.
void endSchemaCall(const char* wrapper, const char* name, DamStmt& statement, int status,
                   const DamObjList& list, Message failed) {
  TRACE(TM_INFORMATION, "%s(): Returning from IP %s().Return code=%d", wrapper, name, status);
  if (status != DAM_SUCCESS) {
    TRACE(TM_ERROR, "%s() IP %s function returned error. Return status=%d.", wrapper, name, status);
    statement.checkCancelAndTimeout();  // for which it may have ended
    failForProvider(statement.connection, failed);
  }
  TRACE(TM_INFORMATION, "%s() IP %s function returned %d schema objects.", wrapper, name,
        list.size());
}

}  // namespace

// Adds `message` only if none of the three error lists holds anything, so a provider's own error
// isn't followed by a vaguer one. It throws in either case, and callers rely on that by having no
// return after it.
void failForProvider(DamConn& connection, Message message) {
  if (currentErrors().empty() && connection.errors.empty() &&
      connection.context.ownErrors.empty()) {
    addError(message);
  }
  throw Failure{};
}

// Runs one step of a statement on the node's first table, from start through fetch to close as
// `type` says. It returns DAM_SUCCESS or DAM_RESULT_PENDING and throws for all else.
int callProviderExecute(DamStmt& statement, SqlStmtNode& node, int type, SqlColNode* searchColumn,
                        int64_t* rows) {
  TRACE(TM_CALL | TM_INFORMATION, "dam_call_ip_exec(StmtType=%d) called.", type);
  assert(!node.tables.empty());
  // Stands in for a null `rows`, since the functions below write and read the count without
  // testing the pointer.
  int64_t uncounted;
  if (!rows) rows = &uncounted;
  *rows = 0;
  // Only steps that read rows are stopped beforehand. Closing or ending a query skips the test, so
  // that a cancelled statement can still be wound up.
  if (type == DAM_SELECT || type == DAM_SELECT_FOR_UPDATE || type == DAM_FETCH) {
    checkAbortBeforeExecute(statement);
  }
  statement.currentTableStatement = &node;
  // These two steps are optional for a provider. One that doesn't support the step for this node
  // isn't called, and the step counts as done.
  if (type == DAM_START_QUERY || type == DAM_END_QUERY) {
    const uint32_t bit = type == DAM_START_QUERY ? kSupportStartQuery : kSupportEndQuery;
    if (!isProviderTableOperationSupported(statement, node, bit)) return DAM_SUCCESS;
  }

  // Taken right before the call, so that only new errors count. With 2 errors before and 3 after,
  // the call fails even on DAM_SUCCESS; with 2 and 2 the status alone decides.
  const size_t errorsBefore = errorCount(statement);
  const int status =
      isOnSystemTable(node)
          ? executeOnSystemTable(statement.connection, node, type, searchColumn, rows)
          : executeOnProvider(statement, node, type, searchColumn, rows);
  if (!carriesRows(status)) {
    TRACE(TM_ERROR, "dam_call_ip_exec() IP execute function returned error. Return Status=%d",
          status);
    // It may have given up because it was asked to.
    if (errorCount(statement) == errorsBefore) statement.checkCancelAndTimeout();
    failForProvider(statement.connection, Message::ExecuteEntryFailed);
  }
  // A provider that raised an error has failed, whatever it returns.
  if (errorCount(statement) > errorsBefore) throw Failure{};
  return status;
}

// Does nothing for a statement that is no query, has no table or reads a system table. Here
// DAM_SUCCESS is the only good status, as no rows can be pending yet.
void callProviderSetQueryMode(DamStmt& statement, SqlStmtNode& query) {
  if (!query.isQuery() || query.tables.empty() || isOnSystemTable(query)) return;
  const ProviderConnection& provider = statement.connection.provider;
  statement.currentTableStatement = &query;
  TRACE(TM_INFORMATION,
        "Calling IP execute() function to select query mode (ip_hdbc=0x%lx, dam_hstmt=0x%lx, "
        "StmtType=%d)",
        provider.hdbc, &query, DAM_SET_QUERY_MODE);
  int64_t rows = 0;
  const int status =
      provider.entries.execute(provider.hdbc, &query, DAM_SET_QUERY_MODE, nullptr, &rows);
  if (status == DAM_SUCCESS) return;
  TRACE(TM_ERROR,
        "dam_call_ip_exec_query_mode() IP execute function returned error. Return Status=%d",
        status);
  failForProvider(statement.connection, Message::ExecuteEntryFailed);
}

int callProviderProcedure(DamStmt& statement, SqlStmtNode& call, int type, int64_t* rows) {
  return callEntry({"dam_call_ip_proc", "proc", &DamIpInterface::procedure,
                    Message::NoProcedureEntry, Message::ProcedureEntryFailed, true},
                   statement, call, type, rows);
}

int callProviderDynamicProcedure(DamStmt& statement, SqlStmtNode& call, int type, int64_t* rows) {
  return callEntry({"dam_call_ip_proc_dynamic", "proc_dynamic", &DamIpInterface::procedure_dynamic,
                    Message::NoProcedureEntry, Message::DynamicProcedureEntryFailed, true, "Type"},
                   statement, call, type, rows);
}

void callProviderDdl(DamStmt& statement, SqlStmtNode& node, int type, int64_t* rows) {
  callEntry({"dam_call_ip_ddl", "ddl", &DamIpInterface::ddl, Message::NoDdlEntry,
             Message::DdlEntryFailed},
            statement, node, type, rows);
}

void callProviderDcl(DamStmt& statement, SqlStmtNode& node, int type, int64_t* rows) {
  callEntry(
      {"dam_call_ip_dcl", "dcl", &DamIpInterface::dcl, Message::NoDclEntry, Message::ProviderError},
      statement, node, type, rows);
}

// Puts each object of the statement to the provider in turn; the first refusal throws and ends the
// check. A provider with neither entry fails before the command is looked at, so even a command
// outside the range needs one of them.
void callProviderAuthority(DamStmt& statement, SqlStmtNode& query, int command) {
  TRACE(TM_CALL, "dam_call_ip_authority() called.");
  DamConn& connection = statement.connection;
  const DamIpInterface& entries = connection.provider.entries;
  if (!entries.privilege && !entries.privilegeW) fail(Message::NoPrivilegeEntry);
  // A range test on the command codes: those outside DAM_SELECT to DAM_ALTER_TABLE are not put to
  // the provider.
  if (command < DAM_SELECT || command > DAM_ALTER_TABLE) return;

  // The auto parameter lets one body take procedures, grant objects and tables, which all have
  // these three name fields.
  const auto check = [&](const auto* object) {
    checkPrivilege(connection, command, object->qualifier, object->owner, object->name);
  };
  if (query.procedure) return check(query.procedure);
  if (query.dcl) {
    // A grant without objects is checked once as a bare command, and the loop after it then has
    // nothing to do.
    if (query.dcl->objects.empty()) checkPrivilege(connection, command, {}, {}, {});
    for (const SqlGrantObject* object : query.dcl->objects) check(object);
    return;
  }
  for (const SqlTableNode* table : query.tables) {
    // A derived table is no object: its own query is checked.
    if (table->flags & (kTableNamed | kTableView) || !table->query) check(table);
  }
}

// With the property off the provider isn't asked at all. With it on, false means that the provider
// answered DAM_NOT_AVAILABLE; a missing entry or another status throws. The text is copied because
// the entry needs a terminated string, which a view doesn't promise.
bool verifyNativeCommandSupport(DamStmt& statement, SqlStmtNode& node, std::u16string_view text) {
  return statement.connection.properties.nativeCommands &&
         callNative("dam_verify_native_command_support", statement, node, DAM_NC_VALIDATE,
                    std::u16string(text), nullptr) == DAM_SUCCESS;
}

// A failure throws before the count is handed over, so `rows` then keeps its old value.
void callProviderNative(DamStmt& statement, SqlStmtNode& node, int64_t* rows) {
  int64_t count = 0;
  callNative("dam_call_ip_native", statement, node, DAM_NC_EXECUTE, statement.text, &count);
  setOut(rows, count);
}

// Fills `list` from the engine, the provider or both. One exact system table name goes to the
// engine alone, and one other exact table name to the provider alone. A pattern, a null search or
// a kind that doesn't describe tables goes to both, the engine's objects first.
void callProviderSchema(DamStmt& statement, XmTree& tree, int kind, DamObjList& list,
                        DamObj* search) {
  DamConn& connection = statement.connection;
  const ProviderConnection& provider = connection.provider;
  const bool namesOneTable = isTableNameDefined(kind, search);
  const bool namesSystemTable = namesOneTable && isSchemaObject(kind, search);
  // A missing schema entry matters only if the provider will be needed, so a search for one system
  // table works without it.
  if (!namesSystemTable && !provider.entries.schema && !provider.entries.schemaW) {
    fail(Message::NoSchemaEntry);
  }
  // The engine describes the system tables and the provider all others. A search that may match
  // several names goes to both.
  if (namesSystemTable || !namesOneTable) {
    TRACE(TM_INFORMATION, "dam_call_ip_schema(): Calling System schema(%s).",
          getSchemaObjectTypeName(kind));
    const char16_t* qualifier = connection.properties.useCurrentQualifierForSystemSchema
                                    ? connection.currentQualifier.c_str()
                                    : nullptr;
    if (systemSchema(statement, tree, kind, list, search, qualifier) != DAM_SUCCESS) {
      failForProvider(connection, Message::SchemaEntryFailed);
    }
    if (namesSystemTable) return;
  }

  TRACE(TM_INFORMATION, "dam_call_ip_schema(): Calling IP schema(%s).",
        getSchemaObjectTypeName(kind));
  dumpSchemaObject(search, true);
  // Lives to the end of the function, and so spans both the provider's call and the judging of its
  // status.
  const DescribingTables describing(statement);
  const int status =
      provider.entries.schemaW
          ? provider.entries.schemaW(&connection, provider.hdbc, &tree, kind, &list, search)
          : provider.entries.schema(&connection, provider.hdbc, &tree, kind, &list,
                                    toNarrowObject(tree, search));
  endSchemaCall("dam_call_ip_schema", "schema", statement, status, list,
                Message::SchemaEntryFailed);
}

// Unlike callProviderSchema, this asks the provider alone and passes it the node instead of the
// connection.
void callProviderSchemaEx(DamStmt& statement, SqlStmtNode& node, XmTree& tree, int kind,
                          DamObjList& list, DamObj* search) {
  const DamIpInterface& entries = statement.connection.provider.entries;
  // The presence of schemaW decides for both calls. A provider that has it must supply schemaExW
  // too, since schemaEx is then not tried, and gets the search object unconverted.
  const bool wide = entries.schemaW != nullptr;
  const auto entry = wide ? entries.schemaExW : entries.schemaEx;
  if (!entry) fail(Message::NoSchemaEntry);
  TRACE(TM_INFORMATION, "dam_call_ip_schemaEx(): Calling IP schemaEx().");
  const int status = entry(&node, &tree, kind, &list, wide ? search : toNarrowObject(tree, search));
  endSchemaCall("dam_call_ip_schemaEx", "schemaEx", statement, status, list,
                Message::SchemaExEntryFailed);
}

// The entry is optional, and a provider without it is left as it is. If it exists, a status other
// than DAM_SUCCESS throws.
void callProviderInitScalar(DamConn& connection) {
  const ProviderConnection& provider = connection.provider;
  if (!provider.entries.init_scalar) return;
  TRACE(TM_INFORMATION, "dam_call_ip_init_scalar(): Calling IP init_scalar().");
  const int status =
      provider.entries.init_scalar(provider.hdbc, &connection.tree, connection.scalarFunctions);
  TRACE(TM_INFORMATION, "dam_call_ip_init_scalar(): Returning from IP init_scalar().Return code=%d",
        status);
  if (status == DAM_SUCCESS) return;
  TRACE(TM_ERROR,
        "dam_call_ip_init_scalar() IP init_scalar function returned error. Return status=%d.",
        status);
  failForProvider(connection);
}

// Hands back the provider's status without judging it. `length` must not be null; it is set to
// DAM_NTS first, and keeps that value if there is no entry or the provider doesn't write it.
int callProviderGetInfo(DamConn& connection, int item, void* buffer, int size, int* length) {
  const ProviderConnection& provider = connection.provider;
  *length = DAM_NTS;
  if (!provider.entries.getInfo) return DAM_NOT_AVAILABLE;
  TRACE(TM_INFORMATION,
        "dam_call_ip_getinfo(): Calling IP getInfo(ip_henv=0x%lx, ip_hdbc=0x%lx, iInfoType=%d).",
        provider.entries.henv, provider.hdbc, item);
  const int status = provider.entries.getInfo(provider.entries.henv, provider.hdbc, nullptr, item,
                                              buffer, size, length);
  TRACE(TM_INFORMATION, "dam_call_ip_getinfo(): Returning from IP getInfo().Return code=%d",
        status);
  return status;
}

// As with getInfo, a missing entry gives DAM_NOT_AVAILABLE and a bad status is returned, not
// thrown, so the caller has to test it.
int callProviderSetInfo(DamConn& connection, int item, const void* value, int length) {
  const ProviderConnection& provider = connection.provider;
  if (!provider.entries.setInfo) return DAM_NOT_AVAILABLE;
  TRACE(TM_INFORMATION,
        "dam_call_ip_setinfo(): Calling IP setInfo(ip_henv=0x%lx, ip_hdbc=0x%lx, iInfoType=%d).",
        provider.entries.henv, provider.hdbc, item);
  const int status =
      provider.entries.setInfo(provider.entries.henv, provider.hdbc, nullptr, item, value, length);
  TRACE(TM_INFORMATION, "dam_call_ip_setinfo(): Returning from IP setInfo().Return code=%d",
        status);
  return status;
}

// Reports failure by adding an error and returning a code, without throwing for it. Callers should
// test for XA_OK, because a missing entry gives DAM_FAILURE while other failures give the
// provider's own XA code.
int callProviderXa(DamConn& connection, SqlStmtNode* node, int operation, const DamXid* xid,
                   int32_t flags, int options) {
  const ProviderConnection& provider = connection.provider;
  if (!provider.entries.xa) {
    addError(Message::NoXaEntry, provider.entries.name);
    return DAM_FAILURE;
  }
  TRACE(TM_INFORMATION, "dam_call_ip_xa(): Calling IP xa().");
  const int result = provider.entries.xa(provider.hdbc, node, operation, xid, flags);
  TRACE(TM_INFORMATION, "dam_call_ip_xa(): Returning from IP xa().Return code=%d", result);
  if (result == XA_OK) return XA_OK;
  if (operation == DAM_XA_FORGET && options & kXaAutomaticForget) {
    TRACE(TM_INFORMATION, "Changing rc %d to XA_OK for automatic xa_forget", result);
    return XA_OK;
  }
  // A rollback code from xa_end says that the branch was ended but can now only be rolled back. It
  // is therefore taken as a successful end, unless the options ask for the real code.
  if (operation == DAM_XA_END && isRolledBack(result) && !(options & kXaReportRollback)) {
    TRACE(TM_INFORMATION, "Changing rc %d to XA_OK (use xaOptions=2 to let real rc be returned)",
          result);
    return XA_OK;
  }
  return addXaError(result);
}

// Records the code and returns it unchanged, so a caller can return the call itself. XA errors
// proper are negative, such as XAER_NOTA (-4), and are traced as errors; positive codes, such as
// XA_RBROLLBACK (100), are traced as detail. Both are added as errors.
int addXaError(int result) {
  const std::string text = formatted(damdrv_getErrorString(Message::XaError), result);
  TRACE(result < 0 ? TM_ERROR : TM_DETAIL, "%s", text);
  damdrv_addError(nullptr, nullptr, Message::XaError, result, text);
  return result;
}

}  // namespace engine
