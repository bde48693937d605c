// The substitution rules, the converters that each thread keeps, and the default code page.
#include "backend/hostlayer/code_page.h"

#include <pthread.h>
#include <unicode/ucnv_cb.h>

#include <map>
#include <mutex>
#include <utility>

#include "backend/hostlayer/code_page_names.h"
#include "hostlayer/contract.h"
#include "platform/text.h"

namespace hostlayer {
namespace {

// What callers who use a converter with ICU directly find in their status after a substitution.
constexpr auto kUnassignedWarning = static_cast<UErrorCode>(-100);
// ICU takes negative codes for warnings, so U_SUCCESS still holds and the conversion goes on.
constexpr auto kIllegalWarning = static_cast<UErrorCode>(-101);
constexpr char16_t kWideSubstitute = kSubstitute;

// Callbacks run on the converting thread, so each thread's watch sees only its own substitutions.
thread_local bool hasSubstituted = false;

// A failure that is already in the status is kept, but the substitution is noted all the same.
void noteSubstitution(UConverterCallbackReason reason, UErrorCode* error) {
  hasSubstituted = true;
  if (U_SUCCESS(*error)) *error = reason == UCNV_UNASSIGNED ? kUnassignedWarning : kIllegalWarning;
}

void substituteToUnicode(const void*, UConverterToUnicodeArgs* arguments, const char*, int32_t,
                         UConverterCallbackReason reason, UErrorCode* error) {
  if (reason > UCNV_IRREGULAR) return;  // a reset, close or copy
  *error = U_ZERO_ERROR;
  // The status had to be cleared first, since ICU's writing functions do nothing while it holds a
  // failure.
  ucnv_cbToUWriteUChars(arguments, &kWideSubstitute, 1, 0, error);
  noteSubstitution(reason, error);
}

void substituteFromUnicode(const void* context, UConverterFromUnicodeArgs* arguments,
                           const UChar* units, int32_t length, UChar32 character,
                           UConverterCallbackReason reason, UErrorCode* error) {
  if (reason > UCNV_IRREGULAR) return;
  UCNV_FROM_U_CALLBACK_SUBSTITUTE(context, arguments, units, length, character, reason, error);
  noteSubstitution(reason, error);
}

// `ofPage` belongs to `page` and is replaced together with it. The last two members remember the
// latest successful search of findCodePage.
struct ThreadConverters {
  const CodePage* page = nullptr;
  OwnedConverter ofPage;
  std::array<OwnedConverter, static_cast<size_t>(ThreadConverter::kCount)> further;
  std::string lastName;
  const CodePage* lastFound = nullptr;
};

// Not a thread_local object, which would be dead when the destructors of others, and of statics,
// still convert.
ThreadConverters& threadConverters() {
  thread_local ThreadConverters* own = nullptr;
  if (own) return *own;
  // The key exists only for its destructor, which the system calls when a thread with a non-null
  // value ends. That resets `own`, so a conversion later in the same thread's end makes a new set
  // and registers it again.
  static const pthread_key_t closingKey = [] {
    pthread_key_t key;
    const auto close = [](void*) { delete std::exchange(own, nullptr); };
    REQUIRE(pthread_key_create(&key, close) == 0);
    return key;
  }();
  own = new ThreadConverters;
  pthread_setspecific(closingKey, own);
  return *own;
}

// In UTF-8, "A" gives 0x41, the byte 0xC3 gives no unit yet and so kLeadByte, and 0xFF is
// substituted and gives kBadByte. Passing false for the flush keeps an incomplete character from
// being an error.
char32_t classifyFirstByte(UConverter* converter, char byte) {
  char16_t units[2];
  char16_t* end = units;
  const char* next = &byte;
  UErrorCode error = U_ZERO_ERROR;
  const SubstitutionWatch watch;
  // Otherwise a lead byte from the previous call would join with this one.
  ucnv_resetToUnicode(converter);
  ucnv_toUnicode(converter, &end, std::end(units), &next, &byte + 1, nullptr, false, &error);
  if (U_FAILURE(error) || watch.sawOne()) return CodePage::kBadByte;
  return end == units + 1 ? units[0] : CodePage::kLeadByte;
}

// Counts down from -2, while `codePageChanges` counts up from 0, so the two don't meet.
int nextNumber() {
  static std::atomic<int> last = -1;
  return --last;
}

std::mutex defaultPageLock;

// These two need `defaultPageLock`.
const CodePage& keep(OwnedConverter converter) {
  // Never destroyed, as pages are used until the process ends. A map's nodes don't move, so
  // references to them stay valid when others are added.
  static auto& pages = *new std::map<std::string, CodePage>;
  const std::string name = icuNameOf(converter.get());
  // If the name is there already, the earlier page stays and the new converter is closed. All
  // aliases of a code page thus share one address.
  return pages.try_emplace(name, std::move(converter)).first->second;
}
const CodePage& install(OwnedConverter converter) {
  const CodePage* const page = &keep(std::move(converter));
  // Installing the page that is already the default doesn't count as a change.
  if (currentCodePage.exchange(page) != page) ++codePageChanges;
  return *page;
}

}  // namespace

OwnedConverter openIcuConverter(const char* name) {
  UErrorCode error = U_ZERO_ERROR;
  OwnedConverter converter(ucnv_open(name, &error));
  // ICU frees the tables of this one twice once it has been copied. Names come out of data files.
  if (!converter || ucnv_getType(converter.get()) == UCNV_COMPOUND_TEXT) return nullptr;
  UErrorCode ignored = U_ZERO_ERROR;  // a code page without "?" keeps its own substitute
  ucnv_setSubstString(converter.get(), &kWideSubstitute, 1, &ignored);
  ucnv_setToUCallBack(converter.get(), substituteToUnicode, nullptr, nullptr, nullptr, &error);
  ucnv_setFromUCallBack(converter.get(), substituteFromUnicode, nullptr, nullptr, nullptr, &error);
  if (U_FAILURE(error)) return nullptr;
  return converter;
}

const char* icuNameOf(const UConverter* converter) {
  UErrorCode error = U_ZERO_ERROR;
  const char* const name = ucnv_getName(converter, &error);
  return name ? name : "";
}

// Binds to the thread's flag, then clears it. Watches on one thread share that flag, so a later
// one would wipe out what an earlier one has seen.
SubstitutionWatch::SubstitutionWatch() : sawOne_(hasSubstituted) { sawOne_ = false; }

// A NUL is decoded as a character of length 1, because at least one byte is offered. For a broken
// character the result is its first byte and the number of bytes the converter consumed.
Character decodeWith(UConverter* converter, const char* text, int room) {
  const int available =
      std::max(lengthWithin(text, std::min<int>(room, platform::kMaxUtf8Bytes)), 1);
  const char* next = text;
  UErrorCode error = U_ZERO_ERROR;
  const SubstitutionWatch watch;
  ucnv_resetToUnicode(converter);
  const UChar32 value = ucnv_getNextUChar(converter, &next, text + available, &error);
  // At least 1, so that a caller who steps through a text gets on even if nothing was consumed.
  const int length = std::max(static_cast<int>(next - text), 1);
  if (U_FAILURE(error) || watch.sawOne()) return {valueOf(*text), length, false};
  return {static_cast<char32_t>(value), length, true};
}

// Members are initialised in the order of their declaration: `model_` must come first, since the
// copies and both names are taken from it.
CodePage::CodePage(OwnedConverter converter)
    : model_(std::move(converter)),
      public_(newConverter()),
      name_(reportedName(icuName())),
      isUtf8_(ucnv_getType(model_.get()) == UCNV_UTF8),
      number_(nextNumber()) {
  const OwnedConverter probe = newConverter();
  for (size_t byte = 0; byte < firstBytes_.size(); ++byte)
    firstBytes_[byte] = classifyFirstByte(probe.get(), static_cast<char>(byte));
  // In an EBCDIC code page, for one, the byte 0x41 isn't "A", so this turns false.
  for (char byte = ' '; byte <= '~'; ++byte) hasPrintableAscii_ &= firstByte(byte) == valueOf(byte);
}

// The copy brings the model's substitute and callbacks along, so these needn't be set again.
OwnedConverter CodePage::newConverter() const {
  UErrorCode icuError = U_ZERO_ERROR;
  OwnedConverter converter(ucnv_clone(model_.get(), &icuError));
  REQUIRE(!U_FAILURE(icuError));
  return converter;
}

// A thread keeps one such converter. Asking for another page closes it, and pointers from the
// earlier call then dangle.
UConverter* CodePage::threadConverter() const {
  ThreadConverters& own = threadConverters();
  if (own.page != this) {
    own.ofPage = newConverter();
    own.page = this;
  }
  return own.ofPage.get();
}

UConverter* threadConverter(ThreadConverter which, const char* name) {
  OwnedConverter& converter = threadConverters().further[static_cast<size_t>(which)];
  // The name matters only until the opening succeeds; after a failure, the next call tries again.
  if (!converter) converter = openConverter(name);
  return converter.get();
}

const CodePage& makeFirstCodePage() {
  const std::lock_guard lock(defaultPageLock);
  // Looks again under the lock, because another thread may have installed a page since the caller
  // found none.
  return currentCodePage ? *currentCodePage : install(openIcuConverter("UTF-8"));
}

// Asking for the same name again takes neither the lock nor a new converter. Unknown names aren't
// remembered and are searched for each time.
const CodePage* findCodePage(const std::string& name) {
  ThreadConverters& own = threadConverters();
  if (own.lastFound && own.lastName == name) return own.lastFound;
  OwnedConverter converter = openConverter(name.c_str());
  if (!converter) return nullptr;
  const std::lock_guard lock(defaultPageLock);
  const CodePage* const page = &keep(std::move(converter));
  own.lastName = name;
  return own.lastFound = page;
}

const CodePage*& threadCodePage() {
  static thread_local const CodePage* page = nullptr;
  return page;
}

void setDefaultCodePage(OwnedConverter converter) {
  // Makes sure a first page exists, unless the thread has its own. It must precede the lock, which
  // makeFirstCodePage takes as well.
  defaultCodePage();
  const std::lock_guard lock(defaultPageLock);
  install(std::move(converter));
}

}  // namespace hostlayer
