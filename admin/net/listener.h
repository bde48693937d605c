// The answering side: a Listener accepts connections, speaks the session protocol on each in a
// thread of its own, and hands the bytes of every request to the session's handler. It knows
// nothing of what they mean.
//
//   net::Listener listener({.hosts = {"localhost"}}, [] { return std::make_unique<Echo>(); });
//   listener.start();
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "admin/net/addresses.h"
#include "admin/net/failure.h"
#include "admin/net/tls_context.h"

namespace net {

enum class Refusal : uint32_t {
  kShuttingDown = 5,
  kLoadLimit = 40,
  kNoNewSessions = 41,
  kRefused = 42,
};

// Who is connecting.
struct Peer {
  uint32_t sessionNumber;  // counted from 1
  int socket;              // the listener's; open until `closed` has returned
  SocketAddress localAddress, address;
};

// Serves one session. All calls but `cancel` come from the session's thread, and may use the
// listener, though not stop it.
class SessionHandler {
 public:
  virtual ~SessionHandler() = default;

  // Returns the data of the ACCEPT, or refuses. An exception refuses too.
  using Admission = std::variant<std::string, Refusal>;
  virtual Admission connect(std::string_view data, const Peer& peer) = 0;
  // Returns the reply. An exception aborts the session.
  virtual std::string request(std::string_view data) = 0;
  // The reply has been written: the moment for what would have kept it from the client.
  virtual void replied() {}
  // Asks the running request to end soon. Comes from another thread, perhaps more than once, and
  // only from just before `request` is called until just after it has returned. Must neither wait
  // for the request nor use the listener.
  virtual void cancel() {}
  // Comes once and last after every `connect`, also a refused one, however the session ended.
  virtual void closed() {}
};

struct ListenerSettings {
  // Every address of each is bound; none means all addresses of both families.
  std::vector<std::string> hosts;
  uint16_t port = 0;  // 0: any free one
  std::optional<TlsContext> tls;
  // What a peer has for its TLS handshake and its CONNECT.
  std::chrono::milliseconds connectTime = std::chrono::seconds(30);
  // Offered to clients for both directions; a longer message travels in fragments.
  uint32_t unitSize = INT32_MAX;
};

// Any thread may use it.
class Listener {
 public:
  // Of a new session, in bytes. A larger request aborts it.
  static constexpr size_t kLargestRequest = 64 * 1024;

  // Called on the thread of each new session.
  using HandlerMaker = std::function<std::unique_ptr<SessionHandler>()>;

  // Binds and listens. Throws a Failure with a diagnostic: kPortInUse for a port in use.
  Listener(ListenerSettings settings, HandlerMaker makeHandler);
  ~Listener();  // stops

  uint16_t port() const;
  // Begins to accept connections, on a thread of its own.
  void start();
  // Closes the port, cancels running requests, aborts all sessions as "shut down", and returns
  // when their threads have ended.
  void stop();

  // These two return false when there is no such session.
  // Cancels its running request, drops the reply and aborts it as "killed". Doesn't wait for that.
  bool endSession(uint32_t sessionNumber);
  bool setLargestRequest(uint32_t sessionNumber, size_t bytes);

 private:
  class State;
  std::unique_ptr<State> state_;
};

}  // namespace net
