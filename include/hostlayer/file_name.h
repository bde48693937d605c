// A file's name in every encoding that callers need, and the operations on the file of that name.
#pragma once

#include <cstdio>
#include <ios>
#include <string>

#pragma GCC visibility push(default)

// The UTF-8 form is the master, and the one by whose bytes the file is reached. One object serves
// one thread at a time, unless all keep to the file operations and to forms other than `GetCP` and
// `GetGeneric`.
class ExtNameStr {
 public:
  enum AccessType { AccessExists = 0, AccessWrite = 1, AccessRead = 2, AccessReadWrite = 3 };
  enum AccessValue { AccessAllowed = 0, AccessNoFile = 1, AccessFailed = 2 };

  // Share flags, which are a `flock` on the open file: taken without waiting and before anything is
  // truncated. A conflict fails the opening with EACCES.
  enum Share {
    ShareDenyAll = 0x10,    // exclusive
    ShareDenyWrite = 0x20,  // shared for reading, exclusive for writing
    ShareDenyRead = 0x30,   // exclusive
    ShareDenyNone = 0x40,   // no lock
  };

  void Clear();
  bool Empty() const { return utf8_.empty(); }
  // The ConversionStatus of the last conversions into or out of the name.
  int ErrorCode() const { return status_; }

  void SetU8(const std::string& name);
  void SetU16(const std::u16string& name);
  void SetGeneric(const std::string& name);
  // In the converter's code page; null is the default one.
  void SetCP(const std::string& name, void* converter = nullptr);
  // In SystemEncoding(), and in UserDefaultEncoding().
  void SetSystem(const std::string& name);
  void SetDefault(const std::string& name);

  // What these return lasts until the name, or the default code page, changes.
  const std::string& GetU8() const { return utf8_; }
  const std::u16string& GetU16() const { return utf16_; }
  const std::string& GetGeneric() const;
  const std::string& GetCP() const;
  const std::string& GetSystem() const { return system_; }
  const std::string& GetDefault() const { return userDefault_; }
  const char* GetU8Z() const { return GetU8().c_str(); }
  const char16_t* GetU16Z() const { return GetU16().c_str(); }
  const char* GetGenericZ() const { return GetGeneric().c_str(); }
  const char* GetCPZ() const { return GetCP().c_str(); }
  const char* GetSystemZ() const { return GetSystem().c_str(); }
  const char* GetDefaultZ() const { return GetDefault().c_str(); }
  // In the converter's code page. Sets the status.
  std::string GetCP(void* converter) const;

  // A file operation that fails leaves the reason in errno. That is EILSEQ when the name could not
  // be converted to UTF-8 or holds a NUL. No descriptor is inherited by a child program.

  // `mode` has bits of std::ios, but not `ate`.
  bool Open(std::ifstream& stream, int mode = 0) const;
  bool Open(std::ofstream& stream, int mode = 0) const;
  // As open(2): a descriptor, or -1.
  int Open(int flags, int permissions) const;
  int Sopen(int flags, int share, int permissions) const;
  // As fopen(3): a stream, or null. The mode "r" tries a conflict 8 more times, 1 ms apart.
  std::FILE* fopen(const char* mode) const;
  std::FILE* fsopen(const char* mode, int share) const;
  AccessValue Access(AccessType type) const;
  // 0, or -1.
  int remove() const;

 private:
  friend class DynamicLoadedLibrary;

  void refresh(int statusOfSetting);
  int refreshCodePage() const;
  bool namesAFile() const;  // sets errno if not

  std::string utf8_;
  std::u16string utf16_;
  std::string system_;
  std::string userDefault_;
  mutable std::string codePage_;
  mutable int converterId_ = -1;  // DORVMBDefaultConverterID() when `codePage_` was made
  mutable int status_ = 0;
  bool isIntact_ = true;  // the conversion into UTF-8 lost nothing
};

#pragma GCC visibility pop
