// A session with a service and the database logon on it: what an ODBC connection, a resource
// manager of the XA switch and a listing of data sources all begin with.
#pragma once

#include <mutex>
#include <optional>

#include "odbc/client/server_diagnostics.h"

namespace odbc::client {

using OptionalText = std::optional<std::u16string>;

// Which service, and how to reach it.
struct SessionOptions {
  OptionalText host, port, serverDataSource;
  OptionalText applicationName;  // else the name of the running program
  OptionalText iiopObjectKey, iiopOperationTarget;
  OptionalText distinguishedName;
  bool usesDirectory = false;  // host and port are a directory's, which knows the service
  bool usesTls = false;
  uint32_t connectTimeout = 0;
};

class Session {
 public:
  Session() = default;
  Session(const Session&) = delete;
  ~Session() { close(); }

  // Connects and authenticates; the mechanism may change `credentials`. `completion` says, as for
  // SQLDriverConnect, whether it may prompt. After a failure the session is still to be closed.
  [[nodiscard]] bool MakeCorvantisConnection(const SessionOptions& options, SQLUSMALLINT completion,
                                             svclayer::AttributeList& credentials);
  [[nodiscard]] bool logOn(const svclayer::AttributeList& credentials);
  // Neither posts anything.
  void logOff();
  void close();

  // Runs `verb`, which answers a Status, and posts what it left on `handle`. The client takes one
  // request of a session at a time, so threads wait here for their turn.
  template <typename Verb>
  [[nodiscard]] bool request(Handle handle, ContextType kind, Verb verb) {
    const std::lock_guard held(requestLock);
    const Status status = verb();
    return status == Status::Success || collectServerDiagnostics(status, handle, kind);
  }
  template <typename Verb>
  [[nodiscard]] bool requestOnLogon(Verb verb) {
    return request(logonNo, ContextType::Logon, verb);
  }
  // Items of the connection or of the logon.
  [[nodiscard]] bool provide(ContextType kind, Direction direction, std::span<CCProvideItem> items);
  [[nodiscard]] bool set(ContextType kind, CCProvideItem item) {
    return provide(kind, Direction::Set, {&item, 1});
  }
  std::optional<int32_t> integer(ConnectionOption id);

  // The answer to one administration request.
  std::optional<CCAdminRecord> administer(AdminVerb subVerb, int32_t entityType,
                                          const svclayer::AttributeList& values = {});
  // Those attributes of the service and of the session's data source.
  std::optional<svclayer::AttributeList> serverAttributes(std::span<const uint32_t> ids);

  Handle sessionNo = 0;
  Handle logonNo = 0;
  int32_t serverVersion = 0;
  std::mutex requestLock;

 private:
  bool sendOptions(const SessionOptions& options);
  bool addMechanisms(svclayer::AttributeList& credentials);

  BRADMCLT_Admin admin_;
};

}  // namespace odbc::client
