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

}  // namespace
