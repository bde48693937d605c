// What a provider learns about its statement, down to the whole query tree, and the options it
// sets.
#include <cstring>

#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::HasSubstr;

class Descriptions : public ProbeTest {
 protected:
  void connectWithTables() {
    connect({"CREATE TABLE t (a INTEGER, b INTEGER, s VARCHAR(9), z INTEGER)",
             "CREATE TABLE u (x INTEGER)"});
  }

  // Asks for an answer that is two bytes long and checks that the length says so. The number of
  // the information type is printed on failure, since several tests share this helper.
  static int smallInfo(DAM_HSTMT hstmt, int type) {
    int16_t answer = -1;
    int length;
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, type, &answer, sizeof answer, &length), DAM_SUCCESS)
        << type;
    EXPECT_EQ(length, 2) << type;
    return answer;
  }
};

TEST_F(Descriptions, ColumnsAreWalkedByTheirUse) {
  connectWithTables();
  run("SELECT a, b FROM t other WHERE b = 1 AND s > 'a' /* a hint */", [](DAM_HSTMT hstmt) {
    // The filter is given when the walk starts and the statement remembers the position, so a walk
    // has to be finished before another begins. This is also why asking for the next column
    // without a first one yields nothing.
    auto walk = [&](int filter) {
      std::string names;
      for (DAM_HCOL c = dam_getFirstCol(hstmt, filter); c; c = dam_getNextCol(hstmt))
        names += nameOf(c);
      return names;
    };
    EXPECT_FALSE(dam_getNextCol(hstmt));
    // z is not used by the query and shows up under DAM_COL_ALL alone. b is selected but also
    // stands in the WHERE clause, so a is the sole column that is in the result and nowhere else.
    EXPECT_EQ(
        walk(DAM_COL_ALL) + " " + walk(DAM_COL_IN_CONDITION) + " " + walk(DAM_COL_IN_RESULT_ONLY),
        "absz bs a");
    int count;
    // The count is 3, for a, b and s, although a walk with the same filter finds just a.
    dam_getColCount(hstmt, DAM_COL_IN_RESULT_ONLY, &count);
    EXPECT_EQ(count, 3);
    EXPECT_FALSE(dam_getColByNameAndTypeW(hstmt, u"S", DAM_COL_IN_RESULT));

    DAM_HCOL own = dam_getColW(hstmt, u"S");
    // The column of the statement and the column inside a condition are reached by different
    // routes but compare as equal. A pointer stored through one is found through the other; the
    // address of count merely serves as a recognisable value.
    DAM_HCOL reference =
        dam_getColInCond(dam_getFirstCond(hstmt, dam_getRestrictionList(hstmt, own)));
    EXPECT_TRUE(dam_compareCol(own, reference));
    dam_setIP_hcol(hstmt, reference, &count);
    EXPECT_EQ(dam_getIP_hcol(hstmt, own), &count);
    const DamTypeInfo* type;
    dam_describeColDetail(own, &type, nullptr, nullptr, nullptr);
    EXPECT_EQ(std::tuple(type->type, type->length, type->nullable), std::tuple(SQL_VARCHAR, 9, 1));

    char alias[DAM_NAME_SIZE];
    dam_describeTableCorrelationName(hstmt, alias);
    EXPECT_STREQ(alias, "other");
    // With a single table there is no join to describe, so this fails even for position 0, while
    // the call by process order answers.
    EXPECT_EQ(dam_describeJoinTable(hstmt, 0, nullptr, nullptr, alias, nullptr, nullptr),
              DAM_FAILURE);
    EXPECT_EQ(dam_describeTableByProcessOrder(hstmt, 0, nullptr, nullptr, nullptr, alias, nullptr,
                                              nullptr),
              DAM_SUCCESS);
    EXPECT_THAT(dam_getFirstComment(hstmt), HasSubstr("a hint"));
    EXPECT_FALSE(dam_getNextCommentW(hstmt));
  });
  // A column of the joined statement is not accepted together with the handle of the first one,
  // even though both belong to the same query.
  EXPECT_THAT(errorsOf("SELECT a FROM t, u",
                       [](DAM_HSTMT hstmt) {
                         return dam_setIP_hcol(
                             hstmt, dam_getColByNum(dam_getNextJoinStmt(hstmt), 0), nullptr);
                       }),
              HasSubstr("does not belong to the current table"));
}

