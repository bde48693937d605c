// What a provider is handed of the conditions, and what it may take over.
#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::HasSubstr;

// Turns the handles a provider receives into short texts, so that a test compares strings instead
// of walking handles. A condition reads as column, operator signs and value, a condition list as
// its conditions with blanks between them, and a set as its lists in parentheses.
class Conditions : public ProbeTest {
 protected:
  void connectWithTables() {
    connect({"CREATE TABLE t (a INTEGER, b INTEGER, s VARCHAR(9), w WVARCHAR(9), d DATE)",
             "CREATE TABLE u (x DOUBLE, y INTEGER)"});
  }

  // Collects a sign for each bit that is set, in the order of the table and not of the bits'
  // values. NOT comes first, so IS NOT NULL reads "!?", and GREATER together with EQUAL reads
  // ">=".
  static std::string operatorText(int op) {
    std::string text;
    // The first element has to name std::pair, because the type of the braced list is deduced from
    // it and the other elements are converted to that type.
    for (const auto& [bit, sign] : {std::pair{SQL_OP_NOT, "!"},
                                    {SQL_OP_SMALLER, "<"},
                                    {SQL_OP_GREATER, ">"},
                                    {SQL_OP_EQUAL, "="},
                                    {SQL_OP_LIKE, "~"},
                                    {SQL_OP_ISNULL, "?"}})
      if (op & bit) text += sign;
    return text;
  }

  // A null list gives "none" while a list without conditions gives an empty text, so the expected
  // strings can tell the two apart.
  static std::string listText(DAM_HSTMT hstmt, DAM_HCONDLIST list) {
    if (!list) return "none";
    std::string text;
    for (DAM_HCOND c = dam_getFirstCond(hstmt, list); c; c = dam_getNextCond(hstmt, list)) {
      int op[2], type[2];
      const void* data[2];
      // A condition has room for two operators and values. The second pair carries the upper bound
      // of a BETWEEN, as in "a>=1,<=10", or the escape character of a LIKE, as in "w~Na!%,!". A
      // null data[1] means that there is no second value.
      EXPECT_EQ(dam_describeCond(c, &op[0], &data[0], &type[0], &op[1], &data[1], &type[1]),
                DAM_SUCCESS);
      text += (text.empty() ? "" : " ") + nameOf(dam_getColInCond(c)) + operatorText(op[0]);
      // IS NULL has no value to show. A comparison with NULL lacks that bit and still goes through
      // shown(), which is how "a=NULL" arises.
      if (!(op[0] & SQL_OP_ISNULL)) text += shown(type[0], data[0]);
      if (data[1]) text += "," + operatorText(op[1]) + shown(type[1], data[1]);
    }
    return text;
  }

  // Takes over the set: it is freed before the text is returned, so a caller must not use the
  // handle afterwards. A null set gives "none" and goes through the same walking and freeing
  // calls.
  static std::string setText(DAM_HSTMT hstmt, DAM_HSET_OF_CONDLIST set) {
    std::string text = set ? "" : "none";
    for (DAM_HCONDLIST list = dam_getFirstCondList(set); list; list = dam_getNextCondList(set))
      text += "(" + listText(hstmt, list) + ")";
    dam_freeSetOfConditionList(set);
    return text;
  }

  // Returns the set for t, with " partial" added when the engine reports that the set doesn't say
  // everything the WHERE clause does. The callback offers no rows for either table, so a subquery
  // on u has an empty result.
  std::string setFor(const std::string& where, int type) {
    std::string text;
    run("SELECT a FROM t WHERE " + where, [&](DAM_HSTMT hstmt) {
      if (tableName(hstmt) != "t") return;
      int partial;
      text = setText(hstmt, dam_getSetOfConditionListsEx(hstmt, type, nullptr, &partial));
      if (partial) text += " partial";
      // The plain call has no way to report a partial set, so it must hand out nothing where the
      // extended call sets the flag.
      EXPECT_TRUE(!partial || !dam_getSetOfConditionLists(hstmt, type, nullptr)) << where;
    });
    return text;
  }
};

