// A new file that takes an old one's place in one step, so that a kill or a power cut finds the old
// or the new one whole. Until then it has no name, and so leaves nothing behind. Only for that
// step, or throughout where the file system knows no nameless files, is it ".saving" and the old
// file's inode number; the next successor of that file removes such a one.
#pragma once

#include <string>

#include "filestream/file_stream.h"
#include "platform/file.h"

namespace casebook {

// Of a stream that has been opened.
DORV_File& fileOf(const DORV_FileStream& stream);

// Every failure is false, with the cause in errno.
class Successor {
 public:
  // Starts empty, with as much of the old file's owner, permissions and extended attributes as this
  // process may give it. `old` must outlive it, and hold the exclusive lock.
  explicit Successor(const DORV_FileStream& old);
  Successor(const Successor&) = delete;
  ~Successor();

  // Whether it exists, and only the inode will show that the file has been replaced: it has got all
  // of that, and no hard link stays with the old content.
  bool isFaithful() const { return isFaithful_; }
  bool copyContent() const;
  // For reading and writing, under the exclusive lock.
  bool open(DORV_FileStream& stream) const;
  // Syncs, and replaces the old file under the name that it has now. ESTALE if it has none.
  bool takeOver();

 private:
  void create();
  bool adoptProperties() const;
  bool exists() const;
  std::string oldPath() const;
  std::string vacantName() const;

  const int old_;                // a descriptor
  const std::string firstPath_;  // of the old file: absolute, and without links
  platform::File file_;
  std::string name_;  // empty while it has none
  int failure_ = 0;   // why there is no file
  bool isFaithful_ = false;
};

}  // namespace casebook
