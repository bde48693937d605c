// A folder with "lfschema.bin": tables are bound from it, and catalog queries are answered from its
// objects. The engine has no writer of the format, so here is one.
#include <cstring>
#include <random>
#include <variant>

#include "tests/engine/store/store_fixture.h"

namespace store {
namespace {

struct NoNumber {};
constexpr NoNumber kNoNumber;
constexpr const char* kNoText = nullptr;
using Field = std::variant<int, NoNumber, const char*>;

std::string word(int32_t number) { return {reinterpret_cast<const char*>(&number), sizeof number}; }

std::string record(const std::vector<Field>& fields) {
  std::string body;
  for (const Field& field : fields) {
    if (const int* number = std::get_if<int>(&field)) {
      body += "1" + word(*number);
    } else if (const char* const* text = std::get_if<const char*>(&field)) {
      body += *text ? word(std::strlen(*text)) + *text : word(-1);
    } else {
      body += "0";
    }
  }
  return word(body.size()) + body;
}

// Tables and procedures, each with the columns "id", which is its key, and "day".
class SchemaWriter {
 public:
  void addTable(const char* owner, const char* name) {
    const std::vector<Field> header = {
        0,
        2,
        add(kColumns, {"SHOP", owner, name, "id", 4, "INTEGER", 4, 10, 10, 0, 0, kNoNumber, kNoText,
                       kNoText, kNoNumber, 0, kNoText}),
        2,
        add(kIndexes, {"SHOP", owner, name, 0, "SHOP", "by_id", 3, 1, "id", "A", kNoNumber,
                       kNoNumber, kNoText}),
        1,
        add(kPrimaryKeys, {"SHOP", owner, name, "id", kNoText, kNoText, kNoText, kNoText, 1,
                           kNoNumber, kNoNumber, kNoText, "pk"}),
        1,
        add(kForeignKeys,
            {"SHOP", owner, name, "id", "SHOP", owner, "child", "up", 1, 0, 0, "fk", "pk"})};
    add(kColumns, {"SHOP", owner, name, "day", 9, "DATE", 6, 10, kNoNumber, kNoNumber, 65537,
                   kNoNumber, kNoText, kNoText, kNoNumber, 0, "été"});
    add(kIndexes, {"SHOP", owner, name, 1, "SHOP", "hidden", 8, 1, "day", "A", kNoNumber, kNoNumber,
                   kNoText});
    bytes_[kTables] += record(header);
    add(kTables, {"SHOP", owner, name, "TABLE", kNoText, kNoText, kNoText, kNoText});
  }

  std::string finish() {
    add(kCatalogs,
        {"ONLY_A_CATALOG", kNoText, kNoText, kNoText, kNoText, kNoText, kNoText, kNoText});
    add(kSchemas, {kNoText, "ONLY_A_SCHEMA", kNoText, kNoText, kNoText, kNoText, kNoText, kNoText});
    bytes_[kProcedures] +=
        record({0, 1,
                add(kParameters, {"SHOP", "LFUSER", "tidy", "since", 1, 11, "TIMESTAMP", 19, 16, 0,
                                  0, 1, kNoText, kNoText})});
    add(kProcedures, {"SHOP", "LFUSER", "tidy", 1, 0, 0, 1, "data", "remark"});
    std::string file;
    for (int section = 0; section < kSections; ++section)
      file += record({0, kNoNumber, counts_[section], startOf(section)});
    for (int section = 0; section < kSections; ++section) {
      file.resize(startOf(section));
      file += bytes_[section];
    }
    return file;
  }

 private:
  enum {
    kCatalogs,
    kSchemas,
    kTables,
    kColumns,
    kIndexes,
    kPrimaryKeys,
    kForeignKeys,
    kProcedures,
    kParameters,
    kSections
  };
  static int startOf(int section) { return 200 + section * 700; }

  // Returns the record's offset.
  int add(int section, const std::vector<Field>& fields) {
    const int offset = startOf(section) + bytes_[section].size();
    bytes_[section] += record(fields);
    ++counts_[section];
    return offset;
  }

  std::string bytes_[kSections];
  int counts_[kSections] = {};
};

class BinarySchema : public testing::Test {
 protected:
  static support::EngineOptions withOneCachedTable() {
    support::EngineOptions options;
    options.config.schemaCacheMaxSize = 1;
    return options;
  }

  BinarySchema() {
    SchemaWriter writer;
    writer.addTable("LFUSER", "sale");
    writer.addTable("BOB", "sale");
    writer.addTable("LFUSER", "s_le");
    file_ = writer.finish();
    folder_.write("lfschema.bin", file_);
    folder_.write("sale.csv", "!\"1\",\"2020-01-02\"\n");
  }

