// Values on their way in and out: every type, as single parameters, in arrays and in pieces.
#include <cmath>
#include <cstring>
#include <numeric>

#include "odbc/framework/statement/descriptor.h"
#include "platform/text.h"
#include "tests/odbc/site.h"
#include "tests/odbc/tap.h"
#include "tests/support/full_disk.h"

namespace stack {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

template <typename T>
std::string bytesOf(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
std::string wide(const std::string& text) {
  const std::u16string units = platform::toUtf16(text);
  return {reinterpret_cast<const char*>(units.data()), 2 * units.size()};
}
std::string repeated(const std::string& text, size_t times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// Reads a column in pieces of that size; every one but the last must fill its buffer.
std::string inPieces(Statement& statement, int column, SQLSMALLINT cType, size_t size) {
  const size_t terminator = cType == SQL_C_WCHAR ? 2 : cType == SQL_C_CHAR;
  std::string all, buffer(size + terminator, '?');
  for (SQLLEN length;;) {
    const std::string outcome =
        statement(SQLGetData(statement, column, cType, buffer.data(), buffer.size(), &length));
    if (outcome == "ok") return length == SQL_NULL_DATA ? "NULL" : all + buffer.substr(0, length);
    if (outcome != "info 01004") return outcome;
    all += buffer.substr(0, size);
  }
}

struct TypeCase {
  const char* definition;
  SQLSMALLINT sqlType;
  SQLULEN size;
  SQLSMALLINT scale, cType;
  std::string value;
};

TEST(Values, EveryTypeComesBackAsItWentIn) {
  const TypeCase cases[] = {
      {"BIT", SQL_BIT, 1, 0, SQL_C_BIT, "\1"},
      {"TINYINT", SQL_TINYINT, 3, 0, SQL_C_LONG, bytesOf(200)},
      {"SMALLINT", SQL_SMALLINT, 5, 0, SQL_C_LONG, bytesOf(-32768)},
      {"INTEGER", SQL_INTEGER, 10, 0, SQL_C_LONG, bytesOf(INT32_MIN)},
      {"BIGINT", SQL_BIGINT, 19, 0, SQL_C_SBIGINT, bytesOf(INT64_MIN)},
      {"BIGINT", SQL_BIGINT, 19, 0, SQL_C_CHAR, "-1200000"},
      {"NUMERIC(38,10)", SQL_NUMERIC, 38, 10, SQL_C_CHAR,
       "-1234567890123456789012345678.0123456780"},
      {"DECIMAL(9,2)", SQL_DECIMAL, 9, 2, SQL_C_CHAR, "1000.50"},
      {"DECIMAL(9,2)", SQL_DECIMAL, 100, 2, SQL_C_DOUBLE, bytesOf(12.5)},
      {"REAL", SQL_REAL, 7, 0, SQL_C_FLOAT, bytesOf(0.1f)},
      {"DOUBLE", SQL_DOUBLE, 15, 0, SQL_C_DOUBLE, bytesOf(-1e-300 / 3)},
      {"DATE", SQL_TYPE_DATE, 10, 0, SQL_C_TYPE_DATE, bytesOf(SQL_DATE_STRUCT{2024, 2, 29})},
      {"TIME", SQL_TYPE_TIME, 8, 0, SQL_C_TYPE_TIME, bytesOf(SQL_TIME_STRUCT{23, 59, 58})},
      {"TIMESTAMP", SQL_TYPE_TIMESTAMP, 23, 3, SQL_C_TYPE_TIMESTAMP,
       bytesOf(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 1, 2, 3, 5'000'000})},
      {"CHAR(12)", SQL_CHAR, 12, 0, SQL_C_CHAR, "é😀          "},
      {"VARCHAR(20)", SQL_VARCHAR, 1, 0, SQL_C_CHAR, "😀"},
      {"VARCHAR(20)", SQL_WVARCHAR, 20, 0, SQL_C_WCHAR, wide("a\"é,€😀")},
      {"WCHAR(4)", SQL_WCHAR, 4, 0, SQL_C_WCHAR, wide("😀  ")},
      {"WVARCHAR(20)", SQL_WVARCHAR, 20, 0, SQL_C_CHAR, "aé€😀"},
      {"VARBINARY(9)", SQL_VARBINARY, 9, 0, SQL_C_BINARY, std::string("\0\xFF\n", 3)},
      {"VARBINARY(9)", SQL_VARBINARY, 9, 0, SQL_C_CHAR, "00FF0A"},
      {"LONGVARCHAR", SQL_LONGVARCHAR, 100000, 0, SQL_C_CHAR, repeated("aé€😀", 9000)},
      {"WLONGVARCHAR", SQL_WLONGVARCHAR, 100000, 0, SQL_C_WCHAR, wide(repeated("aé€😀", 9000))},
      {"LONGVARCHAR", SQL_LONGVARCHAR, 100000, 0, SQL_C_LONG, bytesOf(42)},
      {"LONGVARBINARY", SQL_LONGVARBINARY, 100000, 0, SQL_C_BINARY,
       repeated(std::string("\0\xFF\n", 3), 30000)},
      {"LONGVARBINARY", SQL_LONGVARBINARY, 100000, 0, SQL_C_CHAR, repeated("00FF0A", 30000)},
  };
  const Site site;
  Connected store(site.store()), provider(site.provider());
  for (const auto& [definition, sqlType, size, scale, cType, value] : cases) {
    SCOPED_TRACE(std::string(definition) + " as " + std::to_string(cType));
    // The built-in store keeps neither binary data nor long texts.
    Connected& connection =
        odbc::isBinaryType(sqlType) || odbc::isLongType(sqlType) ? provider : store;
    connection.run(std::string("CREATE TABLE t (v ") + definition + ")");
    Statement statement(connection);
    ASSERT_EQ(statement.prepare("INSERT INTO t VALUES (?)"), "ok");
    std::string values = value + value + value;
    SQLLEN lengths[] = {std::ssize(value), SQL_NULL_DATA, std::ssize(value)};
    SQLBindParameter(statement, 1, SQL_PARAM_INPUT, cType, sqlType, size, scale, values.data(),
                     value.size(), lengths);
    EXPECT_EQ(statement.execute(), "ok") << statement.message();
    statement.set(SQL_ATTR_PARAMSET_SIZE, 3);
    EXPECT_EQ(statement.execute(), "ok") << statement.message();
    EXPECT_EQ(statement.rowCount(), 3);

    statement.set(SQL_ATTR_PARAMSET_SIZE, 1);
    lengths[0] = SQL_LEN_DATA_AT_EXEC(std::ssize(value));
    EXPECT_EQ(statement.execute(), "need data");
    EXPECT_EQ(statement.paramData(), "need data");
    const size_t piece =
        odbc::comesInPieces(cType) ? (value.size() / 4 | 1) + (cType == SQL_C_WCHAR) : value.size();
    for (size_t at = 0; at < value.size(); at += piece)
      EXPECT_EQ(statement.putData(value.substr(at, piece)), "ok");
    EXPECT_EQ(statement.paramData(), "ok") << statement.message();

    ASSERT_EQ(statement.run("SELECT v FROM t"), "ok") << statement.message();
    for (int row = 0; row < 5; ++row) {
      ASSERT_EQ(statement.fetch(), "ok") << statement.message();
      const size_t room =
          row == 0 || !odbc::comesInPieces(cType) || !odbc::isLengthFieldType(sqlType)
              ? value.size()
          : value.size() < 99 ? 2
                              : 1002;
      const std::string read = inPieces(statement, 1, cType, room),
                        expected = row == 2 ? "NULL" : value;
      EXPECT_TRUE(read == expected)
          << "row " << row << " of " << read.size() << " bytes differs at "
          << std::ranges::mismatch(read, expected).in1 - read.begin();
    }
    EXPECT_EQ(statement.fetch(), "no data");
    statement.close();
    connection.run("DROP TABLE t");
  }
}

TEST(Values, LongValuesMayBeReadInTurnsAndByBoundColumns) {
  const Site site;
  Connected connection(site.provider());
  const std::string first = repeated("é€", 3000), second = repeated("😀x", 3000);
  connection.run("CREATE TABLE t (id INTEGER, a LONGVARCHAR, b WLONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, '" + first + "', NULL)");
  connection.run("INSERT INTO t VALUES (2, 'short', N'" + second + "')");
  Statement one(connection), other(connection);
  one.run("SELECT a FROM t");
  other.run("SELECT b FROM t WHERE id = 2");
  ASSERT_EQ(one.fetch() + other.fetch(), "okok");
  std::string read[2];
  char piece[8];
  for (SQLLEN length, turn = 0; turn < 2000; ++turn) {
    Statement& statement = turn % 2 ? other : one;
    ASSERT_EQ(statement(SQLGetData(statement, 1, SQL_C_CHAR, piece, sizeof piece, &length)),
              "info 01004");
    read[turn % 2] += piece;
  }
  EXPECT_TRUE(read[0] == first.substr(0, 7000) && read[1] == second.substr(0, 7000));

  one.close();
  char texts[2][8];
  SQLLEN lengths[2];
  one.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  one.bindColumn(2, SQL_C_CHAR, texts, sizeof texts[0], lengths);
  one.run("SELECT id, a FROM t");
  EXPECT_EQ(one.fetch(), "info 01004");
  EXPECT_THAT(lengths, ElementsAre(first.size(), 5));
  EXPECT_STREQ(texts[1], "short");
}

TEST(Values, FixedTextIsPaddedAsTheKeywordsSay) {
  const Site site;
  Connected(site.store()).run("CREATE TABLE t (c CHAR(5), v VARCHAR(9))");
  Connected(site.store()).run("INSERT INTO t VALUES ('é', 'abcdef')");
  for (const auto& [keywords, row] :
       {std::pair("", "é    ,abcdef"), {"FixCharTrim=1", "é,abcdef"}, {"PBCSB=2", "é   ,abcdef"}})
    EXPECT_EQ(Connected(site.store(keywords)).rows("SELECT * FROM t"), row) << keywords;
  // A bare NULL makes no CHAR of the texts behind it.
  EXPECT_EQ(
      Connected(site.store()).rows("SELECT IFNULL(NULL, v), DECODE(v, 'x', NULL, 'y') FROM t"),
      "abcdef,y");
  // One that grows with each replacement would soon be filled with millions of blanks.
  EXPECT_EQ(Connected(site.store()).rows("SELECT REPLACE(c, 'é', 'e') FROM t"), "e");

  Connected limited(site.store("LimitCursorColumnsize=3"));
  Statement statement(limited);
  statement.run("SELECT v FROM t");
  EXPECT_EQ(statement.fetch(), "info 01004");
  EXPECT_EQ(statement.text(1), "abc");
}

TEST(Values, TheApplicationsCodePageAndTranslationLibraryApply) {
  const Site site;
  Connected latin(site.store("IANAAppCodePage=4"));
  latin.run("CREATE TABLE t (v VARCHAR(9), l LONGVARCHAR)");
  Statement insert(latin);
  insert.bind(1, SQL_C_CHAR, SQL_VARCHAR, 9, "\xE9");
  insert.bind(2, SQL_C_CHAR, SQL_LONGVARCHAR, 9, "\xFC");
  EXPECT_EQ(insert.run("INSERT INTO t VALUES (?, ?)"), "ok");
  EXPECT_EQ(latin.rows("SELECT * FROM t"), "\xE9,\xFC");
  Connected plain(site.store());
  EXPECT_EQ(plain.rows("SELECT * FROM t"), "é,ü");
  // What is no text there isn't stored as another one. A character may come in two pieces.
  const struct {
    SQLSMALLINT cType, sqlType;
    std::vector<const char*> pieces;
    const char* outcome;
  } cases[] = {{SQL_C_CHAR, SQL_VARCHAR, {"\xE9"}, "error 22018"},
               {SQL_C_CHAR, SQL_WVARCHAR, {"\xE9"}, "error 22018"},
               {SQL_C_BINARY, SQL_VARCHAR, {"\xE9"}, "error 22018"},
               {SQL_C_CHAR, SQL_LONGVARCHAR, {"\xE9"}, "error 22018"},
               {SQL_C_CHAR, SQL_LONGVARCHAR, {"a\xC3", "b"}, "error 22018"},
               {SQL_C_CHAR, SQL_LONGVARCHAR, {"a\xC3"}, "error 22018"},
               {SQL_C_CHAR, SQL_LONGVARCHAR, {"a\xC3", "\xA9"}, "ok"},
               {SQL_C_CHAR, SQL_VARCHAR, {"a\xC3", "\xA9"}, "ok"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.cType << ' ' << c.sqlType << ' ' << c.pieces.size());
    for (const bool isAtExecution : {false, true}) {
      if (!isAtExecution && c.pieces.size() > 1) continue;
      Statement statement(plain);
      SQLLEN length = isAtExecution ? SQL_DATA_AT_EXEC : std::strlen(c.pieces[0]);
      statement.bind(1, c.cType, c.sqlType, 9, c.pieces[0], &length);
      std::string outcome = statement.run("INSERT INTO t (v) VALUES (?)");
      if (isAtExecution) {
        EXPECT_EQ(outcome, "need data");
        outcome = statement.paramData();
        EXPECT_EQ(outcome, "need data");
        outcome = "ok";
        for (const char* piece : c.pieces) {
          if (outcome == "ok") outcome = statement.putData(piece);
        }
        if (outcome == "ok") outcome = statement.paramData();
      }
      EXPECT_EQ(outcome, c.outcome);
      if (outcome != "ok") {
        EXPECT_THAT(statement.message(), HasSubstr("code page 106"));
      }
    }
  }
  EXPECT_EQ(plain.rows("SELECT v FROM t"), "é;aé;aé");
  plain.run("DELETE FROM t WHERE l IS NULL");

  // The library adds one to every byte on its way to the data source.
  const auto shifted = [](std::string text) {
    for (char& byte : text) --byte;
    return text;
  };
  Connected translating(site.store("TranslationDLL=" LIBRARY_FOLDER "/libtestplugins.so"));
  plain.run("UPDATE t SET v = 'IBM', l = 'bcd'");
  EXPECT_EQ(translating.rows(shifted("SELECT v, l FROM t")), "HAL,abc");
}

TEST(Values, ASumHasRoomForMoreThanAnyOfItsValues) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (w NUMERIC(5,2), i INTEGER)");
  connection.run("INSERT INTO t VALUES ((999.99, 1500000000), (999.99, 1500000000))");
  connection.run("CREATE VIEW v AS SELECT SUM(w) a, SUM(i) b FROM t");
  for (const char* query :
       {"SELECT SUM(w), SUM(i) FROM t", "SELECT a, b FROM v",
        "SELECT MAX(a), b FROM (SELECT SUM(w) a, SUM(i) b FROM t) x GROUP BY b"}) {
    Statement statement(connection);
    ASSERT_EQ(statement.run(query), "ok") << statement.message();
    SQLSMALLINT type, scale;
    SQLULEN size;
    SQLDescribeColW(statement, 1, nullptr, 0, nullptr, &type, &size, &scale, nullptr);
    EXPECT_EQ(std::tuple(type, size, scale), std::tuple(SQL_NUMERIC, 38u, 2)) << query;
    EXPECT_EQ(statement.rows(), "1999.98,3000000000") << query;
  }
}

TEST(Parameters, AnArrayIsOneRequestAndStopsAtTheRowThatFails) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (id INTEGER PRIMARY KEY, s VARCHAR(4000))");
  Statement statement(connection);
  statement.prepare("INSERT INTO t VALUES (?, ?)");
  SQLINTEGER numbers[] = {1, 2, 3, 2, 5};
  char texts[5][400] = {"a", "bb", "", "d", "e"};
  std::memset(texts[2], 'c', 300);
  SQLUSMALLINT statuses[5];
  SQLULEN processed = 0;
  statement.bind(1, numbers);
  statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 4000, texts, nullptr, sizeof texts[0]);
  statement.point(SQL_ATTR_PARAM_STATUS_PTR, statuses);
  statement.point(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
  statement.set(SQL_ATTR_PARAMSET_SIZE, 2);
  Tap tap;
  EXPECT_EQ(statement.execute(), "ok");
  EXPECT_THAT(tap.take(), ElementsAre(Verb::ExecArray));

  connection.run("DELETE FROM t");
  statement.set(SQL_ATTR_PARAMSET_SIZE, 5);
  EXPECT_THAT(statement.execute(), testing::StartsWith("error"));
  EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_NUMBER, 1), 4);
  EXPECT_THAT(statuses, ElementsAre(SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS,
                                    SQL_PARAM_ERROR, SQL_PARAM_UNUSED));
  EXPECT_EQ(processed, 4);
  EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_COUNT), 3);
  EXPECT_EQ(connection.rows("SELECT s FROM t ORDER BY id"), "a;bb;" + std::string(300, 'c'));
}

