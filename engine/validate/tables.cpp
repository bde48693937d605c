// Fills tables and procedures from the schema. A dynamic schema is asked through the provider's
// entry; otherwise, and for the engine's own views, the schema database answers. Both give schema
// objects, so the rest is the same.
#include "engine/base/strings.h"
#include "engine/catalog/schema_database.h"
#include "engine/provider/calls.h"
#include "engine/provider/distribution.h"
#include "engine/tree/schema/object_fields.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

using Text = std::u16string_view;

// Turns the schema objects that a provider or the schema database gives into names, flags, columns
// and indexes on the table and procedure nodes of a statement. getTableSchemaInfo comes first for
// a table: it describes the node, then loads columns, keys and statistics. If columns were left
// for later, findTableColumn fetches them as they are named, and bindIndexColumns ties index rows
// to column numbers through it. The schema objects mostly lie in a scratch tree that ends with the
// call, while what a node keeps is made in the tree of the validation.
constexpr size_t kMaxColumnUserData = 1025;
constexpr int kRowIdIndex = 7;  // the type of the index that the engine derives from a row id
constexpr int16_t kAscending = 1, kDescending = 2;

// A part that the statement leaves out goes into a request as a null pointer, not as an empty
// string.
const char16_t* orNull(WideText text) { return text.empty() ? nullptr : text.c_str(); }

// A request for the objects of one table or procedure, or of one of its columns.
template <class Named>
DamObj* searchFor(XmTree& tree, int kind, const Named& named, WideText column = {}) {
  // The name parts are found by their position in the layout, so each kind that is passed here
  // must have its qualifier, owner and name fields at these three places. The column name is
  // looked up by its field name instead, and only when a column is given: a request without it is
  // for all columns.
  DamObj& search = newObject(tree, kind);
  const std::span<const ObjectField> fields = layoutOf(kind)->fields;
  putField(search, fields[kQualifierField], orNull(named.qualifier));
  putField(search, fields[kOwnerField], orNull(named.owner));
  putField(search, fields[kNameField], orNull(named.name));
  if (!column.empty()) putField(search, layoutOf(kind)->field("column_name"), column.c_str());
  return &search;
}

template <class Named>
DamObjList& ask(DamStmt& hstmt, XmTree& tree, int kind, const Named& named, WideText column = {}) {
  // The list belongs to `tree`, so the reference is good only as long as that tree. Callers that
  // need the answer just for a moment pass a scratch tree.
  DamObjList& list = newObjectList(tree, kind);
  callProviderSchema(hstmt, tree, kind, list, searchFor(tree, kind, named, column));
  return list;
}

// A default is set only where its property is on. One that is not set puts no restriction on the
// objects, see isAcceptable.
NameDefaults nameDefaults(const DamConn& connection) {
  NameDefaults defaults;
  if (connection.properties.validateTableWithQualifier)
    defaults.qualifier = connection.currentQualifier;
  if (connection.properties.validateTableWithOwner) defaults.owner = connection.currentOwner;
  return defaults;
}

// A part that the statement leaves out must be the connection's, if the provider wants that.
template <class Named>
bool isAcceptable(const DamConn& connection, const Named& named, Text qualifier, Text owner) {
  // Only parts that the statement leaves out are compared, as a part that it names has already
  // gone into the request. With validateTableWithOwner on and LFUSER as the current owner, a plain
  // `t` rejects an object owned by OTHER, while `OTHER.t` accepts it.
  const NameDefaults defaults = nameDefaults(connection);
  return (!defaults.qualifier || !named.qualifier.empty() ||
          sameName(qualifier, *defaults.qualifier)) &&
         (!defaults.owner || !named.owner.empty() || sameName(owner, *defaults.owner));
}

