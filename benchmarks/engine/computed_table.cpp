// One computed table, served by a plug-in and by an SQLite virtual table. Both compute a value only
// when the query uses it, and the caller reads every value of every row.
#include <sqlite3.h>

#include <charconv>
#include <cstring>
#include <ctime>

#include "tests/engine/callbacks/probe_provider.h"
#include "tests/support/engine_client.h"

namespace {

// Times the same queries over rows computed from a counter, once through the callback provideBlock
// and once through the module kModule. main registers both, then timed runs the readAll overload
// that fits the connection and keeps the lowest processor time. Both sides derive the columns from
// id in the same way, and main stops when the counts of values read differ; the values themselves
// aren't compared. SQLite's position lives in a cursor, but provideBlock keeps its own in statics,
// so it serves one scan at a time.
constexpr int32_t kRows = 2'000'000;
constexpr int kBlock = 100, kRounds = 5;
constexpr char kDefinition[] =
    "CREATE TABLE t (id INTEGER, half INTEGER, x DOUBLE, label VARCHAR(16))";

struct Label {
  // The digits go behind the four characters of "row ", and size counts both: id 42 gives "row 42"
  // and 6. Even the longest int32_t, with 11 characters, fits. Readers must use size.
  explicit Label(int32_t id) : size(std::to_chars(text + 4, std::end(text), id).ptr - text) {}
  // Must stay declared before size: members are initialized in this order, and the initializer of
  // size writes into text.
  char text[16] = "row ";
  int size;
};

int provideBlock(DAM_HSTMT hstmt, int type) {
  static int32_t id;
  static DAM_HCOL columns[4];
  static int usage[4];
  if (type == DAM_CLOSE) return DAM_SUCCESS;
  // The step of the loop also resets id, so only DAM_SELECT starts a new scan. A call of another
  // type goes on with the id, columns and usage that the statics kept.
  for (int i = 0; type == DAM_SELECT && i < 4; ++i, id = 0)
    dam_describeCol(columns[i] = dam_getColByNum(hstmt, i), nullptr, nullptr, nullptr, &usage[i]);

  const auto fill = [&](DAM_HROW row, bool forConditions) {
    // Splits the used columns between the two passes: those in a condition belong to the first,
    // the rest to the second. A column with usage 0 is in neither, so no value is added twice.
    const auto needed = [&](int i) {
      return usage[i] && !(usage[i] & DAM_COL_IN_CONDITION) != forConditions;
    };
    const int32_t half = id / 2;
    const double x = id / 4.0;
    if (needed(0)) dam_addValToRow(hstmt, row, columns[0], SQL_INTEGER, &id, sizeof id);
    if (needed(1)) dam_addValToRow(hstmt, row, columns[1], SQL_INTEGER, &half, sizeof half);
    if (needed(2)) dam_addValToRow(hstmt, row, columns[2], SQL_DOUBLE, &x, sizeof x);
    if (!needed(3)) return;
    const Label label(id);
    dam_addValToRow(hstmt, row, columns[3], SQL_VARCHAR, label.text, label.size);
  };
  for (int added = 0; id < kRows; ++id) {
    // Tested before a row is allocated, so id stays at the first row not yet offered. Without a
    // condition the first call adds ids 0 to 99 and the next one resumes at 100. After the last
    // full block the loop's own condition ends first, and the result is DAM_SUCCESS.
    if (added == kBlock) return DAM_RESULT_PENDING;
    DAM_HROW row = dam_allocRow(hstmt);
    fill(row, true);
    // A rejected row is freed here and doesn't count towards the block. With half < 1000 only ids
    // 0 to 1999 pass, so the call after the 20th block runs through the rest of the table.
    if (dam_isTargetRow(hstmt, row) != DAM_TRUE) {
      dam_freeRow(row);
      continue;
    }
    // The values that no condition needs are added only now, so a rejected row never costs them.
    fill(row, false);
    if (dam_addRowToTable(hstmt, row) != DAM_SUCCESS) return DAM_FAILURE;
    ++added;
  }
  return DAM_SUCCESS;
}

struct VirtualCursor : sqlite3_vtab_cursor {
  int32_t id = 0;
};
int32_t& idOf(sqlite3_vtab_cursor* cursor) { return static_cast<VirtualCursor*>(cursor)->id; }

// There is no xCreate, which makes the table eponymous: queries can name the module itself,
// without CREATE VIRTUAL TABLE.
const sqlite3_module kModule = {
    .xConnect =
        [](sqlite3* database, void*, int, const char* const*, sqlite3_vtab** table, char**) {
          *table = new sqlite3_vtab{};
          return sqlite3_declare_vtab(database, kDefinition);
        },
    .xBestIndex = [](sqlite3_vtab*, sqlite3_index_info*) { return SQLITE_OK; },
    .xDisconnect = [](sqlite3_vtab* table) { return delete table, SQLITE_OK; },
    .xOpen = [](sqlite3_vtab*,
                sqlite3_vtab_cursor** cursor) { return *cursor = new VirtualCursor{}, SQLITE_OK; },
    .xClose =
        [](sqlite3_vtab_cursor* cursor) {
          // The cast is needed because the base has no virtual destructor, and xOpen allocated the
          // derived type.
          return delete static_cast<VirtualCursor*>(cursor), SQLITE_OK;
        },
    .xFilter = [](sqlite3_vtab_cursor* cursor, int, const char*, int,
                  sqlite3_value**) { return idOf(cursor) = 0, SQLITE_OK; },
    .xNext = [](sqlite3_vtab_cursor* cursor) { return ++idOf(cursor), SQLITE_OK; },
    .xEof = [](sqlite3_vtab_cursor* cursor) -> int { return idOf(cursor) >= kRows; },
    .xColumn =
        [](sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
          const int32_t id = idOf(cursor);
          if (column < 2) sqlite3_result_int(context, column ? id / 2 : id);
          if (column == 2) sqlite3_result_double(context, id / 4.0);
          // Columns 0 to 2 have their result by now; only the label pays for the formatting below.
          if (column < 3) return SQLITE_OK;
          const Label label(id);
          // SQLITE_TRANSIENT makes SQLite copy the text, which dies with label at the return.
          sqlite3_result_text(context, label.text, label.size, SQLITE_TRANSIENT);
          return SQLITE_OK;
        }};

// These return the number of values read.
int64_t readAll(support::Connection& database, const char* sql) {
  support::Statement statement(database, sql);
  statement.execute();
  int64_t values = 0, length;
  int16_t type, indicator;
  const void* value;
  for (const int columns = statement.columnCount(); statement.fetch(); values += columns) {
    for (int i = 0; i < columns; ++i)
      LFDS_get_colval(statement.handle(), i, 0, &type, &indicator, &value, &length);
  }
  return values;
}

int64_t readAll(sqlite3* database, const char* sql) {
  sqlite3_stmt* statement = nullptr;
  sqlite3_prepare_v2(database, sql, -1, &statement, nullptr);
  int64_t values = 0;
  // An error ends this loop just as the last row does; it shows only as a smaller count, which
  // main compares.
  for (const int columns = sqlite3_column_count(statement); sqlite3_step(statement) == SQLITE_ROW;
       values += columns) {
    for (int i = 0; i < columns; ++i) {
      // Reads each value by the type it already has, so that no conversion is timed.
      switch (sqlite3_column_type(statement, i)) {
        case SQLITE_TEXT: sqlite3_column_text(statement, i); break;
        case SQLITE_FLOAT: sqlite3_column_double(statement, i); break;
        default: sqlite3_column_int(statement, i);
      }
    }
  }
  sqlite3_finalize(statement);
  return values;
}

// Lowers `best` to the processor's nanoseconds for a row of the table.
int64_t timed(auto& database, const char* sql, double& best) {
  const std::clock_t start = std::clock();
  const int64_t values = readAll(database, sql);
  // Divides by the rows of the table, not of the result: 0.2 seconds make 100 ns, also for a query
  // that returns a single row.
  best = std::min(best, 1e9 * (std::clock() - start) / CLOCKS_PER_SEC / kRows);
  return values;
}

}  // namespace

