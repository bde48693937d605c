// Every lookup first finds the whole text, as UTF-16, and then delivers it in the form asked for.
// A text that says "not found" holds the caller's words, so it is never used as a format.
#include "svclayer/runtime/messages.h"

#include <netdb.h>
#include <unicode/udata.h>
#include <unicode/uloc.h>
#include <unicode/ures.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "platform/digits.h"
#include "platform/file.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/errors.h"
#include "svclayer/runtime/module_table.h"
#include "svclayer/runtime/strings.h"
#include "svclayer/runtime/system.h"

using namespace svclayer;
using platform::viewOf;

// Turns a module and a message number into text. System, resolver and ICU codes are put into words
// by the libraries that define them; the rest come from ICU bundles inside a loaded library.
// findText makes that choice, and deliver or deliverByLanguage then copies or formats the result
// into the caller's buffer. A MSGWICU_Handle yields catalogue text only after MSGWICU_Init, while
// a MSGMGR_Handle binds its catalogue at the first lookup that needs it. The locale that
// MSGWICU_SetICULocale stores is separate: the lookups use the one passed to them.
struct MSGWICU_Handle {
  std::string package;  // empty until a library is bound
  std::string table;
};

// Creation stores only the library's name. The catalogue's package stays empty until a load
// succeeds, so a failed load is tried again at the next lookup.
struct MSGMGR_Handle {
  std::string library;
  std::mutex mutex;  // held while the library is loaded
  MSGWICU_Handle catalogue;
};

