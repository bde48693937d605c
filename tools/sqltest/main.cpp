// sqltest: runs SQL scripts and compares their results with those that they state.
#include <algorithm>
#include <fstream>
#include <iostream>
#include <sstream>

#include "tests/support/databases/database_servers.h"
#include "tests/support/engine_client.h"
#include "tools/sqltest/runner.h"

namespace sqltest {
namespace {

// Turns the command line into options and runs the files in order through one Runner, whose totals
// then cover them all. The options must be complete first, because the cache folder and the test
// provider's settings are derived from them before a database is opened. Each file gets a fresh
// database, or with --spread one for each number in that list. After a run the exit code is
// success if the runner succeeded and, with --read-mode, the provider's tally passes too. An
// exception ends the whole run in main, without a summary.
constexpr char kUsage[] = R"(Usage: sqltest [OPTION]... FILE...
Runs each script on a fresh database, by default on the engine's built-in store.

  --provider LIBRARY    on a plug-in
  --properties TEXT     the properties that the provider gets when it connects
  --read-mode MODE      on the test provider, which must use the mode; tests/support/provider/README.md
  --wide                with that, on its wide twin
  --config FILE         the engine's configuration file
  --cache               with the disk cache, in a temporary folder
  --trace FILE          with the engine's full trace
  --set NAME=NUMBER     a number of SqlEngineConfig, such as fetchBlockSize=1
  --odbc STRING         through the driver of this connection string; $FOLDER is an empty folder
  --spread FIRST[,...]  with the tables spread over private servers of PostgreSQL (0), MariaDB (1)
                        and SQLite (2) in turn; once for each database named to take the first
  --database-key K=V    with that, a line of databases.ini for all three, such as SqlSyntaxType=3
  --allow-unsupported   a refusal is no failure (for scripts written for other databases)

Records, in the sqllogictest format, with blank lines between them:

  statement ok | statement count ROWS | statement error [PART OF SQLSTATE AND MESSAGE]
  SQL

  query TYPES [nosort | rowsort | valuesort] [LABEL]      TYPES: I, R or T for each column
  SQL
  ----
  one value a line, or "N values hashing to MD5"