// In an intersect set a row must meet every list, and it meets a list by meeting one of its
// conditions. The set may admit too many rows but must not lose one that qualifies.
TEST_F(Conditions, IntersectSetsAdmitEveryRowThatQualifies) {
  connectWithTables();
  // An unusable term may be left out of an AND, as with a + 1 = 2, but it takes a whole OR with
  // it, as with b <> 2.5. Bounds are widened to a value the column can hold: a > 2.5 becomes a >=
  // 2, which lets 2 through, and a time on day 5 becomes d <= day5. With u empty, IN turns into a
  // = NULL, which no row meets, whereas NOT IN holds for every row and leaves its OR without any
  // restriction.
  const char* kCases[][2] = {
      {"a = '1' AND (b < 2 + 3 OR s IS NOT NULL)", "(a=1)(b<5 s!?)"},
      {"a BETWEEN 1 AND 10", "(a>=1,<=10)"},
      {"w LIKE 'a!%' ESCAPE '!'", "(w~Na!%,!)"},
      {"a = NULL", "(a=NULL)"},
      {"a + 1 = 2 AND b = 1", "(b=1)"},
      // Values that the column's type doesn't have.
      {"a > 2.5", "(a>=2)"},
      {"a < -2.5", "(a<=-2)"},
      {"a <> 2.5 AND b < 9999999999 AND s = 'x'", "(s=x)"},
      {"a = 1 OR b <> 2.5", "none"},
      {"d < '2024-01-05 10:00:00'", "(d<=day5)"},
      {"a = ABS(1) + 2", "(a=3)"},
      // IN.
      {"a IN (1, 2) OR b = 3", "(a=1 a=2 b=3)"},
      {"b NOT IN (1, 2) OR a = 5", "(b!=1 a=5)(b!=2 a=5)"},
      {"a IN (SELECT y FROM u) OR b = 1", "(a=NULL b=1)"},
      {"a NOT IN (SELECT y FROM u) OR b = 1", "none"},
  };
  for (const auto& [where, expected] : kCases)
    EXPECT_EQ(setFor(where, SQL_SET_INTERSECT), expected) << where;
  // Without IP_TABLE_SUPPORT_UNION_CONDLIST, which the next test inserts, even a plain a = 1 gives
  // no union set.
  EXPECT_EQ(setFor("a = 1", SQL_SET_UNION), "none partial");
}

// A union set is the other way round: a row must meet all conditions of one list, and any one list
// will do. An IN below an AND therefore needs a list for each of its values.
TEST_F(Conditions, UnionSetsSpellOutInWithinTheLimit) {
  probe().support.insert(IP_TABLE_SUPPORT_UNION_CONDLIST);
  probe().information[IP_INFO_IN_COND_LIST_NORMALIZATION_LIMIT] = 2;
  connectWithTables();
  // Fills u with the given number of rows, y counting up from 0, and returns the set that t is
  // then handed. This needs the subquery to run before t, because its values are part of the
  // conditions.
  auto handedOut = [&](const std::string& where, int values) {
    std::string text;
    run("SELECT a FROM t WHERE " + where, [&](DAM_HSTMT hstmt) {
      for (int i = 0; i < values && tableName(hstmt) == "u"; ++i)
        offer(hstmt, {"0", std::to_string(i).c_str()});
      if (tableName(hstmt) == "t")
        text = setText(hstmt, dam_getSetOfConditionLists(hstmt, SQL_SET_UNION, nullptr));
    });
    return text;
  };
  // Two values are just within the limit of 2 and give two lists; a third value means no set at
  // all. NOT IN puts all its values into one list, so three of them are fine, and with no values
  // it drops out and leaves a = 5.
  EXPECT_EQ(handedOut("a = 5 AND b IN (SELECT y FROM u)", 2), "(a=5 b=0)(a=5 b=1)");
  EXPECT_EQ(handedOut("a = 5 AND b IN (SELECT y FROM u)", 3), "none");
  EXPECT_EQ(handedOut("a = 5 AND b NOT IN (SELECT y FROM u)", 3), "(a=5 b!=0 b!=1 b!=2)");
  EXPECT_EQ(handedOut("a = 5 AND b NOT IN (SELECT y FROM u)", 0), "(a=5)");
  // Leaving b + 1 = 2 out of the AND merely widens the first list, so the set is handed out as
  // partial. In the next case the same term stands alone in an OR, where leaving it out would lose
  // rows, so there is no set. In the last one b > 1.5 is widened to b >= 1.
  EXPECT_EQ(setFor("a = 1 AND b + 1 = 2 OR a = 3", SQL_SET_UNION), "(a=1)(a=3) partial");
  EXPECT_EQ(setFor("a = 1 OR b + 1 = 2", SQL_SET_UNION), "none partial");
  EXPECT_EQ(setFor("a = 1 OR b > 1.5", SQL_SET_UNION), "(a=1)(b>=1) partial");
}

