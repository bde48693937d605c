// Copying, rebuilding and dumping, on trees from the parser.
#include "engine/tree/rebuild.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include "engine/base/errors.h"
#include "engine/parse/parse.h"
#include "engine/tree/copy.h"
#include "engine/tree/print.h"
#include "engine/tree/walk.h"
#include "platform/text.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Sends SQL through the parser, then through copying, rebuilding and dumping, and compares the
// texts or nodes that come out. The helpers parse into a given XmTree, dump a parsed tree, or
// rebuild a copy of one. Dumps serve as the test of equality for trees: a round trip holds if the
// dumps before and after it agree. The later tests change and walk single trees, whose nodes are
// used while their XmTree lives.
SqlStmtNode* parsed(XmTree& tree, std::string_view sql) {
  return parseStatement(nullptr, tree, platform::toUtf16(sql));
}

// The source's memory is gone before the copy is read.
std::string rebuilt(std::string_view sql) {
  XmTree tree;
  XmTree* source = tree.newChild();
  SqlStmtNode* copy = copyTree(tree, parsed(*source, sql));
  // The copy was made in the parent, which this doesn't free; a child goes alone.
  XmTree::free(source);
  return platform::toUtf8(rebuildSelectStatement(*copy));
}

std::string dumped(std::string_view sql) {
  XmTree tree;
  return printStatement(parsed(tree, sql));
}

// Two of the joins show how brackets follow the tree. A JOIN written between LEFT JOIN and its ON
// is bound first, so the text brackets b with c. A plain chain of joins is bound from the left, so
// a stands behind two brackets.
TEST(Rebuild, ParsesAgainToTheSameTree) {
  // Beside each query, what the dump doesn't show and the text must still hold.
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT DISTINCT TOP 5 PERCENT a AS b, t.*, COUNT(*) FROM q.o.t ORDER BY 2 DESC",
       "TOP 5 PERCENT"},
      {"SELECT (a + b) * c - d / (e - f) - -5, -a, SUM(DISTINCT a * 2) FROM t", "-5"},
      {"SELECT CAST(a AS NUMERIC(9, 2)), CAST(b AS VARIANT), {fn LEFT(c[2], 1)}, @@v FROM t",
       "NUMERIC(9, 2)"},
      {"SELECT c[2], 2.0, 1e3, 99999999999999999999, 'é''s', N'😀' FROM t", "\"c\"[2]"},
      {"SELECT {ts '2020-01-02 03:04:05.678901'}, {t '01:02:03'}",
       "{ts '2020-01-02 03:04:05.678901'}"},
      {"SELECT d + INTERVAL - '1 2' DAY TO HOUR FROM t", "INTERVAL - '1 2' DAY TO HOUR"},
      {"SELECT 1 FROM t WHERE a = :2 AND b = ? AND c = :1", ":2"},
      {"SELECT 1 FROM t WHERE a <> ALL (1, 2) OR NOT (b >= SOME (SELECT c FROM u) AND c IS NOT "
       "NULL)",
       "ALL"},
      {"SELECT 1 FROM t WHERE a NOT IN ((1 + 2) * 3, (SELECT 4)) AND b NOT LIKE ? ESCAPE '!'",
       "ESCAPE '!'"},
      {"SELECT CASE a WHEN 1 THEN 2 END, CASE WHEN NOT EXISTS (SELECT 1) THEN 1 ELSE NULL END",
       "NULL"},
      {"SELECT 1 FROM a, b LEFT JOIN (SELECT 1) x ON 1 = 1, c JOIN d ON 2 = 2 WHERE a.k = b.k(+)",
       "(+)"},
      {"SELECT * FROM a LEFT JOIN b JOIN c ON 1 = 1 ON 2 = 2", "FROM \"a\" LEFT OUTER JOIN (\"b\""},
      {"SELECT * FROM a JOIN b ON 1 = 1 JOIN c ON 2 = 2 JOIN d ON 3 = 3", "FROM ((\"a\""},
      {"SELECT a FROM t GROUP BY a HAVING MAX(b) BETWEEN 1 AND 2 UNION ALL SELECT 1 UNION SELECT 2",
       "UNION ALL"},
      {"SELECT [a\"b] AS ' c' FROM t, u HINT JOIN (u, t)", "\"a\"\"b\") AS ' c'"},
      {"SELECT a FROM t FOR UPDATE NOWAIT", "NOWAIT"},
      {"INSERT INTO t (a, b) VALUES ((1, NULL), (?, f(2)))", "NULL"},
      {"UPDATE o.t SET a = b + 1, b = ? WHERE a < 3", "\"b\" = ( ?)"},
      {"DELETE FROM t WHERE a IN (SELECT MIN(a) FROM t)", "DELETE FROM \"t\""}};
  for (const auto& [sql, fragment] : cases) {
    SCOPED_TRACE(sql);
    const std::string text = rebuilt(sql);
    EXPECT_THAT(text, HasSubstr(fragment));
    EXPECT_EQ(dumped(text), dumped(sql));
    // Rebuilding its own output must change nothing, so brackets, quotes and spaces can't pile up
    // from round to round.
    EXPECT_EQ(rebuilt(text), text);
  }
}

