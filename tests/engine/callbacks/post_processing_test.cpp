// The steps that a provider is offered, and keys and sums whose comparison or type it decides.
#include <strings.h>

#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// These tests check how work such as grouping, sorting and summing is shared between engine and
// provider. The provider callback reads or sets an option and offers rows, and the result or the
// offered steps show who did what. Settings that shape the connection come before connect, while
// options on the live connection come after it.
class PostProcessing : public ProbeTest {
 protected:
  void connectWithTable() { connect({"CREATE TABLE t (a INTEGER, s VARCHAR(9))"}); }

  // Ignoring case, the five rows hold two of "a" and three of "b", first met as "A" and "b". Those
  // spellings and counts recur in the expected results.
  Strings onMixedCase(std::string_view sql) {
    return run(sql, [](DAM_HSTMT hstmt) {
      for (const char* s : {"b", "A", "B", "a", "B"}) offer(hstmt, {"1", s});
    });
  }
};

TEST_F(PostProcessing, AStepIsOfferedOnlyIfNoLaterOneUndoesIt) {
  connectWithTable();
  // The second text joins the names of the offered steps. With TOP 2 and ORDER BY only the sort is
  // offered, since cutting to two rows before sorting could lose the right ones; COUNT(*) likewise
  // needs all the rows.
  const char* const cases[][2] = {
      {"SELECT TOP 2 a FROM t", "top"},
      {"SELECT TOP 2 COUNT(*) FROM t", ""},
      {"SELECT TOP 2 a FROM t ORDER BY s", "order"},
      {"SELECT a FROM t ORDER BY a + 1", ""},
      {"SELECT DISTINCT a FROM t ORDER BY a", "distinct"},
      {"SELECT DISTINCT a + 1 FROM t", ""},
      {"SELECT DISTINCT a FROM t GROUP BY a, s ORDER BY a", "group"},
      {"SELECT TOP 2 a FROM t UNION ALL SELECT 1 ORDER BY 1", ""},
  };
  for (const auto& [sql, expected] : cases) {
    std::string offered;
    run(sql, [&](DAM_HSTMT hstmt) {
      for (const auto& [item, name] : {std::pair{DAM_INFO_TOP_ROWS, "top"},
                                       {DAM_INFO_ORDER_BY_COLUMNS, "order"},
                                       {DAM_INFO_GROUP_BY_COLUMNS, "group"},
                                       {DAM_INFO_DISTINCT, "distinct"}}) {
        // The status is ignored and zero means not offered, so an item that is refused without an
        // answer counts the same as one answered with zero.
        int32_t answer = 0;
        dam_getInfo(nullptr, hstmt, item, &answer, sizeof answer, nullptr);
        if (answer) offered += name;
      }
    });
    EXPECT_EQ(offered, expected) << sql;
  }
}

TEST_F(PostProcessing, GroupsThatTheProviderFormsKeepItsOrderUnlessOneIsAskedFor) {
  connectWithTable();
  const auto grouped = [](DAM_HSTMT hstmt) {
    // This tells the engine that the provider does the grouping, so equal keys are offered next to
    // each other: 2, 2, 1. The groups then come out as 2 before 1 unless ORDER BY asks otherwise.
    dam_setOption(DAM_STMT_OPTION, hstmt, DAM_STMT_OPTION_GROUP_BY, DAM_PROCESSING_OFF);
    for (const char* a : {"2", "2", "1"}) offer(hstmt, {a, "x"});
  };
  EXPECT_THAT(run("SELECT a, COUNT(*) FROM t GROUP BY a", grouped), ElementsAre("2|2", "1|1"));
  EXPECT_THAT(run("SELECT a FROM t GROUP BY a ORDER BY a", grouped), ElementsAre("1", "2"));
}

