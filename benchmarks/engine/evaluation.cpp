// What a row costs on its way through a plug-in's callbacks and a condition: time, calls of the
// allocator and peak memory. The plug-in computes its rows, so nothing else is measured.
#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <string>

#include "tests/engine/callbacks/probe_provider.h"
#include "tests/support/engine_client.h"

namespace {

// Offers computed rows to conditions that accept at most ten of them, and prints what a row costs.
// measure installs offerRows as the callback, runs one query and takes the difference of this
// counter, which the malloc below increments. The table must exist before the first call of
// measure.
int64_t allocations;

int offerRows(DAM_HSTMT hstmt, int32_t count) {
  DAM_HCOL number = dam_getCol(hstmt, "i"), text = dam_getCol(hstmt, "s");
  for (int32_t i = 0; i < count; ++i) {
    DAM_HROW row = dam_allocRow(hstmt);
    dam_addValToRow(hstmt, row, number, SQL_INTEGER, &i, sizeof i);
    dam_addValToRow(hstmt, row, text, SQL_VARCHAR, "some short text", XO_NTS);
    const int verdict = dam_isTargetRow(hstmt, row);
    // Tested first, since the next line would take an error for a verdict about the row.
    if (verdict == DAM_ERROR) return DAM_FAILURE;
    // Each row is either added or freed, and a status other than zero from either call ends the
    // scan.
    if (const int status = verdict ? dam_addRowToTable(hstmt, row) : dam_freeRow(row))
      return status;
  }
  return DAM_SUCCESS;
}

void measure(support::Connection& database, const std::string& title, const std::string& condition,
             int32_t rows) {
  // Captures rows by value, because the callback stays in probe() after this function returns. It
  // ignores the type of the call and offers all rows in one go.
  probe().run = [=](DAM_HSTMT hstmt, int) { return offerRows(hstmt, rows); };
  support::Statement statement(database, "SELECT COUNT(*) FROM t WHERE " + condition);
  // Read after the statement is constructed, so that the construction counts neither as time nor
  // as allocations.
  const int64_t allocationsBefore = allocations;
  const auto start = std::chrono::steady_clock::now();
  statement.execute();
  statement.rows();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  rusage usage;
  // The peak belongs to the whole process and never falls, so a line shows more than the one
  // before only if its query needed more than all earlier ones.
  getrusage(RUSAGE_SELF, &usage);
  std::printf("%-28s %9d %10.1f %12ld %9ld\n", title.c_str(), rows, time.count() / rows,
              allocations - allocationsBefore, usage.ru_maxrss);
}

}  // namespace

// The sanitizers have an allocator of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(size_t);
// Replaces malloc for the whole process. It has to call glibc's inner function, as a call of
// malloc would recurse.
extern "C" DAM_API void* malloc(size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}
#endif

int main() {
  probe().support = {IP_TABLE_SUPPORT_SELECT, IP_TABLE_SUPPORT_CREATE_TABLE};
  support::ScratchDatabase database({.providerModule = LIBRARY_FOLDER "/libprobe_provider.so"});
  database.execute("CREATE TABLE t (i INTEGER, s VARCHAR(20))");

  std::printf("%-28s %9s %10s %12s %9s\n", "condition", "rows", "ns a row", "allocations",
              "peak KB");
  for (const int32_t rows : {100'000, 10'000'000}) {
    measure(database, "integer with literal", "i < 7", rows);
    // LEFT gives "some", so only the row with i = 7 becomes 'SOME7'.
    measure(database, "string functions and CAST",
            "UCASE(CONCAT(LEFT(s, 4), CAST(i AS VARCHAR(12)))) = 'SOME7'", rows);
  }
  constexpr int32_t kRows = 1'000'000;
  measure(database, "integer arithmetic", "i * 2 + 1 = 7", kRows);
  measure(database, "decimal arithmetic", "CAST(i AS NUMERIC(12,2)) * 1.25 + 0.5 = 3", kRows);
  measure(database, "LIKE", "s LIKE '%long%'", kRows);
  measure(database, "IN", "i IN (1, 2, 3, 5, 8, 13, 21, 34, 55, 89)", kRows);
  for (const int depth : {1, 2, 4, 8, 16, 32}) {
    std::string call = "s";
    for (int i = 0; i < depth; ++i) call = "LEFT(" + call + ", 9)";
    // Depth 2 gives LEFT(LEFT(s, 9), 9) = 'x'. No row matches at any depth, so the lines differ
    // only in the calls.
    measure(database, std::to_string(depth) + " nested calls", call + " = 'x'", kRows);
  }
}
