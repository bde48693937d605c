// Reading and changing a file of records so that neither a kill, a full disk nor another process
// can lose, tear or repeat one.
//
// The bytes that a reader has been promised never change: a file only grows at its end, or is
// replaced as a whole by renaming. A change then takes effect with a single write that no kill can
// cut in two. New records that begin on one page of memory are written as deleted ones and made
// live together. Behind any more there is a last line that takes them all back:
//
//   !"1","there before"
//   !"2","new"
//   !"3","new"
//   #open from 00000000000000000020 to 00000000000000000040
//
// and "open" becomes "done" once they are whole. So whatever a killed writer leaves at the end is
// passed over, and cut off by the next. As a deleted record, the line is in nobody's way. It counts
// only where it says that it lies, since others may have changed the file before it.
#pragma once

#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "engine/storage/folder_lock.h"
#include "engine/storage/number_columns.h"
#include "engine/storage/record_format.h"
#include "platform/file_status.h"
#include "platform/kept_file.h"
#include "platform/successor.h"

namespace engine {

struct RecordFile {
  std::string path;
  size_t fieldCount = 0;
  // The name in messages of a file that is read as a part of the schema; they differ from those
  // of a table's data.
  const char* systemTable = nullptr;
  // Of the store. The path starts with it, and may have been written by a stranger.
  std::string folder;

  [[noreturn]] void failToOpen() const;
  [[noreturn]] void failToRead(int code = 0) const;
  [[noreturn]] void failToWrite(int code) const;
};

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

// A file with the records that it has when it is opened. Any number of readers can share it, at any
// time; the lock is needed only to open it.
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

// Adds records to the end of a file, all of them or none, and takes them back when it goes without
// having been kept.
class RecordAppender {
 public:
  RecordAppender(const FolderLock& lock, RecordFile file);
  RecordAppender(const RecordAppender&) = delete;
  ~RecordAppender();

  void add(std::string_view record);
  // Makes them live. After this only keeping them is left.
  void finish();
  void keep() { kept_ = true; }
  bool hasChanges() const { return hasWritten_; }
  const RecordFile& file() const { return file_; }

 private:
  template <class Work>
  void write(Work work);
  bool isInPlace() const;
  void writeOpen(size_t count);
  void writeOnOnePage();

  const FolderLock& lock_;
  RecordFile file_;
  platform::File opened_;
  uint64_t originalLength_;
  uint64_t length_;  // without a last line that says "open"
  bool kept_ = false;
  bool hasWritten_ = false;
  bool isOpen_ = false;
  int writeError_ = 0;  // once there has been one, what was added can only be taken back
  std::string pending_;
  size_t firstRecord_ = 0, lastRecord_ = 0;  // where they begin in `pending_`
};

// The next state of a file. It vanishes unless it is put in place.
class Replacement {
 public:
  // `original` is the open file that it replaces, if there is one, and must outlive it.
  Replacement(RecordFile file, const platform::File* original);

  void add(std::string_view line);
  // Bytes of whole lines with their ends, which may come in several parts.
  void copy(std::string_view bytes);
  // The same line as a deleted record.
  void addDeleted(std::string_view line);
  // After this only putting it in place is left, which needs no room.
  void finish();
  // As Successor::takeOver.
  void putInPlace(std::set<std::string>* unsynced = nullptr);

 private:
  void flush();

  RecordFile file_;
  std::optional<platform::Successor> successor_;
  std::string pending_;
};

// Walks the live records of a file and makes its next state, in which a record that is removed
// stays as a deleted one, followed by its successor if it has one. Once the deleted records
// outnumber the others, the next state is without them.
//
// Changes wait in memory, so that several statements in turn cost one replacement. If there are too
// many, the replacement is begun in the middle of the walk, and written on as that goes.
class RecordEditor {
 public:
  RecordEditor(const FolderLock& lock, RecordFile file, DamStmt* statement);

  // The line is valid until the next call of any function. With `name`, lines without a field of
  // that name may be passed over.
  bool next(std::string_view& line, const NameSearch* name = nullptr);
  void remove() { replace({}); }
  void replace(std::string_view record);
  // Comes behind all others.
  void append(std::string_view record) { appended_.emplace_back(record); }
  // Leaves an empty file. It is the only change.
  void removeAll();

  // These two end a statement's walk. After them another one can start, which sees the records as
  // they are then, unless the changes can't wait for it.
  void keepWalk();
  void dropWalk();
  bool canWait() const { return !replacement_ && keptBytes_ <= kMostWaitingBytes; }

  void finish();
  void putInPlace(std::set<std::string>& unsynced);
  bool hasChanges() const { return replacement_ || removesInPlace_; }
  const RecordFile& file() const { return reader_.file(); }
  const RecordReader& reader() const { return reader_; }

 private:
  static constexpr size_t kMostWaitingBytes = 4 << 20;

  // For each removed record, by its position, the successor; empty without one.
  using Edits = std::map<uint64_t, std::string>;

  // Goes through them along with the lines.
  struct EditCursor {
    void rewind(const Edits& edits) { next = edits.begin(), end = edits.end(); }
    const std::string* at(uint64_t position) {
      while (next != end && next->first < position) ++next;
      return next != end && next->first == position ? &next->second : nullptr;
    }
    uint64_t firstFrom(uint64_t position) {
      at(position);
      return next != end ? next->first : UINT64_MAX;
    }
    Edits::const_iterator next, end;
  };

  void rewind();
  bool nextStored();
  void writeNextState();
  void startReplacement();
  bool leavesDeletedOut();
  void writeStored();
  void copyToNextEdit();

  const FolderLock& lock_;
  RecordReader reader_;
  std::string_view stored_;  // the line of the file that was read last; empty when there is none
  uint64_t storedAt_ = 0;
  uint64_t walkedRecords_ = 0;

  Edits kept_, walk_;  // of the statements before, and of this walk
  EditCursor nextKept_, nextOfWalk_;
  size_t keptBytes_ = 0, walkBytes_ = 0;
  std::vector<std::string> appended_;

  std::optional<Replacement> replacement_;
  bool writesDeleted_ = true;
  bool emptied_ = false;
  bool removesInPlace_ = false;  // without a replacement
};

// All that one statement does to the files of a folder, under the folder's lock. Without `commit`
// nothing of it stays. Appends take effect first, then edits, each in the order of their making.
class FileChanges {
 public:
  FileChanges(const std::string& folder, DamStmt* statement)
      : lock_(folder, FolderLock::kChange, statement), statement_(statement) {}

  const FolderLock& lock() const { return lock_; }
  RecordAppender& appendTo(const RecordFile& file);
  // Null unless something has been appended to that file since the last commit.
  RecordAppender* appenderOf(const std::string& path);
  // A statement edits a file once.
  RecordEditor& edit(const RecordFile& file);
  void commit();

  // These end one of several statements that share the changes. Its edits wait for the commit, or
  // are committed at once if there are too many.
  void keepStatement();
  void dropStatement();

 private:
  FolderLock lock_;
  DamStmt* statement_;
  std::deque<RecordAppender> appenders_;
  std::deque<RecordEditor> editors_;
  std::vector<const RecordEditor*> inUse_;  // by the present statement
};

}  // namespace engine
