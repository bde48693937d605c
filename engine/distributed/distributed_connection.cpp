/*
 * Joins the engine to a coordinator, behind which one connection spreads over several databases.
 * findCoordinator fills a table of entries, and each entry that has work for the coordinator turns
 * its handle back into the DistributedConnection that connectW has made. Connecting only checks
 * and lists the databases; connectedDatabase later connects one on demand and replaces a lost
 * connection. Planning gives a table its location and the number of its definition, and
 * findChangedTable and requireSameDefinition ask the coordinator whether that number still holds.
 * holdForChange ties a database to its present connection for as long as the caller keeps what it
 * returns.
 */
#include "engine/distributed/distributed_connection.h"

#include "engine/base/trace.h"
#include "engine/catalog/schema_database.h"
#include "engine/distributed/changes.h"
#include "engine/distributed/column_uses.h"
#include "engine/distributed/remote_call.h"
#include "engine/distributed/remote_reader.h"
#include "engine/distributed/sql_writer.h"
#include "engine/distributed/target.h"
#include "engine/distributed/translation.h"
#include "engine/provider/table_run.h"
#include "engine/tree/walk.h"
#include "platform/text.h"

namespace engine {
namespace {

// The result points into `rows` itself, and is kept for long: as the henv of a coordinator and as
// the type of a listed database. So the vector must not grow or shrink once a row has been handed
// out. An unknown type gives null.
template <class Row>
const Row* findType(const std::vector<Row>& rows, std::string_view type) {
  const auto row = std::ranges::find_if(
      rows, [&](const Row& each) { return platform::equalsIgnoreCase(each.type, type); });
  return row == rows.end() ? nullptr : &*row;
}

// Whether new rows are only made of old ones, one of each. Nothing is wrong with these if that one
// has changed meanwhile, and over a network they may take long.
bool isCopyOfRows(SqlStmtNode& change) {
  // INSERT INTO t SELECT a FROM u has one table node in its source and qualifies. With WHERE a IN
  // (SELECT a FROM v) there are two, though the outer FROM still lists one, hence both counts.
  // Grouping would make one row of many. `source` is read only once the type is known to be an
  // INSERT.
  return change.type == DAM_INSERT && change.source->tables.size() == 1 &&
         nodesOf<SqlTableNode>(change.source).size() == 1 && !isGrouped(*change.source);
}

// ---- The coordinator as a provider

DistributedConnection& opened(IP_HDBC handle) {
  // The cast checks nothing, so the handle has to be the DistributedConnection pointer that
  // connectW stored, not one to its base Distribution.
  return *static_cast<DistributedConnection*>(handle);
}

// `type` is the registry's row, which findCoordinator has put into henv. The names and texts
// between the tree and the handle aren't used. The connection object belongs to the tree, which is
// why disconnect doesn't delete it.
int connectW(DAM_HDBC connection, IP_HENV type, XM_TREE tree, const DAM_WCHAR*, const DAM_WCHAR*,
             const DAM_WCHAR*, const DAM_WCHAR*, const DAM_WCHAR*, const DAM_WCHAR*,
             IP_HDBC* handle) {
  return guarded(DAM_FAILURE, [&] {
    auto* made = tree->make<DistributedConnection>(
        *connection, *static_cast<const Registered<DqpRegistry::ConnectW>*>(type));
    // A failure here comes before the connection is marked as distributed and before its options
    // change, so it leaves both as they were.
    made->connectDatabases();
    connection->distribution = made;
    // As the built-in store computes.
    connection->options |= kRoundNumericResults | kConvertNegativeZero;
    // The databases order their own joins, and no key refers to another one's table. MariaDB lists
    // the keys of a table in seconds if its server has thousands, and each join would wait for
    // that.
    connection->options |= kNoStarJoin | kNoJoinOrderByForeignKeys;
    *handle = made;
    return DAM_SUCCESS;
  });
}

int disconnect(DAM_HDBC connection, IP_HDBC handle) {
  opened(handle).disconnectDatabases();
  connection->distribution = nullptr;
  return DAM_SUCCESS;
}

// Each change has been committed by its database at once.
int endTransaction(DAM_HDBC, IP_HDBC, int) { return DAM_SUCCESS; }

// rowsHandedOver counts for the whole run, so the rows of this step are a difference: 10 before
// and 14 after are traced as 4. The status goes back unchanged.
int procedure(IP_HDBC handle, DAM_HSTMT call, int step, int64_t* rows) {
  TRACE(TM_INFORMATION, "damdqp_call_db_ip_proc() Calling DQP IP proc function for Proc:%s",
        call->procedure->name);
  const int64_t rowsBefore = call->run->rowsHandedOver();
  const int status = opened(handle).coordinator().execute_proc(*call, step, rows);
  TRACE(TM_INFORMATION,
        "damdqp_call_db_ip_proc() DQP IP execute function finished processing. Return status=%d. "
        "ResultRows=%d",
        status, call->run->rowsHandedOver() - rowsBefore);
  return status;
}

// The count serves as a yes or no: 1 for a question in the list, 0 for another. So no value may
// stand in the list twice. An unknown question is answered with 0 and is no failure.
int getSupport(IP_HDBC, int question, int* answer) {
  constexpr int kSupported[] = {IP_TABLE_SUPPORT_SELECT,    IP_TABLE_SUPPORT_INSERT,
                                IP_TABLE_SUPPORT_UPDATE,    IP_TABLE_SUPPORT_DELETE,
                                IP_TABLE_SUPPORT_PROCEDURE, IP_SUPPORT_DYNAMIC_SCHEMA};
  *answer = std::ranges::count(kSupported, question);
  return DAM_SUCCESS;
}

// Which function of the coordinator answers is decided by the member pointer `schemaFunction`, so
// one entry serves them all. The tree and the list are dereferenced here and have to exist, while
// `search` is passed on as a pointer.
int schemaW(DAM_HDBC, IP_HDBC handle, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  DistributedConnection& connection = opened(handle);
  return guarded(DAM_FAILURE, [&] {
    (connection.coordinator().*
     connection.schemaFunction)({*tree, kind, *list, static_cast<const DamObj*>(search)});
    return DAM_SUCCESS;
  });
}

}  // namespace

std::optional<DamIpInterface> findCoordinator(std::string_view type, const DamIpInterface& store) {
  const auto* row = findType(dqpRegistry().coordinators, type);
  if (!row) return std::nullopt;
  // The const is cast away only because the field takes a plain pointer. connectW casts it back to
  // a const row, and nothing here writes through it.
  DamIpInterface entries{.name = row->type,
                         .henv = const_cast<void*>(static_cast<const void*>(row))};
  entries.connectW = connectW;
  entries.disconnect = disconnect;
  entries.getSupport = getSupport;
  entries.schemaW = schemaW;
  // This lambda and those below capture nothing: whatever they need of the connection they reach
  // through the handle.
  entries.getInfo = [](IP_HENV, IP_HDBC handle, void*, int item, void* buffer, int size,
                       int* length) {
    return opened(handle).coordinator().getInfo(item, buffer, size, length);
  };
  entries.setInfo = [](IP_HENV, IP_HDBC handle, void*, int item, const void* value, int length) {
    return opened(handle).coordinator().setInfo(item, value, length);
  };
  entries.init_scalar = [](IP_HDBC handle, XM_TREE tree, ScalarFunctionList* functions) {
    return opened(handle).coordinator().init_scalar(*tree, functions);
  };
  entries.procedure = procedure;
  entries.startTransaction = [](DAM_HDBC, IP_HDBC) -> int { return DAM_SUCCESS; };
  entries.endTransaction = endTransaction;
// SYSTEM_TABLE_HOOKS applies ENTRY to each hook that it names, which copies that one from `store`.
// A hook added to that list is thus copied without a change here. As this comes last, it would
// also replace an entry of the same name set above.
#define ENTRY(entry) entries.entry = store.entry;
  SYSTEM_TABLE_HOOKS(ENTRY)
#undef ENTRY
  return entries;
}

// ---- The list of databases

DistributedConnection::DistributedConnection(DamConn& connection,
                                             const Registered<DqpRegistry::ConnectW>& type)
    : connection_(connection), coordinator_(type.make(*this)) {}

// Types and settings are checked for the whole list now, so that a wrong one fails the connect and
// not some later statement.
void DistributedConnection::connectDatabases() {
  TRACE(TM_CALL, "damdqp_connect_dbs() called.");
  TRACE(TM_INFORMATION, "DQP Version  built on:%s", __DATE__);
  for (const ListedDatabase& listed : coordinator_->databases()) {
    TRACE(TM_INFORMATION, "Initializing distributed database:%ls", listed.name);
    // A connect string may hold a password, so it is traced only as maskProperties returns it.
    TRACE(TM_INFORMATION, "Distributed database Connect String = <%ls>",
          maskProperties(listed.connectString));
    const auto* type = findType(dqpRegistry().databases, listed.type);
    if (!type) {
      failWithText(Message::General,
                   formatted("IP for database type:%ls is not supported.", listed.type));
    }
    const DatabaseSettings settings = coordinator_->get_db_info(listed.name);
    // The first element names its type, and from that the type of the list is deduced. The bare
    // braces after it could not stand first.
    for (const auto& [name, value] :
         {std::pair{"iSqlSyntaxType", settings.iSqlSyntaxType},
          {"bUseTableQualifier", settings.bUseTableQualifier},
          {"bUseTableOwner", settings.bUseTableOwner},
          {"bUseUnicodeLiteralPrefix", settings.bUseUnicodeLiteralPrefix}}) {
      TRACE(TM_INFORMATION, "damdqp_get_db_info(%s=%d)", name, value);
    }
    // Both ends of the range are allowed.
    if (settings.iSqlSyntaxType < kAnsiJoins || settings.iSqlSyntaxType > kNestedJoins)
      failWithText(Message::General,
                   formatted("Invalid iSqlSyntaxType:%d", settings.iSqlSyntaxType));
    // A deque leaves its elements in place when it grows at the end. References from
    // connectedDatabase and the pointer in holdForChange's deleter rely on elements that don't
    // move.
    databases_.push_back({listed.name, type, settings});
  }
}

// Only the providers go. The list, the settings and any remembered failure stay.
void DistributedConnection::disconnectDatabases() {
  TRACE(TM_CALL, "damdqp_disconnect_dbs() called.");
  for (DamDqpDatabase& database : databases_) database.provider.reset();
}

// The new provider is kept in a local variable until all has succeeded. If a reconnect fails, the
// old provider therefore stays, and by that connectedDatabase tells a database that was once in
// reach from one that never was.
void DistributedConnection::connectDatabase(DamDqpDatabase& database) {
  TRACE(TM_CALL, "damdqp_connect_db() called.");
  std::unique_ptr<DamDbIpInterface> provider = database.type->make(database.name);
  ConnectionInformation information;
  coordinator_->connect_db(information, database.name);
  information.user = &connection_;
  // The Failure thrown below has no text of its own. The reasons are looked for in
  // currentErrors(), from where connectedDatabase gathers them.
  if (!succeeds([&] { provider->complete_connect(information); })) {
    TRACE(TM_ERROR, "Error in setting up connection information for DQP Database:<%ls> has failed.",
          database.name);
    throw Failure{};
  }
  // This can only switch the owner on: a setting of 0 becomes 1 where a bare name may find a table
  // of another schema, and a 1 from the coordinator stays.
  database.settings.bUseTableOwner |= provider->dialect().findsOtherSchemas;
  database.provider = std::move(provider);
}

// A usable connection is returned as it is, and otherwise a new one is tried. While holdForChange
// has the database, even a lost connection is returned, because a new one would not have what the
// old one held.
DamDqpDatabase& DistributedConnection::connectedDatabase(std::u16string_view name) {
  TRACE(TM_CALL, "damdqp_get_db_conn() called.");
  const auto database = std::ranges::find_if(
      databases_, [&](const auto& each) { return platform::equalsIgnoreCase(each.name, name); });
  if (database == databases_.end())
    failWithText(Message::General, formatted("DB database:[%ls] not found.", name));
  ErrorList& errors = currentErrors();
  // Errors from this index on belong to the attempt below. With 2 known and 3 new ones, the texts
  // at 2, 3 and 4 are joined to the message and the list is cut back to 2, so that the joined
  // error comes next.
  const size_t known = errors.size();
  // Each statement is committed at once, so the next one needs nothing of a lost connection.
  if (database->provider && (database->held || !database->provider->isLost())) return *database;

  // A text here means that an earlier attempt failed for good. Then nothing is tried, and the same
  // text is reported again.
  std::string failure = database->failure;
  if (failure.empty()) {
    if (succeeds([&] { connectDatabase(*database); })) return *database;
    failure = formatted("Connection to Db database:[%ls] failed.", name);
    TRACE(TM_ERROR, "Connection to DQP Database:<%ls> has failed.", name);
    // An ODBC client sees only the first error, so that has to hold the reasons.
    for (size_t i = known; i < errors.size(); ++i) failure += " " + errors[i].text;
    errors.resize(known);
    // One that has been in reach is tried again.
    if (!database->provider) database->failure = failure;
  }
  // New and remembered failures both end here, with the ODBC state for a connection that can't be
  // established.
  failWithState("08001", failure);
}

// Whether the column is translated at all isn't tested here; isTranslated tells that. The
// coordinator gets the column's userData with the value, and is never asked about a NULL.
Value DistributedConnection::translate(Direction direction, const SqlColNode& column,
                                       const Value& value, Arena& arena) {
  return value.isNull() ? value
                        : coordinator_->translate_value(direction, column.userData, value, arena);
}

void DistributedConnection::requireSameDefinition(DamStmt& statement, const SqlTableNode& table) {
  // The object has to have a name: an unnamed one would be destroyed at the end of this line, and
  // not cover the calls that follow.
  const DescribingTables describing(statement);
  const TableLocation& location = *table.location;
  // The order matters: asked first, the coordinator would answer from the knowledge that is in
  // doubt.
  coordinator_->forget_definition(location);
  if (coordinator_->keeps_definition(location, location.definition)) return;
  // Set before the failure, which leaves the function.
  statement.hasOutdatedPlan = true;
  failForChangedDefinition(location.name);
}

// ---- What the stages of a query ask

void DistributedConnection::setLocation(DamStmt& statement, XmTree& tree, SqlTableNode& table) {
  const DescribingTables describing(statement);
  TRACE(TM_CALL, "damdqp_get_db_name() called.");
  const Location location = coordinator_->get_table_db(QualifiedName::of(table));
  // Where an INSERT puts the values of a SELECT * is decided by their order, and the table may have
  // been made anew with another. And what SQLite's columns hold may change with each row.
  const SqlStmtNode& query = *statement.query;
  // The first table of an INSERT is the one it fills. Nodes are compared by address, not by name,
  // so in INSERT INTO t SELECT * FROM t the second t still counts as a source.
  const bool copies =
      query.type == DAM_INSERT && query.source->isQuery() && &table != query.tables.front();
  // For a copy the provider isn't asked, as the definition is forgotten anyway. With another
  // schemaFunction than the default, nothing is forgotten here.
  if (schemaFunction == &DamDqpIpInterface::schemaW &&
      (copies || connectedDatabase(location.database).provider->hasOtherTypes(location.name, {})))
    coordinator_->forget_definition(location);
  // The number is taken after any forgetting, so it belongs to the definition that this plan is
  // made with. It is what later checks compare.
  table.location =
      tree.make<TableLocation>(TableLocation{location, coordinator_->definition_of(location)});
}

// The answer is dropped, as only a failure of the coordinator matters here. An empty database name
// passes, and makeCall handles it.
void DistributedConnection::checkProcedure(DamStmt& statement, const SqlProcCall& procedure) {
  const DescribingTables describing(statement);
  coordinator_->get_proc_db(QualifiedName::of(procedure));
}

// The tests run from cheap to dear: the type and the operators are known from the plan, the
// dialect needs a connection, and only then are the column's values asked about. A column that has
// lost kOpEqual is no longer compared by the database, so it isn't reported.
std::vector<SqlColNode*> DistributedConnection::columnsWithLooseValues(SqlStmtNode& query) {
  const DescribingTables describing(*query.hstmt);
  std::vector<SqlColNode*> found;
  for (SqlColNode* column : comparedColumnsIn(query)) {
    const TableLocation& location = *column->table->location;
    const XoType type = column->type.code;
    const bool mayBeLoose = type == SQL_DATE || type == SQL_BIT;
    if (!mayBeLoose || !(column->operatorSupport & kOpEqual)) continue;
    DamDbIpInterface& provider = *connectedDatabase(location.database).provider;
    if (provider.dialect().storesAnything &&
        provider.hasLooseValues(location.name, std::u16string(column->name), type))
      found.push_back(column);
  }
  return found;
}

std::u16string DistributedConnection::findChangedTable(SqlStmtNode& query, bool isRefused) {
  const DescribingTables describing(*query.hstmt);
  std::map<const SqlTableNode*, DamDbIpInterface::Uses> uses;
  // The flag tells whether a column is among the numbers of the query. One that is in both lists
  // ends as true: try_emplace never overwrites, and the assignment below does.
  for (const SqlColNode* column : comparedColumnsIn(query))
    uses[column->table].try_emplace(std::u16string(column->name), false);
  for (const SqlColNode* column : numbersIn(query))
    uses[column->table][std::u16string(column->name)] = true;
  // All are asked, as the next plan must know what each holds by now.
  std::u16string firstChanged;
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(&query)) {
    const TableLocation* const location = table->location;
    // The table that an INSERT fills isn't checked for other types, but it is forgotten like the
    // rest after a refusal.
    const bool isFilled = query.type == DAM_INSERT && table == query.tables.front();
    bool changed = false;
    // A database that can't be asked says why when it is to run the statement.
    if (location && succeedsQuietly([&] {
          DamDbIpInterface& provider = *connectedDatabase(location->database).provider;
          // hasOtherTypes stands before isRefused so that it is called after a refusal, too.
          if ((!isFilled && provider.hasOtherTypes(location->name, uses[table])) || isRefused)
            coordinator_->forget_definition(*location);
          // After a refusal the definition is also fetched and its number compared: planned with 4
          // and now 5 means changed. Without one, keeps_definition decides alone.
          changed = !coordinator_->keeps_definition(*location, location->definition) ||
                    (isRefused && coordinator_->definition_of(*location) != location->definition);
        }) &&
        changed && firstChanged.empty())
      firstChanged = location->name;
  }
  // Loose values are only looked for if no definition has changed. Their table is then reported
  // like a changed one, and a failure to ask counts as finding none. An empty result means that
  // the plan may stay.
  if (!firstChanged.empty()) return firstChanged;
  std::vector<SqlColNode*> loose;
  if (succeedsQuietly([&] { loose = columnsWithLooseValues(query); }) && !loose.empty())
    return loose.front()->table->location->name;
  return {};
}

