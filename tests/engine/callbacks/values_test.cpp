// Values on their way in from a provider, and out to it.
#include <thread>

#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::HasSubstr;

class Values : public ProbeTest {
 protected:
  // The pairs of a row of INSERT, UPDATE or CALL, each asked for as text.
  static std::string pairsOf(DAM_HSTMT hstmt, DAM_HROW row) {
    std::string text;
    // The statement keeps the position, as the next call takes no row. Two walks over one
    // statement's pairs must therefore not be mixed.
    for (auto pair = dam_getFirstValueSet(hstmt, row); pair; pair = dam_getNextValueSet(hstmt)) {
      const void* data;
      int length;
      EXPECT_EQ(dam_getValueToSet(pair, SQL_VARCHAR, &data, &length), DAM_SUCCESS);
      EXPECT_EQ(length, data ? XO_NTS : XO_NULL_DATA);
      text += nameOf(dam_getColToSet(pair)) + "=" + shown(SQL_VARCHAR, data) + ";";
    }
    return text;
  }
};

TEST_F(Values, AreCheckedAndConvertedOnTheirWayIntoARow) {
  connect(
      {"CREATE TABLE t (i INTEGER NOT NULL, m NUMERIC(9,2), c DECIMAL(9,2), s VARCHAR(9), w "
       "WVARCHAR(9), "
       "d DATE, x VARBINARY(9), l LONGVARCHAR, wl WLONGVARCHAR, lb LONGVARBINARY)"});
  struct Given {
    int type;
    const void* data;
    int length;
  };
  const int32_t seven = 7;
  const int64_t huge = INT64_MAX;
  // In binary this is a little less than 0.99, about 0.98999999999999. Cutting it to two digits
  // would give 0.98, but 0.99 is expected, while the decimal text 1.239 is cut to 1.23.
  const double difference = 100 - 99.01;
  // Months count from 0: month 1 with day 29 is expected as 2024-02-29, and day 30 of it is no
  // date.
  const SqlDateTime leapDay{.day = 29, .month = 1, .year = 2024}, noDay{.day = 30, .month = 1};
  const Given null{SQL_CHAR, nullptr, XO_NULL_DATA};
  // The stores go one after another into the same column of one row. For a plain column the last
  // wins: "1" and then 7 gives 7. For a long one the pieces are joined, ab, ä and c to abäc,
  // though their types differ; a NULL drops what came before, and a piece after a NULL starts
  // afresh. Without any store the column counts as not specified.
  const struct {
    const char* column;
    std::vector<Given> stores;
    const char* outcome;  // the value, or a part of the error
  } kCases[] = {
      {"i", {{SQL_CHAR, "123", 2}}, "12"},
      {"i", {{SQL_CHAR, "1", 1}, {XO_TYPE_COLUMN, &seven, 4}}, "7"},
      {"i", {{SQL_INTEGER, &seven, 2}}, "The length:2 is not valid for data type:4."},
      {"i", {{SQL_INTEGER, nullptr, 4}}, "The length:4 is not valid"},
      {"i", {{SQL_BIGINT, &huge, 8}}, "Numeric value out of range."},
      {"i", {{SQL_CHAR, "x", XO_NTS}}, "Error converting the value for column:i."},
      {"i", {{SQL_DATE, &leapDay, sizeof leapDay}}, "Column Type = 4 and Value Type = 9."},
      {"i", {null}, "NULL value specified for NON-NULLABLE column:i."},
      {"i", {}, "Value for column:i is not specified."},
      {"m", {{SQL_NUMERIC, "1.239", XO_NTS}}, "1.23"},
      {"m", {{SQL_DOUBLE, &difference, 8}}, "0.99"},
      {"m", {{SQL_NUMERIC, "12a", XO_NTS}}, "Invalid numeric literal."},
      {"m", {{SQL_DECIMAL, "1,5", XO_NTS}}, "Invalid numeric literal."},
      {"c", {{SQL_DECIMAL, "1,5", XO_NTS}}, "Invalid numeric literal."},
      {"s", {{SQL_WCHAR, u"äbc", 2}}, "äb"},
      {"s", {{SQL_CHAR, "ab\0c", 4}}, "ab"},
      {"s", {{SQL_LONGVARCHAR, "a", 1}}, "specified as type -1 for a column of type 12."},
      {"w", {{SQL_INTEGER, &seven, 4}}, "7"},
      {"d", {{SQL_TIMESTAMP, &leapDay, sizeof leapDay}}, "2024-02-29"},
      {"d", {{SQL_DATE, &noDay, sizeof noDay}}, "Invalid date/time literal."},
      {"x", {{SQL_BINARY, "\0\1", 2}}, "0x0001"},
      {"l",
       {{SQL_LONGVARCHAR, "ab", XO_NTS}, {SQL_WCHAR, u"ä", XO_NTS}, {SQL_CHAR, "cd", 1}},
       "abäc"},
      {"l", {null, {SQL_CHAR, "a", 1}}, "a"},
      {"l", {{SQL_CHAR, "a", 1}, null}, "NULL"},
      {"wl", {{SQL_WLONGVARCHAR, u"ab", 1}, {SQL_CHAR, "ä", XO_NTS}}, "aä"},
      {"lb", {{SQL_CHAR, "A\0", 2}, {SQL_BINARY, "B", 1}}, "0x410042"},
  };
  for (const auto& c : kCases) {
    probe().run = [&](DAM_HSTMT hstmt, int) -> int {
      DAM_HROW row = dam_allocRow(hstmt);
      for (const auto& [type, data, length] : c.stores)
        if (dam_addValToRow(hstmt, row, dam_getCol(hstmt, c.column), type, data, length))
          return DAM_FAILURE;
      // The copy is added after its source has been freed, so it must hold values of its own.
      DAM_HROW copy = dam_copyRow(hstmt, row);
      dam_freeRow(row);
      return dam_addRowToTable(hstmt, copy);
    };
    try {
      EXPECT_EQ(database->rows(std::string("SELECT ") + c.column + " FROM t"), Strings{c.outcome});
    } catch (const support::EngineError& error) {
      EXPECT_THAT(error.message, HasSubstr(c.outcome));
      // An outcome expected from an error must be longer than 12 bytes. The plain values in the
      // table are shorter, so a case that expects 7 cannot pass through an error that happens to
      // contain a 7.
      EXPECT_GT(std::string_view(c.outcome).size(), 12u) << error.what();
    }
  }
}

