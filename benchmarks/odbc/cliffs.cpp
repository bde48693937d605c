// Work whose cost could run away, each at two sizes, so that growth shows: on the built-in store or
// on data files, beside SQLite without an index, or beside whatever else the goal compares it with.
// Times are the processor's, and each run is a process of its own, whose peak memory is shown.
//
// cliffs [WORD] runs only the work whose name has that word.
#include <sys/mman.h>

#include <cmath>
#include <cstring>
#include <fstream>
#include <functional>
#include <map>

#include "backend/casebook/datafile/testing/samples.h"
#include "benchmarks/support/child_process.h"
#include "benchmarks/support/own_source.h"

using namespace bench;

namespace {

// Runs entries of a table of SQL workloads on two data sources each and prints both times, their
// ratio beside a goal, and the first side's peak memory. Main takes the entries in order, fills a
// Tables object when a pair of fill function and size is first needed, and keeps it for later
// entries. Tables::add writes the same rows to the built-in store, a data file and SQLite, so that
// a workload can run on any of them. Every run happens in a child process, which passes its time
// and checksum back through shared memory; checksums that differ end the program.
constexpr int kWideColumns = 800, kRepeats = 3;

// ---- Work: each returns a checksum of its answer, which must be the same on both sides

using Work = std::function<double(Source&)>;

// Reduces a result to one number that two sources can be compared by. A NULL counts as 1, so that
// it shows in the sum: 2, NULL and 4 give 7. The count is tested before SQLFetch, so with `rows`
// at 1 no second row is asked for.
double sumOfFirstColumn(SQLHSTMT statement, SQLULEN rows = SIZE_MAX) {
  double sum = 0, value = 0;
  SQLLEN length;
  while (rows-- > 0 && SQL_SUCCEEDED(SQLFetch(statement))) {
    SQLGetData(statement, 1, SQL_C_DOUBLE, &value, sizeof value, &length);
    sum += length == SQL_NULL_DATA ? 1 : value;
  }
  return sum;
}

// The returned work holds its own copy of the text, since it runs long after the caller's string
// has gone. Each repetition executes a new statement, and the sums are added, so `times` must be
// alike on both sides of a comparison.
Work query(const std::string& sql, int times = 1) {
  return [=](Source& source) {
    double sum = 0;
    for (int i = 0; i < times; ++i) sum += sumOfFirstColumn(source.run(sql).get());
    return sum;
  };
}

// Captures only the pointer, so `sql` must outlive the work, as a literal does. The time-out has
// to be set between preparing and executing to apply to this execution. The rest of the rows are
// dropped with the statement.
Work firstRow(const char* sql) {
  return [=](Source& source) {
    const Statement statement = source.prepare(sql);
    SQLSetStmtAttr(statement.get(), SQL_ATTR_QUERY_TIMEOUT, number(600), 0);
    check(SQLExecute(statement.get()), SQL_HANDLE_STMT, statement.get());
    return sumOfFirstColumn(statement.get(), 1);
  };
}

// Writes the same keys on every run, so the three repeats give one checksum. The new keys stay in
// the store and in SQLite but not in the data files: a later cliff that compares files with SQLite
// at these sizes must not read `t.k`. Those listed use only `t.id`, `u.id` and `u.k`.
double updateByArray(Source& source) {
  constexpr SQLULEN kSets = 1000;
  std::vector<SQLINTEGER> values(kSets), ids(kSets);
  // The ids run 0, 3, 6 up to 2997, so a table needs at least 2,998 rows for each set to find its
  // row.
  for (SQLULEN i = 0; i < kSets; ++i) values[i] = ids[i] = static_cast<SQLINTEGER>(3 * i);
  // All sets form one transaction, so the cost is not that of 1,000 commits. Autocommit is turned
  // on again below, before the sum is read.
  SQLSetConnectAttr(source.connection(), SQL_ATTR_AUTOCOMMIT, number(SQL_AUTOCOMMIT_OFF), 0);
  const Statement update = source.prepare("UPDATE t SET k = ? WHERE id = ?");
  SQLSetStmtAttr(update.get(), SQL_ATTR_PARAMSET_SIZE, number(kSets), 0);
  // Parameter 1 is the new key and 2 the id. Binding keeps the addresses only and SQLExecute reads
  // the arrays, so both vectors must live, unmoved, until then.
  for (const auto& [place, numbers] : {std::pair(1, &values), {2, &ids}})
    SQLBindParameter(update.get(), place, SQL_PARAM_INPUT, SQL_C_LONG, SQL_INTEGER, 0, 0,
                     numbers->data(), sizeof(SQLINTEGER), nullptr);
  check(SQLExecute(update.get()), SQL_HANDLE_STMT, update.get());
  SQLEndTran(SQL_HANDLE_DBC, source.connection(), SQL_COMMIT);
  SQLSetConnectAttr(source.connection(), SQL_ATTR_AUTOCOMMIT, number(SQL_AUTOCOMMIT_ON), 0);
  return sumOfFirstColumn(source.run("SELECT SUM(k) FROM t").get());
}

// There is no answer to compare, hence the constant 0. Each round must drop the table, or the next
// CREATE would meet one of the same name.
double createAndDrop(Source& source) {
  for (int i = 0; i < 20; ++i) {
    source.run("CREATE TABLE further (id INTEGER, name VARCHAR(20))");
    source.run("DROP TABLE further");
  }
  return 0;
}

// ---- The same tables in a store, as data files and in SQLite

class Tables {
 public:
  struct Column {
    std::string name;
    int width = 0;  // 0 for a number
  };
  // Puts a row's numbers, in the order of their columns, into the first and its text into the last.
  using Row = std::function<void(int row, std::vector<double>& numbers, std::string& text)>;

