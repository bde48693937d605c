// What the logs of the service and of its engine say: with every trace switched on, when a call of
// the engine fails, and when nothing was asked for.
#include <filesystem>

#include "platform/file.h"
#include "tests/service/service_fixture.h"

namespace support {
namespace {

constexpr int32_t kTables = 10, kTypeInfo = 11, kJdbcSchemas = 104, kOleDbColumns = 208,
                  kOleDbProviderTypes = 218, kOleDbSchemata = 220;

std::string logsOf(const Site& site) {
  std::string logs;
  for (const auto& entry : std::filesystem::directory_iterator(site.folder.pathOf(".")))
    if (entry.path().extension() == ".log") logs += platform::readFile(entry.path());
  return logs;
}

void readCatalog(Session& session, int32_t request) {
  Cursor cursor(session);
  if (request == kTables)
    cursor.runCatalog(request, {kText, kText, kText, kText}, {"", "%", "%", "TABLE"});
  else if (request == kTypeInfo)
    cursor.runCatalog(request, {kInteger}, {"0"});
  else
    cursor.runCatalog(request, {}, {});
  cursor.defineDescribedColumns();
  cursor.fetchAll();
}

// Both roads through a table, an index, a join, and catalog requests of all three interfaces.
void workWithoutFault(Session& session) {
  fillTable(session, 250, "two\twords");
  session.execute("CREATE INDEX by_id ON t (id)");
  EXPECT_EQ(session.rows("SELECT id FROM t ORDER BY id DESC").size(), 250u);
  session.rows("SELECT s, COUNT(*) FROM t GROUP BY s ORDER BY s");
  session.rows("SELECT a.id FROM t a LEFT JOIN t b ON b.id = a.id + 249 WHERE a.id IN (1, 2)");
  EXPECT_EQ(session.execute("UPDATE t SET s = 'y' WHERE id IN (3, 4)"), 2);
  for (int32_t request :
       {kTables, kJdbcSchemas, kOleDbColumns, kOleDbProviderTypes, kOleDbSchemata})
    readCatalog(session, request);
}

TEST(Traces, NameTheStepsOfASessionAndNoSecret) {
  Site site("ServiceLoggingPath=.\nServiceLogging=31\nServiceIPLogOption=Enable Full Tracing",
            "DataSourceIPProperties=Password=hush-hush");
  {
    Session session(site);
    workWithoutFault(session);
    EXPECT_NE(REFUSAL_OF(session.rows("SELECT {d '2021-02-30'} FROM t")), "");
    EXPECT_NE(REFUSAL_OF(Cursor(session).prepare("SELECT id FROM missing")), "");
    session.execute("CREATE USER u IDENTIFIED BY hush_hush");
  }
  const std::string logs = logsOf(site);
  for (const char* line : {
           "LFDS_set_env_info(LFDS_ENV_INFO_LOGOPTION = 3) called. (lfRc=0)",
           "*** IPPath is NULL",
           "*** IPType: LFCSV",
           "*** IPProperties: ********",
           "] typeName=INTEGER\n",
           "] literalPrefix= <Null>\n",
           "] numPrecRadix= 10\n",
           "BRLF_PutParams : paramIx=1, Type=4, Length=3, Value=250",
           "BRLF_FetchRow: next block of rows will be fetched 101",
           "BREMDB_FetchNext exit",
           "BRLF_GetData : LFDS_get_colval() Info :Column = 1,XODataType=4, Length=4",
           "BRLF_SchemasJDBCFetchNext entry",
           "BRLF_GetDDAColData : LFDS_get_colval() called. (lfRc=0)",
           "BREMDB_Schemata_OleDb2 entry",
           "oledb: 3 INTEGER (4)",
           "BREMDB_Associate : SQLPrepare returned -1",
           "Column:s Data_Type=12 Precision=255, Length=255, Scale=0, Nullable=1",
           "Statistics: IndexName:<by_id> Type=3 SeqInIndex=1 ColumnName:<id>",
           "Query string: <SELECT id FROM t ORDER BY id DESC>",
           "Read line:[!\"250\",\"two\\x09words\"]",
           "csv_build_row() Adding value for column:[s]",
           "csv_optimize_exec() called. StmtType:[3]",
           "Sorting 250 rows completed.",
           "Skipping Group By processing.",
           "ORDER BY clause is part of GROUP BY clause.",
           "date(day/month/year) field value is out of range",
       })
    EXPECT_NE(logs.find(line), logs.npos) << line;
  EXPECT_EQ(logs.find("hush"), logs.npos);
}

TEST(Traces, SayNothingAtTheLevelsOfErrorsWhileAllGoesWell) {
  Site site("ServiceLoggingPath=.\nServiceLogging=3\nServiceIPLogOption=Enable Error Tracing");
  {
    Session session(site);
    workWithoutFault(session);
  }
  EXPECT_EQ(logsOf(site), "");
}

TEST(Traces, PutAFailedEngineCallDownToItsStep) {
  const auto catalog = [](int32_t request) {
    return [=](Session& session) { readCatalog(session, request); };
  };
  const auto query = [](Session& session) { session.rows("SELECT 1"); };
  const auto logOn = [](Session& session) { session.logOn(); };
  const struct {
    const char* entry;
    std::function<void(Session&)> step;
    const char* line;
  } cases[] = {
      {"LFDS_connect", logOn, "BREMDB_Logon : LFsqldrv_connect returned -1"},
      {"LFDS_alloc_stmt", logOn, "BRLF_TypeInfoArray_Create : LFDS_alloc_stmt() failed -1"},
      {"LFDS_get_numcols", logOn, "BRLF_TypeInfoArray_Create: LFDS_get_numcols failed: lfRc=-1"},
      {"LFDS_get_ds_info", logOn,
       "BRLF_Logon_CacheInfo : LFDS_get_ds_info for SQL_DBMS_VER failed -1"},
      {"LFDS_get_connect_info", [](Session& session) { session.numberItem(kRSRVC_PID_AUTOCOMMIT); },
       "BREMDB_GetLogonInfo : SQLGetInfo/SQLGetConnectAttr for provId ="},
      {"LFDS_alloc_stmt", query, "BREMDB_Open : LFDS_alloc_stmt failed -1"},
      {"LFDS_get_numcols", query, "BREMDB_ExecDirect : LFDS_get_numcols failed -1"},
      {"LFDS_fetch_row", query, "BRLF_FetchRow : LFDS_fetch_row failed -1"},
      {"LFDS_get_colval", query, "BRLF_GetData : LFDS_get_colval(iColNum=0) failed -1"},
      {"LFDS_Tables_odbc3", catalog(kTables), "BREMDB_Tables_Odbc3 : LFDS_Tables_odbc3 failed -1"},
      {"LFDS_TypeInfo_odbc3", catalog(kTypeInfo),
       "BREMDB_TypeInfo_Odbc3 : LFDS_TypeInfo_odbc3() failed -1"},
      {"LFDS_free_colval", catalog(kOleDbColumns),
       "BRLF_OLEDB_GetData_RSN: BRLF_OLEDB_GetData_RSNColumn failed"},
  };
  Site site(WATCHED_ENGINE "ServiceLoggingPath=.\nServiceLogging=7");
  for (const auto& [entry, step, line] : cases) {
    Session session(site);
    EXPECT_THAT(logsOf(site), Not(HasSubstr(line)));
    engineWatch()->failAfter[entry] = 0;
    refusalOf([&, &step = step] { step(session); });
    EXPECT_THAT(logsOf(site), HasSubstr(line));
  }
}

}  // namespace
}  // namespace support
