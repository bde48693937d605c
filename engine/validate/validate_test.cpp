// What rows don't show: types, marker descriptions, the questions put to a provider, and the order
// of joins. The schema is that of a small provider below. Refusals and results are in
// tests/engine/sql.
#include "engine/validate/validate.h"

#include <gmock/gmock.h>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/eval/functions/function_table.h"
#include "engine/parse/parse.h"
#include "engine/plan/planner.h"
#include "engine/tree/schema/schema_objects.h"
#include "engine/tree/walk.h"
#include "platform/file.h"
#include "platform/text.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Runs statements through the parser, the syntax transformation and the validation, and compares
// what the tree then holds with short texts. The function `schema` plays the provider and answers
// from kColumns, and the fixture connects it to a connection and a statement made anew for each
// test. Its helpers validate one statement and render one side of it, such as the types or the
// join order. Statements within a test share the connection, so an option that is changed stays
// changed for those that follow.
struct Column {
  const char16_t *table, *name;
  int type = SQL_INTEGER, precision = 10, scale = 0, pseudo = 1, columnType = 0;
};
// A row with only two names is an INTEGER column that is no pseudo column. The rows of a table
// stand in the order of its columns, which a star must give back. In `rowid`, the 2 marks a pseudo
// column and the 1 after it the kind from which useRowIdAsIndex makes an index. The last four rows
// cover each kind of procedure column that is accepted.
const Column kColumns[] = {{u"t", u"i"},
                           {u"t", u"s", SQL_SMALLINT, 5},
                           {u"t", u"k", SQL_NUMERIC, 6, 2},
                           {u"t", u"m", SQL_NUMERIC, 9, 4},
                           {u"t", u"c", SQL_VARCHAR, 7},
                           {u"t", u"rowid", SQL_INTEGER, 10, 0, 2, 1},
                           {u"fact", u"a"},
                           {u"fact", u"b"},
                           {u"d1", u"id"},
                           {u"d1", u"x"},
                           {u"d2", u"id"},
                           {u"d2", u"x"},
                           {u"p", u"returned", SQL_SMALLINT, 5, 0, 0, kProcReturnValue},
                           {u"p", u"in", SQL_VARCHAR, 9, 0, 0, kProcInput},
                           {u"p", u"out", SQL_INTEGER, 10, 0, 0, kProcOutput},
                           {u"p", u"row", SQL_INTEGER, 10, 0, 0, kProcResultColumn}};

// Global because the provider's entry is a plain function without a place for state of its own.
std::string askedColumns;

// d1 and d2 have a unique index on id, to which the two columns of fact refer.
int schema(DAM_HDBC, IP_HDBC, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  // Notes the column name of each request in brackets, so a text such as <s><c> shows how many
  // requests there were and in which order.
  if (kind == DAMOBJ_TYPE_COLUMN) {
    const auto& wanted = recordOf<DamColumnObjW>(*search);
    askedColumns += formatted("<%s>", DAMOBJ_TEXT_OF(wanted, column_name));
  }
  const char16_t *q = u"SCHEMA", *o = u"LFUSER";
  // Each row is offered together with the search, so table `t` is offered once for each of its six
  // columns. That does no harm, as only one object is selected in the end.
  for (const Column& c : kColumns) {
    if (kind == DAMOBJ_TYPE_TABLE) {
      dam_add_damobj_tableW(tree, list, search, q, o, c.table, u"TABLE", nullptr, nullptr, u"0xF",
                            nullptr);
    } else if (kind == DAMOBJ_TYPE_COLUMN) {
      dam_add_damobj_columnW(tree, list, search, q, o, c.table, c.name, c.type, nullptr,
                             c.precision, c.precision, 10, c.scale, 0, -1, nullptr, u"0x7F",
                             c.pseudo, c.columnType, nullptr);
    } else if (kind == DAMOBJ_TYPE_PROC && c.columnType == kProcInput) {
      // `p` has a single input column, so this condition offers the procedure just once.
      dam_add_damobj_procW(tree, list, search, q, o, c.table, 1, 1, 1, 0, nullptr, nullptr);
    } else if (kind == DAMOBJ_TYPE_PROC_COLUMN) {
      dam_add_damobj_proc_columnW(tree, list, search, q, o, c.table, c.name, c.columnType, c.type,
                                  nullptr, c.precision, c.precision, c.scale, 10, 1, nullptr,
                                  nullptr);
    } else if (kind == DAMOBJ_TYPE_STAT && sameName(c.name, u"id")) {
      // The index is unique, has the one column `id` at position 1 and belongs to d1 and d2 alone.
      // `t` and `fact` have no index, and many of the join orders below follow from that.
      dam_add_damobj_statW(tree, list, search, q, o, c.table, 0, q, u"key", 3, 1, c.name, "A", 5, 1,
                           nullptr);
    } else if (kind == DAMOBJ_TYPE_FKEY && sameName(c.name, u"id")) {
      dam_add_damobj_fkeyW(tree, list, search, q, o, c.table, c.name, q, o, u"fact", u"a", 1, -1,
                           -1, nullptr, nullptr);
    }
  }
  return DAM_SUCCESS;
}

