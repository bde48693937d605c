// Results that don't fit into memory: the answer is the same, and a failure is a failure.
#include <gmock/gmock.h>

#include <filesystem>
#include <random>
#include <thread>

#include "tests/engine/execution/faulty_disk.h"
#include "tests/support/engine_client.h"
#include "tests/support/full_disk.h"

namespace {

using support::EngineOptions;
using testing::HasSubstr;
using testing::IsEmpty;
using Direction = FaultyDisk::Direction;
namespace fs = std::filesystem;

// The tests run queries in sessions whose cache settings are small enough to send rows to disk,
// and compare the answers with those of database_, which reads the same tables under its own
// settings. FaultyDisk counts, shortens, delays or fails the transfers on the way, and the
// process's open descriptors show when the cache has a file. Several tests have numbers worked out
// from this row count, so a change here must be carried through to them.
constexpr int kRows = 1500;

class LargeResultsTest : public testing::Test {
 protected:
  // A connection of its own to the test's tables.
  struct Session {
    // The connection is built from the engine, so the engine has to be declared first; it is then
    // also destroyed last.
    support::Engine engine;
    support::Connection connection;
    Session(const EngineOptions& options, const std::string& folder)
        : engine(options), connection(engine, {.folder = folder}) {}
  };

  LargeResultsTest() {
    database_.execute("CREATE TABLE t (id INTEGER, k INTEGER, v DOUBLE, s VARCHAR(2000))");
    // The fixed seed gives the same table in every run, so a failure can be repeated.
    std::mt19937 random(1);
    std::string records;
    for (int id = 0; id < kRows; ++id) {
      // Every fiftieth row, 30 in all, has an empty k; the others share 300 values, so joins and
      // groups on k find several rows for a value.
      const std::string k = id % 50 ? std::to_string(random() % 300) : "";
      // Ids 0, 100, 200 and so on get 1900 characters, the others 0 to 5.
      // TheFileHasTheSizesOfTheSettings relies on row 100 being a long one.
      const size_t length = id % 100 ? random() % 6 : 1900;  // some are longer than a block
      const std::string s(length, static_cast<char>('a' + random() % 26));
      records += "!\"" + std::to_string(id) + "\",\"" + k + "\",\"" +
                 std::to_string(random() % 40) + "\",\"" + s + "\"\n";
    }
    database_.folder.write("t.csv", records);
  }

  Session session(const EngineOptions& options) { return {options, database_.folder.path()}; }

  // A test that steers by one of the two limits passes 0, or a row count far above kRows, for the
  // other. The data block of 1 KB is smaller than the long strings, so such a row can't fit into
  // one block.
  EngineOptions cacheOf(int rows, int kilobytes) const {
    EngineOptions options{.cacheFolder = cache_.path()};
    options.config.cacheBlockRows = rows;
    options.config.cacheMemoryKilobytes = kilobytes;
    options.config.cacheDataBlockKilobytes = 1;
    options.config.cacheInitialMegabytes = options.config.cacheIncrementMegabytes = 1;
    return options;
  }

  // The cache's files have no names, so they show only as descriptors.
  std::vector<uintmax_t> cacheFileSizes() const {
    std::vector<uintmax_t> sizes;
    // A descriptor may be closed between being listed and being read. With an error code the link
    // then comes back empty and is passed over, where the other overload would throw.
    std::error_code gone;
    for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
      if (fs::read_symlink(entry, gone).string().starts_with(cache_.path()))
        sizes.push_back(fs::file_size(entry));
    }
    return sizes;
  }
  int openCacheFiles() const { return static_cast<int>(cacheFileSizes().size()); }

  static void setTimeOut(const Session& session, support::Statement& statement, int seconds) {
    statement.check(session.engine.api().LFDS_set_stmt_info(
        statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, seconds));
  }

  support::ScratchDatabase database_;
  platform::TemporaryFolder cache_;
};