TEST_F(Descriptions, InformationKeepsToItsBuffer) {
  connectWithTables();
  const std::string sql = "SELECT a FROM t";
  run(sql, [&](DAM_HSTMT hstmt) {
    int answered = 0, length = 0;
    // Answers of different types are written into this one buffer, so it is aligned for the widest
    // of them.
    alignas(8) char buffer[4096];
    // The range starts below the first type and runs on past those that answer, so unknown numbers
    // must be refused too. A newly supported type changes the expected count.
    for (int type = -1; type < 80; ++type)
      answered +=
          dam_getInfo(probe().connection, hstmt, type, buffer, 2000, &length) == DAM_SUCCESS;
    EXPECT_EQ(answered, 49);
    // The terminator needs room but isn't counted: "joe" takes a buffer of 4 and reports a length
    // of 3.
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_USER, buffer, 3, &length), DAM_FAILURE);
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_USER, buffer, 4, &length), DAM_SUCCESS);
    EXPECT_EQ(std::string(buffer, length), "joe");
    // The query string needs one byte more than other texts and counts one zero byte in its
    // length. For these 15 characters a buffer of 16 is refused, 17 is enough, and the reported
    // length is 16.
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_QUERY_STRING, buffer, sql.size() + 1, &length),
              DAM_FAILURE);
    EXPECT_EQ(dam_getInfo(nullptr, hstmt, DAM_INFO_QUERY_STRING, buffer, sql.size() + 2, &length),
              DAM_SUCCESS);
    EXPECT_EQ(std::string(buffer, length), sql + '\0');
    // The query timeout is asked for without a statement here and is refused, although the buffer
    // is large enough.
    EXPECT_EQ(dam_getInfo(nullptr, nullptr, DAM_INFO_QUERY_TIMEOUT, buffer, 4, &length),
              DAM_FAILURE);
    EXPECT_EQ(smallInfo(hstmt, DAM_INFO_TXN_TYPE), DAM_TXN_AUTOCOMMIT);
    EXPECT_EQ(smallInfo(hstmt, DAM_INFO_NESTED_QUERY), 0);
  });
  EXPECT_EQ(database->rows("SELECT USER()"), Strings{"joe"});
}

TEST_F(Descriptions, MarkersAndHandlesOutlastAnExecution) {
  connectWithTables();
  Strings seen;
  // Takes over the probe's whole callback, since the test has to see both executions of one
  // prepared statement.
  probe().run = [&](DAM_HSTMT hstmt, int) {
    int count, type, length;
    const void* data;
    dam_getParamCount(hstmt, &count);
    // Markers count from 0, so the count itself, 2, is the first number that is out of range.
    EXPECT_EQ(dam_get_param_val(hstmt, count, &type, &data, &length), DAM_ERROR);
    dam_get_param_val(hstmt, 1, &type, &data, &length);
    // The pointer stored below is still null in the first execution. Finding it in the second
    // shows that the statement handle and the memory taken from its tree were kept.
    seen.push_back(shown(type, data) + (dam_getIP_hstmt(hstmt) ? " again" : ""));
    dam_setIP_hstmt(hstmt, _xm_allocItem(dam_getMemTree(hstmt), 1, 0));
    // s = 'k' differs from both bound values, so the result depends on a = ABS(?) alone and has
    // one row each time.
    for (const char* a : {"1", "2"}) offer(hstmt, {a, "0", "k"});
    return DAM_SUCCESS;
  };
  support::Statement statement(*database, "SELECT a FROM t WHERE a = ABS(?) AND s <> ?");
  for (const char* a : {"1", "2"}) {
    statement.bind(0, a);
    statement.bind(1, a);
    statement.execute();
    EXPECT_EQ(statement.rows(), Strings{a});
  }
  EXPECT_EQ(seen, (Strings{"1", "2 again"}));
}

