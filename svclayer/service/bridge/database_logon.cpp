// Opens and closes the engine connection of a logon, and turns the engine's errors into
// diagnostics. Passwords and both texts of properties, which may hold passwords, are never traced.
#include "svclayer/service/bridge/database_logon.h"

#include <cstring>

#include "platform/digits.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/service/bridge/sql_types.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

using protocol::DiagnosticType;

constexpr char kNetIdentification[] = "LF6_LumenforgeSDKforNET";
constexpr char kSchemaFile[] = "lf_tables.csv";
constexpr int16_t kInfoDbmsVersion = 18;

// The most UTF-16 units that the engine takes for the arguments of its connect.
constexpr size_t kMaxName = 64;
constexpr size_t kMaxCredential = 512;
constexpr size_t kMaxIpType = 32;
constexpr size_t kMaxProperties = 1024;

// Only a session that allows cancels is interrupted, and a cancel is all that it can mean.
constexpr int kCancelMode = 1;

// Lists the settings that decide which engine and provider a logon gets.
void traceSettings(BREMLOGON& logon, const BREMIPENV& environment, const Settings& current,
                   const LogonArguments& arguments) {
  if (!logon.trace.wants(kTraceDebug)) return;
  const Settings &service = environment.settings, &dataSource = logon.dataSource;
  const auto number = [&](uint32_t id) { return std::to_string(current.number(id)); };
  const auto masked = [](const std::string& text) { return text.empty() ? "" : kMasked; };
  const std::pair<const char*, std::string> rows[] = {
      {"IPPath", service.text(kBREM_ATTRIB_BREMLF_IPPATH)},
      {"IPSQLEngine", service.text(kBREM_ATTRIB_BREMLF_IPSQLENGINE)},
      {"IPModule", service.text(kBREM_ATTRIB_BREMLF_IPMODULE)},
      {"IPConfigFile", service.text(kBREM_ATTRIB_BREMLF_IPCONFIGFILE)},
      {"IPLogOption", number(kBREM_ATTRIB_BREMLF_IPLOGOPTION)},
      {"Service IPLogFile", environment.logFile(0, "IP")},
      {"IPLogJVM", number(kBREM_ATTRIB_BREMLF_JAVAIPTRACEJVM)},
      {"IPLogCLR", number(kBREM_ATTRIB_BREMLF_NETIPTRACEJVM)},
      {"IPType", dataSource.text(kBREM_ATTRIB_BREMLF_IPTYPE)},
      {"IPClass", dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_IPCLASS)},
      {"IPSchemaPath", dataSource.text(kBREM_ATTRIB_BREMLF_IPSCHEMAPATH)},
      {"IPProperties", masked(dataSource.text(kBREM_ATTRIB_BREMLF_IPPROPERTIES))},
      {"IPCustomProperties", masked(arguments.customProperties)},
      {"SessionToken", kMasked},
      {"Session IPLogFile", environment.logFile(logon.connection.number, "IP")},
  };
  logon.trace.write(kTraceDebug, "****************** IP Service Settings ***************");
  for (const auto& [name, value] : rows) traceSetting(logon.trace, "***", name, value);
}

