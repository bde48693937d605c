// What must be computed and checked anew at each execution of a prepared statement.
#include <gmock/gmock.h>

#include "tests/support/engine_client.h"

namespace {

// Executes statements with ? markers, often one statement several times, and compares what they
// find or store with the expected text. A test fills its own scratch database, prepares a
// Statement, binds values by position from 0 and executes it. The type given to bind() matters as
// much as the text, since it helps to decide whether "2.5" is a number or a word. Where a
// statement is used again, the order of its executions is part of the test, as a value or an error
// from one must not show in the next. The last test has no markers and is about the size of nested
// statements.
TEST(PreparedValues, CallsInValuesSeeEachExecutionsMarkers) {
  support::ScratchDatabase database;
  database.execute("CREATE TABLE t (a VARCHAR(9) NOT NULL)");
  support::Statement insert(database, "INSERT INTO t VALUES (UCASE(?))");
  for (const char* word : {"one", "two"}) {
    // Had UCASE(?) been computed just once, the second row would be ONE as well.
    insert.bind(0, word);
    insert.execute();
  }
  // UCASE of a null is null, so the NOT NULL column has to refuse the result of the call and not
  // only a plain null. The rows read below show that the refused execution added nothing.
  insert.bind(0, std::nullopt);
  EXPECT_THROW(insert.execute(), support::EngineError);
  EXPECT_THAT(database.rows("SELECT * FROM t"), testing::ElementsAre("ONE", "TWO"));
}

TEST(PreparedValues, AMarkerIsComparedByItsTrueValue) {
  support::ScratchDatabase database;
  database.execute("CREATE TABLE t (a INTEGER, day DATE)");
  database.execute("INSERT INTO t VALUES ((2, '2024-01-02'), (3, '2024-01-03'))");
  // A value made to fit the column first would find other rows. 2.5 cut to 2 would equal the first
  // row, and 4294967298 is 2^32 + 2, so its low 32 bits are 2 and no row would be below it. With
  // its time cut off, the noon of January 2 would let that day in.
  const struct {
    std::string condition, value;
    std::vector<std::string> rows;
  } cases[] = {{"a = ?", "2.5", {}},
               {"a = ?", "2.0", {"2"}},
               {"a >= ?", "2.5", {"3"}},
               {"a IN (?, 3)", "2.5", {"3"}},
               {"a < ALL (?, 9)", "2.5", {"2"}},
               {"a < ?", "4294967298", {"2", "3"}},
               {"day >= ?", "2024-01-02 12:00:00", {"3"}}};
  for (const auto& [condition, value, rows] : cases) {
    support::Statement query(database, "SELECT a FROM t WHERE " + condition);
    query.bind(0, value);
    query.execute();
    EXPECT_EQ(query.rows(), rows) << condition << " with " << value;
  }
  // A number after a colon, written in the SQL itself, is refused and doesn't act as a marker.
  EXPECT_THAT(database.errorOf("SELECT a FROM t WHERE a = :1").message,
              testing::HasSubstr("Invalid parameter number :1"));
}

// The one value that `statement` finds or, if it changes the table, leaves in `column`.
std::string outcome(support::ScratchDatabase& db, support::Statement& statement, int16_t type,
                    const std::string& text, const std::string& column) {
  // bind() is inside the try block too, so a value may be refused there or at execution with the
  // same result. Other exceptions pass through, such as the one from at(0) if the table is empty.
  try {
    statement.bind(0, text, type);
    statement.execute();
    // The value comes from a second statement that reads the table after the execution, not from
    // the result of `statement`.
    return db.rows("SELECT " + column + " FROM t").at(0);
  } catch (const support::EngineError& error) {
    return error.sqlState;
  }
}

TEST(PreparedValues, AStoredParameterIsTheNumberThatItSays) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER, m NUMERIC(30, 2), s VARCHAR(30))");
  db.execute("INSERT INTO t VALUES (0, 0, '0')");
  // A result of five digits such as 22003 is an SQLSTATE: 22003 where the number is beyond the
  // column's range, as 3e+09 is for an INTEGER that ends at 2147483647, and 22018 where the text
  // is no number. In a text column, a DOUBLE is written out at 16 digits but keeps its exponent at
  // 1e+16. The fraction of a timestamp shrinks to none, three or six digits, so .250000000 becomes
  // .250.
  const struct {
    std::string column;
    int16_t type;
    const char *text, *stored;
  } kCases[] = {
      {"i", LFDS_TYPE_DOUBLE, "1e+05", "100000"},
      {"i", LFDS_TYPE_DOUBLE, "3e+09", "22003"},
      {"i", LFDS_TYPE_REAL, "nan", "22003"},
      {"m", LFDS_TYPE_DOUBLE, "-inf", "22003"},
      {"m", LFDS_TYPE_DOUBLE, "123456789012345.67", "123456789012345.67"},
      {"m", LFDS_TYPE_DOUBLE, "1.7999999999999998", "1.80"},
      {"s", LFDS_TYPE_DOUBLE, "1e+14", "100000000000000"},
      {"s", LFDS_TYPE_DOUBLE, "4539578763621486", "4539578763621486"},
      {"s", LFDS_TYPE_DOUBLE, "1e+16", "1e+16"},
      {"s", LFDS_TYPE_REAL, "1e-04", "0.0001"},
      {"s", LFDS_TYPE_TIMESTAMP, "2024-02-29 13:05:00.000000000", "2024-02-29 13:05:00"},
      {"s", LFDS_TYPE_TIMESTAMP, "2024-02-29 13:05:00.250000000", "2024-02-29 13:05:00.250"},
      {"s", LFDS_TYPE_TIMESTAMP, "2024-02-29 13:05:00.123456000", "2024-02-29 13:05:00.123456"},
      {"i", LFDS_TYPE_VARCHAR, "12abc", "22018"},
      {"m", LFDS_TYPE_VARCHAR, "1,234", "22018"},
      {"i", LFDS_TYPE_VARCHAR, " 1e3", "1000"},
      {"i", LFDS_TYPE_CHAR, "-0.5", "0"}};
  for (const auto& [column, type, text, stored] : kCases) {
    support::Statement update(db, "UPDATE t SET " + column + " = ?");
    EXPECT_EQ(outcome(db, update, type, text, column), stored) << text;
  }
}

