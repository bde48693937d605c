// The commands that concern the tool itself. The help file has a section for each command, which
// begins with a line such as "[CLAHelp:ServiceList]".
#include <algorithm>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "platform/file.h"
#include "platform/text.h"

namespace admin {
namespace {

constexpr std::pair<CommandGroup, const char*> kGroupTitles[] = {
    {kConfigurationGroup, "Configuration"},
    {kServiceGroup, "Service configuration"},
    {kTemplateGroup, "Service template configuration"},
    {kDataSourceGroup, "Datasource configuration"},
    {kKosGlobalGroup, "KOS Global Configuration"},
    {kInterfaceGroup, "KOS RDX Interface configuration"},
    {kUserMapGroup, "KOS User ID Map configuration"},
    {kProfileGroup, "Profile configuration"},
    {kMonitoringGroup, "Service monitoring"},
    {kTracingGroup, "Service event tracing"},
    {kApplicationGroup, "Application"}};

void printCommands(ClaContext& context) {
  context.output.line(std::string("Usage: ") + kUsage);
  for (const auto& [group, title] : kGroupTitles) {
    if (!(group & allowedGroups(context))) continue;
    context.output.line(std::string(title) + ':');
    for (const ClaCommandEntry& command : mainCommands())
      if (command.group == group && isAvailable(context, command))
        context.output.line(std::string(command.name) + "  : " + command.abbreviation, 1);
    context.output.line();
  }
}

void printHelp(ClaContext& context, const std::string& word) {
  constexpr char kMarker[] = "[CLAHelp:";
  const ClaCommandEntry* command = findMainCommand(word);
  if (!command) throw context.failure(Message::kNoHelp, {word});
  std::optional<std::string> file = platform::tryReadFile(context.helpFile);
  if (!file) throw context.failure(Message::kCannotOpenFile, {context.helpFile});
  std::erase(*file, '\r');
  const std::string marker = std::string(kMarker) + command->name + "]\n";
  const size_t place = file->find(marker);
  if (place == file->npos) throw context.failure(Message::kNoHelp, {word});
  const std::string_view rest = std::string_view(*file).substr(place + marker.size());
  printWrapped(context.output, rest.substr(0, rest.find(kMarker)), context.output.width());
  context.output.line();
}

void printSettings(ClaContext& context) {
  ClaTable table{{"Name", "Type", "Value"}, {{"-", "-", "-"}}};
  for (size_t i = 0; const ClaSetting& setting : kSettings) {
    const std::string& value = context.settings[i++];
    if (!setting.isHidden || context.isOn(Setting::kDbg))
      table.rows.push_back({setting.name, setting.isSwitch ? "boolean" : "string", value});
  }
  std::ranges::sort(table.rows);
  printTable(context.output, table);
}

void changeSetting(ClaContext& context, const std::string& word) {
  const auto pair = splitAssignment(word);
  for (const ClaSetting& setting : kSettings)
    if (pair && platform::equalsIgnoreCase(pair->first, setting.name))
      return context.set(static_cast<Setting>(&setting - kSettings), pair->second);
  throw context.failure(Message::kNotASetting, {platform::toLower(pair ? pair->first : word)});
}

}  // namespace

Handler doNothing(ClaContext&) {
  return [] {};
}

Handler echo(ClaContext& context) {
  return [&, word = readWord(context, kLongestName)] { context.output.line(word); };
}

Handler changeSettings(ClaContext& context) {
  return [&, words = readAllWords(context, kLongestPath)] {
    if (words.empty()) printSettings(context);
    for (const Word& word : words) changeSetting(context, word.text);
  };
}

Handler help(ClaContext& context) {
  constexpr size_t kLongestTopic = 100;
  return [&, word = platform::toLower(readWord(context, kLongestTopic))] {
    word.empty() ? printCommands(context) : printHelp(context, word);
  };
}

Handler about(ClaContext& context) {
  return [&] { printBanner(context); };
}

}  // namespace admin
