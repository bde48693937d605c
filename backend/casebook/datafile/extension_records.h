// All that the variable records cannot say travels in extension records, told apart by a subtype.
// A subtype's handler builds its record from a dictionary and parses it into one. A record without
// a handler is kept as an extension block and written back.
//
// Records are built from the highest subtype down, and some builders change the writer's copy of
// the dictionary: 22 and 21 take missing values and labels off wide strings, 18 lowers levels, 14
// splits the very long strings and 13 shortens all names. Records are written, and so parsed, from
// the lowest up. Each parser therefore meets the dictionary as its builder saw it.
#pragma once

#include <cerrno>
#include <map>
#include <string>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/datafile/file_header.h"

namespace casebook {

inline constexpr int kReleaseSubtype = 3;
inline constexpr int kLongNamesSubtype = 13;
inline constexpr int kLongStringsSubtype = 14;
inline constexpr int kCaseCountSubtype = 16;
inline constexpr int kEncodingSubtype = 20;

struct SystemFileExtensionRecord {
  int unitSize = 1;
  std::string contents;  // empty: there is nothing to write
};

// The number of units, for which a record has 31 bits. What is larger fails with 1202.
inline std::int32_t unitCount(std::size_t bytes, int unitSize) {
  const std::size_t units = bytes / unitSize;
  errno = EFBIG;
  expectWritten(units <= INT32_MAX);
  return static_cast<std::int32_t>(units);
}

// What a builder works on, and the record that it fills.
struct Building : SystemFileExtensionRecord {
  DORV_DataSource& source;
  SystemFileHeader& header;
};

// What a parser works on, and the record that it reads.
struct Parsing {
  DORV_DataSource& source;
  SystemFileHeader& header;
  int unitSize;
  std::size_t units;
  Cursor& in;

  // The record as a text, which has as many bytes as the record has units.
  std::string_view text() const { return in.ahead(0).substr(0, units); }
  // The variable of this name, or null.
  DORV_Variable* find(std::string_view name) const;
};

struct SystemFileExtensionHandler {
  int unitSize;  // that it writes
  void (*Build)(Building& record);
  void (*Parse)(const Parsing& record);
  bool takesAnyUnitSize = false;
};

extern const SystemFileExtensionHandler SFExtensionSourceParametersInt,
    SFExtensionSourceParametersDouble, SFExtensionNCases, SFExtensionEncoding;  // file_records.cpp
extern const SystemFileExtensionHandler SFExtensionExtNames,
    SFExtensionExtStrings;  // name_records.cpp
extern const SystemFileExtensionHandler SFExtensionLWA, SFExtensionVLExtStrings,
    SFExtensionMVExtStrings, SFExtensionFormat;  // variable_records.cpp
extern const SystemFileExtensionHandler SFExtensionDatasetAttributes,
    SFExtensionVariableAttributes;  // attribute_records.cpp
extern const SystemFileExtensionHandler SFExtensionVariableSets, SFExtensionOrigMrSets,
    SFExtensionEnhancedMRSets, SFExtensionTrendsInfo, SFExtensionSortCasesKey,
    SFExtensionDEFormatting;  // companion_records.cpp

// All records that have something to say, by subtype. Changes `source` as told above.
std::map<int, SystemFileExtensionRecord> BuildExtensionRecords(DORV_DataSource& source,
                                                               SystemFileHeader& header);
void DispatchExtensionRecord(int subtype, const Parsing& record);

// The variables in their order, for a loop that may change their properties but not their widths.
template <typename Visit>
void forEachVariable(DORV_DataSource& source, Visit visit) {
  for (unsigned index = 0; index < source.ColumnCount(); ++index) visit(source.GetVariable(index));
}

// The first variable that begins at this cell or after it; ColumnCount() when there is none.
int variableFromCell(const DORV_DataSource& source, std::int64_t cell);

}  // namespace casebook
