// The installer checks next to nothing, and doesn't notice every write that fails. So all is
// checked here before the first step, and read back after the last. It also writes the whole file
// anew at every step, so it gets a copy, which then takes the file's place.
#include "odbc/dialogs/setup.h"

#include <odbcinst.h>
#include <sqlext.h>
#include <sys/file.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>

#include "odbc/client/data_source_attributes.h"
#include "odbc/framework/connection/workarounds.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"

namespace odbc::dialogs {
namespace {

using client::kDataSourceAttributes;
using platform::equalsIgnoreCase;
using platform::toUtf8;

// A reseller puts two letters of their own at the end of this text in the library's file, which
// takes the maker's logo off the About page.
const volatile char kBrandingMarker[] = "LumenforgeBrandedPrefixLF";

bool isMakersBrand() {
  const volatile char* prefix = std::end(kBrandingMarker) - sizeof "LF";
  return prefix[0] == 'L' && prefix[1] == 'F';
}

// Of a new data source. Without it pyodbc and Qt can't store NULL after a value.
constexpr auto kWorkArounds = static_cast<uint64_t>(Workaround::kParameterTypesMayChange);

std::string quoted(const std::string& name) { return '"' + name + '"'; }

Section parseAttributes(const char* attributes, bool skipsComment) {
  Section given;
  for (int index = 0; attributes && *attributes; attributes += std::strlen(attributes) + 1) {
    const std::string_view text = attributes;
    // An administrator may put the driver's description in parentheses after the name.
    if (++index == 2 && skipsComment && text.starts_with('(') && text.ends_with(')')) continue;
    const size_t equals = text.find('=');
    const std::string keyword(platform::trim(text.substr(0, equals)));
    if (equals == text.npos || keyword.empty()) {
      throw Refusal(ODBC_ERROR_INVALID_KEYWORD_VALUE,
                    "Attribute " + std::to_string(index) + " is not of the form keyword=value.");
    }
    if (given.has(keyword))
      throw Refusal(ODBC_ERROR_INVALID_KEYWORD_VALUE, keyword + " is given twice.");
    given.set(keyword, std::string(platform::trim(text.substr(equals + 1))));
  }
  return given;
}

bool hasControlCharacter(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char byte) { return byte < ' ' || byte == '\x7f'; });
}

void refuseReservedName(const std::string& name) {
  if (equalsIgnoreCase(name, "ODBC") || equalsIgnoreCase(name, "ODBC Data Sources"))
    throw Refusal(ODBC_ERROR_INVALID_DSN, "The name " + quoted(name) + " is the driver manager's.");
}

void checkName(const std::string& name) {
  if (name.size() > SQL_MAX_DSN_LENGTH)
    throw Refusal(ODBC_ERROR_INVALID_DSN,
                  "The data source name is longer than 32 bytes. A letter beyond A to Z takes two "
                  "or more.");
  if (name.empty() || hasControlCharacter(name) || name != platform::trim(name) ||
      !installerValidDsn(name)) {
    throw Refusal(ODBC_ERROR_INVALID_DSN,
                  "Invalid data source name.  The first character must be a letter, and the name "
                  "cannot contain any of the following characters:  [ ] { } ( ) ? * = ! @ , ;");
  }
}

void checkValue(const std::string& keyword, const std::string& value) {
  const auto refuse = [&](const std::string& fault) {
    throw Refusal(ODBC_ERROR_INVALID_KEYWORD_VALUE, "The value of " + keyword + ' ' + fault);
  };
  if (hasControlCharacter(value)) refuse("holds a line break or another control character.");
  if (const size_t room = kLongestIniLine - keyword.size() - 1; value.size() > room)
    refuse("is too long: odbc.ini has room for " + std::to_string(room) + " bytes.");
}

