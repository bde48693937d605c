// Starts and ends the engine of a service. Whatever a failed start has acquired, the destructor of
// the half-built record gives back.
#include "svclayer/service/bridge/environment.h"

#include <variant>

#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/service/bridge/java_vm.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

// Brings up the SQL engine from the service's settings and takes it down again. `BREMDBSRVC_Init`
// fills the configuration blocks, starts Java if the service is identified so, loads the engine
// library and its function table, allocates the environment handle, hands the settings over and
// then calls LFDS_init. The steps depend on each other in that order: the handle needs the table,
// and the settings need the handle. All of them work on one `BREMIPENV`, whose destructor looks at
// `isStarted` and `handle` to see how far the start came.
constexpr char kEngineLibrary[] = "libsqlengine.so";
constexpr char kOwnProvider[] = "libdatafiles.so";
// Searched for anywhere in the configured engine name, path included, and not compared as a whole.
constexpr char kDefaultEngineMark[] = "lfdssqlip";

// Which attribute fills which field of the two configuration blocks.
constexpr std::pair<uint32_t, const char * SqlEngineConfig::*> kEngineTexts[] = {
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEPATH, &SqlEngineConfig::cachePath},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEERRORFILE, &SqlEngineConfig::errorFile},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEPROVIDERMESSAGEPREFIX, &SqlEngineConfig::providerMessagePrefix},
    {kBREM_ATTRIB_BREMSERVICE_ENGINELOCALE, &SqlEngineConfig::locale},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEMESSAGEPREFIX, &SqlEngineConfig::messagePrefix},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEVERBOSEMODE, &SqlEngineConfig::verboseMode},
};
constexpr std::pair<uint32_t, int32_t SqlEngineConfig::*> kEngineNumbers[] = {
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEBLOCKROWS, &SqlEngineConfig::cacheBlockRows},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEMEMORYSIZE, &SqlEngineConfig::cacheMemoryKilobytes},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEINITIALSIZE, &SqlEngineConfig::cacheInitialMegabytes},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEINCREMENTSIZE, &SqlEngineConfig::cacheIncrementMegabytes},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEMAXSIZE, &SqlEngineConfig::cacheMaxMegabytes},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECACHEDATABLOCKSIZE, &SqlEngineConfig::cacheDataBlockKilobytes},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEREADPROVIDERLIMITS, &SqlEngineConfig::readSqlMaxLimits},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEFETCHBLOCKSIZE, &SqlEngineConfig::fetchBlockSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEJOINBLOCKSIZE, &SqlEngineConfig::joinBlockSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEJOININQUERYORDER, &SqlEngineConfig::joinInQueryOrder},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEJOINORDERBYSEARCHCONDITION,
     &SqlEngineConfig::joinOrderUsingSearchCondition},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEPAGESIZE, &SqlEngineConfig::pageSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEQUERYMAXSIZE, &SqlEngineConfig::queryMaxSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEROWBLOCKSIZE, &SqlEngineConfig::rowBlockSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEVALUEBLOCKSIZE, &SqlEngineConfig::valueBlockSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINESCHEMACACHESIZE, &SqlEngineConfig::schemaCacheMaxSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINESCHEMAUPDATEALLOWED, &SqlEngineConfig::schemaUpdateAllowed},
    {kBREM_ATTRIB_BREMSERVICE_ENGINESUBQUERYTRANSFORM, &SqlEngineConfig::subqueryTransform},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECHECKCLIENTALIVE, &SqlEngineConfig::checkAlive},
    {kBREM_ATTRIB_BREMSERVICE_ENGINELOCALEDECIMALPOINT, &SqlEngineConfig::localeDecimalPoint},
    {kBREM_ATTRIB_BREMSERVICE_ENGINECANCELSUPPORT, &SqlEngineConfig::cancelSupport},
    {kBREM_ATTRIB_BREMSERVICE_ENGINETRANSLATEDQUERYMAXSIZE,
     &SqlEngineConfig::translatedQueryMaxSize},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEPOOLING, &SqlEngineConfig::pooling},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEVIEWTRANSFORM, &SqlEngineConfig::viewTransform},
    {kBREM_ATTRIB_BREMSERVICE_ENGINEHIDECATALOGANDSCHEMA,
     &SqlEngineConfig::catalogHideQualifierOwner},
};
// The position in this list and the next one is the index in the Java block's arrays, so
// reordering an entry sends its value to another slot.
constexpr uint32_t kJavaTexts[] = {kBREM_ATTRIB_BREMSERVICE_JAVATEXT1,
                                   kBREM_ATTRIB_BREMSERVICE_JAVATEXT2};
