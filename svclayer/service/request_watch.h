// Has an administrator's order to stop a session reach it in the middle of a request. The session's
// own thread is in the engine then, so another one looks at the orders, and cancels as a client
// would. A process has one such thread at most, which sleeps while no request runs.
#pragma once

namespace svclayer {

class BREMCONN;

// One request of a session that can be stopped, while it is served.
class WatchedRequest {
 public:
  explicit WatchedRequest(BREMCONN& connection);
  WatchedRequest(const WatchedRequest&) = delete;
  ~WatchedRequest();

 private:
  friend class RequestWatch;

  BREMCONN& connection_;
  WatchedRequest *previous_ = nullptr, *next_;
};

}  // namespace svclayer
