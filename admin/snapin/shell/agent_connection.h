// How engines reach a manager: a session with an agent or a service, which may be opened at its
// first use and shared, and the holder of an administration handle on it or on a file.
//
// All of it belongs to the window's thread. While a connect waits, the window is painted but takes
// no input, and no timer's work is done.
#pragma once

#include <QString>
#include <functional>
#include <memory>

#include "admin/client/administration.h"

namespace snapin {

using admin::BRADMCLT_Result;
using svclayer::AttributeList;

class Diagnostics;

enum class Progress { kConnecting = 1, kDone = 2, kFetching = 5, kOpening = 7, kLoading = 8 };
using ProgressCallback = std::function<void(Progress state, int percent)>;

class ManagerEngine {
 protected:
  explicit ManagerEngine(ProgressCallback progress) : progress_(std::move(progress)) {}
  void report(Progress state, int percent = 0) const {
    if (progress_) progress_(state, percent);
  }

 private:
  ProgressCallback progress_;
};

struct AgentAddress {
  std::string host;
  std::string port;
  bool isSecure = false;
  uid_t serviceAccount = 0;  // that may be given passwords, beside root and the user's own

  bool operator==(const AgentAddress&) const = default;
};

class AgentConnection {
 public:
  AgentConnection();
  AgentConnection(const AgentConnection&) = delete;
  ~AgentConnection();

  // Closes what it had, connects and logs on: by a method that needs no password if one is offered,
  // else with the user and password of `logon`, else by the logon dialog. `logon` then has what
  // worked. The reasons of a failure are added; a cancelled logon has none.
  bool connect(const AgentAddress& address, AttributeList& logon, Diagnostics& diagnostics);
  // Closes what it had; the next ensureConnected connects, once.
  void setAddress(const AgentAddress& address, const AttributeList& logon);
  // Uses the other's session from now on, also its later ones. The other may end first.
  void share(const AgentConnection& other);
  // A shared session stays open.
  void close();
  // Connects again as it did last, also after `close`. A password that is refused is asked for by
  // the next one.
  bool reconnect(Diagnostics& diagnostics);

  const AgentAddress& address() const;
  // The user and password that worked last, if one was needed.
  const AttributeList& logon() const;
  bool isConnected() const;
  bool isConnectPending() const;
  bool isRemote() const { return isConnected() || isConnectPending(); }
  // The session's number, or 0. A pending connect is made, and its failure shown.
  admin::Connection ensureConnected();
  // Of the session's last request.
  std::optional<admin::ErrorRecord> getLastServerError() const;
  // Whether that says that the session is lost.
  bool isBroken() const;

 private:
  struct Session;
  Session& session() const;

  std::shared_ptr<Session> own_;
};

class AdminHandle {
 public:
  // It is made, and a pending connect with it, when first needed. One that could not be made is
  // closed: its requests answer InvalidHandle.
  admin::BRADMCLT_Admin& getHandle();
  bool isOpen() { return getHandle().kind != admin::BRADMCLT_Admin::Kind::kClosed; }
  AgentConnection& connection() { return connection_; }
  const AgentConnection& connection() const { return connection_; }
  // As Diagnostics::check, for a request on this handle. If that has lost the session, it says
  // so first and closes the handle.
  bool check(BRADMCLT_Result result, Diagnostics& diagnostics);

  // Each of these closes what it had.
  bool openConfigFile(const std::string& path, Diagnostics& diagnostics);
  bool connectRemote(const AgentAddress& address, AttributeList& logon, Diagnostics& diagnostics);
  void shareConnection(const AgentConnection& other);
  void close();

 private:
  bool createRemote(admin::Connection number, Diagnostics& diagnostics);

  AgentConnection connection_;
  admin::BRADMCLT_Admin handle_;
};

}  // namespace snapin
