// Providers that do what ours never do: wrong translations, own procedures, rows through the
// callbacks, a database of an unknown kind.
#include <gmock/gmock.h>

#include "engine/distributed/database_call.h"
#include "engine/tree/schema/object_fields.h"
#include "engine/tree/schema/schema_objects.h"
#include "engine/types/conversion.h"
#include "platform/text.h"
#include "tests/support/engine_client.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The registry's factories make the providers, so a test holds no pointer to them and steers and
// observes them through this one global. The first four fields are set by a test before its
// statement; the others are filled by the coordinator and the database as the engine calls them.
struct Script {
  std::u16string translation;  // empty: the statement's own text
  std::u16string database = u"far";
  std::u16string viewQuery = u"SELECT k FROM t";
  bool connects = true;
  // What has happened.
  int connectAttempts = 0;
  std::string sent;
  std::vector<std::string> parameters;
  std::vector<bool> translatedAView;
} script;

// The table t (k INTEGER, "code (UDC)" VARCHAR), the view v (k) and the procedure own().
class ScriptedCoordinator final : public DamDqpIpInterface {
 public:
  std::vector<ListedDatabase> databases() override { return {{u"far", "Scripted", ""}}; }
  DatabaseSettings get_db_info(std::u16string_view) override { return {kAnsiJoins, 1, 1, 1}; }
  void connect_db(ConnectionInformation&, std::u16string_view) override {}

  void schemaW(const SchemaRequest& request) override {
    const auto add = [&](std::initializer_list<FieldValue> fields) {
      addObject(request.tree, request.kind, request.list, request.search, fields);
    };
    const auto addColumn = [&](const char16_t* table, const char16_t* name, XoType type,
                               const char16_t* data) {
      add({u"SCHEMA", u"o", table, name, type, nullptr, 40, 20, 0, 0, 1, 0, data, u"1", 1, 0,
           nullptr});
    };
    if (request.kind == DAMOBJ_TYPE_TABLE) {
      for (const auto& [name, type] : {std::pair(u"t", u"TABLE"), {u"v", u"VIEW"}})
        add({u"SCHEMA", u"o", name, type, nullptr, nullptr, nullptr, nullptr});
    } else if (request.kind == DAMOBJ_TYPE_COLUMN) {
      addColumn(u"t", u"k", SQL_INTEGER, nullptr);
      addColumn(u"t", u"code (UDC)", SQL_WVARCHAR, u"11");
      addColumn(u"v", u"k", SQL_INTEGER, nullptr);
    } else if (request.kind == DAMOBJ_TYPE_PROC) {
      add({u"SCHEMA", u"o", u"own", 0, 0, 0, 1, nullptr, nullptr});
    }
  }

  // The mode is noted on each call, before the answer, so one statement may leave several entries.
  // With no translation set, the statement's text comes back unchanged.
  std::u16string query_translator(SqlStmtNode& query) override {
    script.translatedAView.push_back(damex_isDQPViewTranslateMode(&query));
    return script.translation.empty() ? query.hstmt->text : script.translation;
  }
  std::u16string view_translator(const QualifiedName&) override { return script.viewQuery; }
  Location get_table_db(const QualifiedName&) override { return {script.database, u"o", u"t"}; }
  FunctionSupport check_scalar_func(std::string_view, std::u16string_view) override { return {}; }
  // The prefix tells which way a value went: a bound x reaches the database as "local x", and a
  // fetched 7 reaches the caller as "global 7".
  Value translate_value(Direction direction, std::u16string_view, const Value& value,
                        Arena& arena) override {
    const std::string text = displayText(value);
    return copyText(direction == Direction::kToGlobal ? "global " + text : "local " + text,
                    SQL_VARCHAR, arena);
  }
  Location get_proc_db(const QualifiedName&) override { return {}; }
  int execute_proc(SqlStmtNode&, int, int64_t* rows) override { return *rows = 42, DAM_SUCCESS; }
};

// Answers every text with one row of sevens.
class ScriptedDatabase final : public DamDbIpInterface {
 public:
  // Counted before it can fail, so that a refused attempt shows too.
  void complete_connect(const ConnectionInformation&) override {
    ++script.connectAttempts;
    if (!script.connects) failWithText(Message::General, "It is closed.");
  }
  const Dialect& dialect() const override { return dialectOf("unheard of"); }
  int64_t change(DamStmt&, std::span<const Change>) override { return 0; }

  std::unique_ptr<DatabaseResult> execute(DatabaseCall& call) override {
    // Only the last text is kept, while the parameters of several calls pile up until the next
    // SetUp.
    script.sent = platform::toUtf8(call.text);
    int type, length;
    const void* data;
    for (int i = 0; dam_get_param_val(&call.node(), i, &type, &data, &length) == DAM_SUCCESS; ++i)
      script.parameters.push_back(displayText(viewOfData(type, data, length)));
    return std::make_unique<Sevens>();
  }

 private:
  struct Sevens final : DatabaseResult {
    bool fetch(DatabaseCall& call) override {
      // The loop goes one past the last column: with a single column, index 0 must be taken and
      // index 1 refused.
      for (int i = 0; i <= call.columnCount(); ++i) {
        EXPECT_EQ(dam_addResValToRow(&call.node(), &call.row(), i, SQL_VARCHAR, "7", XO_NTS),
                  i < call.columnCount() ? DAM_SUCCESS : DAM_FAILURE);
      }
      call.addRow();
      // False ends the result after this one row.
      return false;
    }
  };
};

