// The wordings. People search their logs for them, so the irregular ones stay as they are.
#include "svclayer/service/bridge/engine_traces.h"

#include <algorithm>
#include <cinttypes>
#include <optional>

#include "svclayer/service/bridge/sql_types.h"

namespace svclayer {
namespace {

// Composes trace lines for settings, engine calls, column values, parameters and failures.
// Failures take their wording and level from a table searched from the top; what it doesn't list
// gets a common phrase. `traceFailure` tests the trace level itself, while the other functions
// here write without asking first.
constexpr std::string_view kShownWithBrackets[] = {"LFDS_get_numcols", "LFDS_fetch_row",
                                                   "LFDS_free_stmt"};

// The first row counts whose `step` ends the step's name and whose `call` begins the call's.
constexpr struct Wording {
  // An empty text matches everything, so an empty `step` means any step, and an empty `call` any
  // call.
  std::string_view step, call;
  // What stands between the step and the status; null for the usual.
  const char* words;
  // Replaces the level that the caller passed; when empty, the caller's stands.
  std::optional<TraceLevel> level = {};
} kWordings[] = {
    {"", "LFDS_connect", " : LFsqldrv_connect returned "},
    {"", "LFDS_commit", " : bremDbSrvc->LFsqldrv_commit failed "},
    {"", "LFDS_rollback", " : LFDS_rollback returned "},
    {"", "LFDS_get_colval", nullptr, kTraceWarning},
    {"_SetLogonInfo", "LFDS_set_connect_info", " : LFDS_set_connect_info returned "},
    {"_CacheInfo", "LFDS_get_ds_info", " : LFDS_get_ds_info for SQL_DBMS_VER failed "},
    // The text stays out of the trace: it may hold a password.
    {"_Associate", "LFDS_prepare_stmt", " : SQLPrepare returned "},
    {"_TypeInfoArray_Create", "LFDS_alloc_stmt", " : LFDS_alloc_stmt() failed "},
    {"_TypeInfoArray_Create", "LFDS_TypeInfo_odbc3", " : LFDS_TypeInfo_odbc3() failed "},
    {"_TypeInfoArray_Create", "LFDS_get_numcols", ": LFDS_get_numcols failed: lfRc="},
    {"_TypeInfoArray_Create", "LFDS_fetch_row", ": LFDS_fetch_row returned "},
    {"_TypeInfo_Odbc3", "LFDS_alloc_stmt", " : LFDS_alloc_stmt() failed ", kTraceWarning},
    {"_Odbc3", "LFDS_alloc_stmt", " : LFDS_alloc_stmt() returned "},
    {"", "LFDS_TypeInfo_odbc3", " : LFDS_TypeInfo_odbc3() failed ", kTraceWarning},
    {"_Odbc3", "LFDS_Statistics_odbc3", " : LFDS_Statistics_odbc3 returned "},
    {"_OleDb2", "", nullptr, kTraceDebug},
};

// A type that fits none of the groups still counts as known if the client sees it as a different
// type.
bool isKnownType(int16_t type) {
  return isNarrowText(type) || isWideText(type) || isBinary(type) || isNumber(type) ||
         clientTypeOf(type) != type;
}

}  // namespace

void traceSetting(BREMTRACE& trace, const char* prefix, const char* name,
                  const std::string& value) {
  trace.write(kTraceDebug, "%s %s%s%s", prefix, name, value.empty() ? " is NULL" : ": ",
              value.c_str());
}

void traceEngineCall(BREMTRACE& trace, std::string_view entry, LFDS_STATUS status) {
  // "%s" needs a terminating zero, which a string_view doesn't promise, hence the copy.
  trace.write(kTraceDebug, "Lumenforge : %s%s called. (lfRc=%d)", std::string(entry).c_str(),
              std::ranges::count(kShownWithBrackets, entry) ? "()" : "", status);
}

void traceFailure(BREMTRACE& trace, TraceLevel level, std::string_view step, std::string_view call,
                  LFDS_STATUS status) {
  // Narrow rows must stand above wide ones. A step ending in "_TypeInfo_Odbc3" also ends in
  // "_Odbc3", and gets its warning level for LFDS_alloc_stmt only because its row comes first. The
  // call is compared by its beginning because it may carry a column, as in
  // "LFDS_get_colval(iColNum=2)".
  const Wording* row = std::ranges::find_if(kWordings, [&](const Wording& each) {
    return step.ends_with(each.step) && call.starts_with(each.call);
  });
  const bool isListed = row != std::end(kWordings);
  if (isListed) level = row->level.value_or(level);
  if (!trace.wants(level)) return;
  std::string line(step);
  // For an unlisted pair such as "BRLF_FetchRow" and "LFDS_fetch_row" with status -1, the line is
  // "BRLF_FetchRow : LFDS_fetch_row failed -1".
  line += isListed && row->words ? row->words : " : " + std::string(call) + " failed ";
  trace.write(level, "%s%d", line.c_str(), status);
}

void traceColumnValue(BREMTRACE& trace, const char* step, LFDS_STATUS status, int32_t column,
                      int16_t type, int64_t length) {
  trace.write(kTraceDebug, "%s : LFDS_get_colval() called. (lfRc=%d)", step, status);
  // After a failure the type and length mean nothing, so only the status is shown.
  if (status != LFDS_SUCCESS) return;
  trace.write(kTraceDebug,
              "%s : LFDS_get_colval() Info :Column = %d,XODataType=%d, Length=%" PRId64, step,
              column + 1, type, length);
  if (length > 0 && !isKnownType(type))
    trace.write(kTraceDebug, "%s : unhandled iType= %d for varIx=%d", step, type, column + 1);
}

void traceParameter(BREMTRACE& trace, int32_t position, int16_t type, std::string_view bytes) {
  // A null pointer means NULL, while an empty text has a pointer and shows as nothing. Text with a
  // zero byte is cut there, though Length still gives its full size.
  const std::string shown(!bytes.data()      ? "<NULL>"
                          : isBinary(type)   ? "<BINDATA>"
                          : isWideText(type) ? "<UNICODEDATA>"
                                             : bytes);
  trace.write(kTraceDebug, "BRLF_PutParams : paramIx=%d, Type=%d, Length=%zu, Value=%s", position,
              type, bytes.size(), shown.c_str());
}

}  // namespace svclayer