  const support::Engine engine_{withOneCachedTable()};
  const platform::TemporaryFolder folder_;
  std::string file_;
};

TEST_F(BinarySchema, AnswersEveryKindOfCatalogQuery) {
  support::Connection db(engine_, {.folder = folder_.path()});
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"SELECT * FROM sale", {"1|2020-01-02"}},
      {"SELECT COUNT(*) FROM LF_TABLES", {"11"}},
      {"SELECT TABLE_OWNER FROM LF_TABLES WHERE TABLE_NAME = 'sale'", {"LFUSER", "BOB"}},
      {"SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_NAME LIKE 's_le'", {"sale", "sale", "s_le"}},
      {"SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_NAME LIKE 's!_le' ESCAPE '!'", {"s_le"}},
      {"SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_NAME = 's_le' OR TABLE_NAME = 'LF_INFO' ORDER "
       "BY 1",
       {"LF_INFO", "s_le"}},
      {"SELECT COLUMN_NAME, DATA_TYPE, LF_SCALE, LF_NULLABLE, REMARKS FROM LF_COLUMNS WHERE "
       "TABLE_NAME = 'sale' AND TABLE_OWNER = 'BOB'",
       {"id|4|0|0|NULL", "day|91|NULL|1|été"}},
      {"SELECT COUNT(*) FROM LF_COLUMNS WHERE TABLE_NAME = 'LF_TYPES'", {"15"}},
      {"SELECT INDEX_NAME, LF_COLLATION FROM LF_STATISTICS WHERE TABLE_NAME = 's_le'", {"by_id|A"}},
      {"SELECT PK_NAME, FK_NAME FROM LF_FKEYS WHERE PKTABLE_NAME = 's_le' AND FKTABLE_NAME is null",
       {"pk|NULL"}},
      {"SELECT PKTABLE_OWNER FROM LF_FKEYS WHERE FKTABLE_NAME = 'child'",
       {"LFUSER", "BOB", "LFUSER"}},
      {"SELECT * FROM LF_PROC", {"SHOP|LFUSER|tidy|1|0|0|remark|1|data"}},
      {"SELECT COLUMN_NAME, DATA_TYPE FROM LF_PROCCOLUMNS WHERE LF_NAME = 'tidy'", {"since|93"}},
      {"SELECT DISTINCT TABLE_QUALIFIER as TABLE_CAT FROM LF_TABLES WHERE TABLE_QUALIFIER LIKE '%' "
       "ORDER BY TABLE_CAT",
       {"ONLY_A_CATALOG"}},
      {"SELECT DISTINCT TABLE_OWNER as TABLE_SCHEM FROM LF_TABLES WHERE TABLE_OWNER LIKE '%' ORDER "
       "BY TABLE_SCHEM",
       {"ONLY_A_SCHEMA"}},
      {"SELECT DISTINCT TABLE_TYPE FROM LF_TABLES WHERE TABLE_TYPE LIKE '%' ORDER BY TABLE_TYPE",
       {"SYSTEM TABLE", "TABLE", "VIEW"}}};
  for (const auto& [sql, rows] : cases) EXPECT_EQ(db.rows(sql), rows) << sql;
  EXPECT_EQ(db.errorOf("CREATE TABLE t (a INTEGER)").sqlState, "HYC00");
  EXPECT_THAT(platform::listFolder(folder_.path()),
              ElementsAre(".change", "lfschema.bin", "sale.csv"));
}

TEST_F(BinarySchema, DeclaresTheProceduresOfAPlugIn) {
  const support::Engine engine({.providerModule = LIBRARY_FOLDER "/libtest_provider.so"});
  const std::string log = folder_.pathOf("log");
  support::Connection db(engine,
                         {.folder = folder_.path(),
                          .properties = "support -DYNAMIC_SCHEMA; procedure tidy; log " + log});
  db.execute("{CALL tidy('2020-01-02 03:04:05')}");
  EXPECT_THAT(platform::readFile(log), HasSubstr("call tidy"));
  EXPECT_THAT(db.errorOf("{CALL tidy('never')}").what(), HasSubstr("column:since"));
}

TEST_F(BinarySchema, AViewJoinsTheCatalogWithoutRepeatingTheSystemTables) {
  platform::removeFile(folder_.pathOf("lfschema.bin"));
  support::Connection(engine_, {.folder = folder_.path()});  // writes the schema files
  folder_.write("lfschema.bin", file_);
  support::Connection db(engine_, {.folder = folder_.path()});
  db.execute("CREATE VIEW ids AS SELECT id FROM sale");
  EXPECT_THAT(db.rows("SELECT * FROM ids"), ElementsAre("1"));
  EXPECT_THAT(db.rows("SELECT TABLE_TYPE, COUNT(*) FROM LF_TABLES GROUP BY TABLE_TYPE"),
              ElementsAre("SYSTEM TABLE|8", "TABLE|3", "VIEW|1"));
  EXPECT_THAT(db.rows("SELECT COUNT(*) FROM LF_COLUMNS"), ElementsAre("102"));
}

