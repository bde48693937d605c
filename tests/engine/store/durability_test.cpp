// No acknowledged row is lost, torn or repeated: not by a kill, a full disk, another process or an
// open cursor. STORE_KILLS=10000 in the environment makes the long run.
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <climits>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "tests/engine/store/store_fixture.h"
#include "tests/support/counting_writers.h"
#include "tests/support/full_disk.h"
#include "tests/support/own_process.h"

namespace store {
namespace {

using std::to_string;

// Runs `work` on a connection of its own, in a process of its own.
pid_t startProcess(const std::string& folder,
                   const std::function<void(support::Connection&)>& work) {
  const pid_t child = fork();
  if (child != 0) return child;
  try {
    support::Engine engine;
    support::Connection connection(engine, {.folder = folder});
    work(connection);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "child: %s\n", error.what());
    _exit(EXIT_FAILURE);
  }
  _exit(EXIT_SUCCESS);
}

int statusOf(pid_t child) {
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

// All that the random statements can change.
struct State {
  std::vector<std::pair<int, int>> rows;  // of t: id, n
  int indexColumns = 0;
  int rowsOfU = -1;  // -1: there is no such table
  bool operator==(const State&) const = default;
};

const std::string kPadding(1500, 'p');
constexpr int kSets = 5;  // in an array

State observe(support::Connection& db) {
  State state;
  for (const std::string& row : db.rows("SELECT id, k, pad FROM t")) {
    EXPECT_TRUE(row.ends_with("|" + kPadding));
    state.rows.emplace_back(std::stoi(row), std::stoi(row.substr(row.find('|') + 1)));
  }
  state.indexColumns =
      db.rows("SELECT COLUMN_NAME FROM LF_STATISTICS WHERE INDEX_NAME = 'i'").size();
  if (!db.rows("SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_NAME = 'u'").empty()) {
    const auto rows = db.rows("SELECT * FROM u");
    EXPECT_THAT(rows, testing::Each("1|2"));
    state.rowsOfU = rows.size();
  }
  return state;
}

// The next statement, and its effect.
std::string nextStatement(State& state, std::mt19937& random) {
  auto& rows = state.rows;
  const int lastId = rows.empty() ? 0 : rows.back().first;
  switch (rows.size() > 40 ? 0 : 1 + random() % 7) {
    case 0: rows.clear(); return "DELETE FROM t";
    case 1:
      for (auto& [id, n] : rows) n += id > lastId - kSets;
      return random() % 2 ? "UPDATE t SET k = k + 1 WHERE id > " + to_string(lastId - kSets)
                          : "UPDATE t SET k = k + 1 WHERE id = ?";
    case 2:
      std::erase_if(rows, [&](auto row) { return row.first == lastId - 1; });
      return "DELETE FROM t WHERE id = " + to_string(lastId - 1);
    case 3:
      state.indexColumns = 2 - state.indexColumns;
      return state.indexColumns ? "CREATE INDEX i ON t (id, k)" : "DROP INDEX i";
    case 4:
    case 5:
      state.rowsOfU = (state.rowsOfU + 2) % 3 - 1;
      return state.rowsOfU == 0   ? "CREATE TABLE u (a INTEGER PRIMARY KEY, b INTEGER)"
             : state.rowsOfU == 1 ? "INSERT INTO u VALUES (1, 2)"
                                  : "DROP TABLE u";
    default:
      std::string sql = "INSERT INTO t VALUES (";
      for (int id = lastId + 1; id <= lastId + 4; ++id) {
        rows.emplace_back(id, 0);
        sql += "(" + to_string(id) + ", 0, '" + kPadding + "'),";
      }
      sql.back() = ')';
      return sql;
  }
}

// A marker takes the last ids, one after the other, as an array of parameters does.
void execute(support::Connection& connection, const std::string& sql, const State& after) {
  if (!sql.ends_with('?')) return static_cast<void>(connection.execute(sql));
  support::Statement statement(connection, sql);
  const auto inSeries = [&](int on) {
    statement.check(connection.engine().api().LFDS_set_stmt_info(
        statement.handle(), LFDS_STMT_INFO_SERIES, nullptr, 0, on));
  };
  const int lastId = after.rows.empty() ? 0 : after.rows.back().first;
  inSeries(1);
  for (int id = lastId - kSets + 1; id <= lastId; ++id) {
    statement.bind(0, to_string(id));
    statement.execute();
  }
  inSeries(0);
}

TEST(StoreDurability, AKilledStatementIsDoneOrNotDone) {
  constexpr int kKillsPerFolder = 50;
  const std::string asked = platform::environmentValue("STORE_KILLS");
  const int kills = asked.empty() ? 150 : std::stoi(asked);
  void* shared =
      mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto& acknowledged = *new (shared) std::atomic<int>;
  std::mt19937 moments(1);
  std::optional<Store> db;
  State state;
  for (int round = 0; round < kills; ++round) {
    if (round % kKillsPerFolder == 0) {
      db.emplace();
      db->execute("CREATE TABLE t (id INTEGER, k INTEGER, pad VARCHAR(2000))");
      state = {};
    }
    std::mt19937 random(round);
    acknowledged = 0;
    const pid_t writer = startProcess(db->folder.path(), [&](support::Connection& connection) {
      for (;; ++acknowledged) {
        const std::string sql = nextStatement(state, random);
        execute(connection, sql, state);
      }
    });
    int status = 0;
    while (acknowledged == 0 && waitpid(writer, &status, WNOHANG) == 0) usleep(100);
    ASSERT_EQ(status, 0) << "round " << round;
    usleep(moments() % 8000);
    kill(writer, SIGKILL);
    ASSERT_TRUE(WIFSIGNALED(statusOf(writer))) << "round " << round;

    for (int i = 0; i < acknowledged; ++i) nextStatement(state, random);
    State after = state;
    const std::string interrupted = nextStatement(after, random);
    const State seen = observe(*db);
    ASSERT_TRUE(seen == state || seen == after)
        << "round " << round << ": " << interrupted.substr(0, 50);
    state = seen;
  }
  munmap(shared, sizeof(int));
}

TEST(StoreDurability, AKilledInsertOfManyRowsLeavesNone) {
  Store db;
  db.execute("CREATE TABLE one (a INTEGER, b VARCHAR(100))");
  for (int i = 0; i < 20; ++i)
    db.execute("INSERT INTO one VALUES (1, '" + std::string(90, 'x') + "')");
  db.execute("CREATE TABLE t (a INTEGER, b VARCHAR(100))");
  db.execute("INSERT INTO t VALUES (0, 'there before')");
  constexpr int kRounds = 30;
  std::mt19937 moments(1);
  int killedWithin = 0;
  for (int round = 0; round < kRounds; ++round) {
    const platform::File file = platform::File::open(db.folder.pathOf("t.csv"));
    const uint64_t before = file.size();
    const pid_t writer = startProcess(db.folder.path(), [](support::Connection& connection) {
      connection.execute("INSERT INTO t SELECT x.a, x.b FROM one x, one y, one z");
    });
    int status = 0;
    while (file.size() == before && waitpid(writer, &status, WNOHANG) == 0) usleep(50);
    ASSERT_EQ(status, 0);
    usleep(moments() % 1500);
    kill(writer, SIGKILL);
    const bool wasKilled = WIFSIGNALED(statusOf(writer));
    const std::string rows = db.rows("SELECT COUNT(*) FROM t WHERE a = 1").at(0);
    ASSERT_EQ(rows == "0", rows != "8000") << "round " << round;
    killedWithin += wasKilled && rows == "0";
    db.execute("INSERT INTO t VALUES (0, 'added')");
    EXPECT_THAT(db.rows("SELECT COUNT(*) FROM t WHERE a = 1"), ElementsAre(rows));
    db.execute("DELETE FROM t WHERE a = 1");
  }
  EXPECT_GT(killedWithin, 0);
  EXPECT_THAT(db.rows("SELECT COUNT(*) FROM t"), ElementsAre(to_string(kRounds + 1)));
}

std::map<std::string, std::string> contentOf(const Store& db) {
  std::map<std::string, std::string> files;
  for (const std::string& name : platform::listFolder(db.folder.path()))
    files[name] = db.read(name);
  return files;
}

TEST(StoreDurability, AWriteThatFailsAtAnyByteChangesNothing) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER, b VARCHAR(9))");
  db.execute("INSERT INTO t VALUES ((1, 'one'), (2, 'two'))");
  for (const char* sql :
       {"INSERT INTO t VALUES ((3, 'three'), (4, 'four'))", "INSERT INTO t SELECT a + 4, b FROM t",
        "UPDATE t SET b = 'even' WHERE a = 2 OR a = 6", "DELETE FROM t WHERE a = 3",
        "CREATE INDEX i ON t (a, b)", "CREATE TABLE u (a INTEGER PRIMARY KEY)", "DROP TABLE u"}) {
    SCOPED_TRACE(sql);
    const auto before = contentOf(db);
    // Every byte of the small files, and of the end of the one large file.
    const size_t smallFiles = 1500, largeFile = before.at("lf_columns.csv").size();
    for (size_t room = 0;; room = room == smallFiles
                                      ? largeFile - 100
                                      : room + (room < 300 || room > smallFiles ? 1 : 20)) {
      const int errors = (support::FullDisk(room), db.errorOf(sql).count);
      if (!errors) {
        EXPECT_GT(room, 0u);
        break;
      }
      ASSERT_TRUE(contentOf(db) == before) << "with room for " << room;
      ASSERT_LT(room, 2 * largeFile);
    }
  }
  EXPECT_THAT(db.rows("SELECT * FROM t"),
              ElementsAre("1|one", "2|even", "4|four", "5|one", "6|even", "7|three", "8|four"));
  const support::FullDisk disk(0);
  EXPECT_THAT(db.refusal("CREATE VIEW v AS SELECT a FROM t"), HasSubstr("The disk is full"));
}

