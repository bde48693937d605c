// The function table's entries for connections.

#include "engine/entry/handles.h"

using namespace engine;

namespace {

// The keys whose value is only kept, for the connect and for providers that ask.
struct StoredKey {
  int32_t key;
  const char* name;
  std::string ClientInformation::*text;
  int ClientInformation::*number;
  bool tracedWithValue = false;
};

#define KEY(name) LFDS_CONN_INFO_##name, "LFDS_CONN_INFO_" #name
constexpr StoredKey kStoredKeys[] = {
    {KEY(LOGOPTION), nullptr, &ClientInformation::logOption},
    {KEY(LOGFILE), &ClientInformation::logFile, nullptr},
    {KEY(LOGJVM), nullptr, &ClientInformation::logJvm},
    {KEY(LOGCLR), nullptr, &ClientInformation::logClr},
    {KEY(CLIENT_ADDRESS), &ClientInformation::address, nullptr, true},
    {KEY(CLIENT_TYPE), nullptr, &ClientInformation::type},
    {KEY(CLIENT_APPLICATION), &ClientInformation::application, nullptr, true},
    {KEY(SESSION_TOKEN), &ClientInformation::sessionToken, nullptr},
    {KEY(SQLENGINE_VERBOSE_LOGLEVEL), nullptr, &ClientInformation::verboseLogLevel},
    {KEY(SQLENGINE_VERBOSE_LOGFILE), &ClientInformation::verboseLogFile, nullptr},
    {KEY(SERVICEIPPATH), &ClientInformation::serviceIpPath, nullptr},
    {KEY(LANGUAGE_ID), &ClientInformation::language, nullptr, true},
    {KEY(SOCKET), nullptr, nullptr},
};
#undef KEY

LFDS_STATUS store(ClientInformation& client, int32_t key, const void* value, int32_t length,
                  int64_t number) {
  if (key == LFDS_CONN_INFO_BREM_HDBC) {
    client.hostConnection = const_cast<void*>(value);
    return LFDS_SUCCESS;
  }
  for (const StoredKey& row : kStoredKeys) {
    if (row.key != key) continue;
    if (row.text) client.*row.text = narrowArgument(value, length);
    if (row.number) client.*row.number = static_cast<int>(number);
    TRACE(TM_CALL, "LFDS_set_connect_info(%s%s) called.", row.name,
          row.tracedWithValue ? "=" + client.*row.text : "");
    return LFDS_SUCCESS;
  }
  TRACE(TM_CALL, "LFDS_set_connect_info() Unsupported Info Type=%d) called.", key);
  return LFDS_ERROR;
}

bool isDriverKey(int32_t key) {
  return key >= LFDS_CONN_INFO_AUTOCOMMIT && key <= LFDS_CONN_INFO_TXN_ISOLATION;
}

void startTracing(LfdsConn& conn) {
  const ClientInformation& client = conn.client;
  const Settings& settings = conn.context.settings;
  TraceOptions options = conn.env.trace;
  options.file = client.logFile;
  options.verbosity = client.logOption;
  options.append = settings.runMode != LFDS_MODE_SERVER;
  lfds_trace_setup(options);

  TRACE(TM_INFORMATION, "Paging is %s", settings.config.pooling ? "Enabled" : "Disabled");
  TRACE(TM_INFORMATION, "ServiceIPPath: <%s>", client.serviceIpPath);
  TRACE(TM_INFORMATION, "Connection Information: Client Type:<%d>", client.type);
  TRACE(TM_INFORMATION, "Connection Information: Client Language:<%s>", client.language);
  TRACE(TM_INFORMATION, "Connection Information: Client Address:<%s>", client.address);
  TRACE(TM_INFORMATION, "Connection Information: Client Application:<%s>", client.application);
  TRACE(TM_INFORMATION, "Connection Information: LogJVM:<%d>", client.logJvm);
  TRACE(TM_INFORMATION, "Connection Information: TraceCLR:<%d>", client.logClr);
  TRACE(TM_INFORMATION, "Connection Information: VerboseTraceOption:<0x%x>",
        client.verboseLogLevel);
  TRACE(TM_INFORMATION, "Connection Information: VerboseTraceFile:<%s>", client.verboseLogFile);
}

void traceRequest(const ConnectRequest& request) {
  if (!tracing(TM_INFORMATION)) return;
  for (const auto& [name, text] : {std::pair{"Name", &request.dataSource},
                                   {"CurrentCatalog", &request.catalog},
                                   {"IPType", &request.providerType},
                                   {"IPSchemaPath", &request.schemaPath},
                                   {"IPClass", &request.providerClass},
                                   {"IPProperties", &request.properties},
                                   {"IPCustomProperties", &request.customProperties}}) {
    TRACE(TM_INFORMATION, "LFDS_connect(psDataSource%s=<%ls>) called.", name,
          (text == &request.customProperties ? maskCustomProperties
                                             : maskProperties)(platform::toUtf8(*text)));
  }
}

// Leaves the connection as it was before LFDS_connect.
void dropDriver(LfdsConn& conn) {
  if (!conn.driver) return;
  if (conn.driver->connected) conn.driver->disconnect();
  XmTree::free(&std::exchange(conn.driver, nullptr)->tree);
}

}  // namespace

LfdsConn::~LfdsConn() {
  const ContextScope scope(context);
  dropDriver(*this);
}

