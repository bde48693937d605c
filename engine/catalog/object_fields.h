// The six records of schema objects as data: which fields a record has, and where they lie in its
// wide and its narrow form. Setters, conversions, dumps, file readers and row writers are all loops
// over these descriptions.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "engine/catalog/schema_objects.h"

namespace engine {

struct ObjectField {
  enum Storage : uint8_t { kNumber, kInlineText, kAllocatedText };

  const char* column;  // of the system table, in lower case
  const char* label;   // in the trace
  Storage storage;
  uint8_t unitBytes;  // of the number, or of a unit of the text
  uint16_t maxUnits;  // that an inline text holds
  uint16_t indicatorAt;
  uint16_t valueAt;

  bool isNumber() const { return storage == kNumber; }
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

// Sets all fields from the arguments of a setter, among which -1 (-999 for a data type) is NULL.
void setFields(DamObj& object, TextForm form, std::span<const FieldValue> arguments);

bool isPatternObject(const DamObj& object);
void markAsPattern(DamObj& object);

}  // namespace engine