TEST_F(Descriptions, OptionsChangeHowTheEngineComputes) {
  connectWithTables();
  // Each case gives an option, its new value, a query without the word SELECT, and the result
  // before and after the change. The options stay set from case to case, and the order matters:
  // the IN case finds "ab " equal to 'AB' because the case before it left trailing blanks ignored.
  const struct {
    int option, value;
    const char *sql, *before, *after;
  } kCases[] = {
      {DAM_CONN_OPTION_CASE_IN_LIKE, DAM_CIL_IGNORE_NONE, "COUNT(*) FROM t WHERE s LIKE 'A%'", "1",
       "0"},
      {DAM_CONN_OPTION_BLANKS_IN_STRINGS, DAM_BIS_IGNORE_TRAILING, "COUNT(*) FROM t WHERE s = 'ab'",
       "0", "1"},
      {DAM_CONN_OPTION_CASE_IN_STRINGS, DAM_CIS_IGNORE_ALL,
       "COUNT(*) FROM t WHERE s IN ('AB', 'c')", "0", "1"},
      {DAM_CONN_OPTION_NEGATIVE_ZERO_RESULT, DAM_NZR_CONVERT_ALL,
       "CAST(b * -1e0 AS VARCHAR(9)) FROM t", "-0", "0"},
      {DAM_CONN_OPTION_NUMERIC_RESULT, DAM_NR_ROUND_ALL, "CAST(a AS NUMERIC(9,2)) / 3 FROM t",
       "0.666666666666", "0.666666666667"},
  };
  for (const auto& c : kCases) {
    auto result = [&] {
      // All cases compute from one row: a = 2, b = 0 and s = "ab " with a trailing blank. So 0
      // times -1e0 gives the negative zero, and 2 / 3 gives the digits that are cut off or rounded
      // up.
      return run(std::string("SELECT ") + c.sql, [](DAM_HSTMT hstmt) {
        offer(hstmt, {"2", "0", "ab "});
      });
    };
    // Each option starts from the value 2, for which the "before" result is expected, so that a
    // case does not depend on the connection's defaults.
    EXPECT_EQ(dam_setOption(DAM_CONN_OPTION, probe().connection, c.option, 2), DAM_SUCCESS);
    EXPECT_EQ(result(), Strings{c.before}) << c.sql;
    dam_setOption(DAM_CONN_OPTION, probe().connection, c.option, c.value);
    EXPECT_EQ(result(), Strings{c.after}) << c.sql;
  }
  EXPECT_EQ(dam_setOption(4, probe().connection, 1, 1), DAM_FAILURE);
  // As a C++ literal the pattern is A_\%, where the backslash makes the percent sign an ordinary
  // character. It matches "ab%  " because case and trailing blanks are ignored, and 0 means a
  // match. "abc" has no percent sign and fails.
  EXPECT_EQ(dam_strlikecmp("A_\\%", "ab%  "), 0);
  EXPECT_NE(dam_strlikecmpW(u"A_\\%", u"abc"), 0);
}

// The replacement is for the whole process, so this runs in one of its own.
TEST_F(Descriptions, AProviderMayReplaceTheComparisonOfTexts) {
  // Connects, replaces the comparison and queries within one function, so that all of it happens
  // in the child process that EXPECT_EXIT starts.
  auto rowsWithReversedOrder = [&] {
    connectWithTables();
    // The plus sign turns the lambda into a plain function pointer, which the cast to void* needs.
    const auto reversed = +[](const char* a, const char* b) { return std::strcmp(b, a); };
    dam_setInfo(nullptr, nullptr, DAM_INFO_STRCMP, reinterpret_cast<void*>(reversed));
    // Under the reversed order "a" and "b" are greater than "c" and "d" is not, and an ascending
    // sort puts "b" before "a". Both the condition and the sort must use the replacement to give
    // that result.
    const Strings rows = run("SELECT s FROM t WHERE s > 'c' ORDER BY s", [](DAM_HSTMT hstmt) {
      for (const char* s : {"a", "b", "d"}) offer(hstmt, {"0", "0", s});
    });
    // _exit runs no destructors, so the database is closed here explicitly.
    database.reset();
    return rows;
  };
  // The exit code is the result of the comparison: 0 when the rows are as expected, 1 otherwise.
  EXPECT_EXIT(_exit((rowsWithReversedOrder() != Strings{"b", "a"})), testing::ExitedWithCode(0),
              "");
}