void handOverSettings(BREMLOGON& logon, BREMDBLOGON& database, const LogonArguments& arguments) {
  BREMCONN& connection = logon.connection;
  BREMIPENV& environment = database.environment;
  const auto set = [&](const char* name, int32_t key, const void* value, size_t length,
                       int64_t number) {
    const LFDS_STATUS status = ENGINE_CALL(environment, LFDS_set_connect_info, database.connection,
                                           key, value, length, number);
    if (status != LFDS_SUCCESS)
      SERVICE_TRACE(logon.trace, kTraceError,
                    "BREMDB_Logon  : LFDS_set_connect_info could not set the %s (rc=%d)", name,
                    status);
    database.check(status, "LFDS_set_connect_info");
  };
  const auto setText = [&](const char* name, int32_t key, const std::string& text) {
    if (!text.empty()) set(name, key, text.c_str(), text.size(), 0);
  };
  // The log settings follow the file while the service runs; the others stay as at its start.
  const auto current = connection.service->settings();
  const auto setNumber = [&](const char* name, int32_t key, uint32_t id) {
    set(name, key, nullptr, 0, current->service.number(id));
  };

  traceSettings(logon, environment, current->service, arguments);
  setText("connection language id", LFDS_CONN_INFO_LANGUAGE_ID, logon.diagnostics.locale);
  setText("serviceIPPath", LFDS_CONN_INFO_SERVICEIPPATH,
          environment.settings.text(kBREM_ATTRIB_BREMLF_IPPATH));
  set("client type", LFDS_CONN_INFO_CLIENT_TYPE, nullptr, 0, connection.clientType);
  if (connection.peer)
    setText("client network address", LFDS_CONN_INFO_CLIENT_ADDRESS, connection.address());
  setText("client application name", LFDS_CONN_INFO_CLIENT_APPLICATION, connection.applicationName);
  setText("client session token", LFDS_CONN_INFO_SESSION_TOKEN, logon.sessionToken());
  database.check(ENGINE_CALL(environment, LFDS_set_connect_info, database.connection,
                             LFDS_CONN_INFO_BREM_HDBC, &connection, sizeof(void*), 0),
                 "LFDS_set_connect_info(LFDS_CONN_INFO_BREM_HDBC)");
  setText("IPLogFile", LFDS_CONN_INFO_LOGFILE, environment.logFile(connection.number, "IP"));
  setNumber("IPLogOption", LFDS_CONN_INFO_LOGOPTION, kBREM_ATTRIB_BREMLF_IPLOGOPTION);
  setNumber("IPSQLEngineVerboseLogLevel", LFDS_CONN_INFO_SQLENGINE_VERBOSE_LOGLEVEL,
            kBREM_ATTRIB_BREMLF_IPSQLENGINEVERBOSELOGLEVEL);
  setText("IPSQLEngineVerboseLogFile", LFDS_CONN_INFO_SQLENGINE_VERBOSE_LOGFILE,
          environment.logFile(connection.number, "sqlverbose"));
  setNumber("IPLogJVM", LFDS_CONN_INFO_LOGJVM, kBREM_ATTRIB_BREMLF_JAVAIPTRACEJVM);
  setNumber("IPLogCLR", LFDS_CONN_INFO_LOGCLR, kBREM_ATTRIB_BREMLF_NETIPTRACEJVM);
}

void checkCredentials(const BREMLOGON& logon, const LogonArguments& arguments) {
  const std::string& name = logon.connection.dataSourceName;
  if (logon.method == LogonMethod::OsIntegrated) {
    if (arguments.user || arguments.password)
      BREMERROR_Raise(message::kStepFailed,
                      "the data source " + name + " takes no user name or password");
  } else if (logon.method != LogonMethod::Anonymous && arguments.user.value_or("").empty()) {
    BREMERROR_Raise(message::kUserMissing, name);
  }
}

std::u16string connectArgument(const char* name, std::string_view text, size_t limit) {
  std::u16string wide = platform::toUtf16(text);
  if (wide.size() > limit) BREMERROR_Raise(message::kArgumentTooLong, name);
  return wide;
}

void connect(BREMLOGON& logon, BREMDBLOGON& database, const LogonArguments& arguments) {
  const Settings& service = database.environment.settings;
  const Settings& dataSource = logon.dataSource;
  const std::string& name = logon.connection.dataSourceName;
  const std::string type = dataSource.text(kBREM_ATTRIB_BREMLF_IPTYPE);
  std::string schemaPath = dataSource.text(kBREM_ATTRIB_BREMLF_IPSCHEMAPATH);
  std::string ipClass = dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_IPCLASS);
  if (service.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION) == kNetIdentification)
    ipClass = platform::joinPath(service.text(kBREM_ATTRIB_BREMLF_IPPATH), ipClass);
  const bool isStore = platform::equalsIgnoreCase(type, kBuiltInStore);
  if (isStore && !platform::isFolder(schemaPath)) failForFolder(dataSource, schemaPath);
  // Beside data files, the engine keeps views where it finds a schema.
  if (dataSource.model().isForeign &&
      (isStore || platform::isFile(platform::joinPath(schemaPath, kSchemaFile)))) {
    database.sharedFolder = SharedFolder(dataSource, schemaPath);
    schemaPath = database.sharedFolder.path();
  }

  SERVICE_TRACE(logon.trace, kTraceDebug, "BREMDB_Logon : LFDS_connect - psPwd: %s", kMasked);
  SERVICE_TRACE(logon.trace, kTraceDebug,
                "Lumenforge : LFDS_connect Info: DataSourceName: %s, UID: %s, CurrentCatalog: %s, "
                "IPType: %s, IPSchemaPath: %s, IPClass: %s",
                name.c_str(), arguments.user.value_or("").c_str(), arguments.catalog.c_str(),
                type.c_str(), schemaPath.c_str(), ipClass.c_str());
  const LFDS_STATUS status = ENGINE_CALL(
      database.environment, LFDS_connect, database.connection,
      connectArgument("data source name", name, kMaxName).c_str(),
      connectArgument("user name", arguments.user.value_or(""), kMaxCredential).c_str(),
      connectArgument("password", arguments.password.value_or(""), kMaxCredential).c_str(),
      connectArgument("current catalog", arguments.catalog, kMaxName).c_str(),
      connectArgument("IP type", type, kMaxIpType).c_str(), platform::toUtf16(schemaPath).c_str(),
      platform::toUtf16(ipClass).c_str(),
      connectArgument("text of IP properties", dataSource.text(kBREM_ATTRIB_BREMLF_IPPROPERTIES),
                      kMaxProperties)
          .c_str(),
      platform::toUtf16(arguments.customProperties).c_str(), nullptr);
  if (status != LFDS_SUCCESS && database.environment.isJavaOfOthers) {
    // In the same record, since many an application shows only the first.
    Diagnostic failure = database.BRLF_LFError(DiagnosticType::Error, status, "LFDS_connect");
    failure.append(messageText(message::kJavaOfOthers, service.text(kBREM_ATTRIB_BREMSERVICE_NAME),
                               logon.diagnostics.locale));
    throw failure;
  }
  database.check(status, "LFDS_connect");
  database.isConnected = true;
}