TEST(PreparedValues, ADateOrAWordIsNoNumberToCompareWith) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER, d DOUBLE, m NUMERIC(8, 2))");
  db.execute("INSERT INTO t VALUES (2024, 2024, 2024)");
  for (const std::string column : {"i", "d", "m"}) {
    // One statement serves all values for a column, so those that come after a refused one also
    // show that the refusal left it usable.
    support::Statement query(db, "SELECT i FROM t WHERE " + column + " = ?");
    EXPECT_EQ(outcome(db, query, LFDS_TYPE_DATE, "2024-01-05", column), "22018") << column;
    // Three of these begin with the 2024 that the row holds. A conversion that stopped at the
    // first odd character would take them for a match.
    for (const char* text : {"-", "n/a", "2024-B", "2024-01-05", "2024:00", "", "2.024,00"})
      EXPECT_EQ(outcome(db, query, LFDS_TYPE_VARCHAR, text, column), "22018") << column << text;
    // Only the first four characters are compared, because the NUMERIC(8, 2) column shows its two
    // places as well.
    EXPECT_EQ(outcome(db, query, LFDS_TYPE_INTEGER, "2024", column).substr(0, 4), "2024");
  }
}

TEST(PreparedValues, AnOperandCountsAsItsLiteralWould) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER, m NUMERIC(9, 2), d DATE, r DOUBLE)");
  db.execute("INSERT INTO t VALUES (0, 0, NULL, 0)");
  // The expected and the actual result must start from the same row. After i = i * 3 has made 15
  // of 5, a second run without a reset would give 45.
  const auto reset = [&] { db.execute("UPDATE t SET i = 5, m = 10, d = '2024-02-28', r = 0"); };
  // The parts go before and after the operand, and the column is where the effect shows. In the
  // conditions, i becomes 0 on a match and stays 5 otherwise: m / 5 is 2, so DECODE matches only
  // the operand 2, and 5 * 1.5 = 7.5 is above 7, while 1.5 cut to 1 would give 5.
  for (const auto& [column, before, after] :
       {std::tuple{"i", "i = i * ", ""},
        {"r", "r = m / ", ""},
        {"d", "d = d + ", ""},
        {"r", "r = i * CASE WHEN i = 5 THEN ", " END"},
        {"r", "r = i * ABS(CASE WHEN i = 5 THEN ", " END)"},
        {"r", "r = ABS(i * ", ")"},
        {"r", "r = 7 - IFNULL(CASE WHEN i = 5 THEN ", " END, 1)"},
        {"r", "r = IFNULL(", ", 7)"},
        {"i", "i = 0 WHERE DECODE(m / 5, ", ", 1, 0) = 1"},
        {"r", "r = CASE WHEN i = 0 THEN i ELSE ", " END"},
        {"i", "i = 0 WHERE i * ", " > 7"}}) {
    const std::string start = std::string("UPDATE t SET ") + before;
    // Prepared once for the four values below, so the type of its marker has to change from DOUBLE
    // to INTEGER to CHAR between executions.
    support::Statement update(db, start + "?" + after);
    for (const auto& [type, text] : {std::pair{LFDS_TYPE_DOUBLE, "1.5"},
                                     {LFDS_TYPE_INTEGER, "3"},
                                     {LFDS_TYPE_CHAR, "0.125"},
                                     {LFDS_TYPE_CHAR, "2"}}) {
      reset();
      // The text stands in the SQL without quotes, which makes a number of it even where the
      // marker is bound as CHAR. The engine's own answer to that literal is what the marker has to
      // match.
      db.execute(start + text + after);
      const std::string expected = db.rows(std::string("SELECT ") + column + " FROM t").at(0);
      reset();
      EXPECT_EQ(outcome(db, update, type, text, column), expected) << before << text;
    }
  }

  // A value for which there is no plan leaves the statement as it was.
  support::Statement update(db, "UPDATE t SET i = i * ?");
  reset();
  // An SQLSTATE has five characters, so this asks for some error without naming it. As the failed
  // update leaves i at 5, the next line gets 10 without a reset.
  EXPECT_THAT(outcome(db, update, LFDS_TYPE_DATE, "2024-01-01", "i"), testing::SizeIs(5));
  EXPECT_EQ(outcome(db, update, LFDS_TYPE_INTEGER, "2", "i"), "10");

  // Neither marker has a type of its own in the SQL. The bound types alone make this a date less a
  // number of days.
  support::Statement move(db, "UPDATE t SET d = ? - ?");
  move.bind(0, "2024-02-28", LFDS_TYPE_DATE);
  move.bind(1, "3", LFDS_TYPE_INTEGER);
  move.execute();
  EXPECT_THAT(db.rows("SELECT d FROM t"), testing::ElementsAre("2024-02-25"));

  // Both values come as VARCHAR, for which + could also mean joining. The DATE column that takes
  // the result makes it a date and three days.
  for (const std::string change : {"d = ? + ?", "d = IFNULL(?, d) + ?"}) {
    support::Statement moveByText(db, "UPDATE t SET " + change);
    moveByText.bind(0, "2024-02-01", LFDS_TYPE_VARCHAR);
    moveByText.bind(1, "3", LFDS_TYPE_VARCHAR);
    moveByText.execute();
    EXPECT_THAT(db.rows("SELECT d FROM t"), testing::ElementsAre("2024-02-04")) << change;
  }
}

