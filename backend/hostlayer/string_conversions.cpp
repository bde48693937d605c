// The conversions of whole standard strings, and those that return a newly allocated text.
#include <functional>
#include <utility>

#include "backend/hostlayer/code_page.h"
#include "backend/hostlayer/transcoding.h"
#include "hostlayer/conversions.h"

using namespace hostlayer;

namespace {

// Converts all of `source` with `convert(target, room, text)`.
template <typename To, typename From>
int convertString(std::basic_string<To>& target, const std::basic_string<From>& source,
                  auto convert) {
  // Room is counted in an `int`, so a longer source is refused here. Emptying the target keeps an
  // earlier text from being taken for the result.
  if (source.size() > INT_MAX) {
    target.clear();
    return kConversionNoMemory;
  }
  // The second argument is the source's size and half of it again, rounded down: 10 units give 15,
  // and 3 give 4.
  return transcodeAll(target, source.size() + source.size() / 2,
                      [&](To* buffer, int room) { return convert(buffer, room, source); });
}

// Serves where both sides have the same encoding. Nothing is decoded, so malformed bytes arrive
// unchanged and the status is still kConversionDone.
int copyString(std::string& target, const std::string& source) {
  target = source;
  return kConversionDone;
}

// A new text of the two; null without memory.
template <typename Unit>
Unit* join(std::basic_string_view<Unit> first, std::basic_string_view<Unit> second = {}) {
  // The extra unit is for the terminating zero. Memory from this `new[]` has to go back through
  // `delete[]`, as in `append` and DORVMBRelease.
  Unit* const text = new (std::nothrow) Unit[first.size() + second.size() + 1];
  // Each copy returns where it stopped, which is where the next one begins. "ab" and "c" take 4
  // units, with the zero at index 3.
  if (text) *std::ranges::copy(second, std::ranges::copy(first, text).out).out = 0;
  return text;
}

// A new text of what `convert(target, source)` makes.
template <typename To, typename From>
To* allocateConverted(const From* text, auto convert) {
  std::basic_string<To> converted;
  // Null gives null. Of the statuses only kConversionNoMemory does so too; with another one the
  // caller gets whatever text was made.
  if (!text || convert(converted, text) == kConversionNoMemory) return nullptr;
  return join<To>(converted);
}

// The old text must come from `new[]`, because it is deleted here. A null `*text` stays null, even
// with an addition.
template <typename Unit>
Unit* append(Unit** text, const Unit* addition) {
  if (*text && addition && *addition) {
    // The old text is deleted after the joined one is complete, so the addition may point into it.
    // Without memory `*text` keeps its old value.
    if (Unit* const joined = join<Unit>(*text, addition)) delete[] std::exchange(*text, joined);
  }
  return *text;
}

}  // namespace

int DORVMBU8ToU16(std::u16string& target, const std::string& source) {
  return convertString(target, source, utf8ToUtf16);
}

int DORVMBU16ToU8(std::string& target, const std::u16string& source) {
  return convertString(target, source, utf16ToUtf8);
}

// Binding the converter leaves a callable of target, room and source, the form that
// `convertString` calls.
int DORVMBCodePageToU16(void* converter, std::u16string& target, const std::string& source) {
  return convertString(target, source, std::bind_front(decodeBytes, converterOf(converter)));
}

int DORVMBU16ToCodePage(void* converter, std::string& target, const std::u16string& source) {
  return convertString(target, source, std::bind_front(encodeUnits, converterOf(converter)));
}

// `recode` takes the converter of the source first and that of the target second;
// DORVMBU8ToCodePage passes the same two the other way round.
int DORVMBCodePageToU8(void* converter, std::string& target, const std::string& source) {
  return convertString(target, source,
                       std::bind_front(recode, converterOf(converter), utf8Converter()));
}

int DORVMBU8ToCodePage(void* converter, std::string& target, const std::string& source) {
  return convertString(target, source,
                       std::bind_front(recode, utf8Converter(), converterOf(converter)));
}

// A generic conversion is one call in the UTF-8 mode and another outside it.
#define GENERIC(name, To, From, inUtf8Mode, otherwise)                  \
  int name(void* converter, std::To& target, const std::From& source) { \
    return isUtf8Mode() ? inUtf8Mode : otherwise;                       \
  }                                                                     \
  int name(std::To& target, const std::From& source) { return name(nullptr, target, source); }

// The mode is read at each call, so a later change of it affects the next conversion. The branches
// that copy or convert between UTF-8 and UTF-16 ignore the converter.
GENERIC(DORVMBGenericToU16, u16string, string, DORVMBU8ToU16(target, source),
        DORVMBCodePageToU16(converter, target, source))
GENERIC(DORVMBU16ToGeneric, string, u16string, DORVMBU16ToU8(target, source),
        DORVMBU16ToCodePage(converter, target, source))
GENERIC(DORVMBGenericToU8, string, string, copyString(target, source),
        DORVMBCodePageToU8(converter, target, source))
GENERIC(DORVMBU8ToGeneric, string, string, copyString(target, source),
        DORVMBU8ToCodePage(converter, target, source))
GENERIC(DORVMBCodePageToGeneric, string, string, DORVMBCodePageToU8(converter, target, source),
        copyString(target, source))
GENERIC(DORVMBGenericToCodePage, string, string, DORVMBU8ToCodePage(converter, target, source),
        copyString(target, source))

char16_t* DORVMBTranscodeU8(const char* text) {
  // The caller owns the result and gives it back with DORVMBRelease.
  return allocateConverted<char16_t>(text, DORVMBU8ToU16);
}

char* DORVMBTranscodeU8(const char16_t* text) {
  return allocateConverted<char>(text, DORVMBU16ToU8);
}

char16_t* DORVMBTranscodeCodePage(const char* text) {
  return allocateConverted<char16_t>(text, std::bind_front(DORVMBCodePageToU16, nullptr));
}

char* DORVMBTranscodeCodePage(const char16_t* text) {
  return allocateConverted<char>(text, std::bind_front(DORVMBU16ToCodePage, nullptr));
}

char16_t* DORVMBTranscodeGeneric(const char* text) {
  // The type of the argument picks the overload, and with it the direction.
  return isUtf8Mode() ? DORVMBTranscodeU8(text) : DORVMBTranscodeCodePage(text);
}

char* DORVMBTranscodeGeneric(const char16_t* text) {
  return isUtf8Mode() ? DORVMBTranscodeU8(text) : DORVMBTranscodeCodePage(text);
}

// The check comes first because a string view can't be made from a null pointer.
char* DORVMBReplicate(const char* text) { return text ? join<char>(text) : nullptr; }
char16_t* DORVMBReplicate(const char16_t* text) { return text ? join<char16_t>(text) : nullptr; }

char* DORVMBAppend(char** text, const char* addition) { return append(text, addition); }
char16_t* DORVMBAppend(char16_t** text, const char16_t* addition) { return append(text, addition); }

// The caller's pointer becomes null, so releasing it twice does no harm. `text` itself must not be
// null.
void DORVMBRelease(char** text) { delete[] std::exchange(*text, nullptr); }
void DORVMBRelease(char16_t** text) { delete[] std::exchange(*text, nullptr); }
