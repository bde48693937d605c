// What the engine's trace tells of a statement's planning and execution.
#include <gmock/gmock.h>

#include "tests/support/engine_client.h"

namespace {

// Runs statements on a small table and looks for telling pieces of text in the trace that the
// engine writes. A statement's trace is what the file gained while it ran, and the pieces must
// follow each other in the order given. The options leave the cache no memory and blocks of three
// rows, so that sorting, grouping and plain results pass through the disk. The level decides how
// much is traced: the last test takes errors only, the others everything.
constexpr int kErrorsOnly = 1, kEveryLevel = 4;
// Expected numbers depend on this. Blocks of 3 rows make 14 buckets of 40 rows, 13 full ones and
// one with a single row.
constexpr int kRows = 40;

struct Case {
  const char* sql;
  // Pieces of lines are enough, as they are searched for as substrings.
  std::vector<const char*> lines;  // in the order in which they are written
};

// A table of forty rows, and a disk cache to which more than three go.
class TracedDatabase {
 public:
  // Given a provider's library, it connects with block joins on; otherwise the properties stay
  // empty.
  explicit TracedDatabase(int level, const std::string& provider = "")
      : database_(optionsFor(level, provider),
                  {.properties = provider.empty() ? "" : "mode blockjoin"}) {
    database_.execute("CREATE TABLE t (id INTEGER, k INTEGER, d NUMERIC(9,2), s VARCHAR(20))");
    for (int id = 0; id < kRows; ++id) {
      // k repeats after ten rows, so there are ten groups of four, such as the ids 3, 13, 23 and
      // 33 for k 3. The text looks like a date, but February has no 30th, so converting it fails.
      database_.execute("INSERT INTO t VALUES (" + std::to_string(id) + ", " +
                        std::to_string(id % 10) + ", 2, '2021-02-30')");
    }
  }

  // Cuts the file at the size that it had before the statement, which leaves out the inserts and
  // earlier cases. The statement itself must succeed.
  std::string traceOf(const char* sql) {
    const size_t before = platform::readFile(file_).size();
    EXPECT_STREQ(database_.errorOf(sql).what(), "") << sql;
    return platform::readFile(file_).substr(before);
  }

  void check(const std::vector<Case>& cases) {
    for (const auto& [sql, lines] : cases) {
      const std::string trace = traceOf(sql);
      size_t position = 0;
      for (const char* line : lines) {
        const size_t found = trace.find(line, position);
        EXPECT_NE(found, trace.npos) << sql << "\n" << line;
        // The next search starts one character further on, so a piece that is listed twice must
        // occur twice. After a miss the position stays, and the remaining pieces are still
        // checked.
        if (found != trace.npos) position = found + 1;
      }
    }
  }

 private:
  // Called while database_ is being initialized, so it may use only members that are declared
  // before that one.
  support::EngineOptions optionsFor(int level, const std::string& provider) const {
    support::EngineOptions options{.cacheFolder = folder_.path(),
                                   .providerModule = provider,
                                   .traceFile = file_,
                                   .traceOption = level};
    options.config.cacheBlockRows = 3;
    // With no memory for the cache, a result longer than one block has to go to disk.
    options.config.cacheMemoryKilobytes = 0;
    return options;
  }

