// Updates every row of a table, and of one ten times as large: the time should grow with the rows,
// and the memory not at all. An argument gives the rows of the smaller one.
#include <sys/resource.h>

#include <chrono>
#include <cstdio>

#include "tests/support/engine_client.h"

namespace {

void fill(const std::string& path, long rows) {
  platform::File file = platform::File::open(path, O_WRONLY | O_TRUNC);
  std::string lines;
  for (long id = 1; id <= rows; ++id) {
    lines += "!\"" + std::to_string(id) + "\",\"" + std::to_string(id % 1000) + "\",\"name\"\n";
    if (id % 4096 != 0 && id != rows) continue;
    file.write(lines);
    lines.clear();
  }
}

double measure(long rows) {
  support::ScratchDatabase database;
  database.execute("CREATE TABLE t (id INTEGER, k INTEGER, s VARCHAR(20))");
  fill(database.folder.pathOf("t.csv"), rows);
  const auto start = std::chrono::steady_clock::now();
  if (database.execute("UPDATE t SET k = k + 1") != rows)
    throw std::runtime_error("rows were missed");
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  std::printf("UPDATE of %9ld rows: %6.2f s, peak memory %ld KB\n", rows, time.count(),
              usage.ru_maxrss);
  return time.count();
}

}  // namespace

int main(int count, char** arguments) {
  const long rows = count > 1 ? std::stol(arguments[1]) : 1'000'000;
  const double small = measure(rows);
  std::printf("ten times the rows take %.1f times as long\n", measure(10 * rows) / small);
}
