// SQLSetPos and SQLBulkOperations: one walk over the rows asked for. A change goes through the
// driver's row hooks where the cursor has them, and otherwise through an INSERT, UPDATE or DELETE
// that a child statement runs with the bound columns as its parameters. The walk stops for data at
// execution and for an asynchronous driver, and goes on at the same row.
#pragma once

#include <map>
#include <utility>

#include "odbc/framework/cursors/rowset.h"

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
  // Goes on with it, or drops it.
  ReturnCode perform();
  void abandon();
  // Ends it, since a value that the application sent was refused. The cursor stays open, and the
  // rows that were still to be added say that they weren't.
  ReturnCode refuseValue();
  // Gives the driver's row hooks the new value of a column.
  [[nodiscard]] bool sendColumn(SQLUSMALLINT column, const void* data, SQLLEN length);

  // A column's new value, in the form in which the driver delivers it.
  struct StoredValue {
    BaseValueKind kind{};
    std::string bytes;
    bool isNull = false;
    bool isExact = true;   // the column holds just that
    bool isKnown = false;  // one that is very long, came at execution or was computed isn't
    uint64_t fetches = 0;  // before it was written
  };
  using StoredValues = std::map<SQLUSMALLINT, StoredValue>;
  // In place of a column, for a row that was deleted.
  static constexpr SQLUSMALLINT kWholeRow = 0;
  // What updates have given to the row on which the cursor stands, by column. A copy of that row
  // still has the old values. Null for a row without any.
  const StoredValues* storedValues() const;
  // Another statement has given a column of that row a new value.
  void noteUnknownValue(SQLUSMALLINT column);
  // The next result begins.
  void forgetStoredValues() { stored_.clear(); }
  // The application's buffers get the values of other rows.
  void beginFetch();
  // They have got those of this row of the rowset.
  void noteLongValues(SQLULEN index);

 private:
  struct Work : RowWalk {
    SQLUSMALLINT operation = SQL_POSITION;
    bool allRows = false;
    SQLULEN index = 0;
    SQLULEN rememberedIndex = 0;
    bool changing = false;              // the current row's change has begun
    std::vector<SQLUSMALLINT> columns;  // of the child's parameters
    std::optional<SQLLEN> failedRow;    // the first one before a pause for data
  };

  // What the application has changed of a fetched value.
  struct Change {
    bool any = true;
    bool ofLength = true;
    bool hidesEnd = false;  // it has only seen the beginning
  };

  bool checkOperation(SQLUSMALLINT operation);
  ReturnCode start(SQLULEN row, SQLUSMALLINT operation);
  void finish(bool abandoned);
  bool conclude();
  bool isLeftOut(SQLULEN index) const;
  bool operateOnRow(Work& work);
  void returnBookmark(SQLULEN index);
  bool changeRowByHooks(Work& work, bool fresh);
  bool sendColumns(SQLULEN index, int lastSent);
  bool checkValue(const BoundColumn& bound, const BoundValue& value) const;
  bool isCut(const BoundColumn& bound, const BoundValue& value) const;
  Change changeOf(const BoundColumn& bound, const BoundValue& value);
  std::optional<std::string> contentOf(const BoundColumn& bound, const BoundValue& value) const;
  bool isCutInCursor(SQLUSMALLINT column, SQLLEN length) const;
  bool changeRowBySql(Work& work, bool fresh);
  bool prepareRowChange(Work& work);
  void noteStoredValues(const Work& work);
  void refreshStoredValues();
  std::optional<std::string> toTransferForm(SQLUSMALLINT column, const void* data, SQLLEN length,
                                            const SqlTypeDescription& type) const;

  BaseStatement& statement_;
  std::optional<Work> work_;
  std::map<SQLLEN, StoredValues> stored_;  // by the number of the row
  // What the application has got of a keyset's long values, by index and column; nothing for NULL.
  // Only the data source has these values, and there they may have changed since.
  std::map<std::pair<SQLULEN, SQLUSMALLINT>, std::optional<std::string>> longValues_;
  uint64_t fetches_ = 0;
};

}  // namespace odbc
