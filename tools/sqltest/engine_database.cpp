// Scripts on the engine's function table.
#include "tests/support/engine_client.h"
#include "tools/sqltest/database.h"

namespace sqltest {
namespace {

// Runs a script's SQL on the engine: the class keeps one scratch database for as long as it lives
// and hands each statement to runOn, which works on any support::Connection. An EngineError thrown
// while the statement is made, executed or fetched becomes the answer's error text. Other
// exceptions go through to the caller.
class EngineDatabase final : public Database {
 public:
  EngineDatabase(const support::EngineOptions& engine, const support::ConnectOptions& connection)
      : database_(engine, connection) {}

  Answer run(const std::string& sql) override { return runOn(database_, sql); }

 private:
  support::ScratchDatabase database_;
};

}  // namespace

Answer runOn(support::Connection& connection, const std::string& sql) {
  Answer answer;
  try {
    support::Statement statement(connection, sql);
    answer.rowsChanged = statement.execute();
    answer.columnCount = statement.columnCount();
    // Without columns there is nothing to fetch, so the loop ends before the first fetch.
    while (answer.columnCount && statement.fetch()) {
      for (size_t column = 0; column < answer.columnCount; ++column) {
        auto& value = answer.values.emplace_back("");
        // The value starts as an empty string for appendValue to fill; a false return makes it
        // nullopt, which stands for NULL.
        if (!statement.appendValue(column, *value)) value.reset();
      }
    }
  } catch (const support::EngineError& error) {
    answer.error = error.what();
  }
  return answer;
}

std::unique_ptr<Database> openEngine(const support::EngineOptions& engine,
                                     const support::ConnectOptions& connection) {
  return std::make_unique<EngineDatabase>(engine, connection);
}

}  // namespace sqltest