// The result is a single flag that can be added to SqlTableNode::flags. A type other than the two
// compared here, an empty one included, counts as a base table.
uint16_t typeFlagOf(const DamTableObjW& object) {
  const Text type = DAMOBJ_TEXT_OF(object, table_type);
  return platform::equalsIgnoreCase(type, u"SYSTEM TABLE") ? kTableSystem
         : platform::equalsIgnoreCase(type, u"VIEW")       ? kTableView
                                                           : kTableBase;
}

// Several owners may have a table of the name: the user's own is preferred, else the first.
const DamTableObjW* selectTableSchemaObject(const DamConn& connection, const SqlTableNode& table,
                                            const DamObjList& list) {
  // With objects owned by A, by the user and by B, the loop passes A, remembers it as the first
  // and returns the user's. Without the user's it returns A. The result is null for an empty list
  // or when no object is acceptable, and it points into the list.
  const DamTableObjW* first = nullptr;
  for (const DamTableObjW& object : objectsOf<DamTableObjW>(list)) {
    const Text owner = DAMOBJ_TEXT_OF(object, table_owner);
    // System tables are exempt from the connection's defaults, so one that belongs to another
    // owner is still found under its plain name.
    if (typeFlagOf(object) != kTableSystem &&
        !isAcceptable(connection, table, DAMOBJ_TEXT_OF(object, table_qualifier), owner)) {
      continue;
    }
    if (isOwnName(connection, owner)) return &object;
    if (!first) first = &object;
  }
  return first;
}

// A name that is left out or spelled in another case becomes what the provider has called it, so
// that it gets its own names back.
void takeOver(XmTree& tree, WideText& name, Text described) {
  // A described name that differs in more than its case doesn't replace what the statement says.
  if (name.empty() || sameName(name, described)) name = {tree, described};
}

// Completes the node's names in place. Requests that are built from the node afterwards carry the
// full names, so columns and statistics are asked for the very object that was selected and not
// for a namesake of another owner. The flags are added to those already set, and the callers test
// them right after this.
void describeTable(XmTree& tree, SqlTableNode& table, const DamTableObjW& object) {
  takeOver(tree, table.qualifier, DAMOBJ_TEXT_OF(object, table_qualifier));
  takeOver(tree, table.owner, DAMOBJ_TEXT_OF(object, table_owner));
  takeOver(tree, table.name, DAMOBJ_TEXT_OF(object, table_name));
  table.flags |= typeFlagOf(object);
  table.path = {tree, DAMOBJ_TEXT_OF(object, table_path)};
  table.userData = {tree, DAMOBJ_TEXT_OF(object, lf_userdata)};
  table.functionSupport = csv_wtoi(DAMOBJ_TEXT_OF(object, lf_support));
}

// Precision counts characters and length counts bytes, so a wide text of precision 10 should have
// length 20 and a narrow one 10. A mismatch is only traced: the column keeps the numbers it came
// with. The 64 bits keep the doubling of a large precision from overflowing.
void checkColumnTypeLengths(const SqlColNode& column) {
  const SqlTypeInfo& type = column.type;
  const int64_t length = int64_t{type.precision} * (isWideText(type.code) ? sizeof(char16_t) : 1);
  if ((isText(type.code) || isBinary(type.code)) && type.length != length) {
    TRACE(TM_INFORMATION, damdrv_getErrorString(Message::InvalidColumnSchema), column.name,
          type.length, type.precision, type.code);
  }
}

