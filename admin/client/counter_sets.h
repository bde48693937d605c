// What a profile can hold. Administrators don't write actions: they choose entries of a counter
// set, and each entry brings the actions that keep one object of the monitor or trace one event. A
// profile stores the name of its set, so the six names below are part of the stored data.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "svclayer/config/attribute_list.h"
#include "svclayer/events/action.h"

namespace admin {

// Where an action runs: in the service that raises the event, or in the agent that it is sent to.
inline constexpr int32_t kServiceLevel = 1, kAgentLevel = 2;

struct PROFGEN_Row {
  int32_t event;
  ActionKind kind;
  std::string parameter = {};  // as it is written in the action, or none
  int32_t level = kServiceLevel;
};

struct PROFGEN_Entry {
  // Of an object of the monitor. Both are empty in the entry of an event.
  std::string parentPath;
  std::string name;
  // The kind of the action that creates the object, or the number of the event.
  int32_t kindOrEvent;
  std::vector<PROFGEN_Row> rows;
  bool enabled = true;
};

// A plain value: copy one of the templates, and change which entries are enabled.
struct PROFGEN_CounterSet {
  std::string name;
  std::vector<PROFGEN_Entry> entries;
};

// "Monitoring", "Performance Monitoring", and the same two with " (Agent)".
std::span<const PROFGEN_CounterSet> PROFGEN_MonitoringDescriptors();
// "Event Tracing" and "Event Tracing (Agent)". Entry n is that of event n + 1.
std::span<const PROFGEN_CounterSet> PROFGEN_EventTraceDescriptors();
// Null when none of them has the name.
const PROFGEN_CounterSet* findCounterSet(std::span<const PROFGEN_CounterSet> sets,
                                         std::string_view name);

// Whether the service's connection model is "Process/Connection", whose monitor and trace the agent
// keeps. Such a service gets the agent's sets.
bool isWatchedByAgent(const svclayer::AttributeList& service);
const PROFGEN_CounterSet& CNTRPACK_GetMonitorTemplate(const svclayer::AttributeList& service,
                                                      bool performance);
const PROFGEN_CounterSet& CNTRPACK_GetEventTraceTemplate(const svclayer::AttributeList& service);

// Ignores an index that the set doesn't have.
void PROFGEN_CounterSet_SetEnabled(PROFGEN_CounterSet& set, size_t index, bool enabled);

}  // namespace admin
