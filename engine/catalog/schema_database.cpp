// Looking up tables and procedures in the schema files, and keeping the rows of views there.
#include "engine/catalog/schema_database.h"

#include <sys/stat.h>
#include <unistd.h>

#include "engine/base/advice.h"
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/binary_schema.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/schema_memory.h"
#include "engine/catalog/system_catalog.h"
#include "engine/catalog/view_file.h"
#include "engine/storage/store_access.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"

namespace engine {

using platform::FileStamp;

// A table or view as a statement has found it.
struct BoundDefinition {
  // The list starts at the statement's `definitions`, newest first. Its nodes live in the
  // statement's query tree.
  BoundDefinition* next;
  std::u16string qualifier, owner, name;
  bool isView;
  // What fingerprintOf made of the definition when the statement was bound. It stays as it is,
  // while `stamp` moves on whenever a new reading gives the same fingerprint.
  std::string fingerprint;
  FileStamp stamp;  // of the file of columns, in which it was last seen to be so
};

namespace {

// Counted in UTF-8 bytes, not in characters.
constexpr size_t kMaxViewDefinitionBytes = 254;
constexpr int kNotPseudoColumn = 1;
// Of one kind. No row has room for as many columns. Whoever may write the folder could else have
// others run out of memory.
constexpr int kMostParts = 100'000;

// The files under one lock, so that no definition is seen half made.
class Lookup {
 public:
  // Waits for the folder's read lock, during which the statement can be cancelled or time out. A
  // folder that can't be opened is no error here, as FolderLock fails for that only when the
  // purpose is a change. Objects that are found are made in `tree`, so they live as long as it
  // does, not as long as the Lookup.
  Lookup(DamStmt& statement, XmTree& tree)
      : connection_(statement.connection),
        folder_(connection_.schemaPath),
        lock_(folder_, FolderLock::kRead, &statement),
        tree_(tree) {}

  // The table or procedure that the name means: the user's own, or else the first.
  DamObj* find(int kind, const ObjectName& name, const NameDefaults& defaults) {
    // Stays null when no row fits, and the caller decides which error that is. The row test
    // returns true to end the search. With rows of owners A, B and the user, in that order, A's is
    // kept first and then replaced by the user's; without the user's row, A's is the answer.
    DamObj* object = nullptr;
    findRow(lock_, schemaFile(folder_, kind), [&](SchemaRow& row) {
      if (!row.belongsTo(name)) return false;
      // The defaults narrow the search only where the name itself leaves the owner or qualifier
      // out. Tables that belong to everybody skip this test, or a default owner would hide the
      // system tables.
      if (kind != DAMOBJ_TYPE_TABLE || !belongsToEverybody(row)) {
        if (name.owner.empty() && defaults.owner && !row.is(kOwnerField, *defaults.owner))
          return false;
        if (name.qualifier.empty() && defaults.qualifier &&
            !row.is(kQualifierField, *defaults.qualifier))
          return false;
      }
      // The first row that fits is kept, but the search goes on for one of the user's own.
      const bool decides = !name.owner.empty() || isOwnName(connection_, row.text(kOwnerField));
      // A row that decides replaces one kept earlier; any other is taken only while there is none.
      if (decides || !object) object = &row.toObject(tree_, kind);
      return decides;
    });
    return object;
  }

  // Adds every row that belongs to the name, in the order of the file. The row test never returns
  // true, so the search runs to the end.
  void addAll(int kind, const ObjectName& name, DamObjList& list) {
    int count = 0;
    findRow(lock_, schemaFile(folder_, kind), [&](SchemaRow& row) {
      if (!row.belongsTo(name)) return false;
      // Counted before the row is made into an object: row 100,000 is still added, and the next
      // one fails.
      if (++count > kMostParts)
        failWithText(Message::General,
                     formatted("Table <%ls> has too many columns, keys or indexes.", name.name));
      DamObj& object = row.toObject(tree_, kind);
      if (kind == DAMOBJ_TYPE_FKEY) {
        // Marks both rules as NULL, whatever the row says, so that users of the key must not
        // expect them.
        auto& key = recordOf<DamFkeyObjW>(object);
        key.update_rule_ind = key.delete_rule_ind = DAMOBJ_NULL;
      }
      // There is no search object to filter by, because belongsTo has already chosen the row.
      addObject(kind, list, nullptr, object);
      return false;
    });
  }

