// The generic handle checks its arguments and forwards to its backend; the INI backend follows.
#include "svclayer/runtime/resources.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/file.h"
#include "platform/ini_file.h"
#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/runtime/errors.h"

using namespace svclayer;
using platform::IniFile;

// Gives callers one set of calls for sections, keys and typed values, whatever store lies behind
// them. RSC_Handle_AllocCustom copies a table of operations into a handle and ties it to a backend
// record, which the handle then owns and releases through Free. Lookups and changes need an open
// handle; where the backend lacks an operation, listings come back empty and changes fail. The INI
// backend fills in just the reading operations: Open parses the file into memory, and lookups are
// answered from that content until the next Open. RSC_Util_Str2Value and RSC_Util_Value2Str
// convert between text and integers.
struct RSC_Handle {
  // Holds the handle's own address, which isValid compares with the pointer it is given. A handle
  // copied byte by byte to another place would fail that check.
  const RSC_Handle* self = this;
  RSC_Operations operations;
  void* backend;
  // Kept from Open because the backend's Close is told the mode as well.
  uint32_t mode = 0;
  // The backend's Open and Close set this through a pointer, so it can be true even though Open
  // returned a failure.
  bool isOpen = false;
};

namespace {

// The default arguments are evaluated where fail is called, so the record carries the calling
// function's name and line. The result is a failure that callers can return directly.
uint32_t fail(ERRLIB_ErrorStack* stack, ResourceMessage message,
              const char* caller = __builtin_FUNCTION(), uint32_t line = __builtin_LINE()) {
  return pushError(stack, kResourceModule, message, {}, caller, line);
}

bool isValid(const RSC_Handle* handle, ERRLIB_ErrorStack* stack) {
  if (handle && handle->self == handle) return true;
  fail(stack, handle ? kInvalidResourceHandle : kNullResourceArgument, "RSC_Handle_Translate");
  return false;
}

// Whether a lookup may go ahead: the handle is open and none of `needed` is null.
bool isReady(const RSC_Handle* handle, std::initializer_list<const void*> needed,
             ERRLIB_ErrorStack* stack, const char* caller = __builtin_FUNCTION()) {
  // Null arguments are reported before the handle is looked at. Comparing the result of fail with
  // kOk records the error and yields false in one expression.
  if (std::ranges::count(needed, nullptr) != 0)
    return fail(stack, kNullResourceArgument, caller) == kOk;
  return isValid(handle, stack) && (handle->isOpen || fail(stack, kResourceNotOpen, caller) == kOk);
}

// Hands a change to the backend.
template <typename Operation, typename... Arguments>
uint32_t change(RSC_Handle* handle, Operation RSC_Operations::*operation,
                std::initializer_list<const void*> needed, ERRLIB_ErrorStack* stack,
                Arguments... arguments) {
  // The record for a refused change names this function, as the default caller is taken here.
  if (!isReady(handle, needed, stack)) return kFailed;
  const Operation run = handle->operations.*operation;
  // A backend without the operation refuses the change with kResourceInternalError; the INI
  // backend below does so for all five changes.
  return run ? run(handle->backend, arguments..., stack) : fail(stack, kResourceInternalError);
}

uint32_t noSizes(uint32_t* count, uint32_t* longestName) {
  *count = *longestName = 0;
  return kOk;
}

// Sets the count to zero and uses the old one to see whether there was room: the first byte is
// cleared only if at least one entry of at least one byte exists.
uint32_t noNames(char* names, uint32_t* count, uint32_t entrySize) {
  if (std::exchange(*count, 0) != 0 && entrySize != 0) names[0] = '\0';
  return kOk;
}

bool isText(uint32_t type) { return type == RSC_TYPE_TEXT || type == RSC_TYPE_STRING; }

// The limits are 64 bits wide and signed, so that INT32_MIN and UINT32_MAX fit the same fields and
// one comparison serves all six types.
struct IntegerType {
  size_t size;
  int64_t min, max;
};

// The table follows the order of RSC_ValueType from RSC_TYPE_INT8 on, so a new integer type needs
// its row at the matching place. RSC_TYPE_UINT16 is 6 and RSC_TYPE_INT8 is 3, which gives row 3:
// two bytes, 0 to 65535. Text types and unknown numbers give null.
const IntegerType* integerType(uint32_t type) {
  static constexpr IntegerType kTypes[] = {{1, INT8_MIN, INT8_MAX},   {1, 0, UINT8_MAX},
                                           {2, INT16_MIN, INT16_MAX}, {2, 0, UINT16_MAX},
                                           {4, INT32_MIN, INT32_MAX}, {4, 0, UINT32_MAX}};
  return type >= RSC_TYPE_INT8 && type <= RSC_TYPE_UINT32 ? &kTypes[type - RSC_TYPE_INT8] : nullptr;
}

}  // namespace

