#include "engine/distributed/odbc/odbc_result.h"

#include "engine/distributed/database_call.h"
#include "engine/distributed/odbc/odbc_values.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr size_t kMostRowsInArray = 256, kMostBytesInArrays = 256 << 10;
// Room for a value whose size varies, in characters or bytes.
constexpr int kLeastRoom = 64, kMostRoom = 256;

class OdbcResult final : public DatabaseResult {
 public:
  OdbcResult(const OdbcSession& session, DatabaseCall& call)
      : session_(session),
        owner_(call.statement()),
        handle_(SQL_HANDLE_STMT, session.database, &session.connection),
        parameters_(handle_, call.parameters, session.dialect) {
    runStatement([&] { return columnCount() > 0; },
                 [&] {
                   return session.dialect.encoding == Dialect::Encoding::kUtf8
                              ? odbc().ExecDirect(handle_, argument(platform::toUtf8(call.text)),
                                                  SQL_NTS)
                              : odbc().ExecDirectW(handle_, argument(call.text), SQL_NTS);
                 });
  }

  ~OdbcResult() override { odbc().FreeStmt(handle_, SQL_CLOSE); }

  bool fetch(DatabaseCall& call) override {
    if (!bound_) bind(call);
    const size_t wanted = std::max(owner_.fetchBlockSize, 1);
    for (size_t added = 0; added < wanted; added += fetched_) {
      fetched_ = 1;  // a driver needn't count a single row
      if (!run([&] { return odbc().Fetch(handle_); })) return false;
      if (std::count(statuses_.begin(), statuses_.begin() + fetched_, SQL_ROW_ERROR))
        handle_.failWithDiagnostics();
      for (size_t row = 0; row < fetched_; ++row) {
        for (size_t i = 0; i < arrays_.size(); ++i)
          call.setValue(i, valueAt(row, i, call.rowMemory));
        call.addRow();
      }
    }
    return true;
  }

  std::vector<CatalogColumn> describe() override {
    std::vector<CatalogColumn> columns;
    for (DescribedColumn& each : describedColumns(handle_)) {
      columns.push_back(engineColumn(each.type, std::move(each.typeName), each.size, each.scale));
      columns.back().name = std::move(each.name);
    }
    return columns;
  }

  bool nextResultSet() override {
    handle_.check(odbc().FreeStmt(handle_, SQL_UNBIND));
    bound_ = false;
    // MariaDB's driver goes on to describe the last result set when the next statement has failed.
    while (runStatement([] { return false; }, [&] { return odbc().MoreResults(handle_); })) {
      if (columnCount() > 0) return true;
    }
    return false;
  }

 private:
  struct Array {
    XoType type;
    CType cType;
    size_t width;
    bool padded;                // with blanks, which the engine's own CHAR values don't have
    bool capitalized;           // though the database has small letters
    std::vector<int64_t> data;  // bytes; the type is only for their alignment
    std::vector<SQLLEN> lengths;
  };

  template <class Call>
  bool run(Call call) {
    return session_.watch.run(owner_, handle_, call);
  }

  // For a call that runs a statement, or the next one of a procedure.
  template <class HasEffect, class Call>
  bool runStatement(HasEffect hasEffect, Call call) {
    SQLRETURN status = SQL_SUCCESS;
    const bool done = run([&] { return status = call(); });
    if (status == SQL_SUCCESS_WITH_INFO && session_.dialect.warnsOfFailures)
      handle_.requireEffect(hasEffect);
    return done;
  }

  int columnCount() const { return resultColumnCount(handle_); }

  // The type of a text that the driver gives.
  SQLLEN typeOfText(int column) {
    SQLLEN type = SQL_VARCHAR;
    if (!session_.dialect.storesAnything) {
      handle_.check(
          odbc().ColAttributeW(handle_, column, SQL_DESC_CONCISE_TYPE, nullptr, 0, nullptr, &type));
    }
    return type;
  }

  bool isFetchedAsText(XoType type) const {
    const Dialect& dialect = session_.dialect;
    if (dialect.storesAnything) return fixedSize(type) && type != SQL_BIT;
    return isDateTime(type) && std::ranges::count(dialect.fetchedAsText, type) > 0;
  }

