// What dam_getInfo tells a plug-in about the host, the client and the statement at hand.
#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::ElementsAre;

// The tests run dam_getInfo from inside the provider's callback, where a live statement handle
// exists, and compare its answers with what the client set or the SQL implies. A test first
// prepares the connection or statement, then installs the callback, and last runs a query that
// makes the engine call it. The two helpers pass a null connection handle and let the statement
// handle identify the context.
class Information : public ProbeTest {
 protected:
  // T must have exactly the item's width, because the reported length is compared with sizeof T.
  // An item of two bytes asked for as int32_t would fail here even if its value looked right.
  template <class T>
  static T ask(DAM_HSTMT hstmt, int type) {
    T answer{};
    int length = 0;
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, type, &answer, sizeof answer, &length), 0) << type;
    EXPECT_EQ(length, static_cast<int>(sizeof answer)) << type;
    return answer;
  }
  // The string is built from the reported length and not from the terminator, so a length that
  // also counted the terminator would make the comparisons with plain text fail.
  static std::string textOf(DAM_HSTMT hstmt, int type) {
    char text[DAM_TEXT_SIZE];
    int length = 0;
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, type, text, sizeof text, &length), 0) << type;
    return std::string(text, length);
  }
};

TEST_F(Information, AboutTheHostAndItsClient) {
  const platform::TemporaryFolder folder;
  options.configurationFile = folder.write("engine.ini", "");
  describeTables({{"t", "a", SQL_INTEGER}});
  const support::Engine engine(options);
  support::Connection connection(engine, {.folder = folder.path()});
  LfdsConn* handle = connection.handle();
  // The connection is closed again because the client's details are set on the handle before
  // LFDS_connect; the handle itself is reused for the second, manual connect.
  LFDS_disconnect(handle);

  const struct {
    int key, type;
    const char* text;
  } kTexts[] = {{LFDS_CONN_INFO_CLIENT_ADDRESS, DAM_INFO_CLIENT_ADDRESS, "10.0.0.7"},
                {LFDS_CONN_INFO_CLIENT_APPLICATION, DAM_INFO_CLIENT_APPLICATION, "report"},
                {LFDS_CONN_INFO_SESSION_TOKEN, DAM_INFO_SESSION_TOKEN, "token"},
                {LFDS_CONN_INFO_LANGUAGE_ID, DAM_INFO_CLIENT_LANGUAGE, "fr"},
                {LFDS_CONN_INFO_SERVICEIPPATH, DAM_INFO_SERVICE_IP_PATH, "/ip"}};
  for (const auto& each : kTexts) LFDS_set_connect_info(handle, each.key, each.text, LFDS_NTS, 0);
  // Texts travel in the pointer argument and numbers in the last one, so here the pointer is null
  // and 2 is the value expected back below.
  LFDS_set_connect_info(handle, LFDS_CONN_INFO_CLIENT_TYPE, nullptr, 0, 2);
  // This widens char by char, which is right only for a path in plain ASCII.
  const std::u16string path(folder.path().begin(), folder.path().end());
  // Only the address counts: it goes into LFDS_connect and must come back unchanged as the connect
  // context. The value is not read.
  int context = 0;
  engine.check(LFDS_connect(handle, u"shop", u"", u"", u"", u"DAMIP", path.c_str(), u"Moons", u"",
                            u"", &context),
               handle);

  probe().run = [&](DAM_HSTMT hstmt, int) {
    for (const auto& each : kTexts) EXPECT_EQ(textOf(hstmt, each.type), each.text);
    EXPECT_EQ(textOf(hstmt, DAM_INFO_CONFIGURATION_FILE), options.configurationFile);
    EXPECT_EQ(textOf(hstmt, DAM_INFO_DATABASE_NAME), "shop");
    EXPECT_EQ(textOf(hstmt, DAM_INFO_IP_CLASS), "Moons");
    EXPECT_EQ(ask<void*>(hstmt, DAM_INFO_CONNECT_CONTEXT), &context);
    // The first pair spells out its type so that the list's element type can be deduced; the bare
    // braces after it then convert to the same type.
    for (const auto& [type, answer] : {std::pair<int, int>{DAM_INFO_CLIENT_TYPE, 2},
                                       {DAM_INFO_SERVER_MODE, LFDS_MODE_LOCAL},
                                       {DAM_INFO_CONNECTION_MODEL, 0},
                                       {DAM_INFO_CONNECTION_ALIVE, 1},
                                       {DAM_INFO_ODBC_VERSION, 3},
                                       {DAM_INFO_UNICODE_INFO_OPTIONS, 0},
                                       {40, 1}}) {
      EXPECT_EQ(ask<int16_t>(hstmt, type), answer) << type;
    }
    // This row is the proof that the callback ran. Without it the query could return nothing and
    // the expectations above could be skipped unnoticed.
    offer(hstmt, {"1"});
    return DAM_SUCCESS;
  };
  EXPECT_EQ(connection.rows("SELECT a FROM t"), Strings{"1"});
}

