// Error records from their two sources, stacks and connections, and their texts.
#include "admin/client/errors.h"

#include "odbc/client/middleware/environment.h"
#include "platform/text.h"
#include "svclayer/config/admin_error.h"

namespace admin {

namespace middleware = odbc::middleware;
using svclayer::kOk;

ErrorRecords takeErrors(ERRLIB_ErrorStack* stack) {
  const auto copy = [](const char* text) { return std::string(platform::viewOf(text)); };
  ErrorRecords records;
  while (const auto error = svclayer::takeFirstError(stack))
    records.push_back({error->Origin, static_cast<int32_t>(error->Id), copy(error->Description),
                       copy(error->Params), copy(error->InFunction), error->Line});
  return records;
}

ErrorRecords errorsOfConnection(Connection connection) {
  constexpr auto kKind = middleware::ContextType::Connection;
  ErrorRecords records;
  uint32_t count = 0;
  middleware::CQGetDiagnostic(connection, kKind, 0, nullptr, &count);
  for (uint32_t number = 1; number <= count; ++number) {
    middleware::CCDiagOf<std::string> diagnostic;
    if (!succeeded(CQGetDiagnostic(connection, kKind, number, &diagnostic, nullptr))) continue;
    ErrorRecord record{.text = diagnostic.text};
    if (MSGMGR_ModuleId_Extract(diagnostic.nativeCode, &record.module, nullptr) != kOk ||
        MSGMGR_ModuleMsgNr_Extract(diagnostic.nativeCode, &record.number, nullptr) != kOk)
      record = {static_cast<uint16_t>(diagnostic.component), diagnostic.nativeCode,
                diagnostic.text};
    record.function = MSGMGR_ModuleName_Get(record.module, "Unknown module");
    records.push_back(std::move(record));
  }
  return records;
}

BRADMCLT_Result BRADMCLT_MapError(ERRLIB_ErrorStack* stack) {
  ERRLIB_Error* newest = nullptr;
  if (ERRLIB_ErrorStack_PeekLastError(stack, &newest) != kOk || !newest)
    return BRADMCLT_Result::Failed;
  return BRADMCLT_Result{BRADM_ResultCodeOf(newest->Origin, newest->Id)};
}

BRADMCLT_Result noteLocalFailure(ERRLIB_ErrorStack* stack, ErrorRecords& reasons) {
  const BRADMCLT_Result result = BRADMCLT_MapError(stack);
  reasons = takeErrors(stack);
  if (!middleware::environment) return result;
  for (const ErrorRecord& reason : reasons)
    svclayer::pushError(stack, reason.module, reason.number,
                        {.params = reason.parameter.c_str(),
                         .description = reason.text.empty() ? nullptr : reason.text.c_str()},
                        reason.function.c_str(), reason.line);
  middleware::CCU_DumpErrorStack(stack);
  return result;
}

std::string withInserts(std::string_view pattern, std::span<const std::string> inserts) {
  std::string text;
  for (size_t at = 0; at < pattern.size(); ++at) {
    if (const std::string_view next = pattern.substr(at, 2); next != "%s" && next != "%d") {
      text += pattern[at];
      continue;
    }
    ++at;
    if (inserts.empty()) continue;
    text += inserts.front();
    inserts = inserts.subspan(1);
  }
  return text;
}

bool Catalogue::load(const std::string& library, ERRLIB_ErrorStack* errors) {
  handle_.reset(MSGWICU_Create(errors));
  if (handle_ && MSGWICU_Init(handle_.get(), library.c_str(), "ccore", errors) != kOk)
    handle_.reset();
  return handle_ != nullptr;
}

namespace {

// The message as it is stored, or nothing.
std::string patternOf(MSGWICU_Handle* handle, uint32_t module, int32_t number) {
  char pattern[1024];
  const int32_t length = MSGWICU_MessageSB_Get_NoArgs(
      handle, module, number, MSGWICU_GetICULocale(), pattern, sizeof pattern, nullptr);
  return length < 0 ? "" : pattern;
}

}  // namespace

std::string Catalogue::text(uint32_t module, int32_t number,
                            std::span<const std::string> inserts) const {
  return withInserts(patternOf(handle_.get(), module, number), inserts);
}

std::string Catalogue::textOf(const ErrorRecord& record) const {
  if (!record.text.empty()) return record.text;
  std::string pattern = patternOf(handle_.get(), record.module, record.number);
  if (pattern.empty())
    pattern = "Message " + std::to_string(record.number) + " of the module \"" +
              MSGMGR_ModuleName_Get(record.module, "Unknown module") + "\".";
  if (!record.parameter.empty() && pattern.find('%') == pattern.npos)
    pattern = pattern.substr(0, pattern.find_last_not_of('.') + 1) + ": %s.";
  return withInserts(pattern, {&record.parameter, 1});
}

}  // namespace admin
