// Looking up tables and procedures in the schema files, and keeping the rows of views there.
#include "engine/catalog/schema_database.h"

#include <unistd.h>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/binary_schema.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/system_catalog.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr size_t kMaxViewDefinitionBytes = 254;
constexpr int kNotPseudoColumn = 1;

// The files under one lock, so that no definition is seen half made.
class Lookup {
 public:
  Lookup(DamStmt& statement, XmTree& tree)
      : folder_(statement.connection.schemaPath),
        lock_(folder_, FolderLock::kRead, &statement),
        tree_(tree) {}

  // The first table or procedure that the name can mean.
  DamObj* find(int kind, const ObjectName& name, const NameDefaults& defaults) {
    DamObj* object = nullptr;
    findRow(lock_, schemaFile(folder_, kind), [&](SchemaRow& row) {
      if (!row.belongsTo(name)) return false;
      if (kind != DAMOBJ_TYPE_TABLE || !belongsToEverybody(row)) {
        if (name.owner.empty() && defaults.owner && !row.is(kOwnerField, *defaults.owner))
          return false;
        if (name.qualifier.empty() && defaults.qualifier &&
            !row.is(kQualifierField, *defaults.qualifier))
          return false;
      }
      object = &row.toObject(tree_, kind);
      return true;
    });
    return object;
  }

  void addAll(int kind, const ObjectName& name, DamObjList& list) {
    findRow(lock_, schemaFile(folder_, kind), [&](SchemaRow& row) {
      if (!row.belongsTo(name)) return false;
      DamObj& object = row.toObject(tree_, kind);
      if (kind == DAMOBJ_TYPE_FKEY) {
        auto& key = recordOf<DamFkeyObjW>(object);
        key.update_rule_ind = key.delete_rule_ind = DAMOBJ_NULL;
      }
      addObject(kind, list, nullptr, object);
      return false;
    });
  }

 private:
  static bool belongsToEverybody(SchemaRow& table) {
    return table.is(kTableTypeField, kSystemTableType) ||
           (table.is(kTableTypeField, kViewType) && table.is(kOwnerField, kSystemOwner));
  }

  const std::string& folder_;
  FolderLock lock_;
  XmTree& tree_;
};

// A dynamic schema needs the files only if it is to have views.
bool goesWithoutFiles(const DamConn& connection) {
  return connection.properties.dynamicSchema &&
         !platform::pathExists(schemaFile(connection.schemaPath, DAMOBJ_TYPE_TABLE).path);
}

RowTest rowsOfView(const ObjectName& name) {
  return [&name](SchemaRow& row) {
    return row.belongsTo(name) && row.is(kQualifierField, name.qualifier);
  };
}

const char* csv_type_name(int type) {
  switch (type) {
    case SQL_BIGINT: return "BIGINT";
    case SQL_LONGVARBINARY: return "LONGVARBINARY";
    case SQL_NUMERIC: return "NUMERIC";
    case SQL_INTEGER: return "INTEGER";
    case SQL_SMALLINT: return "SMALLINT";
    case SQL_FLOAT: return "FLOAT";
    case SQL_REAL: return "REAL";
    case SQL_DOUBLE: return "DOUBLE PRECISION";
    case SQL_DATE: return "DATE";
    case SQL_TIME: return "TIME";
    case SQL_TIMESTAMP: return "TIMESTAMP";
    case SQL_VARCHAR: return "VARCHAR";
    default: return "CHAR";
  }
}

}  // namespace

void prepareSchemaFolder(DamConn& connection) {
  const std::string& folder = connection.schemaPath;
  if (platform::pathExists(schemaFile(folder, DAMOBJ_TYPE_TABLE).path) ||
      platform::pathExists(folder + kBinarySchemaFile) || !platform::isFolder(folder) ||
      faccessat(AT_FDCWD, folder.c_str(), R_OK | W_OK | X_OK, AT_EACCESS) != 0) {
    return;
  }
  createSchemaFiles(folder, connection.properties.xa);
}

