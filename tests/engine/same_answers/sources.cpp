/*
 * Puts the same tables t1, t2 and t3 into the built-in store, data files or database servers, and
 * gives a connection through which they are asked. openSource() picks the class by the source's
 * name, and its constructor makes the tables without rows. After that fill() replaces the rows as
 * often as needed, with DELETE and INSERT or, for data files, by writing the files anew. The
 * servers are shared by the whole process and cleared when a source on them ends.
 */
#include "tests/engine/same_answers/sources.h"

#include <cmath>
#include <map>
#include <sstream>

#include "backend/casebook/datafile/testing/samples.h"
#include "platform/paths.h"
#include "tests/support/databases/database_servers.h"

namespace same_answers {
namespace {

// The items 1 and NULL give (1, NULL). No items would give a lone closing bracket, so callers pass
// at least one.
std::string listed(const std::vector<std::string>& items) {
  std::string list;
  for (const std::string& item : items) list += (list.empty() ? "(" : ", ") + item;
  return list + ")";
}

// Where a source has another type, or another name for it.
const std::map<std::pair<std::string, std::string>, std::string> kOtherTypes = {
    {{"pg", "BIT"}, "BOOLEAN"},
    {{"pg", "DOUBLE"}, "DOUBLE PRECISION"},
    {{"maria", "TIMESTAMP"}, "DATETIME"},
    {{"pg", "VARCHAR(20)"}, "CITEXT"},
    {{"lite", "VARCHAR(20)"}, "VARCHAR(20) COLLATE NOCASE"},
    {{"doubles", "INTEGER"}, "DOUBLE"},
    {{"doubles", "SMALLINT"}, "DOUBLE"},
    {{"doubles", "NUMERIC(10, 2)"}, "DOUBLE"},
    {{"doubles", "DECIMAL(6, 3)"}, "DOUBLE"},
    {{"doubles", "BIT"}, "DOUBLE"}};

// The source and the exact type are looked up together: VARCHAR(20) is CITEXT in pg, while
// VARCHAR(9) has no entry and stays.
std::string definitionOf(size_t table, const std::string& source) {
  std::vector<std::string> columns;
  for (const Column& column : kColumns) {
    const auto other = kOtherTypes.find({source, column.type});
    columns.push_back(column.name +
                      (" " + (other == kOtherTypes.end() ? column.type : other->second)));
  }
  return "CREATE TABLE " + nameOf(table) + " " + listed(columns);
}

// The name decides the column types and nothing else.
class Store final : public Source {
 public:
  explicit Store(const std::string& name, const support::EngineOptions& options = {})
      : database_(options) {
    for (size_t table = 0; table < kTables; ++table) database_.execute(definitionOf(table, name));
  }

  support::Connection& connection() override { return database_; }

 private:
  support::ScratchDatabase database_;
};

class StoreOnDisk final : public Source {
 public:
  explicit StoreOnDisk(int kilobytes) : store_("store", options(cache_.path(), kilobytes)) {}

  support::Connection& connection() override { return store_.connection(); }

 private:
  // Tables have 3 to 30 rows, so blocks and fetches are made tiny to spread one table over
  // several. It is static because it runs before store_ exists.
  static support::EngineOptions options(const std::string& cache, int kilobytes) {
    support::EngineOptions options{.cacheFolder = cache};
    options.config.cacheMemoryKilobytes = kilobytes;
    options.config.cacheDataBlockKilobytes = 1;
    options.config.cacheBlockRows = 3;
    options.config.fetchBlockSize = 2;
    return options;
  }

  // Has to stand before store_, which is made with this path and has to be gone before the folder
  // is.
  const platform::TemporaryFolder cache_;
  Store store_;
};

class DataFiles final : public Source {
 public:
  // The connection is already open, as members are made before this body runs. The files follow
  // with their columns and no rows.
  DataFiles() { fill({}); }

  support::Connection& connection() override { return *connection_; }
  bool mayChange() const override { return false; }

  void fill(const Tables& tables) override {
    for (size_t table = 0; table < kTables; ++table) {
      // The file gets its real name when it is complete, as the connection stays open meanwhile.
      const std::string path = folder_.pathOf("new");
      const auto file = samples::newFile(path, {});
      for (const Column& column : kColumns) {
        const std::string_view type = column.type;
        const int width = type.starts_with("VARCHAR") ? kTextWidth : 0;
        DORV_Variable& variable = samples::addVariable(*file, column.name, width);
        if (type == "DATE") variable.SetFormat(FMT_DATE, 11, 0);
        if (type == "TIMESTAMP") variable.SetFormat(FMT_DATETIME, 20, 0);
      }
      file->CommitDictionary();
      for (const Row& row : tables[table]) {
        std::string cells;
        // A row is one run of bytes in the order of kColumns, 8 for a number and 16 for a text,
        // and has to match the variables added above.
        for (size_t i = 0; i < row.size(); ++i) cells += cellOf(row[i], kColumns[i].type);
        file->AddRow(reinterpret_cast<const OBS*>(cells.data()));
      }
      file->Close();
      platform::renameFile(path, folder_.pathOf(nameOf(table) + ".sav"));
    }
  }

