// Comparing by the rules of a locale. ICU does that in UTF-8 and in UTF-16; text in another code
// page is converted first.
#include "hostlayer/collation.h"

#include "backend/hostlayer/code_page_names.h"
#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "backend/hostlayer/sorting_locale.h"
#include "backend/hostlayer/transcoding.h"
#include "hostlayer/contract.h"
#include "hostlayer/strings.h"
#include "platform/text.h"

using namespace hostlayer;

namespace {

// Orders texts with ICU collators, which read UTF-8 or UTF-16 through the two `collate` overloads.
// Bytes of another code page are widened to UTF-16 first, by collateDecoded or by a Widener. The
// string functions use the collators of the default locale, picked by strength. A DORVMBCollator
// borrows such a collator in Init, which has to run before Compare. An icuTracker opens a collator
// and a converter of its own from one "locale.codepage" text and closes both in its destructor.
int collate(const UCollator* collator, std::string_view left, std::string_view right, int* status) {
  UErrorCode error = U_ZERO_ERROR;
  const int result =
      ucol_strcollUTF8(collator, left.data(), sizeOf(left), right.data(), sizeOf(right), &error);
  setStatus(status, statusOf(error));
  return result;
}

int collate(const UCollator* collator, std::u16string_view left, std::u16string_view right,
            int* status) {
  // ucol_strcoll has no way to report an error, so there is nothing but success to pass on here.
  setStatus(status, kConversionDone);
  return ucol_strcoll(collator, left.data(), sizeOf(left), right.data(), sizeOf(right));
}

int decodeAll(UConverter* converter, std::u16string& target, std::string_view text) {
  // The callback decodes the whole of `text` on each call, not what an earlier call left over.
  return transcodeAll(target, text.size(), [&](char16_t* buffer, int room) {
    return decodeBytes(converter, buffer, room, text);
  });
}

int collateDecoded(const UCollator* collator, UConverter* converter, std::string_view left,
                   std::string_view right, int* status) {
  std::u16string wideLeft;
  std::u16string wideRight;
  const int leftStatus = decodeAll(converter, wideLeft, left);
  const int rightStatus = decodeAll(converter, wideRight, right);
  // The left text's failure takes precedence over the right one's. Neither stops the comparison,
  // so the caller gets an order along with the bad status.
  setStatus(status, leftStatus != kConversionDone ? leftStatus : rightStatus);
  // Passes a null status so that the success which this overload sets can't overwrite the status
  // of the decoding.
  return collate(collator, wideLeft, wideRight, nullptr);
}

using Strength = OwnedCollator SortingLocale::*;

// `strength` is a pointer to a member of SortingLocale and selects the exact or the caseless
// collator, so both families of functions share this code. The `if constexpr` is needed because
// encoding.page() is used for code page encodings only.
template <typename Encoding, typename Unit>
int collateByDefault(const Encoding& encoding, Strength strength, const Unit* left, int leftLength,
                     const Unit* right, int rightLength, int* status) {
  const UCollator* const collator = (defaultLocale().*strength).get();
  const auto leftText = textOf(left, leftLength);
  const auto rightText = textOf(right, rightLength);
  if constexpr (Encoding::kIsCodePage) {
    // Text in a UTF-8 code page can go to ICU directly if both sides are well formed. If either
    // isn't, both go through the converter, whose status then tells the caller about the bad
    // bytes.
    const bool isGoodUtf8 = encoding.page().isUtf8() && platform::isValidUtf8(leftText) &&
                            platform::isValidUtf8(rightText);
    if (!isGoodUtf8)
      return collateDecoded(collator, encoding.page().threadConverter(), leftText, rightText,
                            status);
  }
  return collate(collator, leftText, rightText, status);
}

// Widens one text after the other, in a buffer that only grows.
class Widener {
 public:
  // The view points into `buffer_` and holds until the next call on the same Widener, so two texts
  // that are to be compared need two of them.
  std::u16string_view widen(const CodePage& page, std::string_view text) {
    if (buffer_.size() < text.size()) buffer_.resize(text.size());
    // Most text is of single bytes, which the code page's table has.
    for (size_t i = 0; i < text.size(); ++i) {
      const char32_t value = page.firstByte(text[i]);
      // This byte is not a character by itself. The loop is abandoned and the whole text decoded
      // from its start, which overwrites the units widened so far.
      if (value >= CodePage::kLeadByte) {
        decodeAll(page.threadConverter(), buffer_, text);
        return buffer_;
      }
      buffer_[i] = static_cast<char16_t>(value);
    }
    // The buffer may still have the length of an earlier text: after one of 40 bytes, a text of 5
    // must yield a view of 5 units, not 40.
    return {buffer_.data(), text.size()};
  }

