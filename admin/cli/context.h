// What the console tool knows while it runs, which every command receives: its files, its streams,
// the line that is being read, its settings and the active configuration.
#pragma once

#include <array>
#include <cstdio>
#include <set>

#include "admin/cli/command_line.h"
#include "admin/cli/output.h"
#include "admin/management/handle.h"

namespace admin {

inline constexpr uint32_t kToolModule = 65;
// Its messages; admin/messages has their texts and inserts.
enum class Message : int32_t {
  kNoMemory = 1,
  kCannotStart,
  kInternal,
  kNotACommand,
  kUnexpectedWord,
  kCannotOpenFile,
  kWordTooLong,
  kMissingArgument,
  kNotAvailable,
  kNotANumber = 13,
  kNotASetting = 15,
  kBadValue,
  kNoHelp,
  kBadIndex,
  kNotALevel,
  kNotOnOrOff,
  kNumberTooLarge = 22,
  kSavedAlready,
  kOpenQuote,
  kShellFailed,
  kNoPager,
  kNeedsConsole,
  kUsage,
  kNoSuchKind,
  kNoSuchItem = 30,
  kTooManyWords,
  kIndexRequired,
  kIndexNotAllowed,
  kZeroByte,
  kCannotWrite,
  kNoEntityType,
  kNoTerminal,
  kEmptyProfile,
  kDeletingManager,

  kActiveHeading = 81,
  kTraceHeading,
  kEntityHeading,
  kProfileHeading = 85,
  kDescriptionHeading,
  kServiceLevelsHeading,
  kActiveLevelsHeading,
  kSessionLevelsHeading,
  kTitle = 91,
  kNotice,

  // The arguments.
  kConfigurationFile = 101,
  kService,
  kTemplate,
  kPort,
  kSession,
  kAttribute,
  kValue,
  kDataSource,
  kUser = 111,
  kPassword,
  kEntityType,
  kInterface,
  kUserMap = 117,
  kHost,
  kBinaryFolder,
  kTraceFolder = 120,
  kLogFolder,
  kProgramExtension,
  kMessageExtension,
  kAdministrator,
  kAddress,
  kLibraryPrefix,
  kLibraryExtension,
  kMonitorKind,
  kMonitorItem,
  kMonitorState = 130,
  kPerformance,
  kTraceCategory,
  kTraceEvent,
  kTraceState,
  kFilter,
  kExportFormat,
  kExportFile,
  kProviderLocation = 152,
  kProviderEngineFolder,
};

enum class Setting { kAutoSave, kDbg, kEcho, kIgnoreErrors, kMore, kMoreExePath, kKosAdmin };
struct ClaSetting {
  const char* name;
  const char* defaultValue;
  bool isSwitch = true;  // "on" or "off"; else any text
  bool isHidden = false;
};
// In the order of `Setting`.
inline constexpr ClaSetting kSettings[] = {{"AutoSave", "on"},
                                           {"Dbg", "off", true, true},
                                           {"Echo", "off"},
                                           {"IgnoreErrors", "on"},
                                           {"More", "on"},
                                           {"MoreExePath", "more", false},
                                           {"KOSAdmin", "off", true, true}};

inline constexpr char kUsage[] =
    "lfcla [-nologo] [-i <script file>] [-o <output file>] [-e <error file>] "
    "[ -d <configuration file> | -l | -r <host:port> ] [ -uid <user id> -pwd <password> ] "
    "[-m <message file>] [-h <help file>] [command]\n";

// "on" or "off" in any case.
std::optional<bool> parseSwitch(std::string_view word);
inline const char* onOrOff(bool on) { return on ? "on" : "off"; }

struct ClaContext {
  enum class InputMode { kInteractive = 1, kScript, kOneCommand };

  ~ClaContext();

  std::string text(Message message, std::initializer_list<std::string> inserts = {}) const;
  // It is also written to the client's log.
  Failure failure(Message message, std::initializer_list<std::string> inserts = {}) const;
  // Prints each record on the error stream, behind its number and the script's line.
  void report(const Failure& failure);
  // The same for what succeeded, and may surprise.
  void warn(const std::string& text);

  const std::string& valueOf(Setting setting) const { return settings[size_t(setting)]; }
  bool isOn(Setting setting) const { return valueOf(setting) == "on"; }
  void set(Setting setting, const std::string& value);

  bool isInteractive() const { return inputMode == InputMode::kInteractive; }
  // Give a line without its end, or nothing at the end of the input. An answer comes from standard
  // input, also while there is a script.
  std::optional<std::string> readLine(FILE* input);
  std::optional<std::string> ask(std::string_view prompt);

  Output output;
  Catalogue messages;
  MAM_Handle mam;
  std::array<std::string, std::size(kSettings)> settings;

  InputMode inputMode = InputMode::kInteractive;
  FILE* script = nullptr;
  std::string scriptName;
  int lineNumber = 0;
  std::optional<CommandLine> line;  // while one runs

  // Of the options; each answers one request.
  std::optional<std::string> userId, password;

  std::string helpFile;
  // Of the section [BREMDM] of the tool's settings.
  bool localInstall = false;
  std::string dataModelFile;
  std::string about;
  std::set<int> unavailableCommands;
};

}  // namespace admin
