// The six records of schema objects as data: which fields a record has, and where they lie in its
// wide and its narrow form. Setters, conversions, dumps, file readers and row writers are all loops
// over these descriptions.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

#include "engine/tree/schema/schema_objects.h"

namespace engine {

struct ObjectField {
  enum Storage : uint8_t { kNumber, kInlineText, kAllocatedText };

  const char* column;  // of the system table, in lower case
  const char* label;   // in the trace
  Storage storage;
  uint8_t unitBytes;  // of the number, or of a unit of the text
  uint16_t room;      // the units of an inline text, with its terminator
  uint16_t indicatorAt;
  uint16_t valueAt;

  bool isNumber() const { return storage == kNumber; }
  bool isNarrowText() const { return unitBytes == 1; }
  bool isDataType() const { return std::string_view(column) == "data_type"; }
};

struct ObjectLayout {
  int kind;  // 1 to 6
  size_t bytes;
  bool hasPatternFlag;
  std::span<const ObjectField> fields;

  // The field of a system-table column, which must exist.
  const ObjectField& field(std::string_view column) const;
};

// Every record starts with the qualifier, owner and name of the table or procedure it belongs to.
inline constexpr size_t kQualifierField = 0;
inline constexpr size_t kOwnerField = 1;
inline constexpr size_t kNameField = 2;
// In a foreign key, those of the referring table follow from here.
inline constexpr size_t kReferringQualifierField = 4;

// Null for a kind outside 1 to 10.
const ObjectLayout* layoutOf(int kind, TextForm form = TextForm::kWide);

// NULL, a number or a borrowed, terminated text.
struct FieldValue {
  FieldValue() = default;
  FieldValue(std::nullptr_t) {}
  FieldValue(const char16_t* text) : wide(text) {}
  FieldValue(const char* text) : narrow(text) {}
  FieldValue(int value) : hasNumber(true), number(value) {}

  bool isNull() const { return !wide && !narrow && !hasNumber; }

  const char16_t* wide = nullptr;
  const char* narrow = nullptr;
  bool hasNumber = false;
  int32_t number = 0;
};

FieldValue getField(const DamObj& object, const ObjectField& field);

// Text is converted to the field's form and cut after the last whole character that fits.
void putField(DamObj& object, const ObjectField& field, FieldValue value);

// What the argument of a setter stands for: -1, and -999 for a data type, is NULL.
FieldValue valueOfArgument(const ObjectField& field, FieldValue argument);

// Sets all fields of a wide object from the arguments of a setter.
void setFields(DamObj& object, std::initializer_list<FieldValue> arguments);

// For the start and the end of an object's life.
void clearFields(DamObj& object, const ObjectLayout& layout);
void freeTexts(DamObj& object);

// The names of the parameters in DAMOBJ_TABLE_VALUES and its kin, to pass them on.
#define DAMOBJ_TABLE_NAMES qualifier, owner, table, type, path, userData, support, remarks
#define DAMOBJ_COLUMN_NAMES                                                                       \
  qualifier, owner, table, column, dataType, typeName, length, precision, radix, scale, nullable, \
      scope, userData, support, pseudoColumn, columnType, remarks
#define DAMOBJ_STAT_NAMES                                                                       \
  qualifier, owner, table, nonUnique, indexQualifier, index, type, sequence, column, collation, \
      cardinality, pages, filter
#define DAMOBJ_FKEY_NAMES                                                                     \
  pkQualifier, pkOwner, pkTable, pkColumn, fkQualifier, fkOwner, fkTable, fkColumn, sequence, \
      updateRule, deleteRule, fkName, pkName
#define DAMOBJ_PROC_NAMES \
  qualifier, owner, procedure, inputs, outputs, resultSets, type, userData, remarks
#define DAMOBJ_PROC_COLUMN_NAMES                                                                 \
  qualifier, owner, procedure, column, columnType, dataType, typeName, precision, length, scale, \
      radix, nullable, userData, remarks

// The names by which a search object of a layout selects, and whether each may be a pattern.
struct SearchField {
  uint8_t field;
  bool takesPattern;
};
std::span<const SearchField> searchFieldsOf(const ObjectLayout& layout);

bool isPatternObject(const DamObj& object);
void markAsPattern(DamObj& object);

}  // namespace engine