TEST_F(PostProcessing, KeysFollowTheProvidersComparisonAlsoOnDisk) {
  const platform::TemporaryFolder cache;
  const auto caseBlindAnswers = [&] {
    options.cacheFolder = cache.path();
    // No cache memory and blocks of a single row push even these five rows out to the cache
    // folder, so the comparison is also used on keys read back from disk.
    options.config.cacheMemoryKilobytes = 0;
    options.config.cacheBlockRows = 1;
    probe().support.insert(IP_SUPPORT_BLOCK_JOIN);
    connectWithTable();
    dam_setInfo(nullptr, nullptr, DAM_INFO_STRCMP, reinterpret_cast<void*>(&strcasecmp));
    // The lambda returns a bool instead of using EXPECT, because it runs in a child process whose
    // failures the parent sees only through the exit code.
    return onMixedCase("SELECT s, COUNT(*) FROM t GROUP BY s") == Strings{"A|2", "b|3"} &&
           onMixedCase("SELECT COUNT(DISTINCT s) FROM t") == Strings{"2"} &&
           onMixedCase("SELECT COUNT(*) FROM t x, t y WHERE x.s = y.s") == Strings{"13"};
  };
  // The comparison is the whole process's.
  EXPECT_EXIT(_exit(!caseBlindAnswers()), testing::ExitedWithCode(0), "");
}

TEST_F(PostProcessing, MinAndMaxIgnoreTheCaseOption) {
  connectWithTable();
  dam_setOption(DAM_CONN_OPTION, probe().connection, DAM_CONN_OPTION_CASE_IN_STRINGS,
                DAM_CIS_IGNORE_ALL);
  // In byte order A < B < a < b, which gives "A" and "b" as the extremes, while the distinct count
  // folds four spellings into 2.
  EXPECT_THAT(onMixedCase("SELECT MIN(s), MAX(s), COUNT(DISTINCT s) FROM t"), ElementsAre("A|b|2"));
  EXPECT_THAT(onMixedCase("SELECT DISTINCT s FROM t"), ElementsAre("A", "b"));
}

TEST_F(PostProcessing, ValuesOfDifferentTypesAreAddedInTheirCommonType) {
  // A column of any type lets each value bring its own, which CREATE TABLE is not used for here.
  describeTables({{"v", "x", XO_TYPE_ANY}});
  connect();
  const int32_t small = 2;
  const int64_t large = 5'000'000'000;
  const double half = 0.5;
  using Typed = std::vector<std::pair<int, const void*>>;
  const auto over = [&](const Typed& values) {
    return run("SELECT SUM(x), AVG(x), MAX(x) FROM v", [&](DAM_HSTMT hstmt) {
      for (const auto& [type, data] : values) {
        DAM_HROW row = dam_allocRow(hstmt);
        // The size must match the C++ variable behind the pointer: four bytes for int32_t, eight
        // for int64_t and double.
        dam_addValToRow(hstmt, row, dam_getColByNum(hstmt, 0), type, data,
                        type == SQL_INTEGER ? 4 : 8);
        dam_addRowToTable(hstmt, row);
      }
    });
  };
  // The first value is an INTEGER, but the sum of 10000000002 does not fit 32 bits, so the total
  // must widen as larger types arrive. Divided by 3 it is exactly 3333333334.
  EXPECT_THAT(over({{SQL_INTEGER, &small}, {SQL_BIGINT, &large}, {SQL_BIGINT, &large}}),
              ElementsAre("10000000002|3333333334|5000000000"));
  EXPECT_THAT(over({{SQL_INTEGER, &small}, {SQL_DOUBLE, &half}}), ElementsAre("2.5|1.25|2"));
}

TEST_F(PostProcessing, ThePlanCanBeDumped) {
  // The mode and the capture both come before connecting, so that the engine starts with them in
  // force.
  options.config.verboseMode = "11";
  testing::internal::CaptureStdout();
  connectWithTable();
  database->execute("CREATE INDEX i ON t (a)");
  // The lambdas offer no rows, since only the printed plan matters.
  run("SELECT s FROM t WHERE (a = 1 AND s > 'k') OR a = 2 ORDER BY s", [](DAM_HSTMT) {});
  run("SELECT x.s FROM t x, t y WHERE x.a = y.a", [](DAM_HSTMT) {});
  run("SELECT s FROM t WHERE (s > 'k' AND a + 1 = 2) OR s = 'a'", [](DAM_HSTMT) {});
  // Taking the text ends the capture, so failures reported below reach the real output again. The
  // parts are looked for in the output of all the queries, in any order.
  const std::string dumped = testing::internal::GetCapturedStdout();
  for (const char* part : {"ORDER BY processing can only be handled by DAM\n",
                           "  Sub Query:2  **************\nSearch List:\n", "Condition List:1\n",
                           "Join Expression:\n<Empty>\n", "Sub Query has no WHERE expression",
                           "Expanding Expression to make it AND expression:\n"}) {
    EXPECT_THAT(dumped, HasSubstr(part));
  }
}

}  // namespace
