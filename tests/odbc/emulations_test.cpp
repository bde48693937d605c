// The SQL that the framework writes for a cursor's row, on a data source that names no base
// columns.
#include "tests/odbc/site.h"

namespace stack {
namespace {

// Runs positioned deletes, updates and adds through a static cursor named c, then reads table a
// back to see which row was hit. The constructor creates the tables, and open() refills a with
// three rows and puts the cursor on the first. The members depend on each other in the order of
// their declaration: the statement needs the connection, which needs the site's store. The last
// test changes nothing and asks for the base column names.
class GeneratedSql : public testing::Test {
 protected:
  GeneratedSql() {
    connection_.run("CREATE TABLE a (id INTEGER, x INTEGER)");
    connection_.run("CREATE TABLE b (id INTEGER, x INTEGER)");
    connection_.run("INSERT INTO b VALUES (3, 2)");
    query_.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    query_.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    SQLSetCursorNameW(query_, Wide("c"), SQL_NTS);
  }

  // Fills the table anew and moves to the query's first row.
  void open(const std::string& sql) {
    // The case before may have left its cursor open, and ODBC refuses to execute on such a
    // statement.
    query_.close();
    Statement(connection_).run("DELETE FROM a");
    for (const std::string row : {"(1, 2)", "(2, 1)", "(3, 3)"})
      connection_.run("INSERT INTO a VALUES " + row);
    // 01S02 means that the driver replaced an option's value, so a query that gets another kind of
    // cursor than the one asked for still counts as opened.
    ASSERT_THAT(query_.run(sql), testing::AnyOf("ok", "info 01S02")) << query_.message();
    ASSERT_EQ(query_.fetch(), "ok");
  }

  Site site_;
  Connected connection_{site_.store()};
  Statement query_{connection_};
};

// Aliases are traps here. In the second query the first row (1, 2) appears as x = 1 and id = 2; a
// search by those names would hit the row (2, 1) and leave 1;3. The expected "ok 2;3" shows that
// the aliases were traced back to the stored columns. A refusal has to leave 1;2;3.
TEST_F(GeneratedSql, DeletesTheCursorsRowOrNone) {
  constexpr char kFirstGone[] = "ok 2;3", kRefused[] = "error HY000 1;2;3";
  for (const auto& [sql, expected] :
       {std::pair{"SELECT id + 1 AS id FROM a", kFirstGone},
        {"SELECT TOP 1 id AS x, t.x \"id\" FROM a t", kFirstGone},
        {"SELECT x AS id, a.*, {fn ABS(-id)} x FROM a", kFirstGone},
        {"SELECT id, x * 2 FROM a", kFirstGone},
        {"SELECT id FROM a WHERE x IN (SELECT x FROM b UNION SELECT 9 FROM b)", kFirstGone},
        {"SELECT b.id FROM a JOIN b ON a.x = b.x", kRefused},
        {"SELECT b.id FROM a, b", kRefused},
        {"SELECT id FROM a WHERE id = 9 UNION SELECT id FROM b", kRefused},
        {"SELECT id FROM (SELECT x AS id FROM a) a", kRefused}}) {
    open(sql + std::string(" FOR UPDATE"));
    Statement change(connection_);
    const std::string outcome = change.run("DELETE FROM a WHERE CURRENT OF c");
    EXPECT_EQ(outcome + ' ' + connection_.rows("SELECT id FROM a"), expected)
        << sql << change.message();
  }
  open("SELECT b.id FROM a JOIN b ON a.x = b.x");
  EXPECT_EQ(query_.setPos(1, SQL_DELETE), "error HY092");
}

// The first row (1, 2) arrives as id = 2 and x = 2. The 20 put into the first buffer belongs to
// the stored x, giving 1,20, while the computed second column is left out. The added row gets x =
// 20 as well and NULL for id, which no plain column of the query supplies.
TEST_F(GeneratedSql, WritesOnlyTheStoredColumnsByTheirOwnNames) {
  SQLINTEGER values[2];
  query_.bindColumn(1, SQL_C_LONG, &values[0]);
  query_.bindColumn(2, SQL_C_LONG, &values[1]);
  open("SELECT x AS id, id + 1 AS x FROM a");
  values[0] = 20;
  EXPECT_EQ(query_.setPos(1, SQL_UPDATE), "ok") << query_.message();
  EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_ADD)), "ok") << query_.message();
  EXPECT_EQ(connection_.rows("SELECT * FROM a"), "1,20;2,1;3,3;NULL,20");
}

// From these names, other programs write such statements themselves.
TEST_F(GeneratedSql, AnApplicationIsToldTheNamesInTheTable) {
  for (const auto& [sql, expected] :
       {std::pair{"SELECT * FROM a", "id x "},
        {"SELECT t.x AS id, id + 1 AS x, \"ID\" AS \"a b\", 7 FROM a t", "x - ID - "}}) {
    Statement query(connection_);
    ASSERT_EQ(query.prepare(sql), "ok");
    SQLSMALLINT count = 0;
    SQLNumResultCols(query, &count);
    std::string names;
    for (SQLUSMALLINT column = 1; column <= count; ++column) {
      char name[20] = "";
      EXPECT_EQ(query(SQLColAttribute(query, column, SQL_DESC_BASE_COLUMN_NAME, name, sizeof name,
                                      nullptr, nullptr)),
                "ok");
      // An expression or a literal has no base column and answers with an empty name, shown as a
      // dash. In the second query those are id + 1 and 7.
      names += (*name ? name : "-") + std::string(" ");
    }
    EXPECT_EQ(names, expected);
  }
}

}  // namespace
}  // namespace stack
