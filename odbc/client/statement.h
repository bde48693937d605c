// The driver's statement, which owns one cursor of the service.
//
// A fetched value stays where it arrived, in the reply that holds its block of rows, and is
// converted from there into the application's buffer. Long values travel apart, in pieces. The
// service's cursors only move forward: a static cursor is a copy of all rows in a spool, and a
// keyset-driven one a spool of row identifiers by which each row is read again.
//
// The functions are spread over files by subject: statement.cpp, result_columns.cpp,
// parameters.cpp, scrolling.cpp and catalog.cpp.
#pragma once

#include "odbc/client/connection.h"
#include "odbc/client/row_spool.h"
#include "odbc/client/wire_values.h"
#include "odbc/framework/statement/statement.h"

namespace odbc::client {

class CorvantisStatement final : public BaseStatement {
 public:
  explicit CorvantisStatement(CorvantisConnection& connection)
      : BaseStatement(connection), owner_(connection), session_(connection.session()) {}

 private:
  struct Column {
    CCValueView value;  // of the current row
    Transfer transfer;
    bool isPlain = false;  // the value goes to the conversion as it is
    bool isLong = false;   // the rows come without it
    bool isPadded = false;
    std::string serverCodePage;  // where it differs from the wire's
    std::string whole;           // a long value, where it had to be read at once
  };

  // The values of one parameter, a row after another, in the form in which they are sent.
  struct Binding {
    Transfer transfer;
    SQLSMALLINT sqlType = 0;
    VariableKind kind{};
    int32_t columnSize = 0, decimalDigits = 0;
    std::string serverCodePage;
    size_t longestValue = 0;  // bytes
    size_t elementSize = 0;   // grows with the values, up to that
    std::vector<char> data;
    std::vector<uint32_t> lengths;
    std::vector<int32_t> indicators;
    bool sent = false;                  // the client has its definition
    bool hasMoved = false;              // since the client was told where it is
    std::optional<std::string> pieces;  // so far, of a value that must be whole to be converted
    std::string unfinished;  // the start of a character whose rest comes with the next piece

    bool isLongInput() const { return isLongType(sqlType) && kind == VariableKind::Input; }
    void reserve(size_t rows, size_t valueSize);
  };

  // Which text the service has prepared.
  enum class Prepared { kNothing, kOwnText, kKeysetQuery };
  enum class Rows { kFromService, kStatic, kKeyset };

  // Runs a verb on the cursor.
  template <typename Verb>
  bool request(Verb verb) {
    return session_.request(cursor_, ContextType::Cursor, verb);
  }
  // The same for one that may take long, and that SQLCancel is to end.
  template <typename Verb>
  bool requestCancellable(Verb verb) {
    bool wasCancelled = false;
    return request([&] {
             isRequesting_ = true;
             const Status status = (wasCancelled = cancelRequested) ? Status::Success : verb();
             isRequesting_ = false;
             if (cancelRequested) {
               // One that is under way must not hit the request of the next statement.
               const std::lock_guard untilItHasEnded(cancelLock_);
             }
             return status;
           }) &&
           (!wasCancelled || postFailure(SqlState::kHY008));
  }

  // statement.cpp
  bool initialize() override;
  bool prepareText(BaseSqlStringW& sql) override;
  bool executeStatement() override;
  bool driverRowCount(SQLLEN& count) override;
  bool nextResult(bool& noMore) override;
  bool closeDriverCursor() override;
  bool closeDriverResult(bool dropping) override;
  void cancelRunning() override;
  bool setStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) override;
  bool setScrollOptions(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                        SQLUSMALLINT rowsetSize) override;
  bool associate(std::string_view text, Prepared what);
  bool execute(CCOutcome& outcome);
  bool openResult(const CCOutcome& outcome);
  void checkConcurrency();
  bool sendOption(SQLINTEGER attribute, bool defer);
  void lowerCursorType(SQLULEN type, MessageId why);

