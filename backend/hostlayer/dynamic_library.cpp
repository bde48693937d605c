// Loading libraries by name, over platform::Library.
#include "hostlayer/dynamic_library.h"

#include <dlfcn.h>

#include <cerrno>

#include "hostlayer/conversions.h"
#include "platform/file.h"
#include "platform/library.h"
#include "platform/text.h"

// Loads a shared library on first need and looks up symbols in it. The constructors only keep the
// name; LoadLibraryNow does the loading, and GetSymbolAddress calls it first, so callers needn't.
// Both leave their failure as UTF-8 text in the shared state, which GetErrorString converts to the
// generic encoding. DecorateDynamicPathName stands apart and turns a bare name into a file name to
// pass in.
struct DynamicLoadedLibrary::State {
  ExtNameStr name;
  platform::Library library;
  std::string error;  // UTF-8
};

DynamicLoadedLibrary::DynamicLoadedLibrary(const ExtNameStr& name, int)
    : state_(std::make_unique<State>(name)) {}

DynamicLoadedLibrary::DynamicLoadedLibrary(const std::string& name, int)
    : state_(std::make_unique<State>()) {
  state_->name.SetGeneric(name);
}

DynamicLoadedLibrary::~DynamicLoadedLibrary() = default;

int DynamicLoadedLibrary::LoadLibraryNow() {
  state_->error.clear();
  if (state_->library) return 0;
  // A refused name leaves its reason in errno, so the text is taken from there before anything
  // else can change it.
  if (!state_->name.namesAFile()) {
    state_->error = platform::systemErrorText(errno);
    return EINVAL;
  }
  state_->library = platform::Library::loadFrom(platform::ownLibraryFolder(), state_->name.GetU8());
  state_->error = state_->library.reason();
  switch (state_->library.failure()) {
    case platform::Library::Failure::kNone: return 0;
    case platform::Library::Failure::kNotFound: return ENOENT;
    case platform::Library::Failure::kWrongFormat: return ENOEXEC;
    default: return EINVAL;
  }
}

void* DynamicLoadedLibrary::GetSymbolAddress(const std::string& name) {
  // This also clears the error of an earlier lookup, so a success leaves no old text behind.
  if (LoadLibraryNow() != 0) return nullptr;
  void* const address = state_->library.address(name.c_str());
  if (!address) state_->error = platform::viewOf(dlerror());
  return address;
}

std::string DynamicLoadedLibrary::GetErrorString() const {
  std::string text;
  DORVMBU8ToGeneric(text, state_->error);
  return text;
}

std::string DecorateDynamicPathName(const std::string& name) {
  if (name.ends_with(".so") || name.find(".so.") != name.npos) return name;
  constexpr std::string_view kOtherSuffix = ".dll";
  std::string stem = name;
  // A name that is nothing but the suffix keeps it: ".dll" becomes "lib.dll.so".
  if (stem.size() > kOtherSuffix.size() && platform::toLower(stem).ends_with(kOtherSuffix))
    stem.resize(stem.size() - kOtherSuffix.size());
  return (name.find('/') == name.npos ? "lib" : "") + stem + ".so";
}
