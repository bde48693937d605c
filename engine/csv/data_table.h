// A table of the store: its data file, how that is opened, and which of its fields holds a column.
#pragma once

#include "engine/csv/record_values.h"
#include "engine/storage/file_changes.h"

namespace engine {

class StoreView;

// The table of a one-table statement.
class DataTable {
 public:
  explicit DataTable(const SqlStmtNode& node) : DataTable(*node.hstmt, *node.tables.front()) {}

  const std::string& folder() const;
  // These two fail when the table is no longer what it was when the statement was prepared.
  const RecordFile& file(const FolderLock& lock) const;
  RecordAppender& appenderIn(FileChanges& changes) const;
  RecordReader open() const;
  // Enough for every column.
  size_t fieldCount() const { return fieldCount_; }
  CsvColumnInfo describe(const SqlColNode& column, int slot = 0) const;

 private:
  DataTable(DamStmt& statement, const SqlTableNode& table);
  std::shared_ptr<const OpenRecords> openRecords() const;
  void openAll(const std::map<std::string, DataTable>& tables, StoreView& view) const;

  DamStmt& statement_;
  const SqlTableNode& table_;
  RecordFile file_;
  bool fieldsByUserData_;
  size_t fieldCount_;
};

}  // namespace engine
