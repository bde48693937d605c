// The two kinds of built-in provider behind a distributed connection, and their registry. The
// coordinator lists the databases and knows the names that users write; a database's provider runs
// the texts that the engine writes for it. One object serves one connection. Every function records
// its errors and throws Failure.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/distributed/dialects.h"
#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

class DatabaseCall;
class DistributedConnection;

// ---- Databases

// Filled by the coordinator, for the database's provider.
struct ConnectionInformation {
  std::string connectString;
  std::u16string schema;
  const DamConn* user = nullptr;  // who is connected through the engine; outlasts the provider
};

// What is known of a column beside DAM_COLUMN_*. Others ask by the functions in
// provider/loose_columns.h and provider/stored_forms.h.
enum ColumnTraits {
  kColumnIsNumbered = 0x10000,      // a new row gets the next number
  kColumnIsUuid = 0x20000,          // equal values have the same text
  kColumnIsAddress = 0x40000,       // a CAST to a text adds a mask
  kColumnIsMoney = 0x80000,         // read and written as a number
  kColumnIsEnum = 0x100000,         // compared as its text
  kColumnIsLoose = 0x200000,        // whatever its type
  kColumnHasNumbers = 0x400000,     // holds texts, and also numbers or pictures
  kColumnIsEmpty = 0x800000,        // so far, so that its type is open
  kColumnMakesNumbers = 0x1000000,  // of the texts '+49' and '0400'
  kColumnKeepsTexts = 0x2000000,    // beside bytes
  kColumnIsComputed = 0x4000000,    // by a view
  kColumnIsConverted = 0x8000000,   // another data source computes by its own type

  // What a reference wants of a loose column, unless it is its type's value: the value as it is
  // stored, or its number, which a text such as N/A hasn't. A DOUBLE lacks digits of a long key, so
  // there is also the integer. Such a column of the table follows its own.
  kColumnReadAsStored = 0x10000000,
  kColumnReadAsNumber = 0x20000000,
  kColumnReadAsInteger = 0x40000000,
};

// A column of a table, a procedure or a result, in the engine's types.
struct CatalogColumn {
  std::u16string name;
  std::u16string remarks;
  XoType type = SQL_WVARCHAR;
  int size = 0, scale = 0;
  bool nullable = true;
  // `type` only stands in for one that the engine lacks, so the database compares it differently.
  bool hasUnknownType = false;
  uint32_t traits = 0;           // ColumnTraits and DAM_COLUMN_* bits
  int role = kProcResultColumn;  // of a procedure's

  bool operator==(const CatalogColumn&) const = default;
};

struct CatalogIndexColumn {
  std::u16string index, column;
  bool unique;
  int type, position;
};

// A column of a foreign key, or of a primary key, which leaves the referring names empty.
struct CatalogKeyColumn {
  std::u16string table, column, referringTable, referringColumn, name, referringName;
  int position, updateRule, deleteRule;
};

// The database has failed to compare a text with a column whose character set lacks it.
struct CollationFailure : Failure {};

// The database can't describe a view, as when the table is gone that it reads.
struct BrokenView : Failure {};

// What is open at a database. Destroying it drops the rest.
class DatabaseResult {
 public:
  virtual ~DatabaseResult() = default;
  // Adds the next block of rows to `call`. False when that was the last.
  virtual bool fetch(DatabaseCall& call) = 0;
  // Whether its driver has read all rows already, so that not fetching them spares nothing.
  virtual bool isRead() const { return false; }

  // For procedures: the columns of the current result set, and the step to the next that has any.
  virtual std::vector<CatalogColumn> describe() { return {}; }
  virtual bool nextResultSet() { return false; }
};

class DamDbIpInterface {
 public:
  using Name = const std::u16string&;
  // Columns that a statement compares or computes with, and whether it takes them for numbers.
  using Uses = std::map<std::u16string, bool>;
  // A text that is run once for each row of parameters.
  struct Change {
    std::u16string text;
    std::vector<std::vector<Value>> parameters;
  };

  // Disconnects.
  virtual ~DamDbIpInterface() = default;
  virtual void complete_connect(const ConnectionInformation& information) = 0;
  virtual const Dialect& dialect() const = 0;
  // Whether a text that it is sent may have any character.
  virtual bool takesAllTexts() const { return true; }
  // That of its tables, as far as it is known.
  virtual std::u16string schema() const { return {}; }

  // Fails if the connection is of no use any more, as far as that is known without asking.
  virtual void requireUsable() {}
  // Whether it has ended, as a server ends one that was idle for a night.
  virtual bool isLost() { return false; }

  // Start the SELECT, or the procedure call, that `call` holds.
  virtual std::unique_ptr<DatabaseResult> execute(DatabaseCall& call) = 0;
  virtual std::unique_ptr<DatabaseResult> procedure(DatabaseCall& call) { return execute(call); }
  // What is read of a table from now on still holds when it is changed, or that or a reading fails
  // with an SQLSTATE of class 40. Until the result is destroyed; null where that isn't possible.
  // `name` is as a text has it.
  virtual std::shared_ptr<void> hold(DamStmt&, Name /*name*/) { return {}; }
  // Runs all or nothing, and returns the rows affected. What the database can't undo is told by the
  // error.
  virtual int64_t change(DamStmt& statement, std::span<const Change> changes) = 0;

