/*
 * Gathers the appends and edits of one statement, or of several that share them, with one appender
 * or editor for each path. Between statements, keepStatement or dropStatement releases the editors
 * for the next one. In the end commit finishes them all, puts them in place and empties the lists.
 */
#include "engine/storage/file_changes.h"

#include <algorithm>

#include "engine/base/statement.h"
#include "platform/file_system.h"

namespace engine {

RecordAppender* FileChanges::appenderOf(const std::string& path) {
  for (RecordAppender& appender : appenders_)
    if (appender.file().path == path) return &appender;
  return nullptr;
}

RecordAppender& FileChanges::appendTo(const RecordFile& file) {
  RecordAppender* open = appenderOf(file.path);
  return open ? *open : appenders_.emplace_back(lock_, file);
}

RecordEditor& FileChanges::edit(const RecordFile& file) {
  const auto known = std::ranges::find(
      editors_, file.path, [](const RecordEditor& editor) { return editor.file().path; });
  // A deque doesn't move its elements when it grows at the end, so references handed out and the
  // pointers in inUse_ stay valid.
  RecordEditor& editor =
      known != editors_.end() ? *known : editors_.emplace_back(lock_, file, statement_);
  // An editor left by an earlier statement may be used again, but not twice within one.
  if (std::ranges::count(inUse_, &editor)) file.failToWrite(EBUSY);
  inUse_.push_back(&editor);
  return editor;
}

void FileChanges::keepStatement() {
  for (RecordEditor& editor : editors_) editor.keepWalk();
  inUse_.clear();
  // A single editor that can't wait commits everything, the appends too.
  if (!std::ranges::all_of(editors_, &RecordEditor::canWait)) commit();
}

void FileChanges::dropStatement() {
  for (RecordEditor& editor : editors_) editor.dropWalk();
  inUse_.clear();
}

void FileChanges::commit(bool isLast) {
  std::set<std::string> unsynced;
  for (RecordEditor& editor : editors_) editor.finish();
  for (RecordAppender& appender : appenders_) appender.finish(&appender == &appenders_.back());
  // Comes after every finish, so if one of those throws, no edit is in place yet.
  for (RecordEditor& editor : editors_) editor.putInPlace(unsynced);
  for (RecordAppender& appender : appenders_) appender.keep();
  // A power cut may bring a dropped table back. What an UPDATE has been told is done stays so.
  if (!lock_.isOnNetwork() && std::ranges::all_of(editors_, [](const RecordEditor& editor) {
        // One ordinary table among three edited files keeps all the folders in the set.
        return editor.file().systemTable;
      }))
    unsynced.clear();
  if (statement_ && !statement_->connection.transaction.autocommit) {
    // Asks the lists before they are cleared; an earlier commit's true stays.
    statement_->connection.transaction.hasWrittenThrough |=
        std::ranges::any_of(editors_, &RecordEditor::hasChanges) ||
        std::ranges::any_of(appenders_, &RecordAppender::hasChanges);
  }
  appenders_.clear();
  editors_.clear();
  inUse_.clear();
  const auto sync = [&] {
    for (const std::string& folder : unsynced) platform::syncFolder(folder);
  };
  isLast ? syncing(sync) : sync();
}

void FileChanges::tryToCommit(const std::function<void()>& work) {
  const size_t errors = currentErrors().size();
  try {
    work();
    commit();
  } catch (...) {
    // With two errors before and three after, only the third goes.
    currentErrors().resize(errors);
  }
}

}  // namespace engine
