// A data file from its first byte to its first case: the header, then records that each begin with
// their type. All variable records come first.
#pragma once

#include <string>

#include "backend/casebook/datafile/file_header.h"

namespace casebook {

enum RecordType : std::int32_t {
  kVariableRecord = 2,
  kValueLabelsRecord = 3,
  kLabelledVariablesRecord = 4,  // always follows the value labels
  kDocumentRecord = 6,
  kExtensionRecord = 7,
  kEndRecord = 999,
};

// The type in the variable record that stands for each cell of a string but its first.
inline constexpr std::int32_t kContinuation = -1;
inline constexpr std::size_t kDocumentLineBytes = 80;
// With the header. In memory, a dictionary takes several times as much.
inline constexpr std::size_t kMostDictionaryBytes = 128 << 20;

// Fills the empty `source` and `header`, and leaves the cursor at the first case.
void ReadDictionary(Cursor& in, SystemFileDataSource& source, SystemFileHeader& header);

// The bytes for `source`. Completes `header` with the short names and the layout of the cases.
std::string WriteDictionary(const DORV_DataSource& source, SystemFileHeader& header);
// Whether the file label or a value label of `source` is longer than that allows.
bool cutsLabels(const DORV_DataSource& source);

}  // namespace casebook
