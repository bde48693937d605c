// The bridge is the service's only road to the SQL engine. This is its anchor: the engine library
// of one service, bound through its function table, with one started engine environment.
#pragma once

#include <unistd.h>

#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "platform/library.h"
#include "sqlengine.h"
#include "svclayer/config/settings.h"
#include "svclayer/service/bridge/engine_traces.h"

namespace svclayer {

class TypeInfoArray;

// But for `knownTypes` it doesn't change once started, so all sessions of the service share it
// without a lock.
struct BREMIPENV {
  BREMIPENV(const Settings& settings, BREMTRACE& trace) : settings(settings), trace(trace) {}
  BREMIPENV(const BREMIPENV&) = delete;
  // Ends the engine environment and unloads the library.
  ~BREMIPENV();

  // The log of the service's engine, or with a number that of one connection.
  std::string logFile(uint32_t connectionNumber, std::string_view suffix) const;

  // Use ENGINE_CALL.
  LFDS_STATUS traced(const char* entry, LFDS_STATUS status) const {
    if (trace.wants(kTraceDebug)) traceEngineCall(trace, entry, status);
    return status;
  }

  // As they were at the start.
  const Settings settings;
  BREMTRACE& trace;
  // An engine of this kind takes output parameters like all others, and leaves them in place.
  bool isDefaultEngine = false;
  // Our engine, with no provider but ours.
  bool hasOnlyOwnSources = false;

  // The engine keeps the addresses of the two blocks, and they point into `blockTexts`.
  std::list<std::string> blockTexts;
  SqlEngineConfig engineConfig = {};
  JavaSqlConfig javaConfig = {};

  platform::Library library;
  LfdsFunctionTable functions = {};
  LfdsEnv* handle = nullptr;
  bool isStarted = false;

  // The process that has the service's Java, if it needs any.
  pid_t javaProcess = 0;
  // A child that was forked later lacks it. A provider that is called there never returns.
  bool isWithoutItsJava() const { return javaProcess && javaProcess != getpid(); }
  // Java was running before, with another class path or other options.
  bool isJavaOfOthers = false;

  // The types of our own sources never change. But the first logon to each asks for them, and so
  // finds out whether its tables can be read. By their folder.
  std::mutex knownTypesMutex;
  std::map<std::string, std::shared_ptr<const TypeInfoArray>> knownTypes;
};

// Calls an entry of the function table and traces its result.
#define ENGINE_CALL(environment, entry, ...)           \
  (environment)                                        \
      .traced(#entry, (environment).isWithoutItsJava() \
                          ? LFDS_STATUS{LFDS_ERROR}    \
                          : (environment).functions.entry(__VA_ARGS__))

// Loads and starts the engine that the service's settings name. Throws ServiceError.
std::unique_ptr<BREMIPENV> BREMDBSRVC_Init(const Settings& service, BREMTRACE& trace,
                                           bool inApplication);

// The line that opens a service's trace.
std::string BREMDBSRVC_GetBanner(bool inApplication);

}  // namespace svclayer
