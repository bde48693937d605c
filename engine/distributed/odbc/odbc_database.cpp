#include "engine/distributed/odbc/odbc_database.h"

#include "engine/distributed/odbc/connection_end.h"
#include "engine/distributed/odbc/odbc_result.h"
#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

using platform::toUtf16;

// How long a second connection may take to be made, through which a statement is cancelled.
constexpr int kSecondsToConnect = 5;
// That a change passes on.
constexpr size_t kMostWarnings = 10;

// A row of a catalog function, whose columns count from 1. NULL is empty.
struct CatalogRow {
  const std::u16string& text(size_t column) const { return values.at(column - 1); }
  int64_t number(size_t column) const { return std::atoll(platform::toUtf8(text(column)).c_str()); }

  std::vector<std::u16string> values;
};

// The columns of those functions' results. All begin with the same three.
enum { kCatalog = 1, kSchema, kName };
enum { kTableType = 4 };
enum {
  kColumnName = 4,
  kDataType,
  kTypeName,
  kSize,
  kScale = 9,
  kNullable = 11,
  kRemarks,
  kDefault
};
enum { kRole = 5 };  // a procedure's column has it before its type
enum { kNonUnique = 4, kIndexName = 6, kIndexType, kPositionInIndex, kIndexColumn };
enum { kKeyColumn = 4, kPositionInPrimaryKey, kPrimaryKeyName };
enum {
  kReferringSchema = 6,
  kReferringTable,
  kReferringColumn,
  kPositionInKey,
  kUpdateRule,
  kDeleteRule,
  kReferringKeyName,
  kReferredKeyName
};

// `shift` is the number of columns that the result has in addition before the type.
CatalogColumn columnIn(const CatalogRow& row, int shift) {
  CatalogColumn column = engineColumn(row.number(kDataType + shift), row.text(kTypeName + shift),
                                      row.number(kSize + shift), row.number(kScale + shift));
  column.name = row.text(kColumnName);
  column.nullable = row.number(kNullable + shift) != SQL_NO_NULLS;
  column.remarks = row.text(kRemarks + shift);
  return column;
}

