// Statements that a plug-in runs as a whole: passed-through compound queries, and procedures. Also
// the sizes with which results are described.
#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Each test plays both sides of a passed-through statement. It fills in what the probe supports
// and describes, connects, and runs SQL with a callback that takes the plug-in's place: that reads
// the query through its handles and adds the rows which the engine gives back as the result. The
// two helpers turn a compound query or a result's description into something short to compare.
class WholeStatements : public ProbeTest {
 protected:
  void connectPassingThrough() {
    // The support and the tables are set before connect(). Each entry is one column, so u, which
    // is named twice, gets x and k. That k is NUMERIC gives a union with the INTEGER a two types
    // to reconcile.
    probe().support.insert(IP_SUPPORT_PASSTHROUGH_QUERY);
    describeTables({{"t", "a", SQL_INTEGER}, {"u", "x", SQL_INTEGER}, {"u", "k", SQL_NUMERIC}});
    connect();
  }

  // The first table of each member, and how the members are joined.
  static std::string outline(DAM_HQUERY query) {
    // Only the first table of a member is asked for, so a join would show just one name here.
    char name[DAM_NAME_SIZE];
    damex_describeTable(damex_getFirstTable(query), nullptr, nullptr, nullptr, name, nullptr,
                        nullptr);
    int all = 0;
    DAM_HQUERY next = nullptr;
    // A null next ends the recursion. The flag belongs to the link between this member and the
    // next one: for t UNION u UNION ALL t the first call reads 0 and the second 1, which gives "t
    // distinct u all t".
    damex_describeUnionQuery(query, &all, &next);
    return name + (next ? (all ? " all " : " distinct ") + outline(next) : "");
  }

  // The precision of each result column.
  std::vector<int64_t> sizesOf(std::string_view sql) {
    // The statement is never executed, so no callback has to answer it. The sizes come from its
    // description alone.
    support::Statement query(*database, sql);
    std::vector<int64_t> sizes(query.columnCount());
    for (size_t i = 0; i < sizes.size(); ++i)
      LFDS_get_colspec(query.handle(), i, nullptr, nullptr, nullptr, nullptr, &sizes[i], nullptr,
                       nullptr);
    return sizes;
  }
};

TEST_F(WholeStatements, AUnionIsPassedThroughInOneCall) {
  connectPassingThrough();
  Strings calls;
  // Each call adds one outline, so a list with a single element also proves that the plug-in was
  // called once for the whole union. The three rows are unsorted and have a duplicate, to show
  // whether the engine still works on them.
  const auto answer = [&](DAM_HSTMT hstmt) {
    calls.push_back(outline(damex_getQuery(hstmt)));
    for (const char* value : {"2", "1", "2"}) {
      DAM_HROW row = damex_allocRow(hstmt);
      EXPECT_EQ(damex_addResValToRow(hstmt, row, 0, SQL_CHAR, value, XO_NTS), DAM_SUCCESS);
      EXPECT_EQ(damex_addRowToTable(hstmt, row), DAM_SUCCESS);
    }
  };
  const char* sql = "SELECT a FROM t UNION SELECT x FROM u UNION ALL SELECT a FROM t ORDER BY 1";
  // With post-processing off, the rows come back as the plug-in gave them: 2, 1, 2, in spite of
  // ORDER BY 1. The outlines are compared before the next run(), because the same callback would
  // add another one.
  dam_setOption(DAM_CONN_OPTION, probe().connection, DAM_CONN_OPTION_POST_PROCESSING,
                DAM_PROCESSING_OFF);
  EXPECT_THAT(run(sql, answer), ElementsAre("2", "1", "2"));
  EXPECT_THAT(calls, ElementsAre("t distinct u all t"));
  EXPECT_THAT(run("SELECT a FROM t UNION ALL SELECT k FROM u", answer), ElementsAre("2", "1", "2"));
  EXPECT_THAT(sizesOf("SELECT a FROM t UNION ALL SELECT k FROM u"), ElementsAre(10));

  dam_setOption(DAM_CONN_OPTION, probe().connection, DAM_CONN_OPTION_POST_PROCESSING,
                DAM_PROCESSING_ON);
  EXPECT_THAT(run(sql,
                  [](DAM_HSTMT hstmt) {
                    // Here the values are stored under a column of the first member's table, and
                    // not by their place in the result as above. The engine then sorts them. The
                    // second 2 stays, as the last link is UNION ALL.
                    DAM_HCOL column =
                        damex_getColByNum(damex_getFirstTable(damex_getQuery(hstmt)), 0);
                    for (const char* value : {"2", "1", "2"}) {
                      DAM_HROW row = damex_allocRow(hstmt);
                      damex_addColValToRow(hstmt, row, column, SQL_CHAR, value, XO_NTS);
                      damex_addRowToTable(hstmt, row);
                    }
                  }),
              ElementsAre("1", "2", "2"));
}

