/*
 * Turns databases.ini into a DatabaseList and finds its entries by name, in any case of letters. A
 * Reader opens the file, notes whether others may have written it, and goes through the sections
 * twice: first the databases, then the codes and views, since codes need their database to be
 * listed. The first thing that it can't take ends the read with a failure, so a half-filled list
 * never gets out. Codes are known by their place in the list, so their order must not change
 * later.
 */
#include "engine/distributed/database_list.h"

#include <cerrno>
#include <set>

#include "platform/ini_file.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

using platform::equalsIgnoreCase;
using platform::toUtf16;
using Section = platform::IniFile::Section;
using Entry = platform::IniFile::Entry;

// 4 MiB. The size is compared with it first, and the read is limited by it as well, so a file that
// grows in between is not read any further.
constexpr size_t kMostBytes = 4 << 20;

// A key whose value is one digit, the member that it sets, and its range, both ends included. A
// value above 9 could not be given, as setNumber takes a single character.
struct NumberKey {
  std::string_view key;
  int DatabaseSettings::*setting;
  int lowest, highest;
};
constexpr NumberKey kNumberKeys[] = {
    {"SqlSyntaxType", &DatabaseSettings::iSqlSyntaxType, kAnsiJoins, kNestedJoins},
    {"UseTableQualifier", &DatabaseSettings::bUseTableQualifier, 0, 1},
    {"UseTableOwner", &DatabaseSettings::bUseTableOwner, 0, 1},
    {"UseUnicodeLiteralPrefix", &DatabaseSettings::bUseUnicodeLiteralPrefix, 0, 1}};

// The pieces are trimmed views into `text`, and empty ones are kept: "a;" gives "a" and "", and an
// empty text gives one empty piece.
std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find(separator, start), text.size());
    pieces.push_back(platform::trim(text.substr(start, end - start)));
    start = end + 1;
  }
  return pieces;
}

// Any other key may have the database's driver load a library, or be one. Behind a value in braces
// one can follow without a semicolon, and unixODBC makes a semicolon of other characters, such as a
// Cyrillic л. Of two DSNs it takes the driver of one, and a driver the settings of the other; for
// none it takes the user's first one.
bool namesOnlyADataSource(std::string_view connectString) {
  constexpr size_t kMostBytes = 1000;  // some drivers crash when they get tens of thousands
  const auto isPlain = [](char c) { return c >= ' ' && c <= '~' && c != '{' && c != '}'; };
  if (connectString.size() > kMostBytes || !std::ranges::all_of(connectString, isPlain))
    return false;
  // Each key is struck off when it comes, so an unknown key and a repeated one fail alike: in
  // DSN=a;DSN=b the second finds nothing to erase. Empty items pass, such as the one after a last
  // semicolon.
  std::set<std::string> missing{"DSN", "UID", "PWD"};
  for (const std::string_view item : split(connectString, ';')) {
    const std::string key = platform::toUpper(platform::trim(item.substr(0, item.find('='))));
    if (!item.empty() && (item.ends_with('=') || !missing.erase(key))) return false;
  }
  return !missing.contains("DSN");
}

// Whether it leads a user only to what he has set up for himself. In another schema, a view can run
// its maker's functions with the rights of whoever reads it.
bool isHarmless(const Entry& entry) {
  if (equalsIgnoreCase(entry.key, "Connect")) return namesOnlyADataSource(entry.value);
  return !equalsIgnoreCase(entry.key, "Schema") &&
         !equalsIgnoreCase(entry.key, "UseTableQualifier");
}

// The pointer leads into the vector, so it holds only until an item is added.
template <class Item>
const Item* named(const std::vector<Item>& items, std::u16string_view name) {
  const auto found = std::ranges::find_if(
      items, [&](const Item& item) { return equalsIgnoreCase(item.name, name); });
  return found == items.end() ? nullptr : &*found;
}

class Reader {
 public:
  explicit Reader(const std::string& path) : path_(path) {}

