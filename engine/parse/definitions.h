// The grammar's actions for data definition and access control. A definition reaches the provider
// as a set of schema objects; functions that take a set add to it and return it.
#pragma once

#include "engine/parse/tree_builder.h"
#include "engine/tree/schema/table_definition.h"

namespace engine {

// What ALTER TABLE does, as the column type of a column object or the type of an index object.
enum : int { kAlterAdd = 10, kAlterDrop = 11, kAlterDefault = 12 };

// What one clause says about a column.
struct ColumnClause {
  const char16_t* name = nullptr;
  const char16_t* userData = nullptr;
  int change = DAMOBJ_NULL;
  int nullable = DAMOBJ_NULL;
};

using Objects = DamObjListSet*;

Objects newObjects(TreeBuilder& build);
Objects addColumn(TreeBuilder& build, Objects set, const ColumnClause& clause);
Objects addKey(TreeBuilder& build, Objects set, int type, const char16_t* name,
               const char16_t* column);
Objects addReference(TreeBuilder& build, Objects set, const SqlTableNode& table,
                     const char16_t* column);
Objects addIndexColumn(TreeBuilder& build, Objects set, const char16_t* column, int sortOrder);
Objects defineColumn(TreeBuilder& build, Objects constraints, const char16_t* name,
                     DeclaredType type);
Objects defineKey(Objects columns, int type);
Objects defineForeignKey(TreeBuilder& build, const char16_t* kind, const SqlColList& columns,
                         const SqlTableNode& table, const SqlColList& referenced);
Objects nameConstraint(Objects set, const char16_t* name);
Objects markAdded(Objects columns);
const char16_t* writtenText(TreeBuilder& build, const SqlValExp& number);
const char16_t* defaultText(TreeBuilder& build, const char16_t* words, const char16_t* value);
const char16_t* callText(TreeBuilder& build, const char16_t* function);

SqlStmtNode* defineTable(TreeBuilder& build, DamStmtType type, SqlTableNode* table, Objects set);
SqlStmtNode* dropTable(TreeBuilder& build, SqlTableNode* table, int deleteRule);
SqlStmtNode* createIndex(TreeBuilder& build, int nonUnique, NameParts index, SqlTableNode* table,
                         Objects columns);
SqlStmtNode* dropIndex(TreeBuilder& build, NameParts index, const SqlTableNode* table);

SqlStmtNode* dclStatement(TreeBuilder& build, DamStmtType type, SqlDclNode* dcl);
SqlStmtNode* userStatement(TreeBuilder& build, DamStmtType type, NameParts user,
                           const char16_t* password, const char16_t* userData);
SqlStmtNode* roleStatement(TreeBuilder& build, DamStmtType type, NameParts role);
SqlStmtNode* addGrantee(TreeBuilder& build, SqlStmtNode* stmt, NameParts grantee);
SqlPrivilege* privilege(TreeBuilder& build, int code, NameParts role);
// Starts a new node when `dcl` is null.
SqlDclNode* addPrivilege(TreeBuilder& build, SqlDclNode* dcl, SqlPrivilege* privilege);
SqlDclNode* addGrantedObject(TreeBuilder& build, SqlDclNode* dcl, NameParts object);

}  // namespace engine
