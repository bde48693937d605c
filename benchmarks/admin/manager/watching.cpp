// What it costs to be watched: small queries with both profiles and without, appending to a trace
// beside `write`, filtering one beside `grep -c`, and the memory of an agent.
#include <cmath>
#include <cstdio>

#include "benchmarks/support/own_source.h"
#include "svclayer/events/export.h"
#include "tests/admin/manager/installation.h"

namespace {

using namespace bench;
using support::Installation;

// Runs three independent measurements, each with an installation or folder of its own, and prints
// the figures beside a yardstick or goal. smallQueries goes through the ODBC driver, trace calls
// the event log's functions in this process, and memoryOfAgent reads the agent's size from /proc.
// The first two give report their times in seconds; it prints milliseconds and the ratio, and does
// not enforce the goal.
void report(const char* what, double ours, const char* beside, double theirs, double goal) {
  std::printf("%-28s %9.3f ms, %-18s %9.3f ms: %5.2f times (goal %g)\n", what, ours * 1e3, beside,
              theirs * 1e3, ours / theirs, goal);
}

void smallQueries() {
  const Installation plain, watched;
  // Both profiles are made before the service starts, so that it has them from the first query on.
  watched.lfcla("pmc Local no");
  watched.lfcla("petc Local");
  // Declared before the sources and so destroyed after them: the connections close while the
  // service still runs.
  const support::ServiceProcess process = watched.start("Local");
  // Index 0 is the plain installation and 1 the watched one, here as in sources.
  double best[] = {INFINITY, INFINITY};
  Source sources[] = {
      Source("DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" + plain.file),
      Source("DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" + watched.file)};
  for (Source& source : sources) load(source, "d", kKeys);
  // In turns, so that both meet the same load of the machine.
  for (int turn = 0; turn < 10; ++turn) {
    const auto queries = [&] {
      // The remainder keeps each id within the kKeys that were loaded, however many queries run.
      for (int i = 0; i < 10'000; ++i)
        rowByRow(
            sources[turn % 2].run("SELECT * FROM d WHERE id = " + std::to_string(i % kKeys)).get());
    };
    // Ten turns give each side five, and its best one counts.
    best[turn % 2] = std::min(best[turn % 2], bestSeconds(queries, 1));
  }
  report("10,000 queries, watched", best[1], "without a profile", best[0], 1.5);
}

void trace() {
  constexpr int kEvents = 300'000;
  const platform::TemporaryFolder folder;
  const BREVLOG_Layout layout{"Local"};
  BREVLOG_Log* log;
  BREVLOG_Create(&log, folder.pathOf("Local.trc").c_str(), &layout, nullptr);
  BREV_Event event{kBREV_STATEMENT_EXECUTED, "Local", 0, {}};
  event.attributes.add(kBREM_EVATTRIB_SESSIONID, 7)
      .add(kBREM_EVATTRIB_STATEMENTID, 1)
      .add(kBREM_EVATTRIB_STATEMENT, "SELECT * FROM respondents WHERE id = 17")
      .add(kBREM_EVATTRIB_ROWSAFFECTED, 0);
  const double appending = bestSeconds([&] {
    // One event per call, so the fixed cost of an append is paid for each event.
    for (int i = 0; i < kEvents; ++i) BREVLOG_Append(log, {&event, 1}, nullptr);
  });
  uint32_t count;
  BREVLOG_GetEventCount(log, &count, nullptr);
  // Takes the trace to be full by now: its data size divided by the events it holds is then the
  // room of one event. With 16,000,000 bytes and 100,000 events that would be 160 bytes, and
  // `write` is given blocks of this size.
  const std::string bytes(kBREVLOG_DATA_SIZE / count, 'x');
  const double writing = bestSeconds([&] {
    platform::File file = platform::File::temporary(folder.path());
    for (int i = 0; i < kEvents; ++i) file.write(bytes);
  });
  report("300,000 events appended", appending, "write", writing, 3);

  BREVLOG_Cursor* cursor;
  BREVLOG_Cursor_Create(log, &cursor, nullptr);
  std::vector<BREV_Event> events;
  // Fetches all the events that the trace holds, so grep searches the same ones as the filter.
  BREVLOG_Cursor_FetchNext(cursor, &events, count, nullptr, nullptr);
  BREVLOG_Export* to;
  const std::string exported = folder.pathOf("events.csv");
  BREVLOG_Export_Open(&to, exported.c_str(), kBREVLOG_EXPORT_CSV, {}, {}, {}, nullptr);
  BREVLOG_Export_Events(to, events, false, nullptr);
  BREVLOG_Export_Close(to, nullptr);
  const double filtering = bestSeconds([&] {
    using enum svclayer::protocol::EventLogVerb;
    // The move to the beginning is needed because bestSeconds may repeat the work, and a cursor at
    // the end would find nothing. Every statement contains the word, so each event is both tested
    // and matched.
    for (BREVLOG_Record record :
         {BREVLOG_Record{MoveBegin}, {MoveForward, count, "${Statement} contains \"respondents\""}})
      BREVLOG_Cursor_Execute(cursor, &record, nullptr);
  });
  const double searching = bestSeconds([&] {
    // Not to /dev/null, or grep stops at the first match.
    if (std::system(("grep -c respondents " + exported + " >" + exported + ".count").c_str()) != 0)
      throw std::runtime_error("grep found nothing");
  });
  report("a full trace filtered", filtering, "grep -c", searching, 3);
  // The cursor was made from the log and goes before it.
  BREVLOG_Cursor_Destroy(cursor, nullptr);
  BREVLOG_Close(log, false, nullptr);
}

void memoryOfAgent() {
  const Installation site;
  const support::ServiceProcess agent = site.start("Agent");
  const auto megabytes = [&] {
    const std::string process = platform::readFile(site.folder.pathOf("Agent.pid"));
    const std::string status =
        platform::readFile("/proc/" + std::to_string(std::stoi(process)) + "/status");
    // sizeof counts the terminating zero, so this skips the label and the tab after it. The figure
    // is in kB: 20480 gives 20.0 MB.
    return std::stod(status.substr(status.find("VmRSS:") + sizeof "VmRSS:")) / 1024;
  };
  // Each Tool is a temporary, so every pass opens a session and ends it again.
  const auto visit = [&](int sessions) {
    while (sessions-- > 0)
      support::Tool(agent.address).admin(support::AdminVerb::ListEntities, kBREM_ENTITY_SERVICE);
  };
  const double idle = megabytes();
  visit(100);
  const double used = megabytes();
  // Runs once, since repeating it would open more sessions than the printed text says. The size is
  // then read once more, and growth since the first 100 sessions would show memory that is not
  // given back.
  const double seconds = bestSeconds([&] { visit(10'000); }, 1);
  std::printf(
      "an agent has %.1f MB when idle (goal 20), %.1f MB after 100 sessions and %.1f MB after "
      "10,000 more, which took %.1f s\n",
      idle, used, megabytes(), seconds);
}

}  // namespace

int main() {
  smallQueries();
  trace();
  memoryOfAgent();
}