  // The order of these members matters: the options need the folder and the file, and on
  // destruction the database goes first, while its folder still exists.
  const platform::TemporaryFolder folder_;
  // Created empty, so that its size can be read before anything is traced.
  const std::string file_ = folder_.write("trace", "");
  support::ScratchDatabase database_;
};

TEST(Traces, TellWhatHappensToValues) {
  // 2 / 3 is rounded to twelve digits, and two days after 28 February 2020 is 1 March, as that is
  // a leap year. No k is above 9, so the subquery with k > 99 is empty and the outer query is
  // skipped.
  TracedDatabase(kEveryLevel)
      .check({
          {"SELECT d / 3 FROM t WHERE id = 1",
           {"Original Value:<0.6666", "after rounding:<0.666666666667>"}},
          {"SELECT {d '2020-02-28'} + INTERVAL '2' DAY",
           {"Original datetime:2020-02-28 00:00:00", "New datetime:2020-03-01 00:00:00"}},
          {"SELECT id FROM t WHERE CONCAT('1', '0') = s", {"CONCAT is being pre-evaluated"}},
          {"SELECT id FROM t WHERE CONCAT(s, ' noon') = {d '2021-02-03'}",
           {"syntax error at or after token <noon>.",
            "Error converting the literal value of type:12 to"}},
          {"SELECT CASE WHEN id = 1 THEN UCASE('a') END, CONVERT(k, SQL_DOUBLE) FROM t WHERE id = "
           "1",
           {"scalar function:UCASE was not pre-computed", "CONVERT to type:8"}},
          {"SELECT id FROM t WHERE id IN (SELECT k FROM t WHERE k > 99)",
           {"Detected empty nested subquery.", "Query Processing will be skipped."}},
          {"SELECT id FROM t WHERE k = 1 AND id > 1 AND id < 5",
           {"Rearranging the AND condition", "Transforming conditions into BETWEEN"}},
      });
}

TEST(Traces, CountWhatGoesThroughTheDisk) {
  // In the first sort 14 buckets are merged into 2, and the final pass joins these. HAVING drops
  // no group, since even k 0 has the sum 0 + 10 + 20 + 30 = 60. The plain select ends with a block
  // of one row, as 40 = 13 * 3 + 1.
  TracedDatabase(kEveryLevel)
      .check({
          {"SELECT id FROM t ORDER BY id DESC, k",  // no row continues a run
           {"Starting external sorting...",
            "Order By Clause on 2 columns will be processed for ResultSet:40 rows",
            "ORDER BY will be processed on disk", "stored on disk:1. Order Columns = (2+0)",
            "Total merge passes: 2", "Current pass: 1", "No of buckets:14",
            "Bucket[13]:1 Bucket[14]: 1", "Current pass: 2", "No of buckets:2",
            "Final pass started...", "Final pass ended.", "External sort ended.",
            "Release Block:<1>", "Empty cache file is being removed."}},
          // Most of the groups are found only on disk.
          {"SELECT k, COUNT(*) FROM t GROUP BY k HAVING SUM(id) > 0 ORDER BY 2",
           {"CalResSize=2 HavingCalcResSize=1",
            "Group By Clause on 1 columns will be processed for ResultSet:40 rows",
            "GROUP BY will be processed on disk", "Having = (1) Distinct=0", "(RowCount=4) called.",
            "grouped into 10 sets", "ORDER BY has set function expressions",
            "HAVING will be processed before writing results to disk"}},
          {"SELECT DISTINCT a.id FROM t a, t b WHERE a.id = b.id",
           {"Processing results of Join Stmt.", "DISTINCT will be processed on disk",
            "Order Columns = (0+1). Having = (0) Distinct=1"}},
          {"SELECT id FROM t",
           {"called to write:3 rows to cache", "Total number of data blocks written: 1",
            "Returning 3 rows from cache. More results on disk.", "Total data blocks read: 1",
            "Returning 1 rows from cache. Reached end of results on disk."}},
      });
}

TEST(Traces, SayWhyABlockJoinIsRefused) {
  // The equality allows a block join, a correlated subquery beside it turns that off, and a mere
  // a.id < b.k offers the inner table no expression to join on.
  TracedDatabase(kEveryLevel, LIBRARY_FOLDER "/libtest_provider.so")
      .check({
          {"SELECT a.id FROM t a, t b WHERE a.id = b.k",
           {"BlockJoin will be enabled.", "dam_sort_table_join_rows() Sorting 3 rows completed."}},
          {"SELECT a.id FROM t a, t b WHERE a.id = b.k AND EXISTS (SELECT 1 FROM t WHERE id = a.k)",
           {"Found correlated subquery. BlockJoin will be disabled."}},
          {"SELECT a.id FROM t a, t b WHERE a.id < b.k",
           {"There is no JoinExp on inner table", "outer table hrow=0x"}},
      });
}

// Every log takes errors, so a line for each row would slow down and fill those of all users.
TEST(Traces, CallNoValueAnErrorThatOnlyFailsAComparison) {
  // At this level the text of s, which is neither a real date nor a number, must leave no line,
  // though its conversion fails for row after row.
  TracedDatabase database(kErrorsOnly);
  for (const char* sql :
       {"SELECT id FROM t WHERE CONCAT(s, '') = {d '2021-02-03'}", "SELECT id FROM t WHERE d = s"})
    EXPECT_EQ(database.traceOf(sql), "") << sql;
}

}  // namespace
