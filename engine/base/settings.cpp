#include "engine/base/settings.h"

#include <cstdlib>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

static_assert(sizeof(SqlEngineConfig) == 152 && offsetof(SqlEngineConfig, cacheBlockRows) == 48 &&
              offsetof(SqlEngineConfig, queryMaxSize) == 96 &&
              offsetof(SqlEngineConfig, catalogHideQualifierOwner) == 144);
static_assert(sizeof(JavaSqlConfig) == 40 && sizeof(LfdsDateTime) == 40);

constexpr int kDefaultPageSize = 16384;
constexpr char kFileName[] = "lfsql.ini";
constexpr char kFileVariable[] = "LFSQL_INI";

// Nobody has chosen the current folder for this file, and strangers may write there. So what lies
// in it counts only if a trusted account owns it.
platform::File tryOpenConfiguration(const std::string& path) {
  platform::File file = platform::tryOpenShared(path);
  if (!file) return file;
  const bool counts = platform::isAbsolutePath(path) ||
                      platform::isTrusted(platform::FileStatus::of(file.descriptor()).st_uid);
  return counts ? std::move(file) : platform::File();
}

std::string LfCheckForHarrowfenConfig() {
  const char* const function = __func__;
  const auto found = [&](const std::string& path) {
    if (!tryOpenConfiguration(path)) return false;
    TRACE_TO(utilityTrace, TM_INFORMATION,
             "%s(): File <%s> was found and will be used as the configuration file.", function,
             path);
    return true;
  };

  std::string path = platform::joinPath(".", kFileName);
  TRACE_TO(utilityTrace, TM_INFORMATION, "%s(): Checking config file <%s> in the current directory",
           function, path);
  if (found(path)) return path;

  if (path = platform::environmentValue(kFileVariable); !path.empty()) {
    TRACE_TO(utilityTrace, TM_INFORMATION,
             "%s(): Checking config file <%s> as specified by the environment variable:<%s>.",
             function, path, kFileVariable);
    if (found(path)) return path;
  }
  if (const std::string home = platform::environmentValue("HOME"); !home.empty()) {
    path = platform::joinPath(home, kFileName);
    TRACE_TO(utilityTrace, TM_INFORMATION,
             "%s(): Checking config file <%s> in the HOME directory:<%s>", function, path, home);
    if (found(path)) return path;
  }
  TRACE_TO(utilityTrace, TM_INFORMATION,
           "%s(): <%s> is the current HARROWFEN INI file. This is its default value.", function,
           kFileName);
  return kFileName;
}

}  // namespace

Settings::Settings(const SqlEngineConfig& record) { setConfig(record); }

void Settings::setConfig(const SqlEngineConfig& record) {
  config = record;
  if (config.pageSize <= 0) config.pageSize = kDefaultPageSize;
  cachePath = textOf(std::exchange(config.cachePath, nullptr));
  locale = textOf(std::exchange(config.locale, nullptr));
  messagePrefix = textOf(std::exchange(config.messagePrefix, nullptr));
  verboseMode = textOf(std::exchange(config.verboseMode, nullptr));
  config.errorFile = config.providerMessagePrefix = nullptr;
}

const Settings& settings() {
  if (currentContext) return currentContext->settings;
  static const Settings defaults;
  return defaults;
}

const std::string& configurationFile() {
  DamTls& context = threadContext();
  if (!context.settings.configurationFile.empty()) return context.settings.configurationFile;
  if (context.configurationFile.empty()) {
    context.configurationFile = LfCheckForHarrowfenConfig();
    TRACE_TO(utilityTrace, TM_INFORMATION,
             "lf_getInfo(): <%s> has been set as the HARROWFEN INI file.",
             context.configurationFile);
  }
  return context.configurationFile;
}

std::string readConfiguration() {
  try {
    if (platform::File file = tryOpenConfiguration(configurationFile())) return file.readRest();
  } catch (const std::system_error& error) {
    TRACE_TO(utilityTrace, TM_ERROR, "%s", error.what());
  }
  return {};
}

int configuredNumber(std::string_view section, std::string_view key, int otherwise) {
  const auto file = platform::IniFile::parse(readConfiguration());
  const std::string* value = file.find(section, key);
  return value ? static_cast<int>(std::strtol(value->c_str(), nullptr, 10)) : otherwise;
}

std::string normalizeFolderPath(std::string folder) { return platform::withTrailingSlash(folder); }

}  // namespace engine

using namespace engine;

int lf_getInfo(int type, void*, char* buffer, int size, int) {
  enum { kUnsupported, kCopied, kTooLarge };
  return guarded(kUnsupported, [&] {
    const std::string& path = configurationFile();
    if (type != LF_INFO_CONFIGURATION_FILE) {
      TRACE_TO(utilityTrace, TM_ERROR, "lf_getInfo() <%d> is not a supported information type",
               type);
      return kUnsupported;
    }
    if (!buffer || std::ssize(path) >= size) {
      TRACE_TO(utilityTrace, TM_ERROR,
               "lf_getInfo(): <%s> too large to fit in the input buffer of <%d>.", path, size);
      return kTooLarge;
    }
    TRACE_TO(utilityTrace, TM_INFORMATION, "lf_getInfo(): <%s> is the current Configuration file.",
             path);
    copyOut(path, buffer, size);
    return kCopied;
  });
}

const char* lf_getPlatformName() { return "ILINUX"; }

const char* lf_getVersionText() { return "6.00.0.003210"; }
