// The settings and XA operations that arrive as one text: a keyword, a blank and a value.
#pragma once

#include <string_view>

#include "engine/entry/connection_driver.h"

namespace engine {

// An unknown keyword changes nothing. `statement` may be null. Failures throw.
void runTextCommand(ConnectionDriver& connection, DamStmt* statement, std::string_view command);

// "ST X=1,0a0b,0c/F=0/0/": an operation, an XID, and optionally flags and options, in hexadecimal.
void setXaInfo(DamConn& connection, DamStmt* statement, std::string_view command);

}  // namespace engine