TEST(Parameters, TheStoreKeepsExactlyTheSetsOfAnArrayThatItAcknowledges) {
  constexpr int kSets = 20000;  // more than one write takes
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id SMALLINT, s VARCHAR(20))");
  Statement statement(connection);
  statement.prepare("INSERT INTO t VALUES (?, 'some text')");
  std::vector<SQLINTEGER> numbers(kSets, 1);
  std::vector<SQLUSMALLINT> statuses(kSets);
  statement.bind(1, numbers.data());
  statement.point(SQL_ATTR_PARAM_STATUS_PTR, statuses.data());
  statement.set(SQL_ATTR_PARAMSET_SIZE, kSets);
  const auto acknowledged = [&] {
    EXPECT_THAT(statement.execute(), testing::StartsWith("error"));
    return std::to_string(std::ranges::count(statuses, SQL_PARAM_SUCCESS));
  };

  for (const rlim_t room : {1'000, 300'000}) {  // full in the first write, and in the last
    const support::FullDisk full(room);
    EXPECT_EQ(acknowledged(), "0");
    EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t"), "0");
  }
  numbers[15000] = 1 << 20;
  EXPECT_EQ(acknowledged(), "15000");
  EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t"), "15000");
}

TEST(Parameters, ASetOfAnArraySeesTheChangesOfThoseBeforeIt) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id SMALLINT, s VARCHAR(20))");
  connection.run("INSERT INTO t VALUES ((1, 'a'), (2, 'b'), (3, 'c'))");
  Statement statement(connection);
  SQLINTEGER ids[] = {1, 2, 9, 3}, values[] = {2, 9, 1 << 20, 4};
  SQLUSMALLINT statuses[4];
  statement.point(SQL_ATTR_PARAM_STATUS_PTR, statuses);
  statement.set(SQL_ATTR_PARAMSET_SIZE, 4);
  statement.prepare("UPDATE t SET id = ? WHERE id = ?");
  statement.bind(1, values);
  statement.bind(2, ids);
  EXPECT_THAT(statement.execute(), testing::StartsWith("error"));
  EXPECT_THAT(statuses,
              ElementsAre(SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS, SQL_PARAM_ERROR, SQL_PARAM_UNUSED));
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "9,a;9,b;3,c");
  statement.prepare("DELETE FROM t WHERE id = ?");
  statement.bind(1, ids);
  EXPECT_EQ(statement.execute(), "ok");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "");
}

