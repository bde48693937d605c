// A driver whose results are written out as text, for the tests and measurements of the catalog
// functions and the XML save. A row is its values with "|" between them; "~", and a value that is
// left off the end, is NULL. It is used as C++ objects, without a driver manager.
#pragma once

#include <map>

#include "odbc/framework/statement/statement.h"
#include "platform/text.h"

namespace odbc::scripted {

using Rows = std::vector<std::string>;

// Stands in for a data source by answering the framework's driver hooks from a Script in memory.
// Session opens a Connection, which is also the Script, and creates a Statement that refers to it.
// A catalog request or a query is noted in the script and selects a list of text rows; moveTo
// splits one of them into values, and getColumnData passes these to the framework's conversion.
// Scripted rows must stay in place while a result is open, since the statement only points to
// them.
struct Column {
  std::u16string name;
  SQLSMALLINT type;
  int size = 0;
  SQLSMALLINT scale = 0;
  SQLSMALLINT nullable = SQL_NULLABLE;
  bool isUnsigned = false;
};

struct Query {
  std::vector<Column> columns;
  Rows rows;  // a row "deleted" or "broken" has that status
};

struct Script {
  std::map<CatalogKind, Rows> catalog;   // a function that isn't here is left to the default
  std::map<std::string, Query> queries;  // by their exact text
  std::vector<std::string> requests;     // what the driver has been asked
  unsigned tableTypes = 0;               // the marks that it announces
  bool slow = false;                     // every hook is left pending once
};

// Catalog functions and queries both end by setting rows_ and row_, so fetching works the same way
// for either.
class Statement : public BaseStatement {
 public:
  Statement(BaseConnection& connection, Script& script)
      : BaseStatement(connection), script_(script) {}

  bool driverCatalog(CatalogRequest& request) override {
    return script_.catalog.contains(request.kind) ? open(request)
                                                  : BaseStatement::driverCatalog(request);
  }
  // Takes the same path as the wide hook; only the "narrow:" in the noted request tells them
  // apart.
  bool driverCatalogNarrow(NarrowCatalogRequest& request) override {
    return script_.catalog.contains(request.kind) ? open(request)
                                                  : BaseStatement::driverCatalogNarrow(request);
  }
  bool prepareText(BaseSqlStringW& text) override {
    return prepareQuery(platform::toUtf8(text.text));
  }
  bool prepareParsed(BaseSqlString& text) override { return prepareQuery(text.text); }
  bool executeStatement() override { return true; }
  bool setParameterValue(SQLUSMALLINT, const void*, SQLLEN, ValuePiece) override { return true; }
  bool driverRowCount(SQLLEN& count) override {
    // -1 is ODBC's value for a row count that isn't known.
    count = -1;
    return true;
  }
  bool closeDriverResult(bool) override {
    // Only the pointer goes; the script keeps the rows for the next request. Nothing may be
    // fetched until another result is opened, because moveTo dereferences rows_.
    rows_ = nullptr;
    return true;
  }

  bool fetchRowset(bool& endOfData) override {
    // While the call is pending, neither the row nor endOfData changes, so the repeated call does
    // the whole work.
    if (!waits()) endOfData = !moveTo(row_ + 1);
    return true;
  }
  bool fetchRowAt(SQLLEN row, SQLUSMALLINT& status, bool) override {
    // An ordinary row leaves the status as the caller set it. The hook succeeds even for a missing
    // or "broken" row, whose condition shows in the status alone.
    if (!moveTo(row)) {
      status = SQL_ROW_NOROW;
    } else if (values_[0] == "deleted" || values_[0] == "broken") {
      status = values_[0] == "deleted" ? SQL_ROW_DELETED : SQL_ROW_ERROR;
    }
    return true;
  }
  bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) override {
    // Columns count from 1. The size is tested first, so a short row never reads past its values.
    if (column > values_.size() || values_[column - 1] == "~") {
      return convertColumnValue(column, cType, output, nullptr, SQL_NULL_DATA,
                                BaseValueKind::kChar);
    }
    const std::string& value = values_[column - 1];
    // Approximate types go through a double, so their text has to be a number: std::stod throws
    // otherwise. Other values are handed over as text.
    if (isApproximateType(ird->record(column).type)) {
      const double number = std::stod(value);
      return convertColumnValue(column, cType, output, &number, sizeof number,
                                BaseValueKind::kDouble);
    }
    return convertColumnValue(column, cType, output, value.data(), value.size(),
                              BaseValueKind::kChar);
  }

 private:
  // With `slow`, the first call sets asyncPending and returns true, and the second clears it and
  // returns false. A hook must ask before it does anything else, or it would note its request
  // twice. Without `slow` the answer is always false.
  bool waits() { return asyncPending = script_.slow && !asyncPending; }

  // The prefix lets a test see that the names arrived as narrow text.
  static std::string shown(const std::string& text) { return "narrow:" + text; }
  static std::string shown(const std::u16string& text) { return platform::toUtf8(text); }

  // Notes each name as identifier=pattern.
  template <typename Char>
  bool open(BasicCatalogRequest<Char>& request) {
    if (waits()) return true;
    std::string noted = std::to_string(static_cast<int>(request.kind));
    for (const auto* name : request.names()) {
      // The identifier "a_b" with the pattern "a\_b" is noted as " a_b=a\_b"; an unset name leaves
      // no trace.
      if (name->identifier) noted += " " + shown(*name->identifier);
      if (name->pattern) noted += "=" + shown(*name->pattern);
    }
    if (request.tableTypeMarks) noted += " marks " + std::to_string(request.tableTypeMarks);
    script_.requests.push_back(noted);
    // The marks of the request have been noted by now, since the same field carries the answer
    // back.
    if (request.tablesMode == TablesMode::kTableTypes) request.tableTypeMarks = script_.tableTypes;
    // The script's text is UTF-8, whatever encoding the columns were described with.
    for (int column = 1; column <= resultColumnCount(); ++column)
      ird->record(column).encoding = kCodePageUtf8;
    rows_ = &script_.catalog[request.kind];
    // Before the first row, so that the first fetch moves to row 1.
    row_ = 0;
    return true;
  }

