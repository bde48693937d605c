// Log levels, and the commands that look into a running service. What the monitor doesn't have,
// since the profile leaves it out, is left out of the display.
#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "admin/management/attributes.h"
#include "admin/management/running_services.h"
#include "admin/management/services.h"
#include "platform/text.h"
#include "svclayer/events/event.h"

namespace admin {
namespace {

constexpr char kParameters[] = "Parameters", kDatabaseSession[] = "database session";

// ---- Log levels ----

struct ClaLevelKeyword {
  std::string_view name;
  std::string_view abbreviation;
  int32_t mask;
  std::optional<bool> state = {};  // without one, it is written as name=on or name=off
};
// They apply in this order, whatever the order in which they are typed.
constexpr ClaLevelKeyword kLevelKeywords[] = {
    {"disable", "dis", 0x7f, false}, {"enableall", "enall", 0x7f, true},
    {"enable", "en", 0x7, true},     {"fatalerror", "ferr", 0x1},
    {"errors", "err", 0x2},          {"warnings", "war", 0x4},
    {"informationals", "info", 0x8}, {"debugging", "debug", 0x10},
    {"cvppackets", "cvpp", 0x20},    {"cvprequests", "cvpr", 0x40}};

using LevelChanges = std::map<const ClaLevelKeyword*, bool>;

void readLevelChange(const ClaContext& context, const std::string& word, LevelChanges& changes) {
  for (const ClaLevelKeyword& keyword : kLevelKeywords) {
    if (!word.starts_with(keyword.name) && !word.starts_with(keyword.abbreviation)) continue;
    std::optional<bool> state = keyword.state;
    if (!state) {
      const size_t equals = word.find('=');
      if (equals != keyword.abbreviation.size() && equals != keyword.name.size()) break;
      state = parseSwitch(word.substr(equals + 1));
      if (!state) throw context.failure(Message::kNotOnOrOff, {word.substr(equals + 1)});
    }
    changes[&keyword] = *state;
    return;
  }
  throw context.failure(Message::kNotALevel, {word});
}

void printLevels(Output& output, const std::string& heading, int32_t mask) {
  ClaTable table{{"Level", "State"}, {{"-", "-"}}};
  for (const ClaLevelKeyword& keyword : kLevelKeywords)
    if (!keyword.state)
      table.rows.push_back({std::string(keyword.name), onOrOff(mask & keyword.mask)});
  printHeading(output, heading);
  printTable(output, table);
}

// Shows the mask, or with keywords on the line changes it.
Handler logLevels(ClaContext& context, std::string heading, std::function<int32_t()> get,
                  std::function<void(int32_t)> set) {
  constexpr size_t kLongestKeyword = 100;
  LevelChanges changes;
  for (const Word& word : readAllWords(context, kLongestKeyword))
    readLevelChange(context, platform::toLower(word.text), changes);
  return [=, &context] {
    int32_t mask = get();
    if (changes.empty()) return printLevels(context.output, heading, mask);
    for (const auto& [keyword, on] : changes)
      mask = on ? mask | keyword->mask : mask & ~keyword->mask;
    set(mask);
  };
}

// ---- The monitor ----

// The tree of one command.
struct Monitor {
  const TREE_Node* child(const TREE_Node& node, std::string_view name) const {
    return childOf(tree.get(), &node, name);
  }
  // Of the node's "Parameters"; null when there is none.
  const BREM_Attr* parameter(const TREE_Node& node, uint32_t id) const {
    const TREE_Node* parameters = child(node, kParameters);
    return parameters ? parameters->info.attributes.find(id) : nullptr;
  }

