// Changing the rows of a result: by SQLSetPos and its kin, and WHERE CURRENT OF.
#include <cstring>

#include "tests/odbc/site.h"

namespace stack {
namespace {

using testing::ElementsAre;

// By SQLSetPos.
void letRowsChange(Statement& query) {
  // With this concurrency, a row is changed only if its values in the table are still those that
  // the cursor has read. The attributes must be set before the query runs, as they can't change
  // under an open cursor.
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
}

// One rowset holds four rows. Row 2 is updated by SQLSetPos, row 3 is deleted by another
// statement, and row 4 is changed behind the cursor's back, so that deleting it must fail.
TEST(RowChanges, GoThroughACursor) {
  for (const SQLULEN cursorType : {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN}) {
    const Site site(kKeyset);
    Connected connection(site.store());
    fillTable(connection);
    Statement statement(connection), positioned(connection);
    statement.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    statement.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 4);
    SQLSetCursorNameW(statement, Wide("rows"), SQL_NTS);
    char texts[4][9];
    SQLLEN lengths[4];
    statement.bindColumn(2, SQL_C_CHAR, texts, sizeof texts[0], lengths);
    ASSERT_EQ(statement.run("SELECT id, s FROM t FOR UPDATE"), "ok") << statement.message();
    ASSERT_EQ(statement.fetch(), "ok");

    // strcpy() returns its target, so this also stores the new length 3, which the update reads
    // together with the text.
    lengths[1] = std::strlen(std::strcpy(texts[1], "new"));
    EXPECT_EQ(statement.setPos(2, SQL_UPDATE), "ok") << statement.message();
    // WHERE CURRENT OF means the row that the cursor was last positioned on, here the third of the
    // rowset.
    EXPECT_EQ(statement.setPos(3, SQL_POSITION), "ok");
    EXPECT_EQ(positioned.run("DELETE FROM t WHERE CURRENT OF rows"), "ok") << positioned.message();
    connection.run("UPDATE t SET s = 'other' WHERE id = 4");
    // Row 4 no longer has the values that were read. 01001 reports the conflict, and the row
    // stays.
    EXPECT_THAT(statement.setPos(4, SQL_DELETE), HasSubstr("01001"));
    EXPECT_EQ(statement.setPos(4, SQL_REFRESH), "ok");
    // Refreshing a static cursor shows its own copy again, while a keyset reads the row anew from
    // the table.
    EXPECT_STREQ(texts[3], cursorType == SQL_CURSOR_STATIC ? "b" : "other");
    EXPECT_EQ(connection.rows("SELECT * FROM t ORDER BY id"), "1,c;2,new;4,other");
  }
}

TEST(RowChanges, NamesInBracketsMayHoldAnything) {
  const Site site;
  Connected connection(site.store());
  connection.run(
      "CREATE TABLE [my answers] (id INTEGER, [Do you agree?] INTEGER, [don't know] INTEGER)");
  connection.run("INSERT INTO [my answers] VALUES ((1, 2, 3), (4, 5, 6))");
  SQLINTEGER value = 6;
  Statement query(connection), cursor(connection);
  query.bind(1, SQL_C_LONG, SQL_INTEGER, 0, &value);
  // The question mark and the apostrophe inside brackets must not be taken for a parameter or the
  // start of a literal. One parameter remains, and its 6 finds the row (4, 5, 6), hence "5".
  query.run("SELECT [Do you agree?] FROM [my answers] WHERE [don't know] = ?");
  EXPECT_EQ(query.rows(), "5") << query.message();

  cursor.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  cursor.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
  SQLSetCursorNameW(cursor, Wide("the rows"), SQL_NTS);
  cursor.bindColumn(2, SQL_C_LONG, &value);
  cursor.run("SELECT id, [Do you agree?] FROM [my answers] FOR UPDATE");
  ASSERT_EQ(cursor.fetch(), "ok") << cursor.message();
  value = 7;
  EXPECT_EQ(cursor.setPos(1, SQL_UPDATE), "ok") << cursor.message();
  // Two updates follow the one by SQLSetPos. Each has to find the row by the value that the step
  // before it left: 7, then 8.
  for (const std::string number : {"8", "9"}) {
    Statement positioned(connection);
    EXPECT_EQ(positioned.run("UPDATE [my answers] SET [Do you agree?] = " + number +
                             " WHERE CURRENT OF [the rows]"),
              "ok")
        << positioned.message();
  }
  EXPECT_EQ(connection.rows("SELECT * FROM [my answers]"), "1,9,3;4,5,6");
}

// The first two rows share the id 1 and differ only in a DOUBLE, which doesn't suffice to tell
// them apart, so changes to either are refused. The third row has an id of its own and can be
// deleted.
TEST(RowChanges, ARowThatCannotBeToldFromAnotherIsNotChanged) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER, x DOUBLE)");
  connection.run("CREATE TABLE w (id INTEGER, x DOUBLE)");
  connection.run("INSERT INTO t VALUES ((1, 0.5), (1, 0.7), (2, 0.5))");
  connection.run("INSERT INTO w SELECT * FROM t");
  Statement query(connection), change(connection);
  letRowsChange(query);
  SQLSetCursorNameW(query, Wide("c"), SQL_NTS);
  ASSERT_EQ(query.run("SELECT id, x FROM t FOR UPDATE"), "ok");
  query.fetch();
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "error HY000");
  EXPECT_THAT(query.message(), HasSubstr("More than one row"));
  query.fetch();
  EXPECT_EQ(change.run("UPDATE t SET x = 9 WHERE CURRENT OF c"), "error HY000");
  query.fetch();
  // The cursor reads t, so for a statement on w it counts as an invalid cursor, although w holds
  // the same rows. The quoted "T" in the next line does name the cursor's table.
  EXPECT_EQ(change.run("DELETE FROM w WHERE CURRENT OF c"), "error 34000");
  EXPECT_EQ(change.run("DELETE FROM \"T\" WHERE CURRENT OF c"), "ok");
  EXPECT_EQ(connection.rows("SELECT x FROM t") + '/' + connection.rows("SELECT id FROM w"),
            ".5;.7/1;1;2");

  // Of a quotient, a data source's search may see more places than it shows.
  connection.run("CREATE TABLE pay (note VARCHAR(9), income NUMERIC(12, 0))");
  // 31007 / 12 is 2583.9166…, and 30996 / 12 is exactly 2583. Cut to a whole number, the first
  // quotient would match the second row, and the delete would hit the wrong one.
  connection.run("INSERT INTO pay VALUES (('open', 31007), ('open', 30996))");
  Statement monthly(connection);
  letRowsChange(monthly);
  monthly.run("SELECT note, income / 12 FROM pay");
  monthly.fetch();
  EXPECT_EQ(monthly.setPos(1, SQL_DELETE), "error HY000");

  connection.run("CREATE TABLE names (name VARCHAR(20))");
  connection.run("INSERT INTO names VALUES (('Annemarie'), ('Anne'))");
  // With columns limited to four characters, 'Annemarie' is read as 'Anne', which is the other
  // row's full name. The delete has to be refused rather than remove that row.
  Connected limited(site.store("LimitCursorColumnsize=4"));
  Statement cut(limited);
  letRowsChange(cut);
  cut.run("SELECT name FROM names");
  cut.fetch();
  EXPECT_EQ(cut.setPos(1, SQL_DELETE), "error HY000");
  EXPECT_EQ(connection.rows("SELECT name FROM names"), "Annemarie;Anne");

  query.close();
  SQLINTEGER ids[] = {7, 8};
  // The operation array applies to adding as well: the first buffer row is skipped, so 8 arrives
  // in the table and 7 doesn't.
  SQLUSMALLINT operations[] = {SQL_ROW_IGNORE, SQL_ROW_PROCEED};
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  query.point(SQL_ATTR_ROW_OPERATION_PTR, operations);
  query.bindColumn(1, SQL_C_LONG, ids);
  query.run("SELECT id FROM t");
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  EXPECT_EQ(connection.rows("SELECT id FROM t"), "1;1;8");
}

