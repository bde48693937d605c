// The whole stack beside a driver that users know: the same work goes through unixODBC to a data
// source as `./run dsn` makes it, and to Debian's SQLite ODBC driver on a database file. The
// answers must agree. SQLite's time is the better one of its two ways of fetching.
//
// drivers [WORD] runs only the work whose name has that word.

#include <cstdio>
#include <cstring>
#include <functional>

#include "benchmarks/support/odbc_source.h"
#include "platform/file.h"

using namespace bench;

namespace {

constexpr int kRows = 1'000'000;
constexpr int kKeys = 1000;
constexpr int kSmallQueries = 10'000;

// Makes the table anew, fills it by parameter arrays in one transaction, and returns the rows
// taken.
double load(Source& source, const std::string& table, int count) {
  try {
    source.run("DROP TABLE " + table);
  } catch (const std::runtime_error&) {
    // The first time, there is none.
  }
  source.run("CREATE TABLE " + table + " (id INTEGER, k INTEGER, v DOUBLE, s VARCHAR(20))");
  SQLSetConnectAttr(source.connection(), SQL_ATTR_AUTOCOMMIT, number(SQL_AUTOCOMMIT_OFF), 0);

  // By column, since SQLite's driver takes no other layout.
  std::vector<SQLINTEGER> ids(kBlockRows), keys(kBlockRows);
  std::vector<double> values(kBlockRows);
  std::vector<char[24]> texts(kBlockRows);
  std::vector<SQLLEN> lengths(kBlockRows);
  const Statement insert = source.prepare("INSERT INTO " + table + " VALUES (?, ?, ?, ?)");
  SQLHSTMT handle = insert.get();
  SQLSetStmtAttr(handle, SQL_ATTR_PARAMSET_SIZE, number(kBlockRows), 0);
  SQLBindParameter(handle, 1, SQL_PARAM_INPUT, SQL_C_LONG, SQL_INTEGER, 0, 0, ids.data(), 4,
                   nullptr);
  SQLBindParameter(handle, 2, SQL_PARAM_INPUT, SQL_C_LONG, SQL_INTEGER, 0, 0, keys.data(), 4,
                   nullptr);
  SQLBindParameter(handle, 3, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_DOUBLE, 0, 0, values.data(), 8,
                   nullptr);
  SQLBindParameter(handle, 4, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 20, 0, texts.data(),
                   sizeof texts[0], lengths.data());
  double taken = 0;
  for (int id = 0; id < count;) {
    for (size_t i = 0; i < kBlockRows; ++i, ++id) {
      ids[i] = id;
      keys[i] = id * 7 % kKeys;
      values[i] = id % 100'003 / 4.0;
      lengths[i] = std::snprintf(texts[i], sizeof texts[i], "name%d", id * 31 % 100'000);
    }
    check(SQLExecute(handle), SQL_HANDLE_STMT, handle);
    SQLLEN rows = 0;
    SQLRowCount(handle, &rows);
    taken += static_cast<double>(rows);
  }
  SQLEndTran(SQL_HANDLE_DBC, source.connection(), SQL_COMMIT);
  SQLSetConnectAttr(source.connection(), SQL_ATTR_AUTOCOMMIT, number(SQL_AUTOCOMMIT_ON), 0);
  return taken;
}

struct Work {
  const char* name;
  double goal;
  std::function<double(Source&)> run;  // returns a checksum of the answer
};

auto query(const char* sql, double (*fetch)(SQLHSTMT) = rowByRow) {
  return [=](Source& source) { return fetch(source.run(sql).get()); };
}

double smallQueries(Source& source) {
  double sum = 0;
  for (int i = 0; i < kSmallQueries; ++i) {
    sum += rowByRow(source.run("SELECT * FROM d WHERE id = " + std::to_string(i % kKeys)).get());
  }
  return sum;
}

std::string ourConnectString(const platform::TemporaryFolder& folder) {
  setenv("ODBCINI", folder.write("odbc.ini", "").c_str(), true);
  const std::string make = SOURCE_FOLDER "/tools/make_data_source " LIBRARY_FOLDER
                                         "/libodbcdriver.so ours " +
                           folder.path() + " >/dev/null";
  if (std::system(make.c_str()) != 0) throw std::runtime_error("no data source");
  return "DSN=ours";
}

}  // namespace

int main(int count, char** arguments) {
  const Work works[] = {
      {"insert in arrays of 1,000", 2, [](Source& source) { return load(source, "t", kRows); }},
      {"fetch in bound blocks of 1,000", 0.7, query("SELECT * FROM t", inBlocks)},
      {"fetch by SQLGetData", 1, query("SELECT * FROM t")},
      {"10,000 small queries", 4, smallQueries},
      {"GROUP BY 1,000 keys", 0.5, query("SELECT k, COUNT(*), SUM(v), MAX(s) FROM t GROUP BY k")},
      {"join with 1,000 rows", 0.5,
       query("SELECT COUNT(*), MAX(d.k), SUM(t.v), MAX(d.s) FROM t, d WHERE t.k = d.id")},
  };

  const platform::TemporaryFolder folder;
  const std::string file = "DRIVER=SQLite3;Database=" + folder.pathOf("sqlite.db");
  Source ours(ourConnectString(folder)), sqlite(file), stepping(file + ";StepAPI=1");
  for (Source* source : {&ours, &sqlite}) {
    load(*source, "d", kKeys);
    load(*source, "t", kRows);
  }

  std::printf("%-32s %10s %10s %7s %6s\n", "1,000,000 rows", "ours", "SQLite", "ratio", "goal");
  for (const Work& work : works) {
    if (count > 1 && !std::strstr(work.name, arguments[1])) continue;
    double answer = 0, expected = 0;
    const double mine = bestSeconds([&] { answer = work.run(ours); });
    const double theirs = std::min(bestSeconds([&] { work.run(stepping); }),
                                   bestSeconds([&] { expected = work.run(sqlite); }));
    if (answer != expected) {
      std::printf("%s: the answers differ, %f and %f\n", work.name, answer, expected);
      return 1;
    }
    std::printf("%-32s %7.0f ms %7.0f ms %7.2f %6.1f%s\n", work.name, 1000 * mine, 1000 * theirs,
                mine / theirs, work.goal, mine / theirs > work.goal ? "  missed" : "");
  }
}