TEST_F(WholeStatements, TheListOfAQuantifierIsATableOfOneColumn) {
  connectPassingThrough();
  Strings elements;
  const auto valueOf = [](DAM_HVALEXP expression) {
    DAM_HVAL value = nullptr;
    damex_describeValExp(expression, nullptr, nullptr, nullptr, nullptr, &value, nullptr, nullptr);
    return value;
  };
  // The list is reached step by step: the WHERE expression, its condition, the right operand, that
  // operand's value, and in it a query of the type DAM_TABLE whose insert rows are the elements.
  // An ASSERT only leaves the callback, but then no elements are collected and the last check
  // fails too.
  run("SELECT a FROM t WHERE a > ALL (7, 5, 9)", [&](DAM_HSTMT hstmt) {
    DAM_HLOGEXP where = nullptr;
    DAM_HCOND all = nullptr;
    DAM_HVALEXP right = nullptr;
    DAM_HQUERY list = nullptr;
    DAM_HROW_LIST rows = nullptr;
    damex_describeSelectQuery(damex_getQuery(hstmt), nullptr, nullptr, &where, nullptr, nullptr,
                              nullptr);
    damex_describeLogicExp(where, nullptr, nullptr, nullptr, &all);
    ASSERT_TRUE(all);
    damex_describeCond(all, nullptr, nullptr, &right, nullptr);
    damex_describeVal(valueOf(right), nullptr, nullptr, nullptr, nullptr, nullptr, &list);
    ASSERT_EQ(damex_getQueryType(list), DAM_TABLE);
    damex_describeTableQuery(list, &rows);
    // The rows come in the order of the text, 7, 5, 9, and not sorted.
    for (DAM_HROW row = damex_getFirstInsertRow(rows); row; row = damex_getNextInsertRow(rows)) {
      int type = 0;
      const void* data = nullptr;
      damex_describeVal(valueOf(damex_getFirstInsertValueExp(list, row)), nullptr, &type, &data,
                        nullptr, nullptr, nullptr);
      elements.push_back(shown(type, data));
    }
  });
  EXPECT_THAT(elements, ElementsAre("7", "5", "9"));
}

TEST_F(WholeStatements, AnInsertIsPassedThroughWithItsQuery) {
  connectPassingThrough();
  Strings calls;
  run("INSERT INTO t SELECT x FROM u", [&](DAM_HSTMT hstmt) {
    DAM_HCOL_LIST columns = nullptr;
    DAM_HROW_LIST rows = nullptr;
    DAM_HQUERY source = nullptr;
    ASSERT_EQ(damex_getQueryType(damex_getQuery(hstmt)), DAM_INSERT);
    damex_describeInsertQuery(damex_getQuery(hstmt), nullptr, &columns, &rows, &source);
    // With a SELECT as its source, the INSERT has no list of rows. It does have a column list,
    // though the statement names no column: a is filled in from the table.
    ASSERT_TRUE(source && !rows);
    calls.push_back(nameOf(damex_getFirstColInList(columns)) + " from " + outline(source));
  });
  EXPECT_THAT(calls, ElementsAre("a from u"));
}

