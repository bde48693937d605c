// The small C library that the engine exports for providers: 16-bit strings, UTF-8, options, a
// locale of the engine's own, and mutexes. None of it touches the host's C library state.

#include <langinfo.h>

#include <algorithm>
#include <atomic>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>

#include "engine/base/strings.h"
#include "engine/base/trace.h"

using namespace engine;

namespace {

// Only the place found is carried over to `text`. `haystack` may thus be a converted copy, but its
// units must stand at the same places.
template <class Char>
Char* search(const Char* text, std::basic_string_view<Char> haystack,
             std::basic_string_view<Char> wanted) {
  const size_t place = haystack.find(wanted);
  return place == haystack.npos ? nullptr : const_cast<Char*>(text + place);
}

// A match as written wins over one in lower case, that over one in upper case, that over any other.
template <class Char>
Char* searchIgnoringCase(const Char* text, const Char* wanted) {
  // For "Ab" in "AB ab" there is no match as written, so the lower-case try returns the later "ab"
  // before upper case gets its turn.
  if (!text || !wanted) return nullptr;
  return guarded(nullptr, [&] {
    const auto upperWanted = platform::toUpper(textOf(wanted));
    Char* found = search<Char>(text, text, wanted);
    if (!found) found = search<Char>(text, text, platform::toLower(textOf(wanted)));
    if (!found) found = search<Char>(text, text, upperWanted);
    if (!found) found = search<Char>(text, platform::toUpper(textOf(text)), upperWanted);
    return found;
  });
}

platform::Converted convert(std::string_view text, std::span<char16_t> target) {
  return platform::toUtf16(text, target);
}
platform::Converted convert(std::u16string_view text, std::span<char> target) {
  return platform::toUtf8(text, target);
}
size_t convertedLength(std::string_view text) { return platform::utf16Length(text); }
size_t convertedLength(std::u16string_view text) { return platform::utf8Length(text); }

// As mbstowcs: the terminator is written only if there is room for it.
template <class Target, class Source>
size_t convertTerminated(Target* target, const Source* source, size_t count) {
  if (!target) return convertedLength(textOf(source));
  const size_t written = convert(textOf(source), {target, count}).written;
  if (written < count) target[written] = 0;
  return written;
}

// The target needs room for `count` + 1 units: "abc" with a count of 3 puts its terminator at
// target[3].
template <class Target, class Source>
size_t convertAndTerminate(Target* target, const Source* source, size_t count) {
  const size_t written = convertTerminated(target, source, count);
  if (target) target[written] = 0;
  return written;
}

// All or nothing: returns the units written, or 0 if they don't fit. A `size` of 0 only measures,
// and a negative `length` means up to and with the terminator.
template <class Source, class Target>
int convertWhole(const Source* source, int length, Target* target, int size) {
  if (!source) return 0;
  // With a negative length the terminator is part of the text and of the result: "abc" gives 4,
  // not 3.
  const auto text = textOf(source, length < 0 ? std::ssize(textOf(source)) + 1 : length);
  if (size == 0) return static_cast<int>(convertedLength(text));
  if (!target || size < 0) return 0;
  const auto converted = convert(text, {target, static_cast<size_t>(size)});
  // The conversion stops early when the target is full. The target may then hold the start of the
  // text although the result is 0.
  return converted.read == text.size() ? static_cast<int>(converted.written) : 0;
}

// Shared by the whole process and never set back, so the arguments can be walked only once. It
// starts at 1 to pass over the program's name.
int nextArgument = 1;  // of lf_getopt

// Names are kept for good, since callers hold pointers to them.
struct {
  // Guards `names` and `name`. The decimal point is atomic instead, so reading it needs no lock.
  std::mutex mutex;
  // A set never moves its elements, so pointers into them outlast later insertions.
  std::set<std::string> names;
  const char* name = "C";
  std::atomic<char> decimalPoint = '.';
} ownLocale;

// The first variable that is set and not empty wins, in the order of precedence that POSIX gives
// them.
std::string localeOfEnvironment() {
  for (const char* variable : {"LC_ALL", "LC_NUMERIC", "LANG"}) {
    if (const char* name = std::getenv(variable); name && *name) return name;
  }
  return "C";
}

std::recursive_mutex* mutexOf(void* handle) { return static_cast<std::recursive_mutex*>(handle); }

}  // namespace

