// The catalog functions, from the application's arguments to the rows that it fetches. Every test
// runs on wide and on narrow hooks, and on a driver that answers at once and one that keeps it
// waiting.
#include <gmock/gmock.h>

#include "odbc/framework/catalog/testing/scripted_driver.h"

namespace odbc {
namespace {

using enum CatalogKind;
using Name = BaseStatement::Name;
using scripted::Rows;
using testing::ElementsAre;

// An omitted argument and an empty one ask for different things. With the schema "%" and an empty
// table, an empty catalog makes tables() list the schemas, while an omitted catalog leaves it an
// ordinary search for tables.
const Name kNone, kEmpty(std::u16string_view(u""));
Name name(std::u16string_view text) { return text; }

// Scripts a driver's answers, calls a catalog function through run() and compares the rows, or the
// SQLSTATE, as text. The first parameter chooses wide or narrow hooks, the second a driver that
// keeps the caller waiting. run() leaves the cursor open, so a test can go on to describe or
// scroll the result, and requests() then tells what that last run asked of the driver.
class Catalog : public testing::TestWithParam<std::tuple<bool, bool>>, public scripted::Session {
 protected:
  Catalog() {
    connection.wideDriverHooks = std::get<0>(GetParam());
    // The three flags go together: a slow driver only makes sense where the connection supports
    // asynchronous calls and the statement has them enabled.
    connection.slow = statement->attributes.asyncEnable = connection.asyncSupported =
        std::get<1>(GetParam());
  }

  // The rows of a function in the script's form, or the state of its error.
  template <class... Parameters>
  Rows run(ReturnCode (BaseStatement::*function)(Parameters...),
           std::type_identity_t<Parameters>... arguments) {
    // Without this, requests() would mix in what earlier runs of the same test asked.
    connection.requests.clear();
    // A result that is still open would make the next catalog function fail with 24000.
    statement->freeStmt(SQL_CLOSE);
    ReturnCode result;
    // An asynchronous call is polled by repeating it with the same arguments until it stops
    // answering kStillExecuting. On a driver that answers at once the body is never entered.
    while ((result = (*statement.*function)(arguments...)) == ReturnCode::kStillExecuting) {
    }
    // An error becomes a single row that holds the state, so ElementsAre checks rows and failures
    // alike.
    if (result != ReturnCode::kSuccess) return {state()};
    Rows rows;
    while (statement->fetch() == ReturnCode::kSuccess) rows.push_back(currentRow());
    return rows;
  }

  // Every column is read as narrow text and joined with "|". NULL appears as "~" and an empty text
  // as nothing, so a row that ends in "|" has an empty last column, not a NULL one.
  std::string currentRow() {
    std::string row;
    for (int column = 1; column <= statement->resultColumnCount(); ++column) {
      char text[300];
      SQLLEN length;
      // Expecting kSuccess also catches truncation, which would be reported as success with
      // information.
      EXPECT_EQ(statement->getDataEntry(column, SQL_C_CHAR, text, sizeof text, &length),
                ReturnCode::kSuccess);
      row += (column > 1 ? "|" : "") + std::string(length == SQL_NULL_DATA ? "~" : text);
    }
    return row;
  }

