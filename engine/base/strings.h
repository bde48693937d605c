// The comparisons and case conversions that a provider may replace, process-wide, through
// dam_setInfo, and the engine's way of comparing names and filling callers' buffers.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/text.h"
#include "sqlengine_provider.h"

namespace engine {

// One set for each width of text. The comparisons are the exported `glf_*` variables themselves.
// By default narrow functions fold ASCII only, and wide ones use Unicode's simple case mapping.
template <class Char>
struct StringFunctions {
  int (*&compare)(const Char*, const Char*);
  int (*&compareBounded)(const Char*, const Char*, size_t);
  int (*&compareNoCase)(const Char*, const Char*);
  int (*&compareNoCaseBounded)(const Char*, const Char*, size_t);
  int (*compareMemory)(const Char*, const Char*, size_t);
  int (*isLower)(int);
  int (*isUpper)(int);
  Char* (*lowerInPlace)(Char*);
  Char* (*upperInPlace)(Char*);
  int (*toLower)(int);
  int (*toUpper)(int);

  // Replaces the member at this place, counted from 0 in the order above.
  void replace(int place, void* function);
};

extern StringFunctions<char> narrowFunctions;
extern StringFunctions<char16_t> wideFunctions;

// False as long as text compares as the engine would have it, so that short cuts are allowed.
bool stringFunctionsReplaced();

// Whether two names are the same: without regard to case, unless a provider says otherwise.
bool sameName(std::u16string_view a, std::u16string_view b);
bool sameName(std::string_view a, std::string_view b);

// A caller's text: null is empty, and a negative length means up to the terminator.
template <class Char>
std::basic_string_view<Char> textOf(const Char* text, ptrdiff_t length = DAM_NTS) {
  if (!text) return {};
  if (length < 0) return text;
  return {text, static_cast<size_t>(length)};
}

// Fills a caller's buffer of `size` units, if there is one: converted to its width, cut at a whole
// character, terminated. Returns the units written before the terminator.
template <class Char>
size_t copyOut(std::string_view text, Char* buffer, size_t size) {
  return buffer ? platform::copyTerminated(text, buffer, size) : 0;
}
template <class Char>
size_t copyOut(std::u16string_view text, Char* buffer, size_t size) {
  return buffer ? platform::copyTerminated(text, buffer, size) : 0;
}

// Fills an output that the caller may have left out.
template <class Output, class Value>
void setOut(Output* output, const Value& value) {
  if (output) *output = static_cast<Output>(value);
}

// The decimal point of the locale that lfsetlocale has set.
char localeDecimalPoint();

}  // namespace engine