TEST(StoreDurability, AStepThatFailsLeavesAStatementDoneOrNotDone) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  const auto observed = [&] {
    auto rows = db.rows("SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_OWNER = 'LFUSER'");
    for (const std::string& index :
         db.rows("SELECT INDEX_NAME FROM LF_STATISTICS WHERE TABLE_NAME = 't'"))
      rows.push_back(index);
    for (const std::string& row : db.rows("SELECT a FROM t")) rows.push_back(row);
    return rows;
  };
  // Of a table or view that was being dropped when its process was killed.
  const auto leaveColumn = [&, column = db.linesWith("lf_columns.csv", "\"t\"").at(0)](char name) {
    std::string line = column;
    line[line.find("\"t\"") + 1] = name;
    db.folder.write("lf_columns.csv", db.read("lf_columns.csv") + line + "\n");
  };
  for (auto [sql, opposite] : {std::pair("CREATE TABLE u (b INTEGER PRIMARY KEY)", "DROP TABLE u"),
                               std::pair("CREATE VIEW v AS SELECT a FROM t", "DROP VIEW v"),
                               std::pair("CREATE INDEX i ON t (a)", "DROP INDEX i"),
                               std::pair("UPDATE t SET a = 2", "UPDATE t SET a = 1"),
                               std::pair("DELETE FROM t", "INSERT INTO t VALUES (1)")}) {
    for (std::atomic<int>* left : {&renamingsLeft, &renamingsLeft, &syncsLeft, &syncsLeft}) {
      bool hasFailed = true;
      for (int steps = 0; hasFailed; ++steps) {
        ASSERT_LT(steps, 20) << sql;
        leaveColumn('u');
        leaveColumn('v');
        const auto before = observed();
        *left = steps;
        const std::string refusal = db.refusal(sql);
        *left = INT_MAX;
        hasFailed = !refusal.empty();
        const bool isDone = !hasFailed || refusal.find("change is made") != refusal.npos;
        EXPECT_EQ(observed() != before, isDone) << sql << " after " << steps << ": " << refusal;
        if (hasFailed && isDone) db.execute(opposite);
      }
      std::swap(sql, opposite);
    }
  }
}