  skipif NAME, onlyif NAME (before a record; the name here is lumen), hash-threshold N, halt
)";

// Ties a name on the command line to the member it sets, so that a further number needs just one
// more entry in kSettings.
struct Setting {
  std::string_view name;
  int32_t SqlEngineConfig::*member;
};
// Both parts come from one word, so they cannot drift apart, and a name that SqlEngineConfig lacks
// does not compile.
#define SETTING(name) \
  { #name, &SqlEngineConfig::name }
constexpr Setting kSettings[] = {SETTING(cacheBlockRows),
                                 SETTING(cacheMemoryKilobytes),
                                 SETTING(cacheMaxMegabytes),
                                 SETTING(cacheDataBlockKilobytes),
                                 SETTING(fetchBlockSize),
                                 SETTING(joinBlockSize),
                                 SETTING(translatedQueryMaxSize),
                                 SETTING(joinInQueryOrder),
                                 SETTING(joinOrderUsingSearchCondition),
                                 SETTING(pageSize),
                                 SETTING(queryMaxSize),
                                 SETTING(subqueryTransform),
                                 SETTING(viewTransform),
                                 SETTING(pooling)};
#undef SETTING

struct Options {
  support::EngineOptions engine;
  support::ConnectOptions connection;
  std::string odbc;
  // Each script runs once for each number here; empty means that the tables are not spread.
  std::vector<int> spread;
  // Each --database-key adds its text and a newline.
  std::string databaseKeys;
  // One mode, or several joined by '+'. Empty means that the test provider is not used.
  std::string readMode;
  bool wide = false;
  bool cache = false;
  bool allowUnsupported = false;
  bool help = false;
  std::vector<std::string> files;
};

// "fetchBlockSize=1" is split at place 14 into the name "fetchBlockSize" and the number 1.
void applySetting(SqlEngineConfig& config, const std::string& assignment) {
  const size_t sign = assignment.find('=');
  const Setting* setting = std::ranges::find(kSettings, assignment.substr(0, sign), &Setting::name);
  // Without a '=' the whole text was looked up as the name, so a known name alone gets past the
  // search and has to be refused by the first test.
  if (sign == std::string::npos || setting == std::end(kSettings))
    throw std::invalid_argument("no such setting: " + assignment);
  // std::stoi throws if the text does not begin with a number or the number does not fit an int.
  config.*setting->member = std::stoi(assignment.substr(sign + 1));
}

// "0,2" gives 0 and 2. An empty list gives no numbers, but an empty item, as in "0,,2", makes
// std::stoi throw.
std::vector<int> numbersIn(const std::string& list) {
  std::vector<int> numbers;
  std::istringstream items(list);
  for (std::string item; std::getline(items, item, ',');) numbers.push_back(std::stoi(item));
  return numbers;
}

void traceInFull(support::EngineOptions& engine, std::string file) {
  constexpr int kEveryLevel = 4;
  engine.traceFile = std::move(file);
  engine.traceOption = kEveryLevel;
}

// A repeated option replaces its earlier value, while --set, --database-key and files add up. The
// test for a leading "--" must stay behind the known options, because it refuses whatever word of
// that form reaches it.
Options readOptions(int count, char** arguments) {
  Options options;
  for (int i = 1; i < count; ++i) {
    const std::string word = arguments[i];
    // Moves `i` on to the value, so that the loop does not read it as a word of its own. It must
    // be called once for each option that takes a value.
    auto value = [&]() -> std::string {
      if (++i == count) throw std::invalid_argument(word + " needs a value");
      return arguments[i];
    };
    if (word == "--provider")
      options.engine.providerModule = value();
    else if (word == "--properties")
      options.connection.properties = value();
    else if (word == "--read-mode")
      options.readMode = value();
    else if (word == "--wide")
      options.wide = true;
    else if (word == "--config")
      options.engine.configurationFile = value();
    else if (word == "--trace")
      traceInFull(options.engine, value());
    else if (word == "--cache")
      options.cache = true;
    else if (word == "--set")
      applySetting(options.engine.config, value());
    else if (word == "--odbc")
      options.odbc = value();
    else if (word == "--spread")
      options.spread = numbersIn(value());
    else if (word == "--database-key")
      options.databaseKeys += value() + "\n";
    else if (word == "--allow-unsupported")
      options.allowUnsupported = true;
    else if (word == "--help")
      options.help = true;
    else if (word.starts_with("--"))
      throw std::invalid_argument("no such option: " + word);
    else
      options.files.push_back(word);
  }
  return options;
}

// Runs after all options are read, so it replaces a module named by --provider. The custom
// properties tell the provider its modes and the file from which checkTally reads later.
void useTestProvider(Options& options, const std::string& tallyFile) {
  options.engine.providerModule = options.wide ? LIBRARY_FOLDER "/libtest_provider_wide.so"
                                               : LIBRARY_FOLDER "/libtest_provider.so";
  options.connection.withSchemaFiles = true;
  options.connection.customProperties = "mode " + options.readMode + ";tally " + tallyFile;
}

// Prints how often the provider has used each mode. False if it never used one that was asked for,
// or was left with a query that had not been ended.
bool checkTally(const std::string& modes, const std::string& tallyFile) {
  std::map<std::string, int64_t> counts;
  std::ifstream tally(tallyFile);
  std::string word;
  // A mode may occur in the file more than once: "a 2" and "a 3" add up to 5. A file that cannot
  // be opened gives no counts, and then each wanted mode is reported.
  for (int64_t count; tally >> word >> count;) counts[word] += count;
  std::cout << "Tables read by:";
  for (const auto& [mode, count] : counts) std::cout << ' ' << mode << ' ' << count;
  std::cout << '\n';
  // This word stands in the place of a mode, and its presence fails the run whatever its count.
  bool sound = !counts.contains("unended");
  for (std::istringstream wanted(modes); std::getline(wanted, word, '+');) {
    if (counts.contains(word)) continue;
    std::cout << "No query was served in the mode " << word << '\n';
    sound = false;
  }
  return sound;
}

int run(Options options) {
  // A call without files shows the usage as well, but as a failure.
  if (options.help || options.files.empty()) {
    std::cout << kUsage;
    return options.help ? EXIT_SUCCESS : EXIT_FAILURE;
  }
  // Made even without --cache, because the tally lies here too. It is declared before the servers
  // and databases, so it outlives them.
  const platform::TemporaryFolder cache;
  if (options.cache) options.engine.cacheFolder = cache.path();
  const std::string tallyFile = cache.path() + "/tally";
  if (!options.readMode.empty()) useTestProvider(options, tallyFile);
  Runner runner(std::cout, options.allowUnsupported);
  // The servers are made once, and just for --spread; all scripts share them.
  std::optional<support::DatabaseServers> servers;
  if (!options.spread.empty()) servers.emplace();
  for (const std::string& file : options.files) {
    const std::vector<Record> records = parseScript(platform::readFile(file));
    // Does nothing without --spread. Each database is a temporary that is gone before the next one
    // is opened.
    for (const int first : options.spread)
      runner.run(file, records, *openSpread(*servers, first, options.databaseKeys, options.engine));
    // The script has had its runs in the loop above, so no further database is opened for it.
    if (servers) continue;
    const auto database = options.odbc.empty() ? openEngine(options.engine, options.connection)
                                               : openOdbc(options.odbc);
    runner.run(file, records, *database);
  }
  runner.printSummary();
  // The databases have been destroyed by now, each at the end of its pass through the loop.
  // Without --read-mode there is no tally to look at.
  const bool modesRan = options.readMode.empty() || checkTally(options.readMode, tallyFile);
  return runner.succeeded() && modesRan ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace sqltest

int main(int count, char** arguments) {
  try {
    return sqltest::run(sqltest::readOptions(count, arguments));
  } catch (const std::exception& error) {
    std::cerr << "sqltest: " << error.what() << '\n';
    return EXIT_FAILURE;
  }
}
