// Builds the schema objects of definition statements, and the nodes of access control.
#include "engine/parse/definitions.h"

#include "engine/base/errors.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr int kNone = DAMOBJ_NULL;
constexpr size_t kMaxDefaultText = 254;

// The statement shares `set` with the caller and takes no copy, so later additions to the set show
// up in the statement too.
SqlStmtNode* definition(TreeBuilder& build, DamStmtType type, SqlTableNode* target, Objects set) {
  SqlStmtNode* stmt = build.statement(type, target);
  stmt->ddl = set;
  return stmt;
}

// Serves users, roles, grantees, privileges and granted objects alike; `Node` needs the fields
// `qualifier`, `owner` and `name`.
template <class Node>
Node* namedNode(TreeBuilder& build, NameParts parts) {
  auto* node = build.tree.make<Node>();
  node->qualifier = parts.qualifier;
  node->owner = parts.owner;
  node->name = parts.name;
  return node;
}

}  // namespace

Objects newObjects(TreeBuilder& build) { return &newSchemaObjectSet(build.tree); }

// Describes a change to a column and not a full definition: the data type stays unset, and
// `clause.change` tells what is to happen. Columns with a real type come from `defineColumn`.
Objects addColumn(TreeBuilder& build, Objects set, const ColumnClause& clause) {
  auto& column = newObject<DamColumnObjW>(build.tree, DAMOBJ_TYPE_COLUMN);
  updateColumnObject(column, nullptr, nullptr, nullptr, clause.name, DAMOBJ_NULL_DATA_TYPE, nullptr,
                     kNone, kNone, kNone, kNone, clause.nullable, kNone, clause.userData, nullptr,
                     kNone, clause.change, nullptr);
  set->columns.append(column.header);
  return set;
}

// A key that is added is entered as unique, with 0 for non-unique; for kAlterDrop that field stays
// unset.
Objects addKey(TreeBuilder& build, Objects set, int type, const char16_t* name,
               const char16_t* column) {
  parseAddStatistics(build.tree, *set, type == kAlterDrop ? kNone : 0, nullptr, name, type, 1,
                     column, nullptr);
  return set;
}

// `column` goes where `defineForeignKey` puts the referenced column; the referencing column stays
// null.
Objects addReference(TreeBuilder& build, Objects set, const SqlTableNode& table,
                     const char16_t* column) {
  parseAddForeignKey(build.tree, *set, nameOf(table), column, nullptr, 1, kNone, kNone);
  return set;
}

// `sortOrder` is an index into `kCollations` and must be 0, 1 or 2: 0 gives no direction, 1 gives
// "A" and 2 gives "D". The table and the index name are still unset here; `createIndex` fills them
// in once the columns are gathered.
Objects addIndexColumn(TreeBuilder& build, Objects set, const char16_t* column, int sortOrder) {
  constexpr const char* kCollations[] = {"", "A", "D"};
  parseAddStatistics(build.tree, *set, kNone, nullptr, nullptr, kNone, kNone, column,
                     kCollations[sortOrder]);
  return set;
}

// The column joins the set that already holds its constraints, which are merged first. A type that
// `parseAddColumn` doesn't accept is reported with its code.
Objects defineColumn(TreeBuilder& build, Objects constraints, const char16_t* name,
                     DeclaredType type) {
  mergeSchemaObjects(*constraints);
  const DamTypeDesc description{type.code, type.length, type.precision, 0, type.scale, 1};
  if (!parseAddColumn(build.tree, *constraints, name, description, nullptr)) {
    failWithText(Message::General, formatted("Invalid data type: %d", type.code));
  }
  return constraints;
}

// Adds no entries: it marks those already in the set as unique and gives them the key's type.
Objects defineKey(Objects columns, int type) {
  parseSetStatistics(*columns, nullptr, nullptr, nullptr, 0, type, 1);
  return columns;
}

Objects defineForeignKey(TreeBuilder& build, const char16_t* kind, const SqlColList& columns,
                         const SqlTableNode& table, const SqlColList& referenced) {
  // The loop reads both lists with one index, so their lengths must agree before it starts. An
  // empty `referenced` is allowed and leaves the referenced names null.
  if (!referenced.empty() && referenced.size() != columns.size())
    fail(Message::InvalidForeignKeyList);
  Objects set = newObjects(build);
  for (int i = 0; i < columns.size(); ++i) {
    // The position counts from 1: (a, b) referring to t (x, y) gives the pairs x, a at 1 and y, b
    // at 2.
    parseAddForeignKey(build.tree, *set, nameOf(table),
                       referenced.empty() ? nullptr : referenced[i]->name.c_str(),
                       columns[i]->name.c_str(), i + 1, kNone, kNone);
  }
  parseSetForeignKeys(*set, nullptr, nullptr, kind);
  return set;
}

// The set may hold a key or a foreign key, so the name is offered to both kinds of object.
Objects nameConstraint(Objects set, const char16_t* name) {
  parseSetStatistics(*set, nullptr, nullptr, name, kNone, kNone, kNone);
  parseSetForeignKeys(*set, nullptr, name, nullptr);
  return set;
}

Objects markAdded(Objects columns) {
  parseSetColumns(*columns, nullptr, kAlterAdd);
  return columns;
}

