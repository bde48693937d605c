// Scripts on a distributed connection. Each new table goes to the next of three databases. The
// engine refuses to define tables there, so those statements take the database's own driver.
#include <map>
#include <regex>

#include "platform/text.h"
#include "tests/support/databases/database_servers.h"
#include "tests/support/engine_client.h"
#include "tools/sqltest/database.h"

namespace sqltest {
namespace {

using support::DatabaseServers;

class SpreadDatabase final : public Database {
 public:
  SpreadDatabase(DatabaseServers& servers, int first, const std::string& settings,
                 const support::EngineOptions& engine)
      : servers_(servers), next_(first), engine_(engine) {
    servers.clear();
    folder_.write("databases.ini", servers.sections(settings));
  }

  Answer run(const std::string& sql) override {
    const std::string opening = platform::toLower(sql.substr(0, kLongestOpening));
    std::smatch match;
    static const std::regex kDefinition(
        R"(^\s*(create|drop)\s+(?:unique\s+)?(table|index)\s+(\w+)(?:\s+on\s+(\w+))?)");
    if (std::regex_search(opening, match, kDefinition)) return define(sql, match);
    if (!connection_) {
      connection_.emplace(
          engine_, support::ConnectOptions{
                       .folder = folder_.path(), .provider = "LFDQP", .withSchemaFiles = true});
    }
    return runOn(*connection_, sql);
  }

 private:
  static constexpr size_t kLongestOpening = 200;
  enum Part { kVerb = 1, kKind, kName, kIndexedTable };

  Answer define(std::string sql, const std::smatch& match) {
    connection_.reset();  // it remembers the catalogs for a while
    const std::string name = match[kName], table = match[kIndexedTable];
    if (match[kVerb] == "create" && !homes_.contains(name)) {
      const auto& names = DatabaseServers::kNames;
      homes_[name] = homes_.contains(table) ? homes_[table] : names[next_++ % names.size()];
    }
    if (!homes_.contains(name)) return {.error = "42S02 no database has " + name};
    // A FLOAT of MariaDB has only the digits of a REAL.
    sql = std::regex_replace(platform::toLower(sql),
                             std::regex(R"(\b(float|double)\b( precision)?)"), "double precision");
    return openOdbc(servers_.connectString(homes_[name]))->run(sql);
  }

  DatabaseServers& servers_;
  size_t next_;
  std::map<std::string, std::string> homes_;  // of tables and indexes
  platform::TemporaryFolder folder_;
  support::Engine engine_;
  std::optional<support::Connection> connection_;
};

}  // namespace

std::unique_ptr<Database> openSpread(DatabaseServers& servers, int first,
                                     const std::string& settings,
                                     const support::EngineOptions& engine) {
  return std::make_unique<SpreadDatabase>(servers, first, settings, engine);
}

}  // namespace sqltest