// The engine hands the same row out again, whether it was added, rejected or given up.
TEST_F(Values, OfOneRowNeverShowInTheNext) {
  connect({"CREATE TABLE t (a INTEGER, s VARCHAR(9))"});
  for (const char* sql :
       {"SELECT a, s FROM t", "SELECT s FROM t WHERE a > 1", "SELECT a FROM t WHERE s LIKE 'x%'",
        "SELECT a, MAX(s) FROM t GROUP BY a"}) {
    // Under the condition a > 1 the first row is rejected with 1 and accepted with 2.
    for (const char* first : {"1", "2"}) {
      for (const bool givesUp : {false, true}) {
        const std::string errors = errorsOf(sql, [&](DAM_HSTMT hstmt) {
          givesUp ? void(dam_freeRow(rowOf(hstmt, {first, "old"}))) : offer(hstmt, {first, "old"});
          // This row gets a value for a alone. If old were left over from the row before, s would
          // seem to be there and the error would not come.
          return dam_addRowToTable(hstmt, rowOf(hstmt, {"3"}));
        });
        EXPECT_THAT(errors, HasSubstr("is not specified")) << sql << ", after " << first;
      }
    }
  }
  EXPECT_EQ(run("SELECT a, COUNT(s), MAX(s) FROM t GROUP BY a",
                [](DAM_HSTMT hstmt) {
                  offer(hstmt, {"1", "one"});
                  offer(hstmt, {"2", nullptr});
                  offer(hstmt, {"3", "three"});
                }),
            (Strings{"1|1|one", "2|0|NULL", "3|1|three"}));
}