TEST(RowChanges, TheBookmarkOfAnAddedRowLeadsToNoOther) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER)");
  connection.run("INSERT INTO t VALUES ((1), (2), (3))");
  Statement query(connection);
  letRowsChange(query);
  query.set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
  query.run("SELECT id FROM t");
  query.fetch();
  SQLINTEGER id = 4;
  char bookmark[20] = "";
  SQLLEN length = 0;
  // Column 0 is the bookmark column; adding a row writes the new row's bookmark into this buffer.
  query.bindColumn(0, SQL_C_VARBOOKMARK, bookmark, sizeof bookmark, &length);
  query.bindColumn(1, SQL_C_LONG, &id);
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  EXPECT_EQ(length, 8);
  // Without bindings, the fetches below leave the bookmark in its buffer alone.
  SQLFreeStmt(query, SQL_UNBIND);
  query.point(SQL_ATTR_FETCH_BOOKMARK_PTR, bookmark);
  // The static result doesn't contain the added row. The cursor ends up behind the last row: there
  // is no next one, and the prior one is the third.
  EXPECT_EQ(query.fetch(SQL_FETCH_BOOKMARK), "no data");
  EXPECT_EQ(query.fetch(SQL_FETCH_NEXT), "no data");
  EXPECT_EQ(query.fetch(SQL_FETCH_PRIOR), "ok");
  EXPECT_EQ(query.text(1), "3");
}