StoredTable ip_get_table_schema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                                const NameDefaults& defaults) {
  Lookup lookup(statement, tree);
  DamObj* found = lookup.find(DAMOBJ_TYPE_TABLE, name, defaults);
  if (!found) fail(Message::TableNotFound, name.name);

  auto& table = recordOf<DamTableObjW>(*found);
  const StoredTable stored{table, newObjectList(tree), newObjectList(tree), newObjectList(tree)};
  const ObjectName fullName{table.table_qualifier, table.table_owner, name.name};
  lookup.addAll(DAMOBJ_TYPE_COLUMN, fullName, stored.columns);
  if (stored.columns.empty()) fail(Message::TableColumnsNotFound, name.name);
  if (!sameName(table.table_type, kViewType)) {
    lookup.addAll(DAMOBJ_TYPE_FKEY, fullName, stored.keys);
    lookup.addAll(DAMOBJ_TYPE_STAT, fullName, stored.indexes);
  }
  TRACE(TM_PROVIDER_RESULT, "Schema Info for Table:%ls. UserData=%ls. FunctionSupport=%x",
        name.name, table.lf_userdata, csv_wtoi(table.lf_support));
  return stored;
}

void ip_get_table_fkeys(DamStmt& statement, XmTree& tree, const ObjectName& table,
                        DamObjList& list) {
  if (!goesWithoutFiles(statement.connection))
    Lookup(statement, tree).addAll(DAMOBJ_TYPE_FKEY, table, list);
}

StoredProcedure ip_get_proc_schema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                                   const NameDefaults& defaults) {
  Lookup lookup(statement, tree);
  DamObj* found = lookup.find(DAMOBJ_TYPE_PROC, name, defaults);
  if (!found) fail(Message::InvalidProcedure, name.name);

  auto& procedure = recordOf<DamProcObjW>(*found);
  const StoredProcedure stored{procedure, newObjectList(tree)};
  lookup.addAll(DAMOBJ_TYPE_PROC_COLUMN, {procedure.lf_qualifier, procedure.lf_owner, name.name},
                stored.columns);
  TRACE(TM_PROVIDER_RESULT, "Schema Info for Procedure:%s. ", name.name);
  return stored;
}

bool isTableListed(DamStmt& statement, const ObjectName& name) {
  if (goesWithoutFiles(statement.connection)) return false;
  const std::string& folder = statement.connection.schemaPath;
  const FolderLock lock(folder, FolderLock::kRead, &statement);
  return dam_is_system_table_name(false, name.name) ||
         findRow(lock, schemaFile(folder, DAMOBJ_TYPE_TABLE), rowsOfView(name));
}

void storeViewRows(DamStmt& statement, const ViewRows& view) {
  const std::string& folder = statement.connection.schemaPath;
  const RecordFile columns = schemaFile(folder, DAMOBJ_TYPE_COLUMN);
  const auto& [qualifier, owner, name] = view.name;
  FileChanges changes(folder, &statement);
  if (isTableListed(statement, view.name)) fail(Message::ViewExists, name);
  removeRows(changes, columns, rowsOfView(view.name));
  changes.commit();

  for (const ViewColumn& column : view.columns) {
    if (platform::utf8Length(column.definition) > kMaxViewDefinitionBytes) {
      failWithText(Message::General,
                   format("LF_USERDATA information of column exceeds maximum limit of %d",
                          kMaxViewDefinitionBytes));
    }
    changes.appendTo(columns).add(makeRecord(
        qualifier, owner, name, column.name, column.dataType, csv_type_name(column.dataType),
        column.length, column.precision, column.radix, column.scale, column.nullable, "",
        column.definition, view.operatorSupport, kNotPseudoColumn, 0, ""));
  }
  changes.appendTo(schemaFile(folder, DAMOBJ_TYPE_TABLE))
      .add(makeRecord(qualifier, owner, name, kViewType, view.path, view.userData,
                      view.functionSupport, ""));
  changes.commit();
}

bool removeViewRows(DamStmt& statement, const ObjectName& name) {
  if (goesWithoutFiles(statement.connection)) return false;
  const std::string& folder = statement.connection.schemaPath;
  FileChanges changes(folder, &statement);
  std::optional<std::u16string> owner;
  removeRows(changes, schemaFile(folder, DAMOBJ_TYPE_TABLE), [&](SchemaRow& row) {
    if (owner || !rowsOfView(name)(row) || !row.is(kTableTypeField, kViewType)) return false;
    owner = row.text(kOwnerField);
    return true;
  });
  if (!owner) return false;
  removeRows(changes, schemaFile(folder, DAMOBJ_TYPE_COLUMN), [&](SchemaRow& row) {
    return row.belongsTo(*owner, name.name) && row.is(kQualifierField, name.qualifier);
  });
  changes.commit();
  return true;
}

}  // namespace engine
