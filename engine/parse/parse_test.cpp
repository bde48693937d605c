/*
 * Drives the parser from SQL text to tree and checks what comes out: statements that must parse,
 * statements that must fail, and the message, literal type, marker number or schema object that a
 * text yields. Most tests go through one fixture, which holds a context for the test's thread and
 * turns a refused text into a null root and an error record in that context. The accepted
 * statements serve twice, as they stand and as raw material for damaged texts. Every parse runs
 * without a statement handle, so no provider is asked about a refused text.
 */
#include "engine/parse/parse.h"

#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "engine/base/trace.h"
#include "engine/tree/print.h"
#include "engine/tree/schema/table_definition.h"
#include "engine/tree/walk.h"
#include "platform/file.h"
#include "platform/text.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Each entry parses without an error record. Many hold a corner of the dialect: a keyword as an
// alias after AS, a semicolon behind the table's name, a CALL with only one of its parentheses.
// The test of damaged texts parses three variants for each byte of each entry, so a long entry
// costs time there.
const char* const kAccepted[] = {
    "SELECT 1",
    "select distinct top 10 percent a from t;",
    "SELECT a AS select, t.select, 'x' = b, c d FROM t",
    "SELECT date, TRUE, \" a \" , [order], \"my col\", é_#$, c[ 2] FROM t 'alias'",
    "SELECT - -5, a * -5, a || b, 1., .5e-3, 0x1F FROM t WHERE a => b AND a =< b AND NOT (NOT a != "
    "b)",
    "SELECT * FROM {oj a LEFT OUTER JOIN b ON a.x = b.x}, (c JOIN d ON 1 = 1) HINT JOIN QUERY "
    "ORDER ORDER BY 1",
    "SELECT --(*vendor(a),product(b) d '2020-01-02' *)-- FROM t -- note",
    "SELECT * FROM --(*vendor(a),product(b) oj a JOIN b ON (a.x = 1) *)--",
    "SELECT a FROM t WHERE a LIKE N'x' {escape '!'} AND UNIQUE (SELECT b FROM u) AND a = ANY (1, "
    "2)",
    "SELECT d + {INTERVAL '1.5' SECOND(2, 3)}, INTERVAL '1' DAY(2) TO SECOND(3)",
    "INSERT INTO t; (a) VALUES (1, {fn f(2)}, NULL, ?)",
    "INSERT INTO t VALUES (1, 2), (TRUE, FALSE)",
    "INSERT INTO t SELECT * FROM u",
    "UPDATE t AS x; SET a = a + 1, x.b = ? WHERE c = 1;",
    "DELETE FROM t; WHERE a = 1;",
    "abc",
    "abc 1, 2",
    "CALL p(1, 2",
    "CALL p 1, 2)",
    "{? = CALL q.o.p(NULL, {d '2020-01-02'})}",
    "CREATE TABLE t (a INT NOT NULL PRIMARY KEY, b DOUBLE PRECISION DEFAULT -1.5 REFERENCES u (c), "
    "NESTED KEY (a) REFERENCES u)",
    "CREATE TABLE t (a INT DEFAULT NULL CHECK (a > 1), b TIMESTAMP DEFAULT NOW(), CHECK (a < 2))",
    "ALTER TABLE t ADD (a BIT, b CHAR(2))",
    "ALTER TABLE t ALTER COLUMN a SET DEFAULT {d '2020-01-01'}",
    "ALTER TABLE t DROP CONSTRAINT c",
    "DROP TABLE t CASCADE",
    "CREATE UNIQUE INDEX o.i ON t (a DESC, b)",
    "DROP INDEX i FROM t",
    "CREATE VIEW v (a) AS SELECT 1 UNION SELECT 2",
    "DROP VIEW v",
    "(SELECT n FROM t) UNION (SELECT 1 n) UNION ALL SELECT N'x' ORDER BY n",
    "CREATE USER u IDENTIFIED EXTERNALLY USERDATA 'x'",
    "DROP ROLE r",
    "GRANT CREATE ANY TABLE, r TO a, PUBLIC",
    "REVOKE ALL PRIVILEGES ON t, q.o.u FROM o.a"};