TEST(RowChanges, AValueThatWasFetchedCutIsNotWrittenBack) {
  const Site site;
  const std::string text(1500, 'x');
  // Two limits cut the long text of 1500 characters: 0 leaves it to the connection's SSCLCBL=1,
  // which cuts at 1024, and 5 sets the limit on the statement.
  for (const SQLULEN maxLength : {0, 5}) {
    Connected connection(site.store(maxLength ? "" : "SSCLCBL=1"));
    connection.run("CREATE TABLE t (a INTEGER, b LONGVARCHAR)");
    connection.run("INSERT INTO t VALUES (1, '" + text + "')");
    connection.run("INSERT INTO t VALUES (3, '" + text.substr(0, 500) + "')");
    Statement query(connection);
    letRowsChange(query);
    query.set(SQL_ATTR_MAX_LENGTH, maxLength);
    SQLINTEGER a;
    char b[2000];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &length);
    EXPECT_EQ(query.run("SELECT * FROM t"), maxLength ? "ok" : "info 01000");
    EXPECT_EQ(query.fetch(), "ok");
    EXPECT_EQ(length, maxLength ? 5 : 1024);
    // Only a was changed, so the shortened b in the buffer must not replace the full text.
    a = 2;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT * FROM t WHERE a = 2"), "2," + text);
    // A changed b is written, and 01004 warns that the part beyond the cut is lost.
    b[0] = 'y';
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
    query.fetch();
    b[0] = 'y';
    // The second row's text has 500 characters. The limit of 1024 doesn't touch it, so there is no
    // warning; the limit of 5 cuts it, and the warning returns.
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), maxLength ? "info 01004" : "ok");
    query.close();
    connection.run("DROP TABLE t");
  }
}

// The buffers can't hold these values faithfully: a date drops the time, for instance, and a
// double can't carry all 20 digits of the NUMERIC. Writing back what the buffer shows would spoil
// the column, so an untouched buffer has to be left out of the update.
TEST(RowChanges, AColumnThatIsOnlyBoundKeepsItsValue) {
  const Site site;
  for (const auto& [type, value, cType] :
       std::initializer_list<std::tuple<std::string, std::string, SQLSMALLINT>>{
           {"DOUBLE", "0.30000000000000004", SQL_C_CHAR},
           {"NUMERIC(20, 4)", "1234567890123456.7891", SQL_C_DOUBLE},
           {"TIMESTAMP", "{ts '2020-01-02 03:04:05.678'}", SQL_C_TYPE_DATE},
           {"VARCHAR(9)", "'a€'", SQL_C_CHAR},  // the application's code page lacks it
           {"VARCHAR(9)", "NULL", SQL_C_CHAR}}) {
    // The table is filled and checked over a connection with the usual code page, so that the
    // losses of the other one can't hide in the comparison.
    Connected plain(site.store()), latin(site.store("IACP=4"));
    plain.run("CREATE TABLE t (a INTEGER, b " + type + ")");
    plain.run("INSERT INTO t VALUES (1, " + value + ")");
    Statement query(latin);
    letRowsChange(query);
    SQLINTEGER a;
    char b[50];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, cType, b, sizeof b, &length);
    query.run("SELECT * FROM t");
    query.fetch();
    // An update with nothing changed succeeds, too.
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << type;
    a = 2;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << type;
    // A comparison with NULL by = is never true, so that case needs IS NULL.
    const std::string same = value == "NULL" ? "b IS NULL" : "b = " + value;
    EXPECT_EQ(plain.rows("SELECT a FROM t WHERE " + same), "2") << type;
    query.close();
    plain.run("DROP TABLE t");
  }
}

