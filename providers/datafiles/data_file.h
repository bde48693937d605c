// A data file as a table: its variables as columns, and its cases.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "casebook/casebook.h"

namespace datafiles {

struct ColumnType {
  int code;
  const char16_t* name;
  int length;  // in bytes
  int precision;
  int scale;
};

// The print format decides what a number is.
ColumnType columnTypeOf(const DORV_Variable& variable);

// A string value without what fills it up: blanks, or the zero bytes of some writers.
inline std::string_view withoutPadding(std::string_view text) {
  return text.substr(0, text.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

struct Description {
  struct Column {
    std::u16string name;
    std::optional<std::u16string> remark;
    ColumnType type;
  };
  std::optional<std::u16string> remark;
  std::vector<Column> columns;
};

// An open file, with its texts in UTF-8. Failures are casebook's.
//
// Opening a file switches the process's encoding for a moment, so one lock covers all that depends
// on the encoding. Reading cases doesn't, and runs outside it.
class DataFile {
 public:
  explicit DataFile(const std::string& path);
  DataFile(const DataFile&) = delete;
  ~DataFile();

  Description describe() const;
  // The position of the variable, or -1.
  int find(const std::string& name) const;
  const DORV_DataSource& source() const { return *source_; }
  const std::string& path() const { return path_; }
  DORV_InputCaseIterator& cases();
  // Once the cases have ended: refuses if they were too few, or not all from the same content.
  void checkEnd() const;

  // The view of a code page drops missing values that outgrow their 8 bytes in UTF-8, and cuts
  // texts that outgrow the greatest width. So these ask the file behind it, about the case just
  // read.
  bool hasMissingValues(int variable) const;
  bool isMissingText(int variable);
  bool isCutText(int variable);

 private:
  const DORV_DataSource& stored() const;
  const OBS* storedCell(int variable);
  DORV_InputCaseIterator& made(std::unique_ptr<DORV_InputCaseIterator>& cases,
                               const DORV_DataSource& source);

  const std::string path_;
  struct stat atOpening_ {};
  DORV_DataSource* source_;
  std::int64_t announced_;  // the cases that the file says it has, or -1
  std::unique_ptr<DORV_InputCaseIterator> cases_;
  std::unique_ptr<DORV_InputCaseIterator> storedCases_;
};

}  // namespace datafiles
