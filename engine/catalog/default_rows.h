// What the engine says about data types and about itself when the provider says nothing: the rows
// of LF_TYPES and LF_INFO, and the size of a column that states none.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace engine {

// A row of LF_TYPES; a null text is NULL. Every type is nullable, none is money or counted up
// automatically, and its local name is its name. TINYINT, which runs from 0 to 255, is unsigned.
struct TypeRow {
  const char* name;
  int16_t dataType;
  int32_t precision;
  const char* literalPrefix;
  const char* literalSuffix;
  const char* createParams;
  int16_t caseSensitive;
  int16_t searchable;
  std::optional<int16_t> minimumScale;
  std::optional<int16_t> maximumScale;
};
std::span<const TypeRow> defaultTypeRows();

// A row of LF_INFO; a null text is NULL.
struct InfoRow {
  const char* name;
  int16_t number;
  std::optional<int16_t> integer;
  std::optional<uint32_t> bitmask;
  const char* text;
  const char* remarks;
};
std::span<const InfoRow> defaultInfoRows();

struct ColumnSize {
  int32_t precision = 0;
  int16_t scale = 0;
  int32_t length = 0;  // in bytes
};
// All zero for a type without a default size.
ColumnSize getTypeDefaults(int dataType);

}  // namespace engine