TEST(RowChanges, ACursorShowsAComputedNumberAsItIsStored) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b NUMERIC(8, 2))");
  connection.run("INSERT INTO t VALUES (1, 5)");
  Statement query(connection);
  letRowsChange(query);
  char b[30];
  SQLLEN length;
  query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &length);
  query.run("SELECT * FROM t");
  query.fetch();
  // The column has two decimals and rounds this to 98.99. The refresh has to show the stored
  // number and not the digits that were sent.
  length = std::strlen(std::strcpy(b, "98.9899999999999"));
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
  EXPECT_EQ(query.setPos(1, SQL_REFRESH), "ok");
  EXPECT_STREQ(b, "98.99");
  EXPECT_EQ(connection.rows("SELECT b FROM t"), "98.99");
}

TEST(RowChanges, ATextThatWasFetchedCutIsOnlyWrittenWhenItWasChanged) {
  const Site site;
  Connected connection(site.store());
  for (const bool hasLengths : {false, true}) {
    connection.run("CREATE TABLE t (a INTEGER, b VARCHAR(9), c VARCHAR(9), d WVARCHAR(9))");
    connection.run("INSERT INTO t VALUES (1, 'abcdef', 'aééé', N'aééé')");
    Statement query(connection);
    letRowsChange(query);
    SQLINTEGER a;
    // b has room for three characters and a terminator, and d for two, so 'abcdef' arrives as
    // 'abc'. All three texts are cut, which gives three warnings.
    char b[4], c[5];
    char16_t d[3];
    SQLLEN lengths[3];
    query.bindColumn(1, SQL_C_LONG, &a);
    // Without a length buffer, the application has no sign but the warning that its text was cut;
    // the driver must keep track by itself.
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, hasLengths ? &lengths[0] : nullptr);
    query.bindColumn(3, SQL_C_CHAR, c, sizeof c, hasLengths ? &lengths[1] : nullptr);
    query.bindColumn(4, SQL_C_WCHAR, d, sizeof d, hasLengths ? &lengths[2] : nullptr);
    query.run("SELECT * FROM t");
    EXPECT_EQ(query.fetch(), "info 01004 01004 01004");
    a = 2;
    // The cut texts are as they were fetched, so the update leaves the whole ones in the table and
    // writes a alone.
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,abcdef,aééé,aééé");
    b[0] = 'x';
    // The fetch may have left the old text's full length here. 3 declares that 'xbc' is the whole
    // new value.
    lengths[0] = 3;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
    EXPECT_THAT(query.message(), HasSubstr("beginning of column 2"));
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,xbc,aééé,aééé");
    query.close();
    connection.run("DROP TABLE t");
  }
}

TEST(RowChanges, AChangeCanBeTakenBack) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b DOUBLE)");
  connection.run("INSERT INTO t VALUES (1, 1.5)");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER a;
  double b;
  query.bindColumn(1, SQL_C_LONG, &a);
  query.bindColumn(2, SQL_C_DOUBLE, &b);
  query.run("SELECT * FROM t");
  query.fetch();
  // Returning to 1.5 restores the value that was fetched first, yet it must be written, since the
  // table has 2.5 by then. The second 1.5 changes nothing and still succeeds.
  for (const double value : {2.5, 1.5, 1.5, 2.5}) {
    b = value;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT b FROM t"), value == 1.5 ? "1.5" : "2.5");
  }
  // The cursor's own copy has to follow the updates, both for what it shows and for finding the
  // row when a changes next.
  query.fetch(SQL_FETCH_FIRST);
  EXPECT_EQ(b, 2.5);
  a = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "7,2.5");
}