TEST_F(LargeResultsTest, TheAnswerDoesNotDependOnTheCache) {
  const std::string inOrder[] = {
      "SELECT * FROM t ORDER BY k DESC, s",           // ties keep the order of the table
      "SELECT id FROM t ORDER BY MOD(id, 700) / 10",  // in order for long, with ties
      "SELECT DISTINCT s FROM t",
      "SELECT id, COUNT(k) FROM t GROUP BY id",
      "SELECT a.id, b.k FROM t a LEFT JOIN t b ON b.id = a.id * 2 ORDER BY 1",
      "SELECT id FROM t a WHERE EXISTS (SELECT * FROM t WHERE t.k = a.id) ORDER BY 1",
      "SELECT id FROM t a WHERE NOT EXISTS (SELECT * FROM t WHERE t.k = a.k AND v > 30) ORDER BY 1",
      "SELECT id FROM t a WHERE NOT EXISTS (SELECT s FROM t WHERE t.k + 1 = a.k AND t.v > a.v)",
      "SELECT id FROM t a WHERE id < 200 AND v = (SELECT MAX(v) FROM t WHERE t.s = a.s)",
      "SELECT k FROM t GROUP BY k",
      "SELECT k, COUNT(*), SUM(v), MIN(s), MAX(s), AVG(id) FROM t GROUP BY k",
      "SELECT s, COUNT(k) FROM t GROUP BY s HAVING SUM(v) > 90 ORDER BY MAX(id) DESC",
      "SELECT DISTINCT k, COUNT(*) FROM t GROUP BY k ORDER BY 2, 1",
      "SELECT a.id, b.id, b.s FROM t a, t b WHERE a.k = b.k AND a.v < b.v ORDER BY 1, 2",
      "SELECT a.id, b.id FROM t a, t b WHERE a.k = b.v AND b.id < 90 ORDER BY 1, 2",
      "SELECT a.id, b.id FROM t a LEFT JOIN t b ON b.k = a.k AND b.v > a.v + 30 ORDER BY 1, 2",
      "SELECT a.id, b.id FROM t a LEFT JOIN t b ON b.id < a.id AND b.v = 7 WHERE a.id < 200 ORDER "
      "BY 1, 2",
      "SELECT a.id, c.id FROM t a, t b, t c WHERE a.id = b.k AND c.k = b.id AND a.v = 3 ORDER BY "
      "1, 2",
      "SELECT t.id, g.cnt FROM t, (SELECT k, COUNT(*) AS cnt FROM t GROUP BY k) g WHERE g.k = t.v "
      "ORDER BY 1",
      "SELECT id FROM t a WHERE id < 30 AND v < (SELECT MAX(v) FROM t b WHERE b.k = a.k) ORDER BY "
      "1",
      "SELECT a.id, b.id FROM t a, t b WHERE MOD(a.id, 2) = MOD(b.id, 2) AND b.id BETWEEN a.k AND "
      "a.k + 1 ORDER BY 1, 2",
      "SELECT a.id, b.id FROM t a, t b WHERE MOD(a.id, 2) = MOD(b.id, 2) AND a.k BETWEEN b.id AND "
      "b.id + 1 ORDER BY 1, 2",
      "SELECT id FROM t a WHERE id NOT IN (SELECT k FROM t WHERE t.v = a.v AND k IS NOT NULL)",
      "SELECT k, s FROM t UNION SELECT id, s FROM t ORDER BY 2 DESC, 1",
      "SELECT k FROM t UNION SELECT id FROM t UNION ALL SELECT TOP 90 k FROM t",
      "SELECT COUNT(*), SUM(k) FROM t UNION ALL SELECT k, id FROM t",
      "SELECT TOP 40 id, s FROM t ORDER BY k DESC, v",
      "SELECT TOP 400 id FROM t ORDER BY v",
      "SELECT DISTINCT k, v FROM t ORDER BY v DESC, k",
      "SELECT k, COUNT(*) FROM t a GROUP BY k HAVING COUNT(*) > (SELECT MIN(v) FROM t b WHERE "
      "b.id = a.k)",
  };
  // With 3 rows to a block nearly every query overflows by count. The limit of 10000 rows is never
  // reached by a table of 1500, so in the second session the 24 KB decide.
  Session byRows = session(cacheOf(3, 0)), byBytes = session(cacheOf(10000, 24));
  // Here a subquery's table is too large to be hashed, but its index stays in memory.
  Session roomy = session(cacheOf(10000, 256));
  for (const std::string& sql : inOrder) {
    const std::vector<std::string> expected = database_.rows(sql);
    // An answer of a few rows or none would agree too easily and would hardly touch the cache.
    EXPECT_GT(expected.size(), 10u) << sql;
    // The order is compared as well, also for queries without ORDER BY. EXPECT_TRUE keeps a
    // failure from printing thousands of rows, as EXPECT_EQ would.
    EXPECT_TRUE(byRows.connection.rows(sql) == expected) << sql;
    EXPECT_TRUE(byBytes.connection.rows(sql) == expected) << sql;
    EXPECT_TRUE(roomy.connection.rows(sql) == expected) << sql;
  }
}

