// Connection and statement attributes, and what SQLGetInfo and SQLGetFunctions answer.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// Sets attributes on an unconnected handle and then connects twice. The second round shows that
// those that worked are remembered beyond a disconnect.
TEST(ConnectionAttributes, SetBeforehandApplyAtEveryConnect) {
  Connection connection{Connection::Later()};
  SQLULEN value;
  EXPECT_EQ(connection(SQLGetConnectAttrW(connection, SQL_ATTR_AUTOCOMMIT, &value, 0, nullptr)),
            "no data");
  // Unlike the settings below, the translation attributes need a connection.
  EXPECT_EQ(connection.set(SQL_ATTR_TRANSLATE_OPTION, 1), "error HY011");
  connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  // This is the setting that fails at the connect: it is the only one here that depends on a
  // capability in the table of number attributes.
  connection.set(SQL_ATTR_CONNECTION_TIMEOUT, 5);
  // Has to come before the bookmarks, which are checked against the cursor type set so far.
  connection.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  connection.set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
  // The one that fails is reported once, and forgotten.
  for (const char* outcome : {"info HYC00 IM006", "ok"}) {
    // The first connect succeeds with a warning and drops the failing setting, so the second has
    // nothing left to report.
    EXPECT_EQ(connection.connect(""), outcome);
    EXPECT_EQ(connection.get(SQL_ATTR_AUTOCOMMIT), SQL_AUTOCOMMIT_OFF);
    // A statement made after the connect starts with the remembered default.
    EXPECT_EQ(Statement(connection).get(SQL_ATTR_USE_BOOKMARKS), SQL_UB_VARIABLE);
    EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
  }
  // A failed connect tells only why.
  connection.set(SQL_ATTR_PACKET_SIZE, 4096);
  EXPECT_EQ(connection.connect("HST=down"), "error 08001");
}

// The statement is made before the attributes are set, so what it returns afterwards shows that
// existing statements are reached. The rows share one connection and run in order.
TEST(ConnectionAttributes, AreCheckedAndReachTheStatements) {
  Connection connection;
  Statement statement(connection);
  // The refusals come from different places: HY011 because the login timeout is too late, HY092
  // because a connection has no descriptors, and HYC00 for what the driver lacks or nobody knows,
  // such as 4242. SQL_ATTR_ANSI_APP is refused even though it takes effect.
  for (const auto& [attribute, value, outcome] :
       std::initializer_list<std::tuple<int, SQLULEN, const char*>>{
           {SQL_ATTR_LOGIN_TIMEOUT, 1, "error HY011"},
           {SQL_ATTR_ANSI_APP, 0, "error HYC00"},
           {SQL_ATTR_ROW_BIND_TYPE, 0, "error HY092"},
           {SQL_ATTR_TXN_ISOLATION, SQL_TXN_REPEATABLE_READ, "error HYC00"},
           {SQL_ATTR_TXN_ISOLATION, SQL_TXN_SERIALIZABLE, "ok"},
           {SQL_ATTR_QUERY_TIMEOUT, 1, "error HYC00"},
           {SQL_ATTR_ENLIST_IN_DTC, 0, "error HYC00"},
           {4242, 0, "error HYC00"},
           {SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_DYNAMIC, "info 01S02"},
           {SQL_ROWSET_SIZE, 20000, "info 01S02"},
           {1061, 2, "ok"}}) {
    EXPECT_EQ(connection.set(attribute, value), outcome) << attribute;
  }
  // The refused level came before the accepted one, and only the latter is stored.
  EXPECT_EQ(connection.get(SQL_ATTR_TXN_ISOLATION), SQLULEN{SQL_TXN_SERIALIZABLE});
  // Dynamic was asked for, and the nearest type offered is static.
  EXPECT_EQ(statement.get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_STATIC);
  // The limit replaces the 20000 that was asked for.
  EXPECT_EQ(statement.get(SQL_ROWSET_SIZE), 10000u);

  // Wide data is UTF-8 now.
  char text[8];
  // The buffer is made of bytes although the type is SQL_C_WCHAR: in UTF-8 the text takes 3 bytes
  // and its terminator 1.
  statement.bindColumn(1, SQL_C_WCHAR, text, sizeof text);
  statement.run("SELECT 'aé'");
  EXPECT_EQ(statement.fetch(), "ok");
  EXPECT_STREQ(text, "aé");
}