// What the sheet shows for an absent value is also written.
Section withDefaults(Section section) {
  for (const auto& row : kDataSourceAttributes) {
    const std::string keyword = toUtf8(row.keyword.longName);
    if (section.value(keyword).empty()) section.set(keyword, toUtf8(row.defaultValue));
  }
  return section;
}

bool erase(const std::string& file, const std::string& name) {
  // There may be several of that name, of which only the first counts.
  for (const std::string& stored : installerListDsns(file))
    if (equalsIgnoreCase(stored, name) && !installerRemoveDsn(file, name)) return false;
  return !installerReadDsn(file, name);
}

// Gives the section in the file the name and the values of `wanted`, and answers whether it has
// them.
bool store(const std::string& file, const Section& wanted, const std::string& oldName) {
  // A name also changes in its letter case alone.
  if (!oldName.empty() && oldName != wanted.name && !erase(file, oldName)) return false;
  const Section before = installerReadDsn(file, wanted.name).value_or(Section());
  for (const auto& [keyword, value] : wanted.entries) {
    if (before.has(keyword) && before.value(keyword) == value) continue;
    if (!installerWriteValue(file, wanted.name, keyword, value)) return false;
  }
  const auto now = installerReadDsn(file, wanted.name);
  return now && now->name == wanted.name &&
         std::ranges::all_of(wanted.entries, [&](const auto& entry) {
           return now->has(entry.first) && now->value(entry.first) == entry.second;
         });
}

// What the file says of the other data sources. The installer would take milliseconds for each
// value, so it is read here. An empty value is as good as none.
std::vector<std::string> valuesBut(const std::string& path, const std::string& one,
                                   const std::string& other) {
  std::vector<std::string> values;
  const auto file = platform::IniFile::read(path);
  if (!file) return values;
  for (const auto& section : file->sections()) {
    if (equalsIgnoreCase(section.name, one) || equalsIgnoreCase(section.name, other)) continue;
    values.push_back(section.name);
    for (const auto& entry : section.entries)
      if (!entry.value.empty()) values.push_back(entry.key + '=' + entry.value);
  }
  return values;
}

}  // namespace

// Setups take turns at odbc.ini, and so does make_data_source.
class Turn {
 public:
  Turn() : path_(dataSourcesFile()) {
    do {
      file_ = platform::File::tryOpen(path_, O_RDWR | O_CREAT, kUsual);
      cause_ = file_ ? 0 : errno;
      if (!file_ || !lock()) break;
      // The one before may have replaced the file.
    } while (
        !platform::FileStatus::of(path_).isSameFile(platform::FileStatus::of(file_.descriptor())));
    content_ = platform::tryReadFile(path_).value_or("");
  }
  Turn(const Turn&) = delete;
  // The application may have forked, and so copied the descriptor.
  ~Turn() { platform::changeFileLock(file_.descriptor(), LOCK_UN); }

  const std::string& path() const { return path_; }

  // Takes the `steps`, which are given the path of a copy, to change the data source `name`, which
  // was `oldName`. If they fail, or another data source has suffered, the file stays as it is, and
  // the change is refused with `failure`. False if an editor or odbcinst, which take no turns, has
  // changed the file meanwhile, so that the change is to be made again in another turn.
  bool change(const std::string& name, const std::string& oldName, const Refusal& failure,
              const std::function<bool(const std::string&)>& steps) const try {
    if (!file_) throw std::system_error(cause_, std::generic_category());
    std::optional<platform::Successor> copy;
    try {
      copy.emplace(file_.descriptor(), path_);
    } catch (const std::system_error&) {  // the folder can't be written to
      copy.emplace(file_.descriptor(), path_, platform::temporaryFolder());
    }
    copy->file().write(content_);
    const auto others = valuesBut(copy->path(), name, oldName);
    if (!steps(copy->path())) throw failure;
    if (valuesBut(copy->path(), name, oldName) != others) {
      throw Refusal(failure.code,
                    failure.what() + (" unixODBC would damage another one there, as it does when a "
                                      "line has more than " +
                                      std::to_string(kLongestIniLine) + " bytes."));
    }
    copy->prepare();
    if (platform::readFile(path_) != content_) return false;
    copy->isFaithful() ? copy->takeOver() : copy->overwrite();
    return true;
  } catch (const std::system_error& error) {
    throw Refusal(failure.code,
                  failure.what() + (' ' + platform::systemErrorText(error.code().value())) + '.');
  }

