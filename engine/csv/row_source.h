// The road of the provider contract from a record to a row that the statement wants: build the row,
// and ask the engine. The conditions of an index are asked first, so that the other fields are
// converted only for records that can qualify.
#pragma once

#include "engine/csv/connection.h"
#include "engine/csv/data_table.h"
#include "engine/exec/row_stream.h"
#include "engine/provider/owned_row.h"

namespace engine {

// For one pass over the table.
class RowSource {
 public:
  RowSource(SqlStmtNode& node, const DataTable& table);

  // Keeps out records that satisfy none of the lists, which are on the columns of `index` or,
  // without one, on any.
  void filterBy(const SqlIndex* index, const SqlSetOfCondLists& conditions);
  // Prints how each row fares with each of the lists.
  void reportOn(const SqlSetOfCondLists* conditions) { reported_ = conditions; }

  // Null when the statement doesn't want the record.
  OwnedRow wantedRow(std::string_view line);
  // Of that record.
  RecordValues& values() { return values_; }

 private:
  void prepareForSystemTable(const DataTable& table);
  void prepareQuickTest(const DataTable& table);
  bool failsQuickTest();
  bool isHidden();
  void fill(SqlRow& row, std::span<const CsvColumnInfo> columns);

  SqlStmtNode& node_;
  TableRun& run_;
  RecordValues values_;
  std::vector<CsvColumnInfo> columns_;  // those of the index first
  size_t indexColumnCount_ = 0;
  const SqlSetOfCondLists* indexConditions_ = nullptr;
  const SqlSetOfCondLists* reported_ = nullptr;

  // The columns of the condition, and a row for them that is never handed over.
  std::vector<CsvColumnInfo> tested_;
  std::optional<ScratchRow> testedRow_;
  std::vector<char*> fieldEnds_;

  // Columns of the system tables that have rules of their own.
  const SqlColNode* dataTypeColumn_ = nullptr;
  std::optional<CsvColumnInfo> indexType_;
  std::optional<CsvColumnInfo> tableName_;
};

}  // namespace engine
