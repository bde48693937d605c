// Views on disk: they outlast the engine, and a failure leaves every other view as it was.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>

#include "tests/support/engine_client.h"
#include "tests/support/full_disk.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Views : public testing::Test {
 protected:
  Views() {
    database.execute("CREATE TABLE t (a INTEGER)");
    database.execute("INSERT INTO t VALUES ((1), (2))");
    database.execute("CREATE VIEW v AS SELECT a FROM t WHERE a > 1");
  }
  std::vector<std::string> listedViews() {
    return database.rows("SELECT table_name FROM lf_tables WHERE table_type = 'VIEW'");
  }

  support::ScratchDatabase database;
  const std::string file = database.folder.pathOf("view.dat");
};

TEST_F(Views, AnotherEngineReadsThemInAReadOnlyFolder) {
  constexpr uid_t kNobody = 65534;
  const uid_t user = geteuid();
  support::Engine engine;
  chmod(file.c_str(), 0444);
  chmod(database.folder.path().c_str(), 0555);
  ASSERT_EQ(seteuid(user == 0 ? kNobody : user), 0);  // permissions don't stop root
  EXPECT_NO_THROW({
    support::Connection connection(engine, {.folder = database.folder.path()});
    EXPECT_THAT(connection.rows("SELECT * FROM v"), ElementsAre("2"));
    EXPECT_NE(connection.errorOf("DROP VIEW v").sqlState, "");
  });
  ASSERT_EQ(seteuid(user), 0);
  chmod(database.folder.path().c_str(), 0700);
}

TEST_F(Views, ADamagedFileIsReportedAndLeftAlone) {
  platform::writeFile(file, "damaged");
  for (const char* sql : {"SELECT * FROM v", "CREATE VIEW w AS SELECT 1", "DROP VIEW v"}) {
    EXPECT_THAT(database.errorOf(sql).message, HasSubstr("Cannot open view data file"));
  }
  EXPECT_EQ(platform::readFile(file), "damaged");
  EXPECT_THAT(listedViews(), ElementsAre("v"));
}

// The smaller limit stops the view file, the larger one the schema rows.
TEST_F(Views, AFullDiskLeavesNothingOfANewView) {
  const std::string bytes = platform::readFile(file);
  for (rlim_t size : {bytes.size(), 2 * bytes.size()}) {
    const auto error = (support::FullDisk(size), database.errorOf("CREATE VIEW w AS SELECT 1"));
    EXPECT_NE(error.sqlState, "");
    EXPECT_EQ(platform::readFile(file), bytes);
    EXPECT_THAT(listedViews(), ElementsAre("v"));
  }
}

// The long view makes the view file the largest, so that one of the limits stops it alone.
TEST_F(Views, DropViewOnAFullDiskSaysWhatItDid) {
  const std::string text(20'000, 'x');
  database.execute("CREATE VIEW big AS SELECT a FROM t WHERE 'y' <> '" + text + "'");
  for (rlim_t size : {size_t{1}, text.size()}) {
    const auto error = (support::FullDisk(size), database.errorOf("DROP VIEW v"));
    EXPECT_EQ(listedViews().size(), error.sqlState.empty() ? 1u : 2u) << size;
    EXPECT_THAT(database.rows("SELECT /* LF_SubQueryTransform=0 */ * FROM big"),
                ElementsAre("1", "2"));
  }
  EXPECT_THAT(listedViews(), ElementsAre("big"));
}

TEST_F(Views, OneThatCouldNotBeReadIsNotStored) {
  std::string sql = "CREATE VIEW w AS SELECT a FROM t WHERE a=0";
  while (sql.size() < 14'000) sql += " OR a=0";  // three times as long when it is rebuilt
  EXPECT_THAT(database.errorOf(sql).message, HasSubstr("32768"));
  EXPECT_THAT(listedViews(), ElementsAre("v"));
}

// What a process leaves that is killed between the two steps of CREATE VIEW or DROP VIEW.
TEST_F(Views, ATextWithoutItsRowsGivesWayToANewView) {
  const std::string bytes = platform::readFile(file);
  database.execute("DROP VIEW v");
  platform::writeFile(file, bytes);
  EXPECT_EQ(database.errorOf("SELECT * FROM v").sqlState, "42S02");
  database.execute("CREATE VIEW v AS SELECT a FROM t WHERE a = 1");
  EXPECT_THAT(database.rows("SELECT * FROM v"), ElementsAre("1"));
}

}  // namespace