// The provider claims to have applied everything and applies nothing, so the rows that come back
// show which conditions the engine has kept for itself.
TEST_F(Conditions, AClaimCoversOnlyWhatWasHandedOutExactly) {
  connectWithTables();
  // The claim is made in two ways with the same expected rows: list by list through each list's
  // evaluation option, or once for the statement, before the set is fetched.
  for (const bool wholeSet : {false, true}) {
    auto rows = [&](const std::string& where) {
      return run("SELECT a FROM t WHERE " + where, [&](DAM_HSTMT hstmt) {
        if (wholeSet)
          dam_setOption(DAM_STMT_OPTION, hstmt, DAM_STMT_OPTION_SUBQUERY_CONDLISTS,
                        DAM_PROCESSING_OFF);
        DAM_HSET_OF_CONDLIST set = dam_getSetOfConditionLists(hstmt, SQL_SET_INTERSECT, nullptr);
        for (auto list = dam_getFirstCondList(set); list && !wholeSet;
             list = dam_getNextCondList(set))
          dam_setOption(DAM_CONDLIST_OPTION, list, DAM_CONDLIST_OPTION_EVALUATION,
                        DAM_PROCESSING_OFF);
        // Each row has b = 0, so b = 9 would reject all of them if the engine still tested it.
        for (const char* a : {"1", "2", "3"}) offer(hstmt, {a, "0"});
      });
    };
    // a = 2 was handed out exactly, so the claim is believed and all three rows come back. a + 1 =
    // 3 was not handed out and is tested by the engine, which leaves 2. a > 2.5 went out as a >=
    // 2, so the engine tests it again and leaves 3.
    EXPECT_EQ(rows("a = 2"), (Strings{"1", "2", "3"}));
    EXPECT_EQ(rows("b = 9 AND a + 1 = 3"), Strings{"2"});
    EXPECT_EQ(rows("b = 9 AND a > 2.5"), Strings{"3"});
  }
}

TEST_F(Conditions, IndexesComeWithTheirConditions) {
  connectWithTables();
  database->execute("CREATE INDEX both ON t (a DESC, b DESC)");
  database->execute("CREATE INDEX single ON t (a)");
  run("SELECT a FROM t WHERE a IN (1, 2) AND b = 3 AND s > 'k'", [&](DAM_HSTMT hstmt) {
    // The search list holds the conditions on a, and the set fetched below holds what remains, b =
    // 3 and s > 'k'. A restriction list is asked for by column, whose name may be given in either
    // case, and is null for w, which has no condition.
    EXPECT_EQ(listText(hstmt, dam_getSearchList(hstmt)), "a=1 a=2");
    EXPECT_EQ(listText(hstmt, dam_getRestrictionList(hstmt, dam_getCol(hstmt, "S"))), "s>k");
    EXPECT_EQ(listText(hstmt, dam_getRestrictionList(hstmt, dam_getCol(hstmt, "w"))), "none");
    EXPECT_EQ(setText(hstmt, damex_getSetOfConditionLists(hstmt, SQL_SET_INTERSECT)), "(b=3)(s>k)");

    DAM_HINDEX index;
    DAM_WCHAR wideName[DAM_NAME_SIZE];
    ASSERT_EQ(dam_getSearchIndex(hstmt, &index), DAM_SUCCESS);
    dam_describeIndexW(index, nullptr, wideName, nullptr, nullptr, nullptr);
    EXPECT_EQ(std::u16string(wideName), u"single");

    DAM_HSET_OF_CONDLIST set;
    // The search index above was the one on a alone. This call may pick another and overwrites the
    // handle: the index on both columns, with one list for each key to look up, so a IN (1, 2) and
    // b = 3 give two.
    dam_getOptimalIndexAndConditions(hstmt, &index, &set);
    EXPECT_EQ(setText(hstmt, set), "(a=1 b=3)(a=2 b=3)");
    char name[DAM_NAME_SIZE];
    int sequence, collation;
    // The walk has to be started before the next column can be asked for. Sequence numbers count
    // from 1, so the second column reports 2.
    dam_getFirstIndexCol(index);
    dam_describeIndexCol(dam_getNextIndexCol(index), &sequence, name, &collation);
    EXPECT_EQ(std::tuple(sequence, std::string(name), collation),
              std::tuple(2, "b", +SQL_ORDER_DESC));
    EXPECT_FALSE(dam_getNextIndexCol(index));
  });
}