TEST(Parameters, ATypeMayChangeByTheWorkaroundOrAnotherPrepare) {
  const Site site;
  Connected(site.store()).run("CREATE TABLE t (l LONGVARCHAR, s VARCHAR(9))");
  for (const auto& [keywords, outcome] :
       {std::pair("", "error HY000"), {"WorkArounds=536870912", "ok"}}) {
    Connected connection(site.store(keywords));
    Statement statement(connection);
    statement.prepare("INSERT INTO t VALUES (?, ?)");
    statement.bind(1, SQL_C_CHAR, SQL_LONGVARCHAR, 0, "long");
    statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 1, "a");
    EXPECT_EQ(statement.execute(), "ok");
    statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 6, "longer");
    EXPECT_EQ(statement.execute(), "ok");
    statement.bind(2, SQL_C_CHAR, SQL_CHAR, 1, "c");
    EXPECT_EQ(statement.execute(), outcome);
  }
  EXPECT_EQ(Connected(site.store()).rows("SELECT * FROM t"),
            "long,a;long,longer;long,a;long,longer;long,c");

  Connected connection(site.store());
  Statement statement(connection);
  for (const auto& [size, text] : {std::pair(1, "b"), {6, "longer"}}) {
    statement.prepare("DELETE FROM t WHERE s = ?");
    statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, size, text);
    EXPECT_EQ(statement.execute(), size == 1 ? "no data" : "ok") << statement.message();
  }
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "long,a;long,a;long,c");
}