// Clients differ in whether they send 20, 20.0 or its text.
TEST(PreparedValues, AQuotientOfAMarkerHasPlaces) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER, m NUMERIC(9, 2), r DOUBLE)");
  // A quotient of whole numbers drops its places, but one with a marker must keep them: 12.49 * (1
  // + 20 / 100) is 14.988, stored as 14.99, where 20 / 100 = 0 would leave 12.49. Columns keep
  // their own rule beside it. In i / 100 + ? / 100 the first part is 7 / 100 = 0, so the sum is
  // 0.19 and not 0.26.
  for (const auto& [change, value, column, expected] :
       {std::tuple{"m = m * (1 + ? / 100)", "20", "m", "14.99"},
        {"m = i / 100 + ? / 100", "19", "m", "0.19"},
        {"m = m + ? / 12", "500", "m", "54.16"},
        {"m = ? * i / 100", "50", "m", "3.50"},
        {"m = CASE WHEN i = 7 THEN IFNULL(?, 0) / 100 END", "7", "m", "0.07"},
        {"r = i / ?", "2", "r", "3.5"},
        {"i = i / ?", "2", "i", "3"}}) {
    support::Statement update(db, std::string("UPDATE t SET ") + change);
    // The same number in five forms, with and without places, must give the same result.
    for (const auto& [type, places] : {std::pair{LFDS_TYPE_INTEGER, ""},
                                       {LFDS_TYPE_DOUBLE, ".0"},
                                       {LFDS_TYPE_CHAR, ""},
                                       {LFDS_TYPE_CHAR, ".00"},
                                       {LFDS_TYPE_VARCHAR, ""}}) {
      // The update changes columns that it also reads, so each form gets a new row. The statement
      // stays prepared while the rows are replaced.
      db.execute("DELETE FROM t");
      db.execute("INSERT INTO t VALUES (7, 12.49, 0)");
      EXPECT_EQ(outcome(db, update, type, std::string(value) + places, column), expected)
          << change << type << places;
    }
  }
}

