// The callbacks that few providers need, the sqldrv_* functions called from inside a provider, and
// what happens when an optional entry point is missing.
#include <malloc.h>

#include "platform/file.h"
#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class RareCalls : public ProbeTest {};

using Wide = std::u16string;
// A zeroed buffer that passes itself as an output argument. It compares up to its first null unit,
// so a name that was never filled in equals only the empty text.
struct WideName {
  operator DAM_WCHAR*() { return units; }
  bool operator==(const char16_t* text) const { return Wide(units) == text; }
  DAM_WCHAR units[DAM_TEXT_SIZE] = {};
};

TEST_F(RareCalls, AMissingEntryPointIsNamed) {
  describeTables({{"t", "a", SQL_INTEGER}});
  // The probe claims these two abilities but has no function for either, nor one for DDL.
  // Connecting works all the same; the engine complains when a statement needs the function.
  probe().support.insert({IP_SUPPORT_NATIVE_COMMAND, IP_SUPPORT_XA});
  connect();
  EXPECT_THAT(database->errorOf("CREATE TABLE u (a INTEGER)").what(),
              HasSubstr("IM001 [Lumenforge SDK SQL Engine]IP did not register the DDL function"));
  EXPECT_THAT(database->errorOf("NO SENSE").what(), HasSubstr("the Native command function"));
  EXPECT_THAT(database->errorOf("SELECT * FROM LF_XA_LOG").what(), HasSubstr("the XA function"));
  EXPECT_EQ(run("SELECT a FROM t", [](DAM_HSTMT hstmt) { offer(hstmt, {"1"}); }), Strings{"1"});
  // The claim is made before connecting anew. With privileges to be checked, even the query that
  // has just worked needs a function the probe does not have.
  probe().support.insert(IP_TABLE_SUPPORT_PRIVILEGES);
  connect();
  EXPECT_THAT(database->errorOf("SELECT a FROM t").what(), HasSubstr("the Privilege function"));
}

TEST_F(RareCalls, TheTraceShowsAProviderItsMistakes) {
  const platform::TemporaryFolder logs;
  options.traceFile = logs.pathOf("trace.log");
  options.traceOption = 3;
  connect({"CREATE TABLE t (a INTEGER, b INTEGER)"});
  // Apart from the first call, the provider makes one mistake after another. The condition on a
  // makes the row without values a fault for dam_isTargetRow, and b is selected so that the last
  // row lacks something.
  errorsOf("SELECT a, b FROM t WHERE a > 5", [](DAM_HSTMT hstmt) {
    int16_t answer;
    dam_getInfo(nullptr, hstmt, DAM_INFO_TXN_TYPE, &answer, sizeof answer, nullptr);
    dam_setOption(DAM_STMT_OPTION, hstmt, 77, 0);
    dam_isTargetRow(hstmt, dam_allocRow(hstmt));
    // Only a gets a value here. The next call overwrites 7 with 8, and the row is then added
    // without b, which gives the last two lines of the trace.
    DAM_HROW row = rowOf(hstmt, {"7"});
    dam_addValToRow(hstmt, row, dam_getCol(hstmt, "a"), SQL_CHAR, "8", XO_NTS);
    return dam_addRowToTable(hstmt, row);
  });
  const std::string trace = platform::readFile(options.traceFile);
  // The first line comes from the CREATE TABLE passed to connect(), so the trace options have to
  // be set before connecting.
  for (const char* line : {
           "dam_ip_ddl():CREATE TABLE command is being processed",
           "DAM_INFO_TXN_TYPE=1",
           "dam_setOption(DAM_STMT_OPTION, Invalid Option=77) called.",
           "sql_isTargetRow() Values for all the columns in the search condition are not",
           "dam_addValToRow Previous value is being replaced",
           "sql_addRowToTable() Values for all the columns used in query are not specified.",
       })
    EXPECT_NE(trace.find(line), trace.npos) << line;
}

