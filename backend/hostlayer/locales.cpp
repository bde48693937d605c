// The user's locale, read from the environment, and the default locale for sorting.
#include "hostlayer/locales.h"

#include <unicode/uloc.h>

#include <map>
#include <mutex>

#include "backend/hostlayer/code_page_names.h"
#include "backend/hostlayer/forms.h"
#include "backend/hostlayer/sorting_locale.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"
#include "hostlayer/strings.h"
#include "platform/paths.h"

namespace hostlayer {
namespace {

// How ICU gives one part of a locale: its code, and its name for people.
struct LocalePart {
  // ICU's functions for countries have the same signatures as those for languages, so these two
  // types serve for both.
  decltype(&uloc_getLanguage) getCode;
  decltype(&uloc_getDisplayLanguage) getName;

  // Gives an empty string when ICU reports an error. The buffer is sized for language codes, and
  // country codes are shorter.
  std::string codeIn(const char* locale) const {
    char code[ULOC_LANG_CAPACITY];
    UErrorCode error = U_ZERO_ERROR;
    const int length = getCode(locale, code, std::size(code), &error);
    // The length is passed along, so the code needn't be terminated in the buffer.
    return {code, U_SUCCESS(error) ? length : 0u};
  }

  std::string englishNameIn(const char* locale) const {
    char16_t name[ULOC_FULLNAME_CAPACITY];
    UErrorCode error = U_ZERO_ERROR;
    // Asks for the name in English whatever the user's locale is, since it is compared with
    // English words and reported as such.
    const int length = getName(locale, ULOC_ENGLISH, name, std::size(name), &error);
    return platform::toUtf8({name, U_SUCCESS(error) ? length : 0u});
  }
};
constexpr LocalePart kLanguage = {uloc_getLanguage, uloc_getDisplayLanguage};
constexpr LocalePart kCountry = {uloc_getCountry, uloc_getDisplayCountry};

// The first of ICU's locales that `matches`, or null.
const char* findLocale(auto matches) {
  for (int i = 0, count = uloc_countAvailable(); i < count; ++i) {
    if (matches(uloc_getAvailable(i))) return uloc_getAvailable(i);
  }
  return nullptr;
}

bool isSameWord(const std::string& first, const std::string& second) {
  return DORVMBstricmp_8(first.c_str(), second.c_str()) == 0;
}

// The code of a language or country that is given by its code or its English name; else empty.
std::string codeOf(const LocalePart& part, const std::string& word) {
  // Codes are tried in all locales before any name is, so a word that is both counts as a code.
  // The result is ICU's spelling of the code, not the caller's.
  const char* locale =
      findLocale([&](const char* each) { return isSameWord(part.codeIn(each), word); });
  if (!locale)
    locale =
        findLocale([&](const char* each) { return isSameWord(part.englishNameIn(each), word); });
  return locale ? part.codeIn(locale) : "";
}

// Windows writes "Norwegian-Nynorsk" for ICU's "Norwegian Nynorsk", and "Chinese (Simplified)".
std::string codeOfLanguage(std::string name) {
  // Taken before the hyphens are replaced. "Norwegian-Nynorsk" is looked up as "Norwegian Nynorsk"
  // first, and "Chinese (Simplified)", which isn't found as a whole, as "Chinese".
  const std::string firstWord = name.substr(0, name.find_first_of("- "));
  std::ranges::replace(name, '-', ' ');
  const std::string code = codeOf(kLanguage, name);
  return code.empty() && firstWord != name ? codeOf(kLanguage, firstWord) : code;
}

// Joins codes, as in "de_DE", as well as English names, as in "German_Germany".
std::string withCountry(const std::string& language, const std::string& country) {
  return country.empty() ? language : language + "_" + country;
}

// Of "de_DE.UTF-8@euro".
struct UserLocale {
  // These defaults remain where the environment's locale name leaves a part out or its language
  // isn't recognized.
  std::string language = "en";
  std::string country;
  std::string nameForIcu;                 // "de_DE"
  std::string codeSet;                    // "UTF-8"; may be empty
  // Stays -1 for a code set that has no Windows number.
  int codePage = -1;                      // 65001
  std::string encoding = "windows-1252";  // "windows-65001"
};

// The first variable that isn't empty decides. "C" and "POSIX" end the search at once with the
// default below, while "C.UTF-8" keeps its code set and becomes "en_US.UTF-8".
std::string userLocaleName() {
  for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const std::string name = platform::environmentValue(variable);
    if (name == "C" || name == "POSIX") break;
    if (name.starts_with("C.")) return "en_US" + name.substr(1);
    if (!name.empty()) return name.substr(0, name.find('@'));
  }
  return "en_US.UTF-8";
}

// A code set written as a number is taken at its word. One written as a name counts as a Windows
// code page only if "windows-" and its number lead back to the same number; otherwise it keeps its
// own name and gets no number.
void readCodeSet(UserLocale& locale) {
  const int writtenNumber = parseCodePageNumber(locale.codeSet);
  const int number = writtenNumber ? writtenNumber : numberOfCodePage(locale.codeSet.c_str());
  const std::string windowsName = "windows-" + std::to_string(number);
  const bool isOfWindows =
      writtenNumber || (number && numberOfCodePage(windowsName.c_str()) == number);
  locale.codePage = isOfWindows ? number : -1;
  locale.encoding = isOfWindows ? windowsName : locale.codeSet;
}

// Takes Unix names as well as Windows ones: "German_Germany.1252" gives the language "de", the
// country "DE", the ICU name "de_DE" and the encoding "windows-1252".
UserLocale readUserLocale() {
  UserLocale locale;
  const std::string name = userLocaleName();
  const size_t dot = name.find('.');
  if (dot != name.npos) locale.codeSet = name.substr(dot + 1);
  if (!locale.codeSet.empty()) readCodeSet(locale);

  // Without a dot this is the whole name, since `npos` as a count means everything.
  locale.nameForIcu = name.substr(0, dot);
  const size_t underscore = locale.nameForIcu.find('_');
  // From here on each early return leaves the name for ICU as it was written, and language and
  // country at their defaults.
  if (underscore == name.npos) return locale;
  const std::string language = codeOfLanguage(name.substr(0, underscore));
  if (language.empty()) return locale;
  locale.language = language;
  // A country that isn't recognized comes back empty, and the name for ICU is then the language
  // alone.
  locale.country = codeOf(kCountry, locale.nameForIcu.substr(underscore + 1));
  locale.nameForIcu = withCountry(locale.language, locale.country);
  return locale;
}

// Read once, at the first call, even if several threads make it together; later changes to the
// environment have no effect. The object is never destroyed, so pointers into it stay good until
// the process ends.
const UserLocale& userLocale() {
  static const UserLocale& locale = *new UserLocale(readUserLocale());
  return locale;
}

// The locale that the collator's rules really are of.
std::string validLocaleOf(const OwnedCollator& collator) {
  UErrorCode error = U_ZERO_ERROR;
  return std::string(
      platform::viewOf(ucol_getLocaleByType(collator.get(), ULOC_VALID_LOCALE, &error)));
}

// Guards the map in `install` and the writes to `currentLocale`. Reading that pointer needs no
// lock.
std::mutex defaultLocaleLock;
// Null until a locale is first set or asked for; afterwards it points into the map in `install`.
std::atomic<const SortingLocale*> currentLocale = nullptr;

// Needs `defaultLocaleLock`.
bool install(const std::string& name) {
  // Entries are never removed, and a map doesn't move them, so references and collators handed out
  // earlier outlive a change of the default locale.
  static auto& locales = *new std::map<std::string, SortingLocale>;
  SortingLocale locale = {"", openCollator(name, UCOL_IDENTICAL),
                          openCollator(name, UCOL_SECONDARY), openCollator(name)};
  // On failure the previous default locale stays in force.
  if (!locale.exact || !locale.caseless || !locale.forCallers) return false;
  // The key is a copy of its own because `locale` is moved from in the next statement. Names that
  // ICU resolves to the same locale share an entry: `try_emplace` keeps the old one, and the new
  // collators are closed.
  const std::string validName = locale.name = validLocaleOf(locale.exact);
  currentLocale = &locales.try_emplace(validName, std::move(locale)).first->second;
  return true;
}

// A null name means the user's own locale. Returns 1 if the locale was installed, and 0 if the
// name is unusable or a collator can't be opened.
template <typename Unit>
int setDefaultLocale(const Unit* name) {
  const auto text = name ? readName(name, kLocaleNameCapacity) : userLocale().nameForIcu;
  const std::lock_guard lock(defaultLocaleLock);
  return text && install(*text);
}

template <typename Unit>
int writeDefaultLocaleName(Unit* name, int capacity) {
  const std::string& locale = defaultLocale().name;
  return locale.empty() ? 0 : writeName(locale + "." + DORVMBDefaultCodePage(), name, capacity);
}

// Tests the user's settings without touching the default locale. If the code set is missing or
// either part can't be opened, both names are written as empty strings and the result is 0.
template <typename Unit>
int validateUserLocale(Unit* locale, Unit* codePage) {
  const UserLocale& user = userLocale();
  const OwnedConverter converter =
      user.codeSet.empty() ? nullptr : openConverter(user.codeSet.c_str());
  const OwnedCollator collator = openCollator(withCountry(user.language, user.country));
  const bool isValid = converter && collator;
  writeName(isValid ? validLocaleOf(collator) : "", locale, kLocaleNameCapacity);
  writeName(isValid ? reportedName(icuNameOf(converter.get())) : "", codePage,
            kConverterNameCapacity);
  return isValid;
}

}  // namespace

