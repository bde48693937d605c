/*
 * Runs SELECT texts through keysetQueriesOf with the identifier K and compares the key query and
 * the row query, joined by a bar into one string, with the expected text, or with "none" where no
 * rewriting is possible.
 */
#include "odbc/client/keyset_queries.h"

#include <gtest/gtest.h>

#include "platform/text.h"

namespace odbc::client {
namespace {

std::string rewritten(const char* text, bool keyStandsAlone = false) {
  BaseSqlStringW query(platform::toUtf16(text));
  // keysetQueriesOf relies on what this scan finds, such as markers and clauses, so it must come
  // first.
  EXPECT_TRUE(query.scanClauses());
  const auto queries = keysetQueriesOf(query, u"K", keyStandsAlone);
  return queries ? platform::toUtf8(queries->keyQuery + u" | " + queries->rowQuery) : "none";
}

TEST(KeysetQueries, TheKeyJoinsTheSelectListAndReplacesTheCondition) {
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT * FROM T WHERE A > ? ORDER BY A",
       "SELECT K, * FROM T WHERE A > ? ORDER BY A | SELECT * FROM T WHERE K = ?"},
      {"SELECT ALL A, B FROM T FOR UPDATE",
       "SELECT K, A, B FROM T FOR UPDATE | SELECT ALL A, B FROM T WHERE K = ? FOR UPDATE"},
      {"SELECT A, B FROM T ORDER BY 2 DESC, A + 1, 1",
       "SELECT K, A, B FROM T ORDER BY 3 DESC, A + 1, 2 | SELECT A, B FROM T WHERE K = ?"},
      {"SELECT (SELECT 1 FROM U WHERE B) FROM T -- x",
       "SELECT K, (SELECT 1 FROM U WHERE B) FROM T -- x | SELECT (SELECT 1 FROM U WHERE B) FROM T "
       "WHERE K = ?"},
      {"SELECT DISTINCT A FROM T", "none"},
      {"SELECT A FROM T GROUP BY A", "none"},
      {"SELECT A FROM T, U WHERE A = B", "none"},
      {"SELECT A + ? FROM T", "none"},
      {"SELECT 1", "none"},
  };
  for (const auto& [query, expected] : cases) EXPECT_EQ(rewritten(query), expected);
  EXPECT_EQ(rewritten("SELECT * FROM T", true), "SELECT K FROM T | SELECT * FROM T WHERE K = ?");
  // With "*" dropped, K is the only column of the key query, so position 2 has nothing to name and
  // the rewriting is given up.
  EXPECT_EQ(rewritten("SELECT * FROM T ORDER BY 2", true), "none");
}

}  // namespace
}  // namespace odbc::client
