// Bound columns, rowsets, scrolling and SQLGetData.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// Static cursors that the driver scrolls, and those of the row cache.
constexpr const char* kScrolling[] = {"", "With=staticCursorEmulation;Info={44:1,167:0}"};

// The values go into the SQL as they stand, so a string needs its own quotes. Rows keep the order
// of the list: "INTEGER" with "NULL" and "5" gives a table t, its column c and two INSERTs, NULL
// first.
std::string columnOf(const std::string& type, const Lines& values) {
  std::string sql = "CREATE TABLE t (c " + type + ")";
  for (const std::string& value : values) sql += "; INSERT INTO t VALUES (" + value + ")";
  return sql;
}

// Fifteen rows read ten at a time give a full rowset, then one of five rows, then none. The first
// is bound by column and the second by row.
TEST(Fetching, FillsBlocksByColumnAndByRow) {
  Connection connection;
  Statement query(connection);
  SQLINTEGER ids[10];
  char labels[10][20];
  SQLLEN lengths[10];
  SQLUSMALLINT status[10];
  SQLULEN fetched;
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 10);
  query.point(SQL_ATTR_ROW_STATUS_PTR, status);
  query.point(SQL_ATTR_ROWS_FETCHED_PTR, &fetched);
  // For a fixed-size type the buffer length doesn't set the distance between rows. Were 1000 taken
  // for it, the tenth id would land 9000 bytes on, and not in ids[9].
  query.bindColumn(1, SQL_C_DEFAULT, ids, 1000);
  query.bindColumn(4, SQL_C_CHAR, labels, sizeof labels[0], lengths);
  query.run("SELECT * FROM series(15)");
  EXPECT_EQ(query.fetch(), "ok");
  EXPECT_EQ(std::tuple(fetched, ids[9], std::string(labels[9]), lengths[9]),
            std::tuple(10u, 10, "south", 5));
  // After the fetch the driver stands on the tenth row, and without scrolling it can't go back to
  // the first, so single values of this rowset can't be read.
  EXPECT_EQ(query.text(2), "error HY109");
  // `beginFetch` refuses this before it moves the rowset, so the next fetch still continues with
  // row 11.
  EXPECT_EQ(query.fetch(SQL_FETCH_FIRST), "error HY106");

  struct {
    double ratio;
    SQLLEN length;
  } rows[11] = {};
  // The offset is added to every bound address: row i of the rowset, counted from 0, lands in
  // rows[i + 1], and rows[0] stays zero. That is why there are eleven elements for ten rows.
  SQLLEN offset = sizeof rows[0];
  // The old bindings must go before the layout changes, or ids and labels would be written with
  // the distance of `rows` and shifted by its offset.
  SQLFreeStmt(query, SQL_UNBIND);
  query.set(SQL_ATTR_ROW_BIND_TYPE, sizeof rows[0]);
  query.point(SQL_ATTR_ROW_BIND_OFFSET_PTR, &offset);
  query.bindColumn(3, SQL_C_DOUBLE, &rows[0].ratio, 0, &rows[0].length);
  EXPECT_EQ(query.fetch(), "ok");
  // `beginFetch` marks the whole rowset SQL_ROW_NOROW, and the five rows found overwrite only the
  // first five entries. ids[0] would be 11 if column 1 were still bound.
  EXPECT_EQ(std::tuple(fetched, status[4], status[5], ids[0]),
            std::tuple(5u, SQL_ROW_SUCCESS, SQL_ROW_NOROW, 1));
  // The ratio is a quarter of the row's number: 11 gives 2.75 in rows[1], and 15 gives 3.75 in
  // rows[5]. rows[0] and rows[6], on either side, must be untouched.
  EXPECT_EQ(std::tuple(rows[0].length, rows[1].ratio, rows[5].ratio, rows[6].length),
            std::tuple(0, 2.75, 3.75, 0));
  // The first of these looks for row 21 and finds none, which leaves the rowset after the last
  // row. The second stays there, and it too must store a count of 0.
  EXPECT_EQ(query.fetch(), "no data");
  EXPECT_EQ(query.fetch(), "no data");
  EXPECT_EQ(fetched, 0u);
}