TEST(RowChanges, ARowCanBeChangedAgainAfterASuccessOrAFailure) {
  for (const SQLULEN cursorType : {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN}) {
    const Site site(kKeyset);
    Connected connection(site.store());
    fillTable(connection);
    Statement query(connection);
    letRowsChange(query);
    query.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    char text[20];
    SQLLEN length;
    query.bindColumn(2, SQL_C_CHAR, text, sizeof text, &length);
    // The column s appears plainly twice and once inside an expression, with only the first of
    // them bound. The unbound and computed ones must not get in the way of the update.
    ASSERT_EQ(query.run("SELECT id, s, s || 'x', S FROM t"), "ok") << query.message();
    ASSERT_EQ(query.fetch(), "ok");
    for (const std::string value : {"b", "", "too long for it", "c", "d"}) {
      // copy() writes no terminator, so the length alone marks the end of the text.
      length = value.copy(text, sizeof text);
      EXPECT_EQ(query.setPos(1, SQL_UPDATE), value.size() > 9 ? "error 22001" : "ok") << value;
      // The empty text is stored as NULL. The one that is too long for nine characters fails and
      // leaves that NULL in place, after which 'c' must still find the row.
      const std::string stored = value.empty() ? "NULL" : value.size() > 9 ? "NULL" : value;
      EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), stored);
    }
    // The value is promised for later, so the update stops and asks for it. Cancelling there must
    // leave the row changeable, as the second attempt shows.
    length = SQL_DATA_AT_EXEC;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "need data");
    EXPECT_EQ(query(SQLCancel(query)), "ok");
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "need data");
    // The first call asks for the column's data, the two pieces are joined to "ef", and the last
    // call carries out the update.
    query.paramData();
    query.putData("e");
    query.putData("f");
    EXPECT_EQ(query.paramData(), "ok");
    // The fetch also replaces SQL_DATA_AT_EXEC with a real length, so the next update has its
    // value at hand.
    query.fetch(SQL_FETCH_FIRST);
    EXPECT_STREQ(text, "ef");
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), "ef");
    length = std::string("too long for it").copy(text, sizeof text);
    // A failed add must not move the cursor: the delete that follows still hits row 1, and three
    // of the four rows remain.
    EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "error 22001");
    EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
    EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t"), "3");
  }
}

TEST(RowChanges, ARowIsFoundAgainAfterItsColumnHasCutAValue) {
  const Site site;
  Connected connection(site.store());
  // Both columns store less than they are sent: 1.239 becomes 1.24, and the timestamp keeps three
  // decimals of six. A later search by the value that was sent would miss the row.
  for (const auto& [type, value, stored] :
       {std::tuple("NUMERIC(9, 2)", "1.239", "1.24"),
        {"TIMESTAMP", "2020-01-02 03:04:05.123456", "2020-01-02 03:04:05.123"}}) {
    connection.run(std::string("CREATE TABLE t (a INTEGER, b ") + type + ')');
    connection.run("INSERT INTO t VALUES ((1, NULL), (7, NULL))");
    Statement query(connection);
    letRowsChange(query);
    SQLINTEGER a;
    char b[30];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &length);
    query.run("SELECT * FROM t");
    query.fetch();
    std::strcpy(b, value);
    // The column was NULL when fetched, and the length said so. It has to be replaced, or the new
    // text would count as null.
    length = SQL_NTS;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    // The first two rounds leave a at 1 and the third changes it; each has to find the row by what
    // the column kept.
    for (const int next : {1, 1, 2}) {
      a = next;
      EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    }
    query.fetch(SQL_FETCH_FIRST);
    EXPECT_STREQ(b, stored);
    EXPECT_EQ(connection.rows("SELECT * FROM t"), std::string("2,") + stored + ";7,NULL");
    query.close();
    connection.run("DROP TABLE t");
  }
}