  const svclayer::TreePointer tree = svclayer::makeTree();
};

int32_t levelOf(const ClaContext& context, const Monitor& monitor, const TREE_Node& node) {
  const BREM_Attr* level = monitor.parameter(node, kBREM_ATTRIB_BREMSERVICE_LOGGING);
  if (!level) throw context.failure(Message::kInternal, {"the monitor has no log level"});
  return BREM_Attr_GetInteger(level);
}

std::string valueOf(const TREE_Node& node) { return renderValue(*node.info.attributes.begin()); }

void printValues(ClaContext& context, const std::string& subject, const TREE_Node& parent) {
  printHeading(context.output, context.text(Message::kActiveHeading, {subject}));
  for (const TREE_Node* node = parent.firstChild; node; node = node->nextSibling)
    if (node->info.name != kParameters && !node->info.attributes.empty())
      context.output.line(platform::escapeControls(node->info.name) + ": " + valueOf(*node), 1);
}

struct Column {
  const char* title;
  size_t width;
};

// One line for each child whose name is a number: that number, and the cells that `cellsOf` gives.
template <typename Cells>
void printNumbered(Output& output, const char* title, const TREE_Node& parent,
                   std::initializer_list<Column> columns, Cells cellsOf) {
  constexpr size_t kNumberWidth = 9, kGap = 2;
  const auto printRow = [&](const std::string& number, const ClaTable::Row& cells) {
    std::string line = leftAligned(number, kNumberWidth);
    for (size_t i = 0; i < cells.size(); ++i)
      line += leftAligned(cells[i],
                          std::max(columns.begin()[i].width, countCharacters(cells[i]) + kGap));
    output.line(line, 1);
  };
  output.line();
  printSubheading(output, title);
  ClaTable::Row titles;
  for (const Column& column : columns) titles.push_back(column.title);
  printRow("ID", titles);
  for (const TREE_Node* node = parent.firstChild; node; node = node->nextSibling)
    if (parseDigits(node->info.name)) printRow(node->info.name, cellsOf(*node));
}

}  // namespace

Handler serviceLogLevels(ClaContext& context) {
  const ServiceNames service = readService(context);
  return logLevels(
      context, context.text(Message::kServiceLevelsHeading, {service.name}),
      [=, &context] { return MAM_Service_GetLogLevel(context.mam, service); },
      [=, &context](int32_t mask) { MAM_Service_SetLogLevel(context.mam, service, mask); });
}

Handler activeServiceLogLevels(ClaContext& context) {
  const ServiceNames service = readService(context);
  const auto get = [=, &context] {
    const Monitor monitor;
    return levelOf(context, monitor,
                   MAM_ActiveService_GetInfo(context.mam, service, monitor.tree.get()));
  };
  return logLevels(
      context, context.text(Message::kActiveLevelsHeading, {service.name}), get,
      [=, &context](int32_t mask) { MAM_ActiveService_SetLogLevel(context.mam, service, mask); });
}

Handler sessionLogLevels(ClaContext& context) {
  const ServiceNames service = readService(context);
  const int32_t session = readSession(context);
  const auto get = [=, &context] {
    const Monitor monitor;
    return levelOf(context, monitor,
                   MAM_Session_GetInfo(context.mam, service, session, monitor.tree.get()));
  };
  return logLevels(context, context.text(Message::kSessionLevelsHeading, {std::to_string(session)}),
                   get, [=, &context](int32_t mask) {
                     MAM_Session_SetLogLevel(context.mam, service, session, mask);
                   });
}

Handler showActiveService(ClaContext& context) {
  return [&, service = readService(context)] {
    const Monitor monitor;
    const TREE_Node& node = MAM_ActiveService_GetInfo(context.mam, service, monitor.tree.get());
    printValues(context, service.name, node);
    const TREE_Node* sessions = BRADMCLT_Tree_FindSessions(monitor.tree.get(), service);
    if (!sessions) return;
    printNumbered(
        context.output, "Active Sessions", *sessions,
        {{"Connection type", 20}, {"Client info", 48}}, [&](const TREE_Node& session) {
          ClaTable::Row cells{monitor.child(session, kDatabaseSession) ? "Database"
                                                                       : "Administration"};
          if (const BREM_Attr* client = monitor.parameter(session, kBREM_EVATTRIB_CLIENTINFO))
            cells.push_back(renderValue(client));
          return cells;
        });
  };
}

Handler showSession(ClaContext& context) {
  const ServiceNames service = readService(context);
  return [=, &context, session = readSession(context)] {
    const Monitor monitor;
    const TREE_Node& node = MAM_Session_GetInfo(context.mam, service, session, monitor.tree.get());
    printValues(context, "session " + std::to_string(session), node);
    const TREE_Node* statements =
        BRADMCLT_Tree_FindStatements(monitor.tree.get(), service, session);
    if (!statements || !monitor.child(node, kDatabaseSession)) return;
    const auto cellsOf = [&](const TREE_Node& statement) {
      ClaTable::Row cells;
      for (const char* name : {"sql (last)", "affected rows (last)", "fetched rows (last)"}) {
        const TREE_Node* value = monitor.child(statement, name);
        if (!value) break;
        cells.push_back(valueOf(*value));
      }
      return cells;
    };
    printNumbered(context.output, "Active Statements", *statements,
                  {{"Last SQL String", 38}, {"Affected rows", 15}, {"Fetched rows", 15}}, cellsOf);
  };
}

Handler stopSession(ClaContext& context) {
  const ServiceNames service = readService(context);
  return [=, &context, session = readSession(context)] {
    MAM_Session_Stop(context.mam, service, session);
  };
}

Handler showMonitorTree(ClaContext& context) {
  return [&, service = readService(context)] {
    const Monitor monitor;
    MAM_Monitor_List(context.mam, service, monitor.tree.get());
    printTree(context, *BRADMCLT_Tree_GetRoot(monitor.tree.get()));
  };
}

}  // namespace admin
