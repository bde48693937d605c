// The schema database in the service of a plug-in that has no schema of its own.
#include "tests/engine/store/store_fixture.h"

namespace store {
namespace {

support::EngineOptions withPlugIn() {
  return {.providerModule = LIBRARY_FOLDER "/libstatic_schema_provider.so"};
}

TEST(StaticSchema, DefinitionsReachTheCatalogAndTouchNoDataFile) {
  Store db(withPlugIn());
  db.execute("CREATE TABLE t (a INTEGER PRIMARY KEY)");
  db.execute("CREATE TABLE \"in/out\" (b INTEGER)");
  db.execute("CREATE INDEX i ON \"in/out\" (b)");
  EXPECT_FALSE(db.has("t.csv"));
  EXPECT_THAT(db.rows("SELECT a FROM t"), IsEmpty());
  EXPECT_THAT(db.rows("SELECT INDEX_NAME FROM LF_STATISTICS"), ElementsAre("LF_PK_t", "i"));
  EXPECT_EQ(db.execute("UPDATE LF_TABLES SET REMARKS = 'noted' WHERE TABLE_TYPE = 'TABLE'"), 2);

  db.folder.write("t.csv", "the plug-in's own");
  db.execute("DROP TABLE t");
  EXPECT_TRUE(db.has("t.csv"));
  EXPECT_THAT(db.rows("SELECT TABLE_NAME FROM LF_TABLES WHERE REMARKS = 'noted'"),
              ElementsAre("in/out"));
  EXPECT_THAT(db.rows("SELECT COUNT(*) FROM LF_TABLES"), ElementsAre("9"));
}

TEST(StaticSchema, ChangesCanBeForbidden) {
  for (support::EngineOptions options : {withPlugIn(), support::EngineOptions{}}) {
    options.config.schemaUpdateAllowed = 0;
    Store db(options);
    for (const char* sql : {"CREATE TABLE t (a INTEGER)", "DROP TABLE t"})
      EXPECT_THAT(db.refusal(sql), HasSubstr("Schema modifications are not allowed")) << sql;
  }
}

}  // namespace
}  // namespace store