TEST(StoreDurability, ProcessesLoseNoneOfEachOthersUpdates) {
  Store db;
  db.execute("CREATE TABLE t (k INTEGER)");
  db.execute("INSERT INTO t VALUES ((0), (0), (0))");
  std::vector<pid_t> writers;
  for (const char* sql :
       {"UPDATE t SET k = k + 1", "UPDATE t SET k = k + 1", "UPDATE t SET k = k + 1",
        "UPDATE t SET k = (SELECT MAX(k) FROM t) + 1"}) {
    writers.push_back(startProcess(db.folder.path(), [&](support::Connection& connection) {
      for (int i = 0; i < 500; ++i) connection.execute(sql);
    }));
  }
  for (const pid_t writer : writers) {
    int status;
    while (waitpid(writer, &status, WNOHANG) == 0) {
      const auto rows = db.rows("SELECT k FROM t");
      EXPECT_TRUE(rows.size() == 3 && rows[0] == rows[1] && rows[1] == rows[2]);
    }
    EXPECT_EQ(status, 0);
  }
  EXPECT_THAT(db.rows("SELECT k FROM t"), ElementsAre("2000", "2000", "2000"));
}

// As administrators are told to do it. `lock` is the store's folder, perhaps with an option before.
int copyTables(const std::string& lock, const std::string& from, const std::string& to) {
  return std::system(("flock " + lock + " find " + from +
                      "/ -maxdepth 1 -type f -exec cp -pP --remove-destination -t " + to + " {} +")
                         .c_str());
}