TEST_F(LargeResultsTest, AllThatAQueryFindsIsInsertedOrNothing) {
  database_.execute("CREATE TABLE copies (id INTEGER, k INTEGER, v DOUBLE, s VARCHAR(2000))");
  Session small = session(cacheOf(3, 0));
  EXPECT_EQ(small.connection.execute("INSERT INTO copies SELECT * FROM t"), kRows);
  EXPECT_TRUE(database_.rows("SELECT * FROM copies") == database_.rows("SELECT * FROM t"));
  // The statement reads the table it adds to. It must see only the 1500 rows that were there at
  // its start, or the count would be higher.
  EXPECT_EQ(small.connection.execute("INSERT INTO copies SELECT id, k, v, s FROM copies"), kRows);
  // The last row is too large.
  EXPECT_EQ(small.connection.errorOf("INSERT INTO copies (id) SELECT id * 1432748 FROM t").sqlState,
            "22003");
  // The two successful inserts make 3000 rows; any more would be left over from the failed one.
  EXPECT_THAT(database_.rows("SELECT COUNT(*) FROM copies"),
              testing::ElementsAre(std::to_string(2 * kRows)));
}

// The second way to write each condition leaves nothing to look up.
TEST_F(LargeResultsTest, ARangeBesideAnEqualityFindsWhatComparingAllPairsDoes) {
  // Both forms of a pair mean the same: for a.k = 10, the first accepts b.id from 10 to 13, just
  // where the difference is 0 to 3.
  for (const auto& [lookedUp, compared] :
       {std::pair{"b.id BETWEEN a.k AND a.k + 3", "b.id - a.k BETWEEN 0 AND 3"},
        {"a.k BETWEEN b.id AND b.id + 3", "a.k - b.id BETWEEN 0 AND 3"},
        {"b.k > a.v + 280", "b.k - a.v > 280"},
        {"(b.id = a.k OR b.k = a.id)", "(b.id - a.k = 0 OR b.k - a.id = 0)"}}) {
    // The equality splits the table into groups within which the range has to search: two of 750
    // rows for MOD 2, thirty of 50 rows for MOD 30. The left join also has to keep the rows of a
    // that find no partner.
    for (const std::string join :
         {"SELECT a.id, b.id FROM t a LEFT JOIN t b ON MOD(a.id, 2) = MOD(b.id, 2) AND ",
          "SELECT a.id, b.id FROM t a, t b WHERE MOD(a.id, 30) = MOD(b.id, 30) AND "}) {
      const std::vector<std::string> expected = database_.rows(join + compared + " ORDER BY 1, 2");
      EXPECT_GT(expected.size(), 10u) << compared;
      EXPECT_TRUE(database_.rows(join + lookedUp + " ORDER BY 1, 2") == expected) << lookedUp;
    }
    const std::string none =
        "SELECT id FROM t a WHERE NOT EXISTS (SELECT * FROM t b WHERE MOD(a.id, 2) = MOD(b.id, 2) "
        "AND ";
    EXPECT_TRUE(database_.rows(none + lookedUp + ")") == database_.rows(none + compared + ")"));
  }
  // A range that fails for rows which another condition leaves out, on either side.
  for (const char* condition : {"a.id = b.v - 100 AND a.k > 1 / (b.id - b.id)",
                                "a.id = b.v - 100 AND b.k > 1 / MOD(a.id, 2)",
                                "a.id - b.id > 9999 AND a.k > 1 / MOD(b.id, 2)"}) {
    // No pair meets the first condition: b.v - 100 lies between -100 and -61, and ids differ by
    // 1499 at most, never by more than 9999. The division by zero beside it must therefore not
    // surface as an error.
    EXPECT_EQ(database_.rows(std::string("SELECT COUNT(*) FROM t a, t b WHERE ") + condition),
              std::vector<std::string>{"0"})
        << condition;
  }
  // Here the equality does hold for pairs with an even b.id, so the division by zero belongs to
  // the answer and has to be reported.
  EXPECT_THROW(database_.rows("SELECT id FROM t a, t b WHERE a.v = b.v AND a.k > 1 / MOD(b.id, 2)"),
               support::EngineError);
}

