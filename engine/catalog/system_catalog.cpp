// The system tables and their columns, handed out as schema objects.
#include "engine/catalog/system_catalog.h"

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/tree/schema/object_fields.h"
#include "engine/types/xo_types.h"

namespace engine {
namespace {

struct SystemTable {
  const char16_t* name;
  const char16_t* remarks;
};
constexpr SystemTable kTables[] = {
#include "engine/catalog/system_tables.inc"
};
// A row added to or lost from the included list stops the build here until the count is adapted
// too.
static_assert(std::size(kTables) == 9);

struct SystemColumn {
  const char16_t* table;
  const char16_t* name;
  const char16_t* typeName;
  int type, length, precision, nullable;
  bool isKey;
  const char16_t* remarks;
};
constexpr SystemColumn kColumns[] = {
#include "engine/catalog/system_columns.inc"
};
static_assert(std::size(kColumns) == 99);

// DAM_COLUMN_IGNORES_CASE and DAM_COLUMN_IGNORES_CASE_IN_LIKE, as the text of `lf_support`.
constexpr char16_t kKeyOperatorSupport[] = u"0xA000";

// Used for tables and columns alike, so that LF_XA_LOG never has columns without its table.
bool exists(std::u16string_view table, const SystemCatalogOptions& options) {
  return options.withXa || table != u"LF_XA_LOG";
}

int addTables(XmTree& tree, DamObjList& list, const DamObj* search,
              const SystemCatalogOptions& options) {
  // The values below stand in the order of the fields of a table object, and nulls hold the places
  // of those a system table doesn't fill. The first failure ends the loop, with the objects added
  // so far still in the list.
  for (const SystemTable& table : kTables) {
    if (!exists(table.name, options)) continue;
    const int status = addObject(tree, DAMOBJ_TYPE_TABLE, list, search,
                                 {options.qualifier, kSystemOwner, table.name, kSystemTableType,
                                  nullptr, nullptr, nullptr, table.remarks});
    if (status != DAM_SUCCESS) return status;
  }
  return DAM_SUCCESS;
}

int addColumns(XmTree& tree, DamObjList& list, const DamObj* search,
               const SystemCatalogOptions& options) {
  // Columns follow the order of the included list. Key columns alone get the operator support
  // text, and text columns get DAMOBJ_NULL where others have 0.
  for (const SystemColumn& column : kColumns) {
    if (!exists(column.table, options)) continue;
    const int status =
        addObject(tree, DAMOBJ_TYPE_COLUMN, list, search,
                  {options.qualifier, kSystemOwner, column.table, column.name, column.type,
                   column.typeName, column.length, column.precision, nullptr,
                   isText(column.type) ? DAMOBJ_NULL : 0, column.nullable, nullptr, nullptr,
                   column.isKey ? kKeyOperatorSupport : nullptr, nullptr, 0, column.remarks});
    if (status != DAM_SUCCESS) return status;
  }
  return DAM_SUCCESS;
}

}  // namespace

// A kind without system objects is a success with nothing added, not an error, so callers may pass
// any kind.
int addSystemObjects(XmTree& tree, int kind, DamObjList& list, const DamObj* search,
                     const SystemCatalogOptions& options) {
  if (kind == DAMOBJ_TYPE_TABLE) return addTables(tree, list, search, options);
  if (kind == DAMOBJ_TYPE_COLUMN) return addColumns(tree, list, search, options);
  return DAM_SUCCESS;
}

int systemSchema(DamStmt& statement, XmTree& tree, int kind, DamObjList& list, const DamObj* search,
                 const char16_t* qualifier) {
  // A null qualifier has to be replaced here: naming the member sets it even to null, and its
  // default would not apply.
  return addSystemObjects(tree, kind, list, search,
                          {.withXa = statement.connection.properties.xa,
                           .qualifier = qualifier ? qualifier : kSystemQualifier});
}

bool isSchemaObject(int kind, const DamObj* search) {
  if (!search) {
    TRACE(TM_ERROR, "dam_is_schema_object(): Invalid parameter. NULL object passed");
    return false;
  }
  // Procedures are valid kinds that have no system objects. They are sorted out before the range
  // check, which would trace them as invalid.
  if (kind == DAMOBJ_TYPE_PROC || kind == DAMOBJ_TYPE_PROC_COLUMN) return false;
  if (kind != DAMOBJ_TYPE_PKEY && (kind < DAMOBJ_TYPE_TABLE || kind > DAMOBJ_TYPE_FKEY)) {
    TRACE(TM_ERROR, "dam_is_schema_object(): Invalid Object Type:%d", kind);
    return false;
  }
  const char16_t* name = getField(*search, layoutOf(kind)->fields[kNameField]).wide;
  // A search without a name is no request for a system table, although it may match some. Owner
  // and qualifier play no part.
  return name && isSystemTableName(isPatternObject(*search), name);
}

// With isPattern, `name` is the pattern and one match is enough, so "%" is true as well. LF_XA_LOG
// counts even where addTables leaves it out.
bool isSystemTableName(bool isPattern, std::u16string_view name) {
  return std::ranges::any_of(kTables, [&](const SystemTable& table) {
    return isPattern ? matchesSearchPattern(name, table.name) : sameName(name, table.name);
  });
}

int odbc3Type(int dataType) {
  constexpr int kOdbc3Date = 91;
  // The three types keep their distance from SQL_DATE, which is 9: a time, 10, becomes 92 and a
  // timestamp, 11, becomes 93.
  return isDateTime(dataType) ? dataType - SQL_DATE + kOdbc3Date : dataType;
}

}  // namespace engine
