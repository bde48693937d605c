// The three routes of a setting: the driver manager, the registry store and plain INI files.
#include "odbc/base/profile.h"

#include <fcntl.h>
#include <odbcinst.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <climits>
#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/registry.h"

// Exported by unixODBC, but declared only for its own programs. With `verify` they also try to open
// the file.
extern "C" BOOL _odbcinst_UserINI(char* path, BOOL verify);
extern "C" BOOL _odbcinst_SystemINI(char* path, BOOL verify);

namespace odbc {
namespace {

using platform::RegistryRoot;

struct Route {
  enum Kind { kDriverManager, kRegistry, kFile } kind;
  std::string name;  // of the file, or of the registry key above the sections
  RegistryRoot root = RegistryRoot::kCurrentUser;

  platform::RegistryKey key(KvSubString section) const { return {root, name + KvString(section)}; }
};

struct KnownName {
  std::string_view iniName;
  const char* registryPath;  // null for the driver manager's files
  RegistryRoot root;
};
constexpr char kDataSourceFile[] = "ODBC.INI";
constexpr KnownName kKnownNames[] = {
    {kDataSourceFile},
    {"ODBCINST.INI"},
    {"CONTROL.INI", R"(Control Panel\)", RegistryRoot::kCurrentUser},
    {"EXCHANGE.INI", R"(SOFTWARE\VELOMARCH\EXCHANGE.INI\)", RegistryRoot::kCurrentUser},
    {"EXCHINST.INI", R"(SOFTWARE\VELOMARCH\EXCHINST.INI\)", RegistryRoot::kLocalMachine},
    {"BMEXP15.INI", R"(SOFTWARE\VELOMARCH\BMEXP15.INI\)", RegistryRoot::kCurrentUser},
    {"KVLIB.INI", R"(SOFTWARE\VELOMARCH\KVLIB.INI\)", RegistryRoot::kCurrentUser},
    {"VELOMARCH.INI", R"(SOFTWARE\VELOMARCH\)", RegistryRoot::kLocalMachine},
    {"BRIGHTMOSS.INI", R"(SOFTWARE\Brightmoss\)", RegistryRoot::kLocalMachine},
};
constexpr std::pair<std::string_view, RegistryRoot> kRootNames[] = {
    {R"(HKEY_LOCAL_MACHINE\)", RegistryRoot::kLocalMachine},
    {R"(HKEY_CURRENT_USER\)", RegistryRoot::kCurrentUser},
};

// As long as unixODBC remembers a value. Rights may change without a trace in the file.
constexpr auto kTimeForLists = std::chrono::seconds(20);

// A known name may be shortened at its end: "ODBC" means ODBC.INI. The first one that holds the
// base name anywhere decides, and if that is in its middle ("INI"), the name is a plain file's.
Route routeOf(KvSubString iniName, bool allowRegistryPaths) {
  const KvSubString baseName = iniName.substr(iniName.find_last_of("/\\") + 1);
  for (const KnownName& known : kKnownNames) {
    const size_t at = known.iniName.find(baseName);
    if (at == KvSubString::npos) continue;
    if (at > 0 || baseName.empty()) break;
    if (!known.registryPath) return {Route::kDriverManager, KvString(known.iniName)};
    return {Route::kRegistry, known.registryPath, known.root};
  }
  for (const auto& [prefix, root] : kRootNames) {
    if (allowRegistryPaths && iniName.starts_with(prefix)) {
      return {Route::kRegistry, KvString(iniName.substr(prefix.size())), root};
    }
  }
  return {Route::kFile, KvString(iniName)};
}

const char* orNull(const KvString& text) { return text.empty() ? nullptr : text.c_str(); }

// A list of names; nothing when it is empty.
template <class Items, class Name = std::identity>
std::optional<KvString> listOf(const Items& items, Name name = {}) {
  KvString list;
  for (const auto& item : items) list += std::invoke(name, item) + '\0';
  return list.empty() ? std::nullopt : std::optional(list);
}

std::optional<KvString> readFromFile(KvSubString sectionName, KvSubString key,
                                     const KvString& path) {
  using platform::IniFile;
  const IniFile file = IniFile::read(path).value_or(IniFile());
  if (sectionName.empty()) return listOf(file.sections(), &IniFile::Section::name);
  const IniFile::Section* section = file.section(sectionName);
  if (!section) return std::nullopt;
  if (key.empty()) return listOf(section->entries, &IniFile::Entry::key);
  const KvString* value = section->find(key);
  return value ? std::optional(*value) : std::nullopt;
}

KvString pathFrom(decltype(_odbcinst_UserINI)* find) {
  char path[PATH_MAX + 1] = "";
  find(path, false);
  return path;
}

KvString userFile() {
  KvString given = platform::environmentValue("ODBCINI");
  if (!given.empty()) return given;
  // unixODBC would look the account up each time. A server may change it after its start.
  static std::mutex lock;
  static std::map<uid_t, KvString> known;
  const uid_t user = getuid();
  {
    const std::lock_guard held(lock);
    if (const auto found = known.find(user); found != known.end()) return found->second;
  }
  // A child that is forked meanwhile would inherit the lock.
  const KvString path = pathFrom(_odbcinst_UserINI);
  const std::lock_guard held(lock);
  return known[user] = path;
}

// Whether the application has asked for the data sources of the user, the system or both.
UWORD configMode() {
  UWORD mode = ODBC_BOTH_DSN;
  SQLGetConfigMode(&mode);
  return mode;
}

// unixODBC opens the user's file for writing even to read it, and passes over one that it may only
// read. Such a file is sensible where it holds a password or is shared.
std::optional<KvString> readFromProtectedFile(KvSubString section, KvSubString key) {
  if (configMode() == ODBC_SYSTEM_DSN) return std::nullopt;
  const KvString path = userFile();
  if (faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) == 0) return std::nullopt;
  return readFromFile(section, key, path);
}

std::optional<KvString> readFromDriverManager(const KvString& section, const KvString& key,
                                              const KvString& fallback, const KvString& file) {
  constexpr size_t kMaxValue = 2048, kUsualList = 4096, kMaxList = 1 << 16, kLongestName = 1024;
  const bool isList = section.empty() || key.empty();
  std::optional<KvString> own;
  if (file == kDataSourceFile) own = readFromProtectedFile(section, key);
  if (own && !section.empty()) return own;
  KvString text;
  const auto ask = [&](size_t room) {
    text.assign(room + 2, '\0');
    return SQLGetPrivateProfileString(orNull(section), section.empty() ? nullptr : orNull(key),
                                      isList ? "" : fallback.c_str(), text.data(), room,
                                      file.c_str());
  };
  int length = ask(isList ? kUsualList : kMaxValue);
  // It leaves out the names for which there is no room, and doesn't say so.
  if (isList && text.find(KvSubString("\0\0", 2)) + kLongestName > kUsualList)
    length = ask(kMaxList);
  if (length < 0) return own;  // it found no file that it could open
  if (text[0] == '\0') return isList ? own : std::optional(KvString());
  text.resize(isList ? text.find(KvSubString("\0\0", 2)) + 1 : text.find('\0'));
  return own.value_or("") + text;
}

std::optional<KvString> readFromRegistry(const platform::RegistryKey& section, bool listSections,
                                         KvSubString key) {
  if (listSections) return listOf(section.subkeyNames());
  return key.empty() ? listOf(section.valueNames()) : section.text(key);
}

void writeToRegistry(const platform::RegistryKey& section, KvSubString key, KvSubString value) {
  if (key.empty()) {
    section.removeTree();
  } else if (value.empty()) {
    section.removeValue(key);
  } else {
    section.setText(key, value);
  }
}

void writeToFile(KvSubString section, KvSubString key, KvSubString value, const KvString& path) {
  const auto given = [](KvSubString text) {
    return text.empty() ? std::nullopt : std::optional(text);
  };
  const KvString old = platform::pathExists(path) ? platform::readFile(path) : "";
  const KvString changed = platform::editIniText(old, section, given(key), given(value));
  if (changed != old) platform::replaceFile(path, changed);
}

int64_t readNumber(KvSubString section, KvSubString key, int64_t fallback, KvSubString iniName) {
  // "&" stands for a missing key, since no number begins so.
  const KvString text = bosGetProfileStringA(section, key, "&", iniName);
  if (text.starts_with('&')) return fallback;
  const KvSubString digits = kvTrimLeft(KvSubString(text));
  int64_t number = 0;
  std::from_chars(digits.begin(), digits.end(), number);
  return number;
}

}  // namespace