  bool prepareQuery(const std::string& text) {
    if (waits()) return true;
    // Noted before the lookup, so a query that the script doesn't know is recorded too.
    script_.requests.push_back(text);
    // Also keeps the operator[] below from adding an empty query under this text.
    if (!script_.queries.contains(text)) return postFailure(SqlState::k42S02);
    const Query& query = script_.queries[text];
    setResultColumns(query.columns.size());
    int number = 0;
    for (const Column& column : query.columns) {
      BaseIRDRecord& record = ird->record(++number);
      record.setType(column.type);
      record.name = column.name;
      record.length = record.precision = column.size;
      record.scale = column.scale;
      record.nullable = column.nullable;
      record.isUnsigned = column.isUnsigned;
    }
    rows_ = &query.rows;
    row_ = 0;
    return true;
  }

  bool moveTo(SQLLEN row) {
    // A refused row leaves row_ and values_ alone, so fetching again after the end reports the end
    // again.
    if (row < 1 || row > std::ssize(*rows_)) return false;
    // Starting with one empty value means that even an empty line has a values_[0], which
    // fetchRowAt reads.
    values_.assign(1, {});
    for (const char unit : (*rows_)[(row_ = row) - 1]) {
      // Each "|" opens a new value: "7|~|" gives "7", "~" and an empty string.
      unit == '|' ? values_.emplace_back() : values_.back() += unit;
    }
    return true;
  }

  Script& script_;
  // Points into the script and owns nothing; null when no result is open.
  const Rows* rows_ = nullptr;
  SQLLEN row_ = 0;
  std::vector<std::string> values_;
};

class Connection : public BaseConnection, public Script {
 public:
  explicit Connection(BaseEnv& environment) : BaseConnection(environment) {
    wideDriverHooks = wideResultTypes = driverColumnsComplete = true;
    // Members are initialized before this body runs, so the table is already filled although it is
    // declared further down.
    infoTables = {information};
  }
  std::unique_ptr<BaseStatement> createStatement() override {
    // The object is passed twice, once as the connection and once as the script.
    return std::make_unique<Statement>(*this, *this);
  }
  std::u16string getDriverName() override { return u"scripted"; }
  bool openDriverConnection() override { return true; }
  bool closeDriverConnection() override { return true; }
  // Leaves the text untouched, so that a query is found under exactly the text that the test
  // wrote.
  bool translateEscapes(std::u16string&, EscapeMode, EscapeSummary&) override { return true; }

  // Lets a test change an answer before it is asked for. The type must be one that `information`
  // lists, since the result of the search is dereferenced directly.
  InfoRow& info(uint16_t type) { return *std::ranges::find(information, type, &InfoRow::type); }

  // The limits of 8 make a nine-letter schema, table or column name fail the length check, while
  // the 0 for catalogs sets no limit.
  InfoRow information[12] = {{SQL_DBMS_NAME, InfoKind::kText, 0, u"Scripted"},
                             {SQL_DEFAULT_TXN_ISOLATION, InfoKind::kInteger},
                             {SQL_NEED_LONG_DATA_LEN, InfoKind::kText, 0, u"N"},
                             {SQL_DATA_SOURCE_READ_ONLY, InfoKind::kText, 0, u"Y"},
                             {SQL_STATIC_CURSOR_ATTRIBUTES1, InfoKind::kInteger,
                              SQL_CA1_NEXT | SQL_CA1_ABSOLUTE | SQL_CA1_RELATIVE},
                             {SQL_IDENTIFIER_QUOTE_CHAR, InfoKind::kText, 0, u"\""},
                             {SQL_CATALOG_NAME_SEPARATOR, InfoKind::kText, 0, u"."},
                             {SQL_CATALOG_LOCATION, InfoKind::kSmallInt, SQL_CL_START},
                             {SQL_MAX_CATALOG_NAME_LEN, InfoKind::kSmallInt, 0},
                             {SQL_MAX_SCHEMA_NAME_LEN, InfoKind::kSmallInt, 8},
                             {SQL_MAX_TABLE_NAME_LEN, InfoKind::kSmallInt, 8},
                             {SQL_MAX_COLUMN_NAME_LEN, InfoKind::kSmallInt, 8}};
};

// An open connection with one statement.
class Session : public Driver {
 public:
  Session() {
    KvErrorScope scope(connection.diagnostics);
    // A session that can't connect would make every later result meaningless, so the program stops
    // here.
    if (!connection.completeConnect()) std::abort();
    statement = connection.newStatement();
  }
  // The connection is a member of the session, so there is none to create on request.
  std::unique_ptr<BaseConnection> createConnection(BaseEnv&) override { return nullptr; }

  // The state of the statement's first diagnostic.
  std::string state() const {
    return statement->diagnostics.empty()
               ? ""
               : platform::toUtf8(stateOf(*statement->diagnostics.at(0)));
  }

  // The order of these members matters: each refers to the one before it, and destruction runs
  // backwards, so the statement goes first and the environment last.
  BaseEnv environment{*this};
  Connection connection{environment};
  std::unique_ptr<BaseStatement> statement;
};

}  // namespace odbc::scripted
