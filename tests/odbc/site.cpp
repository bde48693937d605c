// The files of a site, and the driver manager's own.
#include "tests/odbc/site.h"

#include <unistd.h>

#include "platform/ini_file.h"
#include "platform/paths.h"

namespace stack {
namespace {

struct ManagerSettings : platform::TemporaryFolder {
  ManagerSettings() {
    const std::string driver = std::string("Driver=") + kDriver + "\nThreading=0\n";
    write("odbcinst.ini",
          "[Ours]\n" + driver + "[Prompting]\n" + driver + "DialogDll=test_dialogs\n");
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    setenv("ODBCSYSINI", path().c_str(), true);
    setenv("ODBCINI", write("odbc.ini", "").c_str(), true);
  }
} const managerSettings;

}  // namespace

void addDataSource(const std::string& name, const std::string& lines) {
  managerSettings.write("odbc.ini", platform::readFile(managerSettings.pathOf("odbc.ini")) + '[' +
                                        name + "]\n" + lines);
}

Site::Site(const std::string& lines, const std::string& fileName) : file(folder.pathOf(fileName)) {
  platform::createFolders(folder.pathOf("data"));
  const std::string common =
      "ServiceName=Local\nDataSourceIPSchemaPath=data\n" + lines +
      (lines.find("LogonMethod") == lines.npos ? "\nDataSourceLogonMethod=Anonymous\n" : "\n");
  folder.write(fileName,
               "[DataModel]\nVersion=1536\n"
               "[Service_0]\nServiceName=Local\nServiceLogging=0\nServiceIPModule=" LIBRARY_FOLDER
               "/libtest_provider.so\n"
               "[DataSource_0]\nDataSourceName=Default\nDataSourceIPType=LFCSV\n" +
                   common + "[DataSource_1]\nDataSourceName=memory\nDataSourceIPType=DAMIP\n" +
                   common);
}

std::string Site::store(const std::string& keywords) const {
  return (keywords.starts_with("DRIVER=") ? "" : "DRIVER=Ours;") + keywords +
         (keywords.empty() || keywords.ends_with(';') ? "" : ";") + "Host=" + file + ";Port=Local";
}

void fillTable(Connection& connection) {
  connection.run("CREATE TABLE t (id INTEGER, s VARCHAR(9))");
  for (const char* row : {"1, 'c'", "2, NULL", "3, 'a'", "4, 'b'"})
    connection.run(std::string("INSERT INTO t VALUES (") + row + ")");
}

PrivateDriver::PrivateDriver(std::string_view section, std::string_view key,
                             std::string_view value) {
  platform::writeFile(path, platform::readFile(kDriver));
  folder.write("libodbcdriver.ini",
               platform::editIniText(platform::readFile(LIBRARY_FOLDER "/libodbcdriver.ini"),
                                     section, key, value));
  for (const char* name : {"libodbcdriverm.so", "libauthanon32.so", "libsvclayer.so"})
    EXPECT_EQ(
        symlink(platform::joinPath(LIBRARY_FOLDER, name).c_str(), folder.pathOf(name).c_str()), 0);
}

}  // namespace stack
