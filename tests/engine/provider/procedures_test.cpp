// Procedures with output values and with several results, and long values in both directions.
#include "tests/engine/provider/fixture.h"

namespace {

// Calls procedures that the connect script declares and checks their parameters, results and
// output values. SetUp() connects with small fetch blocks; the tests then prepare a call, execute
// it, read the current result and move on with next() until it returns LFDS_NO_DATA. outputs()
// opens a separate cursor whose single row holds the output values. The log shows whether the
// provider was called at all and whether a call had to be closed early.
class Procedures : public ProviderTest {
 protected:
  void SetUp() override {
    // Has to be set before connect(). Blocks of 2 make the five rows of s take several fetches.
    options.config.fetchBlockSize = 2;
    connect(
        "mode fetch; series s 5;"
        "procedure echo, in a VARCHAR, out b VARCHAR = a, out c NUMERIC = 1.5, out d DATE, return "
        "INTEGER = 7;"
        "procedure put, in a INTEGER, insert t;"
        "procedure narrower, rows s, omit HALF;"
        "procedure many, in a INTEGER, out b INTEGER = a, rows s, rows e, rows t",
        {"CREATE TABLE t (a INTEGER)", "CREATE TABLE e (x DATE, y DATE)",
         "INSERT INTO t VALUES (9)"});
  }