TEST(Parameters, TheValueDecidesAndNotTheSizeOrTypeDeclaredForIt) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (q NUMERIC(8, 2), s VARCHAR(5), d DOUBLE)");
  const double third = 10. / 3, rest = 100 - 99.01, tiny = 1e-200, huge = 1e200;
  const double missing = std::nan("");
  const struct {
    const char* column;
    SQLSMALLINT cType, sqlType;
    SQLULEN size;
    SQLSMALLINT digits;
    const void* value;
    const char* stored;
  } cases[] = {{"q", SQL_C_CHAR, SQL_DECIMAL, 2, 2, "12", "12.00"},
               {"q", SQL_C_CHAR, SQL_NUMERIC, 5, 0, "19.999", "20.00"},
               {"q", SQL_C_CHAR, SQL_NUMERIC, 0, 0, "123456.7", "123456.70"},
               {"q", SQL_C_CHAR, SQL_NUMERIC, 9, 0, "1234567", "error 22003"},
               {"q", SQL_C_DOUBLE, SQL_DECIMAL, 1, 0, &third, "3.33"},
               {"q", SQL_C_DOUBLE, SQL_DOUBLE, 15, 0, &rest, ".99"},
               {"q", SQL_C_DOUBLE, SQL_DECIMAL, 1, 0, &tiny, "0.00"},
               {"q", SQL_C_DOUBLE, SQL_DECIMAL, 1, 0, &huge, "error 22003"},
               {"q", SQL_C_DOUBLE, SQL_DECIMAL, 1, 0, &missing, "NULL"},
               {"d", SQL_C_DOUBLE, SQL_DOUBLE, 0, 0, &missing, "NULL"},
               {"s", SQL_C_CHAR, SQL_VARCHAR, 0, 0, "", "NULL"},
               {"s", SQL_C_CHAR, SQL_VARCHAR, 0, 0, "éabcd", "éabcd"},
               {"s", SQL_C_WCHAR, SQL_WVARCHAR, 0, 0, u"éabcd", "éabcd"},
               {"s", SQL_C_CHAR, SQL_VARCHAR, 0, 0, "abcdef", "error 22001"},
               {"s", SQL_C_CHAR, SQL_VARCHAR, 1, 0, "éabcd", "éabcd"},
               {"s", SQL_C_CHAR, SQL_INTEGER, 4, 0, "007", "007"},
               {"s", SQL_C_WCHAR, SQL_DOUBLE, 8, 0, u"1.50", "1.50"},
               {"s", SQL_C_CHAR, SQL_TYPE_DATE, 10, 0, "Søren", "Søren"},
               {"d", SQL_C_CHAR, SQL_CHAR, 1, 0, "1234567.5", "1234567.5"},
               {"d", SQL_C_CHAR, SQL_REAL, 7, 0, "1234567.125", "1234567.125"},
               {"q", SQL_C_CHAR, SQL_INTEGER, 4, 0, "1.5", "1.50"},
               {"q", SQL_C_CHAR, SQL_INTEGER, 4, 0, "x", "error 22018"}};
  for (const auto& c : cases) {
    for (const bool isInArray : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.column << ' ' << c.stored << ' ' << isInArray);
      Statement statement(connection);
      SQLLEN lengths[] = {SQL_NTS, SQL_NULL_DATA};
      statement.set(SQL_ATTR_PARAMSET_SIZE, 1 + isInArray);
      SQLBindParameter(statement, 1, SQL_PARAM_INPUT, c.cType, c.sqlType, c.size, c.digits,
                       const_cast<void*>(c.value), 8, lengths);
      const std::string column = c.column;
      const std::string outcome = statement.run("INSERT INTO t (" + column + ") VALUES (?)");
      const std::string rows = connection.rows("SELECT " + column + " FROM t");
      EXPECT_EQ(outcome == "ok" ? rows : outcome,
                std::string(c.stored) + (isInArray && outcome == "ok" ? ";NULL" : ""))
          << statement.message();
      Statement(connection).run("DELETE FROM t");
    }
  }
  connection.run("INSERT INTO t (d) SELECT LOG(-1)");
  EXPECT_EQ(connection.rows("SELECT d FROM t"), "NULL");
}