class Validate : public testing::Test {
 protected:
  Validate() {
    connection.provider.entries.schemaW = schema;
    connection.provider.operatorSupport = 0x7F;
    // With this the tables are looked up through `schema` and not in the schema database.
    connection.properties.dynamicSchema = true;
    connection.scalarFunctions = &functions;
    statement.queryTree = &tree;
    // The text outlives a test, so each one has to start by emptying it.
    askedColumns.clear();
  }

  // Takes the steps in the order that validateStatement requires. The root lies in the fixture's
  // tree, so the reference stays good for the rest of the test, even after further statements.
  SqlStmtNode& validated(std::string_view sql) {
    SqlStmtNode& root = *(statement.query = parseStatement(nullptr, tree, platform::toUtf16(sql)));
    transformStatementSyntax(statement, root);
    validateStatement(statement, tree, root);
    return root;
  }
  // The text of the first error record, or an empty one if the statement is valid. Older records
  // are dropped first, so that one from an earlier statement can't be taken for this one's.
  std::string errorOf(std::string_view sql) {
    context.ownErrors.clear();
    guarded([&] { validated(sql); });
    return context.ownErrors.empty() ? "" : context.ownErrors[0].text;
  }
  template <class Items, class Show>
  static std::string joined(const Items& items, Show show) {
    std::string text;
    for (auto* item : items) text += (text.empty() ? "" : " ") + show(*item);
    return text;
  }
  // Renders each item as NAME(precision,scale), with a question mark if it may be NULL.
  std::string types(std::string_view sql) {
    return joined(validated(sql).selectList, [](SqlValExp& item) {
      const SqlTypeInfo& t = item.describedType();
      return formatted("%s(%d,%d)%s", t.name, t.precision, t.scale, t.nullable ? "?" : "");
    });
  }
  std::string names(std::string_view sql) {
    return joined(validated(sql).selectList,
                  [](SqlValExp& item) { return platform::toUtf8(item.name); });
  }
  // Collects the value nodes of the whole tree and keeps only the markers. Each is shown as its
  // kind, a colon, the type and the precision.
  std::string markers(std::string_view sql) {
    std::vector<SqlValNode*> values = nodesOf<SqlValNode>(&validated(sql));
    std::erase_if(values, [](SqlValNode* value) { return value->type != SqlValType::kParam; });
    return joined(values, [](SqlValNode& v) {
      return formatted("%d:%s(%d)", v.param.kind, getSqlTypeName(v.param.type), v.param.precision);
    });
  }
  // `from` is simply appended to the query, so it may go on with WHERE or HINT. Validation has
  // rearranged the list of tables by the time it is read, so the names come in join order.
  std::string order(const std::string& from) {
    return joined(validated("SELECT 1 FROM " + from).tables,
                  [](SqlTableNode& table) { return platform::toUtf8(table.visibleName()); });
  }

  // These members are built in the order of their declaration, and each needs earlier ones: the
  // context takes the settings, the connection the tree and the context, the statement the
  // connection. They are destroyed in reverse.
  Settings settings;
  DamTls context{settings};
  ContextScope scope{context};
  XmTree tree;
  ScalarFunctionList functions;
  DamConn connection{tree, context};
  DamStmt statement{connection, tree};
};

