// One table of operations serves both stores. A store answers in C++ and throws; the operations
// fill the callers' buffers and turn what was thrown into error records.
#include "svclayer/runtime/resource_stores.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "platform/file.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/errors.h"

using namespace svclayer;
using platform::IniFile;
using platform::RegistryKey;

namespace {

using Names = std::vector<std::string>;

// Thrown by a store for a failure that has a message in the resource module. Failures with an
// errno value travel as std::system_error instead, and onStore reports the two differently.
struct Refusal {
  ResourceMessage message;
};

// What the operations need from a store. The defaults suit a store without modes or separately
// created sections: opening accepts any mode, and adding a section succeeds without doing
// anything.
class Store {
 public:
  // Virtual because the table's Free deletes either store through this type.
  virtual ~Store() = default;
  virtual void open(uint32_t /*mode*/) {}
  virtual Names sections() const = 0;
  virtual Names keys(const char* section) const = 0;
  virtual std::optional<std::string> value(const char* section, const char* key) const = 0;
  virtual void addSection(const char* /*section*/) {}
  virtual void deleteSection(const char* section) = 0;
  // Goes through the virtual setValue, so the registry store's check of write access also applies
  // when its addKey calls this one.
  virtual void addKey(const char* section, const char* key) { setValue(section, key, ""); }
  virtual void deleteKey(const char* section, const char* key) = 0;
  virtual void setValue(const char* section, const char* key, const char* text) = 0;

  // For callers that can't go on without the key. A key with an empty text counts as existing;
  // only an absent one is refused.
  std::string existingValue(const char* section, const char* key) const {
    if (std::optional<std::string> text = value(section, key)) return std::move(*text);
    throw Refusal{kKeyNotFound};
  }
};

// Keeps nothing but the path. Each call reads and parses the file again, so changes made to it
// between calls are seen, and no file stays open.
class IniStore : public Store {
 public:
  explicit IniStore(std::string path) : path_(std::move(path)) {}

  Names sections() const override {
    const IniFile file = read();
    Names names;
    for (const IniFile::Section& section : file.sections()) names.push_back(section.name);
    return names;
  }
  Names keys(const char* name) const override {
    const IniFile file = read();
    Names names;
    // An unknown section gives an empty list here, whereas the registry store fails with ENOENT.
    if (const IniFile::Section* section = file.section(name))
      for (const IniFile::Entry& entry : section->entries) names.push_back(entry.key);
    return names;
  }
  std::optional<std::string> value(const char* section, const char* key) const override {
    // `text` points into this local, so the value is copied before the function returns.
    const IniFile file = read();
    const std::string* text = file.find(section, key);
    return text ? std::optional(*text) : std::nullopt;
  }
  // The arguments left empty choose the edit: no key removes the section, a key without a text
  // removes that key, and both together set a value.
  void deleteSection(const char* section) override { edit(section, {}, {}); }
  void deleteKey(const char* section, const char* key) override { edit(section, key, {}); }
  void setValue(const char* section, const char* key, const char* text) override {
    edit(section, key, text);
  }

 private:
  IniFile read() const { return IniFile::parse(platform::readFile(path_)); }
  void edit(const char* section, std::optional<std::string_view> key,
            std::optional<std::string_view> text) {
    platform::replaceFile(path_,
                          platform::editIniText(platform::readFile(path_), section, key, text));
  }

  std::string path_;
};

// Looks its keys up by path on each call. Reading doesn't depend on the mode, but changing
// anything needs a handle opened for writing.
class RegistryStore : public Store {
 public:
  RegistryStore(platform::RegistryRoot root, const char* path) : root_(root), path_(path) {}

