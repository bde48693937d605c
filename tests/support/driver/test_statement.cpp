// The test driver's statement. With SQL_ATTR_ASYNC_ENABLE, every hook that could take long is
// pending once before it does its work. WAIT, and an INSERT into the table "locked", last until
// they are cancelled.
#include <condition_variable>
#include <deque>

#include "platform/text.h"
#include "tests/support/driver/test_connection.h"

namespace testdriver {

using namespace odbc;

namespace {

// Where the driver has bookmarks of its own, they are the row's number plus this.
constexpr SQLLEN kBookmarkBase = 1000;

// Control runs from the prepare hooks, which fill commands_, through the parameter hooks, which
// fill rows_, to executeStatement(), which runs each command and queues its result in results_.
// takeResult() makes the front one current in result_, and the fetch hooks then move position_ and
// row_ over it. The framework calls the hooks, and those that work through slowly() share its
// pending and cancelled state.
class TestStatement final : public BaseStatement {
 public:
  explicit TestStatement(TestConnection& connection)
      : BaseStatement(connection), owner_(connection) {}

 private:
  // Runs a hook's work, unless it is to stay pending or to fail.
  template <typename Work>
  bool slowly(const char* hook, const std::string& detail, Work work) {
    // With async on, the flag flips at each call: the first sets it and returns without doing the
    // work, the second clears it and goes on. True therefore means "done" only while asyncPending
    // is false.
    if (attributes.asyncEnable && (asyncPending = !asyncPending)) return true;
    // The cancellation is used up here, so it fails one hook and the next one runs normally.
    if (std::exchange(cancelled_, false)) return postFailure(SqlState::kHY008);
    return owner_.enter(hook, detail) && work();
  }

  // This is an assignment, not a comparison: it notes the cancellation and reports success. The
  // pending hook fails when it is next called.
  bool cancelAsync() override { return cancelled_ = true; }

  // ---- Preparing ----

  bool prepareText(BaseSqlStringW& sql) override {
    // The commands are parsed even when describing is put off; describeResult() later works from
    // the same commands_.
    return slowly("prepare", platform::toUtf8(sql.text), [&] {
      return owner_.withDatabase([&](Database&) { commands_ = parse(sql.text); }) &&
             (owner_.describeLate || describeFirstCommand());
    });
  }

  // Returns false without posting an error when a marker is something other than a plain "?".
  // Accepted text is widened and takes the same path as wide text, so there is one parser to
  // maintain.
  bool prepareParsed(BaseSqlString& sql) override {
    for (const size_t marker : sql.markers) {
      if (sql.text.at(marker) != '?') return false;
    }
    BaseSqlStringW wide(platform::toUtf16(sql.text));
    return owner_.enter("narrow") && prepareText(wide);
  }

  bool describeResult() override {
    return slowly("describe", "", [&] { return describeFirstCommand(); });
  }

  // Looks at the first command alone and needs at least one to be there. A command without a shape
  // leaves the IRD as it was.
  bool describeFirstCommand() {
    return owner_.withDatabase([&](Database& database) {
      const std::optional<Result> shape = database.describe(commands_.front());
      if (shape) describe(*shape);
      if (commands_.front().kind == Command::kInsert)
        describeParameters(database, commands_.front());
    });
  }

  // result.columns holds indexes into the table's columns, while IRD records count from 1, hence
  // record(i + 1). A result without a table must have no columns either: it then sets the column
  // count to zero and the table is not touched.
  void describe(const Result& result) {
    setResultColumns(result.columns.size());
    for (size_t i = 0; i < result.columns.size(); ++i) {
      const Column& column = result.table->columns[result.columns[i]];
      BaseIRDRecord& record = ird->record(i + 1);
      describe(column, record);
      record.name = record.baseColumnName = column.name;
      record.tableName = result.table->name;
      record.searchable = column.likeOnly ? SQL_PRED_CHAR : SQL_SEARCHABLE;
      record.updatable =
          result.generated || column.name.empty() ? SQL_ATTR_READONLY : SQL_ATTR_WRITE;
      // Long values cannot usually be compared in a search condition, and approximate numbers may
      // not compare equal after a conversion, so neither kind helps to find a row again.
      record.rowIdentifying = !isLongType(record.type) && !isApproximateType(record.type);
    }
  }

