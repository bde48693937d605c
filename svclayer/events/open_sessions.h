// What the events of one service have opened and not yet closed. A session that is stopped, or
// whose process is killed, raises no closing events; they are made from this. For libsvclayer.so
// itself.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "svclayer/events/event.h"

namespace svclayer {

class OpenSessions {
 public:
  // Whether events of that number open or close something.
  static bool follows(int32_t event);

  // False for an event of a session whose start wasn't seen, or that has ended. So it is for one
  // that opens something when more is open than any application needs: others may invent events.
  bool note(const EventView& event);

  bool contains(int32_t session) const { return sessions_.contains(session); }
  std::vector<int32_t> numbers() const;
  // Empty for a session that isn't open.
  std::string addressOf(int32_t session) const;
  // From the innermost out. They have no effect here until they are noted.
  std::vector<BREV_Event> closingEvents(const std::string& source, int32_t session) const;

 private:
  struct Session {
    std::string address;
    int logons = 0;
    std::set<int32_t> statements = {}, results = {};

    size_t size() const { return 1 + logons + statements.size() + results.size(); }
  };
  std::map<int32_t, Session> sessions_;
  size_t size_ = 0;  // of all of them
};

}  // namespace svclayer