// The order of the members matters: the context is built from the settings and the scope from the
// context, and they are destroyed in reverse.
class Parse : public testing::Test {
 protected:
  // Empties the error list first, so that what it holds afterwards belongs to this text. A refused
  // text comes back as the nullptr given to guarded(). The root lies in the fixture's tree and
  // stays valid while later texts are parsed, until the tree is reset.
  SqlStmtNode* parse(std::string_view sql) {
    context.ownErrors.clear();
    return guarded(nullptr, [&] { return parseStatement(nullptr, tree, platform::toUtf16(sql)); });
  }
  // An empty string means success; otherwise it is the text of the first record that this parse
  // left.
  std::string errorOf(std::string_view sql) {
    return parse(sql) ? "" : context.ownErrors.at(0).text;
  }
  // Reads the literal as the only item of a SELECT. The root isn't checked for null, so the text
  // must be one that parses.
  const SqlValNode& literal(const std::string& text) {
    return *parse("SELECT " + text)->selectList[0]->value;
  }

  // Tests change these after the context has been built, and the next parse goes by the new
  // values.
  Settings settings;
  DamTls context{settings};
  ContextScope scope{context};
  XmTree tree;
};

TEST_F(Parse, AcceptsTheDialect) {
  for (const char* sql : kAccepted) EXPECT_EQ(errorOf(sql), "") << sql;
}

// All of these end in the plain syntax error and not in a more specific message. The large numbers
// guard against wrapping: cut to 32 bits, 4294967297 would pass as 1 and 4294967296 as 0.
// 2147483647 does fit an int, but a DECIMAL's length adds 2 to it.
TEST_F(Parse, RefusesWhatIsNotTheDialect) {
  for (const char* sql : {"",
                          "SELECT select FROM t",
                          "SELECT a FROM t AS select",
                          "SELECT - - a",
                          "SELECT - - -5",
                          "SELECT 1 WHERE NOT NOT a = b",
                          "SELECT 1 WHERE a = b = c",
                          "SELECT 1 WHERE a IN ()",
                          "SELECT 1; SELECT 2",
                          "SELECT a FROM t GROUP BY a FOR UPDATE",
                          "SELECT 1 FOR UPDATE",
                          "SELECT * FROM (SELECT a FROM t ORDER BY a) x",
                          "SELECT * FROM (t)",
                          "SELECT a(+)",
                          "SELECT * FROM --(*v(a),p(b) oj a JOIN b ON a.x = 1 *)--",
                          "SELECT 1 ! 2",
                          "SELECT 1 | 2",
                          "INSERT INTO t VALUES (1 + 2)",
                          "DELETE FROM t;;",
                          "INSERT INTO t SELECT 1 UNION SELECT 2",
                          "SELECT INTERVAL '1' SECOND TO SECOND",
                          "SELECT 1 'open",
                          "SELECT 1 \"open",
                          "SELECT 1 /* open",
                          "CREATE TABLE t (a INTEGER(3))",
                          "SELECT TOP 4294967297 a",
                          "SELECT :4294967296",
                          "SELECT c[4294967297]",
                          "SELECT CAST(a AS DECIMAL(2147483647))"}) {
    EXPECT_THAT(errorOf(sql), HasSubstr("syntax error line 1")) << sql;
  }
}

// Line numbers count the line breaks inside comments too. The token that is named can be a
// comment's text, is empty for a lone parenthesis, and is masked for a password. In the last case
// the 8 characters of "SELECT 1" and 32761 spaces make 32769, one above the limit.
TEST_F(Parse, SaysWhatIsWrong) {
  const std::string name(129, 'n');
  const std::pair<std::string, const char*> cases[] = {
      {"SELECT a /* x\ny */\n FROM FROM", "syntax error line 3 at or after token <FROM>."},
      {"SELECT a, --note\n)", "line 2 at or after token <note>"},
      {")", "token <>"},
      {"CREATE USER u IDENTIFIED BY 'secret'", "token <********>"},
      {"SELECT " + std::string(600, '(') + "1", "parser internal stack overflow"},
      {"SELECT TOP 101 PERCENT a", "Percent values"},
      {"SELECT a + 1 = b", "Column alias can be"},
      {"SELECT c[0]", "Array element reference"},
      {"SELECT " + name, "Identifier exceeds"},
      {"SELECT 1 FROM t '" + name + "'", "Identifier exceeds"},
      {"SELECT {d 'never'}", "Invalid date/time literal"},
      {"SELECT 1 FROM (a JOIN b ON 1 = 1) JOIN (c JOIN d ON 1 = 1) ON 1 = 1",
       "Unsupported join syntax"},
      {"CREATE TABLE t (FOREIGN KEY (a, b) REFERENCES u (x))", "Invalid column list"},
      {"SELECT 1" + std::string(32761, ' '), "length of 32769 exceeds supported limit of 32768"}};
  for (const auto& [sql, error] : cases) EXPECT_THAT(errorOf(sql), HasSubstr(error));
}

