// The descriptions of the six records, and reading and writing a field by its description.
#include "engine/tree/schema/object_fields.h"

#include <cassert>
#include <cstring>

#include "engine/base/strings.h"
#include "platform/text.h"

namespace engine {
namespace {

// Turns the members of each record into a table of names, types and byte offsets at compile time,
// and reads and writes any field through such an entry. The field lists are templates over the
// record, so the wide and the narrow form share one list and differ in offsets and unit sizes.
// layoutOf picks the table for a kind and form; getField and putField do the access, and the
// setters and cleaners loop over them or over the offsets. Since access goes by raw offset, an
// object must be used with the layout of its own form.
template <class Member>
constexpr ObjectField describe(const char* column, const char* label, uint16_t indicatorAt,
                               uint16_t valueAt) {
  using Unit = std::remove_pointer_t<std::remove_extent_t<Member>>;
  // The declared type decides: an array is text inside the record, a pointer is text in a buffer
  // of its own, and anything else is a number.
  const auto storage = std::is_array_v<Member>     ? ObjectField::kInlineText
                       : std::is_pointer_v<Member> ? ObjectField::kAllocatedText
                                                   : ObjectField::kNumber;
  // The extent is 0 for whatever is not an array, so an allocated text has no fixed room here and
  // putText works it out from the text.
  return {column, label, storage, sizeof(Unit), std::extent_v<Member>, indicatorAt, valueAt};
}

// The member's name becomes the column's name, so renaming a member changes what
// ObjectLayout::field finds. Each member needs a partner with the suffix _ind, its NULL indicator.
#define FIELD(name, label)                                                     \
  describe<decltype(Record::name)>(#name, label, offsetof(Record, name##_ind), \
                                   offsetof(Record, name))
// The order is part of the contract: setFields matches arguments by position, searchFieldsOf and
// the trace orders hold indexes, and the first three places are qualifier, owner and name. The
// same goes for the lists below.
template <class Record>
constexpr ObjectField kTableFields[] = {
    FIELD(table_qualifier, "Table Qualifier"), FIELD(table_owner, "Table Owner"),
    FIELD(table_name, "Table Name"),           FIELD(table_type, "Table Type"),
    FIELD(table_path, "Table Path"),           FIELD(lf_userdata, "Table Userdata"),
    FIELD(lf_support, "Function Support"),     FIELD(remarks, "Remarks"),
};
template <class Record>
constexpr ObjectField kColumnFields[] = {
    FIELD(table_qualifier, "Table Qualifier"),
    FIELD(table_owner, "Table Owner"),
    FIELD(table_name, "Table Name"),
    FIELD(column_name, "Column Name"),
    FIELD(data_type, "Data type"),
    FIELD(type_name, "Type Name"),
    FIELD(lf_length, "Char Max Length"),
    FIELD(lf_precision, "Numeric Precision"),
    FIELD(lf_radix, "Numeric Precision Radix"),
    FIELD(lf_scale, "Numeric Scale"),
    FIELD(lf_nullable, "Nullable"),
    FIELD(lf_scope, "Scope"),
    FIELD(lf_userdata, "User Data"),
    FIELD(lf_support, "Operator support"),
    FIELD(pseudo_column, "Psuedo Column"),
    FIELD(lf_columntype, "Column Type"),
    FIELD(remarks, "Remarks"),
};
// The column's name is at 8 here, not at 3 as in the other records that have one for a single
// column.
template <class Record>
constexpr ObjectField kStatFields[] = {
    FIELD(table_qualifier, "Table Qualifier"),
    FIELD(table_owner, "Table Owner"),
    FIELD(table_name, "Table Name"),
    FIELD(non_unique, "Non Unique"),
    FIELD(index_qualifier, "Index Qualifier"),
    FIELD(index_name, "Index Name"),
    FIELD(lf_type, "Type"),
    FIELD(seq_in_index, "Sequence In Index"),
    FIELD(column_name, "Column Name"),
    FIELD(lf_collation, "Collation"),
    FIELD(lf_cardinality, "Cardinality"),
    FIELD(lf_pages, "Pages"),
    FIELD(filter_conditions, "Filter Conditions"),
};
// The referring table starts at 4, which kReferringQualifierField repeats.
template <class Record>
constexpr ObjectField kFkeyFields[] = {
    FIELD(pktable_qualifier, "PK Table Qualifier"),
    FIELD(pktable_owner, "PK Table Owner"),
    FIELD(pktable_name, "PK Table Name"),
    FIELD(pkcolumn_name, "PK Column Name"),
    FIELD(fktable_qualifier, "FK Table Qualifier"),
    FIELD(fktable_owner, "FK Table Owner"),
    FIELD(fktable_name, "FK Table Name"),
    FIELD(fkcolumn_name, "FK Column Name"),
    FIELD(key_seq, "Key Sequence"),
    FIELD(update_rule, "Update Rule"),
    FIELD(delete_rule, "Delete Rule"),
    FIELD(fk_name, "FK Name"),
    FIELD(pk_name, "PK Name"),
};
template <class Record>
constexpr ObjectField kProcFields[] = {
    FIELD(lf_qualifier, "Qualifier"),
    FIELD(lf_owner, "Owner"),
    FIELD(lf_name, "Name"),
    FIELD(num_input_params, "Num Input Params"),
    FIELD(num_output_params, "Num Output Params"),
    FIELD(num_result_sets, "Num Result Sets"),
    FIELD(procedure_type, "Procedure Type"),
    FIELD(lf_userdata, "User data"),
    FIELD(remarks, "Remarks"),
};
// Not the order of kColumnFields: the column type comes before the data type, and the precision
// before the length.
template <class Record>
constexpr ObjectField kProcColumnFields[] = {
    FIELD(lf_qualifier, "Qualifier"),
    FIELD(lf_owner, "Owner"),
    FIELD(lf_name, "Name"),
    FIELD(column_name, "Column Name"),
    FIELD(lf_columntype, "Column Type"),
    FIELD(data_type, "Data type"),
    FIELD(type_name, "Type Name"),
    FIELD(lf_precision, "Precision"),
    FIELD(lf_length, "Length"),
    FIELD(lf_scale, "Scale"),
    FIELD(lf_radix, "Radix"),
    FIELD(lf_nullable, "Nullable"),
    FIELD(lf_userdata, "User data"),
    FIELD(remarks, "Remarks"),
};
#undef FIELD

// Pastes the names together: Table with W gives DamTableObjW and kTableFields, and with an empty W
// the narrow DamTableObj.
#define LAYOUT(kind, Name, W, hasPatternFlag) \
  { kind, sizeof(Dam##Name##Obj##W), hasPatternFlag, k##Name##Fields<Dam##Name##Obj##W> }
// Entries must stay in the order of the kind numbers, since layoutOf takes entry kind - 1.
#define LAYOUTS(W)                                                                          \
  {                                                                                         \
    LAYOUT(DAMOBJ_TYPE_TABLE, Table, W, true), LAYOUT(DAMOBJ_TYPE_COLUMN, Column, W, true), \
        LAYOUT(DAMOBJ_TYPE_STAT, Stat, W, false), LAYOUT(DAMOBJ_TYPE_FKEY, Fkey, W, false), \
        LAYOUT(DAMOBJ_TYPE_PROC, Proc, W, true),                                            \
        LAYOUT(DAMOBJ_TYPE_PROC_COLUMN, ProcColumn, W, true)                                \
  }
constexpr ObjectLayout kWideLayouts[] = LAYOUTS(W);
// The empty argument leaves out the suffix and so selects the narrow records.
constexpr ObjectLayout kNarrowLayouts[] = LAYOUTS();
#undef LAYOUTS
#undef LAYOUT

// Providers are built against these.
static_assert(sizeof(DamObj) == 40 && offsetof(DamTableObjW, table_qualifier) == 48);
// The 16 bytes between the two hold a pointer of 8, its capacity of 4 and the next indicator of 4.
// putText and freeTexts count on the capacity right behind the pointer.
static_assert(offsetof(DamColumnObjW, table_qualifier) == 48 &&
              offsetof(DamColumnObjW, table_owner) == 64);
// Four bytes earlier than in a table, as this record has no pattern flag.
static_assert(offsetof(DamStatObjW, table_qualifier) == 44);
// Taken from the table's record but used for each kind with hasPatternFlag, so the flag must lie
// at the same place in all of them.
constexpr size_t kPatternFlagAt = offsetof(DamTableObjW, is_pattern);

// The offset is in bytes, and T must be the type that the member has there. The reference is
// writable even for a const object, so readers must take care not to write through it.
template <class T>
T& at(const DamObj& object, size_t offset) {
  return *reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(&object) + offset);
}

// The result is borrowed. Inline text lives as long as the object, allocated text until its buffer
// is replaced or freed.
template <class Unit>
const Unit* textIn(const DamObj& object, const ObjectField& field) {
  return field.storage == ObjectField::kInlineText ? &at<Unit>(object, field.valueAt)
                                                   : at<Unit*>(object, field.valueAt);
}

template <class Unit, class Source>
void putText(DamObj& object, const ObjectField& field, std::basic_string_view<Source> text) {
  Unit* target = &at<Unit>(object, field.valueAt);
  // For inline text this is the array's size with the terminator, and copyOut cuts what is longer.
  size_t room = field.room;
  if (field.storage == ObjectField::kAllocatedText) {
    // Such a field is a pointer followed by the size of its buffer, which is 0 for one that the
    // object doesn't own.
    room = text.size() * (sizeof(Source) > sizeof(Unit) ? platform::kMaxUtf8BytesPerUnit : 1) + 1;
    Unit*& buffer = at<Unit*>(object, field.valueAt);
    int32_t& capacity = at<int32_t>(object, field.valueAt + sizeof buffer);
    // The capacity counts bytes: ten units of char16_t need 11 * 2 = 22. The room is at least 1,
    // so a capacity of 0 always leads to a new buffer, and a text the object doesn't own is never
    // written to.
    if (room * sizeof(Unit) > static_cast<size_t>(capacity)) {
      auto* larger = static_cast<Unit*>(object.tree->allocateItem(room * sizeof(Unit)));
      // A buffer with capacity 0 belongs to someone else and is only let go.
      if (buffer && capacity) XmTree::freeItem(buffer);
      buffer = larger;
      capacity = room * sizeof(Unit);
    }
    target = buffer;
  }
  // The text may be the field's own, read by getField and put back. It is in place already, and
  // copying it would make source and target overlap.
  if (static_cast<const void*>(text.data()) != target) copyOut(text, target, room);
}

template <class Unit>
void putText(DamObj& object, const ObjectField& field, FieldValue value) {
  if (value.narrow) return putText<Unit>(object, field, textOf(value.narrow));
  // NULL is stored as an empty text, so the old content doesn't stay behind the indicator.
  putText<Unit>(object, field, textOf(value.wide ? value.wide : u""));
}

}  // namespace

const ObjectField& ObjectLayout::field(std::string_view column) const {
  const auto found = std::ranges::find(fields, column, &ObjectField::column);
  assert(found != fields.end());
  return *found;
}

const ObjectLayout* layoutOf(int kind, TextForm form) {
  if (kind < DAMOBJ_TYPE_TABLE || kind > DAMOBJ_TYPE_PKEY) return nullptr;
  // A primary key has the record of a foreign key; catalogs, schemas and table types that of a
  // table.
  if (kind == DAMOBJ_TYPE_PKEY) kind = DAMOBJ_TYPE_FKEY;
  // Has to follow the line for primary keys, whose number is above this limit too and would end up
  // as a table.
  if (kind > DAMOBJ_TYPE_PROC_COLUMN) kind = DAMOBJ_TYPE_TABLE;
  // Kind 10 has become 4 by now and takes entry 3. The layout's kind can thus differ from the one
  // asked for.
  return &(form == TextForm::kWide ? kWideLayouts : kNarrowLayouts)[kind - 1];
}

FieldValue getField(const DamObj& object, const ObjectField& field) {
  // Comes first because the value of a NULL field may be left over: clearFields resets indicators
  // only.
  if (at<int32_t>(object, field.indicatorAt) == DAMOBJ_NULL) return {};
  if (field.isNumber()) {
    // Reading 32 bits from a 16-bit member would take in its neighbour. A negative number keeps
    // its sign.
    return field.unitBytes == sizeof(int16_t) ? at<int16_t>(object, field.valueAt)
                                              : at<int32_t>(object, field.valueAt);
  }
  if (field.isNarrowText()) return textIn<char>(object, field);
  return textIn<char16_t>(object, field);
}

void putField(DamObj& object, const ObjectField& field, FieldValue value) {
  if (field.isNarrowText()) {
    putText<char>(object, field, value);
  } else if (!field.isNumber()) {
    putText<char16_t>(object, field, value);
  } else if (field.unitBytes == sizeof(int16_t)) {
    // Keeps the low 16 bits. For NULL the number is 0, so that is what is stored.
    at<int16_t>(object, field.valueAt) = static_cast<int16_t>(value.number);
  } else {
    at<int32_t>(object, field.valueAt) = value.number;
  }
  // getField goes by this alone, so a value without it would not be seen.
  at<int32_t>(object, field.indicatorAt) = value.isNull() ? DAMOBJ_NULL : DAMOBJ_PRESENT;
}

FieldValue valueOfArgument(const ObjectField& field, FieldValue argument) {
  // Texts pass unchanged, as a null pointer is NULL already.
  if (!argument.hasNumber) return argument;
  // A 16-bit argument fills only half of its slot, and 0xFFFF is one way to write its NULL.
  const int number =
      field.unitBytes == sizeof(int16_t) ? static_cast<int16_t>(argument.number) : argument.number;
  // A data type may be -1, so it has a NULL of its own. An argument 0x0000FFFF for another 16-bit
  // field becomes -1 above and is NULL.
  const int null = field.isDataType() ? DAMOBJ_NULL_DATA_TYPE : DAMOBJ_NULL;
  return number == null ? FieldValue() : FieldValue(number);
}

void setFields(DamObj& object, std::initializer_list<FieldValue> arguments) {
  const auto fields = layoutOf(object.kind)->fields;
  // Arguments are matched by place alone, so a swapped pair of the same type would go unnoticed.
  assert(arguments.size() == fields.size());
  for (size_t i = 0; i < fields.size(); ++i)
    putField(object, fields[i], valueOfArgument(fields[i], arguments.begin()[i]));
}

// Leaves values, pointers and capacities as they are. putText reads the last two, so they must be
// 0 in a new object before a text is put.
void clearFields(DamObj& object, const ObjectLayout& layout) {
  for (const ObjectField& field : layout.fields)
    at<int32_t>(object, field.indicatorAt) = DAMOBJ_NULL;
}

void freeTexts(DamObj& object) {
  // Only columns are searched for allocated texts; a pointer member in another record would need
  // this line changed.
  if (object.kind != DAMOBJ_TYPE_COLUMN) return;
  // The pointers lie at the same places in both forms.
  for (const ObjectField& field : layoutOf(object.kind)->fields) {
    if (field.storage != ObjectField::kAllocatedText) continue;
    void* text;
    // The member is a char* or a char16_t* depending on the form, so its bytes are copied instead
    // of being read as one of the two.
    std::memcpy(&text, &at<char>(object, field.valueAt), sizeof text);
    // Frees owned buffers only. Pointer and capacity keep their values, so the object must not be
    // used or freed again afterwards.
    if (text && at<int32_t>(object, field.valueAt + sizeof text)) XmTree::freeItem(text);
  }
}

std::span<const SearchField> searchFieldsOf(const ObjectLayout& layout) {
  // 0, 1 and 2 are qualifier, owner and name. Then come the column's name, at 3 or 8, or the three
  // names of the referring table.
  static constexpr SearchField kOfTable[] = {{0, true}, {1, true}, {2, true}};
  // Also serves the columns of procedures, whose first four fields are the same, and its first
  // three entries serve procedures.
  static constexpr SearchField kOfColumn[] = {{0, false}, {1, true}, {2, true}, {3, true}};
  static constexpr SearchField kOfStat[] = {{0, false}, {1, false}, {2, false}, {8, false}};
  static constexpr SearchField kOfFkey[] = {{0, false}, {1, false}, {2, false},
                                            {4, false}, {5, false}, {6, false}};
  // Goes by the layout's kind, which is 1 to 6, so a primary key is searched like a foreign key.
  // The arrays are static, so the spans stay valid.
  switch (layout.kind) {
    case DAMOBJ_TYPE_TABLE: return kOfTable;
    case DAMOBJ_TYPE_STAT: return kOfStat;
    case DAMOBJ_TYPE_FKEY: return kOfFkey;
    case DAMOBJ_TYPE_PROC: return std::span(kOfColumn).first(3);
    default: return kOfColumn;
  }
}

bool isPatternObject(const DamObj& object) {
  const ObjectLayout* layout = layoutOf(object.kind);
  // The flag is read only after the layout confirms it, since in the other records different data
  // lies at that offset.
  return layout && layout->hasPatternFlag && at<int32_t>(object, kPatternFlagAt);
}

// Doesn't check the kind: the object must be one whose layout has the flag, or another member is
// overwritten.
void markAsPattern(DamObj& object) { at<int32_t>(object, kPatternFlagAt) = 1; }

}  // namespace engine