TEST(PreparedValues, MarkersAmongThemselvesHaveTheTypesOfTheirValues) {
  support::ScratchDatabase db;
  // The SELECT has no table, so it yields one row if the condition holds and none if it is false
  // or null.
  const auto isTrue = [&](const std::string& condition, int16_t type, const char* a,
                          const char* b) {
    support::Statement query(db, "SELECT 1 WHERE " + condition);
    query.bind(0, a, type);
    query.bind(1, b, type);
    query.execute();
    return !query.rows().empty();
  };
  // CHAR has to behave like DOUBLE here. As text, "4" and "4.0" would differ, "9" would come after
  // "10", and 2 + 1.5 would be joined to "21.5".
  for (const int16_t type : {LFDS_TYPE_CHAR, LFDS_TYPE_DOUBLE}) {
    EXPECT_TRUE(isTrue("? = ?", type, "4", "4.0")) << type;
    EXPECT_TRUE(isTrue("? < ?", type, "9", "10")) << type;
    EXPECT_TRUE(isTrue("? IN (?, 7)", type, "4", "4.0")) << type;
    EXPECT_TRUE(isTrue("3.5 = ? + ?", type, "2", "1.5")) << type;
    EXPECT_TRUE(isTrue("3 = ? * ?", type, "2", "1.5")) << type;
    // In binary floating point, 3 * 0.1 is slightly more than 0.3, so a plain comparison of
    // doubles would fail.
    EXPECT_TRUE(isTrue("3 * ? = ?", type, "0.1", "0.3")) << type;
    EXPECT_TRUE(isTrue("4.5 = ? + ? + 1", type, "2", "1.5")) << type;
    EXPECT_TRUE(isTrue("2 < CASE WHEN 1 = 1 THEN ? ELSE ABS(?) END", type, "2.5", "1")) << type;
  }
  // With nothing numeric beside them, two VARCHAR markers remain text: "9" sorts after "10", and +
  // joins "2" and "1".
  EXPECT_TRUE(isTrue("? > ?", LFDS_TYPE_VARCHAR, "9", "10"));
  EXPECT_TRUE(isTrue("'21' = ? + ?", LFDS_TYPE_VARCHAR, "2", "1"));
  // Many clients send each number as its text.
  for (const char* condition :
       {"39.5 = ? + ?", "? + ? < 40", "ROUND(? + ?, 0) = 40", "IFNULL(?, 0) + ? = 39.5",
        "CASE 39.5 WHEN ? + ? THEN 1 END = 1", "CAST(? + ? AS NUMERIC(8, 2)) = 39.5",
        "2019.5 = ? || ?", "LENGTH(? + ?) = 6"})
    EXPECT_TRUE(isTrue(condition, LFDS_TYPE_VARCHAR, "20", "19.5")) << condition;
  // These arguments are positions, lengths and counts, so 1 + 2 must be 3. Joined to "12", it
  // would make LEFT return all of 'abcd'.
  for (const char* condition :
       {"LEFT('abcd', ? + ?) = 'abc'", "SUBSTRING('abcd', 2, ? + ?) = 'bcd'",
        "LOCATE('a', 'abab', ? + ?) = 3", "INSERT('abcd', ? + ?, 1, '') = 'abd'",
        "REPEAT('a', ? + ?) = 'aaa'", "DATEADD(DAY, ? + ?, {d '2024-01-01'}) = {d '2024-01-04'}"})
    EXPECT_TRUE(isTrue(condition, LFDS_TYPE_VARCHAR, "1", "2")) << condition;
}

