// Procedures of the test provider: output parameters, several results, and their catalog entries.
#include <unistd.h>

#include "tests/service/service_fixture.h"

namespace support {
namespace {

constexpr Variable output(Variable variable) {
  variable.kind = VariableKind::Output;
  return variable;
}

struct Procedures : testing::Test {
  Site site{PROVIDER_MODULE("test_provider"), ON_PROVIDER
            "DataSourceIPProperties=series S 3; series T 2;"
            "procedure ECHO, in A VARCHAR, out B VARCHAR = A, out C INTEGER, return INTEGER = 7;"
            "procedure ONE, in A INTEGER, rows S;"
            "procedure BOTH, in A INTEGER, out B INTEGER = A, rows S, rows T"};
  Session session{site};
  Cursor cursor{session};
};

TEST_F(Procedures, OutputsComeWithTheExecutionAndWithEveryReplyAfterIt) {
  cursor.prepare("{? = call ECHO(?, ?, ?)}");
  cursor.defineParameters(
      {output(kInteger), kText, output({ValueType::Text, LFDS_TYPE_VARCHAR, 3}), output(kInteger)});
  cursor.execute({"é𝄞本"});
  EXPECT_EQ(cursor.resultKind, ResultKind::RowCount);
  EXPECT_EQ(cursor.outputs, "7|é𝄞本|NULL");
  cursor.nextResult();
  EXPECT_EQ(cursor.resultKind, ResultKind::NoMoreResults);
  EXPECT_EQ(cursor.outputs, "7|é𝄞本|NULL");

  cursor.execute({"four"});
  EXPECT_EQ(cursor.outputs, "7|fou|NULL");
  EXPECT_THAT(session.warnings.at(0).text, StartsWith("[01004]"));
}

TEST_F(Procedures, AValueWithoutAMarkerTakesNoOutputsPlace) {
  cursor.prepare("{call ECHO(?, ?, ?)}");
  cursor.defineParameters(
      {kText, output({ValueType::Text, LFDS_TYPE_VARCHAR, 3}), output(kInteger)});
  cursor.execute({"abc"});
  EXPECT_EQ(cursor.outputs, "abc|NULL");

  cursor.prepare("{? = call ECHO('abc', 'unwanted', ?)}");
  cursor.defineParameters({output(kInteger), output(kInteger)});
  cursor.execute({});
  EXPECT_EQ(cursor.outputs, "7|NULL");
}

TEST_F(Procedures, OutputsFollowTheLastResultWhetherOrNotItIsRead) {
  cursor.prepare("{call BOTH(?, ?)}");
  cursor.defineParameters({kInteger, output(kInteger)});
  for (const bool readsRows : {true, false}) {
    cursor.execute({"41"});
    for (const size_t rows : {3, 2}) {
      ASSERT_EQ(cursor.resultKind, ResultKind::ResultSet);
      EXPECT_EQ(cursor.outputs, "");
      cursor.defineDescribedColumns();
      if (readsRows) {
        EXPECT_THAT(cursor.fetchAll(), AllOf(testing::SizeIs(rows), Contains("1|0|row 1|0.25")));
      }
      cursor.nextResult();
    }
    EXPECT_EQ(cursor.resultKind, ResultKind::NoMoreResults);
    EXPECT_EQ(cursor.outputs, "41");
  }
}

TEST_F(Procedures, AResultInBlocksHidesNoneAfterItAndAFailedCommitIsReported) {
  cursor.executeDirect("{call SCRIPT('mode fetch; series S 500; procedure NONE')}");
  cursor.prepare("{call BOTH(1, ?)}");
  cursor.defineParameters({output(kInteger)});
  cursor.execute();
  cursor.nextResult();
  cursor.defineDescribedColumns();
  EXPECT_THAT(cursor.fetchAll(), testing::SizeIs(2));

  Cursor other(session);
  other.executeDirect("{call SCRIPT('at commit, error')}");
  EXPECT_ANY_THROW(other.executeDirect("{call NONE}"));
  other.executeDirect("{call SCRIPT('at commit, error')}");
  EXPECT_ANY_THROW(
      session.call(Verb::NImmediate, Body().handle(session.logon).numbers(1).text("{call NONE}")));
}

TEST_F(Procedures, TheCatalogTellsParametersFromResultColumns) {
  const auto rows = [&](int32_t id, const Values& arguments, const std::vector<Variable>& columns) {
    std::vector<std::optional<Variable>> variables = {std::nullopt, std::nullopt, kText, kInteger};
    if (id < 200) variables = {kText, kText, kText};
    variables.resize(id < 200 ? 3 : 2 + arguments.size());
    cursor.runCatalog(id, variables, arguments);
    cursor.defineColumns(columns);
    return cursor.fetchAll();
  };
  const Variable no{};
  EXPECT_THAT(rows(6, {std::nullopt, std::nullopt, "E%"}, {no, no, kText}), ElementsAre("ECHO"));
  // Name, direction and type.
  EXPECT_THAT(
      rows(216, {"ECHO"}, {no, no, no, kText, no, kInteger, no, no, no, kInteger}),
      testing::UnorderedElementsAre("A|1|129", "B|3|129", "C|3|3", testing::EndsWith("|4|3")));
  EXPECT_THAT(rows(216, {"ONE"}, {no, no, no, kText}), ElementsAre("A"));
  EXPECT_THAT(rows(215, {"ONE"}, {no, no, no, kText}),
              AllOf(Contains("LABEL"), Not(Contains("A"))));
  EXPECT_THAT(rows(217, {"ECHO", "3"}, {no, no, kText, kInteger}), ElementsAre("ECHO|3"));
  EXPECT_THAT(rows(217, {"ECHO", "2"}, {no, no, kText}), IsEmpty());

  site.configure(PROVIDER_MODULE("test_provider"),
                 ON_PROVIDER "290=procedure P\nDataSourceSchemaFilter=OTHER");
  Session filtered(site);
  Cursor listing(filtered);
  listing.runCatalog(6, {kText, kText, kText}, {std::nullopt, std::nullopt, "%"});
  EXPECT_THAT(listing.fetchAll(), IsEmpty());
}

TEST(DefaultEngine, IsKnownByItsNameAndIsGivenOutputParametersToo) {
  for (const auto& [name, parameters] :
       {std::pair("liblfdssqlip6.so", 2u), {"libLFDSSQLIP.so", 1u}}) {
    Site site(PROVIDER_MODULE("test_provider") "ServiceIPSQLEngine=" + std::string(name),
              ON_PROVIDER "290=procedure P, in A INTEGER, out B INTEGER = A");
    ASSERT_EQ(symlink(LIBRARY_FOLDER "/libwatched_engine.so", site.folder.pathOf(name).c_str()), 0);
    Session session(site);
    Cursor cursor(session);
    cursor.defineParameters({kInteger, output(kInteger)});
    takeCalls("");
    cursor.executeDirect("{call P(?, ?)}", {"5"});
    EXPECT_EQ(takeCalls("LFDS_init_param").size(), parameters);
    EXPECT_EQ(cursor.outputs, "5");
  }
}

}  // namespace
}  // namespace support
