#include "engine/base/strings.h"

#include <atomic>
#include <cstdint>

#include "platform/text.h"

namespace engine {
namespace {

std::atomic<bool> replaced = false;

template <class Char>
int unitOf(Char character) {
  return static_cast<std::make_unsigned_t<Char>>(character);
}

template <class Char>
int lowerUnit(int unit) {
  if (sizeof(Char) == 1 || unit < 0x80) return platform::asciiLower(unit);
  return static_cast<int>(platform::simpleLower(unit));
}

template <class Char>
int upperUnit(int unit) {
  if (sizeof(Char) == 1 || unit < 0x80) return platform::asciiUpper(unit);
  return static_cast<int>(platform::simpleUpper(unit));
}

int unchanged(int unit) { return unit; }

template <class Char, int (*fold)(int)>
int compareBounded(const Char* a, const Char* b, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    if (a[i] != b[i]) {
      if (const int difference = fold(unitOf(a[i])) - fold(unitOf(b[i]))) return difference;
    }
    if (!a[i]) break;
  }
  return 0;
}

template <class Char, int (*fold)(int)>
int compareWhole(const Char* a, const Char* b) {
  return compareBounded<Char, fold>(a, b, SIZE_MAX);
}

template <class Char, int (*convert)(int)>
Char* convertInPlace(Char* text) {
  for (Char* unit = text; *unit; ++unit) *unit = static_cast<Char>(convert(unitOf(*unit)));
  return text;
}

template <class Char, int (*convert)(int)>
int changes(int unit) {
  return convert(unit) != unit;
}

template <class Char, class... Comparisons>
constexpr StringFunctions<Char> withDefaults(Comparisons&... exported) {
  return {exported...,
          std::char_traits<Char>::compare,
          changes<Char, upperUnit<Char>>,
          changes<Char, lowerUnit<Char>>,
          convertInPlace<Char, lowerUnit<Char>>,
          convertInPlace<Char, upperUnit<Char>>,
          lowerUnit<Char>,
          upperUnit<Char>};
}

template <class Char>
bool isSameName(std::basic_string_view<Char> a, std::basic_string_view<Char> b,
                const StringFunctions<Char>& functions) {
  if (!stringFunctionsReplaced()) return platform::equalsIgnoreCase(a, b);
  using Text = std::basic_string<Char>;
  return functions.compareNoCase(Text(a).c_str(), Text(b).c_str()) == 0;
}

int upperNarrow(int unit) { return narrowFunctions.toUpper(unit); }

}  // namespace

constinit StringFunctions<char> narrowFunctions =
    withDefaults<char>(glf_strcmp, glf_strncmp, glf_stricmp, glf_strnicmp);
constinit StringFunctions<char16_t> wideFunctions =
    withDefaults<char16_t>(glf_wstrcmp, glf_wstrncmp, glf_wstricmp, glf_wstrnicmp);

template <class Char>
void StringFunctions<Char>::replace(int place, void* function) {
  const auto assignTo = [&](auto&... slots) {
    ((place-- == 0 && (slots = reinterpret_cast<std::decay_t<decltype(slots)>>(function))), ...);
  };
  assignTo(compare, compareBounded, compareNoCase, compareNoCaseBounded, compareMemory, isLower,
           isUpper, lowerInPlace, upperInPlace, toLower, toUpper);
  replaced = true;
}

template struct StringFunctions<char>;
template struct StringFunctions<char16_t>;

bool stringFunctionsReplaced() { return replaced.load(std::memory_order_relaxed); }

bool sameName(std::u16string_view a, std::u16string_view b) {
  return isSameName(a, b, wideFunctions);
}

bool sameName(std::string_view a, std::string_view b) { return isSameName(a, b, narrowFunctions); }

}  // namespace engine

using namespace engine;

int (*glf_strcmp)(const char*, const char*) = compareWhole<char, unchanged>;
int (*glf_strncmp)(const char*, const char*, size_t) = compareBounded<char, unchanged>;
int (*glf_stricmp)(const char*, const char*) = compareWhole<char, lowerUnit<char>>;
int (*glf_strnicmp)(const char*, const char*, size_t) = compareBounded<char, lowerUnit<char>>;
int (*glf_wstrcmp)(const DAM_WCHAR*, const DAM_WCHAR*) = lfwcscmp;
int (*glf_wstrncmp)(const DAM_WCHAR*, const DAM_WCHAR*, size_t) = lfwcsncmp;
int (*glf_wstricmp)(const DAM_WCHAR*, const DAM_WCHAR*) = lfwcsicmp;
int (*glf_wstrnicmp)(const DAM_WCHAR*, const DAM_WCHAR*, size_t) = lfwcsnicmp;

int lfwcscmp(const DAM_WCHAR* a, const DAM_WCHAR* b) { return lfwcsncmp(a, b, SIZE_MAX); }

int lfwcsncmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count) {
  return compareBounded<char16_t, unchanged>(a, b, count);
}

int lfwcsicmp(const DAM_WCHAR* a, const DAM_WCHAR* b) { return lfwcsnicmp(a, b, SIZE_MAX); }

int lfwcsnicmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count) {
  return compareBounded<char16_t, lowerUnit<char16_t>>(a, b, count);
}

int plib_tolower(int character) {
  return narrowFunctions.isUpper(character) ? narrowFunctions.toLower(character) : character;
}

int plib_wtolower(int character) {
  return wideFunctions.isUpper(character) ? wideFunctions.toLower(character) : character;
}

int plib_stricmp(const char* a, const char* b) { return plib_strnicmp(a, b, SIZE_MAX); }

int plib_strnicmp(const char* a, const char* b, size_t count) {
  return compareBounded<char, plib_tolower>(a, b, count);
}

int plib_wcsnicmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count) {
  return compareBounded<char16_t, plib_wtolower>(a, b, count);
}

char* plib_strupr(char* text) { return convertInPlace<char, upperNarrow>(text); }

char* plib_strlwr(char* text) { return convertInPlace<char, plib_tolower>(text); }