TEST(Parameters, ANulWithinATextIsKeptAndOneBehindItIsNot) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (s VARCHAR(9), w WVARCHAR(9), l LONGVARCHAR)");
  const std::string text("a\0bc\0", 5), kept(text, 0, 4);
  for (const SQLSMALLINT cType : {SQL_C_CHAR, SQL_C_WCHAR}) {
    const std::string value = cType == SQL_C_WCHAR ? wide(text) : text;
    for (const auto& [column, sqlType] :
         {std::pair("s", SQL_VARCHAR), {"w", SQL_WVARCHAR}, {"l", SQL_LONGVARCHAR}}) {
      SCOPED_TRACE(testing::Message() << column << ' ' << cType);
      Statement statement(connection);
      SQLLEN length = value.size();
      statement.bind(1, cType, sqlType, 9, value.data(), &length);
      statement.prepare("INSERT INTO t (" + std::string(column) + ") VALUES (?)");
      EXPECT_EQ(statement.execute(), "ok");
      length = SQL_DATA_AT_EXEC;
      EXPECT_EQ(statement.execute(), "need data");
      statement.paramData();
      const size_t afterNul = cType == SQL_C_WCHAR ? 4 : 2;
      EXPECT_EQ(statement.putData(value.substr(0, afterNul)), "ok");
      EXPECT_EQ(statement.putData(value.substr(afterNul)), "ok");
      EXPECT_EQ(statement.paramData(), "ok");
      EXPECT_EQ(connection.rows("SELECT " + std::string(column) + " FROM t"), kept + ";" + kept);
      Statement(connection).run("DELETE FROM t");
    }
  }
}