constexpr uint32_t kJavaNumbers[] = {
    kBREM_ATTRIB_BREMSERVICE_JAVANUMBER1, kBREM_ATTRIB_BREMSERVICE_JAVASWITCH1,
    kBREM_ATTRIB_BREMSERVICE_JAVANUMBER2, kBREM_ATTRIB_BREMSERVICE_JAVASWITCH2,
    kBREM_ATTRIB_BREMSERVICE_JAVASWITCH3, kBREM_ATTRIB_BREMSERVICE_JAVASWITCH4};

// Must run before the blocks are used, as the engine is given their addresses and not the single
// values.
void fillConfigurationBlocks(BREMIPENV& environment) {
  const Settings& settings = environment.settings;
  // The blocks hold bare pointers, so the strings are kept in `blockTexts`. That container must
  // not move its elements as it grows, because the characters of a short string can lie inside the
  // string object itself. An unset text becomes a pointer to an empty string, not null.
  const auto keptText = [&](uint32_t id) {
    return environment.blockTexts.emplace_back(settings.text(id)).c_str();
  };
  for (const auto& [id, field] : kEngineTexts) environment.engineConfig.*field = keptText(id);
  for (const auto& [id, field] : kEngineNumbers)
    environment.engineConfig.*field = settings.number(id);
  for (size_t i = 0; i < std::size(kJavaTexts); ++i)
    environment.javaConfig.texts[i] = keptText(kJavaTexts[i]);
  for (size_t i = 0; i < std::size(kJavaNumbers); ++i)
    environment.javaConfig.numbers[i] = settings.number(kJavaNumbers[i]);
}

// A file of the engine or the provider: in the IP path, else beside the configuration file. A bare
// name that isn't there is left to the search of whoever opens it.
std::string providerFile(const Settings& settings, uint32_t id) {
  std::string name = settings.text(id);
  const std::string folder = settings.text(kBREM_ATTRIB_BREMLF_IPPATH);
  // An empty name stays empty; joined to the folder, it would pass for a file that was configured.
  if (name.empty()) return name;
  if (!folder.empty()) return platform::joinPath(folder, name);
  const std::string beside = settings.absolutePath(name);
  // Without an IP path, "sub/a.ini" is always placed beside the configuration file, whether it
  // exists or not. A plain "a.ini" is placed there only if it exists, and otherwise returned as it
  // is.
  return name.find('/') != name.npos || platform::pathExists(beside) ? beside : name;
}

// The folder above the IP path.
std::string installPath(const Settings& settings) {
  std::string path = settings.text(kBREM_ATTRIB_BREMLF_IPPATH);
  // Trailing slashes go first, so "/opt/ip/" has the same parent as "/opt/ip". For an empty path,
  // or one of slashes only, the search finds nothing, npos + 1 wraps to 0 and the whole text is
  // erased.
  path.erase(path.find_last_not_of('/') + 1);
  return std::string(platform::folderOf(path));
}