TEST_F(RareCalls, AFaultyColumnOrIndexIsReported) {
  probe().support.insert(IP_SUPPORT_DYNAMIC_SCHEMA);
  struct Case {
    const char *index, *column;
    int sequence;
    const char* error;
  };
  connect();
  // In turn, an index starts at sequence 2, has no name, and names a column b that the table
  // lacks; with a null column neither columns nor statistics are given. The text "olumn
  // information" fits a capital and a small c.
  for (const Case& each : {Case{"i", "a", 2, "seq_in_index(2)"},
                           {nullptr, "a", 1, "INDEX_NAME is not set"},
                           {"i", "b", 1, "name:b in statistics"},
                           {"i", nullptr, 0, "olumn information"}}) {
    // One connection serves all the cases, so the engine has to ask for the schema again for each
    // statement. The callback holds the loop's variable by reference and is replaced in the next
    // round before another query runs.
    probe().schema = [&](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
      if (kind == DAMOBJ_TYPE_TABLE)
        dam_add_damobj_table(tree, list, search, "SCHEMA", "LFUSER", "t", "TABLE", nullptr, nullptr,
                             nullptr, nullptr);
      if (kind == DAMOBJ_TYPE_COLUMN && each.column)
        dam_add_damobj_column(tree, list, search, "SCHEMA", "LFUSER", "t", "a", SQL_INTEGER, "", 4,
                              10, 10, 0, 1, 0, nullptr, nullptr, 0, 0, nullptr);
      if (kind == DAMOBJ_TYPE_STAT && each.column)
        dam_add_damobj_stat(tree, list, search, "SCHEMA", "LFUSER", "t", 1, nullptr, each.index, 3,
                            each.sequence, each.column, "A", -1, -1, nullptr);
    };
    EXPECT_THAT(database->errorOf("SELECT * FROM t").what(), HasSubstr(each.error));
  }
}

TEST_F(RareCalls, SchemaObjectsCanBeMadeStepByStep) {
  probe().support.insert(IP_SUPPORT_DYNAMIC_SCHEMA);
  probe().schema = [](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ) {
    // Makes and fills an object of one kind. Each call of the schema callback goes through all the
    // kinds below, so every setter is tried whatever the engine wants; the object joins the list
    // if its kind is the wanted one and is freed otherwise.
    const auto add = [&](int itsKind, auto make, auto set, auto... values) {
      auto* object = make(tree);
      EXPECT_EQ(set(object, u"SCHEMA", u"own", u"t", values...), DAM_SUCCESS);
      if (itsKind != kind) return dam_free_damobj(object);
      EXPECT_EQ(dam_add_damobjW(kind, list, nullptr, object), DAM_SUCCESS);
    };
    add(DAMOBJ_TYPE_TABLE, dam_new_damobj_tableW, dam_set_damobj_tableW, u"TABLE", nullptr, nullptr,
        nullptr, u"table");
    add(DAMOBJ_TYPE_COLUMN, dam_new_damobj_columnW, dam_set_damobj_columnW, u"a", SQL_INTEGER,
        u"INTEGER", 4, 10, 10, 0, 1, 0, nullptr, nullptr, 0, 0, u"column");
    add(DAMOBJ_TYPE_STAT, dam_new_damobj_statW, dam_set_damobj_statW, 1, nullptr, u"index", 3, 1,
        u"a", "A", 5, 1, nullptr);
    // The referenced column comes first: t.a is the primary key side and u.b the foreign key side,
    // which is why the query below looks for fktable_name = 'u'.
    add(DAMOBJ_TYPE_FKEY, dam_new_damobj_fkeyW, dam_set_damobj_fkeyW, u"a", u"SCHEMA", u"own", u"u",
        u"b", 1, 3, 3, u"key", nullptr);
    add(DAMOBJ_TYPE_PROC, dam_new_damobj_procW, dam_set_damobj_procW, 1, 0, 0, 1, nullptr,
        u"procedure");
    add(DAMOBJ_TYPE_PROC_COLUMN, dam_new_damobj_proc_columnW, dam_set_damobj_proc_columnW, u"p", 1,
        SQL_INTEGER, u"INTEGER", 10, 4, 0, 10, 1, nullptr, u"parameter");
  };
  connect();
  for (const auto& [sql, value] :
       {std::pair{"remarks FROM LF_TABLES WHERE table_owner = 'own'", "table"},
        {"remarks FROM LF_COLUMNS WHERE table_owner = 'own'", "column"},
        {"index_name FROM LF_STATISTICS", "index"},
        {"fk_name FROM LF_FKEYS WHERE fktable_name = 'u'", "key"},
        {"remarks FROM LF_PROC", "procedure"},
        {"remarks FROM LF_PROCCOLUMNS", "parameter"}}) {
    EXPECT_THAT(database->rows("SELECT " + std::string(sql)), ElementsAre(value));
  }
}

