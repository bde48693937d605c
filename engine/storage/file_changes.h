// All that one statement does to the files of a folder, under the folder's lock. Without `commit`
// nothing of it stays. Appends take effect first, then edits, each in the order of their making.
#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "engine/storage/record_appender.h"
#include "engine/storage/record_editor.h"

namespace engine {

class FileChanges {
 public:
  FileChanges(const std::string& folder, DamStmt* statement)
      : lock_(folder, FolderLock::kChange, statement), statement_(statement) {}
  ~FileChanges() { takeBack(); }

  const FolderLock& lock() const { return lock_; }
  RecordAppender& appendTo(const RecordFile& file);
  // Null unless something has been appended to that file since the last commit.
  RecordAppender* appenderOf(const std::string& path);
  // A statement edits a file once.
  RecordEditor& edit(const RecordFile& file);
  // With `isLast` off the statement goes on, and a failure is that of the whole.
  void commit(bool isLast = true);
  // Does and commits what a statement that has taken effect can do without. It never fails.
  void tryToCommit(const std::function<void()>& work);
  // Takes back what has been added since then, and first what was added last. In the schema that is
  // a table's row, so a kill in between leaves no table without columns.
  void takeBack() {
    while (!appenders_.empty()) appenders_.pop_back();
  }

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