// Loads the engine library, finds its one exported entry by name and lets that fill the function
// table. Each of the three steps traces its failure and then raises, so after a return the table
// can be used.
void BRLF_GetLFDSFunctions(BREMIPENV& environment) {
  std::string name = platform::sharedLibraryName(
      providerFile(environment.settings, kBREM_ATTRIB_BREMLF_IPSQLENGINE));
  // With no engine configured, the one in this library's own folder is taken.
  if (name.empty()) name = platform::joinPath(platform::ownLibraryFolder(), kEngineLibrary);
  if (environment.trace.wants(kTraceDebug)) {
    traceSetting(environment.trace, "BREMDBSRVC_Init:", "IPPath",
                 environment.settings.text(kBREM_ATTRIB_BREMLF_IPPATH));
    traceSetting(environment.trace, "BREMDBSRVC_Init:", "IPSQLEngine", name);
  }

  // Kept in the record, since the functions in the table are code of this library and can be
  // called only while it stays loaded.
  environment.library = platform::Library::load(name);
  if (!environment.library) {
    SERVICE_TRACE(environment.trace, kTraceError,
                  "BREMDBSRVC_Init: SHLBLoad of IPSQLEngine='%s' failed", name.c_str());
    BREMERROR_Raise(message::kStepFailed, "SHLBLoad of IPSQLEngine='" + name +
                                              "' failed: " + environment.library.reason());
  }
  const auto getFunctions =
      environment.library.find<decltype(LFDS_GetFunctions)>("LFDS_GetFunctions");
  if (!getFunctions) {
    SERVICE_TRACE(environment.trace, kTraceError,
                  "BRLF_GetLFDSFunctions : Loading lfsqlip entry point '%s' failed",
                  "LFDS_GetFunctions");
    BREMERROR_Raise(message::kStepFailed,
                    "SHLBGetEntryPoint: " + name + " has no LFDS_GetFunctions");
  }
  if (getFunctions(nullptr, &environment.functions) != LFDS_SUCCESS) {
    SERVICE_TRACE(environment.trace, kTraceError,
                  "BRLF_GetLFDSFunctions : LFDS_GetFunctions failed");
    BREMERROR_Raise(message::kStepFailed, "LFDS_GetFunctions of " + name + " failed");
  }
}

// Inside the process a client cannot send anything while it waits for its reply.
int16_t BRLF_CheckClient(void* connection, int32_t* hasSentMore) {
  *hasSentMore = 0;
  // The engine gets this function as a bare address, so the compiler can't check that the
  // signature is the one it expects. Without a connection, the client counts as gone.
  return connection && static_cast<BREMCONN*>(connection)->isServing() ? LFDS_SUCCESS : LFDS_ERROR;
}

// One setting for the engine, with what to say and do if it is refused. There are three grades: no
// `task` means that the refusal is passed over, a `task` alone that it ends the start, and a
// `task` with `isNeeded` false that it is traced as an error and the start goes on.
struct EnvironmentSetting {
  int32_t key;
  const char* keyName;
  // Ends "could not", for a setting that the engine refuses; null when that is not worth a line.
  const char* task;
  // A number, a text, or the address and the size of something else.
  std::variant<int64_t, std::string, std::pair<const void*, size_t>> value;
  // Follows from `task` unless a row says otherwise, as the one for the service identification
  // does.
  bool isNeeded = task != nullptr;
};

// Sends one setting in the shape its kind needs, traces the call and deals with a refusal.
void handOver(BREMIPENV& environment, const EnvironmentSetting& setting) {
  const auto* number = std::get_if<int64_t>(&setting.value);
  const auto* text = std::get_if<std::string>(&setting.value);
  std::pair<const void*, size_t> bytes;
  // The size leaves out the terminating zero: "abc" goes over as 3 bytes.
  if (text) bytes = {text->c_str(), text->size()};
  if (const auto* other = std::get_if<decltype(bytes)>(&setting.value)) bytes = *other;
  // A number travels in the last argument, with a null address and size 0. A text or a block
  // travels by address and size, with 0 as the number.
  const LFDS_STATUS status = environment.functions.LFDS_set_env_info(
      environment.handle, setting.key, bytes.first, bytes.second, number ? *number : 0);
  // The blocks are not shown: Java's may hold passwords.
  SERVICE_TRACE(environment.trace, kTraceDebug,
                "Lumenforge : LFDS_set_env_info(%s%s) called. (lfRc=%d)", setting.keyName,
                (text     ? " = '" + *text + "'"
                 : number ? " = " + std::to_string(*number)
                          : "")
                    .c_str(),
                status);
  // A refused setting without a `task` shows only in the debug line above, by its status.
  if (status == LFDS_SUCCESS || !setting.task) return;
  const std::string failure = std::string("LFDS_set_env_info could not ") + setting.task;
  SERVICE_TRACE(environment.trace, kTraceError, "BREMDBSRVC_Init  : %s (rc=%d)", failure.c_str(),
                status);
  if (setting.isNeeded) BREMERROR_Raise(message::kStepFailed, failure);
}