  int64_t information(Statement& statement, int key) {
    // Starts at -1 so that an answer that was never filled in cannot pass for 0 or 1.
    int64_t answer = -1;
    statement.check(
        api().LFDS_get_stmt_info(statement.handle(), key, nullptr, 0, nullptr, &answer));
    return answer;
  }
  Strings outputs(Statement& statement) {
    statement.check(api().LFDS_open_output_cursor(statement.handle(), nullptr));
    return statement.rows();
  }
  // Hands back the status unchecked, because LFDS_NO_DATA is an expected answer at the last
  // result.
  LFDS_STATUS next(Statement& statement) {
    return api().LFDS_open_next_cursor(statement.handle(), nullptr);
  }
};
ON_BOTH_WIDTHS(Procedures);

TEST_P(Procedures, OutputValuesComeAsOneRow) {
  Statement call(*database, "{? = CALL echo(?, ?, ?, ?)}");
  std::string kinds;
  // Parameters are numbered from 1 here, while bind() counts from 0. The kinds follow the
  // declaration: 5 for the return value, 1 for the input a, 4 for the outputs b, c and d.
  for (int number = 1; number <= 5; ++number) {
    int16_t kind = 0;
    api().LFDS_get_paramspec(call.handle(), number, nullptr, nullptr, nullptr, nullptr, nullptr,
                             &kind);
    kinds += std::to_string(kind);
  }
  EXPECT_EQ(kinds, "51444");
  // The prepared call already announces its output values, but opening their cursor before
  // execution is an error, not LFDS_NO_DATA.
  EXPECT_EQ(information(call, LFDS_STMT_INFO_OUTPUT_RESULT_SET_AVAILABLE), 1);
  EXPECT_EQ(api().LFDS_open_output_cursor(call.handle(), nullptr), LFDS_ERROR);
  for (const std::string text : {"\u00e9t\u00e9", "again"}) {
    call.bind(1, text);
    call.execute();
    // The row holds the return value 7, then b copied from a, c at its scale of two, and d, which
    // was given no value and so is NULL.
    EXPECT_THAT(outputs(call), ElementsAre("7|" + text + "|1.50|NULL"));
  }

  call.prepare("{CALL echo('x', ?, ?, ?)}");
  call.execute();
  // Without "? =" the return value keeps its place in the row but is NULL.
  EXPECT_THAT(outputs(call), ElementsAre("NULL|x|1.50|NULL"));

  call.prepare("{CALL put(3)}");
  // The 1 is the row that put inserts. A procedure with neither output values nor results answers
  // LFDS_NO_DATA for both cursors rather than failing.
  EXPECT_EQ(call.execute(), 1);
  EXPECT_EQ(api().LFDS_open_output_cursor(call.handle(), nullptr), LFDS_NO_DATA);
  EXPECT_EQ(next(call), LFDS_NO_DATA);
}

TEST_P(Procedures, WrongCallsAreRefused) {
  for (const auto& [sql, error] : {std::pair{"{CALL nothing}", "nothing"},
                                   {"{CALL put}", "number of input parameters"},
                                   {"{? = CALL put(1)}", "return"},
                                   {"{CALL put('x')}", "column:a"}}) {
    EXPECT_THAT(errorOf(sql), HasSubstr(error)) << sql;
  }
  // All four calls are refused before the provider is called, including the one whose 'x' does not
  // fit the INTEGER parameter.
  EXPECT_THAT(events({"call"}), IsEmpty());
}

TEST_P(Procedures, EachResultHasColumnsOfItsOwn) {
  Statement call(*database, "{CALL many(4, ?)}");
  // The second execution must start again at the first result with its four columns, although the
  // first one ended at a result with a single column.
  for (int execution = 0; execution < 2; ++execution) {
    call.execute();
    EXPECT_EQ(call.columnCount(), 4);
    EXPECT_EQ(call.rows().back(), "4|2|row 4|1");
    EXPECT_EQ(information(call, LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE), 1);
    ASSERT_EQ(next(call), LFDS_SUCCESS);
    EXPECT_EQ(call.columnCount(), 2);
    // e has no rows, yet it is a result of its own with two columns and is not skipped.
    EXPECT_THAT(call.rows(), IsEmpty());
    ASSERT_EQ(next(call), LFDS_SUCCESS);
    EXPECT_THAT(call.rows(), ElementsAre("9"));
    EXPECT_EQ(next(call), LFDS_NO_DATA);
    // The output values can still be read after the last result. b was declared as a copy of a,
    // hence 4.
    EXPECT_THAT(outputs(call), ElementsAre("4"));
  }
  // A call whose results have all been read needs no close from the engine; compare the next test.
  EXPECT_THAT(events({"close"}), IsEmpty());
}

TEST_P(Procedures, AResultMayBeLeftBeforeItsEnd) {
  Statement call(*database, "{CALL many(4, ?)}");
  call.execute();
  // Fetches one of the five rows; moving on drops the other four.
  ASSERT_TRUE(call.fetch());
  ASSERT_EQ(next(call), LFDS_SUCCESS);
  EXPECT_EQ(call.columnCount(), 2);
  call.check(api().LFDS_close_cursor(call.handle()));
  // The cursor was closed with the result of t still to come, so the provider is told to end the
  // call.
  EXPECT_THAT(events({"close"}), ElementsAre("close many"));

  // Maximum rows end each result, and hide none.
  call.prepare("{CALL many(4, ?)}");
  // The limit of 1 cuts the first result from five rows to one, while the following result stays
  // available.
  api().LFDS_set_stmt_info(call.handle(), LFDS_STMT_INFO_MAX_ROWS, nullptr, 0, 1);
  call.execute();
  EXPECT_EQ(call.rows().size(), 1);
  EXPECT_EQ(information(call, LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE), 1);
  EXPECT_EQ(next(call), LFDS_SUCCESS);
}

TEST_P(Procedures, AFailureEndsTheCallAndItCanRunAgain) {
  Statement call(*database, "{CALL many(4, ?)}");
  // The failures cover the stages of a call: the call itself, the description of a result, its
  // opening, and a row in the middle.
  for (const std::string event :
       {"call", "describe s", "result s", "row s, after 3", "describe e", "result t"}) {
    SCOPED_TRACE(event);
    const auto runToEnd = [&] {
      call.execute();
      // The first result is open after execute(), so the loop starts with success. check() throws
      // when moving on fails, and LFDS_NO_DATA ends the loop.
      for (LFDS_STATUS status = LFDS_SUCCESS; status != LFDS_NO_DATA; status = next(call)) {
        call.check(status);
        call.rows();
      }
    };
    // The scripted status comes without a text, so the engine supplies its own message. The
    // failure strikes once, which lets the same call succeed below.
    script("at " + event + ", status 1");
    EXPECT_THAT(runToEnd, testing::ThrowsMessage<support::EngineError>(
                              HasSubstr("No error message was provided")));
    // The failed call is closed and prepared anew before it runs again.
    api().LFDS_close_stmt(call.handle());
    call.prepare("{CALL many(4, ?)}");
    EXPECT_NO_THROW(runToEnd());
  }
}

TEST_P(Procedures, AColumnWithoutAValueLeavesTheResult) {
  Statement call(*database, "{CALL narrower}");
  // The call is described with all four columns of s. Only the execution shows that half has no
  // value, and the rows then hold num, label and quarter.
  EXPECT_EQ(call.columnCount(), 4);
  for (int execution = 0; execution < 2; ++execution) {
    call.execute();
    EXPECT_THAT(call.rows(), ElementsAre("0|row 0|0", "1|row 1|0.25", "2|row 2|0.5", "3|row 3|0.75",
                                         "4|row 4|1"));
  }
}

TEST_P(Procedures, LongValuesTravelInPieces) {
  database->execute("CREATE TABLE l (num INTEGER, c LONGVARCHAR, w WLONGVARCHAR, b LONGVARBINARY)");
  // The 2500 zero bytes print as 5000 hex digits. The text is one byte and then repeats of 2 + 4
  // bytes, so it ends at 1 + 834 * 6 = 5005 bytes.
  std::string text = "x", bytes(2500, '\0'), hex = "0x" + std::string(5000, '0');
  while (text.size() < 5000) text += "\u00e9\U0001F600";  // pieces end inside characters
  Statement insert(*database, "INSERT INTO l VALUES (1, ?, ?, ?)");
  insert.bind(0, text);
  insert.bind(1, text);
  insert.bind(2, bytes, LFDS_TYPE_LONGVARBINARY);
  insert.execute();
  // Reads the long values from the same table that it inserts into.
  database->execute("INSERT INTO l SELECT 2, c, w, b FROM l");
  // c and b are assigned to themselves and w is not mentioned; all three must come through
  // unchanged.
  database->execute("UPDATE l SET c = c, num = 3, b = b WHERE num = 2");
  // An empty text has to stay different from NULL.
  database->execute("INSERT INTO l VALUES (4, '', NULL, 0x01)");
  const std::string values = "|" + text + "|" + text + "|" + hex;
  EXPECT_THAT(rows("SELECT * FROM l ORDER BY num DESC"),
              ElementsAre("4||NULL|0x01", "3" + values, "1" + values));
  // The same long values must also arrive whole through the result of a procedure.
  script("procedure longs, rows l");
  EXPECT_EQ(rows("{CALL longs}").front(), "1" + values);
}

}  // namespace