TEST(RowChanges, ARowMayTakeMoreThanOnePositionedUpdate) {
  const Site site;
  Connected connection(site.store());
  for (const SQLULEN cursorType : {SQL_CURSOR_FORWARD_ONLY, SQL_CURSOR_STATIC}) {
    fillTable(connection);
    Statement query(connection), update(connection);
    query.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
    if (cursorType == SQL_CURSOR_STATIC) {
      // The cursor shows s only in upper case, so it has no plain copy of the column that is being
      // updated. Three updates in a row must work nevertheless.
      ASSERT_EQ(query.run("SELECT id, UCASE(s) FROM t FOR UPDATE"), "ok");
      query.fetch();
      for (const char* text : {"a", "b", "c"})
        EXPECT_EQ(update.run(std::string("UPDATE t SET s = '") + text + "' WHERE CURRENT OF c"),
                  "ok");
      query.close();
    }
    ASSERT_EQ(query.run("SELECT id, s, id + 1 FROM t FOR UPDATE"), "ok");
    query.fetch();
    EXPECT_EQ(update.run("UPDATE t SET \"S\" = 'x' WHERE CURRENT OF c"), "ok");
    // The new s is computed in the table, so the cursor can't know it. The row can't be found
    // again after this, and the delete that follows is refused.
    EXPECT_EQ(update.run("UPDATE t SET s = s || 'y', id = 9 WHERE CURRENT OF c"), "ok");
    EXPECT_EQ(update.run("DELETE FROM t WHERE CURRENT OF c"), "error HY000");
    query.fetch();
    // The refusal concerns the first row only; the second can be deleted as usual.
    EXPECT_EQ(update.run("DELETE FROM t WHERE CURRENT OF c"), "ok");
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "9,xy;3,a;4,b");
    query.close();
    connection.run("DROP TABLE t");
  }
}

// PHP's odbc_prepare asks for the parameters' types before the statement runs.
TEST(RowChanges, APositionedUpdateDescribesItsParameters) {
  const Site site;
  Connected connection(site.store());
  fillTable(connection);
  Statement query(connection), update(connection);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  ASSERT_EQ(query.run("SELECT * FROM t FOR UPDATE"), "ok");
  // Preparing comes before the first fetch, so it can't depend on a current row. The parameter's
  // type is that of the column s.
  ASSERT_EQ(update.prepare("UPDATE t SET s = ? WHERE CURRENT OF c"), "ok");
  SQLSMALLINT type = 0;
  EXPECT_EQ(update(SQLDescribeParam(update, 1, &type, nullptr, nullptr, nullptr)), "ok");
  EXPECT_EQ(type, SQL_VARCHAR);
  char text[] = "new";
  update.bind(1, SQL_C_CHAR, SQL_VARCHAR, 9, text);
  // The prepared statement is reused, and every execution applies to the row that the cursor has
  // just moved to.
  while (query.fetch() == "ok") {
    EXPECT_EQ(update.execute(), "ok") << update.message();
  }
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,new;2,new;3,new;4,new");
}

// A table of a provider keeps blanks that the built-in store doesn't tell apart.
TEST(RowChanges, ARowIsFoundByItsTextWhateverBlanksTheApplicationSeesOrSends) {
  const Site site;
  // The provider's table keeps the fifth character of CHAR(5), so 'ab' is read back with three
  // blanks.
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (v VARCHAR(3), w WVARCHAR(3), s CHAR(5))");
  connection.run("INSERT INTO t VALUES ('x', N'x', 'ab')");
  Statement query(connection);
  letRowsChange(query);
  char texts[3][9];
  for (int i = 0; i < 3; ++i) query.bindColumn(i + 1, SQL_C_CHAR, texts[i], sizeof texts[i]);
  ASSERT_EQ(query.run("SELECT * FROM t"), "ok");
  query.fetch();
  EXPECT_STREQ(texts[2], "ab   ");
  // The surplus blanks don't fit into three characters and are dropped without an error, leaving
  // "yz ". The CHAR(5) column gets the opposite case, a text that is shorter than the column.
  for (char* text : {texts[0], texts[1]}) std::strcpy(text, "yz      ");
  std::strcpy(texts[2], "yz");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  query.fetch(SQL_FETCH_FIRST);
  EXPECT_THAT(texts,
              ElementsAre(testing::StrEq("yz "), testing::StrEq("yz "), testing::StrEq("yz   ")));
  // The search has to use the blanks as stored, although the application sent more of them for two
  // columns and fewer for the third.
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
  EXPECT_EQ(connection.rows("SELECT s FROM t"), "");
}

