// The executor of the six object tables. They differ only in their record and in the columns whose
// restrictions are passed on.
#include "engine/provider/catalog_queries.h"

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/search_object.h"
#include "engine/catalog/system_catalog.h"
#include "engine/provider/calls.h"
#include "engine/provider/owned_row.h"
#include "engine/types/conversion.h"
#include "platform/text.h"

namespace engine {
namespace {

// The fields whose restrictions are passed on, by their places in the record, for tables, columns,
// statistics, foreign keys, procedures and their columns. The first three are always qualifier,
// owner and name; a foreign key has them again for the referring table.
constexpr std::initializer_list<size_t> kRestrictedFields[] = {
    {0, 1, 2, 3}, {0, 1, 2, 3}, {0, 1, 2}, {0, 1, 2, 4, 5, 6}, {0, 1, 2}, {0, 1, 2, 3}};

// The texts by which clients ask for something other than the table's own objects.
struct FixedQuery {
  // The kind of the table that is queried. `kind` is what the providers are asked for in its place
  // when `text` occurs in the statement.
  int tableKind;
  int kind;
  std::u16string_view text;
};
// The first entry that fits wins. Each text is sought as it stands, so another case or spacing
// makes it an ordinary query. The last entry is only a piece of a condition: with it, a query on
// foreign keys asks for primary keys.
constexpr FixedQuery kFixedQueries[] = {
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_CATALOG,
     u"SELECT DISTINCT TABLE_QUALIFIER, NULL AS TABLE_OWNER, NULL AS TABLE_NAME, NULL AS "
     u"TABLE_TYPE, NULL AS REMARKS FROM LF_TABLES WHERE TABLE_QUALIFIER LIKE '%' ORDER BY "
     u"TABLE_QUALIFIER"},
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_CATALOG,
     u"SELECT DISTINCT TABLE_QUALIFIER as TABLE_CAT FROM LF_TABLES WHERE TABLE_QUALIFIER LIKE '%' "
     u"ORDER BY TABLE_CAT"},
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_SCHEMA,
     u"SELECT DISTINCT NULL AS TABLE_QUALIFIER, TABLE_OWNER, NULL AS TABLE_NAME, NULL AS "
     u"TABLE_TYPE, NULL AS REMARKS FROM LF_TABLES WHERE TABLE_OWNER LIKE '%' ORDER BY TABLE_OWNER"},
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_SCHEMA,
     u"SELECT DISTINCT TABLE_OWNER as TABLE_SCHEM FROM LF_TABLES WHERE TABLE_OWNER LIKE '%' ORDER "
     u"BY TABLE_SCHEM"},
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_TABLETYPE,
     u"SELECT DISTINCT NULL AS TABLE_QUALIFIER, NULL AS TABLE_OWNER, NULL AS TABLE_NAME, "
     u"TABLE_TYPE, NULL AS REMARKS FROM LF_TABLES WHERE TABLE_TYPE LIKE '%' ORDER BY TABLE_TYPE"},
    {DAMOBJ_TYPE_TABLE, DAMOBJ_TYPE_TABLETYPE,
     u"SELECT DISTINCT TABLE_TYPE FROM LF_TABLES WHERE TABLE_TYPE LIKE '%' ORDER BY TABLE_TYPE"},
    {DAMOBJ_TYPE_FKEY, DAMOBJ_TYPE_PKEY, u"FKTABLE_NAME is null"}};

// Gives the kind to ask the providers for, which is the table's own kind when no fixed text occurs
// in the statement.
int kindAskedFor(int tableKind, std::u16string_view sql) {
  for (const FixedQuery& query : kFixedQueries)
    if (query.tableKind == tableKind && sql.find(query.text) != sql.npos) return query.kind;
  // This only leaves a trace. The statement then lists tables like any other, and its DISTINCT
  // isn't dealt with here.
  if (tableKind == DAMOBJ_TYPE_TABLE && sql.find(u"SELECT DISTINCT") != sql.npos)
    TRACE(TM_DETAIL, "dam_schema_execute_table_obj() Did not match special catalogs query.");
  return tableKind;
}

bool holdsField(const SqlColNode& column, const ObjectField& field) {
  return platform::equalsIgnoreCase(platform::toUtf8(column.name), field.column);
}