uint32_t RSC_Handle_AllocCustom(RSC_Handle** handle, const RSC_Operations* operations,
                                void* backend, ERRLIB_ErrorStack* stack) {
  if (!handle || !operations) return fail(stack, kNullResourceArgument);
  // RSC_Handle_Free would have no way to release such a backend. On this and other failures the
  // backend still belongs to the caller.
  if (backend && !operations->Free) return fail(stack, kNoFreeOperation);
  return reportingMemory(stack, [&] {
    *handle = new RSC_Handle{.operations = *operations, .backend = backend};
    return kOk;
  });
}

uint32_t RSC_Handle_Open(RSC_Handle* handle, uint32_t mode, ERRLIB_ErrorStack* stack) {
  if (!isValid(handle, stack)) return kFailed;
  // An open handle keeps its first mode, and its backend isn't asked again. To read a changed INI
  // file, close the handle first.
  if (handle->isOpen) return kOk;
  handle->mode = mode;
  // Whether the handle counts as open is left to the backend, apart from the result.
  if (handle->operations.Open)
    return handle->operations.Open(handle->backend, &handle->isOpen, mode, stack);
  handle->isOpen = true;
  return kOk;
}

uint32_t RSC_Handle_Close(RSC_Handle* handle, ERRLIB_ErrorStack* stack) {
  if (!isValid(handle, stack)) return kFailed;
  // The backend decides whether the handle is closed now. Without a Close operation, as with the
  // INI backend, just the flag changes and the parsed content stays in memory.
  if (handle->isOpen && handle->operations.Close)
    return handle->operations.Close(handle->backend, &handle->isOpen, handle->mode, 0, stack);
  handle->isOpen = false;
  return kOk;
}

// Close comes first and also checks the handle. If closing or releasing the backend fails, the
// handle isn't deleted and remains the caller's.
uint32_t RSC_Handle_Free(RSC_Handle* handle, ERRLIB_ErrorStack* stack) {
  if (RSC_Handle_Close(handle, stack) != kOk) return kFailed;
  if (handle->operations.Free && handle->operations.Free(handle->backend, stack) != kOk)
    return kFailed;
  delete handle;
  return kOk;
}

uint32_t RSC_Handle_GetInfo(RSC_Handle* handle, uint32_t* sections, uint32_t* longestName,
                            ERRLIB_ErrorStack* stack) {
  if (!isReady(handle, {sections, longestName}, stack)) return kFailed;
  const auto ask = handle->operations.GetInfo;
  return ask ? ask(handle->backend, sections, longestName, stack) : noSizes(sections, longestName);
}

uint32_t RSC_Handle_ListSections(RSC_Handle* handle, char* names, uint32_t* count,
                                 uint32_t entrySize, ERRLIB_ErrorStack* stack) {
  if (!isReady(handle, {names, count}, stack)) return kFailed;
  const auto ask = handle->operations.ListSections;
  return ask ? ask(handle->backend, names, count, entrySize, stack)
             : noNames(names, count, entrySize);
}

uint32_t RSC_Section_GetInfo(RSC_Handle* handle, const char* section, uint32_t* keys,
                             uint32_t* longestName, ERRLIB_ErrorStack* stack) {
  if (!isReady(handle, {section, keys, longestName}, stack)) return kFailed;
  const auto ask = handle->operations.GetSectionInfo;
  return ask ? ask(handle->backend, section, keys, longestName, stack) : noSizes(keys, longestName);
}

uint32_t RSC_Section_ListKeys(RSC_Handle* handle, const char* section, char* names, uint32_t* count,
                              uint32_t entrySize, ERRLIB_ErrorStack* stack) {
  if (!isReady(handle, {section, names, count}, stack)) return kFailed;
  const auto ask = handle->operations.ListKeys;
  return ask ? ask(handle->backend, section, names, count, entrySize, stack)
             : noNames(names, count, entrySize);
}