TEST(StoreDurability, ABackupIsRestoredUnderTheFoldersLockWhileAProgramInserts) {
  constexpr int kOld = 100'000, kNew = 20'000;
  Store db;
  const platform::TemporaryFolder backup;
  db.execute("CREATE TABLE t (k INTEGER)");
  db.execute("CREATE TABLE ten (d INTEGER)");
  db.execute("INSERT INTO ten VALUES ((0), (1), (2), (3), (4), (5), (6), (7), (8), (9))");
  db.execute("INSERT INTO t SELECT -1 FROM ten a, ten b, ten c, ten d, ten e");
  const pid_t writer = startProcess(db.folder.path(), [&](support::Connection& connection) {
    for (int k = 0; k < kNew; ++k)
      connection.execute("INSERT INTO t VALUES (" + to_string(k) + ")");
  });
  const std::string data = db.folder.path(), copies = backup.path();
  const auto awaitRows = [&](int count) {
    while (db.rows("SELECT COUNT(*) FROM t")[0] < to_string(kOld + count)) usleep(1000);
  };
  awaitRows(100);
  EXPECT_EQ(copyTables("-s " + data, data, copies), 0);
  awaitRows(1000);
  EXPECT_EQ(copyTables(data, copies, data), 0);
  int status;
  waitpid(writer, &status, 0);
  EXPECT_EQ(status, 0);

  // Only what came between the two is missing.
  const std::vector<std::string> rows = db.rows("SELECT k FROM t");
  ASSERT_GT(rows.size(), kOld);
  EXPECT_EQ(rows[kOld - 1] + rows[kOld], "-10");
  int gaps = 0;
  for (size_t i = kOld + 1; i < rows.size(); ++i)
    gaps += std::stoi(rows[i]) != std::stoi(rows[i - 1]) + 1;
  EXPECT_EQ(gaps, 1);
  EXPECT_EQ(rows.back(), to_string(kNew - 1));
}