namespace {

enum LookupMessage : uint32_t { kNumberTooSmall = 1, kNumberTooLarge, kNumberUnassigned };

// Negative, so that a missing text differs from an empty one of length 0.
constexpr int32_t kNoText = -1;
constexpr uint16_t kDutch = 2;

uint32_t failInIcu(ERRLIB_ErrorStack* stack, UErrorCode status, const char* call,
                   const char* caller) {
  return pushError(stack, kIcuModule, status,
                   {.fromFunction = call, .description = u_errorName(status)}, caller);
}

// Null or a pointer into `locales.names`. It is atomic because MSGWICU_GetICULocale reads it
// without the mutex.
std::atomic<const char*> currentLocale = nullptr;

// Callers keep the names that they are given, so none is changed or freed while the library lives.
// A driver that is unloaded at exit may still ask after the names have gone.
struct Locales {
  ~Locales() { currentLocale = nullptr; }
  std::mutex mutex;
  // A set never moves its elements, so the characters of a name stay in place while others are
  // added.
  std::set<std::string> names;
} locales;

std::string canonicalLocale(const char* locale, UErrorCode& status) {
  // Zeroed and one longer than ICU is told, so a name that fills the whole capacity is still
  // terminated.
  char name[ULOC_FULLNAME_CAPACITY + 1] = {};
  // ICU reads a null name as its default locale, so null is passed as an empty name instead.
  uloc_canonicalize(locale ? locale : "", name, ULOC_FULLNAME_CAPACITY, &status);
  return U_SUCCESS(status) ? name : "";
}

// ICU keeps an entry for every bundle that it was asked to open, also for a missing one, and a peer
// may name any locale. Asking for the bare data leaves nothing behind.
bool hasBundle(const MSGWICU_Handle& handle, const std::string& locale) {
  // The status is dropped on purpose: a missing bundle is an ordinary answer here, not an error.
  UErrorCode status = U_ZERO_ERROR;
  return icu::LocalUDataMemoryPointer(
             udata_open(handle.package.c_str(), "res", locale.c_str(), &status))
      .isValid();
}

// Opens exactly this locale's bundle: ICU's own fallback would go through the host's default.
std::optional<std::u16string> textIn(const MSGWICU_Handle& handle, const std::string& locale,
                                     int32_t global, ERRLIB_ErrorStack* stack) {
  // The root is not probed, for its absence is a real error that must be reported below.
  if (!locale.empty() && !hasBundle(handle, locale)) return std::nullopt;
  // One status runs through all the calls. ICU functions do nothing once it holds a failure, so a
  // bundle that did not open does no harm in the later calls.
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUResourceBundlePointer bundle(
      ures_openDirect(handle.package.c_str(), locale.empty() ? "root" : locale.c_str(), &status));
  const icu::LocalUResourceBundlePointer table(
      ures_getByKey(bundle.getAlias(), handle.table.c_str(), nullptr, &status));
  // In a particular locale a missing table only means trying its parent. A missing number is not
  // reported even at the root, since this test comes before the text is looked up.
  if (U_FAILURE(status) && locale.empty())
    failInIcu(stack, status, bundle.isNull() ? "ures_open" : "ures_getByKey",
              "MSGWICU_LookupMsg_Intern");
  int32_t length = 0;
  const char16_t* text =
      ures_getStringByKey(table.getAlias(), std::to_string(global).c_str(), &length, &status);
  if (U_FAILURE(status)) return std::nullopt;
  // The characters belong to the bundle, which closes on return, so they are copied.
  return std::u16string(text, length);
}

std::optional<std::u16string> catalogueText(const MSGWICU_Handle* handle, int32_t global,
                                            const char* locale, ERRLIB_ErrorStack* stack) {
  if (!handle || handle->package.empty()) return std::nullopt;
  UErrorCode status = U_ZERO_ERROR;
  std::string name = canonicalLocale(locale, status);
  // A locale that ICU cannot read is reported, but its name comes back empty, so the search goes
  // on in the root.
  if (U_FAILURE(status)) failInIcu(stack, status, "uloc_canonicalize", "MSGWICU_CanonICULocale");
  // Drops the keywords: "de_DE@collation=phonebook" becomes "de_DE". Without an "@" the name keeps
  // its full size.
  name.resize(std::min(name.find('@'), name.size()));
  // From the most particular bundle to the root: "nl_BE", then "nl", then "".
  for (;;) {
    auto text = textIn(*handle, name, global, stack);
    // The root is the last to be tried, so an empty name ends the loop with or without a text.
    if (text || name.empty()) return text;
    const size_t cut = name.rfind('_');
    name.resize(cut == name.npos ? 0 : cut);
  }
}

// Some modules pass on the codes of others.
std::optional<std::string> foreignText(uint32_t module, int32_t number) {
  // The result has three cases: no value sends the caller to the catalogue, an empty text means a
  // number that the system does not know, and anything else is the message.
  switch (module) {
    case kOperatingSystemModule:
    case kCRuntimeModule:
    // strerrordesc_np gives null for an unknown number, which is how such a number is told from a
    // real one.
    case kTcpModule: return strerrordesc_np(number) ? platform::systemErrorText(number) : "";
    case kAddressInfoModule: return gai_strerror(number);
    case kIcuModule: return u_errorName(static_cast<UErrorCode>(number));
    default: return std::nullopt;
  }
}

struct Text {
  std::u16string units;
  bool isFound;
};

template <typename... Arguments>
Text notFound(const char* format, Arguments... arguments) {
  char text[256];
  GLIB_snprintf(text, sizeof text, format, arguments...);
  return {platform::toUtf16(text), false};
}

Text findText(const MSGWICU_Handle* handle, uint32_t module, int32_t number, const char* locale,
              size_t capacity, ERRLIB_ErrorStack* stack) {
  constexpr size_t kRoomForSentence = 84;
  const char* moduleName = MSGMGR_ModuleName_Get(module, "?");
  if (const auto text = foreignText(module, number)) {
    // An empty text stops here and does not go on to the catalogue.
    if (!text->empty()) return {platform::toUtf16(*text), true};
    return notFound("No message found for message number %d of module '%s'.", number, moduleName);
  }
  int32_t global;
  // A number outside its module's range becomes -1, so that it cannot fetch the text of a
  // neighbouring module.
  if (MSGMGR_CVMsgNr_Generate(module, number, &global, stack) != kOk)
    global = -1;
  else if (auto text = catalogueText(handle, global, locale, stack))
    return {std::move(*text), true};
  // In a small buffer the sentence would be cut before its number, which is all that it has to say.
  if (capacity < kRoomForSentence) return notFound("%d", global);
  return notFound("No message found for error message code %d (language '%s', module '%s').",
                  global, locale ? locale : "", moduleName);
}

uint32_t format(char* buffer, uint32_t capacity, const std::u16string& text, va_list arguments) {
  return GLIB_vsnprintf(buffer, capacity, platform::toUtf8(text).c_str(), arguments);
}

uint32_t format(char16_t* buffer, uint32_t capacity, const std::u16string& text,
                va_list arguments) {
  return GLIB_vsnprintfU2(buffer, capacity, text.c_str(), arguments);
}

// A va_list that lives as an object, so that its address can say "with arguments".
class Arguments {
 public:
  // Works on a copy, so the caller's list stays unread and the caller still has to end it.
  explicit Arguments(va_list arguments) { va_copy(list, arguments); }
  ~Arguments() { va_end(list); }
  va_list list;
};

template <typename Char>
int32_t deliver(const MSGWICU_Handle* handle, uint32_t module, int32_t number, const char* locale,
                Char* buffer, uint32_t size, ERRLIB_ErrorStack* stack, Arguments* arguments) {
  // The size comes in bytes: 100 bytes hold 50 UTF-16 units.
  const uint32_t capacity = size / sizeof(Char);
  platform::copyTerminated("?", buffer, capacity);  // stays when memory runs out
  const auto lookUp = [&] {
    const Text text = findText(handle, module, number, locale, capacity, stack);
    // Only a catalogue or system text is formatted. The sentence for a missing one is copied as it
    // stands.
    if (text.isFound && arguments)
      return static_cast<int32_t>(format(buffer, capacity, text.units, arguments->list));
    const auto length =
        static_cast<int32_t>(platform::copyTerminated(text.units, buffer, capacity));
    // Without arguments a missing text gives -1, although the buffer then holds the sentence that
    // says so. With arguments the length of that sentence is returned.
    return text.isFound || arguments ? length : kNoText;
  };
  return reportingMemory(stack, lookUp, kNoText);
}

Text findByLanguage(MSGMGR_Handle* handle, uint32_t module, int32_t number, uint16_t language,
                    ERRLIB_ErrorStack* stack) {
  const bool isDutch = language == kDutch;
  // Foreign codes need no library, so for them none is loaded.
  if (!foreignText(module, number)) {
    // Keeps two threads from binding the same catalogue at once. It is released before the lookup,
    // which only reads.
    const std::lock_guard lock(handle->mutex);
    if (handle->catalogue.package.empty() &&
        MSGWICU_Init(&handle->catalogue, handle->library.c_str(), "service", stack) != kOk)
      return notFound(isDutch ? "Kan bestand met boodschappen niet openen."
                              : "Cannot open message resource.");
  }
  // 2 gives "nl" and 0 the root. Any other language gives "en_GB", which falls back to "en" and
  // then to the root.
  const char* locale = isDutch ? "nl" : language == 0 ? "" : "en_GB";
  // The sentence that findText makes for a missing text is thrown away and replaced below by one
  // in the wanted language, hence the zero capacity. The null stack keeps its errors out of the
  // caller's records.
  Text text = findText(handle ? &handle->catalogue : nullptr, module, number, locale, 0, nullptr);
  if (text.isFound) return text;
  return notFound(
      isDutch ? "Geen boodschap gevonden voor boodschap nummer %d (module = %d, taalnummer = %d)."
              : "No message found for message number %d (module = %d, language id = %d).",
      number, module, language);
}

uint32_t deliverByLanguage(MSGMGR_Handle* handle, uint32_t module, int32_t number,
                           uint16_t language, char* buffer, uint32_t* size,
                           ERRLIB_ErrorStack* stack, Arguments* arguments) {
  return reportingMemory(stack, [&] {
    // Stands in for a null handle, so that codes which need no library still get their text.
    MSGMGR_Handle unbound;
    const Text text = findByLanguage(handle ? handle : &unbound, module, number, language, stack);
    const std::string narrow = platform::toUtf8(text.units);
    // `size` gives the room on entry. It is changed only when a copied text is cut, or when
    // formatting has no room or fails.
    if (!text.isFound || !arguments) {
      if (platform::copyTerminated(narrow, buffer, *size) < narrow.size())
        *size = static_cast<uint32_t>(narrow.size());
    } else if (*size == 0 || GLIB_vsnprintf(buffer, *size, narrow.c_str(), arguments->list) ==
                                 GLIB_FORMAT_FAILED) {
      MSGMGR_MessageSize_Calculate(size, narrow.c_str(), stack, &arguments->list);
    }
    // A missing text is a failure even though the buffer holds a sentence about it.
    return text.isFound ? kOk : kFailed;
  });
}

}  // namespace

