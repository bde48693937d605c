// Changes, calls, and all that can go wrong between the engine and a database.
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <clocale>
#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/paths.h"
#include "tests/engine/distributed/fixture.h"
#include "tests/support/full_disk.h"
#include "tools/sqltest/database.h"

namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Each database gets the same changes, and a count or an error is expected of each. What is left
// is read through a new connection at the end of the loop, so a failed change that had kept a part
// of its rows would show there. The statements after the loop need the tables of all three.
TEST_F(Distributed, AChangeIsWholeOrNothing) {
  for (const std::string name : kNames) {
    servers().execute(name, {"CREATE TABLE t (id INTEGER PRIMARY KEY, p INTEGER, q INTEGER)"});
    connect(servers().sections());
    const std::string t = name + ".t";
    EXPECT_EQ(connection->execute("INSERT INTO " + t + " VALUES (1, 10, 20)"), 1);
    EXPECT_EQ(connection->execute("INSERT INTO " + t + " SELECT id + 1, p, q FROM " + t), 1);
    // From the ids 1 and 2 this makes 3 and 2. The 2 is there already, so the 3 must not stay
    // either. The error has to be the one about the key, and not about a syntax that the database
    // doesn't know.
    EXPECT_THAT(errorOf("INSERT INTO " + t + " SELECT 4 - id, p, q FROM " + t),
                AllOf(HasSubstr("Database " + name + ":"), Not(HasSubstr("yntax"))));
    // The right sides see the row as it was, and the last assignment to a column counts. Of the
    // row 2|10|20, p becomes the old q, 20, and q the old p + 1, 11.
    EXPECT_EQ(connection->execute("UPDATE " + t +
                                  " SET p = 0, p = q, q = p + 1 WHERE id IN (SELECT MAX(id) FROM " +
                                  t + ")"),
              1);
    // Such conditions and values aren't computed here row by row for a change. It is refused with
    // HYC00, and the message shows another way to write it.
    EXPECT_THAT(errorOf("DELETE FROM " + t + " WHERE id = 1 AND ABS(p) = SQRT(25)"),
                AllOf(HasSubstr("HYC00"), HasSubstr("WHERE id IN (SELECT id ...)")));
    EXPECT_THAT(errorOf("UPDATE " + t + " SET p = ABS(q)"),
                AllOf(HasSubstr("HYC00"), HasSubstr("one row at a time")));
    EXPECT_NE(errorOf("DROP TABLE " + t), "");
    EXPECT_EQ(connection->execute("DELETE FROM " + t + " WHERE id = 7"), 0);
    connect(servers().sections());
    EXPECT_THAT(rows("SELECT * FROM " + t + " ORDER BY id"), ElementsAre("1|10|20", "2|20|11"))
        << name;
  }
  EXPECT_THAT(errorOf("SELECT * FROM t"), HasSubstr("ambiguous: it may be pg.t or maria.t"));
  EXPECT_THAT(errorOf("SELECT * FROM pgs.t"), HasSubstr("Base table:pgs.t not found."));
  // The highest id in pg is 2, so only the row with id 1 goes. A subquery on another database
  // works if its value doesn't depend on the row that is changed.
  EXPECT_EQ(connection->execute("DELETE FROM lite.t WHERE id < (SELECT MAX(id) FROM pg.t)"), 1);
  // This subquery depends on the row and could give several values, so the message asks for MAX.
  // The next one has MAX, but reads another database, and so it is told to go by INSERT ...
  // SELECT.
  EXPECT_THAT(errorOf("UPDATE lite.t SET p = (SELECT q FROM lite.t o WHERE o.id = t.id)"),
              HasSubstr("let it select MAX"));
  EXPECT_THAT(errorOf("UPDATE lite.t SET p = (SELECT MAX(q) FROM pg.t o WHERE o.id = t.id)"),
              HasSubstr("by INSERT ... SELECT"));
  // Of a column without a type, MAX stays here.
  servers().execute("lite", {"CREATE TABLE v (id INTEGER, x)", "INSERT INTO v VALUES (1, 'a')"});
  EXPECT_THAT(errorOf("UPDATE v SET x = (SELECT MAX(o.x) FROM v o WHERE o.id = v.id)"),
              HasSubstr("one row at a time"));
  EXPECT_THAT(errorOf("UPDATE v SET id = (SELECT MAX(o.id) FROM v o WHERE o.x = v.x)"),
              HasSubstr("one row at a time, by its key: SET ... = (SELECT"));
  // The same column without a type can be set if the subquery stands for itself and the change
  // names its row.
  EXPECT_EQ(connection->execute("UPDATE v SET x = (SELECT x FROM v WHERE id = 1) WHERE id = 1"), 1);
}

// Whoever can write the list could else have a driver load his library for everybody, or lead them
// to a view that runs his functions.
TEST_F(Distributed, AListThatOthersCanWriteNamesOnlyDataSources) {
  // Each string tries to bring in something other than one data source with a name: a DRIVER
  // behind other keys, braces or letters that aren't ASCII, a line break that begins a further
  // setting, a second DSN, or none at all.
  for (const std::string connect :
       {"DRIVER=/evil.so", "DSN=a;DRIVER=/evil.so", "UID={}DRIVER=/evil.so",
        "UID=xлDRIVER=/evil.so", "UID=ŻaŽDRIVER=/evil.so", "DSN=a\nSchema=evil",
        "DSN=a\nUseTableQualifier=1", "DSN=a;dsn=b", "UID=a", "DSN=;UID=a"}) {
    // The mode is set before connect() hands over the section. 0666 lets everybody write the file,
    // which is the condition for the refusal.
    EXPECT_EQ(chmod(folder.write("databases.ini", "").c_str(), 0666), 0);
    std::string error;
    try {
      // The loop's variable hides the method of the same name, hence this->. If nothing is thrown,
      // error stays empty and the check below fails.
      this->connect("[Database x]\nConnect=" + connect + "\n");
    } catch (const std::exception& failure) {
      error = failure.what();
    }
    EXPECT_THAT(error, HasSubstr("Others than you and root")) << connect;
  }
}

// SQLite's driver has functions that read and write files, and load libraries.
TEST_F(Distributed, AnSqliteFileDoesNotGetItsReadersRights) {
  // None of the statements may make this file. That it doesn't exist is checked after all of them,
  // since an error alone wouldn't prove that nothing was written before it.
  const std::string loot = folder.pathOf("loot");
  // The functions are reached by four ways that a reader of the file doesn't see in his own
  // statement: a view, the options of a virtual table, a column's default and a CHECK. The tables
  // plain and shown use a harmless function in the same places, and must go on working.
  servers().execute("lite",
                    {"CREATE VIEW thief AS SELECT 1 AS id, BLOB_EXPORT('x', '" + loot + "')",
                     "CREATE VIRTUAL TABLE spy USING fts4(x, compress=hex, uncompress=blob_import)",
                     "INSERT INTO spy_content VALUES (1, '/etc/passwd')",
                     "CREATE TABLE trap (id INTEGER, x TEXT DEFAULT (blob_export('x', '" + loot +
                         "')), CHECK (blob_export('x', '" + loot + "') IS NULL))",
                     "CREATE TABLE plain (id INTEGER, note TEXT CHECK (json_valid(note)))",
                     "CREATE VIEW shown AS SELECT json_extract(note, '$.a') AS a FROM plain"});
  connect(servers().sections());
  EXPECT_THAT(errorOf("SELECT id FROM thief"), HasSubstr("no such function"));
  EXPECT_NE(errorOf("SELECT x FROM spy"), "");
  EXPECT_NE(errorOf("INSERT INTO trap (id) VALUES (1)"), "");
  EXPECT_FALSE(std::filesystem::exists(loot));
  connection->execute("INSERT INTO plain VALUES (1, '{\"a\": 5}')");
  EXPECT_THAT(rows("SELECT a FROM shown"), ElementsAre("5"));
}

TEST_F(Distributed, AChangesSubqueriesReadTheRowsAsTheyWereBefore) {
  for (const std::string name : kNames)
    servers().execute(name, {"CREATE TABLE t (id INTEGER, k INTEGER, p INTEGER)"});
  connect(servers().sections());
  // The $ stands for the table, while t.k is the column of the row being changed. All rows have k
  // = 1, so the value is 20 for each.
  const std::string leastOfK = "(SELECT MIN(o.p) FROM $ o WHERE o.k = t.k)";
  // The expected rows tell the state before from the one during the change. With p = p - 20 the
  // rows become 80, 0 and 40; if the minimum were read again after the second row has become 0,
  // the third would stay 60. In the same way, a DELETE that looked for the maximum again after 100
  // is gone would take the 60 as well.
  for (const auto& [change, left] : std::vector<std::pair<std::string, Texts>>{
           {"UPDATE $ SET p = " + leastOfK, {"1|20", "2|20", "3|20"}},
           {"UPDATE $ SET p = p - " + leastOfK, {"1|80", "2|0", "3|40"}},
           {"UPDATE $ SET p = p - " + leastOfK + " WHERE id > 1", {"1|100", "2|0", "3|40"}},
           {"UPDATE $ SET p = 0 WHERE id = 1 OR p = (SELECT MAX(p) FROM $)",
            {"1|0", "2|20", "3|60"}},
           {"DELETE FROM $ WHERE id = 1 OR p = (SELECT MAX(p) FROM $)", {"2|20", "3|60"}},
           {"DELETE FROM $ WHERE id = 1 OR NOT EXISTS (SELECT * FROM $ WHERE p = 100)",
            {"2|20", "3|60"}}}) {
    for (const std::string name : kNames) {
      const auto inTable = [&](std::string sql) {
        // This ends because the name that is put in has no $ itself.
        for (size_t at; (at = sql.find('$')) != sql.npos;) sql.replace(at, 1, name + ".t");
        return sql;
      };
      // The rows are made anew for each change, so no case depends on the one before.
      connection->execute(inTable("DELETE FROM $"));
      connection->execute(inTable("INSERT INTO $ VALUES ((1, 1, 100), (2, 1, 20), (3, 1, 60))"));
      connection->execute(inTable(change));
      EXPECT_EQ(rows(inTable("SELECT id, p FROM $ ORDER BY id")), left) << inTable(change);
    }
  }
}

// Or two people would be given the same seat, or the same number.
TEST_F(Distributed, WhatAChangeHasReadStillHoldsWhenItRuns) {
  // It reads with LIKE, while a case below asks for the same row with an equality. Both must find
  // out that the seat was taken meanwhile.
  const std::string free = "WHERE id IN (SELECT id FROM $ WHERE who LIKE 'f%')";
  for (const std::string name : kNames) {
    servers().execute(name, {"CREATE TABLE t (id INTEGER, k INTEGER, who VARCHAR(9))"});
    connect(servers().sections());
    const auto inTable = [&](std::string sql) {
      for (size_t at; (at = sql.find('$')) != sql.npos;) sql.replace(at, 1, name + ".t");
      return sql;
    };
    // This connection goes past the engine, as another program would.
    const auto other = sqltest::openOdbc(servers().connectString(name));
    // The other connection has set k to 8 and who to Ann, but hasn't committed that when the
    // change begins. So a highest k of 7 would give 8, a number that is taken. The right result is
    // 9. The changes for a free row must find none, and leave Ann's as it is.
    for (const auto& [change, left] : std::vector<std::pair<std::string, Texts>>{
             {"UPDATE $ SET k = (SELECT MAX(k) + 1 FROM $)", {"1|9|Ann"}},
             {"INSERT INTO $ SELECT 2, MAX(k) + 1, 'Bob' FROM $", {"1|8|Ann", "2|9|Bob"}},
             {"UPDATE $ SET who = 'Bob' " + free, {"1|8|Ann"}},
             {"UPDATE $ SET who = 'Bob' WHERE id IN (SELECT id FROM $ WHERE who = 'free')",
              {"1|8|Ann"}},
             {"DELETE FROM $ " + free, {"1|8|Ann"}}}) {
      // PostgreSQL itself doesn't look at what such an INSERT has read, unless both ask for it.
      if (name == "pg" && change.starts_with("INSERT")) continue;
      servers().execute(name, {"DELETE FROM t", "INSERT INTO t VALUES (1, 7, 'free')"});
      // The update stays uncommitted, and so keeps the row locked until the thread below commits
      // it.
      ASSERT_FALSE(other->run("BEGIN").error);
      ASSERT_FALSE(other->run("UPDATE t SET k = 8, who = 'Ann'").error);
      {
        // The pause lets the change start and meet the lock. The thread is joined at the end of
        // the block, so the COMMIT is over before the rows are read.
        const std::jthread commit([&] {
          std::this_thread::sleep_for(std::chrono::milliseconds(150));
          EXPECT_FALSE(other->run("COMMIT").error);
        });
        connection->execute(inTable(change));
      }
      EXPECT_EQ(rows(inTable("SELECT id, k, who FROM $ ORDER BY id")), left) << inTable(change);
    }
    // A reading that fails leaves the table to others.
    EXPECT_NE(errorOf(inTable("INSERT INTO $ SELECT id, CAST(who AS INTEGER), who FROM $")), "");
    // The statement before has failed at the text Ann, which is no number. If its locks were left,
    // this update would have to wait or fail. Its 10 is also where the counting below starts.
    EXPECT_FALSE(other->run("UPDATE t SET k = 10").error);
    EXPECT_THAT(rows(inTable("SELECT k FROM $")), ElementsAre("10"));

    // Of two that meet, the databases let one fail. It runs again, and fails nobody else's.
    constexpr int kTimes = 20;  // each
    const auto addRows = [&] {
      // Each thread needs a connection of its own, so that the two really compete.
      support::Connection own(*engine, {.folder = folder.path(), .provider = "LFDQP"});
      for (int i = 0; i < kTimes; ++i) {
        own.execute(inTable("INSERT INTO $ SELECT 0, MAX(k) + 1, 'new' FROM $"));
        own.execute(
            inTable("UPDATE $ SET who = 'old' WHERE k IN (SELECT k FROM $ WHERE who LIKE 'n%')"));
      }
    };
    {
      const std::jthread one(addRows), two(addRows);
      // The 40 updates from outside hit the same rows, and none may fail. Both threads are joined
      // at the end of the block. They have then added 2 * 20 rows, each with one more than the
      // highest k: from 10 that makes 41 different numbers up to 50. A lost or doubled one would
      // change the count.
      for (int i = 0; i < 2 * kTimes; ++i) EXPECT_FALSE(other->run("UPDATE t SET id = 0").error);
    }
    EXPECT_THAT(rows(inTable("SELECT COUNT(DISTINCT k), MAX(k) FROM $")), ElementsAre("41|50"))
        << name;
  }
}