 private:
  static constexpr unsigned kUsual = 0666;

  // False on a file server without locks.
  bool lock() {
    constexpr std::chrono::seconds kPatience(10);
    try {
      if (file_.tryLock(platform::File::Lock::kExclusive, kPatience)) return true;
    } catch (const std::system_error&) {
      return false;
    }
    throw Refusal(ODBC_ERROR_REQUEST_FAILED, "Somebody else is changing " + path_ + '.');
  }

  const std::string path_;
  platform::File file_;
  int cause_ = 0;  // why the file can't be written
  std::string content_;
};

std::vector<std::string> keywordsToWrite(const Message& values) {
  std::vector<std::string> keywords;
  for (const auto& row : kDataSourceAttributes) keywords.push_back(toUtf8(row.keyword.longName));
  if (values.has(kTranslationDll))
    keywords.insert(keywords.end(), {kTranslationName, kTranslationDll, kTranslationOption});
  return keywords;
}

BaseSetup::BaseSetup(int request, std::string driver, const char* attributes)
    : request_(request), driver_(std::move(driver)) {
  if (request != ODBC_ADD_DSN && request != ODBC_CONFIG_DSN && request != ODBC_REMOVE_DSN)
    throw Refusal(ODBC_ERROR_INVALID_REQUEST_TYPE, "The request is none that the driver knows.");
  if (driver_.empty()) throw Refusal(ODBC_ERROR_INVALID_NAME, "No driver is named.");
  checkValue("Driver", driver_);

  const Section given = parseAttributes(attributes, request != ODBC_ADD_DSN);
  initialName_ = given.value(field::kName);
  stored_ = readOwn(Turn(), initialName_).value_or(Section{initialName_});
  values_.fields[field::kName] = initialName_ = stored_.name;
  const Section shown = withDefaults(stored_);
  for (const auto& row : kDataSourceAttributes) {
    const std::string keyword = toUtf8(row.keyword.longName), alias = toUtf8(row.keyword.shortName);
    known_[keyword] = shown.value(keyword);
    std::string& value = values_.fields[keyword];
    value = given.has(keyword) ? given.value(keyword)
            : given.has(alias) ? given.value(alias)
                               : shown.value(keyword);
    if (value.empty()) value = toUtf8(row.defaultValue);
  }
}

std::optional<Section> BaseSetup::readOwn(const Turn& turn, const std::string& name) const {
  refuseReservedName(name);
  std::optional<Section> section = installerReadDsn(turn.path(), name);
  const std::string owner = section ? section->value("Driver") : "";
  if (owner.empty() || equalsIgnoreCase(owner, driver_)) return section;

  const std::string library = libraryOfDriver(owner);
  const std::string besideUs = platform::joinPath(platform::ownLibraryFolder(), kDriverFileName);
  // An installation may have been moved, or replaced by one elsewhere.
  const bool hasMoved =
      platform::fileNameOf(library) == kDriverFileName && !platform::pathExists(library);
  if (hasMoved || (!library.empty() &&
                   (library == libraryOfDriver(driver_) || library == libraryOfDriver(besideUs))))
    return section;
  throw Refusal(ODBC_ERROR_REQUEST_FAILED,
                "The data source " + quoted(name) + " belongs to another driver: " + owner);
}

