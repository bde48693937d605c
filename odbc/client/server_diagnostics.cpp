// A service words its errors "[state][source]text". The client's own have no state, but those that
// mean a broken link must get one, because failover goes by it.
#include "odbc/client/server_diagnostics.h"

#include <algorithm>

#include "odbc/base/numbers.h"

namespace odbc::client {
namespace {

// Turns the records that the Corvantis client keeps for a handle into ODBC errors and warnings,
// and words errors for logs and message boxes. Collecting reads a handle's records and posts them
// one by one, where each gets its prefix and its state; failures of administration take the same
// path through their session. Logging reads the same records but posts none. The captions at the
// end rely on the bracketed prefix that posting puts at the front of a text.
constexpr size_t kLongestMessage = 2048;
constexpr size_t kStateLength = 5;

// Ranges of native codes. From the session manager: a time-out while connecting, a session aborted,
// one killed, the errors of TCP/IP, and the ways to be refused. The last is the directory's
// failure.
constexpr std::pair<int32_t, int32_t> kLinkFailures[] = {{2200, 2201}, {2208, 2208}, {2251, 2251},
                                                         {2300, 2311}, {2400, 2406}, {5158, 5158}};

// Both ends of a range belong to it: 2311 is a broken link, 2312 is not.
bool isLinkFailure(int32_t code) {
  return std::ranges::any_of(
      kLinkFailures, [&](auto range) { return code >= range.first && code <= range.second; });
}

// The prefix goes behind a leading bracket, so "[42S02]text" keeps its state in front, where
// postServerDiagnostic cuts it off. If the closing bracket is missing, npos + 1 is 0 and the
// prefix goes to the very front.
std::u16string withPrefix(std::u16string text, MessageId component) {
  const size_t place = text.starts_with(u'[') ? text.find(u']') + 1 : 0;
  text.insert(place,
              u'[' + std::u16string(kDisplayName) + u' ' + kvLookupMessage(component) + u']');
  // Cut last, so that the limit covers the prefix too.
  return std::u16string(platform::cutText(text, kLongestMessage));
}

// Record 0 is asked only for the count, which stays 0 if the call does not set it. A record that
// cannot be read is skipped, and those after it are still returned.
std::vector<CCDiag> recordsOf(Handle handle, ContextType kind) {
  std::vector<CCDiag> records;
  uint32_t count = 0;
  CQGetDiagnosticW(handle, kind, 0, nullptr, &count);
  for (uint32_t number = 1; number <= count; ++number) {
    if (CCDiag record; succeeded(CQGetDiagnosticW(handle, kind, number, &record, nullptr)))
      records.push_back(std::move(record));
  }
  return records;
}

}  // namespace

void postServerDiagnostic(const CCDiag& record) {
  using enum Component;
  const bool isError = record.type == DiagnosticType::Error;
  if (!isError && record.type != DiagnosticType::Warning) return;
  const bool ofClient = record.component == Client || record.component == Session;
  // This relies on the order of the enumeration: whatever stands between Network and Bridge is
  // taken for the service.
  const bool ofService = record.component >= Network && record.component <= Bridge;
  std::u16string text = ofClient || ofService
                            ? withPrefix(record.text, ofClient ? kClientWord : kServiceWord)
                            : record.text;

  SqlState state = isError ? SqlState::kHY000 : SqlState::k01000;
  std::u16string stateText;
  // The closing bracket must be at index 6, so exactly five characters count as a state. The test
  // reads the original text, but the cut is made in the prefixed one, which begins with the same
  // seven characters.
  if (!ofClient && record.text.starts_with(u'[') && record.text.find(u']') == kStateLength + 1) {
    stateText = text.substr(1, kStateLength);
    text.erase(0, kStateLength + 2);
  } else if (isLinkFailure(record.nativeCode)) {
    // Reached only without a state in the text: one that the service sent wins over the range of
    // the code.
    state = SqlState::k08S01;
  }
  (isError ? basePostErrorText : basePostWarningText)(state, record.nativeCode, text, stateText,
                                                      true);
}

bool collectServerDiagnostics(Status status, Handle handle, ContextType kind) {
  if (status == Status::Success) return true;
  // The first error often only says why the second, which has the telling state, came about.
  const ScopedValue keepAll(kvThreadErrorList()->keepAll, true);
  bool hasError = false;
  for (const CCDiag& record : recordsOf(handle, kind)) {
    postServerDiagnostic(record);
    hasError |= record.type == DiagnosticType::Error;
  }
  // Warnings alone leave a successful status a success. A failed status without any error record
  // gets a diagnostic of its own, so that the application never sees a failure with nothing to
  // explain it.
  return !hasError && (succeeded(status) || postFailure(SqlState::kHY000, kNoDiagnostics));
}

bool collectAdminDiagnostics(const BRADMCLT_Admin& admin, BRADMCLT_Result result) {
  if (result == BRADMCLT_Result::Success) return true;
  // Only a failed request has its records at the session. For other results the number itself is
  // all there is to report.
  if (result != BRADMCLT_Result::RequestFailed)
    return postFailure(SqlState::kHY000, kAdministrationFailed, static_cast<int32_t>(result));
  return collectServerDiagnostics(Status::Error, BRADMCLT_Admin_GetSession(admin),
                                  ContextType::Connection);
}

void logServerDiagnostics(std::string_view component, Handle handle, ContextType kind) {
  // The cast lets the same helper take native codes and enumerations.
  const auto logNumber = [&](const char* name, auto number) {
    CQLogMessage(component, name + (": " + std::to_string(static_cast<int64_t>(number))));
  };
  const std::vector<CCDiag> records = recordsOf(handle, kind);
  CQLogMessage(component, "Start logging Corvantis diagnostics:");
  int number = 0;
  for (const CCDiag& record : records) {
    logNumber("Diagnostic nr", ++number);
    CQLogMessage(component, platform::toUtf8(record.text));
    logNumber("ErrorCode", record.nativeCode);
    logNumber("Component", record.component);
    logNumber("Type", record.type);
    logNumber("Function", record.verb);
  }
  // An empty message closes the list if there were records.
  CQLogMessage(component, records.empty() ? "No diagnostics are available." : "");
}

std::u16string errorCaption(std::u16string_view text, int64_t nativeCode) {
  const std::u16string name(kDisplayName);
  if (nativeCode == 0) return name + u' ' + kvLookupMessage(kPlainCaption);
  std::u16string caption = kvLookupMessage(kNumberedCaption);
  kvReplaceAllW(caption, u"%ld", kvFormatNumberW(nativeCode));
  // A text that opens with the driver's name gets that name in its caption, any other the word for
  // the database.
  kvReplaceAllW(caption, u"%s",
                text.starts_with(u'[' + name) ? name : kvLookupMessage(kDatabaseWord));
  return caption;
}

// For display only. errorCaption must get the text without this prefix, since it looks at how the
// text begins.
std::u16string withVendorPrefix(std::u16string_view text) {
  return u"[QRM DORV][ODBC " + std::u16string(kDisplayName) + kvLookupMessage(kEndOfVendorPrefix) +
         std::u16string(text);
}

}  // namespace odbc::client