// Each module owns a range of the global numbers, which are the native codes that applications see.
// The session manager's base is 2000, so its message 306 is 2306.
uint32_t MSGMGR_CVMsgNr_Generate(uint32_t module, int32_t number, int32_t* global,
                                 ERRLIB_ErrorStack* stack) {
  if (number < 1) return pushError(stack, kMessageModule, kNumberTooSmall);
  // An unknown module uses row 0. The sum is made in 64 bits because a large number would overflow
  // 32.
  const ModuleRow& row = kModules[module < std::size(kModules) ? module : 0];
  *global = static_cast<int32_t>(int64_t{row.base} + number);
  // The global number has been written even when the range is exceeded, so callers must look at
  // the result before using it. The limit is a difference, which spares adding to the unchecked
  // number.
  return number <= row.last - row.base ? kOk : pushError(stack, kMessageModule, kNumberTooLarge);
}

uint32_t MSGMGR_ModuleId_Extract(int32_t global, uint32_t* module, ERRLIB_ErrorStack* stack) {
  // The base itself belongs to no message, since numbers start at 1. With a base of 2000, 2306
  // falls in that row. The row's place in the table is the module's id, so the order of the rows
  // matters.
  const auto row = std::ranges::find_if(
      kModules, [=](const ModuleRow& r) { return r.base < global && global <= r.last; });
  if (row == std::end(kModules)) return pushError(stack, kMessageModule, kNumberUnassigned);
  *module = static_cast<uint32_t>(row - kModules);
  return kOk;
}

