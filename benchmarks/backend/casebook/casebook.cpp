// The dictionary, the views and the temporary store: how their time grows with their size, and how
// they compare with the standard containers, memcpy, ICU and SQLite. Times are the processor's.
#include <malloc.h>
#include <sqlite3.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "benchmarks/support/child_process.h"
#include "casebook/casebook.h"
#include "hostlayer/converters.h"
#include "platform/file.h"

namespace {

constexpr int kVariables = 100'000;
constexpr int kMillion = 1'000'000;

using Cases = std::unique_ptr<DORV_InputCaseIterator>;

// A write to a volatile counts as an observable effect, so the compiler cannot drop the work that
// produced a value stored here.
volatile double sink;

// Takes the shortest of the runs, because interference from the rest of the machine can only make
// a run longer. std::clock counts the processor time of the whole process, so time spent waiting
// is left out. With no repeats the result stays infinite.
template <typename Work>
double secondsOf(Work work, int repeats = 3) {
  double best = INFINITY;
  while (repeats-- > 0) {
    const std::clock_t start = std::clock();
    work();
    best = std::min(best, static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
  }
  return best;
}

// Adds the bytes in use in malloc's arenas to those of blocks that were mapped on their own.
// Memory that was freed but kept by malloc is not counted, so the difference of two calls shows
// what is still allocated between them.
double megabytesInUse() {
  const struct mallinfo2 heap = mallinfo2();
  return static_cast<double>(heap.uordblks + heap.hblkhd) / (1 << 20);
}

// The goal is only printed beside the ratio: a run that misses it neither stops nor changes the
// exit code.
void report(const std::string& what, double ours, double other, const char* unit, double goal) {
  std::printf("%-52s %9.2f %9.2f %-3s %6.2f  (at most %g)\n", what.c_str(), ours, other, unit,
              ours / other, goal);
}

// `measure` returns the seconds that a size takes.
template <typename Measure>
void reportGrowth(const std::string& what, int size, Measure measure) {
  // Time that is linear in the size gives a ratio near 10 and quadratic time one near 100, so the
  // goal of 20 leaves room for a logarithm or for cache misses but not for a nested scan. For
  // 100,000 variables the other column is the time of 10,000.
  const double tenth = measure(size / 10);
  report(what + " / a tenth", measure(size) * 1e3, tenth * 1e3, "ms", 20);
}

// ---- Variables

void append(DORV_DataSource& source, int count) {
  // Indexes 0, 4, 8 and so on become strings of width 12, the others numbers. GoodVarName gets the
  // same root for each variable, so a search for a free name that slows down as names are taken
  // would show in the growth.
  for (int index = 0; index < count; ++index)
    source.MakeVariable(index % 4 == 0 ? 12 : 0).SetName(source.GoodVarName("item").c_str());
}

void renameAll(DORV_DataSource& source) {
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index)
    source.GetVariable(index).SetName(source.GoodVarName("answer").c_str());
}

void projectAll(DORV_DataSource& source) {
  std::vector<unsigned> backwards(source.ColumnCount());
  // Filling through reverse iterators puts 0 in the last place: three columns give 2, 1, 0. The
  // projection therefore cannot pass as a plain copy of the dictionary.
  std::iota(backwards.rbegin(), backwards.rend(), 0);
  sink = DORV_CProjection(source, backwards.data(), backwards.size()).GetObsAreaSize();
}

void gatherAll(DORV_DataSource& source) {
  VariableSet set("all", VariableSet::kVariableSet);
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index)
    set.AddVariableName(source.GetVariable(index).GetName());
  // The set is rebuilt from its own extension, saved in the source and loaded again, so the job
  // pays for both directions. It changes the source, which is one reason for a fresh one in each
  // repeat.
  SaveVariableSets({VariableSet(set.ToExtension())}, source, kVariableSets);
  sink = VariableSets(source, kVariableSets).size();
}

void attributeEach(DORV_DataSource& source) {
  DatasourceAttributes attributes;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index)
    attributes.Define(source.GetVariable(index).GetName(), {"value"});
  // Only the names come from the source. The text made from the attributes is parsed back into the
  // same object, so writing and reading are timed together.
  sink = DatasourceAttributes::Parse(attributes.MakeString(), attributes);
}

