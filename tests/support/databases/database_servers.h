// Private servers of PostgreSQL and MariaDB and a file of SQLite, in a temporary folder and on Unix
// sockets only. Started by root they run as nobody. They end with this object, or with its thread.
#pragma once

#include <sys/types.h>

#include <array>
#include <string>
#include <vector>

#include "platform/file.h"

namespace support {

class DatabaseServers {
 public:
  static constexpr std::array<const char*, 3> kNames = {"pg", "maria", "lite"};

  // Returns when all three answer, or throws with the server's log.
  DatabaseServers();
  DatabaseServers(const DatabaseServers&) = delete;
  ~DatabaseServers() { stop(); }

  // For the database's own driver. PostgreSQL's fetches through a cursor.
  std::string connectString(const std::string& name) const;
  // The sections of databases.ini for all three, each with these further lines.
  std::string sections(const std::string& lines = "") const;
  // Runs statements through the database's own driver; throws if one fails.
  void execute(const std::string& name, const std::vector<std::string>& statements) const;
  // Drops every table.
  void clear();
  // Ends a server as a crash would.
  void kill(const std::string& name);
  // Leaves those who connect to PostgreSQL without an answer. Its other sessions go on.
  void suspendPostgresLogons(bool suspended);

 private:
  void start();
  void stop();
  pid_t spawn(const std::vector<std::string>& command) const;
  void awaitConnection(const std::string& connectString, pid_t server) const;

  platform::TemporaryFolder folder_;
  pid_t postgres_ = 0, maria_ = 0;
};

}  // namespace support