  DatabaseList read() {
    bool isMisled = false;
    platform::File opened = platform::tryOpenChosen(path_, isMisled);
    if (!opened || opened.size() > kMostBytes) {
      // errno tells nothing about a file that was opened but is too large.
      const int cause = opened ? EFBIG : errno;
      failWithText(Message::General, formatted("The list of databases %s cannot be read: %s.",
                                               path_, platform::systemErrorText(cause)));
    }
    // Has to be known before the sections are added, since addDatabase refuses some entries by it.
    // The question is about the opened file, which is the one that is read.
    isForeign_ = isMisled || !platform::isWrittenByTrusted(opened);
    const auto file = platform::IniFile::parse(opened.readRest(kMostBytes));
    if (file.firstSkippedLine()) refuse(file.firstSkippedLine(), "It is no section and no key");
    // Codes may stand before their database.
    for (const bool databases : {true, false}) {
      for (const Section& section : file.sections()) add(section, databases);
    }
    return std::move(list_);
  }

 private:
  // The line itself isn't shown: it may hold a password.
  [[noreturn]] void refuse(size_t line, const std::string& reason) const {
    failWithText(Message::General, formatted("%s: %s.", placeOf(line), reason));
  }

  std::string placeOf(size_t line) const { return formatted("%s, line %d", path_, line); }

  void add(const Section& section, bool databases) {
    const std::string_view header = section.name;
    // `Codes sales.orders.state` has the kind `Codes` and the name after the blank. A header
    // without a blank leaves the name empty, which is refused below.
    const std::string_view kind = header.substr(0, header.find(' '));
    const std::string_view name = platform::trim(header.substr(kind.size()));
    if (equalsIgnoreCase(kind, "Database") != databases) return;
    if (name.empty()) refuse(section.line, "The section needs a kind and a name");
    // Codes leave before the check for repeated keys, which ignores case: `a` and `A` may be two
    // codes. addCodes has a check of its own.
    if (equalsIgnoreCase(kind, "Codes")) return addCodes(section, name);
    if (!databases && !equalsIgnoreCase(kind, "View"))
      refuse(section.line, "A section is a Database, Codes or a View");
    // Only names of the same kind collide: a view may have the name of a database.
    if (databases ? !!list_.database(toUtf16(name)) : !!list_.view(toUtf16(name)))
      refuse(section.line, formatted("The name %s is taken", name));
    std::set<std::string> keys;
    for (const Entry& entry : section.entries) {
      if (!keys.insert(platform::toUpper(entry.key)).second)
        refuse(entry.line, "The key is repeated");
    }
    databases ? addDatabase(section, name) : addView(section, name);
  }

  void addDatabase(const Section& section, std::string_view name) {
    DatabaseList::Database& database = list_.databases.emplace_back();
    database.name = toUtf16(name);
    database.type = "ODBC";
    for (const Entry& entry : section.entries) {
      if (isForeign_ && !isHarmless(entry))
        refuse(
            entry.line,
            "Others than you and root can write the file or its folder, so it may have neither "
            "Schema nor UseTableQualifier, and in Connect only a short DSN, UID and PWD, none of "
            "them empty, in ASCII and without braces. Have root own the file, or let only "
            "yourself write both");
      if (equalsIgnoreCase(entry.key, "Type")) {
        database.type = entry.value;
      } else if (equalsIgnoreCase(entry.key, "Connect")) {
        database.connectString = entry.value;
      } else if (equalsIgnoreCase(entry.key, "Schema")) {
        database.schema = toUtf16(entry.value);
      } else if (equalsIgnoreCase(entry.key, "Functions")) {
        addFunctions(database, entry);
      } else {
        // Whatever is left has to be one of kNumberKeys; setNumber refuses the rest.
        setNumber(database.settings, entry);
      }
    }
    if (database.connectString.empty()) refuse(section.line, "The database has no Connect");
  }