// Root copies, while a member of the folder's group puts a link in the place of a table.
TEST(StoreDurability, ABackupAndItsRestoreFollowNoLink) {
  Store db;
  db.execute("CREATE TABLE t (k INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  const std::string data = db.folder.path();
  const platform::TemporaryFolder backup, later, roots, member;
  ASSERT_EQ(copyTables("-s " + data, data, backup.path()), 0);

  roots.write("t.csv", "secret");
  const std::string path = platform::environmentValue("PATH");
  for (const std::string& target : {roots.path(), roots.pathOf("t.csv")}) {
    // `find` has seen a file there.
    const std::string program = member.write(
        "cp", "#!/bin/sh\nln -sfn " + target + ' ' + data + "/t.csv\nexec /bin/cp \"$@\"\n");
    chmod(program.c_str(), 0755);
    setenv("PATH", (member.path() + ':' + path).c_str(), 1);
    EXPECT_EQ(copyTables("-s " + data, data, later.path()), 0);
    EXPECT_EQ(copyTables(data, backup.path(), data), 0);
    setenv("PATH", path.c_str(), 1);
    EXPECT_TRUE(std::filesystem::is_symlink(later.pathOf("t.csv")));
    EXPECT_THAT(platform::listFolder(roots.path()), ElementsAre("t.csv"));
    EXPECT_EQ(platform::readFile(roots.pathOf("t.csv")), "secret");
    EXPECT_THAT(db.rows("SELECT k FROM t"), ElementsAre("1"));
  }
}

TEST(StoreDurability, FirstConnectsAtOnceMakeOneCatalog) {
  const support::Engine engine;
  for (int round = 0; round < 10; ++round) {
    const platform::TemporaryFolder folder;
    std::vector<pid_t> children;
    for (int i = 0; i < 3; ++i) {
      children.push_back(startProcess(folder.path(), [&](support::Connection& connection) {
        connection.execute("CREATE TABLE t" + to_string(i) + " (a INTEGER)");
      }));
    }
    for (const pid_t child : children) EXPECT_EQ(statusOf(child), 0);
    support::Connection db(engine, {.folder = folder.path()});
    EXPECT_THAT(db.rows("SELECT COUNT(*) FROM LF_TABLES"), ElementsAre("11"));
    EXPECT_THAT(db.rows("SELECT COUNT(*) FROM LF_COLUMNS"), ElementsAre("98"));
  }
}

TEST(StoreDurability, ACursorBlocksNobodyAndKeepsItsRows) {
  constexpr size_t kRows = 40000;  // several read buffers
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  std::string content;
  for (size_t i = 0; i < kRows; ++i) content += "!\"1000000\"\n";
  db.folder.write("t.csv", content + "#\"torn");
  support::Statement cursor(db, "SELECT a FROM t");
  support::Statement ofUnion(db, "SELECT a FROM t UNION ALL SELECT a FROM t");
  for (support::Statement* statement : {&cursor, &ofUnion}) {
    statement->execute();
    ASSERT_TRUE(statement->fetch());
  }

  support::Connection other(db.engine(), {.folder = db.folder.path()});
  for (const char* sql :
       {"INSERT INTO t VALUES (2)", "UPDATE t SET a = 3", "DELETE FROM t", "DROP TABLE t"})
    other.execute(sql);
  EXPECT_TRUE(cursor.rows() == std::vector<std::string>(kRows - 1, "1000000"));
  EXPECT_TRUE(ofUnion.rows() == std::vector<std::string>(2 * kRows - 1, "1000000"));
}

TEST(StoreDurability, AQuerySeesOneStateOfEachTable) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  for (int i = 0; i < 50; ++i) db.execute("INSERT INTO t VALUES (0)");
  const pid_t writer = startProcess(db.folder.path(), [](support::Connection& connection) {
    for (;;) connection.execute("UPDATE t SET a = a + 1");
  });
  const std::pair<const char*, const char*> table[] = {
      {"SELECT COUNT(*) FROM t WHERE a = (SELECT MAX(a) FROM t)", "50"},
      {"SELECT COUNT(*) FROM t x WHERE NOT EXISTS (SELECT * FROM t y WHERE y.a = x.a)", "0"},
      {"SELECT COUNT(*) FROM t x LEFT JOIN t y ON x.a = y.a WHERE y.a IS NULL", "0"}};
  for (const auto& [query, rows] : table) {
    for (int round = 0; round < 300; ++round)
      EXPECT_THAT(db.rows(query), ElementsAre(rows)) << query;
  }
  kill(writer, SIGKILL);
  statusOf(writer);
}

