// How the work of a join or a subquery grows with its tables. Whoever chooses a wrong way to join
// still gets the right rows, a hundred times later, and only this notices.
//
// Work is counted, not timed. At each step the engine checks whether it has to stop: for a record
// that it reads, a pair that it compares, a call of a provider and a row that comes from one. Under
// a time-out it looks at the clock for that, after 256 steps of its own and after each of a
// provider. So the test counts how often it does.
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <ctime>

#include "sqlengine_provider.h"
#include "tests/support/engine_client.h"

namespace {
int64_t looksAtClock = 0;
}

extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) {
  looksAtClock += clock == CLOCK_MONOTONIC_COARSE;
  return static_cast<int>(syscall(SYS_clock_gettime, clock, time));
}

namespace {

using Database = std::unique_ptr<support::ScratchDatabase>;

constexpr int kFewRows = 500, kManyRows = 4 * kFewRows;
// Four times the rows make four times the work, and a little more where they are sorted. Only a
// condition that tells nothing beforehand has each row compared with each.
constexpr double kLinear = 5.5, kSquare = 17;

struct Case {
  const char* sql;       // behind SELECT COUNT(*)
  const char* way = "";  // what the trace says of it
  double mostGrowth = kLinear;
};

// Tables `a` and `b` in the built-in store. `num` counts their rows, which are in no order.
Database makeStoredTables(const support::EngineOptions& options, int rows) {
  auto database = std::make_unique<support::ScratchDatabase>(options);
  std::string records;
  for (int i = 0; i < rows; ++i) {
    const std::string num = std::to_string(i * 7919 % rows);
    records += "!\"" + num + "\",\"" + num.back() + "\",\"" + num + "\"\n";
  }
  for (const std::string table : {"a", "b"}) {
    database->execute("CREATE TABLE " + table + " (num INTEGER, digit INTEGER, name VARCHAR(9))");
    database->folder.write(table + ".csv", records);
  }
  return database;
}

int64_t workOf(support::Connection& connection, const std::string& sql) {
  support::Statement statement(connection, sql);
  statement.check(connection.engine().api().LFDS_set_stmt_info(
      statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 3600));
  const int64_t before = looksAtClock;
  statement.execute();
  while (statement.fetch()) continue;
  return looksAtClock - before;
}

// `makeTables` gets the engine's options and the number of rows.
template <class MakeTables>
void checkGrowth(const std::vector<Case>& cases, MakeTables makeTables) {
  const platform::TemporaryFolder logs;
  const std::string log = logs.write("trace", "");
  const support::EngineOptions options{.traceFile = log, .traceOption = 2};
  const Database few = makeTables(options, kFewRows), many = makeTables(options, kManyRows);
  for (const auto& [sql, way, mostGrowth] : cases) {
    const size_t traced = platform::readFile(log).size();
    const std::string query = "SELECT COUNT(*) " + std::string(sql);
    const int64_t little = workOf(*few, query), much = workOf(*many, query);
    EXPECT_LE(much, mostGrowth * little) << sql << "\nafter " << little;
    EXPECT_NE(platform::readFile(log).find(way, traced), std::string::npos) << sql << "\n" << way;
  }
}

TEST(Work, GrowsWithStoredTables) {
  checkGrowth(
      {
          {"FROM a, b WHERE b.num = a.num", "its rows are hashed"},
          {"FROM a LEFT JOIN b ON b.num = a.num AND b.digit = a.digit", "its rows are hashed"},
          {"FROM a, b WHERE b.num BETWEEN a.num AND a.num + 1", "its rows are hashed"},
          {"FROM a, b WHERE b.num >= a.num AND a.num + 2 > b.num", "its rows are hashed"},
          {"FROM a, b WHERE b.num = a.num OR b.num = a.digit", "its rows are hashed"},
          {"FROM a, b WHERE b.digit = a.digit AND b.num BETWEEN a.num AND a.num + 1"},
          {"FROM a, b WHERE a.num BETWEEN b.num AND b.num + 1", "the outer rows are hashed"},
          {"FROM a, b WHERE a.num + b.num < 5", "each of its rows is tried", kSquare},
          // By the digit alone, c and a would make a tenth of all pairs.
          {"FROM a, a c, b WHERE c.digit = 1 AND a.digit = c.digit AND b.num = a.num AND b.num = "
           "c.num",
           "rows are joined in another"},
          // A range leaves fewer rows than the digit does.
          {"FROM a, b, a c WHERE b.digit = a.digit AND c.num BETWEEN 400 * a.num AND "
           "400 * a.num + 1",
           "rows are joined in another"},
          // Which leaves one row of b.
          {"FROM b, a c, a WHERE c.digit = b.digit AND b.num = a.num AND a.num = 7 HINT JOIN QUERY "
           "ORDER"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num = a.num)", "its rows are hashed"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num > a.num AND num < a.num + 2)"},
          // Of all pairs with the same digit few are made.
          {"FROM a, b WHERE b.digit = a.digit AND EXISTS (SELECT * FROM a c WHERE num = a.num AND "
           "num < 3)",
           "its rows are hashed"},
          {"FROM a WHERE digit IN (SELECT digit FROM b WHERE num = a.num)", "its rows are hashed"},
          // The first record decides, so few are read.
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num <> a.num)"},
          // One run serves all rows, or all of a digit.
          {"FROM a WHERE num > (SELECT AVG(num) FROM b)"},
          {"FROM a WHERE num = (SELECT MAX(num) FROM b WHERE digit <> a.digit)"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE digit + a.digit > 99)"},
          {"FROM a WHERE digit IN (SELECT num FROM b WHERE digit <> a.digit)"},
      },
      makeStoredTables);
}