void measureVariables() {
  // Functions and lambdas without captures share one pointer type here. The append job takes only
  // the count from the source it is given and fills a new one.
  const std::pair<const char*, void (*)(DORV_DataSource&)> jobs[] = {
      {"append", [](auto& s) { append(*std::make_unique<DataFreeDataSource>(), s.ColumnCount()); }},
      {"rename", renameAll},
      {"copy", [](auto& source) { DataFreeDataSource().CopyDictionary(source); }},
      {"project", projectAll},
      {"convert", [](auto& source) { UTF8DataSource(source, "1252", nullptr); }},
      {"a set of all", gatherAll},
      {"as many attributes", attributeEach}};
  for (const auto& [name, job] : jobs)
    reportGrowth(std::string("100,000 variables, ") + name, kVariables, [job = job](int size) {
      double best = INFINITY;
      for (int repeat = 0; repeat < 3; ++repeat) {
        // Rename and the set job alter their source, so each repeat builds its own, outside the
        // timed part. That is why secondsOf runs the job just once and the best is kept here
        // instead.
        DataFreeDataSource source;
        append(source, size);
        best = std::min(best, secondsOf([&] { job(source); }, 1));
      }
      return best;
    });

  // The sources of the jobs above are gone by now, so the difference is what this one dictionary
  // holds. The limit of 50 MB comes to about 524 bytes for each variable.
  const double before = megabytesInUse();
  DataFreeDataSource source;
  append(source, kVariables);
  report("100,000 named variables / their limit", megabytesInUse() - before, 50, "MB", 1);

  std::vector<std::string> names;
  std::unordered_map<std::string, int> map;
  for (int index = 0; index < kVariables; ++index)
    map[names.emplace_back(source.GetVariable(index).GetName())] = index;
  // Lookups in the order of insertion would favour the caches. The generator has its default seed,
  // so the order is the same in each run, and both containers are asked for the same names in that
  // order.
  std::ranges::shuffle(names, std::mt19937());
  auto nanoseconds = [&](auto find) {
    // One pass looks up each of the 100,000 names once, so the seconds are turned into nanoseconds
    // and divided by that count.
    return secondsOf([&] { std::ranges::for_each(names, find); }) * 1e9 / kVariables;
  };
  report("FindVarIndex / unordered_map",
         nanoseconds([&](auto& name) { sink = source.FindVarIndex(name.c_str()); }),
         nanoseconds([&](auto& name) { sink = map.find(name)->second; }), "ns", 3);
}

// ---- Value labels. Both add, find and walk all values, and return the megabytes in use.

double useLabels(const std::vector<double>& values) {
  DORV_ValueLabelMap labels(0);
  for (const double value : values) labels.AddPair(value, "label");
  for (const double value : values) sink = *labels.GetLabel(value);
  double value = 0;
  const char* label = nullptr;
  // Reset has to come first, as it puts the walk at its start; the loop ends when GetNextPair
  // finds no further pair.
  for (labels.Reset(); labels.GetNextPair(value, label);) sink = *label;
  // Read before the return destroys the labels, so the figure includes the full map. useMap does
  // the same.
  return megabytesInUse();
}

double useMap(const std::vector<double>& values) {
  std::map<double, std::string> labels;
  for (const double value : values) labels[value] = "label";
  for (const double value : values) sink = labels.find(value)->second[0];
  for (const auto& [value, label] : labels) sink = label[0];
  return megabytesInUse();
}

// The values are 0 to count - 1 without duplicates, so each one adds an entry. An order other than
// the two tested for leaves them ascending.
std::vector<double> valuesIn(std::string_view order, int count) {
  std::vector<double> values(count);
  std::iota(values.begin(), values.end(), 0);
  if (order == "descending") std::ranges::reverse(values);
  if (order == "random") std::ranges::shuffle(values, std::mt19937());
  return values;
}

void measureLabels() {
  for (const char* order : {"ascending", "descending", "random"})
    reportGrowth(std::string("a million labels, ") + order, kMillion, [&](int size) {
      // Made outside the timed lambda, so that shuffling a million values does not count as work
      // of the map.
      const std::vector<double> values = valuesIn(order, size);
      return secondsOf([&] { useLabels(values); });
    });
  const std::vector<double> values = valuesIn("random", kMillion);
  const double before = megabytesInUse();
  // Set inside the timed lambdas of the first report and read by the second, so the two reports
  // must keep their order. The values exist before the first reading of memory and cancel out in
  // the difference.
  double ours = 0, map = 0;
  report("a million random labels / std::map", secondsOf([&] { ours = useLabels(values); }, 1),
         secondsOf([&] { map = useMap(values); }, 1), "s", 1);
  report("their memory", ours - before, map - before, "MB", 1.25);
}

// ---- Views

// Gives the same case again and again at no cost, so that only a view's own work is measured.
class RepeatedCase : public DORV_DataSource {
 public:
  static constexpr int kRows = 200'000;

