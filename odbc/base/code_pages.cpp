// The code-page tables, and the search for the application's code page.
#include "odbc/base/code_pages.h"

#include <algorithm>
#include <charconv>

#include "odbc/base/profile.h"
#include "odbc/base/value_parser.h"
#include "svclayer/runtime/character_sets.h"

namespace odbc {
namespace {

// A table row. lookUp() searches by halving, so the rows of each included table must stand in
// ascending order of `key`; a row out of place could hide itself or others.
template <class Value>
struct Row {
  int64_t key;
  Value value;
};
constexpr Row<CodePage> kApplicationCodePages[] = {
#include "odbc/base/application_code_pages.inc"
};
constexpr Row<CodePage> kWindowsCodePages[] = {
#include "odbc/base/windows_code_pages.inc"
};
constexpr Row<const char*> kConverterNames[] = {
#include "odbc/base/converter_names.inc"
};
// A row added to or removed from either of these tables needs its count changed here too.
static_assert(std::size(kApplicationCodePages) == 78 && std::size(kWindowsCodePages) == 73);

constexpr CodePage kLastRegisteredCodePage = 2259;

// Finds the first row whose key is not below `key`, which is either the match or proof that there
// is none.
template <class Value, size_t count>
std::optional<Value> lookUp(const Row<Value> (&table)[count], int64_t key) {
  const auto* row =
      std::partition_point(table, table + count, [key](const auto& row) { return row.key < key; });
  return row != table + count && row->key == key ? std::optional(row->value) : std::nullopt;
}

// Reads the digits at the start and ignores the rest: "1252 x" gives 1252. Text that does not
// start with a number, or one too large for 64 bits, gives 0.
int64_t leadingNumber(KvSubStringW text) {
  const std::string digits = platform::toUtf8(text);
  int64_t number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return number;
}

// Takes the next entry off a connection string, forgiving what the parser would refuse.
struct Entry {
  KvSubStringW keyword;
  std::optional<KvStringW> value;
};
// Each call on non-empty text removes at least one character, so a loop over the entries ends. A
// keyword without "=" has no value, whereas "DSN=" has an empty one.
Entry takeEntry(KvSubStringW& text) {
  const auto takeUpTo = [&text](KvSubStringW stops) {
    const KvSubStringW taken = text.substr(0, text.find_first_of(stops));
    text.remove_prefix(taken.size());
    return kvTrim(taken);
  };
  Entry entry{takeUpTo(u"=;")};
  if (text.starts_with(u'=')) {
    text = kvTrimLeft(text.substr(1));
    // Zero means that there is no braced value to use; the text up to the next semicolon then
    // becomes the value.
    const size_t braced = text.starts_with(u'{') ? kvReadBraced(text, entry.value.emplace()) : 0;
    text.remove_prefix(braced);
    // After a braced value this only skips what stands between the closing brace and the
    // semicolon.
    const KvSubStringW plain = takeUpTo(u";");
    if (!braced) entry.value = plain;
  }
  // Steps over the semicolon, or over nothing at the end of the text.
  text.remove_prefix(!text.empty());
  return entry;
}

using NumberReader = int64_t(KvSubString section, KvSubString key, int64_t fallback);

// IANAAppCodePage wins over AppCodePage and is taken as it stands, whereas the older number must
// be in its table. A setting of -1 counts as absent.
std::optional<CodePage> codePageOfSection(NumberReader* read, KvSubString section) {
  constexpr int64_t kMissing = -1;
  if (const CodePage page = read(section, "IANAAppCodePage", kMissing); page != kMissing)
    return page;
  const int64_t number = read(section, "AppCodePage", kMissing);
  return number == kMissing ? std::nullopt : kvAppCodePageToIana(number);
}

std::optional<CodePage> codePageOfDataSource(KvSubString section) {
  const auto isAbout = [](const KvStringW& key) {
    return platform::equalsIgnoreCase(key, u"IANAAppCodePage") ||
           platform::equalsIgnoreCase(key, u"AppCodePage");
  };
  if (std::ranges::none_of(kvDataSourceKeys(platform::toUtf16(section)), isAbout))
    return std::nullopt;
  return codePageOfSection(kvGetOdbcIniInt, section);
}

}  // namespace

// The driver's own table comes first, so it can override a registered name, and it is the only
// source for numbers above 2259.
const char* kvIanaToIcuName(CodePage page) {
  if (const auto name = lookUp(kConverterNames, page)) return *name;
  IANACS_Info info;
  const bool registered = page > 0 && page <= kLastRegisteredCodePage;
  return registered && IANACS_GetInfo(page, &info) == 0 ? info.name : nullptr;
}

std::optional<CodePage> kvAppCodePageToIana(int64_t number) {
  return lookUp(kApplicationCodePages, number);
}

std::optional<CodePage> kvWindowsCodePageToIana(int64_t number) {
  return lookUp(kWindowsCodePages, number);
}

// IANAAppCodePage with a value ends the search at once, so a DSN behind it is not seen; the caller
// needs none then. "ACP=x;ACP=y" leaves the outcome for y, even if y is unknown and the result is
// empty.
std::optional<CodePage> kvConnectStringCodePage(KvSubStringW text, KvStringW& dataSource) {
  std::optional<CodePage> provisional;
  while (!text.empty()) {
    const Entry entry = takeEntry(text);
    const auto is = [&](KvSubStringW name) { return kvStrEqualNoCase(entry.keyword, name); };
    if (is(u"IANAAppCodePage") || is(u"IACP")) {
      if (entry.value) return leadingNumber(*entry.value);
      // The keyword without a value also drops an AppCodePage found before it.
      provisional.reset();
    } else if (is(u"AppCodePage") || is(u"ACP")) {
      provisional = entry.value ? kvAppCodePageToIana(leadingNumber(*entry.value)) : std::nullopt;
    } else if (is(u"DSN") && entry.value && dataSource.empty()) {
      // An empty DSN leaves `dataSource` empty, so a later one can still fill it.
      dataSource = *entry.value;
    }
  }
  return provisional;
}

CodePage kvGetAppCodePage(KvSubStringW connectString) {
  KvStringW dataSource;
  const auto named = kvConnectStringCodePage(connectString, dataSource);
  return named ? *named : kvGetAppCodePageA(platform::toUtf8(dataSource));
}

// Each place is asked only if those before it gave no page. An AppCodePage number that the table
// lacks counts as none, so the search goes on.
CodePage kvGetAppCodePageA(KvSubString dataSource) {
  std::optional<CodePage> page;
  if (!dataSource.empty()) page = codePageOfDataSource(dataSource);
  if (!page) page = codePageOfDataSource("ODBC");
  if (!page) page = codePageOfSection(kvGetOdbcInstIniInt, "ODBC");
  return page.value_or(kCodePageUtf8);
}

}  // namespace odbc