// Passes the settings in the order of the rows. A needed one that is refused raises, and the rows
// after it are not sent.
void handOverSettings(BREMIPENV& environment, bool inApplication) {
  const Settings& settings = environment.settings;
  const std::string messageFile = settings.text(kBREM_ATTRIB_BREMSERVICE_MESSAGEFILE);
  // Takes the record by reference, so the address is that of the block in the environment and
  // outlasts this function. A copy would leave the engine with a dangling address if it kept it.
  const auto block = [](const auto& record) {
    return std::pair<const void*, size_t>(&record, sizeof record);
  };
// Gives a row both its key and the key's name for the trace, so the two can't drift apart.
#define KEY(name) LFDS_ENV_INFO_##name, "LFDS_ENV_INFO_" #name
  // The texts are copied into the rows and live until all have been sent. For the callback, the
  // address passed is the function itself, not a variable that holds it.
  const EnvironmentSetting rows[] = {
      {KEY(LOGFILE), "set the IPLogFile", environment.logFile(0, "IP")},
      {KEY(LOGOPTION), "set the IPLogOption", settings.number(kBREM_ATTRIB_BREMLF_IPLOGOPTION)},
      {KEY(LOGFILE_CLOSE), nullptr, settings.number(kBREM_ATTRIB_BREMLF_IPLOGFILECLOSE)},
      {KEY(LOGFILE_MAXSIZE), nullptr, settings.number(kBREM_ATTRIB_BREMLF_IPLOGFILEMAXSIZE)},
      {KEY(CONNECTION_MODEL), "set the Connection Model",
       settings.number(kBREM_ATTRIB_BREMSERVICE_CONNECTIONMODEL)},
      {KEY(SERVICE_ID), "pass the Service Identification",
       settings.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION), false},
      {KEY(MESSAGE_FILE), "pass the Message File", messageFile},
      {KEY(MODE), "set the mode", int64_t{inApplication ? LFDS_MODE_LOCAL : LFDS_MODE_SERVER}},
      {KEY(BREM_CHECKCLIENT_CB), "set checkClient callback",
       std::pair(reinterpret_cast<const void*>(&BRLF_CheckClient), sizeof(void*))},
      {KEY(SQL_ENGINE_CONFIG), nullptr, block(environment.engineConfig)},
      {KEY(JAVA_SQL_CONFIG), nullptr, block(environment.javaConfig)},
  };
#undef KEY
  // Only a note: the empty text is still handed over with the other rows.
  if (messageFile.empty())
    SERVICE_TRACE(environment.trace, kTraceDebug,
                  "BREMDBSRVC_Init  : LFDS_ENV_INFO_MESSAGE_FILE not set");
  for (const EnvironmentSetting& row : rows) handOver(environment, row);
}

void startEngine(BREMIPENV& environment) {
  const Settings& settings = environment.settings;
  const std::string install = installPath(settings);
  const std::string configuration = providerFile(settings, kBREM_ATTRIB_BREMLF_IPCONFIGFILE);
  const std::string module =
      platform::sharedLibraryName(providerFile(settings, kBREM_ATTRIB_BREMLF_IPMODULE));
  SERVICE_TRACE(environment.trace, kTraceDebug,
                "BREMDBSRVC_Init : pInstallPath '%s', pLfds_ini '%s', pIPModulePath '%s'",
                install.c_str(), configuration.c_str(), module.c_str());

  using platform::toUtf16;
  // The UTF-16 texts are temporaries that last just for this call.
  const LFDS_STATUS status =
      ENGINE_CALL(environment, LFDS_init, environment.handle, toUtf16(install).c_str(),
                  toUtf16(configuration).c_str(), toUtf16(module).c_str());
  // Set before the failure is dealt with, because the destructor calls LFDS_exit only for an
  // engine that did start. After a failed LFDS_init it just frees the handle.
  environment.isStarted = status == LFDS_SUCCESS;
  if (environment.isStarted) return;
  SERVICE_TRACE(environment.trace, kTraceError, "BREMDBSRVC_Init  : LFDS_init() failed %d", status);

  // `reason` starts out empty, so the message stays readable if LFDS_error writes nothing. The
  // state and the code are fetched because the call takes them, and then dropped.
  char16_t state[LFDS_SQLSTATE_SIZE], reason[LFDS_MESSAGE_SIZE] = u"";
  int32_t code;
  ENGINE_CALL(environment, LFDS_error, environment.handle, nullptr, nullptr, state, &code, reason);
  BREMERROR_Raise(message::kStepFailed, "LFDS_init failed: " + platform::toUtf8(reason));
}

}  // namespace

