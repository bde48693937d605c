// libodbcsetup.so, whose one export the installer calls for SQLConfigDataSource. Every FALSE comes
// with a reason for SQLInstallerError.
#pragma GCC visibility push(default)
#include <odbcinst.h>
#pragma GCC visibility pop

#include "odbc/dialogs/setup.h"
#include "odbc/dialogs/window_program.h"

namespace odbc::dialogs {
namespace {

// The sheet only collects values. They are written here, in the caller's configuration mode.
void showSheet(BaseSetup& setup) {
  const auto closed =
      showWindow(setup.sheetRequest(), [&](const Message& values) { return setup.save(values); });
  if (setup.wasSaved()) return;
  if (!closed) {
    throw Refusal(ODBC_ERROR_REQUEST_FAILED,
                  "The dialog cannot be created. It needs a display, and the program odbcdialogs "
                  "beside the driver.");
  }
  throw setup.lastRefusal().value_or(Refusal(ODBC_ERROR_USER_CANCELED, "Cancelled by the user."));
}

// The installer forgets its errors at each call of its own, so this must be the last.
BOOL fail(DWORD code, const char* text) {
  SQLPostInstallerError(code, text);
  return false;
}

}  // namespace
}  // namespace odbc::dialogs

// `window` only says whether the user is to be asked; it is never looked at.
BOOL ConfigDSN(HWND window, WORD request, LPCSTR driver, LPCSTR attributes) {
  using namespace odbc::dialogs;
  try {
    BaseSetup setup(request, driver ? driver : "", attributes);
    if (request == ODBC_REMOVE_DSN)
      setup.remove();
    else if (window)
      showSheet(setup);
    else
      setup.write();
    return true;
  } catch (const Refusal& refusal) {
    return fail(refusal.code, refusal.what());
  } catch (const std::bad_alloc&) {
    return fail(ODBC_ERROR_OUT_OF_MEM, "Memory allocation error.");
  } catch (const std::exception& error) {
    return fail(ODBC_ERROR_GENERAL_ERR, error.what());
  }
}
