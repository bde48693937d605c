// A statement's life: prepare, execute, fetch, close.
//
// Prepared, a statement can be executed any number of times, each time with new parameter values.
// One without a result is done when it returns. One with a result has an open cursor until it is
// closed, given a value, prepared or executed again. Under autocommit a change is committed when
// its execution ends well and rolled back when it doesn't; for a CALL that is when its cursor
// closes.
//
// Whatever fails here throws, with the reason recorded, and leaves the statement usable.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/statement.h"
#include "engine/entry/parameters.h"
#include "engine/exec/execution.h"
#include "engine/plan/result_table.h"
#include "engine/storage/store_access.h"

namespace engine {

// A value as callers take it.
struct ColumnValue {
  XoType type = 0;
  const void* data = nullptr;  // null for NULL
  int64_t length = DAM_NTS;
};

struct ColumnDescription {
  const SqlColNode& column;
  XoType type;  // as it is reported
  int arraySize = 0;
};

class StatementDriver : public DamStmt {
 public:
  // Every DamStmt that a provider or a caller gets to see is one of these.
  static StatementDriver& of(DamStmt& statement) {
    return static_cast<StatementDriver&>(statement);
  }

  using DamStmt::DamStmt;

  void prepare(std::u16string_view sql);
  void declareCursor(std::string_view name);
  // As Parameters::set, for the next execution.
  bool setParameter(int index, bool isNull, const void* data, XoType type, int64_t bytes);
  // These return the rows affected, or those of the result that are known so far. `openCursor`
  // takes any statement, `execute` none that is a query.
  int64_t openCursor();
  int64_t execute();

  // Executions between these two may share one change of the store, which is made at the end.
  void beginSeries();
  void endSeries();

  bool hasNextResultSet() const { return execution_ && execution_->hasNextResultSet(); }
  // Nothing if the rest of the current one shows that it was the last.
  std::optional<int64_t> openNextResultSet();
  bool hasOutputValues() const;
  // Makes a procedure's output values the result, which has one row.
  void openOutputCursor();
  // For each of those values the number of its marker, from 1; 0 if the call has none for it.
  std::vector<int32_t> outputMarkers() const;

  // LFDS_SUCCESS, LFDS_NO_DATA or LFDS_END_OF_BLOCK.
  int fetch();

  // Of the current result. `index` counts from 0.
  int columnCount() const { return columnCount_; }
  const SqlColNode& column(int index, const char* step) const;  // `step` is for the trace
  ColumnDescription describeColumn(int index, const char* step) const;
  // Lasts until the next fetch; a long value that is built in `tree` lasts as long as that.
  ColumnValue columnValue(int index, XmTree* tree = nullptr);
  // The same if it is a number or a narrow text that goes out as it is; otherwise one without data.
  // It needs no context, and never fails.
  ColumnValue plainValue(int index) const;
  // Room that lasts until the next fetch.
  Arena& rowMemory() { return rowMemory_; }

  // Fails unless a cursor is open or the statement has no result.
  void closeCursor();
  // Ends the execution, if there is one, and unsets the parameters.
  void close();
  // The same before a disconnect; it leaves the statement unprepared.
  void abandon() noexcept;
  // From any thread.
  void cancel();

  Parameters parameters;

 private:
  bool needsCursor() const { return prepared_ && (columnCount_ > 0 || query->type == DAM_CALL); }
  void requireReady();
  void plan();
  void planForOperands();
  void planForChangedTable();
  // The name of a table that isn't as the plan knows it; empty if there is none.
  std::u16string findChangedTable(bool isRefused = false);
  void planAgain(std::vector<OperandType> types, std::u16string_view changed = {});
  void clearCancel();
  void resumeTransactions();
  ResultState startExecution();
  ResultState tryExecution();
  ResultState runOnce();
  void endExecution();
  int64_t beginResult(ResultState state);
  void describeResult(const SqlResultTable* table, int columns);

  bool prepared_ = false;
  bool cursorDeclared_ = false;
  Execution* execution_ = nullptr;
  bool executionFailed_ = false;
  bool sharesChange_ = false;
  std::unique_ptr<StoreChange> sharedChange_;

  const SqlResultTable* result_ = nullptr;
  int columnCount_ = 0;
  const SqlRow* row_ = nullptr;
  const SqlRow* pendingOutputRow_ = nullptr;
  int64_t rowsReturned_ = 0;
  int64_t rowLimit_ = 0;
  int rowsInBlock_ = 0;
  bool atEnd_ = false;
  Arena rowMemory_;
};

inline ColumnValue StatementDriver::plainValue(int index) const {
  if (!row_ || index < 0 || index >= columnCount_) return {};
  const Value& value = (*row_)[result_->outputSlots[index]];
  if (!value.isLiteral() || value.type != result_->outputColumns[index]->type.code) return {};
  if (value.type == SQL_DOUBLE) return {SQL_DOUBLE, value.data(), sizeof(double)};
  if (value.type == SQL_INTEGER) return {SQL_INTEGER, value.data(), sizeof(int32_t)};
  const bool isPlainText =
      (value.type == SQL_VARCHAR || value.type == SQL_CHAR) && !connection.distribution;
  return isPlainText ? ColumnValue{value.type, value.bytes, value.length} : ColumnValue{};
}

}  // namespace engine