  // result_columns.cpp
  bool describeResult() override;
  bool fetchRowset(bool& endOfData) override;
  bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) override;
  bool describeColumn(const CCDescription& description, BaseIRDRecord& record, Column& column);
  bool defineColumns();
  bool freeColumns();
  bool convertSpecialValue(SQLUSMALLINT number, SQLSMALLINT cType, BaseOutString& output);
  bool padValue(SQLUSMALLINT number, SQLSMALLINT cType, std::string_view& value) override;
  bool streamLongValue(SQLUSMALLINT number, SQLSMALLINT cType, BaseOutString& output);
  bool loadLongValue(SQLUSMALLINT number, size_t limit, bool& wasCut);

  // parameters.cpp
  ParameterArrayMode parameterArrayMode() override;
  bool setParameterValue(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                         ValuePiece piece) override;
  bool releaseParameterData(bool unbinding) override;
  bool describeParamHook(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* size,
                         SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) override;
  const CCDescription* describedMarker(SQLUSMALLINT parameter);
  std::optional<BaseIXDRecord> typeForAnyValue(SQLUSMALLINT parameter,
                                               const BaseIPDRecord& declared);
  std::optional<BaseIXDRecord> markerOfText(SQLUSMALLINT parameter, const BaseIPDRecord& declared);
  std::optional<Binding> bindingFor(SQLUSMALLINT parameter);
  bool setUpBinding(SQLUSMALLINT parameter);
  bool storeValueOf(SQLUSMALLINT parameter, const void* value, SQLLEN length);
  bool convertVarying(SQLUSMALLINT parameter, const void* value, SQLLEN length, size_t limit);
  bool sendLongValue(SQLUSMALLINT parameter, const void* value, SQLLEN length, ValuePiece piece);
  bool defineParameters();
  bool executeArray();
  bool returnOutputParameters(OutputMoment moment);

  // scrolling.cpp
  bool beforeFetch(SQLSMALLINT orientation, SQLLEN offset) override;
  bool fetchRowAt(SQLLEN row, SQLUSMALLINT& status, bool lock) override;
  bool countRows(SQLLEN& count) override;
  bool spoolRows();
  bool mayHoldPart(SQLUSMALLINT number) const override;
  bool openKeyset();
  bool spoolKeys(const std::string& keyQuery, bool& wasRefused);
  bool readRowByKey(SQLLEN row, SQLUSMALLINT& status);
  bool saveRow(RowSpool& spool, uint64_t index);
  bool restoreRow(RowSpool& spool, uint64_t index, bool& found);

  // catalog.cpp
  bool driverCatalog(odbc::CatalogRequest& request) override;
  bool loadTypeInfo(SQLSMALLINT) override { return owner_.cacheTypeInfo(); }

  CorvantisConnection& owner_;
  Session& session_;
  Handle cursor_ = 0;
  std::atomic<bool> isRequesting_ = false;
  std::mutex cancelLock_;

  std::string text_;  // as the service gets it
  Prepared prepared_ = Prepared::kNothing;
  bool hasResults_ = false;  // the service has a cursor to close
  bool moreResultsSeen_ = false;
  SQLLEN rowCount_ = -1;

  std::vector<Column> columns_;  // in the order of the IRD; the client points into it
  bool columnsDefined_ = false;
  bool hasLongColumns_ = false;
  FetchMode fetchMode_ = FetchMode::Block;
  std::string scratch_;  // one value on its way

  std::vector<Binding> bindings_;  // by parameter; the client points into their arrays
  bool parametersDefined_ = false;
  bool arrayMode_ = false;
  std::vector<SQLULEN> arrayRows_;  // which of the application's sets the bindings' rows are
  bool outputsReturned_ = false;

  Rows rows_ = Rows::kFromService;
  std::optional<SQLULEN> savedCursorType_;  // what was asked for, while a lesser one is in use
  RowSpool spool_;                          // the rows, or their identifiers
  RowSpool rowset_;    // of a keyset: the rows as the application last saw them
  std::string image_;  // the current row, as it came from a spool
};

}  // namespace odbc::client