// The first thousand items are of few orders. Were there no others, it would be cheaper to join
// each item to all offers of its kind than to the items of its order.
TEST(Work, KnowsThatAnOrderHasFewItems) {
  const platform::TemporaryFolder logs;
  const std::string log = logs.write("trace", "");
  support::ScratchDatabase db({.traceFile = log, .traceOption = 2});
  std::string offers, items;
  for (int i = 0; i < 900; ++i) offers += "!\"" + std::to_string(i % 20) + "\"\n";
  for (int i = 0; i < 30'000; ++i)
    items += "!\"" + std::to_string(i / 3) + "\",\"" + std::to_string(i * 7 % 20) + "\"\n";
  db.execute("CREATE TABLE offer (kind INTEGER)");
  db.execute("CREATE TABLE item (ord INTEGER, kind INTEGER)");
  db.folder.write("offer.csv", offers);
  db.folder.write("item.csv", items);
  const support::Statement prepared(db,
                                    "SELECT COUNT(*) FROM item a, offer o, item b WHERE "
                                    "o.kind = a.kind AND o.kind = b.kind AND a.ord = b.ord");
  EXPECT_NE(platform::readFile(log).find("rows are joined in another"), std::string::npos);
}

TEST(Work, IsNotEstimatedLessForAnEqualityThatFollowsFromOthers) {
  const platform::TemporaryFolder logs;
  const std::string log = logs.write("trace", "");
  const Database db = makeStoredTables({.traceFile = log, .traceOption = 2}, kFewRows);
  std::vector<std::string> estimates;
  for (const std::string further : {"", " AND a.digit = c.digit"}) {
    const size_t traced = platform::readFile(log).size();
    const support::Statement prepared(
        *db,
        "SELECT COUNT(*) FROM a, b, a c, b d WHERE a.digit = b.digit AND b.digit = c.digit "
        "AND c.num < d.num" +
            further);
    const std::string trace = platform::readFile(log);
    const size_t start = trace.find("Beside the result", traced);
    estimates.push_back(trace.substr(start, trace.find('\n', start) - start));
  }
  EXPECT_EQ(estimates[0], estimates[1]);
}

TEST(Work, GrowsWithStoredTablesThatOutgrowMemory) {
  const platform::TemporaryFolder cache;
  checkGrowth(
      {
          {"FROM a, b WHERE b.num = a.num", "both sides are sorted"},
          {"FROM a, b WHERE a.num BETWEEN b.num AND b.num + 1", "the outer rows are hashed"},
          {"FROM a, b WHERE b.num BETWEEN a.num AND a.num + 1", "the outer rows are hashed"},
          {"FROM a, b WHERE b.digit / 5 = a.digit / 5 AND b.num BETWEEN a.num AND a.num + 1"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num = a.num)", "both sides are sorted"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num = a.num AND digit + a.digit > 9)",
           "both sides are sorted"},
          {"FROM a WHERE EXISTS (SELECT * FROM b WHERE num = a.num + 0)", "its rows are indexed"},
          {"FROM a WHERE num IN (SELECT num + 1 FROM b)"},
      },
      [&](support::EngineOptions options, int rows) {
        options.cacheFolder = cache.path();
        options.config.cacheMemoryKilobytes = 32 * rows / kFewRows;
        return makeStoredTables(options, rows);
      });
}