TEST_F(Validate, TypesHoldEveryValue) {
  // `k` is (6,2) and `m` is (9,4). A sum has the larger scale, the larger count of digits before
  // the point and one for the carry: 5 + 1 + 4 gives (10,4). A product adds both numbers: 6 + 9
  // and 2 + 4 give (15,6). The constant 1.125 counts as (4,3), hence (10,5).
  EXPECT_EQ(types("SELECT k + m, k * m, k * 1.125, i + k FROM t"),
            "NUMERIC(10,4) NUMERIC(15,6) NUMERIC(10,5) NUMERIC(13,2)");
  // The lengths 7 and 2 add up to 9, and one wide operand makes the whole text wide.
  EXPECT_EQ(types("SELECT 'abc', c + N'xy', CAST(i AS CHAR(4)) FROM t"),
            "VARCHAR(3,0) WVARCHAR(9,0) CHAR(4,0)?");
  // The second CASE may be NULL too, although none of its branches is. Its length is that of the
  // longest branch.
  EXPECT_EQ(types("SELECT CASE WHEN i = 1 THEN NULL WHEN i = 2 THEN 1 ELSE 2.5 END, "
                  "CASE i WHEN 1 THEN 'a' ELSE c END FROM t"),
            "DOUBLE(15,0)? VARCHAR(7,0)?");
  // COUNT gives a number even without rows, while AVG and MAX give NULL then.
  EXPECT_EQ(types("SELECT COUNT(c), AVG(s), MAX(k) FROM t"),
            "INTEGER(10,0) INTEGER(10,0)? NUMERIC(6,2)?");
  // The type must hold the values of all three queries, so the last one decides here: it has the
  // longer text, the larger number and the items that may be NULL.
  EXPECT_EQ(
      types("SELECT 'a', k FROM t UNION SELECT 'b', k FROM t UNION SELECT MAX(c), MAX(m) FROM t"),
      "VARCHAR(7,0)? NUMERIC(9,4)?");
  // `x` can't be NULL in d1 itself. The outer join makes it so, as rows of `t` without a match
  // have nothing there.
  EXPECT_EQ(types("SELECT i, v.x FROM t LEFT JOIN (SELECT x FROM d1) v ON i = x"),
            "INTEGER(10,0) INTEGER(10,0)?");
}

TEST_F(Validate, NamesItemsAfterTheirExpressions) {
  // Names are rebuilt from the expression and not copied from the text: the minus becomes a
  // subtraction from 0, and 1.50 loses its last digit. The CASE gets a name from its position, the
  // fourth, and an alias goes before all of this.
  EXPECT_EQ(names("SELECT t.i, -s, ABS(i + 1.50), CASE i WHEN 1 THEN 2 END, 'x' y FROM t"),
            "i 0-s ABS(i+1.5) ResCol4 y");
  EXPECT_EQ(names("SELECT COUNT(*), SUM(DISTINCT i) FROM t"), "COUNT(*) SUM(DISTINCT i)");
}

TEST_F(Validate, DescribesMarkersByWhatTheyFeed) {
  // The values belong to i, s, k, m and c, as the pseudo column takes none. A marker that is
  // stored directly has the type of its column, while one inside a function doesn't: ABS(?) feeds
  // the SMALLINT `s` and still is described as VARCHAR(255).
  EXPECT_EQ(markers("INSERT INTO t VALUES (?, ABS(?), 1, 1, ?)"),
            "1:INTEGER(10) 1:VARCHAR(255) 1:VARCHAR(7)");
  // Through arithmetic the column's type does reach the marker, unlike through a function.
  EXPECT_EQ(markers("UPDATE t SET k = ? + 1, i = ABS(?)"), "1:NUMERIC(6) 1:VARCHAR(255)");
  // The first numbers tell return value, input and output apart. The result column of `p` takes no
  // marker.
  EXPECT_EQ(markers("{? = CALL p(?, ?)}"), "5:SMALLINT(5) 1:VARCHAR(9) 4:INTEGER(10)");
}

TEST_F(Validate, ChecksACallAgainstItsProcedure) {
  // The call doesn't ask for the return value, so that is ignored and not counted as a parameter:
  // `in` and `out` make the two that the message below expects.
  const SqlStmtNode& call = validated("CALL p('a', ?)");
  EXPECT_TRUE(call.procedure->ignoreReturnValue);
  EXPECT_EQ(call.resultColumnCount, 1);
  EXPECT_THAT(errorOf("CALL p(1)"), HasSubstr("parameters: 1. The correct number is 2"));
  EXPECT_THAT(errorOf("CALL q"), HasSubstr("Invalid Procedure:q"));
}