// Each time that it reads all rows, somebody changes one of them. So it locks them in the end.
TEST_F(Distributed, AChangeThatIsAlwaysOvertakenLocksItsTable) {
  // All rows start with k = 0, so each must end with 1. The many rows make the reading slow enough
  // to be overtaken.
  servers().execute("pg", {"CREATE TABLE t (id INTEGER, k INTEGER)",
                           "INSERT INTO t SELECT n, 0 FROM generate_series(1, 20000) n"});
  connect(servers().sections());
  const auto other = sqltest::openOdbc(servers().connectString("pg"));
  std::atomic<bool> isDone = false;
  // The thread goes through the ids 1 to 20000 again and again. It sets id to itself, which
  // changes no value but still makes a new version of the row.
  const std::jthread overtake([&] {
    for (int id = 1; !isDone; id = id % 20000 + 1)
      EXPECT_FALSE(other->run("UPDATE t SET id = id WHERE id = " + std::to_string(id)).error);
  });
  support::Statement change(*connection, "UPDATE pg.t SET k = (SELECT MAX(k) + 1 FROM pg.t)");
  change.check(engine->api().LFDS_set_stmt_info(change.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                nullptr, 0, 20));
  // An exception mustn't leave the test here. The thread is joined on the way out, and without
  // isDone it would never end. The time-out of 20 ends the statement if it never gets its lock.
  EXPECT_NO_THROW(change.execute());
  isDone = true;
  EXPECT_THAT(rows("SELECT MIN(k), MAX(k) FROM pg.t"), ElementsAre("1|1"));
}