  // A type of 0 makes numbers and a positive one makes strings of that width, as elsewhere in
  // these benchmarks.
  RepeatedCase(int columns, int type) {
    while (columns-- > 0) MakeVariable(type).SetName(GoodVarName("v").c_str());
  }
  // The caller owns the iterator; nanosecondsPerCase puts it in a unique_ptr.
  DORV_InputCaseIterator* MakeIterator(OBS* area) const override { return new Rows(*this, area); }

  static constexpr char kText[] = "plain words";

 private:
  struct Rows : DORV_InputCaseIterator {
    // The strings are written to the area once, here. Next never touches the area, so a reader
    // must leave it unchanged for the cases to stay the same.
    Rows(const DORV_DataSource& source, OBS* area) : DORV_InputCaseIterator(source, area) {
      for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index)
        if (source.GetVariable(index).isString()) SetColumnValue(index, kText);
    }
    int IsSeekOK() override { return 0; }
    int Seek(std::int64_t) override { return 0; }
    std::int64_t Tell() const override { return row; }
    // True for rows 0 to 199,999 and then false, so a pass gives exactly kRows cases. The row is
    // counted up on the failing call too.
    int Next() override { return row++ < kRows; }
    std::int64_t row = 0;
  };
};

// Of a case that is read and given to `use`.
template <typename Use>
double nanosecondsPerCase(const DORV_DataSource& source, Use use) {
  // The iterator is made inside the timed part, but its cost is spread over 200,000 cases. The
  // area is fetched once and used for the whole pass, so it must stay in place while the cases
  // change.
  const double seconds = secondsOf([&] {
    const Cases cases(source.MakeIterator(nullptr));
    for (const OBS* area = cases->GetObsPointer(0); cases->NextCase();) use(area);
  });
  // Correct only for a RepeatedCase or a view that passes on all its cases, since the number of
  // rows is assumed and not counted.
  return seconds * 1e9 / RepeatedCase::kRows;
}

void ignoreCase(const OBS*) {}

void measureProjection() {
  const RepeatedCase source(200, 0);
  std::vector<unsigned> columns(100);
  // Columns 50 to 149 of the 200 lie side by side, so a single memcpy from the first of them moves
  // the same cells as the projection.
  std::iota(columns.begin(), columns.end(), 50);
  std::vector<OBS> copy(columns.size());
  // The cost of walking the cases with no work done on them. It is part of both other times and is
  // subtracted from each, which leaves the projection and the copy alone.
  const double bare = nanosecondsPerCase(source, ignoreCase);
  const double projected =
      nanosecondsPerCase(DORV_CProjection(source, columns.data(), columns.size()), ignoreCase);
  const double copied = nanosecondsPerCase(source, [&](const OBS* area) {
    std::memcpy(copy.data(), area + columns[0], copy.size() * sizeof(OBS));
    // Reading the last cell copied keeps the memcpy from being dropped as unused.
    sink = copy.back().NUMBER;
  });
  report("projecting 100 columns / their memcpy", projected - bare, copied - bare, "ns", 2);
}

void measureConversion() {
  constexpr int kColumns = 10;
  constexpr int kWidth = 16;
  const RepeatedCase source(kColumns, kWidth);
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUConverterPointer from(ucnv_open("windows-1252", &status));
  const icu::LocalUConverterPointer to(ucnv_open("UTF-8", &status));
  const double icu = nanosecondsPerCase(source, [&](const OBS* area) {
    const char* in = reinterpret_cast<const char*>(area);
    for (int column = 0; column < kColumns; ++column) {
      // A character of windows-1252 takes at most three bytes in UTF-8, as the euro sign does, so
      // 48 bytes hold the worst case of 16.
      char converted[3 * kWidth];
      char* out = converted;
      // ICU moves `in` forward to the end of what it read, which is where the next string starts.
      // Without a pivot buffer from the caller it uses its own and requires the flush; the reset
      // makes each string start afresh.
      ucnv_convertEx(to.getAlias(), from.getAlias(), &out, std::end(converted), &in, in + kWidth,
                     nullptr, nullptr, nullptr, nullptr, true, true, &status);
    }
  });
  report("UTF-8 view of 10 ASCII strings / ucnv_convertEx",
         nanosecondsPerCase(UTF8DataSource(source, "windows-1252", nullptr), ignoreCase), icu, "ns",
         0.33);
}

// ---- The store. Both store the same cases and add up all their numbers.

constexpr int kNumbers = 20;
constexpr const char* kWords[] = {"north", "south", "east", "west"};