// Nothing for null data and for numbers, which is not the same as an empty text. Narrow text is
// widened, so that restrictions have one form.
std::optional<std::u16string> textValue(const void* data, XoType type) {
  if (!data || !isText(type)) return std::nullopt;
  return isWideText(type) ? static_cast<const char16_t*>(data)
                          : platform::toUtf16(static_cast<const char*>(data));
}

// The one equality or LIKE that every wanted row meets in this column, if there is one.
std::optional<NameRestriction> getSchemaRestriction(SqlStmtNode& node, SqlColNode& column,
                                                    size_t field) {
  SqlCondList* list = dam_getRestrictionList(&node, &column);
  // A single condition holds for every wanted row, whether the list is joined by AND or by OR. Of
  // NAME = 'A' OR NAME = 'B', passing on the first alone would lose the rows of B.
  if (!list || list->conditions.size() != 1) return std::nullopt;
  int op = 0, type = 0, secondOp = 0, escapeType = 0;
  const void *data = nullptr, *escapeData = nullptr;
  if (dam_describeCond(dam_getFirstCond(&node, list), &op, &data, &type, &secondOp, &escapeData,
                       &escapeType) != DAM_SUCCESS)
    return std::nullopt;
  const auto value = textValue(data, type);
  if (!value) return std::nullopt;
  // The whole operator is compared, not one bit of it, so that an equality joined with another
  // comparison, as in >=, is not passed on as a plain one.
  if (op == SQL_OP_EQUAL) return NameRestriction{field, *value};
  // A LIKE without ESCAPE gets the backslash. An escape that isn't exactly one character gives no
  // restriction, and the statement's own conditions then do all the work.
  const std::u16string escape = textValue(escapeData, escapeType).value_or(u"\\");
  if (op != SQL_OP_LIKE || escape.size() != 1) return std::nullopt;
  return NameRestriction{field, *value, escape[0]};
}

// `kind` must be a table's own kind, from 1 to 6, as it is the place in kRestrictedFields plus
// one. Catalogs, schemas and the like have no entry there.
OwnedObject searchObjectOf(SqlStmtNode& node, int kind) {
  std::vector<NameRestriction> restrictions;
  for (const size_t field : kRestrictedFields[kind - 1]) {
    for (SqlColNode* column : node.resultTable->ownColumns) {
      if (!holdsField(*column, layoutOf(kind)->fields[field])) continue;
      // Leaving a restriction out is harmless, as it only brings more objects for RowWriter to
      // reject. One that is too narrow would lose rows for good.
      if (auto restriction = getSchemaRestriction(node, *column, field))
        restrictions.push_back(*restriction);
    }
  }
  return makeSearchObject(node.run->callTree(), kind, restrictions,
                          node.hstmt->connection.properties.supportSchemaSearchPattern);
}

// Turns each object into a row while the provider is still adding others. The columns are matched
// with the record's fields once, in the constructor, so that `take` only has to go through the
// cells.
class RowWriter final : public ObjectSink {
 public:
  RowWriter(SqlStmtNode& node, int kind) : node_(node), layout_(*layoutOf(kind)) {
    const bool hidesOwners = node.hstmt->connection.settings().config.catalogHideQualifierOwner;
    for (const SqlColNode* column : node.resultTable->ownColumns) {
      const auto field = std::ranges::find_if(
          layout_.fields, [&](auto& each) { return holdsField(*column, each); });
      // A column that the record lacks fails the statement here, before a provider is asked.
      if (field == layout_.fields.end()) fail(Message::MissingSchemaColumn);
      // Fields 4 and 5 of a foreign key become 0 and 1, which lie before the name at 2 and are
      // hidden with them. Field 6, the referring table's name, becomes 2 and stays visible.
      size_t place = field - layout_.fields.begin();
      // The qualifier and the owner of the referring table are hidden too.
      if (kind == DAMOBJ_TYPE_FKEY && place >= kReferringQualifierField)
        place -= kReferringQualifierField;
      // A hidden column keeps its cell, without a field, so that its slot is still set, to null.
      cells_.push_back({hidesOwners && place < kNameField ? nullptr : &*field, column->type.code,
                        node.resultTable->slotOf(*column)});
    }
  }