  void describe(const Column& column, BaseIXDRecord& record) {
    record.setType(column.type.sqlType);
    record.length = record.octetLength = column.type.size;
    record.precision = isLengthFieldType(record.type) ? 0 : column.type.size;
    record.scale = column.type.scale;
    record.isUnsigned = column.type.isUnsigned;
    record.nullable = SQL_NULLABLE;
    // The loop does not stop at a match, so among several entries with the same SQL type the last
    // one wins.
    for (const auto& info : connection.typeTable) {
      if (info->sqlType == record.type) record.typeInfo = info;
    }
  }

  // Describes the INSERT's target columns as if they were queried, then gives each parameter the
  // type of the column it fills. The table must exist, as the shape is used without a check.
  // Operands beyond the columns are ignored.
  void describeParameters(Database& database, const Command& insert) {
    const Result target = *database.describe({.table = insert.table, .columns = insert.columns});
    for (size_t i = 0; i < std::min(insert.operands.size(), target.columns.size()); ++i) {
      const int number = insert.operands[i].parameter;
      describedParameters->ensureRecords(number);
      describe(target.table->columns[target.columns[i]], describedParameters->record(number));
    }
  }

  // ---- Executing ----

  ParameterArrayMode parameterArrayMode() override {
    // Values gathered for an execution that did not take place are dropped here. The framework has
    // to ask for the mode before it sets values, because asking afterwards would lose them.
    rows_.clear();
    return owner_.arrayMode;
  }

  bool setParameterValue(SQLUSMALLINT parameter, const void* value, SQLLEN length,
                         ValuePiece piece) override {
    const BaseIPDRecord& record = parameterRecord(parameter);
    switch (piece) {
      case ValuePiece::kAllRows:
        for (SQLULEN row = 0; row < parameterRows(); ++row) {
          // A null has no data to measure, so its indicator goes to store() unchanged; for other
          // values measure() works out the length from the C type and the data.
          const BoundValue bound = record.value(row);
          length = bound.lengthOrIndicator();
          if (length != SQL_NULL_DATA) length = measure(record.valueCType(), bound.data, length);
          if (!store(row, parameter, bound.data, length)) return false;
        }
        return owner_.enter("column", std::to_string(parameter));
      // A null is an empty optional, other values start as an empty string. The fall-through then
      // appends the data that came with the first piece.
      case ValuePiece::kFirst: pieces_ = length == SQL_NULL_DATA ? Bytes() : ""; [[fallthrough]];
      case ValuePiece::kNext:
        // The test also protects a null, whose length is negative and whose pieces_ has no string
        // to append to. Pieces "ab" and "cd" reach store() at the end as one value of four bytes.
        if (length > 0) pieces_->append(static_cast<const char*>(value), length);
        return owner_.enter("piece", std::to_string(length));
      case ValuePiece::kEnd:
        return store(parameterRow, parameter, pieces_ ? pieces_->data() : nullptr,
                     pieces_ ? pieces_->size() : SQL_NULL_DATA);
      default: return owner_.enter("parameter") && store(parameterRow, parameter, value, length);
    }
  }

  // Creates the row on demand and sizes it for all of the driver's parameters, so they can be set
  // in whatever order. The new Value starts without bytes, and a null or a pure output parameter
  // stays that way.
  bool store(SQLULEN row, SQLUSMALLINT parameter, const void* data, SQLLEN length) {
    const BaseIPDRecord& record = parameterRecord(parameter);
    std::vector<Value>& values = rows_[row];
    values.resize(driverParameterCount());
    Value& value = values.at(parameter - 1) = {record.description()};
    if (length < 0 || record.parameterType == SQL_PARAM_OUTPUT) return true;
    // Conversion can lengthen a value: text may grow, and a short binary number may turn into a
    // digit record. Four input bytes get 12 bytes plus one such record; the resize below cuts the
    // buffer to the converted length.
    std::string bytes(3 * length + sizeof(BaseDigitRecord), 0);
    if (!convertInputParameter(parameter, data, length, value.kind(), bytes, length)) return false;
    bytes.resize(length);
    if (record.valueCType() == SQL_C_CHAR &&
        !connection.translateDriverToDataSource(record.type, bytes))
      return false;
    value.bytes = std::move(bytes);
    // checkSize() reports by throwing; withDatabase() turns that into a posted error and a false
    // result.
    return owner_.withDatabase([&](Database&) { value.checkSize(); });
  }