size_t lfwcslen(const DAM_WCHAR* text) { return textOf(text).size(); }

// The + 1 takes the terminator along, and `move` allows the two to overlap.
DAM_WCHAR* lfwcscpy(DAM_WCHAR* target, const DAM_WCHAR* source) {
  return std::char_traits<char16_t>::move(target, source, lfwcslen(source) + 1);
}

// As wcsncpy: "ab" with a count of 4 is filled up with two zeros, but "abcd" gets no terminator.
DAM_WCHAR* lfwcsncpy(DAM_WCHAR* target, const DAM_WCHAR* source, size_t count) {
  std::fill(std::copy(source, std::find(source, source + count, 0), target), target + count, 0);
  return target;
}

DAM_WCHAR* lfwcscat(DAM_WCHAR* target, const DAM_WCHAR* source) {
  lfwcscpy(target + lfwcslen(target), source);
  return target;
}

// The terminator comes on top of `count`, so the target needs room for its own text, `count` units
// and one more.
DAM_WCHAR* lfwcsncat(DAM_WCHAR* target, const DAM_WCHAR* source, size_t count) {
  DAM_WCHAR* end = target + lfwcslen(target);
  while (count-- > 0 && *source) *end++ = *source++;
  *end = 0;
  return target;
}

DAM_WCHAR* lfwcschr(const DAM_WCHAR* text, DAM_WCHAR wanted) {
  // The terminator belongs to the haystack, so a search for 0 finds the end of the text, as with
  // wcschr.
  return search<char16_t>(text, {text, lfwcslen(text) + 1}, {&wanted, 1});
}

DAM_WCHAR* lfwcsstr(const DAM_WCHAR* text, const DAM_WCHAR* wanted) {
  return search<char16_t>(text, text, wanted);
}

DAM_WCHAR* lfwcsistr(const DAM_WCHAR* text, const DAM_WCHAR* wanted) {
  return searchIgnoringCase(text, wanted);
}

char* cv_stristr(const char* text, const char* wanted) { return searchIgnoringCase(text, wanted); }

int32_t lfwcstol(const DAM_WCHAR* text, DAM_WCHAR** end, int base) {
  return guarded(0, [&] {
    // Each unit becomes one char, so an offset in the copy is also the offset in `text`.
    const std::string ascii(text, text + platform::asciiLength(textOf(text)));
    char* stop = nullptr;
    const int64_t number = std::strtoll(ascii.c_str(), &stop, base);
    // If strtoll leaves `stop` unset, `end` gets the start of the text.
    setOut(end, const_cast<DAM_WCHAR*>(text) + (stop ? stop - ascii.c_str() : 0));
    // Out-of-range numbers stick to the nearest limit: 3000000000 gives 2147483647.
    return static_cast<int32_t>(std::clamp<int64_t>(number, INT32_MIN, INT32_MAX));
  });
}

// Uses its own list instead of iswspace, so the host's locale has no say. No-break spaces such as
// U+00A0 count too.
int lfiswspace(DAM_WCHAR character) {
  constexpr std::u16string_view kSpaces =
      u" \t\n\v\f\r\x85\u00A0\u1680\u2028\u2029\u202F\u205F\u3000";
  return kSpaces.find(character) != kSpaces.npos || (character >= 0x2000 && character <= 0x200A);
}

size_t lfmbstowcs(DAM_WCHAR* target, const char* source, size_t count) {
  return convertTerminated(target, source, count);
}

size_t lfwcstombs(char* target, const DAM_WCHAR* source, size_t count) {
  return convertTerminated(target, source, count);
}

size_t _lfmbstowcs(DAM_WCHAR* target, const char* source, size_t count) {
  return convertAndTerminate(target, source, count);
}

size_t _lfwcstombs(char* target, const DAM_WCHAR* source, size_t count) {
  return convertAndTerminate(target, source, count);
}