TEST_F(LargeResultsTest, StatementsShareOneFileThatGoesWithTheLast) {
  Session large = session(cacheOf(0, 200));
  const std::string sorted = "SELECT a.id, b.s FROM t a, t b WHERE a.k = b.k ORDER BY 2, 1";
  {
    support::Statement fits(large.connection, "SELECT id FROM t ORDER BY k");
    fits.execute();
    // Two numbers for each of 1500 rows stay below the 200 KB, so sorting them opens no file.
    EXPECT_EQ(openCacheFiles(), 0);

    support::Statement first(large.connection, sorted);
    // A sorted result is complete before its first row is given, so execute can tell the full
    // number of rows, which is checked against the fetched ones below.
    const int64_t announced = first.execute();
    {
      support::Statement second(large.connection, sorted);
      second.execute();
      ASSERT_TRUE(second.fetch());
      // Both statements have rows on disk at this point, yet there is one descriptor. The second
      // then ends after a single fetch, and the file must stay for the first.
      EXPECT_EQ(openCacheFiles(), 1);
    }
    // This run writes and releases its own rows while the first statement still has unread ones,
    // which must come out unchanged afterwards.
    const std::vector<std::string> rows = large.connection.rows(sorted);
    EXPECT_TRUE(first.rows() == rows);
    EXPECT_EQ(announced, static_cast<int64_t>(rows.size()));
  }
  // The session is still open here; the end of its last statement is enough to close the file.
  EXPECT_EQ(openCacheFiles(), 0);
  EXPECT_TRUE(fs::is_empty(cache_.path()));
}

TEST_F(LargeResultsTest, ACursorGivesItsFirstRowsAtOnceAndKeepsNone) {
  Session large = session(cacheOf(200, 0));
  for (const char* sql :
       {"SELECT id FROM t", "SELECT id FROM t UNION ALL SELECT TOP 150 k FROM t"}) {
    support::Statement statement(large.connection, sql);
    for (const int timeOut : {0, 600}) {
      setTimeOut(large, statement, timeOut);
      // The queries have 1500 and 1650 rows, so a result of 100 shows that execute returned before
      // finding them all. The time-out must not change that.
      EXPECT_EQ(statement.execute(), 100);
      EXPECT_TRUE(statement.rows() == database_.rows(sql));
      // All rows have been read by now, many more than the 200 of a block, and still none went to
      // disk.
      EXPECT_EQ(openCacheFiles(), 0);
    }
  }
}

TEST_F(LargeResultsTest, TheFileHasTheSizesOfTheSettings) {
  constexpr uintmax_t kMegabyte = 1 << 20;
  EngineOptions options = cacheOf(100, 0);
  options.config.cacheInitialMegabytes = 2;
  options.config.cacheIncrementMegabytes = 3;
  options.config.cacheMaxMegabytes = 5;
  options.config.cacheDataBlockKilobytes = 4;
  size_t largestTransfer = 0;
  // This disk only watches: it lets each transfer through whole and notes the largest. It is
  // declared before the session so that the rule and what it captures outlive the engine's use of
  // them.
  const FaultyDisk disk(cache_.path(), [&](Direction, size_t size) {
    largestTransfer = std::max(largestTransfer, size);
    return size;
  });
  Session large = session(options);
  // Row 100 of a is joined to the first rows of b, giving that many copies of a string of 1900
  // characters. The sizes are taken while the statement lives, since its end would close the file.
  const auto sizesFor = [&](int rows) {  // of nearly 2 KB each
    support::Statement statement(
        large.connection,
        "SELECT COUNT(s) FROM (SELECT TOP 9999 a.s FROM t a, t b WHERE a.id = 100 AND b.id < " +
            std::to_string(rows) + ") d");
    statement.execute();
    return cacheFileSizes();
  };
  EXPECT_THAT(sizesFor(100), IsEmpty());
  // One row more than a block holds brings the file into being at its initial 2 MB.
  EXPECT_THAT(sizesFor(101), testing::ElementsAre(2 * kMegabyte));
  // 1500 strings of 1900 characters are 2850000 bytes, more than the initial 2097152. One
  // increment of 3 MB follows, which also reaches the maximum of 5.
  EXPECT_THAT(sizesFor(kRows), testing::ElementsAre(5 * kMegabyte));
  // However much is to be written, a single transfer moves no more than one data block of 4 KB.
  EXPECT_EQ(largestTransfer, 4096u);
}

