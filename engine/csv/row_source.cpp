// Building and testing rows, with the rules of the system tables.
#include "engine/csv/row_source.h"

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/system_catalog.h"
#include "engine/eval/evaluator.h"
#include "engine/storage/store_access.h"
#include "engine/tree/walk.h"

namespace engine {

// Only UPDATE and DELETE on ordinary tables can get the quick test; a system table gets rules of
// its own instead. columns_ starts in the order of ownColumns, and filterBy() may reorder it
// later.
RowSource::RowSource(SqlStmtNode& node, const DataTable& table)
    : node_(node), run_(*node.run), values_(table.fieldCount()) {
  for (const SqlColNode* column : node.resultTable->ownColumns)
    columns_.push_back(table.describe(*column, node.resultTable->slotOf(*column)));
  traceColumnInfo(columns_);
  if (node.tables.front()->flags & kTableSystem) {
    prepareForSystemTable(table);
  } else if (!node.isQuery() && takesDirectRoad(node.hstmt->connection)) {
    prepareQuickTest(table);
  }
}

// Most rows are not the ones that an UPDATE or DELETE wants. They are told apart without making a
// row for the engine, unless somebody wants to see how each of them fares.
void RowSource::prepareQuickTest(const DataTable& table) {
  // Without a condition there is nothing to test early, and a condition with a nested statement is
  // left to the full test.
  if (!node_.where || !nodesOf<SqlStmtNode>(node_.where).empty() || tracing(kRecordTraceLevels) ||
      verbose(kVerboseEvaluation)) {
    return;
  }
  const SqlResultTable& layout = *node_.resultTable;
  for (const SqlColNode* column : layout.ownColumns) {
    if (column->usage & kUsedInCondition)
      tested_.push_back(table.describe(*column, layout.slotOf(*column)));
  }
  testedRow_.emplace(layout);
}

// A text in the line ends with the quote behind it, which makes room for a terminator meanwhile.
bool RowSource::failsQuickTest() {
  struct Terminated {
    // Runs on every way out, also when holds() throws. Without it updateRows() would copy zeros
    // from the line in place of quotes.
    ~Terminated() {
      for (char* end : ends) *end = '"';
    }
    std::vector<char*>& ends;
  } terminated{fieldEnds_};
  fieldEnds_.clear();
  for (const CsvColumnInfo& column : tested_) {
    const RawField& field = values_.fieldOf(column);
    (*testedRow_)->cells()[column.slot] = values_.valueOf(column, field);
    char* const end = const_cast<char*>(field.start) + field.size;
    fieldEnds_.push_back(end);
  }
  // Written only after all tested fields have been found and converted, so that neither step meets
  // a changed line. For the field "ab" the closing quote is 0 during holds() and a quote again
  // after it.
  for (char* end : fieldEnds_) *end = 0;
  return !node_.hstmt->evaluator->holds(node_.where, &**testedRow_);
}

void RowSource::prepareForSystemTable(const DataTable& table) {
  const SqlTableNode& system = *node_.tables.front();
  auto is = [&](std::u16string_view name) { return sameName(system.name, name); };
  auto column = [&](std::u16string_view name) {
    return system.columns.find([&](const SqlColNode* each) { return sameName(each->name, name); });
  };
  auto described = [&](std::u16string_view name) -> std::optional<CsvColumnInfo> {
    const SqlColNode* found = column(name);
    return found ? std::optional(table.describe(*found)) : std::nullopt;
  };
  // The rules below shape what a query is shown. An UPDATE or DELETE works on the lines as they
  // are stored.
  if (!node_.isQuery()) return;
  if (is(u"LF_COLUMNS") || is(u"LF_PROCCOLUMNS")) dataTypeColumn_ = column(u"DATA_TYPE");
  if (is(u"LF_STATISTICS")) indexType_ = described(u"LF_TYPE");
  // With a dynamic schema the engine lists the system tables itself.
  if (node_.hstmt->connection.properties.dynamicSchema) tableName_ = described(u"TABLE_NAME");
}

void RowSource::filterBy(const SqlIndex* index, const SqlSetOfCondLists& conditions) {
  // Columns of the index move to the front, and both groups keep their order: A, B, C, D with an
  // index on C and A become A, C, B, D, and the count is 2. Without an index all columns are in
  // front, so that conditions on any of them can be tested.
  const auto others = std::ranges::stable_partition(columns_, [&](const CsvColumnInfo& info) {
    return !index || index->find([&](const SqlIndexCol* each) {
      return each->columnNumber == info.column->columnNumber;
    });
  });
  indexColumnCount_ = others.begin() - columns_.begin();
  // Only the address is kept, so the set must outlive the pass.
  indexConditions_ = &conditions;
}

bool RowSource::isHidden() {
  auto read = [&](const CsvColumnInfo& column) {
    return values_.valueOf(column, values_.fieldOf(column));
  };
  if (indexType_ && read(*indexType_).integer == DAM_INDEX_QUERY_OPTIMIZATION) {
    TRACE(TM_INFORMATION,
          "db3_build_row() Ignoring LF_STATISTICS record of type DAM_INDEX_QUERY_OPTIMIZATION.");
    return true;
  }
  if (!tableName_) return false;
  const Value name = read(*tableName_);
  return name.isLiteral() && isWideText(name.type) && isSystemTableName(false, name.wideText());
}

void RowSource::fill(SqlRow& row, std::span<const CsvColumnInfo> columns) {
  if (tracing(kRecordTraceLevels)) traceValues(columns);
  for (const CsvColumnInfo& column : columns) {
    Value value = values_.valueOf(column, values_.fieldOf(column));
    // Applies to the DATA_TYPE column alone, and only to the row handed on; the file keeps its
    // code.
    if (dataTypeColumn_ && column.column->columnNumber == dataTypeColumn_->columnNumber &&
        isInteger(value.type))
      value.integer = odbc3Type(value.integer);
    row.set(column.slot, value);
  }
}

// Tests run from cheap to dear: hidden lines, the quick test, the index conditions on a partly
// filled row, then the full condition. The early ones can only turn a row down, and isTargetRow()
// has the last word. Null means not wanted.
OwnedRow RowSource::wantedRow(std::string_view line) {
  node_.hstmt->checkAbort();
  if (tracing(kRecordTraceLevels)) traceRecord(line);
  values_.start(line);
  if (isHidden() || (testedRow_ && failsQuickTest())) return nullptr;

  OwnedRow row = newOwnedRow(run_);
  auto satisfies = [&](const SqlCondList* list) { return run_.satisfies(*row, *list); };
  fill(*row, std::span(columns_).first(indexColumnCount_));
  // The lists are alternatives, so one that holds is enough. With an index, the columns outside it
  // are not filled in yet.
  if (indexConditions_ && std::ranges::none_of(indexConditions_->lists, satisfies)) return nullptr;
  fill(*row, std::span(columns_).subspan(indexColumnCount_));

  if (reported_) {
    printProgress("TargetRow is being validated against conditionLists\n");
    for (int i = 0; i < reported_->lists.size(); ++i)
      printProgress("CondList%d. TargetRow Status=%d\n", i + 1, satisfies(reported_->lists[i]));
  }
  if (!run_.isTargetRow(*row)) return nullptr;
  return row;
}

}  // namespace engine
