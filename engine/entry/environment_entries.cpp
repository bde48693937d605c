// The function table, its entries for environments, and the handing out of errors.

#include "engine/entry/handles.h"

using namespace engine;

namespace {

constexpr size_t kLongestPrefix = 32;
constexpr size_t kLongestMessage = LFDS_MESSAGE_SIZE - 1;

static_assert(sizeof(LfdsFunctionTable) == 50 * sizeof(void*));

// The oldest error of the most specific handle, with its number behind its text.
std::optional<DamError> sqldrv_error(DamConn* connection, DamStmt* statement) {
  if (statement) connection = &statement->connection;
  if (!connection) return std::nullopt;
  TRACE_FOR(connection->context, TM_CALL, "%s(sqlip_hdbc=0x%lx, sqlip_hstmt=0x%lx) called.",
            __func__, connection, statement);
  for (ErrorList* list : {statement ? &statement->errors : nullptr, &connection->errors,
                          &connection->context.ownErrors}) {
    if (!list || list->empty()) continue;
    DamError error = std::move(list->front());
    list->erase(list->begin());
    const std::string number = formatted("[%d]", error.nativeError);
    if (platform::utf16Length(error.text) + number.size() < kLongestMessage) error.text += number;
    return error;
  }
  TRACE_FOR(connection->context, TM_CALL, "%s() No error.", __func__);
  return std::nullopt;
}

}  // namespace

LFDS_STATUS engine::setLocalError(LfdsEnv& env, Message message) {
  guarded([&] {
    const std::lock_guard lock(env.mutex);
    env.localError = {"08001", static_cast<int32_t>(message), damdrv_getErrorString(message)};
  });
  return LFDS_ERROR;
}

LFDS_STATUS LFDS_GetFunctions(void*, LfdsFunctionTable* table) {
  if (!table) return LFDS_ERROR;
  *table = {};
#define ENTRY(name, parameters) table->LFDS_##name = LFDS_##name;
  LFDS_SLOTS(ENTRY, LFDS_DECLARE_NOTHING)
#undef ENTRY
  return LFDS_SUCCESS;
}

LFDS_STATUS LFDS_alloc_env(LfdsEnv** env) {
  if (!env) return LFDS_ERROR;
  return statusOf([&] { *env = std::make_unique<LfdsEnv>().release(); });
}

LFDS_STATUS LFDS_free_env(LfdsEnv* env) {
  return std::unique_ptr<LfdsEnv>(env) ? LFDS_SUCCESS : LFDS_ERROR;
}

LFDS_STATUS LFDS_set_env_info(LfdsEnv* env, int32_t key, const void* value, int32_t length,
                              int64_t number) {
  if (!env) return LFDS_ERROR;
  return statusOf([&] {
    Settings& settings = env->settings;
    const auto text = [&] { return narrowArgument(value, length); };
    const auto integer = static_cast<int>(number);
    switch (key) {
      case LFDS_ENV_INFO_LOGFILE: env->trace.file = text(); break;
      case LFDS_ENV_INFO_LOGOPTION: env->trace.verbosity = integer; break;
      case LFDS_ENV_INFO_LOGFILE_CLOSE: env->trace.closeAfterWrite = integer; break;
      case LFDS_ENV_INFO_LOGFILE_MAXSIZE: env->trace.maxKilobytes = integer; break;
      case LFDS_ENV_INFO_MODE: settings.runMode = integer; break;
      case LFDS_ENV_INFO_CONNECTION_MODEL: settings.connectionModel = integer; break;
      case LFDS_ENV_INFO_MESSAGE_FILE: settings.messageFile = text(); break;
      case LFDS_ENV_INFO_SERVICE_ID: settings.serviceId = text(); break;
      case LFDS_ENV_INFO_JAVA_SQL_CONFIG: settings.javaConfig = value; break;
      case LFDS_ENV_INFO_BREM_CHECKCLIENT_CB:
        settings.checkClient = reinterpret_cast<LfdsCheckClient>(const_cast<void*>(value));
        break;
      case LFDS_ENV_INFO_SQL_ENGINE_CONFIG:
        env->config = static_cast<const SqlEngineConfig*>(value);
        break;
      case LFDS_ENV_INFO_UNUSED: break;
      default: return LFDS_ERROR;
    }
    return LFDS_SUCCESS;
  });
}

LFDS_STATUS LFDS_init(LfdsEnv* env, const LFDS_WCHAR* installPath,
                      const LFDS_WCHAR* configurationFile, const LFDS_WCHAR* ipModulePath) {
  if (!env) return LFDS_ERROR;
  if (env->running) return setLocalError(*env, Message::EngineStart);
  try {
    Settings& settings = env->settings;
    if (env->config) settings.setConfig(*std::exchange(env->config, nullptr));
    settings.installPath = platform::toUtf8(textOf(installPath));
    settings.configurationFile = platform::toUtf8(textOf(configurationFile));
    settings.ipModulePath = platform::toUtf8(textOf(ipModulePath));
    if (env->trace.file.empty()) env->trace.file = "lfdsi.log";
    env->running.emplace(settings, env->trace);
    return LFDS_SUCCESS;
  } catch (const Failure&) {
    return setLocalError(*env, Message::ProviderStart);
  } catch (const std::exception&) {
    return setLocalError(*env, Message::EngineStart);
  }
}

LFDS_STATUS LFDS_exit(LfdsEnv* env) {
  if (!env || !env->running) return LFDS_ERROR;
  env->connections.clear();
  env->running.reset();
  return LFDS_SUCCESS;
}

LFDS_STATUS LFDS_error(LfdsEnv* env, LfdsConn* conn, LfdsStmt* stmt, LFDS_WCHAR* sqlState,
                       int32_t* nativeError, LFDS_WCHAR* message) {
  if (!env && conn) env = &conn->env;
  if (!env && !stmt) return LFDS_ERROR;
  DamStmt* statement = statementOf(stmt);
  if (statement || conn) {
    TRACE_FOR(statement ? statement->connection.context : conn->context, TM_INFORMATION,
              "%s(lfds_henv=0x%lx, lfds_hdbc=0x%lx, lfds_hstmt=0x%lx) called.", __func__, env, conn,
              stmt);
  }
  return statusOf([&] {
    std::optional<DamError> error = sqldrv_error(connectionOf(conn), statement);
    if (!error && env) {
      const std::lock_guard lock(env->mutex);
      error = std::exchange(env->localError, std::nullopt);
    }
    if (!error) return LFDS_NO_DATA;

    const Settings& settings = statement ? statement->connection.settings() : env->settings;
    std::u16string text = platform::toUtf16(settings.messagePrefix);
    text.resize(platform::cutText(text, kLongestPrefix).size());
    platform::appendUtf16(text, error->text);
    copyOut(error->sqlState, sqlState, LFDS_SQLSTATE_SIZE);
    setOut(nativeError, error->nativeError);
    copyOut(text, message, LFDS_MESSAGE_SIZE);
    return LFDS_SUCCESS;
  });
}