  // All but the last column are numbers, and that may be one.
  void add(const std::string& name, const std::vector<Column>& columns, int rows, const Row& row,
           const char* encoding = "UTF-8") {
    // Each column leaves a comma behind it, and the last comma becomes the closing bracket: `id`
    // and `s` of width 20 give `(id DOUBLE,s VARCHAR(20))`. At least one column is therefore
    // needed.
    std::string definition = "CREATE TABLE " + name + " (";
    for (const Column& column : columns) {
      definition += column.name;
      definition += column.width ? " VARCHAR(" + std::to_string(column.width) + ")," : " DOUBLE,";
    }
    definition.back() = ')';
    // The connection is a temporary that ends with this statement, before the store's rows are
    // written straight into its file below, which opening the stream empties first.
    Source(store()).run(definition);

    // Must come before the data file is made and stays in force to the end of the function, as
    // `samples::active` is called for each text. The store and SQLite get the text as it is,
    // whatever the encoding.
    const samples::InEncoding inEncoding(encoding);
    const auto file = samples::newFile(files_.pathOf(name + ".sav"), {1});
    for (const Column& column : columns) samples::addVariable(*file, column.name, column.width);
    DORV_Case fileCase(*file);
    std::ofstream lines(store_.pathOf("data/" + name + ".csv")), import(import_);
    // There is a slot for the text column too, though its number is not stored, so that one index
    // serves numbers and columns alike.
    std::vector<double> numbers(columns.size());
    std::string text, line;
    for (int i = 0; i < rows; ++i) {
      row(i, numbers, text);
      line.clear();
      for (std::size_t column = 0; column < columns.size(); ++column) {
        char digits[32];
        // Fifteen significant digits write whole numbers of up to 15 digits exactly. Every field
        // is quoted, so row 7 of `encoded` becomes `"7","réponse n° 7"`. Quotes within a text are
        // not doubled, so a row function must not produce them.
        std::snprintf(digits, sizeof digits, "%.15g", numbers[column]);
        line.append(column ? ",\"" : "\"").append(columns[column].width ? text : digits) += '"';
        if (columns[column].width)
          fileCase.SetColumnValue(static_cast<int>(column), samples::active(text).c_str());
        else
          fileCase.SetColumnValue(static_cast<int>(column), numbers[column]);
      }
      file->AddCase(fileCase);
      // The store's lines start with a mark that SQLite's import must not see, hence two files of
      // otherwise equal lines.
      lines << '!' << line << '\n';
      import << line << '\n';
    }
    file->Close();
    import.close();
    // The import file has to be closed by now, or its last buffered lines would be absent. As the
    // table exists already, `.import` takes the first line as data and not as column names, and
    // the column types turn the quoted digits back into numbers.
    runSqlite(definition + ";\n.import --csv " + import_ + " " + name + "\n");
  }

