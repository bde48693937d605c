#include "engine/base/trace.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <vector>

#include "engine/base/masking.h"
#include "engine/base/strings.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {

constexpr uint32_t kAllFlags = TM_FLAG_HEADER | TM_FLAG_PREFIX;

constinit TmModule utilityTrace{"util", "UTIL   : ", 0, kAllFlags};
constinit TmModule memoryTrace{"xm", "XM     : ", 0, kAllFlags};
constinit TmModule driverTrace{"sqld", "SQLDRV : ", 0, kAllFlags};

namespace {

constexpr unsigned kSeriousLevels = 0x00F;
constexpr unsigned kChattyLevels = 0xFF0;
// The TM_ levels that the verbosities 0 to 3 write. Any other writes every level.
constexpr unsigned kMaskOfVerbosity[] = {0x003, 0x00F, 0x23F, 0x2FF};
constexpr unsigned kEveryLevel = 0x7FF;
constexpr int kDefaultKilobytes = 8192;
constexpr char kHeaderRule[] = "********************************************************\n";

// Slots are given out from the end. The engine's own modules are always open, which leaves one for
// a provider.
constexpr int kProviderSlot = 0;
constexpr int kDriverSlot = 1;
constinit TmModule* moduleTable[] = {nullptr, &driverTrace, &memoryTrace, &utilityTrace};

struct ProviderModule {
  std::string name, prefix;
  TmModule module;
} providerModule;

std::recursive_mutex traceMutex;

// A provider traces in two calls: tm_setArgs leaves the arguments here, and _tm_trace takes them.
constexpr size_t kArgumentWords = 10;
constinit thread_local int64_t argumentWords[kArgumentWords];

std::atomic<double> stopwatchStart;

void setMask(TmModule& module, uint32_t mask) {
  __atomic_store_n(&module.mask, mask, __ATOMIC_RELAXED);
}

TmModule* moduleAt(int index) {
  return index >= 0 && index < tmNumModules ? moduleTable[index] : nullptr;
}

// Tracing never fails its caller, so what can't be written is dropped.
void writeAll(int descriptor, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = ::write(descriptor, text.data(), text.size());
    if (written < 0 && errno != EINTR) return;
    if (written > 0) text.remove_prefix(written);
  }
}

void emit(TraceOutput& output, std::string_view text) {
  const int descriptor = output.file.descriptor();
  if (descriptor < 0) return writeAll(STDERR_FILENO, text);

  if (!output.maxBytes || platform::FileStatus::of(descriptor).st_size < output.maxBytes) {
    writeAll(descriptor, text);
  } else if (!std::exchange(output.truncated, true)) {
    writeAll(descriptor, "================ LOG FILE TRUNCATED ================\n");
  }
  if (output.closeAfterWrite) output.file.close();
}

std::string header() {
  const std::string& file = configurationFile();
  std::string text = formatted(
      "Product Version: %s\nLumenforge IP Configuration file: <%s>\nPlatform: %s\n"
      "Architecture: 64-bit\nBuild: Unicode\n",
      lf_getVersionText(), file, lf_getPlatformName());
  if (const std::string content = readConfiguration(); !content.empty()) {
    text += formatted("\n**********Contents of file:<%s>*********\n", file);
    text += maskConfiguration(content);
    if (!text.ends_with('\n')) text += '\n';
    text += kHeaderRule;
  }
  text += "\n**********Environment Variables  *********\n";
  for (const char* name : {"PATH", "LD_LIBRARY_PATH", "SHLIB_PATH", "CLASSPATH", "ODBCINI"}) {
    const char* value = std::getenv(name);
    text += formatted("%s = <%.1024s>\n", name, value ? value : "NOT_SET");
  }
  return text + kHeaderRule;
}

// A chatty trace begins with the header. A quiet one gets it with its first serious line, so that
// nothing is written while all is well.
void writeHeaderIfDue(TraceOutput& output, unsigned level) {
  const bool due = level & kSeriousLevels || output.mask & kChattyLevels;
  if (due && !std::exchange(output.headerWritten, true)) emit(output, header());
}

// As "Wed Mar 16 12:00:00.000 2011", whatever the locale.
std::string timestamp() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  char text[32];
  constexpr size_t kYearStart = 20;
  const std::string_view standard = textOf(ctime_r(&now.tv_sec, text));
  if (standard.size() <= kYearStart) return {};
  return formatted("%s.%03d %s", standard.substr(0, kYearStart - 1), now.tv_nsec / 1'000'000,
                   standard.substr(kYearStart, 4));
}

std::string prefixOf(const TmModule& module) {
  return module.flags & TM_FLAG_PREFIX ? formatted("%s ", module.prefix) : "";
}