TEST_F(Validate, LoadsColumnsOnDemandAndStarGivesEachOnce) {
  connection.properties.validateSchemaObjects = true;
  // `c` is named twice but requested once, since the second use finds it loaded. `s` comes first
  // because WHERE is bound ahead of the select list.
  validated("SELECT c FROM t WHERE s = 1 AND c = 'a'");
  EXPECT_EQ(askedColumns, "<s><c>");
  // Columns that were loaded singly neither lead the star nor come twice in it: the five stand in
  // the schema's order, and the pseudo column is left out.
  EXPECT_EQ(names("SELECT c, * FROM t WHERE m = 1"), "c i s k m c");
}

TEST_F(Validate, PseudoColumnsTakeNoValues) {
  // The literal NULL is the one value that passes for a pseudo column. A query that yields NULL is
  // refused like a real value.
  EXPECT_EQ(errorOf("INSERT INTO t (rowid, i, s, k, m, c) VALUES (NULL, 1, 1, 1, 1, 'a')"), "");
  for (const char* sql : {"INSERT INTO t (rowid) VALUES (5)", "INSERT INTO t (rowid) SELECT NULL",
                          "UPDATE t SET rowid = 1"}) {
    EXPECT_THAT(errorOf(sql), HasSubstr("Pseudo Column:rowid"));
  }
}

TEST_F(Validate, AUniqueResultHasTheKeyColumns) {
  statement.uniqueResultRequested = true;
  // The key column `id` wasn't selected, so it is added at the end and marked as the engine's own.
  EXPECT_EQ(validated("SELECT x FROM d1").selectList[1]->column()->resultFlags,
            kAddedByEngine | kUniqueKeyColumn);
  // A key column that is already selected is only marked.
  EXPECT_EQ(validated("SELECT x, id FROM d1").selectList[1]->column()->resultFlags,
            kUniqueKeyColumn);
  // A further column would change which rows are distinct, so none is added.
  EXPECT_EQ(names("SELECT DISTINCT x FROM d1"), "x");
  // `t` has no unique index of its own. This property derives one from `rowid`, which then serves
  // as the key.
  connection.properties.useRowIdAsIndex = 1;
  EXPECT_EQ(names("SELECT i FROM t"), "i rowid");
}

TEST_F(Validate, AMappedFunctionBecomesOneColumnOfItsTable) {
  functions.functions.push_back(
      {.name = "TWICE", .resultType = SQL_DOUBLE, .argumentCount = 1, .mapAsColumn = true});
  // The function occurs three times and in two spellings, yet must lead to one column. It follows
  // `id` and `x`, so it has number 2.
  const SqlStmtNode& query =
      validated("SELECT TWICE(x), COUNT(*) FROM d1 GROUP BY twice(x) HAVING TWICE(x) > 1");
  const SqlColList& columns = query.tables[0]->columns;
  ASSERT_EQ(columns.size(), 3);
  // `x` is read only inside the function. The mapped column stands for that, so `x` itself has no
  // use left.
  EXPECT_EQ(columns[1]->usage, 0);
  EXPECT_EQ(columns[2]->type.code, SQL_DOUBLE);
  EXPECT_EQ(query.selectList[0]->column()->columnNumber, 2);
  // A star doesn't give the mapped column, although the table has it by then.
  EXPECT_EQ(names("SELECT TWICE(x), * FROM d1"), "TWICE(x) id x");
}

