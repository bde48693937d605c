// Which entries of a folder are tables.
#include "providers/datafiles/folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>

#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

constexpr const char16_t* kSystemTables[] = {u"LF_TABLES", u"LF_COLUMNS",     u"LF_TYPES",
                                             u"LF_INFO",   u"LF_STATISTICS",  u"LF_FKEYS",
                                             u"LF_PROC",   u"LF_PROCCOLUMNS", u"LF_XA_LOG"};

// One that is shown on a terminal must not steer it.
bool isControl(char16_t unit) { return unit < u' ' || (unit >= 0x7F && unit < 0xA0); }

bool canNameTable(const std::u16string& name) {
  return name.size() <= DAMOBJ_MAX_NAME && std::ranges::none_of(name, isControl) &&
         std::ranges::none_of(kSystemTables,
                              [&](auto* taken) { return sameName(taken, name.c_str()); });
}

bool beginsLikeDataFile(std::string_view start) {
  constexpr std::size_t kWrapperMagicAt = 8;
  return start.starts_with("$FL2") || start.starts_with("$FL3") ||
         start.find("ENCRYPTEDSAV") == kWrapperMagicAt;
}

}  // namespace

void Folder::readEntries() {
  listed_ = {};
  entries_.clear();
  const FileVersion version(path_);
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path_.c_str()), closedir);
  if (!folder) {
    throw Refusal{"HY000", "The folder \"" + path_ + "\" cannot be read: " +
                               std::generic_category().message(errno) + "."};
  }
  while (const dirent* entry = readdir(folder.get())) {
    const std::string_view fileName = entry->d_name;
    if (fileName.starts_with('.')) continue;
    std::u16string name = wide(fileName.substr(0, fileName.rfind('.')));
    if (canNameTable(name)) entries_.push_back({std::move(name), std::string(fileName)});
  }
  std::ranges::sort(entries_, [](const Table& left, const Table& right) {
    const int order = glf_wstricmp(left.name.c_str(), right.name.c_str());
    return order != 0 ? order < 0 : left.fileName < right.fileName;
  });
  listed_ = version;
}

Folder::Kind Folder::kindOf(const Table& entry) {
  const std::string path = pathOf(entry);
  const FileVersion version(path);
  if (!version.isRegularFile()) return Kind::kOther;
  Known& known = known_[entry.fileName];
  if (version.confirms(known.version) && known.kind != Kind::kUnreadable) return known.kind;

  char start[20];
  ExtNameStr name;
  name.SetU8(path);
  const int file = name.Open(O_RDONLY | O_NONBLOCK, 0);
  const ssize_t size = file < 0 ? -1 : read(file, start, sizeof start);
  if (file >= 0) close(file);
  known = {version, Kind::kUnreadable, {}};
  if (size >= 0)
    known.kind = beginsLikeDataFile({start, std::size_t(size)}) ? Kind::kDataFile : Kind::kOther;
  return known.kind;
}

std::vector<Table> Folder::list(const std::function<bool(const char16_t*)>& isWanted) {
  std::vector<Table> tables;
  readEntries();
  for (const Table& entry : entries_) {
    if (!isWanted(entry.name.c_str()) || kindOf(entry) != Kind::kDataFile) continue;
    if (!tables.empty() && sameName(tables.back().name.c_str(), entry.name.c_str())) {
      tables.back().fileName.clear();
    } else {
      tables.push_back(entry);
    }
  }
  return tables;
}

// A statement asks for its table four times. Some mounted file systems don't keep a folder's time,
// so a name is never called unknown on the word of old entries.
std::optional<Table> Folder::find(const char16_t* name) {
  if (FileVersion(path_).confirms(listed_)) {
    if (std::optional<Table> table = findAmongEntries(name)) return table;
  }
  readEntries();
  return findAmongEntries(name);
}

std::optional<Table> Folder::findAmongEntries(const char16_t* name) {
  // Nobody can tell what an unreadable file is. If it is the only candidate, opening it says why.
  std::optional<Table> found, unreadable;
  for (const Table& entry : entries_) {
    if (!sameName(entry.name.c_str(), name)) continue;
    const Kind kind = kindOf(entry);
    if (kind == Kind::kUnreadable) unreadable = entry;
    if (kind != Kind::kDataFile) continue;
    if (found) {
      throw Refusal{"HY000", "The files \"" + found->fileName + "\" and \"" + entry.fileName +
                                 "\" would both be the table " + narrow(name) + ". Rename one."};
    }
    found = entry;
  }
  return found ? found : unreadable;
}

const Description& Folder::describe(const Table& table) {
  std::optional<Description>& description = known_[table.fileName].description;
  if (!description) description = DataFile(pathOf(table)).describe();
  return *description;
}

}  // namespace datafiles