TEST_F(Conditions, EachPassLooksUpWhatAllItsRowsMeet) {
  // The callback runs once for each pass over t, so the text is appended to and a semicolon ends
  // each pass. "(a=1 s=x);(b=2);" stands for two passes with a different lookup in each.
  const auto lookupsFor = [&](const std::string& where) {
    std::string text;
    run("SELECT a FROM t WHERE " + where, [&](DAM_HSTMT hstmt) {
      DAM_HINDEX index;
      DAM_HSET_OF_CONDLIST set;
      dam_getOptimalIndexAndConditions(hstmt, &index, &set);
      text += setText(hstmt, set) + ";";
    });
    return text;
  };
  const auto connectWithIndexes = [&] {
    connectWithTables();
    database->execute("CREATE INDEX wide ON t (a, s, w)");
    database->execute("CREATE UNIQUE INDEX narrow ON t (b)");
  };
  // An OR over differently indexed columns takes a pass for each alternative. The last case below
  // would need four, so it falls back to a single pass without a lookup.
  probe().information[IP_INFO_COND_LIST_NORMALIZATION_LIMIT] = 3;
  connectWithIndexes();
  // An equality is preferred to a range, and with two ranges the choice falls on b, the column of
  // the unique index. Two IN lists on neighbouring columns of one index are multiplied out, 2
  // times 2 keys. No index starts with w, so a = 1 OR w IS NULL has to read the whole table.
  const char* const cases[][2] = {
      {"b > 5 AND a = 1", "(a=1);"},
      {"a > 1 AND b > 5", "(b>5);"},
      {"1 < a AND a <= 5", "(a>1,<=5);"},
      {"a IN (1, 2) AND s IN ('x', 'y')", "(a=1 s=x)(a=2 s=x)(a=1 s=y)(a=2 s=y);"},
      {"a = 1 AND s LIKE 'x%'", "(a=1);"},
      {"(a = 1 OR b = 2) AND s = 'x'", "(a=1 s=x);(b=2);"},
      {"a = 1 OR w IS NULL", "none;"},
      {"a = 1 OR b = 1 OR a = 2 OR b = 2", "none;"},  // more passes than the limit
  };
  for (const auto& [where, lookups] : cases) EXPECT_EQ(lookupsFor(where), lookups) << where;

  // What a filter's bit keeps from the further columns of an index, and only that bit.
  const std::tuple<int, const char*, const char*, const char*> filtered[] = {
      {0x1, "s LIKE 'x%'", "(a=1);", "(a=1 s~x%);"},
      {0x2, "s IS NULL", "(a=1);", "(a=1 s?);"},
      {0x4, "s <> 'x'", "(a=1);", "(a=1 s!=x);"},
      {0x8, "s > 'x' AND w > 'y'", "(a=1 s>x w>Ny);", "(a=1 s>x w>Ny);"},
      {0x8, "s > 'x' AND w < 'y'", "(a=1 s>x);", "(a=1 s>x w<Ny);"},
  };
  for (const auto& [bit, where, with, without] : filtered) {
    // Each row is tried with its bit alone and then with the other three, 0xD for 0x2 for
    // instance. The first must hold the condition back and the second must not, which ties the
    // effect to that one bit.
    for (const int filter : {bit, 0xF & ~bit}) {
      probe().information[IP_INFO_MULTI_COLUMN_INDEX_FILTER] = filter;
      connectWithIndexes();
      EXPECT_EQ(lookupsFor(std::string("a = 1 AND ") + where), filter == bit ? with : without);
    }
  }

  // With no filter bit set the LIKE on s joins the lookup. An OR over s and w still stays out of
  // it, and the pass looks up a = 1 by itself.
  probe().information[IP_INFO_MULTI_COLUMN_INDEX_FILTER] = 0;
  probe().support.insert(IP_TABLE_SUPPORT_UNION_CONDLIST);
  connectWithIndexes();
  EXPECT_EQ(lookupsFor("a = 1 AND s LIKE 'x%'"), "(a=1 s~x%);");
  EXPECT_EQ(lookupsFor("a = 1 AND (s = 'x' OR w IS NULL)"), "(a=1);");
}

