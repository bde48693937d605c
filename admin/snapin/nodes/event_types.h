// The types of event that a service can trace, in the order in which lists offer them. Their names
// and descriptions are in the message library.
#pragma once

#include <QString>
#include <array>

#include "svclayer/events/event.h"

namespace snapin {

enum class EventCategory {
  kService,
  kSession,
  kStatement,
  kTransaction,
  kNetwork,
  kError,
  kOthers
};

struct EventType {
  int32_t id;
  EventCategory category;
};

inline constexpr int32_t kStopListenEvent = 0;

inline constexpr auto kEventTypes = [] {
  using enum EventCategory;
  return std::to_array<EventType>({
      {kStopListenEvent, kOthers},
      {kBREV_PROCESSING_STARTING, kOthers},
      {kBREV_PROCESSING_STOPPING, kOthers},
      {kBREV_CURSOR_CLOSED, kOthers},
      {kBREV_CURSOR_OPENED, kOthers},
      {kBREV_DEBUG_TRACING, kError},
      {kBREV_ERROR_INTERNAL, kError},
      {kBREV_ERROR, kError},
      {kBREV_PACKET_READ, kNetwork},
      {kBREV_PACKET_WRITTEN, kNetwork},
      {kBREV_ROWS_FETCHED, kOthers},
      {kBREV_SERVICE_STARTED, kService},
      {kBREV_SERVICE_STOPPING, kService},
      {kBREV_SERVICE_PARAMETERS, kService},
      {kBREV_SESSION_STARTED, kSession},
      {kBREV_SESSION_STOPPED, kSession},
      {kBREV_SESSION_PARAMETERS, kSession},
      {kBREV_STATEMENT_OPENED, kStatement},
      {kBREV_STATEMENT_CLOSED, kStatement},
      {kBREV_STATEMENT_EXECUTED, kStatement},
      {kBREV_STATEMENT_PREPARED, kStatement},
      {kBREV_TRANSACTION_COMMIT, kTransaction},
      {kBREV_TRANSACTION_ROLLBACK, kTransaction},
      {kBREV_TRANSACTION_PREPARE, kTransaction},
      {kBREV_DBMS_SESSION_STARTED, kSession},
      {kBREV_DBMS_SESSION_STOPPED, kSession},
      {kBREV_SESSION_AUTHENTICATED, kSession},
      {kBREV_DATASOURCE_SET, kSession},
      {kBREV_SESSION_IDENTIFICATION, kSession},
  });
}();

// For an event of any other type: its number, "Not available", and kOthers.
QString nameOfEvent(int32_t id);
QString descriptionOfEvent(int32_t id);
EventCategory categoryOfEvent(int32_t id);

}  // namespace snapin
