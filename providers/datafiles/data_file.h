// A data file as a table: its variables as columns, and its cases.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <ctime>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "casebook/casebook.h"

namespace datafiles {

// The times of files and folders move in ticks, of up to two seconds. One that has only just
// changed could change once more and look the same.
inline constexpr std::time_t kSettlingSeconds = 2;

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
  // Null if there is none.
  const Column* find(const char16_t* name) const;

  std::optional<std::u16string> remark;
  std::vector<Column> columns;
  std::vector<std::size_t> byName;  // the columns' places, in the order of their names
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
  // The cases as they are stored: in a code page, their texts are not those of the source.
  DORV_InputCaseIterator& cases();
  // Once the cases have ended: refuses if they were too few, or not all from the same content.
  void checkEnd() const;

  // Lets go of the file between two statements, and keeps the dictionary. False if the file has
  // changed so recently that a further change might not show.
  bool rest();
  // Opens it again. False if it is no longer the same.
  bool wake();

  bool isInCodePage() const { return texts_.has_value(); }
  // Turns a text of the case just read into UTF-8, in as many cells as the source's variable has.
  void convertText(int variable, OBS* target) {
    texts_->Convert(variable, cellOf(variable), target);
  }
  // The source drops missing values that outgrow their 8 bytes in UTF-8, and cuts texts that
  // outgrow the greatest width. So these go by what is stored, in the case just read.
  bool hasMissingValues(int variable) const;
  bool isMissingText(int variable) const;
  bool isCutText(int variable) const;

 private:
  const DORV_DataSource& stored() const;
  const OBS* cellOf(int variable) const { return cases_->GetObsPointer(variable); }

  const std::string path_;
  const std::time_t openedAt_ = std::time(nullptr);
  struct stat atOpening_ {};
  DORV_DataSource* source_;
  std::int64_t announced_;  // the cases that the file says it has, or -1
  std::unique_ptr<DORV_InputCaseIterator> cases_;
  std::optional<UTF8Texts> texts_;  // of a file in a code page
};

}  // namespace datafiles