uint32_t RSC_Key_GetInfo(RSC_Handle* handle, const char* section, const char* key, uint32_t* type,
                         uint32_t* size, ERRLIB_ErrorStack* stack) {
  // An empty name gets its own message, while a null one falls through to isReady.
  if (key && !*key) return fail(stack, kEmptyKeyName);
  if (!isReady(handle, {section, key, type, size}, stack)) return kFailed;
  const auto ask = handle->operations.GetKeyInfo;
  return ask ? ask(handle->backend, section, key, type, size, stack) : fail(stack, kKeyNotFound);
}

// Puts the fallback into `value`, then lets the backend overwrite it. A backend reports a missing
// key through `found` and not as a failure, which leaves the decision about the fallback to this
// function.
uint32_t RSC_Key_GetValue(RSC_Handle* handle, const char* section, const char* key, uint32_t type,
                          void* value, uint32_t size, const void* fallback,
                          ERRLIB_ErrorStack* stack) {
  if (size == 0) return fail(stack, kValueTruncated);
  // The fallback goes in first, so that the caller has it even when the lookup fails.
  if (fallback && value && isText(type))
    platform::copyTerminated(static_cast<const char*>(fallback), static_cast<char*>(value), size);
  // The fallback may overlap `value`, or be the same variable, which memmove allows.
  if (fallback && value && integerType(type))
    std::memmove(value, fallback, integerType(type)->size);
  if (key && !*key) return fail(stack, kEmptyKeyName);
  if (!isReady(handle, {section, key, value}, stack)) return kFailed;
  const auto ask = handle->operations.GetValue;
  if (!ask) return kOk;
  bool found = false;
  // What a failed conversion leaves behind depends on the type. A stored "300" read as
  // RSC_TYPE_UINT8 is out of range and leaves the fallback in place, while a text that is too long
  // has already replaced it with its cut form.
  if (const uint32_t result = ask(handle->backend, section, key, type, value, size, &found, stack))
    return result;
  return found || fallback ? kOk : fail(stack, kKeyNotFound);
}

// `size` limits texts; an integer is written in the width of its type.
uint32_t RSC_Util_Str2Value(const char* text, uint32_t type, void* value, uint32_t size,
                            ERRLIB_ErrorStack* stack) {
  if (!text || !value) return fail(stack, kNullResourceArgument);
  if (isText(type)) {
    // The terminator needs a byte too: with a size of 4, "abc" fits and "abcd" doesn't. The cut
    // text is still delivered along with the failure.
    const bool fits = std::strlen(text) < size;
    platform::copyTerminated(text, static_cast<char*>(value), size);
    return fits ? kOk : fail(stack, kValueTruncated);
  }
  const IntegerType* integer = integerType(type);
  if (!integer) return fail(stack, kInvalidValueType);
  // Reading stops at the first character that isn't part of the number, so "12ab" gives 12 and a
  // text without digits gives 0. Numbers beyond 64 bits stop at the limits of the type, which the
  // range check below then refuses.
  const int64_t number = std::strtoll(text, nullptr, 10);
  if (number < integer->min || number > integer->max) return fail(stack, kValueOverflow);
  std::memcpy(value, &number, integer->size);  // the low bytes come first
  return kOk;
}

uint32_t RSC_Util_Value2Str(const void* value, uint32_t type, char* text, uint32_t size,
                            ERRLIB_ErrorStack* stack) {
  if (!text || !value) return fail(stack, kNullResourceArgument);
  if (isText(type))
    return RSC_Util_Str2Value(static_cast<const char*>(value), type, text, size, stack);
  const IntegerType* integer = integerType(type);
  if (!integer) return fail(stack, kInvalidValueType);
  // Must start as zero, since the copy fills just the low bytes and the rest has to read as an
  // unsigned number.
  int64_t number = 0;
  std::memcpy(&number, value, integer->size);
  // For -2 as RSC_TYPE_INT16 the bytes read as 65534, above 32767; subtracting 32767 + 32768 + 1 =
  // 65536 gives -2 again. Unsigned types can't exceed their maximum here.
  if (number > integer->max) number -= integer->max - integer->min + 1;  // the sign bit was set
  return RSC_Util_Str2Value(std::to_string(number).c_str(), RSC_TYPE_TEXT, text, size, stack);
}