void DistributedConnection::setViewText(DamStmt& statement, XmTree& tree, SqlTableNode& view) {
  const DescribingTables describing(statement);
  TRACE(TM_CALL, "damdqp_set_view_info() called.");
  // If the translation fails, the view keeps its former text and flags, as both are set after it.
  view.viewText = {tree, translatedViewQuery(statement, view)};
  view.flags |= kTableWholeViewText;
  TRACE(TM_INFORMATION, "ViewText: %ls", view.viewText);
}

// Only databases that are already connected are tried, so a query such as SELECT 1 opens no first
// connection. Going through connectedDatabase replaces a lost one before it is asked whether it is
// usable.
bool DistributedConnection::replaceByTranslation(DamStmt& statement) {
  // By a query without a table a pool finds out whether it can still give the connection away.
  if (nodesOf<SqlTableNode>(statement.query).empty())
    for (const DamDqpDatabase& database : databases_)
      if (database.provider) connectedDatabase(database.name).provider->requireUsable();
  return planTranslation(statement);
}

std::unique_ptr<RemoteReader> DistributedConnection::makeReader(SqlStmtNode& query, int first,
                                                                RowStream* outer) {
  return makeRemoteReader(query, first, outer);
}

// Another database may take long to answer, and others would wait for this one meanwhile.
std::shared_ptr<void> DistributedConnection::holdForChange(SqlStmtNode& node) {
  const Location& changed = *node.tables.front()->location;
  // Starts at -1 because the changed table is itself among the nodes. UPDATE t alone comes to 0
  // and needs no hold; with WHERE k IN (SELECT k FROM t) it comes to 1.
  int readings = -1;  // of the table that is changed
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(&node)) {
    if (!table->location) continue;
    // Null means that nothing is held, and isn't a failure.
    if (table->location->database != changed.database) return nullptr;
    readings += *table->location == changed;
  }
  if (readings == 0 || isCopyOfRows(node)) return nullptr;
  DamDqpDatabase& database = connectedDatabase(changed.database);
  const std::shared_ptr<void> held =
      database.provider->hold(*node.hstmt, fullName(database, changed));
  if (!held) return nullptr;
  // Set only once the hold has succeeded. From here on connectedDatabase keeps to this connection.
  // The pointer leads into the statement's tree, which has to outlive the hold.
  database.held = &changed;
  // The result doesn't own the database. Its deleter clears the mark, and the copy of `held`
  // inside the deleter keeps the provider's hold alive until the last owner lets go.
  return {&database, [held](DamDqpDatabase* each) { each->held = nullptr; }};
}

int64_t DistributedConnection::change(SqlStmtNode& node, std::span<const std::span<Value>> rows) {
  return changeRemoteRows(node, rows);
}

// The coordinator is asked for the place again, as checkProcedure keeps nothing. Null tells the
// caller that the procedure belongs to none of the databases.
Execution* DistributedConnection::makeCall(DamStmt& statement) {
  const DescribingTables describing(statement);
  const SqlProcCall& procedure = *statement.query->procedure;
  const Location location = coordinator_->get_proc_db(QualifiedName::of(procedure));
  return location.database.empty() ? nullptr : &makeRemoteCall(statement, location);
}

}  // namespace engine