TEST_F(Conditions, ThePromptShowsThemAsTheProviderWouldGetThem) {
  options.config.verboseMode = "102";
  connectWithTables();
  const std::string typed = database->folder.path() + "/typed";
  platform::replaceFile(typed, "s\nall\n\n");
  // The prompt reads standard input, so the file with the answers takes its place: a column name,
  // "all" and an empty line. The assertion stops the test if that fails, before the prompt could
  // wait for input.
  ASSERT_TRUE(std::freopen(typed.c_str(), "r", stdin));
  testing::internal::CaptureStdout();
  run("SELECT a FROM t WHERE (a BETWEEN 1 AND 9 OR b IS NULL) AND s NOT LIKE 'x%'",
      [](DAM_HSTMT) {});
  const std::string shown = testing::internal::GetCapturedStdout();
  EXPECT_THAT(shown, HasSubstr("Column:<s>\nCondition List:\ns NOT  LIKE 'x%'\n"));
  // The blanks are compared exactly, doubled ones included. BETWEEN appears here as two
  // comparisons joined by AND.
  EXPECT_THAT(
      shown,
      HasSubstr(
          "Condition List:1\n( a >  = 1 AND a <  = 9 ) OR b IS NULL \nAND Condition List:2\n"));
}

// The subquery on u runs first and yields 4 and NULL. The callback for t then goes down from the
// WHERE expression through its condition and right-hand value to the query, and reads those rows
// one by one.
TEST_F(Conditions, AWalkingProviderReadsTheResultOfASubquery) {
  connectWithTables();
  run("SELECT a FROM t WHERE a IN (SELECT y FROM u)", [](DAM_HSTMT hstmt) {
    if (tableName(hstmt) == "u") {
      offer(hstmt, {"0", "4"});
      return offer(hstmt, {"0", nullptr});
    }
    DAM_HLOGEXP where;
    DAM_HCOND in;
    DAM_HVALEXP right;
    DAM_HVAL value;
    DAM_HQUERY query;
    dam_getTableSearchExp(hstmt, 0, &where, nullptr, nullptr, nullptr);
    damex_describeLogicExp(where, nullptr, nullptr, nullptr, &in);
    damex_describeCond(in, nullptr, nullptr, &right, nullptr);
    damex_describeValExp(right, nullptr, nullptr, nullptr, nullptr, &value, nullptr, nullptr);
    damex_describeVal(value, nullptr, nullptr, nullptr, nullptr, nullptr, &query);
    int type, length;
    const void* data;
    // Asking for the next value before the first is a failure, not the end of the data. A NULL is
    // a successful read marked by its length, and the end has a code of its own.
    EXPECT_EQ(dam_getQueryNextResultValue(query, &type, &data, &length), DAM_FAILURE);
    ASSERT_EQ(dam_getQueryFirstResultValue(query, &type, &data, &length), DAM_SUCCESS);
    EXPECT_EQ(shown(type, data), "4");
    EXPECT_EQ(dam_getQueryNextResultValue(query, &type, &data, &length), DAM_SUCCESS);
    EXPECT_EQ(length, XO_NULL_DATA);
    EXPECT_EQ(dam_getQueryNextResultValue(query, &type, &data, &length), DAM_NO_DATA_FOUND);
  });
}

