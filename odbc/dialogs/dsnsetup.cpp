// dsnsetup: the way to the setup sheet on a system that has no graphical ODBC administrator.
#include <odbcinst.h>

#include <algorithm>
#include <cstdio>
#include <map>

#include "odbc/client/data_source_attributes.h"
#include "odbc/dialogs/installer.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace odbc::dialogs {
namespace {

constexpr char kUsage[] =
    "usage: dsnsetup add|configure|remove [--system] [--silent] [NAME] [KEYWORD=VALUE...]";

int fail(const std::string& reason) {
  std::fprintf(stderr, "%s\n", reason.c_str());
  return EXIT_FAILURE;
}

// The name under which the driver of this tree is registered, else its path.
std::string ownDriver() {
  const std::string folder(platform::folderOf(platform::programPath()));
  std::string path = platform::canonicalPath(folder + "/../lib/" + kDriverFileName);
  for (const std::string& name : installedComponents()) {
    if (libraryOfDriver(name) == path) return name;
  }
  return path;
}

// ConfigDSN passes over any other keyword without a word.
bool isSetUpHere(std::string_view keyword) {
  const std::u16string wide = platform::toUtf16(keyword);
  return std::ranges::any_of(client::kDataSourceAttributes, [&](const auto& row) {
    return platform::equalsIgnoreCase(wide, row.keyword.longName) ||
           platform::equalsIgnoreCase(wide, row.keyword.shortName);
  });
}

int run(const std::vector<std::string>& arguments) {
  const std::map<std::string, WORD> requests = {
      {"add", ODBC_ADD_DSN}, {"configure", ODBC_CONFIG_DSN}, {"remove", ODBC_REMOVE_DSN}};
  if (arguments.empty() || !requests.contains(arguments[0])) return fail(kUsage);
  const WORD request = requests.at(arguments[0]);

  bool isSystem = false, isSilent = false;
  std::string name, attributes;
  for (size_t index = 1; index < arguments.size(); ++index) {
    const std::string& argument = arguments[index];
    if (argument == "--system") {
      isSystem = true;
    } else if (argument == "--silent") {
      isSilent = true;
    } else if (const size_t equals = argument.find('='); equals != argument.npos) {
      if (const std::string keyword = argument.substr(0, equals); !isSetUpHere(keyword))
        return fail("dsnsetup doesn't set the keyword \"" + keyword + "\". Put it into odbc.ini.");
      attributes += argument + '\0';
    } else if (name.empty() && !argument.starts_with('-')) {
      name = argument;
    } else {
      return fail(kUsage);
    }
  }
  if (name.empty() && (isSilent || request != ODBC_ADD_DSN)) return fail(kUsage);
  attributes.insert(0, "DSN=" + name + '\0');

  const std::string driver = ownDriver();
  SQLSetConfigMode(isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN);
  // ConfigDSN would make one, and a user's hides the system's of the same name.
  if (request == ODBC_CONFIG_DSN && !installerReadDsn(dataSourcesFile(), name)) {
    return fail(std::string(isSystem ? "The system" : "The user") + " has no data source \"" +
                name + "\".");
  }
  const HWND anyWindow = &isSilent;
  if (ConfigDSN(isSilent ? nullptr : anyWindow, request, driver.c_str(), attributes.c_str()))
    return EXIT_SUCCESS;

  // The library's own reason comes after those of the installer's functions that it called.
  std::string reason = "The request failed.";
  DWORD code = 0;
  char text[2048];
  for (WORD record = 1; SQL_SUCCEEDED(SQLInstallerError(record, &code, text, sizeof text, nullptr));
       ++record)
    reason = text;
  return fail(reason);
}

}  // namespace
}  // namespace odbc::dialogs

int main(int argc, char** argv) { return odbc::dialogs::run({argv + 1, argv + argc}); }