// What the columns of tables and of procedures have in common.
template <class Record>
SqlColNode* createColumnFromInfo(XmTree& tree, const Record& object) {
  // `Record` may be any object with these field names, which is how tables and procedures share
  // this. The size is checked before a column is made: user data of exactly 1025 characters
  // passes, one more fails the statement.
  const Text userData = DAMOBJ_TEXT_OF(object, lf_userdata);
  if (userData.size() > kMaxColumnUserData) {
    failWithText(Message::General,
                 formatted("Column Userdata exceeds buffr limit of %d", kMaxColumnUserData));
  }
  // The column has no parent yet. The caller must attach it, through addColumn for a table or
  // addProcedureColumn for a procedure.
  SqlColNode* column = makeColumn(tree, nullptr, DAMOBJ_TEXT_OF(object, column_name));
  column->type =
      makeTypeInfo(tree, DAMOBJ_NUMBER_OF(object, data_type, XO_TYPE_NONE),
                   DAMOBJ_TEXT_OF(object, type_name), DAMOBJ_NUMBER_OF(object, lf_length, 0),
                   DAMOBJ_NUMBER_OF(object, lf_precision, 0), DAMOBJ_NUMBER_OF(object, lf_radix, 0),
                   DAMOBJ_NUMBER_OF(object, lf_scale, 0), DAMOBJ_NUMBER_OF(object, lf_nullable, 1));
  column->userData = {tree, userData};
  column->columnType = DAMOBJ_NUMBER_OF(object, lf_columntype, 0);
  checkColumnTypeLengths(*column);
  return column;
}

// Columns that were loaded before keep their places, since references know them by number.
void addColumns(XmTree& tree, SqlTableNode& table, const DamObjList& objects) {
  // New columns go behind the known ones. If `s` and `c` were loaded singly as numbers 0 and 1, a
  // later request for all columns skips these two and numbers the rest from 2, whatever order the
  // provider lists them in.
  const SqlColList known = table.columns;
  for (const DamColumnObjW& object : objectsOf<DamColumnObjW>(objects)) {
    if (findColumnByName(DAMOBJ_TEXT_OF(object, column_name), known)) continue;
    SqlColNode* column = createColumnFromInfo(tree, object);
    const uint32_t support = csv_wtoi(DAMOBJ_TEXT_OF(object, lf_support));
    // One number from the provider holds two things. The bits within kOpServed say which operators
    // it serves for this column, and the remaining bits become traits, so none is lost.
    column->operatorSupport = support & kOpServed;
    column->traits = support & ~kOpServed;
    column->pseudoColumn = DAMOBJ_NUMBER_OF(object, pseudo_column, 0);
    const SqlTypeInfo& type = column->type;
    TRACE(TM_DETAIL,
          "Column:%ls Data_Type=%d Precision=%d, Length=%d, Scale=%d, Nullable=%d "
          "OperatorSupport=0x%x",
          column->name, type.code, type.precision, type.length, type.scale, type.nullable, support);
    addColumn(tree, table, column);
  }
}

// Statistics come as one row for each column of an index. A row joins the index of its type and
// name, whose columns must come in order from 1. A row about the table itself makes a list of its
// own.
void addIndexColumnToStatistics(XmTree& tree, SqlTableNode& table, SqlIndexCol* row) {
  // Stays null for a row about the table itself, which therefore skips every check below and gets
  // a list of its own at the end.
  SqlIndex* index = nullptr;
  if (row->type != DAM_INDEX_TABLE_STAT) {
    // The checks stop at the first flaw, so a row that lacks both names is reported for its column
    // name.
    const char* flaw = row->columnName.empty()         ? "COLUMN_NAME is not set"
                       : row->name.empty()             ? "INDEX_NAME is not set"
                       : row->nonUnique == DAMOBJ_NULL ? "NON_UNIQUE is not set"
                                                       : nullptr;
    if (flaw) fail(Message::InvalidIndexInformation, table.name, row->name, flaw);
    // The type is compared too, so an index that the engine derives stays apart from a provider's
    // index of the same name but another type. The first row of an index stands for all of them.
    index = table.indexes.find([&](SqlIndex* other) {
      return other->front()->type == row->type && sameName(other->front()->name, row->name);
    });
    // Rows 1, 2, 3 of one index pass: the first finds no index and must be 1, and each later one
    // must follow the last row that was added. An index that starts with 2 fails with 1 as the
    // expected number.
    const int expected = index ? index->back()->ordinal + 1 : 1;
    if (row->ordinal != expected) {
      fail(Message::InvalidIndexSequence, row->name, row->ordinal, row->columnName, expected);
    }
  }
  // An index enters the list only when its first row has passed the checks and is about to be
  // added. So no index in the list is empty, which front() and back() above rely on.
  if (!index) table.indexes.append(tree, index = tree.make<SqlIndex>());
  index->append(tree, row);
}