  void bind(const DatabaseCall& call) {
    bound_ = true;
    arrays_.clear();
    size_t rowBytes = 1;
    bool varies = false;
    for (const DatabaseCall::Column& column : call.columns) {
      const bool asText = isFetchedAsText(column.fetchedAs);
      const bool narrowed = session_.dialect.fetchesUtf8 && isWideText(column.fetchedAs);
      const XoType type = narrowed ? SQL_VARCHAR : column.fetchedAs;
      const CType cType = cTypeOf(asText ? SQL_VARCHAR : type);
      const size_t room = (std::clamp(column.size, kLeastRoom, kMostRoom) + 1) * sizeof(SQLWCHAR);
      const size_t width = cType.bytes ? cType.bytes : room;
      const SQLLEN driversType = isText(column.fetchedAs) ? typeOfText(arrays_.size() + 1) : 0;
      const bool padded = driversType == SQL_CHAR || driversType == SQL_WCHAR;
      const bool capitalized = driversType == SQL_GUID && session_.dialect.showsSmallUuids;
      arrays_.push_back({type, cType, width, padded, capitalized});
      rowBytes += width;
      varies |= !cType.bytes;
    }
    // A value that outgrows its room is read again with SQLGetData. Not every driver allows that in
    // an array of rows; such a one is fetched row by row.
    const bool readsAgain = session_.getDataExtensions & SQL_GD_BLOCK;
    const size_t rows = varies && !readsAgain ? 1
                                              : std::clamp<size_t>(kMostBytesInArrays / rowBytes, 1,
                                                                   kMostRowsInArray);
    statuses_.assign(rows, SQL_ROW_SUCCESS);
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROW_ARRAY_SIZE, numberArgument(rows), 0));
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROWS_FETCHED_PTR, &fetched_, 0));
    handle_.check(odbc().SetStmtAttr(handle_, SQL_ATTR_ROW_STATUS_PTR, statuses_.data(), 0));
    SQLUSMALLINT number = 0;
    for (Array& array : arrays_) {
      array.data.resize(rows * array.width / sizeof(int64_t) + 1);
      array.lengths.resize(rows);
      handle_.check(odbc().BindCol(handle_, ++number, array.cType.code, array.data.data(),
                                   array.width, array.lengths.data()));
    }
  }

  Value valueAt(size_t row, size_t column, Arena& arena) {
    const Array& array = arrays_[column];
    const SQLLEN length = array.lengths[row];
    if (length == SQL_NULL_DATA) return Value::null(array.type);
    const bool whole = array.cType.bytes ||
                       (length >= 0 && length + terminatorOf(array.cType.code) <= array.width);
    if (whole) {
      const char* data = reinterpret_cast<const char*>(array.data.data()) + row * array.width;
      return valueIn(array, data, length, arena);
    }
    if (statuses_.size() > 1)
      handle_.check(odbc().SetPos(handle_, row + 1, SQL_POSITION, SQL_LOCK_NO_CHANGE));
    std::string bytes;
    readWhole(handle_, column + 1, array.cType.code, bytes);
    return valueIn(array, copyBytes(bytes.data(), bytes.size(), arena), bytes.size(), arena);
  }

  Value valueIn(const Array& array, const char* data, size_t bytes, Arena& arena) const {
    if (array.padded) {
      const std::string_view blank = isWideText(array.type) ? std::string_view(" \0", 2) : " ";
      while (std::string_view(data, bytes).ends_with(blank)) bytes -= blank.size();
    }
    if (array.capitalized) {
      char* own = copyBytes(data, bytes, arena);
      std::transform(own, own + bytes, own,
                     [](char c) { return c >= 'A' && c <= 'F' ? c | ' ' : c; });
      data = own;
    }
    if (session_.dialect.fetchesUtf8 && isText(array.type) &&
        !platform::isValidUtf8({data, bytes})) {
      failWithText(
          Message::General,
          formatted(
              "Database %ls: its texts are not UTF-8. Give its Connect no other character set.",
              session_.database));
    }
    if (array.cType.code != SQL_C_CHAR || isText(array.type))
      return fetchedValue(array.type, data, bytes, arena);
    if (const std::optional<Value> value = valueOfText(array.type, {data, bytes}, arena))
      return *value;
    addErrorWithState(
        "22018",
        formatted("Database %ls: its value <%s> is no %s of the engine.", session_.database,
                  platform::cutText({data, bytes}, kLeastRoom), getSqlTypeName(array.type)));
    throw Failure{};
  }

  const OdbcSession session_;
  DamStmt& owner_;
  // The driver may write to these for as long as the handle lives.
  std::vector<Array> arrays_;
  std::vector<SQLUSMALLINT> statuses_;
  SQLULEN fetched_ = 0;
  OdbcHandle handle_;
  BoundParameters parameters_;
  bool bound_ = false;
};

}  // namespace

std::unique_ptr<DatabaseResult> openOdbcResult(const OdbcSession& session, DatabaseCall& call) {
  return std::make_unique<OdbcResult>(session, call);
}

}  // namespace engine