// A static cursor still shows it, and another row may have its values by now.
TEST(RowChanges, ARowThatWasDeletedStaysOutOfReach) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (s VARCHAR(9))");
  connection.run("INSERT INTO t VALUES (('x'), ('y'))");
  Statement query(connection), positioned(connection);
  letRowsChange(query);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  char text[9];
  query.bindColumn(1, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT s FROM t FOR UPDATE"), "ok");
  query.fetch();
  // After this delete, the second row is changed to 'x', the very value that the deleted row had.
  // Back on the first row, a search by value would hit that other row.
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
  query.fetch();
  std::strcpy(text, "x");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  query.fetch(SQL_FETCH_FIRST);
  // 01001 reports that no row was changed. The cursor has to remember the deletion, and the
  // positioned delete after it must respect that as well.
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "info 01001");
  // Newer versions of unixODBC add the warning here, too.
  EXPECT_TRUE(positioned.run("DELETE FROM t WHERE CURRENT OF c").starts_with("no data"));
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "x");
}

TEST(RowChanges, ARowChangeDoesNotUndoAPositionedUpdate) {
  const Site site;
  Connected connection(site.store());
  fillTable(connection);
  Statement query(connection), update(connection);
  letRowsChange(query);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  SQLINTEGER id;
  char text[9];
  query.bindColumn(1, SQL_C_LONG, &id);
  query.bindColumn(2, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT * FROM t FOR UPDATE"), "ok");
  query.fetch();
  std::strcpy(text, "x");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(update.run("UPDATE t SET s = 'y' WHERE CURRENT OF c"), "ok");
  // Only id is new here. The buffer still holds the 'x' from the earlier change, and writing it
  // again would undo the 'y' of the positioned update.
  id = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 7"), "y");
}

TEST(RowChanges, AKeysetWithALongColumnDoesNotUndoWhatSomebodyElseHasChanged) {
  const Site site(kKeyset);
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER, s VARCHAR(9), l LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, 'old', NULL)");
  Statement query(connection);
  letRowsChange(query);
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_KEYSET_DRIVEN);
  SQLINTEGER id;
  char text[9];
  query.bindColumn(1, SQL_C_LONG, &id);
  query.bindColumn(2, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT id, s, l FROM t"), "ok") << query.message();
  ASSERT_EQ(query.fetch(), "ok");
  // Changes s after the cursor has read it as 'old', which the next update must notice instead of
  // writing.
  connection.run("UPDATE t SET s = 'new', l = 'long' WHERE id = 1");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01001");
  // The long column comes from the table when asked for, so it shows the new text although the row
  // was fetched before the change.
  EXPECT_EQ(query.text(3), "long");
  EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), "new");

  // The way back from the added row doesn't read this one anew.
  EXPECT_EQ(query.setPos(1, SQL_REFRESH), "ok");
  // After the refresh the cursor knows 'new'. Had adding a row made it read this one again, it
  // would know 'newer', and the update below would go through unnoticed. The delete in between
  // removes just the added row.
  connection.run("UPDATE t SET s = 'newer'");
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  connection.run("DELETE FROM t WHERE s = 'new'");
  id = 2;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01001");
  EXPECT_EQ(connection.rows("SELECT id, s FROM t"), "1,newer");

  char longText[9];
  SQLLEN length;
  query.bindColumn(3, SQL_C_CHAR, longText, sizeof longText, &length);
  ASSERT_EQ(query.fetch(SQL_FETCH_FIRST), "ok");
  // Another's change to the long column doesn't count as a conflict, but the 'long' that the
  // buffer still holds must not overwrite 'longer' either.
  connection.run("UPDATE t SET l = 'longer'");
  std::strcpy(text, "last");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT s, l FROM t"), "last,longer");
  // The second value equals the text that was fetched at first. It must be written all the same,
  // as 'x' has been stored since.
  for (const std::string value : {"x", "long"}) {
    length = value.copy(longText, sizeof longText);
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT l FROM t"), value);
  }

  // Of a value that is longer than the buffer, the application may want to keep just what it sees.
  connection.run("UPDATE t SET l = 'too long for it'");
  // Of the 15 characters, the buffer takes eight and a terminator. Leaving buffer and length alone
  // keeps the whole text in the table.
  EXPECT_EQ(query.fetch(SQL_FETCH_FIRST), "info 01004");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "too long for it");
  // A length of 8 says that the visible part is meant to be the value, so 'too long' is written,
  // with a warning for the loss.
  length = sizeof longText - 1;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "too long");

  // With a size of 0, the fetch can deliver no text and warns. What the application puts there
  // afterwards is still written.
  query.bindColumn(3, SQL_C_CHAR, longText, 0);
  EXPECT_EQ(query.fetch(SQL_FETCH_FIRST), "info 01004");
  std::strcpy(longText, "brief");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "brief");
}

