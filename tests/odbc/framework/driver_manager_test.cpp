// The test driver as unixODBC loads it: from settings files, under real applications, again and
// again.
#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

#include "platform/file.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

using testing::AllOf;

// Uses the built driver through unixODBC, both in this process and under isql and Python.
// SetUpTestSuite writes the manager's settings into a temporary folder and points the environment
// there before anything connects. The tests depend on their order: the one that checks unloading
// has to run before a connection through the driver entry Kept leaves the library in memory.
constexpr char kDriver[] = LIBRARY_FOLDER "/libtestdriver.so";

class DriverManager : public testing::Test {
 protected:
  // The folder is static, so that the settings outlast the suite and scripts_ stays valid.
  static void SetUpTestSuite() {
    static const platform::TemporaryFolder folder;
    const std::string driver = std::string("Driver=") + kDriver + "\nThreading=0\n";
    // The two entries name the same library. DontDLClose=0 lets the manager unload it after the
    // last disconnect, while Kept relies on the default and stays loaded.
    folder.write("odbcinst.ini", "[Kept]\n" + driver + "[Unloaded]\n" + driver + "DontDLClose=0\n");
    const std::string sources = folder.write("odbc.ini",
                                             "[kept]\nDriver=Kept\n[unloaded]\nDriver=Unloaded\n"
                                             "[failing]\nDriver=Kept\nHost=down\nAlternateServers=("
                                             "Host=spare)\nLogonID=Zoë\nMaxRowsetSize=5\n");
    setenv("ODBCSYSINI", folder.path().c_str(), true);
    setenv("ODBCINI", sources.c_str(), true);
    scripts_ = &folder;
  }

  // What a command prints when it reads `input`.
  static std::string outputOf(const std::string& command, const std::string& input = "") {
    // Input goes through a file, as popen() opens the pipe in one direction only. The locale is
    // fixed because scripts and results contain umlauts, and errors are merged into the output so
    // that a failure shows them.
    const std::string line =
        "LC_ALL=C.UTF-8 " + command + " <" + scripts_->write("input", input) + " 2>&1";
    std::string output;
    FILE* pipe = popen(line.c_str(), "r");
    // An int can tell EOF from a byte of 0xFF, which a char could not.
    for (int byte; (byte = std::fgetc(pipe)) != EOF;) output += static_cast<char>(byte);
    EXPECT_EQ(pclose(pipe), 0) << output;
    return output;
  }

  static inline const platform::TemporaryFolder* scripts_;
};

TEST_F(DriverManager, TheLibraryExportsTheContractAndNothingElse) {
  const std::string symbols = std::string("nm -D --defined-only ") + kDriver;
  EXPECT_EQ(outputOf("sh", symbols + " | grep -c ' T SQL'"), "90\n");
  // awk prints symbols outside the permitted prefixes and exits with 0 even if it finds none. grep
  // would then exit with 1, which outputOf() takes for a failure.
  EXPECT_EQ(
      outputOf("sh", symbols + " | awk '$3 !~ /^(SQL|_edata|_end|__bss_start|__(start|stop)_)/'"),
      "");
  // The driver must not be linked to the driver manager that loads it.
  EXPECT_EQ(outputOf("sh", std::string("ldd ") + kDriver + " | awk '/libodbc\\.so/'"), "");
}

// Before any test that keeps the library loaded.
TEST_F(DriverManager, ConnectsAgainWithAndWithoutUnloading) {
  // "unloaded" has to come first, since "kept" leaves the library in memory and the check for its
  // absence would fail.
  for (const std::string source : {"unloaded", "kept"}) {
    for (int round = 0; round < 10; ++round) {
      Connection connection("DSN=" + source);
      EXPECT_EQ(connection.rows("SELECT 'größe'"), "größe");
      EXPECT_EQ(Statement(connection).run("SELECT * FROM nowhere"), "error 42S02");
    }
    // This only looks whether the library is still loaded. A handle that comes back counts as one
    // more reference, which dlclose() returns.
    void* library = dlopen(kDriver, RTLD_NOW | RTLD_NOLOAD);
    EXPECT_EQ(library != nullptr, source == "kept");
    if (library) dlclose(library);
  }
}

TEST_F(DriverManager, ACopyOfTheDriverStartsFromItsOwnFiles) {
  const platform::TemporaryFolder folder;
  const std::string copy = folder.write("libcopy.so", platform::readFile(kDriver));
  // The settings file lies beside the copy and shares its name, so the original driver isn't
  // affected by it.
  folder.write("libcopy.ini", "[i18n_messages]\nLanguage=de\nCountry=CH\n");
  const std::string messages = folder.write("libcopym.so", "damaged");
  // The copy finds the libraries that it needs only when they are loaded already.
  void* original = dlopen(kDriver, RTLD_NOW);
  Connection connection{Connection::Later()};
  // IM004 is the manager's report that the driver couldn't allocate its environment: a message
  // library that is present but damaged stops it, whereas a missing one doesn't, as the next
  // attempt shows.
  EXPECT_EQ(connection.connectTo("DRIVER=" + copy), "error IM004");

  // A language without texts of its own has the usual ones.
  std::remove(messages.c_str());
  ASSERT_EQ(connection.connectTo("DRIVER=" + copy), "ok");
  Statement statement(connection);
  EXPECT_EQ(statement.run("SELECT ?"), "error 07001");
  EXPECT_THAT(statement.message(), HasSubstr("has not been specified for parameter 1."));
  dlclose(original);
}

