// How the time to prepare a chain of joins grows with its tables. It should stay below their cube.
#include <benchmark/benchmark.h>

#include "tests/support/engine_client.h"

namespace {

// With a search condition the order follows from it; without, the later strategies all run.
void prepareChain(benchmark::State& state, const std::string& firstCondition) {
  support::ScratchDatabase database;
  std::string from, where = firstCondition;
  for (int i = 0; i < state.range(); ++i) {
    const std::string table = "t" + std::to_string(i);
    database.execute("CREATE TABLE " + table + " (id INTEGER PRIMARY KEY, next INTEGER)");
    from += (i ? ", " : "") + table;
    if (i) where += " AND t" + std::to_string(i - 1) + ".next = " + table + ".id";
  }
  const std::string sql = "SELECT t0.id FROM " + from + " WHERE " + where;
  support::Statement statement(database);
  for (auto _ : state) statement.prepare(sql);
  state.SetComplexityN(state.range());
}

BENCHMARK_CAPTURE(prepareChain, fromAKey, "t0.id = 1")
    ->RangeMultiplier(2)
    ->Range(8, 64)
    ->Complexity();
BENCHMARK_CAPTURE(prepareChain, fromAScan, "t0.next > 0")
    ->RangeMultiplier(2)
    ->Range(8, 64)
    ->Complexity();

}  // namespace
