// What a thread is serving.
//
// Each environment and each connection owns a context. Every entry of the engine points the thread
// at the context of its handle for the length of the call, so that code at any depth finds the
// settings, the trace file and the error list without being handed them.
#pragma once

#include <cstdint>
#include <string>

#include "engine/base/errors.h"
#include "engine/base/memory_tree.h"
#include "engine/base/settings.h"
#include "platform/kept_file.h"
#include "platform/scoped_value.h"

namespace engine {

// Where lines go: a file that is opened at the first write, or the fallback descriptor.
struct OutputFile {
  OutputFile() = default;
  void redirect(std::string newPath, bool appendToIt);
  void close() { file_ = {}; }
  // The open file, or -1 when there is no path or it can't be opened.
  int descriptor();

  std::string path;

 private:
  bool append_ = false;
  time_t checkedAt_ = 0;
  platform::KeptFile file_;
};

struct TraceOutput {
  bool started = false;  // until then nothing is written
  unsigned mask = 0;     // the levels that it has asked for
  OutputFile file;
  bool closeAfterWrite = false;
  int64_t maxBytes = 0;
  bool headerWritten = false;
  bool truncated = false;
};

struct DamTls {
  explicit DamTls(const Settings& settings) : settings(settings) {}

  const Settings& settings;
  std::string configurationFile;  // once it has been looked for
  std::string language;           // the client's
  TraceOutput trace;
  unsigned verboseMode = 0;  // see setVerboseMode
  OutputFile dumpFile;

  ErrorList ownErrors;             // of no statement and no connection
  ErrorList* errors = &ownErrors;  // where `fail` records
  int errorLimit = 0;              // for each list; 0 is none

  XmTree tree;  // owns what providers allocate without a parent
};

// Null outside any call.
#pragma GCC visibility push(hidden)
extern constinit thread_local DamTls* currentContext;
#pragma GCC visibility pop

// The current context. Outside any call (tools, tests, a provider's own threads) the thread gets
// one with the default settings.
DamTls& threadContext();

// Serves `context` until the end of the scope, with errors going to `errors` if given.
class ContextScope {
 public:
  explicit ContextScope(DamTls& context, ErrorList* errors = nullptr)
      : current_(currentContext, &context),
        errors_(context.errors, errors ? errors : context.errors) {}

 private:
  platform::ScopedValue<DamTls*> current_;
  platform::ScopedValue<ErrorList*> errors_;
};

}  // namespace engine
