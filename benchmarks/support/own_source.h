// For the benchmarks of the whole stack: a data source as `./run dsn` makes it, and a table to work
// on.
#pragma once

#include <cstdio>

#include "benchmarks/support/odbc_source.h"
#include "platform/file.h"

namespace bench {

inline constexpr int kKeys = 1000;

// Makes the data source in the folder, whose odbc.ini the process then uses.
inline std::string ownConnectString(const platform::TemporaryFolder& folder) {
  setenv("ODBCINI", folder.write("odbc.ini", "").c_str(), true);
  const std::string make = SOURCE_FOLDER "/tools/make_data_source " LIBRARY_FOLDER
                                         "/libodbcdriver.so ours " +
                           folder.path() + " >/dev/null";
  if (std::system(make.c_str()) != 0) throw std::runtime_error("no data source");
  return "DSN=ours";
}

// Makes the table anew, fills it by parameter arrays in one transaction, and returns the rows
// taken.
inline double load(Source& source, const std::string& table, int count,
                   size_t arrayRows = kBlockRows) {
  try {
    source.run("DROP TABLE " + table);
  } catch (const std::runtime_error&) {
    // The first time, there is none.
  }
  source.run("CREATE TABLE " + table + " (id INTEGER, k INTEGER, v DOUBLE, s VARCHAR(20))");
  SQLSetConnectAttr(source.connection(), SQL_ATTR_AUTOCOMMIT, number(SQL_AUTOCOMMIT_OFF), 0);

  // By column, since SQLite's driver takes no other layout.
  std::vector<SQLINTEGER> ids(arrayRows), keys(arrayRows);
  std::vector<double> values(arrayRows);
  std::vector<char[24]> texts(arrayRows);
  std::vector<SQLLEN> lengths(arrayRows);
  const Statement insert = source.prepare("INSERT INTO " + table + " VALUES (?, ?, ?, ?)");
  SQLHSTMT handle = insert.get();
  // The statement's attribute ends at 65,535 rows; the descriptor's field doesn't.
  if (SQLSetStmtAttr(handle, SQL_ATTR_PARAMSET_SIZE, number(arrayRows), 0) != SQL_SUCCESS) {
    SQLHDESC parameters;
    SQLGetStmtAttr(handle, SQL_ATTR_APP_PARAM_DESC, &parameters, 0, nullptr);
    SQLSetDescField(parameters, 0, SQL_DESC_ARRAY_SIZE, number(arrayRows), 0);
  }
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
    for (size_t i = 0; i < arrayRows; ++i, ++id) {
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

}  // namespace bench