// Copies each object into a row before it is checked. Failures are not caught here, so a flaw in
// the provider's statistics ends the validation of the statement, unlike one in a derived index.
void addStatistics(XmTree& tree, SqlTableNode& table, const DamObjList& objects) {
  for (const DamStatObjW& object : objectsOf<DamStatObjW>(objects)) {
    auto* row = tree.make<SqlIndexCol>();
    row->type = DAMOBJ_NUMBER_OF(object, lf_type, DAMOBJ_NULL);
    row->nonUnique = DAMOBJ_NUMBER_OF(object, non_unique, DAMOBJ_NULL);
    row->qualifier = {tree, DAMOBJ_TEXT_OF(object, index_qualifier)};
    row->name = {tree, DAMOBJ_TEXT_OF(object, index_name)};
    row->ordinal = DAMOBJ_NUMBER_OF(object, seq_in_index, DAMOBJ_NULL);
    row->columnName = {tree, DAMOBJ_TEXT_OF(object, column_name)};
    row->collation = object.lf_collation_ind != DAMOBJ_NULL && object.lf_collation[0] == 'A'
                         ? kAscending
                         : kDescending;
    row->cardinality = DAMOBJ_NUMBER_OF(object, lf_cardinality, DAMOBJ_NULL);
    row->pages = DAMOBJ_NUMBER_OF(object, lf_pages, DAMOBJ_NULL);
    if (object.filter_conditions_ind != DAMOBJ_NULL) row->filter = {tree, object.filter_conditions};
    addIndexColumnToStatistics(tree, table, row);
    TRACE(TM_INFORMATION,
          "Statistics: IndexName:<%ls> NonUnique=%d Type=%d SeqInIndex=%d ColumnName:<%ls> "
          "Cardinality=%ld",
          row->name, row->nonUnique, row->type, row->ordinal, row->columnName, row->cardinality);
  }
}

// A column of a unique index that the engine derives. One that doesn't fit is left out.
void addDerivedIndexColumn(XmTree& tree, SqlTableNode& table, int type, Text name, int ordinal,
                           Text column) {
  auto* row = tree.make<SqlIndexCol>();
  row->type = type;
  // A table without a qualifier gets this fixed one for the index.
  row->qualifier = table.qualifier.empty() ? WideText(u"SCHEMA") : table.qualifier;
  row->name = {tree, name};
  row->ordinal = ordinal;
  row->columnName = {tree, column};
  row->collation = kAscending;
  // The failure is caught here because the index is only an aid to the optimizer that the provider
  // never stated itself. It must not refuse a statement that is valid without it.
  guarded([&] { addIndexColumnToStatistics(tree, table, row); });
}

// Must run before addStatistics if the primary key is to lead the list of indexes, since indexes
// are appended in the order of their first rows.
void addPrimaryIndexToStatistics(Validation& v, SqlTableNode& table, const DamObjList& keys) {
  const int wanted = v.connection.properties.usePrimaryKeyAsIndex;
  TRACE(TM_INFORMATION | TM_CALL,
        "dam_add_primary_index_to_statistics(UsePkeyForIndexOptimization=%d) called.", wanted);
  for (const DamFkeyObjW& key : objectsOf<DamFkeyObjW>(keys)) {
    // Both sources give key objects of one type for primary and foreign keys. A row that names a
    // foreign key table describes a reference and is no part of the primary key. The property is
    // tested here as well because the schema database hands over its keys without regard to it.
    if (!wanted || !DAMOBJ_TEXT_OF(key, fktable_name).empty()) continue;
    const Text name = DAMOBJ_TEXT_OF(key, pk_name).empty() ? u"PrimaryKey" : key.pk_name;
    const Text column = DAMOBJ_TEXT_OF(key, pkcolumn_name);
    addDerivedIndexColumn(v.tree, table, DAM_KEY_PRIMARY, name, key.key_seq, column);
    TRACE(TM_INFORMATION, "Primary Index: IndexName:<%ls> SeqInIndex=%d ColumnName:<%ls>", name,
          key.key_seq, column);
  }
}

