// Names of at most 8 bytes, which is all that a variable record holds. Each is unique in its file.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "backend/casebook/datafile/file_header.h"

namespace casebook {

inline constexpr std::size_t kShortNameBytes = 8;

// One pair for each variable. A name that fits is its own short name, in upper case. A longer one
// is cut, and if that is taken too, made from its position: age, LongName_1, LongName_2 give AGE,
// LONGNAME, V3_A. Raises 1505 for a repeated name, and 1504 for one that a file cannot hold.
std::vector<NamePair> BuildShortNames(const DORV_DataSource& source);

// What the names of a very long string's segments begin with.
std::string_view LeadingNameBytes(std::string_view name);
std::string_view LeadingNameBytes(const DORV_Variable& variable);

// Names the segments after the first: NOTES0, NOTES1 ... NOTESZ, NOTES10, less those in use.
class SegmentNames {
 public:
  explicit SegmentNames(const std::vector<NamePair>& inUse);
  // Raises 1504 when none is left.
  std::string next(const DORV_Variable& variable);

 private:
  std::unordered_set<std::string> used_;
  std::unordered_map<std::string, int> nextNumber_;  // by what the names begin with
};

}  // namespace casebook
