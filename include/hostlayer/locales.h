// The user's locale, and the default locale by which texts are sorted.
//
// The user's locale is the name in LC_ALL, LC_CTYPE or LANG; it need not be installed. None, "C",
// "POSIX" and "C.UTF-8" count as "en_US.UTF-8". The C library's locale is never read or changed.
// The default locale starts as the user's, and may be set while other threads compare. Suffixes are
// as in strings.h.
#pragma once

#include <string>

struct UCollator;

constexpr int kLocaleNameCapacity = 64;

#pragma GCC visibility push(default)
extern "C" {

// Notes the user's locale for the rest of the process. Whatever needs it calls this.
void EnableLocale();

// Names of code pages, valid for the life of the process: "windows-65001", and the user's, such as
// "windows-28591" for "de_DE.ISO-8859-1". A code set without a Windows number keeps its name.
const char* SystemEncoding();
const char* UserDefaultEncoding();
// The Windows number of the user's code set, or -1.
int DORVMBGetUserCodePage();

// The default locale's collator, which stays open. Not to be changed or closed.
UCollator* DORVMBGetDefaultCollator();

// Writes the default locale and code page, as in "sv.windows-1252". Returns the length, or 0 when
// it doesn't fit.
int DORVMBDefaultLocaleName_8(char* name, int capacity);
int DORVMBDefaultLocaleName_C(char* name, int capacity);
int DORVMBDefaultLocaleName_W(char16_t* name, int capacity);
int DORVMBDefaultLocaleName_A(char* name, int capacity);

// Makes that locale the default. Returns 1, or 0 when no collator opens for it.
int DORVMBLocaleSet_8(const char* name);
int DORVMBLocaleSet_C(const char* name);
int DORVMBLocaleSet_W(const char16_t* name);
int DORVMBLocaleSet_A(const char* name);

// Returns 1 when the user's locale can be sorted by and converted, and writes the names for that:
// at most kLocaleNameCapacity and kConverterNameCapacity units. Else 0, and empty names. Either
// buffer may be null.
int DORVMBLocaleValidate_8(char* locale, char* codePage);
int DORVMBLocaleValidate_C(char* locale, char* codePage);
int DORVMBLocaleValidate_W(char16_t* locale, char16_t* codePage);
int DORVMBLocaleValidate_A(char* locale, char* codePage);

}  // extern "C"

// The ISO codes of the user's locale, whether that reads "de_DE" or "German_Germany". An unknown
// one gives "en" and no country. Returns true.
bool DorvGetISOLocale(std::string& language, std::string& country);
// "German_Germany" for "de" and "DE", "German" without a country; empty for an unknown locale.
std::string DorvFindWindowsLocale(const std::string& language, const std::string& country);

#pragma GCC visibility pop