// Makes a one-column index, named after the column, from a pseudo column that identifies rows
// best. It looks only at columns that are loaded by then, so it has to run after addColumns.
void addRowidPseudoColumnToStatistics(Validation& v, SqlTableNode& table) {
  const int wanted = v.connection.properties.useRowIdAsIndex;
  TRACE(TM_INFORMATION | TM_CALL,
        "dam_add_rowid_pseudo_column_to_statistics(UseRowIDForIndexOptimization=%d) called.",
        wanted);
  for (const SqlColNode* column : table.columns) {
    if (!wanted || !column->isPseudo() || column->columnType != kBestRowIdentifier) continue;
    addDerivedIndexColumn(v.tree, table, kRowIdIndex, column->name, 1, column->name);
    TRACE(TM_INFORMATION, "ROWID Index: IndexName:<%ls> ColumnName:<%ls>", column->name,
          column->name);
  }
}

void bindFromSchemaDatabase(Validation& v, SqlTableNode& table, XmTree& scratch) {
  // `stored` refers to objects in `scratch`, which the caller keeps alive until the node is
  // filled.
  const StoredTable stored =
      getTableSchema(v.hstmt, scratch, nameOf(table), nameDefaults(v.connection));
  // Has to come before the test below, which reads the kTableView flag that this sets.
  describeTable(v.tree, table, stored.table);
  // Beside a dynamic schema the database counts only for its views.
  if (v.connection.properties.dynamicSchema && !(table.flags & kTableView)) {
    fail(Message::TableNotFound, table.name);
  }
  // The schema database gives all columns at once, so nothing is left for findTableColumn to
  // fetch.
  addColumns(v.tree, table, stored.columns);
  table.columnsComplete = true;
  addPrimaryIndexToStatistics(v, table, stored.keys);
  addStatistics(v.tree, table, stored.indexes);
  if (table.flags & kTableView) table.viewText = {v.tree, stored.viewText};
}

// False when the provider doesn't know the table.
bool bindFromDynamicSchema(Validation& v, SqlTableNode& table, XmTree& scratch,
                           bool needsAllColumns) {
  // Reads the node anew at each request. The first one goes out with the names from the statement,
  // those after describeTable with the full names.
  auto objects = [&](int kind) -> DamObjList& { return ask(v.hstmt, scratch, kind, table); };
  const DamTableObjW* object =
      selectTableSchemaObject(v.connection, table, objects(DAMOBJ_TYPE_TABLE));
  // Nothing in the node has changed up to here, so the caller can still ask the schema database
  // with the names as the statement has them.
  if (!object) return false;
  Distribution* const distribution = v.connection.distribution;
  // Reads the type from the object, as the node has no flag for it yet. The location is thus set
  // while the node still has the statement's own names, whereas the view text further down is set
  // after describeTable.
  if (distribution && typeFlagOf(*object) == kTableBase) {
    distribution->setLocation(v.hstmt, v.tree, table);
  }
  describeTable(v.tree, table, *object);
  TRACE(TM_DETAIL,
        "Dynamic Schema Info for Table:<%ls>.<%ls>.<%ls>. UserData=<%ls>. FunctionSupport=<%x>",
        table.qualifier, table.owner, table.name, table.userData, table.functionSupport);
  const ConnectionProperties& properties = v.connection.properties;
  // A provider that validates single objects is asked later for just the columns that are named.
  table.columnsComplete =
      needsAllColumns || !properties.validateSchemaObjects || !(table.flags & kTableBase);
  // For a base table of a provider that validates single objects this is skipped, and the list
  // stays as it is until findTableColumn is asked for a name. Views and system tables are loaded
  // whole.
  if (table.columnsComplete) addColumns(v.tree, table, objects(DAMOBJ_TYPE_COLUMN));
  if (distribution && table.flags & kTableView) distribution->setViewText(v.hstmt, v.tree, table);
  // The provider is asked for the statistics first, but the primary key leads the list of indexes.
  const DamObjList& statistics = objects(DAMOBJ_TYPE_STAT);
  // When the key isn't wanted, an empty list spares the provider the question.
  addPrimaryIndexToStatistics(
      v, table,
      properties.usePrimaryKeyAsIndex ? objects(DAMOBJ_TYPE_PKEY) : newObjectList(scratch));
  addStatistics(v.tree, table, statistics);
  return true;
}

