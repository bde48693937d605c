// What the framework's fetch costs: a million rows of two integers, a double and a short text come
// through the driver manager from the test driver, which generates them, and from SQLite's ODBC
// driver, which reads them from a table in memory. The goal is half of SQLite's time in bound
// blocks, no more than its time with SQLGetData, and memory that doesn't grow with the rows.
#include <cstdio>

#include "benchmarks/support/odbc_source.h"

using namespace bench;

namespace {

struct Timing {
  double seconds, checksum;
};

Timing measure(Source& source, const std::string& query, double (*fetch)(SQLHSTMT)) {
  double checksum = 0;
  const double seconds = bestSeconds([&] { checksum = fetch(source.run(query).get()); });
  return {seconds, checksum};
}

// The same rows as the test driver's. With `stepping` SQLite's driver doesn't read them all at
// once.
Timing measureSqlite(double (*fetch)(SQLHSTMT), bool stepping) {
  Source sqlite(std::string("DRIVER=SQLite3;Database=:memory:;StepAPI=") + (stepping ? '1' : '0'));
  sqlite.run("CREATE TABLE series (id INTEGER, amount INTEGER, ratio DOUBLE, label VARCHAR(16))");
  sqlite.run(
      "INSERT INTO series WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
      "WHERE i < 1000000) SELECT i, i * 7 % 1000, i / 4.0, CASE i % 4 WHEN 0 THEN 'north' "
      "WHEN 1 THEN 'east-south-east' WHEN 2 THEN 'south' ELSE 'north-west' END FROM n");
  return measure(sqlite, "SELECT * FROM series", fetch);
}

void report(const char* way, Timing ours, double (*fetch)(SQLHSTMT), double goal) {
  const Timing stepping = measureSqlite(fetch, true);
  if (ours.checksum != stepping.checksum) throw std::runtime_error("the rows differ");
  const double theirs = std::min(stepping.seconds, measureSqlite(fetch, false).seconds);
  std::printf("%-26s %7.1f ms   SQLite %7.1f ms   ratio %.2f (goal %.2f)\n", way,
              1000 * ours.seconds, 1000 * theirs, ours.seconds / theirs, goal);
}

}  // namespace

int main() {
  const std::string query = "SELECT * FROM series(1000000)";
  Source ours("DRIVER=" LIBRARY_FOLDER "/libtestdriver.so");
  inBlocks(ours.run("SELECT * FROM series(1000)").get());
  const long before = peakKilobytes();
  const Timing blocks = measure(ours, query, inBlocks), single = measure(ours, query, rowByRow);
  std::printf("memory for a million rows beyond that for a thousand: %ld KB\n",
              peakKilobytes() - before);
  report("bound blocks of 1000 rows", blocks, inBlocks, 0.5);
  report("row by row, SQLGetData", single, rowByRow, 1);
}