TEST_F(LargeResultsTest, ShortTransfersAreCompleted) {
  // Rounding up lets a request for a single byte succeed. With size / 2 it would move nothing, and
  // the last byte of a block would never arrive.
  const FaultyDisk disk(cache_.path(), [](Direction, size_t size) { return (size + 1) / 2; });
  const std::string sql = "SELECT * FROM t ORDER BY s";
  EXPECT_TRUE(session(cacheOf(400, 0)).connection.rows(sql) == database_.rows(sql));
}

// Fails transfers all along each way to the disk, while another statement has rows in the file.
TEST_F(LargeResultsTest, AFailedTransferFailsItsStatementAndNoOther) {
  constexpr int kPlaces = 5;
  Session large = session(cacheOf(20, 0));
  const std::string kept = "SELECT id, s FROM t WHERE id < 150 ORDER BY s";
  support::Statement other(large.connection, kept);
  // This runs before any disk is set up, so its rows reach the file without faults.
  other.execute();
  for (const char* sql :
       {"SELECT * FROM t WHERE id < 300 ORDER BY s",
        "SELECT k, MAX(s) FROM t WHERE id < 300 GROUP BY k",
        "SELECT a.s, b.s FROM t a, t b WHERE a.k = b.k AND a.id < 150 AND b.id < 150"}) {
    for (const auto& [faulty, cause] : {std::pair{Direction::kWrite, "Disk Cache file write error"},
                                        {Direction::kRead, "Disk Cache File read error"}}) {
      // The count starts at 0 and so never equals -1: the first run of each query goes through and
      // only counts its transfers.
      int transfers = 0, failing = -1;
      const FaultyDisk disk(cache_.path(), [&](Direction direction, size_t size) -> ssize_t {
        // Transfers in the other direction aren't counted, as the first test ends the condition
        // early. Since the count moves on, just one transfer fails in a run.
        if (direction != faulty || transfers++ != failing) return size;
        return failing % 2 ? -1 : 0;  // an error, or nothing moved
      });
      large.connection.rows(sql);
      const int all = transfers;
      // With at least six transfers the places below are all different.
      ASSERT_GT(all, kPlaces) << sql;
      for (int place = 0; place <= kPlaces; ++place) {
        transfers = 0;
        // The places are spread from the first transfer to the last: with 12 in all, they are 0,
        // 2, 4, 6, 8 and 11. Of these only 11 is odd and gives an error; the others move nothing.
        failing = (all - 1) * place / kPlaces;
        EXPECT_THAT(large.connection.errorOf(sql).message, HasSubstr(cause)) << failing << sql;
      }
    }
  }
  // Its rows shared the file with all the failed statements and must be intact.
  EXPECT_TRUE(other.rows() == database_.rows(kept));
}

class CacheFailureTest : public LargeResultsTest {
 protected:
  // Expects the cause in the error's message and the text of `then` in what(). Afterwards the file
  // must be closed and the same connection must still answer a query that needs no sort.
  void expectFailure(const EngineOptions& options, const std::string& cause,
                     const std::string& then) {
    Session large = session(options);
    // With 40 values of v, about 1500 * 1500 / 40 = 56250 pairs match, far more than 200 KB can
    // hold.
    const support::EngineError error = large.connection.errorOf(
        "SELECT a.id, b.id, a.s FROM t a, t b WHERE a.v = b.v ORDER BY 3, 2");
    EXPECT_THAT(error.message, HasSubstr(cause));
    EXPECT_THAT(error.what(), HasSubstr(then));
    EXPECT_EQ(openCacheFiles(), 0);
    EXPECT_EQ(large.connection.rows("SELECT COUNT(*) FROM t").at(0), std::to_string(kRows));
  }
};