TEST_F(Validate, EachStrategyDecidesItsKindOfJoinAndSaysSo) {
  const platform::TemporaryFolder folder;
  // Gives the tables in join order and, from the trace, the name of the strategy that decided.
  // When the trace has no such line, the tables stand alone.
  auto decision = [&](const std::string& from) {
    lfds_trace_setup({.file = folder.pathOf("trace"), .verbosity = 127});
    const std::string tables = order(from);
    // Tracing is turned off before the file is read, and so that it doesn't run on into other
    // statements.
    lfds_trace_setup({});
    const std::string trace = platform::readFile(folder.pathOf("trace"));
    const size_t start = trace.rfind("order decided using ");
    if (start == trace.npos) return tables;
    const size_t name = trace.find("using ", start);
    return tables + " " + trace.substr(name, trace.find('\n', name) - name);
  };
  const std::string star = "d1, fact, d2 WHERE a = d1.id AND b = d2.id";
  // The condition on d2.id makes d2 the start, `b` joins fact to it, and d1 follows through `a`.
  EXPECT_EQ(decision(star + " AND d2.id = 1"), "d2 fact d1 using search condition");
  // Of two search conditions an equality goes before a range, and else the first stays.
  EXPECT_EQ(order(star + " AND d1.id > 1 AND d2.id = 1"), "d2 fact d1");
  EXPECT_EQ(order(star + " AND d1.id = 1 AND d2.id > 1"), "d1 fact d2");
  EXPECT_EQ(order(star + " AND d2.id = 1 AND d1.id = 1"), "d1 fact d2");
  EXPECT_EQ(decision(star), "d1 d2 fact using FKEY information");
  // From here on the strategies are switched off or on one by one, to let the next one decide the
  // same join.
  connection.options |= kNoJoinOrderByForeignKeys;
  // Starting with fact lets both other tables be reached through their index on `id`.
  EXPECT_EQ(decision(star), "fact d1 d2 using Indexed Join Conditions");
  connection.options &= ~kNoStarJoin;
  EXPECT_EQ(decision(star + " AND d2.x = 1"), "fact d2 d1 using Star Join information");
  // `t` has no index, so only the conditions themselves can link the three.
  EXPECT_EQ(decision("t u, t v, t w WHERE u.i = w.i AND w.s = v.s"), "u w v using Join Conditions");
  EXPECT_EQ(order("t u, t v, t w WHERE u.i = w.i"), "u w v");  // the rest comes last
  setVerboseMode(context, 0x200);
  EXPECT_THAT(errorOf("SELECT 1 FROM d1, d2"), HasSubstr("Join Order Debug mode"));
}

TEST_F(Validate, NoJoinBecomesAProductBecauseOfTheOrderInFrom) {
  // The sums in the conditions keep them from joining at first, and the order of FROM stays.
  EXPECT_EQ(order("t u, t v, t w WHERE u.i = w.i + 1 AND v.i = w.i + 1"), "u v w");
  // Where any condition joins:
  connection.properties.blockJoins = true;
  connection.properties.allowBlockJoinOnNonEqual = 1;
  // `v` shares a condition with `w` only. Joining it second would make a product with `u`, so it
  // has to wait for `w`.
  EXPECT_EQ(order("t u, t v, t w WHERE u.i = w.i + 1 AND v.i = w.i + 1"), "u w v");
  // Both orders of FROM must lead to the same join, which shows that the conditions decide and not
  // the position.
  for (const std::string from : {"t u, t v, t w", "t v, t w, t u"}) {
    // An equality joins first.
    EXPECT_EQ(order(from + " WHERE u.i = 5 AND w.k > u.k AND v.i = u.i + 1"), "u v w") << from;
    // One that reads three tables decides on the last of them.
    EXPECT_THAT(order(from + " WHERE u.i = v.i AND w.i = u.k + v.k"), testing::EndsWith("w"));
  }
  // A few rows of the first table keep the join small.
  EXPECT_EQ(order("t u, t v WHERE u.i = v.i AND v.s = 1"), "v u");
  // Indexes and foreign keys would have the tables with the keys last, or all of them first.
  EXPECT_EQ(order("t u, t v, d1 WHERE u.i = d1.id AND v.i = d1.id"), "u d1 v");
  EXPECT_EQ(order("d1, fact, d2 WHERE a = d1.id AND b = d2.id"), "d1 fact d2");
}

TEST_F(Validate, IndexVerificationSkipsAStartThatLeadsToScans) {
  // Foreign keys are kept out, so the two orders below depend on the search condition and the
  // index alone.
  connection.options |= kNoJoinOrderByForeignKeys;
  const std::string join = "t, d1 WHERE d1.id = 1 AND d1.id = t.i";
  // The search condition makes d1 the start, but `t` has no index on `i` and would be scanned.
  EXPECT_EQ(order(join), "d1 t");
  connection.options |= kVerifyIndexOnJoinCondition;
  // With the check on, `t` goes first, and d1 can be reached through its index on `id`.
  EXPECT_EQ(order(join), "t d1");
}

