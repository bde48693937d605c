// Looking up tables and procedures in the schema files, and keeping the rows of views there.
#include "engine/catalog/schema_database.h"

#include <sys/stat.h>
#include <unistd.h>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/binary_schema.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/system_catalog.h"
#include "engine/catalog/view_file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {

// Tells the states of the file of columns apart, which every definition and every drop changes.
struct ColumnsVersion {
  ino_t inode = 0;
  off_t bytes = 0;
  int64_t seconds = 0, nanoseconds = 0;
  bool operator==(const ColumnsVersion&) const = default;
};

// A table or view as a statement has found it.
struct BoundDefinition {
  BoundDefinition* next;
  std::u16string qualifier, owner, name;
  bool isView;
  std::string fingerprint;
  ColumnsVersion version;  // in which it was last seen to be so
};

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

  // Without its keys and indexes.
  StoredTable findTable(const ObjectName& name, const NameDefaults& defaults) {
    DamObj* found = find(DAMOBJ_TYPE_TABLE, name, defaults);
    if (!found) fail(Message::TableNotFound, name.name);
    auto& table = recordOf<DamTableObjW>(*found);
    StoredTable stored{table, newObjectList(tree_), newObjectList(tree_), newObjectList(tree_)};
    const ObjectName fullName{table.table_qualifier, table.table_owner, name.name};
    addAll(DAMOBJ_TYPE_COLUMN, fullName, stored.columns);
    if (stored.columns.empty()) fail(Message::TableColumnsNotFound, name.name);
    if (!sameName(table.table_type, kViewType)) return stored;

    const ViewFile views(folder_);
    const ViewRecord* view = views.find(fullName);
    if (!view)
      failWithText(Message::General,
                   format("view_record_operation_nts():View %s not found", name.name));
    stored.viewText = platform::toUtf16(view->text);
    return stored;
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

ColumnsVersion columnsVersion(const DamConn& connection) {
  struct stat status {};
  stat(schemaFile(connection.schemaPath, DAMOBJ_TYPE_COLUMN).path.c_str(), &status);
  return {status.st_ino, status.st_size, status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

// All that a plan takes from a definition, in one text. Indexes only filter, so they may change.
std::string fingerprintOf(const StoredTable& stored) {
  std::string bytes;
  const auto add = [&](std::u16string_view text) {
    platform::appendUtf8(bytes, text);
    bytes += '\0';
  };
  add(stored.table.table_path);
  add(stored.viewText);
  for (const auto& column : objectsOf<DamColumnObjW>(stored.columns)) {
    add(column.column_name);
    add(column.lf_userdata);
    const int32_t type[] = {column.data_type, column.lf_precision, column.lf_scale,
                            column.lf_nullable};
    bytes.append(reinterpret_cast<const char*>(type), sizeof type);
  }
  return bytes;
}

void requireSame(DamStmt& statement, BoundDefinition& bound) {
  if (columnsVersion(statement.connection) == bound.version) return;
  XmTree tree;
  Lookup lookup(statement, tree);
  if (fingerprintOf(lookup.findTable(nameOf(bound), {})) != bound.fingerprint) {
    failWithText(Message::General, format("The definition of <%ls> has changed since the statement "
                                          "was prepared. Prepare it again.",
                                          bound.name));
  }
  bound.version = columnsVersion(statement.connection);
}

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
  StoredTable stored = lookup.findTable(name, defaults);
  const DamTableObjW& table = stored.table;
  const bool isView = sameName(table.table_type, kViewType);
  if (!isView) {
    const ObjectName fullName{table.table_qualifier, table.table_owner, name.name};
    lookup.addAll(DAMOBJ_TYPE_FKEY, fullName, stored.keys);
    lookup.addAll(DAMOBJ_TYPE_STAT, fullName, stored.indexes);
  }
  statement.definitions = statement.queryTree->make<BoundDefinition>(
      statement.definitions, table.table_qualifier, table.table_owner, table.table_name, isView,
      fingerprintOf(stored), columnsVersion(statement.connection));
  TRACE(TM_PROVIDER_RESULT, "Schema Info for Table:%ls. UserData=%ls. FunctionSupport=%x",
        name.name, table.lf_userdata, csv_wtoi(table.lf_support));
  return stored;
}

void requireSameDefinitions(DamStmt& statement) {
  for (BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
    if (bound->isView || !statement.connection.usesBuiltInStore()) requireSame(statement, *bound);
}

void requireSameDefinition(DamStmt& statement, std::u16string_view table) {
  for (BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
    if (sameName(bound->name, table)) requireSame(statement, *bound);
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
