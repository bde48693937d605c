// The records behind the handles of the function table. Each owns what was made from it, so freeing
// a handle frees those below it.
#pragma once

#include <cstring>
#include <list>
#include <mutex>
#include <optional>

#include "engine/entry/doors.h"
#include "engine/entry/environment.h"

struct LfdsConn {
  LfdsConn(LfdsEnv& env, const engine::Settings& settings) : env(env), context(settings) {}
  ~LfdsConn();

  LfdsEnv& env;
  engine::ClientInformation client;
  engine::DamTls context;
  engine::ConnectionDriver* driver = nullptr;  // in the context's tree, from LFDS_connect on
};

struct LfdsEnv {
  // What LFDS_init is going to start with.
  engine::Settings settings;
  engine::TraceOptions trace;
  const SqlEngineConfig* config = nullptr;

  // Outlives the connections.
  std::optional<engine::Environment> running;

  std::mutex mutex;  // for what follows: connections come and go on several threads
  std::optional<engine::DamError> localError;
  std::list<LfdsConn> connections;
};

namespace engine {

// A statement's handle is the statement itself.
inline DamStmt* statementOf(LfdsStmt* handle) { return reinterpret_cast<DamStmt*>(handle); }
inline DamConn* connectionOf(LfdsConn* handle) { return handle ? handle->driver : nullptr; }

// The same, with a line in the trace that the calling entry was called.
inline DamStmt* enter(LfdsStmt* handle, const char* entry = __builtin_FUNCTION()) {
  if (handle) TRACE_FOR(statementOf(handle)->connection.context, TM_CALL, "%s() called.", entry);
  return statementOf(handle);
}
inline DamConn* enter(LfdsConn* handle, const char* entry = __builtin_FUNCTION()) {
  if (handle) TRACE_FOR(handle->context, TM_CALL, "%s() called.", entry);
  return connectionOf(handle);
}

// A host's narrow text, which ends at its length or at its terminator, whichever comes first.
inline std::string narrowArgument(const void* value, int32_t length) {
  const auto* text = static_cast<const char*>(value);
  return text ? std::string(text, length < 0 ? std::strlen(text) : strnlen(text, length)) : "";
}

// For a failure that has no list to go to. Returns LFDS_ERROR.
LFDS_STATUS setLocalError(LfdsEnv& env, Message message);

}  // namespace engine
