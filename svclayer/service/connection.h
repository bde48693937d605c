// A connection turns the bytes of requests into the bytes of replies, and knows nothing of how they
// travel. It owns its logons and statements, which the client names by number. One thread at a time
// uses it; only `interrupt` may come from another.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "svclayer/service/authentication.h"
#include "svclayer/service/hosted_service.h"
#include "svclayer/service/service.h"
#include "svclayer/service/session_events.h"
#include "svclayer/service/statement.h"

namespace svclayer {

class Monitor;
class TraceReader;

// Thrown in place of a reply once an administrator has stopped the session.
struct SessionStopped : std::exception {};

// What the connection of an administration tool keeps between its requests.
struct Administration {
  // The model with the changes that it hasn't saved.
  std::optional<BREMDM_Handle> changedModel;
  // The trace that it reads: whether it was named by its path, that name, and the cursor.
  std::shared_ptr<TraceReader> trace;
  std::pair<bool, std::string> traceName;
  uint64_t tracePosition = 0;
  bool hasAskedToStop = false;
};

class BREMCONN {
 public:
  // Inside an application there is neither a peer nor a monitor.
  explicit BREMCONN(std::shared_ptr<BREMSRVC> service, std::optional<RemotePeer> peer = {},
                    Monitor* monitor = nullptr);
  // Frees the statements, then ends the logons as those of a lost client.
  ~BREMCONN();

  // Answers the packet that opens a session. Throws ServiceError to refuse it.
  void handshake(STRM_Stream& request, STRM_Stream& reply);
  // Answers any other packet, however faulty. Throws SessionStopped, and else only when not even
  // that can be said.
  void serve(STRM_Stream& request, STRM_Stream& reply);
  // Cancels the engine call of the request that is being served. False when there is no request.
  bool interrupt();
  bool isServing() const { return isServing_; }
  // The engine hears only of an interrupt that meets one of its calls. This throws for any since
  // the start of the current request, and belongs before each call that may take long.
  void checkInterrupt() const {
    if (wasInterrupted_) BREMERROR_Raise(message::kCancelled);
  }

  // These throw ServiceError for a number that is not in use, or when none is left.
  uint16_t addLogon(std::unique_ptr<BREMLOGON> logon);
  BREMLOGON& logon(uint32_t number);
  // Frees the logon's statements and hands it over.
  std::unique_ptr<BREMLOGON> takeLogon(uint32_t number);
  uint16_t openStatement(BREMLOGON& logon);
  BREMSTMT& statement(uint32_t number);
  // Does nothing when there is no such statement.
  void closeStatement(uint32_t number);
  bool hasLogons() const;

  // A tool comes over the network, and is an administrator once it has authenticated.
  bool isAdministrationTool() const {
    return peer && clientType == protocol::kAdministrationClientType;
  }
  bool isAdministrator() const { return isAdministrationTool() && authentication.isComplete(); }
  std::string address() const { return peer ? peer->address : "localhost"; }

  const std::shared_ptr<BREMSRVC> service;
  const std::optional<RemotePeer> peer;
  Monitor* const monitor;
  SessionEvents events;
  BREMTRACE trace;
  const uint32_t number;
  Administration administration;
  BREMDIAG diagnostics;
  Authentication authentication;

  // What the client has said about itself.
  int32_t level = 0;
  int32_t clientType = 0;
  std::string dataSourceName = "Default";
  std::string applicationName;
  // Texts travel in UTF-16 from the request after the first successful Logon on.
  bool hasLoggedOn = false;

 private:
  bool hasStarted_ = false;
  std::atomic<bool> isServing_ = false;
  std::atomic<bool> wasInterrupted_ = false;
  // For the texts of attribute lists, once the wire is in UTF-16.
  Owned<TransliterationHandle> transliterator_;
  // Held to change the list of logons, and by `interrupt` to walk it.
  std::mutex logonsMutex_;
  // An object's number is its place plus 1; a free place is null.
  std::vector<std::unique_ptr<BREMLOGON>> logons_;
  std::vector<std::unique_ptr<BREMSTMT>> statements_;
};

}  // namespace svclayer
