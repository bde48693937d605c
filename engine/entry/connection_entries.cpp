// The function table's entries for connections.

#include "engine/entry/handles.h"

using namespace engine;

namespace {

// A key of LFDS_set_connect_info. One that names a member of ClientInformation is just stored
// there, for the connect and for providers that ask.
struct Key {
  int32_t number;
  const char* name;
  // A key sets at most one of these two pointers. With neither, store() has nothing to copy:
  // BREM_HDBC is handled there by its number, and SOCKET is accepted without being kept.
  std::string ClientInformation::*text = nullptr;
  int ClientInformation::*integer = nullptr;
  unsigned levelOfValue = 0;  // at which the trace shows the text; never for a secret
};

// Fills the first two members from one word, so number and name can't drift apart: KEY(LOGFILE)
// gives LFDS_CONN_INFO_LOGFILE and the same as a string.
#define KEY(name) LFDS_CONN_INFO_##name, "LFDS_CONN_INFO_" #name
// The first three entries only lend their names to the trace, since setConnectInfo sends those
// keys to the driver. A text without a level, such as SESSION_TOKEN, keeps level 0, so its value
// stays out of the trace; give a new key a level only if its text may be shown.
constexpr Key kKeys[] = {
    {KEY(AUTOCOMMIT)},
    {KEY(CURRENT_QUALIFIER)},
    {KEY(TXN_ISOLATION)},
    {KEY(LOGOPTION), nullptr, &ClientInformation::logOption},
    {KEY(LOGFILE), &ClientInformation::logFile},
    {KEY(LOGJVM), nullptr, &ClientInformation::logJvm},
    {KEY(LOGCLR), nullptr, &ClientInformation::logClr},
    {KEY(CLIENT_ADDRESS), &ClientInformation::address, nullptr, TM_CALL},
    {KEY(CLIENT_TYPE), nullptr, &ClientInformation::type},
    {KEY(CLIENT_APPLICATION), &ClientInformation::application, nullptr, TM_CALL},
    {KEY(SESSION_TOKEN), &ClientInformation::sessionToken},
    {KEY(SQLENGINE_VERBOSE_LOGLEVEL), nullptr, &ClientInformation::verboseLogLevel},
    {KEY(SQLENGINE_VERBOSE_LOGFILE), &ClientInformation::verboseLogFile},
    {KEY(BREM_HDBC)},
    {KEY(SERVICEIPPATH), &ClientInformation::serviceIpPath},
    {KEY(LANGUAGE_ID), &ClientInformation::language, nullptr, TM_INFORMATION},
    {KEY(SOCKET)},
};
#undef KEY

const Key* findKey(int32_t number) {
  const Key* key = std::ranges::find(kKeys, number, &Key::number);
  return key == std::end(kKeys) ? nullptr : key;
}

// Runs `work` between the two lines that the trace has for a key.
template <class Work>
LFDS_STATUS withKey(const char* entry, LfdsConn* conn, int32_t number, Work&& work) {
  // Tested before `work` runs, so the lambdas passed in may dereference the connection. `work` has
  // to turn its failures into a status, as an exception would skip the second trace line.
  if (!conn) return LFDS_ERROR;
  const auto name = [&] { return findKey(number) ? findKey(number)->name : "Unsupported Type"; };
  TRACE_FOR(conn->context, TM_CALL, "%s(%s) called.", entry, name());
  const LFDS_STATUS status = work();
  TRACE_FOR(conn->context, TM_CALL, "%s(%s) returns. return Status=%d", entry, name(), status);
  return status;
}

LFDS_STATUS store(ClientInformation& client, int32_t number, const void* value, int32_t length,
                  int64_t integer) {
  // An unknown number is refused before anything in the record changes.
  const Key* key = findKey(number);
  if (!key) {
    TRACE(TM_CALL, "LFDS_set_connect_info() Unsupported Info Type=%d) called.", number);
    return LFDS_ERROR;
  }
  // Keeps the bare pointer without a copy, so what it points at has to outlive its use by the
  // providers.
  if (number == LFDS_CONN_INFO_BREM_HDBC) client.hostConnection = const_cast<void*>(value);
  // Only the low 32 bits survive the cast: 4294967297 would be stored as 1.
  if (key->integer) client.*key->integer = static_cast<int>(integer);
  if (key->text) {
    client.*key->text = narrowArgument(value, length);
    TRACE(key->levelOfValue, "LFDS_set_connect_info(%s=%s) called.", key->name, client.*key->text);
  }
  return LFDS_SUCCESS;
}

// The information types that the trace knows, and those of them that are texts, from first to last.
// They only choose its words: the provider is asked for any type.
using TypeRange = std::pair<int, int>;
constexpr TypeRange kKnownTypes[] = {
    {1, 1},     {11, 11},   {14, 15},   {17, 22},   {25, 25},   {27, 30},      {32, 42},
    {45, 75},   {81, 81},   {85, 106},  {108, 110}, {112, 115}, {117, 121},    {127, 134},
    {136, 143}, {148, 149}, {155, 165}, {169, 170}, {172, 172}, {10004, 10004}};
constexpr TypeRange kTextTypes[] = {
    {11, 11}, {14, 14}, {17, 21}, {25, 25}, {27, 27}, {29, 29},   {36, 42},   {45, 45},
    {47, 47}, {73, 73}, {87, 87}, {89, 90}, {94, 94}, {103, 103}, {113, 113}, {10004, 10004}};

// Both ends of a range belong to it. Type 16 lies between {14, 15} and {17, 22}, so the trace
// calls it unsupported, while 22 is known but not a text.
bool isAmong(int type, std::span<const TypeRange> ranges) {
  return std::ranges::any_of(
      ranges, [&](TypeRange range) { return type >= range.first && type <= range.second; });
}

void traceInformationType(int type) {
  TRACE(TM_CALL, "LFDS_get_ds_info(%sInfoType:%d) called.",
        isAmong(type, kKnownTypes) ? "" : "Unsupported ", type);
  // The level is tested first, which spares the search when details aren't traced.
  if (tracing(TM_DETAIL) && isAmong(type, kTextTypes))
    TRACE(TM_DETAIL, "LFDS_get_ds_info(%d) string information will be returned.", type);
}

bool isDriverKey(int32_t key) {
  // Relies on the three driver keys being neighbours in number. Another key between them would be
  // taken for the qualifier, since the code that gets and sets treats whatever is left after the
  // other two as that.
  return key >= LFDS_CONN_INFO_AUTOCOMMIT && key <= LFDS_CONN_INFO_TXN_ISOLATION;
}

LFDS_STATUS getConnectInfo(LfdsConn& conn, int32_t key, void* buffer, int32_t size, int32_t* length,
                           int64_t* number) {
  // What store() keeps can't be read back through this entry; such keys give an error.
  if (!isDriverKey(key)) return LFDS_ERROR;
  return onConnection(conn.driver, [&](ConnectionDriver& connection) {
    TRACE(TM_CALL, "sqldrv_get_connect_info(Type=%d) called.", key);
    if (key == LFDS_CONN_INFO_AUTOCOMMIT) return setOut(number, connection.transaction.autocommit);
    if (key == LFDS_CONN_INFO_TXN_ISOLATION) return setOut(number, connection.isolation());
    // `size` counts bytes, while copyOut gets units of two bytes: 7 bytes leave room for 3 units,
    // and a negative size counts as 0.
    copyOut(connection.askCurrentQualifier(), static_cast<char16_t*>(buffer),
            std::max(size, 0) / sizeof(char16_t));
    // Reports LFDS_NTS in place of a count, so the caller doesn't learn the length from it.
    setOut(length, LFDS_NTS);
  });
}

LFDS_STATUS setConnectInfo(LfdsConn& conn, int32_t key, const void* value, int32_t length,
                           int64_t number) {
  // These keys need no driver, so a client can set them before LFDS_connect. It has to, for the
  // log settings and the language, which are read while connecting.
  if (!isDriverKey(key)) {
    const ContextScope scope(conn.context);
    return statusOf([&] { return store(conn.client, key, value, length, number); });
  }
  return onConnection(conn.driver, [&](ConnectionDriver& connection) {
    TRACE(TM_CALL, "sqldrv_set_connect_info(Type=%d) called.", key);
    if (key == LFDS_CONN_INFO_AUTOCOMMIT) return connection.setAutocommit(number);
    if (key == LFDS_CONN_INFO_TXN_ISOLATION) {
      return connection.setIsolation(static_cast<int32_t>(number));
    }
    // The last argument chooses the provider's item: the wide one if its properties say so,
    // otherwise the narrow one with the qualifier in UTF-8.
    connection.setCurrentQualifier(
        std::u16string(textOf(static_cast<const char16_t*>(value), length)),
        connection.properties.unicodeInformation);
  });
}

void startTracing(LfdsConn& conn) {
  const ClientInformation& client = conn.client;
  const Settings& settings = conn.context.settings;
  // A copy, so one connection's file and verbosity don't change the options of the environment.
  TraceOptions options = conn.env.trace;
  options.file = client.logFile;
  options.verbosity = client.logOption;
  // In server mode the file isn't appended to; in the other modes it is.
  options.append = settings.runMode != LFDS_MODE_SERVER;
  // Must come before the lines below, so that they are traced with the client's options. A log key
  // set after this takes effect here only at the next LFDS_connect.
  lfds_trace_setup(options);

  TRACE(TM_INFORMATION, "Paging is %s", settings.config.pooling ? "Enabled" : "Disabled");
  TRACE(TM_INFORMATION, "Page size is %d", settings.config.pageSize);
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
  // Leaves before any text is converted and masked for nothing.
  if (!tracing(TM_INFORMATION)) return;
  // User and password are absent from this list and must stay so, as the texts in it reach the
  // trace.
  for (const auto& [name, text] : {std::pair{"Name", &request.dataSource},
                                   {"CurrentCatalog", &request.catalog},
                                   {"IPType", &request.providerType},
                                   {"IPSchemaPath", &request.schemaPath},
                                   {"IPClass", &request.providerClass},
                                   {"IPProperties", &request.properties},
                                   {"IPCustomProperties", &request.customProperties}}) {
    // The address tells which text this is. Custom properties have a masking function of their
    // own, and the rest share the one for properties.
    TRACE(TM_INFORMATION, "LFDS_connect(psDataSource%s=<%ls>) called.", name,
          (text == &request.customProperties ? maskCustomProperties
                                             : maskProperties)(platform::toUtf8(*text)));
  }
}

// Leaves the connection as it was before LFDS_connect.
void dropDriver(LfdsConn& conn) {
  if (!conn.driver) return;
  TRACE(TM_CALL, "sqldrv_free_connect() called.");
  // Tested here because disconnect() would trace an error for a driver that isn't connected, for
  // example after a failed connect.
  if (conn.driver->connected) conn.driver->disconnect();
  // The driver lives in the tree being freed. The exchange clears the handle's pointer first, so
  // that nothing can reach the driver through it afterwards.
  XmTree::free(&std::exchange(conn.driver, nullptr)->tree);
}

}  // namespace

