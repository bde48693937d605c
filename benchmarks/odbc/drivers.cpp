// The whole stack beside a driver that users know: the same work goes through unixODBC to a data
// source as `./run dsn` makes it, and to Debian's SQLite ODBC driver on a database file. The
// answers must agree. SQLite's time is the better one of its two ways of fetching.
//
// drivers [WORD] runs only the work whose name has that word.

#include <cstdio>
#include <cstring>
#include <functional>

#include "benchmarks/support/own_source.h"

using namespace bench;

namespace {

constexpr int kRows = 1'000'000;
constexpr int kSmallQueries = 10'000;

struct Work {
  const char* name;
  double goal;
  std::function<double(Source&)> run;  // returns a checksum of the answer
};

auto query(const char* sql, double (*fetch)(SQLHSTMT) = rowByRow) {
  return [=](Source& source) { return fetch(source.run(sql).get()); };
}

double smallQueries(Source& source) {
  double sum = 0;
  for (int i = 0; i < kSmallQueries; ++i) {
    sum += rowByRow(source.run("SELECT * FROM d WHERE id = " + std::to_string(i % kKeys)).get());
  }
  return sum;
}

}  // namespace

int main(int count, char** arguments) {
  const Work works[] = {
      {"insert in arrays of 1,000", 2, [](Source& source) { return load(source, "t", kRows); }},
      {"fetch in bound blocks of 1,000", 0.7, query("SELECT * FROM t", inBlocks)},
      {"fetch by SQLGetData", 1, query("SELECT * FROM t")},
      {"10,000 small queries", 2, smallQueries},
      {"GROUP BY 1,000 keys", 0.5, query("SELECT k, COUNT(*), SUM(v), MAX(s) FROM t GROUP BY k")},
      {"join with 1,000 rows", 0.5,
       query("SELECT COUNT(*), MAX(d.k), SUM(t.v), MAX(d.s) FROM t, d WHERE t.k = d.id")},
  };

  const platform::TemporaryFolder folder;
  const std::string file = "DRIVER=SQLite3;Database=" + folder.pathOf("sqlite.db");
  Source ours(ownConnectString(folder)), sqlite(file), stepping(file + ";StepAPI=1");
  for (Source* source : {&ours, &sqlite}) {
    load(*source, "d", kKeys);
    load(*source, "t", kRows);
  }

  std::printf("%-32s %10s %10s %7s %6s\n", "1,000,000 rows", "ours", "SQLite", "ratio", "goal");
  for (const Work& work : works) {
    if (count > 1 && !std::strstr(work.name, arguments[1])) continue;
    double answer = 0, expected = 0;
    const double mine = bestSeconds([&] { answer = work.run(ours); });
    const double theirs = std::min(bestSeconds([&] { work.run(stepping); }),
                                   bestSeconds([&] { expected = work.run(sqlite); }));
    if (answer != expected) {
      std::printf("%s: the answers differ, %f and %f\n", work.name, answer, expected);
      return 1;
    }
    std::printf("%-32s %7.0f ms %7.0f ms %7.2f %6.1f%s\n", work.name, 1000 * mine, 1000 * theirs,
                mine / theirs, work.goal, mine / theirs > work.goal ? "  missed" : "");
  }
}