TEST_F(Descriptions, AProviderThatOrdersIsBelieved) {
  connectWithTables();
  EXPECT_EQ(run("SELECT b, a FROM t ORDER BY 2 DESC",
                [](DAM_HSTMT hstmt) {
                  EXPECT_EQ(smallInfo(hstmt, DAM_INFO_ORDER_BY_COLUMNS), 1);
                  int number, order;
                  char name[DAM_NAME_SIZE];
                  // ORDER BY 2 means the second item of the select list. The provider gets it
                  // resolved to the table's own column, which is a with number 0.
                  ASSERT_EQ(dam_getOrderByCol(hstmt, 0, &number, name, &order), DAM_SUCCESS);
                  EXPECT_EQ(std::tuple(number, std::string(name), order),
                            std::tuple(0, "a", +SQL_ORDER_DESC));
                  EXPECT_EQ(dam_getOrderByCol(hstmt, 1, &number, name, &order), DAM_FAILURE);
                  // The provider claims the ordering and then offers 1 before 2, against the DESC
                  // of the query. The rows come back in just that order, which shows that the
                  // engine doesn't sort them again.
                  dam_setOption(DAM_STMT_OPTION, hstmt, DAM_STMT_OPTION_ORDER_BY,
                                DAM_PROCESSING_OFF);
                  for (const char* a : {"1", "2"}) offer(hstmt, {a, "0"});
                }),
            (Strings{"0|1", "0|2"}));
}

TEST_F(Descriptions, ViewsAreListed) {
  connectWithTables();
  char name[DAM_NAME_SIZE];
  // No view is reported as the end of the data, not as a failure, so a provider can use the same
  // loop whether or not there are views.
  EXPECT_EQ(dam_getFirstView(probe().connection, nullptr, nullptr, name), DAM_NO_DATA_FOUND);
  database->execute("CREATE VIEW v AS SELECT a FROM t");
  EXPECT_EQ(dam_getFirstView(probe().connection, nullptr, nullptr, name), DAM_SUCCESS);
  EXPECT_STREQ(name, "v");
  EXPECT_EQ(dam_getNextView(probe().connection, nullptr, nullptr, name), DAM_NO_DATA_FOUND);
}

TEST_F(Descriptions, AccessControlStatementsNameTheirParts) {
  probe().support.insert({IP_TABLE_SUPPORT_CREATE_USER, IP_TABLE_SUPPORT_GRANT});
  connectWithTables();
  char a[DAM_NAME_SIZE], b[DAM_NAME_SIZE], c[DAM_NAME_SIZE];
  run("CREATE USER here.ann IDENTIFIED BY secret", [&](DAM_HSTMT hstmt) {
    // The three buffers receive the qualifier, the user and the password. The statement names a
    // user, so asking it for a role finds nothing.
    EXPECT_EQ(dam_getUser(hstmt, a, b, c, nullptr), DAM_SUCCESS);
    EXPECT_EQ((Strings{a, b, c}), (Strings{"here", "ann", "secret"}));
    EXPECT_EQ(dam_getRole(hstmt, a, b), DAM_NO_DATA_FOUND);
  });
  run("GRANT SELECT, UPDATE ON LFUSER.t TO ann, bob", [&](DAM_HSTMT hstmt) {
    int first, second;
    // Before the walk is started there is no next privilege. Once started, it can be continued by
    // the wide variant of the call, since both share one position.
    EXPECT_EQ(dam_getNextPrivilege(hstmt, &first, a, b), DAM_NO_DATA_FOUND);
    dam_getFirstPrivilege(hstmt, &first, a, b);
    dam_getNextPrivilegeW(hstmt, &second, nullptr, nullptr);
    EXPECT_EQ(std::pair(first, second),
              std::pair(+DAM_OBJECT_PRIVILEGE_SELECT, +DAM_OBJECT_PRIVILEGE_UPDATE));
    // Overwrites a and b, which held the names from the first privilege. The first grantee is
    // fetched just to start the walk, so c receives the second, bob.
    dam_getFirstGrantedObject(hstmt, nullptr, a, b);
    dam_getFirstGranteeW(hstmt, nullptr, nullptr);
    dam_getNextGrantee(hstmt, nullptr, c);
    EXPECT_EQ((Strings{a, b, c}), (Strings{"LFUSER", "t", "bob"}));
    EXPECT_EQ(dam_getNextGrantee(hstmt, nullptr, c), DAM_NO_DATA_FOUND);
  });
}