  // What the driver was asked, however it came.
  Rows requests() {
    Rows noted = connection.requests;
    for (std::string& request : noted) {
      // The marker is cut out on narrow hooks only, so that one expectation serves both. On wide
      // hooks it would stay and fail the comparison.
      for (size_t at;
           !connection.wideDriverHooks && (at = request.find("narrow:")) != request.npos;)
        request.erase(at, 7);
    }
    return noted;
  }
};
// Two times two values: each test runs four times.
INSTANTIATE_TEST_SUITE_P(, Catalog, testing::Combine(testing::Bool(), testing::Bool()));

TEST_P(Catalog, ArgumentsAreNormalisedForTheDriver) {
  // The script has no rows for columns, so whatever run() returns below is an error state; an
  // empty result means that the request itself can be examined.
  connection.catalog[kColumns];
  const auto asked = [&](Name schema, Name table, Name column = kNone) {
    const Rows rows = run(&BaseStatement::columns, kNone, schema, table, column);
    return rows.empty() ? requests().at(0) : rows[0];
  };
  // A request reads as the number of the kind, here 2 for kColumns, then each name as
  // identifier=pattern. The schema "%" restricts nothing and disappears. The escape before "_"
  // survives only in the pattern, the needless one before "x" in neither form, and the lone one at
  // the end only in the pattern.
  EXPECT_EQ(asked(name(u"%"), name(u"a\\_é\\x%\\")), "2 a_éx%=a\\_éx%\\");
  // Outer quotes go and doubled ones become single. The length limit counts characters, not UTF-16
  // units: seven digits and an emoji are eight characters in nine units and pass, while the nine
  // digits below do not.
  EXPECT_EQ(asked(name(u"\"a\"\"b\""), name(u"1234567\U0001F600")),
            "2 a\"b=a\"b 1234567\U0001F600=1234567\U0001F600");
  EXPECT_EQ(asked(kNone, name(u"123456789")), "HY090");
  EXPECT_THAT(statement->diagnostics.at(0)->getTextA(),
              testing::StartsWith("The table name '123456789' was larger"));
  // A negative length other than SQL_NTS is an error, whatever the text.
  EXPECT_EQ(asked(kNone, Name(u"a", -7)), "HY090");

  connection.settings.workarounds = static_cast<uint64_t>(Workaround::kUpperCaseSearchNames);
  // Quoting protects the case of a name; the unquoted one is folded, letters outside ASCII
  // included.
  EXPECT_EQ(asked(name(u"\"s\""), name(u"é%")), "2 s=s É%=É%");
  connection.settings.workarounds = 0;

  // Arguments are now identifiers, not patterns: they are trimmed and, unless quoted, put in upper
  // case, and their wildcards are escaped. So "%" stands for a column of that name and no longer
  // vanishes.
  statement->attributes.metadataId = true;
  connection.stripTableExtension = true;
  EXPECT_EQ(asked(name(u"\"s\""), name(u"  my_tab.dbf "), name(u"%")),
            "2 s=s MY_TAB=MY\\_TAB %=\\%");
  // An omitted schema is an error in this mode, although the omitted catalog is accepted. An empty
  // schema passes, as the next call shows.
  EXPECT_EQ(asked(kNone, name(u"t"), name(u"c")), "HY009");
  EXPECT_EQ(asked(kEmpty, name(u"a\\b"), name(u"c")), "2 A\\B=A\\\\B C=C");
  EXPECT_THAT(run(&BaseStatement::primaryKeys, kNone, kEmpty, kNone), ElementsAre("HY009"));
}

TEST_P(Catalog, ItsColumnsAreAsWideAsTheirLongestText) {
  // The widths follow the data, not the 128 characters of the layout. "tablé" has five characters
  // but six bytes in UTF-8, and the remarks, NULL in both rows, still get a width of 1.
  connection.catalog[kTables] = {"c|s|t|VIEW|~", "c|s|tablé|VIEW|~"};
  EXPECT_EQ(run(&BaseStatement::tables, kNone, kNone, kNone, kNone).size(), 2u);
  std::string sizes;
  for (int column = 1; column <= 5; ++column) {
    BaseOutString text(nullptr, 0, static_cast<SQLSMALLINT*>(nullptr));
    text.codePage = kCodePageUtf8;
    SQLLEN size;
    EXPECT_EQ(statement->colAttribute(column, SQL_DESC_DISPLAY_SIZE, text, &size),
              ReturnCode::kSuccess);
    sizes += std::to_string(size) + ' ';
  }
  EXPECT_EQ(sizes, "1 1 6 4 1 ");
}

TEST_P(Catalog, TablesHasThreeEnumerations) {
  connection.catalog[kTables] = {"c|s|t|VIEW|note"};
  const Name all = name(u"%");
  // TABLE is bit 1 and VIEW bit 8, which gives marks 9. Quotes, blanks and the empty item do no
  // harm, and GLOBAL TEMPORARY adds no mark. The lone "=" in the request is the empty table name.
  EXPECT_THAT(run(&BaseStatement::tables, kNone, all, kEmpty,
                  name(u"'TABLE', VIEW ,table,,GLOBAL TEMPORARY")),
              ElementsAre("c|s|t|VIEW|note"));
  EXPECT_THAT(requests(), ElementsAre("10 = marks 9"));
  EXPECT_THAT(run(&BaseStatement::tables, kEmpty, all, kEmpty, kNone), ElementsAre("~|s|~|~|~"));
  // Catalogs can be listed only once the driver reports a length for their names.
  EXPECT_THAT(run(&BaseStatement::tables, all, kEmpty, kEmpty, kNone), ElementsAre("HYC00"));
  connection.info(SQL_MAX_CATALOG_NAME_LEN).number = 8;
  EXPECT_THAT(run(&BaseStatement::tables, all, kEmpty, kEmpty, kNone), ElementsAre("c|~|~|~|~"));
  EXPECT_THAT(run(&BaseStatement::tables, kEmpty, kEmpty, kEmpty, all),
              ElementsAre("~|~|~|VIEW|~"));
  // The driver names the types by marks in place of rows. They are listed in the order of the
  // bits, not in the order written here.
  connection.tableTypes = kMarkView | kMarkSynonym | kMarkTable;
  EXPECT_THAT(run(&BaseStatement::tables, kEmpty, kEmpty, kEmpty, all),
              ElementsAre("~|~|~|TABLE|~", "~|~|~|SYNONYM|~", "~|~|~|VIEW|~"));
}

TEST_P(Catalog, AWorkAroundFitsTheSortOrderIntoTwoBytes) {
  connection.catalog[kStatistics] = {"c|s|t|0|q|u|3|1|a|D"};
  connection.settings.workarounds2 = static_cast<uint64_t>(Workaround2::kNarrowSortOrder);
  // run() has already read past the last row, so going back to the first needs a cursor that
  // scrolls.
  statement->attributes.cursorType = SQL_CURSOR_STATIC;
  run(&BaseStatement::statistics, kNone, kNone, name(u"t"), SQL_INDEX_ALL, SQL_QUICK);
  ASSERT_EQ(statement->fetchScroll(SQL_FETCH_FIRST, 0), ReturnCode::kSuccess);
  char order[] = "??";
  SQLLEN length = 0;
  // Two bytes would hold nothing but the terminator of a wide text. With the workaround they
  // receive a narrow "D" and its terminator, and the length is 1.
  EXPECT_EQ(statement->getDataEntry(10, SQL_C_WCHAR, order, 2, &length), ReturnCode::kSuccess);
  EXPECT_EQ(std::tuple(std::string(order), length), std::tuple("D", 1));
}

TEST_P(Catalog, AResultIsDescribedScrollsAndBlocksTheNextCall) {
  connection.catalog[kPrimaryKeys] = {"c|s|t|a|1|pk", "c|s|t|b|2"};
  connection.settings.workarounds = static_cast<uint64_t>(Workaround::kHideCatalogs);
  statement->attributes.cursorType = SQL_CURSOR_STATIC;
  EXPECT_THAT(run(&BaseStatement::primaryKeys, kNone, kNone, name(u"t")),
              ElementsAre("~|s|t|a|1|pk", "~|s|t|b|2|~"));
  // Counted from the end, -2 is the first of the two rows; 3 lies beyond the last.
  ASSERT_EQ(statement->fetchScroll(SQL_FETCH_ABSOLUTE, -2), ReturnCode::kSuccess);
  EXPECT_EQ(currentRow(), "~|s|t|a|1|pk");
  EXPECT_EQ(statement->fetchScroll(SQL_FETCH_ABSOLUTE, 3), ReturnCode::kNoData);

  // The names, lengths and nullability come from the layout of the primary keys, with its
  // SQL_VARCHAR described as SQL_WVARCHAR.
  const BaseIRDRecord &column = statement->ird->record(4), &sequence = statement->ird->record(5);
  EXPECT_EQ(std::tuple(column.name, column.type, column.length, column.nullable),
            std::tuple(u"COLUMN_NAME", SQL_WVARCHAR, 128, SQL_NO_NULLS));
  EXPECT_EQ(std::tuple(sequence.name, sequence.type, sequence.precision),
            std::tuple(u"KEY_SEQ", SQL_SMALLINT, 5));
  // Called directly, because run() would close the cursor first. The refusal comes at once even on
  // the slow driver.
  EXPECT_EQ(statement->primaryKeys(kNone, kNone, name(u"t")), ReturnCode::kError);
  EXPECT_EQ(state(), "24000");
}

TEST_P(Catalog, AFailureLeavesNoResult) {
  // KEY_SEQ is a number, so "two" cannot be converted. The good row before it is given up too: the
  // fetch below fails.
  connection.catalog[kPrimaryKeys] = {"c|s|t|a|1", "c|s|t|b|two"};
  EXPECT_THAT(run(&BaseStatement::primaryKeys, kNone, kNone, name(u"t")), ElementsAre("22018"));
  EXPECT_EQ(statement->fetch(), ReturnCode::kError);
  EXPECT_THAT(run(&BaseStatement::procedures, kNone, kNone, kNone), ElementsAre("HY000"));
}

TEST_P(Catalog, ColumnsAreOrderedFilteredAndCompleted) {
  // Values missing at the end are NULL. The rows come back by table and position, so c1 precedes
  // c2, and c3 and c4, which have no position, are numbered 1 and 2 within their table. What is
  // missing is worked out from the type: a decimal of 10 digits takes 12 bytes, a date has size 10
  // and 6 bytes. IS_NULLABLE follows NULLABLE: 0 is NO, 1 is YES and 2 is empty.
  connection.catalog[kColumns] = {"~|s|T|c2|91|DATE|~|~|~|~|0|~|~|~|~|~|2",
                                  "~|s|T|c1|3|DEC|10|~|2|~|1|note|0|~|~|~|1",
                                  "~|s|T|x|4|INT",
                                  "~|s|u|c|4|INT",
                                  "~|s|tt|c3|12|TEXT|20|~|~|~|2",
                                  "~|s|tt|c4|101|IV|2"};
  connection.caseBlindObjectNames = true;
  EXPECT_THAT(run(&BaseStatement::columns, kNone, kNone, name(u"t%"), name(u"c_")),
              ElementsAre("~|s|T|c1|3|DEC|10|12|2|10|1|note|0|3|~|~|1|YES",
                          "~|s|T|c2|91|DATE|10|6|~|~|0|~|~|9|1|~|2|NO",
                          "~|s|tt|c3|12|TEXT|20|20|~|~|2|~|~|12|~|20|1|",
                          "~|s|tt|c4|101|IV|2|28|0|0|0|~|~|10|1|~|2|NO"));
  // Only the names of objects ignore case; those of columns do not, so "C_" finds nothing.
  EXPECT_THAT(run(&BaseStatement::columns, kNone, kNone, kNone, name(u"C_")), ElementsAre());
  connection.typeTableLacksDecimal = true;
  EXPECT_THAT(run(&BaseStatement::columns, kNone, kNone, kNone, name(u"c1")),
              ElementsAre("~|s|T|c1|2|NUMERIC|10|12|2|10|1|note|0|2|~|~|1|YES"));
  environment.setEnvAttr(SQL_ATTR_ODBC_VERSION, attributePointer(SQL_OV_ODBC2));
  EXPECT_THAT(run(&BaseStatement::columns, kNone, kNone, kNone, name(u"c2")),
              ElementsAre("~|s|T|c2|9|DATE|10|6|~|~|0|~|~|9|1|~|2|NO"));
}

TEST_P(Catalog, ColumnsDescribesTheTablesThatTheDriverLeftOut) {
  connection.driverColumnsComplete = false;
  connection.info(SQL_MAX_CATALOG_NAME_LEN).number = 8;
  connection.catalog[kColumns] = {"~|s|known|k|4|INT"};
  // "known" is already described. "gone" has no scripted query and is passed over without an
  // error. The third is described by the columns of a SELECT, its quote doubled in the statement.
  connection.catalog[kTables] = {"~|s|known", "~|~|gone", "c|s|a\" x"};
  connection.queries[R"(SELECT * FROM "c"."s"."a"" x")"] = {
      {{u"n", SQL_DOUBLE, 0, 0, SQL_NO_NULLS}, {u"t", SQL_CHAR, 3}}};
  EXPECT_THAT(run(&BaseStatement::columns, kNone, kNone, kNone, kNone),
              ElementsAre("~|s|known|k|4|INT|10|4|0|10|0|~|~|4|~|~|1|NO",
                          "c|s|a\" x|n|8||53|8|~|2|0|~|~|8|~|~|1|NO",
                          "c|s|a\" x|t|1||3|3|~|~|1|~|~|1|~|3|2|YES"));
  EXPECT_THAT(requests(),
              ElementsAre("2", "10", R"(SELECT * FROM "gone")", connection.queries.begin()->first));

  // A table that is asked for by its plain name and found needs neither the list of tables nor a
  // query.
  EXPECT_THAT(run(&BaseStatement::columns, kNone, name(u"s"), name(u"known"), kNone),
              testing::SizeIs(1));
  EXPECT_THAT(requests(), testing::SizeIs(1));
  // A blank means that the driver cannot quote. The name with a quote and a space in it then gets
  // no query.
  connection.info(SQL_IDENTIFIER_QUOTE_CHAR).text = u" ";
  run(&BaseStatement::columns, kNone, kNone, kNone, kNone);
  EXPECT_THAT(requests(), ElementsAre("2", "10", "SELECT * FROM gone"));
}

TEST_P(Catalog, TheRowIdentifierIsAWholeUniqueIndexOfThatTable) {
  // Only "good" serves where NULL is not allowed: "plain" is not unique, "loose" has a nullable
  // column, and the second column of "part" is found only in other tables. Where NULL is allowed,
  // "loose" comes first and wins.
  connection.catalog[kStatistics] = {"~|s|a_b|~|~|~|0",
                                     "~|s|a_b|1|~|plain|3|1|id",
                                     "~|s|a_b|0|~|part|3|1|id",
                                     "~|s|a_b|0|~|part|3|2|other",
                                     "~|s|a_b|0|~|loose|3|1|name",
                                     "~|s|a_b|0|~|good|3|1|id"};
  connection.catalog[kColumns] = {"~|s|axb|other|4|INT", "~|z|a_b|other|4|INT", "~|s|a_b|id|4|INT",
                                  "~|s|a_b|name|12|TEXT|9|~|~|~|1"};
  const auto best = [&](SQLUSMALLINT type, SQLUSMALLINT nullable) {
    return run(&BaseStatement::specialColumns, type, kNone, kNone, name(u"a_b"), SQL_SCOPE_CURROW,
               nullable);
  };
  EXPECT_THAT(best(SQL_BEST_ROWID, SQL_NO_NULLS), ElementsAre("2|id|4|INT|10|4|0|1"));
  // The underscore is escaped for the columns, yet the rows of axb and of schema z arrive all the
  // same and have to be filtered out.
  EXPECT_THAT(requests(), ElementsAre("8 a_b", "2 a_b=a\\_b"));
  EXPECT_THAT(best(SQL_BEST_ROWID, SQL_NULLABLE), ElementsAre("2|name|12|TEXT|9|9|~|1"));
  EXPECT_THAT(best(SQL_ROWVER, SQL_NULLABLE), ElementsAre());

  connection.catalog[kSpecialColumns] = {"0|ROWID|4|INT|10|4|0|2"};
  EXPECT_THAT(best(SQL_BEST_ROWID, SQL_NO_NULLS), ElementsAre("0|ROWID|4|INT|10|4|0|2"));
  // The computed identifier now replaces the driver's own answer.
  connection.settings.workarounds = static_cast<uint64_t>(Workaround::kComputeRowIdentifier);
  EXPECT_THAT(best(SQL_BEST_ROWID, SQL_NO_NULLS), ElementsAre("2|id|4|INT|10|4|0|1"));
}

TEST_P(Catalog, StatisticsKeysAndPrivileges) {
  // Asking for unique indexes drops the non-unique index but keeps the row of type 0, which is
  // about the table, and clears its index columns. A cardinality of -1 becomes NULL.
  connection.catalog[kStatistics] = {"c|s|t|1|q|i|0|1|a|A|5|~|f", "c|s|t|1|q|i|3|1|a",
                                     "c|s|t|0|q|u|3|1|a|D|-1|2"};
  connection.settings.workarounds = static_cast<uint64_t>(Workaround::kHideIndexQualifier);
  EXPECT_THAT(
      run(&BaseStatement::statistics, kNone, kNone, name(u"t"), SQL_INDEX_UNIQUE, SQL_QUICK),
      ElementsAre("c|s|t|~|~|~|0|~|~|~|5|~|~", "c|s|t|0|~|u|3|1|a|D|~|2|~"));

  // The delete rule 1 (SQL_RESTRICT) is reported as 3 (SQL_NO_ACTION), the update rule as given.
  // Missing rules stay NULL, since 0 would mean SQL_CASCADE.
  connection.catalog[kForeignKeys] = {"~|~|p|a|~|~|f|b|1|1|1|fk", "~|~|p|a|~|~|f|b|2"};
  EXPECT_THAT(run(&BaseStatement::foreignKeys, kNone, kNone, kNone, kNone, kNone, name(u"f")),
              ElementsAre("~|~|p|a|~|~|f|b|1|1|3|fk|~|~", "~|~|p|a|~|~|f|b|2|~|~|~|~|~"));

  // ALL becomes one row for each privilege and keeps IS_GRANTABLE; the lower-case "all" passes
  // through unchanged. Column privileges have no DELETE, hence four rows there, not five.
  connection.catalog[kTablePrivileges] = {"~|s|t|g|u|ALL|NO", "~|s|x|g|u|ALL", "~|s|t|g|u|all"};
  EXPECT_THAT(run(&BaseStatement::tablePrivileges, kNone, name(u"s"), name(u"t")),
              ElementsAre("~|s|t|g|u|SELECT|NO", "~|s|t|g|u|INSERT|NO", "~|s|t|g|u|UPDATE|NO",
                          "~|s|t|g|u|REFERENCES|NO", "~|s|t|g|u|DELETE|NO", "~|s|t|g|u|all|~"));
  connection.catalog[kColumnPrivileges] = {"~|s|t|a|g|s|ALL", "~|s|t|b|g|u|SELECT"};
  EXPECT_THAT(run(&BaseStatement::columnPrivileges, kNone, kNone, name(u"t"), name(u"a")),
              ElementsAre("~|s|t|a|_SYSTEM|s|SELECT|~", "~|s|t|a|_SYSTEM|s|INSERT|~",
                          "~|s|t|a|_SYSTEM|s|UPDATE|~", "~|s|t|a|_SYSTEM|s|REFERENCES|~"));
}

TEST_P(Catalog, Procedures) {
  // The three counts are never taken from the driver, so 1, 2 and 3 come out as NULL.
  connection.catalog[kProcedures] = {"~|s|p|1|2|3|note|2", "~|s|q"};
  EXPECT_THAT(run(&BaseStatement::procedures, kNone, kNone, name(u"p%")),
              ElementsAre("~|s|p|~|~|~|note|2"));
  // A return value (type 5) has position 0, and the parameters of each procedure count from 1.
  connection.catalog[kProcedureColumns] = {"~|s|p|r|5|4|INT", "~|s|p|a|1|12|TEXT|7",
                                           "~|s|p|b|4|110|IV", "~|s|q|a|1|4|INT"};
  EXPECT_THAT(run(&BaseStatement::procedureColumns, kNone, kNone, kNone, kNone),
              ElementsAre("~|s|p|r|5|4|INT|10|4|0|10|0|~|~|4|~|~|0|NO",
                          "~|s|p|a|1|12|TEXT|7|7|~|~|0|~|~|12|~|7|1|NO",
                          "~|s|p|b|4|110|IV|0|28|0|0|0|~|~|10|10|~|2|NO",
                          "~|s|q|a|1|4|INT|10|4|0|10|0|~|~|4|~|~|1|NO"));
}

TEST_P(Catalog, TypeInformationComesFromTheTableOrElseFromTheDriver) {
  // Values that mean nothing for a character type are cleared, among them the scales, the radix
  // and a size of 0.
  connection.catalog[kTypeInfo] = {"TEXT|12|0|'|'|~|1|1|3|1|0|1|~|2|2|~|~|32767", "INT|4|10"};
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, SQL_VARCHAR),
              ElementsAre("TEXT|12|~|'|'|~|1|1|3|~|0|~|~|~|~|12|~|~|~"));

