// The commands. Each is a row of a table (command_table.cpp) and a reader, which takes the
// command's arguments from the line and gives back the handler that does the work. So a line is
// checked to its end before anything happens. Readers and handlers throw Failure.
#pragma once

#include <span>

#include "admin/cli/arguments.h"

namespace admin {

using Handler = std::function<void()>;
using Reader = Handler(ClaContext& context);

// ---- The table ----

enum CommandGroup : uint32_t {
  kApplicationGroup = 0x1,
  kConfigurationGroup = 0x2,
  kServiceGroup = 0x8,
  kTemplateGroup = 0x10,
  kDataSourceGroup = 0x20,
  kKosGlobalGroup = 0x40,
  kInterfaceGroup = 0x80,
  kUserMapGroup = 0x400,
  kProfileGroup = 0x800,
  kMonitoringGroup = 0x1000,
  kTracingGroup = 0x2000,
};

struct ClaCommandEntry {
  int id;  // its own, in both tables; only Quit and Exit share one
  const char* name;
  const char* abbreviation;
  CommandGroup group;
  Reader* read;
  // Whether it says nothing to a tool that was installed without one.
  bool needsManager = false;
};

// Without the debug commands.
std::span<const ClaCommandEntry> mainCommands();
// By name or abbreviation, in any case; null when there is none.
const ClaCommandEntry* findMainCommand(std::string_view word);
// The groups whose commands may run now.
uint32_t allowedGroups(const ClaContext& context);
bool isAvailable(const ClaContext& context, const ClaCommandEntry& command);

enum class Outcome { kDone, kFailed, kQuit };
// Runs one line, and reports its failure.
Outcome runLine(ClaContext& context, std::string text);

// Takes away what makes no sense without a manager, and activates the one configuration for good.
Outcome beginLocalInstallation(ClaContext& context);

// ---- configuration_commands.cpp ----

// Also for the options.
void activate(ClaContext& context, MAM_Mode mode, const std::string& address);
Reader activateOffline, activateLocal, activateRemote, activateSecure, closeConfiguration,
    saveConfiguration;
Reader listServices, createService, stopService, unregisterService;
Reader listTemplates, deleteTemplate, copyTemplate;
Reader listDataSources, createDataSource, deleteDataSource;
Reader listInterfaces, listUserMaps;

// The entity that a command names, whatever its kind.
struct Target {
  std::string title;
  std::function<AttributeList()> attributes;
  std::function<void(const ValueEdit&)> edit;
};
using TargetReader = Target(ClaContext& context);
TargetReader ofService, ofTemplate, ofDataSource, ofKosGlobal, ofInterface, ofUserMap;
Handler showEntity(ClaContext& context, Target target);
Handler editEntity(ClaContext& context, Target target, ValueEdit::Kind kind);

// ---- profile_commands.cpp ----

Reader createMonitorProfile, deleteMonitorProfile, editMonitorProfile, showMonitorProfile;
Reader deleteTraceProfile, editTraceProfile, showTraceProfile;

// ---- monitoring_commands.cpp ----

Reader serviceLogLevels, activeServiceLogLevels, sessionLogLevels;
Reader showActiveService, showSession, stopSession, showMonitorTree;

// ---- event_commands.cpp ----

struct EventCategory {
  const char* name;
  const char* abbreviation;
  std::vector<int32_t> events;
};
extern const EventCategory kEventCategories[7];
void requireValidFilter(const std::string& filter);
Reader listEvents, exportEvents;

// ---- tool_commands.cpp ----

Reader doNothing, echo, changeSettings, help, about;

// ---- debug_commands.cpp ----

Reader listAttributes, showAttribute, initialiseDataModel, verifyDataModel, deleteServers;

}  // namespace admin