  // The catalog of the schema. Names are spelled exactly as the database has them.
  virtual std::vector<std::u16string> tables() { return {}; }
  virtual std::vector<CatalogColumn> columns(Name) { return {}; }
  // Their types, as a query for all of them is answered; none if it isn't. Far quicker than the
  // catalog.
  virtual std::vector<CatalogColumn> typesOfColumns(DamStmt&, Name) { return {}; }
  // Whether the values have given some of the last `columns` another type. Where that is slow to
  // find out, only those in `uses` are looked at.
  virtual bool hasOtherTypes(Name /*table*/, const Uses&) { return false; }
  // Fails if the times in a column of the last `columns` are another zone's.
  virtual void requireTrueTimes(Name /*table*/, Name /*column*/) {}
  // Whether the database would compare values of a column of this type otherwise than the engine.
  virtual bool hasLooseValues(Name /*table*/, Name /*column*/, XoType) { return false; }
  virtual std::vector<CatalogIndexColumn> indexes(Name) { return {}; }
  virtual std::vector<CatalogKeyColumn> primaryKey(Name) { return {}; }
  // The keys that refer to the table, or those by which it refers to others.
  virtual std::vector<CatalogKeyColumn> foreignKeys(Name, bool /*ofReferringTable*/) { return {}; }
  virtual std::vector<std::u16string> procedures() { return {}; }
  virtual std::vector<CatalogColumn> procedureColumns(Name) { return {}; }
};

// ---- Coordinators

enum JoinSyntax { kAnsiJoins = 1, kJoinsInWhere, kEscapedJoins, kNestedJoins };

struct DatabaseSettings {
  int iSqlSyntaxType = kAnsiJoins;
  int bUseTableQualifier = 0;
  int bUseTableOwner = 0;
  int bUseUnicodeLiteralPrefix = 0;
};

struct ListedDatabase {
  std::u16string name;
  std::string type, connectString;
};

// The names of a table, a view or a procedure; the first two may be empty.
struct QualifiedName {
  std::u16string_view qualifier, owner, name;

  template <class Node>
  static QualifiedName of(const Node& node) {
    return {node.qualifier, node.owner, node.name};
  }
};

// Where a table or a procedure is, and how it is called there.
struct Location {
  bool operator==(const Location&) const = default;

  std::u16string database, owner, name;
};

struct FunctionSupport {
  bool valid = false;
  bool formatBracket = false;  // a call without arguments is written with "()"
};

enum class Direction { kToGlobal, kToDatabase };

class DamDqpIpInterface {
 public:
  struct SchemaRequest {
    XmTree& tree;
    int kind;
    DamObjList& list;
    const DamObj* search;
  };

  virtual ~DamDqpIpInterface() = default;

  virtual std::vector<ListedDatabase> databases() = 0;
  virtual DatabaseSettings get_db_info(std::u16string_view database) = 0;
  virtual void connect_db(ConnectionInformation& information, std::u16string_view database) = 0;

  // The schema of a user's text, of its translation, and of a view's query. A column whose user
  // data begins with '1' is translated, and one that lacks the operator = is never compared by its
  // database.
  virtual void schemaW(const SchemaRequest& request) = 0;
  virtual void schema_translated(const SchemaRequest& request) { schemaW(request); }
  virtual void schema_view(const SchemaRequest& request) { schemaW(request); }

  // The text for the databases of a validated query, which it may change.
  virtual std::u16string query_translator(SqlStmtNode& query) = 0;
  virtual std::u16string view_translator(const QualifiedName& view) = 0;
  virtual Location get_table_db(const QualifiedName& table) = 0;
  // A number for the table's columns, and whether it still has them all.
  virtual int definition_of(const Location&) { return 0; }
  virtual bool keeps_definition(const Location&, int /*definition*/) { return true; }
  // Has the table's database asked again before the next answer.
  virtual void forget_definition(const Location&) {}
  virtual FunctionSupport check_scalar_func(std::string_view function,
                                            std::u16string_view database) = 0;
  // The result may point into `arena`, into `value` or into the coordinator.
  virtual Value translate_value(Direction direction, std::u16string_view columnData,
                                const Value& value, Arena& arena) = 0;

  // No database: the procedure is the coordinator's own.
  virtual Location get_proc_db(const QualifiedName& procedure) = 0;
  // These answer as the entries of a loaded provider do.
  virtual int execute_proc(SqlStmtNode&, int /*type*/, int64_t* /*rows*/) { return DAM_FAILURE; }
  virtual int getInfo(int /*item*/, void*, int /*size*/, int*) { return DAM_NOT_AVAILABLE; }
  virtual int setInfo(int /*item*/, const void*, int /*length*/) { return DAM_NOT_AVAILABLE; }
  virtual int init_scalar(XmTree&, ScalarFunctionList*) { return DAM_SUCCESS; }
};

// ---- The registry

template <class Function>
struct Registered {
  std::string type;
  std::function<Function> make;
};

// Filled before the first connection is made, and only read afterwards.
struct DqpRegistry {
  using ConnectW = std::unique_ptr<DamDqpIpInterface>(DistributedConnection&);
  using AllocConnect = std::unique_ptr<DamDbIpInterface>(const std::u16string& database);

  std::vector<Registered<ConnectW>> coordinators;
  std::vector<Registered<AllocConnect>> databases;
};

// It starts with the coordinator LFDQP and the database type ODBC.
DqpRegistry& dqpRegistry();

}  // namespace engine
