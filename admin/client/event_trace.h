// Reading an event trace: a file on this machine, or a trace at a manager. Either way there is a
// cursor that lies between two events, at first before the oldest. A filter is a text in the
// language of svclayer/events/filter.h; an empty one accepts every event.
#pragma once

#include "admin/client/request_list.h"
#include "svclayer/events/event_log.h"

namespace admin {

using svclayer::protocol::EventLogVerb;
using Events = std::vector<BREV_Event>;

// Closed, and answering InvalidEventLog, until it is opened or created.
struct BRADMCLT_EvLog {
  struct Closer {
    void operator()(BREVLOG_Log* log) const { BREVLOG_Close(log, true, nullptr); }
    void operator()(BREVLOG_Cursor* cursor) const { BREVLOG_Cursor_Destroy(cursor, nullptr); }
  };

  // Of a local handle.
  std::unique_ptr<BREVLOG_Log, Closer> log;
  std::unique_ptr<BREVLOG_Cursor, Closer> cursor;
  ErrorRecords reasons;
  // Of a remote one, which doesn't own the connection.
  Connection connection = 0;
  bool namesFile = false;
  std::string name;
};

using BRADMCLT_EvLogList = RequestList<BREVLOG_Record>;

BRADMCLT_Result BRADMCLT_EvLog_OpenFile(BRADMCLT_EvLog& trace, const std::string& path);
// `name` is a service, or empty for the one at the other end; with `namesFile` it is the path of a
// file there. The connection has one cursor, which starts anew when either of the two changes.
void BRADMCLT_EvLog_CreateRemote(BRADMCLT_EvLog& trace, Connection connection, bool namesFile,
                                 std::string name);
void BRADMCLT_EvLog_Destroy(BRADMCLT_EvLog& trace);
// As BRADMCLT_Admin_GetErrors.
ErrorRecords BRADMCLT_EvLog_GetErrors(const BRADMCLT_EvLog& trace);

BRADMCLT_Result BRADMCLT_EvLog_Execute(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList& list);
// Any request; `delivery` gets the answered record.
BRADMCLT_Result BRADMCLT_EvLogSubVerb_Run(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                          BREVLOG_Record record,
                                          BRADMCLT_EvLogList::Delivery delivery = {});

// Append up to `count` events to `events`, as they are met: from the oldest forward, from the
// newest backward, and from the cursor forward and backward.
using BRADMCLT_EvLog_Fetch = BRADMCLT_Result(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                             const std::string& filter, uint32_t count,
                                             Events& events);
BRADMCLT_EvLog_Fetch BRADMCLT_EvLog_FetchFirst, BRADMCLT_EvLog_FetchLast, BRADMCLT_EvLog_FetchNext,
    BRADMCLT_EvLog_FetchPrev;
// `count` is the number of events to pass, and afterwards the number that there were.
BRADMCLT_Result BRADMCLT_EvLog_SkipNext(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                        const std::string& filter, uint32_t& count);
BRADMCLT_Result BRADMCLT_EvLog_SkipPrev(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                        const std::string& filter, uint32_t& count);
// Before the oldest event, and behind the newest.
BRADMCLT_Result BRADMCLT_EvLog_Rewind(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list);
BRADMCLT_Result BRADMCLT_EvLog_SeekEnd(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list);

// The number of the event that follows the cursor, whether it exists yet or not. It stays the
// event's own, so one can come back to it later.
BRADMCLT_Result BRADMCLT_EvLog_GetNumber(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                         uint32_t& number);
// Puts the cursor before the event `number`, and gives the number that it then has: a later one if
// that event has been overwritten, and any other if the trace has been made anew.
BRADMCLT_Result BRADMCLT_EvLog_SeekNumber(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                          uint32_t number, uint32_t& reached);

BRADMCLT_Result BRADMCLT_EvLog_GetFileSize(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                           uint32_t& bytes);
BRADMCLT_Result BRADMCLT_EvLog_GetFreeSpace(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                            uint32_t& bytes);
BRADMCLT_Result BRADMCLT_EvLog_GetEventCount(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                             uint32_t& count);
BRADMCLT_Result BRADMCLT_EvLog_GetFlag(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                       bool& isOfOneService);
BRADMCLT_Result BRADMCLT_EvLog_GetOrigin(BRADMCLT_EvLog& trace, BRADMCLT_EvLogList* list,
                                         BREVLOG_Origin& origin);

}  // namespace admin