 private:
  std::u16string buffer_;
};

}  // namespace

// A length of -1 means up to the terminator. The strncoll form has a bound instead and still stops
// at a terminator within it: "abc", a zero and "x" with length 5 compare as "abc". The StringNColl
// forms pass their lengths on as they are.
#define DEFINE_FORM(FORM, Unit)                                                           \
  int DORVMBstrcoll_##FORM(const Unit* left, const Unit* right) {                         \
    return DORVMBStringNColl_##FORM(left, -1, right, -1, nullptr);                        \
  }                                                                                       \
  int DORVMBstrncoll_##FORM(const Unit* left, const Unit* right, int length) {            \
    return DORVMBStringNColl_##FORM(left, lengthWithin(left, roomOf(length)), right,      \
                                    lengthWithin(right, roomOf(length)), nullptr);        \
  }                                                                                       \
  int DORVMBStringNColl_##FORM(const Unit* left, int leftLength, const Unit* right,       \
                               int rightLength, int* status) {                            \
    return IN_##FORM(collateByDefault, &SortingLocale::exact, left, leftLength, right,    \
                     rightLength, status);                                                \
  }                                                                                       \
  int DORVMBStringNiColl_##FORM(const Unit* left, int leftLength, const Unit* right,      \
                                int rightLength, int* status) {                           \
    return IN_##FORM(collateByDefault, &SortingLocale::caseless, left, leftLength, right, \
                     rightLength, status);                                                \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM

struct DORVMBCollator::Binding {
  // Borrowed from defaultLocale(), so it isn't closed here.
  const UCollator* collator;
  const CodePage* page;  // null in the UTF-8 mode
  Widener left;
  Widener right;
};

DORVMBCollator::DORVMBCollator() = default;

// Binds afresh instead of copying the binding. The copy takes the default locale and mode of this
// moment, which may differ from those of `other`, and has buffers of its own. A copy of an unbound
// collator is unbound.
DORVMBCollator::DORVMBCollator(const DORVMBCollator& other) {
  if (other.binding_) Init();
}

DORVMBCollator& DORVMBCollator::operator=(const DORVMBCollator& other) {
  // The new binding is complete before the old one is replaced, which also makes self-assignment
  // harmless. Assigning from an unbound collator unbinds this one.
  binding_ = DORVMBCollator(other).binding_;
  return *this;
}

DORVMBCollator::~DORVMBCollator() = default;

// May be called again to pick up a changed default locale, mode or code page; the binding and its
// grown buffers are then reused.
void DORVMBCollator::Init() {
  if (!binding_) binding_ = std::make_unique<Binding>();
  binding_->collator = defaultLocale().exact.get();
  binding_->page = isUtf8Mode() ? nullptr : &defaultCodePage();
}

// Trailing blanks are dropped from both texts, not only from the longer: else "AB" would sort
// before "AB a", that before "ab x", and that before "AB" again.
int DORVMBCollator::Compare(const char* left, int leftLength, const char* right,
                            int rightLength) const {
  REQUIRE_AS(binding_, "_init");
  const std::string_view leftText = textOf(left, leftLength);
  const std::string_view rightText = textOf(right, rightLength);
  const CodePage* const page = binding_->page;
  // In the UTF-8 mode the texts are compared as they are, with their trailing blanks.
  if (!page) return collate(binding_->collator, leftText, rightText, nullptr);
  if (page->isUtf8())
    return collate(binding_->collator, platform::withoutTrailingBlanks(leftText),
                   platform::withoutTrailingBlanks(rightText), nullptr);
  // Widening writes to the buffers behind `binding_` although the method is const, so two threads
  // must not compare with the same object at once.
  return collate(binding_->collator,
                 platform::withoutTrailingBlanks(binding_->left.widen(*page, leftText)),
                 platform::withoutTrailingBlanks(binding_->right.widen(*page, rightText)), nullptr);
}