void BRLF_Logon_CacheInfo(BREMDBLOGON& database) {
  TraceScope scope(database.trace);
  const std::string version = platform::toUtf8(infoText(database, kInfoDbmsVersion).value_or(u""));
  const auto isDigit = [&](size_t at) { return platform::isDigit(version[at]); };
  SERVICE_TRACE(database.trace, kTraceDebug, "BRLF_Logon_CacheInfo : databaseVersion(%s)",
                version.c_str());
  if (version.size() >= 5 && isDigit(0) && isDigit(1) && version[2] == '.' && isDigit(3) &&
      isDigit(4)) {
    database.majorVersion = std::stoi(version.substr(0, 2));
    database.minorVersion = std::stoi(version.substr(3, 2));
  } else {
    SERVICE_TRACE(database.trace, kTraceWarning,
                  "BRLF_Logon_CacheInfo : Invalid Format of databaseVersion(%s) detected, valid "
                  "format is 99.99",
                  version.c_str());
  }
}

std::shared_ptr<const TypeInfoArray> typesOf(const BREMLOGON& logon, BREMDBLOGON& database) {
  const auto ask = [&] {
    return std::make_shared<const TypeInfoArray>(BRLF_TypeInfoArray_Create(database));
  };
  BREMIPENV& environment = database.environment;
  const std::string type = logon.dataSource.text(kBREM_ATTRIB_BREMLF_IPTYPE);
  if (!environment.hasOnlyOwnSources || !(platform::equalsIgnoreCase(type, kBuiltInStore) ||
                                          platform::equalsIgnoreCase(type, kModuleProvider)))
    return ask();

  const std::string folder = logon.dataSource.text(kBREM_ATTRIB_BREMLF_IPSCHEMAPATH);
  std::unique_lock lock(environment.knownTypesMutex);
  const auto known = environment.knownTypes.find(folder);
  if (known != environment.knownTypes.end()) return known->second;
  lock.unlock();
  const auto types = ask();  // which may have to wait
  lock.lock();
  return environment.knownTypes[folder] = types;
}

}  // namespace

BREMDBLOGON::~BREMDBLOGON() {
  const auto note = [&](LFDS_STATUS status, const char* call, TraceLevel level) {
    if (status != LFDS_SUCCESS)
      traceFailure(trace, level, trace.step("BREMDB_Logoff"), call, status);
  };
  if (isConnected && ENGINE_CALL(environment, LFDS_disconnect, connection) != LFDS_SUCCESS) {
    ENGINE_CALL(environment, LFDS_rollback, connection);
    note(ENGINE_CALL(environment, LFDS_disconnect, connection), "LFDS_disconnect", kTraceError);
  }
  if (connection)
    note(ENGINE_CALL(environment, LFDS_free_connect, connection), "LFDS_free_connect",
         kTraceWarning);
}

LFDS_STATUS BREMDBLOGON::nextRecord(DiagnosticType type, LfdsStmt* statement,
                                    std::optional<Diagnostic>& record) const {
  char16_t state[LFDS_SQLSTATE_SIZE] = u"", text[LFDS_MESSAGE_SIZE] = u"";
  int32_t code = 0;
  const LFDS_STATUS status =
      ENGINE_CALL(environment, LFDS_error, nullptr, connection, statement, state, &code, text);
  if (status == LFDS_SUCCESS || status == LFDS_NOT_CONVERTED)
    record =
        Diagnostic{type, protocol::Component::Engine, state, sharedFolder.withItsName(text), code};
  return status;
}

