// Builds diagnostic records.
#include "svclayer/service/diagnostics.h"

#include <algorithm>

#include "platform/text.h"
#include "svclayer/config/admin_error.h"

namespace svclayer {
namespace {

using protocol::DiagnosticType;

// Counted in UTF-16 units and valid for the whole text, with the SQLSTATE in front and the
// sentences appended.
constexpr size_t kMaxTextLength = 2048;
constexpr size_t kSqlStateLength = 5;

}  // namespace

Diagnostic::Diagnostic(DiagnosticType type, protocol::Component component,
                       std::u16string_view sqlState, std::u16string_view message,
                       int32_t nativeCode)
    : type(type), component(component), nativeCode(nativeCode) {
  // A state of another length, such as an empty one, is left out. With one, the prefix takes 7
  // units, as in [01004], and leaves 2041 for the message.
  if (sqlState.size() == kSqlStateLength) text.append(u"[").append(sqlState).append(u"]");
  text += platform::cutText(message, kMaxTextLength - text.size());
}

// Shortens the old text and not the sentence: one of 45 units cuts the text to 2000, and with the
// space and the parentheses the sum is 2048. The sentence itself may have 2045 units at most.
void Diagnostic::append(std::u16string_view sentence) {
  constexpr size_t kBrackets = 3;
  text.resize(platform::cutText(text, kMaxTextLength - sentence.size() - kBrackets).size());
  text.append(u" (").append(sentence).append(u")");
}

Diagnostic BREMDIAG::make(DiagnosticType type, const ServiceMessage& message,
                          const std::string& argument) const {
  return {type, message.component, platform::toUtf16(message.sqlState),
          messageText(message, argument, locale), globalNumberOf(message)};
}

// It has no SQLSTATE: the tools show its text as it is.
Diagnostic BREMDIAG::make(const AdminError& error) const {
  return {DiagnosticType::Error,
          protocol::Component::Service,
          {},
          messageText(error, locale),
          globalNumberOf({error.module, error.number})};
}

// The verb is set here, so a record made earlier gets the verb that is current when it is added.
void BREMDIAG::add(Diagnostic record) {
  record.verb = currentVerb;
  records.push_back(std::move(record));
}

void BREMDIAG::warn(const ServiceMessage& message, const std::string& argument) {
  add(make(DiagnosticType::Warning, message, argument));
}

void BREMDIAG::warnOfTruncation(int32_t position) {
  // One record for a position is enough, however many rows are cut there.
  if (std::ranges::count(records, position, &Diagnostic::column) > 0) return;
  add({DiagnosticType::Warning, protocol::Component::Engine, u"01004",
       u"[Lumenforge]Data truncated"});
  // The constructor takes no column, so it is set on the record that add has just put at the end.
  records.back().column = position;
}

protocol::ReturnCode BREMDIAG::returnCode() const {
  using protocol::ReturnCode;
  if (records.empty()) return ReturnCode::Success;
  // One error outweighs any number of warnings.
  return std::ranges::count(records, DiagnosticType::Error, &Diagnostic::type) > 0
             ? ReturnCode::Error
             : ReturnCode::Warning;
}

}  // namespace svclayer
