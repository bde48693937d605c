// The two tables of commands, and the way of a line through them.
#include <sys/wait.h>

#include <algorithm>

#include "admin/cli/commands.h"
#include "admin/management/mainframe.h"
#include "admin/management/profiles.h"
#include "admin/management/running_services.h"
#include "admin/management/services.h"
#include "platform/text.h"

namespace admin {
namespace {

using enum ValueEdit::Kind;

// The readers of commands that are one operation on one name.
template <auto operation>
Handler onService(ClaContext& context) {
  return [&, service = readService(context)] { operation(context.mam, service); };
}
template <Message argument, auto operation>
Handler onName(ClaContext& context) {
  return [&, name = readArgument(context, {argument})] { operation(context.mam, name); };
}
template <TargetReader readTarget>
Handler show(ClaContext& context) {
  return showEntity(context, readTarget(context));
}
template <TargetReader readTarget, ValueEdit::Kind kind>
Handler edit(ClaContext& context) {
  return editEntity(context, readTarget(context), kind);
}

constexpr bool kNeedsManager = true;

// In the order in which "Help" lists them. lfcla.inh has a section for each.
constexpr ClaCommandEntry kCommands[] = {
    {1, "ActivateOfflineConfig", "aoc", kConfigurationGroup, activateOffline},
    {2, "ActivateLocalConfig", "alc", kConfigurationGroup, activateLocal, kNeedsManager},
    {3, "ActivateRemoteConfig", "arc", kConfigurationGroup, activateRemote, kNeedsManager},
    {4, "ActivateSecureRemoteConfig", "asrc", kConfigurationGroup, activateSecure, kNeedsManager},
    {5, "CloseConfig", "cc", kConfigurationGroup, closeConfiguration},
    {6, "SaveConfig", "save", kConfigurationGroup, saveConfiguration},
    {7, "ServiceList", "sl", kServiceGroup, listServices},
    {8, "ServiceInfo", "si", kServiceGroup, show<ofService>},
    {9, "ServiceCreate", "sc", kServiceGroup, createService},
    {10, "ServiceDelete", "sd", kServiceGroup, onService<MAM_Service_Delete>},
    {11, "ServiceStart", "ss", kServiceGroup, onService<MAM_Service_Start>, kNeedsManager},
    {12, "ServiceStop", "sst", kServiceGroup, stopService, kNeedsManager},
    {13, "ServiceRegister", "sr", kServiceGroup, onService<MAM_Service_Register>, kNeedsManager},
    {14, "ServiceUnregister", "su", kServiceGroup, unregisterService, kNeedsManager},
    {15, "ServiceDebugLogLevel", "sdll", kServiceGroup, serviceLogLevels},
    {16, "ServiceAttributeAdd", "saa", kServiceGroup, edit<ofService, kAdd>},
    {17, "ServiceAttributeDelete", "sad", kServiceGroup, edit<ofService, kDelete>},
    {18, "ServiceAttributeReplace", "sar", kServiceGroup, edit<ofService, kReplace>},
    {20, "ServiceTemplateList", "stl", kTemplateGroup, listTemplates},
    {19, "ServiceTemplateInfo", "sti", kTemplateGroup, show<ofTemplate>},
    {23, "DataSourceCreate", "dsc", kDataSourceGroup, createDataSource},
    {24, "DataSourceDelete", "dsd", kDataSourceGroup, deleteDataSource},
    {22, "DataSourceInfo", "dsi", kDataSourceGroup, show<ofDataSource>},
    {21, "DataSourceList", "dsl", kDataSourceGroup, listDataSources},
    {25, "DataSourceAttributeAdd", "dsaa", kDataSourceGroup, edit<ofDataSource, kAdd>},
    {26, "DataSourceAttributeDelete", "dsad", kDataSourceGroup, edit<ofDataSource, kDelete>},
    {27, "DataSourceAttributeReplace", "dsar", kDataSourceGroup, edit<ofDataSource, kReplace>},
    {28, "KOSGlobalInfo", "kgi", kKosGlobalGroup, show<ofKosGlobal>},
    {29, "KOSGlobalAttributeAdd", "kgaa", kKosGlobalGroup, edit<ofKosGlobal, kAdd>},
    {30, "KOSGlobalAttributeDelete", "kgad", kKosGlobalGroup, edit<ofKosGlobal, kDelete>},
    {31, "KOSGlobalAttributeReplace", "kgar", kKosGlobalGroup, edit<ofKosGlobal, kReplace>},
    {32, "KOSRDXInterfaceCreate", "kric", kInterfaceGroup,
     onName<Message::kInterface, MAM_RdxInterface_Create>},
    {33, "KOSRDXInterfaceDelete", "krid", kInterfaceGroup,
     onName<Message::kInterface, MAM_RdxInterface_Delete>},
    {34, "KOSRDXInterfaceList", "kril", kInterfaceGroup, listInterfaces},
    {35, "KOSRDXInterfaceInfo", "krii", kInterfaceGroup, show<ofInterface>},
    {36, "KOSRDXInterfaceAttributeAdd", "kriaa", kInterfaceGroup, edit<ofInterface, kAdd>},
    {37, "KOSRDXInterfaceAttributeDelete", "kriad", kInterfaceGroup, edit<ofInterface, kDelete>},
    {38, "KOSRDXInterfaceAttributeReplace", "kriar", kInterfaceGroup, edit<ofInterface, kReplace>},
    {53, "KOSUserIDMapCreate", "kuimc", kUserMapGroup,
     onName<Message::kUserMap, MAM_UserIdMap_Create>},
    {54, "KOSUserIDMapDelete", "kuimd", kUserMapGroup,
     onName<Message::kUserMap, MAM_UserIdMap_Delete>},
    {55, "KOSUserIDMapInfo", "kuimi", kUserMapGroup, show<ofUserMap>},
    {56, "KOSUserIDMapList", "kuiml", kUserMapGroup, listUserMaps},
    {57, "KOSUserIDMapAttributeAdd", "kuimaa", kUserMapGroup, edit<ofUserMap, kAdd>},
    {58, "KOSUserIDMapAttributeDelete", "kuimad", kUserMapGroup, edit<ofUserMap, kDelete>},
    {59, "KOSUserIDMapAttributeReplace", "kuimar", kUserMapGroup, edit<ofUserMap, kReplace>},
    {60, "ProfileMonitorCreate", "pmc", kProfileGroup, createMonitorProfile, kNeedsManager},
    {61, "ProfileMonitorDelete", "pmd", kProfileGroup, deleteMonitorProfile, kNeedsManager},
    {62, "ProfileMonitorEdit", "pme", kProfileGroup, editMonitorProfile, kNeedsManager},
    {63, "ProfileMonitorInfo", "pmi", kProfileGroup, showMonitorProfile, kNeedsManager},
    {64, "ProfileEventTraceCreate", "petc", kProfileGroup, onService<MAM_EventTraceProfile_Create>,
     kNeedsManager},
    {65, "ProfileEventTraceDelete", "petd", kProfileGroup, deleteTraceProfile, kNeedsManager},
    {66, "ProfileEventTraceEdit", "pete", kProfileGroup, editTraceProfile, kNeedsManager},
    {67, "ProfileEventTraceInfo", "peti", kProfileGroup, showTraceProfile, kNeedsManager},
    {68, "ServiceActiveInfo", "sai", kMonitoringGroup, showActiveService},
    {69, "ServiceActiveDebugLogLevel", "sadll", kMonitoringGroup, activeServiceLogLevels},
    {70, "SessionInfo", "sesi", kMonitoringGroup, showSession, kNeedsManager},
    {71, "SessionStop", "sess", kMonitoringGroup, stopSession, kNeedsManager},
    {72, "SessionDebugLogLevel", "sesdll", kMonitoringGroup, sessionLogLevels, kNeedsManager},
    {73, "EventList", "el", kTracingGroup, listEvents, kNeedsManager},
    {74, "EventExport", "ee", kTracingGroup, exportEvents, kNeedsManager},
    {0, "NoOperation", "noop", kApplicationGroup, doNothing},
    {75, "Echo", "e", kApplicationGroup, echo},
    {76, "Set", "s", kApplicationGroup, changeSettings},
    {78, "Quit", "q", kApplicationGroup, doNothing},
    {78, "Exit", "ex", kApplicationGroup, doNothing},
    {77, "Help", "?", kApplicationGroup, help},
    {79, "About", "a", kApplicationGroup, about},
};

// These exist only while the setting "Dbg" is on.
constexpr ClaCommandEntry kDebugCommands[] = {
    {80, "AttributeList", "al", kServiceGroup, listAttributes},
    {81, "AttributeInfo", "ai", kServiceGroup, showAttribute},
    {83, "DataModelInit", "dmi", kServiceGroup, initialiseDataModel},
    {84, "DataModelVerify", "dmv", kServiceGroup, verifyDataModel},
    {85, "ServerDelete", "srvd", kServiceGroup, deleteServers},
    {86, "ServiceTemplateDelete", "std", kTemplateGroup, deleteTemplate},
    {87, "ServiceTemplateAttributeAdd", "staa", kTemplateGroup, edit<ofTemplate, kAdd>},
    {88, "ServiceTemplateAttributeDelete", "stad", kTemplateGroup, edit<ofTemplate, kDelete>},
    {89, "ServiceTemplateAttributeReplace", "star", kTemplateGroup, edit<ofTemplate, kReplace>},
    {90, "ServiceTemplateCopy", "stcp", kConfigurationGroup, copyTemplate},
    {91, "MonitorList", "ml", kMonitoringGroup, showMonitorTree},
};

// The commands that the loop treats in a way of their own.
enum CommandId { kOffline = 1, kLocal, kRemote, kSecureRemote, kClose, kStart = 11, kQuit = 78 };

constexpr size_t kLongestCommand = 99;

// The credentials behind an activation are read only if the manager asks for them.
bool isActivation(const ClaCommandEntry& command) {
  return command.id >= kOffline && command.id <= kSecureRemote;
}

void runInShell(ClaContext& context, const std::string& command) {
  constexpr int kFirstSignalStatus = 128, kCannotRun = 127;
  if (command.find('\0') != command.npos) throw context.failure(Message::kZeroByte);
  context.output.flush();
  const int ended = std::system(command.c_str());
  const int status = ended < 0            ? kCannotRun
                     : WIFSIGNALED(ended) ? kFirstSignalStatus + WTERMSIG(ended)
                                          : WEXITSTATUS(ended);
  if (status != 0) throw context.failure(Message::kShellFailed, {std::to_string(status)});
}

// The line, whose command word has been taken, with all from the place of a password on hidden.
std::string withoutPassword(const ClaContext& context, const ClaCommandEntry* command) {
  CommandLine line = *context.line;
  if (!command || !isActivation(*command) || command->id == kOffline) return line.text();
  if (command->id != kLocal) line.takeWord();
  if (!context.userId) line.takeWord();
  return line.rest().empty() ? line.text() : std::string(line.taken()) + ' ' + kHiddenSecret;
}

const ClaCommandEntry& readCommand(ClaContext& context) {
  const std::string word = platform::toLower(readWord(context, kLongestCommand));
  const ClaCommandEntry* command = findMainCommand(word);
  if (context.isOn(Setting::kEcho)) context.output.line(withoutPassword(context, command));
  odbc::middleware::CQLogMessage("CCLA: CMD", word);
  if (!command && context.isOn(Setting::kDbg)) command = findByName(kDebugCommands, word);
  if (!command) throw context.failure(Message::kNotACommand, {word});
  if (!isAvailable(context, *command)) throw context.failure(Message::kNotAvailable, {word});
  return *command;
}

Outcome parseAndExecute(ClaContext& context) {
  const std::string_view line = context.line->rest();
  if (line.starts_with('!')) runInShell(context, std::string(line.substr(1)));
  if (line.empty() || line.starts_with('!')) return Outcome::kDone;

  const ClaCommandEntry& command = readCommand(context);
  const Handler handler = command.read(context);
  if (!isActivation(command)) requireEndOfLine(context);
  context.output.flush();
  if (context.isOn(Setting::kMore) && context.isInteractive() && context.output.isTerminal() &&
      !isActivation(command) && command.id != kStart)
    context.output.beginPaging(context.valueOf(Setting::kMoreExePath));
  handler();
  context.output.flush();
  return command.id == kQuit ? Outcome::kQuit : Outcome::kDone;
}

}  // namespace

std::span<const ClaCommandEntry> mainCommands() { return kCommands; }

const ClaCommandEntry* findMainCommand(std::string_view word) {
  return findByName(kCommands, word);
}

uint32_t allowedGroups(const ClaContext& context) {
  const MAM_Mode mode = MAM_GetMode(context.mam);
  uint32_t groups = kApplicationGroup | kConfigurationGroup;
  if (mode == MAM_Mode::kNone) return groups;
  groups |= kServiceGroup | kTemplateGroup | kDataSourceGroup | kProfileGroup | kTracingGroup;
  if (mode != MAM_Mode::kOffline) groups |= kMonitoringGroup;
  if (context.isOn(Setting::kKosAdmin)) groups |= kKosGlobalGroup | kInterfaceGroup | kUserMapGroup;
  return groups;
}

bool isAvailable(const ClaContext& context, const ClaCommandEntry& command) {
  return (command.group & allowedGroups(context)) &&
         !context.unavailableCommands.contains(command.id);
}

Outcome runLine(ClaContext& context, std::string text) {
  context.line.emplace(std::move(text));
  Outcome outcome = Outcome::kFailed;
  Failure failure({});
  try {
    outcome = parseAndExecute(context);
  } catch (const Failure& thrown) {
    failure = thrown;
  } catch (const PagerFailure& pager) {
    failure = context.failure(Message::kNoPager, {pager.program});
  } catch (const std::bad_alloc&) {
    failure = context.failure(Message::kNoMemory);
  }
  context.line.reset();
  context.output.endPaging();
  context.report(failure);
  return outcome;
}

Outcome beginLocalInstallation(ClaContext& context) {
  for (const ClaCommandEntry& command : kCommands)
    if (command.needsManager) context.unavailableCommands.insert(command.id);
  const Outcome outcome = runLine(context, "aoc");
  if (outcome == Outcome::kDone) context.unavailableCommands.insert({kOffline, kClose});
  return outcome;
}

}  // namespace admin