TEST_F(Values, AddingRowsIsAbortedWhenTheTimeIsUpHoweverSlowlyTheyCome) {
  connect({"CREATE TABLE t (a INTEGER)"});
  int status = DAM_SUCCESS;
  probe().run = [&](DAM_HSTMT hstmt, int) {
    // The loop ends when a row is refused. A hundred rows at 50 milliseconds take at least five
    // seconds, so it also ends if the engine never refuses one.
    for (int row = 0; row < 100 && status == DAM_SUCCESS; ++row) {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      status = dam_addRowToTable(hstmt, rowOf(hstmt, {"1"}));
    }
    return DAM_FAILURE;
  };
  const auto expectTimeOut = [&](const char* sql) {
    support::Statement statement(*database, sql);
    LFDS_set_stmt_info(statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 1);
    EXPECT_THAT([&] { statement.execute(); },
                testing::ThrowsMessage<support::EngineError>(HasSubstr("HYT00")));
  };
  // MAX is not known until the last row, so the limit has to be noticed while rows are still being
  // added.
  expectTimeOut("SELECT MAX(a) FROM t");
  EXPECT_EQ(status, DAM_ABORT_OPERATION);

  // A change in portions of which none is the last.
  probe().run = [](DAM_HSTMT, int type) {
    // Each call but the closing one asks to be called again, so nothing but the time limit ends
    // the statement.
    return type == DAM_CLOSE ? DAM_SUCCESS : DAM_RESULT_PENDING;
  };
  expectTimeOut("UPDATE t SET a = 1");
}

TEST_F(Values, WideTextIsNarrowedWhole) {
  connect({"CREATE TABLE t (s VARCHAR(9), unused INTEGER)"});
  EXPECT_EQ(run("SELECT s FROM t",
                [](DAM_HSTMT hstmt) {
                  DAM_HROW row = dam_allocRow(hstmt);
                  // The length counts wide units, so it takes both euro signs and leaves out x.
                  // They become six bytes in UTF-8, which a limit of 2 bytes would cut.
                  dam_addCharValToRow(hstmt, row, dam_getCol(hstmt, "s"), SQL_WCHAR, u"€€x", 2, 0,
                                      0, 0);
                  // A value for a column that the query does not use is accepted, even with type
                  // 77 and a length of -9.
                  EXPECT_EQ(dam_addValToRow(hstmt, row, dam_getCol(hstmt, "unused"), 77, "?", -9),
                            DAM_SUCCESS);
                  dam_addRowToTable(hstmt, row);
                }),
            Strings{"€€"});
}

TEST_F(Values, BrokenUtf8IsSafeInEveryFunction) {
  connect({"CREATE TABLE t (s VARCHAR(9))"});
  // A stray byte and a sequence broken off before its end each count as one character: 80, a, and
  // E2 82 make three. So RIGHT and SUBSTRING give E2 82 unsplit, and UNICODE gives 65533, the
  // replacement character, for the first.
  EXPECT_EQ(run("SELECT LENGTH(s), LEFT(s, 2), RIGHT(s, 1), UCASE(s), SUBSTRING(s, 3, 9), "
                "UNICODE(s) FROM t WHERE s LIKE '_a%'",
                [](DAM_HSTMT hstmt) {
                  // The literal is in two parts because an a straight after \x80 would be read as
                  // a further hexadecimal digit.
                  offer(hstmt, {"\x80"
                                "a\xE2\x82"});
                }),
            Strings{"3|\x80"
                    "a|\xE2\x82|\x80"
                    "A\xE2\x82|\xE2\x82|65533"});
}

