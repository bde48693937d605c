// Conversions run ICU's incremental calls into a string that grows on demand, so that no text is
// converted twice and a callback sees each character once.
#include "platform/code_page.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>

namespace platform {
namespace {

// Calls `step` until the source is used up and ICU has no output waiting. An overflow loses
// nothing: ICU keeps the surplus in the converter, and the next round appends it. Any other error
// ends the loop, and the target keeps what was written before it.
template <typename From, typename To, typename Step>
bool convert(UConverter* converter, std::basic_string_view<From> source,
             std::basic_string<To>& target, Step step, bool flush = true) {
  constexpr size_t kSlack = 16;
  constexpr size_t kLargestStep = 1 << 28;  // ICU counts in 32 bits
  const From* next = source.data();
  const From* const end = next + source.size();
  // Starting as an overflow runs the loop once even for an empty source, so the flush still
  // happens.
  UErrorCode status = U_BUFFER_OVERFLOW_ERROR;
  size_t written = 0;
  while (status == U_BUFFER_OVERFLOW_ERROR || (U_SUCCESS(status) && next != end)) {
    const size_t taken = std::min<size_t>(end - next, kLargestStep);
    // Ten bytes get room for 36 units. When only surplus is left, `taken` is 0 and the slack alone
    // makes room for it. Resizing may move the buffer, so `place` is computed afresh.
    target.resize(written + 2 * taken + kSlack);
    To* place = target.data() + written;
    status = U_ZERO_ERROR;
    step(converter, &place, target.data() + target.size(), &next, next + taken, nullptr,
         flush && next + taken == end, &status);
    written = place - target.data();
  }
  target.resize(written);
  return U_SUCCESS(status);
}

}  // namespace

void CodePage::Closer::operator()(UConverter* converter) const { ucnv_close(converter); }

CodePage CodePage::open(const std::string& name) {
  const auto tryName = [](const std::string& candidate) {
    UErrorCode status = U_ZERO_ERROR;
    return ucnv_open(candidate.c_str(), &status);
  };
  CodePage page;
  // An empty name reaches neither attempt, since strtol gives 0 for it, and the page stays empty.
  if (!name.empty()) page.converter_.reset(tryName(name));
  // A bare number, such as "1252", is tried as "cp1252".
  if (!page && std::strtol(name.c_str(), nullptr, 10) != 0)
    page.converter_.reset(tryName("cp" + name));
  return page;
}

std::string_view CodePage::name() const {
  UErrorCode status = U_ZERO_ERROR;
  return viewOf(ucnv_getName(converter(), &status));
}

size_t CodePage::minCharacterBytes() const { return ucnv_getMinCharSize(converter()); }
size_t CodePage::maxCharacterBytes() const { return ucnv_getMaxCharSize(converter()); }

bool CodePage::keepsAscii() {
  std::string ascii(0x80, 0), bytes;
  std::iota(ascii.begin(), ascii.end(), 0);
  std::u16string text;
  return decode(ascii, text) && text == toUtf16(ascii) && encode(text, bytes) && bytes == ascii;
}

bool CodePage::decode(std::string_view bytes, std::u16string& text) {
  ucnv_resetToUnicode(converter());
  return convert(converter(), bytes, text, ucnv_toUnicode);
}

bool CodePage::encode(std::u16string_view text, std::string& bytes) {
  ucnv_resetFromUnicode(converter());
  return convert(converter(), text, bytes, ucnv_fromUnicode);
}

size_t CodePage::encodeAtMost(std::u16string_view text, size_t limit, std::string& bytes) {
  encode(text, bytes);
  if (bytes.size() <= limit) return text.size();
  // Shift sequences make the size of a character depend on its neighbours: search, don't count.
  size_t fits = 0, tooLong = text.size();
  // What `fits` units give is within the limit, what `tooLong` units give is not. With five units
  // of two bytes each and a limit of 4, the probes are 2 (fits) and 3 (too long), which leaves 2.
  while (tooLong - fits > 1) {
    const size_t middle = fits + (tooLong - fits) / 2;
    encode(cutText(text, middle), bytes);
    (bytes.size() <= limit ? fits : tooLong) = middle;
  }
  text = cutText(text, fits);
  // `bytes` holds the last probe, which may have been too long.
  encode(text, bytes);
  return text.size();
}

size_t CodePage::completeLength(std::string_view bytes) {
  if (maxCharacterBytes() == 1) return bytes.size();
  std::u16string text;
  ucnv_resetToUnicode(converter());
  // Without a flush, an unfinished last character stays pending in the converter and can be
  // counted; the reset afterwards drops it.
  convert(converter(), bytes, text, ucnv_toUnicode, false);
  UErrorCode status = U_ZERO_ERROR;
  const int32_t pending = ucnv_toUCountPending(converter(), &status);
  ucnv_resetToUnicode(converter());
  // Five bytes that end in a lone lead byte give 4. The clamp turns ICU's -1 for an error into 0.
  return bytes.size() - std::clamp<int64_t>(pending, 0, bytes.size());
}

}  // namespace platform
