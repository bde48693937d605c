// A file that stays open from one call of the application to the next. A program that becomes a
// daemon closes all that it finds open, and files of its own get the numbers: those are left alone.
#pragma once

#include <cerrno>
#include <utility>

#include "platform/file.h"
#include "platform/file_status.h"

namespace platform {

class KeptFile {
 public:
  KeptFile() = default;
  explicit KeptFile(File file)
      : file_(std::move(file)), opened_(FileStatus::of(file_.descriptor())) {}
  KeptFile(KeptFile&&) = default;
  KeptFile& operator=(KeptFile&& other) noexcept {
    // The same file may have got the same number once more.
    if (!isOpen() || file_.descriptor() == other.file_.descriptor()) file_.release();
    file_ = std::move(other.file_);
    opened_ = other.opened_;
    return *this;
  }
  ~KeptFile() {
    if (!isOpen()) file_.release();
  }

  // To be asked before each use, unless that goes through `inUse`.
  bool isOpen() const {
    if (!file_) return false;
    const FileStatus now = FileStatus::of(file_.descriptor());
    return now ? now.isSameFile(opened_) : errno != EBADF;
  }
  // Throws a std::system_error once it is closed.
  const File& inUse() const {
    if (!isOpen()) throw std::system_error(EBADF, std::generic_category(), file_.path());
    return file_;
  }
  File& inUse() { return const_cast<File&>(std::as_const(*this).inUse()); }
  const File& operator*() const { return file_; }
  File& operator*() { return file_; }
  const File* operator->() const { return &file_; }
  File* operator->() { return &file_; }

 private:
  File file_;
  FileStatus opened_{};
};

}  // namespace platform