// Each case shapes the data source through its keywords, sets one attribute and reads back what
// the statement settled on.
TEST(StatementAttributes, SettleOnWhatTheDataSourceOffers) {
  // The stored value is the one read back, which differs from the value set wherever the outcome
  // is 01S02.
  struct Case {
    const char* keywords;
    int attribute;
    SQLULEN value;
    const char* outcome;
    SQLULEN stored;
  };
  // Info=44:3 makes the scroll options forward-only and keyset. A static cursor then falls to
  // forward-only, or to keyset with STK=1, and a scrollable one finds keyset without a warning.
  // Info=44:1 leaves nothing that scrolls. Info=146:0 takes the bookmarks from the forward-only
  // cursor, the type in use there. The 70000 parameter sets do not fit in 16 bits, so a count cut
  // to that width would show.
  for (const Case& c : std::initializer_list<Case>{
           {"", SQL_ATTR_CONCURRENCY, SQL_CONCUR_LOCK, "info 01S02", SQL_CONCUR_VALUES},
           {"With=positionedUpdate", SQL_ATTR_CONCURRENCY, SQL_CONCUR_ROWVER, "info 01S02",
            SQL_CONCUR_READ_ONLY},
           {"Info=44:3", SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC, "info 01S02",
            SQL_CURSOR_FORWARD_ONLY},
           {"Info=44:3;STK=1", SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC, "info 01S02",
            SQL_CURSOR_KEYSET_DRIVEN},
           {"Info=44:3", SQL_ATTR_CURSOR_SCROLLABLE, SQL_SCROLLABLE, "ok", SQL_SCROLLABLE},
           {"Info=44:1", SQL_ATTR_CURSOR_SCROLLABLE, SQL_SCROLLABLE, "info 01S02",
            SQL_NONSCROLLABLE},
           {"Info=146:0", SQL_ATTR_USE_BOOKMARKS, SQL_UB_ON, "info 01S02", SQL_UB_OFF},
           {"", SQL_ATTR_KEYSET_SIZE, 5, "info 01S02", 0},
           {"MRS=7", SQL_ATTR_ROW_ARRAY_SIZE, 8, "info 01S02", 7},
           {"", SQL_ATTR_PARAMSET_SIZE, 70000, "ok", 70000},
           {"", SQL_ATTR_NOSCAN, 2, "ok", SQL_NOSCAN_OFF}}) {
    // A new connection for each case keeps the settings of one from influencing the next.
    Connection connection(c.keywords);
    Statement statement(connection);
    EXPECT_EQ(statement.set(c.attribute, c.value), c.outcome) << c.keywords << c.attribute;
    EXPECT_EQ(statement.get(c.attribute), c.stored) << c.keywords << c.attribute;
  }
}