 private:
  // No text may be longer, or the padding in cellOf() would wrap round to a huge length. The
  // longest in kColumns has 10 characters.
  static constexpr int kTextWidth = 16;

  static std::string cellOf(const std::string& literal, std::string_view type) {
    const bool isNull = literal == "NULL";
    if (type.starts_with("VARCHAR")) {
      std::string text = isNull ? "" : literal.substr(1, literal.size() - 2);
      return text.append(kTextWidth - text.size(), ' ');
    }
    double number = NAN;
    int year, month, day, hour = 0, minute = 0;
    // '2024-02-29 13:05:00' gives five numbers and adds 47,100 seconds to those of its day; a date
    // gives three. A plain number fails at the quote and goes to stod(), and NULL stays NaN.
    if (sscanf(literal.c_str(), "'%d-%d-%d %d:%d", &year, &month, &day, &hour, &minute) >= 3)
      number = DayNumber(day, month, year) * 86400. + hour * 3600 + minute * 60;
    else if (!isNull)
      number = std::stod(literal);
    return {reinterpret_cast<const char*>(&number), sizeof number};
  }

  const samples::InEncoding utf8_{"UTF-8"};
  const platform::TemporaryFolder folder_;
  const support::Engine engine_{{.providerModule = LIBRARY_FOLDER "/libdatafiles.so"}};
  // Stands last, as it is made from folder_ and engine_ and has to close before they go.
  std::optional<support::Connection> connection_{
      std::in_place, engine_,
      support::ConnectOptions{.folder = folder_.path(), .withSchemaFiles = true}};
};

// Made at the first call and shared by both sides of a source such as pg=maria.
support::DatabaseServers& servers() {
  static support::DatabaseServers shared;
  return shared;
}

// The first table is in the first database, and so on; after the last comes the first again.
class Databases final : public Source {
 public:
  explicit Databases(const std::vector<std::string>& names) {
    // The mail column is CITEXT in PostgreSQL, so this has to come before the tables.
    servers().execute("pg", {"CREATE EXTENSION IF NOT EXISTS citext"});
    for (size_t table = 0; table < kTables; ++table) {
      // With pg+maria, t1 and t3 are in PostgreSQL and t2 is in MariaDB.
      const std::string& name = names[table % names.size()];
      servers().execute(name, {definitionOf(table, name)});
    }
    folder_.write("databases.ini", servers().sections());
    connection_.emplace(
        engine_, support::ConnectOptions{
                     .folder = folder_.path(), .provider = "LFDQP", .withSchemaFiles = true});
  }

  ~Databases() override {
    // Members would go only after this body, so the connection is closed by hand before its tables
    // are cleared.
    connection_.reset();
    servers().clear();
  }

  support::Connection& connection() override { return *connection_; }

 private:
  const platform::TemporaryFolder folder_;
  const support::Engine engine_;
  std::optional<support::Connection> connection_;
};

}  // namespace

std::string nameOf(size_t table) { return "t" + std::to_string(table + 1); }

// The cells go in as they are, so they have to be SQL literals. Two rows give VALUES ((1, 2), (3,
// 4)).
std::string insertion(size_t table, const std::vector<Row>& rows) {
  std::vector<std::string> lists;
  for (const Row& row : rows) lists.push_back(listed(row));
  return "INSERT INTO " + nameOf(table) + " VALUES " + listed(lists);
}

void Source::fill(const Tables& tables) {
  for (size_t table = 0; table < kTables; ++table) {
    connection().execute("DELETE FROM " + nameOf(table));
    if (!tables[table].empty()) connection().execute(insertion(table, tables[table]));
  }
}

std::unique_ptr<Source> openSource(const std::string& name) {
  if (name == "store" || name == "doubles") return std::make_unique<Store>(name);
  // stoi() stops at the letters, so 24KB gives 24.
  if (name.ends_with("KB")) return std::make_unique<StoreOnDisk>(std::stoi(name));
  if (name == "files") return std::make_unique<DataFiles>();
  std::vector<std::string> databases;
  std::istringstream list(name);
  for (std::string database; std::getline(list, database, '+');) {
    if (std::ranges::count(support::DatabaseServers::kNames, database) == 0)
      throw std::invalid_argument("no such source: " + database);
    databases.push_back(database);
  }
  return std::make_unique<Databases>(databases);
}

}  // namespace same_answers