TEST_F(Validate, HintsAndOuterJoinsOverruleTheStrategies) {
  // An alias in the hint is written as in FROM, which tells the two uses of `t` apart.
  EXPECT_EQ(order("t u, t v, d1 HINT JOIN (v, d1, t u)"), "v d1 u");
  // The hint names only one of the two tables and doesn't put it first.
  EXPECT_EQ(order("d1, t WHERE id = i HINT JOIN (d1)"), "t d1");
  // The hint would turn the outer join around. The table whose rows are all kept has to stay
  // first.
  EXPECT_EQ(order("d1 LEFT JOIN t ON id = i HINT JOIN (t, d1)"), "d1 t");
  // With 2 the tables are joined in the reverse order of FROM. The hint in the statement goes
  // before this setting, as the last line shows.
  settings.config.joinInQueryOrder = 2;
  EXPECT_EQ(order("t, d1, d2"), "d2 d1 t");
  EXPECT_EQ(order("t, d1, d2 HINT JOIN QUERY ORDER"), "t d1 d2");
}

// Each table and procedure here is named after its flaw.
int flawedSchema(DAM_HDBC, IP_HDBC, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  const char16_t *q = u"SCHEMA", *o = u"LFUSER";
  // Each row leads to one flaw: no columns at all, an index on a column `b` that the table lacks,
  // an index that starts with 2, and an index without a name.
  const struct {
    const char16_t *table, *index, *indexed;
    int sequence;
  } flaws[] = {{u"columnless", u"i", u"a", 1},
               {u"stray", u"i", u"b", 1},
               {u"gap", u"i", u"a", 2},
               {u"nameless", u"", u"a", 1}};
  for (const auto& [table, index, indexed, sequence] : flaws) {
    if (kind == DAMOBJ_TYPE_TABLE) {
      dam_add_damobj_tableW(tree, list, search, q, o, table, u"TABLE", nullptr, nullptr, u"0xF",
                            nullptr);
    } else if (kind == DAMOBJ_TYPE_COLUMN && !sameName(table, u"columnless")) {
      // Every table but the first has the one column `a`, so that the index of the last two is
      // refused for its own flaw and not for its column.
      dam_add_damobj_columnW(tree, list, search, q, o, table, u"a", SQL_INTEGER, nullptr, 4, 10, 10,
                             0, 0, -1, nullptr, u"0x7F", 1, 0, nullptr);
    } else if (kind == DAMOBJ_TYPE_STAT) {
      dam_add_damobj_statW(tree, list, search, q, o, table, 0, q, index, 3, sequence, indexed, "A",
                           5, 1, nullptr);
    }
  }
  // `inout` has a parameter of the one kind that is refused within the range, and `void` has no
  // columns.
  if (kind == DAMOBJ_TYPE_PROC) {
    for (const char16_t* name : {u"inout", u"void"})
      dam_add_damobj_procW(tree, list, search, q, o, name, 0, 0, 0, 0, nullptr, nullptr);
  } else if (kind == DAMOBJ_TYPE_PROC_COLUMN) {
    dam_add_damobj_proc_columnW(tree, list, search, q, o, u"inout", u"a", kProcInputOutput,
                                SQL_INTEGER, nullptr, 10, 4, 0, 10, 1, nullptr, nullptr);
  }
  return DAM_SUCCESS;
}

TEST_F(Validate, SaysWhatIsWrongWithAProvidersSchema) {
  connection.provider.entries.schemaW = flawedSchema;
  // The errors arise at different stages: after the columns are loaded, when indexes are bound to
  // columns, while statistics are added, and when the columns of a procedure are checked.
  for (const auto& [sql, error] :
       {std::pair{"SELECT 1 FROM columnless", "any column information for table:columnless"},
        {"SELECT 1 FROM stray", "column name:b in statistics information for table:stray"},
        {"SELECT 1 FROM gap", "seq_in_index(2) value for column:a does not match the expected(1)"},
        {"SELECT 1 FROM nameless", "INDEX_NAME is not set"},
        {"CALL inout(1)", "Column:a has unsupported/invalid column type:2"},
        {"{? = CALL void}", "does not support return value"}}) {
    EXPECT_THAT(errorOf(sql), HasSubstr(error)) << sql;
  }
}

TEST_F(Validate, AFurtherResultSetNeedsAColumn) {
  connection.provider.entries.schemaW = flawedSchema;
  // The call is valid although the procedure has no columns. Only the request for a further result
  // set has to find one.
  SqlStmtNode& call = validated("CALL void");
  connection.properties.dynamicSchema = false;
  EXPECT_THROW(describeNextResultSet(statement, tree, call), Failure);
  EXPECT_THAT(context.ownErrors.back().text, HasSubstr("did not expose result column"));
}

