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
        parameters_(handle_, call.parameters) {
    run([&] {
      return session.dialect.encoding == Dialect::Encoding::kUtf8
                 ? odbc().ExecDirect(handle_, argument(platform::toUtf8(call.text)), SQL_NTS)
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
    for (int number = 1, count = columnCount(); number <= count; ++number) {
      char16_t name[kMaxNameLength + 1] = {}, typeName[kMaxNameLength + 1] = {};
      SQLSMALLINT length, type = 0, scale = 0, nullable;
      SQLULEN size = 0;
      handle_.check(odbc().DescribeColW(handle_, number, reinterpret_cast<SQLWCHAR*>(name),
                                        std::size(name), &length, &type, &size, &scale, &nullable));
      odbc().ColAttributeW(handle_, number, SQL_DESC_TYPE_NAME, typeName, sizeof typeName, &length,
                           nullptr);
      columns.push_back(describedColumn(type, typeName, size, scale));
      columns.back().name = name;
    }
    return columns;
  }

  bool nextResultSet() override {
    handle_.check(odbc().FreeStmt(handle_, SQL_UNBIND));
    bound_ = false;
    while (run([&] { return odbc().MoreResults(handle_); })) {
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
    std::vector<int64_t> data;  // bytes; the type is only for their alignment
    std::vector<SQLLEN> lengths;
  };

  template <class Call>
  bool run(Call call) {
    return session_.watch.run(owner_, handle_, call);
  }

  int columnCount() {
    SQLSMALLINT count = 0;
    handle_.check(odbc().NumResultCols(handle_, &count));
    return count;
  }

  bool isPadded(int column) {
    if (session_.dialect.storesAnything) return false;
    SQLLEN type = 0;
    handle_.check(
        odbc().ColAttributeW(handle_, column, SQL_DESC_CONCISE_TYPE, nullptr, 0, nullptr, &type));
    return type == SQL_CHAR || type == SQL_WCHAR;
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
      const bool padded = isText(column.fetchedAs) && isPadded(arrays_.size() + 1);
      arrays_.push_back({type, cType, width, padded});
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
    if (session_.dialect.fetchesUtf8 && isText(array.type) &&
        !platform::isValidUtf8({data, bytes})) {
      failWithText(
          Message::General,
          format("Database %ls: its texts are not UTF-8. Give its Connect no other character set.",
                 session_.database));
    }
    if (array.cType.code != SQL_C_CHAR || isText(array.type))
      return fetchedValue(array.type, data, bytes, arena);
    if (const std::optional<Value> value = valueOfText(array.type, {data, bytes}, arena))
      return *value;
    addErrorWithState(
        "22018",
        format("Database %ls: its value <%s> is no %s of the engine.", session_.database,
               platform::cutText({data, bytes}, kLeastRoom), dam_get_sql_type_name(array.type)));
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