// ICU functions do nothing when they are handed an error that is already set, so one check after
// both calls is enough. A locale ICU doesn't know is no error: it falls back to a more general
// one.
OwnedCollator openCollator(const std::string& locale, UCollationStrength strength) {
  UErrorCode error = U_ZERO_ERROR;
  OwnedCollator collator(ucol_open(locale.c_str(), &error));
  ucol_setAttribute(collator.get(), UCOL_STRENGTH, strength, &error);
  if (U_FAILURE(error)) return nullptr;
  return collator;
}

const SortingLocale& defaultLocale() {
  // The usual path, without the lock.
  if (const SortingLocale* const locale = currentLocale) return *locale;
  const std::lock_guard lock(defaultLocaleLock);
  // Looks again under the lock, as another thread may have installed a locale meanwhile. The
  // installing happens inside this condition, so REQUIRE has to evaluate it.
  REQUIRE(currentLocale || install(userLocale().nameForIcu) || install("en_US"));
  return *currentLocale;
}

}  // namespace hostlayer

using namespace hostlayer;

// Called for its side effect: the environment is read now rather than at first use.
void EnableLocale() { userLocale(); }

const char* SystemEncoding() { return "windows-65001"; }

const char* UserDefaultEncoding() { return userLocale().encoding.c_str(); }