KvString bosGetProfileStringA(KvSubString section, KvSubString key, KvSubString fallback,
                              KvSubString iniName, bool allowRegistryPaths) {
  const Route route = routeOf(iniName, allowRegistryPaths);
  std::optional<KvString> found;
  switch (route.kind) {
    case Route::kDriverManager:
      found =
          readFromDriverManager(KvString(section), KvString(key), KvString(fallback), route.name);
      break;
    case Route::kRegistry:
      found = readFromRegistry(route.key(section), section.empty(), key);
      break;
    case Route::kFile: found = readFromFile(section, key, route.name); break;
  }
  return found ? std::move(*found) : KvString(fallback);
}

KvStringW bosGetProfileStringW(KvSubStringW section, KvSubStringW key, KvSubStringW fallback,
                               KvSubStringW iniName, bool allowRegistryPaths) {
  using platform::toUtf8;
  return platform::toUtf16(bosGetProfileStringA(toUtf8(section), toUtf8(key), toUtf8(fallback),
                                                toUtf8(iniName), allowRegistryPaths));
}

std::vector<KvStringW> kvDataSourceKeys(const KvStringW& dataSource) {
  using Clock = std::chrono::steady_clock;
  struct List {
    std::array<platform::FileVersion, 2> files;
    Clock::time_point validUntil;
    std::vector<KvStringW> keys;
  };
  static std::mutex lock;
  static std::map<std::pair<UWORD, KvStringW>, List> lists;

  const std::array files{platform::FileStatus::of(userFile()).version(),
                         platform::FileStatus::of(pathFrom(_odbcinst_SystemINI)).version()};
  const std::pair key(configMode(), dataSource);
  {
    const std::lock_guard held(lock);
    const List& known = lists[key];
    if (known.files == files && Clock::now() <= known.validUntil) return known.keys;
  }
  // Without the lock, for the same reason as above.
  List list{files, Clock::now() + kTimeForLists, {}};
  const KvStringW names = bosGetProfileStringW(dataSource, {}, {}, u"ODBC.INI");
  for (size_t at = 0; at < names.size(); at += list.keys.back().size() + 1)
    list.keys.emplace_back(names.c_str() + at);
  const std::lock_guard held(lock);
  return (lists[key] = std::move(list)).keys;
}

