// The stages of a catalog function.
#include "odbc/framework/catalog/call.h"

#include <algorithm>
#include <set>

#include "odbc/framework/catalog/result.h"
#include "odbc/framework/catalog/row_rules.h"

namespace odbc {
namespace {

bool namesOneThing(const CatalogRequest::SearchName& name) {
  return name.identifier && name.identifier->find_first_of(u"%_") == std::u16string::npos;
}

// Whether a name can stand in a statement without quotes and still be nothing but a name.
bool isPlainName(std::u16string_view name) {
  return std::all_of(name.begin(), name.end(), [](char16_t unit) {
    return kvIsAlnum(unit) || std::u16string_view(u"_.$#@").find(unit) != std::u16string_view::npos;
  });
}

}  // namespace

bool CatalogCall::pending() const { return statement_.asyncPending; }

bool CatalogCall::run() {
  do {
    if (!step()) return false;
  } while (stage_ != Stage::kDone && !pending());
  return true;
}

bool CatalogCall::step() {
  switch (stage_) {
    case Stage::kStart: return start();
    case Stage::kAsk: return ask();
    case Stage::kRead: return read();
    case Stage::kListTables: return listTables();
    case Stage::kPrepare: return prepareTable();
    case Stage::kDescribe: return describeTable();
    case Stage::kIndexes: return readIndexes();
    case Stage::kColumns: return readColumns();
    case Stage::kDone: break;
  }
  return true;
}

bool CatalogCall::finish(bool filter) {
  completeCatalogRows(statement_.connection, rules_, request_, filter, rows_);
  stage_ = Stage::kDone;
  return true;
}

// ---- Asking the driver ----

bool CatalogCall::start() {
  BaseConnection& connection = statement_.connection;
  if (request_.kind == CatalogKind::kTypeInfo) {
    if (!statement_.loadTypeInfo(request_.sqlType)) return false;
    if (pending()) return true;
    if (!connection.typeTable.empty()) {
      rows_ = rowsOfTypeTable(connection, request_.sqlType);
      return finish();
    }
  }
  if (request_.kind == CatalogKind::kSpecialColumns &&
      connection.uses(Workaround::kComputeRowIdentifier)) {
    return startRowIdentifier();
  }
  setCatalogColumns(
      statement_, request_.kind,
      connection.wideDriverHooks ? kCodePageUtf16Le : statement_.encodings.narrowEncoding());
  stage_ = Stage::kAsk;
  return connection.wideDriverHooks || makeNarrowRequest();
}

bool CatalogCall::makeNarrowRequest() {
  const auto convert = [this](const std::optional<std::u16string>& wide,
                              std::optional<std::string>& narrow) {
    return !wide || statement_.connection.wideToAppString(*wide, narrow.emplace());
  };
  static_cast<CatalogOptions&>(narrowRequest_) = request_;
  const auto wide = request_.names();
  const auto narrow = narrowRequest_.names();
  for (size_t i = 0; i < wide.size(); ++i) {
    if (!convert(wide[i]->identifier, narrow[i]->identifier) ||
        !convert(wide[i]->pattern, narrow[i]->pattern)) {
      return false;
    }
  }
  return convert(request_.tableTypes, narrowRequest_.tableTypes);
}

bool CatalogCall::ask() {
  if (statement_.connection.wideDriverHooks) {
    if (!statement_.driverCatalog(request_)) return false;
  } else {
    if (!statement_.driverCatalogNarrow(narrowRequest_)) return false;
    static_cast<CatalogOptions&>(request_) = narrowRequest_;
  }
  if (pending()) return true;
  if (request_.kind == CatalogKind::kSpecialColumns && request_.declined)
    return startRowIdentifier();
  if (request_.tablesMode == TablesMode::kTableTypes && request_.tableTypeMarks != 0) {
    rows_ = rowsOfTableTypes(request_.tableTypeMarks);
    return afterDriverRows();
  }
  stage_ = Stage::kRead;
  return true;
}

bool CatalogCall::read() {
  bool endOfData = false;
  if (!statement_.fetchRowset(endOfData)) return false;
  return pending() || (endOfData ? afterDriverRows() : readRow());
}

bool CatalogCall::readRow() {
  CatalogRow& row = rows_.emplace_back(request_.kind);
  std::optional<std::string> bytes;
  int number = 0;
  for (const CatalogColumn& column : catalogColumns(request_.kind)) {
    CatalogValue& value = row[++number];
    if (column.source == CatalogColumn::kNotRead) continue;
    const bool isText = isCharacterType(column.sqlType);
    if (!statement_.readWholeValue(number, isText ? SQL_C_WCHAR : SQL_C_SLONG, bytes)) return false;
    if (!bytes) {
      if (column.source == CatalogColumn::kZeroForNull) value = 0;
    } else if (isText) {
      std::u16string& text = value.emplace<std::u16string>(bytes->size() / 2, u'\0');
      bytes->copy(reinterpret_cast<char*>(text.data()), 2 * text.size());
    } else {
      value = loadValue<int32_t>(bytes->data());
    }
  }
  return true;
}

bool CatalogCall::afterDriverRows() {
  if (!statement_.closeDriverResult(false)) return false;
  if (request_.kind != CatalogKind::kColumns) return finish();
  const std::optional<bool> isFinal = areColumnsFinal();
  if (!isFinal) return false;
  if (*isFinal) return finish();
  if (spellsEnumeration) return finish(/*filter=*/false);
  stage_ = Stage::kListTables;
  return true;
}

bool CatalogCall::runNested(CatalogKind kind, CatalogRows& rows) {
  if (!nested_) {
    CatalogRequest request;
    request.kind = kind;
    request.nested = true;
    request.unique = SQL_INDEX_UNIQUE;
    request.catalog = request_.catalog;
    request.schema = request_.schema;
    request.object = request_.object;
    if (kind == CatalogKind::kTables) rules_.addLiteralPattern(request.catalog);
    if (kind == CatalogKind::kColumns) {
      rules_.addLiteralPattern(request.schema);
      rules_.addLiteralPattern(request.object);
    }
    nested_ = std::make_unique<CatalogCall>(statement_, rules_, std::move(request));
  }
  if (!nested_->run()) return false;
  if (!pending()) rows = std::exchange(nested_, nullptr)->takeRows();
  return true;
}

// ---- SQLColumns by describing each table ----

// A driver may know the columns of only some tables. Its rows are the whole answer if it says that
// they always are, or if it has found the one table that the arguments can mean. Nothing on
// failure.
std::optional<bool> CatalogCall::areColumnsFinal() const {
  if (statement_.connection.driverColumnsComplete) return true;
  if (rows_.empty() || !namesOneThing(request_.object)) return false;
  const auto schemaLength = rules_.maximumLength(NameLevel::kSchema);
  if (!schemaLength) return std::nullopt;
  return *schemaLength == 0 || namesOneThing(request_.schema);
}

bool CatalogCall::listTables() {
  if (!runNested(CatalogKind::kTables, nestedRows_)) return false;
  if (pending()) return true;
  const auto nameOf = [](const CatalogRow& row) {
    return std::array{row.textOrEmpty(column::kCatalog), row.textOrEmpty(column::kSchema),
                      row.textOrEmpty(column::kObject)};
  };
  std::set<std::array<std::u16string_view, 3>> delivered;
  for (const CatalogRow& row : rows_) delivered.insert(nameOf(row));
  std::erase_if(nestedRows_,
                [&](const CatalogRow& table) { return delivered.contains(nameOf(table)); });
  stage_ = Stage::kPrepare;
  return true;
}

// Leaves `select_` empty for a table whose name cannot be written safely.
bool CatalogCall::composeSelect(const CatalogRow& table) {
  bool isSafe = true;
  const auto part = [&](int column) {
    const std::u16string_view name = table.textOrEmpty(column);
    if (rules_.quote()) return kvStrQuoteW(name, rules_.quote());
    isSafe &= isPlainName(name);
    return std::u16string(name);
  };
  std::u16string name = part(column::kObject);
  if (!table.textOrEmpty(column::kSchema).empty()) name = part(column::kSchema) + u'.' + name;
  if (!table.textOrEmpty(column::kCatalog).empty()) {
    InfoValue separator;
    const auto location = statement_.connection.infoNumber(SQL_CATALOG_LOCATION);
    if (!location || !statement_.connection.getInfoValue(SQL_CATALOG_NAME_SEPARATOR, separator)) {
      return false;
    }
    if (*location == SQL_CL_START) name = part(column::kCatalog) + separator.text + name;
    if (*location == SQL_CL_END) name += separator.text + part(column::kCatalog);
  }
  select_ = isSafe ? u"SELECT * FROM " + name : u"";
  return true;
}

bool CatalogCall::prepareTable() {
  if (!pending()) {
    if (tableIndex_ == nestedRows_.size()) return finish();
    if (!composeSelect(nestedRows_[tableIndex_])) return false;
    diagnosticsBefore_ = statement_.diagnostics.size();
    statement_.resetResultColumns();
    statement_.statementKind = StatementKind::kPrepared;
  }
  // A table that cannot be read is left out in silence. Only a cancel ends the whole function.
  if (select_.empty() || !statement_.prepareCore(select_)) {
    statement_.asyncPending = false;
    if (statement_.cancelRequested ||
        statement_.diagnostics.hasStateSince(diagnosticsBefore_, u"HY008")) {
      return false;
    }
    statement_.diagnostics.truncate(diagnosticsBefore_);
    return leaveTable();
  }
  if (!pending()) stage_ = Stage::kDescribe;
  return true;
}

bool CatalogCall::describeTable() {
  if (!statement_.describeOnDemand()) return false;
  if (pending()) return true;
  for (int number = 1; number <= statement_.visibleColumnCount(); ++number) {
    rows_.push_back(
        rowOfDescribedColumn(nestedRows_[tableIndex_], statement_.ird->record(number), number));
  }
  return leaveTable();
}

bool CatalogCall::leaveTable() {
  ++tableIndex_;
  stage_ = Stage::kPrepare;
  if (!statement_.resetForExecute()) return false;
  statement_.statementKind = StatementKind::kCatalog;
  return true;
}

// ---- The best row identifier from the indexes ----

bool CatalogCall::startRowIdentifier() {
  if (request_.identifierType == SQL_ROWVER) return finish();
  stage_ = Stage::kIndexes;
  return true;
}

bool CatalogCall::readIndexes() {
  if (!runNested(CatalogKind::kStatistics, nestedRows_)) return false;
  if (pending()) return true;
  const auto isIndex = [](const CatalogRow& row) { return !row.isNull(column::kIndexName); };
  if (std::none_of(nestedRows_.begin(), nestedRows_.end(), isIndex)) return finish();
  stage_ = Stage::kColumns;
  return true;
}

bool CatalogCall::readColumns() {
  CatalogRows columns;
  if (!runNested(CatalogKind::kColumns, columns)) return false;
  if (pending()) return true;
  rows_ = chooseRowIdentifier(nestedRows_, columns, request_.nullable == SQL_NULLABLE);
  return finish();
}

}  // namespace odbc