TEST(Fetching, ChecksTheBindingsAgainstEveryResult) {
  Connection connection;
  connection.run(
      "CREATE TABLE t (s SMALLINT, d DATE, m DECIMAL(5)); INSERT INTO t VALUES (1, '2020-01-31', "
      "1); INSERT INTO t VALUES (2, NULL, 2)");
  Statement query(connection);
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  // Closing the cursor keeps the bindings, so each new result meets those made before it and has
  // them checked again.
  const auto fetchFrom = [&](const char* sql) {
    query.close();
    query.run(sql);
    return query.fetch();
  };
  // SQL_C_DEFAULT is resolved anew for each result: a SMALLINT takes one word a row, a date three.
  // Six words hold two dates, and words[0] is then the year of the first. The buffer length of 1
  // matters for neither.
  SQLSMALLINT words[6] = {};
  SQLLEN lengths[2];
  query.bindColumn(1, SQL_C_DEFAULT, words, 1, lengths);
  EXPECT_EQ(fetchFrom("SELECT s FROM t"), "ok");
  EXPECT_EQ(words[1], 2);
  EXPECT_EQ(fetchFrom("SELECT d FROM t"), "ok");
  EXPECT_EQ(std::tuple(words[0], lengths[1]), std::tuple(2020, SQL_NULL_DATA));

  SQL_NUMERIC_STRUCT numerics[2];
  query.bindColumn(1, SQL_C_NUMERIC, numerics, 100);
  EXPECT_EQ(fetchFrom("SELECT m FROM t"), "ok");
  // SQL_NUMERIC_STRUCT keeps its number with the lowest byte first, so a 2 of scale 0 is all in
  // val[0].
  EXPECT_EQ(numerics[1].val[0], 2);
  EXPECT_EQ(fetchFrom("SELECT d FROM t"), "error 07006");
  // `prepareBindings` notes the version of the bindings only when all of them pass, so a failed
  // check is made again at the next fetch instead of being taken for done.
  EXPECT_EQ(query.fetch(), "error 07006");
  query.bindColumn(2, SQL_C_SHORT, words);
  EXPECT_EQ(fetchFrom("SELECT m FROM t"), "error 07009");
  // A null address unbinds the column, and `highestBoundColumn` falls back to 1. The refused fetch
  // hadn't moved the cursor, so the same result can still be read.
  query.bindColumn(2, SQL_C_SHORT, nullptr);
  EXPECT_EQ(query.fetch(), "ok");
}

TEST(Fetching, RefusesANegativeBufferLengthInTheDescriptor) {
  Connection connection;
  Statement query(connection);
  char text[8];
  query.bindColumn(1, SQL_C_CHAR, text, sizeof text);
  // `bindCol` would refuse a negative length at once. Set through the descriptor, it gets as far
  // as the fetch, where `prepareBindings` finds the element size below zero.
  SQLSetDescFieldW(query.descriptor(SQL_ATTR_APP_ROW_DESC), 1, SQL_DESC_OCTET_LENGTH, number(-1),
                   0);
  query.run("SELECT 1");
  EXPECT_EQ(query.fetch(), "error HY090");
}

TEST(Fetching, WorkaroundsChangeWhatACTypeMeans) {
  Connection connection("WA=16777216;WA2=2048");
  connection.run(
      "CREATE TABLE t (n NVARCHAR(3), d DATE); INSERT INTO t VALUES ('ab', '2020-01-31')");
  Statement query(connection);
  char text[8];
  SQL_DATE_STRUCT date;
  query.bindColumn(1, SQL_C_DEFAULT, text, sizeof text);
  // SQL_C_DATE is the ODBC 2 code. `bindCol` translates it only for an ODBC 2 application or under
  // the workaround for such date types.
  query.bindColumn(2, SQL_C_DATE, &date);
  query.run("SELECT * FROM t");
  ASSERT_EQ(query.fetch(), "ok");
  // The default type must have been narrow text: in UTF-16 a zero byte would follow the "a", and
  // the result would read "a31".
  EXPECT_EQ(text + std::to_string(date.day), "ab31");
}