TEST_F(Conditions, AProviderCanHaveAValueOrARowTested) {
  connectWithTables();
  run("SELECT a FROM t WHERE a BETWEEN 2 AND 3 OR a IS NULL", [&](DAM_HSTMT hstmt) {
    DAM_HCONDLIST list = dam_getRestrictionList(hstmt, dam_getCol(hstmt, "a"));
    DAM_HCOND between = dam_getFirstCond(hstmt, list), isNull = dam_getNextCond(hstmt, list);
    // With length 1 the value is "3", which lies between 2 and 3. With XO_NTS the whole text
    // counts, and 39 is out of range.
    EXPECT_EQ(dam_evaluateColCond(hstmt, between, SQL_CHAR, "39", 1), DAM_TRUE);
    EXPECT_EQ(dam_evaluateColCond(hstmt, between, SQL_CHAR, "39", XO_NTS), DAM_FALSE);
    EXPECT_EQ(dam_evaluateColCond(hstmt, isNull, SQL_INTEGER, nullptr, XO_NULL_DATA), DAM_TRUE);
    // One condition of the list is enough: a NULL passes through IS NULL, while 4 meets neither of
    // the two.
    EXPECT_EQ(dam_isTargetRowForConditionList(hstmt, rowOf(hstmt, {nullptr}), list), DAM_TRUE);
    EXPECT_EQ(dam_isTargetRowForConditionList(hstmt, rowOf(hstmt, {"4"}), list), DAM_FALSE);
  });
  EXPECT_THAT(
      errorsOf("SELECT a FROM t WHERE a = 1",
               [](DAM_HSTMT hstmt) {
                 DAM_HCOND c =
                     dam_getFirstCond(hstmt, dam_getRestrictionList(hstmt, dam_getCol(hstmt, "a")));
                 EXPECT_EQ(dam_evaluateColCond(hstmt, c, SQL_DECIMAL, "1,5", XO_NTS), DAM_ERROR);
                 return DAM_FAILURE;
               }),
      HasSubstr("Invalid numeric literal."));
  EXPECT_THAT(errorsOf("SELECT a FROM t WHERE a BETWEEN 2 AND 3",
                       [](DAM_HSTMT hstmt) {
                         DAM_HCOND c = dam_getFirstCond(
                             hstmt, dam_getRestrictionList(hstmt, dam_getCol(hstmt, "a")));
                         int op, type;
                         const void* data;
                         // A BETWEEN has a second value, so passing null pointers for it is an
                         // error. The callback returns that result, and the message reaches the
                         // application.
                         return dam_describeCond(c, &op, &data, &type, nullptr, nullptr, nullptr);
                       }),
              HasSubstr("Invalid arguments passed for getting RIGHT Value."));
}

TEST_F(Conditions, AnInnerTableGetsTheOuterValuesAndLeavesThemAsTheyAre) {
  connectWithTables();
  Strings handedOut;
  const Strings rows =
      run("SELECT x, a FROM u LEFT OUTER JOIN t ON a < x AND b = y", [&](DAM_HSTMT hstmt) {
        if (tableName(hstmt) == "u") {
          offer(hstmt, {"2.5", "7"});
          return offer(hstmt, {"2", "8"});
        }
        // t is run once for each row of u, with that row's values in its conditions. x = 2.5 gives
        // a <= 2, widened to an integer, and x = 2 gives a < 2 as written.
        handedOut.push_back(
            setText(hstmt, dam_getSetOfConditionLists(hstmt, SQL_SET_INTERSECT, nullptr)));
        int column, op, outerTable, outerColumn, length;
        ASSERT_EQ(dam_describeJoinCond(hstmt, &column, &op, &outerTable, &outerColumn),
                  DAM_SUCCESS);
        EXPECT_EQ(std::tuple(column, op, outerTable, outerColumn),
                  std::tuple(1, +SQL_OP_EQUAL, 0, 1));
        const void* data;
        // Reading x as an integer gives 2 for 2.5 as well. That must not change the outer row,
        // which still has to come back as 2.5 and be compared as 2.5.
        ASSERT_EQ(dam_getJoinColValue(hstmt, dam_getCol(dam_getTableStmt(hstmt, 0), "x"),
                                      SQL_INTEGER, &data, &length),
                  DAM_SUCCESS);
        EXPECT_EQ(shown(SQL_INTEGER, data), "2");
        // The same row is offered both times. It joins the first outer row, as 2 < 2.5 and 7 = 7,
        // but not the second, which comes back with NULL.
        offer(hstmt, {"2", "7"});
      });
  EXPECT_EQ(handedOut, (Strings{"(a<=2)(b=7)", "(a<2)(b=8)"}));
  EXPECT_EQ(rows, (Strings{"2.5|2", "2|NULL"}));
}