TEST_F(Values, AnAliasTakesAValueOfItsOwn) {
  probe().information[IP_INFO_SUPPORT_VALUE_FOR_RESULT_ALIAS] = 1;
  connect({"CREATE TABLE t (s VARCHAR(9))"});
  EXPECT_EQ(run("SELECT s AS one, 5, s AS two FROM t",
                [](DAM_HSTMT hstmt) {
                  DAM_HROW row = rowOf(hstmt, {"plain"});
                  char name[DAM_NAME_SIZE];
                  DAM_HCOL alias;
                  // The flag starts the walk over the aliases of s and is 0 from then on; a result
                  // other than 0 ends it. Each alias gets its own name as its value, so neither
                  // shows plain, and the constant 5 is left alone.
                  for (int first = 1;
                       !dam_describeColResAlias(hstmt, dam_getCol(hstmt, "s"), first, name, &alias);
                       first = 0)
                    dam_addColAliasValToRow(hstmt, row, alias, SQL_CHAR, name, XO_NTS);
                  dam_addRowToTable(hstmt, row);
                }),
            Strings{"one|5|two"});
}

TEST_F(Values, OfInsertAndUpdateComeInPairs) {
  connect({"CREATE TABLE t (a INTEGER, s VARCHAR(9), lb LONGVARBINARY)"});
  Strings seen;
  auto inserts = [&](DAM_HSTMT hstmt) {
    EXPECT_FALSE(dam_getNextInsertRow(hstmt));
    for (DAM_HROW row = dam_getFirstInsertRow(hstmt); row; row = dam_getNextInsertRow(hstmt))
      seen.push_back(pairsOf(hstmt, row));
  };
  run("INSERT INTO t (s, a) VALUES (('x', ABS(2)), (NULL, '3'))", inserts);
  run("UPDATE t SET s = s + '!', a = a * 2", [&](DAM_HSTMT hstmt) {
    EXPECT_FALSE(dam_getFirstInsertRow(hstmt));
    DAM_HROW row = rowOf(hstmt, {"4", "old"});
    // The assignments are worked out from the row as it is now: a is 4, so 8. The row is then
    // changed to 5, and a new update row gives 10; that one has to outlive the row it came from.
    seen.push_back(pairsOf(hstmt, dam_getUpdateRow(hstmt, row)));
    dam_addValToRow(hstmt, row, dam_getCol(hstmt, "a"), SQL_CHAR, "5", XO_NTS);
    DAM_HROW update = dam_getUpdateRow(hstmt, row);
    dam_freeRow(row);
    seen.push_back(pairsOf(hstmt, update));
  });
  EXPECT_EQ(seen, (Strings{"s=x;a=2;", "s=NULL;a=3;", "s=old!;a=8;", "s=old!;a=10;"}));

  EXPECT_THAT(
      errorsOf("INSERT INTO t (lb) SELECT lb FROM t",
               [](DAM_HSTMT hstmt) -> int {
                 int16_t type;
                 dam_getInfo(nullptr, hstmt, DAM_INFO_QUERY_TYPE, &type, sizeof type, nullptr);
                 // The function is called for both halves of the statement: here it supplies the
                 // row to read, and otherwise it takes the values to insert.
                 if (type == DAM_SELECT) {
                   DAM_HROW row = rowOf(hstmt, {"1", "s", "ab"});
                   dam_addValToRow(hstmt, row, dam_getCol(hstmt, "lb"), SQL_BINARY, "c", 1);
                   return dam_addRowToTable(hstmt, row);
                 }
                 DAM_HVALUESET pair = dam_getFirstValueSet(hstmt, dam_getFirstInsertRow(hstmt));
                 const void* data;
                 int length;
                 // The value is ab with c appended, so its three bytes come as two and one.
                 // DAM_RESULT_PENDING says that more is left, and after the end the next request
                 // starts again at the beginning.
                 for (const int size : {2, 1, 2}) {
                   EXPECT_EQ(dam_getValueToSet(pair, SQL_LONGVARBINARY, &data, &length),
                             size == 2 ? DAM_RESULT_PENDING : DAM_SUCCESS);
                   EXPECT_EQ(length, size);
                 }
                 return dam_getValueToSet(pair, SQL_CHAR, &data, &length);
               }),
      HasSubstr("Conversion of data from type:-4 to type:1 is not supported."));
}