// A table's qualifier may be a pattern, and that of a column is always itself.
TEST_F(RareCalls, OnlySomeNamesOfASearchArePatterns) {
  probe().support.insert(IP_SUPPORT_DYNAMIC_SCHEMA);
  probe().information[IP_INFO_SUPPORT_SCHEMA_SEARCH_PATTERN] = 1;
  connect();
  std::string wanted;
  probe().schema = [&](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
    const void* const names = search;
    if (kind == DAMOBJ_TYPE_TABLE && names)
      wanted = static_cast<const DamTableObj*>(names)->table_qualifier;
    if (kind != DAMOBJ_TYPE_COLUMN) return;
    if (names) wanted = static_cast<const DamColumnObj*>(names)->table_qualifier;
    // As a pattern my_data also fits my-data, since _ stands for any one character. Offering both
    // shows whether the column search takes the name literally.
    for (const char* qualifier : {"my_data", "my-data"})
      dam_add_damobj_column(tree, list, search, qualifier, "joe", "t", "a", SQL_INTEGER, "", 4, 10,
                            10, 0, 1, 0, nullptr, nullptr, 0, 0, nullptr);
  };
  const std::string condition = " WHERE table_qualifier = 'my_data' AND table_name LIKE 't%'";
  database->rows("SELECT * FROM LF_TABLES" + condition);
  // The table search takes a pattern, so the engine escapes the underscore to keep the meaning of
  // the equality.
  EXPECT_EQ(wanted, "my\\_data");
  EXPECT_THAT(database->rows("SELECT table_qualifier FROM LF_COLUMNS" + condition),
              ElementsAre("my_data"));
  EXPECT_EQ(wanted, "my_data");
}

TEST_F(RareCalls, ErrorsCanBeAddedAndTakenBack) {
  connect({"CREATE TABLE t (a INTEGER)"});
  EXPECT_EQ(errorsOf("SELECT a FROM t",
                     [](DAM_HSTMT hstmt) {
                       dam_addError(nullptr, hstmt, DAM_IP_ERROR, 0, "not so bad after all");
                       dam_clearError(nullptr, hstmt);
                       return DAM_SUCCESS;
                     }),
            "");
  EXPECT_THAT(errorsOf("SELECT a FROM t",
                       [](DAM_HSTMT hstmt) {
                         // The number in brackets is the code given with the error, 7 here; an
                         // error added with 0 shows 10300 instead. The second error is hung on the
                         // connection rather than the statement and is reported just the same.
                         dam_addError(nullptr, hstmt, DAM_IP_ERROR, 7, "narrow");
                         dam_addErrorW(probe().connection, nullptr, DAM_IP_ERROR, 0, u"wide");
                         return DAM_FAILURE;
                       }),
              testing::AllOf(HasSubstr("narrow[7]"), HasSubstr("wide[10300]")));
}

