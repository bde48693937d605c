// The next state of a data file (platform/successor.h), reached through the streams of the back
// end. Where it can't take the file's place, its content is copied over the old one. Where the
// file's folder takes no new file, it lies in a temporary one.
#pragma once

#include <optional>

#include "filestream/file_stream.h"
#include "platform/successor.h"
#include "platform/write_lock.h"

namespace casebook {

// Of a stream that has been opened.
DORV_File& fileOf(const DORV_FileStream& stream);
// The end of zlib blocks also ends the right to write.
bool makeWritable(DORV_File& file);

// These report a failure as false, with the cause in errno.

// For a file that was written without a successor: returns when it is on the disk with its name.
bool syncWithName(const DORV_FileStream& written, const std::string& path);

class Successor {
 public:
  // Of the file that has been locked by this name.
  Successor(const platform::WriteLock& old, const std::string& path);

  // Whether it exists and can take the old file's place.
  bool isFaithful() const { return file_ && file_->isFaithful(); }
  // Where it is, or could not be made, if not beside the old file; else empty.
  const ExtNameStr& temporaryFolder() const { return temporaryFolder_; }
  bool copyContent() const;
  // For reading and writing. Once it has taken over, others can read it before this is closed.
  bool open(DORV_FileStream& stream) const;
  // Syncs, and replaces the old file, or its content, under the name that it has now.
  bool takeOver();

 private:
  bool exists() const;

  const platform::WriteLock& old_;
  std::optional<platform::Successor> file_;
  ExtNameStr temporaryFolder_;
  int failure_ = 0;  // why there is no file
};

}  // namespace casebook