  // Without its keys and indexes.
  StoredTable findTable(const ObjectName& name, const NameDefaults& defaults) {
    // The caller gets columns for any table, and the text as well for a view. Keys and indexes are
    // left to readTable, so that isSame, which doesn't compare them, needn't read them.
    DamObj* found = find(DAMOBJ_TYPE_TABLE, name, defaults);
    if (!found) refuse(Message::TableNotFound, "UNKNOWN TABLE", name.name);
    auto& table = recordOf<DamTableObjW>(*found);
    StoredTable stored{table, newObjectList(tree_), newObjectList(tree_), newObjectList(tree_)};
    // Takes the qualifier and owner from the row that was found, not from the request. If the
    // request left them out, columns of another owner's table of the same name could else be mixed
    // in.
    const ObjectName fullName{table.table_qualifier, table.table_owner, name.name};
    addAll(DAMOBJ_TYPE_COLUMN, fullName, stored.columns);
    if (stored.columns.empty()) fail(Message::TableColumnsNotFound, name.name);
    if (!sameName(table.table_type, kViewType)) return stored;

    // The row of a view doesn't hold its query, so this comes from the view file. A view that is
    // listed as a table but has no record there is an error.
    const ViewFile views(folder_);
    const ViewRecord* view = views.find(fullName);
    if (!view)
      failWithText(Message::General,
                   formatted("view_record_operation_nts():View %s not found", name.name));
    stored.viewText = platform::toUtf16(view->text);
    return stored;
  }

 private:
  // System tables, and those views that the system owner has. A user's view is not among them and
  // is subject to the defaults.
  static bool belongsToEverybody(SchemaRow& table) {
    return table.is(kTableTypeField, kSystemTableType) ||
           (table.is(kTableTypeField, kViewType) && table.is(kOwnerField, kSystemOwner));
  }

