// ICU's functions, under their own names, for what every application loads. Loading ICU takes a
// sixth of a process's first connect, and neither ASCII nor the forms of Unicode need it. So it is
// loaded when one of these is first called:
//
//     late::ucnv_open("windows-1252", &status)
//
// Where it can't be loaded they throw, since no other answer would be true.
#pragma once

#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/ucol.h>
#include <unicode/udata.h>
#include <unicode/uloc.h>
#include <unicode/ures.h>

#include <memory>
#include <stdexcept>

#include "platform/late_function.h"
#include "platform/library.h"

namespace platform::late {

inline constexpr char kIcuLibrary[] = "libicuuc.so." U_ICU_VERSION_SHORT;
inline constexpr char kIcuLocaleLibrary[] = "libicui18n.so." U_ICU_VERSION_SHORT;

// A failure isn't remembered: it may be one of the moment, as when too many files are open.
template <const auto& libraryName>
void* addressInIcu(const char* name) {
  const Library library = Library::load(libraryName);
  library.pin();
  void* const address = library.address(name);
  if (!address) throw std::runtime_error(library ? name : library.reason());
  return address;
}

// ICU's headers rename each function after the version: this text has the new name.
#define LATE_TEXT(name) #name
#define LATE_FUNCTION(name) \
  inline constinit const Function<addressInIcu<kIcuLibrary>, decltype(::name)> name(LATE_TEXT(name))
LATE_FUNCTION(UCNV_FROM_U_CALLBACK_SUBSTITUTE);
LATE_FUNCTION(u_charDigitValue);
LATE_FUNCTION(u_errorName);
LATE_FUNCTION(u_isUAlphabetic);
LATE_FUNCTION(u_isWhitespace);
LATE_FUNCTION(u_isalpha);
LATE_FUNCTION(u_isdigit);
LATE_FUNCTION(u_isspace);
LATE_FUNCTION(u_tolower);
LATE_FUNCTION(u_toupper);
LATE_FUNCTION(ucnv_close);
LATE_FUNCTION(ucnv_fromUnicode);
LATE_FUNCTION(ucnv_getMaxCharSize);
LATE_FUNCTION(ucnv_getMinCharSize);
LATE_FUNCTION(ucnv_getName);
LATE_FUNCTION(ucnv_getNextUChar);
LATE_FUNCTION(ucnv_open);
LATE_FUNCTION(ucnv_resetFromUnicode);
LATE_FUNCTION(ucnv_resetToUnicode);
LATE_FUNCTION(ucnv_setFallback);
LATE_FUNCTION(ucnv_setFromUCallBack);
LATE_FUNCTION(ucnv_toUCountPending);
LATE_FUNCTION(ucnv_toUnicode);
LATE_FUNCTION(udata_close);
LATE_FUNCTION(udata_open);
LATE_FUNCTION(udata_setAppData);
LATE_FUNCTION(uloc_canonicalize);
LATE_FUNCTION(uloc_getDefault);
LATE_FUNCTION(ures_close);
LATE_FUNCTION(ures_getByKey);
LATE_FUNCTION(ures_getStringByKey);
LATE_FUNCTION(ures_open);
LATE_FUNCTION(ures_openDirect);
#undef LATE_FUNCTION

#define LATE_FUNCTION(name)                                                                \
  inline constinit const Function<addressInIcu<kIcuLocaleLibrary>, decltype(::name)> name( \
      LATE_TEXT(name))
LATE_FUNCTION(ucol_close);
LATE_FUNCTION(ucol_getLocaleByType);
LATE_FUNCTION(ucol_open);
LATE_FUNCTION(ucol_setAttribute);
LATE_FUNCTION(ucol_strcoll);
LATE_FUNCTION(ucol_strcollUTF8);
#undef LATE_FUNCTION
#undef LATE_TEXT

// What u_isWhitespace and u_isspace say of an ASCII character: the separators U+001C to U+001F
// count.
constexpr bool isAsciiSpace(char32_t character) {
  return character == ' ' || (character >= '\t' && character <= '\r') ||
         (character >= 0x1C && character <= 0x1F);
}

struct BundleCloser {
  void operator()(UResourceBundle* bundle) const { ures_close(bundle); }
};
using OwnedBundle = std::unique_ptr<UResourceBundle, BundleCloser>;

}  // namespace platform::late