// Every other is a small integer.
double numberAt(int row, int column) { return column % 2 ? (row + column) % 10 : row + 0.25; }

void useStore(int rows) {
  TempFileDataStore store;
  for (int column = 0; column < kNumbers + 2; ++column)
    store.MakeVariable(column < kNumbers ? 0 : 8);
  // Made after the variables, because its area is laid out from the dictionary of the store.
  DORV_Case values(store);
  OBS* area = values.GetObsPointer(0);
  for (int row = 0; row < rows; ++row) {
    // Row 7 gives 7.25 in column 0 and 8 in column 1, so fractions and small integers alternate.
    // useSqlite calls the same function, which keeps the two loads equal.
    for (int column = 0; column < kNumbers; ++column) area[column].NUMBER = numberAt(row, column);
    for (const int column : {kNumbers, kNumbers + 1})
      values.SetColumnValue(column, kWords[(row + column) % 4]);
    store.AddCase(values);
  }
  double sum = 0;
  // The iterator reads into the area that the cases were written from. This overwrites the last
  // case, which is in the store by then.
  for (const Cases cases(store.MakeIterator(area)); cases->NextCase();)
    for (int column = 0; column < kNumbers; ++column) sum += area[column].NUMBER;
  sink = sum;
}

void useSqlite(int rows) {
  std::string columns, markers;
  for (int column = 0; column < kNumbers; ++column) {
    columns += "n" + std::to_string(column) + " REAL, ";
    markers += "?, ";
  }
  sqlite3* database = nullptr;
  sqlite3_open(":memory:", &database);
  // A temporary table lives in SQLite's temp database and not in the one in memory; by default
  // that is backed by files, in the folder that main names in SQLITE_TMPDIR. The open transaction
  // spares a commit for each row.
  const std::string create = "CREATE TEMP TABLE t (" + columns + "a TEXT, b TEXT); BEGIN";
  if (sqlite3_exec(database, create.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
    throw std::runtime_error(sqlite3_errmsg(database));
  sqlite3_stmt* statement = nullptr;
  const std::string insert = "INSERT INTO t VALUES (" + markers + "?, ?)";
  sqlite3_prepare_v2(database, insert.c_str(), -1, &statement, nullptr);
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < kNumbers; ++column)
      sqlite3_bind_double(statement, column + 1, numberAt(row, column));
    // Parameters count from 1, hence column + 1. SQLITE_STATIC lets SQLite use the words without
    // copying them, which is allowed because they live as long as the program.
    for (const int column : {kNumbers, kNumbers + 1})
      sqlite3_bind_text(statement, column + 1, kWords[(row + column) % 4], -1, SQLITE_STATIC);
    sqlite3_step(statement);
    // A statement that has been stepped must be reset before new values can be bound.
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
  sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
  sqlite3_prepare_v2(database, "SELECT * FROM t", -1, &statement, nullptr);
  double sum = 0;
  while (sqlite3_step(statement) == SQLITE_ROW) {
    for (int column = 0; column < kNumbers; ++column)
      sum += sqlite3_column_double(statement, column);
    for (const int column : {kNumbers, kNumbers + 1})
      sink = *sqlite3_column_text(statement, column);
  }
  sink = sum;
  sqlite3_finalize(statement);
  sqlite3_close(database);
}

void measureStore() {
  // A child process for each run keeps the memory of one out of the other's figure. A goal of 1
  // means that ten times the cases may take no more memory, so the store has to keep them
  // elsewhere.
  report("memory for ten million cases / for one million",
         inChildProcess([] { useStore(10 * kMillion); }).megabytes,
         inChildProcess([] { useStore(kMillion); }).megabytes, "MB", 1);
  // The store gets the best of three runs and SQLite a single one, which is the slower side and
  // saves the most waiting.
  report("a million cases stored and read / SQLite", secondsOf([] { useStore(kMillion); }),
         secondsOf([] { useSqlite(kMillion); }, 1), "s", 0.33);
}

}  // namespace

int main() {
  // Both variables must be set before the first store or database is made, as that is when a place
  // for temporary files is looked for.
  static const platform::TemporaryFolder folder;
  for (const char* name : {"DORVTMPDIR", "SQLITE_TMPDIR"})
    setenv(name, folder.path().c_str(), true);
  SetUTF8mode(1);
  std::printf("%-52s %9s %9s %10s\n", "", "ours", "other", "ratio");
  measureStore();  // First, while the process is small.
  measureVariables();
  measureLabels();
  measureProjection();
  measureConversion();
}
