// A distributed data source, through the whole driver, beside PostgreSQL's own driver on a table of
// a million rows.
#include "benchmarks/support/odbc_source.h"
#include "benchmarks/support/timing.h"
#include "tests/support/databases/database_servers.h"

namespace {

// Fills tables in PostgreSQL and SQLite, then times queries over them, for the most part against
// PostgreSQL's own driver. fetching turns a query into work that compare can run, and side also
// checks that both drivers delivered the same checksum. The servers must be filled and both ini
// files written before the sources connect.
constexpr int kRuns = 3;

// The work runs later and holds source and checksum by reference, so both must outlive it; the
// text of the query is copied. Each run overwrites checksum.
Work fetching(bench::Source& source, const std::string& sql, double& checksum) {
  return [&source, sql, &checksum] { checksum = bench::inBlocks(source.run(sql).get()); };
}

}  // namespace

int main() {
  const support::DatabaseServers servers;
  // The key of a bill is its id in hexadecimal, padded to 32 digits, so a key can be computed from
  // an id. The state follows from id % 3: id 3 is 'open', 1 is 'paid' and 2 is 'lost'.
  servers.execute(
      "pg", {"CREATE TABLE big (id INTEGER PRIMARY KEY, k INTEGER, v FLOAT8, s VARCHAR(20))",
             "INSERT INTO big SELECT i, i % 1000, i / 4.0, 'name' || i FROM "
             "generate_series(1, 1000000) i",
             "CREATE TYPE state AS ENUM ('open', 'paid', 'lost')",
             "CREATE TABLE bills AS SELECT big.*, CAST(lpad(to_hex(id), 32, '0') AS UUID) AS key, "
             "(enum_range(CAST(NULL AS state)))[id % 3 + 1] AS state, id % 2 = 0 AS paid "
             "FROM big",
             "ALTER TABLE bills ADD PRIMARY KEY (id), ADD UNIQUE (key)", "VACUUM ANALYZE bills",
             "VACUUM ANALYZE big"});
  // The ids in few are 997 to 997,000, so each has a row in big. Every one gets 200 visits, all on
  // the same day, because the day depends only on the rowid: 200,000 rows.
  servers.execute("lite",
                  {"CREATE TABLE few (id INTEGER)",
                   "WITH RECURSIVE s(i) AS (SELECT 1 UNION SELECT i + 1 FROM s WHERE i < 1000) "
                   "INSERT INTO few SELECT i * 997 FROM s",
                   "CREATE TABLE visits (bill INTEGER, day DATE)",
                   "INSERT INTO visits SELECT a.id, date('2024-01-01', (a.rowid % 366) || ' days') "
                   "FROM few a, (SELECT 1 FROM few LIMIT 200)"});
  const platform::TemporaryFolder folder;
  folder.write("databases.ini", servers.sections());
  const std::string host = folder.write(
      "bremdm.ini",
      "[DataModel]\nVersion=1536\n[Service_0]\nServiceName=Local\nServiceType=10\n"
      "ServiceEngineJoinBlockSize=1000\n[DataSource_0]\nServiceName=Local\nDataSourceName=Default\n"
      "DataSourceIPType=LFDQP\nDataSourceIPSchemaPath=.\nDataSourceLogonMethod=Anonymous\n");
  bench::Source ours("DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" + host);
  bench::Source theirs(servers.connectString("pg"));

  double ourSum = 0, theirSum = 0;
  const auto side = [&](const char* what, const std::string& sql) {
    compare(what, fetching(ours, sql, ourSum), "PostgreSQL's driver",
            fetching(theirs, sql, theirSum), kRuns);
    // The works handed to compare fill the sums, so they can be checked only after it.
    if (ourSum != theirSum) throw std::runtime_error("the rows differ");
  };
  side("GROUP BY, pushed", "SELECT k, COUNT(*), SUM(v), MIN(s) FROM big GROUP BY k");
  side("GROUP BY an ENUM", "SELECT COUNT(*), MIN(id), SUM(v), state FROM bills GROUP BY state");
  std::string keys;
  for (int i = 1; i <= 700; ++i) {
    char key[40];
    // Matches the keys of bills: i = 1 gives 1409, which ends in 581. The largest id, 986,300, is
    // still below a million, so every key finds a row.
    std::snprintf(key, sizeof key, "'00000000-0000-0000-0000-%012x'", i * 1409);
    keys += (keys.empty() ? "" : ", ") + std::string(key);
  }
  side("a list of 700 UUIDs", "SELECT id, k, v, s FROM bills WHERE key IN (" + keys + ")");
  // Taken after the earlier queries, so that the growth printed leaves out what they had already
  // needed.
  const long before = bench::peakKilobytes();
  side("a million rows", "SELECT * FROM big");
  std::printf("%-44s %9ld KB\n", "growth of the peak memory meanwhile",
              bench::peakKilobytes() - before);
  compare("1,000 rows of SQLite joined to them by key",
          fetching(ours, "SELECT big.* FROM few, big WHERE big.id = few.id", ourSum),
          "fetching them all", fetching(theirs, "SELECT * FROM big", theirSum), kRuns);
  // The week selects 21 ids of few, and 12 of them are even and so paid. With 200 visits each,
  // that makes 2,400 rows.
  const std::string paid =
      "SELECT b.id, k, b.v, s FROM bills b, visits t WHERE b.id = bill AND paid = 1 AND "
      "day BETWEEN '2024-03-01' AND '2024-03-07'";
  compare(
      "paid bills of a week's visits", fetching(ours, paid, ourSum), "the week first, by a hint",
      fetching(ours,
               "SELECT b.id, k, b.v, s FROM visits t, bills b WHERE b.id = bill AND paid = 1 AND "
               "day BETWEEN '2024-03-01' AND '2024-03-07' HINT JOIN QUERY ORDER",
               theirSum),
      kRuns);
}