// The masks of the engine's modules are process-wide, and set by whoever connected last. So each
// trace also keeps its own, or a chatty connection would fill the trace of a quiet one.
bool wants(const TraceOutput& output, const TmModule& module, unsigned level) {
  return &module == &providerModule.module || level & output.mask;
}

// Runs `write` on the trace of the current context, if it has one.
template <class Write>
void withOutput(Write write) noexcept {
  if (!currentContext || !currentContext->trace.started) return;
  try {
    write(currentContext->trace);
  } catch (const std::exception&) {
    // Out of memory: the line is lost.
  }
}

void writeLine(TraceOutput& output, const TmModule& module, unsigned level, const char* file,
               int line, std::string_view text) {
  writeHeaderIfDue(output, level);
  std::string whole = prefixOf(module);
  if (module.flags & TM_FLAG_HEADER) {
    const bool stamped = level & kSeriousLevels || tracing(TM_TIMESTAMPS, module);
    whole += formatted("[TID: %lX]:[%s] %s:%d: ", ::gettid(), stamped ? timestamp() : "",
                       platform::fileNameOf(textOf(file)), line);
  }
  emit(output, whole.append(text));
}

// A text from outside, such as a statement or a name, must not start a line of its own.
std::string formatEscaped(std::string_view pattern, FormatArguments given) {
  std::vector<FormatArgument> arguments(given.begin(), given.end());
  std::vector<std::string> texts(arguments.size());
  for (size_t i = 0; i < arguments.size(); ++i) {
    using enum FormatArgument::Kind;
    if (arguments[i].kind != Narrow && arguments[i].kind != Wide) continue;
    arguments[i] = texts[i] = platform::escapeControls(formatText("%s", given.subspan(i, 1)));
  }
  return formatText(pattern, arguments);
}

std::string hexRows(std::string_view data) {
  constexpr size_t kRowBytes = 16;
  std::string rows;
  for (size_t offset = 0; offset < data.size(); offset += kRowBytes) {
    std::string numbers, characters;
    for (const unsigned char byte : data.substr(offset, kRowBytes)) {
      numbers += formatted("%02x ", byte);
      characters += byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
    }
    rows += formatted("%5x: %-48s  |  %s\n", offset, numbers, characters);
  }
  return rows;
}

std::string withProviderArguments(std::string_view pattern) {
  FormatArgument arguments[kArgumentWords];
  for (size_t i = 0; i < kArgumentWords; ++i) {
    arguments[i] = {FormatArgument::Kind::Word, std::exchange(argumentWords[i], 0)};
  }
  return formatText(pattern, arguments);
}

double secondsNow() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<double>(now.tv_sec * 1000 + now.tv_nsec / 1'000'000) / 1000;
}

}  // namespace

void writeTrace(const TmModule& module, unsigned level, const char* file, int line,
                std::string_view pattern, FormatArguments arguments) noexcept {
  withOutput([&](TraceOutput& output) {
    if (!wants(output, module, level)) return;
    std::string text = formatEscaped(pattern, arguments);
    if (!text.ends_with('\n')) text += '\n';
    writeLine(output, module, level, file, line, text);
  });
}

void lfds_trace_setup(const TraceOptions& options) {
  // Unless told otherwise, a quiet trace is limited in size and closed after each line; a chatty
  // one is neither.
  const bool quiet = options.verbosity < 2;
  TraceOutput& output = threadContext().trace;
  output.started = true;
  output.headerWritten = output.truncated = false;
  output.file.redirect(options.file.size() >= 2 ? options.file : "", options.append);
  output.closeAfterWrite = options.closeAfterWrite < 0 ? quiet : options.closeAfterWrite != 0;
  const int defaultKilobytes = quiet ? kDefaultKilobytes : 0;
  output.maxBytes =
      int64_t{1024} * (options.maxKilobytes < 0 ? defaultKilobytes : options.maxKilobytes);

  const auto verbosity = static_cast<size_t>(options.verbosity);
  output.mask = verbosity < std::size(kMaskOfVerbosity) ? kMaskOfVerbosity[verbosity] : kEveryLevel;
  for (TmModule* module : {&utilityTrace, &memoryTrace, &driverTrace})
    setMask(*module, output.mask);
  writeHeaderIfDue(output, 0);
}

// The owner's descriptor may be closed at any moment, so the file is opened once more.
void traceFromAnotherThread(const DamTls& owner, unsigned level,
                            const std::function<void()>& lines) {
  if (!tracing(level)) return;
  guarded([&] {
    DamTls borrowed(owner.settings);
    borrowed.trace.started = borrowed.trace.headerWritten = true;
    borrowed.trace.mask = owner.trace.mask;
    borrowed.trace.maxBytes = owner.trace.maxBytes;
    borrowed.trace.file.redirect(owner.trace.file.path, true);
    const ContextScope scope(borrowed);
    lines();
  });
}