// With an argument, only the queries that have that text.
int main(int count, char** arguments) {
  probe().support = {IP_TABLE_SUPPORT_SELECT};
  probe().run = provideBlock;
  support::ScratchDatabase ours({.providerModule = LIBRARY_FOLDER "/libprobe_provider.so"});
  ours.execute(kDefinition);
  // Like one of our connections, it is for one thread at a time and takes no locks.
  sqlite3* theirs = nullptr;
  sqlite3_open_v2(":memory:", &theirs, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  sqlite3_create_module(theirs, "t", &kModule, nullptr);

  std::printf("%-44s %8s %8s %6s\n", "ns for a row of the table", "ours", "SQLite", "ratio");
  for (const char* sql :
       {"SELECT * FROM t", "SELECT id FROM t", "SELECT * FROM t WHERE half < 1000",
        "SELECT COUNT(*), SUM(x), MAX(label) FROM t"}) {
    if (count > 1 && !std::strstr(sql, arguments[1])) continue;
    double own = 1e9, other = 1e9;
    for (int round = 0; round < kRounds; ++round) {
      // Both sides run in every round. SELECT * must give 8,000,000 values on each, the condition
      // on half 8,000, and the aggregates 3.
      if (timed(ours, sql, own) != timed(theirs, sql, other))
        return std::puts("the results differ"), 1;
    }
    std::printf("%-44s %8.1f %8.1f %6.2f\n", sql, own, other, own / other);
  }
  sqlite3_close(theirs);
}
