// The name under which a service on this machine is known to Kerberos.
#pragma once

#include <string>
#include <string_view>

namespace auth {

// A name with "@" is complete. Any other becomes "name/host@realm", where an empty name is "host",
// and the realm is that of the user's ticket, else the default one. Throws a Failure.
std::string completePrincipal(std::string_view principal);

}  // namespace auth