// It may copy them into a buffer of that size.
TEST_F(Values, ThatAreLongerThanTheirColumnNeverReachTheProvider) {
  connect({"CREATE TABLE t (s VARCHAR(4), w WVARCHAR(2), x VARBINARY(2))"});
  std::string seen;
  const auto take = [&](DAM_HSTMT hstmt) {
    for (DAM_HROW row = dam_getFirstInsertRow(hstmt); row; row = dam_getNextInsertRow(hstmt))
      seen += pairsOf(hstmt, row);
    return DAM_SUCCESS;
  };
  // The limit of a narrow column is in bytes: ééé has six where four are allowed. In the last
  // statement the first row would fit, but it does not arrive either.
  for (const char* sql :
       {"INSERT INTO t (s) VALUES ('abcde')", "INSERT INTO t (s) VALUES ('ééé')",
        "INSERT INTO t (w) SELECT 'abc'", "INSERT INTO t (s) VALUES (('ab'), ('abcde'))"}) {
    EXPECT_THAT(errorsOf(sql, take), HasSubstr("22001")) << sql;
    EXPECT_EQ(seen, "") << sql;
  }
  // Trailing blanks do not count as too long and are dropped: what remains has four bytes for s
  // and two wide units for w.
  EXPECT_EQ(errorsOf("INSERT INTO t (s, w) VALUES ('éé  ', 'éé ')", take), "");
  EXPECT_EQ(seen, "s=éé;w=éé;");
  EXPECT_THAT(errorsOf("UPDATE t SET s = s + 'e'",
                       [&](DAM_HSTMT hstmt) {
                         return dam_getUpdateRow(hstmt, rowOf(hstmt, {"abcd"})) ? DAM_SUCCESS
                                                                                : DAM_FAILURE;
                       }),
              HasSubstr("22001"));
}

TEST_F(Values, OfAPassThroughInsertAreCheckedOnlyIfAskedForAsRows) {
  probe().support.insert(IP_SUPPORT_PASSTHROUGH_QUERY);
  describeTables({{"t", "a", SQL_INTEGER}});
  connect();
  run("INSERT INTO t VALUES (ABS(2))",
      [](DAM_HSTMT hstmt) { EXPECT_EQ(pairsOf(hstmt, dam_getFirstInsertRow(hstmt)), "a=2;"); });
  // The provider does not ask for the row, so MOD(1, 0) is not worked out and no error comes.
  run("INSERT INTO t VALUES (MOD(1, 0))", [](DAM_HSTMT) {});
  EXPECT_THAT(errorsOf("INSERT INTO t VALUES (MOD(1, 0))",
                       [](DAM_HSTMT hstmt) {
                         // Asking for the row is what brings up the division by zero. The
                         // provider's success does not hide it: the statement fails with 22012.
                         EXPECT_FALSE(dam_getFirstInsertRow(hstmt));
                         return DAM_SUCCESS;
                       }),
              HasSubstr("22012"));
}

// Outside the test because the function that counts with it is a lambda without captures.
int ticks;