TEST(Work, GrowsWithAProvidersTables) {
  const char* const withoutLookups =
      "mode fetch; support BLOCK_JOIN; info ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND 1;"
      "support -OP_EQUAL; support -OP_GREATER; support -OP_SMALLER; support -OP_BETWEEN";
  const char* const join = "FROM a, b WHERE b.num = a.num";
  const char* const exists = "FROM a WHERE EXISTS (SELECT * FROM b WHERE num = a.num)";
  const std::pair<const char*, std::vector<Case>> all[] = {
      {"mode index",
       {{join, "outer table hrow=0x"}, {exists}, {"FROM a WHERE half IN (SELECT half FROM b)"}}},
      {"mode index+blockjoin", {{join, "in BlockJoinRowset"}}},
      {"mode tablerowset", {{join, "in TableRowset"}}},
      {withoutLookups, {{join, "its rows are hashed"}, {exists, "its rows are hashed"}}},
  };
  for (const auto& [script, cases] : all) {
    SCOPED_TRACE(script);
    checkGrowth(cases, [script = script](support::EngineOptions options, int rows) {
      options.providerModule = LIBRARY_FOLDER "/libtest_provider.so";
      const std::string size = std::to_string(rows);
      return std::make_unique<support::ScratchDatabase>(
          options, support::ConnectOptions{.properties = "series a " + size + "; series b " + size +
                                                         "; " + script});
    });
  }
}

// The values of an IN are searched, which is no step of its own. A provider may replace the
// comparison of texts, for the whole process, and so can count.
TEST(Work, OfAnInGrowsWithItsValues) {
  static int64_t comparisons = 0;
  const auto comparisonsAmong = [](int rows) {
    const Database database = makeStoredTables({}, rows);
    int (*const count)(const char*, const char*) = [](const char* a, const char* b) {
      return ++comparisons, std::strcmp(a, b);
    };
    dam_setInfo(nullptr, nullptr, DAM_INFO_STRCMP, reinterpret_cast<void*>(count));
    comparisons = 0;
    database->rows("SELECT COUNT(*) FROM a WHERE name IN (SELECT name FROM b WHERE num > 9)");
    return comparisons;
  };
  const auto isLinear = [&] {
    const int64_t few = comparisonsAmong(kFewRows), many = comparisonsAmong(kManyRows);
    fprintf(stderr, "%ld comparisons, and then %ld\n", few, many);
    return few > kFewRows && many < kLinear * few;
  };
  EXPECT_EXIT(_exit(!isLinear()), testing::ExitedWithCode(0), "");
}

}  // namespace
