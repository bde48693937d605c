// The right to write a file, which one program has at a time. Readers lock nothing, and go on with
// the old file while a new one is written that will take its place. Only while the bytes of the
// file itself change must nobody open it.
//
// Both are record locks on bytes that no file reaches: at 2^62 the right to write, and behind it
// what keeps readers out. They belong to an open file of their own, which no forked child shares.
#pragma once

#include <optional>
#include <string>

#include "platform/kept_file.h"
#include "platform/unshared_descriptor.h"

namespace platform {

// Whether somebody is changing the bytes of an open file.
bool isBeingChanged(int descriptor);

// These report a failure as false, with the cause in errno: EWOULDBLOCK if another has the lock.
class WriteLock {
 public:
  WriteLock() = default;
  WriteLock(const WriteLock&) = delete;
  ~WriteLock() { release(); }

  // Of the file at that path, for which one may be made. An empty one is written in place, so that
  // keeps readers out, too.
  bool take(const std::string& path, bool mayMake);
  bool keepReadersOut() const { return change(F_WRLCK, 1); }
  // Not in a forked child, nor if a file server has given it to another.
  bool isHeld() const { return change(F_WRLCK, 0); }
  void release();

  // Of the file; -1 without one, as in a forked child.
  int descriptor() const { return file_.isOpen() ? file_->descriptor() : -1; }
  FileStatus status() const { return FileStatus::of(descriptor()); }

 private:
  bool change(short type, int first, int count = 1) const;

  KeptFile file_;
  std::optional<UnsharedDescriptor> unshared_;
};

}  // namespace platform
