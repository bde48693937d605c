/*
 * Opens a connection to a provider, keeps its statements and attributes, and closes it again.
 * Connecting picks the provider's function table, calls its connect entry, starts a transaction
 * and fills the properties; if a step after the provider's connect throws, the same disconnect
 * that callers use undoes it. The `connected` flag ties the parts together: new statements need
 * it, and disconnecting does nothing without it. Attributes are asked of the provider, with a
 * default for those it reports as not available. Most failures throw, while disconnecting and
 * freeing a statement go through to the end and report by their result.
 */
#include "engine/entry/connection_driver.h"

#include <cstdlib>

#include "engine/base/strings.h"
#include "engine/distributed/distributed_connection.h"
#include "engine/entry/environment.h"
#include "engine/entry/statement_driver.h"
#include "engine/entry/transactions.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"

namespace engine {

using platform::toUtf8;

void ConnectionDriver::connect(const Environment& environment, const ConnectRequest& request) {
  TRACE(TM_CALL | TM_INFORMATION, "sqldrv_connect() called.");
  dataSource = request.dataSource;
  user = request.user;
  catalog = request.catalog;
  schemaPath = normalizeFolderPath(toUtf8(request.schemaPath));
  providerClass = toUtf8(request.providerClass);
  connectContext = request.context;
  if (!providerClass.empty()) TRACE(TM_INFORMATION, "Data Source IP Class=<%s>", providerClass);
  // The password isn't traced at all, and the properties pass through maskProperties first.
  TRACE(TM_INFORMATION,
        "Connecting to Database:%s using %s IP. Connect String = <%s>, Schema Path = <%s>",
        dataSource, request.providerType, maskProperties(toUtf8(request.properties)), schemaPath);

  const ProviderTable& providers = environment.providers();
  const DamIpInterface* entries = providers.getProviderFunction(toUtf8(request.providerType));
  // Asked only when the provider table has no entry for the type, so a provider of that name takes
  // precedence over a coordinator.
  const std::optional<DamIpInterface> coordinator =
      entries ? std::nullopt
              : findCoordinator(toUtf8(request.providerType), environment.schemaServer().entries);
  // Points into a local that ends with this method. What lasts is the copy of the table made into
  // `provider` below.
  if (coordinator) entries = &*coordinator;
  if (!entries) {
    // In one error, since an ODBC client sees only the first.
    const std::string& reason = providers.moduleFailure();
    failWithText(
        Message::ProviderNotLoaded,
        formatted(damdrv_getErrorString(Message::ProviderNotLoaded), settings().ipModulePath) +
            (reason.empty() ? "" : " " + reason));
  }
  // Assigning the whole struct also resets its other members, such as the `hdbc` of an earlier
  // session, before the provider fills them.
  provider = {.entries = *entries};
  schemaServer = &environment.schemaServer();
  // Stands before the `try`: if the provider refuses, `connected` is still false and there is
  // nothing to disconnect.
  connectProvider(request);
  try {
    // The order matters. Reading the limits runs statements, which need `connected`, and writes
    // into the properties that were initialised just before; startVerboseMode prints two of those
    // properties.
    startTransaction(*this);
    initialiseConnectProperties(*this);
    if (settings().config.readSqlMaxLimits) initialiseSqlMaxLimits();
    startVerboseMode();
  } catch (...) {
    // Can't throw, so the exception that ended the connect is the one passed on.
    disconnect();
    throw;
  }
  // Statements run while connecting can leave entries here through requestInfo, so a successful
  // connect starts with an empty list.
  errors.clear();
}

void ConnectionDriver::connectProvider(const ConnectRequest& request) {
  const DamIpInterface& entries = provider.entries;
  // `text` chooses the character type for both entries. The converted strings are temporaries that
  // last until the entry returns, so their pointers hold only for the duration of the call.
  const auto call = [&](auto entry, auto text) {
    return entry(this, entries.henv, &tree, text(dataSource).c_str(), text(user).c_str(),
                 text(request.password).c_str(), text(catalog).c_str(),
                 text(request.properties).c_str(), text(request.customProperties).c_str(),
                 &provider.hdbc);
  };
  TRACE(TM_INFORMATION, "sqldrv_connect(): Calling IP connect%s().", entries.connectW ? "W" : "");
  // The wide entry is preferred where the table has one. Otherwise each text goes out as UTF-8.
  const int status = entries.connectW
                         ? call(entries.connectW, [](const std::u16string& text) { return text; })
                         : call(entries.connect, [](const auto& text) { return toUtf8(text); });
  if (status != DAM_SUCCESS) {
    TRACE(TM_ERROR,
          "sqldrv_connect(): IP connect() returned error while connecting to datasource:%s",
          dataSource);
    failForProvider(*this);
  }
  TRACE(TM_INFORMATION, "sqldrv_connect(): Returning from IP connect() with success.");
  connected = true;
}

void ConnectionDriver::initialiseSqlMaxLimits() {
  const struct {
    int number;
    const char* name;
    int& limit;
  } limits[] = {{35, "SQL_MAX_TABLE_NAME_LEN", properties.maxTableNameLength},
                {30, "SQL_MAX_COLUMN_NAME_LEN", properties.maxColumnNameLength},
                {101, "SQL_MAX_COLUMNS_IN_TABLE", properties.maxColumnsInTable},
                {98, "SQL_MAX_COLUMNS_IN_INDEX", properties.maxColumnsInIndex},
                {106, "SQL_MAX_TABLES_IN_SELECT", properties.maxTablesInSelect}};
  // `limit` is a reference member, so assigning it writes into `properties` even though the
  // binding is const.
  for (const auto& [number, name, limit] : limits) {
    limit = requestInfo(number);
    TRACE(TM_INFORMATION, "%s=%ld.", name, limit);
  }
}

// Goes through SQL, since a provider may have replaced the table.
int ConnectionDriver::requestInfo(int number) {
  TRACE(TM_CALL, "dam_request_info() called.");
  // Runs as the pointer's deleter, also when a step below throws. The errors are copied first,
  // because freeing the statement frees the memory that they live in.
  const auto release = [this](StatementDriver* statement) {
    errors.insert(errors.end(), statement->errors.begin(), statement->errors.end());
    freeStatement(*statement);
  };
  const std::unique_ptr<StatementDriver, decltype(release)> statement(&newStatement(), release);
  statement->prepare(
      platform::toUtf16(formatted("SELECT INFO_INT FROM LF_INFO WHERE INFO_NUM=%d", number)));
  statement->declareCursor("MY_CURSOR");
  statement->openCursor();
  // Without a row the value has no data, so it passes both type tests and ends in the failure
  // below, as a null does.
  const ColumnValue value =
      statement->fetch() == LFDS_SUCCESS ? statement->columnValue(0) : ColumnValue{};
  // The number is read at the width of its type, and before the deleter frees the statement that
  // its address may lead into.
  if (value.data && value.type == SQL_SMALLINT) return *static_cast<const int16_t*>(value.data);
  if (value.data && value.type == SQL_INTEGER) return *static_cast<const int32_t*>(value.data);
  failWithText(Message::General, formatted("Unexpected data type=%d when querying for INFO_NUM=%d",
                                           value.type, number));
}

void ConnectionDriver::startVerboseMode() {
  constexpr int kLevelStatements = 1, kLevelRows = 2;
  // `client` must be set before connect() is called.
  const int level = client->verboseLogLevel;
  TRACE(TM_INFORMATION, "SQLEngine VerboseLogLevel=0x%lx.", level);
  // Each bit of the level counts by itself: level 2 gives conditions and rows without statements,
  // level 3 gives all three.
  unsigned mode = (level & kLevelStatements ? kVerboseStatements : 0u) |
                  (level & kLevelRows ? kVerboseConditions | kVerboseRows : 0u);
  if (!settings().verboseMode.empty()) {
    // Replaces the client's choice altogether. The text is read as hexadecimal, so "10" means 16,
    // and a text without a leading number gives 0, which turns the mode off.
    mode = static_cast<unsigned>(std::strtoul(settings().verboseMode.c_str(), nullptr, 16));
    TRACE(TM_INFORMATION,
          "Configuration file setting for SQLEngineVerboseMode is being used. VerboseMode=0x%lx.",
          mode);
  }
  setVerboseMode(context, mode);
  // Comes before the first dump, so that the lines below go to the client's file.
  context.dumpFile.redirect(client->verboseLogFile, false);
  TRACE(TM_INFORMATION, "SQLEngine VerboseMode is %s. VerboseMode=0x%lx. TraceFile:<%s>",
        mode ? "Enabled" : "Disabled", mode, client->verboseLogFile);
  if (verbose(kVerboseStatements)) {
    dump("********************* New Connection  **********************\n");
    dump("FETCHBLOCK_SIZE=<%d> JOINBLOCK_SIZE=<%d>\n", properties.fetchBlockSize,
         properties.joinBlockSize);
  }
}

bool ConnectionDriver::disconnect() noexcept {
  TRACE(TM_CALL, "sqldrv_disconnect() called.");
  // Makes a repeated call harmless: it counts as a success.
  if (!connected) {
    TRACE(TM_ERROR, "sqldrv_disconnect. Invalid operation. No active connection");
    return true;
  }
  // Goes backwards by index, since the list can shrink on the way. If abandoning the last of four
  // leaves two, i=2 is skipped and the loop goes on with i=1.
  for (size_t i = statements_.size(); i-- > 0;) {
    // Closing one may have made the provider free others of its own.
    if (i < statements_.size()) statements_[i]->abandon();
  }
  // The rollback has to precede the provider's disconnect, as it needs the open session.
  bool succeeded = !transaction.active ||
                   endTransaction(*this, DAM_ROLLBACK, "sqldrv_disconnect") == DAM_SUCCESS;
  transaction = {};
  TRACE(TM_INFORMATION, "sqldrv_disconnect(): Calling IP disconnect().");
  if (provider.entries.disconnect(this, provider.hdbc) == DAM_SUCCESS) {
    TRACE(TM_INFORMATION, "sqldrv_disconnect(): Returning from IP disconnect() with success.");
  } else {
    TRACE(TM_ERROR, "sqldrv_disconnect(): IP disconnect() returned error.");
    succeeded = false;
  }
  // Cleared even if a step above failed, so that newStatement() refuses and the provider isn't
  // asked to disconnect twice.
  connected = false;
  diskCache.reset();
  binarySchema.reset();
  return succeeded;
}

void ConnectionDriver::requireConnected() const {
  if (!connected) failWithText(Message::General, "Invalid operation. No active connection");
}

StatementDriver& ConnectionDriver::newStatement() {
  TRACE(TM_CALL, "sqldrv_alloc_stmt() called");
  requireConnected();
  // Makes room first, so that emplace_back can't throw once the statement exists. Otherwise it
  // would be missing from the list that disconnect() walks.
  statements_.reserve(statements_.size() + 1);
  // Each statement gets a tree of its own, which lets freeStatement release it with everything
  // allocated there.
  XmTree& own = *tree.newChild();
  return *statements_.emplace_back(own.make<StatementDriver>(*this, own));
}

bool ConnectionDriver::freeStatement(StatementDriver& statement) noexcept {
  TRACE(TM_CALL, "sqldrv_free_stmt() called.");
  // A failing close only changes the result. The statement leaves the list before its memory goes,
  // so no dangling pointer stays behind, and the caller's reference is invalid afterwards.
  const bool closed = succeeds([&] { statement.close(); });
  std::erase(statements_, &statement);
  XmTree::free(&statement.tree);
  return closed;
}

// False when the provider doesn't know the item.
bool ConnectionDriver::providerTook(int status) {
  // Statuses other than success and DAM_NOT_AVAILABLE end in a failure, so false has just one
  // meaning for the callers.
  if (status != DAM_SUCCESS && status != DAM_NOT_AVAILABLE) failForProvider(*this);
  return status == DAM_SUCCESS;
}

bool ConnectionDriver::providerAnswered(int status, int key) {
  if (providerTook(status)) return true;
  TRACE(TM_CALL, "sqldrv_get_connect_info(Type=%d) returning default value.", key);
  return false;
}

std::u16string ConnectionDriver::askCurrentQualifier() {
  std::u16string answer;
  const int status =
      askProviderText(*this, IP_INFO_QUALIFIER_NAME, IP_INFO_QUALIFIER_NAMEW, answer);
  // The fallback is the last qualifier that the provider accepted through setCurrentQualifier, or
  // the initial one.
  return providerAnswered(status, LFDS_CONN_INFO_CURRENT_QUALIFIER) ? answer : currentQualifier;
}

void ConnectionDriver::setCurrentQualifier(const std::u16string& qualifier, bool wide) {
  if (!wide && qualifier.size() > kMaxNameLength) {
    failWithText(Message::General, "LFDS_CONN_INFO_CURRENT_QUALIFIER is too long.");
  }
  const int status =
      wide ? callProviderSetInfo(*this, IP_INFO_QUALIFIER_NAMEW, qualifier.c_str(), DAM_NTS)
           : callProviderSetInfo(*this, IP_INFO_QUALIFIER_NAME, toUtf8(qualifier).c_str(), DAM_NTS);
  // A provider that doesn't know the item causes no error, but the remembered qualifier then stays
  // as it was.
  if (!providerTook(status)) return;
  currentQualifier = qualifier;
  TRACE(TM_INFORMATION, "Current Qualifier is changed to:<%ls>", qualifier);
}

int32_t ConnectionDriver::isolation() {
  constexpr int32_t kReadCommitted = 2;
  int32_t level = 0;
  int length;
  const int status =
      callProviderGetInfo(*this, IP_INFO_TXN_ISOLATION, &level, sizeof level, &length);
  // Level 2 is ODBC's read committed, assumed when the provider has no answer.
  return providerAnswered(status, LFDS_CONN_INFO_TXN_ISOLATION) ? level : kReadCommitted;
}

void ConnectionDriver::setIsolation(int32_t level) {
  // The result is dropped on purpose: not knowing the item is no error here, and other failures
  // throw.
  providerTook(callProviderSetInfo(*this, IP_INFO_TXN_ISOLATION, &level, sizeof level));
}

void ConnectionDriver::setAutocommit(int64_t mode) {
  // Checked before anything changes, so a refused mode leaves the current one in force. The
  // provider isn't called.
  if (mode != 0 && mode != 1) {
    failWithText(Message::General, "Invalid SQL_AUTOCOMMIT set information.");
  }
  transaction.autocommit = mode == 1;
}

void ConnectionDriver::getInformation(int16_t number, void* buffer, int16_t size, int16_t* length) {
  TRACE(TM_CALL, "sqldrv_get_ds_info(Type=%d) called.", number);
  int16_t written = 0;
  const int status =
      provider.entries.get_system_table_lf_info(this, number, buffer, size, &written);
  // The caller's length is set only on success. Unlike the attributes above, an unavailable type
  // is an error, since there is no default to give.
  if (status == DAM_SUCCESS) return setOut(length, written);
  failWithText(Message::General,
               formatted("sqldrv_get_ds_info(Type=%d) %s", number,
                         status == DAM_NOT_AVAILABLE
                             ? "is not supported."
                             : "Error returning the information. Check input buffer length."));
}

}  // namespace engine
