// What the system knows of a file. Asking never throws: the answer for a file that cannot be
// examined is false and all zeros, with the reason in errno.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>

namespace platform {

// Differs once a file has been changed or replaced, as far as the clock can tell.
struct FileVersion {
  uint64_t device = 0, inode = 0;
  int64_t size = 0, modified = 0;  // bytes; nanoseconds

  bool operator==(const FileVersion&) const = default;
};

// By which the content of a file is remembered. A second change within a tick of the clock may not
// show, so the stamp differs once more when that time is over. Unlike a version it also differs
// after a change to the file's names or rights.
struct FileStamp {
  FileVersion version;
  int64_t changed = 0;  // in nanoseconds; nobody can set this time
  // Only then is what was read sure to be all that the stamp stands for.
  bool isSettled = true;

  bool operator==(const FileStamp&) const = default;
};

class FileStatus : public stat {
 public:
  // Of what a path leads to; of its last entry, even if that is a link; of an open file.
  static FileStatus of(const std::string& path);
  static FileStatus ofEntry(const std::string& path);
  static FileStatus of(int descriptor);

  explicit operator bool() const { return st_mode != 0; }
  bool isRegular() const { return S_ISREG(st_mode); }
  bool isFolder() const { return S_ISDIR(st_mode); }
  bool isLink() const { return S_ISLNK(st_mode); }
  bool hasWriteBit() const { return st_mode & (S_IWUSR | S_IWGRP | S_IWOTH); }
  bool isSameFile(const FileStatus& other) const {
    return *this && other && st_dev == other.st_dev && st_ino == other.st_ino;
  }
  FileVersion version() const;
  FileStamp stamp() const;
  // Whether any further change will show in the file's times, which move in ticks. Until then it
  // may change once more and look the same.
  bool isSettled() const;
};

// Takes or ends a lock as flock(2) does, for a descriptor that no File owns. False leaves errno.
bool changeFileLock(int descriptor, int operation);

}  // namespace platform