TEST_F(BinarySchema, BelongsToItsConnection) {
  const platform::TemporaryFolder otherFolder;
  SchemaWriter writer;
  writer.addTable("LFUSER", "stock");
  otherFolder.write("lfschema.bin", writer.finish());
  support::Connection first(engine_, {.folder = folder_.path()}),
      second(engine_, {.folder = otherFolder.path()});
  EXPECT_THAT(first.rows("SELECT id FROM sale"), ElementsAre("1"));
  EXPECT_EQ(second.errorOf("SELECT id FROM sale").sqlState, "42S02");
}

TEST_F(BinarySchema, QualifiersAndOwnersCanBeHidden) {
  support::EngineOptions options;
  options.config.catalogHideQualifierOwner = 1;
  const support::Engine engine(options);
  support::Connection db(engine, {.folder = folder_.path()});
  EXPECT_THAT(db.rows("SELECT * FROM LF_FKEYS WHERE PKTABLE_NAME = 's_le'"),
              ElementsAre("NULL|NULL|s_le|id|NULL|NULL|child|up|1|0|0|fk|pk"));
}

TEST_F(BinarySchema, TheTraceSaysWhichRecordIsDamaged) {
  const std::string log = folder_.pathOf("trace.log");
  const support::Engine engine({.traceFile = log, .traceOption = 3});
  for (size_t at; (at = file_.find("LFUSER")) != file_.npos;) file_[at] = '\xFF';
  folder_.write("lfschema.bin", file_);
  support::Connection db(engine, {.folder = folder_.path()});
  EXPECT_THROW(db.rows("SELECT * FROM sale"), support::EngineError);
  EXPECT_THAT(
      platform::readFile(log),
      testing::AllOf(
          HasSubstr("sale) is being requested"),
          HasSubstr("ReadTableObj(): readWString() failed during UTF to WCS conversion"),
          HasSubstr("dam_binschema_ReadSchemaRecord(): dam_binschema_ReadTableObj() failed")));
}

// A few megabytes could else become billions of columns.
TEST_F(BinarySchema, TablesThatShareTheirColumnsAreDamaged) {
  constexpr int kCount = 1000;
  const std::vector<Field> table = {"SHOP",  "LFUSER", "many",  "TABLE",
                                    kNoText, kNoText,  kNoText, kNoText};
  const std::string column = record({"SHOP", "LFUSER", "many", "id", 4, "INTEGER", 4, 10, 10, 0, 0,
                                     kNoNumber, kNoText, kNoText, kNoNumber, 0, kNoText});
  const int columnsAt = 1000, tablesAt = columnsAt + kCount * column.size();
  const std::string entry = record({0, kCount, columnsAt, 0, 0, 0, 0, 0, 0}) + record(table);
  std::string file;
  for (int section = 0; section < 9; ++section)
    file += record({0, 0, section == 2 ? kCount : 0, tablesAt});
  file.resize(columnsAt);
  for (int i = 0; i < kCount; ++i) file += column;
  for (int i = 0; i < kCount; ++i) file += entry;
  folder_.write("lfschema.bin", file);
  support::Connection db(engine_, {.folder = folder_.path()});
  EXPECT_THAT(db.errorOf("SELECT * FROM LF_COLUMNS WHERE TABLE_NAME = 'many'").what(),
              HasSubstr("Error processing the lfschema.bin file"));
}

TEST_F(BinarySchema, ADamagedFileGivesRowsOrAnError) {
  auto errorWith = [&](const std::string& content) -> std::string {
    folder_.write("lfschema.bin", content);
    try {
      support::Connection db(engine_, {.folder = folder_.path()});
      for (const char* table : {"LF_TABLES", "LF_COLUMNS", "LF_STATISTICS", "LF_FKEYS", "LF_PROC",
                                "LF_PROCCOLUMNS", "sale"})
        db.rows(std::string("SELECT * FROM ") + table);
      return {};
    } catch (const support::EngineError& error) {
      EXPECT_GT(error.count, 0);
      return error.what();
    }
  };
  for (size_t length = 0; length < file_.size(); length += 97)
    EXPECT_THAT(errorWith(file_.substr(0, length)),
                HasSubstr("Error processing the lfschema.bin file"))
        << length;
  std::mt19937 random(1);
  for (int round = 0; round < 400; ++round) {
    std::string content = file_;
    for (int i = 0; i < 3; ++i) content[random() % content.size()] = random();
    errorWith(content);
  }
}

}  // namespace
}  // namespace store