uint32_t MSGMGR_ModuleMsgNr_Extract(int32_t global, int32_t* number, ERRLIB_ErrorStack* stack) {
  uint32_t module;
  // The inner call gets no stack, so the error is recorded once, under this function's name.
  if (MSGMGR_ModuleId_Extract(global, &module, nullptr) != kOk)
    return pushError(stack, kMessageModule, kNumberUnassigned);
  *number = global - kModules[module].base;
  return kOk;
}

const char* MSGMGR_ModuleName_Get(uint32_t module, const char* fallback) {
  // Module 0 gets the fallback, just like an id beyond the table.
  return module != 0 && module < std::size(kModules) ? kModules[module].name : fallback;
}

MSGWICU_Handle* MSGWICU_Create(ERRLIB_ErrorStack* stack) {
  // The typed null makes the template return a pointer and not a status.
  return reportingMemory(
      stack, [] { return new MSGWICU_Handle; }, static_cast<MSGWICU_Handle*>(nullptr));
}

uint32_t MSGWICU_Init(MSGWICU_Handle* handle, const char* library, const char* table,
                      ERRLIB_ErrorStack* stack) {
  void* loaded;
  if (!handle || SHLBLoad(library, &loaded, stack) != kOk) return kFailed;
  // Exceptions are caught inside, so the unload below is reached on each path.
  const uint32_t result = reportingMemory(stack, [&] {
    // Built aside and moved in at the very end, so a failed call leaves the handle as it was.
    MSGWICU_Handle bound{std::string(platform::stemOf(library)), std::string(viewOf(table))};
    void* data;
    if (SHLBGetEntryPoint(&loaded, (bound.package + "_dat").c_str(), &data, stack) != kOk)
      return kFailed;
    static_cast<platform::Library*>(loaded)->pin();  // ICU never forgets the address
    UErrorCode status = U_ZERO_ERROR;
    // Registers the data under the package name. This must come before any bundle is opened, as
    // ICU then finds the package by that name and needs no file.
    udata_setAppData(bound.package.c_str(), data, &status);
    if (U_FAILURE(status)) return failInIcu(stack, status, "udata_setAppData", "MSGWICU_Init");
    *handle = std::move(bound);
    return kOk;
  });
  // The library is given back after success too; the pin keeps its data in place.
  SHLBUnload(&loaded, stack);
  return result;
}

