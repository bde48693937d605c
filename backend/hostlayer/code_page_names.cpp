// Choosing among ICU's aliases.
#include "backend/hostlayer/code_page_names.h"

#include <charconv>
#include <cstdio>
#include <vector>

#include "platform/text.h"

namespace hostlayer {
namespace {

using platform::equalsIgnoreCase;
using platform::startsWithIgnoreCase;

// Translates between the names and the Windows numbers of code pages by searching ICU's alias
// lists. On the way in, icuAliasFor turns a name or digits into something for ICU, and
// openConverter opens that. On the way out, reportedName and nameOfCodePage choose a name, and
// numberOfCodePage reads a number out of the aliases. The two tables below hold the exceptions to
// what the alias lists alone would give. A name that ICU suggests in place of another is used only
// once opensTheSame confirms that it leads back to the same code page.
constexpr int kGreatestNumber = 99999;
constexpr int kLatin1Number = 28591;
constexpr char kLatin1[] = "ISO-8859-1";
constexpr char kLatin1ByNumber[] = "windows-28591";  // which ICU doesn't know

constexpr std::pair<int, const char*> kNamesOfNumbers[] = {
    {932, "windows-31j"}, {936, "GBK"},     {949, "KS_C_5601-1987"},  {950, "Big5"},
    {1250, "cp1250"},     {1251, "cp1251"}, {1252, "cp1252"},         {1253, "cp1253"},
    {1254, "cp1254"},     {1255, "cp1255"}, {1256, "cp1256"},         {1257, "cp1257"},
    {1258, "cp1258"},     {65001, "UTF-8"}, {kLatin1Number, kLatin1},
};

// Names that other programs take for a smaller code page than ICU does, and what to say instead.
constexpr std::pair<std::string_view, const char*> kBetterNames[] = {
    {"Shift_JIS", "windows-31j"},
    {"iso-ir-149", "KS_C_5601-1987"},
};

// Gives null for a number that isn't listed. That includes the 0 that windowsNumberIn returns for
// an alias without a number, so bestAlias can pass it on unchecked.
const char* listedName(int number) {
  for (const auto& [listedNumber, name] : kNamesOfNumbers) {
    if (listedNumber == number) return name;
  }
  return nullptr;
}

const char* betterName(const char* name) {
  for (const auto& [worse, better] : kBetterNames) {
    if (equalsIgnoreCase(name, worse)) return better;
  }
  return name;
}

std::vector<const char*> aliasesOf(const char* name) {
  UErrorCode error = U_ZERO_ERROR;
  std::vector<const char*> aliases(ucnv_countAliases(name, &error));
  // ICU functions return at once when `error` already holds a failure, so the one check after the
  // loop covers the count and each alias.
  for (size_t i = 0; i < aliases.size(); ++i) aliases[i] = ucnv_getAlias(name, i, &error);
  if (U_FAILURE(error)) aliases.clear();
  return aliases;
}

// ICU's own name for an alias; null for an unknown one.
const char* canonicalName(const char* alias) {
  UErrorCode error = U_ZERO_ERROR;
  const char* const name = ucnv_getAlias(alias, 0, &error);
  return U_SUCCESS(error) ? name : nullptr;
}

const char* ianaName(const char* name) {
  UErrorCode error = U_ZERO_ERROR;
  return ucnv_getStandardName(name, "IANA", &error);
}

// The number in "windows-1252" and in "cp437", which has at least three digits; else 0.
int numberAfter(std::string_view prefix, std::string_view alias) {
  // Shorter numbers don't count: "cp437" gives 437 but "cp37" gives 0, while "cp037" gives 37.
  constexpr size_t kFewestDigits = 3;
  if (!startsWithIgnoreCase(alias, prefix) || alias.size() < prefix.size() + kFewestDigits)
    return 0;
  return parseCodePageNumber(alias.substr(prefix.size()));
}
int windowsNumberIn(std::string_view alias) {
  // An alias can't begin with both prefixes, so at least one of the two numbers is 0 and the
  // greater is the one found.
  return std::max(numberAfter("windows-", alias), numberAfter("windows_", alias));
}
int cpNumberIn(std::string_view alias) { return numberAfter("cp", alias); }

// The kinds of alias, from the best known to the name of one of ICU's tables.
enum class AliasKind { kUtf, kIso, kWindows, kCp, kOther, kTable };

AliasKind kindOf(std::string_view alias) {
  if (startsWithIgnoreCase(alias, "UTF")) return AliasKind::kUtf;
  if (startsWithIgnoreCase(alias, "ISO")) return AliasKind::kIso;
  if (windowsNumberIn(alias)) return AliasKind::kWindows;
  if (cpNumberIn(alias)) return AliasKind::kCp;
  return startsWithIgnoreCase(alias, "ibm-") ? AliasKind::kTable : AliasKind::kOther;
}

// The first alias of the best kind; of the "cp" kind the shortest.
const char* bestAlias(const char* icuName) {
  const char* best = icuName;
  // Beginning with the last kind means that an "ibm-" alias can't replace `icuName`, which is
  // returned when nothing better turns up.
  AliasKind bestKind = AliasKind::kTable;
  for (const char* alias : aliasesOf(icuName)) {
    const AliasKind kind = kindOf(alias);
    // The kind was taken from the alias as ICU spells it. So "windows-1252" becomes the listed
    // "cp1252" here but still competes as kWindows.
    const char* const listed = listedName(windowsNumberIn(alias));
    alias = listed ? listed : betterName(alias);
    const bool isShorter = kind == AliasKind::kCp && std::strlen(alias) < std::strlen(best);
    // The replacement may belong to several code pages, so it must lead back to `icuName`. That
    // test asks ICU twice and therefore comes last.
    if ((kind < bestKind || (kind == bestKind && isShorter)) && opensTheSame(alias, icuName)) {
      best = alias;
      bestKind = kind;
    }
  }
  return best;
}

}  // namespace

int parseCodePageNumber(std::string_view digits) {
  int number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  // Looking at `error` isn't necessary: from_chars leaves `number` at 0 for text without digits
  // and for an overflow. "12a" fails because `end` stops at the letter, and "-5" fails the lower
  // bound.
  return end == digits.end() && number >= 1 && number <= kGreatestNumber ? number : 0;
}

bool opensTheSame(const char* first, const char* second) {
  const char* const name = canonicalName(first);
  return name && platform::viewOf(canonicalName(second)) == name;
}

std::optional<std::string> icuAliasFor(const char* name) {
  if (equalsIgnoreCase(name, kLatin1ByNumber)) return kLatin1;
  const int number = parseCodePageNumber(name);
  // Text that isn't a number from 1 to 99999 goes to ICU as it stands, so "100000" is treated as a
  // name.
  if (number == 0) return name;
  const std::string nameOfNumber = nameOfCodePage(number);
  return nameOfNumber.empty() ? std::nullopt : std::optional(nameOfNumber);
}

OwnedConverter openConverter(const char* name) {
  const std::optional<std::string> alias = icuAliasFor(name);
  return alias ? openIcuConverter(alias->c_str()) : nullptr;
}

std::string reportedName(const char* icuName) {
  const char* const iana = ianaName(icuName);
  // The IANA name wins, but in its better spelling, and only if ICU takes that spelling for this
  // very code page. Otherwise the aliases are searched.
  return iana && opensTheSame(betterName(iana), icuName) ? betterName(iana) : bestAlias(icuName);
}

std::string nameOfCodePage(int number) {
  if (number < 1) return {};
  char digits[sizeof "-2147483648"];
  // Pads to three digits, because the names are spelled so: 37 is looked up as "cp037".
  std::snprintf(digits, sizeof digits, "%03d", number);
  for (const std::string& name : {std::string(platform::viewOf(listedName(number))),
                                  std::string("windows-") + digits, std::string("cp") + digits}) {
    if (!canonicalName(name.c_str())) continue;
    const char* const iana = ianaName(name.c_str());
    return iana && opensTheSame(iana, name.c_str()) ? iana : name;
  }
  return {};
}

int numberOfCodePage(const char* name) {
  if (equalsIgnoreCase(name, kLatin1ByNumber)) return kLatin1Number;
  int windowsNumber = 0;
  int cpNumber = 0;
  for (const std::string_view alias : aliasesOf(name)) {
    // Must come before the numbers are read: ICU's list for Latin-1 also has "cp819", which would
    // otherwise give 819.
    if (alias == kLatin1) return kLatin1Number;
    if (!windowsNumber) windowsNumber = windowsNumberIn(alias);
    if (!cpNumber) cpNumber = cpNumberIn(alias);
  }
  // A "windows-" number wins wherever it stands in the list, which is why the loop doesn't stop at
  // the first "cp" number.
  return windowsNumber ? windowsNumber : cpNumber;
}

}  // namespace hostlayer