  // A type table takes the place of the driver's rows. The 7 decimal digits of REAL become 24
  // binary ones with radix 2, and the workaround shortens the literal's prefix and suffix to bare
  // braces.
  connection.typeTable = {std::make_shared<BaseTypeInfo>(BaseTypeInfo{
                              .typeName = u"REAL", .sqlType = SQL_REAL, .columnSize = 7}),
                          std::make_shared<BaseTypeInfo>(
                              BaseTypeInfo{u"TS", 0, SQL_TYPE_TIMESTAMP, 23, u"{ts '", u"'}"})};
  connection.settings.workarounds2 = static_cast<uint64_t>(Workaround2::kBraceLiterals);
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, SQL_ALL_TYPES),
              ElementsAre("REAL|7|24|~|~|~|1|0|3|0|0|0|~|~|~|7|~|2|~",
                          "TS|93|23|{|}|~|1|0|3|~|0|~|~|0|0|9|3|~|~"));
  // A valid type that the table lacks gives an empty result; 42 is no type at all, and -100 is
  // refused as not supported.
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, SQL_BIT), ElementsAre());
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, 42), ElementsAre("HY004"));
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, -100), ElementsAre("HYC00"));
  environment.setEnvAttr(SQL_ATTR_ODBC_VERSION, attributePointer(SQL_OV_ODBC2));
  // The old type code still finds the entry stored under SQL_TYPE_TIMESTAMP and is what the row
  // reports.
  EXPECT_THAT(run(&BaseStatement::getTypeInfo, SQL_TIMESTAMP),
              ElementsAre(testing::StartsWith("TS|11|")));
}

}  // namespace
}  // namespace odbc
