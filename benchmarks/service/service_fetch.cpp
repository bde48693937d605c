// Fetches a million rows through the engine's function table and through a session. The session
// should take at most 1.5 times as long, and its memory should not grow with the rows. Both clients
// look at every value, and convert none.
#include <sys/resource.h>

#include <chrono>
#include <cstdio>

#include "tests/service/session_client.h"
#include "tests/support/engine_client.h"

namespace {

using namespace support;

// Writes a table's data file directly, then times two readers of it: one calls the engine's
// function table, the other sends Fetch calls through a session and decodes the replies. The
// session creates the table first, and `fill` then replaces the file's content for each size. Both
// readers return the sum of the ids, which `secondsOf` checks, so a run that loses rows gives no
// time.
constexpr int kRounds = 5;

// Opens without O_CREAT, so the file must exist already: CREATE TABLE comes first.
void fill(const std::string& path, long rows) {
  platform::File file = platform::File::open(path, O_WRONLY | O_TRUNC);
  std::string lines;
  for (long id = 1; id <= rows; ++id) {
    const std::string number = std::to_string(id);
    lines += "!\"" + number + "\",\"" + number + ".25\",\"customer " + number +
             "\",\"2001-02-03\",\"" + std::to_string(id % 1000) + ".50\"\n";
    // Lines go out in batches of 4096. For 100,000 rows that is 24 full batches and a last one of
    // 1,696, which the second condition lets through.
    if (id % 4096 != 0 && id != rows) continue;
    file.write(lines);
    lines.clear();
  }
}

// Both return the sum of the first column.
int64_t throughEngine(Connection& connection, const std::string& sql) {
  Statement statement(connection, sql);
  statement.execute();
  const LfdsFunctionTable& api = connection.engine().api();
  const int columns = statement.columnCount();
  int64_t sum = 0;
  while (statement.fetch()) {
    for (int column = 0; column < columns; ++column) {
      int16_t type, indicator;
      const void* value;
      int64_t length;
      statement.check(
          api.LFDS_get_colval(statement.handle(), column, -1, &type, &indicator, &value, &length));
      // The sum needs 64 bits: for a million rows it is 500,000,500,000.
      if (column == 0) sum += *static_cast<const int32_t*>(value);
      api.LFDS_free_colval(statement.handle(), type, value);
    }
  }
  return sum;
}

int64_t throughSession(Session& session, const std::string& sql) {
  Cursor cursor(session);
  cursor.executeDirect(sql);
  cursor.defineDescribedColumns();
  int64_t sum = 0;
  for (bool hasMore = true; hasMore;) {
    // Asks for as many rows as a reply may bring; the reply's own count says how many came.
    Body reply = session.call(Verb::Fetch, cursor.body().numbers(INT32_MAX));
    STRM_Stream& in = *reply.stream;
    int32_t rows = reply.fullNumber();
    // The flag stands between the count and the rows, so it is read here, before any value and
    // even when the count is 0.
    for (hasMore = reply.fullNumber(); rows > 0; --rows) {
      STRM_Date date;
      uint8_t packed[32];
      int32_t size = sizeof packed;
      // A signed number precedes each value, and after a negative one no value follows. All five
      // columns must be read in order, though only the id is used, or the next read would start in
      // the wrong place.
      if (in.getSigned() >= 0) sum += in.getFixed<int32_t>();
      if (in.getSigned() >= 0) in.getFixed<double>();
      if (in.getSigned() >= 0) in.getRawString();
      if (in.getSigned() >= 0) STRM_GetDate(&in, &date);
      if (in.getSigned() >= 0) STRM_GetBCD(&in, packed, &size);
    }
  }
  return sum;
}

template <typename Fetch>
double secondsOf(long rows, Fetch fetch) {
  const auto start = std::chrono::steady_clock::now();
  // The ids run from 1 to `rows`, so 100,000 rows must give 5,000,050,000.
  if (fetch() != rows * (rows + 1) / 2) throw std::runtime_error("rows were lost");
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

long peakKilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

}  // namespace

int main() {
  Site site;
  Session session(site);
  session.execute(
      "CREATE TABLE t (id INTEGER, x DOUBLE, name VARCHAR(30), born DATE, price DECIMAL(9,2))");
  const Engine engine;
  Connection connection(engine, {.folder = site.folder.pathOf("data")});
  const std::string sql = "SELECT * FROM t";

  // The smaller size goes first, since the peak covers the whole life of the process and can only
  // rise.
  for (const long rows : {100'000, 1'000'000}) {
    fill(site.folder.pathOf("data/t.csv"), rows);
    double direct = 1e9, served = 1e9;
    for (int round = 0; round < kRounds; ++round) {
      direct = std::min(direct, secondsOf(rows, [&] { return throughEngine(connection, sql); }));
      served = std::min(served, secondsOf(rows, [&] { return throughSession(session, sql); }));
    }
    std::printf(
        "%8ld rows of 5 columns: function table %.3f s, session %.3f s, ratio %.2f (goal 1.5), "
        "peak memory %ld KB\n",
        rows, direct, served, served / direct, peakKilobytes());
  }
}
