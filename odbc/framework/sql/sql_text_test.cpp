// Scanning and rewriting statement texts, without a driver.
#include "odbc/framework/sql/sql_text.h"

#include <gtest/gtest.h>

#include "platform/text.h"

namespace odbc {
namespace {

// A failed scan is reported with its text, but the test goes on with the result.
BaseSqlStringW scanned(const std::string& text) {
  BaseSqlStringW sql(platform::toUtf16(text));
  EXPECT_TRUE(sql.scanClauses()) << text;
  return sql;
}

TEST(SqlText, ClassifiesByTheFirstWords) {
  using enum StatementType;
  // Parentheses and comments before the first word are passed over, a brace is not: "{" is no word
  // and gives kNone, whereas "exec" is an unlisted word and gives kOther.
  for (const auto& [text, type] : std::initializer_list<std::pair<const char*, StatementType>>{
           {"((select 1))", kSelect},
           {"/* drop */ -- x\n Insert into t", kInsert},
           {" {call p(?)}", kNone},
           {"exec p", kOther},
           {"", kNone},
           {"with q as (select 1) select * from q", kSelect}}) {
    EXPECT_EQ(scanned(text).statementType, type) << text;
  }
  EXPECT_EQ(scanned("Create Index i on t(a)").objectType, ObjectType::kIndex);
}

TEST(SqlText, FindsMarkersOutsideStringsAndComments) {
  // Only the bare marker at offset 17 counts; the two before it are inside quotes.
  EXPECT_EQ(scanned("SELECT '?', \"?\", ? FROM t -- ?").markers, std::vector<size_t>{17});
  // Markers within a common table expression count, unlike its clauses, since each still needs a
  // parameter.
  EXPECT_EQ(scanned("WITH q AS (SELECT ?, '?' /* ? */ FROM t) SELECT ? FROM q").markers,
            (std::vector<size_t>{18, 48}));
  // A doubled quote doesn't end the string, so the last question mark stays hidden.
  EXPECT_EQ(scanned("{?=call p(?,'it''s ?')}").markers.size(), 2u);
}

TEST(SqlText, TellsAQuerysOwnClausesFromInnerOnes) {
  EXPECT_TRUE(scanned("SELECT a FROM t, u WHERE x = 1").hasSeveralTables);
  // Each text holds a comma or a GROUP BY that belongs elsewhere: in a list of values, in ORDER
  // BY, or inside the common table expression.
  for (const char* text :
       {"SELECT a FROM t WHERE x IN (1,2)", "SELECT EXTRACT(YEAR FROM d), b FROM t ORDER BY a, b",
        "WITH q AS (SELECT a FROM t, u GROUP BY a) SELECT a FROM q"}) {
    EXPECT_FALSE(scanned(text).hasSeveralTables || scanned(text).combinesRows()) << text;
  }
  EXPECT_TRUE(scanned("SELECT a FROM t group  by a").hasGroupBy);

  BaseSqlStringW locking = scanned("SELECT a FROM t FOR UPDATE OF a");
  locking.removeForUpdate();
  EXPECT_EQ(locking.text, u"SELECT a FROM t ");
  // The phrase inside the string must not be taken for the clause.
  EXPECT_EQ(scanned("UPDATE t SET a = 'WHERE CURRENT OF x' WHERE CURRENT OF c1").cursorName(),
            u"c1");
  // Calls the scan directly because `scanned` expects success.
  EXPECT_FALSE(BaseSqlStringW(u"DELETE FROM t WHERE CURRENT OF").scanClauses());
}

TEST(SqlText, TakesTheTableFromTheOuterFrom) {
  // The first text has two inner FROMs at depth 1 that must be skipped, and a quoted name whose
  // blank doesn't begin the alias. An empty string stands for no table, as with a derived one.
  for (const auto& [text, table] : std::initializer_list<std::pair<const char*, const char*>>{
           {"SELECT (SELECT 1 FROM other), EXTRACT(YEAR FROM d) FROM s.\"a b\" x WHERE 1=1",
            "s.\"a b\""},
           {"select a from\nt\nfor update", "t"},
           {"(SELECT a FROM t)", "t"},
           {"SELECT a FROM t;", "t"},
           {"SELECT a FROM (SELECT a FROM t) x", ""},
           {"SELECT 1", ""}}) {
    EXPECT_EQ(platform::toUtf8(scanned(text).tableText()), table) << text;
  }
}

TEST(SqlText, MovesOrderByExpressionsIntoTheSelectList) {
  // In the second text the comma in f(a, b) isn't counted, so g(c, d) becomes column 2, and the
  // given position 1 is kept. A null stands for a text that must come back unchanged: DISTINCT, a
  // marker in the ORDER BY, and an empty item all prevent the rewrite.
  for (const auto& [text, rewritten, added] :
       std::initializer_list<std::tuple<const char*, const char*, int>>{
           {"SELECT a, b FROM t ORDER BY c DESC, d", "SELECT a, b ,c,d FROM t ORDER BY 3 DESC,4 ",
            2},
           {"SELECT f(a, b) FROM t ORDER BY 1, g(c, d) ASC FOR UPDATE",
            "SELECT f(a, b) ,g(c, d) FROM t ORDER BY 1,2 FOR UPDATE", 1},
           {"SELECT DISTINCT a FROM t ORDER BY b", nullptr, 0},
           {"SELECT a FROM t WHERE b = ? ORDER BY c + ?", nullptr, 0},
           {"SELECT a FROM t ORDER BY ,", nullptr, 0}}) {
    BaseSqlStringW sql = scanned(text);
    EXPECT_EQ(sql.rewriteOrderBy(), added) << text;
    EXPECT_EQ(platform::toUtf8(sql.text), rewritten ? rewritten : text);
  }
}

}  // namespace
}  // namespace odbc