  int take(const DamObj& object) override {
    // Layouts are compared, not kinds: a query on tables may have asked for catalogs, schemas or
    // table types, and their objects pass if they use the same record.
    if (layoutOf(object.kind) != &layout_)
      failWithText(Message::General, formatted("Invalid Object Type:%d", object.kind));
    node_.hstmt->checkAbortAfterWait();
    OwnedRow row = newOwnedRow(*node_.run);
    for (const Cell& cell : cells_) {
      // The memory of a conversion is given back after each cell, so it doesn't grow with the
      // number of objects.
      const Arena::Scope scope(scratch_);
      row->set(cell.slot, convert(valueOf(object, cell), cell.type, scratch_));
    }
    // The conditions can be tested only when all cells are set. A rejected object is still a
    // success for the provider, which must go on with the next.
    if (!node_.run->isTargetRow(*row)) return DAM_SUCCESS;
    addToResult(std::move(row));
    ++rows_;
    return DAM_SUCCESS;
  }

  int64_t rows() const { return rows_; }

 private:
  struct Cell {
    const ObjectField* field;  // null: hidden
    XoType type;
    int slot;
  };

  static Value valueOf(const DamObj& object, const Cell& cell) {
    // A hidden cell gets an empty value, which passes the tests for text and ends as null at the
    // test for a number.
    const FieldValue value = cell.field ? getField(object, *cell.field) : FieldValue();
    if (value.wide) return Value::ofText(textOf(value.wide));
    if (value.narrow) return Value::ofText(textOf(value.narrow));
    if (!value.hasNumber) return Value::null(cell.type);
    // The field can't be null here, as a hidden cell has no number and has returned above.
    return Value::ofInteger(cell.field->isDataType() ? odbc3Type(value.number) : value.number);
  }

  SqlStmtNode& node_;
  const ObjectLayout& layout_;
  std::vector<Cell> cells_;
  Arena scratch_;
  int64_t rows_ = 0;
};

// All refusals of the entry itself go under one number.
template <class... Arguments>
[[noreturn]] void refuse(Message message, const Arguments&... arguments) {
  // The particular message is filled in first and then becomes the text of the general one. As
  // this never returns, the search through the kinds in executeSchemaQuery ends at the last of
  // them.
  failWithText(Message::CannotHandleTable, formatted(damdrv_getErrorString(message), arguments...));
}

}  // namespace

// `rows` is set only by a SELECT that succeeds; the calls that return early leave it as it was.
int executeSchemaQuery(SqlStmtNode& node, int statementType, const SqlColNode* searchColumn,
                       int64_t& rows) {
  TRACE(TM_CALL, "dam_schema_execute() called.");
  const std::string table = platform::toUtf8(node.tables.front()->name);
  int tableKind = DAMOBJ_TYPE_TABLE;
  // Tries the kinds one after the other until the name of the system table fits, which needs their
  // numbers to be consecutive.
  while (!sameName(table, schemaFile("", tableKind).systemTable))
    if (++tableKind > DAMOBJ_TYPE_PROC_COLUMN) refuse(Message::CannotHandleTable, table);
  // FETCH, CLOSE, and the start and end of a query: all rows came with the SELECT.
  if (statementType >= DAM_FETCH && statementType <= DAM_END_QUERY) return tableKind;
  // The refusals come after the early return, so that a FETCH or CLOSE is not refused for its
  // search column or its type.
  if (searchColumn) refuse(Message::CannotHandleSearchColumn);
  if (statementType != DAM_SELECT) refuse(Message::SchemaTableStatementType, statementType);

  RowWriter writer(node, tableKind);
  DamObjList list;
  // With a sink, the objects reach `take` during the call below. The writer must therefore outlive
  // that call.
  list.sink = &writer;
  const int kind = kindAskedFor(tableKind, node.hstmt->text);
  // Primary keys are restricted through the columns of the foreign key table, hence `tableKind`
  // and not `kind`. The other special kinds are asked for without a search object.
  const OwnedObject search =
      kind == tableKind || kind == DAMOBJ_TYPE_PKEY ? searchObjectOf(node, tableKind) : nullptr;
  callProviderSchema(*node.hstmt, node.run->callTree(), kind, list, search.get());
  rows = writer.rows();
  TRACE(TM_INFORMATION,
        "dam_schema_execute() IP schema function finished processing. ResultRows=%d.", rows);
  // The kind of the table is returned even if the providers were asked for another, such as
  // catalogs.
  return tableKind;
}

}  // namespace engine
