// compare [ROWS [QUERY]]: the same SQL on the built-in store and in the sqlite3 program on the
// PATH.
//
// Both sides write every row as text to a file, and the answers must agree. Loading is not timed.
// Times are the processor's, which others' work on the machine changes least.
// Without arguments, lookups follow for which sqlite3 makes an index, and that is timed.
// Each run is a process of its own, so that its peak memory is that of one query.
#include <unistd.h>

#include <charconv>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>

#include "benchmarks/support/child_process.h"
#include "tests/support/engine_client.h"

namespace {

// Loads the same random rows into the built-in store and a sqlite3 database, runs each query on
// both, checks that the answers agree and prints the ratio of the times. A `Comparison` owns the
// folder with both databases: its constructor fills them, and `measure` then runs a query in child
// processes, which leave their answers there as files. `main` measures `kQueries` on one data set,
// then builds another for each lookup.
constexpr int kDefaultRows = 1'000'000, kKeys = 1'000, kNames = 100'000, kQuarters = 4'000'000;
constexpr int kRepeats = 3, kCacheKilobytes = 32 << 10;
constexpr size_t kOutputChunk = 64 << 10;

struct Query {
  std::string sql;
  double goal;             // our time over sqlite3's, at a million rows
  std::string index = {};  // for sqlite3
};
const Query kQueries[] = {
    {"SELECT COUNT(*) FROM t WHERE v < 250000 AND k <> 7", 1},
    {"SELECT COUNT(*) FROM t WHERE s LIKE '%99%'", 1},
    {"SELECT * FROM t", 1},
    {"SELECT k, COUNT(*), SUM(v) FROM t GROUP BY k", 0.5},
    {"SELECT id, COUNT(*) FROM t GROUP BY id", 1},
    {"SELECT DISTINCT s FROM t", 0.7},
    {"SELECT * FROM t ORDER BY s, v, id", 1},
    {"SELECT COUNT(*) FROM t, d WHERE t.k = d.k", 0.7},
    {"SELECT COUNT(*) FROM d, t WHERE t.k = d.k", 0.2},
    {"SELECT COUNT(*) FROM t a, t b WHERE a.id = b.id", 1},
    // Ours are exact. The whole part of a sum is the same in both.
    {"SELECT COUNT(*) FROM sales WHERE price * qty > 1000", 3},
    {"SELECT CAST(x AS BIGINT) FROM (SELECT SUM(price * qty) x FROM sales) y", 2},
    {"SELECT CAST(x AS BIGINT) FROM (SELECT SUM(qty / 60.0) x FROM sales) y", 2},
    {"SELECT CAST(x AS BIGINT) FROM (SELECT AVG(price) x FROM sales) y", 2},
};
const Query kExists = {"SELECT COUNT(*) FROM a WHERE EXISTS (SELECT * FROM t WHERE t.id = a.k)", 3,
                       "t (id)"};
const std::pair<int, Query> kLookups[] = {
    {100'000, {"SELECT COUNT(*) FROM t p, t q WHERE p.id = q.id + 1", 3, "t (id)"}},
    {100'000, {"SELECT COUNT(*) FROM t x JOIN t y ON x.s = LOWER(y.s)", 3, "t (s)"}},
    {500'000, kExists},
    {5'000'000, kExists}};
const std::string kTables[] = {"CREATE TABLE t (id INTEGER, k INTEGER, v DOUBLE, s VARCHAR(20))",
                               "CREATE TABLE d (k INTEGER, label VARCHAR(20))",
                               "CREATE TABLE a (k INTEGER)",
                               "CREATE TABLE sales (qty INTEGER, price NUMERIC(10, 2))"};

class Comparison {
 public:
  explicit Comparison(int rows) {
    // The engine makes the tables first; the rows then go straight into their data files, not
    // through SQL.
    inChildProcess([&] {
      const support::Engine engine(engineOptions());
      support::Connection connection(engine, {.folder = folder_.path()});
      for (const std::string& table : kTables) connection.execute(table);
      writeRows(rows);
    });
    inChildProcess([&] {
      // The tables come before the imports, since `.import` into a missing table would make one of
      // its own, with the first row as column names.
      becomeSqlite({kTables[0], kTables[1], kTables[2], kTables[3],
                    ".import --csv " + folder_.pathOf("a.import") + " a",
                    ".import --csv " + folder_.pathOf("t.import") + " t",
                    ".import --csv " + folder_.pathOf("d.import") + " d",
                    ".import --csv " + folder_.pathOf("sales.import") + " sales"});
    });
  }

  // Prints a line, and returns the ratio of the times.
  double measure(const Query& query) {
    const std::string ourFile = folder_.pathOf("ours.txt"),
                      theirFile = folder_.pathOf("theirs.txt");
    Measurement ours, theirs;
    for (int i = 0; i < kRepeats; ++i) {
      const Measurement run = inChildProcess([&] { answer(query.sql, ourFile); });
      // Keeps the shortest time and the highest memory of the runs.
      ours = {std::min(ours.seconds, run.processorSeconds),
              std::max(ours.megabytes, run.megabytes)};
      const auto sqlite =
          [&] {  // The transaction is never committed, so each run makes the index anew.
            const std::string index =
                query.index.empty() ? "" : "BEGIN; CREATE INDEX i ON " + query.index + ";";
            becomeSqlite({".output " + theirFile, index + query.sql});
          };
      theirs.seconds = std::min(theirs.seconds, inChildProcess(sqlite).processorSeconds);
    }
    // Without ORDER BY, rows may come in any order, so only which rows there are, duplicates
    // included, has to agree.
    const bool ordered = query.sql.find("ORDER BY") != std::string::npos;
    if (digestOf(ourFile, ordered) != digestOf(theirFile, ordered)) {
      throw std::runtime_error("the answers differ: " + query.sql);
    }
    const double ratio = ours.seconds / theirs.seconds;
    std::printf("%-52s %8.3f %8.3f %6.2f %5.1f %7.1f\n", query.sql.c_str(), ours.seconds,
                theirs.seconds, ratio, query.goal, ours.megabytes);
    return ratio;
  }

 private:
  support::EngineOptions engineOptions() const {
    support::EngineOptions options{.cacheFolder = folder_.path()};
    options.config.cacheMemoryKilobytes = kCacheKilobytes;
    options.config.cacheMaxMegabytes = 0;
    return options;
  }

  // Each record goes to the store's data file and, without its status mark, to a file to import.
  void writeRows(int rows) const {
    const auto write = [&](const std::string& table, int count, auto format) {
      std::ofstream store(folder_.pathOf(table + ".csv")),
          import(folder_.pathOf(table + ".import"));
      char record[80];
      for (int i = 0; i < count; ++i) {
        format(record, i);
        store << '!' << record << '\n';
        import << record << '\n';
      }
      // A stream's error sticks, so one check at the end covers the writes before it.
      if (!store.flush() || !import.flush()) throw std::runtime_error("cannot write " + table);
    };
    // The fixed seed gives the same rows for the same count every time.
    std::mt19937 random(1);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    write("t", rows, [&](char* record, int i) {
      // Values are quarters up to 999,999.75, which a double holds exactly, so sums of `v` agree
      // whatever the order of adding. `v < 250000` takes about a quarter of the rows.
      const int k = below(kKeys), quarters = below(kQuarters), name = below(kNames);
      std::sprintf(record, R"("%d","%d","%.15G","name%d")", i + 1, k, quarters / 4.0, name);
    });
    write("d", kKeys, [](char* record, int i) { std::sprintf(record, R"("%d","label%d")", i, i); });
    // Ids in `t` run from 1 to `rows` and these from 0 to `2 * rows - 1`, so about half find a
    // partner.
    write("a", kNames,
          [&](char* record, int) { std::sprintf(record, R"("%d")", below(2 * rows)); });
    write("sales", rows, [&](char* record, int) {
      const int qty = below(60), cents = below(kQuarters);
      // The padding keeps the zero: 1205 cents are written as 12.05, not 12.5.
      std::sprintf(record, R"("%d","%d.%02d")", qty, cents / 100, cents % 100);
    });
  }

  void answer(const std::string& sql, const std::string& path) const {
    const support::Engine engine(engineOptions());
    support::Connection connection(engine, {.folder = folder_.path()});
    support::Statement statement(connection, sql);
    // Truncated, because each repeat writes to the same path.
    platform::File file = platform::File::open(path, O_WRONLY | O_CREAT | O_TRUNC);
    statement.execute();
    const int columns = statement.columnCount();
    std::string text;
    while (statement.fetch()) {
      for (int column = 0; column < columns; ++column) {
        statement.appendValue(column, text);
        // sqlite3 separates columns by the same bar, so `digestOf` can read both files.
        text += column + 1 < columns ? '|' : '\n';
      }
      // Written out in chunks, so that a long answer doesn't raise the peak memory being measured.
      if (text.size() < kOutputChunk) continue;
      file.write(text);
      text.clear();
    }
    file.write(text);
  }

  // Replaces the calling process, so it belongs in a child. Each command is an argument that
  // sqlite3 carries out in turn, and -bail stops at the first that fails.
  void becomeSqlite(std::vector<std::string> commands) const {
    commands.insert(commands.begin(), {"sqlite3", "-bail", folder_.pathOf("sqlite.db")});
    std::vector<char*> arguments;
    for (std::string& command : commands) arguments.push_back(command.data());
    arguments.push_back(nullptr);
    execvp(arguments[0], arguments.data());
    // Reached only if execvp fails.
    throw std::runtime_error("sqlite3 is not on the PATH");
  }

  // Numbers count by their value, however they are written.
  static uint64_t digestOf(const std::string& path, bool ordered) {
    constexpr uint64_t kMultiplier = 1'099'511'628'211;
    std::ifstream file(path);
    uint64_t digest = 0;
    for (std::string line; std::getline(file, line);) {
      std::string values;
      // The `<=` lets an empty last field count: "7|" gives "7" and an empty one.
      for (size_t start = 0, end; start <= line.size(); start = end + 1) {
        end = std::min(line.find('|', start), line.size());
        double number = 0;
        // A field is a number only if all of it parses, so 1 and 1.0 add the same eight bytes,
        // while name5 is kept as text with a bar behind it.
        if (std::from_chars(&line[start], &line[end], number).ptr == &line[end] && end > start) {
          values.append(reinterpret_cast<const char*>(&number), sizeof number);
        } else {
          values.append(line, start, end - start) += '|';
        }
      }
      // Multiplying first makes a row's place matter. The plain sum is the same in any order, yet
      // a row that comes twice counts twice. Overflow just wraps, as the type is unsigned.
      digest = (ordered ? digest * kMultiplier : digest) + std::hash<std::string>()(values);
    }
    return digest;
  }

  platform::TemporaryFolder folder_;
};

}  // namespace

int main(int count, char** arguments) {
  try {
    const int rows = count > 1 ? std::stoi(arguments[1]) : kDefaultRows;
    const int only = count > 2 ? std::stoi(arguments[2]) : 0;
    Comparison comparison(rows);
    std::printf("%-52s %8s %8s %6s %5s %7s\n", (std::to_string(rows) + " rows").c_str(), "ours s",
                "sqlite s", "ratio", "goal", "peak MB");
    double logarithms = 0;
    int number = 0, measured = 0;
    for (const Query& query : kQueries) {
      // `number` has to rise for skipped queries too. With `only` at 3, queries 1 and 2 are passed
      // over; at 0, none is.
      if (++number != only && only) continue;
      // Logarithms let halving and doubling cancel: ratios of 0.5 and 2 have a mean of 1.00.
      logarithms += std::log(comparison.measure(query));
      ++measured;
    }
    std::printf("geometric mean of the ratios: %.2f\n", std::exp(logarithms / measured));
    if (count > 1) return EXIT_SUCCESS;
    for (const auto& [size, query] : kLookups) {
      std::printf("%d rows\n", size);
      // The temporary goes at the end of the statement, and its folder with it, before the next
      // size is loaded.
      Comparison(size).measure(query);
    }
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "compare: %s\n", error.what());
    return EXIT_FAILURE;
  }
}