TEST(Parameters, ATextThatWasFetchedAsBinaryDataIsStoredAgainAsSuch) {
  const Site site;
  Connected connection(site.store("IACP=4"));
  connection.run("CREATE TABLE t (a VARCHAR(9), b WVARCHAR(9), c LONGVARCHAR, d WLONGVARCHAR)");
  connection.run("INSERT INTO t VALUES ('abé', N'abé', 'abé', N'abé')");
  constexpr SQLSMALLINT kTypes[] = {SQL_VARCHAR, SQL_WVARCHAR, SQL_LONGVARCHAR, SQL_WLONGVARCHAR};
  for (const SQLULEN cursorType : {SQL_CURSOR_FORWARD_ONLY, SQL_CURSOR_STATIC}) {
    Statement query(connection), insert(connection);
    query.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    query.run("SELECT * FROM t");
    query.fetch();
    char bytes[4][20];
    SQLLEN lengths[4];
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(query(SQLGetData(query, i + 1, SQL_C_BINARY, bytes[i], 20, &lengths[i])), "ok");
      EXPECT_EQ(lengths[i], i % 2 ? 6 : 4);
      insert.bind(i + 1, SQL_C_BINARY, kTypes[i], 9, bytes[i], &lengths[i]);
    }
    EXPECT_EQ(insert.run("INSERT INTO t VALUES (?, ?, ?, ?)"), "ok") << insert.message();
  }
  EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t GROUP BY a, b, c, d"), "3");
}

// PHP's odbc_execute speaks ODBC 2 and passes over warnings.
TEST(Parameters, AnOdbc2ApplicationStoresItsValuesWholeOrNotAtAll) {
  const Site site;
  Connected connection(site.store(), SQL_OV_ODBC2);
  connection.run("CREATE TABLE t (s VARCHAR(5), i INTEGER, d DATE)");
  const std::string text = repeated("😀", 6);
  const struct {
    const char* column;
    SQLSMALLINT sqlType;
    const char* value;
  } cases[] = {{"s", SQL_VARCHAR, text.c_str()},
               {"i", SQL_INTEGER, "1.5"},
               {"d", SQL_TYPE_DATE, "2024-01-31 10:00:00"}};
  for (const auto& c : cases) {
    for (SQLLEN length : {SQLLEN{SQL_NTS}, SQLLEN{SQL_DATA_AT_EXEC}}) {
      SCOPED_TRACE(testing::Message() << c.column << ' ' << length);
      Statement statement(connection);
      statement.bind(1, SQL_C_CHAR, c.sqlType, 5, c.value, &length);
      std::string outcome =
          statement.run("INSERT INTO t (" + std::string(c.column) + ") VALUES (?)");
      if (length == SQL_DATA_AT_EXEC) {
        EXPECT_EQ(statement.paramData(), "need data");
        outcome = statement.putData(c.value);
        if (outcome == "ok") outcome = statement.paramData();
      }
      EXPECT_THAT(outcome, testing::StartsWith("error 22"));
    }
  }
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "");

  // ODBC 3 has the fraction of a number dropped without a word.
  Statement statement(connection);
  const double number = 1.5;
  statement.bind(1, SQL_C_DOUBLE, SQL_INTEGER, 0, &number);
  EXPECT_EQ(statement.run("INSERT INTO t (i) VALUES (?)"), "info 01004");
  EXPECT_EQ(connection.rows("SELECT i FROM t"), "1");

  // Blanks at the end may go, since old programs fill their buffers with them.
  connection.run("DELETE FROM t");
  const std::string padded = "abc" + std::string(97, ' ');
  SQLLEN length = SQL_NTS;
  statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, 5, padded.c_str(), &length);
  EXPECT_EQ(statement.run("INSERT INTO t (s) VALUES (?)"), "info 01004");
  length = SQL_DATA_AT_EXEC;
  statement.run("INSERT INTO t (s) VALUES (?)");
  statement.paramData();
  EXPECT_EQ(statement.putData(padded), "info 01004");
  EXPECT_EQ(statement.paramData(), "ok");
  EXPECT_EQ(connection.rows("SELECT s FROM t"), "abc  ;abc  ");
}

TEST(Parameters, TheyAreDescribedLikeTheirColumns) {
  const Site site;
  Connected connection(site.store());
  connection.run(
      "CREATE TABLE t (k NUMERIC(9,2), w NUMERIC(5,0), s VARCHAR(7), d DOUBLE, p TIMESTAMP)");
  Statement insert(connection), query(connection);
  insert.prepare("INSERT INTO t VALUES (?, ?, ?, ?, ?)");
  query.prepare("SELECT * FROM t");
  const std::tuple<SQLSMALLINT, SQLULEN, SQLSMALLINT> expected[] = {{SQL_NUMERIC, 9, 2},
                                                                    {SQL_NUMERIC, 5, 0},
                                                                    {SQL_VARCHAR, 7, 0},
                                                                    {SQL_DOUBLE, 53, 0},
                                                                    {SQL_TYPE_TIMESTAMP, 23, 3}};
  for (int number = 1; number <= 5; ++number) {
    auto described = expected[0];
    auto& [type, size, scale] = described;
    EXPECT_EQ(insert(SQLDescribeParam(insert, number, &type, &size, &scale, nullptr)), "ok");
    EXPECT_EQ(described, expected[number - 1]);
    EXPECT_EQ(
        query(SQLDescribeColW(query, number, nullptr, 0, nullptr, &type, &size, &scale, nullptr)),
        "ok");
    EXPECT_EQ(described, expected[number - 1]);
  }
  // The column may take another text than a date, and in another form.
  for (const char* choice : {"IFNULL(?, p)", "CASE WHEN k > 1 THEN ? ELSE p END"}) {
    Statement update(connection);
    update.prepare("UPDATE t SET s = " + std::string(choice));
    SQLSMALLINT type = 0;
    update(SQLDescribeParam(update, 1, &type, nullptr, nullptr, nullptr));
    EXPECT_EQ(type, SQL_VARCHAR) << choice;
  }
  SQLGUID guid{};
  query.bind(1, SQL_C_GUID, SQL_GUID, sizeof guid, &guid);
  EXPECT_EQ(query.run("SELECT * FROM t WHERE s = ?"), "error HY000");
  EXPECT_THAT(query.message(), HasSubstr("SQL type -11"));
}

