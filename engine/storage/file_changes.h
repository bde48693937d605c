// All that one statement does to the files of a folder, under the folder's lock. Without `commit`
// nothing of it stays. Appends take effect first, then edits, each in the order of their making.
#pragma once

#include <deque>
#include <vector>

#include "engine/storage/record_appender.h"
#include "engine/storage/record_editor.h"

namespace engine {

class FileChanges {
 public:
  FileChanges(const std::string& folder, DamStmt* statement)
      : lock_(folder, FolderLock::kChange, statement), statement_(statement) {}
  // Takes back first what was added last. In the schema that is a table's row, so a kill in between
  // leaves no table without columns.
  ~FileChanges() {
    while (!appenders_.empty()) appenders_.pop_back();
  }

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
