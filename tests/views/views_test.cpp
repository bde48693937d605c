// Views on disk: they outlast the engine, and a failure leaves every other view as it was.
#include <gmock/gmock.h>
#include <sys/stat.h>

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

TEST_F(Views, AnotherEngineReadsThemWithoutWriting) {
  struct stat before, after;
  stat(file.c_str(), &before);
  support::Engine engine;
  support::Connection connection(engine, {.folder = database.folder.path()});
  EXPECT_THAT(connection.rows("SELECT * FROM v"), ElementsAre("2"));
  stat(file.c_str(), &after);
  EXPECT_EQ(std::tie(before.st_ino, before.st_mtim.tv_nsec),
            std::tie(after.st_ino, after.st_mtim.tv_nsec));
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