TEST(StatementAttributes, HaveTheirWidthsAndTheirRefusals) {
  Connection connection("With={asyncSupported,asyncPerConnection}");
  Statement statement(connection), other(connection);
  for (const int attribute : {SQL_ATTR_CURSOR_TYPE, SQL_ATTR_CONCURRENCY, SQL_ATTR_ROW_BIND_TYPE,
                              SQL_ATTR_METADATA_ID, SQL_ATTR_MAX_ROWS, SQL_ATTR_PARAMSET_SIZE}) {
    // Starts with all bits set: if only the lower half were written, the rest would stay set and
    // the value would be far above 3.
    SQLULEN whole = SQLULEN(-1);
    SQLGetStmtAttrW(statement, attribute, &whole, 0, nullptr);
    EXPECT_LE(whole, 3u) << attribute;
  }
  // All but SQL_ATTR_ASYNC_ENABLE have no case in stmtOptionLimit and are no descriptor
  // attributes, which gives HYC00.
  for (const int attribute : {SQL_ATTR_CURSOR_SENSITIVITY, SQL_ATTR_ENABLE_AUTO_IPD,
                              SQL_ATTR_ASYNC_ENABLE, SQL_ATTR_ROW_NUMBER}) {
    EXPECT_EQ(statement.set(attribute, 1), "error HYC00") << attribute;
  }
  // A descriptor that was allocated along with one statement cannot be given to another.
  EXPECT_EQ(statement.point(SQL_ATTR_APP_ROW_DESC, other.descriptor(SQL_ATTR_APP_ROW_DESC)),
            "error HY017");
  EXPECT_EQ(statement.set(odbc::SQL_ATTR_XML_SAVE_LAYOUT, 2), "error HY000");

  // Here a concurrency that is not offered is an error, whereas setting SQL_ATTR_CONCURRENCY
  // settles on another with a warning.
  EXPECT_EQ(statement(SQLSetScrollOptions(statement, SQL_CONCUR_LOCK, SQL_SCROLL_STATIC, 10)),
            "error HYC00");
  EXPECT_EQ(statement(SQLSetScrollOptions(statement, SQL_CONCUR_VALUES, 50, 10)), "error HYC00");
  EXPECT_EQ(statement(SQLSetScrollOptions(statement, SQL_CONCUR_VALUES, SQL_SCROLL_STATIC, 10)),
            "ok");
  EXPECT_EQ(statement.get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_STATIC);
  // Both sizes have to be 10, the rowset passed above, one for each way of fetching.
  EXPECT_EQ(statement.get(SQL_ATTR_ROW_ARRAY_SIZE) + statement.get(SQL_ROWSET_SIZE), 20u);
  EXPECT_EQ(statement.set(odbc::SQL_ATTR_XML_SAVE_LAYOUT, 2), "error 24000");
}

// Overrides single answers of the driver by number and checks that related ones follow. Setting
// 32, the longest schema name, to 30 also turns on the schema usage bits, for instance.
TEST(Information, AgreesWithRelatedAnswersEmulationsAndWorkarounds) {
  // The driver offers only forward-only cursors and no static attributes, so whatever the rows
  // below report about static cursors comes from the emulation: 17 is forward-only, 1, plus
  // static, 16.
  constexpr char kCached[] = "With=staticCursorEmulation;Info={44:1,167:0}";
  for (const auto& [keywords, type, expected] :
       std::initializer_list<std::tuple<const char*, int, unsigned>>{
           {"", SQL_SCHEMA_USAGE, 0},
           {"Info=32:30", SQL_SCHEMA_USAGE, 0x1F},
           {"Info=32:30", SQL_MAX_USER_NAME_LEN, 30},
           {"ULQ=1", SQL_MAX_CATALOG_NAME_LEN, 254},
           {"ULQ=1;WA=2", SQL_MAX_CATALOG_NAME_LEN, 0},
           {"Info=29:blank", SQL_QUOTED_IDENTIFIER_CASE, 0},
           {"Info=0:1;WA=4", SQL_MAX_DRIVER_CONNECTIONS, 0},
           {"Info=0:1;WA=256", SQL_MAX_DRIVER_CONNECTIONS, 0},
           {"Info=1:1;WA2=128", SQL_MAX_CONCURRENT_ACTIVITIES, 0},
           {"Info=23:0;WA=1", SQL_CURSOR_COMMIT_BEHAVIOR, SQL_CB_CLOSE},
           {"", SQL_POS_OPERATIONS, 0x1F},
           {"Info=25:Y", SQL_POS_OPERATIONS, SQL_POS_POSITION | SQL_POS_REFRESH},
           {"Info=167:0", SQL_POS_OPERATIONS, SQL_POS_ADD},
           {"Info=167:129", SQL_LOCK_TYPES, SQL_LCK_NO_CHANGE | SQL_LCK_EXCLUSIVE},
           {"", SQL_BOOKMARK_PERSISTENCE, 80},
           {kCached, SQL_SCROLL_OPTIONS, 17},
           {kCached, SQL_FETCH_DIRECTION, 191},
           {kCached, SQL_STATIC_CURSOR_ATTRIBUTES1, 0x1FE4F},
           {kCached, SQL_STATIC_CURSOR_ATTRIBUTES2, 0x9009}}) {
    // The keywords are fixed when connecting, so each row needs its own connection.
    EXPECT_EQ(Connection(keywords).info(type), expected) << keywords << ' ' << type;
  }
  for (const auto& [keywords, type, expected] :
       std::initializer_list<std::tuple<const char*, int, const char*>>{
           {"", SQL_CATALOG_NAME, "N"},
           {"ULQ=1", SQL_CATALOG_NAME, "Y"},
           {"", SQL_PROCEDURES, "N"},
           {"", SQL_TABLE_TERM, "Table"},
           {"WA2=1", SQL_IDENTIFIER_QUOTE_CHAR, "`"},
           {"WA2=1024", SQL_MULT_RESULT_SETS, "N"},
           {"", SQL_DRIVER_NAME, "libtestdriver.so"}}) {
    EXPECT_EQ(Connection(keywords).infoText(type), expected) << keywords << ' ' << type;
  }
  Connection connection;
  SQLWCHAR text[3];
  SQLSMALLINT bytes;
  // The buffer has room for two characters and the terminator, which cuts the text short and gives
  // 01004. The length still reports the whole text: five characters of 2 bytes.
  EXPECT_EQ(connection(SQLGetInfoW(connection, SQL_DRIVER_ODBC_VER, text, sizeof text, &bytes)),
            "info 01004");
  EXPECT_EQ(bytes, 10);
  EXPECT_EQ(connection(SQLGetInfoW(connection, 4242, text, sizeof text, &bytes)), "error HYC00");
}

