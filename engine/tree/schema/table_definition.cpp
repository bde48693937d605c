// The steps by which the parser builds the objects of a definition statement.
#include "engine/tree/schema/table_definition.h"

#include <array>

#include "engine/base/trace.h"
#include "engine/tree/nodes.h"
#include "engine/tree/schema/object_fields.h"

namespace engine {
namespace {

// Passed to updateFields, it leaves a field as it was.
constexpr int kUnset = DAMOBJ_NULL;

// By type code, from XO_TYPE_ANY on.
constexpr const char16_t* kTypeNames[] = {
    u"VARIANT", nullptr,          u"WLONGVARCHAR", u"WVARCHAR", u"WCHAR",       u"BIT",  u"TINYINT",
    u"BIGINT",  u"LONGVARBINARY", u"VARBINARY",    u"BINARY",   u"LONGVARCHAR", u"NULL", u"CHAR",
    u"NUMERIC", u"DECIMAL",       u"INTEGER",      u"SMALLINT", u"FLOAT",       u"REAL", u"DOUBLE",
    u"DATE",    u"TIME",          u"TIMESTAMP",    u"VARCHAR"};

// The order is that of the kinds, so the list of kind k is at k - 1: stats, kind 3, at index 2.
// Callers index by kind and depend on this.
std::array<DamObjList*, 4> listsOf(DamObjListSet& set) {
  return {&set.tables, &set.columns, &set.stats, &set.fkeys};
}

// Sets the fields from `first` on for which an argument is given.
void updateFields(DamObj& object, std::initializer_list<FieldValue> arguments, size_t first = 0) {
  // Arguments are matched to consecutive fields, so they must follow the layout's order and not
  // run past its end.
  const ObjectField* field = &layoutOf(object.kind)->fields[first];
  for (const FieldValue& argument : arguments) {
    const FieldValue value = valueOfArgument(*field, argument);
    // An argument that isn't given never erases a value set by an earlier step.
    if (!value.isNull()) putField(object, *field, value);
    ++field;
  }
}

void updateField(DamObj& object, std::string_view column, FieldValue argument) {
  const ObjectLayout& layout = *layoutOf(object.kind);
  // The distance from the first field turns the column's name into the position that updateFields
  // starts from.
  updateFields(object, {argument}, &layout.field(column) - layout.fields.data());
}

// Writes the three names into the fields from `first` on.
void giveNames(DamObj& object, const ObjectName* names, size_t first, bool emptyIsNull = false) {
  if (!names) return;
  for (const std::u16string_view name : {names->qualifier, names->owner, names->name}) {
    // The copy supplies the terminator that a view may lack. By default an empty part is written
    // as an empty text; with emptyIsNull the field is left as it is, which is NULL in a new
    // object.
    if (!name.empty() || !emptyIsNull) updateFields(object, {std::u16string(name).c_str()}, first);
    // Counts skipped parts too, so that owner and name still land in their own fields.
    ++first;
  }
}

// Folds all objects of the list into the first, which takes from the others those fields, from
// `firstColumn` on, that it lacks.
void mergeList(DamObjList& list, std::string_view firstColumn) {
  const ObjectLayout& layout = *layoutOf(list.head.kind);
  const std::span fields(&layout.field(firstColumn), layout.fields.data() + layout.fields.size());
  // Next and previous are equal both in an empty list, where they are the head, and in a list of
  // one object, so neither enters the loop.
  while (list.head.next != list.head.previous) {
    DamObj& first = *list.head.next;
    // Freed at the end of each turn, after its values have been taken over.
    const OwnedObject later(first.next);
    unlinkObject(*later);
    for (const ObjectField& field : fields)
      if (getField(first, field).isNull()) putField(first, field, getField(*later, field));
    if (layout.kind != DAMOBJ_TYPE_STAT) continue;
    int16_t& type = recordOf<DamStatObjW>(first).lf_type;
    const int other = recordOf<DamStatObjW>(*later).lf_type;
    // The first object already has a type, so the loop above would simply drop the second key.
    // Both orders of primary and unique are combined here; a pair that is already combined stays
    // as it is.
    if ((type == DAM_KEY_PRIMARY && other == DAM_KEY_UNIQUE) ||
        (type == DAM_KEY_UNIQUE && other == DAM_KEY_PRIMARY)) {
      type = DAM_KEY_PRIMARY_AND_UNIQUE;
    }
  }
}

// The list's head carries the kind, so this works for lists that were constructed with one.
DamObj& appendNew(XmTree& tree, DamObjList& list) {
  list.append(newObject(tree, list.head.kind));
  return *list.head.previous;
}

}  // namespace

DamObjListSet& newSchemaObjectSet(XmTree& tree) { return *tree.make<DamObjListSet>(); }

DamObjListSet& moveSchemaObjects(DamObjListSet& source, DamObjListSet& target) {
  // Without this test each object would go from the front of a list to its own end, and the loop
  // below would never finish.
  if (&source == &target) return target;
  for (DamObjList* list : listsOf(source)) {
    // Taking from the front and appending at the end keeps the order of the objects.
    while (DamObj* object = objectsOf(*list).first()) {
      unlinkObject(*object);
      listsOf(target)[list->head.kind - 1]->append(*object);
    }
  }
  return target;
}

void mergeSchemaObjects(DamObjListSet& set) {
  // The fields before lf_nullable, such as column name and type, are not merged; parseAddColumn
  // sets them afterwards.
  mergeList(set.columns, "lf_nullable");
  mergeList(set.stats, "non_unique");
  mergeList(set.fkeys, "pktable_qualifier");
}

void updateColumnObject(DamColumnObjW& object, DAMOBJ_COLUMN_VALUES(char16_t)) {
  updateFields(object.header, {DAMOBJ_COLUMN_NAMES});
}

void parseSetColumns(DamObjListSet& set, const ObjectName* table, int columnType) {
  for (DamObj& column : objectsOf(set.columns)) {
    giveNames(column, table, kQualifierField);
    updateField(column, "lf_columntype", columnType);
  }
}

void parseSetStatistics(DamObjListSet& set, const ObjectName* table, const char16_t* indexQualifier,
                        const char16_t* index, int nonUnique, int type, int firstSequence) {
  int sequence = firstSequence;
  for (DamObj& stat : objectsOf(set.stats)) {
    giveNames(stat, table, kQualifierField);
    // These five follow the table name in the layout, in this order.
    updateFields(stat, {nonUnique, indexQualifier, index, type, sequence}, kNameField + 1);
    // An unset number must not be counted up, or the second object would get a real one. Starting
    // from 1, three objects get 1, 2 and 3.
    if (sequence != kUnset) ++sequence;
  }
}

void parseSetForeignKeys(DamObjListSet& set, const ObjectName* table, const char16_t* fkName,
                         const char16_t* pkName) {
  for (DamObj& key : objectsOf(set.fkeys)) {
    // The table being defined is the referring side. The referenced names are in other fields,
    // filled by parseAddForeignKey.
    giveNames(key, table, kReferringQualifierField);
    updateField(key, "fk_name", fkName);
    updateField(key, "pk_name", pkName);
  }
}

void parseAddTable(XmTree& tree, DamObjListSet& set, const ObjectName& table) {
  // Parts that are not given stay NULL in the table object, while the calls below write them as
  // empty texts into the other objects.
  giveNames(appendNew(tree, set.tables), &table, kQualifierField, true);
  // With everything but the names unset, these three calls leave the column types, index data and
  // key names alone.
  parseSetColumns(set, &table, kUnset);
  parseSetStatistics(set, &table, nullptr, nullptr, kUnset, kUnset, kUnset);
  parseSetForeignKeys(set, &table, nullptr, nullptr);
}

bool parseAddColumn(XmTree& tree, DamObjListSet& set, const char16_t* column,
                    const DamTypeDesc& type, const char16_t* defaultUserData) {
  // A constraint may already have made the column object, with its nullability or user data;
  // otherwise the column starts a new one. The constraints must have been merged before.
  auto& object = recordOf<DamColumnObjW>(set.columns.empty() ? appendNew(tree, set.columns)
                                                             : *set.columns.head.previous);
  // Being unsigned, a code below XO_TYPE_ANY becomes a huge place, so one comparison covers both
  // ends. SQL_CHAR is 1 and lands on place 13, "CHAR".
  const size_t place = type.dataType - XO_TYPE_ANY;
  if (place >= std::size(kTypeNames) || !kTypeNames[place]) {
    TRACE(TM_ERROR, "Invalid data type: %d", type.dataType);
    return false;
  }
  // Sets the whole row, so what the constraints gave is read from the object and passed in again.
  // It wins over the declared type: nullable 0 from a constraint stays 0 when the type says 1. The
  // table's names follow in parseAddTable.
  setFields(
      object.header,
      {nullptr, nullptr, nullptr, column, type.dataType, kTypeNames[place], type.length,
       type.precision, type.radix, type.scale, DAMOBJ_NUMBER_OF(object, lf_nullable, type.nullable),
       kUnset, object.lf_userdata_ind == DAMOBJ_NULL ? defaultUserData : object.lf_userdata,
       nullptr, kUnset, kUnset, nullptr});
  // Each key and reference in the set gets this column's name, so the set must hold the
  // constraints of one column only.
  for (DamObj& stat : objectsOf(set.stats)) updateField(stat, "column_name", column);
  for (DamObj& key : objectsOf(set.fkeys)) updateField(key, "fkcolumn_name", column);
  return true;
}

void parseAddStatistics(XmTree& tree, DamObjListSet& set, int nonUnique,
                        const char16_t* indexQualifier, const char16_t* index, int type,
                        int sequence, const char16_t* column, const char* collation) {
  // Nothing is searched for, so no key is refused. The table's names are still missing and come
  // with parseSetStatistics or parseAddTable.
  addObject(tree, DAMOBJ_TYPE_STAT, set.stats, nullptr,
            {nullptr, nullptr, nullptr, nonUnique, indexQualifier, index, type, sequence, column,
             collation, kUnset, kUnset, nullptr});
}

void parseAddForeignKey(XmTree& tree, DamObjListSet& set, const ObjectName& referenced,
                        const char16_t* pkColumn, const char16_t* fkColumn, int sequence,
                        int updateRule, int deleteRule) {
  DamObj& key = appendNew(tree, set.fkeys);
  giveNames(key, &referenced, kQualifierField, true);
  // The three nulls are the names of the referring table, which parseSetForeignKeys fills in
  // later.
  updateFields(key,
               {pkColumn, nullptr, nullptr, nullptr, fkColumn, sequence, updateRule, deleteRule},
               kNameField + 1);
}

}  // namespace engine

DAM_OBJ_LIST dam_getSchemaObjectList(DAM_HSTMT hstmt, int kind) {
  // Keeps the index below within the four lists of a set.
  if (kind < DAMOBJ_TYPE_TABLE || kind > DAMOBJ_TYPE_FKEY) {
    TRACE(TM_ERROR, "Invalid schema type: %d", kind);
    return nullptr;
  }
  // The list is a member of the statement's set and lives no longer than that. A statement that
  // defines nothing gives null.
  return hstmt && hstmt->ddl ? engine::listsOf(*hstmt->ddl)[kind - 1] : nullptr;
}
