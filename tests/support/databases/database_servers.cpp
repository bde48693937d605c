#include "tests/support/databases/database_servers.h"

#include <grp.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>
#include <utility>

#include "tools/sqltest/database.h"

// MariaDB's driver doesn't guard a statement's diagnostics, nor a lock of its own, while another
// thread cancels. PostgreSQL's sets the locale of the whole process while it connects.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libmaodbc.so\nmutex:libmaodbc.so\nrace:psqlodbcw.so\n";
}

namespace support {
namespace {

// Each release of Debian has another version, in a folder of its own.
std::string postgresPrograms() {
  for (const auto& version : std::filesystem::directory_iterator("/usr/lib/postgresql"))
    if (exists(version.path() / "bin/postgres")) return version.path() / "bin/";
  throw std::runtime_error("PostgreSQL isn't installed");
}

constexpr std::chrono::seconds kPatience(120);

void end(pid_t& server, int signal) {
  if (!server) return;
  kill(server, signal);
  waitpid(std::exchange(server, 0), nullptr, 0);
}

void run(const std::string& connectString, const std::vector<std::string>& statements) {
  const auto database = sqltest::openOdbc(connectString);
  for (const std::string& sql : statements) {
    if (const auto error = database->run(sql).error) throw std::runtime_error(sql + ": " + *error);
  }
}

// Makes the table in which MariaDB keeps procedures, by the first of its own scripts for a new
// server. The rest of that takes longer, and no test needs it.
std::string mariaProcedures() {
  const std::string older = "/usr/share/mysql/mysql_system_tables.sql";  // until Debian 12
  const std::string script = platform::readFile(
      std::filesystem::exists(older) ? older : "/usr/share/mariadb/mariadb_system_tables.sql");
  const std::string start = "CREATE TABLE IF NOT EXISTS ";
  const size_t at = script.find(start + "proc ");
  if (at == script.npos) throw std::runtime_error("MariaDB's script makes no table proc");
  std::string statement = script.substr(at, script.find(";\n", at) - at);
  return statement.insert(start.size(), "mysql.");
}

}  // namespace

DatabaseServers::DatabaseServers() {
  try {
    start();
  } catch (const std::exception& error) {
    stop();
    throw std::runtime_error(error.what() + ("\n" + platform::readFile(folder_.pathOf("log"))));
  }
}

void DatabaseServers::start() {
  const std::string& folder = folder_.path();
  folder_.write("log", "");
  folder_.write("lite.db", "");
  std::filesystem::create_directory(folder + "/maria");
  if (const passwd* nobody = geteuid() == 0 ? getpwnam("nobody") : nullptr) {
    for (const std::string& path : {folder, folder + "/maria"}) {
      if (chown(path.c_str(), nobody->pw_uid, nobody->pw_gid) != 0)
        throw std::runtime_error("cannot hand over " + path);
    }
  }
  maria_ = spawn({"/usr/sbin/mariadbd", "--no-defaults", "--skip-grant-tables", "--skip-networking",
                  "--datadir=" + folder + "/maria", "--socket=" + folder + "/maria.socket",
                  "--tmpdir=" + folder, "--innodb-log-file-size=8M", "--innodb-use-native-aio=0",
                  "--innodb-flush-log-at-trx-commit=0", "--character-set-server=utf8mb4",
                  "--collation-server=utf8mb4_nopad_bin"});
  const std::string postgres = postgresPrograms();
  int status = 0;
  waitpid(spawn({postgres + "initdb", "-D", folder + "/pg", "-A", "trust", "-U", "test", "-E",
                 "UTF8", "--locale=C", "--no-sync"}),
          &status, 0);
  if (status != 0) throw std::runtime_error("initdb has failed");
  postgres_ = spawn({postgres + "postgres", "-D", folder + "/pg", "-k", folder, "-h", "", "-F",
                     "-c", "jit=off", "-c", "dynamic_shared_memory_type=mmap"});

  const std::string mariaAlone = "Driver=libmaodbc.so;User=test;Socket=" + folder + "/maria.socket";
  awaitConnection(mariaAlone, maria_);
  run(mariaAlone, {"CREATE DATABASE test", "CREATE DATABASE mysql", mariaProcedures()});
  awaitConnection(connectString("pg"), postgres_);
}

void DatabaseServers::stop() {
  end(postgres_, SIGQUIT);
  end(maria_, SIGKILL);
}

void DatabaseServers::kill(const std::string& name) {
  name == "pg" ? end(postgres_, SIGQUIT) : end(maria_, SIGKILL);
}

void DatabaseServers::suspendPostgresLogons(bool suspended) {
  ::kill(postgres_, suspended ? SIGSTOP : SIGCONT);
}

pid_t DatabaseServers::spawn(const std::vector<std::string>& command) const {
  std::vector<char*> arguments;
  for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);
  const std::string log = folder_.pathOf("log");
  const passwd* nobody = geteuid() == 0 ? getpwnam("nobody") : nullptr;
  const pid_t child = fork();
  if (child < 0) throw std::runtime_error("cannot start " + command.front());
  if (child > 0) return child;

  const int output = open(log.c_str(), O_WRONLY | O_APPEND);
  const bool ready = dup2(output, STDOUT_FILENO) >= 0 && dup2(output, STDERR_FILENO) >= 0 &&
                     (!nobody || (setgroups(0, nullptr) == 0 && setgid(nobody->pw_gid) == 0 &&
                                  setuid(nobody->pw_uid) == 0)) &&
                     chdir(folder_.path().c_str()) == 0 && prctl(PR_SET_PDEATHSIG, SIGQUIT) == 0;
  if (ready) execv(arguments.front(), arguments.data());
  _exit(EXIT_FAILURE);
}

void DatabaseServers::awaitConnection(const std::string& connectString, pid_t server) const {
  for (const auto start = std::chrono::steady_clock::now();;) {
    try {
      return run(connectString, {});
    } catch (const std::runtime_error&) {
      siginfo_t ended{};
      waitid(P_PID, server, &ended, WEXITED | WNOHANG | WNOWAIT);
      if (ended.si_pid || std::chrono::steady_clock::now() - start > kPatience) throw;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

std::string DatabaseServers::connectString(const std::string& name) const {
  const std::string& folder = folder_.path();
  if (name == "pg") {
    return "Driver=psqlodbcw.so;Username=test;Database=postgres;UseDeclareFetch=1;Fetch=1000;"
           "Servername=" +
           folder;
  }
  // Option 2 counts the rows that an UPDATE finds, not those that it changes.
  if (name == "maria")
    return "Driver=libmaodbc.so;User=test;Database=test;Option=2;Socket=" + folder +
           "/maria.socket";
  return "Driver=libsqlite3odbc.so;SyncPragma=OFF;Database=" + folder + "/lite.db";
}

std::string DatabaseServers::sections(const std::string& lines) const {
  std::string text;
  for (const std::string name : kNames)
    text += "[Database " + name + "]\nConnect=" + connectString(name) + "\n" + lines + "\n";
  return text;
}

void DatabaseServers::execute(const std::string& name,
                              const std::vector<std::string>& statements) const {
  run(connectString(name), statements);
}

void DatabaseServers::clear() {
  execute("pg", {"DROP SCHEMA public CASCADE", "CREATE SCHEMA public"});
  execute("maria", {"DROP DATABASE test", "CREATE DATABASE test"});
  std::filesystem::remove(folder_.pathOf("lite.db"));
  folder_.write("lite.db", "");
}

}  // namespace support
