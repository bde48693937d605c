// The commands for profiles, and the administrator's words for what is in them: three kinds of
// object, each with its items, and seven categories of events. An edit names everything, one kind
// or category, or one item or event:
//
//   pme Local enable      pme Local session disable      pme Local stmt "fetched rows" on
#include <algorithm>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "admin/management/attributes.h"
#include "admin/management/profiles.h"
#include "platform/text.h"

namespace admin {
namespace {

using enum ProfileClass;

// ---- The words of an edit ----

struct ProfileEdit {
  ServiceNames service;
  std::string group = {};   // a kind or category, or empty for all
  std::string member = {};  // an item or event, or empty for all of the group
  bool on = false;
};

ProfileEdit readProfileEdit(ClaContext& context, Message group, Message member, Message state) {
  ProfileEdit edit{readService(context)};
  for (const auto& [name, place] : {std::pair(group, &edit.group), {member, &edit.member}}) {
    const std::string word = readArgument(context, {name});
    edit.on = platform::equalsIgnoreCase(word, "enable");
    if (edit.on || platform::equalsIgnoreCase(word, "disable")) return edit;
    *place = word;
  }
  const std::string word = readArgument(context, {state});
  if (!parseSwitch(word)) throw context.failure(Message::kNotOnOrOff, {word});
  edit.on = *parseSwitch(word);
  return edit;
}

template <typename Group, size_t kCount>
const Group& groupOf(const ClaContext& context, const Group (&groups)[kCount],
                     const ProfileEdit& edit) {
  if (const Group* group = findByName(groups, edit.group)) return *group;
  throw context.failure(Message::kNoSuchKind, {edit.group});
}

// Those that the edit means: all, or the one that it names or gives the number of.
template <typename Member, typename Name>
std::span<const Member> chosen(const ClaContext& context, const std::vector<Member>& members,
                               const ProfileEdit& edit, Name nameOf) {
  if (edit.member.empty()) return members;
  for (size_t i = 0; i < members.size(); ++i)
    if (parseDigits(edit.member) == int32_t(i) ||
        platform::equalsIgnoreCase(edit.member, nameOf(members[i])))
      return {&members[i], 1};
  throw context.failure(Message::kNoSuchItem, {edit.member});
}

// ---- Showing ----

void printProfileHeadings(ClaContext& context, const ServiceNames& service,
                          const MAM_Profile& profile) {
  printHeading(context.output, context.text(Message::kProfileHeading, {service.name}));
  context.output.line();
  printSubheading(context.output, profile.set.name);
}

template <typename Group>
std::string titleOf(const Group& group) {
  return std::string(group.name) + " (" + group.abbreviation + ')';
}

std::string numbered(size_t number, const std::string& name, size_t width) {
  return rightAligned(std::to_string(number), 4) + ". " + leftAligned(name, width);
}

// ---- Monitoring ----

// A run of entries of the monitoring sets. One that is a single entry has that entry's name.
struct MonitorItem {
  size_t first;
  size_t count = 1;
  const char* name = nullptr;
};

// Each kind lies inside the one before it.
struct MonitorKind {
  const char* name;
  const char* abbreviation;
  std::vector<MonitorItem> path;  // what makes the objects of the kind exist
  std::vector<MonitorItem> items;
};
const MonitorKind kMonitorKinds[] = {
    {"service", "srvc", {{0, 2}, {3}}, {{4}, {5}, {6}, {7}, {8}, {9}, {10}, {11}, {12}}},
    {"session",
     "sess",
     {{2}, {13}, {15}},
     {{16}, {17}, {18}, {19}, {20}, {21}, {22}, {23, 9, "Info"}}},
    {"statement", "stmt", {{14}, {32}}, {{33}, {34}, {35}, {36}, {37}}}};
// Behind the entries of the kinds, the agent's set has the one that sends it the service's events.
constexpr size_t kForwardingEntry = 38;

MAM_Profile monitorProfileOf(ClaContext& context, const ServiceNames& service) {
  MAM_Profile profile = MAM_Profile_Get(context.mam, service, kMonitoring);
  if (profile.set.entries.size() < kForwardingEntry)
    throw context.failure(Message::kInternal,
                          {context.text(Message::kEmptyProfile, {profile.set.name})});
  return profile;
}

std::string nameOf(const PROFGEN_CounterSet& set, const MonitorItem& item) {
  return item.name ? item.name : set.entries[item.first].name;
}

void setItems(PROFGEN_CounterSet& set, std::span<const MonitorItem> items, bool on) {
  for (const MonitorItem& item : items)
    for (size_t i = 0; i < item.count; ++i) PROFGEN_CounterSet_SetEnabled(set, item.first + i, on);
}

bool areOn(const PROFGEN_CounterSet& set, std::span<const MonitorItem> items) {
  return std::ranges::all_of(items, [&](const MonitorItem& item) {
    return std::ranges::all_of(std::span(set.entries).subspan(item.first, item.count),
                               &PROFGEN_Entry::enabled);
  });
}

void applyToMonitoring(const ClaContext& context, const ProfileEdit& edit,
                       PROFGEN_CounterSet& set) {
  if (edit.group.empty()) return setItems(set, {{{0, set.entries.size()}}}, edit.on);
  const MonitorKind& kind = groupOf(context, kMonitorKinds, edit);
  setItems(set, chosen(context, kind.items, edit, [&](auto& item) { return nameOf(set, item); }),
           edit.on);
  for (const MonitorKind& other : kMonitorKinds) {
    if (edit.on && &other <= &kind) setItems(set, other.path, true);
    if (edit.on || !edit.member.empty() || &other < &kind) continue;
    setItems(set, other.path, false);
    setItems(set, other.items, false);
  }
  if (edit.on) PROFGEN_CounterSet_SetEnabled(set, kForwardingEntry, true);
}

// ---- Event tracing ----

PROFGEN_Entry& entryOf(MAM_Profile& profile, int32_t event) {
  return profile.set.entries.at(event - 1);
}

std::vector<int32_t> eventsOf(const ClaContext& context, const ProfileEdit& edit,
                              const PROFGEN_CounterSet& set) {
  std::vector<int32_t> events;
  if (edit.group.empty()) {
    for (const PROFGEN_Entry& entry : set.entries) events.push_back(entry.kindOrEvent);
    return events;
  }
  const auto named =
      chosen(context, groupOf(context, kEventCategories, edit).events, edit,
             [&](int32_t event) { return MAM_Event_GetName(context.mam.messages, event); });
  return {named.begin(), named.end()};
}

Handler deletion(ClaContext& context, ProfileClass kind) {
  return
      [&, kind, service = readService(context)] { MAM_Profile_Delete(context.mam, service, kind); };
}

}  // namespace

// The shared monitor is read on the service's own machine, so only there must the question be
// answered.
Handler createMonitorProfile(ClaContext& context) {
  const ServiceNames service = readService(context);
  const MAM_Mode mode = MAM_GetMode(context.mam);
  const bool isHere = mode == MAM_Mode::kOffline || mode == MAM_Mode::kLocal;
  const auto need = isHere ? Argument::kRequired : Argument::kUnprompted;
  std::string answer =
      platform::toLower(readArgument(context, {Message::kPerformance, kLongestName, need}));
  if (answer.empty() && !isHere) answer = "no";
  if (answer != "yes" && answer != "no")
    throw context.failure(Message::kBadValue,
                          {platform::toLower(context.text(Message::kPerformance))});
  return [=, &context] { MAM_MonitorProfile_Create(context.mam, service, answer == "yes"); };
}

Handler deleteMonitorProfile(ClaContext& context) { return deletion(context, kMonitoring); }

Handler deleteTraceProfile(ClaContext& context) { return deletion(context, kEventTracing); }

Handler editMonitorProfile(ClaContext& context) {
  const ProfileEdit edit = readProfileEdit(context, Message::kMonitorKind, Message::kMonitorItem,
                                           Message::kMonitorState);
  return [=, &context] {
    MAM_Profile profile = monitorProfileOf(context, edit.service);
    applyToMonitoring(context, edit, profile.set);
    MAM_Profile_Edit(context.mam, edit.service, kMonitoring, profile);
  };
}

Handler editTraceProfile(ClaContext& context) {
  const ProfileEdit edit =
      readProfileEdit(context, Message::kTraceCategory, Message::kTraceEvent, Message::kTraceState);
  const std::string filter =
      edit.on ? readArgument(context, {Message::kFilter, kLongestPath, Argument::kOptional}) : "";
  return [=, &context] {
    MAM_Profile profile = MAM_Profile_Get(context.mam, edit.service, kEventTracing);
    const std::vector<int32_t> events = eventsOf(context, edit, profile.set);
    for (const int32_t event : events) entryOf(profile, event).enabled = edit.on;
    if (!filter.empty()) {
      requireValidFilter(filter);
      // An event that was off has no stored action yet that could carry its filter.
      PROFGEN_CounterSet_Apply(profile.stored, profile.set);
      for (const int32_t event : events)
        PROFGEN_SetActionParam(profile.stored, event, kServiceLevel, filter);
    }
    MAM_Profile_Edit(context.mam, edit.service, kEventTracing, profile);
  };
}

Handler showMonitorProfile(ClaContext& context) {
  return [&, service = readService(context)] {
    const MAM_Profile profile = monitorProfileOf(context, service);
    const PROFGEN_CounterSet& set = profile.set;
    size_t width = 0;
    for (const PROFGEN_Entry& entry : set.entries) width = std::max(width, entry.name.size());
    ClaTable table;
    for (const MonitorKind& kind : kMonitorKinds) {
      table.rows.push_back({titleOf(kind), onOrOff(areOn(set, kind.path))});
      for (size_t number = 0; const MonitorItem& item : kind.items)
        table.rows.push_back(
            {numbered(number++, nameOf(set, item), width), onOrOff(areOn(set, {&item, 1}))});
    }
    printProfileHeadings(context, service, profile);
    printTable(context.output, table, 2);
  };
}

Handler showTraceProfile(ClaContext& context) {
  return [&, service = readService(context)] {
    MAM_Profile profile = MAM_Profile_Get(context.mam, service, kEventTracing);
    const auto nameOf = [&](int32_t event) {
      return MAM_Event_GetName(context.mam.messages, event);
    };
    size_t width = 0;
    for (const PROFGEN_Entry& entry : profile.set.entries)
      width = std::max(width, countCharacters(nameOf(entry.kindOrEvent)));
    ClaTable table;
    for (const EventCategory& category : kEventCategories) {
      table.rows.push_back({titleOf(category), "", ""});
      for (size_t number = 0; const int32_t event : category.events) {
        const bool on = entryOf(profile, event).enabled;
        std::string filter;
        PROFGEN_GetActionParam(profile.stored, event, kServiceLevel, filter);
        if (filter.empty()) filter = "<No custom event filter>";
        table.rows.push_back(
            {numbered(number++, nameOf(event), width), onOrOff(on), on ? filter : ""});
      }
      table.rows.push_back({"", "", ""});
    }
    printProfileHeadings(context, service, profile);
    printTable(context.output, table, 2);
  };
}

}  // namespace admin
