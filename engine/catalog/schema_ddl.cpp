// The four definition statements. They write the rows of the system tables straight into the schema
// files, where SQL would compare names more loosely than the lookups do.
#include "engine/catalog/schema_ddl.h"

#include <set>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/column_defaults.h"
#include "engine/catalog/default_rows.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/system_catalog.h"
#include "engine/catalog/table_file.h"
#include "engine/tree/nodes.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {
namespace {

using Text = std::u16string_view;

template <class... Arguments>
[[noreturn]] void refuse(std::string_view pattern, const Arguments&... arguments) {
  failWithText(Message::General, formatted(pattern, arguments...));
}

Text orElse(Text text, Text otherwise) { return text.empty() ? otherwise : text; }

ColumnSize sizeOf(const DamColumnObjW& column) {
  const int type = column.data_type;
  const int length = DAMOBJ_NUMBER_OF(column, lf_length, 0);
  const int precision = DAMOBJ_NUMBER_OF(column, lf_precision, 0);
  if (isText(type) && !isLong(type) && length > 0) return {length, 0, length};
  if (isDecimal(type) && precision > 0) {
    constexpr int kSignAndPoint = 2;
    return {precision, static_cast<int16_t>(DAMOBJ_NUMBER_OF(column, lf_scale, 0)),
            std::min(precision, INT32_MAX - kSignAndPoint) + kSignAndPoint};
  }
  return getTypeDefaults(type);
}

bool hasScale(int type) {
  return isDecimal(type) || type == SQL_INTEGER || type == SQL_SMALLINT || type == SQL_BIGINT ||
         type == SQL_TIMESTAMP;
}

bool isPrimaryKey(const DamStatObjW& key) {
  const int type = DAMOBJ_NUMBER_OF(key, lf_type, 0);
  return type == DAM_KEY_PRIMARY || type == DAM_KEY_PRIMARY_AND_UNIQUE;
}

std::u16string generatedIndexName(const DamStatObjW& key, int number, Text table) {
  const bool unique = DAMOBJ_NUMBER_OF(key, lf_type, 0) == DAM_KEY_UNIQUE;
  const std::string name = isPrimaryKey(key)
                               ? formatted("LF_PK_%ls", table)
                               : formatted(unique ? "LF_UK%d_%ls" : "LF_OK%d_%ls", number, table);
  return std::u16string(platform::cutText(platform::toUtf16(name), DAMOBJ_MAX_NAME));
}

const char* collationOf(const DamStatObjW& column) {
  return column.lf_collation_ind != DAMOBJ_NULL && column.lf_collation[0] ? column.lf_collation
                                                                          : "A";
}

std::string indexRecord(const ObjectName& table, Text indexQualifier, Text index,
                        const DamStatObjW& column) {
  return makeRecord(table.qualifier, table.owner, table.name,
                    DAMOBJ_NUMBER_OF(column, non_unique, 0), indexQualifier, index, DAM_INDEX_OTHER,
                    DAMOBJ_NUMBER_OF(column, seq_in_index, 1), DAMOBJ_TEXT_OF(column, column_name),
                    collationOf(column), "", "", "");
}

class Definition {
 public:
  Definition(SqlStmtNode& node, TableData data)
      : connection_(node.hstmt->connection),
        objects_(*node.ddl),
        definesCheck_(node.definesCheck),
        folder_(connection_.schemaPath),
        keepsData_(data == TableData::kInFolder),
        changes_(folder_, node.hstmt) {
    // The binary schema is read-only, and the files are not what the connection sees.
    if (connection_.properties.dynamicSchema) fail(Message::SchemaTablesReadOnly);
  }

  void createTable() {
    const auto* table = objectsOf<DamTableObjW>(objects_.tables).first();
    if (!table) return;
    const ObjectName name = fullNameOf(*table);
    const bool isSystemName = isSystemTableName(false, name.name);
    if (isSystemName || isListed(name)) {
      refuse("Table <%ls> already exists in the schema of user <%ls>.", name.name,
             isSystemName ? kSystemOwner : name.owner);
    }
    refuseRepeatedColumns();
    std::optional<TableFile> data;
    if (keepsData_) {
      const std::string path = csv_build_data_file_name(folder_, name.owner, name.name, {});
      if (data.emplace(changes_.lock(), folder_, path).isBlocked() || belongsToAnother(path, name))
        refuse("Unexpected error. Datafile <%s> already exists.", path);
    }
    // First the rows that a killed CREATE or DROP may have left under this name.
    removeDetails(name, false);
    changes_.commit(false);

    addColumns(name);
    addKeys(name);
    addReferences(name);
    append(DAMOBJ_TYPE_TABLE, makeRecord(name.qualifier, name.owner, name.name, kTableType, "", "",
                                         "", DAMOBJ_TEXT_OF(*table, lf_userdata)));
    if (!data) return changes_.commit();
    try {
      data->create();
      changes_.commit();
    } catch (...) {
      changes_.takeBack();  // first, as a table can't be without its file
      changes_.tryToCommit([&] { data->undoCreate(); });
      throw;
    }
    warnOfWhatDoesNotHold();
  }

