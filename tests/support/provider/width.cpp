// Names from the engine, the schema for it, and the definitions that change the schema.
#include "tests/support/provider/width.h"

#include <algorithm>

namespace provider {
namespace {

// Translates between the engine's descriptions and the tables in memory, in both directions. For a
// schema call, describeSchema walks the tables and procedures and adds an object to the caller's
// list for each thing of the requested kind. For a definition, define reads the engine's objects
// into a new or existing table. Both hold the database's mutex from the first lookup to the last
// change. Small functions fetch single names as UTF-8, and W and Unit choose the narrow or wide
// form of each engine call.
constexpr int kNone = DAMOBJ_NULL;
constexpr int kOtherIndex = 3, kAddedColumn = 10, kRadix = 10, kNoAction = 3;

// Each optional field has a companion ending in _ind that says whether it is NULL. Both macros
// look there first and read the field only if it has a value.
#define TEXT(object, field) ((object).field##_ind == kNone ? "" : narrow((object).field))
#define NUMBER(object, field, otherwise) \
  ((object).field##_ind == kNone ? otherwise : (object).field)

// It starts zeroed, so a call that writes nothing leaves an empty text. The describe calls below
// whose result isn't checked depend on that.
struct Buffer {
  Unit units[DAM_TEXT_SIZE] = {};
  operator Unit*() { return units; }
  std::string text() const { return narrow(units); }
};

struct NameBuffers {
  Buffer qualifier, owner, name;
  Name value() const { return {qualifier.text(), owner.text(), name.text()}; }
};

// An argument of a schema object; empty is NULL.
struct Text {
  Text(std::string_view text) : units(own(text)) {}
  // The pointer is into this object. A temporary lasts to the end of the full expression, which is
  // enough for an argument, but the pointer must not be kept beyond the call.
  operator const Unit*() const { return units.empty() ? nullptr : units.c_str(); }
  std::basic_string<Unit> units;
};
#define NAMES(n) Text((n).qualifier), Text((n).owner), Text((n).name)
// Works only where a variable named request is in scope.
#define ADD(kind, ...) \
  check(W(dam_add_damobj_##kind)(request.tree, request.list, request.search, __VA_ARGS__))

// Record must be the structure that belongs to `kind`, since the cast from void* checks nothing.
// The pointers are only borrowed from the engine's list, and their order is the engine's, on which
// addIndexes relies.
template <class Record>
std::vector<const Record*> objectsOf(DAM_HSTMT hstmt, int kind) {
  std::vector<const Record*> objects;
  DAM_OBJ_LIST list = dam_getSchemaObjectList(hstmt, kind);
  for (void* object = W(dam_getFirstSchemaObject)(list); object;
       object = W(dam_getNextSchemaObject)(list)) {
    objects.push_back(static_cast<const Record*>(object));
  }
  return objects;
}

void describeTable(const SchemaRequest& request, const Table& table) {
  const Name& name = table.name;
  const int kind = request.kind;
  // A view supports nothing but what it names itself: here SELECT.
  const Text support(table.type == "VIEW" ? "1" : "");
  if (kind == DAMOBJ_TYPE_TABLE)
    ADD(table, NAMES(name), Text(table.type), nullptr, nullptr, support, nullptr);
  for (const Column& column : table.columns) {
    if (kind != DAMOBJ_TYPE_COLUMN) break;
    const Index* index = table.indexOn(table.columnNamed(column.name));
    // In a primary key of two columns neither identifies a row alone, so only a key of one column
    // counts.
    const bool identifies = index && index->primary && index->columns.size() == 1;
    ADD(column, NAMES(name), Text(column.name), column.type, Text(column.typeName), column.length,
        column.precision, kRadix, column.scale, column.nullable, kNone, nullptr, nullptr, 1,
        identifies, nullptr);
  }
  for (const Index& index : table.indexes) {
    for (size_t i = 0; i < index.columns.size(); ++i) {
      const std::string& column = table.columns[index.columns[i]].name;
      if (kind == DAMOBJ_TYPE_STAT) {
        // There is one object for each column of an index, numbered from 1: an index on (b, a)
        // gives b as 1 and a as 2.
        ADD(stat, NAMES(name), !index.unique, Text(name.qualifier), Text(index.name), kOtherIndex,
            i + 1, Text(column), "A", kNone, kNone, nullptr);
      } else if (index.primary && (kind == DAMOBJ_TYPE_PKEY || kind == DAMOBJ_TYPE_FKEY)) {
        // A primary key travels in the same structure as a foreign key, with the referencing half
        // left NULL. A request for foreign keys gets these objects too, besides those from the
        // loop below.
        ADD(fkey, NAMES(name), Text(column), NAMES(Name{}), nullptr, i + 1, kNone, kNone, nullptr,
            Text(index.name));
      }
    }
  }
  for (const ForeignKey& key : table.foreignKeys) {
    if (kind != DAMOBJ_TYPE_FKEY) break;
    ADD(fkey, NAMES(key.referenced), Text(key.referencedColumn), NAMES(name), Text(key.column),
        key.sequence, kNoAction, kNoAction, Text(key.name), nullptr);
  }
}

void addProcedureColumn(const SchemaRequest& request, const Name& name, const Column& column,
                        int kind) {
  // Here precision comes before length and the radix after the scale, unlike in a column object.
  // All four are plain integers, so a swap would still compile.
  ADD(proc_column, NAMES(name), Text(column.name), kind, column.type, Text(column.typeName),
      column.precision, column.length, column.scale, kRadix, column.nullable, nullptr, nullptr);
}

void describeProcedure(Database& database, const SchemaRequest& request,
                       const Procedure& procedure) {
  const auto count = [&](int kind) {
    return std::ranges::count(procedure.parameters, kind, &Procedure::Parameter::kind);
  };
  if (request.kind == DAMOBJ_TYPE_PROC) {
    // The sum is 1 for a procedure without a return value and 2 for one that has it.
    return ADD(proc, NAMES(procedure.name), count(Procedure::kInput), count(Procedure::kOutput),
               procedure.results.size(), count(Procedure::kReturnValue) + 1, nullptr, nullptr);
  }
  for (const Procedure::Parameter& parameter : procedure.parameters)
    addProcedureColumn(request, procedure.name, parameter.column, parameter.kind);
  // Result columns are listed only if there is exactly one result, as nothing in the objects would
  // tell the columns of several apart.
  if (procedure.results.size() != 1) return;
  if (const TableRef result = database.find({.name = procedure.results.front()}))
    describeResult(request, procedure.name, *result);
}

// The table that a search object names, so that the others needn't be offered.
std::string searchedTable(const SchemaRequest& request) {
  const void* search = request.search;
  // An empty answer makes describeSchema offer every table. That is also the answer for a pattern,
  // which a comparison of whole names couldn't follow.
  if (!search || W(dam_isSearchPatternObject)(search)) return {};
  switch (request.kind) {
    case DAMOBJ_TYPE_TABLE: return TEXT(*static_cast<const W(DamTableObj)*>(search), table_name);
    case DAMOBJ_TYPE_COLUMN: return TEXT(*static_cast<const W(DamColumnObj)*>(search), table_name);
    case DAMOBJ_TYPE_STAT: return TEXT(*static_cast<const W(DamStatObj)*>(search), table_name);
    default: return {};
  }
}

Column definedColumn(const W(DamColumnObj) & object) {
  return {TEXT(object, column_name),
          object.data_type,
          TEXT(object, type_name),
          NUMBER(object, lf_length, 0),
          NUMBER(object, lf_precision, 0),
          NUMBER(object, lf_scale, 0),
          NUMBER(object, lf_nullable, 1) != 0};
}

void addIndexes(Table& table, DAM_HSTMT hstmt) {
  std::vector<Index> indexes;
  for (const auto* object : objectsOf<W(DamStatObj)>(hstmt, DAMOBJ_TYPE_STAT)) {
    // The engine gives one object for each column, and a sequence of 1, or none, begins the next
    // index. So a as 1, b as 2 and c as 1 make two indexes, on (a, b) and on (c). The columns of
    // an index must therefore come together and in order.
    if (NUMBER(*object, seq_in_index, 1) == 1) {
      const int type = NUMBER(*object, lf_type, kOtherIndex);
      Index& index = indexes.emplace_back(Index{TEXT(*object, index_name)});
      if (index.name.empty())
        index.name = table.name.name + "_KEY" + std::to_string(indexes.size());
      index.unique = !NUMBER(*object, non_unique, 1);
      index.primary = type == DAM_KEY_PRIMARY || type == DAM_KEY_PRIMARY_AND_UNIQUE;
    }
    indexes.back().columns.push_back(table.columnNamed(TEXT(*object, column_name)));
    if (indexes.back().primary) table.columns[indexes.back().columns.back()].nullable = false;
  }
  // An index is complete only when the next one begins, so none is handed over before all objects
  // are read.
  for (Index& index : indexes) table.addIndex(std::move(index));
}

void addForeignKeys(Database& database, Table& table, DAM_HSTMT hstmt) {
  for (const auto* key : objectsOf<W(DamFkeyObj)>(hstmt, DAMOBJ_TYPE_FKEY)) {
    // The name that is stored is the one the referenced table has, not the one in the statement,
    // which may lack a qualifier or owner.
    const TableRef referenced = database.get(
        {TEXT(*key, pktable_qualifier), TEXT(*key, pktable_owner), TEXT(*key, pktable_name)});
    table.foreignKeys.push_back({TEXT(*key, fk_name), TEXT(*key, fkcolumn_name), referenced->name,
                                 TEXT(*key, pkcolumn_name), key->key_seq});
  }
}

void addColumns(Table& table, DAM_HSTMT hstmt) {
  for (const auto* object : objectsOf<W(DamColumnObj)>(hstmt, DAMOBJ_TYPE_COLUMN)) {
    if (NUMBER(*object, lf_columntype, kAddedColumn) != kAddedColumn)
      refuse("HYC00", "Columns can only be added");
    table.columns.push_back(definedColumn(*object));
    for (auto& [number, row] : table.rows) {
      // Cursors and undo logs may share the old row, so a longer copy takes its place. A new table
      // has no rows yet, and the loop does nothing.
      auto longer = std::make_shared<Row>(*row);
      longer->push_back({object->data_type});
      row = longer;
    }
  }
}

Name viewNameOf(DAM_HSTMT hstmt) {
  NameBuffers out;
  W(dam_describeView)(hstmt, out.qualifier, out.owner, out.name);
  return out.value();
}

// Goes through every table, because the statement that drops an index gives only the index's name.
// With onlyCount it changes nothing, which lets define test for a duplicate.
size_t removeIndex(Database& database, const std::string& name, bool onlyCount) {
  size_t found = 0;
  const auto named = [&](const Index& index) { return sameName(index.name, name); };
  for (const TableRef& table : database.tables) {
    found += onlyCount ? std::ranges::count_if(table->indexes, named)
                       : std::erase_if(table->indexes, named);
  }
  return found;
}

}  // namespace

// The extern declaration in width.h makes this visible elsewhere; a const alone would be local to
// this file.
const bool kIsWide = sizeof(Unit) > 1;

Name tableNameOf(DAM_HSTMT hstmt) {
  NameBuffers out;
  W(dam_describeTable)(hstmt, out.qualifier, out.owner, out.name, nullptr, nullptr);
  return out.value();
}

Name tableNameOf(DAM_HTABLE table) {
  NameBuffers out;
  W(damex_describeTable)(table, nullptr, out.qualifier, out.owner, out.name, nullptr, nullptr);
  return out.value();
}

Name procedureNameOf(DAM_HSTMT hstmt) {
  NameBuffers out;
  W(dam_describeProcedure)(hstmt, out.qualifier, out.owner, out.name, nullptr);
  return out.value();
}

std::string columnNameOf(DAM_HCOL column) {
  Buffer name;
  W(dam_describeCol)(column, nullptr, name, nullptr, nullptr);
  return name.text();
}

std::string aliasOf(DAM_HVALEXP item) {
  Buffer name;
  check(W(damex_describeValExpEx)(item, name, nullptr));
  return name.text();
}

std::string indexNameOf(DAM_HINDEX index) {
  Buffer name;
  check(W(dam_describeIndex)(index, nullptr, name, nullptr, nullptr, nullptr));
  return name.text();
}

std::pair<std::string, bool> orderByColumn(DAM_HSTMT hstmt, int number) {
  Buffer name;
  int order = 0;
  check(W(dam_getOrderByCol)(hstmt, number, nullptr, name, &order));
  return {name.text(), order == SQL_ORDER_DESC};
}

std::string groupByColumn(DAM_HSTMT hstmt, int number) {
  Buffer name;
  check(W(dam_getGroupByCol)(hstmt, number, nullptr, name));
  return name.text();
}

void addError(DAM_HDBC hdbc, DAM_HSTMT hstmt, const Refusal& refusal) {
  W(dam_addErrorEx)(hdbc, hstmt, Text(refusal.sqlState), 0, Text(refusal.text));
}

void describeSchema(Connection& connection, const SchemaRequest& request) {
  Database& database = *connection.database;
  const std::lock_guard lock(database.mutex);
  const int kind = request.kind;
  const std::string wanted = searchedTable(request);
  connection.note("schema " + std::to_string(kind), wanted);
  std::set<std::string> distinct;
  for (const TableRef& table : database.tables) {
    if (kind == DAMOBJ_TYPE_CATALOG) distinct.insert(table->name.qualifier);
    if (kind == DAMOBJ_TYPE_SCHEMA) distinct.insert(table->name.owner);
    if (kind == DAMOBJ_TYPE_TABLETYPE) distinct.insert(table->type);
    // Only the table's own name is compared, so tables of that name under different owners are all
    // described.
    if (table->name.matches({.name = wanted})) describeTable(request, *table);
  }
  for (const std::string& text : distinct) {
    // Fills just the field that was asked for and leaves the others NULL. For a list of owners,
    // only the second argument has a text.
    const auto as = [&](int its) { return Text(kind == its ? text : ""); };
    ADD(table, as(DAMOBJ_TYPE_CATALOG), as(DAMOBJ_TYPE_SCHEMA), nullptr, as(DAMOBJ_TYPE_TABLETYPE),
        nullptr, nullptr, nullptr, nullptr);
  }
  if (kind != DAMOBJ_TYPE_PROC && kind != DAMOBJ_TYPE_PROC_COLUMN) return;
  for (const Procedure& each : connection.procedures) describeProcedure(database, request, each);
}

void describeResult(const SchemaRequest& request, const Name& procedure, const Table& result) {
  for (const Column& column : result.columns)
    addProcedureColumn(request, procedure, column, Procedure::kResultColumn);
}

void define(Connection& connection, DAM_HSTMT hstmt, int type) {
  Database& database = *connection.database;
  const std::lock_guard lock(database.mutex);
  const bool ofView = type == DAM_CREATE_VIEW || type == DAM_DROP_VIEW;
  const Name name = ofView ? viewNameOf(hstmt) : tableNameOf(hstmt);
  connection.note("ddl " + std::to_string(type), name.name);
  if (type == DAM_CREATE_TABLE || type == DAM_CREATE_VIEW) {
    if (database.find(connection.completed(name))) refuse("42S01", name.name + " exists already");
    const TableRef table = type == DAM_CREATE_VIEW
                               ? tableOfQuery(connection, dam_getViewQuery(hstmt))
                               : std::make_shared<Table>();
    // The indexes look up their columns by name, so the columns must be added first. The table
    // joins the database last, so that a refusal on the way leaves no part of it behind.
    table->name = connection.completed(name);
    if (type == DAM_CREATE_TABLE) {
      addColumns(*table, hstmt);
      addIndexes(*table, hstmt);
      addForeignKeys(database, *table, hstmt);
    }
    database.tables.push_back(table);
  } else if (type == DAM_ALTER_TABLE) {
    addColumns(*database.get(name), hstmt);
  } else if (type == DAM_CREATE_INDEX) {
    const auto* first = objectsOf<W(DamStatObj)>(hstmt, DAMOBJ_TYPE_STAT).at(0);
    if (removeIndex(database, TEXT(*first, index_name), true))
      refuse("42S11", "The index exists already");
    addIndexes(*database.get(name), hstmt);
  } else if (type == DAM_DROP_INDEX) {
    // For this statement the engine gives the index's name where a table's would be.
    if (!removeIndex(database, name.name, false)) refuse("42S12", "No such index: " + name.name);
  } else {
    // Tables and views are dropped alike. An undo log that still refers to the table keeps it
    // alive through its shared pointer.
    std::erase(database.tables, database.get(name));
  }
}

std::string describeAccessControl(DAM_HSTMT hstmt) {
  std::string line;
  Buffer qualifier, owner, name, password, data;
  int code = 0;
  if (W(dam_getUser)(hstmt, qualifier, name, password, data) == DAM_SUCCESS)
    line += " user " + name.text() + "/" + password.text() + "/" + data.text();
  if (W(dam_getRole)(hstmt, qualifier, name) == DAM_SUCCESS) line += " role " + name.text();
  // The first call starts the list and later ones continue it, until one doesn't succeed. A list
  // that the statement lacks adds nothing: privilege 2 on o.t for u alone gives " 2 on o.t for u".
  for (auto next = W(dam_getFirstPrivilege); next(hstmt, &code, qualifier, name) == DAM_SUCCESS;
       next = W(dam_getNextPrivilege)) {
    line += " " + (code == DAM_PRIVILEGE_ROLE ? name.text() : std::to_string(code));
  }
  for (auto next = W(dam_getFirstGrantedObject); next(hstmt, qualifier, owner, name) == DAM_SUCCESS;
       next = W(dam_getNextGrantedObject)) {
    line += " on " + owner.text() + "." + name.text();
  }
  for (auto next = W(dam_getFirstGrantee); next(hstmt, qualifier, name) == DAM_SUCCESS;
       next = W(dam_getNextGrantee)) {
    line += " for " + name.text();
  }
  return line;
}

}  // namespace provider
