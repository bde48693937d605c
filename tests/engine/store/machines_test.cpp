// A folder on a file server, where the system remembers for a while which file a name leads to.
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdarg>
#include <filesystem>
#include <set>

#include "platform/accounts.h"
#include "tests/engine/store/store_fixture.h"

namespace {

// What this machine remembers: a folder with links to the files that the names led to. Empty if all
// is on a disk.
std::string memory;
std::set<std::string> lookedUp;  // names that the server has been asked for since

long kindOfServer = NFS_SUPER_MAGIC;

std::string nameIn(const char* path) { return std::filesystem::path(path).filename(); }

int showAsServer(int result, struct statfs* facts) {
  if (!memory.empty()) facts->f_type = kindOfServer;
  return result;
}

}  // namespace

// These replace the system's for this program and all its libraries.
extern "C" {
[[gnu::visibility("default")]] int statfs(const char* path, struct statfs* facts) {
  return showAsServer(syscall(SYS_statfs, path, facts), facts);
}
[[gnu::visibility("default")]] int fstatfs(int file, struct statfs* facts) {
  return showAsServer(syscall(SYS_fstatfs, file, facts), facts);
}
[[gnu::visibility("default")]] int renameat2(int from, const char* old, int to, const char* path,
                                             unsigned flags) {
  lookedUp.insert(nameIn(path));
  return syscall(SYS_renameat2, from, old, to, path, flags);
}
[[gnu::visibility("default")]] int openat(int folder, const char* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  const mode_t mode = va_arg(rest, mode_t);
  va_end(rest);
  const std::string remembered = memory + "/" + nameIn(path);
  const bool isOld = !(flags & O_DIRECTORY) && !memory.empty() &&
                     !lookedUp.contains(nameIn(path)) && access(remembered.c_str(), F_OK) == 0;
  return syscall(SYS_openat, folder, isOld ? remembered.c_str() : path, flags, mode);
}
}

namespace store {
namespace {

TEST(StoreOfSeveralMachines, AFileThatAnotherHasReplacedIsNotChangedInItsPlace) {
  const struct {
    const char *ofAnother, *ofOurs, *query;
    std::vector<std::string> rows;
  } cases[] = {
      {"UPDATE t SET a = 2", "INSERT INTO t VALUES (3)", "SELECT a FROM t", {"2", "3"}},
      {"UPDATE t SET a = 2", "UPDATE t SET a = a + 1", "SELECT a FROM t", {"3"}},
      {"DELETE FROM t", "DELETE FROM t WHERE a = 5", "SELECT a FROM t", {}},
      {"DROP TABLE u",
       "CREATE TABLE v (a INTEGER)",
       "SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_TYPE = 'TABLE'",
       {"t", "v"}},
  };
  for (const auto& [ofAnother, ofOurs, query, rows] : cases) {
    SCOPED_TRACE(ofOurs);
    Store ours;
    ours.execute("CREATE TABLE t (a INTEGER)");
    ours.execute("CREATE TABLE u (a INTEGER)");
    ours.execute("INSERT INTO t VALUES (1)");

    const platform::TemporaryFolder links;
    for (const auto& file : std::filesystem::directory_iterator(ours.folder.path()))
      if (file.is_regular_file())
        std::filesystem::create_hard_link(file, links.pathOf(file.path().filename().native()));
    support::Engine engine;
    support::Connection(engine, {.folder = ours.folder.path()}).execute(ofAnother);

    memory = links.path();
    lookedUp.clear();
    ours.execute(ofOurs);
    memory.clear();
    EXPECT_EQ(ours.rows(query), rows);
  }
}

// A kill at the wrong moment leaves it without its own name.
TEST(StoreOfSeveralMachines, AFileThatWasBeingReplacedIsFoundAgain) {
  for (const char* name : {"t.csv", "lf_tables.csv"}) {
    Store db;
    db.execute("CREATE TABLE t (a INTEGER)");
    db.execute("INSERT INTO t VALUES (1)");
    const std::string path = db.folder.pathOf(name);
    std::filesystem::rename(path, path + ".before");
    memory = "/nothing";
    lookedUp.clear();
    support::Engine engine;
    EXPECT_THAT(support::Connection(engine, {.folder = db.folder.path()}).rows("SELECT * FROM t"),
                ElementsAre("1"));
    memory.clear();
  }
}

TEST(StoreOfSeveralMachines, WithoutLocksBetweenThemOnlyOneMayChangeTheTables) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  support::Statement insert(db, "INSERT INTO t VALUES (1)");
  insert.check(db.engine().api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 3));
  const platform::TemporaryFolder one, two;
  one.write("boot_id", "one");
  two.write("boot_id", "two");
  lookedUp.clear();
  memory = one.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  const auto isRefused = HasSubstr("while the machine " + platform::hostName() + " held the lock");
  insert.execute();
  insert.execute();
  memory = two.path();
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  // After a rest, as when people move to another machine.
  const timespec times[] = {{time(nullptr) - 100, 0}, {time(nullptr) - 100, 0}};
  utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
  insert.execute();
  memory = one.path();
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  EXPECT_EQ(db.rows("SELECT a FROM t").size(), 3);
}

}  // namespace
}  // namespace store
