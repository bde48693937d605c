// Keeps a descriptor from the children that this process forks. A lock belongs to all who share its
// descriptor, so a child that has nothing to do with it would keep it after the process has died,
// and could give it up before.
#pragma once

#include <mutex>

#include "platform/file_status.h"

namespace platform {

// In a child the descriptor's number stays taken, by /dev/null, so that whoever closes it there
// closes nothing else.
class UnsharedDescriptor {
 public:
  explicit UnsharedDescriptor(int descriptor);
  UnsharedDescriptor(const UnsharedDescriptor&) = delete;
  ~UnsharedDescriptor();

  // As it was when this was made.
  const FileStatus& status() const { return file_; }
  // Whether the number belongs to another file by now. A program that becomes a daemon closes all
  // that it finds open, and its own files get the numbers.
  bool isReused() const { return !file_.isSameFile(FileStatus::of(descriptor_)); }

 private:
  static void dropAll();

  static std::mutex mutex_;  // held during a fork, so that the child finds the list whole
  static UnsharedDescriptor* first_;

  const int descriptor_;
  FileStatus file_;
  UnsharedDescriptor *previous_ = nullptr, *next_;
};

}  // namespace platform