Diagnostic BREMDBLOGON::BRLF_LFError(DiagnosticType type, LFDS_STATUS status, const char* call,
                                     LfdsStmt* statement, const char* step) const {
  const TraceLevel level = type == DiagnosticType::Error ? kTraceError : kTraceWarning;
  if (askedItem)
    SERVICE_TRACE(trace, level,
                  "BREMDB_GetLogonInfo : SQLGetInfo/SQLGetConnectAttr for provId =%d failed %d",
                  *askedItem, status);
  else
    traceFailure(trace, level, step ? step : trace.step("Lumenforge"), call, status);
  if (environment.isWithoutItsJava())
    return diagnostics.make(type, message::kJavaLeftBehind,
                            environment.settings.text(kBREM_ATTRIB_BREMSERVICE_NAME));
  std::optional<Diagnostic> record;
  const LFDS_STATUS outcome = nextRecord(type, statement, record);
  if (record) return std::move(*record);
  SERVICE_TRACE(trace, kTraceDebug, "BRLF_LFError : LFDS_error call failed(lfRc==%d)", outcome);
  return diagnostics.make(
      type,
      type == DiagnosticType::Error ? message::kSilentEngineError : message::kSilentEngineWarning,
      std::string(call, std::strcspn(call, "(")));
}

void BREMDBLOGON::check(LFDS_STATUS status, const char* call, LfdsStmt* statement) const {
  if (status != LFDS_SUCCESS) throw BRLF_LFError(DiagnosticType::Error, status, call, statement);
}

bool BREMDBLOGON::warnUnless(LFDS_STATUS status, const char* call, LfdsStmt* statement) const {
  if (status != LFDS_SUCCESS)
    diagnostics.add(BRLF_LFError(DiagnosticType::Warning, status, call, statement));
  return status == LFDS_SUCCESS;
}

std::unique_ptr<BREMDBLOGON> BREMDB_Logon(BREMLOGON& logon, const LogonArguments& arguments) {
  TraceScope scope(logon.trace);
  checkCredentials(logon, arguments);
  BREMIPENV& environment = logon.connection.service->database();
  if (environment.isWithoutItsJava())
    BREMERROR_Raise(message::kJavaLeftBehind,
                    environment.settings.text(kBREM_ATTRIB_BREMSERVICE_NAME));
  auto database = std::make_unique<BREMDBLOGON>(environment, logon.diagnostics, logon.trace);
  database->check(
      ENGINE_CALL(environment, LFDS_alloc_connect, environment.handle, &database->connection),
      "LFDS_alloc_connect");
  handOverSettings(logon, *database, arguments);
  connect(logon, *database, arguments);

  database->user = platform::toUtf16(logon.method == LogonMethod::OsIntegrated
                                         ? logon.connection.authentication.user()
                                         : arguments.user.value_or(""));
  database->keysetType = engineTypeOf(
      BRLF_SQLTypeFromName(logon.dataSource.text(kBREM_ATTRIB_BREMSOC_KEYSETDATATYPE)));
  if (const int32_t isolation =
          logon.dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_TRANSACTIONISOLATION)) {
    const LFDS_STATUS status = ENGINE_CALL(environment, LFDS_set_connect_info, database->connection,
                                           LFDS_CONN_INFO_TXN_ISOLATION, nullptr, 0, isolation);
    if (!database->warnUnless(status, "LFDS_set_connect_info"))
      SERVICE_TRACE(
          logon.trace, kTraceWarning,
          "BREMDB_Logon : LFDS_set_connect_info (LFDS_CONN_INFO_TXN_ISOLATION) returned %d",
          status);
  }
  // The engine takes one set of parameters at a time.
  if (logon.dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_BATCHPROCESSING))
    SERVICE_TRACE(logon.trace, kTraceWarning, "Resetting batchProcessing to emulated");
  database->types = typesOf(logon, *database);
  BRLF_Logon_CacheInfo(*database);
  return database;
}

void BREMDB_Logoff(BREMLOGON& logon) {
  TraceScope scope(logon.trace);
  const std::unique_ptr<BREMDBLOGON> database = std::move(logon.database);
  BREMIPENV& environment = database->environment;
  database->isConnected = false;
  if (database->warnUnless(ENGINE_CALL(environment, LFDS_disconnect, database->connection),
                           "LFDS_disconnect"))
    return;
  // An open transaction is the usual obstacle.
  database->warnUnless(ENGINE_CALL(environment, LFDS_rollback, database->connection),
                       "LFDS_rollback");
  database->check(ENGINE_CALL(environment, LFDS_disconnect, database->connection),
                  "LFDS_disconnect");
}

