// Whatever a provider does wrong, the caller gets an error, every query that was started is ended,
// and the connection goes on.
#include <thread>

#include "tests/engine/provider/fixture.h"

namespace {

// Adds to the provider fixture a balance of the queries begun and finished. The tests script a
// fault into the provider, run a statement through the engine, and then look at three things: the
// error the caller gets, the events the provider recorded, and whether the same connection or
// statement still works. unended() reads the recorded start and end events, so it speaks of what
// happened since they were last read.
class Failures : public ProviderTest {
 protected:
  // The tables of the queries that have been started and not ended since the last call.
  Strings unended() {
    Strings open;
    for (const std::string& event : events({"start", "end"})) {
      // The rest of the event from its blank on serves as the key, so "start s" and "end s" both
      // give " s".
      const std::string table = event.substr(event.find(' '));
      if (event.starts_with("start")) {
        open.push_back(table);
      } else if (const auto found = std::ranges::find(open, table); found != open.end()) {
        // Only one entry is removed, so a table started twice needs two ends. An end without a
        // start is passed over.
        open.erase(found);
      }
    }
    return open;
  }
};
ON_BOTH_WIDTHS(Failures);

TEST_P(Failures, ALibraryThatIsNoProviderFailsTheConnectOnly) {
  // The first path leads to no file; the second is a real library, the engine itself, that lacks
  // the provider's entry point.
  for (const auto& [module, reason] :
       {std::pair{"/nowhere/libnothing.so", "No such file"},
        {LIBRARY_FOLDER "/libsqlengine.so", "does not export LFIP_init"}}) {
    const support::Engine engine({.providerModule = module});
    const platform::TemporaryFolder folder;
    EXPECT_THAT([&] { support::Connection(engine, {.folder = folder.path()}); },
                testing::ThrowsMessage<support::EngineError>(
                    testing::AllOf(HasSubstr("IM003"), HasSubstr(module), HasSubstr(reason))));
    // The same engine object then serves the built-in store, so the failed load has not harmed it.
    EXPECT_THAT(support::Connection(engine, {.folder = folder.path(), .provider = "lfcsv"})
                    .rows("SELECT 1"),
                ElementsAre("1"));
  }
}

TEST_P(Failures, AFailedConnectLeavesNothingOpen) {
  // The flag tells whether the fault comes after the provider has connected. If it does, exactly
  // one disconnect must be recorded; if the connect itself fails, there must be none.
  for (const auto& [script, error, disconnects] :
       {std::tuple{"at connect joe, error", "Scripted failure", false},
        {"at connect, status 1", "10300", false},
        {"at begin, error", "Scripted failure", true},
        {"info ERROR_COUNT_LIMIT 3; at get, status 1", "10300", true},
        {"support PASSTHROUGH_QUERY -DYNAMIC_SCHEMA", "requires support for Dynamic Schema",
         true}}) {
    const std::string text = script;
    EXPECT_THAT([&] { connect(text); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr(error)))
        << script;
    EXPECT_EQ(events({"disconnect"}).size(), disconnects) << script;
  }
}

TEST_P(Failures, WhatIsNotSupportedIsRefusedBeforeACall) {
  connect("series s 1; support -UPDATE -DROP_TABLE -GRANT -PROCEDURE -SELECT_FOR_UPDATE");
  for (const char* sql :
       {"UPDATE s SET num = 1", "DROP TABLE s", "GRANT SELECT ON s TO u", "{CALL SCRIPT('')}",
        "SELECT num FROM s FOR UPDATE", "DELETE FROM LF_TABLES"}) {
    EXPECT_EQ(database->errorOf(sql).sqlState, "HYC00") << sql;
  }
  EXPECT_THAT(errorOf("SELECT * FROM LF_XA_LOG"), testing::Not(IsEmpty()));
  // No event was recorded for any of the statements above, so the engine refused them without a
  // recorded call to the provider.
  EXPECT_THAT(events(), IsEmpty());
}

TEST_P(Failures, AtAnyCallOfAnyPlan) {
  const char* const queries[] = {
      "SELECT num FROM s",
      "SELECT half, COUNT(*) FROM s WHERE num < 3 OR num > 5 GROUP BY half",
      "SELECT s.num FROM s, t WHERE s.half = t.num",
      "SELECT t.num FROM t LEFT JOIN s ON s.num = t.half",
      "SELECT num FROM t UNION ALL SELECT num FROM s",
      "SELECT num FROM t WHERE num IN (SELECT half FROM s)",
      "SELECT num FROM t WHERE EXISTS (SELECT 1 FROM s WHERE s.half = t.num)",
      "SELECT * FROM t, (SELECT DISTINCT half FROM s) d WHERE t.num = d.half",
      "UPDATE u SET a = a WHERE a < (SELECT MAX(num) FROM s WHERE half = a)"};
  const std::pair<std::string, std::string> faults[] = {
      {"start s, error", "Scripted"},
      {"select s, error, status 0", "Scripted"},
      {"select s, status 1", "IP Execute function returned error"},
      {"select s, after 1, error", "Scripted"},
      {"fetch s, error", "Scripted"},
      {"row s, after 2, error", "Scripted"},
      {"row s, after 2, spoil", "is not valid for data type"},
      {"end s, error", "Scripted"},
      {"end t, error", "Scripted"},
      {"fetch t, error", "Scripted"}};
  // Blocks of two rows make faults such as "after 2" strike in the middle of the reading, when
  // several queries may be open.
  options.config.fetchBlockSize = options.config.joinBlockSize = 2;
  for (const std::string mode : {"fetch", "fetch+blockjoin+steps"}) {
    connect("series s 8; series t 5; mode " + mode,
            {"CREATE TABLE u (a INTEGER)", "INSERT INTO u SELECT num FROM t"});
    std::map<std::string, int> failures;
    for (const char* sql : queries) {
      // The rows are taken before any fault is scripted and serve as the measure for both the
      // unaffected plans and the repeat.
      const Strings expected = rows(sql);
      Statement statement(*database, sql);
      for (const auto& [fault, error] : faults) {
        SCOPED_TRACE(mode + ": " + sql + ": " + fault);
        script("at " + fault);
        try {
          statement.execute();
          // Reaching this line means that the fault was never met, and then the result must be
          // complete.
          EXPECT_EQ(statement.rows(), expected);  // this plan has no such call
        } catch (const support::EngineError& failure) {
          EXPECT_THAT(failure.what(), HasSubstr(error));
          ++failures[fault];
        }
        EXPECT_EQ(failureOf(api().LFDS_close_stmt(statement.handle()), &statement), "");
        // A query whose start failed may lack its end, so one open entry is allowed for that fault
        // and none for the others.
        EXPECT_THAT(unended(), testing::SizeIs(testing::Le(fault.starts_with("start"))));
        script("calm");
        // The same handle is prepared and run again once the fault is gone, to show that neither
        // it nor the connection was damaged.
        statement.prepare(sql);
        statement.execute();
        EXPECT_EQ(statement.rows(), expected);
      }
    }
    // Each fault must have struck at least one of the queries in this mode. Otherwise a changed
    // plan could leave a fault untested without notice.
    EXPECT_EQ(failures.size(), std::size(faults));
  }
}

TEST_P(Failures, AnEarlyCloseReachesEveryTable) {
  options.config.fetchBlockSize = 2;
  connect("series s 100; series t 100; mode fetch");
  Statement statement(*database, "SELECT s.num, t.num FROM s, t");
  // The second execution begins while the first result is still open. The events so far are then
  // dropped, so that only those of the explicit close are compared.
  for (int execution = 0; execution < 2; ++execution) statement.execute();
  events();
  statement.check(api().LFDS_close_cursor(statement.handle()));
  EXPECT_THAT(events(), testing::UnorderedElementsAre("close s", "end s", "close t", "end t"));

  EXPECT_THAT(rows("SELECT TOP 3 num FROM s"), ElementsAre("0", "1", "2"));
  // TOP is satisfied after 3 of 100 rows, so the query is closed early, before its end.
  EXPECT_THAT(events(), ElementsAre("start s", "select s", "fetch s", "close s", "end s"));
}

TEST_P(Failures, ACancelOrATimeOutEndsALongQuery) {
  connect("series s 2000000000; series t 3; mode fetch; procedure p, rows s");
  for (const char* sql :
       {"SELECT COUNT(*) FROM t, s WHERE s.half <> t.num", "SELECT num FROM s", "{CALL p}"}) {
    SCOPED_TRACE(sql);
    Statement statement(*database, sql);
    // Cancels every 20 milliseconds until asked to stop, since it cannot know when the statement
    // is running.
    std::jthread canceller([&](std::stop_token stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(20)))
        api().LFDS_cancel(database->handle(), statement.handle());
    });
    // The cancel may strike in the execution or in a later fetch, so both belong to the call that
    // must throw.
    const auto run = [&] {
      for (statement.execute(); statement.fetch();) continue;
    };
    EXPECT_THAT(run, testing::ThrowsMessage<support::EngineError>(HasSubstr("HY008")));
    // Assigning an empty jthread asks the old one to stop and joins it, so no cancel can reach the
    // calls that follow.
    canceller = {};
    api().LFDS_close_stmt(statement.handle());
    EXPECT_THAT(unended(), IsEmpty());
  }
  Statement statement(*database, "SELECT COUNT(*) FROM s");
  api().LFDS_set_stmt_info(statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 1);
  EXPECT_THAT([&] { statement.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
  EXPECT_THAT(unended(), IsEmpty());
  // With the table cut to 3 rows the same statement finishes, although its time-out of 1 is still
  // set.
  script("series s 3");
  statement.execute();
  EXPECT_THAT(statement.rows(), ElementsAre("3"));
}

TEST_P(Failures, ATimeOutEndsAPrepareAndNotTheNext) {
  connect("series s 1");
  Statement statement(*database, "SELECT 1");
  api().LFDS_set_stmt_info(statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 1);
  std::u16string sql = u"SELECT num FROM s";
  // The loop gives 101 SELECTs in all. UNION drops duplicates, so the result is the single row 0.
  for (int part = 0; part < 100; ++part) sql += u" UNION SELECT num FROM s";
  const auto prepare = [&] {
    return failureOf(api().LFDS_prepare_stmt(statement.handle(), sql.c_str()), &statement);
  };
  // The provider sleeps 1100 milliseconds while its schema is asked for, just over the time-out of
  // one second.
  script("at schema, sleep 1100");
  EXPECT_THAT(prepare(), HasSubstr("HYT00"));
  api().LFDS_set_stmt_info(statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 600);
  EXPECT_EQ(prepare(), "");
  statement.execute();
  EXPECT_THAT(statement.rows(), ElementsAre("0"));
}

TEST_P(Failures, OtherEntriesThatFailInSilenceGetAMessage) {
  connect("series s 1; support NATIVE_COMMAND");
  // Each case fails one kind of call with a status and no message of its own, so the text expected
  // here has to come from the engine.
  for (const auto& [event, sql, error] :
       {std::tuple{"schema", "SELECT * FROM s", "IP Schema function"},
        {"schema", "SELECT * FROM LF_COLUMNS", "IP Schema function"},
        {"ddl", "DROP TABLE s", "IP DDL function"},
        {"dcl", "DROP ROLE r", "10300"},
        {"offered", "PROVIDER calm", "10300"},
        {"native", "PROVIDER calm", "10300"}}) {
    script("at " + std::string(event) + ", status 1");
    EXPECT_THAT(errorOf(sql), HasSubstr(error)) << sql;
  }
}

TEST_P(Failures, AProviderThatOnlyScansIsNotCalledForEachOuterRow) {
  const std::string script =
      "series s 500; series t 25; mode blind+tablerowset; info ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND "
      "1";
  // For an even t.num only the next number shares its half and is greater; for an odd one there is
  // none. Of 0 to 24, 13 are even, hence the 13 below. COUNT(s.num) passes over the unmatched
  // rows.
  const char* const further =
      "SELECT COUNT(s.num) FROM t LEFT JOIN s ON s.half = t.half AND s.num > t.num";
  for (const std::string join : {"JOIN", "LEFT JOIN"}) {
    connect(script);
    // The numbers 0 to 24 of t meet 3 to 27 of s, so all 25 match. A single select on s must
    // suffice, not one for each outer row.
    EXPECT_THAT(rows("SELECT COUNT(s.num) FROM t " + join + " s ON t.num = s.num - 3"),
                ElementsAre("25"));
    EXPECT_THAT(events({"select s"}), testing::SizeIs(1)) << join;
  }

  // Too large to keep, the table is read once more for each block of ten outer rows.
  options.config.cacheMemoryKilobytes = 1;
  connect(script);
  EXPECT_THAT(rows(further), ElementsAre("13"));
  // One first read and three blocks, of 10, 10 and 5 outer rows, make four.
  EXPECT_THAT(events({"select s"}), testing::SizeIs(4));
}

TEST_P(Failures, ATableRowSetMayNotOutgrowItsMemory) {
  options.config.cacheMemoryKilobytes = 1;
  const char* const sql = "SELECT COUNT(*) FROM t LEFT JOIN s ON s.half = t.num";
  connect("series s 500; series t 25; mode tablerowset");
  // Each of the 25 numbers equals the half of two rows in s, which gives 50. The small cache does
  // not fail the query: it begins by tablerowset and goes on by blockjoin.
  EXPECT_THAT(rows(sql), ElementsAre("50"));
  EXPECT_THAT(events({"by tablerowset", "by blockjoin"}),
              ElementsAre("by tablerowset s", "by blockjoin s", "by blockjoin s"));
  // This setting turns the same overflow into an error, and even then the queries that were
  // started must be ended.
  connect("series s 500; series t 25; mode tablerowset; info TABLE_ROWSET_REPORT_MEMSIZE_LIMIT 1");
  EXPECT_THAT(errorOf(sql), HasSubstr("has exceeded memory limit"));
  EXPECT_THAT(unended(), IsEmpty());
}

}  // namespace