TEST(Fetching, KeepsTheDiagnosticsOfEveryFailingRow) {
  Connection connection;
  connection.run(columnOf("VARCHAR(9)", {"1", "999", "1.5", "NULL", "'x'", "'y'"}));
  Statement query(connection);
  signed char values[4];
  SQLUSMALLINT status[4];
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 4);
  query.point(SQL_ATTR_ROW_STATUS_PTR, status);
  query.bindColumn(1, SQL_C_STINYINT, values);
  query.run("SELECT c FROM t");
  // Rows 1 and 3 succeed, so the errors of rows 2 and 4 stay as warnings. 999 doesn't fit a signed
  // byte, 1.5 loses its fraction, and NULL has no indicator to go to.
  EXPECT_EQ(query.fetch(), "info 22003 01S07 22002");
  EXPECT_THAT(status, testing::ElementsAre(SQL_ROW_SUCCESS, SQL_ROW_ERROR,
                                           SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_ERROR));
  // The third record belongs to the fourth row, as row 1 left none. Numbers of rows count from 1
  // within the rowset.
  EXPECT_EQ(std::tuple(query.diagnostic(SQL_DIAG_ROW_NUMBER, 3),
                       query.diagnostic(SQL_DIAG_COLUMN_NUMBER, 3)),
            std::tuple(4, 1));
  EXPECT_THAT(query.message(), HasSubstr("Error in column 1."));
  // Only the rows 'x' and 'y' are left and both fail. With no success in the rowset,
  // `concludeWalk` makes the first of their errors an error again.
  EXPECT_EQ(query.fetch(), "error 22018 22018");

  query.close();
  query.run("SELECT c FROM t WHERE c = 'x'");
  SQLULEN fetched;
  // Here a row whose value merely didn't convert counts as a success, so the only row fails and
  // the function doesn't. The 01S01 comes before the row's own record.
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_NEXT, 0, &fetched, status + 1)),
            "info 01S01 22018");
  // The array given to SQLExtendedFetch takes the place of the one set as the attribute.
  EXPECT_EQ(query.get(SQL_ATTR_ROW_STATUS_PTR), reinterpret_cast<SQLULEN>(status + 1));
  connection.control.fail("fetch", "08S01");
  // A lost connection concerns all rows, so the function fails. The 08S01, an error once more, is
  // listed ahead of the marker that was put before it.
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_NEXT, 0, &fetched, status)),
            "error 08S01 01S01");
}

// The rest of the rowset would pass for rows, or a short one for the end of the result.
TEST(Fetching, FailsAsAWholeWhereTheNextRowCannotBeReached) {
  Connection connection;
  connection.run(columnOf("INTEGER", {"1", "2", "3", "4"}));
  Statement query(connection);
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 3);
  // HYT00 would end the function on any cursor. 22012 would concern a single row, but without
  // scrolling a row that can't be reached ends it too, even after rows that succeeded.
  for (const std::string state : {"HYT00", "22012"}) {
    query.run("SELECT c FROM t");
    connection.control.fail("fetch", state, 1);
    EXPECT_EQ(query.fetch(), "error " + state);
    query.close();
  }
}

TEST(Fetching, NullReachesASeparateIndicator) {
  Connection connection;
  connection.run(columnOf("INTEGER", {"NULL", "5"}));
  Statement query(connection);
  SQLINTEGER value;
  SQLLEN indicator = 7;
  // The length pointer is null and only the indicator is given, whereas SQLBindCol uses one
  // address for both.
  SQLSetDescRec(query.descriptor(SQL_ATTR_APP_ROW_DESC), 1, SQL_C_LONG, 0, 0, 0, 0, &value, nullptr,
                &indicator);
  query.run("SELECT c FROM t");
  // Both rows must write the indicator: NULL replaces the 7 by SQL_NULL_DATA, and the 5 then puts
  // it back to 0.
  for (const SQLLEN expected : {SQL_NULL_DATA, 0}) {
    EXPECT_EQ(query.fetch(), "ok");
    EXPECT_EQ(indicator, expected);
  }
}

