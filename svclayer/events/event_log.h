// The event trace, NAME.trc: a header of 156 bytes and a ring in which the oldest events give way.
// Several processes append to it while others read, and an event shows only when it is whole.
//
// The functions return 0, or 1 after recording why. One thread at a time uses a cursor.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "svclayer/events/event.h"

struct BREVLOG_Log;
// Lies between two events, at first before the oldest. When the writers overtake it, it goes on at
// the oldest. Its trace must outlive it.
struct BREVLOG_Cursor;

// The service and the host that a trace was made for.
using BREVLOG_Origin = std::array<std::string, 2>;

constexpr uint32_t kBREVLOG_HEADER_SIZE = 156;
constexpr uint32_t kBREVLOG_DATA_SIZE = 32 << 20;  // and no trace has more

// What a trace is made with, if there is none yet.
struct BREVLOG_Layout {
  std::string service;
  bool isMultiService = false;
  uint32_t dataSize = kBREVLOG_DATA_SIZE;
};

// Without a layout, opens an existing trace for reading. With one, opens it for appending: a
// missing trace is made, and a damaged one is renamed to NAME.trc.damaged first.
SVCLAYER_API int BREVLOG_Create(BREVLOG_Log** log, const char* path, const BREVLOG_Layout* layout,
                                ERRLIB_ErrorStack* errors);
// Frees the handle and, unless `keep`, deletes the file.
SVCLAYER_API int BREVLOG_Close(BREVLOG_Log* log, bool keep, ERRLIB_ErrorStack* errors);
// Threads may share a trace for this.
SVCLAYER_API int BREVLOG_Append(BREVLOG_Log* log, std::span<const BREV_Event> events,
                                ERRLIB_ErrorStack* errors);

SVCLAYER_API int BREVLOG_GetFileSize(BREVLOG_Log* log, uint32_t* size, ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_GetEventCount(BREVLOG_Log* log, uint32_t* count,
                                       ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_GetFreeSpace(BREVLOG_Log* log, uint32_t* size, ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_GetMultiServiceFlag(BREVLOG_Log* log, bool* flag,
                                             ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_GetServiceName(BREVLOG_Log* log, BREVLOG_Origin* origin,
                                        ERRLIB_ErrorStack* errors);

SVCLAYER_API int BREVLOG_Cursor_Create(BREVLOG_Log* log, BREVLOG_Cursor** cursor,
                                       ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_Cursor_Destroy(BREVLOG_Cursor* cursor, ERRLIB_ErrorStack* errors);
// Moves past the newest event.
SVCLAYER_API int BREVLOG_Cursor_Reset(BREVLOG_Cursor* cursor, ERRLIB_ErrorStack* errors);
// Append up to `count` events that the filter (which may be null) accepts, as they are met.
SVCLAYER_API int BREVLOG_Cursor_FetchNext(BREVLOG_Cursor* cursor, std::vector<BREV_Event>* events,
                                          uint32_t count, const char* filter,
                                          ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_Cursor_FetchPrev(BREVLOG_Cursor* cursor, std::vector<BREV_Event>* events,
                                          uint32_t count, const char* filter,
                                          ERRLIB_ErrorStack* errors);
// `*count` is the number to pass over, and afterwards the number that there were.
SVCLAYER_API int BREVLOG_Cursor_SkipNext(BREVLOG_Cursor* cursor, uint32_t* count,
                                         const char* filter, ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREVLOG_Cursor_SkipPrev(BREVLOG_Cursor* cursor, uint32_t* count,
                                         const char* filter, ERRLIB_ErrorStack* errors);
inline void BREVLOG_FreeEvents(std::vector<BREV_Event>* events) { *events = {}; }

// One request of the verb QueryEventLog and its answer.
struct BREVLOG_Record {
  svclayer::protocol::EventLogVerb subVerb;
  uint32_t argument = 0;
  std::string filter = {};

  int32_t resultCode = 0;
  // The events that were fetched or passed, or the number that was asked for.
  uint32_t count = 0;
  std::vector<BREV_Event> events = {};
  // Of GetSingleService and GetService.
  uint8_t flag = 0;
  BREVLOG_Origin origin = {};
};
// Answers it, for a tool that reads the file itself as for a manager.
SVCLAYER_API int BREVLOG_Cursor_Execute(BREVLOG_Cursor* cursor, BREVLOG_Record* record,
                                        ERRLIB_ErrorStack* errors);