class OdbcDatabase final : public DamDbIpInterface {
 public:
  explicit OdbcDatabase(const std::u16string& name)
      : name_(name), environment_(SQL_HANDLE_ENV, name_) {
    environment_.check(
        odbc().SetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, numberArgument(SQL_OV_ODBC3), 0));
    connection_.emplace(SQL_HANDLE_DBC, name_, &environment_);
  }

  ~OdbcDatabase() override {
    // A driver may refuse to disconnect within a transaction.
    if (inTransaction_) succeeds([&] { rollBack(); });
    endConnection(connection_->release(), environment_.release());
  }

  void complete_connect(const ConnectionInformation& information) override {
    const OdbcHandle& connection = *connection_;
    const std::string words = platform::toLower(information.connectString);
    const auto hasWord = [&](const char* word) { return words.find(word) != words.npos; };
    // Whoever gives a Timeout wants the driver to wait as long as that. Otherwise SQLite's must be
    // told not to sleep before it connects, as it sleeps there, too. A DSN may hide whose it is.
    const bool repeats = !hasWord("timeout=");
    const auto wordsFor = [&](const Dialect& dialect) {
      return std::string(dialect.wholeResults) + std::string(repeats ? dialect.shortSleep : "");
    };
    const std::string guess = wordsFor(dialectOf(hasWord("sqlite") ? "SQLite" : ""));
    connect(guess + information.connectString);
    char product[kMaxNameLength] = {};
    SQLSMALLINT length;
    connection.check(
        odbc().GetInfo(connection, SQL_DBMS_NAME, product, sizeof product - 1, &length));
    dialect_ = &dialectOf(product);
    if (wordsFor(*dialect_) != guess) {
      odbc().Disconnect(connection);
      connect(wordsFor(*dialect_) + information.connectString);
    }
    if (repeats) lockWait_.lockedError = dialect_->lockedError;
    if (!dialect_->askUnicode.empty() &&
        rowsOf(toUtf16(dialect_->askUnicode)).at(0).text(1) != u"1") {
      odbc().Disconnect(connection);
      connect(information.connectString + std::string(dialect_->unicodeWords));
    }
    schema_ = information.schema;
    if (!dialect_->sessionSetup.empty()) rowsOf(toUtf16(dialect_->sessionSetup));
    takesAllTexts_ = dialect_->askEncoding.empty() ||
                     rowsOf(toUtf16(dialect_->askEncoding)).at(0).text(1) == u"UTF8";
    if (schema_.empty() && !dialect_->askSchema.empty()) {
      schema_ = rowsOf(toUtf16(dialect_->askSchema)).at(0).text(1);
      if (schema_.empty())
        failWithText(Message::General,
                     "Neither its Connect nor a Schema says where its tables are.");
    } else if (!schema_.empty() && !dialect_->enterSchema.empty()) {
      rowsOf(toUtf16(formatted(dialect_->enterSchema, quotedForDatabase(schema_))));
    }
    if (!dialect_->askSession.empty()) prepareOtherCancel(information.connectString);
    // Only now, since a database whose connect is cancelled would stay out of reach.
    user_ = information.user;
  }

  const Dialect& dialect() const override { return *dialect_; }
  bool takesAllTexts() const override { return takesAllTexts_; }

  std::unique_ptr<DatabaseResult> execute(DatabaseCall& call) override {
    return openOdbcResult({name_, idleConnection(), watch_, *dialect_, lockWait_, failures_}, call);
  }

  int64_t change(DamStmt& owner, std::span<const Change> changes) override {
    // A single text of our own kind is whole or nothing by itself, and without a transaction, whose
    // end would close the results that are open.
    const bool isWhole =
        dialect_->insertsLists && changes.size() == 1 && changes.front().parameters.size() == 1;
    idleConnection();
    if (!isWhole) {
      connection_->check(setAutocommit(SQL_AUTOCOMMIT_OFF));
      inTransaction_ = true;
    }
    const size_t knownErrors = currentErrors().size();
    int64_t rows = 0;
    std::vector<OdbcHandle::Diagnostics> warnings;
    bool mixesCollations = false;
    const bool committed = succeeds([&] {
      try {
        for (const Change& change : changes) execute(owner, change, rows, warnings);
      } catch (const CollationFailure&) {
        mixesCollations = true;
        throw;
      }
      if (isWhole) return;
      connection_->check(lockWait_.run(
          *connection_, [&] { return endTransaction(SQL_COMMIT); },
          [&] { owner.checkCancelAndTimeout(); }));
    });
    if (committed) {
      inTransaction_ = inTransaction_ && !SQL_SUCCEEDED(setAutocommit(SQL_AUTOCOMMIT_ON));
      for (const auto& [sqlState, text] : warnings)
        addErrorWithState(sqlState.starts_with("01") ? sqlState : "01000", text);
      return rows;
    }
    bool undone = true;
    if (inTransaction_) succeeds([&] { undone = rollBack(); });
    if (!undone) {
      // In the first error, which is all that an ODBC client sees.
      currentErrors().at(knownErrors).text +=
          formatted(" (%s before that, which stays so, as the table has no transactions.)",
                    rows > 0 ? formatted("%d %s stored", rows, rows == 1 ? "row was" : "rows were")
                             : "Rows were changed");
    } else if (mixesCollations) {
      throw CollationFailure{};
    }
    throw Failure{};
  }

  // ---- The catalog

  std::vector<std::u16string> tables() override {
    std::vector<std::u16string> names;
    if (!dialect_->askTables.empty()) {
      idleConnection();
      for (const CatalogRow& row : rowsOf(toUtf16(dialect_->askTables)))
        names.push_back(row.text(1));
      return names;
    }
    for (const CatalogRow& row :
         catalog({}, [](auto... arguments) { return odbc().TablesW(arguments..., nullptr, 0); })) {
      if (!row.text(kTableType).starts_with(u"SYSTEM")) names.push_back(row.text(kName));
    }
    return names;
  }

  std::vector<CatalogColumn> columns(Name table) override {
    std::vector<CatalogColumn> columns;
    // SQLColumns takes the name as a pattern. Characters that might not arrive as they are become
    // %, and `catalog` drops the rows of the other tables that then match.
    std::u16string pattern = table;
    std::ranges::replace_if(
        pattern, [](char16_t unit) { return unit > '~' || unit == '\\'; }, u'%');
    const auto ask = [&](SQLHSTMT handle, SQLWCHAR* catalog, int catalogLength, SQLWCHAR* schema,
                         int schemaLength, auto...) {
      return odbc().ColumnsW(handle, catalog, catalogLength, schema, schemaLength,
                             argument(pattern), SQL_NTS, nullptr, 0);
    };
    std::vector<CatalogRow> rows = catalog(table, ask);
    addSizesOfResult(table, rows);
    const size_t numbered = dialect_->numberedField;
    for (const CatalogRow& row : rows) {
      columns.push_back(columnIn(row, 0));
      // PostgreSQL's driver doesn't say it of a SMALLSERIAL.
      columns.back().isNumbered =
          numbered && row.values.size() >= numbered &&
          (row.number(numbered) == SQL_TRUE || row.text(kDefault).starts_with(u"nextval("));
    }
    if (!numbered) noteNumbered(table, columns);
    return columns;
  }

  // Prepared only, it takes no lock that would outlast it.
  std::vector<CatalogColumn> typesOfColumns(DamStmt& owner, Name table) override {
    const OdbcHandle handle(SQL_HANDLE_STMT, name_, &idleConnection());
    const std::u16string query = u"SELECT * FROM " + quotedForDatabase(table) + u" WHERE 1 = 0";
    const auto prepareQuery = [&] {
      SQLSMALLINT count;
      SQLRETURN status = prepare(handle, query);
      // SQLite looks whether its tables have changed only when a statement runs.
      if (dialect_->storesAnything && SQL_SUCCEEDED(status) &&
          SQL_SUCCEEDED(status = odbc().Execute(handle))) {
        odbc().FreeStmt(handle, SQL_CLOSE);
        status = prepare(handle, query);
      }
      return SQL_SUCCEEDED(status) ? odbc().NumResultCols(handle, &count) : status;
    };
    const auto check = [&] { owner.checkCancelAndTimeout(); };
    const SQLRETURN status = lockWait_.run(
        handle, [&] { return watch_.run(owner, handle, prepareQuery); }, check);
    failures_ += !SQL_SUCCEEDED(status);
    check();
    return SQL_SUCCEEDED(status) ? engineColumns(handle) : std::vector<CatalogColumn>();
  }

  std::vector<CatalogIndexColumn> indexes(Name table) override {
    std::vector<CatalogIndexColumn> columns;
    for (const CatalogRow& row : catalog(table, [](auto... arguments) {
           return odbc().StatisticsW(arguments..., SQL_INDEX_ALL, SQL_QUICK);
         })) {
      if (row.number(kIndexType) == SQL_TABLE_STAT || row.text(kIndexName).empty()) continue;
      columns.push_back({row.text(kIndexName), row.text(kIndexColumn), row.number(kNonUnique) == 0,
                         int(row.number(kIndexType)), int(row.number(kPositionInIndex))});
    }
    return columns;
  }

  std::vector<CatalogKeyColumn> primaryKey(Name table) override {
    std::vector<CatalogKeyColumn> columns;
    for (const CatalogRow& row : catalog(table, odbc().PrimaryKeysW)) {
      columns.push_back({.table = table,
                         .column = row.text(kKeyColumn),
                         .name = row.text(kPrimaryKeyName),
                         .position = int(row.number(kPositionInPrimaryKey)),
                         .updateRule = kNotSet,
                         .deleteRule = kNotSet});
    }
    return columns;
  }

  std::vector<CatalogKeyColumn> foreignKeys(Name table, bool ofReferringTable) override {
    const auto ask = [&](SQLHSTMT handle, auto... names) {
      return ofReferringTable
                 ? odbc().ForeignKeysW(handle, nullptr, 0, nullptr, 0, nullptr, 0, names...)
                 : odbc().ForeignKeysW(handle, names..., nullptr, 0, nullptr, 0, nullptr, 0);
    };
    std::vector<CatalogKeyColumn> columns;
    for (const CatalogRow& row :
         catalog(table, ask, ofReferringTable ? int{kReferringTable} : int{kName})) {
      if (row.text(kSchema) != row.text(kReferringSchema)) continue;
      columns.push_back({row.text(kName), row.text(kKeyColumn), row.text(kReferringTable),
                         row.text(kReferringColumn), row.text(kReferredKeyName),
                         row.text(kReferringKeyName), int(row.number(kPositionInKey)),
                         int(row.number(kUpdateRule)), int(row.number(kDeleteRule))});
    }
    return columns;
  }

  std::vector<std::u16string> procedures() override {
    std::vector<std::u16string> names;
    for (const CatalogRow& row : catalog({}, odbc().ProceduresW)) {
      if (names.empty() || names.back() != row.text(kName)) names.push_back(row.text(kName));
    }
    return names;
  }

  std::vector<CatalogColumn> procedureColumns(Name procedure) override {
    std::vector<CatalogColumn> columns;
    for (const CatalogRow& row : catalog(procedure, [](auto... arguments) {
           return odbc().ProcedureColumnsW(arguments..., nullptr, 0);
         })) {
      CatalogColumn& column = columns.emplace_back(columnIn(row, 1));
      column.role = row.number(kRole);
      column.nullable = true;
      if (column.name.empty()) column.name = procedure;
      const bool isOutput = column.role == kProcOutput || column.role == kProcReturnValue;
      if (isOutput && dialect_->outputsAreColumns) column.role = kProcResultColumn;
    }
    // A call that doesn't ask for the return value isn't given it.
    std::erase_if(columns,
                  [](const CatalogColumn& column) { return column.role == kProcReturnValue; });
    return columns;
  }

 private:
  void connect(const std::string& text) const {
    connection_->check(odbc().DriverConnectW(*connection_, nullptr, argument(toUtf16(text)),
                                             SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
  }

  void prepareOtherCancel(const std::string& connectString) {
    const std::u16string session = rowsOf(toUtf16(dialect_->askSession)).at(0).text(1);
    watch_.prepareOtherCancel = [name = name_, text = connectString,
                                 cancel = toUtf16(formatted(dialect_->cancelSession, session))] {
      std::function<void()> ready;
      succeeds([&] {
        const auto other = std::make_shared<OdbcDatabase>(name);
        other->connection_->check(odbc().SetConnectAttr(*other->connection_, SQL_ATTR_LOGIN_TIMEOUT,
                                                        numberArgument(kSecondsToConnect), 0));
        other->connect(text);
        ready = [other, cancel] { succeeds([&] { other->rowsOf(cancel); }); };
      });
      return ready;
    };
  }

  // For whatever comes after a change. It must not run in that one's transaction, so if this is
  // still open, it is ended first, or nothing runs.
  const OdbcHandle& idleConnection() {
    if (inTransaction_) rollBack();
    return *connection_;
  }

  // Whether that has undone everything.
  bool rollBack() {
    SQLRETURN status = endTransaction(SQL_ROLLBACK);
    if (!SQL_SUCCEEDED(status)) {
      // SQLite has ended it by itself, after an interrupt or on a full disk. Its driver goes on to
      // take it for open, and would report every later change as failed, until one has ended.
      if (dialect_->endsTransactions) {
        const OdbcHandle handle(SQL_HANDLE_STMT, name_, &*connection_);
        handle.check(odbc().ExecDirect(handle, argument(std::string("BEGIN")), SQL_NTS));
      }
      connection_->check(status = endTransaction(SQL_ROLLBACK));
    }
    const bool undone = status == SQL_SUCCESS && !hasKeptRows();
    // This would commit what a failed rollback has left.
    connection_->check(setAutocommit(SQL_AUTOCOMMIT_ON));
    inTransaction_ = false;
    return undone;
  }

  // After a ROLLBACK.
  bool hasKeptRows() {
    constexpr int kCode = 2, kSomeTablesNotRolledBack = 1196;
    return dialect_->listsWarnings && std::ranges::any_of(rowsOf(u"SHOW WARNINGS"), [](auto& row) {
             return row.number(kCode) == kSomeTablesNotRolledBack;
           });
  }

  SQLRETURN endTransaction(SQLSMALLINT how) {
    return odbc().EndTran(SQL_HANDLE_DBC, *connection_, how);
  }

  SQLRETURN setAutocommit(uintptr_t mode) {
    return odbc().SetConnectAttr(*connection_, SQL_ATTR_AUTOCOMMIT, numberArgument(mode), 0);
  }

  SQLRETURN prepare(const OdbcHandle& handle, const std::u16string& text) const {
    return dialect_->encoding == Dialect::Encoding::kUtf8
               ? odbc().Prepare(handle, argument(platform::toUtf8(text)), SQL_NTS)
               : odbc().PrepareW(handle, argument(text), SQL_NTS);
  }

  void execute(DamStmt& owner, const Change& change, int64_t& total,
               std::vector<OdbcHandle::Diagnostics>& warnings) {
    const OdbcHandle handle(SQL_HANDLE_STMT, name_, &*connection_);
    noticeCollations(handle, *dialect_,
                     [&] { executeForEach(owner, handle, change, total, warnings); });
  }

  // For each set of parameters.
  void executeForEach(DamStmt& owner, const OdbcHandle& handle, const Change& change,
                      int64_t& total, std::vector<OdbcHandle::Diagnostics>& warnings) {
    handle.check(prepare(handle, change.text));
    const auto check = [&] { owner.checkCancelAndTimeout(); };
    const auto execute = [&] {
      return watch_.run(owner, handle, [&] { return odbc().Execute(handle); });
    };
    for (const std::vector<Value>& values : change.parameters) {
      check();
      const BoundParameters bound(handle, values, *dialect_);
      const SQLRETURN status = lockWait_.run(handle, execute, check);
      if (!handle.check(status)) continue;
      const bool warned = status == SQL_SUCCESS_WITH_INFO;
      const OdbcHandle::Diagnostics said =
          warned ? handle.diagnostics() : OdbcHandle::Diagnostics();
      SQLLEN rows = 0;
      handle.check(odbc().RowCount(handle, &rows));
      if (warned && rows <= 0 && dialect_->warnsOfFailures) handle.fail(said);
      if (warned && warnings.size() < kMostWarnings &&
          !std::ranges::count(warnings, said.text, &OdbcHandle::Diagnostics::text)) {
        warnings.push_back(said);
      }
      total += std::max<SQLLEN>(rows, 0);
    }
  }

  // MariaDB's driver doesn't list the places of a time's seconds, nor the size of a UUID, which it
  // lists as binary. It does describe them in a result.
  void addSizesOfResult(Name table, std::vector<CatalogRow>& rows) {
    const auto lacksSize = [](const CatalogRow& row) {
      const int64_t type = row.number(kDataType);
      return row.text(kSize).empty() ||
             ((type == SQL_TYPE_TIMESTAMP || type == SQL_TIMESTAMP) && row.text(kScale).empty());
    };
    if (dialect_->storesAnything || std::ranges::none_of(rows, lacksSize)) return;
    const OdbcHandle handle(SQL_HANDLE_STMT, name_, &*connection_);
    const std::u16string query = u"SELECT * FROM " + quotedForDatabase(table) + u" WHERE 1 = 0";
    const auto ask = [&] { return odbc().ExecDirectW(handle, argument(query), SQL_NTS); };
    if (!SQL_SUCCEEDED(describing(handle, ask))) return;
    for (const DescribedColumn& column : describedColumns(handle)) {
      const auto row = std::ranges::find_if(
          rows, [&](const CatalogRow& each) { return each.text(kColumnName) == column.name; });
      if (row == rows.end() || !lacksSize(*row)) continue;
      for (const auto& [field, number] : {std::pair<int, int64_t>{kDataType, column.type},
                                          {kSize, column.size},
                                          {kScale, column.scale}})
        row->values[field - 1] = toUtf16(std::to_string(number));
    }
  }

  // SQLColumns mostly doesn't say which column gets its numbers from the database.
  void noteNumbered(Name table, std::vector<CatalogColumn>& columns) {
    const auto isInteger = [](const CatalogColumn& each) { return engine::isInteger(each.type); };
    if (std::ranges::none_of(columns, isInteger)) return;
    if (!dialect_->askNumbered.empty()) {
      std::u16string text;
      for (const char16_t unit : table) text.append(unit == '\'' ? 2 : 1, unit);
      for (const CatalogRow& row : rowsOf(toUtf16(formatted(dialect_->askNumbered, text))))
        for (CatalogColumn& column : columns) column.isNumbered |= column.name == row.text(1);
      return;
    }
    const OdbcHandle handle(SQL_HANDLE_STMT, name_, &*connection_);
    const std::u16string query = u"SELECT * FROM " + quotedForDatabase(table) + u" WHERE 1 = 0";
    SQLSMALLINT count = 0;
    const auto ask = [&] {
      const SQLRETURN status = prepare(handle, query);
      return SQL_SUCCEEDED(status) ? odbc().NumResultCols(handle, &count) : status;
    };
    const SQLRETURN status = describing(handle, ask);
    failures_ += !SQL_SUCCEEDED(status);
    if (!SQL_SUCCEEDED(status) || static_cast<size_t>(count) != columns.size()) return;
    for (int number = 1; number <= count; ++number) {
      SQLLEN isNumbered = SQL_FALSE;
      odbc().ColAttributeW(handle, number, SQL_DESC_AUTO_UNIQUE_VALUE, nullptr, 0, nullptr,
                           &isNumbered);
      columns[number - 1].isNumbered = isNumbered == SQL_TRUE;
    }
  }

  // Makes `call`, an ODBC call on `handle`, for the statement for which tables are described, if
  // any. Even its catalog may let a database wait for whoever has locked a table: PostgreSQL to
  // show a column's default.
  template <class Call>
  SQLRETURN describing(const OdbcHandle& handle, Call call) {
    DamStmt* const asker = user_ ? user_->describedFor : nullptr;
    return lockWait_.run(
        handle, [&] { return asker ? watch_.run(*asker, handle, call) : call(); },
        [&] {
          if (asker) asker->checkCancelAndTimeout();
        });
  }

  template <class Ask>
  std::vector<CatalogRow> rowsAfter(Ask ask) {
    const OdbcHandle handle(SQL_HANDLE_STMT, name_, &*connection_);
    handle.check(describing(handle, [&] { return ask(handle); }));
    SQLSMALLINT count = 0;
    handle.check(odbc().NumResultCols(handle, &count));
    std::vector<CatalogRow> rows;
    std::string bytes;
    while (count > 0 && handle.check(odbc().Fetch(handle))) {
      CatalogRow& row = rows.emplace_back();
      for (int column = 1; column <= count; ++column) {
        std::u16string& text = row.values.emplace_back();
        const bool wide = !dialect_->exchangesUtf8;
        if (!readWhole(handle, column, cTypeOf(wide ? SQL_WVARCHAR : SQL_VARCHAR), bytes)) continue;
        if (!wide) {
          text = toUtf16(bytes);
          continue;
        }
        text.resize(bytes.size() / sizeof(char16_t));
        std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
      }
    }
    return rows;
  }

  std::vector<CatalogRow> rowsOf(const std::u16string& text) {
    return rowsAfter(
        [&](SQLHSTMT handle) { return odbc().ExecDirectW(handle, argument(text), SQL_NTS); });
  }

  // Calls a function that takes a catalog, a schema and a name; without a name, for all. Some take
  // them as patterns, so the rows of other names are dropped afterwards.
  template <class Function>
  std::vector<CatalogRow> catalog(Name name, Function function, int nameColumn = kName) {
    const std::u16string none;
    const auto text = [](Name given) { return given.empty() ? nullptr : argument(given); };
    const auto length = [](Name given) -> SQLSMALLINT { return given.empty() ? 0 : SQL_NTS; };
    Name catalogName = dialect_->schemaIsCatalog ? schema_ : none;
    Name schemaName = dialect_->schemaIsCatalog ? none : schema_;
    idleConnection();
    std::vector<CatalogRow> rows = rowsAfter([&](SQLHSTMT handle) {
      return function(handle, text(catalogName), length(catalogName), text(schemaName),
                      length(schemaName), text(name), length(name));
    });
    std::erase_if(rows, [&](const CatalogRow& row) {
      Name schema = row.text(dialect_->schemaIsCatalog ? kCatalog : kSchema);
      return (!name.empty() && row.text(nameColumn) != name) ||
             (!schema.empty() && !schema_.empty() && schema != schema_);
    });
    return rows;
  }

  const std::u16string name_;
  const DamConn* user_ = nullptr;
  OdbcHandle environment_;
  std::optional<OdbcHandle> connection_;
  CancelWatch watch_;
  LockWait lockWait_;
  const Dialect* dialect_ = &dialectOf({});
  bool takesAllTexts_ = true;
  int failures_ = 0;
  bool inTransaction_ = false;  // of a change, or of one that could not be ended
  std::u16string schema_;
};

}  // namespace

std::unique_ptr<DamDbIpInterface> makeOdbcDatabase(const std::u16string& name) {
  return std::make_unique<OdbcDatabase>(name);
}

}  // namespace engine
