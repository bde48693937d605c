// Which entries of a folder are tables.
#include "providers/datafiles/folder.h"

#include <dirent.h>
#include <unicode/normalizer2.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <memory>
#include <set>
#include <system_error>
#include <thread>

#include "providers/datafiles/file_start.h"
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
  return name.size() <= DAMOBJ_MAX_NAME && std::ranges::none_of(name, isControl) &&
         std::ranges::none_of(kSystemTables,
                              [&](auto* taken) { return sameName(taken, name.c_str()); });
}

bool beginsLikeDataFile(std::string_view start) {
  constexpr std::size_t kWrapperMagicAt = 8;
  return start.starts_with("$FL2") || start.starts_with("$FL3") ||
         start.find("ENCRYPTEDSAV") == kWrapperMagicAt;
}

// As of a data file while a save copies the new content over the old one, or was killed at that.
bool isBlank(std::string_view start) {
  return !start.empty() && start.find_first_not_of('\0') == start.npos;
}

// "people.sav" is the table, and not its backup "people.bak" or "people.sav~".
bool hasUsualEnd(const std::string& fileName) {
  return fileName.size() > 3 && strcasecmp(&fileName[fileName.size() - 3], "sav") == 0;
}

// On NFS, a save gives the old file a second name for a moment, as ".survey.sav.before". If the
// program is killed then, the file may have no other; the new one is then still a draft. Gives the
// usual name, or nothing.
std::string_view usualName(std::string_view spareName) {
  constexpr std::string_view kEnd = ".before";
  if (!spareName.ends_with(kEnd) || spareName.size() <= kEnd.size() + 1) return {};
  return spareName.substr(1, spareName.size() - 1 - kEnd.size());
}

std::set<std::string> readNames(const std::string& path) {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
  if (!folder) {
    throw Refusal{"HY000", "The folder \"" + path + "\" cannot be read: " +
                               std::generic_category().message(errno) + "."};
  }
  std::set<std::string> names;
  while (const dirent* entry = readdir(folder.get())) names.insert(entry->d_name);
  return names;
}

// btrfs can leave out a file that is replaced meanwhile. So while the folder changes, it is read
// again, and each name counts that was there once.
std::set<std::string> namesIn(const std::string& path) {
  constexpr int kMostReadings = 5;
  std::set<std::string> all;
  for (int reading = 0; reading < kMostReadings; ++reading) {
    const FileVersion before(path);
    std::set<std::string> names = readNames(path);
    if (FileVersion(path) == before) return names;
    all.merge(names);
  }
  return all;
}

}  // namespace

void Folder::readEntries() {
  listed_ = {};
  entries_.clear();
  const FileVersion version(path_);
  const auto add = [this](std::string_view usualName, std::string_view fileName) {
    std::u16string name = composed(wide(usualName.substr(0, usualName.rfind('.'))).c_str());
    if (canNameTable(name)) entries_.push_back({std::move(name), std::string(fileName)});
  };
  std::vector<std::string> spareNames;
  bool hasDraft = false;
  const std::set<std::string> names = namesIn(path_);
  std::erase_if(known_, [&](const auto& each) { return !names.contains(each.first); });
  for (const std::string& fileName : names) {
    if (!fileName.starts_with('.')) {
      // "people.sav.bak" is no table of its own.
      const std::string stem = fileName.substr(0, fileName.rfind('.'));
      const bool isBackup = stem != fileName && names.contains(stem) && hasUsualEnd(stem);
      if (!isBackup) add(fileName, fileName);
    } else if (fileName.starts_with(".saving")) {
      hasDraft = true;
    } else if (!usualName(fileName).empty()) {
      spareNames.emplace_back(fileName);
    }
  }
  for (const std::string& spareName : spareNames) {
    if (hasDraft && std::ranges::count(entries_, usualName(spareName), &Table::fileName) == 0)
      add(usualName(spareName), spareName);
  }
  std::ranges::sort(entries_, [](const Table& left, const Table& right) {
    const int order = glf_wstricmp(left.name.c_str(), right.name.c_str());
    const auto rank = [](const Table& entry) {
      return std::pair(!hasUsualEnd(entry.fileName), std::string_view(entry.fileName));
    };
    return order != 0 ? order < 0 : rank(left) < rank(right);
  });
  listed_ = version;
}