TEST(StoreDurability, NoAnswerIsOlderThanItsStatement) {
  Store db;
  db.execute("CREATE TABLE t (id INTEGER, k INTEGER)");
  db.execute("CREATE TABLE u (id INTEGER, k INTEGER)");
  for (int id = 0; id < support::kCountingWriters; ++id) {
    for (const char* table : {"t", "u"})
      db.execute("INSERT INTO " + std::string(table) + " VALUES (" + to_string(id) + ", 0)");
  }
  support::expectNoOldAnswers([&](bool inOwnProcess) -> support::CountingWorker {
    const auto engine = inOwnProcess ? std::make_shared<support::Engine>() : nullptr;
    const std::shared_ptr<support::Connection> connection(
        new support::Connection(engine ? *engine : db.engine(), {.folder = db.folder.path()}),
        [engine](support::Connection* used) { delete used; });
    const auto write = [=](int id, int k) {
      for (const char* table : {"t", "u"})
        connection->execute("UPDATE " + std::string(table) + " SET k = " + to_string(k) +
                            " WHERE id = " + to_string(id));
    };
    // The second table is never ahead of the first, as the query sees one moment of both.
    std::string all;
    for (int id = 0; id < support::kCountingWriters; ++id) {
      all += (id ? " UNION ALL " : "") +
             ("SELECT u.k FROM t, u WHERE t.k - u.k IN (0, 1) AND t.id = " + to_string(id)) +
             " AND u.id = " + to_string(id);
    }
    const auto read = [=] {
      std::vector<int> counts;
      for (const std::string& row : connection->rows(all)) counts.push_back(std::stoi(row));
      return counts;
    };
    return {write, read};
  });
}

TEST(StoreDurability, WaitingForTheLockEndsWithTheTimeOut) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  support::Statement insert(db, "INSERT INTO t VALUES (1)");
  insert.check(db.engine().api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 1));
  platform::File holder = platform::File::open(db.folder.path());
  holder.lock(platform::File::Lock::kExclusive);
  const auto timesOut = testing::ThrowsMessage<support::EngineError>(
      testing::AllOf(HasSubstr("HYT00"), HasSubstr("process " + to_string(getpid()))));
  EXPECT_THAT([&] { insert.execute(); }, timesOut);
  // A cancel that came too late for the last call means nothing to this one.
  db.engine().api().LFDS_cancel(db.handle(), insert.handle());
  EXPECT_THAT([&] { insert.prepare("INSERT INTO t VALUES (2)"); }, timesOut);
  holder.unlock();
  insert.prepare("INSERT INTO t VALUES (3)");
  EXPECT_EQ(insert.execute(), 1);
}

TEST(StoreDurability, WithoutATimeOutNobodyWaitsForAStoppedProgram) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  const pid_t stopped = startProcess(db.folder.path(), [&](support::Connection&) {
    const auto lock = platform::File::open(db.folder.path());
    flock(lock.descriptor(), LOCK_EX);
    raise(SIGSTOP);
  });
  int status;
  waitpid(stopped, &status, WUNTRACED);
  EXPECT_THAT(db.refusal("INSERT INTO t VALUES (1)"), HasSubstr("process " + to_string(stopped)));
  kill(stopped, SIGKILL);
  statusOf(stopped);
}

TEST(StoreDurability, WhoeverMayOnlyReadTheFolderKeepsNobodyOutByLockingIt) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (0)");
  chmod(db.folder.path().c_str(), 0755);
  int changes = 0;
  for (const int kind : {LOCK_EX, LOCK_SH}) {
    const pid_t stranger = fork();
    if (stranger == 0) {
      constexpr uid_t kStranger = 4711;
      // Whoever starts su has the rights of root until it has asked for a password.
      kind == LOCK_EX ? setresuid(kStranger, 0, 0) : (support::becomeStranger(), 0);
      // If the test fails, whoever reads its output would else wait for this process for ever.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      const int folder = open(db.folder.path().c_str(), O_RDONLY);
      if (flock(folder, kind) == 0) raise(SIGSTOP);
      _exit(EXIT_FAILURE);
    }
    int status;
    waitpid(stranger, &status, WUNTRACED);
    ASSERT_TRUE(WIFSTOPPED(status));
    std::vector<pid_t> writers;
    for (int i = 0; i < 3; ++i, ++changes)
      writers.push_back(startProcess(db.folder.path(), [](support::Connection& connection) {
        connection.execute("UPDATE t SET a = a + 1");
      }));
    for (const pid_t writer : writers) EXPECT_EQ(statusOf(writer), 0);
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre(to_string(changes)));

    if (kind == LOCK_EX) {
      // Busy writers, who go round that lock one after the other, leave a reader his turns.
      constexpr int kChangesOfEach = 5;
      for (pid_t& writer : writers = std::vector<pid_t>(2)) {
        changes += kChangesOfEach;
        writer = startProcess(db.folder.path(), [](support::Connection& connection) {
          for (int i = 0; i < kChangesOfEach; ++i) connection.execute("UPDATE t SET a = a + 1");
        });
      }
      std::set<std::string> seen;
      const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
      while (!seen.contains(to_string(changes)) && std::chrono::steady_clock::now() < end) {
        try {
          seen.insert(db.rows("SELECT a FROM t").at(0));
        } catch (const support::EngineError& error) {  // on a machine too busy to read in his turn
          EXPECT_THAT(error.what(), HasSubstr("Try again"));
        }
      }
      EXPECT_GT(seen.size(), 2);  // not only what was there before and after them
      for (const pid_t writer : writers) EXPECT_EQ(statusOf(writer), 0);
    }
    kill(stranger, SIGKILL);
    statusOf(stranger);
  }
  EXPECT_FALSE(db.has(".detour"));
}