  // Further definitions, like that of a table there is with these columns.
  void defineMore(const std::string& like, const std::string& columns, int count) {
    // One transaction for all the tables, since SQLite would otherwise commit after each of
    // thousands of statements.
    std::string script = "BEGIN;\n";
    for (int i = 0; i < count; ++i)
      script += "CREATE TABLE " + like + std::to_string(i) + " (" + columns + ");\n";
    runSqlite(script + "COMMIT;\n");
    for (const char* schemaFile : {"data/lf_tables.csv", "data/lf_columns.csv"}) {
      std::ifstream file(store_.pathOf(schemaFile));
      std::string further;
      // The quotes are part of the search, so that `t` is not found inside a longer name.
      const std::string field = "\"" + like + "\"";
      for (std::string line; std::getline(file, line);) {
        const std::size_t at = line.find(field);
        if (at == std::string::npos) continue;
        // The number goes in just before the closing quote, so `"t"` becomes `"t0"`, `"t1"` and so
        // on. The first match in a line is the one changed. The copies are definitions alone and
        // get no rows.
        for (int i = 0; i < count; ++i)
          further += std::string(line).insert(at + field.size() - 1, std::to_string(i)) + '\n';
      }
      // The copies are gathered first and appended after the reading has ended, so the loop never
      // meets its own lines.
      std::ofstream(store_.pathOf(schemaFile), std::ios::app) << further;
    }
  }

  std::string store() const { return hostIn(store_); }
  // Names the setup folder and not the one with the data files: the configuration lies there, and
  // was made with the path of `files_`.
  std::string files() const { return hostIn(setup_); }
  // A data source in which SQLite's file is two databases. They have an index on `id`.
  std::string databases() const {
    // Needs tables `t` and `u`, as `narrow` makes them. It is called for each side of a
    // comparison, hence IF NOT EXISTS. The indexes stay in the file, so later cliffs on the same
    // tables find them in SQLite as well.
    runSqlite(
        "CREATE UNIQUE INDEX IF NOT EXISTS t_id ON t (id);\n"
        "CREATE UNIQUE INDEX IF NOT EXISTS u_id ON u (id);\n");
    std::string list;
    for (const char* name : {"one", "two"})
      list += "[Database " + std::string(name) + "]\nConnect=" + sqlite() + "\n";
    distributed_.write("databases.ini", list);
    return "DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" +
           distributed_.write(
               "bremdm.ini",
               "[DataModel]\nVersion=1536\n[Service_0]\nServiceName=Local\nServiceType=10\n"
               "ServiceEngineJoinBlockSize=1000\n[DataSource_0]\nServiceName=Local\n"
               "DataSourceName=Default\nDataSourceIPType=LFDQP\nDataSourceIPSchemaPath=.\n"
               "DataSourceLogonMethod=Anonymous\n");
  }
  // With StepAPI the driver passes rows on as SQLite finds them, which matters where only the
  // first row is fetched.
  std::string sqlite() const { return "DRIVER=SQLite3;StepAPI=1;Database=" + database_; }

 private:
  static std::string hostIn(const platform::TemporaryFolder& folder) {
    return "DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;Host=" +
           folder.pathOf("bremdm.ini");
  }

  // The temporary stream is closed at the end of its statement, so the shell reads a complete
  // script. `-bail` stops at the first error and makes the exit status show it. The paths are not
  // quoted for the shell and must hold no spaces.
  void runSqlite(const std::string& script) const {
    std::ofstream(store_.pathOf("script")) << script;
    const std::string command = "sqlite3 -bail " + database_ + " <" + store_.pathOf("script");
    if (std::system(command.c_str()) != 0) throw std::runtime_error("sqlite3 has failed");
  }