// The converted text is a temporary; the copy in the tree is what outlives this call.
const char16_t* writtenText(TreeBuilder& build, const SqlValExp& number) {
  return build.tree.copy(platform::toUtf16(number.value->text)).data();
}

// No value means no default, and null is returned. Otherwise `words` and `value` are joined
// without a blank between them, so `words` must bring its own, and the result is cut to
// `kMaxDefaultText`: 10 and 250 ASCII characters make 260, of which 254 stay.
const char16_t* defaultText(TreeBuilder& build, const char16_t* words, const char16_t* value) {
  if (!value) return nullptr;
  return build.tree.copy(platform::cutText(std::u16string(words) + value, kMaxDefaultText)).data();
}

// Turns a bare function name into a call, such as NOW into NOW().
const char16_t* callText(TreeBuilder& build, const char16_t* function) {
  return build.tree.copy(std::u16string(function) + u"()").data();
}

// Takes `definesCheck` from the builder as it stands now, so the table's clauses must have been
// parsed before this call.
SqlStmtNode* defineTable(TreeBuilder& build, DamStmtType type, SqlTableNode* table, Objects set) {
  parseAddTable(build.tree, *set, nameOf(*table));
  SqlStmtNode* stmt = definition(build, type, table, set);
  stmt->definesCheck = build.definesCheck;
  return stmt;
}

SqlStmtNode* dropTable(TreeBuilder& build, SqlTableNode* table, int deleteRule) {
  SqlStmtNode* stmt = defineTable(build, DAM_DROP_TABLE, table, newObjects(build));
  // The set has no field of its own for the rule, so it travels on a foreign key object that has
  // no columns. A rule of 0 adds none.
  if (deleteRule) {
    parseAddForeignKey(build.tree, *stmt->ddl, nameOf(*table), nullptr, nullptr, kNone, kNone,
                       deleteRule);
  }
  return stmt;
}

// `columns` comes from `addIndexColumn`; table, owner, index name and uniqueness are written to
// its entries only here, when they are known.
SqlStmtNode* createIndex(TreeBuilder& build, int nonUnique, NameParts index, SqlTableNode* table,
                         Objects columns) {
  const ObjectName name = nameOf(*table);
  parseSetStatistics(*columns, &name, index.owner, index.name, nonUnique, kNone, 1);
  return definition(build, DAM_CREATE_INDEX, table, columns);
}

SqlStmtNode* dropIndex(TreeBuilder& build, NameParts index, const SqlTableNode* table) {
  Objects set = newObjects(build);
  parseAddStatistics(build.tree, *set, kNone, index.owner, index.name, kNone, kNone, nullptr,
                     nullptr);
  // The table is optional. Without it the entry carries just the index's owner and name; in both
  // cases the statement's target is built from the index name, not from the table.
  if (table) {
    const ObjectName name = nameOf(*table);
    parseSetStatistics(*set, &name, nullptr, nullptr, kNone, kNone, kNone);
  }
  return definition(build, DAM_DROP_INDEX, build.table(index), set);
}

SqlStmtNode* dclStatement(TreeBuilder& build, DamStmtType type, SqlDclNode* dcl) {
  SqlStmtNode* stmt = build.statement(type, nullptr);
  // `dcl` is never null after this, which `userStatement`, `roleStatement` and `addGrantee` rely
  // on when they write through it.
  stmt->dcl = dcl ? dcl : build.tree.make<SqlDclNode>();
  return stmt;
}

// `password` and `userData` are kept as pointers, so their text must live as long as the
// statement.
SqlStmtNode* userStatement(TreeBuilder& build, DamStmtType type, NameParts user,
                           const char16_t* password, const char16_t* userData) {
  SqlStmtNode* stmt = dclStatement(build, type, nullptr);
  stmt->dcl->user = namedNode<SqlUser>(build, user);
  stmt->dcl->user->password = password;
  stmt->dcl->user->userData = userData;
  return stmt;
}

SqlStmtNode* roleStatement(TreeBuilder& build, DamStmtType type, NameParts role) {
  SqlStmtNode* stmt = dclStatement(build, type, nullptr);
  stmt->dcl->role = namedNode<SqlRole>(build, role);
  return stmt;
}

// Can be called once for each name in a list; the order of the calls is the order of the grantees.
// `stmt` must come from `dclStatement` or one of its callers.
SqlStmtNode* addGrantee(TreeBuilder& build, SqlStmtNode* stmt, NameParts grantee) {
  stmt->dcl->grantees.append(build.tree, namedNode<SqlGrantee>(build, grantee));
  return stmt;
}

SqlPrivilege* privilege(TreeBuilder& build, int code, NameParts role) {
  auto* node = namedNode<SqlPrivilege>(build, role);
  node->code = code;
  return node;
}

// The caller must go on with the returned node, because the first call of a list passes null and
// gets a new one.
SqlDclNode* addPrivilege(TreeBuilder& build, SqlDclNode* dcl, SqlPrivilege* privilege) {
  if (!dcl) dcl = build.tree.make<SqlDclNode>();
  dcl->privileges.append(build.tree, privilege);
  return dcl;
}

// Unlike `addPrivilege` this makes no node, so the privileges have to be added before the objects.
SqlDclNode* addGrantedObject(TreeBuilder& build, SqlDclNode* dcl, NameParts object) {
  dcl->objects.append(build.tree, namedNode<SqlGrantObject>(build, object));
  return dcl;
}

}  // namespace engine