TEST_F(RareCalls, AProviderRunsAStatementOfItsOwnWhileItIsCalled) {
  connect({"CREATE TABLE t (a INTEGER)", "CREATE TABLE u (d DATE, l LONGVARCHAR)"});
  // Runs inside the callback of the outer statement, on the same connection. A failed ASSERT
  // leaves only this lambda, so the outer statement still gets its remaining rows.
  const auto ownQuery = [](XM_TREE tree) {
    DAM_HDBC hdbc = probe().connection;
    DAM_HDRVSTMT own = nullptr;
    int count = 0, type = 0, kind = 0, precision = 0, indicator = 0, length = 0;
    ASSERT_EQ(sqldrv_alloc_stmt(hdbc, &own), 0);
    EXPECT_EQ(sqldrv_prepare_stmt(own, u"SELECT nonsense FROM u"), -1);
    ASSERT_EQ(sqldrv_prepare_stmt(own, u"SELECT d AS since, l FROM u WHERE d > ?"), 0);
    EXPECT_EQ(damex_getQueryType(sqldrv_getQuery(own)), DAM_SELECT);
    WideName table;
    EXPECT_EQ(sqldrv_get_info(hdbc, own, SQLDRV_INFO_TABLE_NAME, table.units, 9), 0);
    EXPECT_TRUE(table == u"u");
    sqldrv_get_numparams(own, &count);
    // With a single marker its count is also its number. The type comes from the comparison with
    // d, so the marker is a date although its value is given as text below.
    sqldrv_get_paramspec(own, count, nullptr, &type, nullptr, nullptr, nullptr, nullptr, &kind,
                         nullptr);
    EXPECT_EQ(std::tuple(count, type, kind), std::tuple(1, SQL_DATE, 1));
    ASSERT_EQ(sqldrv_init_param(own, 0, 0, "2020-01-01", SQL_CHAR, XO_NTS), 0);
    EXPECT_EQ(sqldrv_execute_stmt(own, &count), -1);  // a query needs a cursor
    sqldrv_declare_cursor("c", own);
    // Running this query calls the probe's function again, for table u, while the outer call is
    // still waiting. Of the two rows only that of 2021 lies after 2020-01-01, so one fetch
    // succeeds and the next returns 100, for no more data.
    ASSERT_EQ(sqldrv_open_cursor(own, &count), 0);
    EXPECT_EQ(count, 1);

    DAM_WCHAR* name = nullptr;
    SqlColumnSource source;
    sqldrv_get_numcols(own, &count);
    // The name is the alias given in the query, while the source leads back to the real column,
    // hence "since u.d".
    ASSERT_EQ(sqldrv_get_colspec(own, 0, nullptr, &type, nullptr, &name, &precision, nullptr,
                                 nullptr, nullptr, nullptr, tree, &source, nullptr),
              0);
    EXPECT_EQ(std::tuple(count, precision), std::tuple(2, 12));
    EXPECT_EQ(Wide(name) + u" " + source.table + u"." + source.baseName, u"since u.d");
    ASSERT_EQ(sqldrv_fetch_row(own), 0);
    const void* value = nullptr;
    ASSERT_EQ(sqldrv_get_colval(own, 1, 0, &type, &indicator, &value, &length, tree), 0);
    EXPECT_EQ(sqldrv_fetch_row(own), 100);
    EXPECT_EQ(sqldrv_open_next_cursor(own, &count), 100);
    EXPECT_EQ(sqldrv_open_output_cursor(own, &count), 100);
    EXPECT_EQ(sqldrv_cancel(hdbc, own), 0);
    EXPECT_EQ(sqldrv_close_cursor(own), 0);
    EXPECT_EQ(sqldrv_close_stmt(own), 0);
    EXPECT_EQ(sqldrv_free_stmt(own), 0);
    // With a tree the chain has outlasted its statement.
    const auto& chain = *static_cast<const LfdsDataChain*>(value);
    EXPECT_EQ(std::string(static_cast<const char*>(chain.first->data), chain.bytes), "late");
  };
  EXPECT_THAT(run("SELECT a FROM t WHERE a > 1",
                  [&](DAM_HSTMT hstmt) {
                    // The same callback serves both statements and tells them apart by their
                    // table. The inner one runs between two rows of the outer, whose condition
                    // must still apply afterwards: of 2, 1 and 3 the engine drops 1.
                    if (tableName(hstmt) == "u") {
                      offer(hstmt, {"2019-01-01", "early"});
                      return offer(hstmt, {"2021-01-01", "late"});
                    }
                    offer(hstmt, {"2"});
                    ownQuery(dam_getMemTree(hstmt));
                    offer(hstmt, {"1"});
                    offer(hstmt, {"3"});
                  }),
              ElementsAre("2", "3"));
}

