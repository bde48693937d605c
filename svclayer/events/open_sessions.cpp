// Follows the four pairs of events that open and close something.
#include "svclayer/events/open_sessions.h"

#include "platform/text.h"

namespace svclayer {
namespace {

bool opens(int32_t event) {
  return event == kBREV_SESSION_STARTED || event == kBREV_DBMS_SESSION_STARTED ||
         event == kBREV_STATEMENT_OPENED || event == kBREV_CURSOR_OPENED;
}

}  // namespace

bool OpenSessions::follows(int32_t event) {
  switch (event) {
    case kBREV_SESSION_STARTED:
    case kBREV_SESSION_STOPPED:
    case kBREV_DBMS_SESSION_STARTED:
    case kBREV_DBMS_SESSION_STOPPED:
    case kBREV_STATEMENT_OPENED:
    case kBREV_STATEMENT_CLOSED:
    case kBREV_CURSOR_OPENED:
    case kBREV_CURSOR_CLOSED: return true;
  }
  return false;
}

bool OpenSessions::note(const EventView& event) {
  constexpr size_t kMostOpen = 1 << 17, kLongestAddress = 256;
  if (!event.find(kBREM_EVATTRIB_SESSIONID)) return true;
  const int32_t number = event.integer(kBREM_EVATTRIB_SESSIONID);
  if (opens(event.id) && size_ >= kMostOpen) return false;
  if (event.id == kBREV_SESSION_STARTED) {
    const std::string address(platform::cutText(
        BREM_Attr_GetString(event.find(kBREM_EVATTRIB_CLIENTINFO)), kLongestAddress));
    const bool isNew = sessions_.try_emplace(number, address).second;
    size_ += isNew;
    return isNew;
  }
  const auto found = sessions_.find(number);
  if (found == sessions_.end()) return false;

  Session& session = found->second;
  size_ -= session.size();
  const int32_t statement = event.integer(kBREM_EVATTRIB_STATEMENTID);
  switch (event.id) {
    case kBREV_SESSION_STOPPED: sessions_.erase(found); return true;
    case kBREV_DBMS_SESSION_STARTED: ++session.logons; break;
    case kBREV_DBMS_SESSION_STOPPED: session.logons -= session.logons > 0; break;
    case kBREV_STATEMENT_OPENED: session.statements.insert(statement); break;
    case kBREV_STATEMENT_CLOSED: session.statements.erase(statement); break;
    case kBREV_CURSOR_OPENED: session.results.insert(statement); break;
    case kBREV_CURSOR_CLOSED: session.results.erase(statement); break;
  }
  size_ += session.size();
  return true;
}

std::vector<int32_t> OpenSessions::numbers() const {
  std::vector<int32_t> numbers;
  numbers.reserve(sessions_.size());
  for (const auto& [number, session] : sessions_) numbers.push_back(number);
  return numbers;
}

std::string OpenSessions::addressOf(int32_t session) const {
  return contains(session) ? sessions_.at(session).address : "";
}

std::vector<BREV_Event> OpenSessions::closingEvents(const std::string& source,
                                                    int32_t number) const {
  std::vector<BREV_Event> events;
  if (!contains(number)) return events;
  const auto add = [&](BREV_EventId id) -> AttributeList& {
    return events.emplace_back(makeEvent(id, source))
        .attributes.add(kBREM_EVATTRIB_SESSIONID, number);
  };
  const Session& session = sessions_.at(number);
  for (int32_t statement : session.results)
    add(kBREV_CURSOR_CLOSED).add(kBREM_EVATTRIB_STATEMENTID, statement);
  for (int32_t statement : session.statements)
    add(kBREV_STATEMENT_CLOSED).add(kBREM_EVATTRIB_STATEMENTID, statement);
  for (int left = session.logons; left > 0; --left) add(kBREV_DBMS_SESSION_STOPPED);
  add(kBREV_SESSION_STOPPED);
  return events;
}

}  // namespace svclayer
