// Adds records to the end of a file, all of them or none, and takes them back when it goes without
// having been kept.
#pragma once

#include "engine/storage/record_files.h"

namespace engine {

class RecordAppender {
 public:
  RecordAppender(const FolderLock& lock, RecordFile file);
  RecordAppender(const RecordAppender&) = delete;
  ~RecordAppender();

  void add(std::string_view record);
  // Makes them live. After this only keeping them is left, and finishing other files unless this is
  // the last.
  void finish(bool isLast);
  void keep() { kept_ = true; }
  bool hasChanges() const { return hasWritten_; }
  const RecordFile& file() const { return file_; }

 private:
  template <class Work>
  void write(Work work);
  bool isInPlace() const;
  void writeOpen(size_t count);
  void writeOnOnePage();
  void writeEnd(bool isLast);
  void settle() const {
    if (lock_.isOnNetwork()) opened_.settle();
  }
  [[noreturn]] void failAsMaybeStored(int code);

  const FolderLock& lock_;
  RecordFile file_;
  platform::File opened_;
  uint64_t originalLength_;
  uint64_t length_;  // without a last line that says "open"
  bool kept_ = false;
  bool hasWritten_ = false;
  bool isOpen_ = false;
  int writeError_ = 0;  // once there has been one, what was added can only be taken back
  std::string pending_;
  size_t firstRecord_ = 0, lastRecord_ = 0;  // where they begin in `pending_`
};

}  // namespace engine
