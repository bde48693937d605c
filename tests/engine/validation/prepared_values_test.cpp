// What must be computed and checked anew at each execution of a prepared statement.
#include <gmock/gmock.h>

#include "tests/support/engine_client.h"

namespace {

TEST(PreparedValues, CallsInValuesSeeEachExecutionsMarkers) {
  support::ScratchDatabase database;
  database.execute("CREATE TABLE t (a VARCHAR(9) NOT NULL)");
  support::Statement insert(database, "INSERT INTO t VALUES (UCASE(?))");
  for (const char* word : {"one", "two"}) {
    insert.bind(0, word);
    insert.execute();
  }
  insert.bind(0, std::nullopt);
  EXPECT_THROW(insert.execute(), support::EngineError);
  EXPECT_THAT(database.rows("SELECT * FROM t"), testing::ElementsAre("ONE", "TWO"));
}

TEST(PreparedValues, AMarkerIsComparedByItsTrueValue) {
  support::ScratchDatabase database;
  database.execute("CREATE TABLE t (a INTEGER, day DATE)");
  database.execute("INSERT INTO t VALUES ((2, '2024-01-02'), (3, '2024-01-03'))");
  const struct {
    std::string condition, value;
    std::vector<std::string> rows;
  } cases[] = {{"a = ?", "2.5", {}},
               {"a = ?", "2.0", {"2"}},
               {"a >= ?", "2.5", {"3"}},
               {"a IN (?, 3)", "2.5", {"3"}},
               {"a < ALL (?, 9)", "2.5", {"2"}},
               {"a < ?", "4294967298", {"2", "3"}},
               {"day >= ?", "2024-01-02 12:00:00", {"3"}}};
  for (const auto& [condition, value, rows] : cases) {
    support::Statement query(database, "SELECT a FROM t WHERE " + condition);
    query.bind(0, value);
    query.execute();
    EXPECT_EQ(query.rows(), rows) << condition << " with " << value;
  }
  EXPECT_THAT(database.errorOf("SELECT a FROM t WHERE a = :1").message,
              testing::HasSubstr("Invalid parameter number :1"));
}

}  // namespace
