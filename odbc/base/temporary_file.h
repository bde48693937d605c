// A store of bytes addressed by offset, in bounded memory. The pages used last stay in a cache; a
// temporary file is made only when a changed page has to leave it.
#pragma once

#include <cstdint>
#include <vector>

#include "odbc/base/files.h"
#include "odbc/base/threads.h"

namespace odbc {

class KvTmpFile {
 public:
  static constexpr size_t kPageSize = 2048;
  static constexpr size_t kCacheSize = 32768;

  // With `unlocked`, the owner lets one thread at a time use the store.
  explicit KvTmpFile(size_t cacheSize = kCacheSize, bool unlocked = true);

  [[nodiscard]] bool write(uint64_t offset, const void* bytes, size_t count);
  // What was never written reads as zeros.
  [[nodiscard]] bool read(uint64_t offset, void* bytes, size_t count);
  // Forgets the contents and removes the file.
  void reset(bool keepCache = false);

  // The end of the last byte written.
  uint64_t size() const { return size_; }
  bool hasFile() const { return file_.isOpen(); }

 private:
  static constexpr uint64_t kNoPage = ~uint64_t{0};
  struct Page {
    uint64_t number = kNoPage;
    uint64_t lastUse = 0;
    bool changed = false;
    char bytes[kPageSize];
  };

  Page* load(uint64_t number, bool willOverwrite);
  template <class Visit>
  bool walk(uint64_t offset, size_t count, bool writing, Visit visit);

  size_t setCount_;
  std::vector<Page> pages_;  // two for each set
  uint64_t useCount_ = 0;
  uint64_t size_ = 0;
  KvFile file_;
  KvCriticalSection lock_;
};

}  // namespace odbc