size_t bosGetProfileStringA(KvSubString section, KvSubString key, KvSubString fallback,
                            std::span<char> buffer, KvSubString iniName, bool allowRegistryPaths) {
  const KvString text = bosGetProfileStringA(section, key, fallback, iniName, allowRegistryPaths);
  const bool isCutList = text.ends_with('\0') && text.size() >= buffer.size() && buffer.size() > 1;
  const size_t copied = platform::copyTerminated(text, buffer.data(), buffer.size() - isCutList);
  if (isCutList) buffer[copied + 1] = '\0';
  return copied;
}

int bosWriteProfileStringA(KvSubString section, KvSubString key, KvSubString value,
                           KvSubString iniName, bool allowRegistryPaths) {
  const Route route = routeOf(iniName, allowRegistryPaths);
  if (section.empty()) return 1;
  if (route.kind == Route::kDriverManager) {
    return !SQLWritePrivateProfileString(KvString(section).c_str(), orNull(KvString(key)),
                                         orNull(KvString(value)), route.name.c_str());
  }
  try {
    if (route.kind == Route::kRegistry) {
      writeToRegistry(route.key(section), key, value);
    } else {
      writeToFile(section, key, value, route.name);
    }
    return 0;
  } catch (const std::system_error&) {
    return 1;
  } catch (const std::invalid_argument&) {
    return 1;
  }
}

int64_t kvGetOdbcIniInt(KvSubString section, KvSubString key, int64_t fallback) {
  return readNumber(section, key, fallback, "ODBC.INI");
}

int64_t kvGetOdbcInstIniInt(KvSubString section, KvSubString key, int64_t fallback) {
  return readNumber(section, key, fallback, "ODBCINST.INI");
}

}  // namespace odbc