  // The folders must stay declared before the strings, because members are initialised in this
  // order and the strings are built from the folders.
  const platform::TemporaryFolder store_, files_, setup_, distributed_;
  const std::string onStore_ = ownConnectString(store_),
                    onFiles_ = ownConnectString(setup_, files_.path());
  const std::string database_ = store_.pathOf("sqlite.db"), import_ = store_.pathOf("import");
};

// ---- What the tables hold; `size` is the number of rows or, of definitions, that of tables

using Fill = void (*)(Tables& tables, int size);

// The fourth column is the text, so `numbers[3]` is left alone.
void narrowRow(int row, std::vector<double>& numbers, std::string& text) {
  numbers[0] = row;
  numbers[1] = keyOf(row);
  numbers[2] = valueOf(row);
  text = nameOf(row);
}

// Two tables of ids, keys, values and names.
void narrow(Tables& tables, int size) {
  // Both tables hold the same rows with ids from 0 to size - 1, so a join on `id` pairs each row
  // with exactly one other.
  for (const char* name : {"t", "u"})
    tables.add(name, {{"id"}, {"k"}, {"v"}, {"s", 20}}, size, narrowRow);
}

// Two tables with five groups, each of which has its days in no order.
void grouped(Tables& tables, int size) {
  for (const char* name : {"t", "u"}) {
    tables.add(name, {{"id"}, {"g"}, {"d"}}, size,
               [=](int row, std::vector<double>& numbers, std::string&) {
                 numbers[0] = row;
                 numbers[1] = row % 5;
                 // A permutation of 0 to size - 1, as 7919 is prime and divides none of the sizes:
                 // with 500 rows, rows 1 and 2 get days 419 and 338. As the sizes are multiples of
                 // 5, days within a group lie at least 5 apart, so a BETWEEN over 3 days finds
                 // just the row of the same day.
                 numbers[2] = row * 7919L % size;
               });
  }
}

// Two waves of a survey.
void wide(Tables& tables, int size) {
  std::vector<Tables::Column> columns;
  for (int i = 0; i < kWideColumns; ++i) columns.push_back({"q" + std::to_string(i)});
  for (const char* name : {"wave1", "wave2"}) {
    tables.add(name, columns, size, [](int row, std::vector<double>& numbers, std::string&) {
      // Both waves get equal rows. The checksum sees only `q0`, which is the row number modulo 7.
      for (int i = 0; i < kWideColumns; ++i) numbers[i] = (row + i) % 7;
    });
  }
}

// People with many variables, in another order than their interviews.
void people(Tables& tables, int size) {
  std::vector<Tables::Column> columns = {{"caseid"}};
  for (int i = 1; i < kWideColumns; ++i) columns.push_back({"q" + std::to_string(i)});
  tables.add("persons", columns, size, [=](int row, std::vector<double>& numbers, std::string&) {
    // Column 0 is a permutation of the interviews' ids, so each person has exactly one interview:
    // with 4,000 rows, row 1 gets 3919 and row 2 gets 3838.
    for (int i = 0; i < kWideColumns; ++i) numbers[i] = i ? (row + i) % 7 : row * 7919L % size;
  });
  tables.add("interviews", {{"id"}, {"day"}}, size,
             [](int row, std::vector<double>& numbers, std::string&) {
               numbers[0] = row;
               numbers[1] = row % 365;
             });
}

// Sales, each of a customer and with items from shops, and the areas of customers and shops.
void shops(Tables& tables, int size) {
  constexpr int kAreas = 25, kShops = 500;
  // With 45,000 items there are 4,500 customers and 15,000 sales. The size must be a multiple of
  // 3, or the last items would name a sale that does not exist, and at least 10, or the modulus by
  // customers would be zero.
  const int customers = size / 10, sales = size / 3;
  // Gives a number from 0 to count - 1. The first modulus keeps the sequence from repeating after
  // every `count` rows: row 200 of 500 shops gives 1,583,800, then 583,797, then 297. The product
  // must be a long, as 450,000 rows take it past the range of int.
  const auto scattered = [](int row, int count) { return row * 7919L % 1'000'003 % count; };
  tables.add("area", {{"id"}, {"kind"}}, kAreas,
             [](int row, std::vector<double>& numbers, std::string&) {
               // Replaces the whole vector, so there must be as many values as columns. Of the 25
               // areas, five are of kind 1: 1, 6, 11, 16 and 21.
               numbers = {1.0 * row, 1.0 * (row % 5)};
             });
  for (const auto& [name, count] : {std::pair("shop", kShops), {"cust", customers}}) {
    tables.add(name, {{"id"}, {"area"}}, count,
               [=](int row, std::vector<double>& numbers, std::string&) {
                 numbers = {1.0 * row, 1.0 * scattered(row, kAreas)};
               });
  }
  tables.add("sale", {{"id"}, {"cust"}}, sales,
             [=](int row, std::vector<double>& numbers, std::string&) {
               numbers = {1.0 * row, 1.0 * scattered(row, customers)};
             });
  tables.add("item", {{"sale"}, {"shop"}, {"price"}}, size,
             [=](int row, std::vector<double>& numbers, std::string&) {
               // Three items in a row share a sale: rows 6, 7 and 8 belong to sale 2.
               numbers = {1.0 * (row / 3), 1.0 * scattered(row, kShops), 1.0 * (row % 100)};
             });
}

// The same texts in a code page and in UTF-8.
void encoded(Tables& tables, int size) {
  // The é and the ° take one byte each in windows-1252 and two in UTF-8, so the two data files
  // really differ in their bytes. The longest text has 14 characters or 16 bytes, well within the
  // width of 40.
  const auto row = [](int row, std::vector<double>& numbers, std::string& text) {
    numbers[0] = row;
    text = "réponse n° " + std::to_string(row % 1000);
  };
  tables.add("latin", {{"id"}, {"s", 40}}, size, row, "windows-1252");
  tables.add("utf8", {{"id"}, {"s", 40}}, size, row);
}

void definitions(Tables& tables, int size) {
  std::vector<Tables::Column> columns;
  std::string definition;
  for (const char letter : std::string("abcdefghij")) {
    columns.push_back({{letter}});
    definition += (definition.empty() ? "" : ", ") + columns.back().name + " DOUBLE";
  }
  // The empty row function is never called, since there are no rows. The table serves as the
  // pattern whose definition is copied.
  tables.add("t", columns, 0, nullptr);
  tables.defineMore("t", definition, size);
}

// ---- The cliffs

constexpr char kPricesInAreas[] =
    "SELECT SUM(i.price) FROM cust c, sale s, item i, shop p, area a WHERE s.cust = c.id AND "
    "i.sale = s.id AND i.shop = p.id AND c.area = p.area AND p.area = a.id AND a.kind = 1";

using Place = std::string (Tables::*)() const;
// Pointers to members, because the table of cliffs is written before there is a Tables object to
// ask for a connect string.
constexpr Place kStore = &Tables::store, kFiles = &Tables::files, kSqlite = &Tables::sqlite;

// The last two fields may be left out: the other side is then SQLite, with the same work.
// `otherWork` copies `work`, so it must stay declared after it.
struct Cliff {
  const char* name;
  double goal;  // the first side's time over the second's
  Fill fill;
  int sizes[2];
  Place place;
  Work work;
  Place otherPlace = kSqlite;
  Work otherWork = work;
};

// The time starts at infinity so that the first measured one is always the smaller.
struct Run {
  double milliseconds = INFINITY, megabytes = 0, checksum = 0;
};

// Connecting is not counted.
Run best(const std::string& connectString, const Work& work) {
  // The mapping is shared, so that what the child writes can be read here; in ordinary memory it
  // would change only its own copy.
  auto* const result = static_cast<Run*>(
      mmap(nullptr, sizeof(Run), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  Run best;
  for (int i = 0; i < kRepeats; ++i) {
    const Measurement run = inChildProcess([&] {
      Source source(connectString);
      // The clock starts once the source is open and counts the child's processor time, so waiting
      // is left out as well. The peak memory, by contrast, is that of the whole child.
      const std::clock_t start = std::clock();
      result->checksum = work(source);
      result->milliseconds = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    });
    // Only the time is the best of the three; memory and checksum are those of the last run.
    best = {std::min(best.milliseconds, result->milliseconds), run.megabytes, result->checksum};
  }
  munmap(result, sizeof(Run));
  return best;
}

// A quoted list for IN, from `'name0', 'name3'` to `'name2997'`.
std::string thousandNames() {
  std::string names;
  for (int i = 0; i < 1000; ++i) names += (i ? ", 'name" : "'name") + std::to_string(3 * i) + '\'';
  return names;
}

void measure(const Cliff& cliff, int size, const Tables& tables) {
  const Run ours = best((tables.*cliff.place)(), cliff.work),
            other = best((tables.*cliff.otherPlace)(), cliff.otherWork);
  // The comparison is exact, so both works must add up the same values without differences in
  // rounding. Rows that merely come in another order can matter if their sum is not exact.
  if (ours.checksum != other.checksum)
    throw std::runtime_error(std::string("the answers differ: ") + cliff.name);
  const double ratio = ours.milliseconds / other.milliseconds;
  // A ratio above the goal is marked with `!` but does not stop the program. The memory shown is
  // the first side's alone.
  std::printf("%-52s %8d %9.1f %9.1f %7.2f (%g)%s %6.0f\n", cliff.name, size, ours.milliseconds,
              other.milliseconds, ratio, cliff.goal, ratio > cliff.goal ? "!" : " ",
              ours.megabytes);
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
  // Where the two sides need different SQL, such as TOP and LIMIT, an entry gives both works,
  // which must still yield the same checksum. The sizes mostly differ by a factor of ten, so a
  // time that grows much more than that shows a cliff.
  const Cliff cliffs[] = {
      {"files: UNION ALL of two waves",
       1,
       wide,
       {4000, 40'000},
       kFiles,
       query("SELECT * FROM wave1 UNION ALL SELECT * FROM wave2")},
      {"files: the first row of a UNION ALL",
       20,
       wide,
       {4000, 40'000},
       kFiles,
       firstRow("SELECT * FROM wave1 UNION ALL SELECT * FROM wave2")},
      {"files: 100 small queries of 800 variables",
       10,
       wide,
       {4000, 40'000},
       kFiles,
       query("SELECT TOP 1 q1 FROM wave1", 100),
       kSqlite,
       query("SELECT q1 FROM wave1 LIMIT 1", 100)},
      {"files: COUNT(*) in a code page, beside UTF-8",
       1.2,
       encoded,
       {100'000, 1'000'000},
       kFiles,
       query("SELECT COUNT(*) FROM latin"),
       kFiles,
       query("SELECT COUNT(*) FROM utf8")},
      {"files: numbers in a code page, beside UTF-8",
       1.2,
       encoded,
       {100'000, 1'000'000},
       kFiles,
       query("SELECT SUM(id) FROM latin"),
       kFiles,
       query("SELECT SUM(id) FROM utf8")},
      {"store: 1,000 sets of UPDATE", 2, narrow, {5000, 50'000}, kStore, updateByArray},
      {"store: TOP 5 ... ORDER BY",
       1,
       narrow,
       {100'000, 1'000'000},
       kStore,
       query("SELECT TOP 5 * FROM t ORDER BY v, id"),
       kSqlite,
       query("SELECT * FROM t ORDER BY v, id LIMIT 5")},
      {"files: TOP 5 ... ORDER BY",
       1,
       narrow,
       {100'000, 1'000'000},
       kFiles,
       query("SELECT TOP 5 * FROM t ORDER BY v, id"),
       kSqlite,
       query("SELECT * FROM t ORDER BY v, id LIMIT 5")},
      {"store: CREATE and DROP TABLE beside many",
       3,
       definitions,
       {500, 5000},
       kStore,
       createAndDrop},
      {"store: the first row under a time-out",
       20,
       narrow,
       {100'000, 1'000'000},
       kStore,
       firstRow("SELECT id, v FROM t")},
      {"files: the first row under a time-out",
       20,
       narrow,
       {100'000, 1'000'000},
       kFiles,
       firstRow("SELECT id, v FROM t")},
      {"files: EXISTS, beside the store",
       5,
       narrow,
       {10'000, 100'000},
       kFiles,
       query("SELECT COUNT(*) FROM t WHERE EXISTS (SELECT * FROM u WHERE u.k = t.id)"),
       kStore},
      {"files: a scalar subquery, beside the store",
       3,
       narrow,
       {10'000, 100'000},
       kFiles,
       query("SELECT COUNT(*) FROM t WHERE v > (SELECT AVG(v) FROM u WHERE u.id = t.id + 1)"),
       kStore},
      {"files: EXISTS without an equality",
       5,
       narrow,
       {10'000, 100'000},
       kFiles,
       query("SELECT COUNT(*) FROM t WHERE EXISTS (SELECT * FROM u WHERE u.id > t.k)")},
      {"files: a join by BETWEEN",
       1,
       narrow,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t, u WHERE t.id BETWEEN u.id AND u.id + 3")},
      {"files: a join by two comparisons",
       1,
       narrow,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t, u WHERE t.id >= u.id AND t.id <= u.id + 3")},
      {"files: a join by an OR of equalities",
       1,
       narrow,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t, u WHERE t.id = u.id OR t.id = u.k")},
      {"files: a join by a few groups and a BETWEEN",
       1,
       grouped,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t, u WHERE t.g = u.g AND t.d BETWEEN u.d AND u.d + 3")},
      {"files: the last day of a few groups",
       1,
       grouped,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t WHERE d = (SELECT MAX(d) FROM u WHERE u.g = t.g)")},
      {"files: three tables, beside a better order in FROM",
       2,
       grouped,
       {500, 5000},
       kFiles,
       query("SELECT COUNT(*) FROM t a, t c, u b WHERE a.id = b.id + 1 AND b.id = c.id + 1"),
       kFiles,
       query("SELECT COUNT(*) FROM t a, u b, t c WHERE a.id = b.id + 1 AND b.id = c.id + 1")},
      {"store: a constant on the smallest of five tables",
       2,
       shops,
       {45'000, 450'000},
       kStore,
       query(kPricesInAreas)},
      {"files: a constant on the smallest of five tables",
       2,
       shops,
       {45'000, 450'000},
       kFiles,
       query(kPricesInAreas)},
      {"two databases: a range on one, beside that first",
       2,
       narrow,
       {100'000, 1'000'000},
       &Tables::databases,
       query("SELECT SUM(b.v) FROM one.t a, two.u b WHERE a.id = b.id AND b.v < 50"),
       &Tables::databases,
       query("SELECT SUM(b.v) FROM two.u b, one.t a WHERE a.id = b.id AND b.v < 50 "
             "HINT JOIN QUERY ORDER")},
      {"two databases: IN with 4,000 values, beside the join",
       2,
       narrow,
       {100'000, 1'000'000},
       &Tables::databases,
       query("SELECT SUM(v) FROM one.t WHERE id IN (SELECT id FROM two.u WHERE id < 4000)"),
       &Tables::databases,
       query("SELECT SUM(a.v) FROM two.u b, one.t a WHERE a.id = b.id AND b.id < 4000 "
             "HINT JOIN QUERY ORDER")},
      {"store: EXISTS beyond memory, beside the join",
       1.5,
       narrow,
       {300'000, 3'000'000},
       kStore,
       query("SELECT COUNT(*) FROM t WHERE EXISTS (SELECT * FROM u WHERE u.id = t.id)"),
       kStore,
       query("SELECT COUNT(*) FROM t, u WHERE u.id = t.id")},
      {"store: NOT EXISTS beyond memory, beside LEFT JOIN",
       1.5,
       narrow,
       {300'000, 3'000'000},
       kStore,
       query("SELECT COUNT(*) FROM t WHERE NOT EXISTS (SELECT * FROM u WHERE u.id = t.v)"),
       kStore,
       query("SELECT COUNT(*) FROM t LEFT JOIN u ON u.id = t.v WHERE u.id IS NULL")},
      {"store: NOT IN with 1,000 texts",
       2,
       narrow,
       {100'000, 1'000'000},
       kStore,
       query("SELECT COUNT(*) FROM t WHERE s NOT IN (" + thousandNames() + ")")},
      {"files: a subquery before a plain condition",
       1.5,
       narrow,
       {10'000, 100'000},
       kFiles,
       query("SELECT COUNT(*) FROM t WHERE (SELECT MAX(v) FROM u WHERE u.k = t.k) > 5 AND id < 20"),
       kFiles,
       query(
           "SELECT COUNT(*) FROM t WHERE id < 20 AND (SELECT MAX(v) FROM u WHERE u.k = t.k) > 5")},
      {"files: a join that gives 800 variables",
       3,
       people,
       {4000, 40'000},
       kFiles,
       query("SELECT p.*, i.* FROM persons p, interviews i WHERE p.caseid = i.id")},
  };

  std::printf("%-52s %8s %9s %9s %13s %6s\n", "", "size", "ours, ms", "other, ms", "ratio (goal)",
              "MB");
  SetUTF8mode(1);
  // Shared by cliffs with the same fill and size, and kept until main ends. Work that changes its
  // tables is therefore felt by the cliffs after it.
  std::map<std::pair<Fill, int>, std::unique_ptr<Tables>> filled;
  for (const Cliff& cliff : cliffs) {
    // Tested before any filling, so that a chosen word costs only the tables it needs.
    if (count > 1 && !std::strstr(cliff.name, arguments[1])) continue;
    for (const int size : cliff.sizes) {
      std::unique_ptr<Tables>& tables = filled[{cliff.fill, size}];
      // The map makes a null entry for a new key, and the reference lets it be filled in place.
      // Filling happens here, outside the timed child processes.
      if (!tables) cliff.fill(*(tables = std::make_unique<Tables>()), size);
      measure(cliff, size, *tables);
    }
  }
}