  bool executeStatement() override {
    rows_.erase(rows_.upper_bound(parameterRow), rows_.end());  // one that was refused
    // A statement without parameters still needs one round, so it gets one row with no values.
    // With no row at all, the loop over the rows would run nothing.
    if (rows_.empty()) rows_[0];
    std::string values;
    // Builds the detail for the control: commas between values, a semicolon before the first value
    // of a further row. Rows (1, 2) and (3, 4) give "1,2;3,4".
    for (const auto& [row, parameters] : rows_) {
      if (!owner_.isWatched()) break;
      for (const Value& value : parameters)
        values += (values.empty() ? "" : &value == &parameters[0] ? ";" : ",") + value.text();
    }
    return slowly("execute", values, [&] {
      // The rows are taken out inside the work, not before it, so that a call that stays pending
      // leaves them for the next one. After that the parameters must be set again, also when
      // another round is asked for.
      const auto rows = std::exchange(rows_, {});
      results_.clear();
      // A test asks for another round by letting this fail.
      if ((executeAgain = !owner_.enter("settled"))) return true;
      for (const Command& command : commands_) {
        if (command.kind == Command::kWait ||
            (command.kind == Command::kInsert && command.table == u"locked"))
          return waitForCancel();
        SQLLEN count = 0;
        // A command runs once for each parameter row and its counts are added up: three rows that
        // insert one row each give 3. A result with a table keeps its own count, and the last
        // parameter row's result is the one queued.
        for (const auto& [row, parameters] : rows) {
          if (!run(command, parameters)) return false;
          count += result_.count;
        }
        if (!result_.table) result_.count = count;
        results_.push_back(std::move(result_));
      }
      bool none;
      return takeResult(none);
    });
  }

  // A call hands its first operand, converted to the type in question, to every parameter that is
  // not input only. With the literal 7 and two output parameters, both receive 7.
  bool run(const Command& command, const std::vector<Value>& parameters) {
    for (size_t i = 0; command.kind == Command::kCall && i < parameters.size(); ++i) {
      if (parameterRecord(i + 1).parameterType == SQL_PARAM_INPUT) continue;
      const Value& first =
          command.operands[0].parameter ? parameters[0] : command.operands[0].literal;
      const Bytes bytes = first.as(parameters[i].type);
      if (!convertOutputParameter(i + 1, bytes ? bytes->data() : nullptr,
                                  bytes ? bytes->size() : SQL_NULL_DATA, parameters[i].kind()))
        return false;
    }
    // Strips the "N" that nativeCursorName() puts in front: cursor C1 appears in the SQL text as
    // NC1 and is looked up as C1. The row that statement stands on becomes the current row for the
    // command.
    const auto cursor = command.cursor.empty()
                            ? nullptr
                            : connection.findStatementByCursorName(command.cursor.substr(1));
    Row* current = cursor ? static_cast<TestStatement&>(*cursor).row_ : nullptr;
    return owner_.withDatabase(
        [&](Database& database) { result_ = database.run(command, parameters, current); });
  }

  std::u16string nativeCursorName() override { return u'N' + cursorName; }

  bool waitForCancel() {
    std::unique_lock held(waitLock_);
    // The predicate is tested before sleeping, so a cancellation requested earlier ends the wait
    // at once, and a spurious wake-up does not.
    interrupted_.wait(held, [&] { return cancelRequested.load(); });
    return postFailure(SqlState::kHY008);
  }

  void cancelRunning() override {
    // Taking the lock keeps the notification from falling between the waiter's test of
    // cancelRequested and its sleep, where it would be lost. The request must be set before this
    // call.
    const std::lock_guard held(waitLock_);
    interrupted_.notify_all();
  }