TEST(PreparedValues, AFreeMarkerKeepsAllDigits) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (m NUMERIC(30, 4))");
  // The value has 20 digits. Doubles of this size are 1 apart, so the nearest one is
  // 5521726447525850 and .1574 would be lost.
  db.execute("INSERT INTO t VALUES (5521726447525850.1574)");
  for (const std::string condition : {"m * ? = ?", "IFNULL(m, ?) IN (7, ?)", "m + ? - 1 <= ?",
                                      "CASE WHEN m * ? = ? THEN 1 END = 1"}) {
    support::Statement query(db, "SELECT m FROM t WHERE " + condition);
    // An INTEGER and a CHAR are bound together, and neither may lead the product with m, or the
    // comparison, through a double on one side only.
    query.bind(0, "1", LFDS_TYPE_INTEGER);
    query.bind(1, "5521726447525850.1574", LFDS_TYPE_CHAR);
    query.execute();
    EXPECT_THAT(query.rows(), testing::SizeIs(1)) << condition;
  }
}

// No decimal holds them.
TEST(PreparedValues, ASumTakesWhatAMarkerBrings) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  db.execute("INSERT INTO t VALUES (2)");
  // The rows are 1 and 2, so the sum is three times the marker. 3E300 is far beyond 38 digits, and
  // in plain doubles 0.1 + 0.2 comes out a little above 0.3. HAVING lets the count of 2 through
  // only if the sum is equal.
  for (const auto& [given, sum] : {std::pair("1E300", "3E300"), {"0.1", "0.3"}}) {
    support::Statement query(db, "SELECT COUNT(*) FROM t HAVING SUM(i * ?) = " + std::string(sum));
    query.bind(0, given, LFDS_TYPE_DOUBLE);
    query.execute();
    EXPECT_THAT(query.rows(), testing::ElementsAre("2")) << given;
  }
}

