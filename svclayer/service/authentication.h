// Who is at the other end of a connection. The service has a table of mechanisms, each a plug-in;
// a connection runs the accepting half of one of them until it knows the user.
//
// Over the network nobody is anonymous. Only root and the process's own account are admitted there,
// and administrators whom the lists of users and groups name. Inside an application empty lists
// admit everyone.
#pragma once

#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"
#include "svclayer/service/service.h"

namespace svclayer {

class BREMCONN;
class Reader;
class Writer;

// The Mechanism sections of the file or, when it has none, the modules beside this library. A
// module is loaded when a client first asks for it.
class Mechanisms {
 public:
  explicit Mechanisms(const Settings& service);
  VGSS_MechTable* table() const { return table_.get(); }

 private:
  struct RootEnder {
    void operator()(CNTXT_Context* root) const { CNTXT_Exit(root, true, nullptr); }
  };
  std::unique_ptr<CNTXT_Context, RootEnder> root_;
  Owned<VGSS_MechTable> table_;
};

// Fills in who may get in: clients by "Anonymous" and administrators by "integrated_os" where the
// file names no mechanism. Completes a Kerberos principal if that mechanism is allowed.
void BREMSRVC_HandleAuthMethods(ServiceSettings& settings, Mechanisms& mechanisms,
                                BREMTRACE& trace);

class Authentication {
 public:
  explicit Authentication(BREMCONN& connection);
  Authentication(const Authentication&) = delete;

  // To be called after the handshake. Completes at once for a client that needs to prove nothing:
  // one whose account is admitted, or in the process an anonymous one.
  void start();

  bool isComplete() const { return !mechanism_.empty(); }
  const std::string& user() const { return user_; }
  // Throws when the service's present settings would not let the client in as it came.
  void confirm() const;

  // Adds the mechanisms or the principal that attribute `id` offers this client. Throws when there
  // is no mechanism to offer.
  void describe(uint32_t id, AttributeList& answer) const;
  // Serves one Authenticate. A failure is thrown, and the connection is then as at its start.
  void step(Reader& request, Writer& reply);
  // Traces a failed attempt to log on. After five wrong credentials no more are taken.
  void noteFailure(const std::string& user, const std::string& reason, bool counts);

 private:
  const AccessRules& rulesIn(const ServiceSettings& settings) const;
  bool admits(const AccessRules& rules, const std::string& user, std::optional<uid_t> id) const;
  bool admitsOwnAccount(const AccessRules& rules) const;
  std::optional<uid_t> ownAccount() const;
  void checkAttempts() const;
  void awaitTurn() const;

  void restart();
  void begin(const std::string& mechanism);
  void complete();
  void check(uint32_t status);
  void announce() const;

  BREMCONN& connection_;
  // By which it was completed; else empty.
  std::string mechanism_;
  std::string user_;
  int failures_ = 0;
  // Of the exchange that is under way.
  std::string attemptedMechanism_, attemptedUser_;
  Owned<VGSS_Context> context_;
  uint32_t minor_ = 0;
  const VGSS_Admission admission_;
};

}  // namespace svclayer