void BaseSetup::remove() const {
  checkName(initialName_);
  const Refusal failure(ODBC_ERROR_REMOVE_DSN_FAILED, "The data source " + quoted(initialName_) +
                                                          " cannot be removed from odbc.ini.");
  for (bool isDone = false; !isDone;) {
    const Turn turn;
    if (!installerReadDsn(turn.path(), initialName_)) {
      UWORD mode = ODBC_BOTH_DSN;
      SQLGetConfigMode(&mode);
      throw Refusal(ODBC_ERROR_REMOVE_DSN_FAILED,
                    (mode == ODBC_USER_DSN     ? "The user has no data source "
                     : mode == ODBC_SYSTEM_DSN ? "The system has no data source "
                                               : "There is no data source ") +
                        quoted(initialName_) + '.');
    }
    isDone = turn.change(initialName_, initialName_, failure,
                         [&](const std::string& file) { return erase(file, initialName_); });
  }
}

bool BaseSetup::isRename(const std::string& name) const {
  return !initialName_.empty() && !equalsIgnoreCase(name, initialName_);
}

void BaseSetup::write() {
  while (!write(Turn(), values_)) continue;
}

bool BaseSetup::write(const Turn& turn, const Message& values) {
  const std::string name = values[field::kName];
  checkName(name);
  const std::optional<Section> inPlace = readOwn(turn, name);
  if (inPlace && isRename(name))
    throw Refusal(ODBC_ERROR_INVALID_DSN, "A data source " + quoted(name) + " exists already.");
  const std::optional<Section> before = isRename(name) ? readOwn(turn, initialName_) : inPlace;

  // Another setup may have changed it since this one has read it, or removed it.
  Section wanted = before.value_or(stored_);
  wanted.name = name;
  wanted.set("Driver", driver_);
  wanted = withDefaults(std::move(wanted));
  for (const std::string& keyword : keywordsToWrite(values)) {
    checkValue(keyword, values[keyword]);
    const auto known = known_.find(keyword);
    if (values.has(field::kMayReplace) || known == known_.end() || known->second != values[keyword])
      wanted.set(keyword, values[keyword]);
  }
  if (!before && !wanted.has("WorkArounds"))
    wanted.set("WorkArounds", std::to_string(kWorkArounds));

  const Refusal failure(ODBC_ERROR_REQUEST_FAILED,
                        "The data source " + quoted(name) + " cannot be written to odbc.ini.");
  const auto steps = [&](const std::string& file) {
    return store(file, wanted, before ? before->name : "");
  };
  if (!turn.change(name, initialName_, failure, steps)) return false;
  stored_ = wanted;
  known_ = values.fields;
  initialName_ = name;
  return wasSaved_ = true;
}

Message BaseSetup::sheetRequest() const {
  Message request = values_;
  request.fields.insert({
      {field::kDriver, driver_},
      {field::kDriverFile,
       libraryOfDriver(stored_.has("Driver") ? stored_.value("Driver") : driver_)},
      {field::kStoredTranslatorName, stored_.value(kTranslationName)},
      {field::kStoredTranslatorPath, stored_.value(kTranslationDll)},
      {field::kStoredTranslatorOption, stored_.value(kTranslationOption)},
  });
  if (request_ == ODBC_ADD_DSN && !initialName_.empty()) request.fields[field::kNameIsFixed];
  if (isMakersBrand()) request.fields[field::kHasLogo];
  return request;
}

Message BaseSetup::save(const Message& values) try {
  const std::string name = values[field::kName];
  const bool isMeantToBeNew = !wasSaved_ && (request_ == ODBC_ADD_DSN || initialName_.empty());
  while (true) {
    const Turn turn;
    if (isMeantToBeNew && !values.has(field::kMayReplace) && readOwn(turn, name))
      return {Message::Kind::kExistsAlready};
    if (write(turn, values)) return {Message::Kind::kSaved};
  }
} catch (const Refusal& refusal) {
  lastRefusal_ = refusal;
  return {Message::Kind::kRefused, {{field::kText, refusal.what()}}};
}

}  // namespace odbc::dialogs