LfdsConn::~LfdsConn() {
  // Closing an open session traces and calls the provider, so the scope has to be in place before
  // dropDriver. That makes destroying the record enough to end its session.
  const ContextScope scope(context);
  dropDriver(*this);
}

LFDS_STATUS LFDS_alloc_connect(LfdsEnv* env, LfdsConn** conn) {
  if (!env || !conn) return LFDS_ERROR;
  // Without a running environment there are no settings to make a connection from, so this is
  // tested before they are used. An exception from the block also ends as `made` being false.
  const bool made = env->running && succeeds([&] {
                      // The lock guards the list that all connections of the environment share. It
                      // is a std::list, so handles already given out stay valid as others come and
                      // go.
                      const std::lock_guard lock(env->mutex);
                      *conn = &env->connections.emplace_back(*env, env->running->settings());
                    });
  // Recorded with the environment, as there is no connection yet that could hold the error.
  return made ? LFDS_STATUS{LFDS_SUCCESS} : setLocalError(*env, Message::ConnectionStart);
}

LFDS_STATUS LFDS_free_connect(LfdsConn* conn) {
  if (!conn) return LFDS_ERROR;
  enter(conn);
  // Disconnecting calls the provider, which must not happen under the lock. So the record moves to
  // a list that is declared before the lock, and is destroyed after it.
  std::list<LfdsConn> leaving;
  std::list<LfdsConn>& all = conn->env.connections;
  const std::lock_guard lock(conn->env.mutex);
  // Splicing relinks the node without moving the record, so `conn` stays valid until `leaving` is
  // destroyed. It must be in this environment's list, since the end iterator can't be spliced.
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
    // Refused before the errors, the trace or the driver are touched, so the open session goes on
    // unchanged.
    if (conn->driver && conn->driver->connected) {
      failWithText(Message::General, "The connection is already open.");
    }
    conn->context.ownErrors.clear();
    conn->context.language = conn->client.language;
    // Comes before the driver is made, so that the rest of the connect is traced with this
    // client's settings.
    startTracing(*conn);

    // Statements of an earlier session on this handle stay with its record until they are freed.
    if (conn->driver && !conn->driver->hasStatements()) dropDriver(*conn);
    TRACE(TM_CALL, "sqldrv_alloc_connect() called.");
    // A child of the context's tree. An earlier driver that still has statements is not freed when
    // the pointer is replaced below; it stays in its own child tree.
    XmTree& tree = *conn->context.tree.newChild();
    conn->driver = tree.make<ConnectionDriver>(tree, conn->context);
    // Has to precede connect(), which takes the verbose level and file from here.
    conn->driver->client = &conn->client;

    // Copies each text, so the request doesn't depend on the caller's buffers.
    const auto own = [](const LFDS_WCHAR* text) { return std::u16string(textOf(text)); };
    // Filled by position, so the order must match the members of ConnectRequest. Nine of them have
    // the same type, and the compiler wouldn't notice two that were swapped.
    const ConnectRequest request{
        own(dataSource), own(user),    own(password),   own(catalog),          own(ipType),
        own(schemaPath), own(ipClass), own(properties), own(customProperties), connectContext};
    traceRequest(request);
    // From here on failures belong to the driver's own error list, in place of the scope opened at
    // the top.
    const ContextScope connecting(conn->context, &conn->driver->errors);
    // If this throws, the driver stays with the handle, unconnected, and its errors with it. The
    // next LFDS_connect drops it unless it has statements.
    conn->driver->connect(*conn->env.running, request);
  });
}