// The braces hold what must not be null; what follows the stack goes to the backend in that order.
// The other changes below work the same way.
uint32_t RSC_Section_Add(RSC_Handle* handle, const char* section, ERRLIB_ErrorStack* stack) {
  return change(handle, &RSC_Operations::AddSection, {section}, stack, section);
}

uint32_t RSC_Section_Delete(RSC_Handle* handle, const char* section, ERRLIB_ErrorStack* stack) {
  return change(handle, &RSC_Operations::DeleteSection, {section}, stack, section);
}

uint32_t RSC_Key_Add(RSC_Handle* handle, const char* section, const char* key,
                     ERRLIB_ErrorStack* stack) {
  return change(handle, &RSC_Operations::AddKey, {section, key}, stack, section, key);
}

uint32_t RSC_Key_Delete(RSC_Handle* handle, const char* section, const char* key,
                        ERRLIB_ErrorStack* stack) {
  return change(handle, &RSC_Operations::DeleteKey, {section, key}, stack, section, key);
}

uint32_t RSC_Key_SetValue(RSC_Handle* handle, const char* section, const char* key, uint32_t type,
                          const void* value, ERRLIB_ErrorStack* stack) {
  return change(handle, &RSC_Operations::SetValue, {section, key, value}, stack, section, key, type,
                value);
}

// ---- The INI backend ----

namespace {

// The path is kept because the file is read at Open, and again at each reopening. Until the first
// Open the content is empty.
struct IniBackend {
  std::string path;
  IniFile content;
};

const IniFile& contentOf(void* backend) { return static_cast<IniBackend*>(backend)->content; }

// Records the missing section itself, so callers just return kFailed. The pointer leads into the
// parsed content and is void once Open replaces that or the backend is freed.
const IniFile::Section* findSection(void* backend, const char* name, ERRLIB_ErrorStack* stack) {
  const IniFile::Section* section = contentOf(backend).section(name);
  if (!section) fail(stack, kSectionNotFound, "RSC_IRO_Handle_GetSection");
  return section;
}

// Serves sections and entries alike, as `name` selects the member to measure. Lengths leave out
// the terminator: for "Old" and "Tools" the result is 2 and 5, and a list needs entries of 6 bytes
// to hold them uncut.
template <typename Item>
uint32_t measureNames(const std::vector<Item>& items, std::string Item::*name, uint32_t* count,
                      uint32_t* longest) {
  *count = static_cast<uint32_t>(items.size());
  *longest = 0;
  for (const Item& item : items)
    *longest = std::max(*longest, static_cast<uint32_t>((item.*name).size()));
  return kOk;
}

template <typename Item>
uint32_t listNames(const std::vector<Item>& items, std::string Item::*name, char* area,
                   uint32_t* count, size_t entrySize) {
  *count = std::min(*count, static_cast<uint32_t>(items.size()));
  for (uint32_t i = 0; i < *count; ++i)
    platform::copyTerminated(items[i].*name, area + i * entrySize, entrySize);
  return kOk;
}

}  // namespace

// Doesn't touch the file, so a missing one shows up at Open. Operations left out of the table are
// null, which is how this backend refuses changes.
uint32_t RSC_IRO_AllocHandle(RSC_Handle** handle, const char* iniFile, ERRLIB_ErrorStack* stack) {
  static constexpr RSC_Operations kOperations = {
      .Free = RSC_IRO_Handle_Free,
      .Open = RSC_IRO_Handle_Open,
      .GetInfo = RSC_IRO_Handle_GetInfo,
      .ListSections = RSC_IRO_Handle_ListSections,
      .GetSectionInfo = RSC_IRO_Section_GetInfo,
      .ListKeys = RSC_IRO_Section_ListKeys,
      .GetKeyInfo = RSC_IRO_Key_GetInfo,
      .GetValue = RSC_IRO_Key_GetValue,
  };
  if (!iniFile) return fail(stack, kNullResourceArgument);
  return reportingMemory(stack, [&] {
    auto backend = std::make_unique<IniBackend>(iniFile);
    if (RSC_Handle_AllocCustom(handle, &kOperations, backend.get(), stack) != kOk) return kFailed;
    // From here the handle owns the backend. Letting go earlier would leak it when the handle
    // can't be made, and not letting go would delete it twice.
    backend.release();
    return kOk;
  });
}