TEST(Parameters, AValueBoundAsItsMarkerIsDescribedCountsAsItsLiteral) {
  const Site site;
  Connected connection(site.store());
  const std::string longText(255, 'x');
  connection.run("CREATE TABLE t (i INTEGER, w NUMERIC(5,2), d DATE, p TIMESTAMP, s VARCHAR(300))");
  connection.run("INSERT INTO t VALUES ((2, 19.50, '2024-01-02', '2024-01-02 10:00:00.123', '" +
                 longText + "'), (3, 19.99, '2024-01-03', '2024-01-02 10:00:00.124', 'y'))");
  const std::pair<std::string, std::string> cases[] = {{"w >= ", "19.99"},
                                                       {"w >= ", "19.995"},
                                                       {"w < 39.5 / ", "2.01"},
                                                       {"w < 15.5 + 9 / ", "2.0"},
                                                       {"i >= ", "2.5"},
                                                       {"i > 7 / ", "2.5"},
                                                       {"d >= ", "2024-01-02 10:00:00"},
                                                       {"d >= {d '2024-01-01'} + ", "2"},
                                                       {"p >= ", "2024-01-02 10:00:00.1235"},
                                                       {"s = ", longText + "x"},
                                                       {"s = LCASE(", longText + "X"}};
  for (const auto& [condition, value] : cases) {
    const std::string query = "SELECT i FROM t WHERE " + condition;
    const std::string end = condition.ends_with("(") ? ")" : "";
    const bool isNumber = value.find_first_not_of("0123456789.") == value.npos;
    const std::string literal = isNumber ? value : "'" + value + "'";
    for (const bool isDouble : {false, isNumber}) {
      Statement statement(connection);
      ASSERT_EQ(statement.prepare(query + "?" + end), "ok") << query;
      SQLSMALLINT type, scale;
      SQLULEN size;
      statement(SQLDescribeParam(statement, 1, &type, &size, &scale, nullptr));
      SQLLEN length = std::ssize(value);
      double number = isNumber ? std::stod(value) : 0;
      void* const data = isDouble ? static_cast<void*>(&number) : const_cast<char*>(value.data());
      statement(SQLBindParameter(statement, 1, SQL_PARAM_INPUT,
                                 isDouble ? SQL_C_DOUBLE : SQL_C_CHAR, type, size, scale, data,
                                 length, &length));
      ASSERT_EQ(statement.execute(), "ok") << query << ": " << statement.message();
      EXPECT_EQ(statement.rows(), connection.rows(query + literal + end)) << query << isDouble;
    }
  }
}

TEST(Parameters, OneMayGoInAndComeBack) {
  const Site site;
  Connected connection(site.provider("LimitParameterBindSize=3"));
  connection.script("procedure p, in a VARCHAR, out b VARCHAR = a");
  Statement statement(connection);
  char both[9] = "old";
  SQLLEN length = SQL_NTS;
  statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, 99, "né");
  SQLBindParameter(statement, 2, SQL_PARAM_INPUT_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, 8, 0, both,
                   sizeof both, &length);
  EXPECT_EQ(statement.run("{CALL p(?, ?)}"), "ok") << statement.message();
  EXPECT_STREQ(both, "né");
  statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, 99, "beyond the limit");
  EXPECT_EQ(statement.run("{CALL p(?, ?)}"), "error 22001");
}

TEST(Parameters, OutputsComeWhenTheProcedureHasDeliveredItsResults) {
  const Site site;
  Connected connection(site.provider());
  connection.script(
      "series s 2; series u 1;"
      "procedure plain, in a INTEGER, out b VARCHAR = a, out c NUMERIC = 12, out d INTEGER, return "
      "INTEGER = 7;"
      "procedure twice, in a INTEGER, out b VARCHAR = a, rows s, rows u");
  Statement statement(connection);
  SQLINTEGER input = 42, returned = 0, absent = 0;
  char text[9] = "", decimal[9] = "";
  SQLLEN lengths[4] = {};
  const auto bindOutput = [&](int number, SQLSMALLINT cType, SQLSMALLINT sqlType, void* value,
                              SQLLEN* length) {
    SQLBindParameter(statement, number, SQL_PARAM_OUTPUT, cType, sqlType, 8, sqlType == SQL_NUMERIC,
                     value, 9, length);
  };
  bindOutput(1, SQL_C_LONG, SQL_INTEGER, &returned, lengths);
  statement.bind(2, &input);
  bindOutput(3, SQL_C_CHAR, SQL_VARCHAR, text, lengths + 1);
  bindOutput(4, SQL_C_CHAR, SQL_NUMERIC, decimal, lengths + 2);
  bindOutput(5, SQL_C_LONG, SQL_INTEGER, &absent, lengths + 3);
  ASSERT_EQ(statement.run("{? = CALL plain(?, ?, ?, ?)}"), "ok") << statement.message();
  EXPECT_EQ(std::to_string(returned) + ' ' + text + ' ' + decimal, "7 42 12.0");
  EXPECT_EQ(lengths[3], SQL_NULL_DATA);

  SQLFreeStmt(statement, SQL_RESET_PARAMS);
  statement.bind(1, &input);
  bindOutput(2, SQL_C_CHAR, SQL_VARCHAR, text, lengths);
  ASSERT_EQ(statement.prepare("{CALL twice(?, ?)}"), "ok");
  for (int execution = 0; execution < 2; ++execution) {
    ++input;
    ASSERT_EQ(statement.execute(), "ok") << statement.message();
    EXPECT_EQ(statement.rows(), "0,0,row 0,0;1,0,row 1,.25");
    EXPECT_EQ(statement(SQLMoreResults(statement)), "ok");
    EXPECT_EQ(statement.rows(), "0,0,row 0,0");
    EXPECT_EQ(statement(SQLMoreResults(statement)), "no data");
    EXPECT_EQ(text, std::to_string(input));
  }
}