// Writes a query tree down as a pass-through provider would, with codes for the operators.
struct TreeWriter : ProbeTest {
  // The kind decides which of the outputs counts: a subquery is written in parentheses, a column
  // by its name and the rest as a constant. A column that belongs to an enclosing query gets a
  // "^", as in "x[1]^a".
  static std::string value(DAM_HVAL v) {
    int kind, type;
    const void* data;
    DAM_HCOL column;
    DAM_HQUERY subquery;
    damex_describeVal(v, &kind, &type, &data, nullptr, &column, &subquery);
    if (kind == SQL_VAL_QUERY) return "(" + query(subquery) + ")";
    if (kind != SQL_VAL_COL) return shown(type, data);
    char name[DAM_NAME_SIZE];
    damex_describeCol(column, nullptr, nullptr, name, nullptr, nullptr, nullptr, nullptr);
    return (damex_isCorrelatedCol(column) ? "^" : "") + std::string(name);
  }
  // Puts a comma after each item, the last included, so the expected texts read "s,sum a,". The
  // list handle keeps the position of the walk.
  static std::string list(DAM_HVALEXP_LIST items) {
    std::string text;
    for (auto e = damex_getFirstValExp(items); e; e = damex_getNextValExp(items))
      text += expression(e) + ",";
    return text;
  }
  // Tries the forms in turn: a single value, a function call, arithmetic, then CASE. Null gives an
  // empty text, which serves conditions with one side, such as EXISTS. No parentheses are written
  // for nested arithmetic.
  static std::string expression(DAM_HVALEXP e) {
    if (!e) return "";
    int type, setFunctions, negated;
    DAM_HVALEXP left, right;
    DAM_HVAL v;
    DAM_HSCALAR_VALEXP call;
    DAM_HCASE_VALEXP choice;
    DAM_HLIST items;
    damex_describeValExp(e, &type, &setFunctions, &left, &right, &v, &call, &choice);
    damex_describeValExpEx(e, nullptr, &negated);
    std::string text = (negated ? "-" : "") + std::string(setFunctions & SQL_F_SUM ? "sum " : "");
    if (type == SQL_VAL_EXP_VAL) return text + value(v);
    if (char name[DAM_NAME_SIZE]; call) {
      damex_describeScalarValExp(call, name, &items);
      return text + name + "(" + list(items) + ")";
    }
    // What is left without a CASE handle is arithmetic. The sign is picked by the distance from
    // SQL_VAL_EXP_ADD, so the codes for plus, minus, times and divided by have to follow one
    // another in that order.
    if (!choice)
      return text + expression(left) + "+-*/"[type - SQL_VAL_EXP_ADD] + expression(right);
    // Here right receives the ELSE value, and left is filled anew for each WHEN. CASE WHEN a < 1
    // THEN 'x' ELSE s END becomes "a[2]1?x:s".
    damex_describeCaseValExp(choice, nullptr, &items, &right);
    for (auto when = damex_getFirstCaseElem(items); when; when = damex_getNextCaseElem(items)) {
      DAM_HLOGEXP condition;
      damex_describeCaseElem(when, nullptr, &condition, &left);
      text += logic(condition) + "?" + expression(left) + ":";
    }
    return text + expression(right);
  }
  static std::string logic(DAM_HLOGEXP e) {
    if (!e) return "";
    int type;
    DAM_HLOGEXP left, right;
    DAM_HCOND condition;
    damex_describeLogicExp(e, &type, &left, &right, &condition);
    // AND and OR nodes have two branches, which are written in order without parentheses. Below
    // this point type is used again, for the operator of the condition, and that is printed as a
    // number.
    if (type != SQL_EXP_COND)
      return logic(left) + (type == SQL_EXP_AND ? " & " : " | ") + logic(right);
    DAM_HVALEXP a, b;
    damex_describeCond(condition, &type, &a, &b, nullptr);
    return expression(a) + "[" + std::to_string(type) + "]" + expression(b);
  }
  static std::string query(DAM_HQUERY q) {
    std::string text;
    DAM_HLIST items, groups, order;
    DAM_HLOGEXP where, having;
    DAM_HROW row;
    DAM_HCOL column;
    switch (damex_getQueryType(q)) {
      case DAM_TABLE:
        for (auto v = damex_getFirstTableQueryVal(q); v; v = damex_getNextTableQueryVal(q))
          text += value(v) + ",";
        return text;
      case DAM_INSERT:
        // The names are borrowed: order holds the list of columns and items the rows.
        damex_describeInsertQuery(q, nullptr, &order, &items, nullptr);
        for (row = damex_getFirstInsertRow(items); row; row = damex_getNextInsertRow(items)) {
          // Columns and values are walked side by side, so the column list has to start again for
          // each row. ('x', ABS(2)) for (s, a) gives "s=x,a=ABS(2,),".
          column = damex_getFirstColInList(order);
          for (auto e = damex_getFirstInsertValueExp(q, row); e;
               e = damex_getNextInsertValueExp(q), column = damex_getNextColInList(order))
            text += nameOf(column) + "=" + expression(e) + ",";
        }
        return text;
      case DAM_UPDATE:
        damex_describeUpdateQuery(q, nullptr, &row, &where);
        for (auto e = damex_getFirstUpdateSet(q, row, &column); e;
             e = damex_getNextUpdateSet(q, &column))
          text += nameOf(column) + "=" + expression(e) + ",";
        return text + " where " + logic(where);
    }
    int quantifier, all;
    damex_describeSelectQuery(q, &quantifier, &items, &where, &groups, &having, &order);
    text = (quantifier == SQL_SELECT_DISTINCT ? "distinct " : "") + list(items);
    for (DAM_HTABLE table = damex_getFirstTable(q); table; table = damex_getNextTable(q)) {
      char name[DAM_NAME_SIZE];
      DAM_HLOGEXP on;
      damex_describeTable(table, nullptr, nullptr, nullptr, name, nullptr, nullptr);
      damex_describeTableJoinInfo(table, nullptr, &on);
      text += std::string(" from ") + name + (on ? " on " + logic(on) : "");
    }
    if (where) text += " where " + logic(where);
    if (groups) text += " group " + list(groups) + logic(having);
    // Writes the first sort key and leaves out further ones. Its number counts from 0, so ORDER BY
    // 1 DESC becomes "order 0 desc".
    if (int number, direction; order) {
      damex_describeOrderByExp(damex_getFirstValExp(order), &number, &direction);
      text += " order " + std::to_string(number) + (direction == SQL_ORDER_DESC ? " desc" : "");
    }
    if (damex_getParentQuery(q)) text += " nested";
    // Replaces q with the next member of the union, or null at the end, so nothing about the
    // current query may be read after this line. The parent check has to come before it.
    damex_describeUnionQuery(q, &all, &q);
    return q ? text + (all ? " all " : " union ") + query(q) : text;
  }
};

