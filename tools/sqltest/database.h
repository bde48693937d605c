// What a script runs on: the engine through its function table, or any ODBC driver.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace support {
class Connection;
class DatabaseServers;
struct ConnectOptions;
struct EngineOptions;
}  // namespace support

namespace sqltest {

struct Answer {
  std::optional<std::string> error;  // SQLSTATE and message, a line each
  int64_t rowsChanged = 0;
  size_t columnCount = 0;
  std::vector<std::optional<std::string>> values;  // row after row
};

class Database {
 public:
  virtual ~Database() = default;
  virtual Answer run(const std::string& sql) = 0;
};

Answer runOn(support::Connection& connection, const std::string& sql);

// These give a fresh database, or throw.
std::unique_ptr<Database> openEngine(const support::EngineOptions& engine,
                                     const support::ConnectOptions& connection);
// "$FOLDER" in the string stands for an empty temporary folder.
std::unique_ptr<Database> openOdbc(std::string connectionString);
// The first table goes to the database at the place `first`. `settings` are lines of databases.ini.
std::unique_ptr<Database> openSpread(support::DatabaseServers& servers, int first,
                                     const std::string& settings,
                                     const support::EngineOptions& engine);

}  // namespace sqltest