TEST_F(RareCalls, WideTwinsAndSmallQuestionsAnswer) {
  probe().information[IP_INFO_ERROR_COUNT_LIMIT] = 7;
  probe().registerFunctions = [](XM_TREE tree, DAM_HSCALARLIST functions) {
    // The function returns no value of its own, so the 99 expected further down can come only from
    // the provider's row.
    dam_add_scalarEx(tree, functions, "SCORE", true, false, SQL_INTEGER, 4, 10, 0, 1,
                     [](DAM_HSTMT, XM_TREE, DAM_HVALEXP_LIST) -> DAM_HVAL { return nullptr; });
  };
  connect({"CREATE TABLE t (a INTEGER, b INTEGER)", "CREATE TABLE u (x INTEGER)",
           "CREATE INDEX ta ON t (a)"});
  run("SELECT t.b FROM t o /* one */, u /* two */ WHERE a = 1 AND x = b", [](DAM_HSTMT hstmt) {
    WideName name;
    int number = -1, length = 0;
    dam_describeTableCorrelationNameW(hstmt, name);
    EXPECT_TRUE(name == u"o");
    EXPECT_EQ(dam_describeJoinTableW(hstmt, 1, nullptr, nullptr, name, nullptr, nullptr), 0);
    EXPECT_TRUE(name == u"u");
    EXPECT_EQ(dam_describeTableByProcessOrderW(hstmt, 0, &number, nullptr, nullptr, name, nullptr,
                                               nullptr),
              0);
    EXPECT_TRUE(name == u"t" && number == 0);
    // The statement remembers which comment comes next. A third request, through the narrow twin,
    // finds none left, so both twins share one position.
    EXPECT_NE(Wide(dam_getFirstCommentW(hstmt)).find(u"one"), Wide::npos);
    EXPECT_NE(Wide(dam_getNextCommentW(hstmt)).find(u"two"), Wide::npos);
    EXPECT_FALSE(dam_getNextComment(hstmt));
    EXPECT_EQ(dam_getColW(hstmt, u"A"),
              dam_getColByNameAndTypeW(hstmt, u"a", DAM_COL_IN_CONDITION));

    DAM_HINDEX index = nullptr;
    ASSERT_EQ(dam_getSearchIndex(hstmt, &index), 0);
    dam_describeIndexColW(dam_getFirstIndexCol(index), &number, name, nullptr);
    EXPECT_TRUE(name == u"a" && number == 1);

    DAM_HTABLE table = damex_getTableW(hstmt, u"U");
    // Tables and columns are fetched by position from 0, yet a column describes itself with a
    // number from 1: position 0 of u is x, with number 1.
    EXPECT_EQ(table, damex_getTableByNum(damex_getQuery(hstmt), 1));
    EXPECT_EQ(damex_getColW(table, u"X"), damex_getColByNum(table, 0));
    damex_describeColW(damex_getColByNum(table, 0), &number, nullptr, name, nullptr, nullptr,
                       nullptr, nullptr);
    EXPECT_TRUE(name == u"x" && number == 1);

    int16_t limit = 0;
    EXPECT_EQ(
        dam_getIPInfo(nullptr, hstmt, IP_INFO_ERROR_COUNT_LIMIT, &limit, sizeof limit, &length), 0);
    EXPECT_EQ(limit, 7);
    EXPECT_EQ(
        dam_getIPInfo(nullptr, nullptr, IP_INFO_ERROR_COUNT_LIMIT, &limit, sizeof limit, &length),
        DAM_FAILURE);
    // The count goes up only while the same name is repeated. For t, t, u, t it gives 1, 2, 1 and
    // then 1 again, not 3.
    std::string ordinals;
    for (const DAM_WCHAR* each : {u"t", u"t", u"u", u"t"})
      ordinals += std::to_string(dam_get_cur_ordinal(hstmt, each));
    EXPECT_EQ(ordinals, "1211");

    // Both pointers start at something real, so that they end up null only if the calls clear
    // them.
    const DamTypeInfo something{};
    const DamTypeInfo *narrow = &something, *wide = &something;
    dam_describeResCol(hstmt, 0, nullptr, &narrow);
    dam_describeResColW(hstmt, 0, nullptr, &wide);
    EXPECT_FALSE(narrow || wide || damex_isDQPViewTranslateMode(hstmt));
    DAM_HROW row = damex_allocRow(hstmt);
    EXPECT_EQ(dam_addResValToRow(hstmt, row, 0, SQL_CHAR, "1", XO_NTS), DAM_FAILURE);
    EXPECT_EQ(damex_freeRow(row), DAM_SUCCESS);
  });

  EXPECT_THAT(run("SELECT SCORE(a) FROM t",
                  [](DAM_HSTMT hstmt) {
                    DAM_HROW row = dam_allocRow(hstmt);
                    // The columns in use include one that stands for SCORE(a). It is recognised by
                    // the function name that dam_describeColScalar gives, and its value is the
                    // finished result, 99.
                    for (DAM_HCOL c = dam_getFirstCol(hstmt, DAM_COL_IN_USE); c;
                         c = dam_getNextCol(hstmt)) {
                      char function[DAM_NAME_SIZE];
                      const bool isScore =
                          dam_describeColScalar(c, function) && !strcmp(function, "SCORE");
                      dam_addValToRow(hstmt, row, c, SQL_CHAR, isScore ? "99" : "1", XO_NTS);
                    }
                    dam_addRowToTable(hstmt, row);
                  }),
              ElementsAre("99"));
}