// The query spells the names in other cases than the provider did. Table, column and the column
// inside a condition must all come back in the provider's spelling, since it may look them up
// exactly.
TEST_F(Descriptions, NamesComeAsTheProviderHasDescribedThem) {
  describeTables({{"Log", "At", SQL_INTEGER}});
  connect();
  Strings seen;
  run("SELECT AT FROM lfuser.LOG WHERE aT = 1", [&](DAM_HSTMT hstmt) {
    char owner[DAM_NAME_SIZE];
    dam_describeTable(hstmt, nullptr, owner, nullptr, nullptr, nullptr);
    seen = {owner, tableName(hstmt), nameOf(dam_getFirstCol(hstmt, DAM_COL_IN_USE))};
    const auto conditions = dam_getSetOfConditionLists(hstmt, SQL_SET_INTERSECT, nullptr);
    const auto first = dam_getFirstCond(hstmt, dam_getFirstCondList(conditions));
    seen.push_back(nameOf(dam_getColInCond(first)));
  });
  EXPECT_EQ(seen, (Strings{"LFUSER", "Log", "At", "At"}));
}

TEST_F(Descriptions, APassThroughProviderSeesTheWholeQueryAndGivesItsResults) {
  // Inserted before connect(), as with the support flags in the other tests.
  probe().support.insert(IP_SUPPORT_PASSTHROUGH_QUERY);
  describeTables({{"t", "a", SQL_INTEGER},
                  {"t", "b", SQL_INTEGER},
                  {"t", "s", SQL_VARCHAR},
                  {"t", "z", SQL_INTEGER},
                  {"u", "x", SQL_INTEGER}});
  connect();
  dam_setOption(DAM_CONN_OPTION, probe().connection, DAM_CONN_OPTION_POST_PROCESSING,
                DAM_PROCESSING_OFF);
  // The numbers in brackets are operator codes. Greater is 4 in the HAVING case, and with ALL the
  // same comparison has a further bit and reads 1028. The value list (1, 2) arrives as a query of
  // its own, hence "(1,2,)".
  const char* kCases[][2] = {
      {"SELECT DISTINCT s, -a * 2, LEFT(s, 1) FROM t WHERE a > ALL (1, 2) ORDER BY 1 DESC",
       "distinct s,-a*2,LEFT(s,1,), from t where a[1028](1,2,) order 0 desc"},
      {"SELECT s, SUM(a) FROM t LEFT OUTER JOIN u ON x = a GROUP BY s HAVING SUM(b) > 1",
       "s,sum a, from t from u on x[1]a group s,sum b[4]1"},
      {"SELECT CASE WHEN a < 1 THEN 'x' ELSE s END FROM t WHERE EXISTS (SELECT x FROM u WHERE x = "
       "a)",
       "a[2]1?x:s, from t where (x, from u where x[1]^a nested)[8192]"},
      {"SELECT s FROM t UNION ALL SELECT s FROM t", "s, from t all s, from t"},
      {"INSERT INTO t (s, a) VALUES ('x', ABS(2))", "s=x,a=ABS(2,),"},
      {"UPDATE t SET a = b, s = NULL WHERE b = 1 OR z = 2", "a=b,s=NULL, where b[1]1 | z[1]2"},
  };
  for (const auto& [sql, expected] : kCases) {
    std::string text;
    run(sql, [&](DAM_HSTMT hstmt) { text = TreeWriter::query(damex_getQuery(hstmt)); });
    EXPECT_EQ(text, expected);
  }
  EXPECT_EQ(run("SELECT s, SUM(a) FROM t GROUP BY s",
                [](DAM_HSTMT hstmt) {
                  DAM_HROW row = damex_allocRow(hstmt);
                  // The result has columns 0 and 1, so 2 is refused. The row remains usable and is
                  // filled below.
                  EXPECT_EQ(damex_addResValToRow(hstmt, row, 2, SQL_CHAR, "?", XO_NTS),
                            DAM_FAILURE);
                  // A result column can be filled through the table's column, as s is here, or by
                  // its number, as the sum is, which has no table column. The row is passed on as
                  // a finished result, so "42" appears as the sum itself.
                  damex_addColValToRow(hstmt, row, damex_getCol(damex_getTable(hstmt, "T"), "S"),
                                       SQL_CHAR, "k", XO_NTS);
                  damex_addResValToRow(hstmt, row, 1, SQL_CHAR, "42", XO_NTS);
                  EXPECT_EQ(damex_addRowToTable(hstmt, row), DAM_SUCCESS);
                }),
            Strings{"k|42"});
}

}  // namespace
