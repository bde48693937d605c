// The library is the one that DialogDll names in the driver's section of odbcinst.ini, else
// liblogondlg.so; it is looked for beside the driver first.
#include "odbc/client/logon_dialog.h"

#include "odbc/base/profile.h"
#include "platform/library.h"

namespace odbc::client {

bool loadDialogLibrary(SQLHWND window, LogonDialogParams& block, const char* entry) {
  std::string name = "logondlg";
  if (const OptionalText driver = block.driverName.load())
    name = bosGetProfileStringA(platform::toUtf8(*driver), "DialogDll", name, "ODBCINST.INI");
  name = platform::sharedLibraryName(name);
  if (name.find_first_of("/.") == name.npos) name = "lib" + name + ".so";

  const auto library = platform::Library::loadFrom(platform::ownLibraryFolder(), name);
  auto* dialog = library ? library.find<int32_t(SQLHWND, LogonDialogParams*)>(entry) : nullptr;
  if (!dialog) return postFailure(SqlState::kHY000, kNoDialogLibrary);
  return dialog(window, &block) == 0 || postFailure(SqlState::kHY000, message::kDialogFailed);
}

}  // namespace odbc::client
