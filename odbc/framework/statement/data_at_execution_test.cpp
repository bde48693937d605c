// Parameters that are sent while the statement executes.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// The bytes carry no terminator, so a piece made from them may end anywhere in the text, and its
// length is twice the number of UTF-16 units.
std::string bytesOf(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

TEST(DataAtExecution, AsksForEachParameterByItsToken) {
  // The same calls run with streaming of long values and without it. The rows must agree; only the
  // pieces that the driver notes differ, and without streaming it notes none.
  for (const auto& [keywords, pieces] :
       {std::pair{"", Lines{"piece 2", "piece 4"}}, {"Without=streamLongParameters", Lines{}}}) {
    Connection connection(keywords);
    Statement statement(connection);
    SQLLEN later = SQL_DATA_AT_EXEC;
    SQLINTEGER plain = 5, sent = 7;
    statement.bind(1, SQL_C_WCHAR, SQL_WLONGVARCHAR, 0, number(11), &later);
    // This one is bound with its value, so the token after 11 is 33.
    statement.bind(2, &plain);
    statement.bind(3, SQL_C_DEFAULT, SQL_INTEGER, 0, number(33), &later);
    statement.bind(4, SQL_C_CHAR, SQL_VARCHAR, 5, number(44), &later);
    // Each call both hands over the value before it and names the next one.
    const auto expectToken = [&](SQLULEN expected) {
      SQLPOINTER token;
      EXPECT_EQ(statement.paramData(&token), "need data");
      EXPECT_EQ(token, number(expected));
    };
    const auto put = [&](const void* data, SQLLEN length) {
      return statement(SQLPutData(statement, const_cast<void*>(data), length));
    };

    EXPECT_EQ(statement.run("SELECT ?, ?, ?, ?"), "need data");
    expectToken(11);
    // Once a token is out, at least one SQLPutData must come before the next SQLParamData.
    EXPECT_EQ(statement.paramData(), "error HY010");
    // The refused calls leave the value still wanted, and nothing of them gets into it: it ends as
    // "éab".
    EXPECT_EQ(put(u"x", -9), "error HY090");
    EXPECT_EQ(put(nullptr, 2), "error HY009");
    EXPECT_EQ(put(u"é", SQL_NTS), "ok");
    EXPECT_EQ(put(u"ab", 4), "ok");
    EXPECT_EQ(put(nullptr, SQL_NULL_DATA), "error HY020");
    expectToken(33);
    // SQL_C_DEFAULT resolves to a C type of fixed size here, so the length 0 doesn't matter. Such
    // a value is whole with one call, and a second one is refused with 22003.
    EXPECT_EQ(put(&sent, 0), "ok");
    EXPECT_EQ(put(&sent, 0), "error 22003");
    expectToken(44);
    // NULL can't be continued either, just as it can't follow a piece with data.
    EXPECT_EQ(put(nullptr, SQL_NULL_DATA), "ok");
    EXPECT_EQ(put("x", 1), "error HY020");
    EXPECT_EQ(statement.paramData(), "ok");
    EXPECT_EQ(statement.rows(), "éab,5,7,NULL");
    EXPECT_EQ(connection.control.take("piece"), pieces);
  }
}

TEST(DataAtExecution, MeasuresThePiecesInTheUnitOfTheSize) {
  struct Case {
    const char* keywords;
    SQLSMALLINT cType, sqlType;
    SQLLEN mark;
    Lines pieces;  // they just fit a size of 3
    const char* value;
  };
  // Pieces may break inside a character. "é\xC3" counts as two, and the "\xBC" that completes "ü"
  // isn't counted again, so "€" is the third. In UTF-16, "a" waits as half a unit for the zero
  // byte of the next piece. As text for a binary column, the size of 3 bytes allows 6 digits.
  // Without "Info=111:Y" the announced 2 is passed over and the declared 3 holds; with it the
  // announced 5 replaces the 3, and counts characters, not the 7 bytes.
  for (const Case& c : std::initializer_list<Case>{
           {"", SQL_C_CHAR, SQL_VARCHAR, SQL_DATA_AT_EXEC, {"é\xC3", "\xBC€"}, "éü€"},
           {"",
            SQL_C_WCHAR,
            SQL_WVARCHAR,
            SQL_DATA_AT_EXEC,
            {"a", std::string("\0\0", 2), "\1c", std::string("\0", 1)},  // u"aĀc"
            "aĀc"},
           {"",
            SQL_C_WCHAR,
            SQL_WLONGVARCHAR,
            SQL_DATA_AT_EXEC,
            {std::string("a\0\0", 3), std::string("\1c\0", 3)},
            "aĀc"},
           {"", SQL_C_WCHAR, SQL_LONGVARCHAR, SQL_LEN_DATA_AT_EXEC(2), {bytesOf(u"abc")}, "abc"},
           {"", SQL_C_BINARY, SQL_VARBINARY, SQL_DATA_AT_EXEC, {"A", "BC"}, "414243"},
           {"",
            SQL_C_WCHAR,
            SQL_VARBINARY,
            SQL_DATA_AT_EXEC,
            {bytesOf(u"414"), bytesOf(u"243")},
            "414243"},
           {"Info=111:Y",
            SQL_C_CHAR,
            SQL_LONGVARCHAR,
            SQL_LEN_DATA_AT_EXEC(5),
            {"abö", "dé"},
            "abödé"}}) {
    for (const SQLULEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
      Connection connection(c.keywords, version);
      Statement statement(connection);
      SQLLEN mark = c.mark;
      statement.bind(1, c.cType, c.sqlType, 3, nullptr, &mark);
      statement.run("SELECT ?");
      statement.paramData();
      for (const std::string& piece : c.pieces)
        EXPECT_EQ(statement.putData(piece), "ok") << c.value;
      // One character more than fits. ODBC 3 refuses it, while ODBC 2 drops it with a warning; the
      // value stays the same in both.
      EXPECT_EQ(statement.putData(bytesOf(u"1")),
                version == SQL_OV_ODBC3 ? "error 22001" : "info 01004")
          << c.value;
      EXPECT_EQ(statement.paramData(), "ok") << c.value << statement.message();
      EXPECT_EQ(statement.rows(), c.value);
    }
  }
}

// The limits are set afresh whenever a value is asked for. If the 2 announced for "ab" remained,
// the six characters of "longer" would not fit.
TEST(DataAtExecution, AnAnnouncedLengthHoldsForOneValue) {
  Connection connection("Info=111:Y");
  Statement statement(connection);
  SQLLEN mark = 0;
  statement.bind(1, SQL_C_CHAR, SQL_LONGVARCHAR, 0, nullptr, &mark);
  statement.prepare("SELECT ?");
  for (const std::string value : {"ab", "longer"}) {
    // The parameter is bound only once, by the address of `mark`, so what is stored here counts
    // from the next execution.
    mark = SQL_LEN_DATA_AT_EXEC(2);
    if (value.size() > 2) mark = SQL_DATA_AT_EXEC;
    EXPECT_EQ(statement.execute(), "need data");
    statement.paramData();
    EXPECT_EQ(statement.putData(value), "ok");
    EXPECT_EQ(statement.paramData(), "ok") << statement.message();
    EXPECT_EQ(statement.rows(), value);
    statement.close();
  }
}

// PHP's PDO sends every text so, and declares the size that the column is described with.
TEST(DataAtExecution, TheSizeOfATextWithoutALimitLimitsNothing) {
  Connection connection;
  Statement statement(connection);
  SQLLEN mark = SQL_DATA_AT_EXEC;
  // Longer than both sizes below, so it can only be taken where the size sets no limit.
  const std::string value(70000, 'x');
  for (const auto& [size, outcome] : {std::pair{65534, "error 22001"}, {65535, "ok"}}) {
    statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, size, nullptr, &mark);
    statement.prepare("SELECT ?");
    EXPECT_EQ(statement.execute(), "need data");
    statement.paramData();
    EXPECT_THAT(statement.putData(value), testing::StartsWith(outcome)) << size;
    // The statement still waits for data here, and must be released before the next round binds
    // and prepares again.
    SQLCancel(statement);
  }
}