TEST_F(RareCalls, AssignmentsAndMarkersCanBeReadAsWritten) {
  connect({"CREATE TABLE t (a INTEGER, b LONGVARBINARY)"});
  std::string seen;
  probe().run = [&](DAM_HSTMT hstmt, int) {
    DAM_HQUERY query = dam_getQuery(hstmt);
    DAM_HCOL column = nullptr;
    DAM_HVAL value = nullptr;
    int kind = 0, number = -1, length = 0, top = 0;
    const void* data = nullptr;
    damex_describeValExp(damex_getFirstUpdateSet(query, dam_getUpdateRowAsExp(hstmt), &column),
                         &kind, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(kind, SQL_VAL_EXP_ADD);
    // This moves column on to b, whose value is the bare second marker, number 1 counting from 0.
    // The text thus becomes b, 1, the bytes bound to it and -1, which is what a query without a
    // TOP clause reports.
    damex_describeValExp(damex_getNextUpdateSet(query, &column), nullptr, nullptr, nullptr, nullptr,
                         &value, nullptr, nullptr);
    damex_describeParamVal(value, &number);
    EXPECT_EQ(damex_describeDataChainVal(value, &data, &length), DAM_SUCCESS);
    damex_describeSelectTopClause(query, &top, nullptr);
    seen = nameOf(column) + std::to_string(number) +
           std::string(static_cast<const char*>(data), length) + std::to_string(top);
    return DAM_SUCCESS;
  };
  support::Statement update(*database, "UPDATE t SET a = a + ?, b = ?");
  update.bind(0, "1");
  update.bind(1, "bytes", LFDS_TYPE_LONGVARBINARY);
  update.execute();
  EXPECT_EQ(seen, "b1bytes-1");
}

TEST_F(RareCalls, AWholeArrayReachesTheHostAndGoesWithItsBlock) {
  describeTables({{"t", "v", xo_make_array_type(SQL_INTEGER)}});
  probe().support.insert(IP_SUPPORT_PASSTHROUGH_QUERY);
  connect();
  constexpr int kRows = 50000, kCapacity = 200;
  int32_t next = 0;
  // Each call adds one row and reports that more is pending, so the engine calls again until the
  // 50,000th. The array has room for 200 values but holds three: next, -next and a null.
  probe().run = [&](DAM_HSTMT hstmt, int) -> int {
    const int32_t block[] = {next, -next};
    DAM_HARRAY array = damex_allocArray(hstmt, kCapacity);
    damex_addBlockResValuesToArray(hstmt, array, 0, 2, 0, SQL_INTEGER, block, sizeof *block);
    damex_addResValToArray(hstmt, array, 0, 2, SQL_INTEGER, nullptr, XO_NULL_DATA);
    DAM_HROW row = damex_allocRow(hstmt);
    if (damex_addResValToRow(hstmt, row, 0, XO_TYPE_ARRAY, array, 0) ||
        damex_addRowToTable(hstmt, row))
      return DAM_FAILURE;
    return ++next < kRows ? DAM_RESULT_PENDING : DAM_SUCCESS;
  };
  support::Statement statement(*database, "SELECT v FROM t");
  int32_t size = 0;
  int16_t type = 0;
  LFDS_get_colspec(statement.handle(), 0, &size, &type, nullptr, nullptr, nullptr, nullptr,
                   nullptr);
  EXPECT_EQ(std::pair(size, int{type}), std::pair(5, xo_make_array_type(SQL_INTEGER)));

  // Counts the bytes in use on the heap and those mapped separately, as glibc gives large blocks a
  // mapping of their own.
  const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
  statement.execute();
  // The last row stays unfetched, so memory is measured while the result is still open. The value
  // handed out begins with the number of elements, 3 in every row.
  for (int i = 0; i < kRows - 1; ++i) {
    const void* value = nullptr;
    ASSERT_TRUE(statement.fetch());
    statement.check(LFDS_get_colval(statement.handle(), 0, 0, &type, nullptr, &value, nullptr));
    ASSERT_EQ(std::pair(int{type}, *static_cast<const int32_t*>(value)),
              std::pair(int{LFDS_TYPE_ARRAY}, 3));
  }
  // At 200 integers of four bytes, 50,000 arrays kept to the end would take 40 MB, far above the 5
  // MB allowed. So the arrays have to go as the rows are read.
  EXPECT_LT(mallinfo2().uordblks + mallinfo2().hblkhd, before + 5'000'000);
}

}  // namespace
