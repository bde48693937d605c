// A connection to the probe, and the few things that most providers do.
#pragma once

#include <gmock/gmock.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tests/engine/callbacks/probe_provider.h"
#include "tests/support/engine_client.h"

using Strings = std::vector<std::string>;

// The fixture links a test to the provider through the shared object that probe() returns: the
// test stores callbacks there, and the engine's calls into the plug-in end up in them. A test
// adjusts options, support and schema first, then calls connect, then run or errorsOf with the
// work the provider is to do. Inside that work, offer builds a row, lets the engine judge it and
// hands it over.
class ProbeTest : public testing::Test {
 protected:
  ProbeTest() {
    // The probe outlives a test, so it is reset to drop callbacks that refer to an earlier test's
    // locals, and to clear its record and settings.
    probe() = {};
    probe().support = {IP_TABLE_SUPPORT_SELECT,
                       IP_TABLE_SUPPORT_INSERT,
                       IP_TABLE_SUPPORT_UPDATE,
                       IP_TABLE_SUPPORT_DELETE,
                       IP_TABLE_SUPPORT_CREATE_TABLE,
                       IP_TABLE_SUPPORT_CREATE_INDEX,
                       IP_SUPPORT_OP_EQUAL,
                       IP_SUPPORT_OP_NOT,
                       IP_SUPPORT_OP_GREATER,
                       IP_SUPPORT_OP_SMALLER,
                       IP_SUPPORT_OP_BETWEEN,
                       IP_SUPPORT_OP_LIKE,
                       IP_SUPPORT_OP_NULL};
  }

  // The database is created from the options as they stand now, and calling this again replaces
  // it. The definitions run in the order given, so a table must precede its indexes.
  void connect(const Strings& definitions = {}) {
    database.emplace(options, support::ConnectOptions{.user = "joe"});
    for (const std::string& sql : definitions) database->execute(sql);
  }

  // In place of CREATE TABLE, for what needs a dynamic schema. Call it before connecting.
  struct Column {
    const char *table, *name;
    int type;
  };
  static void describeTables(std::vector<Column> columns) {
    probe().support.insert(IP_SUPPORT_DYNAMIC_SCHEMA);
    // The list is copied into the callback, which runs long after this call. Only the pointers to
    // the names are copied, so the names must live on, as literals do.
    probe().schema = [=](XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
      std::string_view last;
      for (const auto& [table, name, type] : columns) {
        // Columns of one table must stand together: t, t, u announces t once and then u, but t, u,
        // t would announce t twice.
        if (kind == DAMOBJ_TYPE_TABLE && std::exchange(last, table) != table)
          dam_add_damobj_table(tree, list, search, "SCHEMA", "LFUSER", table, "TABLE", nullptr,
                               nullptr, nullptr, nullptr);
        if (kind == DAMOBJ_TYPE_COLUMN)
          dam_add_damobj_column(tree, list, search, "SCHEMA", "LFUSER", table, name, type, "", 5, 5,
                                10, 0, 1, 0, nullptr, nullptr, 0, 0, nullptr);
      }
    };
  }

  // Runs `sql` with `work` as the provider, which must be called, and returns the rows.
  Strings run(std::string_view sql, std::function<void(DAM_HSTMT)> work) {
    bool called = false;
    // The callback refers to this call's locals, so each further statement needs its own run. It
    // may be called several times for one statement, for instance in a join.
    probe().run = [&](DAM_HSTMT hstmt, int) {
      called = true;
      work(hstmt);
      return DAM_SUCCESS;
    };
    const Strings rows = database->rows(sql);
    EXPECT_TRUE(called) << sql;
    return rows;
  }

  // The errors of `sql` when the provider's entry returns what `work` does.
  std::string errorsOf(std::string_view sql, std::function<int(DAM_HSTMT)> work) {
    // Unlike run, this passes on the status from `work`, so the provider can report failure.
    probe().run = [&](DAM_HSTMT hstmt, int) { return work(hstmt); };
    return database->errorOf(sql).what();
  }

  static std::string tableName(DAM_HSTMT hstmt) {
    char name[DAM_NAME_SIZE];
    dam_describeTable(hstmt, nullptr, nullptr, name, nullptr, nullptr);
    return name;
  }

  static std::string nameOf(DAM_HCOL hcol) {
    char name[DAM_NAME_SIZE];
    dam_describeCol(hcol, nullptr, name, nullptr, nullptr);
    return name;
  }

  // A row of the table's columns as text; null is NULL.
  static DAM_HROW rowOf(DAM_HSTMT hstmt, const std::vector<const char*>& values) {
    DAM_HROW row = dam_allocRow(hstmt);
    for (size_t i = 0; i < values.size(); ++i) {
      // Values are given as text whatever the column's type, in column order. A null pointer needs
      // XO_NULL_DATA as its length, because XO_NTS would ask for a terminated string.
      EXPECT_EQ(dam_addValToRow(hstmt, row, dam_getColByNum(hstmt, i), SQL_CHAR, values[i],
                                values[i] ? XO_NTS : XO_NULL_DATA),
                DAM_SUCCESS);
    }
    return row;
  }

  // The row is always passed on: added if it meets the statement's conditions, freed if not. With
  // WHERE a = 1, offering "1" and "2" adds only the first, so callbacks need no filter of their
  // own.
  static void offer(DAM_HSTMT hstmt, const std::vector<const char*>& values) {
    DAM_HROW row = rowOf(hstmt, values);
    EXPECT_EQ(
        dam_isTargetRow(hstmt, row) == DAM_TRUE ? dam_addRowToTable(hstmt, row) : dam_freeRow(row),
        DAM_SUCCESS);
  }

  static std::string shown(int type, const void* data) {
    // Null is handled first because every branch below reads through the pointer.
    if (!data) return "NULL";
    if (type == SQL_INTEGER) return std::to_string(*static_cast<const int32_t*>(data));
    if (type == SQL_DATE) return "day" + std::to_string(static_cast<const SqlDateTime*>(data)->day);
    if (type != SQL_WVARCHAR) return static_cast<const char*>(data);
    const std::u16string_view wide = static_cast<const char16_t*>(data);
    // The N sets wide text apart from narrow text. Each character is cut to one byte, so only
    // ASCII survives.
    return "N" + std::string(wide.begin(), wide.end());
  }

  support::EngineOptions options{.providerModule = LIBRARY_FOLDER "/libprobe_provider.so"};
  // It stays empty until connect, which gives a test time to prepare, and it can be reset early to
  // watch the provider end.
  std::optional<support::ScratchDatabase> database;
};