  void open(uint32_t mode) override {
    // Odd modes read and even ones write. 3 to 6 also choose a view, of which there is only one.
    constexpr uint32_t kLastMode = 6;
    if (mode < RSC_MODE_READ || mode > kLastMode) throw Refusal{kResourceInternalError};
    // The key was there when the handle was allocated but may have been removed since. The write
    // permission is set only after this check, so mode 4 grants it, mode 5 takes it away, and a
    // failed open leaves it as it was.
    require(RegistryKey(root_, path_).exists(), ENOENT);
    mayWrite_ = mode % 2 == 0;
  }
  Names sections() const override { return RegistryKey(root_, path_).subkeyNames(); }
  Names keys(const char* section) const override { return existing(section).valueNames(); }
  std::optional<std::string> value(const char* section, const char* key) const override {
    const RegistryKey subkey = existing(section);
    // A value that the registry holds as a number is refused, not converted, so existingValue and
    // whatever relies on it refuse it too.
    if (subkey.number(key)) throw Refusal{kResourceInternalError};
    return subkey.text(key);
  }
  void addSection(const char* section) override {
    // writable() can't be used here, as it demands that the section exists already.
    require(mayWrite_, EACCES);
    if (subkey(section).exists()) throw Refusal{kResourceExists};
    subkey(section).create();
  }
  void deleteSection(const char* section) override {
    // Checks access, name and existence before anything is changed, so a refused call doesn't
    // create the parent key either.
    const RegistryKey doomed = writable(section);
    RegistryKey(root_, path_).create();  // it may have existed only through this section
    doomed.removeTree();
  }
  void addKey(const char* section, const char* key) override {
    // Comes before the check of write access, so an existing key is reported as such even on a
    // handle opened for reading.
    if (existing(section).text(key)) throw Refusal{kKeyExists};
    Store::addKey(section, key);
  }
  void deleteKey(const char* section, const char* key) override {
    // A missing key is reported as ENOENT, not as kKeyNotFound, and likewise before write access
    // is checked.
    require(existing(section).text(key).has_value(), ENOENT);
    writable(section).removeValue(key);
  }
  void setValue(const char* section, const char* key, const char* text) override {
    writable(section).setText(key, text);
  }

 private:
  // The generic category makes the code an errno value, which is what the operating system module
  // uses as its message numbers. The path becomes part of the description.
  void require(bool holds, int error) const {
    if (!holds) throw std::system_error(error, std::generic_category(), path_);
  }
  RegistryKey subkey(const char* section) const { return {root_, path_ + '\\' + section}; }
  RegistryKey existing(const char* section) const {
    require(subkey(section).exists(), ENOENT);
    return subkey(section);
  }
  // The order decides which error is reported: no write access first, then an empty name, then a
  // missing section.
  RegistryKey writable(const char* section) const {
    require(mayWrite_, EACCES);
    if (!*section) throw Refusal{kEmptyKeyName};  // which would name the handle's own key
    return existing(section);
  }