TEST(DataAtExecution, AnArrayThatWasGivenUpLeavesNoAttributesToWhatIsBoundNext) {
  for (const bool bindsAgain : {false, true}) {
    Connection connection;
    connection.run("CREATE TABLE t (a VARCHAR(3))");
    Statement statement(connection);
    char texts[] = {'5', '6'};
    SQLLEN offset = 0, lengths[] = {SQL_DATA_AT_EXEC, 1};
    statement.set(SQL_ATTR_PARAMSET_SIZE, 2);
    // The offset is 0 and moves nothing, but an array is only noted as given up when an offset is
    // bound.
    statement.point(SQL_ATTR_PARAM_BIND_OFFSET_PTR, &offset);
    statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, 3, texts, lengths, 1);
    statement.prepare("INSERT INTO t VALUES (?)");
    EXPECT_EQ(statement.execute(), "need data");
    EXPECT_EQ(statement.paramData(), "need data");
    // Four characters for a size of 3. This error is what marks the array as given up.
    EXPECT_EQ(statement.putData("long"), "error 22001");
    statement.close();
    // From here on the first value is an ordinary one, so that the next execution asks for
    // nothing.
    lengths[0] = 1;
    // Only a new binding drops the array, and the warning says so: one set is left, and only "5"
    // is inserted. Without it the application still means its two sets, "5" and "6".
    if (bindsAgain) {
      EXPECT_EQ(statement(SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR,
                                           3, 0, texts, 1, lengths)),
                "info 01S02");
    }
    EXPECT_EQ(statement.execute(), "ok");
    EXPECT_EQ(connection.rows("SELECT * FROM t"), bindsAgain ? "5" : "5;6");
  }
}

TEST(DataAtExecution, CanBeGivenUp) {
  Connection connection;
  Statement statement(connection);
  SQLLEN later = SQL_DATA_AT_EXEC;
  statement.bind(1, SQL_C_CHAR, SQL_INTEGER, 0, nullptr, &later);
  statement.prepare("SELECT ?");
  const auto send = [&](const char* text) {
    EXPECT_EQ(statement.execute(), "need data");
    statement.paramData();
    statement.putData(text);
  };
  send("1");
  EXPECT_EQ(statement(SQLCancel(statement)), "info 01S05");
  // SQLPutData only collects the text. That "x" is no integer shows when SQLParamData hands it
  // over, and the statement can be executed again after that.
  send("x");
  EXPECT_EQ(statement.paramData(), "error 22018");
  EXPECT_THAT(statement.message(), HasSubstr("  Error in parameter 1."));
  send("2");
  EXPECT_EQ(statement.paramData(), "ok");
  EXPECT_EQ(statement.rows(), "2");
}

}  // namespace
}  // namespace testdriver