  void dropTable() {
    const auto* table = objectsOf<DamTableObjW>(objects_.tables).first();
    if (!table) return;
    const ObjectName name = fullNameOf(*table);
    bool ownsFile = keepsData_ && staysInFolder(name.owner, name.name);
    const bool found =
        removeRows(changes_, file(DAMOBJ_TYPE_TABLE), name.name, [&](SchemaRow& row) {
          if (!row.belongsTo(name.owner, name.name) || row.is(kTableTypeField, kViewType))
            return false;
          if (row.is(kTableTypeField, kSystemTableType) || isSystemTableName(false, name.name))
            refuse("System table <%ls> cannot be dropped.", name.name);
          if (!row.text(kTablePathField).empty()) ownsFile = false;
          return true;
        });
    if (!found) refuseMissing(name);

    const std::string path =
        ownsFile ? csv_build_data_file_name(folder_, name.owner, name.name, {}) : "";
    std::optional<TableFile> data;
    if (ownsFile && !belongsToAnother(path, name))
      data.emplace(changes_.lock(), folder_, path).markAsDropped();
    try {
      changes_.commit();
    } catch (...) {
      if (data) data->unmark();
      throw;
    }
    // The table is gone. What is left of its details goes when another gets its name.
    changes_.tryToCommit([&] { removeDetails(name, true); });
    if (data) changes_.tryToCommit([&] { data->remove(); });
    TRACE(TM_INFORMATION, "Table '%ls' successfully dropped.", name.name);
  }

  void createIndex() {
    const auto* first = objectsOf<DamStatObjW>(objects_.stats).first();
    if (!first) return;
    const ObjectName table = fullNameOf(*first);
    const Text qualifier = orElse(DAMOBJ_TEXT_OF(*first, index_qualifier), table.qualifier);
    const Text index = DAMOBJ_TEXT_OF(*first, index_name);
    if (!isListed(table)) refuseMissing(table);
    auto isOfTable = [&](SchemaRow& row) { return row.belongsTo(table.owner, table.name); };
    if (hasIndex(qualifier, index) || hasRow(DAMOBJ_TYPE_STAT, [&](SchemaRow& row) {
          return isOfTable(row) && row.is(kIndexNameField, index);
        })) {
      refuseRepeatedIndex(qualifier, index);
    }
    requireIndexColumns(table, [&](Text column) {
      return hasRow(DAMOBJ_TYPE_COLUMN, [&](SchemaRow& row) {
        return isOfTable(row) && row.is(kColumnNameField, column);
      });
    });
    // Not an append, of which a kill could leave some columns.
    RecordEditor& editor = changes_.edit(file(DAMOBJ_TYPE_STAT));
    for (const auto& column : objectsOf<DamStatObjW>(objects_.stats))
      editor.append(indexRecord(table, qualifier, index, column));
    changes_.commit();
    if (keepsData_) warnOfWhatDoesNotHold();
  }

  void dropIndex() {
    const auto* first = objectsOf<DamStatObjW>(objects_.stats).first();
    if (!first) return;
    const Text qualifier =
        orElse(DAMOBJ_TEXT_OF(*first, index_qualifier), connection_.currentQualifier);
    const Text index = DAMOBJ_TEXT_OF(*first, index_name);
    if (!hasIndex(qualifier, index)) refuse("Index <%ls.%ls> does not exist.", qualifier, index);
    removeRows(changes_, file(DAMOBJ_TYPE_STAT), index,
               [&](SchemaRow& row) { return row.is(kIndexNameField, index); });
    changes_.commit();
  }

 private:
  RecordFile file(int kind) const { return schemaFile(folder_, kind); }
  void append(int kind, const std::string& record) { changes_.appendTo(file(kind)).add(record); }
  bool hasRow(int kind, const RowTest& test) { return findRow(changes_.lock(), file(kind), test); }

  template <class Record>
  ObjectName fullNameOf(const Record& object) const {
    return {orElse(DAMOBJ_TEXT_OF(object, table_qualifier), connection_.currentQualifier),
            orElse(DAMOBJ_TEXT_OF(object, table_owner), connection_.currentOwner),
            DAMOBJ_TEXT_OF(object, table_name)};
  }

  [[noreturn]] static void refuseMissing(const ObjectName& table) {
    refuse("Table <%ls> does not exist in the schema of user: <%ls>.", table.name, table.owner);
  }

