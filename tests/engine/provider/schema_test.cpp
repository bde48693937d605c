// A dynamic schema: names, the catalog queries, views, and who may do what.
#include "tests/engine/provider/fixture.h"

#include <cstring>

namespace {

using testing::Contains;
using testing::UnorderedElementsAre;

// Checks how the engine finds tables, views, procedures and privileges when the provider supplies
// the schema. The tests set connectOptions before connect(), whose script chooses how the provider
// treats names and what it supports; they then compare catalog answers, SQL states and logged
// events. catalog() runs one catalog function on a statement of its own and turns chosen columns
// of each row into text.
class Schema : public ProviderTest {
 protected:
  // Some columns of a catalog query's rows.
  template <class Entry, class... Arguments>
  Strings catalog(std::vector<int> columns, Entry entry, Arguments... arguments) {
    // A fresh statement for each query, so that no cursor stays open between two calls.
    Statement statement(*database);
    statement.check(entry(statement.handle(), arguments...));
    Strings found;
    while (statement.fetch()) {
      std::string& row = found.emplace_back();
      for (const int column : columns) {
        // Columns are compared by number, so the first one must not be listed again later.
        if (column != columns.front()) row += ' ';
        // A '-' marks a column for which appendValue() reports no value, which keeps the positions
        // readable.
        if (!statement.appendValue(column, row)) row += '-';
      }
    }
    return found;
  }
};
ON_BOTH_WIDTHS(Schema);

// Both macros expand to two arguments, a name and its length, so one of them fills one name
// parameter of a catalog function. ANY passes a null name, which sets no restriction.
#define ANY nullptr, 0
// Pasting u in front makes a UTF-16 literal, as these functions take; LFDS_NTS says that it ends
// at its terminator.
#define NAME(text) u##text, LFDS_NTS

TEST_P(Schema, CatalogQueriesAskTheProviderAndAddTheEnginesViews) {
  connectOptions.withSchemaFiles = true;
  // The answers must be the same whether or not the provider says that it handles search patterns.
  for (const std::string patterns : {"0", "1"}) {
    SCOPED_TRACE(patterns);
    connect(
        "procedure p_1, in a INTEGER, out b DATE, return BIT, rows child; info "
        "SUPPORT_SCHEMA_SEARCH_PATTERN " +
            patterns,
        {"CREATE TABLE ann.\"p\u00e8re\" (id INTEGER PRIMARY KEY, name VARCHAR(9))",
         "CREATE TABLE child (a INTEGER, b INTEGER REFERENCES \"p\u00e8re\" (id), PRIMARY KEY (b, "
         "a))",
         "CREATE INDEX by_a ON child (a)", "ALTER TABLE child ADD c DATE",
         "CREATE VIEW chosen AS SELECT a FROM child"});
    // The pattern finds a table from the provider and a view from the engine. Their owners differ:
    // the table was created without one and shows LFUSER, the view shows the user of the
    // connection.
    EXPECT_THAT(catalog({1, 2, 3}, LFDS_Tables_odbc3, ANY, ANY, NAME("ch%"), ANY),
                ElementsAre("LFUSER child TABLE", "joe chosen VIEW"));
    EXPECT_THAT(catalog({2}, LFDS_Tables_odbc3, ANY, NAME("ann"), ANY, NAME("TABLE")),
                ElementsAre("p\u00e8re"));
    EXPECT_EQ(catalog({2}, LFDS_Tables_odbc3, ANY, ANY, ANY, NAME("SYSTEM TABLE")).size(), 8);
    // A lone % asks for a list instead of tables: the qualifiers here, then the owners, then the
    // table types.
    EXPECT_THAT(catalog({0}, LFDS_Tables_odbc3, NAME("%"), NAME(""), NAME(""), ANY),
                ElementsAre("SCHEMA"));
    EXPECT_THAT(catalog({1}, LFDS_Tables_odbc3, NAME(""), NAME("%"), NAME(""), ANY),
                UnorderedElementsAre("ann", "LFUSER", "joe"));
    EXPECT_THAT(catalog({3}, LFDS_Tables_odbc3, NAME(""), NAME(""), NAME(""), NAME("%")),
                UnorderedElementsAre("TABLE", "VIEW"));
    // The pattern _ stands for exactly one character, so it finds a, b and c but would not find a
    // longer name. c was added by ALTER TABLE and takes position 3.
    EXPECT_THAT(catalog({2, 3, 16}, LFDS_Columns_odbc3, ANY, ANY, NAME("ch%"), NAME("_")),
                ElementsAre("child a 1", "child b 2", "child c 3", "chosen a 1"));
    // 91 is the type code for c, which was declared DATE.
    EXPECT_THAT(catalog({3, 4, 16}, LFDS_Columns_odbc3, ANY, ANY, NAME("child"), NAME("c")),
                ElementsAre("c 91 3"));
    // The backslash makes the underscore an ordinary character instead of a pattern.
    EXPECT_EQ(catalog({3}, LFDS_Columns_odbc3, ANY, ANY, NAME("LF\\_TABLES"), ANY).size(), 8);
    // The first value is 0 for the unique index of the primary key and 1 for by_a. The key's
    // columns come as declared in the key, b before a, not as in the table.
    EXPECT_THAT(catalog({3, 5, 7, 8}, LFDS_Statistics_odbc3, ANY, ANY, NAME("child"), 1, 0),
                ElementsAre("0 child_KEY1 1 b", "0 child_KEY1 2 a", "1 by_a 1 a"));
    EXPECT_THAT(catalog({3, 4}, LFDS_PrimaryKeys_odbc3, ANY, ANY, NAME("child")),
                ElementsAre("b 1", "a 2"));
    // The same foreign key is asked for twice, here by the table it refers to and next by the
    // table that holds it.
    EXPECT_THAT(
        catalog({2, 3, 6, 7}, LFDS_ForeignKeys_odbc3, ANY, ANY, NAME("p\u00e8re"), ANY, ANY, ANY),
        ElementsAre("p\u00e8re id child b"));
    EXPECT_THAT(
        catalog({2, 3, 6, 7}, LFDS_ForeignKeys_odbc3, ANY, ANY, ANY, ANY, ANY, NAME("child")),
        ElementsAre("p\u00e8re id child b"));
    EXPECT_THAT(catalog({1}, LFDS_SpecialColumns_odbc3, 1, ANY, ANY, NAME("p\u00e8re"), 0, 1),
                ElementsAre("id"));
    EXPECT_THAT(catalog({2}, LFDS_Procedures_odbc3, ANY, ANY, NAME("p\\_%")), ElementsAre("p_1"));
    // Two entries are named b: the output parameter, kind 4, and a column of the result taken from
    // child, kind 3.
    EXPECT_THAT(catalog({3, 4}, LFDS_ProcedureColumns_odbc3, ANY, ANY, NAME("p%"), NAME("b")),
                UnorderedElementsAre("b 4", "b 3"));
    // Joins two system tables; the counts include the column that ALTER TABLE added, so child has
    // 3.
    EXPECT_THAT(rows("SELECT t.table_name, COUNT(*) FROM LF_TABLES t, LF_COLUMNS c WHERE "
                     "t.table_name = c.table_name "
                     "AND t.table_type <> 'SYSTEM TABLE' GROUP BY t.table_name"),
                ElementsAre("child|3", "chosen|1", "p\u00e8re|2"));
    // 'CHILD' must not bring a second row for child.
    EXPECT_THAT(rows("SELECT table_name FROM LF_TABLES WHERE table_name IN ('child', 'CHILD', "
                     "'chosen', 'LF_INFO') ORDER BY 1"),
                ElementsAre("child", "chosen", "LF_INFO"));
  }
}

TEST_P(Schema, NamesMayHaveToBeTheConnectionsOwn) {
  // The three tables named t differ in their one column, so the column that can be selected tells
  // which table the bare name found.
  const Strings tables = {
      "CREATE TABLE far.ann.t (a INTEGER)", "CREATE TABLE near.ann.t (b INTEGER)",
      "CREATE TABLE near.bob.t (c INTEGER)", "CREATE TABLE far.ann.only_far (a INTEGER)"};
  const std::string names = "info QUALIFIER_NAME near;";
  // The current qualifier near does not decide by itself: a plain t finds far.ann.t. An owner of
  // bob leads to near.bob.t, and validating the qualifier leads to near.ann.t.
  for (const auto& [script, column] :
       {std::pair{"", "a"},
        {"info OWNER_NAME bob", "c"},
        {"info VALIDATE_TABLE_WITH_QUALIFIER 1", "b"},
        {"info OWNER_NAME bob; info VALIDATE_TABLE_WITH_OWNER 1", "c"}}) {
    connect(names + script, tables);
    EXPECT_EQ(errorOf("SELECT " + std::string(column) + " FROM t"), "") << script;
    // only_far exists under far alone, so it is found until validation requires the connection's
    // own qualifier or owner.
    EXPECT_EQ(database->errorOf("SELECT * FROM only_far").sqlState,
              std::strstr(script, "VALIDATE") ? "42S02" : "")
        << script;
    // A fully written name and the system tables are reachable in all four cases.
    EXPECT_EQ(errorOf("SELECT a FROM far.ann.t") + errorOf("SELECT * FROM LF_TABLES"), "")
        << script;
    // The insert must pick the same table as the select that follows, or the row would be missing.
    database->execute("INSERT INTO t VALUES (1)");
    EXPECT_THAT(rows("SELECT * FROM t"), ElementsAre("1"));
  }
  // No tables are created here, and the system tables are listed under the current qualifier.
  connect(names + "info USE_CURRENT_QUALIFIER_FOR_SYSTEM_SCHEMA 1");
  EXPECT_THAT(rows("SELECT DISTINCT table_qualifier FROM LF_TABLES"), ElementsAre("near"));
}

TEST_P(Schema, ViewsMayBeFilteredByTheCurrentQualifier) {
  connectOptions.withSchemaFiles = true;
  connect("info FILTER_VIEWS_WITH_QUALIFIER_NAME 1; info QUALIFIER_NAME near",
          {"CREATE VIEW v AS SELECT 1 a", "CREATE VIEW far.ann.w AS SELECT 1 a"});
  // v was created without a qualifier and takes near; w belongs to far and is left out.
  EXPECT_THAT(catalog({0, 2}, LFDS_Tables_odbc3, ANY, ANY, ANY, NAME("VIEW")),
              ElementsAre("near v"));
}

TEST_P(Schema, AProviderMayKeepViewsItself) {
  connect("series s 4");
  // Without schema files the engine has nowhere to keep a view, and this provider has not offered
  // to.
  EXPECT_EQ(database->errorOf("CREATE VIEW v AS SELECT num FROM s").sqlState, "HYC00");  // no files

  connect("series s 4; support CREATE_VIEW DROP_VIEW QUERY_VIEW",
          {"CREATE VIEW v AS SELECT num + 1 AS m, label FROM s WHERE half = 1"});
  // half is 1 for rows 2 and 3, whose m is 3 and 4. Only row 3 passes m > 3.
  EXPECT_THAT(rows("SELECT label FROM v WHERE m > 3"), ElementsAre("row 3"));
  // The provider is asked for v itself and not for s, so the view is not expanded by the engine.
  EXPECT_THAT(events({"select"}), ElementsAre("select v"));
  // m is 3 or 4, but s ends at 3, which leaves one match.
  EXPECT_THAT(rows("SELECT s.num FROM s, v WHERE m = num"), ElementsAre("3"));
  database->execute("DROP VIEW v");
  EXPECT_EQ(database->errorOf("SELECT * FROM v").sqlState, "42S02");
}

TEST_P(Schema, PrivilegesAreAskedForEveryObjectAsWritten) {
  connectOptions.withSchemaFiles = true;
  connect("series s 1; support PRIVILEGES; procedure p",
          {"CREATE TABLE t (a INTEGER)", "CREATE VIEW v AS SELECT a FROM t"});
  // Each case lists the expected questions as a privilege number and an object. The last entry is
  // the one refused below. The cases share one database, so the drops of v and t stand at the end.
  const std::pair<const char*, Strings> cases[] = {
      {"SELECT 1", {}},
      {"SELECT * FROM s, t", {"1 s", "1 t"}},
      {"SELECT * FROM (SELECT a FROM t) d WHERE a IN (SELECT num FROM s)", {"1 t", "1 s"}},
      {"SELECT num FROM s UNION SELECT a FROM t", {"1 s", "1 t"}},
      {"INSERT INTO t SELECT num FROM s", {"1 s", "2 t"}},
      {"UPDATE t SET a = (SELECT MAX(num) FROM s)", {"1 s", "3 t"}},
      {"{CALL p}", {"15 p"}},
      {"CREATE INDEX i ON t (a)", {"13 t"}},
      {"GRANT SELECT ON s TO u", {"22 s"}},
      {"DROP ROLE r", {"21"}},
      {"DROP VIEW v", {"17 v"}},
      {"DROP TABLE t", {"12 t"}}};
  script("at may joe 1 v, status 1");
  // The refusal names the view, the object that was written, and not the table under it.
  EXPECT_THAT(errorOf("SELECT * FROM v"), HasSubstr("Insufficient privilege on object:v"));
  for (const auto& [sql, expected] : cases) {
    SCOPED_TRACE(sql);
    // SELECT 1 touches no object, so there is nothing to refuse.
    if (!expected.empty()) {
      script("at may joe " + expected.back() + ", status 1");
      events();
      EXPECT_THAT(errorOf(sql),
                  HasSubstr("42000 [Lumenforge SDK SQL Engine]Insufficient privilege"));
      // A refused statement must stop at the questions, with nothing carried out and no other
      // event logged.
      EXPECT_THAT(events(), testing::Each(testing::StartsWith("may")));
    }
    events();
    // The refusal held for one question, so the same statement now succeeds and its questions can
    // be collected.
    EXPECT_EQ(errorOf(sql), "");
    Strings asked = events({"may"});
    // The size of the literal counts its terminator, 8 in all, which also removes the blank after
    // the name: "may joe 1 s" becomes "1 s".
    for (std::string& line : asked) line.erase(0, std::size("may joe"));
    EXPECT_THAT(asked, testing::UnorderedElementsAreArray(expected));
  }
}

TEST_P(Schema, AccessControlAndNativeCommandsGoToTheProvider) {
  connect("support NATIVE_COMMAND");
  for (const auto& [sql, event] :
       {std::pair{"CREATE USER u IDENTIFIED BY pw USERDATA 'd'", "dcl 18 user u/pw/d"},
        {"DROP USER u", "dcl 19 user u//"},
        {"CREATE ROLE r", "dcl 20 role r"},
        {"GRANT SELECT, UPDATE ON ann.t TO u, r", "dcl 22 6 7 on ann.t for u for r"},
        {"REVOKE r FROM u", "dcl 23 r for u"}}) {
    EXPECT_EQ(errorOf(sql), "");
    // Each command reaches the provider as one event and is committed at once, after which a new
    // transaction begins.
    EXPECT_THAT(events(), ElementsAre(event, "commit", "begin"));
  }
  EXPECT_EQ(database->execute("PROVIDER series \u00e9 2"), 1);
  // Text the engine does not know is first offered to the provider and then run as a native
  // command. It creates the table that the next query counts.
  EXPECT_THAT(events(), ElementsAre("offered PROVIDER series \u00e9 2",
                                    "native PROVIDER series \u00e9 2", "commit", "begin"));
  EXPECT_THAT(rows("SELECT COUNT(*) FROM \"\u00e9\""), ElementsAre("2"));
  // The SELECT is ordinary SQL and is not offered. NONSENSE is offered, not taken, and ends as a
  // syntax error.
  EXPECT_THAT(events({"offered"}), IsEmpty());
  EXPECT_EQ(database->errorOf("NONSENSE here").sqlState, "42000");
  EXPECT_THAT(events(), Contains("offered NONSENSE here"));
}

}  // namespace