  platform::RegistryRoot root_;
  std::string path_;
  // False until an open with an even mode succeeds.
  bool mayWrite_ = false;
};

// `subject` is the section or key for the record of a system's failure.
template <typename Work>
uint32_t onStore(void* store, const char* subject, ERRLIB_ErrorStack* stack, Work work) {
  return reportingMemory(stack, [&] {
    try {
      // Work that returns nothing has succeeded unless it throws. Work that returns a code, as
      // GetValue and SetValue do, has it passed on unchanged.
      if constexpr (std::is_void_v<std::invoke_result_t<Work, Store&>>) {
        work(*static_cast<Store*>(store));
        return kOk;
      } else {
        return work(*static_cast<Store*>(store));
      }
    } catch (const Refusal& refusal) {
      return pushError(stack, kResourceModule, refusal.message);
    } catch (const std::system_error& error) {
      // Leaves two records: the system's cause first, then kResourceUnreadable from the end of the
      // function. A Refusal leaves just its own.
      pushError(stack, kOperatingSystemModule, error.code().value(),
                {.params = subject, .description = error.what()});
    } catch (const std::invalid_argument&) {
      // This exception carries no code, so EINVAL stands in for one.
      pushError(stack, kOperatingSystemModule, EINVAL, {subject});
    }
    return pushError(stack, kResourceModule, kResourceUnreadable);
  });
}

void measure(const Names& names, uint32_t* count, uint32_t* longest) {
  *count = static_cast<uint32_t>(names.size());
  *longest = 0;
  // Lengths are bytes without the terminator, and 0 when there are no names: "ab" and "port" give
  // a count of 2 and a longest of 4.
  for (const std::string& name : names) *longest = std::max<uint32_t>(*longest, name.size());
}

// Whether all of them fitted.
bool list(const Names& names, char* area, uint32_t* count, size_t entrySize) {
  *count = std::min<uint32_t>(*count, names.size());
  // Entries lie at fixed distances whatever their length: with an entry size of 32, the third name
  // starts at byte 64.
  for (uint32_t i = 0; i < *count; ++i)
    platform::copyTerminated(names[i], area + i * entrySize, entrySize);
  // The count has already been lowered to what was copied. With room for 3 of 5 names it is 3, the
  // first three are in the area, and the result is false.
  return *count == names.size();
}

using Stack = ERRLIB_ErrorStack*;

// Each operation gets the store as a void pointer and casts it to Store, so what is registered
// with a handle must be a Store pointer, not one to a derived class.
constexpr RSC_Operations kOperations = {
    .Free =
        [](void* store, Stack) {
          delete static_cast<Store*>(store);
          return kOk;
        },
    .Open =
        [](void* store, bool* isOpen, uint32_t mode, Stack stack) {
          *isOpen = onStore(store, nullptr, stack, [&](Store& it) { it.open(mode); }) == kOk;
          return *isOpen ? kOk : kFailed;
        },
    .Close =
        [](void*, bool* isOpen, uint32_t, uint32_t, Stack) {
          *isOpen = false;
          // Nothing to release, as neither store holds a file or key open between calls.
          return kOk;
        },
    .GetInfo =
        [](void* store, uint32_t* count, uint32_t* longest, Stack stack) {
          return onStore(store, nullptr, stack,
                         [&](Store& it) { measure(it.sections(), count, longest); });
        },
    .ListSections =
        [](void* store, char* names, uint32_t* count, uint32_t entrySize, Stack stack) {
          return onStore(store, nullptr, stack, [&](Store& it) {
            // Too little room is an error here, though the names that fitted and their count have
            // been written by then.
            if (!list(it.sections(), names, count, entrySize)) throw Refusal{kResourceUnreadable};
          });
        },
    .AddSection =
        [](void* store, const char* section, Stack stack) {
          return onStore(store, section, stack, [&](Store& it) { it.addSection(section); });
        },
    .DeleteSection =
        [](void* store, const char* section, Stack stack) {
          return onStore(store, section, stack, [&](Store& it) { it.deleteSection(section); });
        },
    .GetSectionInfo =
        [](void* store, const char* section, uint32_t* count, uint32_t* longest, Stack stack) {
          return onStore(store, section, stack,
                         [&](Store& it) { measure(it.keys(section), count, longest); });
        },
    .ListKeys =
        [](void* store, const char* section, char* names, uint32_t* count, uint32_t entrySize,
           Stack stack) {
          // Unlike for sections, a list cut short still succeeds; the caller sees only the number
          // of names copied.
          return onStore(store, section, stack,
                         [&](Store& it) { list(it.keys(section), names, count, entrySize); });
        },
    .AddKey =
        [](void* store, const char* section, const char* key, Stack stack) {
          return onStore(store, key, stack, [&](Store& it) { it.addKey(section, key); });
        },
    .DeleteKey =
        [](void* store, const char* section, const char* key, Stack stack) {
          return onStore(store, key, stack, [&](Store& it) { it.deleteKey(section, key); });
        },
    .GetKeyInfo =
        [](void* store, const char* section, const char* key, uint32_t* type, uint32_t* size,
           Stack stack) {
          return onStore(store, key, stack, [&](Store& it) {
            *size = static_cast<uint32_t>(it.existingValue(section, key).size());
            *type = RSC_TYPE_STRING;
          });
        },
    .GetValue =
        [](void* store, const char* section, const char* key, uint32_t type, void* value,
           uint32_t size, bool* found, Stack stack) {
          *found = false;
          return onStore(store, key, stack, [&](Store& it) {
            const std::optional<std::string> text = it.value(section, key);
            *found = text.has_value();
            // A missing key is no error: the call succeeds and `found` stays false. When the text
            // exists but can't be converted, `found` is true and the conversion's code is
            // returned.
            return text ? RSC_Util_Str2Value(text->c_str(), type, value, size, stack) : kOk;
          });
        },
    .SetValue =
        [](void* store, const char* section, const char* key, uint32_t type, const void* value,
           Stack stack) {
          return onStore(store, key, stack, [&](Store& it) {
            // Called only for its exception: a value can be set only for a key that exists, so a
            // new one has to be added first.
            it.existingValue(section, key);
            // Room for the longest 32-bit integer, 11 characters, and its terminator.
            char number[sizeof "-2147483648"];
            const bool isText = type == RSC_TYPE_TEXT || type == RSC_TYPE_STRING;
            // Only values of other types are converted. When that fails, the store hasn't been
            // touched.
            if (!isText && RSC_Util_Value2Str(value, type, number, sizeof number, stack) != kOk)
              return kFailed;
            it.setValue(section, key, isText ? static_cast<const char*>(value) : number);
            return kOk;
          });
        },
};

// `make` gives the store, or null when it has failed.
template <typename Make>
uint32_t allocate(RSC_Handle** handle, const char* name, ERRLIB_ErrorStack* stack, Make make) {
  // Null is ruled out before the next check reads the name's first character.
  if (!handle || !name) return pushError(stack, kResourceModule, kNullResourceArgument);
  if (!*name) return pushError(stack, kResourceModule, kEmptyKeyName);
  return reportingMemory(stack, [&] {
    std::unique_ptr<Store> store = make();
    if (!store || RSC_Handle_AllocCustom(handle, &kOperations, store.get(), stack) != kOk)
      return kFailed;
    // The handle owns the store from here on and deletes it through Free. Until the allocation has
    // succeeded, the unique_ptr keeps it, so a failure on the way deletes it.
    store.release();
    return kOk;
  });
}

}  // namespace

