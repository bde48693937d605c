// What connecting needs of the connection's options.
#pragma once

#include "odbc/client/middleware/contexts.h"

namespace odbc::middleware {

// Switches TLS on, with sound settings, or off.
void setTlsDefaults(CCConnContext& connection, bool isOn);

}  // namespace odbc::middleware