LFDS_STATUS LFDS_disconnect(LfdsConn* conn) {
  if (!enter(conn)) return LFDS_ERROR;
  // Clears what earlier calls left, so that the errors found afterwards come from this disconnect.
  forgetErrors(*conn->driver);
  const ContextScope scope(conn->context, &conn->driver->errors);
  // Goes through to the end even if a step fails, and the result isn't passed on. The driver
  // itself stays, so that its statements can still be freed.
  conn->driver->disconnect();
  return LFDS_SUCCESS;
}

LFDS_STATUS LFDS_start_transaction(LfdsConn* conn, int32_t nested, int16_t number) {
  // The number is passed as text, 3 as "3", in a temporary that lasts until the call returns.
  return sqldrv_start_transaction(enter(conn), nested, std::to_string(number).c_str());
}

LFDS_STATUS LFDS_commit(LfdsConn* conn) {
  // Only the trace needs the null check, as it reads the context; connectionOf gets the handle as
  // it is.
  if (conn) TRACE_FOR(conn->context, TM_CALL, "LFDS_commit() called. Commit Transaction.");
  return sqldrv_commit(connectionOf(conn));
}

LFDS_STATUS LFDS_rollback(LfdsConn* conn) {
  if (conn) TRACE_FOR(conn->context, TM_CALL, "LFDS_rollback() called. Rollback Transaction.");
  return sqldrv_rollback(connectionOf(conn));
}