TEST(Scrolling, MovesAlikeOnTheDriversRowsAndOnTheCache) {
  // `first` is the number of the rowset's first row and `rows` how many were fetched. Each step
  // starts where the one before it ended, so their order matters.
  struct Step {
    SQLSMALLINT orientation;
    SQLLEN offset;
    const char* outcome;
    int first = 0, rows = 0;
  };
  for (const char* keywords : kScrolling) {
    Connection connection(keywords);
    Statement query(connection);
    SQLINTEGER ids[5];
    SQLULEN fetched, bookmarks[5], bookmark = 0;
    query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    query.set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
    query.set(SQL_ATTR_ROW_ARRAY_SIZE, 5);
    // The limit cuts the 40 rows to 23, and moves from the end count from row 24: the last rowset
    // starts at 24 - 5 = 19, and absolute -2 at 22.
    query.set(SQL_ATTR_MAX_ROWS, 23);
    query.point(SQL_ATTR_ROWS_FETCHED_PTR, &fetched);
    query.bindColumn(0, SQL_C_VARBOOKMARK, bookmarks, sizeof bookmarks[0]);
    query.bindColumn(1, SQL_C_LONG, ids);
    ASSERT_EQ(query.run("SELECT * FROM series(40)"), "ok");
    EXPECT_EQ(query.fetch(SQL_FETCH_BOOKMARK), "error HY111");
    query.point(SQL_ATTR_FETCH_BOOKMARK_PTR, &bookmark);
    // From row 2, a move of -3 would overlap the start, so it begins at row 1 with 01S06. From row
    // 1 the same kind of move goes before the first row and finds no data. Absolute -24 reaches
    // row 0, further back than one rowset, and gives no data either. The extreme offsets are
    // clamped, so that adding them to a row number can't overflow.
    for (const Step& step :
         std::initializer_list<Step>{{SQL_FETCH_PRIOR, 0, "no data"},
                                     {SQL_FETCH_RELATIVE, 2, "ok", 2, 5},
                                     {SQL_FETCH_RELATIVE, -3, "info 01S06", 1, 5},
                                     {SQL_FETCH_PRIOR, 0, "no data"},
                                     {SQL_FETCH_NEXT, 0, "ok", 1, 5},
                                     {SQL_FETCH_RELATIVE, -1, "no data"},
                                     {SQL_FETCH_NEXT, 0, "ok", 1, 5},
                                     {SQL_FETCH_NEXT, 0, "ok", 6, 5},
                                     {SQL_FETCH_BOOKMARK, 3, "ok", 13, 5},
                                     {SQL_FETCH_LAST, 0, "ok", 19, 5},
                                     {SQL_FETCH_NEXT, 0, "no data"},
                                     {SQL_FETCH_RELATIVE, 1, "no data"},
                                     {SQL_FETCH_PRIOR, 0, "ok", 19, 5},
                                     {SQL_FETCH_ABSOLUTE, -2, "ok", 22, 2},
                                     {SQL_FETCH_RELATIVE, INT64_MAX, "no data"},
                                     {SQL_FETCH_RELATIVE, -1, "ok", 23, 1},
                                     {SQL_FETCH_RELATIVE, INT64_MIN, "no data"},
                                     {SQL_FETCH_ABSOLUTE, -24, "no data"},
                                     {SQL_FETCH_ABSOLUTE, 3, "ok", 3, 5},
                                     {SQL_FETCH_PRIOR, 0, "info 01S06", 1, 5}}) {
      SCOPED_TRACE(testing::Message() << keywords << ' ' << step.orientation << ' ' << step.offset);
      EXPECT_EQ(query.fetch(step.orientation, step.offset), step.outcome);
      ASSERT_EQ(static_cast<int>(fetched), step.rows);
      // The buffers still hold an earlier rowset, and the bookmark must stay that of the last row
      // really fetched.
      if (!fetched) continue;
      EXPECT_EQ(std::pair(ids[0], ids[fetched - 1]),
                std::pair(step.first, step.first + step.rows - 1));
      // SQLGetData reads the first row of the rowset, though the driver fetched the last one most
      // recently: `fetchRows` moves it back.
      EXPECT_EQ(query.text(1), std::to_string(step.first));
      // The bookmark step follows the rows 6 to 10, so it starts from 10, and its offset of 3
      // leads to row 13.
      bookmark = bookmarks[fetched - 1];
    }
    // The last step left the rows 1 to 5, so the third of the rowset is also row 3 of the result.
    EXPECT_EQ(query.setPos(3, SQL_POSITION), "ok");
    SQLLEN total;
    query.point(odbc::kAttrResultRowCount, &total);
    EXPECT_EQ(std::tuple(total, query.get(SQL_ATTR_ROW_NUMBER), query.text(0), query.text(2)),
              std::tuple(23, 3u, "3", "21"));
  }
}

