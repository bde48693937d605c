// Reading and changing a file of records so that neither a kill, a full disk nor another process
// can lose, tear or repeat one.
//
// The bytes that a reader has been promised never change: a file only grows at its end, or is
// replaced as a whole by renaming. A change then takes effect with a single write that no kill can
// cut in two. That can be the one that adds new records, if they lie in one block of a disk. Others
// that begin on one page of memory are written as deleted ones and made live together. Behind any
// more there is a last line that takes them all back:
//
//   !"1","there before"
//   !"2","new"
//   !"3","new"
//   #open from 00000000000000000020 to 00000000000000000040
//
// and "open" becomes "done" once they are whole. So whatever a killed writer leaves at the end is
// passed over, and cut off by the next. As a deleted record, the line is in nobody's way. It counts
// only where it says that it lies, since others may have changed the file before it.
//
// Here is how a file is opened, and how it fails. Its records are read through record_reader.h. A
// statement makes its changes through file_changes.h: a file that grows has a RecordAppender there,
// one that is replaced a RecordEditor.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <system_error>

#include "engine/base/errors.h"
#include "engine/storage/folder_lock.h"
#include "platform/file.h"
#include "platform/successor.h"

namespace engine {

// Small enough to stay in the processor's cache between the system's copy and our reading.
inline constexpr size_t kTransferBytes = 128 << 10;
// No file system has smaller ones.
inline constexpr size_t kSmallestBlock = 512;

// What a full disk fails with, for whoever can go on without more room.
struct DiskIsFull : Failure {};
void failIfDiskIsFull(int code);
// Fails if the error is that of a file that this account may write, but not replace.
void failIfProtected(int code, const std::string& path);

// Fails if others who may read a file could not read its successor.
void failIfReadersLoseIt(const platform::Successor& successor);

// Does the last step of a change that everybody sees already, and reports a system error as that.
// Whoever took the change for undone would repeat it.
void syncing(const std::function<void()>& work);

struct RecordFile {
  std::string path;
  size_t fieldCount = 0;
  // The name in messages of a file that is read as a part of the schema; they differ from those
  // of a table's data.
  const char* systemTable = nullptr;
  // Of the store. The path starts with it, and may have been written by a stranger.
  std::string folder;

  // As seen from the folder.
  std::string_view name() const { return std::string_view(path).substr(folder.size()); }
  platform::File open(const FolderLock& lock, int flags) const;

  // These two do their work, and report a system error of it.
  template <class Work>
  auto reading(Work work) const {
    try {
      return work();
    } catch (const std::system_error& error) {
      failToRead(error.code().value());
    }
  }
  template <class Work>
  void writing(Work work) const {
    try {
      work();
    } catch (const std::system_error& error) {
      failToWrite(error.code().value());
    }
  }

  [[noreturn]] void failToOpen() const;
  [[noreturn]] void failToRead(int code = 0) const;
  [[noreturn]] void failToWrite(int code) const;
};

}  // namespace engine