  // Running out of results is a success with `none` set. Otherwise the next result is described
  // anew and stands before its first row.
  bool takeResult(bool& none) {
    if ((none = results_.empty())) return true;
    result_ = std::move(results_.front());
    results_.pop_front();
    position_ = 0;
    describe(result_);
    cursorRowCount = result_.table ? result_.count : 0;
    return true;
  }

  bool nextResult(bool& noMore) override {
    return slowly("nextResult", "", [&] { return takeResult(noMore); });
  }

  bool driverRowCount(SQLLEN& count) override {
    count = result_.count;
    return owner_.enter("rowCount");
  }

  bool closeDriverCursor() override {
    results_.clear();
    result_ = {};
    // The row belongs to the result just released, so the pointer must not outlive it. Positioned
    // commands through this cursor then find no current row.
    row_ = nullptr;
    return owner_.enter("close");
  }

  bool closeDriverResult(bool) override { return closeDriverCursor(); }

  // Only the tables are listed; the framework finds their columns by describing them.
  bool driverCatalog(CatalogRequest& request) override {
    closeDriverCursor();
    position_ = 0;
    for (int column = 1; column <= resultColumnCount(); ++column) {
      ird->record(column).encoding = kCodePageUtf8;
    }
    request.declined = request.kind == CatalogKind::kSpecialColumns;
    // Other kinds succeed with the empty result that closing has left behind.
    if (request.kind != CatalogKind::kTables || request.tablesMode != TablesMode::kTables)
      return true;
    return owner_.withDatabase([&](Database& database) {
      result_.table =
          std::make_shared<Table>(Table{u"", std::vector<Column>(5, {u"", {SQL_VARCHAR}})});
      for (const auto& [key, table] : database.tables) {
        result_.table->addRow().values = {{}, {}, platform::toUtf8(table->name), "TABLE", {}};
      }
      result_.columns = {0, 1, 2, 3, 4};
      result_.rows = result_.table->rows;
      result_.count = result_.rows.size();
    });
  }

  // ---- Fetching ----

  bool moveTo(SQLLEN row) {
    // The position moves even past the end, while row_ stays on the last row reached. Rows count
    // from 1. Generated results have no Row objects, as their values are computed from position_.
    position_ = row;
    if (row > result_.count) return false;
    if (!result_.generated) row_ = result_.rows[row - 1].get();
    return true;
  }

  // Turns the driver's own bookmark back into a row number: bookmark 1005 with offset 2 starts at
  // row 7, and 1001 with offset -3 is held at 0. Emulated bookmarks are left to the framework.
  bool beforeFetch(SQLSMALLINT orientation, SQLLEN offset) override {
    if (orientation == SQL_FETCH_BOOKMARK &&
        !cursorCapabilities().emulates(CursorCapabilities::kBookmarks))
      rowsetStart =
          std::max<SQLLEN>(loadValue<SQLLEN>(attributes.fetchBookmark) - kBookmarkBase + offset, 0);
    return true;
  }

  bool fetchRowset(bool& endOfData) override {
    const auto advance = [&] {
      endOfData = !moveTo(position_ + 1);
      return true;
    };
    // Generated rows bypass slowly(), so fetching them is neither noted nor pending. Reaching the
    // end is a success in both cases.
    return result_.generated ? advance() : slowly("fetch", "", advance);
  }

  bool fetchRowAt(SQLLEN row, SQLUSMALLINT& status, bool lock) override {
    return slowly("fetchAt", std::to_string(row) + (lock ? " locking" : ""), [&] {
      // moveTo() has to come first, because it sets the row_ that the test for deletion reads.
      status = !moveTo(row)            ? SQL_ROW_NOROW
               : row_ && row_->deleted ? SQL_ROW_DELETED
                                       : SQL_ROW_SUCCESS;
      return true;
    });
  }

  bool unlockRow(SQLLEN row) override { return owner_.enter("unlock", std::to_string(row)); }

  bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) override {
    if (column == 0) {
      const int64_t bookmark = kBookmarkBase + position_;
      return convertColumnValue(0, cType, output, &bookmark, sizeof bookmark,
                                BaseValueKind::kSInt64);
    }
    if (result_.generated) return getGeneratedData(column, cType, output);
    if (!owner_.enter("read")) return false;
    const size_t index = result_.columns[column - 1];
    // The value is a copy, so translating it in place below does not alter the table.
    Value value{result_.table->columns[index].type, row_->values[index]};
    if (!value.bytes)
      return convertColumnValue(column, cType, output, nullptr, SQL_NULL_DATA, value.kind());
    return (!isCharacterType(value.type.sqlType) ||
            connection.translateDataSourceToDriver(value.type.sqlType, *value.bytes)) &&
           convertColumnValue(column, cType, output, value.bytes->data(), value.bytes->size(),
                              value.kind());
  }

  // Computes values from the row number alone. Row 5 gives 5, 35, 1.25 and "east-south-east"; in
  // row 200 the second column is 1400 % 1000 = 400.
  bool getGeneratedData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) {
    constexpr std::string_view kLabels[] = {"north", "east-south-east", "south", "north-west"};
    if (column <= 2) {
      const auto number = static_cast<int32_t>(column == 1 ? position_ : position_ * 7 % 1000);
      return convertColumnValue(column, cType, output, &number, sizeof number,
                                BaseValueKind::kSInt32);
    }
    if (column == 3) {
      const double ratio = position_ / 4.0;
      return convertColumnValue(column, cType, output, &ratio, sizeof ratio,
                                BaseValueKind::kDouble);
    }
    const std::string_view label = kLabels[position_ % 4];
    return convertColumnValue(column, cType, output, label.data(), label.size(),
                              BaseValueKind::kChar);
  }

  // ---- Changing rows ----

  std::optional<bool> setPosMode(SQLULEN row, SQLUSMALLINT, SQLUSMALLINT) override {
    if (!owner_.ownSetPos) return std::nullopt;
    return owner_.enter("setPos", std::to_string(row));
  }
  bool deleteRow() override {
    // The row is marked and stays in the result, so later rows keep their numbers and fetchRowAt()
    // can report it as deleted.
    return slowly("deleteRow", "", [&] { return row_->deleted = true; });
  }
  bool beginRowUpdate() override {
    // Starting from the present values lets columns that are not set keep theirs; a new row starts
    // with nulls instead. The table changes only on completion, so a refused column leaves it
    // untouched.
    changed_ = row_->values;
    return true;
  }
  bool beginRowAdd() override {
    changed_.assign(result_.table->columns.size(), {});
    return true;
  }
  bool setRowColumn(SQLUSMALLINT column, const RowValue& value) override {
    Bytes& bytes = changed_[result_.columns[column - 1]] = {};
    if (value.length != SQL_NULL_DATA)
      bytes.emplace(static_cast<const char*>(value.data), value.length);
    return owner_.withDatabase([&](Database&) {
      Value{ird->record(column).description(), bytes}.checkSize();
    });
  }
  bool completeRowUpdate() override {
    return slowly("updateRow", "",
                  [&] { return owner_.withDatabase([&](Database&) { row_->values = changed_; }); });
  }
  bool completeRowAdd() override {
    // The row goes into the table, but result_.rows and its count stay as they are, so this cursor
    // does not reach it.
    return slowly("addRow", "", [&] {
      return owner_.withDatabase([&](Database&) { result_.table->addRow().values = changed_; });
    });
  }

  bool exitHook() override {
    return !owner_.isWatched() || functionId != SQL_API_SQLROWCOUNT || owner_.enter("exit");
  }

  TestConnection& owner_;
  std::vector<Command> commands_;
  std::map<SQLULEN, std::vector<Value>> rows_;  // the parameters of the next execution
  Bytes pieces_;
  std::deque<Result> results_;  // those after the current one
  Result result_;
  // Row number from 1; 0 is before the first row.
  SQLLEN position_ = 0;
  Row* row_ = nullptr;
  // Indexed by the table's columns, not the result's.
  std::vector<Bytes> changed_;
  bool cancelled_ = false;
  std::mutex waitLock_;
  std::condition_variable interrupted_;
};

}  // namespace

std::unique_ptr<BaseStatement> createTestStatement(TestConnection& connection) {
  return std::make_unique<TestStatement>(connection);
}

}  // namespace testdriver
