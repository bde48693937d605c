// What the logs of the service and of its engine say when every trace is switched on.
#include <filesystem>

#include "platform/file.h"
#include "tests/service/service_fixture.h"

namespace support {
namespace {

TEST(Traces, NameTheStepsOfASessionAndNoSecret) {
  Site site("ServiceLoggingPath=.\nServiceLogging=31\nServiceIPLogOption=Enable Full Tracing",
            "DataSourceIPProperties=Password=hush-hush");
  {
    Session session(site);
    fillTable(session, 250);
    EXPECT_EQ(session.rows("SELECT id FROM t ORDER BY id DESC").size(), 250u);
    session.rows("SELECT s, COUNT(*) FROM t GROUP BY s ORDER BY s");
    EXPECT_NE(REFUSAL_OF(session.rows("SELECT {d '2021-02-30'} FROM t")), "");
    EXPECT_NE(REFUSAL_OF(Cursor(session).prepare("SELECT id FROM missing")), "");
    constexpr int32_t kOleDbSchemata = 220;
    Cursor(session).runCatalog(kOleDbSchemata, {}, {});
  }
  std::string logs;
  for (const auto& entry : std::filesystem::directory_iterator(site.folder.pathOf(".")))
    if (entry.path().extension() == ".log") logs += platform::readFile(entry.path());

  for (const char* line : {
           "*** IPPath is NULL",
           "*** IPType: LFCSV",
           "] typeName=INTEGER\n",
           "] literalPrefix=<Null>\n",
           "BRLF_FetchRow: next block of rows will be fetched 101",
           "BREMDB_Schemata_OleDb2 entry",
           "BREMDB_Associate : SQLPrepare returned -1",
           "Sorting 250 rows completed.",
           "Skipping Group By processing.",
           "ORDER BY clause is part of GROUP BY clause.",
           "date(day/month/year) field value is out of range",
       })
    EXPECT_NE(logs.find(line), logs.npos) << line;
  EXPECT_EQ(logs.find("hush-hush"), logs.npos);
}

}  // namespace
}  // namespace support
