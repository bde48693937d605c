// Whole results: a catalog function must take time in proportion to its rows, and saving a result
// as XML must need no memory beyond what the driver's rows take.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "odbc/framework/catalog/testing/scripted_driver.h"
#include "platform/file.h"

namespace odbc {
namespace {

// Times the framework's statements over a scripted driver, whose rows are prepared in memory
// before the timing starts. One benchmark saves a static cursor's result as XML and reports how
// far the process's peak memory rose; the other lists columns through the catalog function,
// fetching all rows and closing the cursor each time.
long peakKilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

void saveAsXml(benchmark::State& state) {
  scripted::Session session;
  session.connection.queries["SELECT"] = {{{u"ID", SQL_INTEGER}, {u"NAME", SQL_VARCHAR, 20}},
                                          scripted::Rows(state.range(0), "123|Anna & Bo")};
  BaseStatement& statement = *session.statement;
  statement.attributes.cursorType = SQL_CURSOR_STATIC;
  statement.execDirect(std::u16string_view(u"SELECT"));
  const platform::TemporaryFolder folder;
  std::u16string path = platform::toUtf16(folder.pathOf("saved.xml"));
  // Read after the execution, so that rows held by then are not counted as the save's. The peak
  // never falls, hence the single iteration and the smaller size first.
  const long before = peakKilobytes();
  for (auto _ : state) {
    if (statement.setStmtAttr(SQL_ATTR_XML_SAVE_FILE, path.data(), SQL_NTS) !=
        ReturnCode::kSuccess) {
      state.SkipWithError("the save failed");
    }
  }
  state.counters["peak grew by KB"] = peakKilobytes() - before;
  state.SetItemsProcessed(state.range(0));
}

void listColumns(benchmark::State& state) {
  scripted::Session session;
  scripted::Rows& rows = session.connection.catalog[CatalogKind::kColumns];
  for (int row = 0; row < state.range(0); ++row) {
    // Twenty columns to a table: row 45 is column C45 of table T2.
    rows.push_back("~|S|T" + std::to_string(row / 20) + "|C" + std::to_string(row) + "|4|INTEGER");
  }
  BaseStatement& statement = *session.statement;
  int64_t fetched = 0;
  for (auto _ : state) {
    statement.columns({}, {}, std::u16string_view(u"T%"), {});
    while (statement.fetch() == ReturnCode::kSuccess) ++fetched;
    statement.freeStmt(SQL_CLOSE);
  }
  state.SetItemsProcessed(fetched);
}

BENCHMARK(saveAsXml)->Arg(10'000)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(listColumns)
    ->RangeMultiplier(10)
    ->Range(1'000, 100'000)
    ->MinTime(0.2)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace odbc

BENCHMARK_MAIN();