// Undoes the start in reverse, LFDS_exit before LFDS_free_env, as the first still needs the
// handle. If the start failed before a handle was allocated, neither is called.
BREMIPENV::~BREMIPENV() {
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Exit entry");
  bool hasFailed = false;
  // Notes a failure and lets the destructor go on, so a failed LFDS_exit doesn't keep the handle
  // from being freed.
  const auto check = [&](LFDS_STATUS status, const char* entry) {
    if (status == LFDS_SUCCESS) return;
    hasFailed = true;
    SERVICE_TRACE(trace, kTraceError, "BREMDBSRVC_Exit : %s() failed. (lfRc=%d)", entry, status);
  };
  if (isStarted) check(ENGINE_CALL(*this, LFDS_exit, handle), "LFDS_exit");
  if (handle) check(ENGINE_CALL(*this, LFDS_free_env, handle), "LFDS_free_env");
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Exit exit: swRc=%d", hasFailed);
}

std::string BREMIPENV::logFile(uint32_t connectionNumber, std::string_view suffix) const {
  // May be empty, in which case the folder of the settings' model is used. A foreign model gets
  // standard error even if a logging path is set.
  const std::string folder = settings.text(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
  // Whoever owns the folder could have made it a link to one of the user's.
  if (settings.model().isForeign) return "/dev/stderr";
  return BREMTRACE_BuildFileName(folder.empty() ? settings.model().folder : folder,
                                 settings.text(kBREM_ATTRIB_BREMSERVICE_NAME), connectionNumber,
                                 suffix);
}

std::unique_ptr<BREMIPENV> BREMDBSRVC_Init(const Settings& service, BREMTRACE& trace,
                                           bool inApplication) {
  TraceScope scope(trace);
  // Held by a unique_ptr from the start, so a raise in any step below runs the destructor on what
  // there is so far.
  auto environment = std::make_unique<BREMIPENV>(service, trace);
  fillConfigurationBlocks(*environment);
  if (service.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION) == kJavaIdentification)
    startJavaVm(*environment);

  BRLF_GetLFDSFunctions(*environment);
  const LFDS_STATUS status = ENGINE_CALL(*environment, LFDS_alloc_env, &environment->handle);
  if (status != LFDS_SUCCESS) {
    SERVICE_TRACE(trace, kTraceError, "BREMDBSRVC_Init  : LFDS_alloc_env() failed %d", status);
    BREMERROR_Raise(message::kStepFailed, "LFDS_alloc_env failed");
  }
  // Belongs between LFDS_alloc_env, which makes the handle, and LFDS_init, so that the engine has
  // its log file, mode and blocks when it starts.
  handOverSettings(*environment, inApplication);
  startEngine(*environment);
  const std::string module = service.text(kBREM_ATTRIB_BREMLF_IPMODULE);
  // True if no engine is named and the module is either unset or has the file name of the own
  // provider, in whatever folder: "/x/libdatafiles.so" counts too.
  environment->hasOnlyOwnSources = service.text(kBREM_ATTRIB_BREMLF_IPSQLENGINE).empty() &&
                                   (module.empty() || platform::fileNameOf(module) == kOwnProvider);
  // An empty engine name can't contain the mark, so this and `hasOnlyOwnSources` are never both
  // true.
  environment->isDefaultEngine =
      service.text(kBREM_ATTRIB_BREMLF_IPSQLENGINE).find(kDefaultEngineMark) != std::string::npos;
  return environment;
}

// Only the edition depends on the mode. The text brings its own line end.
std::string BREMDBSRVC_GetBanner(bool inApplication) {
  const std::string edition = inApplication ? "Local Client for ODBC" : "Server";
  return "Brightmoss Lumenforge SDK 6.0 - " + edition + " and IP SDK. Build 0063\n";
}

}  // namespace svclayer