TEST(Scrolling, MayHideTheNumbersOfTheRows) {
  Connection connection("WA2=524288");
  Statement query(connection);
  query.run("SELECT * FROM series(9)");
  EXPECT_EQ(query.fetch(), "ok");
  // The unknown row number is negative, and the attribute is read as an unsigned value, hence the
  // cast.
  EXPECT_EQ(static_cast<SQLLEN>(query.get(SQL_ATTR_ROW_NUMBER)), SQL_ROW_NUMBER_UNKNOWN);
}

TEST(Scrolling, LeavesBookmarksToADriverThatHasThem) {
  Connection connection("Info=167:15");
  Statement query(connection);
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
  SQLLEN bookmark = 0;
  query.bindColumn(0, SQL_C_VARBOOKMARK, &bookmark, sizeof bookmark);
  query.point(SQL_ATTR_FETCH_BOOKMARK_PTR, &bookmark);
  query.run("SELECT * FROM series(9)");
  EXPECT_EQ(query.fetch(SQL_FETCH_ABSOLUTE, 4), "ok");
  // The bound variable is also the bookmark to fetch by, and after row 4 it holds that row's. This
  // driver's bookmarks aren't row numbers: row 6 has 1006. `moveRowset` therefore leaves the move
  // to the driver, since a start at row 1006 would find nothing among nine rows.
  EXPECT_EQ(query.fetch(SQL_FETCH_BOOKMARK, 2), "ok");
  EXPECT_EQ(std::tuple(bookmark, query.text(0), query.text(1)), std::tuple(1006, "1006", "6"));
}

TEST(Scrolling, CountsRowsWithFewProbes) {
  // 1023 and 1024 lie on both sides of a power of two, where doubling just misses and just hits
  // the last row.
  for (const int rows : {0, 1, 2, 1023, 1024, 1000000}) {
    Connection connection;
    Statement query(connection);
    query.set(SQL_ATTR_CURSOR_SCROLLABLE, SQL_SCROLLABLE);
    query.run("SELECT * FROM series(" + std::to_string(rows) + ")");
    query.fetch(SQL_FETCH_LAST);
    EXPECT_EQ(query.text(1), rows ? std::to_string(rows) : "error 24000");
    // A million rows take 21 probes to double up to 1048576, the first row missing, and 19 more to
    // halve the gap of 524288. The fetch itself comes on top of these 40.
    EXPECT_LT(connection.control.take("fetchAt").size(), 45u);
  }
}

