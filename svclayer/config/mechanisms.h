// The mechanisms by which clients get in, as ServiceAuthMethods lists them. Whoever is admitted by
// one that asks for nothing never gets to the others, which few expect who add a password.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text.h"

namespace svclayer {

// Those of a file that has no Mechanism sections.
constexpr char kAnonymousMechanism[] = "Anonymous";
constexpr char kKerberosMechanism[] = "Kerberos";
constexpr const char* kPasswordMechanisms[] = {"OSLogon(Uid,Pwd)", "OSLogon(Uid,Pwd,Npwd)",
                                               "OSLogon(Huid,Hpwd)", "OSLogon(Huid,Hpwd,Npwd)"};
// The start functions of the modules that know them.
constexpr char kAnonymousRoutine[] = "CVGSS_Anonymous_Init";
constexpr char kKerberosRoutine[] = "CVGSS_Sspi_Init";
constexpr char kPasswordRoutine[] = "CVGSS_OSLogon_Init";
// Needs no module: the service sees itself which account is at the other end.
constexpr char kIntegratedMechanism[] = "integrated_os";

inline bool asksForNothing(std::string_view mechanism) {
  return platform::equalsIgnoreCase(mechanism, kAnonymousMechanism) ||
         platform::equalsIgnoreCase(mechanism, kIntegratedMechanism);
}

// What the administrator of a service with these should know; mostly nothing.
inline std::string warningAbout(std::vector<std::string> mechanisms) {
  std::erase(mechanisms, "");
  const auto open = std::ranges::find_if(mechanisms, asksForNothing);
  const auto asking = std::ranges::find_if_not(mechanisms, asksForNothing);
  if (open == mechanisms.end() || asking == mechanisms.end()) return {};
  return "ServiceAuthMethods has " + *open + " beside " + *asking +
         ", so whoever the lists of users and groups admit is asked for nothing. Without lists, "
         "that is everybody.";
}

}  // namespace svclayer