void applyLogoffBehaviour(BREMLOGON& logon) {
  BREMDBLOGON& database = *logon.database;
  SERVICE_TRACE(logon.trace, kTraceDebug, "Abnormal logoff detected");
  switch (LogoffBehaviour(logon.dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_LOGOFFBEHAVIOUR))) {
    case LogoffBehaviour::Commit:
      SERVICE_TRACE(logon.trace, kTraceDebug, "Logoff behaviour COMMIT detected");
      ENGINE_CALL(database.environment, LFDS_commit, database.connection);
      break;
    case LogoffBehaviour::Rollback:
      SERVICE_TRACE(logon.trace, kTraceDebug, "Logoff behaviour ROLLBACK detected");
      ENGINE_CALL(database.environment, LFDS_rollback, database.connection);
      break;
    case LogoffBehaviour::NotSet:
      SERVICE_TRACE(logon.trace, kTraceDebug, "Logoff behaviour not set, using database default");
      break;
    default:
      SERVICE_TRACE(logon.trace, kTraceError,
                    "Invalid Logoff behaviour detected, using database default");
  }
}

void BREMDB_Commit(BREMLOGON& logon) {
  TraceScope scope(logon.trace);
  BREMDBLOGON& database = *logon.database;
  database.check(ENGINE_CALL(database.environment, LFDS_commit, database.connection),
                 "LFDS_commit");
}

void BREMDB_Rollback(BREMLOGON& logon) {
  TraceScope scope(logon.trace);
  BREMDBLOGON& database = *logon.database;
  database.check(ENGINE_CALL(database.environment, LFDS_rollback, database.connection),
                 "LFDS_rollback");
}

void BREMDB_InterruptLogon(BREMLOGON& logon) {
  BREMDBLOGON& database = *logon.database;
  std::lock_guard lock(database.interruptMutex);
  LfdsStmt* active = database.activeStatement.load(std::memory_order_acquire);
  // This is not the session's thread, which alone may raise the events of the session's trace.
  SERVICE_TRACE(database.environment.trace, kTraceDebug,
                "BREMDB_InterruptLogon :mode =%d, activeStmt=%p", kCancelMode,
                static_cast<void*>(active));
  if (!active) return;
  const LFDS_STATUS status =
      ENGINE_CALL(database.environment, LFDS_cancel, database.connection, active);
  if (status != LFDS_SUCCESS)
    SERVICE_TRACE(logon.trace, kTraceError,
                  "BREMDB_InterruptLogon : bremDbSrvc->LFDS_cancel failed %d", status);
}

int16_t BRLF_SQLTypeFromName(std::string_view name) {
  // What follows "SQL_" is told apart by as few letters as will do, and "?" is any letter:
  // SQL_LONGVARCHAR matches "L??????C". SQL_TYPE_TIME and SQL_TYPE_TIMESTAMP differ only in length,
  // so the longer is tried first.
  static constexpr std::pair<std::string_view, int16_t> kStarts[] = {
      {"B", LFDS_TYPE_BINARY},
      {"C", LFDS_TYPE_CHAR},
      {"DE", LFDS_TYPE_DECIMAL},
      {"DO", LFDS_TYPE_DOUBLE},
      {"F", LFDS_TYPE_FLOAT},
      {"I", LFDS_TYPE_INTEGER},
      {"L??????C", LFDS_TYPE_LONGVARCHAR},
      {"L??????B", LFDS_TYPE_LONGVARBINARY},
      {"N", LFDS_TYPE_NUMERIC},
      {"R", LFDS_TYPE_REAL},
      {"S", LFDS_TYPE_SMALLINT},
      {"T????D", kSqlDate},
      {"T????T????????", kSqlTimestamp},
      {"T????T???", kSqlTime},
      {"V??B", LFDS_TYPE_VARBINARY}};
  name.remove_prefix(std::min(name.size(), std::string_view("SQL_").size()));
  for (const auto& [start, type] : kStarts)
    if (name.size() >= start.size() &&
        std::equal(start.begin(), start.end(), name.begin(),
                   [](char wanted, char given) { return wanted == '?' || wanted == given; }))
      return type;
  return LFDS_TYPE_VARCHAR;
}

}  // namespace svclayer
