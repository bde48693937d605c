// write_trace FILE SERVICE COUNT
//
// Appends events to a trace, for the tests and the benchmark of lfcla. Event n, counted from 1, is
// of session n: "Session Started" when n is odd, else "Statement Executed".
#include <cstdlib>

#include "svclayer/events/event_log.h"

int main(int count, char** words) {
  if (count != 4) return EXIT_FAILURE;
  std::vector<BREV_Event> events;
  for (int32_t n = 1; n <= std::atoi(words[3]); ++n) {
    BREV_Event event{n % 2 ? kBREV_SESSION_STARTED : kBREV_STATEMENT_EXECUTED, words[2], n};
    event.attributes.add(kBREM_EVATTRIB_SESSIONID, n);
    if (n % 2 == 0)
      event.attributes.add(kBREM_EVATTRIB_STATEMENT, "SELECT a, b FROM t WHERE c < 1");
    events.push_back(std::move(event));
  }
  const BREVLOG_Layout layout{words[2]};
  BREVLOG_Log* log;
  return BREVLOG_Create(&log, words[1], &layout, nullptr) || BREVLOG_Append(log, events, nullptr) ||
         BREVLOG_Close(log, true, nullptr);
}
