// The whole stack beside a driver that users know: the same work goes through unixODBC to a data
// source as `./run dsn` makes it, and to Debian's SQLite ODBC driver on a database file. The
// answers must agree. SQLite's time is the better one of its two ways of fetching. The
// queries then run on the same rows in byte-code data files, beside SQLite and the built-in store.
//
// drivers [WORD] runs only the work whose name has that word.

#include <cstdio>
#include <cstring>
#include <functional>
#include <thread>

#include "backend/casebook/datafile/testing/samples.h"
#include "benchmarks/support/child_process.h"
#include "benchmarks/support/own_source.h"

using namespace bench;

namespace {

constexpr int kRows = 1'000'000;
constexpr int kSmallQueries = 10'000;
constexpr int kLaterConnects = 1000;
constexpr int kProcesses = 20;

struct Work {
  const char* name;
  double goal, filesGoal;              // as ratios to SQLite; 0 for none
  std::function<double(Source&)> run;  // returns a checksum of the answer
  double filesToStore = 1.5;           // 0 for work that data files cannot do
  bool timesItself = false;            // and returns its seconds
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

// While another connection is open, as in a program that uses a few of them in turn.
double laterConnects(Source& source) {
  for (int i = 0; i < kLaterConnects; ++i) Source(source.connectString());
  return 0;
}

double firstConnect(Source& source) {
  const std::string command = PROGRAM_FOLDER "/connect_once '" + source.connectString() + "'";
  FILE* const output = popen(command.c_str(), "r");
  double seconds = 0;
  const bool isRead = output && std::fscanf(output, "%lf", &seconds) == 1;
  if (!output || pclose(output) != 0 || !isRead) throw std::runtime_error("a process failed");
  return seconds;
}

void writeDataFile(const std::string& path, int count) {
  const auto file = samples::newFile(path, {1});
  for (const char* name : {"id", "k", "v"}) samples::addVariable(*file, name);
  samples::addVariable(*file, "s", 20);
  DORV_Case row(*file);
  for (int id = 0; id < count; ++id) {
    row.SetColumnValue(0, id);
    row.SetColumnValue(1, keyOf(id));
    row.SetColumnValue(2, valueOf(id));
    row.SetColumnValue(3, nameOf(id).c_str());
    file->AddCase(row);
  }
  file->Close();
}

void printRatio(double seconds, double other, double goal) {
  const double ratio = seconds / other;
  std::printf(" %6.2f", ratio);
  goal > 0 ? std::printf(" (%4.2f)%c", goal, ratio > goal ? '!' : ' ') : std::printf("%8s", "");
}

void scanSideBySide(const std::string& connectString) {
  const auto secondsOf = [&](int connections) {
    return bestSeconds([&] {
      std::vector<std::jthread> threads;
      while (std::ssize(threads) < connections)
        threads.emplace_back([&] { inBlocks(Source(connectString).run("SELECT * FROM t").get()); });
    });
  };
  const double one = secondsOf(1);
  std::printf("Eight connections scan %.1f times as much of a data file as one (at least 5).\n",
              8 * one / secondsOf(8));
}

}  // namespace

int main(int count, char** arguments) {
  const Work works[] = {
      {"insert in arrays of 1,000", 2, 0, [](Source& source) { return load(source, "t", kRows); },
       0},
      {"fetch in bound blocks of 1,000", 0.7, 0.35, query("SELECT * FROM t", inBlocks)},
      {"fetch by SQLGetData", 1, 0.5, query("SELECT * FROM t")},
      {"10,000 small queries", 0.9, 1.1, smallQueries},
      {"1,000 later connects", 0.88, 0.88, laterConnects},
      {"first connect of a process", 2, 2, firstConnect, 1.5, true},
      {"GROUP BY 1,000 keys", 0.5, 0.4,
       query("SELECT k, COUNT(*), SUM(v), MAX(s) FROM t GROUP BY k")},
      {"join with 1,000 rows", 0.5, 0.5,
       query("SELECT COUNT(*), MAX(d.k), SUM(t.v), MAX(d.s) FROM t, d WHERE t.k = d.id")},
      {"a filter that rejects nearly all", 0, 1, query("SELECT * FROM t WHERE v = 17.25")},
      {"join with 1,000,000 rows", 0, 0,
       query("SELECT COUNT(*), MAX(b.k), SUM(a.v), MAX(b.s) FROM t a, t b WHERE a.id = b.id"), 3},
  };

  const platform::TemporaryFolder folder, tables, setup;
  const std::string onFiles = ownConnectString(setup, tables.path());
  SetUTF8mode(1);
  writeDataFile(tables.pathOf("d.sav"), kKeys);
  writeDataFile(tables.pathOf("t.sav"), kRows);
  if (count == 1) {
    writeDataFile(tables.pathOf("large.sav"), 10 * kRows);
    const Measurement scan =
        inChildProcess([&] { inBlocks(Source(onFiles).run("SELECT * FROM large").get()); });
    std::printf("A scan of ten million cases takes %.0f MB (at most 64).\n", scan.megabytes);
    scanSideBySide(onFiles);
  }

  const std::string file = "DRIVER=SQLite3;Database=" + folder.pathOf("sqlite.db");
  Source store(ownConnectString(folder)), files(onFiles), sqlite(file),
      stepping(file + ";StepAPI=1");
  for (Source* source : {&store, &sqlite}) {
    load(*source, "d", kKeys);
    load(*source, "t", kRows);
  }

  std::printf("%-32s %7s | %7s %14s | %7s %14s %14s\n", "1,000,000 rows; ms, ratio (goal)",
              "SQLite", "store", "to SQLite", "files", "to SQLite", "to the store");
  for (const Work& work : works) {
    if (count > 1 && !std::strstr(work.name, arguments[1])) continue;
    const double expected = work.run(sqlite);
    const auto secondsOn = [&](Source& source) {
      if (work.timesItself) {
        double best = work.run(source);
        for (int i = 1; i < kProcesses; ++i) best = std::min(best, work.run(source));
        return best;
      }
      return bestSeconds([&] {
        if (work.run(source) != expected) throw std::runtime_error("the answers differ");
      });
    };
    const double theirs = std::min(secondsOn(stepping), secondsOn(sqlite)),
                 onStore = secondsOn(store);
    std::printf("%-32s %7.0f | %7.0f", work.name, 1000 * theirs, 1000 * onStore);
    printRatio(onStore, theirs, work.goal);
    if (work.filesToStore > 0) {
      const double seconds = secondsOn(files);
      std::printf(" | %7.0f", 1000 * seconds);
      printRatio(seconds, theirs, work.filesGoal);
      printRatio(seconds, onStore, work.filesToStore);
    }
    std::printf("\n");
  }
}