int DORVMBGetUserCodePage() { return userLocale().codePage; }

// The collator still belongs to the map's entry, so callers mustn't close it.
UCollator* DORVMBGetDefaultCollator() { return defaultLocale().forCallers.get(); }

#define DEFINE_FORM(FORM, Unit)                                                   \
  int DORVMBDefaultLocaleName_##FORM(Unit* name, int capacity) {                  \
    return writeDefaultLocaleName(name, capacity);                                \
  }                                                                               \
  int DORVMBLocaleSet_##FORM(const Unit* name) { return setDefaultLocale(name); } \
  int DORVMBLocaleValidate_##FORM(Unit* locale, Unit* codePage) {                 \
    return validateUserLocale(locale, codePage);                                  \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM

bool DorvGetISOLocale(std::string& language, std::string& country) {
  language = userLocale().language;
  country = userLocale().country;
  return true;
}

// An empty country matches any locale of the language, and the result is then the language's name
// alone. "de" and "DE" give "German_Germany"; an unknown pair gives an empty string.
std::string DorvFindWindowsLocale(const std::string& language, const std::string& country) {
  const char* const locale = findLocale([&](const char* each) {
    return isSameWord(kLanguage.codeIn(each), language) &&
           (country.empty() || isSameWord(kCountry.codeIn(each), country));
  });
  if (!locale) return {};
  return withCountry(kLanguage.englishNameIn(locale),
                     country.empty() ? "" : kCountry.englishNameIn(locale));
}