uint32_t RSC_IRO_Handle_Free(void* backend, ERRLIB_ErrorStack*) {
  delete static_cast<IniBackend*>(backend);
  return kOk;
}

// A file that can't be opened leaves the handle closed. After a failed read or a parse error it is
// open all the same, so a caller can ignore the failure and go on with its fallbacks.
uint32_t RSC_IRO_Handle_Open(void* backend, bool* isOpen, uint32_t, ERRLIB_ErrorStack* stack) {
  auto& [path, content] = *static_cast<IniBackend*>(backend);
  return reportingMemory(stack, [&] {
    platform::File file = platform::tryOpenShared(path);
    if (!file)
      return pushError(stack, kCRuntimeModule, errno, {path.c_str(), "open"}, "FMGR_File_Open");
    *isOpen = true;
    // Drops what an earlier Open had parsed, so that a failed read leaves no sections instead of
    // old ones.
    content = {};
    try {
      content = IniFile::parse(file.readRest(), IniFile::Dialect::kStrict);
    } catch (const std::system_error& error) {
      // Two records result: the system's error with the path first, then the resource module's
      // own.
      pushError(stack, kCRuntimeModule, error.code().value(), {path.c_str(), "read"},
                "FMGR_Ansi_Read");
      return fail(stack, kResourceUnreadable, "RSC_IRO_Handle_FileLoad");
    }
    if (content.errorLine() == 0) return kOk;
    const std::string place = path + ":" + std::to_string(content.errorLine());
    return pushError(stack, kResourceModule, kIniParseError, {place.c_str()},
                     "RSC_IRO_Handle_FileParse");
  });
}

uint32_t RSC_IRO_Handle_GetInfo(void* backend, uint32_t* sections, uint32_t* longestName,
                                ERRLIB_ErrorStack*) {
  return measureNames(contentOf(backend).sections(), &IniFile::Section::name, sections,
                      longestName);
}

uint32_t RSC_IRO_Handle_ListSections(void* backend, char* names, uint32_t* count,
                                     uint32_t entrySize, ERRLIB_ErrorStack*) {
  return listNames(contentOf(backend).sections(), &IniFile::Section::name, names, count, entrySize);
}

uint32_t RSC_IRO_Section_GetInfo(void* backend, const char* name, uint32_t* keys,
                                 uint32_t* longestName, ERRLIB_ErrorStack* stack) {
  const IniFile::Section* section = findSection(backend, name, stack);
  return section ? measureNames(section->entries, &IniFile::Entry::key, keys, longestName)
                 : kFailed;
}

uint32_t RSC_IRO_Section_ListKeys(void* backend, const char* name, char* names, uint32_t* count,
                                  uint32_t entrySize, ERRLIB_ErrorStack* stack) {
  const IniFile::Section* section = findSection(backend, name, stack);
  return section ? listNames(section->entries, &IniFile::Entry::key, names, count, entrySize)
                 : kFailed;
}

uint32_t RSC_IRO_Key_GetInfo(void* backend, const char* name, const char* key, uint32_t* type,
                             uint32_t* size, ERRLIB_ErrorStack* stack) {
  const IniFile::Section* section = findSection(backend, name, stack);
  const std::string* text = section ? section->find(key) : nullptr;
  // A missing section leaves two records, kSectionNotFound from findSection and then this one; a
  // missing key leaves just this one.
  if (!text) return fail(stack, kKeyNotFound, "RSC_IRO_Handle_GetKey");
  *type = RSC_TYPE_STRING;
  *size = static_cast<uint32_t>(text->size());
  return kOk;
}

uint32_t RSC_IRO_Key_GetValue(void* backend, const char* section, const char* key, uint32_t type,
                              void* value, uint32_t size, bool* found, ERRLIB_ErrorStack* stack) {
  *found = false;
  // Looks up section and key in one step, so a missing section counts as a missing key and isn't
  // recorded.
  const std::string* text = contentOf(backend).find(section, key);
  if (!text) {
    // This also discards records of earlier calls, so a caller who needs those must read them
    // before the lookup. If there is no fallback, RSC_Key_GetValue adds kKeyNotFound afterwards.
    ERRLIB_ErrorStack_Clear(stack);
    return kOk;
  }
  const uint32_t result = RSC_Util_Str2Value(text->c_str(), type, value, size, stack);
  *found = result == kOk;
  return result;
}