TEST(Information, MayAllComeFromTheDriver) {
  Connection connection("With=driverAnswersAllInfo");
  EXPECT_EQ(connection.info(SQL_MAX_TABLE_NAME_LEN), 128u);
  // Exactly one request reached the driver, and 35 is the number of SQL_MAX_TABLE_NAME_LEN.
  EXPECT_EQ(connection.control.take(), Lines{"info 35"});
}

TEST(Information, OwnTextsAreNarrowForANarrowApplication) {
  constexpr SQLUSMALLINT kOwnKeywords = 1011;
  Connection connection("IACP=4");
  // The error is the expected answer; the setting has been taken all the same.
  EXPECT_EQ(connection.set(SQL_ATTR_ANSI_APP, SQL_AA_TRUE), "error HYC00");
  // A byte buffer for a wide function, because the driver's own text type now comes out narrow,
  // with É as the single byte C9.
  char text[16];
  EXPECT_EQ(SQLGetInfoW(connection, kOwnKeywords, text, sizeof text, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(text, "S\xC9RIES");
  EXPECT_EQ(connection.infoText(SQL_KEYWORDS), "SÉRIES");
}

// Reads the same attribute with and without the workaround. Without it the catalog is an attribute
// that nobody answers; with it the call succeeds with an empty name.
TEST(Information, AWorkaroundAnswersForTheMissingCatalog) {
  for (const auto& [keywords, outcome] : {std::pair{"", "error HYC00"}, {"WA=8388608", "ok"}}) {
    Connection connection(keywords);
    SQLWCHAR name[4];
    EXPECT_EQ(connection(SQLGetConnectAttrW(connection, SQL_ATTR_CURRENT_CATALOG, name, sizeof name,
                                            nullptr)),
              outcome);
  }
}

// The bitmap, the list and the single question must agree about a function.
TEST(Information, ListsTheFunctionsInAllThreeForms) {
  Connection connection("WA=1024");
  SQLUSMALLINT bitmap[SQL_API_ODBC3_ALL_FUNCTIONS_SIZE], list[100], one;
  SQLGetFunctions(connection, SQL_API_ODBC3_ALL_FUNCTIONS, bitmap);
  SQLGetFunctions(connection, SQL_API_ALL_FUNCTIONS, list);
  for (const int function : {SQL_API_SQLEXTENDEDFETCH, SQL_API_SQLSETPOS}) {
    // Each form contributes 1 for a function that exists, so 3 means that all of them report it
    // and 0 that none does.
    SQLGetFunctions(connection, function, &one);
    EXPECT_EQ(SQL_FUNC_EXISTS(bitmap, function) + list[function] + one,
              function == SQL_API_SQLSETPOS ? 3 : 0);
  }
}

}  // namespace
}  // namespace testdriver