// Unlike addColumn this sets neither a table nor a column number.
SqlColNode* addProcedureColumn(XmTree& tree, SqlProcCall& procedure,
                               const DamProcColumnObjW& object) {
  SqlColNode* column = createColumnFromInfo(tree, object);
  column->parent = &procedure;
  procedure.columns.append(tree, column);
  return column;
}

void addProcedureColumns(XmTree& tree, SqlProcCall& procedure, const DamObjList& objects) {
  for (const DamProcColumnObjW& object : objectsOf<DamProcColumnObjW>(objects)) {
    const SqlColNode* column = addProcedureColumn(tree, procedure, object);
    TRACE(TM_DETAIL,
          "Column:%ls ColumnType:%d Data_Type=%d Length=%d Precision=%d Scale=%d "
          "OperatorSupport=<%x>",
          column->name, column->columnType, column->type.code, column->type.length,
          column->type.precision, column->type.scale, 0);
  }
}

void describeProcedure(XmTree& tree, SqlProcCall& procedure, const DamProcObjW& object) {
  takeOver(tree, procedure.qualifier, DAMOBJ_TEXT_OF(object, lf_qualifier));
  takeOver(tree, procedure.owner, DAMOBJ_TEXT_OF(object, lf_owner));
  takeOver(tree, procedure.name, DAMOBJ_TEXT_OF(object, lf_name));
  procedure.userData = {tree, DAMOBJ_TEXT_OF(object, lf_userdata)};
  procedure.resultSetCount = DAMOBJ_NUMBER_OF(object, num_result_sets, 0);
}

// A procedure is looked up in one place only: the schema database without a dynamic schema, the
// provider with one. There is no way from the one to the other, as there is for tables.
void getProcedureSchemaInfo(Validation& v, SqlProcCall& procedure) {
  XmTree scratch;
  if (!v.connection.properties.dynamicSchema) {
    const StoredProcedure stored =
        getProcedureSchema(v.hstmt, scratch, nameOf(procedure), nameDefaults(v.connection));
    describeProcedure(v.tree, procedure, stored.procedure);
    return addProcedureColumns(v.tree, procedure, stored.columns);
  }
  // The first acceptable object wins. The user's own isn't preferred here, as it is in
  // selectTableSchemaObject.
  for (const DamProcObjW& object :
       objectsOf<DamProcObjW>(ask(v.hstmt, scratch, DAMOBJ_TYPE_PROC, procedure))) {
    if (!isAcceptable(v.connection, procedure, DAMOBJ_TEXT_OF(object, lf_qualifier),
                      DAMOBJ_TEXT_OF(object, lf_owner))) {
      continue;
    }
    if (v.connection.distribution) v.connection.distribution->checkProcedure(v.hstmt, procedure);
    describeProcedure(v.tree, procedure, object);
    TRACE(TM_DETAIL,
          "Dynamic Schema Info for Procedure:<%ls>.<%ls>.<%ls>. UserData:<%ls>; NumResultSets=%d",
          procedure.qualifier, procedure.owner, procedure.name, procedure.userData,
          procedure.resultSetCount);
    // describeProcedure has completed the names by now, so the columns are asked for this
    // procedure and not for one of another owner.
    return addProcedureColumns(v.tree, procedure,
                               ask(v.hstmt, scratch, DAMOBJ_TYPE_PROC_COLUMN, procedure));
  }
  // Reached when the provider gave no object, or none that fits the connection's defaults.
  refuse(Message::InvalidProcedure, formatted("%ls", procedure.name), procedure.name);
}

}  // namespace

