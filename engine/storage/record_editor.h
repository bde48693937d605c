// Changes and removes records of a file, by replacing it as a whole.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "engine/storage/record_reader.h"
#include "platform/successor.h"

namespace engine {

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
  // What a server would else get at the end.
  void send();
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
  void showWork();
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
  uint64_t shownAt_ = 0;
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

}  // namespace engine
