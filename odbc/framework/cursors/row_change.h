// The change of one row for SQLSetPos and SQLBulkOperations: through the driver's row hooks where
// the cursor has them, and otherwise through an INSERT, UPDATE or DELETE that a child statement
// runs with the bound columns as its parameters.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "odbc/framework/cursors/rowset.h"

namespace odbc {

class BaseStatement;
struct ColumnSource;

class RowChange {
 public:
  // The operation is SQL_UPDATE, SQL_DELETE or SQL_ADD, and `index` the row's in the rowset.
  RowChange(BaseStatement& statement, SQLUSMALLINT operation, SQLULEN index)
      : statement_(statement), operation_(operation), index_(index) {}

  // They make it. After a pause for data or for the driver they are called again, and it is no
  // longer fresh.
  [[nodiscard]] bool makeByHooks(bool fresh);
  [[nodiscard]] bool makeBySql(bool fresh);

  // Gives the driver's row hooks the new value of a column.
  [[nodiscard]] bool sendColumn(SQLUSMALLINT column, const void* data, SQLLEN length);
  // The application has sent a piece of a value at execution.
  void noteSentPiece(const void* data, SQLLEN length);
  // After an UPDATE by SQL: from now on the cursor shows the new values, and finds the row by them.
  void noteNewValues();

 private:
  // What came at execution, or more of it than the cursor would keep.
  struct SentValue {
    std::string bytes;
    bool isNull = false;
  };

  bool sendColumns(int lastSent);
  bool checkValue(const BoundColumn& bound, const BoundValue& value) const;
  std::optional<std::string> toTransferForm(SQLUSMALLINT column, const void* data, SQLLEN length,
                                            const SqlTypeDescription& type) const;
  bool prepareStatement();
  std::optional<std::u16string> bindNewValues(const std::vector<ColumnSource>& sources);
  void addParameter(const BoundColumn& bound, const BoundValue& value, bool endsEarly);
  std::u16string textOfChange(const std::u16string& table, const std::u16string& columns) const;

  BaseStatement& statement_;
  SQLUSMALLINT operation_;
  SQLULEN index_;
  std::vector<BoundColumn> columns_;     // of the child's parameters
  std::map<int, SentValue> sentValues_;  // by the number of the parameter
};

}  // namespace odbc