int DORVMBCollator::Compare(const std::string& left, const std::string& right) const {
  return Compare(left.data(), sizeOf(left), right.data(), sizeOf(right));
}

icuTracker::icuTracker(const std::pair<bool, std::string>& unicodeAndCodePage)
    : codePage_(unicodeAndCodePage.second), isUnicode_(unicodeAndCodePage.first) {
  const size_t dot = codePage_.find('.');
  // Without a dot neither the collator nor the converter is opened. With "de_DE.cp1252" the locale
  // is "de_DE" and the code page "cp1252".
  if (dot == codePage_.npos) return;
  // At UCOL_IDENTICAL, ICU breaks remaining ties by the code points of the normalized texts. The
  // member is a raw pointer, so release() hands the duty to close it to the destructor.
  collator_ = openCollator(codePage_.substr(0, dot), UCOL_IDENTICAL).release();
  converter_ = openConverter(codePage_.c_str() + dot + 1).release();
}

icuTracker::~icuTracker() {
  // Both ICU functions accept null, so a tracker that opened one handle or none can be destroyed
  // too.
  ucnv_close(converter_);
  ucol_close(collator_);
}

bool icuTracker::canCompare() const { return collator_ && (isUnicode_ || converter_); }

int icuTracker::Compare(const char* left, int leftLength, const char* right, int rightLength,
                        int* status) const {
  // A missing collator is sent this way as well, because CompareUTF8 is where it gets reported.
  if (isUnicode_ || !collator_) return CompareUTF8(left, leftLength, right, rightLength, status);
  return collateDecoded(collator_, converterOf(converter_), textOf(left, leftLength),
                        textOf(right, rightLength), status);
}

int icuTracker::CompareUTF8(const char* left, int leftLength, const char* right, int rightLength,
                            int* status) const {
  if (collator_)
    return collate(collator_, textOf(left, leftLength), textOf(right, rightLength), status);
  setStatus(status, kConversionInvalid);
  // The 0 looks like equality, so a caller that hasn't asked canCompare must look at the status.
  return 0;
}

int icuTracker::mblen(const char* text, int length) const {
  if (isUnicode_) return DORVMBmblen_8(text, length);
  // The result 0 stands for no text as well as for an ill-formed first character. A negative
  // length isn't empty and goes on to roomOf.
  if (!text || length == 0) return 0;
  const Character character = decodeWith(converterOf(converter_), text, roomOf(length));
  return character.isWellFormed ? character.length : 0;
}

std::string icuTracker::localeToU8String(const std::string& text) const {
  std::string result;
  DORVMBCodePageToU8(converter_, result, text);
  return result;
}

std::string icuTracker::u8ToLocaleString(const std::string& text) const {
  std::string result;
  DORVMBU8ToCodePage(converter_, result, text);
  return result;
}

std::string icuTracker::genericToU8String(const std::string& text) const {
  return isUnicode_ ? text : localeToU8String(text);
}

std::string icuTracker::u8ToGenericString(const std::string& text) const {
  return isUnicode_ ? text : u8ToLocaleString(text);
}

std::string icuTracker::u16ToGeneric(const char16_t* text, int bytes, bool isReversed) const {
  // `bytes` counts bytes, not units: 7 bytes give 3 units, the odd byte being dropped, and a
  // negative count or a null text gives none.
  std::u16string units(text ? std::max(bytes, 0) / sizeof(char16_t) : 0, 0);
  copyUnits(units.data(), text, sizeOf(units));
  // Swaps the copy, so the caller's text stays untouched. For an empty copy the count is 0, which
  // makes DORVMB16toNative look for a terminator; the string's own one ends that search at once.
  DORVMB16toNative(units.data(), sizeOf(units), isReversed);
  // Drops everything from the first zero unit on, as the byte count may cover a whole padded
  // field.
  units.resize(lengthWithin(units.c_str()));
  std::string result;
  if (isUnicode_)
    DORVMBU16ToU8(result, units);
  else
    DORVMBU16ToCodePage(converter_, result, units);
  return result;
}
