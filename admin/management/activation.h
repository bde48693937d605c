// Activating a configuration: opening its file, or connecting and logging on to its manager, and
// reading the definitions that all later operations need. At an agent, each running service that
// has a profile also gets a link, over which it is monitored and its trace is read.
#pragma once

#include "admin/management/handle.h"

namespace admin {

// Asked when a manager wants a password. To refuse, it throws Failure, with its reasons if it has
// any.
using MAM_CredentialSource = std::function<void(MAM_Credentials&)>;

// `address` is the path of a file, or "host:port". For the local manager it is a port, or empty for
// the agent of the file that the tool's settings name. What was active is closed first, and after a
// failure nothing is active.
void MAM_Activate(MAM_Handle& handle, MAM_Mode mode, const std::string& address,
                  const MAM_CredentialSource& credentials = {});
// Over TLS, trusting what the middleware client trusts.
void MAM_ActivateSecure(MAM_Handle& handle, const std::string& address,
                        const MAM_CredentialSource& credentials);

// One that somebody else has started, or started again, gets its link here. When the service has
// none, this fails with the reasons, as far as there are any, and then `lack`.
MAM_Link& MAM_ServiceConnection_Find(const MAM_Handle& handle, const std::string& service,
                                     MAM_Error lack);
// Gives a running service its link, if it should have one and can. It asks nobody for a password.
void MAM_ServiceConnection_Open(const MAM_Handle& handle, const AttributeList& service,
                                const Entities& profiles);
void MAM_ServiceConnection_Remove(const MAM_Handle& handle, const std::string& service);

}  // namespace admin