// Given digits are stored as they are, also through a choice, and change nothing beside them.
TEST(PreparedValues, AChoiceStoresWhatIsGiven) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (pay NUMERIC(30, 8), score DOUBLE, zip VARCHAR(10))");
  db.execute("INSERT INTO t VALUES (1, 0.3333333333333333, '1')");
  // Read back from the engine and not written out here, so that later comparisons don't depend on
  // how it prints a DOUBLE.
  const std::string third = db.rows("SELECT score FROM t").at(0);
  // Unlike outcome(), this lets an engine error end the test, since each of these updates has to
  // succeed.
  const auto stored = [&](support::Statement& update, int16_t type, const char* value,
                          const char* column) {
    update.bind(0, value, type);
    update.execute();
    return db.rows(std::string("SELECT ") + column + " FROM t").at(0);
  };
  support::Statement pay(db, "UPDATE t SET pay = IFNULL(?, pay)");
  for (const char* value :
       {"2.50000000", "55217264475258501.50000000", "5521726447525850.12345678"})
    EXPECT_EQ(stored(pay, LFDS_TYPE_CHAR, value, "pay"), value);
  // The 0 is a whole number, yet it must not take the places from the value that is given.
  support::Statement first(db, "UPDATE t SET pay = IFNULL(?, 0)");
  EXPECT_EQ(stored(first, LFDS_TYPE_CHAR, "5521726447525850.12345678", "pay"),
            "5521726447525850.12345678");
  // The marker is in the branch that isn't taken. An empty text is no number, but that must
  // neither fail nor alter the score.
  support::Statement unused(db, "UPDATE t SET score = CASE WHEN 1 = 1 THEN score ELSE ? END");
  EXPECT_EQ(stored(unused, LFDS_TYPE_VARCHAR, "", "score"), third);
  // Read as a number because of the 0 beside it, the code would lose its leading zeros and be
  // stored as 501.
  support::Statement zip(db, "UPDATE t SET zip = IFNULL(?, 0)");
  EXPECT_EQ(stored(zip, LFDS_TYPE_VARCHAR, "00501", "zip"), "00501");
  // The score is about 0.33, so zip keeps what the statement before stored. An INTEGER in the
  // other branch must not make 501 of it.
  support::Statement other(db, "UPDATE t SET zip = CASE WHEN score > 9 THEN ? ELSE zip END");
  EXPECT_EQ(stored(other, LFDS_TYPE_INTEGER, "10115", "zip"), "00501");
  support::Statement beside(db, "UPDATE t SET zip = CASE WHEN score > 9 THEN 10115 ELSE ? END");
  EXPECT_EQ(stored(beside, LFDS_TYPE_VARCHAR, "00502", "zip"), "00502");
  support::Statement date(db,
                          "UPDATE t SET zip = CASE WHEN 1 = 1 THEN ? ELSE {d '2024-01-31'} END");
  EXPECT_EQ(stored(date, LFDS_TYPE_VARCHAR, "2024-02-01", "zip"), "2024-02-01");
  // By now zip holds a date and not '1', so the score is written back to itself. The 17 digits
  // offered in the other branch must not change its own.
  support::Statement score(db, "UPDATE t SET score = CASE WHEN zip = '1' THEN ? ELSE score END");
  EXPECT_EQ(stored(score, LFDS_TYPE_CHAR, "1234567890.1234567", "score"), third);
  // The quotient is about 8.1e-10, of which a decimal with few places would leave only zeros.
  support::Statement quotient(db, "UPDATE t SET score = 1 / ?");
  EXPECT_EQ(stored(quotient, LFDS_TYPE_CHAR, "1234567890.1234567", "score").substr(0, 3), "8.1");
}

