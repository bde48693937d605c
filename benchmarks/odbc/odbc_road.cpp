// What the road from the engine to an application costs: the service, the wire, the driver and the
// driver manager together. The rows have two integers, a double and a short text.
//
// odbc_road [WORD] runs only the measurements whose name has that word.
#include <cstdio>
#include <cstring>
#include <thread>

#include "benchmarks/support/own_source.h"
#include "tests/support/engine_client.h"

using namespace bench;

namespace {

// Loads a table of a million rows into a fresh data source, then measures peak memory under two
// cursor types, a bound fetch against the engine's function table, eight connections at once, and
// inserts by arrays of several sizes. The measurements share one Site, so each must leave its
// connection as the next expects it. The engine opens the data folder under the Site's own folder,
// and equal checksums show that both paths read the same rows.
constexpr int kRows = 1'000'000;
constexpr int kThreads = 8;
constexpr char kQuery[] = "SELECT * FROM t";

// The same work as `inBlocks`: every value is copied into a row.
double throughEngine(support::Connection& connection) {
  support::Statement statement(connection, kQuery);
  statement.execute();
  const LfdsFunctionTable& api = connection.engine().api();
  double sum = 0;
  // The increment runs after the body and before the next fetch, so a row counts once all four
  // columns are in it.
  for (Row row; statement.fetch(); sum += row.checksum()) {
    void* const targets[] = {&row.id, &row.amount, &row.ratio, row.label};
    for (int column = 0; column < 4; ++column) {
      int16_t type, indicator;
      const void* value;
      statement.check(api.LFDS_get_colval(statement.handle(), column, -1, &type, &indicator, &value,
                                          &row.lengths[column]));
      // The copy must precede the release of the value. The label gets no closing zero, but the
      // checksum reads only its first character and its length.
      std::memcpy(targets[column], value, row.lengths[column]);
      api.LFDS_free_colval(statement.handle(), type, value);
    }
  }
  return sum;
}

// Members are built in the order they stand in, and the constructor's body fills the table last.
// They go in reverse, so the connection closes before the folder object is destroyed.
struct Site {
  Site() { load(source, "t", kRows); }

  const platform::TemporaryFolder folder;
  const std::string connectString = ownConnectString(folder);
  Source source{connectString};
};

void memory(Site& site) {
  load(site.source, "small", kRows / 10);
  for (const SQLULEN cursorType : {SQL_CURSOR_FORWARD_ONLY, SQL_CURSOR_STATIC}) {
    long peaks[2];
    // The process's peak never falls, so the small table comes first; after the large one it would
    // only show the higher peak again.
    for (const bool isLarge : {false, true}) {
      // `run` allocates and executes in one step, so the type is set on the connection, for the
      // statements that follow.
      SQLSetConnectAttr(site.source.connection(), SQL_ATTR_CURSOR_TYPE, number(cursorType), 0);
      const Statement query = site.source.run(isLarge ? kQuery : "SELECT * FROM small");
      SQLLEN rows = 0;
      SQLRowCount(query.get(), &rows);
      // A static cursor has to report its row count before the first fetch, and a forward-only one
      // must not.
      if ((rows > 0) != (cursorType == SQL_CURSOR_STATIC))
        throw std::runtime_error("the cursor has another type");
      inBlocks(query.get());
      peaks[isLarge] = peakKilobytes();
    }
    std::printf(
        "memory, %s cursor: peak %ld KB after 100,000 rows, %ld KB after 1,000,000 (goal: flat)\n",
        cursorType == SQL_CURSOR_STATIC ? "static" : "forward-only", peaks[0], peaks[1]);
  }
  SQLSetConnectAttr(site.source.connection(), SQL_ATTR_CURSOR_TYPE, number(SQL_CURSOR_FORWARD_ONLY),
                    0);
}

void fetch(Site& site) {
  const support::Engine engine;
  support::Connection connection(engine, {.folder = site.folder.pathOf("data")});
  double direct = 1e9, bound = 1e9, expected = 0, answer = 0;
  for (int round = 0; round < 9; ++round) {
    direct = std::min(direct, bestSeconds([&] { expected = throughEngine(connection); }, 1));
    bound =
        std::min(bound, bestSeconds([&] { answer = inBlocks(site.source.run(kQuery).get()); }, 1));
  }
  // Integers and quarters add up exactly in a double at this size, so the sums can be compared
  // without a tolerance.
  if (answer != expected) throw std::runtime_error("the answers differ");
  std::printf(
      "fetch of 1,000,000 rows: function table %.0f ms, bound columns %.0f ms, ratio %.2f (goal "
      "2)\n",
      1000 * direct, 1000 * bound, bound / direct);
}

void threads(Site& site) {
  std::vector<std::unique_ptr<Source>> sources;
  for (int i = 0; i < kThreads; ++i)
    sources.push_back(std::make_unique<Source>(site.connectString));
  const auto secondsOf = [&](int count) {
    return bestSeconds(
        [&] {
          // The vector's destructor joins the threads, so the time ends when the slowest has
          // finished.
          std::vector<std::jthread> running;
          for (int i = 0; i < count; ++i)
            running.emplace_back([&, i] { inBlocks(sources[i]->run(kQuery).get()); });
        },
        5);
  };
  const double one = secondsOf(1), all = secondsOf(kThreads);
  // If one connection takes 1 s and eight together 1.6 s, the figure is 8 * 1 / 1.6 = 5.
  std::printf(
      "threads: %d connections on %u cores fetch %.1f times the rows of one (goal 5 on 8 cores)\n",
      kThreads, std::thread::hardware_concurrency(), kThreads * one / all);
}

void arrays(Site& site) {
  // Each size divides 100,000 because `load` sends only full arrays: with 30,000 it would insert
  // 120,000 rows and the check would throw.
  for (const int rows : {1'000, 10'000, 100'000}) {
    const double seconds = bestSeconds([&] {
      if (load(site.source, "a", 100'000, rows) != 100'000)
        throw std::runtime_error("rows were lost");
    });
    std::printf("arrays of %6d rows: %.2f us a row (goal: the same for all)\n", rows, seconds * 10);
  }
}

}  // namespace

int main(int count, char** arguments) {
  Site site;
  // Memory comes first, while the peak is still low.
  for (const auto& [name, measure] :
       {std::pair("memory", &memory), {"fetch", fetch}, {"threads", threads}, {"arrays", arrays}}) {
    // The argument may be any part of a name: "th" runs only the threads, "r" all but the fetch.
    if (count < 2 || std::strstr(name, arguments[1])) measure(site);
  }
}