// The number is the size of the list before the column is added, so numbers start at 0 and equal
// the position: the third column has number 2. The append must therefore stay last. Columns of the
// inner table of a left join become nullable, as rows without a match give NULL for them.
void addColumn(XmTree& tree, SqlTableNode& table, SqlColNode* column) {
  column->parent = column->table = &table;
  column->tableNumber = table.number;
  column->columnNumber = table.columns.size();
  if (table.joinType == SqlJoinType::kLeft) column->type.nullable = 1;
  table.columns.append(tree, column);
}

// The provider is asked first if the schema is dynamic. The schema database gets its turn without
// a dynamic schema, or when the provider doesn't know the table and viewsInEngine is on.
// `needsAllColumns` makes sure that the list is complete on return, whatever the provider prefers.
void getTableSchemaInfo(Validation& v, SqlTableNode& table, bool needsAllColumns) {
  XmTree scratch;
  const ConnectionProperties& properties = v.connection.properties;
  if (!properties.dynamicSchema || !bindFromDynamicSchema(v, table, scratch, needsAllColumns)) {
    if (properties.dynamicSchema && !properties.viewsInEngine) {
      // The wrong name may be the database's.
      if (v.connection.distribution && !table.owner.empty())
        fail(Message::TableNotFound, formatted("%ls.%ls", table.owner, table.name));
      refuse(Message::TableNotFound, "UNKNOWN TABLE", table.name);
    }
    bindFromSchemaDatabase(v, table, scratch);
  }
  // A table whose columns are fetched on demand may well have none yet, so only a complete list
  // can be found empty.
  if (table.columnsComplete && table.columns.empty())
    fail(Message::NoColumnInformation, table.name);
  addRowidPseudoColumnToStatistics(v, table);
}

// Any object of the name will do: the connection's defaults aren't applied, and nothing is bound.
// The provider is asked only if the database doesn't list the table.
bool isInSchema(Validation& v, const SqlTableNode& table) {
  XmTree scratch;
  return isTableListed(v.hstmt, nameOf(table)) ||
         (v.connection.properties.dynamicSchema &&
          !ask(v.hstmt, scratch, DAMOBJ_TYPE_TABLE, table).empty());
}

// An empty name asks for all columns and completes the list. A given name adds at most what the
// provider returns for it and leaves the list open. Once the list is complete the call does
// nothing.
void getDynamicColumnInfo(Validation& v, SqlTableNode& table, WideText nameOrAll) {
  if (table.columnsComplete) return;
  TRACE(TM_DETAIL,
        "Dynamic Schema Info for column of Table:<%ls>.<%ls>.<%ls>. UserData=<%ls>. "
        "FunctionSupport=<%x>",
        table.qualifier, table.owner, table.name, table.userData, table.functionSupport);
  XmTree scratch;
  addColumns(v.tree, table, ask(v.hstmt, scratch, DAMOBJ_TYPE_COLUMN, table, nameOrAll));
  table.columnsComplete = nameOrAll.empty();
}

