// How time and memory grow on a plug-in when the work grows a hundredfold: the memory should not,
// and the time in proportion.
#include <cstdio>

#include "benchmarks/support/child_process.h"
#include "tests/support/engine_client.h"

namespace {

// Runs each case at its own size and at a hundred times the work, and prints the time and memory
// of both. main picks what grows, and run builds a fresh engine, connection and statement for it.
// Every measurement has its own child process, so the memory of one can't show in the peak of
// another.
constexpr int kGrowth = 100;

struct Case {
  const char* name;
  const char* sql;
  int rows;  // of the table s
  int executions;
  bool withTimeOut = false;  // which makes the engine collect all rows first, in the disk cache
};
constexpr Case kCases[] = {
    {"a plain cursor", "SELECT * FROM s", 20'000, 1},
    {"a join on an indexed column", R"(SELECT s.x, u.label FROM s, u WHERE u.num = s.half)", 5'000,
     1},
    {"that join under a time-out", "SELECT s.x, u.label FROM s, u WHERE u.num = s.half", 5'000, 1,
     true},
    {"a correlated subquery",
     R"(SELECT x FROM s WHERE EXISTS (SELECT x FROM u WHERE u.num = s.half))", 2'000, 1},
    {"executions of a grouped join",
     R"(SELECT u.label, COUNT(*) FROM s, u WHERE u.num = s.half GROUP BY u.label)", 10, 500},
};

void run(const Case& each, int rows, int executions) {
  support::EngineOptions options{.providerModule = LIBRARY_FOLDER "/libtest_provider.so"};
  options.config.joinInQueryOrder = 1;
  // Declared before the engine, so that the folder is removed only after the engine is gone.
  const platform::TemporaryFolder cache;
  if (each.withTimeOut) {
    options.cacheFolder = cache.path();
    options.config.cacheMemoryKilobytes = 1024;
    options.config.cacheMaxMegabytes = 0;
  }
  const support::Engine engine(options);
  // Only s grows; u keeps its million rows in every measurement.
  support::Connection connection(
      engine,
      {.properties = "mode search+fetch; series u 1000000; series s " + std::to_string(rows)});
  support::Statement statement(connection, each.sql);
  statement.check(engine.api().LFDS_set_stmt_info(statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                  nullptr, 0, each.withTimeOut ? 3600 : 0));
  // One statement serves all executions, and each is fetched to its end before the next starts.
  for (int i = 0; i < executions; ++i) {
    statement.execute();
    while (statement.fetch()) continue;
  }
}

}  // namespace

int main() {
  std::printf("%-32s %9s %9s %9s %9s\n", "", "seconds", "x 100", "peak MB", "x 100");
  for (const Case& each : kCases) {
    const auto measure = [&](int growth) {
      const bool repeated = each.executions > 1;
      return inChildProcess([&] {
        // A case with several executions grows in these and keeps its rows: 500 become 50,000 over
        // 10 rows. The others grow in rows: the plain cursor goes from 20,000 to 2,000,000.
        run(each, each.rows * (repeated ? 1 : growth), repeated ? each.executions * growth : 1);
      });
    };
    const Measurement small = measure(1), large = measure(kGrowth);
    std::printf("%-32s %9.3f %9.3f %9.1f %9.1f\n", each.name, small.seconds, large.seconds,
                small.megabytes, large.megabytes);
  }
}
