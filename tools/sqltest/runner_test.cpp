// The runner judges all other SQL tests, so it is tried on a database that is not ours.
#include "tools/sqltest/runner.h"

#include <gmock/gmock.h>

#include <sstream>

namespace sqltest {
namespace {

using testing::HasSubstr;

constexpr char kTable[] =
    "statement ok\nCREATE TABLE t(a INTEGER, b TEXT)\n\n"
    "statement count 2\nINSERT INTO t VALUES (2, 'y'), (10, 'x')\n\n";

struct Outcome {
  Counts counts;
  bool succeeded;
  std::string report;
};

// Each call has its own runner and database, so scripts cannot affect each other.
Outcome runAfterTable(const std::string& script, bool allowUnsupported = false) {
  std::ostringstream out;
  Runner runner(out, allowUnsupported);
  runner.run("script", parseScript(kTable + script), *openOdbc("Driver=SQLite3;Database=:memory:"));
  runner.printSummary();
  return {runner.total(), runner.succeeded(), out.str()};
}

// Besides plain results these cover CRLF line ends, a comment within SQL, a missing last newline,
// a hash, and a query without "----", which expects no rows. In the mixed row, char(9, 233) is a
// tab of one byte and a letter of two, hence "a@@@".
TEST(Runner, PassesRightAnswersInEveryForm) {
  for (const char* script : {
           "query IT nosort\nSELECT * FROM t\n----\n2\ny\n10\nx\n",
           "query IT rowsort\r\nSELECT *\r\n# a comment\r\nFROM t\r\n----\r\n10\r\nx\r\n2\r\ny\r\n",
           "query IT valuesort\nSELECT * FROM t\n----\n10\n2\nx\ny",
           "hash-threshold 1\nquery I\nSELECT 1\n----\n1 values hashing to "
           "b026324c6904b2a9cb4b88d6d61c81d1\n",
           "query IRTTTI\nSELECT -0.5, 2, '', NULL, 'a' || char(9, 233), 9007199254740993\n"
           "----\n0\n2.000\n(empty)\nNULL\na@@@\n9007199254740993\n",
           "query I\nSELECT a FROM t WHERE a = 0\n",
           "statement error no such table\nSELECT * FROM u\n",
       }) {
    const Outcome outcome = runAfterTable(script);
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // Two passes come from the table and one from the script.
    EXPECT_EQ(outcome.counts.passed, 3) << script;
  }
}

TEST(Runner, FailsEveryKindOfWrongAnswerAndGoesOn) {
  for (const std::string script : {
           "query I\nSELECT a FROM t\n----\n2\n11\n",
           "query I\nSELECT a FROM t\n----\n10\n2\n",
           "query I\nSELECT a FROM t\n----\n2\n",
           "query I\nSELECT a FROM t\n----\n2\n10\n3\n",
           "query I\nSELECT a FROM t\n",
           "query I\nSELECT 2, 10\n----\n2\n10\n",
           "query I\nSELECT 2\n----\n1 values hashing to b026324c6904b2a9cb4b88d6d61c81d1\n",
           "statement error\nSELECT 1\n",
           "statement error other words\nSELECT * FROM u\n",
           "statement count 1\nDELETE FROM t\n",
           "querry I\nSELECT 1\n",
       }) {
    // Refusals are allowed here, so the failure has to come from a wrong answer. The added
    // statement gives the third pass, which shows that the runner went on.
    const Outcome outcome = runAfterTable(script + "\nstatement ok\nSELECT 1\n", true);
    EXPECT_FALSE(outcome.succeeded) << script;
    EXPECT_EQ(outcome.counts.passed, 3) << script;
    EXPECT_THAT(outcome.report, HasSubstr("script:7: wrong"));
  }
}

// Both queries match their own expected values, so the shared label alone makes the second one
// wrong.
TEST(Runner, QueriesOfOneLabelMustAgree) {
  EXPECT_EQ(runAfterTable("query I nosort same\nSELECT 1\n----\n1\n\n"
                          "query I nosort same\nSELECT 2\n----\n2\n")
                .counts.wrong,
            1);
}

TEST(Runner, ConditionsAndHaltSkipRecords) {
  const Outcome outcome = runAfterTable(
      "skipif other\nskipif LUMEN # why\nstatement ok\nnonsense\n\n"
      "onlyif other\nhalt\n\nonlyif lumen\nstatement ok\nSELECT 1\n\n"
      "halt\n\nstatement ok\nnonsense\n");
  // The passes are the table's two and the "onlyif lumen" statement. The skipped ones are the two
  // with "nonsense": one by its condition, whatever the case of the name, and one after the halt.
  // The skipped halt neither ends the script nor counts.
  EXPECT_THAT(outcome.report, HasSubstr("3 passed, 0 wrong, 0 refused, 2 skipped"));
}

TEST(Runner, RefusalsAreCountedApartAndARefusedChangeEndsTheScript) {
  const std::string script =
      "query I\nSELECT * FROM u\n\nstatement ok\nDELETE FROM u\n\nquery I\nSELECT 1\n----\n2\n";
  EXPECT_FALSE(runAfterTable(script).succeeded);
  const Outcome outcome = runAfterTable(script, true);
  EXPECT_TRUE(outcome.succeeded);
  EXPECT_THAT(outcome.report, HasSubstr("script:10: the script ends here"));
  EXPECT_THAT(outcome.report, HasSubstr("2 passed, 0 wrong, 2 refused, 1 skipped"));
  // Both refusals have the same first line, so they form one group.
  EXPECT_THAT(outcome.report, HasSubstr("2 x HY000"));
}

}  // namespace
}  // namespace sqltest