// What an execution finds doesn't depend on the values of those before it.
TEST(PreparedValues, MarkersTakeTheTypesOfEachExecution) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (i INTEGER, d DATE)");
  db.execute("INSERT INTO t VALUES (5, '2024-01-31')");
  using Bound = std::pair<std::optional<std::string>, int16_t>;
  // The same text has two types here, as `half` is a CHAR and `text` a VARCHAR. A null is sent as
  // VARCHAR, so its type says nothing about what the marker stands for.
  const Bound null{std::nullopt, LFDS_TYPE_VARCHAR}, half{"2.5", LFDS_TYPE_CHAR},
      text{"2.5", LFDS_TYPE_VARCHAR}, two{"2", LFDS_TYPE_INTEGER}, word{"ab", LFDS_TYPE_VARCHAR},
      none{"", LFDS_TYPE_VARCHAR}, day{"2024-02-01", LFDS_TYPE_DATE},
      noon{"2024-01-31 12:00:00", LFDS_TYPE_TIMESTAMP};
  const struct {
    const char* condition;
    // An inner list is one execution, with a value for each marker in the order of the SQL. Where
    // a first list comes back at the end, it follows others of different types. IFNULL(?, i) / 2
    // shows why: 2.5 gives 1.25, a null leaves 5 / 2 = 2 between whole numbers, and then 2.5 must
    // give 1.25 again.
    std::vector<std::vector<Bound>> trueFor;
  } cases[] = {
      {"i + IFNULL(?, ?) > 7.4", {{half, two}, {text, text}, {null, half}, {text, null}}},
      {"? * IFNULL(ROUND(?, 1), i) = 5", {{two, half}, {half, two}}},
      {"IFNULL(?, i) / 2 IN (1.25, 2)", {{half}, {null}, {half}}},
      {"CASE WHEN i = 5 THEN ? ELSE i END = 2.5", {{half}, {text}}},
      {"DECODE(i / 2e0, ?, 1, 0) = 1", {{half}, {text}}},
      {"? > IFNULL(?, i)", {{{"10", LFDS_TYPE_VARCHAR}, text}}},
      {"IFNULL(CAST(NULL AS INTEGER), ?) = 2.5", {{half}, {text}}},
      {"CONCAT(IFNULL(?, 0), 'x') = '2.50x'", {{{"2.50", LFDS_TYPE_VARCHAR}}}},
      {"DECODE('A12', ?, 1, 0, 2, 3) = 3", {{text}}},
      {"CONCAT('0', i - 3) = ?", {{two}, {{"02", LFDS_TYPE_VARCHAR}}, {two}}},
      {"CASE WHEN i = 5 THEN i ELSE ? END / 2 = ?", {{half, half}, {null, two}, {half, half}}},
      {"? IN (?, ?)", {{word, word, day}, {two, half, two}, {word, day, word}, {day, word, day}}},
      {"d > ? - 2", {{{"2024-02-01", LFDS_TYPE_VARCHAR}}, {day}}},
      {"d > ? * -7 + {d '2024-02-13'}", {{two}}},
      {"d > {d '2024-02-13'} - ? * 7", {{{"2", LFDS_TYPE_VARCHAR}}, {two}, {half}}},
      {"CASE WHEN i = 5 THEN ? ELSE d END > {ts '2024-01-31 11:00:00'}",
       {{{"2024-01-31 12:00:00", LFDS_TYPE_VARCHAR}}, {noon}}},
      {"d >= CASE WHEN ? = '' THEN d ELSE ? END",
       {{none, none}, {{"2024-01-31", LFDS_TYPE_VARCHAR}, {"2024-01-31", LFDS_TYPE_VARCHAR}}}},
      {"? < (d + ?)", {{noon, two}, {day, two}, {noon, two}}},
      {"(? + 4) >= ?", {{day, noon}, {two, half}, {half, text}}},
      {"? NOT BETWEEN (? + 1) AND d", {{noon, null}, {day, null}}},
      {"DATEADD(SQL_TSI_DAY, 1, ?) NOT BETWEEN ? AND (? + 1)",
       {{{"2024-01-30", LFDS_TYPE_VARCHAR}, noon, null}}},
      {"DATEADD(SQL_TSI_DAY, 1, ?) = ?", {{{"2024-01-31", LFDS_TYPE_VARCHAR}, day}}}};
  for (const auto& [condition, trueFor] : cases) {
    // Prepared outside the loop over the executions. A new statement for each run would hide what
    // an earlier one leaves behind.
    support::Statement query(db, std::string("SELECT i FROM t WHERE ") + condition);
    for (size_t run = 0; run < trueFor.size(); ++run) {
      for (size_t i = 0; i < trueFor[run].size(); ++i)
        query.bind(i, trueFor[run][i].first, trueFor[run][i].second);
      query.execute();
      EXPECT_EQ(query.rows().size(), 1) << condition << ", execution " << run;
    }
  }
  // A DOUBLE can't be added to 'a', but a null makes the whole sum null. The second execution
  // succeeds after the first has failed, with the same type bound.
  support::Statement joined(db, "SELECT i FROM t WHERE 'a' + ? IS NULL");
  joined.bind(0, "2.5", LFDS_TYPE_DOUBLE);
  EXPECT_THROW(joined.execute(), support::EngineError);
  joined.bind(0, std::nullopt, LFDS_TYPE_DOUBLE);
  joined.execute();
  EXPECT_EQ(joined.rows().size(), 1);
}

