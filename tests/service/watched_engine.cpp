// Every entry of the table is replaced by one that notes the call and passes it on.
#include "tests/service/watched_engine.h"

#include <utility>

#include "platform/library.h"
#include "platform/text.h"

namespace {

LfdsFunctionTable real;

template <typename Argument>
void note(std::string& call, Argument argument) {
  std::string text;
  if constexpr (std::is_same_v<Argument, const char16_t*>)
    text = argument ? "'" + platform::toUtf8(argument) + "'" : "none";
  else if constexpr (std::is_integral_v<Argument>)
    text = std::to_string(argument);
  if (!text.empty()) call += (call.back() == '(' ? "" : ", ") + text;
}

template <typename... Arguments>
LFDS_STATUS watch(const std::string& name, LFDS_STATUS (*entry)(Arguments...),
                  Arguments... arguments) {
  EngineWatch& state = *engineWatch();
  std::string call = name + "(";
  (note(call, arguments), ...);
  state.calls.push_back(call + ")");
  if (const auto action = state.before.extract(name)) action.mapped()();
  if (name == "LFDS_fetch_row" && state.emptyBlocks > 0)
    return --state.emptyBlocks, LFDS_END_OF_BLOCK;
  const auto failure = state.failAfter.find(name);
  if (failure == state.failAfter.end() || failure->second-- > 0) return entry(arguments...);
  state.failAfter.erase(failure);
  return LFDS_ERROR;
}

LFDS_STATUS setEnvironmentInfo(LfdsEnv* environment, int32_t key, const void* value, int32_t length,
                               int64_t number) {
  if (key == LFDS_ENV_INFO_SQL_ENGINE_CONFIG)
    engineWatch()->config = *static_cast<const SqlEngineConfig*>(value);
  return watch("LFDS_set_env_info", real.LFDS_set_env_info, environment, key, value, length,
               number);
}

LFDS_STATUS countColumns(LfdsStmt* statement, int32_t* count) {
  const LFDS_STATUS status = watch("LFDS_get_numcols", real.LFDS_get_numcols, statement, count);
  if (const int32_t most = engineWatch()->mostColumns) *count = std::min(*count, most);
  return status;
}

LFDS_STATUS listTypes(LfdsStmt* statement, int16_t type) {
  const std::u16string query = std::exchange(engineWatch()->typesQuery, {});
  int64_t rowCount;
  return query.empty() ? watch("LFDS_TypeInfo_odbc3", real.LFDS_TypeInfo_odbc3, statement, type)
                       : real.LFDS_execute_immed_stmt(statement, query.c_str(), &rowCount);
}

}  // namespace

EngineWatch* engineWatch() {
  static EngineWatch state;
  return &state;
}

LFDS_STATUS LFDS_GetFunctions(void* module, LfdsFunctionTable* table) {
  static const platform::Library engine =
      platform::Library::loadFrom(platform::ownLibraryFolder(), "libsqlengine.so");
  engine.find<decltype(LFDS_GetFunctions)>("LFDS_GetFunctions")(module, &real);
#define WATCH(name, parameters)                                  \
  table->LFDS_##name = [](auto... arguments) {                   \
    return watch("LFDS_" #name, real.LFDS_##name, arguments...); \
  };
#define SKIP(slot)
  LFDS_SLOTS(WATCH, SKIP)
  table->LFDS_set_env_info = setEnvironmentInfo;
  table->LFDS_TypeInfo_odbc3 = listTypes;
  table->LFDS_get_numcols = countColumns;
  return LFDS_SUCCESS;
}