TEST_F(Values, ARegisteredFunctionGetsTheRowsValues) {
  probe().registerFunctions = [](XM_TREE tree, DAM_HSCALARLIST functions) {
    dam_add_scalar(tree, functions, "tick", 0, SQL_INTEGER, 0,
                   [](DAM_HSTMT, XM_TREE memory, DAM_HVALEXP_LIST) {
                     return dam_createVal(memory, SQL_INTEGER, &++ticks, XO_NTS);
                   });
    // The name, and the type and text of each argument.
    const auto describe = [](DAM_HSTMT hstmt, XM_TREE memory,
                             DAM_HVALEXP_LIST arguments) -> DAM_HVAL {
      char name[DAM_NAME_SIZE];
      dam_describeScalar(arguments, name, nullptr);
      std::string text = name;
      int type = 0, size = 0;
      dam_describeScalarEx(arguments, nullptr, nullptr, &type, &size, nullptr, nullptr);
      EXPECT_EQ(type, SQL_VARCHAR);
      EXPECT_EQ(size == 99, text == "CONVERT");
      for (auto e = dam_getFirstValExp(arguments); e; e = dam_getNextValExp(arguments)) {
        const void* data;
        int length;
        DAM_HVAL copy;
        if (dam_getValueOfExpEx(memory, arguments, e, SQL_VARCHAR, &data, &length, &copy))
          return nullptr;
        // A function fails by adding an error and returning a null value; the engine then puts its
        // own message after that of the provider.
        if (!data) return dam_addErrorEx(nullptr, hstmt, "22004", 1, "No NULL, please."), nullptr;
        text += " " + std::to_string(dam_getValueTypeOfExp(memory, arguments, e)) + ":" +
                shown(SQL_VARCHAR, data);
        dam_freeVal(copy);
        dam_getValueOfExp(memory, arguments, e, SQL_WVARCHAR, &data, &length);
      }
      return dam_createVal(memory, SQL_VARCHAR, text.c_str(), XO_NTS);
    };
    dam_add_scalar(tree, functions, "comma", 1, SQL_DECIMAL, 0,
                   [](DAM_HSTMT, XM_TREE memory, DAM_HVALEXP_LIST) {
                     return dam_createVal(memory, SQL_DECIMAL, "1,5", XO_NTS);
                   });
    dam_add_scalar(tree, functions, "rate", 1, SQL_NUMERIC, 0,
                   [](DAM_HSTMT, XM_TREE memory, DAM_HVALEXP_LIST) {
                     return dam_createVal(memory, SQL_NUMERIC, "19.875", XO_NTS);
                   });
    // This takes the place of the built-in LEFT. CONVERT is registered twice, told apart by the
    // number of arguments: one goes to describe, three to the function below. With two, as in
    // CONVERT(a, SQL_CHAR), the engine's own conversion stays in use.
    dam_add_scalar(tree, functions, "left", 1, SQL_VARCHAR, -2, describe);
    dam_add_scalarEx(tree, functions, "CONVERT", 0, 1, SQL_VARCHAR, 99, 99, 0, 1, describe);
    dam_add_scalar(tree, functions, "CONVERT", 1, XO_TYPE_ANY, 3,
                   [](DAM_HSTMT, XM_TREE memory, DAM_HVALEXP_LIST arguments) {
                     const void* target;
                     int length;
                     dam_getValueOfExp(memory, arguments, dam_getFirstValExp(arguments),
                                       SQL_VARCHAR, &target, &length);
                     return dam_createVal(memory, SQL_VARCHAR, target, XO_NTS);
                   });
  };
  connect({"CREATE TABLE t (a INTEGER)"});
  ticks = 0;
  auto twoRows = [](DAM_HSTMT hstmt) {
    offer(hstmt, {"5"});
    offer(hstmt, {"6"});
    return DAM_SUCCESS;
  };
  // tick() runs twice for each row, first for CONVERT and then for RIGHT, so the first row shows 1
  // and 2, the second 3 and 4. Types 4 and 12 are INTEGER and VARCHAR: LEFT sees a as 4:5 and the
  // result of CONVERT as 12:CONVERT 4:1.
  EXPECT_EQ(run("SELECT LEFT(a, CONVERT(tick())), CONVERT(a, SQL_CHAR), RIGHT(tick(), 1) FROM t",
                twoRows),
            (Strings{"LEFT 4:5 12:CONVERT 4:1|5|2", "LEFT 4:6 12:CONVERT 4:3|6|4"}));
  // With a style as its third argument, CONVERT gets its type as a text.
  EXPECT_EQ(run("SELECT CONVERT(VARCHAR(20), a, 1) FROM t WHERE a = 5", twoRows),
            Strings{"VARCHAR(20)"});
  EXPECT_THAT(errorsOf("SELECT COMMA()", twoRows), HasSubstr("Invalid numeric literal."));
  EXPECT_EQ(run("SELECT RATE() FROM t WHERE a = 5", twoRows), Strings{"19.87500"});
  EXPECT_THAT(errorsOf("SELECT CONVERT(VARCHAR(a), a, 1) FROM t", twoRows),
              testing::HasSubstr("Invalid input to scalar function convert()"));
  EXPECT_THAT(
      errorsOf("SELECT LEFT(NULL)", twoRows),
      testing::ContainsRegex("22004.*No NULL, please.*Scalar function:LEFT returned error"));
}

