// Shared libraries that are loaded while the program runs, and where our own code lies.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// Owns one reference to a loaded library, or knows why the load failed.
class Library {
 public:
  enum class Failure { kNone, kNotFound, kWrongFormat, kOther };

  Library() = default;
  Library(Library&& other) noexcept;
  Library& operator=(Library&& other) noexcept;
  ~Library();

  // A name without "/" goes through the loader's search. Symbols are bound at once and stay
  // private to the library. Never throws for a failed load: test the result.
  static Library load(const std::string& name);
  // Tries a relative name in `folder` first, then as `load` does.
  static Library loadFrom(std::string_view folder, const std::string& name);

  explicit operator bool() const { return handle_ != nullptr; }
  Failure failure() const { return failure_; }
  // The loader's own words for the failure.
  const std::string& reason() const { return reason_; }

  // Null when the library doesn't have the name. `T` is the type of the function or variable.
  void* address(const char* name) const;
  template <typename T>
  T* find(const char* name) const {
    return reinterpret_cast<T*>(address(name));
  }

  // As `address`, but passes over what the library only finds in another, such as the C library's.
  void* ownAddress(const char* name) const;

  // Leaves the library loaded until the process ends, whoever unloads it.
  void pin() const;
  std::string path() const;

 private:
  void* handle_ = nullptr;
  Failure failure_ = Failure::kNone;
  std::string reason_;
};

// Turns a name that ends in ".dll" (any case) into the same name with ".so"; others stay.
std::string sharedLibraryName(std::string_view name);

// The absolute path, and the folder, of the library or program that the calling code is part of.
std::string ownLibraryPath();
std::string ownLibraryFolder();
std::string programPath();

}  // namespace platform