int utf8towcs(const char* source, int length, DAM_WCHAR* target, int size) {
  const int written = convertWhole(source, length, target, size);
  // An empty input rightly gives 0, so only other lengths count as a failure.
  if (written == 0 && length != 0) {
    TRACE(TM_DETAIL, "utf8towcs conversion failed.");
    TRACE(TM_DETAIL,
          "utf8towcs called with szSqlStr = %p ,cbMultiByte= %d ,wszSqlStr = %p ,cchWideChar = %d)",
          static_cast<const void*>(source), length, static_cast<void*>(target), size);
  }
  return written;
}

int wcstoutf8(const DAM_WCHAR* source, int length, char* target, int size) {
  const int written = convertWhole(source, length, target, size);
  if (written == 0 && length != 0) {
    TRACE(TM_DETAIL, "wcstoutf8 conversion failed.");
    TRACE(TM_DETAIL,
          "wcstoutf8 called with wszSqlStr = %p, cchWideChar = %d, szSqlStr = %p , "
          "cbMultiByte = %d",
          static_cast<const void*>(source), length, static_cast<void*>(target), size);
  }
  return written;
}

// Points into the caller's argument strings, so it is valid only as long as they are.
char* lf_optarg = nullptr;

// Words without a dash are skipped, and an argument starting with "--" ends the walk. With the
// letters "f:v", both "-fname" and "-f name" return 'f' with "name" in `lf_optarg`. Letters are
// not bundled: "-vf" returns 'v' with "f" as its value.
int lf_getopt(int count, char* const* arguments, const char* letters) {
  while (nextArgument < count && arguments[nextArgument][0] != '-') ++nextArgument;
  if (nextArgument >= count || arguments[nextArgument][1] == '-') return -1;

  char* const option = arguments[nextArgument++] + 1;
  // A lone "-" has no letter. Without this check strchr would find the terminator of `letters` and
  // take it for a known option.
  const char* known = *option ? std::strchr(letters, *option) : nullptr;
  if (!known) return '?';
  char* const rest = option + 1;
  if (!*rest && known[1] == ':' && nextArgument < count) {
    lf_optarg = arguments[nextArgument++];
  } else {
    lf_optarg = rest + std::strspn(rest, " \t\n\v\f\r");
  }
  return *option;
}

// Only the decimal point of a locale matters to the engine, so there is one for all categories.
const char* lfsetlocale(int, const char* name) {
  return guarded(nullptr, [&]() -> const char* {
    const std::lock_guard lock(ownLocale.mutex);
    if (!name) return ownLocale.name;
    const std::string wanted = *name ? name : localeOfEnvironment();
    // This makes a separate locale object and leaves the one of the process alone. An unknown name
    // returns null below, before anything in `ownLocale` has changed.
    const locale_t locale = newlocale(LC_NUMERIC_MASK, wanted.c_str(), nullptr);
    if (!locale) return nullptr;
    // Read before freelocale, because the string belongs to the locale.
    ownLocale.decimalPoint = *nl_langinfo_l(RADIXCHAR, locale);
    freelocale(locale);
    // A name used before is found again, so repeated calls add nothing and return the same
    // pointer.
    return ownLocale.name = ownLocale.names.insert(wanted).first->c_str();
  });
}

char engine::localeDecimalPoint() { return ownLocale.decimalPoint.load(std::memory_order_relaxed); }

int LfIsMultiThreaded() { return 1; }

// Recursive: the thread that holds it may lock it again, and must release it as many times. Null
// if memory runs out.
void* LfCreateMutex() { return new (std::nothrow) std::recursive_mutex; }

int LfWaitForSingleObject(void* mutex) {
  if (!mutex) return -1;
  mutexOf(mutex)->lock();
  return 0;
}

int LfReleaseMutex(void* mutex) {
  // Called directly because `unlock` of the C++ class returns nothing, while this reports a thread
  // that doesn't hold the mutex, which gives 0 here.
  return mutex && pthread_mutex_unlock(mutexOf(mutex)->native_handle()) == 0;
}

// No thread may still hold the mutex. Null is accepted and gives 0.
int LfCloseHandle(void* mutex) {
  delete mutexOf(mutex);
  return mutex != nullptr;
}
