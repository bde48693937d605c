// The catalog requests of ODBC, JDBC and OLE DB: what the engine is asked, and what the client
// gets.
#include "tests/service/service_fixture.h"

namespace support {
namespace {

// Arguments as texts: "#3" is a number, "~" NULL, and "-" is not defined at all.
using Arguments = std::vector<std::string>;

// The names are chosen to tell patterns from exact names: in a search pattern "_" stands for any
// one character, so "a_b" as a pattern also finds axb. Many expected rows below depend on these
// columns, keys and the descending index.
struct Catalog : testing::Test {
  Catalog() {
    session.execute(
        "CREATE TABLE a_b (id INTEGER NOT NULL, price DECIMAL(7,2), name WVARCHAR(10), PRIMARY KEY "
        "(id))");
    session.execute(
        "CREATE TABLE axb (id INTEGER, owner_id INTEGER, CONSTRAINT link FOREIGN KEY (owner_id) "
        "REFERENCES a_b (id))");
    session.execute("CREATE INDEX by_price ON a_b (price DESC)");
    session.execute("CREATE VIEW cheap AS SELECT id FROM a_b");
  }

  // Variables and values may differ in number: "-" adds an undefined variable and no value, while
  // "~" adds a text variable whose value is NULL. So {"-", "LFUSER"} sends two variables and one
  // value, and the place of a variable tells what it restricts.
  static void run(Cursor& cursor, int32_t id, const Arguments& arguments) {
    std::vector<std::optional<Variable>> variables;
    Values values;
    for (const std::string& each : arguments) {
      const bool isNumber = each.starts_with('#');
      variables.push_back(
          each == "-"
              ? std::nullopt
              : std::optional(isNumber ? Variable{ValueType::Int16, LFDS_TYPE_SMALLINT} : kText));
      // isNumber counts as 1 or 0 here, so "#3" loses its first character and "s" stays whole.
      if (each != "-")
        values.push_back(each == "~" ? std::nullopt : std::optional(each.substr(isNumber)));
    }
    cursor.runCatalog(id, variables, values);
  }

  // A letter for each column: text, integer, decimal or binary; "." leaves it out.
  static std::vector<std::string> rows(Session& session, int32_t id, const Arguments& arguments,
                                       std::string_view columns) {
    Cursor cursor(session);
    run(cursor, id, arguments);
    std::vector<Variable> variables;
    for (char letter : columns)
      variables.push_back(
          letter == '.'   ? Variable{}
          : letter == 't' ? kText
          : letter == 'i'
              ? kInteger
              : Variable{letter == 'd' ? ValueType::Decimal : ValueType::Binary, 0, 20});
    cursor.defineColumns(variables);
    return cursor.fetchAll();
  }
  std::vector<std::string> rows(int32_t id, const Arguments& arguments, std::string_view columns) {
    return rows(session, id, arguments, columns);
  }

  // Every column as text; NULL is left empty, and the catalog's name is "C".
  std::vector<std::string> wholeRows(int32_t id, const Arguments& arguments, size_t columns) {
    // The replacement works on the joined row, wherever the words stand:
    // "SCHEMA|LFUSER|P;2|0|0|0|NULL|NULL" becomes "C|LFUSER|P;2|0|0|0||". NULL and an empty text
    // look the same afterwards, so a test that must tell them apart needs rows().
    std::vector<std::string> whole = rows(id, arguments, std::string(columns, 't'));
    for (std::string& row : whole)
      for (const auto& [word, shorter] : {std::pair("NULL", ""), {"SCHEMA", "C"}})
        for (size_t at; (at = row.find(word)) != row.npos;) row.replace(at, strlen(word), shorter);
    return whole;
  }

