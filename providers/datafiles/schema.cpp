// Describing the folder's files to the engine, which drops whatever it hasn't asked for.
#include "providers/datafiles/schema.h"

#include <algorithm>
#include <cstdint>
#include <span>

#include "errtexts/error_text.h"

namespace datafiles {
namespace {

constexpr char16_t kQualifier[] = u"SCHEMA", kOwner[] = u"LFUSER", kTableType[] = u"TABLE";
constexpr int kNullable = 1;

const char16_t* textOf(const std::optional<std::u16string>& text) {
  return text ? text->c_str() : nullptr;
}

// The name or pattern that is asked for; null for any.
template <typename Object>
const char16_t* wantedTable(DAM_OBJ search) {
  const auto* object = reinterpret_cast<const Object*>(search);
  return object && object->table_name_ind == DAMOBJ_PRESENT ? object->table_name : nullptr;
}

bool namesOneTable(DAM_OBJ search, const char16_t* wanted) {
  return wanted && !dam_isSearchPatternObjectW(search);
}

// Null for all, and for a pattern, by which the engine chooses itself.
const char16_t* wantedColumn(DAM_OBJ search) {
  const auto* object = reinterpret_cast<const DamColumnObjW*>(search);
  const bool isNamed = object && object->column_name_ind == DAMOBJ_PRESENT;
  return isNamed && !dam_isSearchPatternObjectW(search) ? object->column_name : nullptr;
}

std::vector<Table> tablesFor(const SchemaRequest& request, const char16_t* wanted, Folder& folder) {
  if (!namesOneTable(request.search, wanted))
    return folder.list([&](auto* name) { return !wanted || dam_strlikecmpW(wanted, name) == 0; },
                       request.kind == DAMOBJ_TYPE_COLUMN);
  std::optional<Table> table = folder.findFor(request.preparation, wanted);
  // The engine knows no other spelling than the one with which it asks.
  if (table && !sameName(table->name.c_str(), wanted)) table->name = wanted;
  return table ? std::vector{*table} : std::vector<Table>();
}

// Of the tables of a list, those that can't be read have neither.
std::u16string labelIfPossible(const Table& table, Folder& folder) try {
  return table.fileName.empty() ? std::u16string() : folder.labelOf(table);
} catch (const ErrorText&) {
  return {};
}

const Description* describeIfPossible(const Table& table, Folder& folder) try {
  return table.fileName.empty() ? nullptr : &folder.describe(table);
} catch (const ErrorText&) {
  return nullptr;
}

void addTable(const SchemaRequest& request, const char16_t* name, const char16_t* remark) {
  check(dam_add_damobj_tableW(request.tree, request.list, request.search, kQualifier, kOwner, name,
                              kTableType, nullptr, nullptr, nullptr, remark));
}

void addTables(const SchemaRequest& request, Folder& folder) {
  const char16_t* const wanted = wantedTable<DamTableObjW>(request.search);
  for (const Table& table : tablesFor(request, wanted, folder)) {
    // Of a single one the columns are asked for next.
    if (namesOneTable(request.search, wanted)) describeIfPossible(table, folder);
    const std::u16string label = labelIfPossible(table, folder);
    addTable(request, table.name.c_str(), label.empty() ? nullptr : label.c_str());
  }
}

void addColumns(const SchemaRequest& request, Folder& folder) {
  const char16_t* const wanted = wantedTable<DamColumnObjW>(request.search);
  const std::vector<Table> tables = tablesFor(request, wanted, folder);
  for (const Table& table : tables) {
    const Description* description = namesOneTable(request.search, wanted)
                                         ? &folder.describe(table)
                                         : describeIfPossible(table, folder);
    if (!description) continue;
    std::span<const Description::Column> columns = description->columns;
    if (const char16_t* name = wantedColumn(request.search)) {
      const Description::Column* column = description->find(name);
      columns = {column, column ? 1u : 0u};
    }
    for (const auto& [name, remark, type] : columns) {
      const int radix = type.code == SQL_DOUBLE ? 10 : DAMOBJ_NULL;
      check(dam_add_damobj_columnW(request.tree, request.list, request.search, kQualifier, kOwner,
                                   table.name.c_str(), name.c_str(), type.code, type.name,
                                   type.length, type.precision, radix, type.scale, kNullable,
                                   DAMOBJ_NULL, nullptr, nullptr, 0, 0, textOf(remark)));
    }
    // A folder's columns can be a million.
    if (tables.size() > 1) folder.forgetColumns(table);
  }
}

// A file has no indexes, only a number of cases.
void addStatistics(const SchemaRequest& request, Folder& folder) {
  const char16_t* const wanted = wantedTable<DamStatObjW>(request.search);
  if (!namesOneTable(request.search, wanted)) return;  // to ask all files would take long
  for (const Table& table : tablesFor(request, wanted, folder)) {
    const Description* description = describeIfPossible(table, folder);
    if (!description || description->cases < 0) continue;
    const int cases = static_cast<int>(std::min<std::int64_t>(description->cases, INT32_MAX));
    check(dam_add_damobj_statW(request.tree, request.list, request.search, kQualifier, kOwner,
                               table.name.c_str(), DAMOBJ_NULL, nullptr, nullptr,
                               DAM_INDEX_TABLE_STAT, DAMOBJ_NULL, nullptr, nullptr, cases,
                               DAMOBJ_NULL, nullptr));
  }
}

}  // namespace

void answer(const SchemaRequest& request, Folder& folder) {
  switch (request.kind) {
    case DAMOBJ_TYPE_TABLE: return addTables(request, folder);
    case DAMOBJ_TYPE_COLUMN: return addColumns(request, folder);
    case DAMOBJ_TYPE_STAT: return addStatistics(request, folder);
    case DAMOBJ_TYPE_CATALOG:
    case DAMOBJ_TYPE_SCHEMA:
    case DAMOBJ_TYPE_TABLETYPE: return addTable(request, nullptr, nullptr);
    default:  // no keys or procedures
      return;
  }
}

}  // namespace datafiles
