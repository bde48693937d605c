// A copy of odbc.ini for the time of one change. The installer empties the file and writes it anew
// at every step, without looking whether the disk took it, so a failure may cut off any data
// source.
#pragma once

#include <string>

namespace odbc::dialogs {

// The file that the installer would write to in the process's configuration mode, with links
// resolved.
std::string dataSourcesFile();

class IniBackup {
 public:
  // Copies that file, beside it, if its folder may be written to. Throws std::system_error when the
  // disk has no room for that.
  IniBackup();
  IniBackup(const IniBackup&) = delete;
  ~IniBackup();

  // Makes the file what it was, and answers whether it is. That needs no room on the disk.
  bool restore();

 private:
  std::string path_;
  std::string content_;
  std::string copyPath_;  // empty while there is no copy
};

}  // namespace odbc::dialogs