  // A table can't be bound, and so not be read, while two of its indexes have one name or one of
  // them has a column that the table lacks.
  [[noreturn]] static void refuseRepeatedIndex(Text qualifier, Text index) {
    refuse("Index <%s.%s> already exists.", qualifier, index);
  }

  void requireIndexColumns(const ObjectName& table, const std::function<bool(Text)>& exists) const {
    for (const auto& column : objectsOf<DamStatObjW>(objects_.stats)) {
      const Text name = DAMOBJ_TEXT_OF(column, column_name);
      if (!exists(name)) fail(Message::InvalidStatisticsColumn, name, table.name);
    }
  }

  bool isListed(const ObjectName& table) {
    return hasRow(DAMOBJ_TYPE_TABLE,
                  [&](SchemaRow& row) { return row.belongsTo(table.owner, table.name); });
  }

  bool hasIndex(Text qualifier, Text index) {
    return hasRow(DAMOBJ_TYPE_STAT, [&](SchemaRow& row) {
      return row.is(kIndexNameField, index) && row.is(kIndexQualifierField, qualifier);
    });
  }

  // Two owners share the folder itself, and a table path can name any file.
  bool belongsToAnother(const std::string& path, const ObjectName& table) {
    const std::string wanted = platform::canonicalPath(path);
    return hasRow(DAMOBJ_TYPE_TABLE, [&](SchemaRow& row) {
      if (row.belongsTo(table.owner, table.name) || row.is(kTableTypeField, kViewType))
        return false;
      // Without a path of its own it has another file, since that has its name.
      if (row.isClearlyNot(kNameField, table.name) && row.text(kTablePathField).empty())
        return false;
      const std::u16string owner(row.text(kOwnerField)), name(row.text(kNameField));
      const Text tablePath = row.text(kTablePathField);
      if (tablePath.empty() && !staysInFolder(owner, name)) return false;
      const std::string other = csv_build_data_file_name(folder_, owner, name, tablePath);
      return tablePath.empty() ? other == path : platform::canonicalPath(other) == wanted;
    });
  }

  // The foreign keys of other tables may refer to a table before it is created.
  void removeDetails(const ObjectName& table, bool withReferencesToIt) {
    auto isOfTable = [&](SchemaRow& row) { return row.belongsTo(table.owner, table.name); };
    removeRows(changes_, file(DAMOBJ_TYPE_COLUMN), table.name, isOfTable);
    removeRows(changes_, file(DAMOBJ_TYPE_STAT), table.name, isOfTable);
    removeRows(changes_, file(DAMOBJ_TYPE_FKEY), table.name, [&](SchemaRow& row) {
      return (isOfTable(row) && (withReferencesToIt || row.text(kReferringNameField).empty())) ||
             (row.is(kReferringNameField, table.name) && row.is(kReferringOwnerField, table.owner));
    });
  }

  // No statement could name the second of two such columns.
  void refuseRepeatedColumns() {
    std::set<std::u16string> names;
    for (const auto& column : objectsOf<DamColumnObjW>(objects_.columns)) {
      const Text name = DAMOBJ_TEXT_OF(column, column_name);
      if (!names.insert(platform::toLower(name)).second)
        refuse("Column <%ls> is named more than once.", name);
    }
  }

  void addColumns(const ObjectName& table) {
    for (const auto& column : objectsOf<DamColumnObjW>(objects_.columns)) {
      const ColumnSize size = sizeOf(column);
      append(DAMOBJ_TYPE_COLUMN,
             makeRecord(table.qualifier, table.owner, table.name,
                        DAMOBJ_TEXT_OF(column, column_name), column.data_type,
                        DAMOBJ_TEXT_OF(column, type_name), size.length, size.precision, "",
                        hasScale(column.data_type) ? std::to_string(size.scale) : "",
                        DAMOBJ_NUMBER_OF(column, lf_nullable, 1), 0,
                        DAMOBJ_TEXT_OF(column, lf_userdata), "", "", kBestRowIdentifier, ""));
    }
  }

