#include "odbc/dialogs/ini_backup.h"

#include <odbcinst.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <utility>

#include "platform/file.h"
#include "platform/paths.h"

// The installer exports these, but declares them only for unixODBC's own programs. With `verify`
// they fail unless the file can be written.
extern "C" BOOL _odbcinst_UserINI(char* path, BOOL verify);
extern "C" BOOL _odbcinst_SystemINI(char* path, BOOL verify);

namespace odbc::dialogs {

std::string dataSourcesFile() {
  UWORD mode = ODBC_BOTH_DSN;
  SQLGetConfigMode(&mode);
  char path[PATH_MAX + 1] = "";
  if (mode == ODBC_SYSTEM_DSN || !_odbcinst_UserINI(path, mode == ODBC_BOTH_DSN))
    _odbcinst_SystemINI(path, false);
  return platform::canonicalPath(path);
}

namespace {

std::string contentOf(const std::string& path) { return platform::tryReadFile(path).value_or(""); }

}  // namespace

IniBackup::IniBackup() : path_(dataSourcesFile()), content_(contentOf(path_)) {
  if (content_.empty()) return;
  const std::string copyPath = path_ + ".saved-" + std::to_string(gettid());
  try {
    platform::replaceFile(copyPath, content_, path_);
    copyPath_ = copyPath;
  } catch (const std::system_error& error) {
    if (error.code().value() == ENOSPC || error.code().value() == EDQUOT) throw;
  }
}

IniBackup::~IniBackup() {
  if (!copyPath_.empty()) unlink(copyPath_.c_str());
}

bool IniBackup::restore() try {
  // In place if that can be done: the file keeps its owner and its other names.
  if (contentOf(path_) != content_) platform::writeFile(path_, content_);
  return true;
} catch (const std::system_error&) {
  // If even this fails, the copy stays for the user.
  return std::rename(std::exchange(copyPath_, "").c_str(), path_.c_str()) == 0;
}

}  // namespace odbc::dialogs
