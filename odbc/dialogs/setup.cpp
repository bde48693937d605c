// The installer checks next to nothing, and doesn't notice every write that fails. So all is
// checked here before the first step, and read back after the last.
#include "odbc/dialogs/setup.h"

#include <odbcinst.h>
#include <sqlext.h>
#include <sys/file.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>

#include "odbc/client/data_source_attributes.h"
#include "odbc/dialogs/ini_backup.h"
#include "odbc/framework/connection/workarounds.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/library.h"
#include "platform/paths.h"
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

// Setups take turns at odbc.ini, and so does make_data_source. The installer empties the file and
// writes it anew at every step, so whoever read it meanwhile would take a part of it for all, and
// lose the rest.
class Turn {
 public:
  Turn() : file_(platform::File::tryOpen(dataSourcesFile(), O_RDWR | O_CREAT, kUsual)) {
    constexpr std::chrono::seconds kPatience(10);
    try {
      if (!file_ || file_.tryLock(platform::File::Lock::kExclusive, kPatience)) return;
    } catch (const std::system_error&) {
      return;  // a file server without locks
    }
    throw Refusal(ODBC_ERROR_REQUEST_FAILED, "Somebody else is changing " + file_.path() + '.');
  }
  Turn(const Turn&) = delete;
  // The application may have forked, and so copied the descriptor.
  ~Turn() { platform::changeFileLock(file_.descriptor(), LOCK_UN); }

 private:
  static constexpr unsigned kUsual = 0666;

  platform::File file_;
};

bool erase(const std::string& name) { return installerRemoveDsn(name) && !installerReadDsn(name); }

// Gives the section in the file the name and the values of `wanted`, and answers whether it has
// them.
bool store(const Section& wanted) {
  const std::string& name = wanted.name;
  std::optional<Section> now = installerReadDsn(name);
  // Only registering anew changes the letter case of a name. The installer would remove the old
  // section itself, but not notice if that failed.
  if (!now || now->name != name) {
    if (now && !erase(name)) return false;
    if (!installerWriteDsn(name, wanted.value("Driver"))) return false;
    now = installerReadDsn(name).value_or(Section());
  }
  for (const auto& [keyword, value] : wanted.entries) {
    if (now->has(keyword) && now->value(keyword) == value) continue;
    if (!installerWriteValue(name, keyword, value)) return false;
  }
  now = installerReadDsn(name);
  return now && std::ranges::all_of(wanted.entries, [&](const auto& entry) {
           return now->has(entry.first) && now->value(entry.first) == entry.second;
         });
}

// What the file says of the other data sources. The installer would take milliseconds for each
// value, so it is read here. An empty value is as good as none.
std::vector<std::string> valuesBut(const std::string& one, const std::string& other) {
  std::vector<std::string> values;
  const auto file = platform::IniFile::read(dataSourcesFile());
  if (!file) return values;
  for (const auto& section : file->sections()) {
    if (equalsIgnoreCase(section.name, one) || equalsIgnoreCase(section.name, other)) continue;
    values.push_back(section.name);
    for (const auto& entry : section.entries)
      if (!entry.value.empty()) values.push_back(entry.key + '=' + entry.value);
  }
  return values;
}

// Takes the `steps` that change the data source `name`, which was `oldName`. If they fail, or
// another data source has suffered, the file is put back and the change refused with `failure`.
void changeWholly(const std::string& name, const std::string& oldName, const Refusal& failure,
                  const std::function<bool()>& steps) try {
  IniBackup backup;
  const auto others = valuesBut(name, oldName);
  const bool isDone = steps();
  if (isDone && valuesBut(name, oldName) == others) return;
  if (!backup.restore())
    throw Refusal(failure.code, failure.what() + std::string(" The file may have been damaged."));
  if (!isDone) throw failure;
  throw Refusal(failure.code,
                failure.what() + (" unixODBC would damage another one there, as it does when a "
                                  "line has more than " +
                                  std::to_string(kLongestIniLine) + " bytes."));
} catch (const std::system_error& error) {
  throw Refusal(failure.code,
                failure.what() + (' ' + platform::systemErrorText(error.code().value())) + '.');
}

}  // namespace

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
  const Turn turn;
  initialName_ = given.value(field::kName);
  stored_ = readOwn(initialName_).value_or(Section{initialName_});
  values_.fields[field::kName] = initialName_ = stored_.name;
  for (const auto& row : kDataSourceAttributes) {
    const std::string keyword = toUtf8(row.keyword.longName), alias = toUtf8(row.keyword.shortName);
    std::string& value = values_.fields[keyword];
    value = given.has(keyword) ? given.value(keyword)
            : given.has(alias) ? given.value(alias)
                               : stored_.value(keyword);
    if (value.empty()) value = toUtf8(row.defaultValue);
  }
}

std::optional<Section> BaseSetup::readOwn(const std::string& name) const {
  refuseReservedName(name);
  std::optional<Section> section = installerReadDsn(name);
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
  const Turn turn;
  checkName(initialName_);
  if (!installerReadDsn(initialName_)) {
    UWORD mode = ODBC_BOTH_DSN;
    SQLGetConfigMode(&mode);
    throw Refusal(ODBC_ERROR_REMOVE_DSN_FAILED,
                  (mode == ODBC_USER_DSN     ? "The user has no data source "
                   : mode == ODBC_SYSTEM_DSN ? "The system has no data source "
                                             : "There is no data source ") +
                      quoted(initialName_) + '.');
  }
  const Refusal failure(ODBC_ERROR_REMOVE_DSN_FAILED, "The data source " + quoted(initialName_) +
                                                          " cannot be removed from odbc.ini.");
  changeWholly(initialName_, initialName_, failure, [&] { return erase(initialName_); });
}

bool BaseSetup::isRename(const std::string& name) const {
  return !initialName_.empty() && !equalsIgnoreCase(name, initialName_);
}

void BaseSetup::write() {
  const Turn turn;
  write(values_);
}

void BaseSetup::write(const Message& values) {
  const std::string name = values[field::kName];
  checkName(name);
  const std::optional<Section> inPlace = readOwn(name);
  if (inPlace && isRename(name))
    throw Refusal(ODBC_ERROR_INVALID_DSN, "A data source " + quoted(name) + " exists already.");
  const std::optional<Section> before = isRename(name) ? readOwn(initialName_) : inPlace;

  Section wanted = before.value_or(Section());
  wanted.name = name;
  wanted.set("Driver", driver_);
  for (const std::string& keyword : keywordsToWrite(values)) {
    checkValue(keyword, values[keyword]);
    wanted.set(keyword, values[keyword]);
  }
  if (!before) wanted.set("WorkArounds", std::to_string(kWorkArounds));

  const bool leavesOldName = before && !inPlace;
  const Refusal failure(ODBC_ERROR_REQUEST_FAILED,
                        "The data source " + quoted(name) + " cannot be written to odbc.ini.");
  changeWholly(name, initialName_, failure,
               [&] { return store(wanted) && (!leavesOldName || erase(before->name)); });
  initialName_ = name;
  wasSaved_ = true;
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
  const Turn turn;
  const std::string name = values[field::kName];
  const bool isMeantToBeNew = !wasSaved_ && (request_ == ODBC_ADD_DSN || initialName_.empty());
  if (isMeantToBeNew && !values.has(field::kMayReplace) && readOwn(name))
    return {Message::Kind::kExistsAlready};
  write(values);
  return {Message::Kind::kSaved};
} catch (const Refusal& refusal) {
  lastRefusal_ = refusal;
  return {Message::Kind::kRefused, {{field::kText, refusal.what()}}};
}

}  // namespace odbc::dialogs
