// For the tests of the manager: a folder with an agent and a service, their processes, and a tool
// that speaks the four verbs of administration by hand.
#pragma once

#include <map>

#include "admin/net/tls_context.h"
#include "svclayer/config/administration.h"
#include "svclayer/events/event_log.h"
#include "svclayer/runtime/buffer_pool.h"
#include "tests/service/session_client.h"

namespace support {

// One of our programs, or any by its whole path, with pipes for its input and both its outputs.
// Killed at its end.
class Program {
 public:
  explicit Program(std::vector<std::string> command);
  Program(const Program&) = delete;
  ~Program();

  // Without its line end; empty at the end of the output.
  std::string readLine();
  // Closes its input, and gives the rest of its output when it has ended.
  std::string readAll();
  std::string ask(const std::string& line);
  void signal(int number) const;
  // Closes its input and returns its exit status.
  int wait();

 private:
  pid_t process_ = 0;
  int input_ = -1, output_ = -1;
};

// Sets variables for the programs that are started while it lives.
struct Variables {
  Variables(std::map<std::string, std::string> given) : values(std::move(given)) {
    for (const auto& [name, value] : values) setenv(name.c_str(), value.c_str(), 1);
  }
  ~Variables() {
    for (const auto& [name, value] : values) unsetenv(name.c_str());
  }
  std::map<std::string, std::string> values;
};

// PAM is the real one; pam_wrapper makes it read a service file that knows just this password.
class TestPassword {
 public:
  TestPassword(const std::string& account, const std::string& password);
  // It holds for the programs that `start` starts, for as long as this lives.
  void whileInForce(const std::function<void()>& start) const;

 private:
  platform::TemporaryFolder services_, accounts_;
};

// A port of the loopback address on which nobody listens just now.
std::string freePort();

// lfservice, once it listens.
struct ServiceProcess : Program {
  ServiceProcess(const std::string& file, const std::string& name);
  std::string address;
};

struct Installation {
  // "Agent" and "Local", each on a free port and with these further lines. The mechanism "Riddle"
  // takes any user who answers "open sesame".
  explicit Installation(const std::string& agent = "", const std::string& local = "");
  // Stops what was started detached.
  ~Installation();

  // Runs a command on the file; throws when it fails.
  void lfcla(const std::string& command) const;
  ServiceProcess start(const std::string& name) const { return {file, name}; }
  Program application() const;
  bool isActive(const char* service) const;
  // The numbers of the events in the service's trace file, from the oldest.
  std::vector<int32_t> traced(const std::string& service, const char* filter) const;

  platform::TemporaryFolder folder;
  std::string file;
};

struct NetworkClient {
  NetworkClient();
  ~NetworkClient() { SESMGR_Destroy(sessions, nullptr); }
  svclayer::BufferPool pool;
  SESMGR_Manager* sessions = nullptr;
};

// A session over TCP.
struct Remote : NetworkClient, Session {
  static constexpr int32_t kOdbcClient = 1;
  Remote(const std::string& address, int32_t clientType, const net::TlsContext* tls = nullptr);

  // The texts of attribute `id` that sub-verb 106 gives.
  std::vector<std::string> offered(uint32_t id);
  // Throws a Refusal when the service doesn't take the answer, or the user.
  void solveRiddle(const std::string& user, const std::string& answer);
  // Fills in the answers, and returns the position of the record that failed, or 0.
  int32_t admin(std::span<BRADM_AdminRecord> records);
  // One record; throws a Refusal when it fails.
  BRADM_AdminRecord admin(AdminVerb subVerb, int32_t type = 0, svclayer::AttributeList keys = {},
                          svclayer::AttributeList values = {});
  // The record's result code.
  AdminResult manage(ManagementVerb subVerb, const std::string& service, int32_t event = 0,
                     const svclayer::AttributeList& attributes = {});
  // For each node below `path`, by its path from there: its attributes as "id=value" with blanks
  // between them. Empty when there is no such node.
  std::map<std::string, std::string> tree(const std::string& path);
  // Of the oldest or the next events of a service's trace.
  std::vector<BREV_Event> events(const std::string& service, EventLogVerb subVerb, uint32_t count,
                                 const std::string& filter);
};

struct Tool : Remote {
  explicit Tool(const std::string& address) : Remote(address, kAdministrationClientType) {}
};

// Waits for it, but not for ever.
bool eventually(const std::function<bool()>& condition);

}  // namespace support
