#include "engine/distributed/odbc/odbc_result.h"

#include <charconv>
#include <clocale>

#include "engine/distributed/database_call.h"
#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/odbc/procedure_outcome.h"
#include "engine/types/conversion.h"
#include "engine/types/date_time.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr size_t kMostRowsInArray = 256, kMostBytesInArrays = 256 << 10;
// No integer, double or time of the engine is longer, as a text.
constexpr size_t kRoomForNumber = 64;
constexpr size_t kShownOfValue = 64;  // in a message

// JavaScript's form 13:05:09Z says that a time is UTC, in which all of SQLite's are.
void leaveOutZone(std::string& text) {
  const size_t colon = text.find(':');
  for (const std::string_view zone : {"Z", "+00:00"})
    if (text.ends_with(zone) && colon < text.size() - zone.size())
      text.resize(text.size() - zone.size());
}

// What SQLite's quote() has made of a value.
Value valueOfLiteral(std::string_view literal, Arena& arena) {
  if (literal == "NULL") return Value::null(SQL_VARCHAR);
  if (literal.ends_with('\'')) {
    const bool isBinary = literal.starts_with('X');
    const std::string_view quoted = literal.substr(1 + isBinary, literal.size() - 2 - isBinary);
    std::string data;
    for (size_t i = 0; i < quoted.size(); i += isBinary || quoted[i] == '\'' ? 2 : 1) {
      data += isBinary ? static_cast<char>(std::stoi(std::string(quoted.substr(i, 2)), nullptr, 16))
                       : quoted[i];
    }
    return copyData(isBinary ? SQL_VARBINARY : SQL_VARCHAR, data.data(), data.size(), arena);
  }
  const bool isInteger = literal.find_first_not_of("-0123456789") == literal.npos;
  Value number;
  convertValue(Value::ofText(literal), isInteger ? SQL_BIGINT : SQL_DOUBLE, arena, number);
  return number;
}

class OdbcResult final : public DatabaseResult {
 public:
  OdbcResult(OdbcSession& session, DatabaseCall& call)
      : shared_(session.shared_from_this()),
        session_(session),
        owner_(call.statement()),
        isOfProcedure_(call.node().procedure),
        handle_(SQL_HANDLE_STMT, session.database, &session.connection),
        outcome_(session, handle_, isOfProcedure_),
        parameters_(handle_, call.parameters, *session.dialect) {
    const auto execute = [&] {
      return session.dialect->encoding == Dialect::Encoding::kUtf8
                 ? odbc().ExecDirect(handle_, argument(platform::toUtf8(call.text)), SQL_NTS)
                 : odbc().ExecDirectW(handle_, argument(call.text), SQL_NTS);
    };
    countFailure([&] {
      noticeCollations(handle_, *session.dialect,
                       [&] { runStatement([&] { return columnCount() > 0; }, execute); });
    });
    SQLLEN rows = -1;
    isRead_ = SQL_SUCCEEDED(odbc().RowCount(handle_, &rows)) && rows >= 0;
    isCursor_ = session.dialect->failuresEndCursors && !isRead_;
    session.openCursors += isCursor_;
    session.mayBeInTransaction |= isCursor_;
    knownFailures_ = session.failures;
  }

  ~OdbcResult() override {
    // A procedure runs to its end, also if nobody wants its further results.
    if (outcome_.isPending())
      succeedsQuietly([&] {
        while (nextResultSet()) continue;
      });
    outcome_.undo();  // if that has failed
    session_.openCursors -= isCursor_;
    session_.mayBeInTransaction &= session_.openCursors > 0;
    if (session_.openCalls > 0) keepStatement();
  }