TEST_F(CacheFailureTest, AMissingFolder) {
  EngineOptions options = cacheOf(0, 200);
  options.cacheFolder = cache_.pathOf("missing");
  expectFailure(options, "Error opening disk cache file", "Error initializing the disk cache");
}

TEST_F(CacheFailureTest, TheSizeLimit) {
  EngineOptions options = cacheOf(0, 200);
  // The file already starts with 1 MB, so the first attempt to enlarge it meets the limit.
  options.config.cacheMaxMegabytes = 1;
  expectFailure(options, "size limit has reached", "Error in external sort process");
}

TEST_F(CacheFailureTest, AFullDisk) {
  // 3 << 19 is 1572864, a megabyte and a half: between the file's initial 1 MB and the 2 MB it
  // would have after one increment.
  const support::FullDisk disk(3 << 19);
  expectFailure(cacheOf(0, 200), "write error: Cannot write", "Error in external sort process");
}

TEST_F(LargeResultsTest, ACancelIsNoticedInsideTheMerge) {
  Session large = session(cacheOf(100, 0));
  support::Statement statement(large.connection, "SELECT id FROM t ORDER BY s");
  statement.execute();
  // One row is fetched first, so the cancel arrives with the result partly read and the rest still
  // to be merged.
  ASSERT_TRUE(statement.fetch());
  statement.check(large.engine.api().LFDS_cancel(large.connection.handle(), statement.handle()));
  EXPECT_THAT([&] { statement.rows(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("Query is cancelled")));
  // The cancel ends only that run; the same statement can be executed again and finds all rows.
  EXPECT_EQ(statement.execute(), kRows);
}

// Only a merge reads from the disk here.
TEST_F(LargeResultsTest, ATimeOutIsNoticedInsideTheMerge) {
  Session large = session(cacheOf(20, 0));
  support::Statement statement(large.connection, "SELECT id FROM t ORDER BY k");
  setTimeOut(large, statement, 1);
  bool merging = false;
  const FaultyDisk disk(cache_.path(), [&](Direction direction, size_t size) {
    // Only the first read sleeps, and a write leaves the flag alone. The 1100 ms exceed the
    // time-out of one second, so it has surely run out when the merge goes on.
    if (direction == Direction::kRead && !std::exchange(merging, true))
      std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    return size;
  });
  EXPECT_THAT([&] { statement.execute(); },
              testing::ThrowsMessage<support::EngineError>(testing::StartsWith("HYT00")));
  // The statement still exists, so it is the failure itself that has to release the file.
  EXPECT_EQ(openCacheFiles(), 0);
}

TEST_F(LargeResultsTest, LongChainsOfConditionsNeedNoDeepRecursion) {
  EngineOptions options;
  // The chain alone has 30000 * 11 = 330000 characters, hence a limit of its own for the query's
  // size.
  options.config.queryMaxSize = 1 << 20;
  std::string list = "1", chain = "id >= 0";
  for (int i = 0; i < 30000; ++i) {
    // These values start at 1500, just above the largest id, so 1 stays the only one in the list
    // that matches a row.
    list += ", " + std::to_string(kRows + i);
    // v is never negative, so each condition holds and none of them lets the evaluation stop
    // early.
    chain += " AND v > -1";
  }
  Session large = session(options);
  EXPECT_THAT(large.connection.rows("SELECT id FROM t WHERE id < 3 AND id IN (" + list + ")"),
              testing::ElementsAre("1"));
  EXPECT_THAT(large.connection.rows("SELECT id FROM t WHERE id < 3 AND NOT (" + chain + ")"),
              IsEmpty());
  // Of the ids 0, 1 and 2 only 1 is in the list, so two rows go.
  EXPECT_EQ(large.connection.execute("DELETE FROM t WHERE id < 3 AND id NOT IN (" + list + ")"), 2);
}

}  // namespace