// Null means that the table has no such column, after the provider was asked if need be. The call
// may add columns to the table, but it moves none.
SqlColNode* findTableColumn(Validation& v, SqlTableNode& table, WideText name) {
  SqlColNode* column = findColumnByName(name, table.columns);
  if (column || table.columnsComplete) return column;
  // A statement that names many columns soon costs less with all of them.
  constexpr int kMostSingleColumns = 50;
  // Counts the columns loaded so far. With 50 of them present, the next name that is missing
  // brings all the others along.
  const bool asksForAll = table.columns.size() >= kMostSingleColumns;
  getDynamicColumnInfo(v, table, asksForAll ? WideText() : name);
  return findColumnByName(name, table.columns);
}

// May load columns itself, since an index can name one that the statement doesn't. Rows about the
// table have no column and keep their number unset. A column that the table lacks is an error of
// the provider's schema and fails the statement.
void bindIndexColumns(Validation& v, SqlTableNode& table) {
  for (SqlIndex* index : table.indexes) {
    for (SqlIndexCol* row : *index) {
      if (row->type == DAM_INDEX_TABLE_STAT) continue;
      const SqlColNode* column = findTableColumn(v, table, row->columnName);
      if (!column) fail(Message::InvalidStatisticsColumn, row->columnName, table.name);
      row->columnNumber = column->columnNumber;
    }
  }
}

// A derived table has no entry in a schema, so `keys` stays as it was. The objects are made in the
// tree of the validation and not in a scratch tree, because the caller's list outlives this call.
void getTableForeignKeyInfo(Validation& v, const SqlTableNode& table, DamObjList& keys) {
  TRACE(TM_CALL, "Checking FKEY information for Table:%ls ", table.name);
  if (table.query) {
    TRACE(TM_INFORMATION, "Skipping check for FKEY information. TableTable:%ls is a SubQuery",
          table.name);
  } else if (v.connection.properties.dynamicSchema) {
    callProviderSchema(v.hstmt, v.tree, DAMOBJ_TYPE_FKEY, keys,
                       searchFor(v.tree, DAMOBJ_TYPE_FKEY, table));
  } else {
    getTableForeignKeys(v.hstmt, v.tree, nameOf(table), keys);
  }
}

// The test takes the column types as an ordered range from kProcInput to kProcReturnValue with a
// hole at kProcInputOutput, so it depends on the order of these constants.
void validateProcedureHeader(Validation& v, SqlProcCall& procedure) {
  getProcedureSchemaInfo(v, procedure);
  for (const SqlColNode* column : procedure.columns) {
    const int type = column->columnType;
    if (type < kProcInput || type > kProcReturnValue || type == kProcInputOutput) {
      fail(Message::InvalidProcedureColumn, column->name, type);
    }
  }
}

// Replaces only the result columns; parameters and the return value stay, in their old order and
// ahead of the new columns. `call` must have a procedure.
void reloadResultColumns(DamStmt& hstmt, XmTree& tree, SqlStmtNode& call) {
  SqlProcCall& procedure = *call.procedure;
  XmTree scratch;
  DamObjList& objects = newObjectList(scratch, DAMOBJ_TYPE_PROC_COLUMN);
  // The provider is asked before the old columns are dropped, so a failure here leaves the
  // procedure as it was.
  callProviderSchemaEx(hstmt, call, scratch, DAMOBJ_TYPE_PROC_COLUMN, objects,
                       searchFor(scratch, DAMOBJ_TYPE_PROC_COLUMN, procedure));
  // The exchange empties the node's list first, so the loop can append to it while it walks
  // through the old one.
  for (SqlColNode* column : std::exchange(procedure.columns, {})) {
    if (column->columnType != kProcResultColumn) {
      procedure.columns.append(tree, column);
    } else {
      TRACE(TM_DETAIL,
            "dam_get_proc_dynamic_info() Clearing dynamic SP result column information.");
    }
  }
  for (const DamProcColumnObjW& object : objectsOf<DamProcColumnObjW>(objects)) {
    const SqlColNode* column = addProcedureColumn(tree, procedure, object);
    TRACE(TM_DETAIL, "Column:%ls Data_Type=%d OperatorSupport=%x", column->name, column->type.code,
          0);
  }
}

}  // namespace engine
