// odbc.ini and odbcinst.ini, through unixODBC's installer library. Only its narrow functions are
// called, with UTF-8: the wide ones garble what isn't ASCII.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace odbc::dialogs {

// The installer reads a line of odbc.ini in pieces of 1,000 bytes, with its line feed and a
// terminator, and takes each further piece for a line of its own.
inline constexpr size_t kLongestIniLine = 998;

struct Section {
  // Keywords ignore case. An absent one reads as empty.
  bool has(const std::string& keyword) const;
  std::string value(const std::string& keyword) const;
  void set(const std::string& keyword, const std::string& value);
  bool operator==(const Section&) const = default;

  std::string name;  // as it is spelt in the file
  std::vector<std::pair<std::string, std::string>> entries;
};

// The odbc.ini that the installer would write to in the process's configuration mode, with links
// resolved.
std::string dataSourcesFile();

// `file` is odbc.ini or a copy of it. These give its sections, in their order, and a data source as
// the file has it now, whatever the installer has cached.
std::vector<std::string> installerListDsns(const std::string& file);
std::optional<Section> installerReadDsn(const std::string& file, const std::string& name);

bool installerValidDsn(const std::string& name);
// These answer whether the installer says that it has succeeded. It empties the file and writes it
// anew, without looking whether the disk took it.
bool installerRemoveDsn(const std::string& file, const std::string& name);
bool installerWriteValue(const std::string& file, const std::string& name,
                         const std::string& keyword, const std::string& value);

// The sections of odbcinst.ini, which are drivers and translators, and a value in one; or empty.
std::vector<std::string> installedComponents();
std::string componentSetting(const std::string& component, const std::string& key);

// The library of a driver that is named by its section or by its path, with links resolved. Empty
// for a name that isn't registered.
std::string libraryOfDriver(const std::string& driver);

inline constexpr char kDriverFileName[] = "libodbcdriver.so";

}  // namespace odbc::dialogs
