// A small client of the engine's function table. It meets libsqlengine.so as any host does, and
// turns every failure into an exception that carries the engine's messages.
//
//   support::ScratchDatabase database;
//   database.execute("CREATE TABLE t (a INTEGER, b VARCHAR(9))");
//   EXPECT_THAT(database.rows("SELECT * FROM t"), ElementsAre("1|one", "2|NULL"));
//   EXPECT_EQ(database.errorOf("SELECT * FROM u").sqlState, "42S02");
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"
#include "sqlengine.h"

namespace support {

// `what` has one line for each error: SQLSTATE and message. The members are the first error's.
struct EngineError : std::runtime_error {
  using runtime_error::runtime_error;
  std::string sqlState;
  int32_t nativeError = 0;
  std::string message;
  int count = 0;
};

struct EngineOptions {
  SqlEngineConfig config = SQL_ENGINE_CONFIG_DEFAULTS;
  std::string cacheFolder;  // switches the disk cache on
  std::string providerModule;
  std::string configurationFile;
  std::string traceFile;
  int traceOption = 0;
};

// A started environment. Its connections must go first.
class Engine {
 public:
  explicit Engine(const EngineOptions& options = {});
  Engine(const Engine&) = delete;
  ~Engine();

  const LfdsFunctionTable& api() const { return api_; }
  LfdsEnv* handle() const { return handle_; }
  bool hasProviderModule() const { return hasProviderModule_; }

  // Throws the errors of the handles unless `status` is LFDS_SUCCESS.
  void check(LFDS_STATUS status, LfdsConn* connection = nullptr,
             LfdsStmt* statement = nullptr) const {
    if (status != LFDS_SUCCESS) throw takeErrors(connection, statement);
  }

 private:
  friend class Connection;
  EngineError takeErrors(LfdsConn* connection, LfdsStmt* statement) const;

  LfdsFunctionTable api_{};
  LfdsEnv* handle_ = nullptr;
  bool hasProviderModule_;
  std::string traceFile_;  // its connections trace there too
  int traceOption_ = 0;
};

struct ConnectOptions {
  std::string folder;
  std::string user;
  std::string password;
  std::string properties;
  std::string customProperties;
  std::string provider;  // empty: the engine's module if it has one, else the built-in store
  bool withSchemaFiles = false;  // without them the engine keeps no views beside a dynamic schema
};

class Connection {
 public:
  Connection(const Engine& engine, const ConnectOptions& options);
  Connection(const Connection&) = delete;
  ~Connection();

  // Returns the number of rows changed.
  int64_t execute(std::string_view sql);
  // Each row as its values with "|" between them; NULL is "NULL".
  std::vector<std::string> rows(std::string_view sql);
  // Runs a statement to its end. Without a failure the error has no SQLSTATE and no text.
  EngineError errorOf(std::string_view sql);

  const Engine& engine() const { return engine_; }
  LfdsConn* handle() const { return handle_; }

 private:
  const Engine& engine_;
  LfdsConn* handle_ = nullptr;
};

class Statement {
 public:
  explicit Statement(Connection& connection);
  // Prepares it.
  Statement(Connection& connection, std::string_view sql);
  Statement(const Statement&) = delete;
  ~Statement();

  void prepare(std::string_view sql);
  // Markers count from 0. Values are given as narrow text, and last for one execution.
  void bind(int marker, std::optional<std::string_view> value, int16_t type = LFDS_TYPE_VARCHAR);
  // Closes the last result, and returns the row count.
  int64_t execute();
  // Without preparing it, as most programs do.
  int64_t execute(std::string_view sql);

  int columnCount() const;
  bool fetch();
  // Appends a value of the current row; false, and nothing, for NULL. Floating-point numbers get
  // the fewest digits that tell them apart, dates are ISO 8601, and bytes are 0x and hex digits.
  bool appendValue(int column, std::string& text) const;
  // The rows that are left, as Connection::rows gives them.
  std::vector<std::string> rows();

  void check(LFDS_STATUS status) const { engine_.check(status, connection_, handle_); }
  LfdsStmt* handle() const { return handle_; }

 private:
  void closeCursor();

  const Engine& engine_;
  const LfdsFunctionTable& api_;
  LfdsConn* connection_;
  LfdsStmt* handle_ = nullptr;
  bool executed_ = false;
};

struct ScratchFolderAndEngine {
  platform::TemporaryFolder folder;
  Engine started;
};

// A connection to an empty temporary folder, with an engine of its own.
class ScratchDatabase : private ScratchFolderAndEngine, public Connection {
 public:
  explicit ScratchDatabase(const EngineOptions& options = {}, ConnectOptions connect = {})
      : ScratchFolderAndEngine{{}, Engine(options)},
        Connection(started, (connect.folder = folder.path(), connect)) {}

  using ScratchFolderAndEngine::folder;
};

}  // namespace support
