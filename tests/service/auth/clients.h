// The ways in which the tests meet the authentication modules: as a client that logs on to a
// service, and as one side of an exchange of tokens.
#pragma once

#include <gmock/gmock.h>

#include "tests/service/session_client.h"

namespace support {

using svclayer::AttributeList;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

enum class Road { kSession, kDriverManager };
inline void PrintTo(Road road, std::ostream* out) {
  *out << (road == Road::kSession ? "Session" : "DriverManager");
}
inline const auto kBothRoads = testing::Values(Road::kSession, Road::kDriverManager);

// Connects to the site and runs a statement. `keywords` are as in a connection string. Gives "ok"
// or "refused", then the text of each diagnostic after " | ".
std::string logOn(Road road, const Site& site, const std::string& keywords,
                  VGSS_Prompt prompt = VGSS_PROMPT_NEVER);

inline auto refusedWith(const std::string& text) {
  return AllOf(StartsWith("refused"), HasSubstr(text));
}

// What the clients have written to their own logs, which have everything switched on.
std::string clientLogs();

// A context of the security layer, over the modules as they are built.
class Peer {
 public:
  explicit Peer(const char* mechanism, const AttributeList& attributes = {});

  // A step takes the token, leaves its own in its place, and returns its status.
  uint32_t initiate(std::string& token, const char* target = nullptr);
  uint32_t accept(std::string& token, const char* principal = nullptr);
  std::string userName(uint32_t bufferSize = 256);
  std::string textOf(uint32_t status, uint32_t bufferSize = 512);
  operator VGSS_Context*() const { return context_.get(); }

  uint32_t minor = 0;

 private:
  void takeOutput(std::string& token, const void* output, uint32_t length);

  svclayer::Owned<VGSS_Context> context_;
};

// The tests' table of mechanisms: the standard ones, "Negotiate", "NTLM" and "OSLogon(Other)".
VGSS_MechTable* mechanismTable();

// Checks that the established context can act as the account, if the process may, and that it is
// refused with `refusal` if not.
void expectImpersonation(Peer& service, const char* account, const char* refusal);

}  // namespace support