TEST(StoreDurability, AReaderThatComesLaterLetsAWaitingWriterGoFirst) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  support::Connection other(db.engine(), {.folder = db.folder.path()});
  support::Statement insert(other, "INSERT INTO t VALUES (1)"), select(db, "SELECT a FROM t");
  platform::File earlierReader = platform::File::open(db.folder.path());
  // A late thread can spoil a round, and so can a process that has just met a claim which was left
  // standing: it heeds none for ten seconds. Without a queue the reader wins every round.
  bool writerWasFirst = false;
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  for (size_t round = 1; !writerWasFirst && std::chrono::steady_clock::now() < end; ++round) {
    earlierReader.lock(platform::File::Lock::kShared);
    const std::jthread writer([&] { insert.execute(); });
    usleep(20'000);
    const std::jthread leaving([&] {
      usleep(30'000);
      earlierReader.unlock();
    });
    select.execute();
    writerWasFirst = select.rows().size() == round;
  }
  EXPECT_TRUE(writerWasFirst);
}

TEST(StoreDurability, APreparedStatementFollowsATableThatWasMadeAnew) {
  Store db;
  support::Connection other(db.engine(), {.folder = db.folder.path()});
  const auto define = [&](const std::string& columns, const std::string& condition) {
    other.errorOf("DROP VIEW v");
    other.errorOf("DROP TABLE t");
    other.execute("CREATE TABLE t (" + columns + ")");
    other.execute("CREATE VIEW v AS SELECT a FROM t WHERE " + condition);
    other.execute("INSERT INTO t (a, b) VALUES (1, 2)");
  };
  const auto fails = [](const char* text) {
    return testing::ThrowsMessage<support::EngineError>(HasSubstr(text));
  };
  define("a INTEGER, b INTEGER", "a > 0");
  support::Statement ofView(db, "SELECT * FROM v");
  std::deque<support::Statement> statements;
  for (const char* sql : {"SELECT a FROM t", "INSERT INTO t (a) VALUES (3)", "UPDATE t SET a = 4",
                          "DELETE FROM t WHERE a = 2"})
    statements.emplace_back(db, sql);

  // Planned again, each puts its values into the right fields.
  define("b INTEGER, c DATE, a INTEGER", "a > 3");
  for (auto& statement : statements) EXPECT_NO_THROW(statement.execute());
  support::Statement now(db, "SELECT a, b FROM t");
  now.execute();
  EXPECT_THAT(now.rows(), testing::ElementsAre("4|2", "4|NULL"));
  ofView.execute();
  EXPECT_EQ(ofView.rows().size(), 2u);

  // But nothing may differ from what the caller was told.
  define("a BIGINT, b INTEGER", "a > 0");
  for (support::Statement* told : {&statements[0], &ofView})
    for (int attempt = 0; attempt < 2; ++attempt)
      EXPECT_THAT([&] { told->execute(); }, fails("Prepare it again"));

  define("a INTEGER, b INTEGER, c DATE", "a > 0");
  support::Statement found(db, "SELECT a FROM t WHERE c = ?");
  define("a INTEGER, b INTEGER, c VARCHAR(9)", "a > 0");
  EXPECT_THAT([&] { found.bind(0, "two"); }, fails("Prepare it again"));

  // Unless it takes more now.
  support::Statement added(db, "INSERT INTO t (c) VALUES (?)"), changed(db, "UPDATE t SET c = ?");
  define("a INTEGER, b INTEGER, c VARCHAR(20)", "a > 0");
  for (support::Statement* grown : {&added, &changed}) {
    grown->bind(0, "longer than before");
    EXPECT_NO_THROW(grown->execute());
  }
  define("a INTEGER, b NUMERIC(4, 2), c DATE", "a > 0");
  support::Statement kept(db, "INSERT INTO t (b) VALUES (?)");
  define("a INTEGER, b NUMERIC(8, 2) NOT NULL, c DATE", "a > 0");
  kept.bind(0, "12.34");
  EXPECT_NO_THROW(kept.execute());

  // Nor may a value come under another name.
  define("a INTEGER, b INTEGER", "a > 0");
  other.execute("CREATE TABLE u (a INTEGER, b INTEGER)");
  support::Statement into(db, "INSERT INTO t VALUES (7, 8)"),
      computed(db, "INSERT INTO t VALUES (ABS(?), 8)"), from(db, "INSERT INTO u SELECT * FROM t");
  define("b INTEGER, a INTEGER", "a > 0");
  computed.bind(0, "7", LFDS_TYPE_INTEGER);
  for (support::Statement* moving : {&into, &computed, &from})
    EXPECT_THAT([&] { moving->execute(); }, fails("Prepare it again"));

  other.execute("DROP TABLE t");
  EXPECT_THAT([&] { statements[0].execute(); }, fails("42S02"));
}

TEST(StoreDurability, DamagedFilesGiveRowsOrAnError) {
  Store db;
  db.execute(
      "CREATE TABLE t (a INTEGER PRIMARY KEY, b NUMERIC(9,2), c WVARCHAR(9), d TIMESTAMP, e REAL, "
      "f LONGVARCHAR)");
  db.execute(
      "INSERT INTO t VALUES ((1, 2.5, 'é\"', {ts '2020-01-02 03:04:05'}, 1.5, 'long'), (2, 0, 'x', "
      "NULL, 0, NULL))");
  const auto sound = contentOf(db);
  std::mt19937 random(1);
  int refusals = 0, answers = 0;
  for (int round = 0; round < 600; ++round) {
    for (const auto& [name, content] : sound) db.folder.write(name, content);
    auto [name, content] = *std::next(sound.begin(), random() % sound.size());
    if (content.empty()) continue;
    // The rows of t are the last ones of each file.
    auto place = [&] {
      return content.size() - 1 - random() % std::min<size_t>(content.size(), 500);
    };
    constexpr std::string_view kTelling = "\"\n,#-099";
    for (int i = random() % 4; i >= 0; --i)
      content[place()] = random() % 3 ? kTelling[random() % kTelling.size()] : random();
    if (random() % 4 == 0) content.resize(place());
    db.folder.write(name, content);
    for (const char* sql :
         {"SELECT * FROM t WHERE a > 0", "SELECT * FROM LF_STATISTICS",
          "UPDATE t SET b = b + 1 WHERE a = 1", "INSERT INTO t (a) VALUES (3)", "DROP TABLE t"}) {
      const support::EngineError error = db.errorOf(sql);
      ASSERT_EQ(error.count > 0, *error.what() != 0) << sql << " failed without an error record";
      ++(error.count ? refusals : answers);
    }
  }
  EXPECT_GT(refusals, 100);
  EXPECT_GT(answers, 100);
}

TEST(StoreDurability, ARememberedTableGivesWayToAnothersDefinition) {
  Store db;
  db.execute("CREATE TABLE HR.t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  support::Connection other(db.engine(), {.folder = db.folder.path()});
  // Files that have only just changed aren't remembered, so without the pause this proves less.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("1"));
  EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("1"));
  other.execute("CREATE TABLE t (b INTEGER, c INTEGER)");
  EXPECT_THAT(db.rows("SELECT COUNT(c) FROM t"), ElementsAre("0"));

  const std::string refusal = (support::FullDisk(0), db.refusal("INSERT INTO t VALUES (1, 2)"));
  EXPECT_THAT(refusal, HasSubstr("The disk is full"));
}

}  // namespace
}  // namespace store