Folder::Kind Folder::kindOf(const Table& entry) {
  const std::string path = pathOf(entry);
  const FileVersion version(path);
  if (!version.isRegularFile()) return Kind::kOther;
  Known& known = known_[entry.fileName];
  if (version.confirms(known.version) && known.kind != Kind::kUnreadable) return known.kind;

  known = {version, Kind::kUnreadable, {}, {}};
  char start[20];
  const ssize_t size = readStart(path, start);
  if (size < 0) return errno == EWOULDBLOCK || errno == EINTR ? Kind::kBusy : known.kind;
  const std::string_view text(start, size);
  if (!isBlank(text)) known.kind = beginsLikeDataFile(text) ? Kind::kDataFile : Kind::kOther;
  return known.kind;
}

// A file server lets go of a file that a client has open only when that has answered. All are asked
// before the first is waited for, so many cost no more time than one.
template <typename Filter>
std::vector<Folder::Candidate> Folder::examine(const Filter& isWanted) {
  using namespace std::chrono;
  std::vector<Candidate> candidates;
  for (const Table& entry : entries_) {
    if (isWanted(entry.name.c_str())) candidates.push_back({entry, kindOf(entry)});
  }
  const auto isBusy = [](const Candidate& candidate) { return candidate.kind == Kind::kBusy; };
  const auto deadline = steady_clock::now() + seconds(2);
  while (std::ranges::any_of(candidates, isBusy) && steady_clock::now() < deadline) {
    std::this_thread::sleep_for(milliseconds(5));
    for (Candidate& each : candidates) {
      if (isBusy(each)) each.kind = kindOf(each.entry);
    }
  }
  std::vector<Candidate> files;
  for (const Candidate& each : candidates) {
    // Even of a table that can't be read now.
    const bool isBackup = !hasUsualEnd(each.entry.fileName) && !files.empty() &&
                          hasUsualEnd(files.back().entry.fileName) &&
                          sameName(files.back().entry.name.c_str(), each.entry.name.c_str());
    if (each.kind != Kind::kOther && !isBackup) files.push_back(each);
  }
  return files;
}

std::vector<Table> Folder::list(const std::function<bool(const char16_t*)>& isWanted) {
  std::vector<Table> tables;
  readEntries();
  for (const auto& [entry, kind] : examine(isWanted)) {
    if (kind != Kind::kDataFile) continue;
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
std::optional<Table> Folder::find(const char16_t* spelling, Purpose purpose) {
  const std::u16string composedName = composed(spelling);
  const char16_t* const name = composedName.c_str();
  if (FileVersion(path_).confirms(listed_)) {
    if (const Table* only = purpose == Purpose::kOpen ? onlyKnownFile(name) : nullptr) return *only;
    if (std::optional<Table> table = findAmongEntries(name)) return table;
  }
  readEntries();
  return findAmongEntries(name);
}

std::optional<Table> Folder::findFor(std::int32_t preparation, const char16_t* name) {
  if (preparation == 0) return find(name, Purpose::kDescribe);
  if (std::exchange(preparation_, preparation) != preparation) found_.clear();
  const auto known = found_.find(name);
  if (known != found_.end()) return known->second;
  return found_[name] = find(name, Purpose::kDescribe);
}

// Null if there are others of the name, or if it wasn't a data file when it was last looked at.
const Table* Folder::onlyKnownFile(const char16_t* name) const {
  const auto hasName = [name](const Table& entry) { return sameName(entry.name.c_str(), name); };
  const auto entry = std::ranges::find_if(entries_, hasName);
  if (entry == entries_.end() || std::any_of(entry + 1, entries_.end(), hasName)) return nullptr;
  const auto known = known_.find(entry->fileName);
  return known != known_.end() && known->second.kind == Kind::kDataFile ? &*entry : nullptr;
}

std::optional<Table> Folder::findAmongEntries(const char16_t* name) {
  // Nobody can tell what an unreadable file is. If it is the only candidate, opening it says why.
  std::optional<Table> found, unreadable;
  const auto isWanted = [name](const char16_t* other) { return sameName(other, name); };
  for (const auto& [entry, kind] : examine(isWanted)) {
    if (kind == Kind::kUnreadable || kind == Kind::kBusy) unreadable = entry;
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