LFDS_STATUS LFDS_prepare_to_commit(LfdsConn* conn) {
  enter(conn);
  return conn ? LFDS_SUCCESS : LFDS_ERROR;
}

LFDS_STATUS LFDS_get_ds_info(LfdsConn* conn, int16_t infoType, void* buffer, int16_t size,
                             int16_t* length) {
  if (!conn) return LFDS_ERROR;
  // The type is passed on even when the trace calls it unsupported, since the provider decides
  // what it can answer.
  const LFDS_STATUS status = onConnection(conn->driver, [&](ConnectionDriver& connection) {
    traceInformationType(infoType);
    connection.getInformation(infoType, buffer, size, length);
  });
  // Traced outside the lambda, where the final status is known, also after a failure.
  TRACE_FOR(conn->context, TM_CALL, "%s(Type=%d) returned. Status=%d", __func__, infoType, status);
  return status;
}

LFDS_STATUS LFDS_get_connect_info(LfdsConn* conn, int32_t key, void* buffer, int32_t size,
                                  int32_t* length, int64_t* number) {
  return withKey(__func__, conn, key,
                 [&] { return getConnectInfo(*conn, key, buffer, size, length, number); });
}

LFDS_STATUS LFDS_set_connect_info(LfdsConn* conn, int32_t key, const void* value, int32_t length,
                                  int64_t number) {
  // Which arguments count depends on the key: integer keys and two of the driver's take `number`,
  // the text keys and the qualifier take `value` with `length`.
  return withKey(__func__, conn, key,
                 [&] { return setConnectInfo(*conn, key, value, length, number); });
}