  bool fetch(DatabaseCall& call) override {
    if (!bound_) bind(call);
    const size_t wanted = std::max(owner_.fetchBlockSize, 1);
    for (size_t added = 0; added < wanted; added += fetched_) {
      fetched_ = 1;  // a driver needn't count a single row
      bool more = false;
      countFailure([&] {
        const SQLRETURN status = run([&] { return odbc().Fetch(handle_); });
        // unixODBC's answer after a ROLLBACK, which closes cursors.
        if (status == SQL_ERROR && handle_.diagnostics().sqlState == "HY010") failAsEnded();
        more = handle_.check(status);
      });
      // As Dialect::failuresEndCursors says, the end of the rows may be none.
      if (!more && isCursor_ && session_.failures != knownFailures_) failAsEnded();
      if (!more) return false;
      if (std::count(statuses_.begin(), statuses_.begin() + fetched_, SQL_ROW_ERROR))
        handle_.failWithDiagnostics();
      for (size_t row = 0; row < fetched_; ++row) {
        for (size_t i = 0; i < columns_.size(); ++i) call.setValue(i, valueIn(row, i, call));
        call.addRow();
      }
    }
    return true;
  }

  bool isRead() const override { return isRead_; }

  std::vector<CatalogColumn> describe() override {
    return engineColumns(*session_.dialect, handle_);
  }

  bool nextResultSet() override {
    handle_.check(odbc().FreeStmt(handle_, SQL_UNBIND));
    bound_ = false;
    bool isLastWithColumns = columnCount() > 0;
    // MariaDB's driver goes on to describe the last result set when the next statement has failed.
    while (runStatement([] { return false; }, [&] { return odbc().MoreResults(handle_); })) {
      if (columnCount() > 0) return true;
      isLastWithColumns = false;
    }
    outcome_.settle(isLastWithColumns);
    return false;
  }

 private:
  // What the driver may write to doesn't live as long.
  void keepStatement() {
    odbc().FreeStmt(handle_, SQL_UNBIND);
    odbc().SetStmtAttr(handle_, SQL_ATTR_ROWS_FETCHED_PTR, nullptr, 0);
    odbc().SetStmtAttr(handle_, SQL_ATTR_ROW_STATUS_PTR, nullptr, 0);
    session_.keptStatements.push_back(std::move(handle_));
  }

  struct Column {
    XoType type;
    CType cType;
    bool padded;       // with blanks, which the engine's own CHAR values don't have
    bool capitalized;  // though the database has small letters
    bool isLiteral;
    bool isStored;
    size_t width;               // of a value in the array
    std::vector<int64_t> data;  // bytes; the type is only for their alignment
    std::vector<SQLLEN> lengths;
  };

  template <class Work>
  void countFailure(Work work) {
    try {
      work();
    } catch (...) {
      ++session_.failures;
      throw;
    }
  }

  [[noreturn]] void failAsEnded() const {
    failWithState("24000", formatted("Database %ls: the failure of another statement has ended "
                                     "this result before its last row.",
                                     session_.database));
  }

  template <class Call>
  SQLRETURN run(Call call) {
    return session_.watch.run(owner_, handle_, call, isOfProcedure_);
  }

  // For a call that runs a statement, or the next one of a procedure.
  template <class HasEffect, class Call>
  bool runStatement(HasEffect hasEffect, Call call) {
    try {
      const SQLRETURN status = session_.lockWait.run(
          handle_, [&] { return run(call); }, [&] { owner_.checkCancelAndTimeout(); });
      outcome_.noticeStop(owner_);
      const bool done = handle_.check(status, isOfProcedure_);
      if (status == SQL_SUCCESS_WITH_INFO && session_.dialect->warnsOfFailures) {
        const OdbcHandle::Diagnostics warnings = handle_.diagnostics();
        if (!hasEffect()) handle_.fail(warnings);
      }
      return done;
    } catch (const Failure&) {
      outcome_.undo();
      throw;
    }
  }

  int columnCount() const { return resultColumnCount(handle_); }

  // The type of a text that the driver gives.
  SQLLEN typeOfText(int column) {
    SQLLEN type = SQL_VARCHAR;
    if (!session_.dialect->storesAnything) {
      handle_.check(
          odbc().ColAttributeW(handle_, column, SQL_DESC_CONCISE_TYPE, nullptr, 0, nullptr, &type));
    }
    return type;
  }

  bool isFetchedAsText(XoType type) const {
    const Dialect& dialect = *session_.dialect;
    if (dialect.storesAnything) return fixedSize(type);
    return isDateTime(type) && std::ranges::count(dialect.fetchedAsText, type) > 0;
  }

