// The doors to trace_file.h.
#include "svclayer/events/event_log.h"

#include "platform/paths.h"
#include "svclayer/events/trace_file.h"

using namespace svclayer;

// The writer is there just when a layout was given. The reader is filled before BREVLOG_Create
// hands the handle out, so the functions below use it without a test.
struct BREVLOG_Log {
  std::string path;
  std::optional<TraceWriter> writer = {};
  std::optional<TraceReader> reader = {};
};

struct BREVLOG_Cursor {
  BREVLOG_Log* log;
  uint64_t position = 0;
};

namespace {

// The order matters: the null test guards log->reader, and check() must pass before the body uses
// the reader. The default of `function` is evaluated where the call stands, so the name handed on
// is that of the public function and not of this helper.
template <typename Body>
int reading(BREVLOG_Log* log, bool hasArguments, ERRLIB_ErrorStack* errors, Body body,
            const char* function = __builtin_FUNCTION()) {
  const auto checked = [&] {
    requireArguments(log && hasArguments);
    log->reader->check();
    body(*log->reader);
  };
  return reportingAdminErrors(errors, checked, kBREMDM_ERR_NO_TRACE, function);
}

int walk(BREVLOG_Cursor* cursor, TraceReader::Direction direction, uint32_t* count,
         const char* filter, std::vector<BREV_Event>* events, ERRLIB_ErrorStack* errors,
         const char* function = __builtin_FUNCTION()) {
  // `*count` goes in as the limit and comes out as the number met. It is touched in here, after
  // reading() has tested the pointer. The compiled filter is a temporary that lives to the end of
  // the statement, and so through the walk.
  const auto body = [&](const TraceReader& reader) {
    *count = reader.walk(cursor->position, direction, *count, compileFilter(filter).get(), events);
  };
  // A null cursor becomes a null log, which is refused before the body reads cursor->position.
  return reading(cursor ? cursor->log : nullptr, count, errors, body, function);
}

}  // namespace

int BREVLOG_Create(BREVLOG_Log** log, const char* path, const BREVLOG_Layout* layout,
                   ERRLIB_ErrorStack* errors) {
  const auto body = [&] {
    requireArguments(log && path);
    *log = nullptr;
    // Owned here until both parts are open; a throw frees it and leaves `*log` null.
    auto made = std::make_unique<BREVLOG_Log>(path);
    // An empty batch is appended first, so that the writer has dealt with a missing or damaged
    // file before the reader opens the path.
    if (RecordBatch nothing; layout) made->writer.emplace(path, *layout).append(nothing);
    made->reader.emplace(path);
    *log = made.release();
  };
  return reportingAdminErrors(errors, body, kBREMDM_ERR_NO_TRACE);
}

int BREVLOG_Close(BREVLOG_Log* log, bool keep, ERRLIB_ErrorStack* errors) {
  // Takes the handle over before anything can fail, so it is freed even when the file cannot be
  // deleted. A null log is accepted and does nothing.
  const std::unique_ptr<BREVLOG_Log> owned(log);
  return reportingAdminErrors(errors, [&] {
    if (log && !keep) platform::removeFile(log->path);
  });
}

int BREVLOG_Append(BREVLOG_Log* log, std::span<const BREV_Event> events,
                   ERRLIB_ErrorStack* errors) {
  const auto body = [&] {
    // Refuses a trace that was opened for reading, which has no writer.
    requireArguments(log && log->writer);
    // The events are packed before the one append, so an event that cannot be packed keeps the
    // whole batch out.
    RecordBatch records;
    for (const BREV_Event& event : events) records.add(event);
    log->writer->append(records);
  };
  return reportingAdminErrors(errors, body, kBREMDM_ERR_NO_TRACE);
}

int BREVLOG_GetFileSize(BREVLOG_Log* log, uint32_t* size, ERRLIB_ErrorStack* errors) {
  return reading(log, size, errors, [&](auto& reader) { *size = reader.fileSize(); });
}

int BREVLOG_GetEventCount(BREVLOG_Log* log, uint32_t* count, ERRLIB_ErrorStack* errors) {
  return reading(log, count, errors, [&](auto& reader) { *count = reader.eventCount(); });
}

int BREVLOG_GetFreeSpace(BREVLOG_Log* log, uint32_t* size, ERRLIB_ErrorStack* errors) {
  return reading(log, size, errors, [&](auto& reader) { *size = reader.freeSpace(); });
}

int BREVLOG_GetMultiServiceFlag(BREVLOG_Log* log, bool* flag, ERRLIB_ErrorStack* errors) {
  return reading(log, flag, errors, [&](auto& reader) { *flag = reader.isMultiService(); });
}

int BREVLOG_GetServiceName(BREVLOG_Log* log, BREVLOG_Origin* origin, ERRLIB_ErrorStack* errors) {
  return reading(log, origin, errors, [&](auto& reader) { *origin = reader.origin(); });
}

// On failure `*cursor` keeps its old value, so a caller that destroys it regardless must set it to
// null beforehand.
int BREVLOG_Cursor_Create(BREVLOG_Log* log, BREVLOG_Cursor** cursor, ERRLIB_ErrorStack* errors) {
  return reading(log, cursor, errors,
                 [&](auto&) { *cursor = std::make_unique<BREVLOG_Cursor>(log).release(); });
}

int BREVLOG_Cursor_Destroy(BREVLOG_Cursor* cursor, ERRLIB_ErrorStack*) {
  std::unique_ptr<BREVLOG_Cursor> owned(cursor);
  return 0;
}

int BREVLOG_Cursor_Reset(BREVLOG_Cursor* cursor, ERRLIB_ErrorStack* errors) {
  return reading(cursor ? cursor->log : nullptr, true, errors,
                 [&](auto& reader) { cursor->position = reader.end(); });
}

int BREVLOG_Cursor_FetchNext(BREVLOG_Cursor* cursor, std::vector<BREV_Event>* events,
                             uint32_t count, const char* filter, ERRLIB_ErrorStack* errors) {
  // The number found goes into the local copy of `count`; the caller learns it from the growth of
  // `events`.
  return walk(cursor, TraceReader::kForward, &count, filter, events, errors);
}

int BREVLOG_Cursor_FetchPrev(BREVLOG_Cursor* cursor, std::vector<BREV_Event>* events,
                             uint32_t count, const char* filter, ERRLIB_ErrorStack* errors) {
  return walk(cursor, TraceReader::kBackward, &count, filter, events, errors);
}

int BREVLOG_Cursor_SkipNext(BREVLOG_Cursor* cursor, uint32_t* count, const char* filter,
                            ERRLIB_ErrorStack* errors) {
  // Without a place for events the walk just moves the cursor and counts.
  return walk(cursor, TraceReader::kForward, count, filter, nullptr, errors);
}

int BREVLOG_Cursor_SkipPrev(BREVLOG_Cursor* cursor, uint32_t* count, const char* filter,
                            ERRLIB_ErrorStack* errors) {
  return walk(cursor, TraceReader::kBackward, count, filter, nullptr, errors);
}

int BREVLOG_Cursor_Execute(BREVLOG_Cursor* cursor, BREVLOG_Record* record,
                           ERRLIB_ErrorStack* errors) {
  return reading(cursor ? cursor->log : nullptr, record, errors,
                 [&](auto& reader) { reader.execute(cursor->position, *record); });
}