  void setNumber(DatabaseSettings& settings, const Entry& entry) const {
    for (const auto& [key, setting, lowest, highest] : kNumberKeys) {
      if (!equalsIgnoreCase(entry.key, key)) continue;
      // A value that isn't one character long becomes kNotSet, which therefore has to lie outside
      // each range. Other characters are caught by the range: for UseTableOwner, `x` gives 120 -
      // 48 = 72, which is above 1.
      settings.*setting = entry.value.size() == 1 ? entry.value[0] - '0' : kNotSet;
      if (settings.*setting >= lowest && settings.*setting <= highest) return;
      refuse(entry.line, formatted("%s is a number from %d to %d", key, lowest, highest));
    }
    refuse(entry.line, "A database has no such key");
  }

  void addFunctions(DatabaseList::Database& database, const Entry& entry) const {
    constexpr std::string_view kBrackets = "()", kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789";
    // split would make one empty piece of it, which would be refused as a name.
    if (entry.value.empty()) return;
    for (std::string_view item : split(entry.value, ',')) {
      const bool brackets = item.ends_with(kBrackets);
      // `now()` loses its two brackets and is kept as NOW, with brackets; `upper` is kept as
      // UPPER, without. `now ()` is refused for its blank. If a function is listed twice, the last
      // one counts.
      const std::string name =
          platform::toUpper(item.substr(0, item.size() - brackets * kBrackets.size()));
      if (name.empty() || name.find_first_not_of(kLetters) != name.npos)
        refuse(entry.line, formatted("<%s> is not the name of a function", item));
      database.functions[name] = {true, brackets};
    }
  }

  void addCodes(const Section& section, std::string_view name) {
    const std::vector<std::string_view> parts = split(name, '.');
    if (parts.size() != 3 || !list_.database(toUtf16(parts[0])))
      refuse(section.line, "Codes are for database.table.column, of a database in this file");
    DatabaseList::Codes codes{toUtf16(parts[0]), toUtf16(parts[1]), toUtf16(parts[2]),
                              placeOf(section.line)};
    if (list_.codesOf(codes.database, codes.table, codes.column) != kNotSet)
      refuse(section.line, "The column has codes already");
    for (const Entry& entry : section.entries) {
      const std::u16string code = toUtf16(entry.key), meaning = toUtf16(entry.value);
      // Each code has one meaning and each meaning one code, so that values can be translated both
      // ways. After `1=open`, `2=open` fails at the second map. Case counts here.
      if (!codes.toGlobal.emplace(code, meaning).second ||
          !codes.toDatabase.emplace(meaning, code).second)
        refuse(entry.line, "The code or its meaning is repeated");
    }
    list_.codes.push_back(std::move(codes));
  }

  void addView(const Section& section, std::string_view name) {
    for (const Entry& entry : section.entries) {
      if (!equalsIgnoreCase(entry.key, "Query")) refuse(entry.line, "A view has no such key");
    }
    if (section.entries.empty()) refuse(section.line, "The view has no Query");
    // There is exactly one entry: each is a Query, and add has refused repeated keys.
    list_.views.push_back({toUtf16(name), toUtf16(section.entries.front().value)});
  }

  // Only a reference, so the path has to outlive the Reader.
  const std::string& path_;
  bool isForeign_ = false;  // others than this user and root can have written the file
  DatabaseList list_;
};

}  // namespace

DatabaseList DatabaseList::read(const std::string& path) { return Reader(path).read(); }

const DatabaseList::Database* DatabaseList::database(std::u16string_view name) const {
  return named(databases, name);
}

const DatabaseList::View* DatabaseList::view(std::u16string_view name) const {
  return named(views, name);
}

// Gives a column's codes as a number, counted from 0: those of the third Codes section have 2. The
// coordinator's translate_value uses such a number as an index into `codes`.
int DatabaseList::codesOf(std::u16string_view database, std::u16string_view table,
                          std::u16string_view column) const {
  const auto found = std::ranges::find_if(codes, [&](const Codes& each) {
    return equalsIgnoreCase(each.database, database) && equalsIgnoreCase(each.table, table) &&
           equalsIgnoreCase(each.column, column);
  });
  return found == codes.end() ? kNotSet : found - codes.begin();
}

}  // namespace engine
