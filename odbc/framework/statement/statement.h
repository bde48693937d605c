// The object behind a statement handle. The framework keeps its state, checks every call, walks
// parameter arrays and rowsets and emulates what the data source lacks; a driver derives from this
// class and overrides the hooks that prepare, execute, fetch a row and read a column.
//
// A hook answers false after posting why. It may instead set `asyncPending` and answer true: the
// function then returns SQL_STILL_EXECUTING, and when the application calls it again the framework
// calls the same hook with the same arguments, until the hook clears the flag.
//
// The functions are spread over files by subject, in this folder and in cursors, catalog and xml.
// Four parts have a state of their own, and are member objects: DataAtExecution,
// PositionedStatement, RowMemory and RowOperations.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "odbc/framework/catalog/request.h"
#include "odbc/framework/connection/connection.h"
#include "odbc/framework/conversion/results.h"
#include "odbc/framework/cursors/positioned_statement.h"
#include "odbc/framework/cursors/row_memory.h"
#include "odbc/framework/cursors/row_operations.h"
#include "odbc/framework/statement/data_at_execution.h"

namespace odbc {

class CatalogCall;
class RowCache;

enum class StatementKind { kNone, kPrepared, kDirect, kCatalog };

enum class ExecutionState {
  kAllocated,
  kPrepared,
  kNeedData,  // SQLParamData is expected
  kMustPut,   // SQLPutData is expected
  kCanPut,    // either of them
  kExecuted,  // without a result
  kCursorOpen,
};

// How the driver takes a parameter array.
enum class ParameterArrayMode {
  kRowByRow = 0,      // an execution for each row
  kCollectRows = 1,   // the values of all rows, then one execution
  kWholeColumns = 2,  // each parameter once, as ValuePiece::kAllRows, then one execution
};

// A column's new value, in the form that its SQL type is transferred in.
struct RowValue {
  const void* data = nullptr;
  SQLLEN length = SQL_NULL_DATA;
  BaseValueKind kind{};
};

// How far the value of a column has been read.
struct GetDataProgress : PieceProgress {
  int column = -1;
  SQLSMALLINT cType = 0;
  bool allReturned = false;

  void restart(int newColumn) {
    reset();
    column = newColumn;
    allReturned = false;
  }
};

// A result that the framework holds itself, and that is fetched in place of the driver's.
class FrameworkResult {
 public:
  virtual ~FrameworkResult() = default;
  // Moves on by one row, or to the row of that number; false when there is no such row.
  virtual bool nextRow() = 0;
  virtual bool positionRow(SQLLEN row) = 0;
  // As the statement's hook of this name.
  [[nodiscard]] virtual bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType,
                                           BaseOutString& output) = 0;
};

class BaseStatement {
 public:
  static constexpr SQLUSMALLINT kIdle = 0xFFFF;  // as `functionId`
  static constexpr SQLLEN kBeforeFirst = 0;      // as `rowsetStart`
  static constexpr SQLLEN kAfterLast = -1;

  explicit BaseStatement(BaseConnection& connection);
  BaseStatement(const BaseStatement&) = delete;
  virtual ~BaseStatement();

  // ---- The ODBC functions ----

  ReturnCode prepare(BaseInStringW text);
  ReturnCode execute();
  ReturnCode execDirect(BaseInStringW text);
  ReturnCode moreResults();
  ReturnCode rowCount(SQLLEN* count);
  ReturnCode cancel();  // the only one that another thread may call while a function runs
  ReturnCode closeCursor();
  ReturnCode freeStmt(SQLUSMALLINT option);  // SQL_DROP destroys this object