  void bind(const DatabaseCall& call) {
    bound_ = true;
    columns_.clear();
    boundCount_ = 0;
    size_t rowBytes = 1;
    for (const DatabaseCall::Column& column : call.columns) {
      const bool asText = isFetchedAsText(column.fetchedAs);
      const bool narrowed = session_.dialect->exchangesUtf8 && isWideText(column.fetchedAs);
      const XoType type = narrowed ? SQL_VARCHAR : column.fetchedAs;
      const CType cType = cTypeOf(asText ? SQL_VARCHAR : type);
      const SQLLEN driversType = isText(column.fetchedAs) ? typeOfText(columns_.size() + 1) : 0;
      const bool padded =
          !session_.dialect->unpadsItself && (driversType == SQL_CHAR || driversType == SQL_WCHAR);
      const bool capitalized = driversType == SQL_GUID && session_.dialect->showsSmallUuids;
      const size_t width = cType.bytes ? cType.bytes : kRoomForNumber;
      const bool limited = !isText(type) && !isBinary(type) && !isDecimal(type);
      if (limited && boundCount_ == columns_.size()) {
        ++boundCount_;
        rowBytes += width;
      }
      columns_.push_back(
          {type, cType, padded, capitalized, column.isAsStored, column.isStored, width});
    }
    const size_t rows =
        boundCount_ < columns_.size()
            ? 1
            : std::clamp<size_t>(kMostBytesInArrays / rowBytes, 1, kMostRowsInArray);
    statuses_.assign(rows, SQL_ROW_SUCCESS);
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROW_ARRAY_SIZE, numberArgument(rows), 0));
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROWS_FETCHED_PTR, &fetched_, 0));
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROW_STATUS_PTR, statuses_.data(), 0));
    for (size_t i = 0; i < boundCount_; ++i) {
      Column& column = columns_[i];
      column.data.resize(rows * column.width / sizeof(int64_t) + 1);
      column.lengths.resize(rows);
      handle_.check(odbc().BindCol(handle_, i + 1, column.cType.code, column.data.data(),
                                   column.width, column.lengths.data()));
    }
  }

  Value valueIn(size_t row, size_t number, DatabaseCall& call) {
    try {
      return number < boundCount_ ? valueInArray(columns_[number], row, call.rowMemory)
                                  : nextValue(number, call.rowMemory);
    } catch (const Failure&) {
      // A column of SQLite's may have held only numbers when the statement was planned.
      if (session_.dialect->storesAnything) call.requireSameDefinitions();
      throw;
    }
  }

  Value valueInArray(const Column& column, size_t row, Arena& arena) const {
    const SQLLEN length = column.lengths[row];
    if (length == SQL_NULL_DATA) return Value::null(column.type);
    const char* data = reinterpret_cast<const char*>(column.data.data()) + row * column.width;
    const bool whole =
        column.cType.bytes || (length >= 0 && static_cast<size_t>(length) < column.width);
    if (!whole) failWithValue(column, data);
    return valueOf(column, data, length, arena);
  }

  // Of the current row. The columns must be read in order.
  Value nextValue(size_t number, Arena& arena) {
    const Column& column = columns_[number];
    if (!readWhole(handle_, number + 1, column.cType, longValue_)) return Value::null(column.type);
    return valueOf(column, copyBytes(longValue_.data(), longValue_.size(), arena),
                   longValue_.size(), arena);
  }

  Value valueOf(const Column& column, const char* data, size_t bytes, Arena& arena) const {
    if (column.isLiteral) return valueOfLiteral({data, bytes}, arena);
    if (column.padded) {
      const std::string_view blank = isWideText(column.type) ? std::string_view(" \0", 2) : " ";
      while (std::string_view(data, bytes).ends_with(blank)) bytes -= blank.size();
    }
    if (column.capitalized) {
      char* own = copyBytes(data, bytes, arena);
      std::transform(own, own + bytes, own,
                     [](char c) { return c >= 'A' && c <= 'F' ? c | ' ' : c; });
      data = own;
    }
    if (session_.dialect->exchangesUtf8 && isText(column.type) &&
        !platform::isValidUtf8({data, bytes})) {
      failWithText(
          Message::General,
          formatted(
              "Database %ls: its texts are not UTF-8. Give its Connect no other character set.",
              session_.database));
    }
    if (column.cType.code != SQL_C_CHAR || isText(column.type)) {
      const Value value = fetchedValue(column.type, data, bytes, arena);
      // Old tables of MariaDB have 2024-00-00, for a day that isn't known.
      if (isDateTime(value.type) && !validateDateTime(*value.dateTime, value.type)) {
        ShortText text;
        failWithValue(column, dateTimeToText(*value.dateTime, value.type, text));
      }
      return value;
    }
    std::string text(data, bytes);
    // As SqlWriter::mayBeEmptyText says. The second is what Dialect::beforeFloating makes of it.
    if (session_.dialect->storesAnything && (text.empty() || text == "''"))
      return Value::null(column.type);
    // So comes a whole number that SQLite has computed from fractions, or by its ROUND.
    if (session_.dialect->storesAnything && isInteger(column.type) && text.ends_with(".0"))
      text.resize(text.size() - 2);
    if (session_.dialect->storesAnything && isDateTime(column.type)) leaveOutZone(text);
    // PostgreSQL's driver writes decimals with the point of the application's locale.
    if (isDecimal(column.type) && !session_.dialect->storesAnything)
      std::ranges::replace(text, *std::localeconv()->decimal_point, '.');
    const std::optional<Value> value = valueOfText(column.type, text, arena);
    if (value && !(column.isStored && isOtherInteger(*value, text))) return *value;
    failWithValue(column, {data, bytes});
  }

  // A key of SQLite's that the DOUBLE isn't equal to.
  static bool isOtherInteger(const Value& value, std::string_view text) {
    constexpr size_t kDigitsOfAnyDouble = 15;
    if (!isFloating(value.type) || text.size() <= kDigitsOfAnyDouble ||
        text.find_first_not_of("-0123456789") != text.npos)
      return false;
    ShortText digits;
    const char* const end = std::to_chars(digits.bytes, std::end(digits.bytes), value.floating(),
                                          std::chars_format::fixed, 0)
                                .ptr;
    return std::string_view(digits.bytes, end) != text;
  }

  [[noreturn]] void failWithValue(const Column& column, std::string_view text) const {
    // SQLite's INTEGERs have 64 bits, but its driver tells so only if it is asked to.
    const bool isTooLarge = session_.dialect->storesAnything && column.type == SQL_INTEGER &&
                            !text.empty() && text.find_first_not_of("-0123456789") == text.npos;
    const bool isTimestamp = column.type == SQL_DATE && text.find(':') != text.npos;
    failWithState(
        "22018",
        formatted("Database %ls: its value <%s> is no %s of the engine.%s", session_.database,
                  platform::cutText(text, kShownOfValue), getSqlTypeName(column.type),
                  isTooLarge    ? " Add BigInt=1 to its Connect."
                  : isTimestamp ? " In a UNION, cast the DATE beside it to TIMESTAMP. Else a view "
                                  "there can give it as another type."
                                : " A view there can give it as another type."));
  }

  const std::shared_ptr<OdbcSession> shared_;
  OdbcSession& session_;
  DamStmt& owner_;
  const bool isOfProcedure_;
  // The driver may write to these for as long as the handle lives.
  std::vector<Column> columns_;
  size_t boundCount_ = 0;  // the others are read one by one
  std::vector<SQLUSMALLINT> statuses_;
  SQLULEN fetched_ = 0;
  OdbcHandle handle_;
  ProcedureOutcome outcome_;
  BoundParameters parameters_;
  bool bound_ = false;
  bool isRead_ = false, isCursor_ = false;
  int knownFailures_ = 0;
  std::string longValue_;
};

}  // namespace

std::unique_ptr<DatabaseResult> openOdbcResult(OdbcSession& session, DatabaseCall& call) {
  return std::make_unique<OdbcResult>(session, call);
}

}  // namespace engine
