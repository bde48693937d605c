// The one lock on a folder of data and schema files, between threads and between processes: flock
// on a descriptor of the folder itself, so it needs no file, works in a read-only folder and goes
// with a process that dies.
//
// Whoever changes files holds it from the first read to the last write. A reader holds it only to
// open its files and note their lengths: since files are only appended to or replaced by renaming,
// those bytes never change afterwards.
#pragma once

#include <sys/types.h>

#include <string>

#include "platform/file.h"

namespace engine {

struct DamStmt;

// A thread that holds the lock for changing may take it again. It is released by the thread that
// took it.
class FolderLock {
 public:
  enum Purpose { kRead, kChange };

  // The wait ends with a failure when `statement` (may be null) is cancelled or times out. A folder
  // that can't be opened can't be changed, and is read without the lock.
  FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement);
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;
  ~FolderLock();

 private:
  platform::File folder_;
  bool held_ = false;  // false when an outer lock does the work
  dev_t device_ = 0;
  ino_t inode_ = 0;
  FolderLock* outer_ = nullptr;  // the thread's previous lock
};

}  // namespace engine
