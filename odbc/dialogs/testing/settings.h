// ODBC settings of the test program's own, in which the driver is registered as "Ours".
#pragma once

#include <odbcinst.h>

#include <cstdlib>

#include "platform/file.h"
#include "platform/ini_file.h"

namespace odbc::dialogs {

// The installer remembers where the files are, so there is one folder for all tests.
class Settings : public platform::TemporaryFolder {
 public:
  // Fills the user's odbc.ini, empties the system's, and continues the driver's section.
  static const Settings& reset(const std::string& dataSources = "", const std::string& more = "") {
    static const Settings settings;
    setenv("ODBCSYSINI", settings.path().c_str(), true);
    setenv("ODBCINI", settings.write("user.ini", dataSources).c_str(), true);
    settings.write("odbc.ini", "");
    settings.write("odbcinst.ini", "[Other]\nDriver=/lib/other.so\n[Ours]\nDriver=" LIBRARY_FOLDER
                                   "/libodbcdriver.so\nSetup=" LIBRARY_FOLDER "/libodbcsetup.so\n" +
                                       more);
    SQLSetConfigMode(ODBC_USER_DSN);
    return settings;
  }

  // The file's sections as "[A] k=v k=v [B] k=v".
  std::string content(const char* file = "user.ini") const {
    const auto parsed = platform::IniFile::read(pathOf(file));
    std::string text;
    for (const auto& section : parsed->sections()) {
      text += (text.empty() ? "[" : " [") + section.name + ']';
      for (const auto& entry : section.entries) text += ' ' + entry.key + '=' + entry.value;
    }
    return text;
  }
};

}  // namespace odbc::dialogs