TEST_F(Validate, AnArrayIsNoValueForAColumn) {
  const SqlColNode& column = *validated("SELECT i FROM t").selectList[0]->column();
  const Value array = Value::ofArray(newArray(0, tree), xo_make_array_type(SQL_INTEGER));
  EXPECT_THROW(valueForColumn(connection, tree, column, array), Failure);
  EXPECT_THAT(context.ownErrors.back().text, HasSubstr("value type:9 specified for column:i"));
}

TEST_F(Validate, ADerivedTableMayBeAsLongAsAQuery) {
  const std::string text = "'" + std::string(8200, 'x') + "'";
  // The long text stands in a join condition, in WHERE and in the select list in turn. It is far
  // longer than the seven characters of `c`, which a comparison must accept as well.
  EXPECT_EQ(errorOf("SELECT * FROM (SELECT i FROM t LEFT JOIN d1 ON c = " + text + ")"), "");
  EXPECT_EQ(errorOf("SELECT * FROM (SELECT i FROM t WHERE c = " + text + ")"), "");
  EXPECT_EQ(errorOf("SELECT * FROM (SELECT " + text + ")"), "");
}

TEST_F(Validate, KeepsToTheProvidersLimits) {
  connection.properties.maxTablesInSelect = 1;
  EXPECT_THAT(errorOf("SELECT 1 FROM d1, d2"), HasSubstr("MAX_TABLES_IN_SELECT limit of 1"));
  ConnectionProperties& limits = connection.properties;
  // Each statement below goes over just one limit, by one character or one column, and keeps
  // within the others. So the message can come from that limit alone.
  limits.maxTableNameLength = limits.maxColumnNameLength = 2;
  limits.maxColumnsInTable = limits.maxColumnsInIndex = 1;
  for (const auto& [sql, limit] :
       {std::pair{u"CREATE TABLE abc (a INT)", "MAX_TABLE_NAME_LEN limit of 2"},
        {u"CREATE TABLE u (abc INT)", "MAX_COLUMN_NAME_LEN limit of 2"},
        {u"CREATE TABLE u (a INT, b INT)", "MAX_COLUMNS_IN_TABLE limit of 1"},
        {u"CREATE INDEX i ON u (a, b)", "MAX_COLUMNS_IN_INDEX limit of 1"}}) {
    // CREATE TABLE and CREATE INDEX have a check of their own and don't go through `validated`.
    EXPECT_THROW(validateDdl(statement, *parseStatement(nullptr, tree, sql)), Failure);
    EXPECT_THAT(context.ownErrors.back().text, HasSubstr(limit));
  }
}

TEST_F(Validate, AsksForPrivilegesOnTablesThatWillBeMerged) {
  // The provider has to declare that it has privileges, or it wouldn't be asked.
  connection.provider.functionSupport = kSupportPrivileges;
  connection.provider.entries.privilege = [](IP_HDBC, int, const char*, const char*, const char*,
                                             const char* name) -> int {
    return sameName(name, "d1") ? DAM_SUCCESS : DAM_FAILURE;
  };
  // The table lies inside a derived table that gets merged into the outer query, and must be
  // checked all the same.
  EXPECT_EQ(errorOf("SELECT * FROM (SELECT x FROM d1) v"), "");
  EXPECT_THAT(errorOf("SELECT * FROM (SELECT x FROM d2) v"), HasSubstr("privilege on object:d2"));
}

TEST_F(Validate, MergesOnlyWhereWishedAndSafe) {
  // Looks at the derived table, the only one in FROM of the outer query.
  auto merged = [&](const char* sql) {
    return (validated(sql).tables[0]->flags & kTableMerged) != 0;
  };
  EXPECT_TRUE(merged("SELECT * FROM (SELECT i + 1 j FROM t WHERE s = 1) v"));
  EXPECT_FALSE(merged("SELECT * FROM (SELECT i FROM t) v /* lf_subquerytransform=0 */"));
  // TOP limits the rows before the outer query sees them, so this one isn't merged even when the
  // statement asks for it.
  EXPECT_FALSE(merged("SELECT * FROM (SELECT TOP 1 i FROM t) v /* LF_SubQueryTransform=1 */"));
  settings.config.subqueryTransform = 0;
  EXPECT_FALSE(merged("SELECT * FROM (SELECT i FROM t) v"));
  // The comment in the statement goes before the configuration, which has merging off by now.
  EXPECT_TRUE(merged("SELECT * FROM (SELECT i FROM t) v -- LF_SubQueryTransform=1"));
}

}  // namespace
}  // namespace engine