class Scripted : public testing::Test {
 protected:
  // Once for the whole suite, as the registry outlives a test and would otherwise gain the same
  // two entries again with each of them.
  static void SetUpTestSuite() {
    dqpRegistry().coordinators.push_back(
        {"Scripted", [](auto&) { return std::make_unique<ScriptedCoordinator>(); }});
    dqpRegistry().databases.push_back(
        {"Scripted", [](auto&) { return std::make_unique<ScriptedDatabase>(); }});
  }
  // The member database is built before SetUp runs, so this also wipes whatever its connection has
  // recorded.
  void SetUp() override { script = {}; }
  std::string errorOf(const char* sql) { return database.errorOf(sql).what(); }

  support::ScratchDatabase database{{}, {.provider = "scripted"}};
};

TEST_F(Scripted, AWrongTranslationIsRefused) {
  // The statement has one INTEGER column and two parameters, and each translation breaks one
  // thing: a second column, a text for a number, a lone marker that leaves out parameter 1, a :1
  // that leaves out parameter 0, a third marker with index 2, a text that does not parse, and
  // 40000 characters.
  const std::pair<std::u16string, const char*> cases[] = {
      {u"SELECT k, k FROM t", "The number of result columns"},
      {u"SELECT 'x' FROM t", "The type of the result columns"},
      {u"SELECT k FROM t WHERE k = ?", "Parameter:1 is not mapped"},
      {u"SELECT k FROM t WHERE k = :1", "Parameter:0 is not mapped"},
      {u"SELECT k FROM t WHERE k IN (?, ?, ?)", "contains additional parameter:2."},
      {u"SELECT FROM", "Syntax Error in the SQL statement."},
      {std::u16string(40000, ' '), "exceeds the query limit size of 32768"}};
  for (const auto& [translation, message] : cases) {
    script.translation = translation;
    EXPECT_THAT(errorOf("SELECT k FROM t WHERE k = ? OR k > ?"), HasSubstr(message));
  }
}

TEST_F(Scripted, MarkersAreMappedAndValuesTranslated) {
  // Parameter 1 stands twice and out of order, so two bound values become three sent ones. Only x
  // is compared with "code (UDC)", so it is translated while 3 stays as it is.
  script.translation =
      u"SELECT \"code (UDC)\" FROM t WHERE k > :1 AND \"code (UDC)\" = :0 AND k <> :1";
  support::Statement query(database,
                           "SELECT \"code (UDC)\" FROM t WHERE \"code (UDC)\" = ? AND k > ?");
  query.bind(0, "x");
  query.bind(1, "3");
  query.execute();
  EXPECT_THAT(query.rows(), ElementsAre("global 7"));
  // The column loses its " (UDC)" on the way to the database.
  EXPECT_THAT(script.sent, testing::StartsWith(R"(SELECT "t"."code" FROM "far"."o"."t" WHERE)"));
  EXPECT_THAT(script.parameters, ElementsAre("local x", "3", "3"));  // an equality is sent first
}

TEST_F(Scripted, AnUnknownDatabaseIsSentNothingDoubtful) {
  // The row's 7 passes the condition, as 7 / 2 is 3 in integers, and gives 3. The engine divides,
  // filters and sorts by itself, since the text checked below has none of that.
  EXPECT_THAT(database.rows("SELECT k / 2 FROM t WHERE k / 2 = 3 ORDER BY k"), ElementsAre("3"));
  EXPECT_EQ(script.sent, R"(SELECT "t"."k" FROM "far"."o"."t")");
}

TEST_F(Scripted, AViewIsTranslatedAndMustHaveItsColumns) {
  EXPECT_THAT(database.rows("SELECT k FROM v"), ElementsAre("7"));
  // This one statement made the engine ask the coordinator in both modes.
  EXPECT_THAT(script.translatedAView,
              testing::AllOf(testing::Contains(true), testing::Contains(false)));
  // Two columns for a view that schemaW lists with one.
  script.viewQuery = u"SELECT k, k FROM t";
  EXPECT_THAT(errorOf("SELECT k FROM v"),
              HasSubstr("ColumnCount:1 of table:v does not match with select list count:2"));
}

TEST_F(Scripted, AFailedDatabaseIsNeverTriedAgain) {
  script.connects = false;
  EXPECT_THAT(errorOf("SELECT k FROM t"), HasSubstr("Connection to Db database:[far] failed. "));
  // The database would accept now, yet the second statement fails and the count stays at 1: the
  // failure is remembered and no new attempt is made.
  script.connects = true;
  EXPECT_THAT(errorOf("SELECT k FROM t"), HasSubstr("Connection to Db database:[far] failed."));
  EXPECT_EQ(script.connectAttempts, 1);
  script.database = u"other";
  EXPECT_THAT(errorOf("SELECT k FROM t"), HasSubstr("DB database:[other] not found."));
}

TEST_F(Scripted, TheCoordinatorRunsItsOwnProcedure) {
  const std::string trace = database.folder.pathOf("trace");
  support::ScratchDatabase traced({.traceFile = trace, .traceOption = 3}, {.provider = "scripted"});
  EXPECT_EQ(traced.execute("{CALL own()}"), 42);
  // The 42 came from execute_proc alone, without a connection to the database.
  EXPECT_EQ(script.connectAttempts, 0);
  EXPECT_THAT(platform::readFile(trace),
              HasSubstr("DQP IP execute function finished processing. Return status=0."));
}

}  // namespace
}  // namespace engine
