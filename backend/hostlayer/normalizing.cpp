// The composed normal form (NFC), which ICU makes in UTF-16.
#include <unicode/unorm2.h>

#include <new>

#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "backend/hostlayer/transcoding.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Normalizes text to NFC and returns the length that the whole result needs, without a terminator,
// even if the target is null or too small. This UTF-16 overload has ICU do the work; the UTF-8 one
// converts to UTF-16, calls it and converts back, while the code page one copies its text
// unchanged. A null target is given to ICU with a capacity of 0, because it rejects a null buffer
// with any other.
int normalize(Utf16Text, char16_t* target, int capacity, const char16_t* source, int length,
              int* status) {
  const std::u16string_view text = textOf(source, length);
  const int room = target ? std::max(capacity, 0) : 0;
  UErrorCode error = U_ZERO_ERROR;
  const int needed = unorm2_normalize(unorm2_getNFCInstance(&error), text.data(), sizeOf(text),
                                      target, room, &error);
  setStatus(status, statusOf(error));
  return needed;
}

int normalize(Utf8Text, char* target, int capacity, const char* source, int length,
              int* status) try {
  const std::string_view text = textOf(source, length);
  const std::u16string wide = platform::toUtf16(text);
  // The first call only measures, to size the string; the second one fills it.
  std::u16string composed(normalize(Utf16Text(), nullptr, 0, wide.data(), sizeOf(wide), nullptr),
                          0);
  normalize(Utf16Text(), composed.data(), sizeOf(composed), wide.data(), sizeOf(wide), nullptr);

  const int needed = static_cast<int>(platform::utf8Length(composed));
  const bool isTerminated = length < 0;
  // With a terminated source the terminator must fit too: e and a combining acute become 2 bytes,
  // which need a capacity of 3.
  const bool fits = needed + isTerminated <= (target ? std::max(capacity, 0) : 0);
  // The exact length is passed when everything fits, and the terminator is then added below. Only
  // a terminated text that has to be cut is passed as terminated.
  DORVMB16to8(target, capacity, composed.c_str(), isTerminated && !fits ? -1 : sizeOf(composed),
              nullptr);
  if (isTerminated && fits) target[needed] = 0;
  // Malformed input is reported in preference to a cut, but the result is written all the same.
  setStatus(status, !platform::isValidUtf8(text) ? kConversionInvalid
                    : fits                       ? kConversionDone
                                                 : kConversionCut);
  return needed;
} catch (const std::bad_alloc&) {
  // Reached when one of the temporary strings can't be allocated.
  setStatus(status, kConversionNoMemory);
  return 0;
}

int normalize(const CodePageText&, char* target, int capacity, const char* source, int length,
              int* status) {
  const std::string_view text = textOf(source, length);
  const bool isTerminated = length < 0;
  // Without a usable target only an empty text counts as fitting.
  bool fits = text.empty();
  if (target && capacity > 0) {
    fits = sizeOf(text) + isTerminated <= capacity;
    // With a terminated source the extra unit copied is the source's own terminator.
    if (fits)
      copyUnits(target, text.data(), sizeOf(text) + isTerminated);
    else if (isTerminated)
      DORVMBzstncpy_C(target, source, capacity);
    else
      DORVMBCopyToFixed_C(target, capacity, source, length);
  }
  setStatus(status, fits ? kConversionDone : kConversionCut);
  return sizeOf(text);
}

int normalizedLength(const auto& encoding, const auto* source, int length, int* status) {
  const int needed = normalize(encoding, nullptr, 0, source, length, status);
  // Measuring without a target looks like a cut although nothing was lost, so that status becomes
  // success. Other statuses are passed on.
  if (status && *status == kConversionCut) *status = kConversionDone;
  return needed;
}

}  // namespace

#define DEFINE_FORM(FORM, Unit)                                                          \
  int DORVMBNormalize_##FORM(Unit* target, int capacity, const Unit* source, int length, \
                             int* status) {                                              \
    return IN_##FORM(normalize, target, capacity, source, length, status);               \
  }                                                                                      \
  int DORVMBNormalizeReq_##FORM(const Unit* source, int length, int* status) {           \
    return IN_##FORM(normalizedLength, source, length, status);                          \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM
