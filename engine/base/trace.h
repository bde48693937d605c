// Tracing and dumps.
//
// A trace line goes to the trace file of the connection or environment that the thread is serving.
// Whether it is written is decided by the level mask of one of three process-wide modules, and a
// site that is off costs one load and one branch: the macros don't touch their arguments.
//
// Dumps are the verbose mode's: whole trees, plans and rows, for a provider's author, in a file of
// their own.
#pragma once

#include <functional>
#include "engine/base/context.h"
#include "engine/base/format.h"
#include "engine/base/masking.h"
#include "sqlengine_provider.h"

// TRACE(TM_INFORMATION, "Table:%ls has %d rows", name, rows); the line end may be left out.
#define TRACE(level, ...) TRACE_TO(::engine::driverTrace, level, __VA_ARGS__)
#define TRACE_CALL() TRACE(TM_CALL, "%s() called.", __func__)
#define TRACE_TO(module, level, ...)                                       \
  do {                                                                     \
    if (::engine::tracing(level, module)) [[unlikely]]                     \
      ::engine::traceLine(module, level, __FILE__, __LINE__, __VA_ARGS__); \
  } while (false)

namespace engine {

#pragma GCC visibility push(hidden)
extern TmModule utilityTrace, memoryTrace, driverTrace;
#pragma GCC visibility pop

inline bool tracing(unsigned level, const TmModule& module = driverTrace) {
  return __atomic_load_n(&module.mask, __ATOMIC_RELAXED) & level;
}

void writeTrace(const TmModule& module, unsigned level, const char* file, int line,
                std::string_view pattern, FormatArguments arguments) noexcept;

template <class... Arguments>
[[gnu::cold]] void traceLine(const TmModule& module, unsigned level, const char* file, int line,
                             std::string_view pattern, const Arguments&... arguments) {
  writeTrace(module, level, file, line, pattern, formatArguments(arguments...));
}

struct TraceOptions {
  static constexpr int kUnset = -1;
  std::string file;
  int verbosity = 0;
  bool append = false;
  int closeAfterWrite = kUnset;
  int maxKilobytes = kUnset;
};

// Points the current context's trace at a file, and sets the masks of all three modules.
void lfds_trace_setup(const TraceOptions& options);

// Runs `lines`, whose traces go to the file of a context that another thread may be serving.
void traceFromAnotherThread(const DamTls& owner, unsigned level,
                            const std::function<void()>& lines);

// The index in `tmModule` of the module that providers trace to.
int driverTraceIndex();

// Bits of the verbose mode.
enum : unsigned {
  kVerboseStatements = 0x1,
  kVerboseConditions = 0x2,
  kVerboseRows = 0x4,
  kVerboseNormalization = 0x10,
  kVerboseDateLiterals = 0x20,
  kVerboseEvaluation = 0x40,
  kVerbosePrompt = 0x100,
  kVerboseJoinOrderOnly = 0x200,  // a join is ordered and then refused
};

void setVerboseMode(DamTls& context, unsigned mode);

// Every bit that any context has had. Finding the thread's context costs a call, and this spares
// it.
#pragma GCC visibility push(hidden)
extern unsigned verboseModesUsed;
#pragma GCC visibility pop

inline bool mayBeVerbose(unsigned bits) {
  return __atomic_load_n(&verboseModesUsed, __ATOMIC_RELAXED) & bits;
}
inline bool verbose(unsigned bits) {
  return mayBeVerbose(bits) && currentContext && currentContext->verboseMode & bits;
}

// Appends to the connection's dump file, or without one to standard output. Adds no line end.
void dumpText(std::string_view text);

template <class... Arguments>
void dump(std::string_view pattern, const Arguments&... arguments) {
  dumpText(formatted(pattern, arguments...));
}

}  // namespace engine
