// Reads the records that a file has when it is opened, whatever others do to it meanwhile.
#pragma once

#include <fcntl.h>

#include <cstring>
#include <memory>

#include "engine/storage/number_columns.h"
#include "engine/storage/record_files.h"
#include "engine/storage/record_format.h"
#include "platform/file_status.h"
#include "platform/kept_file.h"

namespace engine {

// Rules out lines that have no field of a name, in any case, without looking for their fields. That
// makes a name in a large file several times as fast to find.
class NameSearch {
 public:
  explicit NameSearch(std::u16string_view name);
  // Of the lines that have a byte before this place, none but the last can have the name.
  size_t find(std::string_view lines) const;

 private:
  bool canRuleOut_;  // only ASCII is compared here
  size_t length_;
  char first_, last_;
};

// The open file. Any number of readers can share it, at any time; only opening it takes the lock.
struct OpenRecords {
  OpenRecords(const FolderLock& lock, RecordFile file, int openFlags = O_RDONLY);

  // Fails if it gets fewer.
  void read(uint64_t at, char* target, size_t size) const;
  // Takes the content into memory and closes the file, if any later change is sure to show. For a
  // small file that is only read.
  bool takeIn();
  // Whether a file that was taken in has stayed the same until now, and the thread may read it.
  bool isCurrent() const;

  const RecordFile file;
  platform::KeptFile opened;  // until it is taken in
  const platform::FileStamp stamp;
  platform::FileStamp columns;  // of the definition by which the records have been read
  const uint64_t length;
  const NumberColumns numbers;  // only once it is taken in

 private:
  std::string content_;  // once it is taken in
};

// Reads them from the first one.
class RecordReader {
 public:
  // So many bytes behind the end of a line may be read, whatever they are.
  static constexpr size_t kSlackBytes = RecordFields::kWindowBytes;

  RecordReader(const FolderLock& lock, RecordFile file, int openFlags = O_RDONLY);
  explicit RecordReader(std::shared_ptr<const OpenRecords> records);

  // Reading fails once the statement is to stop. Only that can end it between two records, since
  // there may be any number of deleted ones and of holes.
  void stopWith(DamStmt* statement) { statement_ = statement; }

  // The next live record, without its line end; false at the end. The line lies in the reader's
  // buffer until the next call, and the caller may write into it.
  bool next(std::string_view& line) {
    while (nextLine(line))
      if (line[0] != kDeletedRecord) return true;
    return false;
  }

  // The same for every record, deleted or not.
  bool nextLine(std::string_view& line) {
    const char* lineEnd;
    while (!(lineEnd = static_cast<const char*>(std::memchr(next_, '\n', end_ - next_))))
      if (!readMore()) return false;
    line = {next_, lineEnd};
    next_ = lineEnd + 1;
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty() || line.size() > kMaxRecordBytes) [[unlikely]]
      failForLine();
    return true;
  }

  // Goes on to a line that may have the name, or to the end.
  void skipTo(const NameSearch& name);
  // Some of the lines that are left before `end`, which is the start of one or beyond the file.
  // Empty when there are none.
  std::string_view take(uint64_t end);

  void rewind() { goTo(0); }
  // To the start of a line.
  void goTo(uint64_t position) {
    bufferAt_ = position;
    next_ = end_ = buffer_.get();
  }
  // Of the line that is read next.
  uint64_t position() const { return bufferAt_ + (next_ - buffer_.get()); }
  double shareRead() const {
    return records_->length ? static_cast<double>(position()) / records_->length : 1;
  }
  // Where the line that was read last stands, for messages.
  std::string place() const;
  const std::shared_ptr<const OpenRecords>& records() const { return records_; }
  const RecordFile& file() const { return records_->file; }
  const platform::File& opened() const { return *records_->opened; }

 private:
  bool readMore();
  void fillHoles(char* bytes, size_t size) const;
  [[noreturn]] void failForLine() const;

  std::shared_ptr<const OpenRecords> records_;
  size_t capacity_;
  std::unique_ptr<char[]> buffer_;
  uint64_t bufferAt_ = 0;
  const char* next_;
  const char* end_;
  DamStmt* statement_ = nullptr;
  bool isSynced_ = false;
};

}  // namespace engine