TEST(RowCache, GivesEveryTypeAsTheDriverDoesAndCutsLongValues) {
  Lines results;
  for (const std::string keywords : kScrolling) {
    Connection connection(keywords + (keywords.empty() ? "" : ";") + "SCLCBL=81");
    connection.run(
        "CREATE TABLE t (a BIGINT UNSIGNED, b DECIMAL(9,3), c REAL, d TIMESTAMP, e NVARCHAR(9), f "
        "VARBINARY(3), g GUID, h TINYINT UNSIGNED, i CLOB);"
        "INSERT INTO t VALUES ('18446744073709551615', '-0.05', 1.5, '2020-01-31 01:02:03.25', "
        "'é😀', '00FF',"
        " '{01234567-89AB-CDEF-0123-456789ABCDEF}', 200, ''); INSERT INTO t (a) VALUES (NULL)");
    // Set on the connection, it also holds for the statement below, which sets no cursor type
    // itself.
    connection.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    results.push_back(connection.rows("SELECT * FROM t"));
    // The rest concerns the cache alone; the driver's own cursor serves only for the comparison.
    if (keywords.empty()) continue;

    std::string text;
    while (text.size() < 600) text += "é";
    connection.run(columnOf("CLOB", {"'" + text + "'"}));
    Statement query(connection);
    char buffer[1000];
    query.bindColumn(1, SQL_C_CHAR, buffer, sizeof buffer);
    query.run("SELECT c FROM t");
    EXPECT_EQ(query.diagnostic(SQL_DIAG_CURSOR_ROW_COUNT), 1);
    EXPECT_EQ(query.fetch(), "info HY000");
    // The 80 bytes are forty whole letters of two bytes each; one byte more would be half a
    // letter. The cut is told by a warning, and the row still succeeds.
    EXPECT_EQ(buffer, text.substr(0, 80));
    // More than its files keep in memory.
    query.close();
    query.run("SELECT * FROM series(5000)");
    // Column 1 is still bound to the buffer, so the row's number arrives there as text.
    query.fetch(SQL_FETCH_ABSOLUTE, 1234);
    EXPECT_STREQ(buffer, "1234");
  }
  // Equal results could both be wrong, so one is checked against known text: the largest unsigned
  // number keeps all its digits, and -0.05 with scale 3 reads "-.050".
  EXPECT_THAT(results[0], HasSubstr("18446744073709551615,-.050,1.5,"));
  EXPECT_EQ(results[0], results[1]);
}

// Reads a column in pieces into a buffer of exactly `capacity` bytes, until there is no more data.
std::string inPieces(Statement& query, SQLSMALLINT cType, size_t capacity) {
  const size_t terminator = cType == SQL_C_WCHAR ? 2 : cType == SQL_C_CHAR;
  // The bytes of data that fit in one piece. Wide text uses whole units only: a capacity of 7 less
  // the terminator leaves 5, of which 4 are used.
  const size_t room = (capacity - terminator) & (terminator == 2 ? ~1 : ~0);
  std::string all;
  // The first outcome only lets the loop begin. 01004 means that more follows, and "ok" comes with
  // the last piece.
  for (std::string outcome = "info 01004"; outcome != "ok";) {
    std::vector<char> buffer(capacity, '#');
    SQLLEN length;
    outcome = query(SQLGetData(query, 1, cType, buffer.data(), capacity, &length));
    // An unexpected outcome is joined to the text, so that the caller's comparison shows it. The
    // limit ends a loop in which the data never runs out.
    if ((outcome != "ok" && outcome != "info 01004") || all.size() > 1000) return all + outcome;
    // The length tells what was left before this call, not what was delivered: ten bytes read with
    // room for 6 report 10 and then 4. Each piece must be full, even where it splits a character:
    // at capacity 7 the second wide piece ends between the two halves of the emoji.
    const size_t size = std::min<size_t>(length, room);
    all.append(buffer.data(), size);
    EXPECT_EQ(std::string(buffer.data() + size, terminator), std::string(terminator, 0));
  }
  EXPECT_EQ(query.text(1), "no data");
  // c_str() adds one zero byte, and the end of wide text needs two.
  return cType == SQL_C_WCHAR ? narrow(reinterpret_cast<const SQLWCHAR*>((all + '\0').c_str()))
                              : all;
}

