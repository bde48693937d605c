// SQLSetPos and SQLBulkOperations: one walk over the rows asked for. It stops for data at execution
// and for an asynchronous driver, and goes on at the same row.
#pragma once

#include <optional>

#include "odbc/framework/cursors/row_change.h"

namespace odbc {

class BaseStatement;

// A part of a statement. Its functions run inside an ODBC function of that statement.
class RowOperations {
 public:
  explicit RowOperations(BaseStatement& statement) : statement_(statement) {}

  ReturnCode setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType);
  ReturnCode bulkOperations(SQLSMALLINT operation);

  // Whether a walk has stopped, for data or for the driver, and at which row of the rowset.
  bool isRunning() const { return work_.has_value(); }
  SQLULEN rowIndex() const { return work_->index; }
  bool isRefreshing() const { return work_ && work_->operation == SQL_REFRESH; }
  // Goes on with it, ends it while the cursor stays open, or drops it.
  ReturnCode perform();
  void finish(bool abandoned);
  void abandon();
  // Ends it, since a value that the application sent was refused. The cursor stays open, and the
  // rows that were still to be added say that they weren't.
  ReturnCode refuseValue();
  // Of the row for whose data it has stopped.
  RowChange& change() { return *change_; }

 private:
  struct Work : RowWalk {
    SQLUSMALLINT operation = SQL_POSITION;
    bool allRows = false;
    SQLULEN index = 0;
    SQLULEN rememberedIndex = 0;
    std::optional<SQLLEN> failedRow;  // the first one before a pause for data
  };

  bool checkOperation(SQLUSMALLINT operation);
  ReturnCode start(SQLULEN row, SQLUSMALLINT operation);
  bool conclude();
  bool isLeftOut(SQLULEN index) const;
  bool settle(Work& work, bool succeeded, SQLUSMALLINT status);
  std::optional<bool> reachRow(Work& work);
  bool operateOnRow(Work& work);
  void returnBookmark(SQLULEN index);

  BaseStatement& statement_;
  std::optional<Work> work_;
  std::optional<RowChange> change_;  // of the current row, once it has begun
};

}  // namespace odbc