TEST_F(DriverManager, KeywordsComeFromTheDataSource) {
  Connection connection{Connection::Later()};
  EXPECT_EQ(connection.connect("DSN=failing"), "info 01000");
  // The first host refuses and the spare accepts, so both attempts appear in order with the user
  // from LogonID. The switch is also why connecting ends with a warning.
  EXPECT_EQ(connection.control.take("connect"),
            (Lines{"connect down: Zoë 15", "connect spare:7 Zoë 15"}));
  EXPECT_THAT(connection.completed, AllOf(HasSubstr("Host=down"), HasSubstr("UID=Zoë")));
  Statement statement(connection);
  // The data source limits a rowset to 5 rows, so 6 is replaced and reported as a changed option.
  EXPECT_EQ(statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 6), "info 01S02");

  // SQLConnect takes the user from its arguments.
  Connection plain{Connection::Later()};
  EXPECT_EQ(plain(SQLConnectW(plain, Wide("failing"), SQL_NTS, Wide("ann"), SQL_NTS, nullptr, 0)),
            "info 01000");
  EXPECT_EQ(plain.infoText(SQL_USER_NAME), "ann");
}

// The same missing table is 42S02 for an ODBC 3 application. Deleting no row is plain success
// here, where ODBC 3 would say that there is no data.
TEST_F(DriverManager, AnOdbc2ApplicationGetsItsOwnStatesAndTypes) {
  Connection connection("DSN=kept", SQL_OV_ODBC2);
  connection.run("CREATE TABLE t (d DATE); INSERT INTO t VALUES ('2024-02-29')");
  Statement statement(connection);
  EXPECT_EQ(statement.run("SELECT * FROM nowhere"), "error S0002");
  EXPECT_EQ(statement.run("DELETE FROM t WHERE d IS NULL"), "ok");
  statement.close();
  ASSERT_EQ(statement.run("SELECT d FROM t"), "ok");
  SQL_DATE_STRUCT date{};
  // SQL_C_DATE is the ODBC 2 code for a date buffer and has to be accepted along with
  // SQLExtendedFetch.
  statement.bindColumn(1, SQL_C_DATE, &date);
  SQLULEN rows;
  SQLUSMALLINT status;
  EXPECT_EQ(statement(SQLExtendedFetch(statement, SQL_FETCH_NEXT, 0, &rows, &status)), "ok");
  EXPECT_EQ(date.day, 29);
}

// Programs that aren't instrumented cannot load a driver that is.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(DriverManager, IsqlShowsRowsTablesAndErrors) {
  // `help` lists the tables and `help städte` the columns. The -9 expected there is SQL_WVARCHAR,
  // the type of an nvarchar column.
  const std::string script =
      "create table städte (n integer, name nvarchar(10))\ninsert into städte values (1, 'Köln')\n"
      "select * from städte\nselect * from nowhere\nhelp\nhelp städte\n";
  const auto common =
      AllOf(HasSubstr("1,Köln"), HasSubstr(",städte,TABLE"), HasSubstr("städte,name,-9"));
  const std::string error = "][QRM DORV][ODBC Test driver][Memory]No table nowhere.";
  // isql behaves as an ODBC 2 application unless it is given -3, so the same error appears first
  // as S0002 and then as 42S02.
  EXPECT_THAT(outputOf("isql kept -b -v -d,", script), AllOf(common, HasSubstr("[S0002" + error)));
  EXPECT_THAT(outputOf("isql kept -b -v -d, -3", script),
              AllOf(common, HasSubstr("[42S02" + error)));
}

// The values go beyond the simple cases: 2**40 needs more than 32 bits, the emoji takes a
// surrogate pair in UTF-16, the blob has 18,000 bytes, and a row of None sends a null for each
// column. fast_executemany then switches from single rows to bound arrays.
TEST_F(DriverManager, PyodbcBindsAndFetchesEveryUsualType) {
  EXPECT_EQ(outputOf("/usr/bin/python3 -", R"(
import datetime, decimal, pyodbc
cursor = pyodbc.connect('DSN=kept;WorkArounds=536870912').cursor()
cursor.execute('create table t (i bigint, s nvarchar(20), d double, m decimal(9,2), w timestamp, b blob, l nclob)')
rows = [(2**40, 'naïve 😀', 0.5, decimal.Decimal('-12.50'), datetime.datetime(2024, 2, 29, 1, 2, 3, 4), b'\0\1' * 9000, 'é😀' * 9000),
        (None,) * 7]
cursor.executemany('insert into t values (?, ?, ?, ?, ?, ?, ?)', rows)
print([tuple(row) for row in cursor.execute('select * from t')] == rows)
cursor.fast_executemany = True
cursor.executemany('insert into t (i, s) values (?, ?)', [(7, 'a'), (8, 'ßß')])
print([tuple(row) for row in cursor.execute('select s from t where i = ?', 8)], [c.column_name for c in cursor.columns('t')][:2])
try:
    cursor.execute('select x from t')
except pyodbc.Error as error:
    print(error.args[0], error.args[1].split('(')[0])
)"),
            "True\n[('ßß',)] ['i', 's']\n42S22 [42S22] [QRM DORV][ODBC Test driver][Memory]No "
            "column x. \n");
}
#endif

}  // namespace
}  // namespace testdriver
