// A data file as a table: its variables as columns, and its cases.
#pragma once

#include <memory>
#include <optional>
#include <string>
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
  DORV_InputCaseIterator& cases();

 private:
  DORV_DataSource* source_;
  std::unique_ptr<DORV_InputCaseIterator> cases_;
};

}  // namespace datafiles