TEST(Rebuild, RefusesWhatSqlCannotSay) {
  EXPECT_THROW(rebuilt("{CALL p(1)}"), Failure);
  // A quoted name can hold a quote, which is doubled, but no space at its front. An alias can, as
  // the case with ' c' above shows.
  EXPECT_THROW(quotedName(u" a"), Failure);
}

TEST(Rebuild, LongChainsNeedLittleStack) {
  auto work = [](void*) -> void* {
    for (auto [start, link] : {std::pair("SELECT 1", "+1"),
                               {"SELECT 1 WHERE 1=1", "OR 1=1 "},
                               {"SELECT 1", " UNION SELECT 1"}}) {
      // The space keeps the first link apart from the start, as in "1=1 OR" against "1=1OR".
      std::string sql = std::string(start) + " ";
      while (sql.size() < 32000) sql += link;
      EXPECT_GT(dumped(sql).size(), sql.size());
      EXPECT_GT(rebuilt(sql).size(), sql.size());
      // Far deeper than the parser's stack, and still within the length limit when rebuilt.
      sql.resize(strlen(start) + 1 + 600 * strlen(link));
      // The text was cut behind a whole link, to 9 + 600 * 2 = 1209 characters for "+1", so it
      // still parses.
      EXPECT_EQ(dumped(rebuilt(sql)), dumped(sql));
    }
    return nullptr;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // With "+1" the longest text has 15,996 links. These 262,144 bytes give each about 16, so a walk
  // that calls itself once per link would run out of stack.
  pthread_attr_setstacksize(&attributes, 256 << 10);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, work, nullptr), 0);
  pthread_join(thread, nullptr);
}

TEST(Copy, ReferencesFollowOnlyWhatWasCopied) {
  XmTree tree;
  SqlStmtNode* stmt = parsed(tree, "SELECT a FROM t");
  stmt->selectList[0]->column()->table = stmt->tables[0];
  SqlStmtNode* copy = copyTree(tree, stmt);
  EXPECT_NE(copy->tables[0], stmt->tables[0]);
  EXPECT_EQ(copy->selectList[0]->column()->table, copy->tables[0]);
  // Only the column is copied here. Its table has no copy to turn to, so the reference stays with
  // the original.
  EXPECT_EQ(copyTree(tree, stmt->selectList[0])->column()->table, stmt->tables[0]);
}

TEST(Walk, GivesChildrenFirstAndCanStayInOneStatement) {
  XmTree tree;
  SqlStmtNode* stmt = parsed(tree, "SELECT a FROM t WHERE b IN (SELECT c FROM u) ORDER BY d");
  auto names = [&](Reach reach) {
    std::u16string all;
    for (SqlColNode* column : nodesOf<SqlColNode>(stmt, reach)) all += column->name;
    return all;
  };
  EXPECT_EQ(names(Reach::kWholeTree), u"abcd");
  EXPECT_EQ(names(Reach::kOwnStatement), u"abd");
  setParent(stmt, nullptr);
  // Column 2 is c, in the subquery. Children come before their parents, so the subquery is
  // statement 0 and the outer SELECT is statement 1.
  EXPECT_EQ(findAncestor<SqlStmtNode>(nodesOf<SqlColNode>(stmt)[2]), nodesOf<SqlStmtNode>(stmt)[0]);
}

TEST(Dump, HasItsFixedLayout) {
  // 0x6100 is the letter a in UTF-16 with the low byte first, and <> is dumped as a negated =.
  EXPECT_EQ(
      dumped("SELECT COUNT(*), a + 1.5 FROM t x WHERE a <> N'a' AND b IS NULL ORDER BY a DESC"),
      "SELECT COUNT * ( -1.*), ( ( -1.a)+( 1.5)), \nFROM t (-1)AS x , \n\n"
      "WHERE ( ( ( -1.a) NOT  = ( 'a'(0x6100)) )AND( ( -1.b) IS NULL  ) )\n\n"
      "ORDER BY ( -1.a) DESC, \n");
  // Eight stars stand for a password of six letters, so they tell neither the word nor its length.
  EXPECT_EQ(dumped("CREATE USER o.u IDENTIFIED BY secret"),
            "CREATE USER  o.u  IDENTIFIED BY ******** \n");
  EXPECT_EQ(dumped("REVOKE SELECT, ALL ON o.t FROM PUBLIC, u"),
            "REVOKE  SELECT , ALL  ON o.t  FROM LF_PUBLIC ,u \n");
  EXPECT_EQ(dumped("GRANT r, DROP ANY ROLE TO u"), "GRANT r , DROP_ANY_ROLE  TO u \n");
}

}  // namespace
}  // namespace engine
