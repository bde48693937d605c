// The schema database: six record files in the connection's schema folder that describe the tables,
// views and procedures of a static schema. They are the data files of the system tables. A table is
// remembered only while these files stay as they are (schema_memory.h), so every statement sees
// what other processes have defined.
//
// The lookups answer with schema objects, as a provider's schema function would. In these, numbers
// that the file leaves empty are 0, `lf_nullable` is 0 or 1, and empty texts are empty, not NULL;
// only in foreign-key objects are they NULL.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "engine/tree/schema/table_definition.h"
#include "platform/file_status.h"

namespace engine {

struct DamConn;
struct DamStmt;

// Writes the six files, with the system tables in them, if the schema folder exists, is writable
// and has neither them nor a binary schema. For connecting with a static schema.
void prepareSchemaFolder(DamConn& connection);

// Whether the tables and views of this owner are the user's own, which a name without an owner
// means before any others.
bool isOwnName(const DamConn& connection, std::u16string_view owner);

// What a name without qualifier or owner must have; without a default, anything.
struct NameDefaults {
  std::optional<std::u16string_view> qualifier;
  std::optional<std::u16string_view> owner;
};

// The lists are in file order. A view has no keys and no indexes.
struct StoredTable {
  DamTableObjW& table;
  DamObjList& columns;
  DamObjList& keys;  // its primary key, and the foreign keys that refer to it
  DamObjList& indexes;
  std::u16string viewText;
};
// Fails with "Base table not found". The objects last until the connection's next lookup, and no
// longer than `tree`. The statement remembers the answer.
StoredTable getTableSchema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                           const NameDefaults& defaults);

// Between the prepare and an execution anybody may drop a table or view and make another of its
// name, and the old columns would put values into the wrong fields. This names one that the
// statement has looked up and whose definition is no longer the same; empty if there is none.
std::u16string findChangedDefinition(DamStmt& statement);
// These fail if there is one, and say so in DamStmt::hasOutdatedPlan.
//
// The first is for the start of an execution. It leaves out the tables of the built-in store, which
// calls the second under the lock that it opens the table's file with.
void requireSameDefinitions(DamStmt& statement);
// Answers with the state of the file of columns. Whoever has read the table's file in the state
// `known` is spared a further look if the statement has only just found it in that one.
platform::FileStamp requireSameDefinition(DamStmt& statement, std::u16string_view table,
                                          const platform::FileStamp& known = {});
[[noreturn]] void failForChangedDefinition(std::u16string_view table);

// Adds the primary key of a table, and the foreign keys that refer to it.
void getTableForeignKeys(DamStmt& statement, XmTree& tree, const ObjectName& table,
                         DamObjList& list);

struct StoredProcedure {
  DamProcObjW& procedure;
  DamObjList& columns;
};
// Fails with "Invalid Procedure".
StoredProcedure getProcedureSchema(DamStmt& statement, XmTree& tree, const ObjectName& name,
                                   const NameDefaults& defaults);

// ---- Views. An empty owner stands for any owner, an empty qualifier only for itself. To change
// these rows and the view file as one step, hold a FolderLock around both.

struct ViewColumn {
  std::u16string name;
  int dataType, length, precision, radix, scale, nullable;
  std::u16string definition;  // the expression in each member of the query, joined by "#LF#"
};

struct ViewRows {
  ObjectName name;
  std::u16string_view path;
  std::u16string_view userData;
  int functionSupport = 0;
  int operatorSupport = 0;
  std::span<const ViewColumn> columns;
};

// Whether a table or a view of this name is listed.
bool isTableListed(DamStmt& statement, const ObjectName& name);

// Writes all rows of a view, or none.
void storeViewRows(DamStmt& statement, const ViewRows& view);

// False when there is no such view. A table is no view.
bool removeViewRows(DamStmt& statement, const ObjectName& name);

}  // namespace engine