  // The procedures have the types 1, NULL and 2, which request 217 shows as 2, 1 and 3. Of F's
  // columns, request 216 returns those with the roles 5, 1, 2 and 4 and request 215 the two with
  // role 3; "unknown", with role 0, appears in neither.
  void addProcedures() {
    for (const char* values :
         {"'P;1', 1, 2, 3, 'first', 1", "'P;2', 0, 0, 0, NULL, NULL", "'F', 0, 0, 0, NULL, 2"})
      session.execute(std::string("INSERT INTO LF_PROC VALUES ('SCHEMA', 'LFUSER', ") + values +
                      ", NULL)");
    // Role, type, its name, size, length, scale, radix, nullable; no user data; remarks.
    for (const char* values : {"'result', 5, 8, 'DOUBLE', 53, 8, NULL, 2, 2, NULL, NULL",
                               "'in', 1, 12, 'VARCHAR', 20, 21, NULL, NULL, 1, NULL, 'note'",
                               "'both', 2, 3, 'DECIMAL', 7, 9, 2, 10, 0, NULL, NULL",
                               "'out', 4, -7, 'BIT', 1, 2, 0, NULL, 0, NULL, NULL",
                               "'unknown', 0, 4, 'INTEGER', 10, 4, 0, 10, 0, NULL, NULL",
                               "'real', 3, 7, 'REAL', 24, 4, NULL, 2, 1, NULL, 'column'",
                               "'bytes', 3, -2, 'BINARY', 5, 6, NULL, NULL, 0, NULL, NULL"})
      session.execute(std::string("INSERT INTO LF_PROCCOLUMNS VALUES ('SCHEMA', 'LFUSER', 'F', ") +
                      values + ")");
  }