// The password comes as a plain word, in quotes behind a comment, and with a digit in front.
// Finding sql_yylex proves that the lexer did write to the trace; without it an empty file would
// pass.
TEST_F(Parse, TheTraceNeverShowsAPassword) {
  const platform::TemporaryFolder folder;
  lfds_trace_setup({.file = folder.pathOf("trace"), .verbosity = 127});
  parse("CREATE USER u IDENTIFIED BY secret USERDATA 'x'");
  parse("create user u identified /* c */ \"top secret\" wrong");
  parse("CREATE USER u IDENTIFIED BY 1secret");
  lfds_trace_setup({});
  EXPECT_THAT(platform::readFile(folder.pathOf("trace")),
              AllOf(HasSubstr("sql_yylex"), Not(HasSubstr("secret"))));
}

// 2147483647 has 10 characters and fits an INTEGER. 2147483648 has 10 as well but doesn't fit.
// -2147483647 would fit, but its sign makes it 11 characters, so it is a BIGINT.
// 9223372036854775808 is one more than a BIGINT holds.
TEST_F(Parse, TypesLiteralsByTheirText) {
  for (auto [text, type] : {std::pair("2147483647", SQL_INTEGER),
                            {"2147483648", SQL_BIGINT},
                            {"-2147483647", SQL_BIGINT},
                            {"9223372036854775808", SQL_NUMERIC},
                            {"1e3", SQL_DOUBLE},
                            {"'é'", SQL_VARCHAR},
                            {"N'a'", SQL_WVARCHAR},
                            {"{t '01:02:03'}", SQL_TIME}}) {
    EXPECT_EQ(literal(text).value.type, type) << text;
  }
  EXPECT_EQ(literal("'it''s'").value.text(), "it's");
  EXPECT_EQ(literal("0X1f").value.text(), "0x1f");
  settings.config.localeDecimalPoint = 1;
  settings.decimalPoint = ',';
  EXPECT_EQ(literal("1,5").value.real, 1.5);
  EXPECT_EQ(parse("SELECT 1, 5")->selectList.size(), 2);
}

// The character alone changes nothing until the switch is on. Then "1,5" is one number, kept with
// a point in its text, while a comma before a space still separates and 2.5 is still read. A
// generated text keeps the comma as a separator even so.
TEST_F(Parse, TakesTheLocalesDecimalPointOnlyWhenToldTo) {
  settings.decimalPoint = ',';
  EXPECT_EQ(parse("SELECT 1,5")->selectList.size(), 2);
  settings.config.localeDecimalPoint = 1;
  EXPECT_EQ(literal("1,5").value.real, 1.5);
  EXPECT_EQ(literal("1,5").text, "1.5");
  EXPECT_EQ(parse("SELECT 1, 5, 2.5")->selectList.size(), 3);
  EXPECT_EQ(parseGenerated(nullptr, tree, u"SELECT 1,5")->selectList.size(), 2);
}

// Each thread has its own context and tree and looks for its own word, in the comment and in the
// error's token, so a buffer shared between parses would show up as another thread's word. The
// word is captured by value because the loop's variable ends before the thread does. The vector
// joins the threads before the fixture goes.
TEST_F(Parse, ThreadsShareNothing) {
  std::vector<std::jthread> threads;
  for (const std::string word : {"one", "two", "three", "four"}) {
    threads.emplace_back([&, word] {
      DamTls own{settings};
      const ContextScope entered{own};
      for (int i = 0; i < 200; ++i) {
        XmTree memory;
        const std::u16string sql = platform::toUtf16("SELECT {d '2024-01-01'}, ? /*" + word + "*/");
        const SqlStmtNode* root = parseStatement(nullptr, memory, sql);
        EXPECT_EQ(root->paramCount, 1);
        EXPECT_EQ(root->comments.back()->narrow, word);
        guarded([&] { parseStatement(nullptr, memory, sql + u"("); });
        EXPECT_THAT(own.ownErrors.back().text, HasSubstr("<" + word + ">"));
      }
    });
  }
}

