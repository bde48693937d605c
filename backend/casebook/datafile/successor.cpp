#include "backend/casebook/datafile/successor.h"

#include <sys/sendfile.h>
#include <unistd.h>

#include <cerrno>

#include "backend/hostlayer/making_names.h"
#include "platform/file_status.h"

namespace casebook {

DORV_File& fileOf(const DORV_FileStream& stream) {
  // Only a stream's own class can name the function.
  struct Insider : DORV_FileStream {
    using DORV_FileStream::GetFile;
  };
  return *(stream.*&Insider::GetFile)();
}

Successor::Successor(const DORV_FileStream& old) : old_(fileOf(old).Descriptor()) {
  try {
    file_.emplace(old_, old.GetNameStr().GetU8());
  } catch (const std::system_error& failure) {
    failure_ = failure.code().value();
  }
}

bool Successor::exists() const {
  if (!file_) errno = failure_;
  return file_.has_value();
}

bool Successor::lacksRoom() const {
  return !exists() && (failure_ == ENOSPC || failure_ == EDQUOT);
}

bool Successor::copyContent() const {
  if (!exists()) return false;
  const int made = file_->file().descriptor();
  const off_t size = platform::FileStatus::of(old_).st_size;
  for (off_t done = 0; done < size;) {
    // The first shares the old file's blocks where the file system can.
    ssize_t count = copy_file_range(old_, &done, made, nullptr, size - done, 0);
    if (count <= 0) count = sendfile(made, old_, &done, size - done);
    if (count == 0) errno = EIO;
    if (count <= 0 && errno != EINTR) return false;
  }
  return true;
}

bool Successor::open(DORV_FileStream& stream) const {
  return exists() && stream.Open(hostlayer::utf8Name(file_->path()), "r+b");
}

bool Successor::takeOver() {
  if (!exists()) return false;
  try {
    file_->takeOver();
    return true;
  } catch (const std::system_error& failure) {
    errno = failure.code().value();
    return false;
  }
}

}  // namespace casebook
