// Writes events into a file for other programs: UTF-8, with times in ISO 8601 UTC.
//
//   Event Id,Time,Attributes
//   Rows Fetched,2026-01-31T09:30:00Z,SessionId=4; StatementID=1; Rows Fetched=12
//
//   <EventTrace service="Local" host="pluto" saved="2026-01-31T10:00:00Z">
//     <Event id="10" name="Rows Fetched" time="2026-01-31T09:30:00Z" source="Local">
//       <Attribute id="1002" name="SessionId">4</Attribute>
//
// The functions return 0, or 1 after recording why.
#pragma once

#include <functional>

#include "svclayer/events/event_log.h"

// Any other number means CSV.
enum BREVLOG_ExportFormat : int32_t {
  kBREVLOG_EXPORT_CSV,
  kBREVLOG_EXPORT_XML,
  // Names "EventTrace.dtd", and writes that alongside if it is missing.
  kBREVLOG_EXPORT_VALID_XML,
};

// The name of an event or an attribute. With no source, or an empty answer, the number is written.
using BREVLOG_NameSource = std::function<std::string(int32_t id)>;

struct BREVLOG_ExportHeader {
  BREVLOG_Origin origin;
  // CSV then gives each event's service as its first attribute.
  bool isMultiService = false;
  int32_t timeSaved = 0;
};

struct BREVLOG_Export;

// The file has its old content until the export is closed. The name sources are copied, and asked
// once for each number.
SVCLAYER_API int BREVLOG_Export_Open(BREVLOG_Export** to, const char* path, int32_t format,
                                     const BREVLOG_NameSource& eventName,
                                     const BREVLOG_NameSource& attributeName,
                                     const BREVLOG_ExportHeader& header, ERRLIB_ErrorStack* errors);
// With `reverse`, from the last to the first.
SVCLAYER_API int BREVLOG_Export_Events(BREVLOG_Export* to, std::span<const BREV_Event> events,
                                       bool reverse, ERRLIB_ErrorStack* errors);
// Writes the trailer. Frees the handle, also when it fails.
SVCLAYER_API int BREVLOG_Export_Close(BREVLOG_Export* to, ERRLIB_ErrorStack* errors);
// Frees the handle, and leaves the file as it was.
SVCLAYER_API void BREVLOG_Export_Abandon(BREVLOG_Export* to);
