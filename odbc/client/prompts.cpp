// The library is the one that DialogDll names in the driver's section of odbcinst.ini, else
// liblogondlg.so; it is looked for beside the driver first.
#include "odbc/client/prompts.h"

#include "odbc/base/profile.h"
#include "odbc/client/server_diagnostics.h"
#include "platform/library.h"

namespace odbc::client {
namespace {

// Runs functions of a separately loaded dialog library on behalf of the driver. Both callers load
// the library for each call, look up one export by name, and treat a missing library like a
// missing export. The looked-up function is called only while the local library object lives. A
// logon dialog that does not run ends in a posted diagnostic, whereas the error boxes post nothing
// and tell the outcome by their result.
platform::Library dialogLibraryOf(std::u16string_view driverName) {
  std::string name = "logondlg";
  if (!driverName.empty())
    name = bosGetProfileStringA(platform::toUtf8(driverName), "DialogDll", name, "ODBCINST.INI");
  name = platform::sharedLibraryName(name);
  // A name that still has neither a slash nor a dot counts as bare, so "logondlg" becomes
  // "liblogondlg.so"; a path or a name with a suffix stays.
  if (name.find_first_of("/.") == name.npos) name = "lib" + name + ".so";
  return platform::Library::loadFrom(platform::ownLibraryFolder(), name);
}

}  // namespace

bool loadDialogLibrary(SQLHWND window, LogonDialogParams& block, const char* entry,
                       std::string_view keywords) {
  const auto library = dialogLibraryOf(block.driverName.load().value_or(u""));
  auto* dialog = library ? library.find<DialogFunction>(entry) : nullptr;
  if (!dialog) return postFailure(SqlState::kHY000, kNoDialogLibrary, keywords);
  return dialog(window, &block) == kDialogShown ||
         postFailure(SqlState::kHY000, kNoDialog, keywords);
}

ErrorBoxes showConnectErrors(SQLHWND window, std::u16string_view driverName,
                             const KvErrorList& errors, size_t first) {
  const auto library = dialogLibraryOf(driverName);
  auto* show = library ? library.find<MessageBoxFunction>("DoMessageBox") : nullptr;
  ErrorBoxes outcome = ErrorBoxes::kNotShown;
  // Without the export the body never runs, so the answer is kNotShown, as it is for a list with
  // nothing but warnings from `first` on.
  for (size_t index = first; show && index < errors.size(); ++index) {
    const KvError& error = *errors.at(index);
    if (error.isWarning()) continue;
    int32_t cancelled = 0;
    if (show(window, errorCaption(error.getText(), error.nativeCode).c_str(),
             withVendorPrefix(error.getText()).c_str(), &cancelled) != kDialogShown)
      return ErrorBoxes::kNotShown;
    if (cancelled) return ErrorBoxes::kCancelled;
    outcome = ErrorBoxes::kAcknowledged;
  }
  return outcome;
}

}  // namespace odbc::client