int driverTraceIndex() { return kDriverSlot; }

unsigned verboseModesUsed;

void setVerboseMode(DamTls& context, unsigned mode) {
  context.verboseMode = mode;
  __atomic_fetch_or(&verboseModesUsed, mode, __ATOMIC_RELAXED);
}

void dumpText(std::string_view text) {
  OutputFile& file = threadContext().dumpFile;
  if (file.path.empty()) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  } else if (file.descriptor() >= 0) {
    writeAll(file.descriptor(), text);
  }
}

}  // namespace engine

using namespace engine;

TmModule** tmModule = moduleTable;
int tmNumModules = std::size(moduleTable);
int tmlocked = 0;  // no descriptor is ever freed, so no site needs to be kept away
void* hSerializeTmMutex = &traceMutex;

void tm_setArgs(intptr_t a1, intptr_t a2, intptr_t a3, intptr_t a4, intptr_t a5, intptr_t a6,
                intptr_t a7, intptr_t a8, intptr_t a9, intptr_t a10) {
  const int64_t words[] = {a1, a2, a3, a4, a5, a6, a7, a8, a9, a10};
  std::copy(std::begin(words), std::end(words), argumentWords);
}

void _tm_trace(int index, int level, const char* file, int line, const char* pattern) {
  withOutput([&](TraceOutput& output) {
    if (const TmModule* module = moduleAt(index); module && wants(output, *module, level)) {
      writeLine(output, *module, level, file, line, withProviderArguments(textOf(pattern)));
    }
  });
}

void _tm_tracew(int index, int level, const char* file, int line, const DAM_WCHAR* pattern) {
  withOutput([&](TraceOutput& output) {
    const TmModule* module = moduleAt(index);
    if (!module || !wants(output, *module, level)) return;
    const std::string text = withProviderArguments(platform::toUtf8(textOf(pattern)));
    writeLine(output, *module, level, file, line, text);
    if (tracing(TM_HEX_DUMPS, *module)) {
      const std::u16string wide = platform::toUtf16(text);
      tm_dump(index, level, "<Unicode Trace:Hex>", wide.data(),
              static_cast<int>(wide.size() * sizeof(char16_t)), file, line, false);
    }
  });
}

// The dump reaches the file in one write, so it needs no lock to stay in one piece.
void tm_dump(int index, int level, const char* title, const void* data, int bytes, const char* file,
             int line, int) {
  const TmModule* module = moduleAt(index);
  if (!module || !tracing(level & ~TM_TIMESTAMPS, *module)) return;
  withOutput([&](TraceOutput& output) {
    if (!wants(output, *module, level)) return;
    std::string text = prefixOf(*module);
    if (module->flags & TM_FLAG_HEADER) {
      text += formatted("%s:%d ", platform::fileNameOf(textOf(file)), line);
    }
    text += formatted("%s\n", title);
    emit(output, text + hexRows(textOf(static_cast<const char*>(data), std::max(bytes, 0))));
  });
}

int tm_openModule(const char* prefix, const char* name) {
  const std::lock_guard lock(traceMutex);
  const auto refuse = [](const char* reason) {
    writeAll(STDERR_FILENO, reason);
    return -1;
  };
  for (const TmModule* module : moduleTable) {
    if (module && module->name == textOf(name)) return refuse("TM: Duplicate getoptName\n");
  }
  if (moduleTable[kProviderSlot]) return refuse("TM: All Modules in use\n");
  try {
    providerModule.name = textOf(name);
    providerModule.prefix = textOf(prefix);
  } catch (const std::bad_alloc&) {
    return refuse("TM: Memory allocation error\n");
  }
  providerModule.module = {providerModule.name.c_str(), providerModule.prefix.c_str(), 0,
                           kAllFlags};
  moduleTable[kProviderSlot] = &providerModule.module;
  return kProviderSlot;
}

void tm_closeModule(int index) {
  const std::lock_guard lock(traceMutex);
  tm_setModuleLevel(index, 0);
  if (index == kProviderSlot) moduleTable[index] = nullptr;
}

void tm_setModuleLevel(int index, uint32_t mask) {
  TmModule* module = moduleAt(index);
  if (!module) return;
  setMask(*module, mask);
  if (currentContext && index != kProviderSlot) currentContext->trace.mask |= mask;
}

int tm_redirect(const char* file, int append, int closeAfterWrite) {
  bool redirected = false;
  withOutput([&](TraceOutput& output) {
    output.file.redirect(std::string(textOf(file)), append);
    output.closeAfterWrite = closeAfterWrite;
    redirected = true;
  });
  return redirected;
}

void timerStart() { stopwatchStart = secondsNow(); }

double timerStop() { return secondsNow() - stopwatchStart; }