// The comparisons that spell out an IN list or a NOT BETWEEN have one type.
TEST(PreparedValues, AColumnTellsTheTypeOfAllMarkersOfItsCondition) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (r DOUBLE)");
  db.execute("INSERT INTO t VALUES (1.5)");
  // Compared as numbers, 2.0 lies between 1.5 and 12 and equals 2, so no condition holds and no
  // row is found. If the two markers were compared with each other as text, "2.0" would come after
  // "12" and differ from "2", and the row would appear.
  for (const char* condition : {"? NOT BETWEEN r AND ?", "? NOT IN (r, ?)", "? NOT IN (?, r)"}) {
    support::Statement query(db, std::string("SELECT r FROM t WHERE ") + condition);
    query.bind(0, "2.0", LFDS_TYPE_VARCHAR);
    query.bind(1, condition[6] == 'B' ? "12" : "2", LFDS_TYPE_VARCHAR);
    query.execute();
    EXPECT_TRUE(query.rows().empty()) << condition;
  }
}

// The usual way to make a filter optional.
TEST(PreparedValues, ANullMarkerDoesNotChangeWhatStandsInForIt) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (r DOUBLE)");
  // A third has no exact form, so a conversion of r to an integer or a short decimal on one side
  // would break the equality.
  db.execute("INSERT INTO t SELECT 1 / 3e0");
  support::Statement query(db, "SELECT 'found' FROM t WHERE r = IFNULL(?, r)");
  // The null comes before and after the 7, to show that it neither brings its INTEGER type along
  // nor inherits anything from the value between.
  for (const std::optional<std::string>& value : {std::optional<std::string>(), {"7"}, {}}) {
    query.bind(0, value, LFDS_TYPE_INTEGER);
    query.execute();
    EXPECT_EQ(query.rows().size(), value ? 0 : 1);
  }
  // The same for a NULL written in the SQL: DECODE finds no match for 0 and falls back to r, which
  // must keep its digits.
  EXPECT_THAT(db.rows("SELECT 'found' FROM t WHERE r = DECODE(0, 1, NULL, r)"), testing::SizeIs(1));
}

TEST(Preparing, AShortTextCannotStandForAHugeTree) {
  support::ScratchDatabase db;
  db.execute("CREATE TABLE t (a DOUBLE)");
  db.execute("INSERT INTO t VALUES (1)");
  // Wraps the text 30 times, so the SQL grows by a fixed length per level, while what it stands
  // for can multiply.
  const auto nested = [](std::string text, const std::string& before, const std::string& after) {
    for (int level = 0; level < 30; ++level) text = before + text + after;
    return text;
  };
  // An IN list compares its operand with three values, so a copy for each would make 3^30 of the
  // innermost one. Selecting x.* twice doubles the columns at each level, up to 2^30.
  for (const std::string& sql :
       {"SELECT " + nested("a", "CASE WHEN ", " IN (5,6,7) THEN 1 END") + " FROM t",
        nested("SELECT a FROM t", "SELECT x.*, x.* FROM (", ") x")}) {
    EXPECT_EQ(db.errorOf(sql).sqlState, "54001") << sql;
  }
  // Thirty levels alone are no reason to refuse a statement. Here the value doubles at each level,
  // and 2^30 is 1073741824.
  EXPECT_THAT(db.rows(nested("SELECT a FROM t", "SELECT a + a a FROM (", ") x")),
              testing::ElementsAre("1073741824"));
}

}  // namespace
