// What others who may write into a store, or own it, can't make of those who use it.
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "tests/engine/store/store_fixture.h"

namespace store {
namespace {

constexpr uid_t kUser = 4711, kColleague = 4712, kStranger = 4713;

TEST(StoreStrangers, NobodyIsLedIntoHisOwnFiles) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const platform::TemporaryFolder home;
  const std::string budget = home.write("budget.csv", "!\"1\"\n");
  Store db;
  db.execute("CREATE TABLE scratch (a INTEGER)");
  db.execute("CREATE TABLE HR.budget (a INTEGER)");
  const auto give = [](const std::string& path, uid_t owner, mode_t mode) {
    ASSERT_EQ(lchown(path.c_str(), owner, owner), 0);
    if (mode) chmod(path.c_str(), mode);
  };
  give(home.path(), kUser, 0700);
  give(budget, kUser, 0644);
  for (const std::string& name : platform::listFolder(db.folder.path()))
    give(db.folder.pathOf(name), kColleague, 0777);
  give(db.folder.path(), kColleague, 0777);

  const std::string tables = db.read("lf_tables.csv"), row = R"("scratch","TABLE","")";
  const std::string outside = "../" + std::string(platform::fileNameOf(home.path())) + "/budget";
  const auto replaceByLink = [&](const char* name, const std::string& target, uid_t owner) {
    std::filesystem::remove_all(db.folder.pathOf(name));
    ASSERT_EQ(symlink(target.c_str(), db.folder.pathOf(name).c_str()), 0);
    give(db.folder.pathOf(name), owner, 0);
  };
  const std::pair<const char*, std::function<void()>> attacks[] = {
      {"scratch",
       [&] {
         std::string changed = tables;
         changed.replace(changed.find(row), row.size(), R"("scratch","TABLE",")" + outside + '"');
         platform::writeFile(db.folder.pathOf("lf_tables.csv"), changed);
       }},
      {"scratch",
       [&] {
         platform::writeFile(db.folder.pathOf("lf_tables.csv"), tables);
         replaceByLink("scratch.csv", budget, kColleague);
       }},
      {"HR.budget", [&] { replaceByLink("hr", home.path(), kColleague); }},
      {"HR.budget", [&] { replaceByLink("hr", home.path(), kStranger); }}};
  for (const auto& [table, prepare] : attacks) {
    prepare();
    ASSERT_EQ(seteuid(kUser), 0);
    std::vector<std::string> changes = {"DELETE FROM ", "UPDATE ", "INSERT INTO "};
    if (table != std::string("scratch")) changes.push_back("DROP TABLE ");
    for (const std::string& sql : changes) {
      const std::string rest = sql[0] == 'U' ? " SET a = 2" : sql[0] == 'I' ? " VALUES (2)" : "";
      support::Connection own(db.engine(), {.folder = db.folder.path()});
      EXPECT_THROW(own.execute(sql + table + rest), support::EngineError) << sql << table;
      EXPECT_EQ(platform::readFile(budget), "!\"1\"\n") << sql << table;
    }
    ASSERT_EQ(seteuid(0), 0);
  }
}

TEST(StoreStrangers, TheirSettingsInTheCurrentFolderDoNotCount) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const platform::TemporaryFolder common;
  const std::string file = common.write("lfsql.ini", "[CSV]\nTestMode=5\n");
  const std::string before = platform::currentFolder();
  ASSERT_EQ(chdir(common.path().c_str()), 0);
  const auto query = [] {
    Store db;
    db.execute("CREATE TABLE t (a INTEGER)");
    db.rows("SELECT * FROM t");
  };
  EXPECT_THROW(query(), support::EngineError);
  ASSERT_EQ(chown(file.c_str(), kStranger, kStranger), 0);
  EXPECT_NO_THROW(query());
  ASSERT_TRUE(platform::removeFile(file) && mkfifo(file.c_str(), 0666) == 0);
  EXPECT_NO_THROW(query());
  ASSERT_EQ(chdir(before.c_str()), 0);
}

}  // namespace
}  // namespace store