  ReturnCode bindParameter(SQLUSMALLINT parameter, SQLSMALLINT parameterType, SQLSMALLINT cType,
                           SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT decimalDigits,
                           SQLPOINTER value, SQLLEN bufferLength, SQLLEN* lengthOrIndicator);
  ReturnCode numParams(SQLSMALLINT* count);
  ReturnCode describeParam(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                           SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  ReturnCode paramData(SQLPOINTER* token);
  ReturnCode putData(SQLPOINTER data, SQLLEN length);

  ReturnCode numResultCols(SQLSMALLINT* count);
  ReturnCode describeCol(SQLUSMALLINT column, BaseOutString name, SQLSMALLINT* type, SQLULEN* size,
                         SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  ReturnCode colAttribute(SQLUSMALLINT column, SQLUSMALLINT field, BaseOutString text,
                          SQLLEN* number);
  ReturnCode bindCol(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value, SQLLEN bufferLength,
                     SQLLEN* lengthOrIndicator);
  ReturnCode fetch();
  ReturnCode fetchScroll(SQLSMALLINT orientation, SQLLEN offset);
  ReturnCode extendedFetch(SQLUSMALLINT orientation, SQLLEN offset, SQLULEN* rowsFetched,
                           SQLUSMALLINT* rowStatus);
  ReturnCode getDataEntry(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value,
                          SQLLEN bufferLength, SQLLEN* lengthOrIndicator);
  ReturnCode setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType);
  ReturnCode bulkOperations(SQLSMALLINT operation);

  ReturnCode getCursorName(BaseOutString name);
  ReturnCode setCursorName(BaseInStringW name);
  ReturnCode getStmtAttr(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER bufferLength,
                         SQLINTEGER* length);
  ReturnCode setStmtAttr(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length);
  ReturnCode setScrollOptionsEntry(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                                   SQLUSMALLINT rowsetSize);

  // ---- The catalog functions and their hooks (the folders catalog and xml) ----

  using Name = BaseInStringW;
  ReturnCode columnPrivileges(Name catalog, Name schema, Name table, Name column);
  ReturnCode columns(Name catalog, Name schema, Name table, Name column);
  ReturnCode foreignKeys(Name primaryCatalog, Name primarySchema, Name primaryTable,
                         Name foreignCatalog, Name foreignSchema, Name foreignTable);
  ReturnCode getTypeInfo(SQLSMALLINT sqlType);
  ReturnCode primaryKeys(Name catalog, Name schema, Name table);
  ReturnCode procedureColumns(Name catalog, Name schema, Name procedure, Name column);
  ReturnCode procedures(Name catalog, Name schema, Name procedure);
  ReturnCode specialColumns(SQLUSMALLINT identifierType, Name catalog, Name schema, Name table,
                            SQLUSMALLINT scope, SQLUSMALLINT nullable);
  ReturnCode statistics(Name catalog, Name schema, Name table, SQLUSMALLINT unique,
                        SQLUSMALLINT accuracy);
  ReturnCode tablePrivileges(Name catalog, Name schema, Name table);
  ReturnCode tables(Name catalog, Name schema, Name table, Name tableTypes);
  [[nodiscard]] bool persistAsXml(BaseInStringW fileName);

  // Opens a result with the columns of the catalog function `request.kind`, which the IRD describes
  // already; the driver may change the records' `encoding`. The framework reads all rows with
  // `fetchRowset` and `getColumnData`, then calls `closeDriverResult`. The default declines
  // SQLSpecialColumns and fails the others.
  virtual bool driverCatalog(CatalogRequest& request);
  virtual bool driverCatalogNarrow(NarrowCatalogRequest& request);  // without `wideDriverHooks`
  // Fills the connection's `typeTable`, unless that is done. If it stays empty, SQLGetTypeInfo goes
  // to `driverCatalog`.
  virtual bool loadTypeInfo(SQLSMALLINT /*sqlType*/) { return true; }
  // Runs when the result of SQLGetTypeInfo is open.
  virtual bool typeInfoHook() { return true; }

  // ---- Hooks: life ----

  // Creates the descriptors. An override calls this first; false fails the allocation.
  virtual bool initialize();
  virtual std::unique_ptr<BaseIRD> createIRD();
  virtual std::unique_ptr<BaseIPD> createIPD();
  virtual std::unique_ptr<BaseCofC> createCofC();
  // Closes the cursor, if there is one, and keeps the statement prepared.
  virtual bool closeDriverCursor() { return true; }
  // Drops the result and the prepared statement, if there are any.
  virtual bool closeDriverResult(bool /*dropping*/) { return true; }
  // Drops what the driver keeps for the parameters; `unbinding` for SQL_RESET_PARAMS.
  virtual bool releaseParameterData(bool /*unbinding*/) { return true; }
  // On the cancelling thread, while another is inside a function of this statement.
  virtual void cancelRunning() {}
  // Stops the pending operation, whose hook then fails with HY008. The default fails.
  virtual bool cancelAsync() { return false; }

  // ---- Hooks: preparing and executing ----

  // Prepares `sql`. Calls `setResultColumns` if the result is known by now. The defaults fail.
  virtual bool prepareText(BaseSqlStringW& sql);
  virtual bool prepareParsed(BaseSqlString& sql);  // without `wideDriverHooks`
  // Calls `setResultColumns`, for a result that is not yet described.
  virtual bool describeResult();
  // The outputs may be null. The default answers from `describedParameters`.
  virtual bool describeParamHook(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                                 SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  // May refuse a call of SQLBindParameter.
  virtual bool checkParameterBinding(SQLUSMALLINT /*parameter*/, SQLSMALLINT /*parameterType*/,
                                     SQLSMALLINT /*cType*/, SQLSMALLINT /*sqlType*/,
                                     SQLULEN /*columnSize*/, SQLSMALLINT /*decimalDigits*/,
                                     SQLLEN /*bufferLength*/) {
    return true;
  }
  virtual ParameterArrayMode parameterArrayMode() { return ParameterArrayMode::kRowByRow; }
  // Takes the value of `parameterRecord(parameter)` for row `parameterRow`, in the application's C
  // type; `convertInputParameter` converts it. `length` is measured, or SQL_NULL_DATA or
  // SQL_DEFAULT_PARAM. Output parameters are announced too, with length 0.
  virtual bool setParameterValue(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                 ValuePiece piece) = 0;
  // Executes with the values handed over. Describes the result, unless that is done, and returns
  // output parameters with `convertOutputParameter`. May set `executeAgain` instead.
  virtual bool executeStatement() = 0;
  // The rows that the last execution changed; -1 when that isn't known.
  virtual bool driverRowCount(SQLLEN& count) = 0;
  // Moves to the next result and describes it. `noMore` is true on entry.
  virtual bool nextResult(bool& /*noMore*/) { return true; }

  // ---- Hooks: fetching ----

  // Before the rowset moves. With bookmarks of its own, the driver sets `rowsetStart` here.
  virtual bool beforeFetch(SQLSMALLINT /*orientation*/, SQLLEN /*offset*/) { return true; }
  // Makes the next row current, or sets `endOfData`.
  virtual bool fetchRowset(bool& endOfData) = 0;
  // Makes a row of a scrollable cursor current; `status` is SQL_ROW_SUCCESS on entry, and becomes
  // SQL_ROW_NOROW when there is no such row. The default fails.
  virtual bool fetchRowAt(SQLLEN /*row*/, SQLUSMALLINT& /*status*/, bool /*lock*/) { return false; }
  // Whether it must read the row anew, and not give what the driver has kept of it.
  bool isRefreshing() const { return rowOperations_.isRefreshing(); }
  virtual bool unlockRow(SQLLEN /*row*/) { return true; }
  // The number of rows of a scrollable cursor. The default finds it by probing.
  virtual bool countRows(SQLLEN& count);
  // Delivers a column of the current row, usually by `convertColumnValue`. A driver that reads a
  // long value itself keeps `progress` as the conversions do, and warns with 01004 while more
  // remains.
  virtual bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) = 0;
  // Pads a value of the column as `getColumnData` does.
  virtual bool padValue(SQLUSMALLINT /*column*/, SQLSMALLINT /*cType*/,
                        std::string_view& /*value*/) {
    return true;
  }
  // Whether the static cursor may have only a part of the value in the row that was read.
  virtual bool mayHoldPart(SQLUSMALLINT column) const { return cutColumns.contains(column); }
  // A binding has passed its check, with a rowset of one row; one or all columns were unbound.
  virtual bool columnBound(SQLUSMALLINT /*column*/) { return true; }
  virtual bool columnsUnbound() { return true; }
  // A field of the IRD that the framework doesn't know. The default posts HY091.
  virtual bool columnAttributeHook(SQLUSMALLINT column, SQLUSMALLINT field, BaseOutString& text,
                                   SQLLEN* number);

  // ---- Hooks: changing rows, for cursors whose attributes say that the driver does it ----

  // Asked first by SQLSetPos: whether the driver has done it all, or nothing to leave it alone.
  virtual std::optional<bool> setPosMode(SQLULEN /*row*/, SQLUSMALLINT /*operation*/,
                                         SQLUSMALLINT /*lockType*/) {
    return std::nullopt;
  }
  // The defaults of these six post HYC00.
  virtual bool deleteRow();
  virtual bool beginRowUpdate();
  virtual bool beginRowAdd();
  virtual bool setRowColumn(SQLUSMALLINT column, const RowValue& value);
  virtual bool completeRowUpdate();
  virtual bool completeRowAdd();
  virtual void discardRowChanges() {}
  // The name by which the data source knows this cursor.
  virtual std::u16string nativeCursorName() { return cursorName; }

  // ---- Hooks: attributes and every function ----

  // Overrides pass on what they don't handle.
  virtual bool getStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER bufferLength,
                             SQLINTEGER* length);
  virtual bool setStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length);
  virtual bool setScrollOptions(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                                SQLUSMALLINT rowsetSize);
  // False fails the function; false at the exit makes a success SQL_SUCCESS_WITH_INFO.
  virtual bool entryHook() { return true; }
  virtual bool exitHook() { return true; }
  // The same, while the connection is enlisted with a transaction coordinator.
  virtual void afterEnterHook() {}
  virtual void afterExitHook() {}

  // ---- For drivers and the catalog functions ----

  // Gives the IRD that many fresh records and marks the result as described.
  void setResultColumns(int count);
  void resetResultColumns();
  int resultColumnCount() const { return ird->count(); }
  int visibleColumnCount() const { return std::max(resultColumnCount() - hiddenColumnCount, 0); }
  // Describes the result if need be. It may leave `asyncPending` set.
  [[nodiscard]] bool describeOnDemand();
  // The name that a result column has in its table; empty for an expression.
  const std::u16string& baseColumnName(int column);
  // Gives the types of fixed size their precision and scale.
  void completeColumnTypes();
  // Enters kExecuted or, with result columns, kCursorOpen before the first row.
  void setExecutedState();
  // Whether a row of the result is a row of a table, and has a column that may be changed.
  bool isResultUpdatable() const;
  // Whether this is an emulated WHERE CURRENT OF, which is prepared anew for every execution.
  bool isPositioned() const { return positioned_.isEmulated(); }

  // The rows of the parameter array. A statement without markers runs once, whatever its size.
  SQLULEN parameterRows() const {
    return statementKind == StatementKind::kCatalog || parameterCount == 0
               ? 1
               : std::max<SQLULEN>(apd->arraySize, 1);
  }
  // The driver counts parameters without a return value and with the framework's additions.
  int driverParameterCount() const;
  BaseIPDRecord& parameterRecord(SQLUSMALLINT parameter);
  // The bytes of a value whose length may be SQL_NTS.
  SQLLEN measure(SQLSMALLINT cType, const void* value, SQLLEN length) const;
  int terminatorSize(SQLSMALLINT cType) const;
  ConversionContext conversionContext();
  // SQL_C_DEFAULT becomes the usual C type of `sqlType`.
  SQLSMALLINT resolveCType(SQLSMALLINT cType, SQLSMALLINT sqlType) const;

  // Converts the driver's value of a column, or the next piece of it; `length` may be
  // SQL_NULL_DATA. Text is in the `encoding` of the column's record. The converter is chosen once
  // for a column.
  [[nodiscard]] bool convertColumnValue(SQLUSMALLINT column, SQLSMALLINT cType,
                                        BaseOutString& output, const void* value, SQLLEN length,
                                        BaseValueKind kind);
  // Delivers the driver's value of an output parameter to the application.
  [[nodiscard]] bool convertOutputParameter(SQLUSMALLINT parameter, const void* value,
                                            SQLLEN length, BaseValueKind kind);
  // Converts the application's value into `kind`; text into the `encoding` of the record.
  [[nodiscard]] bool convertInputParameter(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                                           BaseValueKind kind, std::span<char> target,
                                           SQLLEN& targetLength);

  // Makes a row of a scrollable cursor current, wherever the result is held, and waits for it.
  [[nodiscard]] bool moveToRow(SQLLEN row, SQLUSMALLINT& status, bool lock = false);
  [[nodiscard]] bool lastRowNumber(SQLLEN& row);
  // Reads a whole value of the current row, or somewhat more than `limit` bytes of it; nothing for
  // NULL. Text is UTF-8 or UTF-16, whatever the application uses, and neither its buffers nor the
  // progress of SQLGetData are touched.
  [[nodiscard]] bool readWholeValue(SQLUSMALLINT column, SQLSMALLINT cType,
                                    std::optional<std::string>& bytes, size_t limit = SIZE_MAX);

  // Drops all that an earlier prepare or execution has left.
  [[nodiscard]] bool resetForExecute(bool dropping = false);
  // Closes the result and keeps the statement prepared.
  [[nodiscard]] bool closeResult();
  // Refuses an open cursor with 24000; closes it instead if a workaround asks for that, or
  // if an SQLCancel may have made the driver manager forget it.
  [[nodiscard]] bool requireClosedCursor();
  // Translates, scans and prepares a text; executes what is prepared. Both may leave
  // `asyncPending` set, and are then to be called again.
  [[nodiscard]] bool prepareCore(std::u16string_view text);
  [[nodiscard]] bool executeCore();

  // Runs `body` as an ODBC function on this handle. It answers a bool or a ReturnCode.
  template <typename Body>
  ReturnCode call(SQLUSMALLINT function, Body&& body) {
    cancelRequested.store(false, std::memory_order_relaxed);
    const HandleLock held = lock();
    // A pending function's warnings add up from call to call, as if it had run in one.
    if (!asyncPending || function != diagnostics.function()) diagnostics.clear();
    return leaveFunction(diagnostics.resume(function, [&] {
      return finishFunction(enterFunction(function) ? guarded(body) : ReturnCode::kError);
    }));
  }
  // The same for a function that may leave `asyncPending` set. `body` is then kept and runs again
  // at the next call, so it captures the arguments by value.
  template <typename Body>
  ReturnCode callResumable(SQLUSMALLINT function, Body body) {
    return call(function, [&]() -> ReturnCode {
      if (asyncPending) return concludeStep(guarded(continuation_));
      const ReturnCode result = guarded(body);
      if (asyncPending) continuation_ = [body]() mutable { return guarded(body); };
      return concludeStep(result);
    });
  }
  // Calls `step` until it leaves nothing pending, where a function cannot return in between.
  template <typename Step>
  bool runToEnd(Step step) {
    while (step()) {
      if (!asyncPending) return true;
      pauseWhilePending();
    }
    return asyncPending = false;
  }

  HandleLock lock() { return lock_ ? HandleLock(*lock_) : HandleLock(); }
  // The connection's transaction has ended, and cursors behave as `behavior` (SQL_CB_...) says.
  [[nodiscard]] bool transactionEnded(uint32_t behavior);
  void forgetDescriptor(const BaseAXD& descriptor);
  const CursorCapabilities& cursorCapabilities() const {
    return connection.cursorCapabilities(attributes.cursorType);
  }
  BufferPools& pools();
  // Takes over the connection's encodings.
  void refreshEncodings();

  BaseConnection& connection;
  BaseErrorList diagnostics;
  StatementAttributes attributes;
  ApplicationEncodings encodings;  // the connection's
  SQLULEN xmlLayout = 1;

  BaseAXD* ard = nullptr;  // the implicit ones, or the application's
  BaseAXD* apd = nullptr;
  std::unique_ptr<BaseIRD> ird;
  std::unique_ptr<BaseIPD> ipd;
  std::unique_ptr<BaseIPD> describedParameters;  // for the default `describeParamHook`

  StatementKind statementKind = StatementKind::kNone;
  ExecutionState executionState = ExecutionState::kAllocated;
  std::atomic<SQLUSMALLINT> functionId = kIdle;
  std::atomic<bool> cancelRequested = false;  // for long-running hooks to poll
  bool asyncPending = false;
  bool executeAgain = false;  // the driver wants the text prepared and executed once more

  std::u16string sqlText;  // as the application gave it
  BaseSqlStringW sql;      // as the driver got it
  std::u16string cursorName;
  bool forUpdate = false;       // the query asked to lock its rows
  bool hasReturnValue = false;  // parameter 1 has no marker in `sql`
  int parameterCount = 0;
  SQLULEN parameterRow = 0;   // within the parameter array, from 0
  SQLLEN affectedRows = -1;   // -1 when that isn't known
  SQLLEN cursorRowCount = 0;  // for the diagnostics' header

  bool described = false;
  bool volatileResult = false;  // its number of rows may change
  int hiddenColumnCount = 0;    // the last columns of the IRD, which the application doesn't see
  std::unique_ptr<FrameworkResult> resultObject;
  std::set<int> cutColumns;           // of which the static cursor holds only a part of some value
  bool readsToSearch = false;         // a CHAR value is then wanted as the table has it, not padded
  SQLLEN rowsetStart = kBeforeFirst;  // else the number of the rowset's first row
  SQLULEN rowIndex = 0;               // of the current row within the rowset
  GetDataProgress progress;

 private:
  friend class DataAtExecution;
  friend class PositionedStatement;
  friend class RowMemory;
  friend class RowChange;
  friend class RowOperations;

  // statement.cpp
  bool enterFunction(SQLUSMALLINT function);
  ReturnCode finishFunction(ReturnCode result);
  ReturnCode leaveFunction(ReturnCode result);
  ReturnCode concludeStep(ReturnCode result);
  void pauseWhilePending();
  void passOnCancel();
  bool closeOrReset();
  bool abandonWork();
  void dropChildStatement();
  std::unique_ptr<BaseStatement> exchangeChildStatement(std::unique_ptr<BaseStatement> child);
  // The one that the driver is busy with, and that data at execution goes to.
  BaseStatement& workingStatement() { return childStatement_ ? *childStatement_ : *this; }
  void generateCursorName();

  // prepare.cpp
  bool rewriteText(std::u16string_view text);
  bool prepareSqlText();

  // execute.cpp
  ReturnCode prepareAndExecute(bool mustPrepare, bool afterData = false);
  ReturnCode noteGivenUpArray(ReturnCode result);
  bool beginExecution();
  bool continueExecution(int firstParameter);
  bool executeRows(int firstParameter);
  SQLULEN nextParameterRow(SQLULEN row) const;
  bool failParameterRow(SQLULEN row);
  bool refuseParameterRow();
  // A value that came at execution was refused. That ends the execution of an array, as any refusal
  // does and as driver managers expect. For a single set the application may send another value.
  ReturnCode refuseAwaitedValue();
  void giveUpExecution();
  bool executeOnce();
  bool openResult();
  bool resumeAutocommit();
  void downgradeConcurrency();

  // parameters.cpp
  bool checkParametersBound();
  bool validateParameterBinding(BaseIPDRecord& record, bool isNull);
  bool checkValue(BaseIPDRecord& record, const BoundValue& value, SQLLEN& length);
  bool checkSignature(BaseIPDRecord& record);
  bool handOver(int parameter, const void* value, SQLLEN length, ValuePiece piece,
                MessageId tag = message::kInParameter);
  bool sendParameterRow(int firstParameter);
  bool sendParameterColumns(bool& sent);
  bool reportMissingOutputs();

  bool awaitsData() const {
    return executionState >= ExecutionState::kNeedData && executionState <= ExecutionState::kCanPut;
  }

  // values.cpp
  void forgetResolvedColumns();
  SqlTypeDescription deliveredType(SQLUSMALLINT column) const;  // with the encoding of its text
  void chooseConverter(SQLUSMALLINT column, SQLSMALLINT cType, BaseValueKind kind);

  // fetch.cpp
  ReturnCode fetchRows(SQLSMALLINT orientation, SQLLEN offset, SQLULEN* rowsFetched);
  bool beginFetch(SQLSMALLINT orientation, SQLLEN offset);
  bool moveRowset(SQLSMALLINT orientation, SQLLEN offset);
  bool fetchNextRow(SQLUSMALLINT& status);
  bool fetchRowByNumber(SQLLEN row, SQLUSMALLINT& status, bool lock);
  bool prepareBindings();
  bool transferBoundColumns(SQLULEN index);
  bool unbindColumns();
  bool unlockCurrentRow();
  void noteFailedRow(RowWalk& walk, bool withMarker);
  bool concludeWalk(const RowWalk& walk);
  void setRowStatus(SQLULEN index, SQLUSMALLINT status);
  int highestBoundColumn() const;
  SQLULEN rowsetSize() const;
  SQLUSMALLINT* applicationRowStatus() const;
  bool locksRows() const { return forUpdate || attributes.concurrency == SQL_CONCUR_LOCK; }
  bool scrollable() const { return attributes.cursorType != SQL_CURSOR_FORWARD_ONLY; }
  bool onRowset() const { return rowsetStart != kBeforeFirst && rowsetStart != kAfterLast; }
  SQLLEN currentRowNumber() const { return rowsetStart + static_cast<SQLLEN>(rowIndex); }
  bool beyondMaxRows(SQLULEN row) const { return attributes.maxRows && row > attributes.maxRows; }
  static bool isReadable(SQLUSMALLINT status) {
    return status != SQL_ROW_DELETED && status != SQL_ROW_NOROW && status != SQL_ROW_ERROR;
  }

  // get_data.cpp
  bool checkRowReadable();
  bool checkColumnOrder(SQLUSMALLINT column);
  bool getData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) {
    return bufferedColumns_ || column == 0 ? getDataBuffered(column, cType, output)
                                           : getColumnData(column, cType, output);
  }
  bool getDataBuffered(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output);
  bool readColumn(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output);

  // result_description.cpp
  bool findResultColumn(SQLUSMALLINT column);
  void describeBookmark();

  // statement_attributes.cpp
  bool reportResultRows(SQLPOINTER count);

  // catalog/functions.cpp
  template <typename Fill>
  ReturnCode callCatalog(CatalogKind kind, Fill fill);

  // row_cache.cpp
  bool buildRowCache();
  bool getCachedColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output);

  std::recursive_mutex statementLock_;
  std::recursive_mutex* lock_;   // its own, the connection's, the driver's, or none
  std::mutex cancelLock_;        // held while `cancelRunning` may reach the running function
  uint64_t cancelsNoticed_ = 0;  // by a function that was running; under `cancelLock_`
  // After SQLCancel, unixODBC takes an open cursor for closed: it refuses to close it, and lets the
  // application execute anew.
  std::atomic<bool> cursorMayBeForgotten_ = false;
  std::function<ReturnCode()> continuation_;
  SQLUSMALLINT pendingFunction_ = kIdle;
  std::unique_ptr<BaseAXD> implicitArd_;
  std::unique_ptr<BaseAXD> implicitApd_;
  KvIcuCache codePages_;
  std::unique_ptr<BufferPools> pools_;

  bool cursorAttributesChanged_ = false;  // since the prepare
  bool isCall_ = false;
  bool forUpdateAppended_ = false;
  bool executedSincePrepare_ = false;
  bool executionFailed_ = false;        // since the prepare, which may be why
  std::atomic<bool> planLost_ = false;  // a commit has deleted the driver's prepared statement
  bool preparing_ = false;              // what is pending within an execution
  ParameterArrayMode arrayMode_ = ParameterArrayMode::kRowByRow;
  size_t executionWatermark_ = 0;
  std::chrono::steady_clock::duration workingTime_{};  // of the driver, on an array's earlier rows
  bool autocommitSuspended_ = false;
  DataAtExecution dataAtExecution_{*this};
  PositionedStatement positioned_{*this};

  std::vector<std::u16string> baseColumnNames_;  // empty until they are asked for
  std::vector<BoundColumn> boundColumns_;
  std::optional<uint64_t> boundVersion_;  // of the ARD that `boundColumns_` were made from
  // Of all results so far. PHP's PDO and Node.js leave bound what only an earlier one had, which is
  // passed over.
  int mostColumns_ = 0;
  std::vector<ResultConverter> converters_;  // by column
  uint64_t convertersVersion_ = 0;
  BaseErrorList* foreignList_ = nullptr;         // the current list, while `readWholeValue` runs
  bool bufferedColumns_ = false;                 // values take the road with the special cases
  std::vector<SQLUSMALLINT> rowStatus_;          // of the last rowset
  std::optional<SQLUSMALLINT*> extendedStatus_;  // once SQLExtendedFetch is in use
  RowWalk fetchWalk_;
  bool endOfData_ = false;
  SQLLEN lockedRow_ = 0;
  SQLLEN loadedRow_ = 0;  // of a scrollable cursor: the row whose values are read
  std::optional<SQLLEN> lastRow_;
  std::shared_ptr<RowCache> rowCache_;
  std::shared_ptr<CatalogCall> catalogCall_;  // while it is pending
  RowMemory rowMemory_{*this};
  RowOperations rowOperations_{*this};
  // Runs the SQL of an emulated row change, or the count before it. A cancel reaches it under
  // `cancelLock_`.
  std::unique_ptr<BaseStatement> childStatement_;
};

}  // namespace odbc
