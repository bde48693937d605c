// A configuration file in a temporary folder, with the service "Local" and two data sources:
// "Default" on the built-in store and "memory" on the test provider.
#pragma once

#include "platform/file.h"
#include "tests/support/driver/application.h"

namespace stack {

using namespace testdriver;

inline constexpr char kDriver[] = LIBRARY_FOLDER "/libodbcdriver.so";

// The driver manager's settings of this process. It caches them, so a name is written only once.
void addDataSource(const std::string& name, const std::string& lines);

class Site {
 public:
  // `lines` are added to both data sources.
  explicit Site(const std::string& lines = "", const std::string& fileName = "bremdm.ini");

  std::string store(const std::string& keywords = "") const;
  std::string provider(const std::string& keywords = "") const {
    return store("SDSN=memory;" + keywords);
  }

  const platform::TemporaryFolder folder;
  const std::string file;
};

// A connection that must succeed.
struct Connected : Connection {
  explicit Connected(const std::string& text, SQLULEN version = SQL_OV_ODBC3)
      : Connection(Later(), version) {
    EXPECT_EQ(connectTo(text), "ok") << message();
  }
  // Gives the test provider commands.
  void script(const std::string& commands) { run("{CALL SCRIPT('" + commands + "')}"); }
};

// A line for a Site whose keyset-driven cursors know the rows of `t` by their `id`.
inline constexpr char kKeyset[] =
    "DataSourceKeysetName=id\nDataSourceKeysetSize=12\nDataSourceKeysetDataType=SQL_INTEGER";
// Makes the table `t` with the columns `id` and `s`, and four rows.
void fillTable(Connection& connection);

// A copy of the driver with other settings, and so with a log of its own.
struct PrivateDriver {
  PrivateDriver(std::string_view section, std::string_view key, std::string_view value);
  std::string log() const {
    return platform::tryReadFile(folder.pathOf("cvxxxxxx.log")).value_or("");
  }

  const platform::TemporaryFolder folder;
  const std::string path = folder.pathOf("libodbcdriver.so");
};

}  // namespace stack