TEST(RowChanges, AShorterTextMayKeepTheLengthOfTheOldOne) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b VARCHAR(9))");
  connection.run("INSERT INTO t VALUES (12345, 'abcdef')");
  Statement query(connection);
  letRowsChange(query);
  char a[9];
  char16_t b[9];
  SQLLEN lengths[2];
  query.bindColumn(1, SQL_C_CHAR, a, sizeof a, &lengths[0]);
  query.bindColumn(2, SQL_C_WCHAR, b, sizeof b, &lengths[1]);
  query.run("SELECT * FROM t");
  query.fetch();
  // The lengths aren't adjusted and may still be 5 and 6 from the fetch. The terminator inside
  // that range has to end the text; CHAR_LENGTH proves that nothing behind it was stored.
  for (const char* next : {"78", "6"}) {
    std::strcpy(a, next);
    // The count includes the terminator, and plain digits convert to char16_t one by one.
    std::copy_n(next, std::strlen(next) + 1, b);
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT a, b, CHAR_LENGTH(b) FROM t"),
              std::string(next) + ',' + next + ',' + std::to_string(std::strlen(next)));
  }
}

// Even if the cursor can't show the new value, or the buffer has no length.
TEST(RowChanges, AChangeIsWrittenOnce) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (a INTEGER, b LONGVARCHAR, c BINARY(4))");
  connection.run("INSERT INTO t VALUES (1, 'short', CAST(0x01000203 AS BINARY(4)))");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER a;
  std::string b(100'000, '\0');
  char c[4];
  query.bindColumn(1, SQL_C_LONG, &a);
  query.bindColumn(2, SQL_C_CHAR, b.data(), b.size());
  // Some programs declare more room than they have.
  query.bindColumn(3, SQL_C_BINARY, c, INT32_MAX);
  ASSERT_EQ(query.run("SELECT * FROM t"), "ok");
  query.fetch();
  // The rest of the buffer is zero, so the text ends after 70,000 characters even without a
  // length.
  std::fill_n(b.begin(), 70'000, 'x');
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
  EXPECT_EQ(connection.rows("SELECT CHAR_LENGTH(b), c FROM t"), "70000,01000203");
  // The buffer keeps the 70,000 characters that were written before. They aren't new any more, so
  // changing a must leave 'other' in place.
  connection.run("UPDATE t SET b = 'other'");
  a = 2;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,other,01000203");
  // The value has a zero byte in the middle, so for binary data a zero can't mark the end. A
  // change in the last byte must still be noticed, although the declared size says nothing about
  // the real one.
  for (const char last : {4, 5}) {
    c[3] = last;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT c FROM t"), "0100020" + std::to_string(last));
  }
}

TEST(RowChanges, ANewValueForAComputedColumnIsNotForgottenInSilence) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b INTEGER)");
  connection.run("INSERT INTO t VALUES (1, 2)");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER values[2];
  char text[4];  // cut, as its terminator has no room
  SQLLEN length;
  query.bindColumn(1, SQL_C_LONG, &values[0]);
  query.bindColumn(2, SQL_C_LONG, &values[1]);
  query.bindColumn(3, SQL_C_CHAR, text, sizeof text, &length);
  query.run("SELECT a + 1, b, 'text' FROM t");
  query.fetch();
  // The buffers are as fetched, and the text that was cut doesn't count as a change, so there is
  // nothing to warn about.
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  // b can take its 7, but a + 1 has no column to write to. The update goes ahead with b, and the
  // warning tells that the other value was dropped.
  values[0] = values[1] = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01000");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,7");
}

}  // namespace
}  // namespace stack
