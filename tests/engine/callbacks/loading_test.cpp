// How a plug-in is started and ended, and what it may put in place of the engine's system tables.
#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::HasSubstr;

// These tests follow a plug-in from load to exit and check which system tables, information items
// and type names it can supply itself. Most use the fixture's database; the failed start builds
// its own engine, since no connection to the probe can succeed there. Tests of replaced entry
// points call connectWithHooks, which must choose the other library and describe the table before
// it connects.
class Loading : public ProbeTest {
 protected:
  void connectWithHooks() {
    options.providerModule = LIBRARY_FOLDER "/libhooked_provider.so";
    describeTables({{"t", "a", SQL_INTEGER}});
    connect();
  }
};

TEST_F(Loading, APlugInIsStartedAndEndedOnce) {
  connect();
  // The database is destroyed here and not by the fixture, because the exit is heard only then and
  // the record is read on the next line.
  database.reset();
  EXPECT_EQ(probe().lifeCycle, "loaded init exit ");
}

TEST_F(Loading, AFailedStartLeavesOnlyTheStore) {
  probe().initStatus = DAM_FAILURE;
  {
    // The inner block destroys the engine before the record is read, so a wrongly sent exit would
    // show up in it.
    const platform::TemporaryFolder folder;
    const support::Engine engine(options);
    EXPECT_THAT([&] { support::Connection(engine, {.folder = folder.path()}); },
                testing::Throws<support::EngineError>(
                    testing::Field("the first error's message", &support::EngineError::message,
                                   testing::AllOf(HasSubstr("unable to load the IP module"),
                                                  HasSubstr("LFIP_init failed")))));
    // The same engine is used on purpose: after the failed start it must still serve the built-in
    // store and its own LF_TYPES.
    support::Connection store(engine, {.folder = folder.path(), .provider = "LFCSV"});
    EXPECT_EQ(store.rows("SELECT COUNT(*) FROM LF_TYPES"), Strings{"21"});
  }
  EXPECT_EQ(probe().lifeCycle, "loaded init ");
}

TEST_F(Loading, APlugInMayServeTheTablesOfTypesAndInformation) {
  connectWithHooks();
  const auto twoRows = [](DAM_HSTMT hstmt) {
    // The name and the number fill columns 0 and 1. Of the rows numbered 4 and 5 the WHERE clause
    // keeps the first, which names the table being served, so one lambda does for both tables.
    offer(hstmt, {tableName(hstmt).c_str(), "4"});
    offer(hstmt, {"other", "5"});
  };
  EXPECT_EQ(run("SELECT type_name FROM LF_TYPES WHERE data_type = 4", twoRows),
            Strings{"LF_TYPES"});
  EXPECT_EQ(run("SELECT info_name FROM LF_INFO WHERE info_num = 4", twoRows), Strings{"LF_INFO"});
  EXPECT_THAT(errorsOf("SELECT * FROM LF_INFO",
                       [](DAM_HSTMT hstmt) {
                         dam_addError(nullptr, hstmt, DAM_IP_ERROR, 0, "withdrawn");
                         // This removes the narrow message added just before, so only the wide one
                         // added next may reach the client.
                         dam_clearError(nullptr, hstmt);
                         dam_addErrorW(nullptr, hstmt, DAM_IP_ERROR, 0, u"not today");
                         return DAM_FAILURE;
                       }),
              testing::AllOf(HasSubstr("not today"), Not(HasSubstr("withdrawn"))));

  char16_t text[20] = {};
  int16_t length = 0;
  database->engine().check(LFDS_get_ds_info(database->handle(), 17, text, sizeof text, &length));
  // The length is in bytes without the terminator: 10 for "Probe", hence 5 characters.
  EXPECT_TRUE(std::u16string(text, length / sizeof *text) == u"Probe");
  // Four bytes are fewer than the 12 that "Probe" needs with its terminator, so the provider
  // fails. In the next line it does not know number 18.
  EXPECT_EQ(LFDS_get_ds_info(database->handle(), 17, text, 4, &length), LFDS_ERROR);
  EXPECT_EQ(LFDS_get_ds_info(database->handle(), 18, text, sizeof text, &length), LFDS_ERROR);
}

TEST_F(Loading, APlugInNamesTheTypesThatHaveNoName) {
  connectWithHooks();
  support::Statement query(*database, "SELECT a, 1, 'x' FROM t");
  int column = 0;
  // The provider renames integers only, so the column and the literal 1 become WHOLE. For 'x' it
  // returns null and the engine's own name stands.
  for (const std::u16string_view expected : {u"WHOLE", u"WHOLE", u"VARCHAR"}) {
    char16_t name[DAM_NAME_SIZE] = {};
    query.check(LFDS_get_colattr(query.handle(), column++, LFDS_COL_ATTR_TYPE_NAME, name,
                                 sizeof name, nullptr, nullptr));
    EXPECT_TRUE(name == expected) << column;
  }
}

}  // namespace
