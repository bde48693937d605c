// SQLSetPos and SQLBulkOperations: one walk over the rows asked for. A change goes through the
// driver's row hooks where the cursor has them, and otherwise through an INSERT, UPDATE or DELETE
// that a child statement runs with the bound columns as its parameters. The walk stops for data at
// execution and for an asynchronous driver, and goes on at the same row.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "odbc/framework/cursors/rowset.h"

namespace odbc {

class BaseStatement;
struct ColumnSource;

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
  // Goes on with it, or drops it.
  ReturnCode perform();
  void abandon();
  // Ends it, since a value that the application sent was refused. The cursor stays open, and the
  // rows that were still to be added say that they weren't.
  ReturnCode refuseValue();
  // The application has sent a piece of a value at execution.
  void noteSentPiece(const void* data, SQLLEN length);
  // Gives the driver's row hooks the new value of a column.
  [[nodiscard]] bool sendColumn(SQLUSMALLINT column, const void* data, SQLLEN length);

 private:
  // What came at execution, or more of it than the cursor would keep.
  struct SentValue {
    std::string bytes;
    bool isNull = false;
  };

  struct Work : RowWalk {
    SQLUSMALLINT operation = SQL_POSITION;
    bool allRows = false;
    SQLULEN index = 0;
    SQLULEN rememberedIndex = 0;
    bool changing = false;                // the current row's change has begun
    std::vector<BoundColumn> columns;     // of the child's parameters
    std::map<int, SentValue> sentValues;  // by the number of the parameter
    std::optional<SQLLEN> failedRow;      // the first one before a pause for data
  };

  bool checkOperation(SQLUSMALLINT operation);
  ReturnCode start(SQLULEN row, SQLUSMALLINT operation);
  void finish(bool abandoned);
  bool conclude();
  bool isLeftOut(SQLULEN index) const;
  bool settle(Work& work, bool succeeded, SQLUSMALLINT status);
  std::optional<bool> reachRow(Work& work);
  bool operateOnRow(Work& work);
  void returnBookmark(SQLULEN index);
  bool changeRowByHooks(Work& work, bool fresh);
  bool sendColumns(SQLULEN index, int lastSent);
  bool checkValue(const BoundColumn& bound, const BoundValue& value) const;
  bool changeRowBySql(Work& work, bool fresh);
  bool prepareRowChange(Work& work);
  std::u16string textOfChange(const Work& work, const std::u16string& table,
                              const std::u16string& columns) const;
  std::optional<std::u16string> bindNewValues(Work& work, const std::vector<ColumnSource>& sources);
  void addParameter(const BoundColumn& bound, const BoundValue& value, bool endsEarly);
  void noteNewValues(Work& work);
  std::optional<std::string> toTransferForm(SQLUSMALLINT column, const void* data, SQLLEN length,
                                            const SqlTypeDescription& type) const;

  BaseStatement& statement_;
  std::optional<Work> work_;
};

}  // namespace odbc
