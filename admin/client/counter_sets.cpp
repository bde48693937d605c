// One table has the objects of the monitor; the other five sets are made from it or by a rule.
#include "admin/client/counter_sets.h"

#include <algorithm>
#include <array>

#include "svclayer/events/event.h"

namespace admin {
namespace {

using enum ActionKind;

PROFGEN_CounterSet monitoring() {
  const std::string kRoot = "root", kServices = kRoot + ".Services",
                    kService = kServices + ".${ServiceName}", kSessions = kService + ".Sessions",
                    kSession = kSessions + ".${SessionId}", kStatements = kSession + ".Statements",
                    kStatement = kStatements + ".${StatementId}";
  const auto object = [](const std::string& parent, const char* name,
                         std::vector<PROFGEN_Row> rows) {
    return PROFGEN_Entry{parent, name, static_cast<int32_t>(rows[0].kind), std::move(rows)};
  };
  return {"Monitoring",
          {
#include "admin/client/monitoring_entries.inc"
          }};
}

// The service's own objects also go into the shared monitor, each into its slot.
PROFGEN_CounterSet performanceMonitoring() {
  constexpr std::pair<size_t, int> kSlotsOfEntries[] = {{1, 1}, {4, 4},  {5, 3},  {7, 1},
                                                        {9, 2}, {10, 5}, {11, 7}, {12, 6}};
  constexpr std::pair<ActionKind, ActionKind> kSharedKinds[] = {
      {CreateObject, CreateShObject},
      {DestroyObject, DestroyShObject},
      {CreateStatistic, CreateShStatistic},
      {Statistic, ShStatistic},
      {CreateCounter, CreateShCounter},
      {IncreaseCounter, IncreaseShCounter},
      {DecreaseCounter, DecreaseShCounter},
      {CreateMinMaxCounter, CreateShMinMaxCounter},
      {IncreaseMinMaxCounter, IncreaseShMinMaxCounter},
      {DecreaseMinMaxCounter, DecreaseShMinMaxCounter}};
  PROFGEN_CounterSet set{"Performance Monitoring", monitoring().entries};
  for (const auto& [index, slot] : kSlotsOfEntries) {
    PROFGEN_Entry& entry = set.entries[index];
    for (PROFGEN_Row& row : entry.rows)
      for (const auto& [plain, shared] : kSharedKinds)
        if (row.kind == plain) row.kind = shared;
    entry.rows[0].parameter = '"' + std::to_string(slot) + '"';
    entry.kindOrEvent = static_cast<int32_t>(entry.rows[0].kind);
  }
  return set;
}

// The service only forwards its events, and the agent, whose own start came long before, keeps
// "Services" from the start of the service to its end.
PROFGEN_CounterSet agentMonitoring() {
  PROFGEN_CounterSet set{"Monitoring (Agent)", monitoring().entries};
  for (PROFGEN_Entry& entry : set.entries)
    for (PROFGEN_Row& row : entry.rows) row.level = kAgentLevel;
  set.entries[0].rows[0].event = kBREV_SERVICE_STARTED;
  set.entries[0].rows[1].event = kBREV_SERVICE_STOPPING;
  PROFGEN_Entry forwarding{"", "", static_cast<int32_t>(SendToAgent), {}};
  for (int32_t event = kBREV_CURSOR_CLOSED; event <= kBREV_SESSION_AUTHENTICATED; ++event)
    forwarding.rows.push_back({event, SendToAgent});
  set.entries.push_back(std::move(forwarding));
  return set;
}

PROFGEN_CounterSet eventTracing(const char* name, int32_t level) {
  constexpr int32_t kOffAtFirst[] = {kBREV_PROCESSING_STARTING, kBREV_PROCESSING_STOPPING,
                                     kBREV_PACKET_READ, kBREV_PACKET_WRITTEN};
  PROFGEN_CounterSet set{name, {}};
  for (int32_t event = 1; event <= kBREV_SESSION_IDENTIFICATION; ++event) {
    PROFGEN_Entry entry{"", "", event, {}, std::ranges::count(kOffAtFirst, event) == 0};
    if (level == kAgentLevel) entry.rows.push_back({event, SendToAgent});
    entry.rows.push_back({event, CorvantisLog, "", level});
    if (event == kBREV_SERVICE_STARTED || event == kBREV_SERVICE_STOPPING)
      entry.rows.push_back({event, SystemLog, "", level});
    set.entries.push_back(std::move(entry));
  }
  return set;
}

}  // namespace

std::span<const PROFGEN_CounterSet> PROFGEN_MonitoringDescriptors() {
  static const std::array sets{monitoring(), performanceMonitoring(), agentMonitoring(),
                               PROFGEN_CounterSet{"Performance Monitoring (Agent)", {}}};
  return sets;
}

std::span<const PROFGEN_CounterSet> PROFGEN_EventTraceDescriptors() {
  static const std::array sets{eventTracing("Event Tracing", kServiceLevel),
                               eventTracing("Event Tracing (Agent)", kAgentLevel)};
  return sets;
}

const PROFGEN_CounterSet* findCounterSet(std::span<const PROFGEN_CounterSet> sets,
                                         std::string_view name) {
  const auto found = std::ranges::find(sets, name, &PROFGEN_CounterSet::name);
  return found == sets.end() ? nullptr : &*found;
}

bool isWatchedByAgent(const svclayer::AttributeList& service) {
  return service.text(kBREM_ATTRIB_BREMSERVICE_CONNECTIONMODEL) ==
         std::string_view("Process/Connection");
}

const PROFGEN_CounterSet& CNTRPACK_GetMonitorTemplate(const svclayer::AttributeList& service,
                                                      bool performance) {
  return PROFGEN_MonitoringDescriptors()[2 * isWatchedByAgent(service) + performance];
}

const PROFGEN_CounterSet& CNTRPACK_GetEventTraceTemplate(const svclayer::AttributeList& service) {
  return PROFGEN_EventTraceDescriptors()[isWatchedByAgent(service)];
}

void PROFGEN_CounterSet_SetEnabled(PROFGEN_CounterSet& set, size_t index, bool enabled) {
  if (index < set.entries.size()) set.entries[index].enabled = enabled;
}

}  // namespace admin
