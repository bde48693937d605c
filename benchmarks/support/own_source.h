// For the benchmarks of the whole stack: a data source as `./run dsn` makes it, and a table to work
// on.
#pragma once

#include <cstdio>

#include "benchmarks/support/odbc_source.h"
#include "platform/file.h"

namespace bench {

inline constexpr int kKeys = 1000;

// Makes the data source in the folder, on the built-in store or on a folder of data files. The
// connect string needs no odbc.ini, as those for other drivers don't, since unixODBC takes long to
// read it.
inline std::string ownConnectString(const platform::TemporaryFolder& folder,
                                    const std::string& files = "") {
  setenv("ODBCINI", folder.write("odbc.ini", "").c_str(), true);
  const std::string make = SOURCE_FOLDER "/tools/make_data_source " LIBRARY_FOLDER
                                         "/libodbcdriver.so ours " +
                           folder.path() + " " + files + " >/dev/null";
  if (std::system(make.c_str()) != 0) throw std::runtime_error("no data source");
  return "DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" +
         folder.pathOf("bremdm.ini");
}

// The columns k, v and s of the row with this id.
inline int keyOf(int id) { return id * 7 % kKeys; }
inline double valueOf(int id) { return id % 100'003 / 4.0; }
inline std::string nameOf(int id) { return "name" + std::to_string(id * 31 % 100'000); }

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
      keys[i] = keyOf(id);
      values[i] = valueOf(id);
      lengths[i] = std::snprintf(texts[i], sizeof texts[i], "%s", nameOf(id).c_str());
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