void MSGWICU_Destroy(MSGWICU_Handle* handle) { delete handle; }

const char* MSGWICU_GetICULocale() {
  // Read once into a local, since another thread may set it to null between the test and the
  // return.
  const char* locale = currentLocale;
  return locale ? locale : uloc_getDefault();
}

uint32_t MSGWICU_SetICULocale(const char* locale, ERRLIB_ErrorStack* stack) {
  constexpr uint32_t kRefused = 0xFFFFFFFF;
  const auto set = [&] {
    UErrorCode status = U_ZERO_ERROR;
    const std::string name = canonicalLocale(locale, status);
    if (U_FAILURE(status)) {
      failInIcu(stack, status, "uloc_canonicalize", "MSGWICU_SetICULocale");
      return kRefused;
    }
    const std::lock_guard lock(locales.mutex);
    // A name that is already known yields its existing element, so setting a locale again returns
    // the same pointer. Null goes back to ICU's default.
    currentLocale = locale ? locales.names.insert(name).first->c_str() : nullptr;
    return kOk;
  };
  return reportingMemory(stack, set, kRefused);
}

int32_t MSGWICU_LookupMsg(MSGWICU_Handle* handle, int32_t global, const char* locale,
                          char16_t* buffer, uint32_t size, ERRLIB_ErrorStack* stack) {
  const auto lookUp = [&] {
    // Takes a global number, so there is no module to check. When no text is found the buffer is
    // not written, unlike in deliver.
    const auto text = catalogueText(handle, global, locale, stack);
    return text ? static_cast<int32_t>(
                      platform::copyTerminated(*text, buffer, size / sizeof(char16_t)))
                : kNoText;
  };
  return reportingMemory(stack, lookUp, kNoText);
}

int32_t MSGWICU_MessageU2_Get_NoArgs(MSGWICU_Handle* handle, uint32_t module, int32_t number,
                                     const char* locale, char16_t* buffer, uint32_t size,
                                     ERRLIB_ErrorStack* stack) {
  return deliver(handle, module, number, locale, buffer, size, stack, nullptr);
}

int32_t MSGWICU_MessageSB_Get_NoArgs(MSGWICU_Handle* handle, uint32_t module, int32_t number,
                                     const char* locale, char* buffer, uint32_t size,
                                     ERRLIB_ErrorStack* stack) {
  return deliver(handle, module, number, locale, buffer, size, stack, nullptr);
}

int32_t MSGWICU_MessageU2_Get_VaList(MSGWICU_Handle* handle, uint32_t module, int32_t number,
                                     const char* locale, char16_t* buffer, uint32_t size,
                                     ERRLIB_ErrorStack* stack, va_list list) {
  Arguments arguments(list);
  return deliver(handle, module, number, locale, buffer, size, stack, &arguments);
}

int32_t MSGWICU_MessageSB_Get_VaList(MSGWICU_Handle* handle, uint32_t module, int32_t number,
                                     const char* locale, char* buffer, uint32_t size,
                                     ERRLIB_ErrorStack* stack, va_list list) {
  Arguments arguments(list);
  return deliver(handle, module, number, locale, buffer, size, stack, &arguments);
}

int32_t MSGWICU_MessageU2_Get_Args(MSGWICU_Handle* handle, uint32_t module, int32_t number,
                                   const char* locale, char16_t* buffer, uint32_t size,
                                   ERRLIB_ErrorStack* stack, ...) {
  va_list list;
  va_start(list, stack);
  const int32_t result =
      MSGWICU_MessageU2_Get_VaList(handle, module, number, locale, buffer, size, stack, list);
  // The function above reads a copy, so this list is still ours to end.
  va_end(list);
  return result;
}

