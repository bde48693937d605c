// The state of a file or folder, by which what has been read of it is remembered. In another state
// its content may be another. The same state proves the same content only if it was settled: a
// change that came just after another may not have moved the times.
#pragma once

#include <sys/stat.h>

#include <array>
#include <cstdint>
#include <string>

namespace datafiles {

class FileVersion {
 public:
  FileVersion() = default;  // of what isn't there
  explicit FileVersion(const std::string& path);
  // Of a file that is to be read, or has been: what opening it finds, which makes the holder of a
  // lease write what it has held back. Returns after the writes that were under way. Of one that
  // can't be read at this moment, nothing.
  static FileVersion ofOpened(const std::string& path);

  // Returns once the writes are done that were under way, and have moved the file's times. What is
  // to be remembered is read after that. Moves the position in the file.
  static void awaitWrites(int descriptor);

  bool isRegularFile() const;
  // Whether all that was read since `before`, the state at that time, still holds.
  bool confirms(const FileVersion& before) const { return before.isSettled_ && *this == before; }
  bool operator==(const FileVersion& other) const { return facts_ == other.facts_; }

 private:
  explicit FileVersion(const struct stat& now);

  std::array<std::int64_t, 8> facts_{};  // the mode first
  bool isSettled_ = false;
};

}  // namespace datafiles