TEST_F(WholeStatements, AProcedureMayBeDeclaredInTheSchemaDatabase) {
  probe().support.insert(IP_TABLE_SUPPORT_PROCEDURE);
  connect({"INSERT INTO LF_PROC VALUES ('SCHEMA', 'LFUSER', 'TWICE', 1, 0, 1, NULL, 1, NULL)"});
  // The two rows differ in the name and in the number behind it. GIVEN is what the callback reads
  // from the input row, and ANSWER is what it looks up as DAM_COL_IN_RESULT.
  for (const char* column : {"'GIVEN', 1", "'ANSWER', 3"}) {
    database->execute(
        std::string("INSERT INTO LF_PROCCOLUMNS VALUES ('SCHEMA', 'LFUSER', 'TWICE', ") + column +
        ", 4, 'INTEGER', 10, 4, 0, 10, 1, NULL, NULL)");
  }
  EXPECT_THAT(run("{CALL twice(21)}",
                  [](DAM_HSTMT hstmt) {
                    const void* given = nullptr;
                    int length = 0;
                    // The value is asked for as SQL_INTEGER, so it may be read as an int32_t, but
                    // only after the call has succeeded. 21 becomes 42.
                    ASSERT_EQ(dam_getValueToSet(dam_getFirstValueSet(hstmt, dam_getInputRow(hstmt)),
                                                SQL_INTEGER, &given, &length),
                              DAM_SUCCESS);
                    const int32_t answer = 2 * *static_cast<const int32_t*>(given);
                    DAM_HROW row = dam_allocRow(hstmt);
                    dam_addValToRow(hstmt, row,
                                    dam_getColByNameAndType(hstmt, "ANSWER", DAM_COL_IN_RESULT),
                                    SQL_INTEGER, &answer, sizeof answer);
                    dam_addRowToTable(hstmt, row);
                  }),
              ElementsAre("42"));
  EXPECT_THAT(database->errorOf("{CALL twice}").what(), HasSubstr("number of input parameters"));
}

TEST_F(WholeStatements, ADynamicResultNeedsAColumn) {
  probe().support.insert({IP_TABLE_SUPPORT_PROCEDURE, IP_SUPPORT_DYNAMIC_SCHEMA});
  probe().schema = [](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
    constexpr int kResultSets = 2;
    // Only the procedure itself is described. For other kinds of object, such as its columns,
    // nothing is added, and so the callback would have to declare the result.
    if (kind == DAMOBJ_TYPE_PROC)
      dam_add_damobj_proc(tree, list, search, "SCHEMA", "LFUSER", "p", 0, 0, kResultSets, 1,
                          nullptr, nullptr);
  };
  connect();
  int last = 0;
  EXPECT_THAT(errorsOf("{CALL p}", [](DAM_HSTMT) { return DAM_SUCCESS; }),
              HasSubstr("Schema did not expose result column"));
  // This replaces the probe's whole handler, so it also sees the calls that come after the
  // failure. The last one must be DAM_CLOSE, or a plug-in couldn't release what it holds for the
  // statement.
  probe().run = [&](DAM_HSTMT, int type) { return last = type, DAM_SUCCESS; };
  EXPECT_EQ(database->errorOf("{CALL p}").sqlState, "07001");
  EXPECT_EQ(last, DAM_CLOSE);
}

TEST_F(WholeStatements, AResultColumnIsWideEnoughForEveryValue) {
  connect({"CREATE TABLE t (s VARCHAR(5), m VARCHAR(3000), l LONGVARCHAR)"});
  // Each column takes the wider of its two members: 5 and a long text give INT32_MAX on either
  // side, and 5 and 3000 give 3000.
  EXPECT_THAT(sizesOf("SELECT s, l, s FROM t UNION ALL SELECT l, s, m FROM t"),
              ElementsAre(INT32_MAX, INT32_MAX, 3000));
  EXPECT_THAT(sizesOf("SELECT IFNULL(NULL, s), IFNULL(NULL, m), IFNULL(NULL, l), IFNULL(l, s), "
                      "CASE s WHEN 'a' THEN s ELSE l END, CAST(m AS CHAR(2)) FROM t"),
              ElementsAre(8000, 8000, INT32_MAX, INT32_MAX, INT32_MAX, 2));
  // 9000 characters are more than the 8000 that are described for the shorter columns above, so a
  // long text that was cut to that size would be noticed.
  const std::string text(9000, 'x');
  EXPECT_THAT(run("SELECT IFNULL(NULL, l) FROM t",
                  [&](DAM_HSTMT hstmt) {
                    offer(hstmt, {"", "", text.c_str()});
                  }),
              ElementsAre(text));
}

}  // namespace
