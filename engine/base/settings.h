// What an environment was started with. It doesn't change while the environment runs.
#pragma once

#include <string>
#include <string_view>

#include "sqlengine.h"

namespace engine {

// Stands between the members of a UNION in a stored view.
inline constexpr std::u16string_view kViewSeparator = u"#LF#";
// What providers are told the ODBC version is.
inline constexpr int kEngineLevel = 3;

struct Settings {
  Settings() : Settings(SqlEngineConfig SQL_ENGINE_CONFIG_DEFAULTS) {}
  explicit Settings(const SqlEngineConfig& record);
  void setConfig(const SqlEngineConfig& record);

  // The host's numbers and switches. Its texts are null here: they are the four below.
  SqlEngineConfig config;
  std::string cachePath;
  std::string locale;
  std::string messagePrefix;
  std::string verboseMode;

  std::string installPath;        // ends in "/" unless it is empty
  std::string configurationFile;  // as given; configurationFile() also searches
  std::string ipModulePath;
  std::string messageFile;
  std::string serviceId;
  int runMode = 0;
  int connectionModel = 0;
  LfdsCheckClient checkClient = nullptr;
  const void* javaConfig = nullptr;
  char decimalPoint = '.';  // the locale's
};

// The settings of the environment that the thread is serving; outside any call, the defaults.
const Settings& settings();

// The path of lfsql.ini: the one given, else the first that a search finds.
const std::string& configurationFile();
// Its content; empty if it can't be read, or a stranger has put it into the current folder.
std::string readConfiguration();
// An integer of that file.
int configuredNumber(std::string_view section, std::string_view key, int otherwise);

// The folder with a "/" at its end; an empty one stays empty.
std::string normalizeFolderPath(std::string folder);

}  // namespace engine
