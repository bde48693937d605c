// The bridge's side of a statement, and the operations that the verbs call. All run on the thread
// of the request. What fails a verb is thrown: a Diagnostic from the engine, or a ServiceError.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "svclayer/service/bridge/engine_statement.h"
#include "svclayer/service/statement.h"

namespace svclayer {

struct BREMDBSTMT {
  explicit BREMDBSTMT(BREMLOGON& logon) : logon(logon) {}

  // The engine's statement. After `discard` it is a new one, with the same time-out and row limit.
  EngineStatement& engine();
  void discard();
  // Closes the engine's cursor, if one is open.
  void closeCursor();
  // Also forgets what belonged to its result.
  void closeResult();
  // Before the next one: the same, and the tables are where they are by now.
  void beginResult();

  BREMLOGON& logon;
  std::optional<EngineStatement> handle;
  std::optional<int32_t> queryTimeout;
  std::optional<int32_t> maxRows;

  bool isSelect = false;
  bool isInSeries = false;
  bool isCursorOpen = false;
  // Of the current result; when it is not known, the engine is asked.
  std::optional<int32_t> columnCount;
  // The column fields have been matched with the current result.
  bool areFieldsPrepared = false;

  // Set while the result is that of a catalog request: makes the next row as the client is to see
  // it, or is false at the end.
  std::function<bool(std::vector<Value>& row)> nextCatalogRow;
  std::vector<Value> catalogRow;
};

struct Outcome {
  // -1 for a result set.
  int32_t rowCount;
  protocol::ResultKind kind;
};

// What is known of one column or parameter, by the identifiers of DefineDescribe.
class DescribeItem {
 public:
  int32_t& number(protocol::DescribeId id) { return numbers_[indexOf(id)]; }
  std::u16string& text(protocol::DescribeId id) { return texts_[indexOf(id)]; }

 private:
  // Unknown identifiers share place 0, which nobody fills.
  static constexpr size_t kPlaces = size_t(protocol::DescribeId::MaximumScale) + 1;
  static size_t indexOf(protocol::DescribeId id) { return size_t(id) < kPlaces ? size_t(id) : 0; }

  std::array<int32_t, kPlaces> numbers_ = {};
  std::array<std::u16string, kPlaces> texts_;
};

// execution.cpp
std::unique_ptr<BREMDBSTMT> BREMDB_Open(BREMLOGON& logon);
void BREMDB_Associate(BREMSTMT& statement, const std::u16string& sql);
Outcome BREMDB_Exec(BREMSTMT& statement);
Outcome BREMDB_ExecDirect(BREMSTMT& statement, const std::u16string& sql);
// Executes the current parameters as one set of an array, and returns the row count.
int32_t BREMDB_ExecArray(BREMSTMT& statement);
// These stand around the sets of one array. When the second fails, no set has taken effect.
void BREMDB_BeginArray(BREMSTMT& statement);
void BREMDB_EndArray(BREMSTMT& statement);
// Runs statements that have no result, and appends the row count of each that succeeds.
void BREMDB_NImmediate(BREMLOGON& logon, const std::vector<std::u16string>& statements,
                       std::vector<int32_t>& rowCounts);
Outcome BREMDB_NextResult(BREMSTMT& statement);
void BREMDB_CloseCursor(BREMSTMT& statement);
void BREMDB_SetStmtInfo(BREMSTMT& statement, int32_t id, int32_t value);
// After the last row of a result: unless another result follows, takes the output parameters and
// closes the engine's cursor.
void finishResult(BREMSTMT& statement);

// description.cpp
struct ColumnType {
  // As the client is told.
  int16_t sqlType;
  bool travelsAsUtf8;
};
int32_t resultColumnCount(BREMDBSTMT& database);
// `position` counts from 1.
ColumnType resultColumnType(BREMDBSTMT& database, int32_t position);
std::vector<DescribeItem> BREMDB_GetDescribe(BREMSTMT& statement);
std::vector<DescribeItem> BREMDB_GetDescribeParam(BREMSTMT& statement);

// parameters.cpp
// Checks a field that the client defines, and gives it its engine type.
void BRLF_ExtendedDefine_SetFldTypeInfo(BREMSTMT& statement, BREMRECFLD& field);
// Adds a piece to a parameter. `totalSize` is 0 except in the first of several pieces.
void BREMDB_PartialBind(BREMSTMT& statement, BREMRECFLD definition, size_t totalSize, Value piece);
void BRLF_PutParams(BREMSTMT& statement);
void BRLF_GetDataForOutVar(BREMSTMT& statement);

// fetch.cpp
// Moves the next row into the statement's columns; false at the end of the result.
bool BREMDB_FetchNext(BREMSTMT& statement);
// Moves the current row there once more, for columns that have been defined since.
void BRLF_GetData(BREMSTMT& statement);

// catalog.cpp
// Runs a catalog request with the statement's parameters as its arguments.
void BREMSTMT_ExecRSN(BREMSTMT& statement, int32_t requestId);

}  // namespace svclayer