TEST_F(Information, AboutEachTablesPartOfAStatement) {
  // The support set is completed before connect, as in the other tests that add to it. The FOR
  // UPDATE cases below depend on this entry.
  probe().support.insert(IP_TABLE_SUPPORT_SELECT_FOR_UPDATE);
  connect({"CREATE TABLE t (a INTEGER, b INTEGER)", "CREATE TABLE u (x INTEGER, y INTEGER)",
           "CREATE INDEX by_a ON t (a)", "CREATE INDEX by_b ON t (b)"});
  const struct {
    const char* sql;
    int type;
    // The digits of successive calls are joined. The join's "222" is three calls: one for the
    // outer table, then one for the inner table for each of the two outer rows. In "022" the first
    // call hears 0 outer rows and the two inner calls hear 2.
    const char* answers;  // one for each call
  } kCases[] = {
      {"SELECT a FROM t", DAM_INFO_SEARCH_CONDITION, "0"},
      {"SELECT a FROM t WHERE a = 1", DAM_INFO_SEARCH_CONDITION, "1"},
      {"SELECT a FROM t FOR UPDATE", DAM_INFO_NO_WAIT, "0"},
      {"SELECT a FROM t FOR UPDATE NOWAIT", DAM_INFO_NO_WAIT, "1"},
      {"SELECT a FROM t WHERE a = 1", DAM_INFO_ESTIMATED_SUBQUERIES, "1"},
      {"SELECT a FROM t WHERE a = 1 OR b = 2", DAM_INFO_ESTIMATED_SUBQUERIES, "22"},
      {"SELECT a FROM t", DAM_INFO_SET_FUNCTIONS, "0"},
      {"SELECT COUNT(*), AVG(a) FROM t", DAM_INFO_SET_FUNCTIONS, "5"},
      {"SELECT a FROM t", DAM_INFO_JOIN_TABLE_COUNT, "1"},
      {"SELECT a FROM t, u WHERE a = x", DAM_INFO_JOIN_TABLE_COUNT, "222"},
      {"SELECT a FROM t, u WHERE a = x", DAM_INFO_OUTER_TABLE_ROWCOUNT, "022"},
      {"SELECT a FROM t WHERE a = (SELECT MAX(x) FROM u)", DAM_INFO_NESTED_QUERY, "10"},
  };
  for (const auto& each : kCases) {
    std::string answers;
    run(each.sql, [&](DAM_HSTMT hstmt) {
      // It starts at zero for each call, and no length is requested, so unlike ask this does not
      // check the item's width.
      int32_t answer = 0;
      EXPECT_EQ(dam_getInfo(nullptr, hstmt, each.type, &answer, sizeof answer, nullptr), 0);
      answers += std::to_string(answer);
      // Two values fit both tables, which have two columns each, so one callback serves every
      // case. Rows that miss the WHERE clause are dropped by offer.
      offer(hstmt, {"1", "1"});
      offer(hstmt, {"2", "2"});
    });
    EXPECT_EQ(answers, each.answers) << each.sql << ", type " << each.type;
  }
}

TEST_F(Information, AboutTheStatementAsAWhole) {
  connect({"CREATE TABLE t (a INTEGER)", "CREATE TABLE u (x INTEGER)"});
  // The statement is made by hand because the timeout must be set on its handle before it is
  // executed, and because the callback needs that handle to cancel it.
  support::Statement query(*database, "SELECT a FROM t, u");
  LFDS_set_stmt_info(query.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 600);
  int note = 0;
  std::vector<void*> notes;
  probe().run = [&](DAM_HSTMT hstmt, int) {
    char16_t text[DAM_TEXT_SIZE];
    int length = 0;
    // The size counts characters, not bytes: the query has 18, so 18 leaves no room for the
    // terminator and 19 is the smallest size that works.
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_QUERY_STRINGW, text, 18, &length), DAM_FAILURE);
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_QUERY_STRINGW, text, 19, &length), DAM_SUCCESS);
    EXPECT_TRUE(std::u16string(text, length) == u"SELECT a FROM t, u");
    EXPECT_EQ(ask<int32_t>(hstmt, DAM_INFO_QUERY_TIMEOUT), 600);
    // The value is read before it is set. The first call finds null, and the second finds the
    // pointer stored by the first, so the data belongs to the statement and not to a single call.
    notes.push_back(ask<void*>(hstmt, DAM_INFO_IP_STMT_DATA));
    dam_setInfo(nullptr, hstmt, DAM_INFO_IP_STMT_DATA, &note);
    offer(hstmt, {"1"});
    offer(hstmt, {"2"});
    EXPECT_EQ(ask<int16_t>(hstmt, DAM_INFO_CANCEL_PENDING), 0);
    // The second call is the inner table's scan for the first outer row. Cancelling there, from
    // within the callback, leaves the second outer row still to be joined.
    if (notes.size() == 2) {
      LFDS_cancel(database->handle(), query.handle());
      EXPECT_EQ(ask<int16_t>(hstmt, DAM_INFO_CANCEL_PENDING), 1);
    }
    return DAM_SUCCESS;
  };
  // The error may come from execute or from the fetch, so both stand in one expression.
  EXPECT_THROW((query.execute(), query.rows()), support::EngineError);
  // Exactly two entries also show that no third call followed the cancellation.
  EXPECT_THAT(notes, ElementsAre(nullptr, &note));
}

}  // namespace
