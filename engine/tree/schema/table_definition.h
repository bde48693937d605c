// What a CREATE, ALTER or DROP of a table or index says, as schema objects. The parser gathers the
// objects of each column definition in a set of its own, merges them, and moves them into the
// statement's set, where the provider finds them. Texts are terminated; null, DAMOBJ_NULL and
// DAMOBJ_NULL_DATA_TYPE mean "not given".
#pragma once

#include "engine/tree/schema/schema_objects.h"

namespace engine {

struct DamObjListSet {
  DamObjList tables{DAMOBJ_TYPE_TABLE};
  DamObjList columns{DAMOBJ_TYPE_COLUMN};
  DamObjList stats{DAMOBJ_TYPE_STAT};
  DamObjList fkeys{DAMOBJ_TYPE_FKEY};
};

// The declared type of a column.
struct DamTypeDesc {
  int dataType = DAMOBJ_NULL_DATA_TYPE;
  int length = DAMOBJ_NULL;
  int precision = DAMOBJ_NULL;
  int radix = DAMOBJ_NULL;
  int scale = DAMOBJ_NULL;
  int nullable = DAMOBJ_NULL;
};

// The name of a table or procedure; an empty part is not given.
struct ObjectName {
  std::u16string_view qualifier;
  std::u16string_view owner;
  std::u16string_view name;
};

// Of any node that has these three.
template <class Named>
ObjectName nameOf(const Named& node) {
  return {node.qualifier, node.owner, node.name};
}

DamObjListSet& newSchemaObjectSet(XmTree& tree);

// Moves all objects to the ends of the target's lists, and returns the target.
DamObjListSet& moveSchemaObjects(DamObjListSet& source, DamObjListSet& target);

// Folds what the constraints of one column have added into one object a list: the first value
// given wins, and a primary and a unique key make DAM_KEY_PRIMARY_AND_UNIQUE.
void mergeSchemaObjects(DamObjListSet& set);

// Sets the fields that are given, and leaves the others.
void updateColumnObject(DamColumnObjW& object, DAMOBJ_COLUMN_VALUES(char16_t));

// Fill what is given into every object of one list. `table` may be null. Sequence numbers count up
// from `firstSequence`.
void parseSetColumns(DamObjListSet& set, const ObjectName* table, int columnType);
void parseSetStatistics(DamObjListSet& set, const ObjectName* table, const char16_t* indexQualifier,
                        const char16_t* index, int nonUnique, int type, int firstSequence);
void parseSetForeignKeys(DamObjListSet& set, const ObjectName* table, const char16_t* fkName,
                         const char16_t* pkName);

// Adds the table object, and gives its names to all other objects.
void parseAddTable(XmTree& tree, DamObjListSet& set, const ObjectName& table);

// Completes the last column object, or a new one, and gives the column's name to every key and
// reference of the set. False for a data type that has no name.
[[nodiscard]] bool parseAddColumn(XmTree& tree, DamObjListSet& set, const char16_t* column,
                                  const DamTypeDesc& type, const char16_t* defaultUserData);

void parseAddStatistics(XmTree& tree, DamObjListSet& set, int nonUnique,
                        const char16_t* indexQualifier, const char16_t* index, int type,
                        int sequence, const char16_t* column, const char* collation);

void parseAddForeignKey(XmTree& tree, DamObjListSet& set, const ObjectName& referenced,
                        const char16_t* pkColumn, const char16_t* fkColumn, int sequence,
                        int updateRule, int deleteRule);

}  // namespace engine