  const DamConn& connection_;
  const std::string& folder_;
  // Must stay behind folder_, which must stay behind connection_: members are initialised in the
  // order of their declaration, and each of these is made from the one before.
  FolderLock lock_;
  XmTree& tree_;
};

// Every definition and every drop changes the file of columns.
FileStamp columnsStamp(const DamConn& connection) {
  return platform::currentStatus(schemaFile(connection.schemaPath, DAMOBJ_TYPE_COLUMN).path)
      .stamp();
}

// All that a plan takes from a definition, in one text. Indexes only filter, so they may change.
std::string fingerprintOf(const StoredTable& stored) {
  std::string bytes;
  const auto add = [&](std::u16string_view text) {
    platform::appendUtf8(bytes, text);
    // The terminator keeps neighbours apart: "ab" and "c" would else give the same bytes as "a"
    // and "bc".
    bytes += '\0';
  };
  add(stored.table.table_path);
  add(stored.viewText);
  for (const auto& column : objectsOf<DamColumnObjW>(stored.columns)) {
    add(column.column_name);
    add(column.lf_userdata);
    // Added as raw bytes, 16 for each column. That is enough for a comparison in memory, but makes
    // the fingerprint unfit to be stored or shown.
    const int32_t type[] = {column.data_type, column.lf_precision, column.lf_scale,
                            column.lf_nullable};
    bytes.append(reinterpret_cast<const char*>(type), sizeof type);
  }
  return bytes;
}

// Compares in two steps. An unchanged stamp settles it without reading; otherwise the definition
// is read anew and its fingerprint compared, since a change to any table alters the stamp of the
// shared file. The tree is local, so the second reading leaves nothing behind. If the table is
// gone, findTable's own error ends the call instead of a false.
bool isSame(DamStmt& statement, BoundDefinition& bound, const FileStamp& columns) {
  if (columns == bound.stamp) return true;
  XmTree tree;
  Lookup lookup(statement, tree);
  if (fingerprintOf(lookup.findTable(nameOf(bound), {})) != bound.fingerprint) return false;
  // Remembering the new stamp makes the next check take the short way again.
  bound.stamp = columns;  // from before the reading, during which another machine may change it
  return true;
}

void requireSame(DamStmt& statement, BoundDefinition& bound, const FileStamp& columns) {
  if (isSame(statement, bound, columns)) return;
  // Set before the failure, which leaves the function, so that the statement keeps the mark.
  statement.hasOutdatedPlan = true;
  failForChangedDefinition(bound.name);
}

// All that decides which table a name means.
std::u16string keyOf(const DamConn& connection, const ObjectName& name,
                     const NameDefaults& defaults) {
  // Each part ends in a NUL, even an empty one, so that parts can't change places unseen. Table T
  // with the default qualifier Q and the current owner U gives NUL, NUL, T, NUL, Q, NUL, U, NUL.
  std::u16string key;
  for (const std::u16string_view part :
       {name.qualifier, name.owner, name.name, defaults.qualifier.value_or(u""),
        std::u16string_view(connection.currentOwner)}) {
    key.append(part) += u'\0';
  }
  return key;
}

StoredTable readTable(DamStmt& statement, XmTree& tree, const ObjectName& name,
                      const NameDefaults& defaults, const std::u16string& key) {
  SchemaMemory& memory = *statement.connection.schemaMemory;
  const std::string& folder = statement.connection.schemaPath;
  // Taken before the refresh and held to the end, so that the memory's state and the rows read
  // belong together. The Lookup below asks for the same lock again, which FolderLock takes as held
  // already by this thread.
  const FolderLock lock(folder, FolderLock::kRead, &statement);
  memory.refresh(folder);
  // What is remembered must outlive the statement, so it is made in a tree of the memory. Without
  // such a tree the caller's is used, and nothing is remembered.
  XmTree* lasting = memory.newTree();
  Lookup lookup(statement, lasting ? *lasting : tree);
  StoredTable stored = lookup.findTable(name, defaults);
  const DamTableObjW& table = stored.table;
  // A view's text is in a file of its own, which is not watched.
  if (sameName(table.table_type, kViewType)) return stored;
  const ObjectName fullName{table.table_qualifier, table.table_owner, name.name};
  // These are added before the table is remembered, so that the memory gets it complete.
  lookup.addAll(DAMOBJ_TYPE_FKEY, fullName, stored.keys);
  lookup.addAll(DAMOBJ_TYPE_STAT, fullName, stored.indexes);
  if (lasting) memory.remember(key, stored);
  return stored;
}

void traceColumnsAndIndexes(const StoredTable& stored) {
  // Leaves early, since the loops would only prepare values for a trace that nobody takes.
  if (!tracing(TM_PROVIDER_RESULT)) return;
  for (const auto& column : objectsOf<DamColumnObjW>(stored.columns)) {
    TRACE(TM_PROVIDER_RESULT,
          "ip_get_table_columns(): Column:%ls Data_Type=%d Precision=%d, Length=%d, Scale=%d, "
          "Nullable=%d OperatorSupport=%x",
          DAMOBJ_TEXT_OF(column, column_name), column.data_type, column.lf_precision,
          column.lf_length, column.lf_scale, column.lf_nullable,
          csv_wtoi(DAMOBJ_TEXT_OF(column, lf_support)));
  }
  for (const auto& key : objectsOf<DamStatObjW>(stored.indexes)) {
    TRACE(TM_PROVIDER_RESULT, "Statistics: IndexName:<%ls> Type=%d SeqInIndex=%d ColumnName:<%ls>",
          DAMOBJ_TEXT_OF(key, index_name), key.lf_type, key.seq_in_index,
          DAMOBJ_TEXT_OF(key, column_name));
  }
}

// A dynamic schema needs the files only if it is to have views.
bool goesWithoutFiles(const DamConn& connection) {
  // Only the file of tables is looked for. With a dynamic schema and no such file, the callers
  // treat the folder as one without views, not as an error.
  return connection.properties.dynamicSchema &&
         !platform::pathExists(schemaFile(connection.schemaPath, DAMOBJ_TYPE_TABLE).path);
}

// Matches the qualifier too, even if the name's is empty. The test keeps a reference to `name`,
// which must therefore live as long as the test is used.
RowTest rowsOfView(const ObjectName& name) {
  return [&name](SchemaRow& row) {
    return row.belongsTo(name) && row.is(kQualifierField, name.qualifier);
  };
}

// The name for the row of a view's column. Types without a case get CHAR; the row holds the number
// of the type beside it.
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

bool isOwnName(const DamConn& connection, std::u16string_view owner) {
  // An empty user is skipped, as it would match rows that have no owner.
  return sameName(owner, connection.currentOwner) ||
         (!connection.user.empty() && sameName(owner, connection.user));
}

// Creates the files only in a folder that has none of them and that the process may read, write
// and enter, judged by its effective user. Otherwise it returns silently, so a folder that is
// read-only or missing causes no error here.
void prepareSchemaFolder(DamConn& connection) {
  const std::string& folder = connection.schemaPath;
  const std::string tables = schemaFile(folder, DAMOBJ_TYPE_TABLE).path;
  // While another machine replaces the file, it has only its second name, and can be read by that.
  if (platform::pathExists(tables) || platform::pathExists(platform::spareNameOf(tables)) ||
      platform::pathExists(folder + kBinarySchemaFile) || !platform::isFolder(folder) ||
      faccessat(AT_FDCWD, folder.c_str(), R_OK | W_OK | X_OK, AT_EACCESS) != 0) {
    return;
  }
  createSchemaFiles(folder, connection.properties.xa);
}

StoredTable getTableSchema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                           const NameDefaults& defaults) {
  DamConn& connection = statement.connection;
  // Made when the first table is looked up, and kept by the connection for later statements.
  if (!connection.schemaMemory)
    connection.schemaMemory = std::make_shared<SchemaMemory>(connection.schemaPath);
  SchemaMemory& memory = *connection.schemaMemory;
  const std::u16string key = keyOf(connection, name, defaults);
  // Where the engine reads the tables itself, indexes and keys only help to choose an order.
  const bool needsIndexes = !takesDirectRoad(connection) || statement.uniqueResultRequested;
  const StoredTable* known = memory.find(
      connection.schemaPath, key, needsIndexes ? SchemaMemory::kAll : SchemaMemory::kColumns);
  const StoredTable stored = known ? *known : readTable(statement, tree, name, defaults, key);

  const DamTableObjW& table = stored.table;
  // Puts the definition at the head of the statement's list, with the old head as its next. The
  // stamp comes from the memory rather than from a new look at the file, so that a change made
  // after the reading is noticed at the next check.
  statement.definitions = statement.queryTree->make<BoundDefinition>(
      statement.definitions, table.table_qualifier, table.table_owner, table.table_name,
      sameName(table.table_type, kViewType), fingerprintOf(stored), memory.columnsStamp());
  traceColumnsAndIndexes(stored);
  TRACE(TM_PROVIDER_RESULT, "Schema Info for Table:%ls. UserData=%ls. FunctionSupport=%x",
        name.name, table.lf_userdata, csv_wtoi(table.lf_support));
  return stored;
}

void failForChangedDefinition(std::u16string_view table) {
  failWithText(Message::General,
               formatted("The definition of <%ls> has changed since the statement "
                         "was prepared. Prepare it again, or use a new cursor.",
                         table));
}

// Returns the name of the first definition that differs, or an empty text if none does. Unlike
// requireSame it neither fails for a difference nor marks the plan as outdated. The stamp is taken
// once, before all comparisons.
std::u16string findChangedDefinition(DamStmt& statement) {
  if (!statement.definitions) return {};
  const FileStamp columns = columnsStamp(statement.connection);
  for (BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
    if (!isSame(statement, *bound, columns)) return std::u16string(bound->name);
  return {};
}

void requireSameDefinitions(DamStmt& statement) {
  // Tables of the built-in store are passed over here; requireSameDefinition checks those by name.
  // Views are checked in either case.
  for (BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
    if (bound->isView || !statement.connection.usesBuiltInStore())
      requireSame(statement, *bound, columnsStamp(statement.connection));
}

FileStamp requireSameDefinition(DamStmt& statement, std::u16string_view table,
                                const FileStamp& known) {
  // True if all definitions with this table's name bear the stamp `known`, and also if there are
  // none. Owners aren't compared, so tables of the same name but different owners are checked
  // together.
  const auto isKnown = [&] {
    for (const BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
      if (bound->stamp != known && sameName(bound->name, table)) return false;
    return true;
  };
  // The short way is only for a statement that runs at once. One that was prepared earlier looks
  // at the file again, which may have changed since.
  if (statement.runsAtOnce && isKnown()) return known;
  // Asked for once: a UNION may name the table a thousand times, and opens it for each.
  const FileStamp columns = columnsStamp(statement.connection);
  for (BoundDefinition* bound = statement.definitions; bound; bound = bound->next)
    if (sameName(bound->name, table)) requireSame(statement, *bound, columns);
  // The caller gets the stamp that the definitions now agree with.
  return columns;
}

void getTableForeignKeys(DamStmt& statement, XmTree& tree, const ObjectName& table,
                         DamObjList& list) {
  // Without files the list stays as it was. The temporary Lookup holds its lock until the keys
  // have been added.
  if (!goesWithoutFiles(statement.connection))
    Lookup(statement, tree).addAll(DAMOBJ_TYPE_FKEY, table, list);
}

StoredProcedure getProcedureSchema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                                   const NameDefaults& defaults) {
  // One Lookup serves both searches, so that the procedure and its parameters are read under the
  // same lock. Unlike a table without columns, a procedure without parameters is valid.
  Lookup lookup(statement, tree);
  DamObj* found = lookup.find(DAMOBJ_TYPE_PROC, name, defaults);
  if (!found) refuse(Message::InvalidProcedure, formatted("%ls", name.name), name.name);

  auto& procedure = recordOf<DamProcObjW>(*found);
  const StoredProcedure stored{procedure, newObjectList(tree)};
  lookup.addAll(DAMOBJ_TYPE_PROC_COLUMN, {procedure.lf_qualifier, procedure.lf_owner, name.name},
                stored.columns);
  TRACE(TM_PROVIDER_RESULT, "Schema Info for Procedure:%s. ", name.name);
  TRACE(TM_PROVIDER_RESULT, "Procedure: <%ls>", name.name);
  return stored;
}

bool isTableListed(DamStmt& statement, const ObjectName& name) {
  if (goesWithoutFiles(statement.connection)) return false;
  const std::string& folder = statement.connection.schemaPath;
  const FolderLock lock(folder, FolderLock::kRead, &statement);
  // The name of a system table counts as listed without a search, so that no view can take it.
  return isSystemTableName(false, name.name) ||
         findRow(lock, schemaFile(folder, DAMOBJ_TYPE_TABLE), rowsOfView(name));
}

void storeViewRows(DamStmt& statement, const ViewRows& view) {
  const std::string& folder = statement.connection.schemaPath;
  const RecordFile columns = schemaFile(folder, DAMOBJ_TYPE_COLUMN);
  const auto& [qualifier, owner, name] = view.name;
  FileChanges changes(folder, &statement);
  // Only the file of tables is asked, so columns left without a table row don't count as a view.
  if (isTableListed(statement, view.name)) fail(Message::ViewExists, name);
  // First the columns that a killed CREATE VIEW may have left.
  removeRows(changes, columns, name, rowsOfView(view.name));
  changes.commit(false);

  TRACE(TM_DETAIL, "dam_set_view_info() calling ip_set_view_columns.");
  for (const ViewColumn& column : view.columns) {
    // A definition of 130 characters with two bytes each has 260 bytes and is refused. This
    // happens before the final commit.
    if (platform::utf8Length(column.definition) > kMaxViewDefinitionBytes) {
      TRACE(TM_ERROR, "dam_set_view_info() ip_set_view_columns() returned error.");
      failWithText(
          Message::General,
          advised(formatted("LF_USERDATA information of column exceeds maximum limit of %d",
                            kMaxViewDefinitionBytes),
                  "LONG VIEW COLUMN"));
    }
    changes.appendTo(columns).add(makeRecord(
        qualifier, owner, name, column.name, column.dataType, csv_type_name(column.dataType),
        column.length, column.precision, column.radix, column.scale, column.nullable, "",
        column.definition, view.operatorSupport, kNotPseudoColumn, 0, ""));
  }
  TRACE(TM_DETAIL, "dam_set_view_info() calling ip_set_view_info.");
  // The row that makes the view exist for isTableListed is added last, behind all its columns.
  changes.appendTo(schemaFile(folder, DAMOBJ_TYPE_TABLE))
      .add(makeRecord(qualifier, owner, name, kViewType, view.path, view.userData,
                      view.functionSupport, ""));
  changes.commit();
}

bool removeViewRows(DamStmt& statement, const ObjectName& name) {
  if (goesWithoutFiles(statement.connection)) return false;
  const std::string& folder = statement.connection.schemaPath;
  FileChanges changes(folder, &statement);
  // Serves three ends: it shows that a view was found, lets at most one row be removed, and keeps
  // the owner for the search of the columns, since the name may not state one.
  std::optional<std::u16string> owner;
  removeRows(changes, schemaFile(folder, DAMOBJ_TYPE_TABLE), name.name, [&](SchemaRow& row) {
    if (owner || !rowsOfView(name)(row) || !row.is(kTableTypeField, kViewType)) return false;
    // Even an empty owner sets the optional, so the view still counts as found.
    owner = row.text(kOwnerField);
    return true;
  });
  // No row was chosen, so there is nothing to commit.
  if (!owner) return false;
  changes.commit();
  // The view is gone. Columns that can't be removed now go when another gets its name.
  changes.tryToCommit([&] {
    removeRows(changes, schemaFile(folder, DAMOBJ_TYPE_COLUMN), name.name, [&](SchemaRow& row) {
      return row.belongsTo(*owner, name.name) && row.is(kQualifierField, name.qualifier);
    });
  });
  return true;
}

}  // namespace engine
