// Executing statements, and the values that go in and come out.
#include "tests/service/service_fixture.h"

namespace support {
namespace {

struct Statements : testing::Test {
  void bindPiece(int32_t total, std::string_view bytes, int32_t position = 1,
                 ValueType type = ValueType::Binary) {
    Body request = cursor.body();
    request
        .numbers(position, type,
                 type == ValueType::Text ? LFDS_TYPE_LONGVARCHAR : LFDS_TYPE_LONGVARBINARY, total)
        .text("")
        .numbers(bytes.size());
    session.call(Verb::PartialBind,
                 type == ValueType::Text ? request.raw(bytes) : request.binary(bytes));
  }

  Site site{WATCHED_ENGINE PROVIDER_MODULE("test_provider"), ON_PROVIDER};
  Session session{site};
  Cursor cursor{session};
};

// The parameter is the service's provider module, if it has one.
struct EveryType : testing::TestWithParam<std::string> {};
const char* const kProviderNames[] = {"Store", "Narrow", "Wide"};
INSTANTIATE_TEST_SUITE_P(Providers, EveryType,
                         testing::Values("", PROVIDER_MODULE("test_provider"),
                                         PROVIDER_MODULE("test_provider_wide")),
                         [](const auto& info) { return kProviderNames[info.index]; });

TEST_P(EveryType, ComesBackAsItWentIn) {
  const bool isStore = GetParam().empty();
  Site site(GetParam(), isStore ? "" : ON_PROVIDER);
  Session session(site);
  Cursor cursor(session);
  const struct {
    std::string column;
    Variable parameter;
    std::string value;
    int32_t describedType, describedLength;
  } cases[] = {
      {"BIT", {ValueType::Int8, -7}, "1", -7, 0},
      {"TINYINT", {ValueType::Int8, -6}, "100", -6, 0},
      {"SMALLINT", {ValueType::Int16, 5}, "-32768", 5, 0},
      {"INTEGER", {ValueType::Int32, 4}, "-2147483648", 4, 0},
      {"BIGINT", {ValueType::Decimal, -5}, "-9223372036854775807", -5, 0},
      {"DECIMAL(10,2)", {ValueType::Decimal, 3}, "-12345678.91", 2, 12},
      {"NUMERIC(10,0)", {ValueType::Decimal, 2}, "1000", 2, 11},
      {"REAL", {ValueType::Real, 7}, "1.0000001", 7, 0},
      {"DOUBLE", {ValueType::Double, 8}, "0.30000000000000004", 8, 0},
      {"FLOAT", {ValueType::Double, 6}, "-1.5e+300", 6, 0},
      {"DATE", {ValueType::Date, 91}, "1999-12-31", 91, 0},
      {"TIME", {ValueType::Time, 92}, "23:59:01", 92, 0},
      {"TIMESTAMP", {ValueType::Timestamp, 93}, "2009-06-11 10:20:30.005000000", 93, -1},
      {"CHAR(3)", {ValueType::Text, 1}, "abc", 1, 3},
      {"VARCHAR(20)", {ValueType::Text, 12}, "né \"𝄞\", 日本", 12, 20},
      {"WVARCHAR(4)", {ValueType::Text, 12}, "é𝄞本", -9, 4},
      {"WCHAR(2)", {ValueType::Text, 1}, "é本", -8, 2},
      {"BINARY(2)", {ValueType::Binary, -2}, "ab", -2, 2},
      {"VARBINARY(4)", {ValueType::Binary, -3}, std::string("\0\xFF|", 3), -3, 4},
      // The engine converts what is sent in another form.
      {"INTEGER", {ValueType::Text, 12}, "42", 4, 0},
      {"DATE", {ValueType::Text, 1}, "2001-02-03", 91, 0},
      {"VARCHAR(5)", {ValueType::Int32, 4}, "-7", 12, 5},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.column);
    if (isStore && each.parameter.type == ValueType::Binary) continue;  // it keeps only text
    session.execute("CREATE TABLE v (x " + each.column + ")");
    cursor.prepare("INSERT INTO v VALUES (?)");
    cursor.defineParameters({each.parameter});
    EXPECT_EQ(REFUSAL_OF(cursor.execute({each.value}), cursor.execute({std::nullopt})), "");
    EXPECT_THAT(session.rows("SELECT x FROM v"), ElementsAre(each.value, "NULL"));
    cursor.prepare("SELECT x FROM v");
    const ColumnDescription column = cursor.describe().at(0);
    EXPECT_EQ(column.type, each.describedType);
    EXPECT_TRUE(each.describedLength < 0 || column.length == each.describedLength) << column.length;
    EXPECT_EQ(column.encoding, column.type == 1 || column.type == 12 ? "UTF-8" : "");
    session.execute("DROP TABLE v");
  }
}

TEST_F(Statements, DescribesColumnsAndParameters) {
  session.execute("CREATE TABLE d (price DECIMAL(7,3), name VARCHAR(9))");
  cursor.prepare("SELECT name AS label, NULL FROM d");
  const std::vector<ColumnDescription> columns = cursor.describe();
  ASSERT_EQ(columns.size(), 2u);
  EXPECT_THAT(columns[0], testing::FieldsAre("label", "VARCHAR", "d", "UTF-8", 12, 9, testing::_));
  EXPECT_EQ(columns[1].type, 1);

  cursor.prepare("INSERT INTO d VALUES (?, ?)");
  session.call(Verb::DefineDescribeParam,
               Body()
                   .handle(session.logon)
                   .numbers(4, DescribeId::Type, 3, 4, DescribeId::Length, 3, 4,
                            DescribeId::ParamMode, 3, 4, 99, 3, 4));
  Body reply = session.call(Verb::GetDescribeParam, cursor.body());
  ASSERT_EQ(reply.number(), 2);
  EXPECT_THAT(reply.fullNumber(), testing::AnyOf(2, 3));
  for (int32_t expected : {9, 1, 0, 12, 9, 1, 0}) EXPECT_EQ(reply.fullNumber(), expected);
}

TEST_F(Statements, RowsTravelInBlocksAndNoneIsLostBetweenThem) {
  const std::string text(200, 'x');
  fillTable(session, 500, text);
  EXPECT_EQ(cursor.executeDirect("SELECT id, s FROM t"), -1);
  EXPECT_EQ(cursor.resultKind, ResultKind::ResultSet);
  cursor.defineDescribedColumns();
  takeCalls("");
  EXPECT_THAT(cursor.fetch(2), ElementsAre("1|" + text, "2|" + text));
  EXPECT_EQ(takeCalls("LFDS_fetch_row").size(), 2u);

  const Reply block = session.send({{Verb::Fetch, cursor.body().numbers(INT32_MAX)}});
  EXPECT_THAT(block.size, AllOf(testing::Gt(31'000u), testing::Le(32'000u)));
  // The row that was kept follows the new definitions.
  cursor.defineColumns({kInteger});
  engineWatch()->emptyBlocks = 3;
  int32_t id = 2 + Body(block.bodies[0]).fullNumber();
  for (const std::string& row : cursor.fetchAll()) ASSERT_EQ(row, std::to_string(++id));
  EXPECT_EQ(id, 500);

  takeCalls("");
  EXPECT_THAT(cursor.fetch(), IsEmpty());
  EXPECT_THAT(takeCalls(""), IsEmpty());
  EXPECT_EQ(cursor.nextResult(), 0);
  EXPECT_EQ(cursor.resultKind, ResultKind::NoMoreResults);
  session.call(Verb::CloseCursor, cursor.body());
  EXPECT_THAT(REFUSAL_OF(cursor.fetch()), HasSubstr("no result"));
}

TEST_F(Statements, RowsBeforeAnErrorAreDeliveredFirst) {
  fillTable(session, 5);
  cursor.prepare("SELECT id FROM t");
  cursor.execute();
  cursor.defineColumns({kInteger});
  engineWatch()->failAfter["LFDS_fetch_row"] = 3;
  EXPECT_THAT(cursor.fetch(), ElementsAre("1", "2", "3"));
  EXPECT_TRUE(cursor.hasMoreRows);
  const Reply reply = session.send({{Verb::Fetch, cursor.body().numbers(9)}});
  EXPECT_THAT(reply.text, HasSubstr("LFDS_fetch_row"));
  EXPECT_EQ(reply.bodies.at(0), std::string(8, '\0'));
  cursor.execute();
  EXPECT_EQ(cursor.fetchAll().size(), 5u);
}

TEST_F(Statements, SizesCountCharactersAndAnUnsuitableValueIsAnError) {
  session.execute("CREATE TABLE c (v VARCHAR(30), w WVARCHAR(30), i INTEGER)");
  session.execute("INSERT INTO c VALUES ('é𝄞本', N'é𝄞本', 70000)");
  const auto read = [&](std::vector<Variable> columns) {
    cursor.executeDirect("SELECT * FROM c");
    cursor.defineColumns(columns);
    return cursor.fetch();
  };
  EXPECT_THAT(read({{ValueType::Text, 12, 3}, {ValueType::Text, 12, 3}}), ElementsAre("é𝄞本|é𝄞本"));
  EXPECT_THAT(session.warnings, IsEmpty());
  EXPECT_THAT(read({{ValueType::Text, 12, 2}, {ValueType::Text, 12, 2}}), ElementsAre("é𝄞|é𝄞"));
  ASSERT_EQ(session.warnings.size(), 2u);
  EXPECT_THAT(session.warnings[1], testing::FieldsAre("[01004][Lumenforge]Data truncated", 0,
                                                      DiagnosticType::Warning, 2));

  EXPECT_THAT(REFUSAL_OF(read({{}, {}, {ValueType::Int16, 5, 2}})),
              HasSubstr("column 3 does not suit"));
  EXPECT_THAT(REFUSAL_OF(read({{ValueType::Date, 91, 6}})), HasSubstr("column 1 does not suit"));
  EXPECT_THAT(REFUSAL_OF(read({{}, {}, {}, kInteger})),
              HasSubstr("column 4, which the result does not have"));
}

TEST_F(Statements, LongValuesTravelInPiecesAndServeTwoExecutions) {
  session.execute("CREATE TABLE l (b LONGVARBINARY, t LONGVARCHAR, id INTEGER)");
  std::string bytes, text;
  for (int i = 0; i < 70'000; ++i) bytes += char(i * 7);
  for (int i = 0; i < 9'000; ++i) text += "a𝄞é";
  const std::string wide(Body(Body().text(text).bytes()).stream->getRawString());

  cursor.prepare("INSERT INTO l VALUES (?, ?, 1)");
  for (size_t at = 0; at < bytes.size(); at += 30'000)
    bindPiece(at ? 0 : bytes.size(), bytes.substr(at, 30'000));
  for (size_t at = 0; at < wide.size(); at += 20'003)
    bindPiece(at ? 0 : wide.size(), wide.substr(at, 20'003), 2, ValueType::Text);
  cursor.execute();
  session.call(Verb::PartialBind,
               cursor.body().numbers(1, ValueType::Binary, -4, 0).text("").numbers(kNullIndicator));
  cursor.execute();

  cursor.executeDirect("SELECT * FROM l");
  cursor.defineDescribedColumns();
  EXPECT_THAT(REFUSAL_OF(cursor.readInPieces(1, ValueType::Binary, 9)),
              HasSubstr("no current row"));
  EXPECT_THAT(cursor.fetch(1), ElementsAre("1"));
  EXPECT_TRUE(cursor.readInPieces(2, ValueType::Text, 4'001) == text);
  EXPECT_TRUE(cursor.readInPieces(1, ValueType::Binary, 1'000'000) == bytes);
  cursor.fetch(1);
  EXPECT_EQ(cursor.readInPieces(1, ValueType::Binary, 9), std::nullopt);
  EXPECT_TRUE(cursor.readInPieces(2, ValueType::Text, 31'900) == text);

  // Defined as a column, a value larger than a packet travels in a reply of its own.
  cursor.executeDirect("SELECT t FROM l");
  cursor.defineColumns({{ValueType::Text, -1, 100'000}});
  EXPECT_TRUE(cursor.fetch() == std::vector{text});
  EXPECT_TRUE(cursor.fetch() == std::vector{text});
}

TEST_F(Statements, TheCurrentRowCanBeReadInPiecesAfterItsColumnsAreDefinedAnew) {
  session.execute("CREATE TABLE l (t LONGVARCHAR, s VARCHAR(9))");
  session.execute("INSERT INTO l VALUES ('long', 'short')");
  cursor.executeDirect("SELECT * FROM l");
  cursor.fetch(1);
  cursor.defineColumns({{}, kText});
  EXPECT_EQ(cursor.readInPieces(1, ValueType::Text, 3), "long");
  EXPECT_EQ(cursor.readInPieces(2, ValueType::Text, 3), "short");
}

TEST_F(Statements, ACancelThatMeetsNoLongCallStillStopsTheRequest) {
  fillTable(session, 3);
  const auto cancelAt = [&](const char* entry) {
    engineWatch()->before[entry] = [&] { session.cancel(); };
  };
  cursor.defineParameters({kInteger});
  cancelAt("LFDS_init_param");
  EXPECT_THAT(REFUSAL_OF(cursor.executeDirect("DELETE FROM t WHERE id > ?", {"0"})),
              StartsWith("[HY008]"));

  cursor.executeDirect("SELECT id FROM t WHERE id > ?", {"0"});
  cursor.defineColumns({kInteger});
  cancelAt("LFDS_get_colval");
  EXPECT_THAT(cursor.fetch(), ElementsAre("1"));
  EXPECT_THAT(REFUSAL_OF(cursor.fetch()), StartsWith("[HY008]"));
}

TEST_F(Statements, AFailedCountOfColumnsIsOnlyAWarning) {
  cursor.prepare("SELECT 1");
  engineWatch()->failAfter["LFDS_get_numcols"] = 0;
  EXPECT_THAT(cursor.describe(), IsEmpty());
  EXPECT_THAT(session.warnings.at(0).text, HasSubstr("LFDS_get_numcols"));
}

TEST(Store, SaysWhatItDoesNotEnforce) {
  const Site site;
  Session session(site);
  for (const auto& [sql, what] :
       {std::pair{"CREATE TABLE t (a INTEGER PRIMARY KEY)", "PRIMARY KEY"},
        {"CREATE UNIQUE INDEX i ON t (a)", "UNIQUE"},
        {"GRANT SELECT ON t TO PUBLIC", "GRANT"},
        {"REVOKE ALL ON t FROM PUBLIC", "REVOKE"}}) {
    session.execute(sql);
    EXPECT_THAT(session.warnings.at(0).text,
                testing::AllOf(HasSubstr("[01000]"),
                               HasSubstr("Without effect in the store: " + std::string(what))));
  }
}

TEST_F(Statements, PiecesMustAddUpToTheirTotal) {
  session.execute("CREATE TABLE l (b LONGVARBINARY)");
  cursor.prepare("INSERT INTO l VALUES (?)");
  bindPiece(INT32_MAX, "abc");
  EXPECT_THAT(REFUSAL_OF(cursor.execute()), HasSubstr("parameter 1 has not arrived in full"));
  bindPiece(4, "abc");
  EXPECT_THAT(REFUSAL_OF(bindPiece(0, "de")), HasSubstr("do not match the total"));
  EXPECT_THAT(REFUSAL_OF(cursor.execute()), HasSubstr("has not arrived in full"));
  bindPiece(0, "");
  EXPECT_EQ(cursor.execute(), 1);
  cursor.prepare("INSERT INTO l VALUES (?)");
  EXPECT_THAT(REFUSAL_OF(cursor.execute()), StartsWith("[07001]"));
}

TEST_F(Statements, AnArrayStopsAtItsFirstFailingSet) {
  fillTable(session, 0);
  cursor.prepare("INSERT INTO t (id) VALUES (?)");
  cursor.defineParameters({kText});
  const auto send = [&] {
    Body request = cursor.body();
    request.numbers(4);
    for (const char* id : {"1", "2", "three", "4"}) cursor.putParameters(request, {id});
    return session.send({{Verb::ExecArray, request}});
  };
  const Reply reply = send();
  EXPECT_EQ(reply.code, ReturnCode::Error);
  EXPECT_THAT(Body(reply.bodies.at(0)).remainingNumbers(), ElementsAre(2, 3, 1, 1, -3));
  EXPECT_THAT(session.rows("SELECT id FROM t"), ElementsAre("1", "2"));
  cursor.prepare("SELECT * FROM t WHERE id = ?");
  EXPECT_THAT(send().text, HasSubstr("A SELECT statement cannot"));
}

TEST_F(Statements, AParameterThatCannotBeConvertedFailsTheExecution) {
  fillTable(session, 0);
  cursor.defineParameters({{ValueType::Binary, LFDS_TYPE_VARBINARY}});
  EXPECT_THAT(REFUSAL_OF(cursor.executeDirect("INSERT INTO t (id) VALUES (?)", {"not four bytes"})),
              Not(IsEmpty()));
  cursor.defineParameters({kInteger});
  EXPECT_EQ(cursor.executeDirect("INSERT INTO t (id) VALUES (?)", {"5"}), 1);
  EXPECT_THAT(REFUSAL_OF(cursor.defineParameters({{ValueType::Text, 77}})),
              StartsWith("fatal: The request is not valid"));
}

TEST_F(Statements, AnImmediateListSaysWhichStatementFailed) {
  fillTable(session, 3);
  const auto run = [&](std::string_view second) {
    const Reply reply = session.send({{Verb::NImmediate, Body()
                                                             .handle(session.logon)
                                                             .numbers(3)
                                                             .text("UPDATE t SET s = 'y'")
                                                             .text(second)
                                                             .text("DELETE FROM t WHERE id = 1")}});
    return Body(reply.bodies.at(0)).remainingNumbers();
  };
  EXPECT_THAT(run("SELECT * FROM t"), ElementsAre(2, 3, -1, -1, 0));
  EXPECT_THAT(run("DROP TABLE none"), ElementsAre(2, 3, -1, -1, 0));
  EXPECT_THAT(run("DELETE FROM t WHERE id = 9"), ElementsAre(0, 3, 0, 1, 0));
}

TEST_F(Statements, TheEngineGetsTheTranslatedText) {
  fillTable(session, 3);
  EXPECT_EQ(session.execute("DELETE FROM t -- only the first\nWHERE id = 1"), 1);
  EXPECT_THAT(session.rows("SELECT id FROM t WHERE id = --(*vendor(Microsoft),product(ODBC) fn "
                           "ABS(-2) *)-- FOR UPDATE OF s"),
              ElementsAre("2"));
  EXPECT_THAT(REFUSAL_OF(cursor.prepare("##Test@message##")), HasSubstr("test message"));
}

TEST_F(Statements, LimitsOutliveTheEnginesStatement) {
  fillTable(session, 5);
  session.setItem(ContextType::Cursor, cursor.number, kRSRVC_PID_MAX_ROWS, 2);
  session.setItem(ContextType::Cursor, cursor.number, kRSRVC_PID_QUERY_TIMEOUT, 30);
  engineWatch()->failAfter["LFDS_TypeInfo_odbc3"] = 0;
  EXPECT_THAT(REFUSAL_OF(cursor.runCatalog(116, {}, {})), HasSubstr("LFDS_TypeInfo_odbc3"));
  takeCalls("");
  cursor.executeDirect("SELECT id FROM t");
  EXPECT_THAT(takeCalls("LFDS_set_stmt_info"),
              ElementsAre("LFDS_set_stmt_info(3, 0, 30)", "LFDS_set_stmt_info(5, 0, 2)"));
  cursor.defineDescribedColumns();
  EXPECT_THAT(cursor.fetchAll(), ElementsAre("1", "2"));
}

TEST(ReadOnly, ModesAdmitOnlyTheirKindsOfStatement) {
  Site site;
  Session writer(site);
  fillTable(writer, 1);
  for (const std::string mode : {"Select", "Select and batches"}) {
    site.configure("", "DataSourceReadOnly=" + mode);
    Session session(site);
    session.setItem(ContextType::Logon, session.logon, kRSRVC_PID_READ_ONLY, 0);
    const auto isRefused = [&](std::string_view sql) {
      return REFUSAL_OF(session.execute(sql)).find("read-only") != std::string::npos;
    };
    for (const char* sql : {"DELETE FROM t", "/* SELECT */ DELETE FROM t",
                            "SELECT * FROM t; DELETE FROM t", "SELECT 'unclosed"})
      EXPECT_TRUE(isRefused(sql)) << sql;
    EXPECT_FALSE(isRefused("-- it's a query\nselect * FROM t"));
    EXPECT_EQ(isRefused("{call p}"), mode == "Select");
    EXPECT_THAT(
        REFUSAL_OF(session.call(Verb::NImmediate,
                                Body().handle(session.logon).numbers(1).text("DELETE FROM t"))),
        HasSubstr("read-only"));
    EXPECT_EQ(session.numberItem(kRSRVC_PID_READ_ONLY), mode == "Select");
  }
  EXPECT_THAT(writer.rows("SELECT id FROM t"), ElementsAre("1"));
}

TEST(Keysets, ARowIdentifierFindsItsRowAgain) {
  for (const char* type : {"SQL_INTEGER", "SQL_VARCHAR"}) {
    Site site("", std::string("DataSourceKeysetDataType=") + type);
    Session session(site);
    fillTable(session, 300);
    const Variable identifier{ValueType::Binary, kKeysetSqlType, 4};
    Cursor keys(session), row(session);
    keys.executeDirect("SELECT id FROM t");
    keys.defineColumns({identifier});
    row.defineParameters({identifier});
    row.executeDirect("SELECT id FROM t WHERE id = ?", {keys.fetchAll().at(259)});
    row.defineDescribedColumns();
    EXPECT_THAT(row.fetchAll(), ElementsAre("260")) << type;
  }
}

TEST(Descriptions, ADataSourceMayCallItsTimestampsText) {
  Site site("", "DataSourceTSAsString=1");
  Session session(site);
  session.execute("CREATE TABLE s (moment TIMESTAMP)");
  Cursor cursor(session);
  cursor.prepare("SELECT moment FROM s WHERE moment = ?");
  const ColumnDescription column = cursor.describe().at(0);
  EXPECT_EQ(column.type, 93);
  EXPECT_EQ(column.typeName, "CHAR");
  session.call(Verb::DefineDescribeParam,
               Body().handle(session.logon).numbers(1, DescribeId::Type, ValueType::Int32, 4));
  Body reply = session.call(Verb::GetDescribeParam, cursor.body());
  ASSERT_EQ(reply.number(), 1);
  EXPECT_EQ(reply.fullNumber(), LFDS_TYPE_CHAR);
}

}  // namespace
}  // namespace support