  // The session must be declared after the site: it is built from it, and so is also destroyed
  // before it.
  Site site{WATCHED_ENGINE};
  Session session{site};
};

// Requests below 100 are those of ODBC, from 101 those of JDBC and from 201 those of OLE DB. The
// ids in one case must lead to the same engine call and number of columns.
TEST_F(Catalog, EveryRequestAsksTheEngineInItsTerms) {
  const Arguments three = {"c", "s", "t"}, four = {"c", "s_", "t%", "~"},
                  six = {"c", "s", "t", "~", "", "u"};
  const std::string kThree = "'c', 1, 's', 1, 't', 1", kNone = "none, 0, none, 0, none, 0";
  // Behind each text stands its length. Where the client means exact names, the wildcards are
  // escaped and the lengths grow: "s_" with 2 becomes "s\_" with 3.
  const std::string kFour = "'c', 1, 's_', 2, 't%', 2, none, 0",
                    kEscaped = R"('c', 1, 's\_', 3, 't\%', 3)";
  // Arguments come in the client's order, not the engine's: 212 has its table in the fifth place,
  // and the engine gets it third. Values can change too: 117 turns its first flag from 1 into 0,
  // where 8 passes 1 and 0 unchanged, and 208 sends a text for a NULL column name instead of none.
  const struct {
    std::vector<int32_t> ids;
    Arguments arguments;
    std::string call;
    size_t columns;
  } cases[] = {
      {{2, 107}, four, "Columns_odbc3(" + kFour, 18},
      {{3, 115}, six, "ForeignKeys_odbc3(" + kThree + ", none, 0, '', 0, 'u', 1", 14},
      {{4, 112, 214}, three, "PrimaryKeys_odbc3(" + kThree, 6},
      {{5, 102}, four, "ProcedureColumns_odbc3(" + kFour, 19},
      {{6, 101}, three, "Procedures_odbc3(" + kThree, 8},
      {{7}, {"#1", "c", "s", "t", "#2", "#1"}, "SpecialColumns_odbc3(1, " + kThree + ", 2, 1", 8},
      {{8}, {"c", "s", "t", "#1", "#0"}, "Statistics_odbc3(" + kThree + ", 1, 0", 13},
      {{10, 103}, four, "Tables_odbc3(" + kFour, 5},
      {{10},
       {"x", "", "", ""},
       "Tables_odbc3('x', 1, '', 0, '', 0, 'TABLE,VIEW,SYNONYM,SYSTEM TABLE,ALIAS', 37",
       5},
      {{10}, {"%", "", "", ""}, "Tables_odbc3('%', 1, '', 0, '', 0, '', 0", 5},
      {{10, 220}, {"", "%", "", ""}, "Tables_odbc3('', 0, '%', 1, '', 0, '', 0", 5},
      {{11}, {"#4"}, "TypeInfo_odbc3(4", 15},
      {{104, 118}, {}, "Tables_odbc3('', 0, '%', 1, '', 0, none, 0", 5},
      {{105}, {}, "Tables_odbc3('%', 1, '', 0, '', 0, none, 0", 5},
      {{106}, {}, "Tables_odbc3('', 0, '', 0, '', 0, '%', 1", 5},
      {{110}, {"c", "s", "t", "#2", "#1"}, "SpecialColumns_odbc3(1, " + kThree + ", 2, 1", 8},
      {{111}, three, "SpecialColumns_odbc3(2, " + kThree + ", 0, 0", 8},
      {{113}, three, "ForeignKeys_odbc3(" + kNone + ", " + kThree, 14},
      {{114}, three, "ForeignKeys_odbc3(" + kThree + ", " + kNone, 14},
      {{116}, {}, "TypeInfo_odbc3(0", 18},
      {{117}, {"c", "s", "t", "#1", "#1"}, "Statistics_odbc3(" + kThree + ", 0, 1", 13},
      {{208}, four, "Columns_odbc3(" + kEscaped + ", '~^|]', 4", 18},
      {{211}, {}, "ForeignKeys_odbc3(" + kNone + ", " + kNone, 14},
      {{212}, {"c", "s", "-", "-", "t"}, "Statistics_odbc3(" + kThree + ", 1, 0", 13},
      {{215, 216}, {"c", "s_", "t%"}, "ProcedureColumns_odbc3(" + kEscaped + ", none, 0", 19},
      {{217}, {"c", "s_", "t%"}, "Procedures_odbc3(" + kEscaped, 8},
      {{222},
       {},
       "Tables_odbc3(none, 0, '%', 1, '%', 1, 'TABLE, VIEW, SYSTEM TABLE, ALIAS, SYNONYM', 41",
       5},
      {{225}, {}, "Tables_odbc3(" + kNone + ", 'TABLE, VIEW, SYSTEM TABLE, ALIAS, SYNONYM', 41", 5},
      {{231}, {}, "Tables_odbc3(" + kNone + ", 'VIEW', 4", 5},
  };
  Cursor cursor(session);
  for (const auto& each : cases) {
    for (int32_t id : each.ids) {
      SCOPED_TRACE(id);
      takeCalls("");
      ASSERT_EQ(REFUSAL_OF(run(cursor, id, each.arguments)), "");
      // The part before the parenthesis selects the calls: "TypeInfo_odbc3(4" looks for
      // "LFDS_TypeInfo_odbc3" and expects "LFDS_TypeInfo_odbc3(4)". A second call of the same
      // function would fail the test too.
      EXPECT_THAT(takeCalls("LFDS_" + each.call.substr(0, each.call.find('('))),
                  ElementsAre("LFDS_" + each.call + ")"));
      EXPECT_EQ(cursor.describe().size(), each.columns);
      EXPECT_EQ(REFUSAL_OF(cursor.fetchAll()), "");
    }
  }
}

TEST_F(Catalog, RefusesWhatItCannotAnswer) {
  Cursor cursor(session);
  // These get an ordinary error with ODBC's state for an unsupported function, the OLE DB requests
  // below a fatal one. No arguments are given, and the refusal still concerns the request, not a
  // lacking parameter.
  for (int32_t id : {1, 9, 108, 109})
    EXPECT_EQ(REFUSAL_OF(run(cursor, id, {})),
              "[IM001][Lumenforge]Driver does not support this function");
  for (int32_t id : {201, 202, 203, 204, 205, 206, 207, 209, 210, 213, 219, 221, 223, 224, 226, 227,
                     228, 229, 230})
    EXPECT_THAT(REFUSAL_OF(run(cursor, id, {})),
                AllOf(StartsWith("fatal: "), HasSubstr("is not supported")));
  EXPECT_THAT(REFUSAL_OF(run(cursor, 12, {})), HasSubstr("unknown RSNId=12"));
  EXPECT_THAT(REFUSAL_OF(run(cursor, 2, {"c", "s"})), HasSubstr("lacks its parameter 3"));
}

TEST_F(Catalog, OdbcAndJdbcRowsHaveTheirShapes) {
  EXPECT_THAT(rows(10, {"~", "LFUSER", "%", ""}, ".ttt"),
              ElementsAre("LFUSER|a_b|TABLE", "LFUSER|axb|TABLE", "LFUSER|cheap|VIEW"));
  EXPECT_THAT(rows(2, {"~", "~", "axb", "%"}, "...ti"), ElementsAre("id|4", "owner_id|4"));
  addProcedures();
  session.execute("INSERT INTO LF_STATISTICS (TABLE_NAME, LF_TYPE) VALUES ('counted', 0)");
  EXPECT_THAT(wholeRows(101, {"~", "~", "P%"}, 8),
              ElementsAre("C|LFUSER|P|1|2|3|first|1", "C|LFUSER|P;2|0|0|0||"));
  EXPECT_THAT(wholeRows(104, {}, 2), ElementsAre("LFUSER|", "SYSTEM|"));
  EXPECT_THAT(wholeRows(105, {}, 1), ElementsAre("C"));
  EXPECT_THAT(wholeRows(106, {}, 1), ElementsAre("SYSTEM TABLE", "TABLE", "VIEW"));
  EXPECT_THAT(wholeRows(117, {"~", "~", "counted", "#0", "#1"}, 13),
              ElementsAre("||counted|0|||0|0|||||"));
  // This holds 13 columns, the last four empty, and the separator before the 14th. Request 113
  // adds a 7 there; when the engine is held to 13 columns, 114 still returns 14, the last one
  // NULL.
  const std::string link = "C|LFUSER|a_b|id|C|LFUSER|axb|owner_id|1|||||";
  EXPECT_THAT(wholeRows(113, {"~", "~", "axb"}, 14), ElementsAre(link + "7"));
  // An older engine has no DEFERRABILITY.
  engineWatch()->mostColumns = 13;
  EXPECT_THAT(wholeRows(114, {"~", "~", "a_b"}, 14), ElementsAre(link));
  engineWatch()->mostColumns = 0;
}

TEST_F(Catalog, TheDataSourcesFiltersHideTables) {
  // Each call opens a session of its own, because the fixture's has logged on under the earlier
  // configuration. The third column, the table's name, is all that is read.
  const auto tablesWith = [&](const std::string& filters, int32_t id = 10) {
    site.configure("", filters);
    Session filtered(site);
    return rows(filtered, id, id < 200 ? Arguments{"~", "~", "~", "~"} : Arguments{}, "..t");
  };
  EXPECT_THAT(tablesWith("65=SALES, Current Schema"), ElementsAre("a_b", "axb", "cheap"));
  // The underscore in "LF_S%" matches the U of LFUSER. Blanks around the types are ignored, and
  // ALIAS finds nothing, so the view alone is left.
  EXPECT_THAT(tablesWith("65=LF_S%\n66= VIEW ,ALIAS"), ElementsAre("cheap"));
  for (int32_t id : {103, 225})
    EXPECT_THAT(tablesWith("65=LF_S%\n66=VIEW", id), ElementsAre("cheap"));
  // Neither entry fits LFUSER: the first is in lower case, and the escaped underscore of the
  // second wants a real one.
  EXPECT_THAT(tablesWith("65=lf%,LF\\_SER"), IsEmpty());
  site.configure("", "DataSourceTableTypeFilter=T%");
  EXPECT_THAT(Session(site).warnings.at(0).text,
              HasSubstr("\"T%\" of the data source's table-type filter"));
}

TEST_F(Catalog, OleDbRowsetsHaveTheirOwnColumns) {
  addProcedures();
  session.execute("CREATE TABLE k (r REAL, t LONGVARCHAR, w WLONGVARCHAR, at TIMESTAMP)");
  session.execute("UPDATE LF_COLUMNS SET REMARKS = 'note' WHERE COLUMN_NAME = 'price'");
  // For the wide text this length shows as 9 characters and 18 bytes, for the single-byte text as
  // 18 and 18.
  session.execute("UPDATE LF_COLUMNS SET LF_LENGTH = 18 WHERE COLUMN_NAME IN ('t', 'w')");
  session.execute("UPDATE LF_TABLES SET REMARKS = 'note' WHERE TABLE_NAME = 'cheap'");
  session.execute("UPDATE LF_FKEYS SET PK_NAME = 'key', FK_NAME = 'link'");
  // These values return in the second row of request 212: "q" in the fifth column, LF_TYPE 1 as
  // the 1 in the ninth, then 50, 6 and "f" near the end. The 2 before the 50 comes from the
  // index's DESC; the primary key has 1 there.
  session.execute(
      "UPDATE LF_STATISTICS SET INDEX_QUALIFIER = 'q', LF_TYPE = 1, LF_CARDINALITY = 50, LF_PAGES "
      "= 6, "
      "FILTER_CONDITIONS = 'f' WHERE INDEX_NAME = 'by_price'");
  // The codes are OLE DB's, not the engine's: the roles 5, 1, 2 and 4 of F's columns become 4, 1,
  // 2 and 3 in request 216. In 208 the tenth column is 24 for the NOT NULL id and 120 for the
  // nullable price.
  const struct {
    int32_t id;
    Arguments arguments;
    std::vector<std::string> rows;
  } cases[] = {
      {208,
       {"-", "-", "a_b"},
       {"C|LFUSER|a_b|id|||1|0||24|0|3||||10||||||||||||",
        "C|LFUSER|a_b|price|||2|0||120|1|131||||7|2|||||||||||note",
        "C|LFUSER|a_b|name|||3|0||104|1|130||10|10|||||||||||||"}},
      {208,
       {"-", "-", "k"},
       {"C|LFUSER|k|r|||1|0||120|1|4||||7||||||||||||",
        "C|LFUSER|k|t|||2|0||234|1|129||18|18|||||||||||||",
        "C|LFUSER|k|w|||3|0||232|1|130||9|18|||||||||||||",
        "C|LFUSER|k|at|||4|0||120|1|135||||||3||||||||||"}},
      {211, {}, {"C|LFUSER|a_b|id|||C|LFUSER|axb|owner_id|||1|||key|link|3"}},
      {212,
       {"-", "LFUSER"},
       {"C|LFUSER|a_b|C|C|LF_PK_a_b||1|0|4|||1|0|1||1|id|||1||||0",
        "C|LFUSER|a_b|C|q|by_price||0|1|4|||1|0|1||1|price|||2|50|6|f|1"}},
      {214, {}, {"C|LFUSER|a_b|id|||1|key"}},
      {215,
       {},
       {"C|LFUSER|F|real|||1|6|1|4|||4|24||column", "C|LFUSER|F|bytes|||1|7|0|128||6|6|||"}},
      {216,
       {},
       {"C|LFUSER|F|result|1|4|0||0|5||8|15|||DOUBLE|",
        "C|LFUSER|F|in|2|1|0||1|129|21|21|||note|VARCHAR|",
        "C|LFUSER|F|both|3|2|0||0|131||9|7|2||DECIMAL|",
        "C|LFUSER|F|out|4|3|0||0|11|2|2|1|||BIT|"}},
      {217, {}, {"C|LFUSER|F|3||||", "C|LFUSER|P;1|2||first||", "C|LFUSER|P;2|1||||"}},
      {220, {"-", "LFUSER"}, {"|LFUSER||||"}},
      {222, {"-", "-", "axb"}, {"C|LFUSER|axb|"}},
      {225, {"-", "LFUSER", "-", "VIEW"}, {"C|LFUSER|cheap|VIEW||note|||"}},
      {231, {}, {"C|LFUSER|cheap||1|1|note||"}},
  };
  // The number of columns to fetch is that of the separators in the first expected row plus one,
  // so a case needs at least one row.
  for (const auto& each : cases)
    EXPECT_EQ(wholeRows(each.id, each.arguments, std::ranges::count(each.rows[0], '|') + 1),
              each.rows)
        << each.id;
  // Unsigned columns travel as decimals.
  EXPECT_THAT(rows(208, {"-", "-", "a_b", "price"}, "......d..d"), ElementsAre("2|120"));
}

TEST_F(Catalog, OleDbRestrictionsNameExactlyWhatTheyWant) {
  addProcedures();
  // The place of an argument decides what it restricts: the third of 211 names the referenced
  // table, so "a_b" finds the key and "axb" does not, while the sixth names the referring one. An
  // undefined argument restricts nothing, but a NULL table name leaves no row. A NULL schema in
  // 220 still gives both schemas.
  const struct {
    int32_t id;
    Arguments arguments;
    size_t rows;
  } cases[] = {
      {208, {"-", "-", "~"}, 0},
      {211, {"-", "-", "a_b"}, 1},
      {211, {"-", "-", "axb"}, 0},
      {211, {"-", "LFUSER", "-", "-", "-", "axb"}, 1},
      {211, {"-", "SYSTEM"}, 0},
      {211, {"-", "-", "a_b", "~"}, 0},
      {212, {"-", "-", "by_price"}, 1},
      {212, {"-", "-", "~", "-", "a_b"}, 0},
      {217, {"-", "-", "-", "#3"}, 1},
      {217, {"-", "-", "-", "2"}, 1},
      {220, {"-", "~"}, 2},
      {220, {"-", "lfuser"}, 0},
      {220, {"-", "-", "~"}, 0},
      {225, {"-", "-", "a_b"}, 1},
  };
  for (const auto& each : cases)
    EXPECT_EQ(rows(each.id, each.arguments, "t").size(), each.rows)
        << each.id << testing::PrintToString(each.arguments);
}

TEST_F(Catalog, ProviderTypesComeInTheOrderOfOleDb) {
  const std::vector<std::string> types = wholeRows(218, {"#4"}, 21);
  ASSERT_EQ(types.size(), 20u);
  EXPECT_THAT(types.front(), StartsWith("SMALLINT|2|5||||-1|0|3|"));
  EXPECT_THAT(
      types,
      testing::IsSupersetOf(
          {"LONGVARBINARY|128|2147483647|0x||max length|-1|0|1|0|0|0|LONGVARBINARY||||||1|0|0",
           "CHAR|129|4096|'|'|length|-1|-1|4|0|0|0|CHAR||||||0|0|1",
           "VARCHAR|129|4096|'|'|length|-1|-1|4|0|0|0|VARCHAR||||||0|1|0",
           "NUMERIC|131|40|||precision,scale|-1|0|3|0|0|0|NUMERIC|0|32||||0|1|1"}));
}

TEST_F(Catalog, TheLogonsTypeInformationSaysWhatIsUnsigned) {
  session.execute("CREATE TABLE types (name VARCHAR(9), code SMALLINT, is_unsigned SMALLINT)");
  for (const char* values :
       {"'INTEGER', 4, 1", "'SIGNED', 4, 0", "'SMALLINT', 5, NULL", "'INTERVAL', 101, 0"})
    session.execute(std::string("INSERT INTO types VALUES (") + values + ")");
  session.execute("INSERT INTO axb (id) VALUES (-1)");
  engineWatch()->typesQuery =
      u"SELECT name, code, 10, NULL, NULL, NULL, 1, 0, 2, is_unsigned FROM types";
  // The types are learned at logon, so this session must be opened after the query is set.
  Session later(site);
  EXPECT_EQ(later.numberItem(kRSRVC_PID_UNSIGNED_TYPES_MAP), 2 + 4);
  // The fixture's session shows type 3 for this column, this one 19, the unsigned counterpart. The
  // 0 of SIGNED, which shares code 4, doesn't undo INTEGER's 1.
  EXPECT_THAT(rows(later, 208, {"-", "-", "a_b", "id"}, "...........i"), ElementsAre("19"));
  EXPECT_THAT(rows(later, 218, {}, "ti.......i.........i"),
              ElementsAre("SMALLINT|2|NULL|1", "INTEGER|19|-1|1", "SIGNED|3|0|1"));
  Cursor cursor(later);
  cursor.executeDirect("SELECT id FROM axb");
  // The stored -1 is read as 2^32 - 1, which has ten digits and doesn't fit a signed 32-bit
  // integer, hence a decimal of size 10.
  cursor.defineColumns({{ValueType::Decimal, 0, 10}});
  EXPECT_THAT(cursor.fetch(), ElementsAre("4294967295"));

  // A description takes the default for the NULL.
  later.call(Verb::DefineDescribe,
             Body().handle(later.logon).numbers(1, DescribeId::Unsigned, ValueType::Int32, 4));
  cursor.prepare("SELECT id, code FROM axb, types");
  Body reply = later.call(Verb::GetDescribe, cursor.body().numbers(1));
  // Each read consumes the next part of the reply, and the braces fix their order from left to
  // right: 2 columns, then 1 for id and 0 for code.
  EXPECT_THAT((std::array{reply.number(), reply.fullNumber(), reply.fullNumber()}),
              ElementsAre(2, 1, 0));
}

TEST_F(Catalog, OleDbRulesAreTextsOfSingleBytes) {
  // In ODBC 0 means CASCADE and 1 RESTRICT; here the first becomes a text and the second NULL. The
  // columns are fetched as binary to show the text's bytes as they are, so wide characters would
  // not pass for CASCADE.
  session.execute("UPDATE LF_FKEYS SET UPDATE_RULE = 1, DELETE_RULE = 0");
  EXPECT_THAT(rows(211, {}, ".............bb"), ElementsAre("NULL|CASCADE"));
}

}  // namespace
}  // namespace support