TEST_F(Values, AnArrayEndsAtTheElementStoredLast) {
  describeTables({{"t", "v", xo_make_array_type(SQL_INTEGER)}});
  connect();
  auto provide = [](int last) {
    return [=](DAM_HSTMT hstmt) -> int {
      DAM_HCOL column = dam_getCol(hstmt, "v");
      DAM_HARRAY array = dam_allocArray(hstmt, column, 0);
      const int32_t block[] = {20, 30, 40};
      // A block must have the element type: SMALLINT is refused for an INTEGER array.
      EXPECT_EQ(dam_addBlockValuesToArray(hstmt, array, column, 3, 0, SQL_SMALLINT, block, 2),
                DAM_FAILURE);
      dam_addBlockValuesToArray(hstmt, array, column, 3, 1, SQL_INTEGER, block, 4);
      // Positions count from 0 here and from 1 in SQL. The block fills 1 to 3, and this stores its
      // first value, 20, at last. With 4 the array is NULL, 20, 30, 40, 20, so v[3] + 1 is 31;
      // with 1 it ends after two elements, and 30 and 40 are gone.
      if (dam_addValToArray(hstmt, array, column, last, XO_TYPE_COLUMN, block, 4))
        return DAM_FAILURE;
      DAM_HROW row = dam_allocRow(hstmt);
      dam_addValToRow(hstmt, row, column, XO_TYPE_ARRAY, array, 0);
      return dam_addRowToTable(hstmt, row);
    };
  };
  EXPECT_EQ(run("SELECT CARDINALITY(v), v[1], v[3] + 1, v[5] FROM t", provide(4)),
            Strings{"5|NULL|31|20"});
  EXPECT_EQ(run("SELECT CARDINALITY(v) FROM t", provide(1)), Strings{"2"});
  EXPECT_THAT(errorsOf("SELECT v[3] + 1 FROM t", provide(1)), HasSubstr("2202E"));
  // Position 5 would be a sixth element, which is refused when it is stored, so even v[1] cannot
  // be read.
  EXPECT_THAT(errorsOf("SELECT v[1] FROM t", provide(5)), HasSubstr("2202E"));
}

TEST_F(Values, AProcedureReadsItsArguments) {
  probe().support.insert({IP_SUPPORT_DYNAMIC_SCHEMA, IP_TABLE_SUPPORT_PROCEDURE});
  probe().schema = [](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
    if (kind == DAMOBJ_TYPE_PROC)
      dam_add_damobj_proc(tree, list, search, "SCHEMA", "LFUSER", "p", 1, 1, 1, 1, "mine", nullptr);
    if (kind != DAMOBJ_TYPE_PROC_COLUMN) return;
    // In ODBC's numbering 1 is an input parameter and 3 a column of the result, so the procedure
    // takes one value and gives one back.
    for (const auto& [name, role] : {std::pair{"given", 1}, {"result", 3}})
      dam_add_damobj_proc_column(tree, list, search, "SCHEMA", "LFUSER", "p", name, role,
                                 SQL_VARCHAR, "VARCHAR", 30, 30, 0, 0, 1, nullptr, nullptr);
  };
  connect();
  EXPECT_EQ(run("CALL p(12)",
                [](DAM_HSTMT hstmt) {
                  char name[DAM_NAME_SIZE], userData[DAM_TEXT_SIZE];
                  dam_describeProcedure(hstmt, nullptr, nullptr, name, userData);
                  const std::string text = std::string(name) + " " + userData + " " +
                                           pairsOf(hstmt, dam_getInputRow(hstmt));
                  DAM_HROW row = dam_allocRow(hstmt);
                  dam_addValToRow(hstmt, row, dam_getCol(hstmt, "result"), SQL_CHAR, text.c_str(),
                                  XO_NTS);
                  dam_addRowToTable(hstmt, row);
                }),
            Strings{"p mine given=12;"});
}

}  // namespace