uint32_t RSC_INI_AllocHandle(RSC_Handle** handle, const char* iniFile, const char* mode,
                             ERRLIB_ErrorStack* stack) {
  // The mode is only tested for null. A null one is passed on as a null name, so it gives the same
  // error as the other missing arguments.
  return allocate(handle, mode ? iniFile : nullptr, stack, [&] {
    // A bare name such as "app.ini" is looked for in the folder given here, while a name with a
    // slash, such as "./app.ini", is taken as it stands.
    std::string path = platform::joinPath(std::strchr(iniFile, '/') ? "" : "/etc/tabulon", iniFile);
    // Opened only to see that it can be; the file closes again at once. The condition is evaluated
    // before the path is moved into the store.
    return platform::File::tryOpen(path) ? std::make_unique<IniStore>(std::move(path)) : nullptr;
  });
}

uint32_t RSC_REG_AllocHandle(RSC_Handle** handle, platform::RegistryRoot root, const char* keyPath,
                             ERRLIB_ErrorStack* stack) {
  // The return type is spelled out because the two returns, a RegistryStore pointer and null, have
  // different types.
  return allocate(handle, keyPath, stack, [&]() -> std::unique_ptr<Store> {
    if (RegistryKey(root, keyPath).exists()) return std::make_unique<RegistryStore>(root, keyPath);
    pushError(stack, kResourceModule, kResourceNotFound);
    return nullptr;
  });
}
