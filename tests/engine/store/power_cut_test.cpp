// What a power cut or a full disk leaves of the store, on real file systems.
#include <fcntl.h>
#include <unistd.h>

#include <functional>

#include "tests/engine/store/store_fixture.h"
#include "tests/support/small_disk.h"

namespace store {
namespace {

class StoreOnADisk : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    if (!disk_.reason().empty()) GTEST_SKIP() << disk_.reason();
  }

  // On a connection that is closed when it returns.
  void withStore(const std::function<void(support::Connection&)>& work) {
    const support::Engine engine;
    support::Connection connection(engine, {.folder = disk_.folder()});
    work(connection);
  }
  std::vector<std::string> rows(std::string_view sql) {
    std::vector<std::string> found;
    withStore([&](auto& db) { found = db.rows(sql); });
    return found;
  }

  support::SmallDisk disk_{GetParam()};
};

void makeRows(support::Connection& db) {
  db.execute("CREATE TABLE t (a INTEGER, b VARCHAR(40))");
  for (int i = 0; i < 20; ++i)
    db.execute("INSERT INTO t VALUES (" + std::to_string(i) + ", 'a row that has been there')");
}

TEST_P(StoreOnADisk, AFailedInsertTakesNothingWithItInAPowerCut) {
  withStore([&](auto& db) {
    makeRows(db);
    db.execute("CREATE TABLE narrow (a INTEGER, b VARCHAR(30))");
    db.execute("INSERT INTO narrow SELECT a, b FROM t");
    sync();
    // These may be lost.
    db.execute("INSERT INTO narrow SELECT 100, x.b FROM t x, t y");
    // The last of thousands of rows is refused.
    db.execute("INSERT INTO t VALUES (20, 'a text that is too long for the other')");
    EXPECT_EQ(db.errorOf("INSERT INTO narrow SELECT x.a, x.b FROM t x, t y, t z").sqlState,
              "22001");
  });
  disk_.cutPowerSoon();
  withStore([&](auto& db) {
    EXPECT_EQ(db.rows("SELECT a FROM narrow WHERE a < 100").size(), 20u);
    db.execute("INSERT INTO narrow VALUES (77, 'new')");
    EXPECT_THAT(db.rows("SELECT b FROM narrow WHERE a = 77"), ElementsAre("new"));
  });
}

TEST_P(StoreOnADisk, WhatIsAcknowledgedOutlivesAPowerCut) {
  withStore([&](auto& db) {
    makeRows(db);
    sync();
    db.execute("UPDATE t SET b = 'changed' WHERE a = 3");
  });
  disk_.cutPower();
  EXPECT_THAT(rows("SELECT b FROM t WHERE a = 3"), ElementsAre("changed"));
  withStore([&](auto& db) { db.execute("DELETE FROM t WHERE a > 3"); });
  disk_.cutPower();
  EXPECT_THAT(rows("SELECT COUNT(*) FROM t"), ElementsAre("4"));
}

// Neither waits for the disk, as an INSERT doesn't. But a table is there with all that belongs to
// it, or not at all.
TEST_P(StoreOnADisk, APowerCutLeavesNoHalfOfATable) {
  const char* const kCreate = "CREATE TABLE HR.u (a INTEGER PRIMARY KEY)";
  for (const char* sql : {kCreate, "DROP TABLE HR.u"}) {
    withStore([&](auto& db) { db.execute(sql); });
    disk_.cutPower();
    withStore([&](auto& db) {
      if (db.rows("SELECT * FROM LF_TABLES WHERE TABLE_NAME = 'u'").empty()) db.execute(kCreate);
      EXPECT_THAT(db.rows("SELECT COUNT(*) FROM HR.u"), ElementsAre("0")) << sql;
    });
    sync();
  }
}

TEST_P(StoreOnADisk, AFullDiskKeepsNobodyFromDroppingOrEmptyingATable) {
  withStore([&](auto& db) {
    makeRows(db);
    db.execute("CREATE TABLE u (a INTEGER PRIMARY KEY)");
    disk_.fill();
    EXPECT_STREQ(db.errorOf("DELETE FROM t").what(), "");
    EXPECT_THAT(db.rows("SELECT * FROM t"), IsEmpty());
    EXPECT_STREQ(db.errorOf("DROP TABLE t").what(), "");
    EXPECT_STREQ(db.errorOf("DROP TABLE u").what(), "");
    EXPECT_THAT(db.rows("SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_TYPE = 'TABLE'"), IsEmpty());
  });
}

TEST_P(StoreOnADisk, NoFolderIsSyncedOnceTheDiskHasGone) {
  EXPECT_NO_THROW(platform::syncFolder(disk_.folder()));
  ASSERT_TRUE(disk_.turnOff());
  EXPECT_THROW(platform::syncFolder(disk_.folder()), std::system_error);
}

INSTANTIATE_TEST_SUITE_P(, StoreOnADisk, testing::Values("ext4", "xfs"),
                         [](const auto& kind) { return std::string(kind.param); });

}  // namespace
}  // namespace store