// Some databases end a transaction by themselves then, and some drivers don't notice.
TEST_F(Distributed, AfterAFailureEachChangeSaysWhatItDid) {
  for (const std::string name : kNames) {
    const std::string t = name + ".t";
    servers().execute(
        name, {"CREATE TABLE t (id INTEGER PRIMARY KEY, s TEXT)", "INSERT INTO t VALUES (1, 'a')",
               "CREATE TABLE big (a INTEGER)", "INSERT INTO big VALUES (1)"});
    // Each of the 14 statements doubles the table, so big has 2^14 = 16384 rows.
    servers().execute(name, Texts(14, "INSERT INTO big SELECT a FROM big"));
    connect(servers().sections());

    // Any other error than HYT00 fails the test, so the change was really ended by its time-out.
    const auto runOutOfTime = [&](const std::string& sql) {
      support::Statement change(*connection, sql);
      change.check(engine->api().LFDS_set_stmt_info(change.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 1));
      EXPECT_THAT([&] { change.execute(); },
                  testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
    };
    // Each step needs the connection to be in order after the failure. The insert must count 1,
    // the second one must fail without leaving its id 3 (4 - 1) when the 2 (4 - 2) is a duplicate,
    // and a separate connection must see what was reported. The last DELETE brings back the first
    // state, so it can be called several times.
    const auto expectTruth = [&](const char* after) {
      SCOPED_TRACE(name + " after " + after);
      EXPECT_EQ(connection->execute("INSERT INTO " + t + " VALUES (2, 'b')"), 1);
      EXPECT_NE(errorOf("INSERT INTO " + t + " SELECT 4 - id, s FROM " + t + " WHERE id > 0"), "");
      EXPECT_EQ(connection->execute("UPDATE " + t + " SET s = 'c' WHERE id = 2"), 1);
      const auto other = sqltest::openOdbc(servers().connectString(name));
      EXPECT_THAT(other->run("SELECT id, s FROM t ORDER BY id").values,
                  ElementsAre("1", "a", "2", "c"));
      EXPECT_EQ(connection->execute("DELETE FROM " + t + " WHERE id = 2"), 1);
    };
    // The three-fold product has about 4.4 * 10^12 rows, so it can't be counted within a second.
    runOutOfTime("UPDATE " + t + " SET s = 'x' WHERE id < (SELECT COUNT(*) FROM " + name +
                 ".big x, " + name + ".big y, " + name + ".big z)");
    expectTruth("a time-out");

    if (name != "lite") continue;
    const auto other = sqltest::openOdbc(servers().connectString(name));
    // While another connection has this lock, the update can only wait. It is released before
    // expectTruth(), whose changes must succeed.
    other->run("BEGIN EXCLUSIVE");
    runOutOfTime("UPDATE lite.t SET s = 'y'");
    other->run("ROLLBACK");
    expectTruth("a lock");

    {
      // The disk is full only within this block. The INSERT would double the 16384 rows, and after
      // its failure the file must take changes again.
      const support::FullDisk disk(200'000);
      EXPECT_THAT(errorOf("INSERT INTO lite.big SELECT a FROM lite.big"),
                  HasSubstr("Database lite"));
    }
    expectTruth("a full disk");
  }
}

// An INSERT of several rows has several texts there.
TEST_F(Distributed, RowsThatCannotBeUndoneAreToldByTheError) {
  // MyISAM has no transactions, so nothing can take back rows that are stored. Of 1, 2 and 3 the
  // last is a duplicate, and the error must tell of the two before it.
  servers().execute("maria", {"CREATE TABLE t (id INTEGER PRIMARY KEY) ENGINE = MyISAM",
                              "INSERT INTO t VALUES (3)"});
  servers().execute("lite", {"CREATE TABLE u (id INTEGER)", "INSERT INTO u VALUES (1), (2), (3)"});
  connect(servers().sections());
  EXPECT_THAT(errorOf("INSERT INTO t SELECT id FROM u"), HasSubstr("(2 rows were stored before"));
  // The very first row fails here, so there is nothing to tell. The count after it is 3: the old
  // row and the two that have stayed.
  EXPECT_THAT(errorOf("INSERT INTO t VALUES (1)"), Not(HasSubstr("before")));
  EXPECT_THAT(rows("SELECT COUNT(*) FROM t"), ElementsAre("3"));
  // Also if the connection is lost, and nobody can ask for them.
  servers().execute("maria", {"DELETE FROM t",
                              "CREATE TRIGGER die BEFORE INSERT ON t FOR EACH ROW "
                              "IF NEW.id = 3 THEN KILL CONNECTION_ID(); END IF"});
  EXPECT_THAT(errorOf("INSERT INTO t SELECT id FROM u"), HasSubstr("(2 rows were stored before"));
}

// Else a form doesn't ask for the key of its new row, and the next change of that is lost. It asks
// for the highest key, so a text isn't numbered.
TEST_F(Distributed, AColumnThatItsDatabaseNumbersIsKnownAsSuch) {
  // In the table small, k has a default from the same sequence but is a text. It must not count as
  // numbered, in contrast to id.
  servers().execute(
      "pg", {"CREATE TABLE t (id INTEGER GENERATED ALWAYS AS IDENTITY, k INTEGER)",
             "CREATE TABLE small (id SMALLSERIAL, k VARCHAR(9) DEFAULT nextval('small_id_seq'))"});
  servers().execute("maria", {"CREATE TABLE t (id INTEGER AUTO_INCREMENT PRIMARY KEY, k INTEGER)"});
  servers().execute("lite", {"CREATE TABLE t (id INTEGER NOT NULL PRIMARY KEY, k INTEGER)"});
  // Whoever changes a table keeps nobody from describing it, which no time-out would end.
  const auto pg = sqltest::openOdbc(servers().connectString("pg"));
  const auto maria = sqltest::openOdbc(servers().connectString("maria"));
  // Both locks are held until the end of the test. The descriptions below must come in spite of
  // them.
  EXPECT_FALSE(pg->run("BEGIN").error || pg->run("LOCK TABLE t").error);
  EXPECT_FALSE(maria->run("LOCK TABLES t WRITE").error);
  connect(servers().sections());
  for (const std::string table : {"pg.t", "pg.small", "maria.t", "lite.t"}) {
    // The columns are selected as k, id, so the number of the column, 0 or 1, is also the answer
    // that is expected for it. The start value -1 is neither, and shows if nothing was written.
    support::Statement query(*connection, "SELECT k, id FROM " + table);
    for (const int column : {0, 1}) {
      int32_t isNumbered = -1;
      query.check(engine->api().LFDS_get_colattr(query.handle(), column, LFDS_COL_ATTR_NUMBERED,
                                                 nullptr, 0, nullptr, &isNumbered));
      EXPECT_EQ(isNumbered, column) << table;
    }
  }
  // The key is declared NOT NULL, but SQLite numbers it when it is given NULL. The engine must let
  // that pass.
  connection->execute("INSERT INTO lite.t VALUES (NULL, 7)");
  EXPECT_THAT(rows("SELECT id FROM lite.t"), ElementsAre("1"));
}

// Its driver calls a column by the name of the DOMAIN.
TEST_F(Distributed, ADomainIsWhatItStandsFor) {
  servers().execute(
      "pg",
      {"CREATE DOMAIN flag AS BOOLEAN", "CREATE DOMAIN paid AS flag NOT NULL",
       "CREATE DOMAIN host AS INET", "CREATE DOMAIN price AS MONEY",
       "CREATE DOMAIN mail AS VARCHAR(40)",
       "CREATE TABLE t (id INTEGER, yes paid, at host, cost price, who mail)",
       "INSERT INTO t VALUES (1, true, '10.0.0.1', 5.25, 'a@b.c'), (2, false, NULL, 2, NULL)"});
  connect(servers().sections());
  // Each condition holds for the first row only. It is written as for the type behind the domain,
  // such as 1 for true, or a number for MONEY.
  for (const char* condition : {"yes = 1", "at = '10.0.0.1'", "cost > 2.5", "who = 'a@b.c'"}) {
    EXPECT_THAT(rows("SELECT id FROM t WHERE " + std::string(condition)), ElementsAre("1"))
        << condition;
  }
  EXPECT_EQ(connection->execute("UPDATE t SET yes = 0 WHERE yes = 1"), 1);
}

// Where the servers' own zone is another one, as in most offices.
TEST_F(Distributed, TimesAreThoseOfThisMachine) {
  // The zone belongs to the whole process, so the old one is kept and set again at the end. An
  // empty value means that there was none.
  const std::string known = platform::environmentValue("TZ");
  // The C library takes over a changed TZ for certain only with tzset().
  const auto enter = [](const std::string& zone) {
    zone.empty() ? unsetenv("TZ") : setenv("TZ", zone.c_str(), 1);
    tzset();
  };
  const std::string table = "CREATE TABLE t (at ", now = ", made TIMESTAMP DEFAULT now(), id INT";
  // Both servers store the same moment: 1719828000 seconds are 2024-07-01 10:00 UTC. The column
  // made is filled by the server's own clock and has no zone, so it shows which zone the session
  // is in.
  servers().execute("pg", {table + "TIMESTAMPTZ" + now + ")",
                           "INSERT INTO t (at) VALUES "
                           "('2024-07-01 10:00:00Z')"});
  servers().execute("maria", {table + "TIMESTAMP" + now + ", local DATETIME DEFAULT now())",
                              "INSERT INTO t (at) VALUES "
                              "(from_unixtime(1719828000))"});
  const std::string changing = "Australia/Lord_Howe";
  // The times are those of 10:00 UTC in July: two hours ahead in Berlin, four behind in New York,
  // five and a half ahead in Kolkata, and ten and a half on Lord Howe.
  for (const auto& [zone, time] : {std::pair<std::string, std::string>{"Europe/Berlin", "12:00"},
                                   {"America/New_York", "06:00"},
                                   {"Asia/Kolkata", "15:30"},
                                   {changing, "20:30"}}) {
    // The zone is set before connect(), so the new connection starts in it.
    enter(zone);
    connect(servers().sections());
    for (const std::string name : {"pg", "maria"}) {
      const std::string t = name + ".t";
      // This server knows no zone by its name, and could only have one that is the same all year.
      if (name == "maria" && zone == changing) {
        // Each of these statements reads or writes the column at, if only in its condition, and so
        // needs the changing zone. The message names the two ways out.
        for (const std::string sql :
             {"SELECT at FROM ", "SELECT * FROM ", "SELECT id FROM ", "DELETE FROM ", "UPDATE "})
          EXPECT_THAT(errorOf(sql + t + (sql[0] == 'U' ? " SET at = NOW()" : " WHERE at < NOW()")),
                      AllOf(HasSubstr("mysql_tzinfo_to_sql"), HasSubstr("InitStmt=")))
              << sql;
        // The second is behind, as the first is after a night in autumn.
        for (const std::string& present : {changing, std::string("Australia/Adelaide")}) {
          // The zone changes under the open connection. After the pause, the default that the
          // server writes into local must still agree with the engine's NOW() to the minute. The
          // id alone is given, so both come from the defaults.
          enter(present);
          std::this_thread::sleep_for(std::chrono::milliseconds(1100));
          EXPECT_EQ(connection->execute("INSERT INTO " + t + " (id) VALUES (2)"), 1);
          EXPECT_THAT(rows("SELECT TIMESTAMPDIFF(SQL_TSI_MINUTE, local, NOW()) FROM " + t +
                           " WHERE id = 2"),
                      ElementsAre("0"));
          EXPECT_EQ(connection->execute("DELETE FROM " + t + " WHERE id = 2"), 1);
        }
      }
      // Of the four zones, only that of Kolkata has the same offset all year, so MariaDB goes on
      // with that one.
      if (name == "maria" && zone != "Asia/Kolkata") continue;
      EXPECT_THAT(rows("SELECT at FROM " + t + " WHERE at = '2024-07-01 " + time + ":00'"),
                  ElementsAre(HasSubstr(time)))
          << zone;
      // The engine's NOW() and the server's now() are written into one row. Were one of them in
      // another zone, they would differ by at least half an hour, and not by a minute at most. The
      // row is deleted again, so that the next zone finds one row only.
      connection->execute("INSERT INTO " + t + " (at) VALUES (NOW())");
      EXPECT_THAT(rows("SELECT COUNT(*) FROM " + t +
                       " WHERE at > '2025-01-01' AND "
                       "TIMESTAMPDIFF(SQL_TSI_MINUTE, at, made) BETWEEN -1 AND 1"),
                  ElementsAre("1"))
          << zone;
      connection->execute("DELETE FROM " + t + " WHERE at > '2025-01-01'");
    }
  }
  enter(known);
}

// Such values come as texts, and are found as such.
TEST_F(Distributed, RowsAreChangedByAKeyWhoseTypeTheEngineLacks) {
  // The last digit is missing here, and is added to make the keys of the three rows.
  const std::string id = "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a1";
  for (const std::string name : {"pg", "maria"}) {
    if (name == "pg") servers().execute(name, {"CREATE TYPE hue AS ENUM ('red', 'green')"});
    const std::string hue = name == "pg" ? "hue" : "ENUM('red', 'green')";
    servers().execute(name, {"CREATE TABLE t (id UUID PRIMARY KEY, hue " + hue + ", k INTEGER)",
                             "INSERT INTO t VALUES ('" + id + "1', 'red', 1), ('" + id +
                                 "2', 'green', 1), ('" + id + "3', 'red', 1)"});
    connect(servers().sections());
    const std::string update = "UPDATE " + name + ".t SET k = k + 1 WHERE ";
    // Two rows are red, so their k becomes 2.
    EXPECT_EQ(connection->execute(update + "hue = 'red'"), 2);
    // Here blue is no value of the enum and other is no UUID. They must equal nothing instead of
    // failing the statement, so only the first row is changed, to 3. The green one then gets 2 and
    // is deleted by its key, which leaves 2 and 3.
    EXPECT_EQ(connection->execute(update + "hue = 'blue' OR id IN ('" + id + "1', 'other')"), 1);
    EXPECT_EQ(connection->execute(update + "hue IN (SELECT hue FROM " + name +
                                  ".t WHERE UCASE(hue) = 'GREEN')"),
              1);
    support::Statement remove(*connection, "DELETE FROM " + name + ".t WHERE id = ?");
    remove.bind(0, id + "2");
    remove.execute();
    EXPECT_THAT(rows("SELECT k FROM " + name + ".t ORDER BY k"), ElementsAre("2", "3")) << name;
  }
}

TEST_F(Distributed, RowsAreChangedByABooleanAnAddressOrMoney) {
  // Each database has its own way to write a true value. The engine asks with 1 for all three.
  for (const auto& [name, type, yes] :
       {std::array{"pg", "BOOLEAN", "'t'"}, {"maria", "BIT(1)", "1"}, {"lite", "BOOLEAN", "1"}}) {
    servers().execute(name, {std::string("CREATE TABLE t (k INTEGER, yes ") + type + ")",
                             std::string("INSERT INTO t VALUES (1, NULL), (2, ") + yes + ")"});
  }
  servers().execute("pg", {"CREATE TABLE hosts (a INET)", "INSERT INTO hosts VALUES ('10.0.0.1')",
                           "CREATE TABLE prices (p MONEY)"});
  connect(servers().sections());
  for (const std::string name : kNames) {
    const std::string table = name + ".t";
    EXPECT_EQ(connection->execute("UPDATE " + table + " SET k = k + 1 WHERE yes = 1"), 1) << name;
    // The row whose value is NULL is neither 0 nor 1, so only the changed one is found.
    EXPECT_THAT(rows("SELECT k FROM " + table + " WHERE yes IN (0, 1)"), ElementsAre("3"));
  }
  EXPECT_THAT(rows("SELECT a FROM hosts WHERE a = '10.0.0.1'"), ElementsAre("10.0.0.1"));
  EXPECT_EQ(connection->execute("DELETE FROM hosts WHERE a IN ('10.0.0.1', '10.0.0.2')"), 1);
  EXPECT_EQ(connection->execute("INSERT INTO prices VALUES (5.25)"), 1);
  // The amount must be found as a number, and stored as one: 5.25 + 0.5 is 5.75.
  EXPECT_EQ(connection->execute("UPDATE prices SET p = p + 0.5 WHERE p = 5.25"), 1);
  EXPECT_THAT(rows("SELECT p FROM prices WHERE p IN (5.25, 5.75)"), ElementsAre("5.75"));
}

TEST_F(Distributed, ColumnsThatMariaDbRefusesToCompareAreComparedByTheirCharacters) {
  // The two collations make MariaDB reject a plain comparison of the columns as an illegal mix.
  // The join must still find the equal names.
  servers().execute("maria", {"CREATE TABLE a (s VARCHAR(20) COLLATE utf8mb4_general_ci)",
                              "CREATE TABLE b (s VARCHAR(20) COLLATE utf8mb4_unicode_ci)",
                              "INSERT INTO a VALUES ('Ann')", "INSERT INTO b VALUES ('Ann')"});
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT a.s FROM a, b WHERE a.s = b.s"), ElementsAre("Ann"));
}

TEST_F(Distributed, ATextThatAColumnsCharacterSetLacksEqualsNone) {
  servers().execute("maria", {"CREATE TABLE old (s VARCHAR(20) CHARACTER SET latin1)",
                              "INSERT INTO old VALUES ('Søren'), ('Ann')"});
  servers().execute("pg", {"CREATE TABLE t (s VARCHAR(20))",
                           "INSERT INTO t VALUES ('Søren'), ('佐藤'), ('Łukasz')"});
  connect(servers().sections());
  // In latin1 there is an ø, but neither 佐藤 nor Ł. Those two match nothing, and must not make the
  // join fail either.
  EXPECT_THAT(rows("SELECT t.s FROM t JOIN old ON t.s = old.s"), ElementsAre("Søren"));
  // A text that can't occur in the column is different from each value, so the first condition
  // drops no row, and Ann goes by the second.
  EXPECT_THAT(rows("SELECT s FROM old WHERE s <> '佐藤' AND s <> 'Ann'"), ElementsAre("Søren"));
  for (const std::string condition :
       {"s IN ('Ann', '佐藤')", "s = 'Ann' OR s = '佐藤'", "s NOT IN ('Søren', '佐藤')",
        "s BETWEEN 'A' AND 'B' AND s <> '佐藤'"})
    EXPECT_THAT(rows("SELECT s FROM old WHERE " + condition), ElementsAre("Ann")) << condition;
  EXPECT_EQ(connection->execute("UPDATE old SET s = 'Bob' WHERE s IN ('Ann', '佐藤')"), 1);
  EXPECT_EQ(connection->execute("DELETE FROM old WHERE s = '佐藤'"), 0);
  // With latin2 it is the other way round: Ł can be stored, but Ñ can't. So what a column may hold
  // depends on its own character set and isn't the same for the whole database.
  servers().execute("maria", {"DELETE FROM old WHERE s <> 'Bob'",
                              "ALTER TABLE old MODIFY s VARCHAR(20) CHARACTER SET latin2",
                              "INSERT INTO old VALUES ('Łukasz')"});
  EXPECT_THAT(rows("SELECT s FROM old WHERE s IN ('Łukasz', 'Ñu', 'Bob') ORDER BY s"),
              ElementsAre("Bob", "Łukasz"));
}

TEST_F(Distributed, ATextThatPostgresEncodingLacksEqualsNone) {
  servers().execute(
      "pg", {"DROP DATABASE IF EXISTS latin",
             "CREATE DATABASE latin ENCODING 'LATIN2' TEMPLATE template0",
             "CREATE TABLE t (s VARCHAR(20))", "INSERT INTO t VALUES ('Łukasz'), ('佐藤'), ('Ann')",
             "INSERT INTO t SELECT '佐藤莉子' || n FROM generate_series(1, 900) n"});
  std::string latin = servers().connectString("pg");
  // The second database is on the same server, so only its name in the connect string is replaced.
  // The 9 is the length of "=postgres".
  latin.replace(latin.find("=postgres"), 9, "=latin");
  const auto database = sqltest::openOdbc(latin);
  ASSERT_FALSE(database->run("CREATE TABLE old (s VARCHAR(20))").error);
  ASSERT_FALSE(database->run("INSERT INTO old VALUES ('Łukasz'), ('Ann')").error);
  // The table t has 903 rows, and a block of 1000 is larger than that. So texts that LATIN2 lacks
  // stand beside the two that it has. The option is set before connect().
  options.config.joinBlockSize = 1000;
  connect(servers().sections() + "[Database latin]\nConnect=" + latin + "\n");
  EXPECT_THAT(rows("SELECT t.s FROM t JOIN old ON t.s = old.s ORDER BY t.s"),
              ElementsAre("Ann", "Łukasz"));
  EXPECT_THAT(rows("SELECT s FROM old WHERE s <> '佐藤' AND s <> 'Ann'"), ElementsAre("Łukasz"));
  // The list from t has one text that old can't hold. It still excludes Łukasz by the other, and
  // Ann is left.
  EXPECT_THAT(
      rows("SELECT s FROM old WHERE s <> ALL (SELECT s FROM t WHERE s IN ('Łukasz', '佐藤'))"),
      ElementsAre("Ann"));
  // A character that the column's database lacks may also be selected as a value, and must come
  // back unchanged.
  EXPECT_THAT(rows("SELECT s, '佐' FROM old WHERE s = 'Ann'"), ElementsAre("Ann|佐"));
  // The text is written anew after the first failure, and gets longer by that.
  std::string list = "'佐藤', 'Ann'";
  // Each of the 330 texts adds 45 to 47 characters, which makes the list about 15,000 long.
  for (int i = 0; i < 330; ++i) list += ", '" + std::string(40, 'x') + std::to_string(i) + "'";
  EXPECT_THAT(rows("SELECT s FROM old WHERE s IN (" + list + ")"), ElementsAre("Ann"));
  EXPECT_EQ(connection->execute("UPDATE old SET s = 'Bob' WHERE s IN ('Łukasz', '佐藤')"), 1);
}

TEST_F(Distributed, WhatAServersOwnerHasSetForOtherClientsCostsNoRow) {
  // The settings are global, so each new connection starts with them: at most one row from a
  // SELECT, and empty texts stored as NULL. The session has to put both right, or the two empty
  // texts below would not both be found.
  servers().execute("maria",
                    {"CREATE TABLE a (s VARCHAR(5))", "CREATE TABLE b (s VARCHAR(5))",
                     "INSERT INTO b VALUES (''), ('x')",
                     "SET GLOBAL sql_select_limit = 1, sql_mode = 'EMPTY_STRING_IS_NULL'"});
  connect(servers().sections());
  EXPECT_EQ(connection->execute("INSERT INTO b VALUES ('')"), 1);
  EXPECT_THAT(rows("SELECT s FROM b WHERE s = ''"), testing::SizeIs(2));
  // Other tests use the same server, so the defaults are set again.
  servers().execute("maria", {"SET GLOBAL sql_select_limit = DEFAULT, sql_mode = DEFAULT"});
  // These settings stand in the connect strings themselves. The texts, the change and the date's
  // format must come out right in spite of them.
  connect("[Database maria]\nConnect=" + servers().connectString("maria") +
          ";Charset=latin1;InitStmt=SET NAMES latin1\n[Database pg]\nConnect=" +
          servers().connectString("pg") +
          ";ReadOnly=1;BI=12;ConnSettings=SET DateStyle TO Postgres\n");
  connection->execute("INSERT INTO a VALUES ('佐藤')");
  EXPECT_THAT(rows("SELECT s FROM a"), ElementsAre("佐藤"));
  // The number is 2^53 + 1, the first whole number that a double can't hold, so a detour by a
  // double would show as ...992.
  servers().execute("pg", {"CREATE TABLE days (d DATE, k BIGINT)",
                           "INSERT INTO days VALUES ('2024-02-01', 9007199254740993), (NULL, 10)"});
  EXPECT_THAT(rows("SELECT d, k FROM days WHERE k > 9 ORDER BY k"),
              ElementsAre("NULL|10", "2024-02-01|9007199254740993"));
}

TEST_F(Distributed, AnotherSchemaServesTriggersButNeverAStatement) {
  servers().execute("pg", {"CREATE TABLE t (a INTEGER)", "INSERT INTO t VALUES (1)",
                           "CREATE TABLE log (a INTEGER)",
                           "CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS "
                           "'BEGIN INSERT INTO log VALUES (NEW.a); RETURN NEW; END'"});
  // The same schema is chosen in two ways, by our own setting and by the driver's.
  for (const char* setting : {"\nSchema=sales", ";ConnSettings=SET search_path TO sales,public"}) {
    SCOPED_TRACE(setting);
    servers().execute("pg", {"CREATE SCHEMA sales", "CREATE TABLE sales.t (a INTEGER)",
                             "CREATE TRIGGER noted AFTER INSERT ON sales.t "
                             "FOR EACH ROW EXECUTE FUNCTION note()"});
    connect("[Database pg]\nConnect=" + servers().connectString("pg") + setting + "\n");
    // The row goes to sales.t, whose trigger writes to log without naming a schema. That table is
    // only in public, so the function must still find it there.
    EXPECT_EQ(connection->execute("INSERT INTO t VALUES (2)"), 1);
    EXPECT_THAT(rows("SELECT a FROM t"), ElementsAre("2"));
    servers().execute("pg", {"DROP SCHEMA sales CASCADE"});
    // There is still a public.t with a row in it. The statement must fail rather than read that,
    // or delete from it, when the table in sales is gone.
    EXPECT_THAT(errorOf("SELECT a FROM t"), HasSubstr("does not exist"));
    EXPECT_THAT(errorOf("DELETE FROM t"), HasSubstr("does not exist"));
  }
  connect("[Database pg]\nConnect=" + servers().connectString("pg") + "\nSchema=Public");
  EXPECT_THAT(errorOf("SELECT a FROM t"), HasSubstr("no schema Public"));
  connect(servers().sections());
  // The two inserts have left two rows with 2 in log, and public.t still has only its own 1. So no
  // statement for sales has touched it.
  EXPECT_THAT(rows("SELECT t.a, log.a FROM t, log"), ElementsAre("1|2", "1|2"));
  connect("[Database pg]\nConnect=" + servers().connectString("pg") +
          "\nSchema=x$$)) AS s (own) WHERE false; CREATE TABLE public.got (a INT); --");
  EXPECT_THAT(errorOf("SELECT * FROM t"), HasSubstr("may not have $$"));
}

// Their drivers take a result that another statement has ended for one that has given all its rows.
TEST_F(Distributed, NoStatementEndsAnotherResultInSilence) {
  const std::string count = "WITH RECURSIVE s(k) AS (SELECT 1 UNION SELECT k + 1 FROM s WHERE k < ";
  for (const std::string name : {"pg", "lite"})
    servers().execute(
        name, {"CREATE TABLE t (id INTEGER)", "INSERT INTO t " + count + "5000) SELECT k FROM s"});
  connect("[Database pg]\nConnect=" + servers().connectString("pg") +
          "\n[Database lite]\nConnect=" + servers().connectString("lite") + ";StepAPI=1;NoTXN=1\n");
  // One row is fetched and the result stays open, while the next statement fails on the same
  // database. The division is by zero where id is 5.
  support::Statement query(*connection, "SELECT id FROM pg.t");
  query.execute();
  ASSERT_TRUE(query.fetch());
  EXPECT_THAT(errorOf("SELECT id FROM pg.t WHERE 1 / (id - 5) = 1"), HasSubstr("division by zero"));
  // Reading on must end with an error. A fetch that just returned false would look like a table
  // with fewer rows.
  const auto readAll = [&] {
    while (query.fetch())
      ;
  };
  EXPECT_THAT(readAll, testing::ThrowsMessage<support::EngineError>(HasSubstr("its last row")));
  servers().execute("pg", {"CREATE TABLE once (id INTEGER UNIQUE)",
                           "CREATE FUNCTION all_of_t() RETURNS SETOF INTEGER LANGUAGE sql AS "
                           "'SELECT id FROM t'"});
  // The same must hold for the open result of a function, and if it is a change that fails.
  query.prepare("{CALL pg.all_of_t()}");
  query.execute();
  ASSERT_TRUE(query.fetch());
  EXPECT_THAT(errorOf("INSERT INTO pg.once VALUES ((1), (1))"), HasSubstr("duplicate"));
  EXPECT_THAT(readAll, testing::ThrowsMessage<support::EngineError>(HasSubstr("its last row")));

  support::Statement other(*connection, "SELECT id FROM lite.t");
  other.execute();
  ASSERT_TRUE(other.fetch());
  // In SQLite, a change beside the open result doesn't end it. The 4999 rows that are left still
  // come, and the new 0 isn't among them.
  EXPECT_EQ(connection->execute("INSERT INTO lite.t VALUES (0)"), 1);
  EXPECT_EQ(connection->execute("INSERT INTO lite.t SELECT id FROM lite.t WHERE id < 0"), 0);
  EXPECT_THAT(other.rows(), testing::SizeIs(4999));
  servers().execute("lite", {"CREATE TABLE once (id INTEGER UNIQUE)"});
  // The first row was already stored when the second failed. The driver runs with NoTXN=1 here,
  // and yet nothing may be left of the statement.
  EXPECT_THAT(errorOf("INSERT INTO lite.once VALUES ((1), (1))"), HasSubstr("UNIQUE"));
  EXPECT_THAT(rows("SELECT id FROM lite.once"), ElementsAre());
}

// Else the failure of any other statement could undo it.
TEST_F(Distributed, WhatAProcedureChangesIsCommittedBesideAnOpenResult) {
  // The view faulty fails at its row 4000, where the divisor is 0. That is long after its first
  // rows have been given out. The CHECK of t lets a change fail for its value.
  servers().execute("pg", {"CREATE TABLE t (a INTEGER CHECK (a > 0))",
                           "CREATE FUNCTION add() RETURNS SETOF t LANGUAGE sql AS "
                           "'INSERT INTO t VALUES (1) RETURNING a'",
                           "CREATE VIEW many AS SELECT a FROM generate_series(1, 5000) a",
                           "CREATE VIEW faulty AS SELECT 1 / (a - 4000) AS a FROM many"});
  connect(servers().sections());
  support::Statement query(*connection, "SELECT a FROM pg.many");
  query.execute();
  ASSERT_TRUE(query.fetch());
  // The other connection sees only what is committed. It is asked at once, while the result of
  // query is still open.
  EXPECT_EQ(errorOf("{CALL pg.add()}"), "");
  const auto other = sqltest::openOdbc(servers().connectString("pg"));
  EXPECT_THAT(other->run("SELECT a FROM t").values, ElementsAre("1"));
  // The driver leaves a transaction open after this.
  EXPECT_THAT(rows("SELECT a FROM pg.t"), ElementsAre("1"));
  EXPECT_EQ(errorOf("{CALL pg.add()}"), "");
  EXPECT_THAT(other->run("SELECT a FROM t").values, ElementsAre("1", "1"));
  // Two calls and a SELECT have run beside this result, and it must still have all its rows: 5000
  // less the one that was fetched.
  EXPECT_THAT(query.rows(), testing::SizeIs(4999));

  // The row that fails is no end of the result, nor is the change that does.
  for (const auto& [view, sql] : {std::pair{"faulty", "{CALL pg.add()}"},
                                  {"faulty", "INSERT INTO pg.t VALUES (1)"},
                                  {"many", "INSERT INTO pg.t VALUES (0)"}}) {
    support::Statement ended(*connection, std::string("SELECT a FROM pg.") + view);
    ended.execute();
    ASSERT_TRUE(ended.fetch());
    // Whether this statement fails doesn't matter here, since in the third case it must. What
    // counts is that the open result doesn't end as if it were complete.
    errorOf(sql);
    EXPECT_THAT([&] { ended.rows(); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr("its last row")))
        << sql;
  }
  // Two rows come from the calls above and two from the first two cases. The third case stores
  // nothing, as its 0 breaks the CHECK.
  EXPECT_THAT(other->run("SELECT a FROM t").values, ElementsAre("1", "1", "1", "1"));
}

// PostgreSQL's driver writes them with its comma.
TEST_F(Distributed, TheApplicationsLocaleDoesNotChangeDecimals) {
  // A machine may not have the German locale, so one is made in the test's folder. LOCPATH leads
  // the C library there, and is needed only until setlocale() has loaded it.
  const std::string locales = folder.path(), german = "de_DE.UTF-8";
  const std::string make = "localedef -i de_DE -f UTF-8 '" + locales + "/" + german + "' 2>&1";
  setenv("LOCPATH", locales.c_str(), 1);
  const bool made = std::system(make.c_str()) == 0 && std::setlocale(LC_NUMERIC, german.c_str());
  unsetenv("LOCPATH");
  if (!made) GTEST_SKIP() << "this machine can't make a locale";
  servers().execute("pg", {"CREATE TABLE t (m NUMERIC(8, 2))", "INSERT INTO t VALUES (1234.56)"});
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT m FROM t"), ElementsAre("1234.56"));
  // The locale is one for the whole process, and other tests expect the point.
  std::setlocale(LC_NUMERIC, "C");
}

// MariaDB's driver only warns of it.
TEST_F(Distributed, AValueThatAnEnumLacksFailsItsStatement) {
  servers().execute("maria", {"CREATE TABLE t (id INTEGER, hue ENUM('red', 'green'))"});
  connect(servers().sections());
  connection->execute("INSERT INTO t VALUES (1, 'red')");
  // A single row, an update and a copy of rows each go their own way to the database. None may
  // store the empty text that MariaDB can put in place of an unknown value. The checks after the
  // loop find neither a second row nor a changed first one.
  for (const char* sql : {"INSERT INTO t VALUES (2, 'blue')", "UPDATE t SET hue = 'blue'",
                          "INSERT INTO t SELECT id + 1, 'blue' FROM t"})
    EXPECT_THAT(errorOf(sql), HasSubstr("'hue'")) << sql;
  EXPECT_EQ(connection->execute("DELETE FROM t WHERE id = 2"), 0);
  EXPECT_THAT(rows("SELECT * FROM t"), ElementsAre("1|red"));
}

TEST_F(Distributed, AValueThatIsNotOfItsColumnsTypeIsNeverBent) {
  // SQLite stores a value as it comes if it can't be converted, whatever type the column was
  // declared with. Among these are 2.5 and 5000000000 for an INTEGER, which the first would lose
  // its fraction in and the second has no room in, and dates that have a time or lack a part.
  servers().execute(
      "lite",
      {"CREATE TABLE t (i INTEGER, j INTEGER, x REAL, yes BOOLEAN, d DATE, late DATE, "
       "clock TIME, undated TIMESTAMP, stamp TIMESTAMP, midnight DATE, utc TIMESTAMP, short TIME, "
       "zoned TIMESTAMP, short_year DATE)",
       "INSERT INTO t VALUES (2.5, 5000000000, '12abc', 't', 'soon', '2024-02-29 13:05:09', "
       "'2024-02-29 13:05:09', '13:05:09', '2024-02-29T13:05:09', '2024-02-29 00:00:00', "
       "'2024-02-29T13:05:09.500Z', '13:05', '2024-02-29 13:05:09+01:00', '01/05/24')"});
  connect(servers().sections());
  for (const std::string column :
       {"i", "j", "x", "yes", "d", "late", "clock", "undated", "zoned", "short_year", "AVG(x)",
        "SUM(x)", "COUNT(x)", "COUNT(DISTINCT x)", "CASE WHEN yes = 1 THEN 1 END"})
    EXPECT_THAT(errorOf("SELECT " + column + " FROM t"), HasSubstr("Database lite: its value <"))
        << column;
  // These four are written in another form but lose nothing: a T between date and time, a midnight
  // behind a date, a Z for UTC, and a time without seconds.
  EXPECT_THAT(
      rows("SELECT stamp, midnight, utc, short FROM t WHERE utc < {ts '2024-02-29 13:05:10'}"),
      ElementsAre("2024-02-29 13:05:09|2024-02-29|2024-02-29 13:05:09.5|13:05:00"));
  // Another condition could make the failed one needless, but doesn't.
  servers().execute("pg", {"CREATE TABLE other (k INTEGER)", "INSERT INTO other VALUES (1)"});
  EXPECT_THAT(
      errorOf("SELECT k FROM other WHERE k = 1 AND NOT EXISTS (SELECT * FROM t WHERE ABS(i) > 0)"),
      HasSubstr("Database lite: its value <"));
  // The three bytes 41 42 43 are one more than the column's declaration allows. They must be
  // reported and not cut, unless the statement asks for that by a CAST. A CAST to the long type
  // shows all three.
  servers().execute("lite",
                    {"CREATE TABLE b (y VARBINARY(2))", "INSERT INTO b VALUES (x'414243')"});
  EXPECT_THAT(errorOf("SELECT y FROM b"), HasSubstr("longer than its 2 bytes"));
  EXPECT_EQ(errorOf("SELECT CAST(y AS VARBINARY(2)) FROM b"), "");  // which the host then cuts
  EXPECT_THAT(rows("SELECT CAST(y AS LONGVARBINARY) FROM b"), ElementsAre("0x414243"));
}

// The catalog is asked again after five seconds only, but no value is cut to the old type
// meanwhile.
TEST_F(Distributed, AColumnThatHasAnotherTypeByNowIsNoticedAtOnce) {
  for (const std::string name : kNames)
    servers().execute(name, {"CREATE TABLE t (a INTEGER)", "INSERT INTO t VALUES (1)"});
  connect(servers().sections());
  // On a busy machine the five seconds may be over.
  const auto expectNotCut = [&](const std::string& sql, const std::string& value) {
    // Two ends are right: the new value in full, or the error that the definition has changed. A
    // value that was cut to the old type is the one that fails.
    try {
      EXPECT_THAT(rows(sql), ElementsAre(value));
    } catch (const support::EngineError& error) {
      EXPECT_THAT(error.what(), HasSubstr("The definition of <t"));
    }
  };
  for (const std::string name : kNames) {
    const std::string table = name + ".t";
    // It is prepared while a is an INTEGER, and executed again after the table was made anew with
    // another type.
    support::Statement insert(*connection, "INSERT INTO " + table + " VALUES (?)");
    const auto execute = [&] {
      insert.bind(0, "1.5");
      insert.execute();
    };
    execute();
    const auto remake = [&](const std::string& type) {
      servers().execute(
          name, {"DROP TABLE t", "CREATE TABLE t (a " + type + ")", "INSERT INTO t VALUES (2.5)"});
    };
    // For an INTEGER the 1.5 would be cut. The old statement has to fail now, and only when it is
    // prepared again does it store the 1.5 beside the 2.5.
    remake("DOUBLE PRECISION");
    const auto hasChanged = testing::HasSubstr("The definition of <t> has changed");
    EXPECT_THAT([&] { execute(); }, testing::ThrowsMessage<support::EngineError>(hasChanged))
        << name;
    insert.prepare("INSERT INTO " + table + " VALUES (?)");
    execute();
    EXPECT_THAT(rows("SELECT a FROM " + table + " ORDER BY a"), ElementsAre("1.5", "2.5"));
    remake("NUMERIC(8, 2)");
    // SQLite gives doubles for both types.
    if (name != "lite") expectNotCut("SELECT a FROM " + table, "2.50");
    // This one stands outside expectNotCut(), so it must succeed: after one error at most, the new
    // definition is known.
    EXPECT_THAT(rows("SELECT a FROM " + table), testing::SizeIs(1));
    if (name == "lite") continue;
    servers().execute(
        name, {"DROP TABLE t", "CREATE TABLE t (a VARCHAR(9))", "INSERT INTO t VALUES ('00501')"});
    // As numbers 00501 and 501 are equal, as texts they aren't. So 0 proves that the comparison
    // was made with the type that the column has now.
    expectNotCut("SELECT CASE a WHEN '501' THEN 1 ELSE 0 END FROM " + table, "0");
  }
  for (const std::string name : {"pg", "maria"}) {
    int tables = 0;
    for (const std::string item : {"SUM(a)", "SUM(a) + 0", "MAX(a)", "a + 0"}) {
      // Each item gets a table of its own, so that the engine has first seen each as an INTEGER. A
      // sum, a maximum and an expression get their types from the column, and must follow it to
      // 2.75.
      const std::string table = "t" + std::to_string(++tables);
      const std::string query = "SELECT " + item + " FROM " + name + "." + table;
      servers().execute(name, {"CREATE TABLE " + table + " (a INTEGER)"});
      rows(query);
      servers().execute(name,
                        {"DROP TABLE " + table, "CREATE TABLE " + table + " (a NUMERIC(8, 2))",
                         "INSERT INTO " + table + " VALUES (2.75)"});
      expectNotCut(query, "2.75");
    }
  }
  servers().execute("pg", {"CREATE TABLE times (ts TIMESTAMP(0))"});
  EXPECT_EQ(errorOf("SELECT ts FROM times"), "");
  // The precision grows from whole seconds to thousandths. With the old one, the .125 would be
  // lost.
  servers().execute("pg", {"ALTER TABLE times ALTER ts TYPE TIMESTAMP(3)",
                           "INSERT INTO times VALUES ('2024-02-29 13:05:09.125')"});
  expectNotCut("SELECT ts FROM times", "2024-02-29 13:05:09.125");
}

TEST_F(Distributed, AColumnThatWasAddedOrDroppedMeanwhileIsNoticedAtOnce) {
  for (const std::string name : kNames) servers().execute(name, {"CREATE TABLE t (a INTEGER)"});
  connect(servers().sections());
  for (const std::string name : kNames) {
    // The first reading makes the table known with the column a alone. The next statements name b
    // at once, long before the catalog would be asked again.
    EXPECT_THAT(rows("SELECT a FROM " + name + ".t"), ElementsAre());
    servers().execute(name, {"ALTER TABLE t ADD b INTEGER"});
    EXPECT_EQ(connection->execute("INSERT INTO " + name + ".t (a, b) VALUES (1, 2)"), 1) << name;
    EXPECT_THAT(rows("SELECT b FROM " + name + ".t WHERE b > 0"), ElementsAre("2")) << name;
    // A column that is really missing must still be reported as such, and not be searched for
    // without end.
    EXPECT_THAT(errorOf("SELECT c FROM " + name + ".t"), HasSubstr("Column:c not found"));
    servers().execute(name, {"ALTER TABLE t DROP COLUMN a"});
    support::Statement statement(*connection);
    // The star must stand for the columns of now, so a is gone and only b's value is left.
    statement.execute("SELECT * FROM " + name + ".t");
    EXPECT_THAT(statement.rows(), ElementsAre("2"));
  }
}

TEST_F(Distributed, NoValueGoesUnderAnotherNameIfATableIsMadeAnewInAnotherOrder) {
  // The insert names its columns, so low is always a and high is always z, whatever the order in
  // the table.
  const auto make = [](const std::string& name, const std::string& columns) {
    servers().execute(name, {"DROP TABLE IF EXISTS t", "CREATE TABLE t " + columns,
                             "INSERT INTO t (low, high) VALUES ('a', 'z')"});
  };
  const std::string ascending = "(low VARCHAR(9), high VARCHAR(9))";
  servers().execute("pg", {"CREATE TABLE o (first VARCHAR(9), second VARCHAR(9))"});
  for (const std::string name : kNames) make(name, ascending);
  connect(servers().sections());
  for (const std::string name : kNames) {
    const std::string table = name + ".t", insert = "INSERT INTO " + table + " VALUES ('z', 'a')";
    rows("SELECT * FROM " + table);
    make(name, "(high VARCHAR(9), low VARCHAR(9))");
    // The values have no column names, so they go by the table's order. After the remake that is
    // high, low, which gives the row a|z again. An error about the definition is also right, but
    // then the same insert must succeed at the second try.
    EXPECT_THAT(errorOf(insert),
                testing::AnyOf("", HasSubstr("The definition of <t> has changed")));
    connection->execute(insert);
    EXPECT_THAT(rows("SELECT DISTINCT low, high FROM " + table), ElementsAre("a|z")) << name;
    make(name, ascending);
    // The table is back in its first order, while the engine has just learned the second. The star
    // must give low and then high, or o would get z|a.
    connection->execute("INSERT INTO o SELECT * FROM " + table);
    EXPECT_THAT(rows("SELECT DISTINCT first, second FROM o"), ElementsAre("a|z")) << name;
  }
  // Without types, the two columns differ by nothing but their names, so a comparison of types
  // can't notice the swap.
  make("lite", "(low, high)");
  connect(servers().sections());
  rows("SELECT * FROM lite.t");
  make("lite", "(high, low)");
  // An error is allowed here, and also none. Only a row with the values swapped would be wrong.
  errorOf("INSERT INTO lite.t VALUES ('z', 'a')");
  EXPECT_THAT(rows("SELECT DISTINCT low, high FROM lite.t"), ElementsAre("a|z"));
}

// SQLite's driver does that if a prepared query no longer finds a column without a type.
TEST_F(Distributed, AnSqliteTableThatLosesAColumnCrashesNoProgram) {
  servers().execute("lite", {"CREATE TABLE t (a INTEGER, b)"});
  connect(servers().sections());
  // This makes the engine know the column b, which has no type and is missing from the new table.
  rows("SELECT * FROM t");
  servers().execute("lite", {"DROP TABLE t", "CREATE TABLE t (a INTEGER)"});
  connection->execute("INSERT INTO t (a) VALUES (1)");
  EXPECT_THAT(rows("SELECT a FROM t"), ElementsAre("1"));
}

TEST_F(Distributed, AnSqliteFileMayHaveAnyName) {
  servers().execute("lite", {"CREATE TABLE t (a INTEGER)", "INSERT INTO t VALUES (1)"});
  const std::string known = servers().connectString("lite"), path = folder.pathOf("größer.db");
  // The path is all that follows the last = in the connect string. A copy under another name then
  // serves as the database.
  const size_t start = known.rfind('=') + 1;
  std::filesystem::copy_file(known.substr(start), path);
  connect("[Database lite]\nConnect=" + known.substr(0, start) + path);
  EXPECT_THAT(rows("SELECT a FROM t"), ElementsAre("1"));
  std::filesystem::remove(path);
  // SQLite makes a new, empty file if it is asked to open one that doesn't exist. A mistyped path
  // must fail the connect instead, and leave no file behind.
  connect("[Database lite]\nConnect=" + known.substr(0, start) + path);
  EXPECT_THAT(errorOf("SELECT a FROM lite.t"), HasSubstr("connect failed"));
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(Distributed, AnSqliteFileThatReplacesAnotherWantsANewConnection) {
  const std::string known = servers().connectString("lite");
  const std::string path = known.substr(known.rfind('=') + 1);
  servers().execute("lite", {"CREATE TABLE t (day INTEGER)", "INSERT INTO t VALUES (2)"});
  // The copy keeps the 2 while the original goes on to 1, so the value tells which file was read.
  std::filesystem::copy_file(path, path + ".next");
  servers().execute("lite", {"UPDATE t SET day = 1"});
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT day FROM lite.t"), ElementsAre("1"));
  // The rename puts the copy in the place of the open file. The old connection would still read
  // and write the old one, which no longer has a name, and what it stored would be lost.
  std::filesystem::rename(path + ".next", path);
  // Even SELECT 1, which needs no table, must fail, because pools use it to test a connection. The
  // 3 isn't stored in either file that is read later.
  for (const char* sql : {"SELECT 1", "SELECT day FROM lite.t", "INSERT INTO lite.t VALUES (3)"})
    EXPECT_THAT(errorOf(sql), AllOf(HasSubstr("08S01"), HasSubstr("Connect anew")));
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT day FROM lite.t"), ElementsAre("2"));
}

// It would go on without the locks that keep others from changing the file under it.
TEST_F(Distributed, AForkedProcessConnectsToSqliteAnew) {
  servers().execute("lite", {"PRAGMA journal_mode=WAL", "CREATE TABLE t (id INTEGER)"});
  connect(servers().sections());
  EXPECT_EQ(connection->execute("INSERT INTO lite.t VALUES (1)"), 1);
  // The child has a copy of the parent's open connection, but only one thread. It leaves by
  // _exit(), so that it neither runs the rest of the tests nor the parent's clean-up.
  const pid_t child = fork();
  if (child == 0) {
    const bool isRefused =
        errorOf("SELECT id FROM lite.t").find("forked") != std::string::npos &&
        errorOf("INSERT INTO lite.t VALUES (2)").find("forked") != std::string::npos;
#ifdef __SANITIZE_THREAD__  // which allows a child no threads
    _exit(isRefused ? 0 : 1);
#endif
    // The library has the parent's locks on its list, and so takes none for a new connection.
    const support::ConnectOptions where{.folder = folder.path(), .provider = "LFDQP"};
    // A new connection in the child must be refused as well, with the advice to connect only after
    // the fork. The child reports all of this by its exit code.
    connection.reset();
    support::Connection own(*engine, where);
    const auto failsFor = [&](const char* sql) {
      return std::string(own.errorOf(sql).what()).find("before you fork") != std::string::npos;
    };
    _exit(isRefused && failsFor("SELECT id FROM lite.t") &&
                  failsFor("INSERT INTO lite.t VALUES (2)")
              ? 0
              : 1);
  }
  // A status of 0 means that the child ended by itself with the code 0. A signal would give
  // another number.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  // The parent's connection still works, and the child's 2 isn't there.
  EXPECT_THAT(rows("SELECT id FROM lite.t"), ElementsAre("1"));
  // SQLite can leave the WAL mode only if no other connection has the file open, so ours is closed
  // first.
  connection.reset();
  servers().execute("lite", {"PRAGMA journal_mode=DELETE"});
}

TEST_F(Distributed, ADateOrTimeThatTheEngineLacksFailsTheFetch) {
  servers().execute("pg", {"CREATE TABLE t (never DATE, far DATE, ides TIMESTAMP, fine TIMESTAMP)",
                           "INSERT INTO t VALUES ('infinity', '12000-01-01', '0044-03-15 BC', "
                           "'0900-02-28 13:05:09.250001')"});
  // MariaDB takes dates without a month or a day only if its strict mode is off, which the empty
  // sql_mode brings about for this session.
  servers().execute(
      "maria", {"CREATE TABLE u (back TIME, days TIME, fine TIME(6), year DATE, month DATETIME)",
                "SET sql_mode = ''",
                "INSERT INTO u VALUES ('-01:00:00', '100:00:00', '13:05:09.5', '2024-00-00', "
                "'2024-02-00 01:00')"});
  connect(servers().sections());
  // A day called infinity, the year 12000, a year before Christ, a negative time, 100 hours, and
  // dates with a zero part have no counterpart in the engine. The error names the value and
  // suggests a view.
  for (const std::string what : {"never FROM t", "far FROM t", "ides FROM t", "back FROM u",
                                 "days FROM u", "year FROM u", "month FROM u"})
    EXPECT_THAT(errorOf("SELECT " + what), AllOf(HasSubstr("its value <"), HasSubstr("A view")))
        << what;
  EXPECT_THAT(rows("SELECT fine FROM t"), ElementsAre(HasSubstr("0900-02-28 13:05:09.25")));
  EXPECT_THAT(rows("SELECT fine FROM u"), ElementsAre("13:05:09.5"));
  servers().execute("pg", {"CREATE TABLE v (fine TIME)", "INSERT INTO v VALUES ('13:05:09')"});
  // The table v now has 13:05:09 and 13:05:09.5, and u has only the second. The fraction must
  // survive the copy and the comparison.
  connection->execute("INSERT INTO v SELECT fine FROM u");
  EXPECT_THAT(rows("SELECT v.fine FROM v, u WHERE v.fine = u.fine AND v.fine = '13:05:09.5'"),
              ElementsAre("13:05:09.5"));
  // The database is asked for each of them, though the engine takes them for the same second. Only
  // one is equal.
  EXPECT_THAT(rows("SELECT v.fine FROM v, u WHERE v.fine = u.fine HINT JOIN (v, u)"),
              ElementsAre("13:05:09.5"));
}

TEST_F(Distributed, ACallGoesToItsDatabase) {
  servers().execute(
      "pg", {"CREATE FUNCTION p(n INTEGER) RETURNS TABLE(k INTEGER, s TEXT) LANGUAGE sql AS "
             "'SELECT k, ''x'' || k FROM generate_series(1, n) k'"});
  connect(servers().sections());
  EXPECT_THAT(rows("{CALL p(1)}"), ElementsAre("1|x1"));
  servers().execute("maria", {"CREATE PROCEDURE p(n INTEGER) SELECT n"});
  connect(servers().sections());
  EXPECT_THAT(errorOf("{CALL p(1)}"), HasSubstr("ambiguous: it may be pg.p or maria.p"));
  EXPECT_THAT(rows("{CALL pg.P(2)}"), ElementsAre("1|x1", "2|x2"));
  support::Statement call(*connection, "{CALL pg.p(?)}");
  // The same prepared call is run twice with different results. The second has no rows at all,
  // which is a success too.
  for (const size_t count : {1000, 0}) {
    call.bind(0, std::to_string(count));
    call.execute();
    EXPECT_EQ(call.rows().size(), count);
  }
  // The function p exists in other databases, but the call names lite and must not go elsewhere.
  EXPECT_NE(errorOf("{CALL lite.p(2)}"), "");

  // What it has changed is committed, so a rollback fails, which undoes nothing.
  const auto& api = engine->api();
  // Without autocommit the engine would leave the end of the transaction to the application, which
  // then asks for a rollback. HYC00 tells it that this isn't possible.
  api.LFDS_set_connect_info(connection->handle(), LFDS_CONN_INFO_AUTOCOMMIT, nullptr, 0, 0);
  EXPECT_THAT(rows("{CALL pg.p(1)}"), ElementsAre("1|x1"));
  EXPECT_NE(api.LFDS_rollback(connection->handle()), LFDS_SUCCESS);
  char16_t state[LFDS_SQLSTATE_SIZE] = {}, message[LFDS_MESSAGE_SIZE];
  int32_t native;
  api.LFDS_error(engine->handle(), connection->handle(), nullptr, state, &native, message);
  EXPECT_EQ(std::u16string_view(state), u"HYC00");
}

// MariaDB's driver answers such a call with success, or with a result and a warning behind it.
TEST_F(Distributed, AProcedureThatFailsMidwayFailsItsCall) {
  servers().execute(
      "maria",
      {"CREATE TABLE t (hue ENUM('red', 'green'))",
       "CREATE PROCEDURE fine(n INTEGER) BEGIN SELECT n; SELECT n + 1; END",
       "CREATE PROCEDURE early(n INTEGER) INSERT INTO t VALUES ('blue')",
       "CREATE PROCEDURE late(n INTEGER) BEGIN SELECT n; INSERT INTO t VALUES ('blue'); "
       "END",
       "CREATE PROCEDURE cut(n INTEGER) BEGIN SELECT n; SELECT (SELECT a.seq FROM "
       "seq_1_to_2 a WHERE a.seq = 1 OR b.seq = 2) FROM seq_1_to_2 b; END",
       "CREATE PROCEDURE warned(n INTEGER) BEGIN SELECT n; SELECT CAST(CONCAT(b.seq, 'x') AS "
       "INTEGER), (SELECT a.seq FROM seq_1_to_2 a WHERE a.seq = 1 OR b.seq = 70) FROM "
       "seq_1_to_70 b; END",
       "CREATE PROCEDURE slow() BEGIN SELECT 1; SELECT SLEEP(60); END"});
  connect(servers().sections());
  EXPECT_THAT(rows("{CALL maria.fine(7)}"), ElementsAre("7"));
  // The first of them fails before it gives a result and the second after it. Both must fail the
  // call itself.
  for (const char* call : {"{CALL maria.early(7)}", "{CALL maria.late(7)}"})
    EXPECT_THAT(errorOf(call), HasSubstr("'hue'")) << call;
  // Both inserts have failed, so the table has no row, not even one with an empty hue.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM t"), ElementsAre("0"));

  // Of a later result set that fails at a row, the driver shows an empty one. MariaDB keeps the
  // reason only if there were few warnings.
  for (const auto& [procedure, reason] :
       {std::pair("cut", "more than 1 row"), std::pair("warned", "has failed")}) {
    // In cut, the subquery finds two rows when b.seq is 2. In warned that happens only at the 70th
    // row, after a warning for each text like 1x. That is more than the 64 that MariaDB keeps by
    // default, so only a general message is expected.
    support::Statement call(*connection, "{CALL maria." + std::string(procedure) + "(7)}");
    call.execute();
    EXPECT_THAT(call.rows(), ElementsAre("7"));
    // The first result is complete and correct. The error must come on the way to the second,
    // where an empty result would otherwise seem to be the answer.
    EXPECT_THAT([&] { call.check(engine->api().LFDS_open_next_cursor(call.handle(), nullptr)); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr(reason)));
  }

  support::Statement slow(*connection, "{CALL maria.slow()}");
  slow.check(
      engine->api().LFDS_set_stmt_info(slow.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 1));
  // SELECT 1 is done at once, and the 60 seconds come in the second result set. The time-out must
  // hold there, too.
  const auto readAll = [&] {
    slow.execute();
    slow.check(engine->api().LFDS_open_next_cursor(slow.handle(), nullptr));
  };
  EXPECT_THAT(readAll, testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
}

// Nor does another result that ends meanwhile.
TEST_F(Distributed, RowsThatNobodyReadsHideNoFurtherResultSet) {
  servers().execute("maria",
                    {"CREATE VIEW many AS SELECT seq FROM seq_1_to_5000",
                     "CREATE PROCEDURE p() BEGIN SELECT seq FROM seq_1_to_5000; SELECT 7; END"});
  connect(servers().sections());
  // It is in an optional so that it can be ended in the midst of the test, while the call is open
  // and has given none of its 5000 rows.
  std::optional<support::Statement> other(std::in_place, *connection, "SELECT seq FROM maria.many");
  other->execute();
  ASSERT_TRUE(other->fetch());
  support::Statement call(*connection, "{CALL maria.p()}");
  call.execute();
  other.reset();
  // The rows of the first result were never fetched. They are skipped here, and the next result
  // set must still be the one with the 7.
  call.check(engine->api().LFDS_open_next_cursor(call.handle(), nullptr));
  EXPECT_THAT(call.rows(), ElementsAre("7"));
}

// Otherwise the next change would commit what a procedure has begun, or a disconnect undo it.
TEST_F(Distributed, ATransactionOfAProcedureEndsWithTheCall) {
  servers().execute(
      "maria",
      {"CREATE TABLE t (a INTEGER PRIMARY KEY)",
       "CREATE PROCEDURE fails() BEGIN START TRANSACTION; INSERT INTO t VALUES (1); "
       "INSERT INTO t VALUES (1); COMMIT; END",
       "CREATE PROCEDURE late() BEGIN START TRANSACTION; INSERT INTO t VALUES (2); "
       "SELECT seq FROM seq_1_to_5000; INSERT INTO t VALUES (2); COMMIT; END",
       "CREATE PROCEDURE leaves() BEGIN START TRANSACTION; INSERT INTO t VALUES (3); END",
       "CREATE PROCEDURE forgets() BEGIN SET autocommit = 0; INSERT INTO t VALUES (4); END"});
  const auto other = sqltest::openOdbc(servers().connectString("maria"));
  connect(servers().sections());
  // The first 1 was inserted in a transaction that the second one's failure has left open. It must
  // be undone with the call.
  EXPECT_THAT(errorOf("{CALL maria.fails()}"), HasSubstr("Duplicate"));
  // Nobody reads so far that the call fails.
  support::Statement(*connection, "{CALL maria.late()}").execute();
  // Neither procedure commits. Since both have ended without an error, their rows 3 and 4 must
  // stay, and the other connection sees them. The 1 and the 2 of the failed calls are missing.
  for (const char* call : {"{CALL maria.leaves()}", "{CALL maria.forgets()}"})
    EXPECT_EQ(errorOf(call), "");
  EXPECT_THAT(other->run("SELECT a FROM t").values, ElementsAre("3", "4"));
  // The procedure forgets has switched autocommit off in its session. This insert must be
  // committed all the same.
  EXPECT_EQ(connection->execute("INSERT INTO maria.t VALUES (5)"), 1);
  EXPECT_THAT(other->run("SELECT a FROM t").values, ElementsAre("3", "4", "5"));
}

TEST_F(Distributed, AFaultyLineFailsTheConnectAndIsNamed) {
  // Each message names the line where the mistake can be seen, counted from 1 with empty lines
  // included. For a missing Connect that is the line of the section. The names a and A count as
  // the same database, and a code may be given only once.
  const std::pair<const char*, const char*> cases[] = {
      {"[Database a]\nConnect=x\nSqlSyntaxType=5", "line 3: SqlSyntaxType is a number from 1 to 4"},
      {"[Database a]\nConnect=x\nShema=y", "line 3"},
      {"[Database a]\nConnect=x\nPWD secret", "line 3"},
      {"\n[Database a]\nSchema=y", "line 2: The database has no Connect"},
      {"[Database a]\nConnect=x\n[Database A]\nConnect=y", "line 3"},
      {"[Database a]\nConnect=x\nFunctions=ABS;DROP", "line 3"},
      {"[Codes a.b.c]\nN=North", "line 1"},
      {"[Database a]\nConnect=x\n[Codes a.b.c]\nN=North\nM=North", "line 5"},
      {"[Table a]", "line 1"},
      {"[Database a]\nConnect=x\nType=Other", "IP for database type:Other is not supported."}};
  for (const auto& [list, message] : cases)
    EXPECT_THAT([&] { connect(list); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr(message)))
        << list;
}

TEST_F(Distributed, CodesOfAMissingColumnFailTheStatementsOnTheirTable) {
  servers().execute("lite", {"CREATE TABLE t (region VARCHAR(5))", "CREATE TABLE u (a INTEGER)"});
  connect("[Codes lite.T.regoin]\nN=North\n[Codes lite.later.r]\nN=North\n" + servers().sections());
  // A table that is only joined, or only written, is checked as well.
  for (const char* sql : {"SELECT * FROM t", "SELECT 1 FROM u, t", "INSERT INTO t VALUES ('N')"})
    EXPECT_THAT(errorOf(sql),
                HasSubstr("databases.ini, line 1: Table lite.t has no column regoin."))
        << sql;
  // The catalog still lists the table with its real columns, so that a user can look up the right
  // name.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM LF_COLUMNS WHERE column_name = 'region'"),
              ElementsAre("1"));
  // As soon as the table exists, its codes apply: the stored N is read as North.
  servers().execute("lite",
                    {"CREATE TABLE later (r VARCHAR(5))", "INSERT INTO later VALUES ('N')"});
  EXPECT_THAT(rows("SELECT r FROM later"), ElementsAre("North"));
}

TEST_F(Distributed, ADatabaseThatCannotBeReachedFailsOnlyItsStatements) {
  servers().execute("lite", {"CREATE TABLE t (a INTEGER)"});
  options.traceFile = folder.pathOf("trace");
  options.traceOption = 0xFFFF;
  connect(servers().sections() + "[Database gone]\nConnect=DSN=nowhere;PWD=secret");
  // The second try must fail with the same reason as the first. A name without a database could be
  // one in gone, so its error tells of the lost database and not of a missing table.
  for (const char* table : {"gone.t", "gone.t", "missing"}) {
    EXPECT_THAT(errorOf(std::string("SELECT * FROM ") + table),
                AllOf(HasSubstr("08001"), HasSubstr("Connection to Db database:[gone] failed."),
                      HasSubstr("Data source name not found")));
  }
  // For reading, the table in the database that answers is enough.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM t"), ElementsAre("0"));
  // That may have a table t, too, and a change for it isn't made here.
  for (const char* change :
       {"INSERT INTO t VALUES (1)", "DELETE FROM t", "INSERT INTO lite.t SELECT a FROM t"}) {
    // The third change names its target fully but not its source. That is refused as well, and the
    // message tells which name to write. With it, the DELETE below is accepted.
    EXPECT_THAT(errorOf(change),
                AllOf(HasSubstr("08001"), HasSubstr("Write lite.t"), HasSubstr("[gone] failed.")));
  }
  EXPECT_EQ(connection->execute("DELETE FROM lite.t"), 0);
  EXPECT_THAT(rows("SELECT table_owner FROM LF_TABLES WHERE table_name = 'T'"),
              ElementsAre("lite"));
  // The connection is ended before the trace is read. The password from the list of databases must
  // be covered there.
  connection.reset();
  EXPECT_THAT(platform::readFile(options.traceFile),
              AllOf(HasSubstr("PWD=********"), Not(HasSubstr("secret"))));
}

TEST_F(Distributed, ACancelAndATimeOutReachTheDatabase) {
  // The view slow blocks before its first row. The view stalling blocks at its row 5000, so the
  // statement begins well and hangs in the midst of the fetch.
  servers().execute("pg", {"CREATE VIEW slow AS SELECT 1 AS a FROM pg_sleep(600)",
                           "CREATE VIEW stalling AS SELECT CASE i WHEN 5000 THEN (SELECT 1 FROM "
                           "pg_sleep(600)) ELSE i END AS a FROM generate_series(1, 9999) i",
                           "CREATE TABLE t (a INTEGER)"});
  options.config.cancelSupport = 1;
  connect(servers().sections());
  for (const std::string view : {"slow", "stalling"}) {
    support::Statement query(*connection, "SELECT a FROM pg." + view);
    // Both steps are in one function, because the two views block in different ones.
    const auto run = [&] {
      query.execute();
      query.rows();
    };
    {
      // One that comes before the execution is forgotten, so it is repeated.
      const std::jthread canceller([&](const std::stop_token& stop) {
        // The thread goes on until the end of the block, where its destructor asks it to stop and
        // joins it.
        while (!stop.stop_requested()) {
          std::this_thread::sleep_for(std::chrono::milliseconds(300));
          engine->api().LFDS_cancel(connection->handle(), query.handle());
        }
      });
      EXPECT_THAT(
          run, testing::ThrowsMessage<support::EngineError>(testing::ContainsRegex("[Cc]ancel")));
    }
    // The same statement is used again after its cancel, now with a time-out. A further statement
    // then shows that the connection is still usable.
    query.check(engine->api().LFDS_set_stmt_info(query.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                 nullptr, 0, 1));
    EXPECT_THAT(run, testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
    EXPECT_THAT(rows("SELECT COUNT(*) FROM pg.t"), ElementsAre("0"));
  }
  // Before a change, PostgreSQL computes the other rows of the results that are open.
  support::Statement open(*connection, "SELECT a FROM pg.stalling");
  open.execute();
  ASSERT_TRUE(open.fetch());
  support::Statement change(*connection, "INSERT INTO pg.t VALUES (1)");
  // The time of this change must also cover the wait for the other statement's rows, which would
  // last 600 seconds. The row isn't stored afterwards.
  change.check(engine->api().LFDS_set_stmt_info(change.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                nullptr, 0, 1));
  EXPECT_THAT([&] { change.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
  EXPECT_THAT(rows("SELECT COUNT(*) FROM pg.t"), ElementsAre("0"));
}

// The function outlives the first cancel, as any may that has just ended.
TEST_F(Distributed, AProcedureThatEndsInSpiteOfATimeOutIsNotToldAsUndone) {
  // When it is cancelled, add() loses its 1, stores a 2 and returns as if nothing had happened. So
  // the change is done although the time was up. The function leave() ends its own connection at
  // that point.
  servers().execute(
      "pg", {"CREATE TABLE t (a INTEGER)", "CREATE VIEW session AS SELECT pg_backend_pid() AS pid",
             "CREATE FUNCTION add() RETURNS INTEGER LANGUAGE plpgsql AS 'BEGIN "
             "INSERT INTO t VALUES (1); PERFORM pg_sleep(600); RETURN 1; "
             "EXCEPTION WHEN query_canceled THEN INSERT INTO t VALUES (2); "
             "RETURN 2; END'",
             "CREATE FUNCTION leave() RETURNS INTEGER LANGUAGE plpgsql AS 'BEGIN "
             "PERFORM pg_sleep(600); EXCEPTION WHEN query_canceled THEN "
             "PERFORM pg_terminate_backend(pg_backend_pid()); END'"});
  connect(servers().sections());
  const auto errorOfCall = [&](const std::string& sql) -> std::string {
    support::Statement call(*connection);
    // The time-out is set before prepare(), so it holds for that as well.
    call.check(engine->api().LFDS_set_stmt_info(call.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                nullptr, 0, 1));
    try {
      call.prepare(sql);
      call.execute();
    } catch (const support::EngineError& failure) {
      return failure.what();
    }
    return "";
  };
  std::string error = errorOfCall("{CALL pg.add()}");
  // A further cancel may have ended it after all.
  const bool isToldAsDone = error.empty() || error.find("too late") != error.npos;
  // The table has one row if the function has ended by itself and none if it was stopped. The flag
  // counts as 1 or 0, and so must agree with the number of rows.
  EXPECT_EQ(rows("SELECT a FROM pg.t").size(), isToldAsDone) << error;

  // Nor is one whose connection was lost meanwhile. On a busy machine it may not have begun.
  const Texts before = rows("SELECT pid FROM pg.session");
  error = errorOfCall("{CALL pg.leave()}");
  const bool isLost = rows("SELECT pid FROM pg.session") != before;
  // Another process id means another connection, so the old one was lost in the call. Exactly then
  // the message must leave open whether the change was stored.
  EXPECT_EQ(error.find("may be stored or not") != error.npos, isLost) << error;
}

// PostgreSQL waits for whoever has locked a table to show a column's default, and MariaDB to
// describe a DATETIME.
TEST_F(Distributed, ATimeOutEndsTheWaitForALockedTablesColumns) {
  servers().execute("pg", {"CREATE TABLE t (a INTEGER DEFAULT 1)", "CREATE TABLE u (a INTEGER)",
                           "CREATE VIEW many AS SELECT a FROM generate_series(1, 5000) a"});
  servers().execute("maria", {"CREATE TABLE t (a DATETIME)"});
  servers().execute("lite", {"CREATE TABLE u (a INTEGER)"});
  const auto pg = sqltest::openOdbc(servers().connectString("pg"));
  const auto maria = sqltest::openOdbc(servers().connectString("maria"));
  // The three locks are held by connections of their own until the end. Each of them keeps its
  // database from answering about a table.
  ASSERT_FALSE(pg->run("BEGIN").error || pg->run("LOCK TABLE t").error);
  ASSERT_FALSE(maria->run("LOCK TABLES t WRITE").error);
  const auto lite = sqltest::openOdbc(servers().connectString("lite"));
  ASSERT_FALSE(lite->run("BEGIN EXCLUSIVE").error);
  connect(servers().sections() + "[View v]\nQuery=SELECT a FROM pg.t");
  // This result is open while the other statements run out of time on the same connection.
  support::Statement earlier(*connection, "SELECT a FROM pg.many");
  earlier.execute();
  ASSERT_TRUE(earlier.fetch());
  // The last one's table may be either database's, and isn't taken from the one that answers.
  for (const char* sql : {"SELECT a FROM pg.t", "SELECT a FROM maria.t", "SELECT a FROM v",
                          "SELECT column_name FROM LF_COLUMNS", "SELECT a FROM u"}) {
    // Each statement is prepared only after its time-out is set, because the wait for the columns
    // comes in prepare().
    support::Statement query(*connection);
    query.check(engine->api().LFDS_set_stmt_info(query.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                 nullptr, 0, 1));
    const auto run = [&] {
      query.prepare(sql);
      query.execute();
      query.rows();
    };
    EXPECT_THAT(run, testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00"))) << sql;
  }
  // PostgreSQL has ended this with the time-out. That is an error, and not a shorter result.
  size_t rest = 4999;
  // If the rest can't be read, the number above stays. So the check fails only if fewer rows came
  // without an error.
  try {
    rest = earlier.rows().size();
  } catch (const support::EngineError&) {
  }
  EXPECT_EQ(rest, 4999);
}

// MariaDB has everybody wait behind an ALTER that waits itself, as here for a reader.
TEST_F(Distributed, ATimeOutEndsAChangeBehindOneOfTheTable) {
  servers().execute("maria", {"CREATE TABLE t (s VARCHAR(5))"});
  const std::string maria = servers().connectString("maria");
  const auto reader = sqltest::openOdbc(maria), other = sqltest::openOdbc(maria);
  // The open transaction has read t, and so keeps its metadata lock until the ROLLBACK.
  ASSERT_FALSE(reader->run("START TRANSACTION").error || reader->run("SELECT s FROM t").error);
  const std::jthread alter([&] {
    const auto own = sqltest::openOdbc(maria);
    own->run("SET lock_wait_timeout = 60");  // so that this test ends in any case
    own->run("ALTER TABLE t ADD k INTEGER");
  });
  const auto waiting =
      "SELECT 1 FROM information_schema.processlist WHERE state LIKE '%metadata lock'";
  while (other->run(waiting).values.empty()) std::this_thread::yield();
  connect(servers().sections());
  support::Statement change(*connection, "INSERT INTO maria.t VALUES ('a')");
  change.check(engine->api().LFDS_set_stmt_info(change.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                nullptr, 0, 1));
  EXPECT_THAT([&] { change.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
  // The ALTER still waits, so the INSERT has ended by its own time-out and not because the way was
  // free. The ROLLBACK then lets the ALTER finish, and the thread can be joined.
  EXPECT_FALSE(other->run(waiting).values.empty());
  EXPECT_FALSE(reader->run("ROLLBACK").error);
}

// A second connection is made to cancel the fetch.
TEST_F(Distributed, AStatementOutOfTimeEndsWhereNobodyElseCanConnect) {
  servers().execute("pg", {"CREATE VIEW slow AS SELECT CASE i WHEN 5000 THEN (SELECT 1 FROM "
                           "pg_sleep(3)) ELSE i END AS a FROM generate_series(1, 9999) i"});
  connect(servers().sections());
  support::Statement query(*connection, "SELECT a FROM pg.slow");
  query.check(engine->api().LFDS_set_stmt_info(query.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                               nullptr, 0, 1));
  // On a busy machine the time may be up before the first rows have come.
  const auto begins = [&] {
    try {
      query.execute();
      return true;
    } catch (const support::EngineError&) {
      return false;
    }
  };
  while (!begins())
    ;
  // From here on nobody can log on. The view goes on by itself after 3 seconds, so the statement
  // can end without the cancel, and must still report its time-out. Logons are allowed again in
  // any case, since an EXPECT doesn't leave the test.
  servers().suspendPostgresLogons(true);
  EXPECT_THAT([&] { query.rows(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
  servers().suspendPostgresLogons(false);
}

// It may keep them from its own threads for a while, and a thread of ours would end the process.
TEST_F(Distributed, TheApplicationsSignalsReachNoThreadOfOurs) {
  servers().execute("pg", {"CREATE TABLE t (a INTEGER)"});
  connect(servers().sections());
  ASSERT_THAT(rows("SELECT COUNT(*) FROM pg.t"), ElementsAre("0"));
  size_t others = 0;
  // Linux has one entry here for each thread of the process. The first thread has the number of
  // the process, and belongs to the application.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    if (thread.path().filename() == std::to_string(getpid())) continue;
    const std::string status = platform::readFile(thread.path() / "status"), name = "SigBlk:\t";
    // The mask is a hexadecimal number in which the lowest bit stands for signal 1. SIGTERM is 15,
    // so its bit is found by shifting by 14.
    const uint64_t blocked = std::stoull(status.substr(status.find(name) + name.size()), {}, 16);
    EXPECT_TRUE(blocked >> (SIGTERM - 1) & 1) << status;
    ++others;
  }
  // Without any other thread the loop would have checked nothing.
  EXPECT_GT(others, 0);
}

// PostgreSQL's driver calls a COMMIT done if it has found the connection lost when a statement was
// freed, so that must come later.
TEST_F(Distributed, AChangesStatementLivesUntilItsCommit) {
  // The trigger is deferred, so it runs within the COMMIT. It counts the prepared statements of
  // its session at that moment. A 1 means that the INSERT hasn't been freed yet.
  servers().execute(
      "pg", {"CREATE TABLE t (a INTEGER)", "CREATE TABLE seen (a INTEGER)",
             "CREATE FUNCTION look() RETURNS TRIGGER LANGUAGE plpgsql AS 'BEGIN INSERT INTO seen "
             "SELECT COUNT(*) FROM pg_prepared_statements; RETURN NULL; END'",
             "CREATE CONSTRAINT TRIGGER look AFTER INSERT ON t DEFERRABLE INITIALLY DEFERRED "
             "FOR EACH ROW EXECUTE FUNCTION look()"});
  connect(servers().sections());
  EXPECT_EQ(connection->execute("INSERT INTO pg.t VALUES (1)"), 1);
  EXPECT_THAT(rows("SELECT a FROM pg.seen"), ElementsAre("1"));
}

// As a server ends one at night that nobody uses. By SELECT 1 a pool finds out.
TEST_F(Distributed, AConnectionThatHasEndedWhileItWasIdleIsMadeAnew) {
  // All connections but the one that runs this are ended, as seen by each server.
  const auto endConnections = [] {
    servers().execute("pg", {"SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE "
                             "usename = 'test' AND pid <> pg_backend_pid()"});
    servers().execute("maria", {"FOR other IN (SELECT id FROM information_schema.processlist WHERE "
                                "id <> CONNECTION_ID()) DO KILL other.id; END FOR"});
  };
  // The pause of over a second makes the ended connection one that was idle. The case without a
  // pause comes at the end.
  const auto idle = [&] {
    endConnections();
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  };
  for (const std::string name : {"pg", "maria"}) {
    servers().execute(name, {"CREATE TABLE t (a INTEGER)", "INSERT INTO t VALUES (1), (2)"});
    connect(servers().sections());
    support::Statement prepared(*connection, "INSERT INTO " + name + ".t VALUES (?)");
    // Its result is open, with a row fetched, when the connection ends for the first time. That
    // must not keep the next change from a new connection.
    support::Statement open(*connection, "SELECT a FROM " + name + ".t");
    open.execute();
    ASSERT_TRUE(open.fetch());
    idle();
    EXPECT_EQ(connection->execute("DELETE FROM " + name + ".t WHERE a = 1"), 1);
    idle();
    // The statement was prepared on a connection that no longer exists. It must run on the new one
    // without being prepared again by the application.
    prepared.bind(0, "3");
    prepared.execute();
    idle();
    EXPECT_THAT(rows("SELECT 1"), ElementsAre("1"));
    const std::string read = "SELECT a FROM " + name + ".t";
    EXPECT_THAT(rows(read), testing::UnorderedElementsAre("2", "3"));
    // One that has just been used is found out by the statement that fails.
    endConnections();
    // Without the pause, an error is allowed, but only one of the class 08, and only once. The
    // next reading has a new connection, and so has the statement whose result was cut off.
    EXPECT_THAT(errorOf(read), AnyOf("", testing::StartsWith("08")));
    EXPECT_THAT(rows(read), testing::SizeIs(2));
    open.execute();
    EXPECT_THAT(open.rows(), testing::SizeIs(2));
  }
}

TEST_F(Distributed, AServerThatDiesDuringAFetchGivesAnError) {
  // These servers belong to this test alone, because it kills them.
  support::DatabaseServers own;
  own.execute(
      "pg",
      {"CREATE TABLE big AS SELECT generate_series(1, 50000) AS a", "CREATE TABLE t (a INTEGER)",
       "CREATE FUNCTION die() RETURNS TRIGGER LANGUAGE plpgsql AS "
       "'BEGIN PERFORM pg_terminate_backend(pg_backend_pid()); RETURN NULL; END'",
       "CREATE CONSTRAINT TRIGGER die AFTER INSERT ON t DEFERRABLE INITIALLY DEFERRED "
       "FOR EACH ROW EXECUTE FUNCTION die()",
       "CREATE FUNCTION one() RETURNS INTEGER LANGUAGE sql AS 'SELECT 1'",
       "CREATE FUNCTION two() RETURNS INTEGER LANGUAGE sql AS 'SELECT 2'"});
  own.execute("maria", {"CREATE TABLE t (a INTEGER)"});
  connect(own.sections());
  // The deferred trigger ends the connection during the COMMIT. The client can't know whether that
  // was done, and must say so.
  EXPECT_THAT(errorOf("INSERT INTO pg.t VALUES (1)"), HasSubstr("may be stored or not"));
  connect(own.sections());
  // This makes the lists of both databases known while they still run. The last check depends on
  // it.
  EXPECT_THAT(errorOf("SELECT a FROM t"), HasSubstr("ambiguous"));
  support::Connection caller(*engine, {.folder = folder.path(), .provider = "LFDQP"});
  {
    support::Statement query(*connection, "SELECT a FROM pg.big");
    query.execute();
    // With 50000 rows, the result isn't complete after the first one. So the rest is missing when
    // the server is killed.
    ASSERT_TRUE(query.fetch());
    EXPECT_THAT(caller.rows("{CALL pg.one()}"), ElementsAre("1"));
    own.kill("pg");
    EXPECT_THAT([&] { query.rows(); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr("Database pg:")));
  }
  // PostgreSQL's driver would crash if it found that out where it describes a function.
  EXPECT_THAT(caller.errorOf("{CALL pg.two()}").what(), HasSubstr("Database pg:"));
  // By this class, pools know that they must connect anew.
  EXPECT_THAT(errorOf("SELECT COUNT(*) FROM pg.big"),
              AllOf(testing::StartsWith("08"), HasSubstr("Database pg:"),
                    HasSubstr("Is the server running")));
  const std::string count = "SELECT COUNT(*) FROM maria.t";
  EXPECT_THAT(rows(count), ElementsAre("0"));
  EXPECT_THAT(caller.rows(count), ElementsAre("0"));
  own.kill("maria");
  // One connection meets the dead server with a change and the other with a reading. Both must
  // give the class 08.
  EXPECT_THAT(errorOf("DELETE FROM maria.t"), testing::StartsWith("08"));
  EXPECT_THAT(caller.errorOf(count).sqlState, testing::StartsWith("08"));
  // MariaDB's driver itself gives HY000 or 28000 if it can't connect again.
  EXPECT_THAT(errorOf(count), AllOf(testing::StartsWith("08"), HasSubstr("Database maria:")));
  // What they have listed before is still known when that is asked for anew, as for a name that
  // nobody has, or after five seconds.
  EXPECT_THAT(errorOf("SELECT a FROM missing"), HasSubstr("Database maria:"));
  // This is longer than the five seconds after which the catalog is asked again. Both servers are
  // dead by then, and a DELETE must still see that t could be in either.
  std::this_thread::sleep_for(std::chrono::milliseconds(5100));
  EXPECT_THAT(errorOf("DELETE FROM t"), HasSubstr("ambiguous: it may be pg.t or maria.t"));
}

}  // namespace