  void addKeys(const ObjectName& table) {
    requireIndexColumns(table, [&](Text name) {
      for (const auto& column : objectsOf<DamColumnObjW>(objects_.columns))
        if (sameName(DAMOBJ_TEXT_OF(column, column_name), name)) return true;
      return false;
    });
    std::vector<std::u16string> names;
    for (const auto& key : objectsOf<DamStatObjW>(objects_.stats)) {
      const int sequence = DAMOBJ_NUMBER_OF(key, seq_in_index, 1);
      // There is one object for each column of a key, so a first column begins the next key.
      if (sequence == 1 || names.empty()) {
        const std::u16string name(orElse(DAMOBJ_TEXT_OF(key, index_name),
                                         generatedIndexName(key, names.size() + 1, table.name)));
        if (std::ranges::any_of(names, [&](Text other) { return sameName(other, name); }))
          refuseRepeatedIndex(table.qualifier, name);
        names.push_back(name);
      }
      append(DAMOBJ_TYPE_STAT, indexRecord(table, table.qualifier, names.back(), key));
      // A primary key is also a row among the foreign keys, without a referring table.
      if (!isPrimaryKey(key)) continue;
      append(DAMOBJ_TYPE_FKEY,
             makeRecord(table.qualifier, table.owner, table.name, DAMOBJ_TEXT_OF(key, column_name),
                        "", "", "", "", sequence, "", "", "", DAMOBJ_TEXT_OF(key, index_name)));
    }
  }

  void warnOfWhatDoesNotHold() const {
    std::set<std::string> words;
    for (const auto& key : objectsOf<DamStatObjW>(objects_.stats))
      if (!DAMOBJ_NUMBER_OF(key, non_unique, 0))
        words.insert(isPrimaryKey(key) ? "PRIMARY KEY" : "UNIQUE");
    if (objectsOf<DamFkeyObjW>(objects_.fkeys).first()) words.insert("REFERENCES");
    if (definesCheck_) words.insert("CHECK");
    for (const auto& column : objectsOf<DamColumnObjW>(objects_.columns)) {
      const Text userData = DAMOBJ_TEXT_OF(column, lf_userdata);
      if (isDefault(userData) && !hasDefault(userData, column.data_type))
        words.insert(platform::toUtf8(userData));
    }
    if (words.empty()) return;
    std::string list;
    for (const std::string& word : words) list.append(list.empty() ? "" : ", ").append(word);
    addErrorWithState("01000", formatted("Without effect in the store: %s.", list));
  }

  void addReferences(const ObjectName& table) {
    for (const auto& key : objectsOf<DamFkeyObjW>(objects_.fkeys)) {
      const Text column = DAMOBJ_TEXT_OF(key, fkcolumn_name);
      append(DAMOBJ_TYPE_FKEY,
             makeRecord(
                 orElse(DAMOBJ_TEXT_OF(key, pktable_qualifier), connection_.currentQualifier),
                 orElse(DAMOBJ_TEXT_OF(key, pktable_owner), connection_.currentOwner),
                 DAMOBJ_TEXT_OF(key, pktable_name),
                 orElse(DAMOBJ_TEXT_OF(key, pkcolumn_name), column), table.qualifier, table.owner,
                 table.name, column, DAMOBJ_NUMBER_OF(key, key_seq, 1), "", "", "", ""));
    }
  }

  const DamConn& connection_;
  const DamObjListSet& objects_;
  const bool definesCheck_;
  const std::string& folder_;
  const bool keepsData_;
  FileChanges changes_;
};

struct DdlCommand {
  int type;
  const char* words;
  void (Definition::*run)();
};
constexpr DdlCommand kCommands[] = {{DAM_CREATE_TABLE, "CREATE TABLE", &Definition::createTable},
                                    {DAM_DROP_TABLE, "DROP TABLE", &Definition::dropTable},
                                    {DAM_CREATE_INDEX, "CREATE INDEX", &Definition::createIndex},
                                    {DAM_DROP_INDEX, "DROP INDEX", &Definition::dropIndex},
                                    {DAM_CREATE_VIEW, "CREATE VIEW", nullptr},
                                    {DAM_DROP_VIEW, "DROP VIEW", nullptr},
                                    {DAM_ALTER_TABLE, "ALTER TABLE", nullptr}};

}  // namespace

void lfip_schema_ddl(SqlStmtNode& node, int statementType, TableData data) {
  if (!node.hstmt->connection.properties.allowSchemaUpdate) fail(Message::SchemaChangesNotAllowed);
  const DdlCommand* command = std::ranges::find(kCommands, statementType, &DdlCommand::type);
  if (command == std::end(kCommands)) refuse("Invalid DDL command:%d", statementType);
  const bool ofStore = data == TableData::kInFolder;
  TRACE(TM_INFORMATION, "%s():%s command is being %s", ofStore ? __func__ : "dam_ip_ddl",
        command->words, ofStore || command->run ? "processed" : "ignored");
  if (command->run && node.ddl) (Definition(node, data).*command->run)();
}

}  // namespace engine

int dam_ip_ddl(IP_HDBC, DAM_HSTMT hstmt, int type, int64_t* rows) {
  using namespace engine;
  TRACE_CALL();
  return guarded(DAM_FAILURE, [&] {
    lfip_schema_ddl(*hstmt, type, TableData::kWithProvider);
    setOut(rows, 0);
    return DAM_SUCCESS;
  });
}
