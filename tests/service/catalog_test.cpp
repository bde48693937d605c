// The catalog requests of ODBC, JDBC and OLE DB: what the engine is asked, and what the client
// gets.
#include "tests/service/service_fixture.h"

namespace support {
namespace {

// Arguments as texts: "#3" is a number, "~" NULL, and "-" is not defined at all.
using Arguments = std::vector<std::string>;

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

  static void run(Cursor& cursor, int32_t id, const Arguments& arguments) {
    std::vector<std::optional<Variable>> variables;
    Values values;
    for (const std::string& each : arguments) {
      const bool isNumber = each.starts_with('#');
      variables.push_back(
          each == "-"
              ? std::nullopt
              : std::optional(isNumber ? Variable{ValueType::Int16, LFDS_TYPE_SMALLINT} : kText));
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

  Site site{WATCHED_ENGINE};
  Session session{site};
};

TEST_F(Catalog, EveryRequestAsksTheEngineInItsTerms) {
  const Arguments three = {"c", "s", "t"}, four = {"c", "s_", "t%", "~"},
                  six = {"c", "s", "t", "~", "", "u"};
  const std::string kThree = "'c', 1, 's', 1, 't', 1", kNone = "none, 0, none, 0, none, 0";
  const std::string kFour = "'c', 1, 's_', 2, 't%', 2, none, 0",
                    kEscaped = R"('c', 1, 's\_', 3, 't\%', 3)";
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
      {{211}, {}, "ForeignKeys_odbc3(none, 0, none, 0, '%', 1, none, 0, none, 0, '%', 1", 14},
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
      EXPECT_THAT(takeCalls("LFDS_" + each.call.substr(0, each.call.find('('))),
                  ElementsAre("LFDS_" + each.call + ")"));
      EXPECT_EQ(cursor.describe().size(), each.columns);
      EXPECT_EQ(REFUSAL_OF(cursor.fetchAll()), "");
    }
  }
}

TEST_F(Catalog, RefusesWhatItCannotAnswer) {
  Cursor cursor(session);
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
  EXPECT_THAT(rows(113, {"~", "~", "axb"}, "..tt..tt"), ElementsAre("a_b|id|axb|owner_id"));
  EXPECT_THAT(rows(104, {}, "t"), Contains("LFUSER"));
  EXPECT_THAT(rows(106, {}, "t"), AllOf(Contains("TABLE"), Contains("VIEW")));
  EXPECT_THAT(rows(117, {"~", "~", "a_b", "#0", "#1"}, "...i...i"),
              AllOf(Contains("1|1"), testing::Each(Not(HasSubstr("NULL")))));
}

TEST_F(Catalog, TheDataSourcesFiltersHideTables) {
  const auto tablesWith = [&](const std::string& filters, int32_t id = 10) {
    site.configure("", filters);
    Session filtered(site);
    return rows(filtered, id, id == 10 ? Arguments{"~", "~", "~", "~"} : Arguments{}, "..t");
  };
  EXPECT_THAT(tablesWith("65=SALES, Current Schema"), ElementsAre("a_b", "axb", "cheap"));
  EXPECT_THAT(tablesWith("65=LF_S%\n66= VIEW ,ALIAS"), ElementsAre("cheap"));
  EXPECT_THAT(tablesWith("65=LF_S%\n66=VIEW", 225), ElementsAre("cheap"));
  EXPECT_THAT(tablesWith("65=lf%,LF\\_SER"), IsEmpty());
  site.configure("", "DataSourceTableTypeFilter=T%");
  EXPECT_THAT(Session(site).warnings.at(0).text,
              HasSubstr("\"T%\" of the data source's table-type filter"));
}

TEST_F(Catalog, OleDbRowsetsHaveTheirOwnColumns) {
  // Position, flags, nullable, type, characters, precision, scale.
  EXPECT_THAT(rows(208, {"-", "-", "a_b"}, "...tt.d..dii.d.ii"),
              ElementsAre("id|NULL|1|24|0|3|NULL|10|NULL", "price|NULL|2|120|1|131|NULL|7|2",
                          "name|NULL|3|104|1|130|10|NULL|NULL"));
  EXPECT_THAT(rows(208, {"-", "-", "~"}, "t"), IsEmpty());
  EXPECT_THAT(rows(211, {"-", "-", "a_b", "-", "-", "axb"}, "..tt....tt..d"),
              ElementsAre("a_b|id|axb|owner_id|1"));
  EXPECT_THAT(rows(212, {"-", "-", "by_price", "-", "a_b"}, "..t..t.i.i..iii.dt..i"),
              ElementsAre("a_b|by_price|0|4|1|0|1|1|price|2"));
  EXPECT_THAT(rows(212, {"-", "-", "~", "-", "a_b"}, "t"), IsEmpty());
  EXPECT_THAT(rows(214, {"-", "-", "a_b"}, "..tt..d"), ElementsAre("a_b|id|1"));
  EXPECT_THAT(rows(220, {"-", "LFUSER"}, ".tt"), ElementsAre("LFUSER|NULL"));
  EXPECT_THAT(rows(220, {"-", "lfuser"}, "t"), IsEmpty());
  EXPECT_THAT(rows(220, {"-", "-", "~"}, "t"), IsEmpty());
  EXPECT_THAT(rows(222, {"-", "-", "axb"}, "..td"), ElementsAre("axb|NULL"));
  EXPECT_THAT(rows(225, {"-", "-", "a_b"}, "..ttt"), ElementsAre("a_b|TABLE|NULL"));
  EXPECT_THAT(rows(231, {}, "..ttii"), ElementsAre("cheap|NULL|1|1"));

  // Name, type, nullable, searchable, long, best match, fixed length.
  const std::vector<std::string> types = rows(218, {}, "td....i.d.........ddd");
  EXPECT_EQ(types.at(0), "SMALLINT|2|-1|3|0|1|1");
  EXPECT_THAT(types, testing::IsSupersetOf({"CHAR|129|-1|4|0|0|1", "VARCHAR|129|-1|4|0|1|0",
                                            "LONGVARBINARY|128|-1|1|1|0|0"}));
}

TEST_F(Catalog, OleDbRulesAreTextsOfSingleBytes) {
  session.execute(
      "UPDATE LF_FKEYS SET UPDATE_RULE = 1, DELETE_RULE = 0, FK_NAME = 'link', PK_NAME = 'key'");
  EXPECT_THAT(rows(211, {"-", "-", "a_b", "-", "-", "axb"}, ".............bbtt"),
              ElementsAre("NULL|CASCADE|key|link"));
}

}  // namespace
}  // namespace support
