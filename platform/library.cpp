// This file is linked into each of our libraries with hidden symbols, so the address of one of its
// functions tells which library is asking.
#include "platform/library.h"

#include <dlfcn.h>
#include <link.h>

#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>
#include <utility>

#include "platform/no_cancellation.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace platform {
namespace {

// The loader gives its reason as a text only.
Library::Failure classify(std::string_view reason) {
  const auto says = [reason](const char* words) { return reason.find(words) != reason.npos; };
  if (says(std::strerror(ENOENT)) || says(std::strerror(ENOTDIR)))
    return Library::Failure::kNotFound;
  if (says("ELF") || says("file too short") || says("cannot dynamically load"))
    return Library::Failure::kWrongFormat;
  return Library::Failure::kOther;
}

std::string pathOf(const link_map* map) {
  return map && *map->l_name ? canonicalPath(map->l_name) : programPath();
}

// The loader keeps the name that it was given, which may be relative to a working folder that
// changes later; so the path is settled while the library loads.
const char* settledOwnPath() {
  // An array needs no destructor, since a thread may ask while the process exits, and no memory
  // that an unloaded library would leave behind.
  static const auto path = [] {
    Dl_info info;
    link_map* map = nullptr;
    dladdr1(reinterpret_cast<void*>(&classify), &info, reinterpret_cast<void**>(&map),
            RTLD_DL_LINKMAP);
    std::array<char, PATH_MAX> bytes;
    copyTerminated(pathOf(map), bytes.data(), bytes.size());
    return bytes;
  }();
  return path.data();
}
[[gnu::constructor]] void settleOwnPath() { settledOwnPath(); }

}  // namespace

Library::Library(Library&& other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)),
      failure_(other.failure_),
      reason_(std::move(other.reason_)) {}

Library& Library::operator=(Library&& other) noexcept {
  Library taken(std::move(other));
  std::swap(handle_, taken.handle_);
  failure_ = taken.failure_;
  reason_.swap(taken.reason_);
  return *this;
}

Library::~Library() {
  const NoCancellation noCancellation;
  if (handle_) dlclose(handle_);
}

Library Library::load(const std::string& name) {
  Library library;
  if (name.empty()) {  // the loader would hand out the program itself
    library.failure_ = Failure::kNotFound;
    library.reason_ = "The name of the library is empty";
    return library;
  }
  const NoCancellation noCancellation;
  library.handle_ = dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library.handle_) {
    library.reason_ = viewOf(dlerror());
    library.failure_ = classify(library.reason_);
  }
  return library;
}

Library Library::loadFrom(std::string_view folder, const std::string& name) {
  const std::string beside = joinPath(folder, name);
  return load(isFile(beside) ? beside : name);
}

void* Library::address(const char* name) const { return handle_ ? dlsym(handle_, name) : nullptr; }

void* Library::ownAddress(const char* name) const {
  void* const found = address(name);
  Dl_info info;
  link_map *own = nullptr, *holder = nullptr;
  return found && dlinfo(handle_, RTLD_DI_LINKMAP, &own) == 0 &&
                 dladdr1(found, &info, reinterpret_cast<void**>(&holder), RTLD_DL_LINKMAP) &&
                 holder == own
             ? found
             : nullptr;
}

void Library::pin() const {
  const NoCancellation noCancellation;
  link_map* map = nullptr;
  if (!handle_ || dlinfo(handle_, RTLD_DI_LINKMAP, &map) != 0) return;
  if (void* again = dlopen(map->l_name, RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE)) dlclose(again);
}

std::string Library::path() const {
  link_map* map = nullptr;
  return handle_ && dlinfo(handle_, RTLD_DI_LINKMAP, &map) == 0 ? pathOf(map) : std::string();
}

std::string sharedLibraryName(std::string_view name) {
  const std::string_view extension = extensionOf(name);
  if (!equalsIgnoreCase(extension, ".dll")) return std::string(name);
  return std::string(name.substr(0, name.size() - extension.size())) + ".so";
}

std::string ownLibraryPath() { return settledOwnPath(); }
std::string ownLibraryFolder() { return std::string(folderOf(settledOwnPath())); }
std::string programPath() {
  static const std::string path = [] {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
  }();
  return path;
}

}  // namespace platform
