// The installer remembers each value that it has read for some seconds, also when the file changes.
// That will do for connecting, but not for copying a data source or for checking a write. It keeps
// the values by all arguments of the call, so a default that was never given before reads the file.
#include "odbc/dialogs/installer.h"

#include <odbcinst.h>

#include <algorithm>
#include <chrono>
#include <climits>

#include "platform/paths.h"
#include "platform/text.h"

// The installer exports these, but declares them only for unixODBC's own programs. With `verify`
// they fail unless the file can be written.
extern "C" BOOL _odbcinst_UserINI(char* path, BOOL verify);
extern "C" BOOL _odbcinst_SystemINI(char* path, BOOL verify);

namespace odbc::dialogs {
namespace {

constexpr char kComponents[] = "ODBCINST.INI";
constexpr size_t kBufferSize = 2048;  // more than any value

// The sections of the file, or the keys of one.
std::vector<std::string> namesIn(const char* file, const char* section) {
  std::string list;
  // A list that doesn't fit ends early without a word, so the last piece must stay empty.
  do {
    list.assign(2 * (list.size() + kBufferSize), '\0');
    SQLGetPrivateProfileString(section, nullptr, "", list.data(), list.size() - 2, file);
  } while (list.find_first_not_of('\0', list.size() - kBufferSize) != list.npos);

  std::vector<std::string> names;
  for (const char* name = list.c_str(); *name; name += names.back().size() + 1)
    names.emplace_back(name);
  return names;
}

std::string freshValue(const char* file, const std::string& section, const std::string& key) {
  const std::string absent =
      '\n' + std::to_string(std::chrono::steady_clock::now().time_since_epoch().count());
  char value[kBufferSize] = "";
  SQLGetPrivateProfileString(section.c_str(), key.c_str(), absent.c_str(), value, sizeof value,
                             file);
  return value == absent ? "" : value;
}

auto findEntry(auto& entries, const std::string& keyword) {
  return std::ranges::find_if(
      entries, [&](const auto& entry) { return platform::equalsIgnoreCase(entry.first, keyword); });
}

}  // namespace

bool Section::has(const std::string& keyword) const {
  return findEntry(entries, keyword) != entries.end();
}

std::string Section::value(const std::string& keyword) const {
  const auto entry = findEntry(entries, keyword);
  return entry == entries.end() ? "" : entry->second;
}

void Section::set(const std::string& keyword, const std::string& value) {
  if (const auto entry = findEntry(entries, keyword); entry != entries.end())
    entry->second = value;
  else
    entries.emplace_back(keyword, value);
}

std::string dataSourcesFile() {
  UWORD mode = ODBC_BOTH_DSN;
  SQLGetConfigMode(&mode);
  char path[PATH_MAX + 1] = "";
  if (mode == ODBC_SYSTEM_DSN || !_odbcinst_UserINI(path, mode == ODBC_BOTH_DSN))
    _odbcinst_SystemINI(path, false);
  return platform::canonicalPath(path);
}

std::vector<std::string> installerListDsns(const std::string& file) {
  return namesIn(file.c_str(), nullptr);
}

std::optional<Section> installerReadDsn(const std::string& file, const std::string& name) {
  for (const std::string& stored : installerListDsns(file)) {
    if (!platform::equalsIgnoreCase(stored, name)) continue;
    Section section{stored};
    for (const std::string& keyword : namesIn(file.c_str(), stored.c_str()))
      section.set(keyword, freshValue(file.c_str(), stored, keyword));
    return section;
  }
  return std::nullopt;
}

bool installerValidDsn(const std::string& name) { return SQLValidDSN(name.c_str()); }

bool installerRemoveDsn(const std::string& file, const std::string& name) {
  return SQLWritePrivateProfileString(name.c_str(), nullptr, nullptr, file.c_str());
}

bool installerWriteValue(const std::string& file, const std::string& name,
                         const std::string& keyword, const std::string& value) {
  return SQLWritePrivateProfileString(name.c_str(), keyword.c_str(), value.c_str(), file.c_str());
}

std::vector<std::string> installedComponents() { return namesIn(kComponents, nullptr); }

std::string componentSetting(const std::string& component, const std::string& key) {
  return component.empty() ? "" : freshValue(kComponents, component, key);
}

std::string libraryOfDriver(const std::string& driver) {
  const std::string registered = componentSetting(driver, "Driver");
  const std::string& path = registered.empty() ? driver : registered;
  // A bare file name is left to the loader's search.
  return path.find('/') == path.npos ? registered : platform::canonicalPath(path);
}

}  // namespace odbc::dialogs
