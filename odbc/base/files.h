// Files and paths as the driver uses them: platform/file.h, with every failure turned into a
// diagnostic. Paths are UTF-8.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/kept_file.h"
#include "platform/library.h"

namespace odbc {

// An open file, closed with this object.
class KvFile {
 public:
  enum Flags : unsigned {
    kReadOnly = 0,
    kCreate = 0x1,  // for reading and writing; an existing file is emptied
    kReadWrite = 0x2,
    kSearchPath = 0x10,  // when the file isn't there, look in the folders of PATH
    kExclusive = 0x20,   // with kCreate: fail when the file exists
    kDenyWrite = 0x800,  // these two keep out other openers that ask for either
    kDenyAll = 0x1000,
  };
  static constexpr uint64_t kCurrentPosition = ~uint64_t{0};

  KvFile() = default;
  explicit KvFile(platform::File file) : file_(std::move(file)) {}

  [[nodiscard]] bool open(const std::string& path, unsigned flags = kReadOnly);
  // A private file in TMPDIR without a name: it vanishes when it is closed or the process dies.
  [[nodiscard]] bool openTemporary();
  bool isOpen() const { return static_cast<bool>(*file_); }
  // Unlike the destructor, reports a write that failed late.
  bool close();

  // Answers the bytes read, fewer than `count` only at the end of the file.
  std::optional<size_t> read(uint64_t offset, void* bytes, size_t count);
  [[nodiscard]] bool readExactly(uint64_t offset, void* bytes, size_t count) const;
  [[nodiscard]] bool write(uint64_t offset, const void* bytes, size_t count);
  [[nodiscard]] bool write(std::string_view bytes) {
    return write(kCurrentPosition, bytes.data(), bytes.size());
  }
  std::optional<uint64_t> seek(int64_t offset, int origin);
  [[nodiscard]] bool truncate(uint64_t length);

 private:
  platform::KeptFile file_;
};

// Posts the diagnostic of an errno value.
void bosMapError(int number, std::string_view path);
// Runs an operation of platform/file.h on the file at `path`, and answers whether it succeeded.
template <class Operation>
bool reportFailure(const std::string& path, Operation operation) {
  try {
    operation();
    return true;
  } catch (const std::system_error& error) {
    bosMapError(error.code().value(), path);
    return false;
  }
}

// A missing file is no failure.
bool bosFileDelete(const std::string& path);
[[nodiscard]] bool bosTruncateFile(const std::string& path, uint64_t length);

enum class FileAttribute { kMissing = 0, kFile = 1, kFolder = 2, kReadOnlyFile = 5 };
FileAttribute bosFileAttr(const std::string& path);

struct KvPathParts {
  std::string folder;     // with its last "/"; empty for a bare name
  std::string baseName;   // up to the name's first "."
  std::string extension;  // after it
};
// A name longer than a file system takes fails when `report` is set.
std::optional<KvPathParts> bosSplitPath(std::string_view path, bool report = true);
// The absolute path of `name` in `folder`, without white space or a single "." at its end, and with
// the default extension when the name has none.
std::string bosMakePath(std::string_view folder, std::string_view name,
                        std::string_view defaultExtension = {});
// The absolute path, with its ".." steps resolved by the text alone.
std::string bosFullPath(std::string_view path);

// Loads a library by its name; or, with `inModuleFolder`, name + "10.so" beside the driver. A
// failure is not posted.
platform::Library bosLoadLibrary(std::string_view name, bool inModuleFolder = false);

}  // namespace odbc
