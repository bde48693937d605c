// A local handle runs each record through the same routine as a manager does.
#include "admin/client/event_trace.h"

namespace admin {

using Record = BREVLOG_Record;
using Result = BRADMCLT_Result;
using Trace = BRADMCLT_EvLog;
using List = BRADMCLT_EvLogList;

namespace {

Result BRADMCLT_EvLog_SendRemote(const Trace& trace, std::span<Record> records) {
  return sendRecords(records, Result::EventLogFailed, [&] {
    return odbc::middleware::CQQueryEventLog(trace.connection, trace.namesFile, trace.name, records,
                                             nullptr);
  });
}

Result carryOutLocally(Trace& trace, std::span<Record> records) {
  const auto errors = svclayer::makeErrorStack();
  for (Record& record : records) {
    record.events.clear();
    if (BREVLOG_Cursor_Execute(trace.cursor.get(), &record, errors.get()) == 0) continue;
    const Result result = noteLocalFailure(errors.get(), trace.reasons);
    record.resultCode = static_cast<int32_t>(result);
    return result;
  }
  return Result::Success;
}

Result fetch(Trace& trace, List* list, Record record, Events& events) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, std::move(record), [&events](Record& answered) {
    std::ranges::move(answered.events, std::back_inserter(events));
  });
}

Result askNumber(Trace& trace, List* list, Record record, uint32_t& number) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, std::move(record),
                                   [&number](Record& answered) { number = answered.count; });
}

}  // namespace

Result BRADMCLT_EvLog_OpenFile(Trace& trace, const std::string& path) {
  BRADMCLT_EvLog_Destroy(trace);
  const auto errors = svclayer::makeErrorStack();
  int status = BREVLOG_Create(svclayer::into(trace.log), path.c_str(), nullptr, errors.get());
  if (status == 0)
    status = BREVLOG_Cursor_Create(trace.log.get(), svclayer::into(trace.cursor), errors.get());
  if (status == 0) return Result::Success;
  noteLocalFailure(errors.get(), trace.reasons);
  return Result::CannotOpenTrace;
}

void BRADMCLT_EvLog_CreateRemote(Trace& trace, Connection connection, bool namesFile,
                                 std::string name) {
  BRADMCLT_EvLog_Destroy(trace);
  trace = {.connection = connection, .namesFile = namesFile, .name = std::move(name)};
}

void BRADMCLT_EvLog_Destroy(Trace& trace) {
  trace.cursor.reset();  // before its trace
  trace = {};
}

ErrorRecords BRADMCLT_EvLog_GetErrors(const Trace& trace) {
  return trace.connection ? errorsOfConnection(trace.connection) : trace.reasons;
}

Result BRADMCLT_EvLog_Execute(Trace& trace, List& list) {
  if (!trace.cursor && !trace.connection) return Result::InvalidEventLog;
  trace.reasons.clear();
  return list.run([&](std::span<Record> records) {
    return trace.cursor ? carryOutLocally(trace, records)
                        : BRADMCLT_EvLog_SendRemote(trace, records);
  });
}

Result BRADMCLT_EvLogSubVerb_Run(Trace& trace, List* list, Record record, List::Delivery delivery) {
  if (!trace.cursor && !trace.connection) return Result::InvalidEventLog;
  return queueOrRun(trace, list, BRADMCLT_EvLog_Execute, std::move(record), std::move(delivery));
}

Result BRADMCLT_EvLog_FetchFirst(Trace& trace, List* list, const std::string& filter,
                                 uint32_t count, Events& events) {
  return fetch(trace, list, {EventLogVerb::GetFirst, count, filter}, events);
}

Result BRADMCLT_EvLog_FetchLast(Trace& trace, List* list, const std::string& filter, uint32_t count,
                                Events& events) {
  return fetch(trace, list, {EventLogVerb::GetLast, count, filter}, events);
}

Result BRADMCLT_EvLog_FetchNext(Trace& trace, List* list, const std::string& filter, uint32_t count,
                                Events& events) {
  return fetch(trace, list, {EventLogVerb::GetNext, count, filter}, events);
}

Result BRADMCLT_EvLog_FetchPrev(Trace& trace, List* list, const std::string& filter, uint32_t count,
                                Events& events) {
  return fetch(trace, list, {EventLogVerb::GetPrevious, count, filter}, events);
}

Result BRADMCLT_EvLog_SkipNext(Trace& trace, List* list, const std::string& filter,
                               uint32_t& count) {
  return askNumber(trace, list, {EventLogVerb::MoveForward, count, filter}, count);
}

Result BRADMCLT_EvLog_SkipPrev(Trace& trace, List* list, const std::string& filter,
                               uint32_t& count) {
  return askNumber(trace, list, {EventLogVerb::MoveBackward, count, filter}, count);
}

Result BRADMCLT_EvLog_Rewind(Trace& trace, List* list) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, {EventLogVerb::MoveBegin});
}

Result BRADMCLT_EvLog_SeekEnd(Trace& trace, List* list) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, {EventLogVerb::MoveEnd});
}

Result BRADMCLT_EvLog_GetNumber(Trace& trace, List* list, uint32_t& number) {
  return askNumber(trace, list, {EventLogVerb::GetNumber}, number);
}

Result BRADMCLT_EvLog_SeekNumber(Trace& trace, List* list, uint32_t number, uint32_t& reached) {
  return askNumber(trace, list, {EventLogVerb::MoveToNumber, number}, reached);
}

Result BRADMCLT_EvLog_GetFileSize(Trace& trace, List* list, uint32_t& bytes) {
  return askNumber(trace, list, {EventLogVerb::GetSize}, bytes);
}

Result BRADMCLT_EvLog_GetFreeSpace(Trace& trace, List* list, uint32_t& bytes) {
  return askNumber(trace, list, {EventLogVerb::GetFreeSpace}, bytes);
}

Result BRADMCLT_EvLog_GetEventCount(Trace& trace, List* list, uint32_t& count) {
  return askNumber(trace, list, {EventLogVerb::GetEventCount}, count);
}

Result BRADMCLT_EvLog_GetFlag(Trace& trace, List* list, bool& isOfOneService) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, {EventLogVerb::GetSingleService},
                                   [&](Record& answered) { isOfOneService = answered.flag != 0; });
}

Result BRADMCLT_EvLog_GetOrigin(Trace& trace, List* list, BREVLOG_Origin& origin) {
  return BRADMCLT_EvLogSubVerb_Run(trace, list, {EventLogVerb::GetService},
                                   [&](Record& answered) { origin = answered.origin; });
}

}  // namespace admin