// The library is not opened here, so a wrong name first shows at a lookup.
uint32_t MSGMGR_Create(MSGMGR_Handle** handle, const char* library, ERRLIB_ErrorStack* stack) {
  return reportingMemory(stack, [&] {
    *handle = new MSGMGR_Handle{std::string(viewOf(library))};
    return kOk;
  });
}

uint32_t MSGMGR_Destroy(MSGMGR_Handle* handle, ERRLIB_ErrorStack*) {
  delete handle;
  return kOk;
}

uint32_t MSGMGR_Message_Get(MSGMGR_Handle* handle, uint32_t module, int32_t number,
                            uint16_t language, char* buffer, uint32_t* size,
                            ERRLIB_ErrorStack* stack, va_list list) {
  Arguments arguments(list);
  return deliverByLanguage(handle, module, number, language, buffer, size, stack, &arguments);
}

uint32_t MSGMGR_Message_Get_NoArgs(MSGMGR_Handle* handle, uint32_t module, int32_t number,
                                   uint16_t language, char* buffer, uint32_t* size,
                                   ERRLIB_ErrorStack* stack) {
  return deliverByLanguage(handle, module, number, language, buffer, size, stack, nullptr);
}

// An estimate, made without formatting: the text itself, and for each conversion its width or what
// its kind of argument may need, whichever is more.
uint32_t MSGMGR_MessageSize_Calculate(uint32_t* size, const char* text, ERRLIB_ErrorStack*,
                                      va_list* list) {
  constexpr size_t kDecimalAllowance = 10, kHexadecimalAllowance = 8, kFloatingAllowance = 24,
                   kOtherAllowance = 16;
  // The conversions' own characters are counted as well. "%5d of %s" with "abc" makes 9 + 1 for
  // the text, 10 for the number and 3 for the string, 23 in all.
  size_t total = viewOf(text).size() + 1;
  // Without a list there is nothing to expand, so the length with its terminator is exact.
  if (!list) return *size = static_cast<uint32_t>(total);
  Arguments arguments(*list);
  for (const char* next = text; (next = std::strchr(next, '%'));) {
    size_t width = 0, allowance = 0;
    bool isWide = false;
    // The end of the text is tested first, because strchr would find the terminator too. Digits on
    // both sides of a dot run together: "%8.3d" counts as width 83, which only makes the estimate
    // larger.
    while (*++next && std::strchr("0123456789-+ #.hl", *next)) {
      if (platform::isDigit(*next))
        width = std::min<size_t>(width * 10 + (*next - '0'), UINT16_MAX);
      // An "l" before "s" means that the argument is UTF-16, measured here by its length in UTF-8.
      isWide |= *next == 'l';
    }
    // A "%" without a letter ends the scan before any argument is read for it.
    if (*next == '\0') break;
    // Stepping past the letter keeps the second "%" of "%%" from starting a conversion. Every
    // other letter takes its argument even if the size does not depend on it, or later ones would
    // read the wrong argument.
    if (const char letter = *next++; letter == 's') {
      allowance = isWide ? platform::utf8Length(viewOf(va_arg(arguments.list, const char16_t*)))
                         : viewOf(va_arg(arguments.list, const char*)).size();
      // Leaves room for "(null)": its 6 characters less the 2 of "%s", which the total already
      // holds, make 4.
      if (allowance == 0) allowance = sizeof "(null)" - sizeof "%s";
    } else if (std::strchr("eEfgG", letter)) {
      (void)va_arg(arguments.list, double);
      allowance = kFloatingAllowance;
    } else if (letter != '%') {
      (void)va_arg(arguments.list, intptr_t);
      allowance = letter == 'c'   ? 1
                  : letter == 'x' ? kHexadecimalAllowance
                  : letter == 'd' ? kDecimalAllowance
                                  : kOtherAllowance;
    }
    total += std::max(allowance, width);
  }
  // The result is the size itself, not a status.
  return *size = static_cast<uint32_t>(total);
}
