// The one lock on a folder of data and schema files, between threads and between processes: flock
// on a descriptor of the folder itself, so it needs no file, works in a read-only folder and goes
// with a process that dies.
//
// Whoever changes files holds it from the first read to the last write. A reader holds it only to
// open its files and note their lengths: since files are only appended to or replaced by renaming,
// those bytes never change afterwards.
//
// Whoever can read the folder can also take that lock, and would hold up all its users. So
// strangers are passed by (folder_lock.cpp), and one rule tells them: whoever changes files also
// locks .change (change_mark.h), which takes the right to write there. While nobody has that lock,
// nobody is kept waiting by holders of the folder's own who aren't sure to have the right.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <string>

#include "engine/storage/change_mark.h"
#include "engine/storage/lock_detour.h"
#include "platform/file_system.h"
#include "platform/successor.h"

namespace engine {

struct DamStmt;

// A thread that holds the lock for changing may take it again. It is released by the thread that
// took it.
class FolderLock {
 public:
  enum Purpose { kRead, kChange };

  // The wait ends with a failure, which names who holds the lock, when `statement` is cancelled or
  // times out. Without a statement that is after the usual login time-out. Without a time-out it is
  // so, too, if the holder has been stopped; one who is at work gets several minutes. A folder that
  // can't be opened can't be changed, and is read without the lock.
  FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement);
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;
  ~FolderLock();

  // For a reader, after it has opened a file and noted its length: fails if a writer may have
  // passed its lock by.
  void confirm() const;

  // Before each step of a change, with the file that it writes, as seen from the folder: fails if
  // another machine has taken the folder over.
  void confirmChange(std::string_view file) const;
  // After the last one: whether another machine may have replaced the file before that was written.
  bool mayBeLost() const;
  bool isOnNetwork() const { return isOnNetwork_; }
  // Whether a long step has to be confirmed again and again, or other machines take over.
  bool mustShowWork() const;
  // Does so for one that writes nothing.
  void showWork() const;

  // Before a file at `path` that is open for writing is written: stops what a machine that has lost
  // the lock may still do to it.
  void guard(const platform::File& file, const std::string& path) const {
    if (!isOnNetwork_) return;
    platform::dropWritesWithLock(file);
    platform::removeDraftOf(path);
  }

  // What another machine has changed is seen under the lock, but only by names that are looked up
  // anew. On a disk, only a file that another machine was replacing can need it, and so is missing.
  // Whoever then opens it keeps the result until he has done so (file_system.h).
  platform::File lookUpAnew(const std::string& path, bool isMissing) const {
    const bool mayDiffer = isOnNetwork_ || (purpose_ == kChange && isMissing);
    return mayDiffer ? platform::lookUpAnew(path, purpose_ == kChange) : platform::File();
  }

 private:
  class Wait;

  bool tryLock();
  void unlock();
  void waitForTurn(DamStmt* statement);
  bool tryTake(Wait& wait);
  bool isOnlyHeldByStrangers(const Wait& wait) const;
  bool tryDetour(Wait& wait);
  std::vector<platform::LockHolder> holders() const;
  template <class Question>
  bool isAnyMark(Question question) const;

  platform::File folder_;
  const int cause_ = errno;  // if it could not be opened
  const platform::UnsharedDescriptor unshared_;
  const bool isOnNetwork_;
  Purpose purpose_;
  bool held_ = false;  // false when an outer lock does the work
  dev_t device_ = 0;
  ino_t inode_ = 0;
  ChangeMark mark_;
  LockDetour detour_;            // taken, if a stranger holds the folder's lock
  timespec since_{};             // by the clock that stamps files
  FolderLock* outer_ = nullptr;  // the thread's previous lock
};

}  // namespace engine