LFDS_STATUS LFDS_alloc_connect(LfdsEnv* env, LfdsConn** conn) {
  if (!env || !conn) return LFDS_ERROR;
  const bool made = env->running && succeeds([&] {
                      const std::lock_guard lock(env->mutex);
                      *conn = &env->connections.emplace_back(*env, env->running->settings());
                    });
  return made ? LFDS_STATUS{LFDS_SUCCESS} : setLocalError(*env, Message::ConnectionStart);
}

LFDS_STATUS LFDS_free_connect(LfdsConn* conn) {
  if (!conn) return LFDS_ERROR;
  // Disconnecting calls the provider, which must not happen under the lock.
  std::list<LfdsConn> leaving;
  std::list<LfdsConn>& all = conn->env.connections;
  const std::lock_guard lock(conn->env.mutex);
  leaving.splice(leaving.end(), all, std::find_if(all.begin(), all.end(), [&](const LfdsConn& one) {
                   return &one == conn;
                 }));
  return LFDS_SUCCESS;
}

LFDS_STATUS LFDS_connect(LfdsConn* conn, const LFDS_WCHAR* dataSource, const LFDS_WCHAR* user,
                         const LFDS_WCHAR* password, const LFDS_WCHAR* catalog,
                         const LFDS_WCHAR* ipType, const LFDS_WCHAR* schemaPath,
                         const LFDS_WCHAR* ipClass, const LFDS_WCHAR* properties,
                         const LFDS_WCHAR* customProperties, void* connectContext) {
  if (!conn) return LFDS_ERROR;
  const ContextScope scope(conn->context);
  return statusOf([&] {
    if (conn->driver && conn->driver->connected) {
      failWithText(Message::General, "The connection is already open.");
    }
    conn->context.ownErrors.clear();
    conn->context.language = conn->client.language;
    startTracing(*conn);

    // Statements of an earlier session on this handle stay with its record until they are freed.
    if (conn->driver && !conn->driver->hasStatements()) dropDriver(*conn);
    XmTree& tree = *conn->context.tree.newChild();
    conn->driver = tree.make<ConnectionDriver>(tree, conn->context);
    conn->driver->client = &conn->client;

    const auto own = [](const LFDS_WCHAR* text) { return std::u16string(textOf(text)); };
    const ConnectRequest request{
        own(dataSource), own(user),    own(password),   own(catalog),          own(ipType),
        own(schemaPath), own(ipClass), own(properties), own(customProperties), connectContext};
    traceRequest(request);
    const ContextScope connecting(conn->context, &conn->driver->errors);
    conn->driver->connect(*conn->env.running, request);
  });
}

LFDS_STATUS LFDS_disconnect(LfdsConn* conn) {
  if (!connectionOf(conn)) return LFDS_ERROR;
  forgetErrors(*conn->driver);
  const ContextScope scope(conn->context, &conn->driver->errors);
  conn->driver->disconnect();
  return LFDS_SUCCESS;
}

LFDS_STATUS LFDS_start_transaction(LfdsConn* conn, int32_t nested, int16_t number) {
  return sqldrv_start_transaction(connectionOf(conn), nested, std::to_string(number).c_str());
}

LFDS_STATUS LFDS_commit(LfdsConn* conn) { return sqldrv_commit(connectionOf(conn)); }

LFDS_STATUS LFDS_rollback(LfdsConn* conn) { return sqldrv_rollback(connectionOf(conn)); }

LFDS_STATUS LFDS_prepare_to_commit(LfdsConn* conn) { return conn ? LFDS_SUCCESS : LFDS_ERROR; }

LFDS_STATUS LFDS_get_ds_info(LfdsConn* conn, int16_t infoType, void* buffer, int16_t size,
                             int16_t* length) {
  return onConnection(connectionOf(conn), [&](ConnectionDriver& connection) {
    TRACE(TM_CALL, "LFDS_get_ds_info(InfoType:%d) called.", infoType);
    connection.getInformation(infoType, buffer, size, length);
  });
}

LFDS_STATUS LFDS_get_connect_info(LfdsConn* conn, int32_t key, void* buffer, int32_t size,
                                  int32_t* length, int64_t* number) {
  if (!isDriverKey(key)) return LFDS_ERROR;
  return onConnection(connectionOf(conn), [&](ConnectionDriver& connection) {
    TRACE(TM_CALL, "sqldrv_get_connect_info(Type=%d) called.", key);
    if (key == LFDS_CONN_INFO_AUTOCOMMIT) return setOut(number, connection.transaction.autocommit);
    if (key == LFDS_CONN_INFO_TXN_ISOLATION) return setOut(number, connection.isolation());
    copyOut(connection.askCurrentQualifier(), static_cast<char16_t*>(buffer),
            std::max(size, 0) / sizeof(char16_t));
    setOut(length, LFDS_NTS);
  });
}

LFDS_STATUS LFDS_set_connect_info(LfdsConn* conn, int32_t key, const void* value, int32_t length,
                                  int64_t number) {
  if (!conn) return LFDS_ERROR;
  if (!isDriverKey(key)) {
    const ContextScope scope(conn->context);
    return statusOf([&] { return store(conn->client, key, value, length, number); });
  }
  return onConnection(conn->driver, [&](ConnectionDriver& connection) {
    TRACE(TM_CALL, "sqldrv_set_connect_info(Type=%d) called.", key);
    if (key == LFDS_CONN_INFO_AUTOCOMMIT) return connection.setAutocommit(number);
    if (key == LFDS_CONN_INFO_TXN_ISOLATION) {
      return connection.setIsolation(static_cast<int32_t>(number));
    }
    connection.setCurrentQualifier(
        std::u16string(textOf(static_cast<const char16_t*>(value), length)),
        connection.properties.unicodeInformation);
  });
}
