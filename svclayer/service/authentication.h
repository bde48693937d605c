// Who is at the other end of a connection. The service has a table of mechanisms, each a plug-in;
// a connection runs the accepting half of one of them until it knows the user.
#pragma once

#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"
#include "svclayer/service/service.h"

namespace svclayer {

class BREMDIAG;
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

// Fills in the mechanisms that the service allows, "Anonymous" when the file names none, and
// completes the Kerberos principal if that is one of them.
void BREMSRVC_HandleAuthMethods(ServiceSettings& settings, Mechanisms& mechanisms,
                                BREMTRACE& trace);

class Authentication {
 public:
  // Complete from the start when the service admits anonymous clients.
  explicit Authentication(BREMSRVC& service);

  bool isComplete() const { return isComplete_; }
  const std::string& user() const { return user_; }

  // Serves one Authenticate. A failure is thrown, and the connection is then as at its start.
  void step(Reader& request, Writer& reply, BREMDIAG& diagnostics);

 private:
  void restart();
  void begin(const std::string& mechanism, const BREMDIAG& diagnostics);
  void complete(BREMDIAG& diagnostics);
  void check(uint32_t status, const BREMDIAG& diagnostics);

  BREMSRVC& service_;
  bool isComplete_ = false;
  std::string user_;
  // Of the exchange that is under way.
  Owned<VGSS_Context> context_;
  uint32_t minor_ = 0;
};

}  // namespace svclayer
