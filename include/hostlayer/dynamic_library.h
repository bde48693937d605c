// A shared library that is loaded when it is first needed.
#pragma once

#include <memory>
#include <string>

#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

// Serves one thread at a time. The library is unloaded with the object.
class DynamicLoadedLibrary {
 public:
  // These load nothing yet. A plain string is in the generic encoding; `flags` have no effect.
  DynamicLoadedLibrary(const ExtNameStr& name, int flags);
  DynamicLoadedLibrary(const std::string& name, int flags);
  ~DynamicLoadedLibrary();

  // Looks beside libhostlayer.so, then where the loader does. Returns 0, ENOENT when there is no
  // such file, ENOEXEC when it is no library for this machine, or EINVAL.
  int LoadLibraryNow();
  // Loads the library if need be. Null when that fails, or it doesn't export the name.
  void* GetSymbolAddress(const std::string& name);
  // The loader's words, in the generic encoding, if the last call failed; else empty.
  std::string GetErrorString() const;

 private:
  struct [[gnu::visibility("hidden")]] State;
  const std::unique_ptr<State> state_;
};

// The file name of a library: "jvm" and "jvm.DLL" give "libjvm.so", and "plugins/x" gives
// "plugins/x.so". A name that ends in ".so" or holds ".so." stays.
std::string DecorateDynamicPathName(const std::string& name);

#pragma GCC visibility pop
