// A site may have the arguments of SQLConnectW and SQLDriverConnectW pass through a library of its
// own, "connexit", which can replace them or refuse the connection. A driver uses it only when it
// is built with ALLOW_CONNECTION_EXIT, and only when the library has both functions of a pair.
#pragma once

#include "odbc/framework/connection/connection.h"

namespace odbc {

struct WideArgument {
  SQLWCHAR* text = nullptr;
  SQLSMALLINT length = 0;
};

ReturnCode connectThroughExit(bool allowed, BaseConnection& connection, WideArgument dataSource,
                              WideArgument user, WideArgument password);
ReturnCode driverConnectThroughExit(bool allowed, BaseConnection& connection, SQLHWND window,
                                    WideArgument text, BaseOutString completed,
                                    SQLUSMALLINT completion);

}  // namespace odbc