TEST_F(Conditions, ABlockJoinHandsOutTheValuesOfTheBlock) {
  probe().support.insert(IP_SUPPORT_BLOCK_JOIN);
  connectWithTables();
  const Strings rows = run("SELECT y, b FROM u LEFT OUTER JOIN t ON a = y", [&](DAM_HSTMT hstmt) {
    if (tableName(hstmt) == "u") {
      for (const char* y : {"1", "2", "1"}) offer(hstmt, {"0", y});
      return;
    }
    // The rows of u are gathered first, so one call for t covers all three and each distinct value
    // of y appears once. The single row offered joins both outer rows with y = 1, even though the
    // list is claimed as evaluated.
    DAM_HCONDLIST list = dam_getRestrictionList(hstmt, dam_getCol(hstmt, "a"));
    EXPECT_EQ(listText(hstmt, list), "a=1 a=2");
    dam_setOption(DAM_CONDLIST_OPTION, list, DAM_CONDLIST_OPTION_EVALUATION, DAM_PROCESSING_OFF);
    offer(hstmt, {"1", "10"});
  });
  EXPECT_THAT(rows, testing::UnorderedElementsAre("1|10", "1|10", "2|NULL"));
}

// The callback runs for u alone and supplies the rows of t along with each row of its own.
// Conditions that need a value from u are not among those handed out for t, which is why b > 5
// stands alone.
TEST_F(Conditions, AProviderMayJoinTheNextTableItself) {
  connectWithTables();
  const Strings rows =
      run("SELECT y, b FROM u LEFT OUTER JOIN t ON a = y AND b > 5", [&](DAM_HSTMT hstmt) {
        ASSERT_EQ(tableName(hstmt), "u");
        DAM_HSTMT next = dam_getNextJoinStmt(hstmt);
        ASSERT_TRUE(next);
        EXPECT_FALSE(dam_getNextJoinStmt(next));
        EXPECT_EQ(setText(next, dam_getSetOfConditionLists(next, SQL_SET_INTERSECT, nullptr)),
                  "(b>5)");
        char name[DAM_NAME_SIZE];
        EXPECT_EQ(dam_describeJoinTable(hstmt, 1, nullptr, nullptr, name, nullptr, nullptr),
                  DAM_SUCCESS);
        EXPECT_STREQ(name, "t");
        EXPECT_EQ(dam_describeJoinTable(hstmt, 2, nullptr, nullptr, name, nullptr, nullptr),
                  DAM_NOT_AVAILABLE);
        DAM_HLOGEXP joins;
        int joinType;
        EXPECT_EQ(dam_getTableSearchExp(hstmt, 1, nullptr, &joinType, &joins, nullptr),
                  DAM_SUCCESS);
        EXPECT_TRUE(joins && joinType == SQL_JOIN_LEFT_OUTER);

        // A row set can be dropped with rows in it, as the first one is. The second is attached to
        // the outer row, which has to happen before that row is added to the table. The engine
        // still tests b > 5, so of 5 and 6 just 6 remains.
        DAM_HROWSET unused = dam_allocRowSet(next), set = dam_allocRowSet(next);
        dam_addRowToRowSet(unused, rowOf(next, {"1", "7"}));
        dam_freeRowSet(unused);
        for (const char* b : {"5", "6"}) dam_addRowToRowSet(set, rowOf(next, {"1", b}));
        DAM_HROW row = rowOf(hstmt, {"0", "1"});
        dam_addJoinRowSet(set, row);
        dam_addRowToTable(hstmt, row);
      });
  EXPECT_EQ(rows, Strings{"1|6"});
}

}  // namespace
