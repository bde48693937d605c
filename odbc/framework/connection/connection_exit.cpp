// Finding the site's connection-exit functions and calling them around a connect.
#include "odbc/framework/connection/connection_exit.h"

#include "platform/library.h"

namespace odbc {
namespace {

using ExitText = SQLWCHAR*;
using ExitLength = SQLSMALLINT;
using ConnectEnter = SQLRETURN(SQLHDBC, ExitText, ExitLength, ExitText, ExitLength, ExitText,
                               ExitLength, ExitText*, ExitLength*, ExitText*, ExitLength*,
                               ExitText*, ExitLength*);
using ConnectExit = SQLRETURN(ExitText, ExitLength, ExitText, ExitLength, ExitText, ExitLength);
using DriverConnectEnter = SQLRETURN(SQLHDBC, SQLHWND, ExitText, ExitLength, ExitText, ExitLength,
                                     SQLUSMALLINT, ExitText*, ExitLength*, SQLUSMALLINT*);
using DriverConnectExit = SQLRETURN(ExitText, ExitLength);

// Null when the library or the function is missing; the next call looks again.
template <typename Function>
Function* findExit(bool allowed, const char* name) noexcept {
  Function* function = nullptr;
  guarded([&] {
    if (!allowed) return true;
    platform::Library library = platform::Library::load("libconnexit.so");
    if (!library) library = platform::Library::load("connexit.so");
    if (!library) return true;
    library.pin();
    function = library.find<Function>(name);
    return true;
  });
  return function;
}

BaseInStringW input(WideArgument argument) { return {argument.text, argument.length}; }

}  // namespace

ReturnCode connectThroughExit(bool allowed, BaseConnection& connection, WideArgument dataSource,
                              WideArgument user, WideArgument password) {
  auto* enter = findExit<ConnectEnter>(allowed, "SQLConnectW_Enter");
  auto* exit = enter ? findExit<ConnectExit>(allowed, "SQLConnectW_Exit") : nullptr;
  if (exit) {
    const SQLRETURN verdict =
        enter(&connection, dataSource.text, dataSource.length, user.text, user.length,
              password.text, password.length, &dataSource.text, &dataSource.length, &user.text,
              &user.length, &password.text, &password.length);
    if (!SQL_SUCCEEDED(verdict)) return ReturnCode(verdict);
  }
  const ReturnCode result = connection.connect(input(dataSource), input(user), input(password));
  if (exit) {
    exit(dataSource.text, dataSource.length, user.text, user.length, password.text,
         password.length);
  }
  return result;
}

ReturnCode driverConnectThroughExit(bool allowed, BaseConnection& connection, SQLHWND window,
                                    WideArgument text, BaseOutString completed,
                                    SQLUSMALLINT completion) {
  auto* enter = findExit<DriverConnectEnter>(allowed, "SQLDriverConnectW_Enter");
  auto* exit = enter ? findExit<DriverConnectExit>(allowed, "SQLDriverConnectW_Exit") : nullptr;
  if (exit) {
    // It knows wide buffers only.
    const bool wide = kvIsUtf16(completed.codePage);
    const SQLRETURN verdict = enter(&connection, window, text.text, text.length,
                                    wide ? reinterpret_cast<ExitText>(completed.buffer) : nullptr,
                                    wide ? completed.bufferLength / 2 : 0, completion, &text.text,
                                    &text.length, &completion);
    if (!SQL_SUCCEEDED(verdict)) return ReturnCode(verdict);
  }
  const ReturnCode result = connection.driverConnect(window, input(text), completed, completion);
  if (exit) exit(text.text, text.length);
  return result;
}

}  // namespace odbc
