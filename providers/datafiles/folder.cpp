// Which entries of a folder are tables.
#include "providers/datafiles/folder.h"

#include <dirent.h>
#include <unicode/normalizer2.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <set>
#include <system_error>

#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

constexpr const char16_t* kSystemTables[] = {u"LF_TABLES", u"LF_COLUMNS",     u"LF_TYPES",
                                             u"LF_INFO",   u"LF_STATISTICS",  u"LF_FKEYS",
                                             u"LF_PROC",   u"LF_PROCCOLUMNS", u"LF_XA_LOG"};

// One that is shown on a terminal must not steer it.
bool isControl(char16_t unit) { return unit < u' ' || (unit >= 0x7F && unit < 0xA0); }

// Macs write the ö of a file's name as an o and two dots, which looks the same and nobody types.
std::u16string composed(const char16_t* name) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::UnicodeString text = icu::Normalizer2::getNFCInstance(status)->normalize(name, status);
  return {text.getBuffer(), static_cast<std::size_t>(text.length())};
}

bool canNameTable(const std::u16string& name) {
  return !name.empty() && name.size() <= DAMOBJ_MAX_NAME && std::ranges::none_of(name, isControl) &&
         std::ranges::none_of(kSystemTables,
                              [&](auto* taken) { return sameName(taken, name.c_str()); });
}

// Of "people.sav" or "PEOPLE.ZSAV", the part before the dot. Any other file is no table.
std::string_view stemOf(const std::string& fileName) {
  for (const std::string_view end : {".sav", ".zsav"}) {
    const std::size_t length = fileName.size() - std::min(end.size(), fileName.size());
    if (strcasecmp(&fileName[length], end.data()) == 0) return {fileName.data(), length};
  }
  return {};
}

// On NFS, a save gives the old file a second name for a moment, as ".survey.sav.before". If the
// program is killed then, the file may have no other; the new one is then still a draft. Gives the
// usual name, or nothing.
std::string usualName(std::string_view spareName) {
  constexpr std::string_view kEnd = ".before";
  if (!spareName.ends_with(kEnd) || spareName.size() <= kEnd.size() + 1) return {};
  return std::string(spareName.substr(1, spareName.size() - 1 - kEnd.size()));
}

std::set<std::string> namesIn(const std::string& path) {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
  if (!folder) {
    throw Refusal{"HY000", "The folder \"" + path + "\" cannot be read: " +
                               std::generic_category().message(errno) + "."};
  }
  std::set<std::string> names;
  while (const dirent* entry = readdir(folder.get())) names.insert(entry->d_name);
  return names;
}

}  // namespace

void Folder::readEntries() {
  constexpr std::string_view kDraft = ".saving";
  listed_ = {};
  entries_.clear();
  const FileVersion version(path_);
  const std::set<std::string> names = namesIn(path_);
  std::erase_if(known_, [&](const auto& each) { return !names.contains(each.first); });
  const auto draft = names.lower_bound(std::string(kDraft));
  const bool hasDraft = draft != names.end() && draft->starts_with(kDraft);
  for (const std::string& fileName : names) {
    const bool isHidden = fileName.starts_with('.');
    const std::string usual = isHidden ? usualName(fileName) : fileName;
    if (isHidden && (!hasDraft || names.contains(usual))) continue;
    std::u16string name = composed(wide(stemOf(usual)).c_str());
    if (canNameTable(name)) entries_.push_back({std::move(name), fileName});
  }
  std::ranges::stable_sort(entries_, [](const Table& left, const Table& right) {
    return glf_wstricmp(left.name.c_str(), right.name.c_str()) < 0;
  });
  listed_ = version;
}

bool Folder::look(const Table& entry) {
  const FileVersion version(pathOf(entry));
  if (!version.isRegularFile()) return false;
  Known& known = known_[entry.fileName];
  if (!version.confirms(known.version)) known = {version, {}, {}};
  return true;
}

std::vector<Table> Folder::list(const std::function<bool(const char16_t*)>& isWanted,
                                bool toDescribe) {
  std::vector<Table> tables;
  readEntries();
  for (const Table& entry : entries_) {
    if (!isWanted(entry.name.c_str()) || !look(entry)) continue;
    // A file server lets go of a file that a client has open only when that has answered. All that
    // will be read are asked for before the first is, so many cost no more time than one.
    const Known& known = known_[entry.fileName];
    if (toDescribe ? !known.description : !known.label) FileVersion::ofOpened(pathOf(entry));
    if (!tables.empty() && sameName(tables.back().name.c_str(), entry.name.c_str()))
      tables.back().fileName.clear();
    else
      tables.push_back(entry);
  }
  return tables;
}

// A statement asks for its table four times. Some mounted file systems don't keep a folder's time,
// so a name is never called unknown on the word of old entries.
std::optional<Table> Folder::find(const char16_t* spelling) {
  const std::u16string name = composed(spelling);
  if (FileVersion(path_).confirms(listed_)) {
    if (std::optional<Table> table = findAmongEntries(name.c_str())) return table;
  }
  readEntries();
  return findAmongEntries(name.c_str());
}

std::optional<Table> Folder::findFor(std::int32_t preparation, const char16_t* name) {
  if (preparation == 0) return find(name);
  if (std::exchange(preparation_, preparation) != preparation) found_.clear();
  const auto known = found_.find(name);
  if (known != found_.end()) return known->second;
  return found_[name] = find(name);
}

std::optional<Table> Folder::findAmongEntries(const char16_t* name) {
  std::optional<Table> found;
  for (const Table& entry : entries_) {
    if (!sameName(entry.name.c_str(), name) || !look(entry)) continue;
    if (found) {
      throw Refusal{"HY000", "The files \"" + found->fileName + "\" and \"" + entry.fileName +
                                 "\" would both be the table " + narrow(name) + ". Rename one."};
    }
    found = entry;
  }
  return found;
}

const Description& Folder::describe(const Table& table) {
  Known& known = known_[table.fileName];
  if (!known.description) {
    const DataFile file(pathOf(table), oldEncoding_);
    known.label = file.label();
    known.description = file.describe();
  }
  return *known.description;
}

const std::u16string& Folder::labelOf(const Table& table) {
  std::optional<std::u16string>& label = known_[table.fileName].label;
  if (!label) label = DataFile(pathOf(table), oldEncoding_).label();
  return *label;
}

}  // namespace datafiles