TEST(Parameters, EachSetOfAnArrayIsAccountedFor) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (i SMALLINT)");
  char texts[4][6] = {"1", "x", "3", "4"};
  SQLULEN processed = 0;
  SQLUSMALLINT operations[] = {SQL_PARAM_PROCEED, SQL_PARAM_IGNORE, SQL_PARAM_PROCEED,
                               SQL_PARAM_IGNORE},
               statuses[4];
  Statement statement(connection);
  statement.set(SQL_ATTR_PARAMSET_SIZE, 4);
  statement.point(SQL_ATTR_PARAM_OPERATION_PTR, operations);
  statement.point(SQL_ATTR_PARAM_STATUS_PTR, statuses);
  statement.point(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
  statement.bind(1, SQL_C_CHAR, SQL_INTEGER, 0, texts, nullptr, sizeof texts[0]);
  constexpr SQLUSMALLINT kDone = SQL_PARAM_SUCCESS, kUnused = SQL_PARAM_UNUSED;
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (?)"), "ok");
  EXPECT_THAT(statuses, testing::ElementsAre(kDone, kUnused, kDone, kUnused));
  EXPECT_EQ(processed, 4u);

  EXPECT_EQ(statement.run("SELECT i FROM t WHERE i = ?"), "info 01000");
  EXPECT_EQ(statement.rows(), "1");
  statement.close();

  operations[1] = SQL_PARAM_PROCEED;
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (?)"), "error 22018");
  EXPECT_THAT(statuses, testing::ElementsAre(kDone, SQL_PARAM_ERROR, kUnused, kUnused));
  EXPECT_EQ(processed, 2u);
  // The first set to fail counts, whoever refuses it.
  std::ranges::fill(operations, SQL_PARAM_PROCEED);
  std::strcpy(texts[1], "99999");
  std::strcpy(texts[2], "x");
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (?)"), "error 22003");
  EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_NUMBER, 1), 2);
  EXPECT_THAT(statuses, testing::ElementsAre(kDone, SQL_PARAM_ERROR, kUnused, kUnused));
  std::ranges::fill(operations, SQL_PARAM_IGNORE);
  statement.run("INSERT INTO t VALUES (?)");
  EXPECT_EQ(connection.rows("SELECT i FROM t"), "1;3;1;1");
}

TEST(Parameters, ATimeOutCountsOverAllSetsOfAnArray) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (i INTEGER)");
  std::vector<SQLINTEGER> numbers(60'000);
  std::iota(numbers.begin(), numbers.end(), 0);
  std::vector<SQLUSMALLINT> statuses(numbers.size());
  Statement statement(connection);
  statement.set(SQL_ATTR_PARAMSET_SIZE, 3000);
  statement.bind(1, numbers.data());
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (?)"), "ok");
  statement.set(SQL_ATTR_PARAMSET_SIZE, numbers.size());
  statement.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  statement.point(SQL_ATTR_PARAM_STATUS_PTR, statuses.data());
  EXPECT_EQ(statement.run("UPDATE t SET i = -1 WHERE i = ?"), "error HYT00");
  // Those that took effect are reported.
  const auto done = std::ranges::count(statuses, SQL_PARAM_SUCCESS);
  EXPECT_EQ(statuses[done], SQL_PARAM_ERROR);
  EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t WHERE i = -1"),
            std::to_string(std::min<SQLLEN>(done, 3000)));
}

TEST(Parameters, ANullNeedsNoSizeAndAFailureANewPrepare) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (m NUMERIC(5, 1), p TIMESTAMP)");
  Statement insert(connection);
  SQLLEN null = SQL_NULL_DATA;
  insert.bind(1, SQL_C_CHAR, SQL_NUMERIC, 0, nullptr, &null);
  insert.bind(2, SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 1, nullptr, &null);
  insert.prepare("INSERT INTO t VALUES (?, ?)");
  EXPECT_EQ(insert.execute(), "ok");

  connection.run("DROP TABLE t");
  connection.run("CREATE TABLE t (m NUMERIC(7, 2), p TIMESTAMP)");
  EXPECT_EQ(insert.execute(), "error HY000");
  insert.prepare("INSERT INTO t VALUES (?, ?)");
  EXPECT_EQ(insert.execute(), "ok");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "NULL,NULL");
}

}  // namespace
}  // namespace stack