TEST(GetData, PiecesJoinToTheValue) {
  struct Case {
    const char *type, *value;
    SQLSMALLINT cType;
    SQLULEN maxLength;
    const char* joined;
  };
  for (const Case& c :
       std::initializer_list<Case>{{"CLOB", "'aé€😀bcdef'", SQL_C_CHAR, 0, "aé€😀bcdef"},
                                   {"CLOB", "'aé€😀bcdef'", SQL_C_WCHAR, 0, "aé€😀bcdef"},
                                   {"BLOB", "'4142434445'", SQL_C_BINARY, 0, "ABCDE"},
                                   {"BLOB", "'4142434445'", SQL_C_WCHAR, 0, "4142434445"},
                                   {"CLOB", "'abcdefghij'", SQL_C_CHAR, 8, "abcdefgh"},
                                   {"NCLOB", "'abcdefghij'", SQL_C_WCHAR, 9, "abcd"},
                                   {"BLOB", "'4142434445'", SQL_C_CHAR, 3, "414243"},
                                   {"VARCHAR(10)", "'abcdefghij'", SQL_C_CHAR, 3, "abcdefghij"}}) {
    for (const char* keywords : kScrolling) {
      Connection connection(keywords);
      connection.run(columnOf(c.type, {c.value}));
      Statement query(connection);
      query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
      // The limit counts bytes, before binary data becomes hex digits: 3 bytes of the BLOB give
      // "414243". For wide text 9 bytes hold only four whole characters. The VARCHAR isn't a long
      // type and stays uncut.
      query.set(SQL_ATTR_MAX_LENGTH, c.maxLength);
      query.run("SELECT c FROM t");
      for (const size_t capacity : {7, 11, 99}) {
        // Fetching the same row again starts its value from the beginning, which needs a cursor
        // that scrolls.
        query.fetch(SQL_FETCH_FIRST);
        EXPECT_EQ(inPieces(query, c.cType, capacity), c.joined)
            << c.type << ' ' << c.cType << ' ' << capacity;
      }
    }
  }
}

TEST(GetData, KeepsToItsRules) {
  Connection connection("Info=81:0");
  connection.run(
      "CREATE TABLE t (a VARCHAR(9), b INTEGER, m DECIMAL(9,4), s CLOB); INSERT INTO t VALUES "
      "('a', 1, 1.2345, 'long text')");
  Statement query(connection);
  SQLINTEGER bound;
  char text[4];
  SQLLEN length;
  const auto read = [&](int column, SQLSMALLINT cType, SQLLEN capacity = sizeof text) {
    return query(SQLGetData(query, column, cType, text, capacity, &length));
  };
  query.bindColumn(2, SQL_C_LONG, &bound);
  query.run("SELECT * FROM t");
  query.fetch();
  // Bookmarks are off, column 1 lies before the bound column, 2 is bound itself, and the result
  // has only four columns.
  for (const int column : {0, 1, 2, 5})
    EXPECT_EQ(read(column, SQL_C_CHAR), "error 07009") << column;
  EXPECT_EQ(read(3, SQL_C_TYPE_DATE), "error 07006");
  EXPECT_EQ(read(3, SQL_C_CHAR, -1), "error HY090");
  // The two refused calls took nothing from the column, so it can still be read from its start.
  EXPECT_EQ(read(3, SQL_C_CHAR), "info 01004");
  EXPECT_EQ(read(3, SQL_C_CHAR), "no data");  // a number doesn't come in pieces
  EXPECT_EQ(read(4, SQL_C_WCHAR, 0), "info 01004");
  // Nine characters of two bytes, without the terminator. A call with no room only asks for the
  // length, so the column may still be read as another C type afterwards.
  EXPECT_EQ(length, 18);
  EXPECT_EQ(read(4, SQL_C_CHAR), "info 01004");
  // Once a piece has been delivered as text, the rest can't be asked for as binary.
  EXPECT_EQ(read(4, SQL_C_BINARY), "error HY003");
  EXPECT_EQ(read(3, SQL_C_CHAR), "error 07009");
  // The first piece took "lon", and the two refused calls in between didn't lose the place.
  EXPECT_EQ(query.text(4), "g text");
}

TEST(GetData, WorkaroundsChangeEmptyValuesAndLengthProbes) {
  for (const auto& [keywords, expected] : {std::pair{"", SQLLEN{0}},
                                           {"WA=128", SQL_NULL_DATA},
                                           {"WA2=4096", 1},
                                           {"WA2=256;DLDBL=3", 3072}}) {
    Connection connection(keywords);
    connection.run(columnOf("CLOB", {"''"}));
    Statement query(connection);
    query.run("SELECT c FROM t");
    query.fetch();
    char byte;
    SQLLEN length;
    // The single byte has room for just the terminator. The outcome is left unchecked, as the
    // settings are told apart by the length alone.
    SQLGetData(query, 1, SQL_C_CHAR, &byte, 1, &length);
    EXPECT_EQ(length, expected) << keywords;
  }
}

}  // namespace
}  // namespace testdriver