// The ? takes 0, :5 keeps its number but uses up 1, and :0 counts as a ? in a client's text and
// takes 2. That makes three markers.
TEST_F(Parse, NumbersMarkersAndKeepsComments) {
  SqlStmtNode* stmt = parse("/*one*/ CALL p(?, :5, :0) --two\r\n");
  EXPECT_EQ(stmt->paramCount, 3);
  std::vector<int> numbers;
  for (SqlValNode* value : nodesOf<SqlValNode>(stmt)) numbers.push_back(value->param.number);
  EXPECT_THAT(numbers, testing::ElementsAre(0, 5, 2));
  ASSERT_EQ(stmt->comments.size(), 2);
  EXPECT_EQ(stmt->comments[1]->narrow, "two");
  // In a generated text :0 is marker 0 each time, so the count is the highest number plus one: 1 +
  // 1 = 2.
  EXPECT_EQ(parseGenerated(nullptr, tree, u"p :1, :0, :0")->paramCount, 2);
}

// The nested join of b and c has to come first in the flat list, which becomes b, c, a. With a on
// the right, its LEFT JOIN must turn into a RIGHT one to keep the rows of a.
TEST_F(Parse, MirrorsAnOuterJoinThatMovesBehindANestedOne) {
  const SqlTableList& tables =
      parse("SELECT 1 FROM a LEFT JOIN b JOIN c ON 1 = 1 ON 2 = 2")->tables;
  EXPECT_EQ(tables[2]->name, u"a");
  EXPECT_EQ(tables[2]->joinType, SqlJoinType::kRight);
}

TEST_F(Parse, DefinitionsBecomeSchemaObjects) {
  const DamObjListSet& set = *parse(
                                  "CREATE TABLE o.t (a DECIMAL(10, 2) NOT NULL DEFAULT -1, "
                                  "CONSTRAINT pk PRIMARY KEY (a DESC),"
                                  " FOREIGN KEY (a, b) REFERENCES u (x, y))")
                                  ->ddl;
  ASSERT_EQ(set.columns.size(), 1);
  const DamColumnObjW& a = *objectsOf<DamColumnObjW>(set.columns).first();
  // The length 12 is the precision 10 and two places for sign and point. NOT NULL gives the 0
  // behind the scale.
  EXPECT_EQ(
      formatted("%s.%s.%s %s %d %d %d %d %s", a.table_owner, a.table_name, a.column_name,
                a.type_name, a.lf_length, a.lf_precision, a.lf_scale, a.lf_nullable, a.lf_userdata),
      "o.t.a DECIMAL 12 10 2 0 DEFAULT -1");
  const DamStatObjW& key = *objectsOf<DamStatObjW>(set.stats).first();
  EXPECT_EQ(formatted("%s %d %d %s %d", key.index_name, key.lf_type, key.seq_in_index,
                      key.lf_collation, key.non_unique),
            "pk 4 1 D 0");
  // A key of two columns becomes two objects, numbered from 1 and paired by position: a with x, b
  // with y.
  std::string references;
  for (const DamFkeyObjW& k : objectsOf<DamFkeyObjW>(set.fkeys)) {
    references += formatted("%d %s.%s>%s.%s;", k.key_seq, k.fktable_name, k.fkcolumn_name,
                            k.pktable_name, k.pkcolumn_name);
  }
  EXPECT_EQ(references, "1 t.a>u.x;2 t.b>u.y;");
}

// Whatever the text, exactly one of two things must happen: a statement that prints, or an error
// record. Each position gives a cut text, a cut text with a random tail of the same statement, and
// a text with one random byte, which needn't be valid UTF-8. The fixed seed repeats the same texts
// on every run.
TEST_F(Parse, DamagedTextsParseOrLeaveAnError) {
  std::mt19937 random(1);
  auto check = [&](const std::string& sql) {
    SqlStmtNode* stmt = parse(sql);
    EXPECT_EQ(printStatement(stmt).empty(), !context.ownErrors.empty()) << sql;
    // Ends the life of `stmt`, so it comes after the check.
    tree.reset();
  };
  for (const std::string sql : kAccepted) {
    for (size_t i = 0; i < sql.size(); ++i) {
      check(sql.substr(0, i));
      check(sql.substr(0, i) + sql.substr(random() % sql.size()));
      check(std::string(sql).replace(i, 1, 1, static_cast<char>(random())));
    }
  }
}

}  // namespace
}  // namespace engine
