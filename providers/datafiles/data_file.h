// A data file as a table: its variables as columns, and its cases.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "casebook/casebook.h"
#include "providers/datafiles/file_version.h"
#include "providers/datafiles/kept_cases.h"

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
  // Null if there is none.
  const Column* find(const char16_t* name) const;

  std::int64_t cases = -1;  // or -1 if the file doesn't say
  std::vector<Column> columns;
  std::vector<std::size_t> byName;  // the columns' places, in the order of their names
};

// An open file, with its texts in UTF-8, for one thread at a time. Failures are casebook's.
class DataFile {
 public:
  using Cases = std::unique_ptr<DORV_InputCaseIterator>;

  // `oldEncoding` is as for SystemFileDataSource::GetAnySystemFile.
  DataFile(const std::string& path, const std::string& oldEncoding);
  DataFile(const DataFile&) = delete;
  ~DataFile();

  Description describe() const;
  std::u16string label() const;  // empty if it has none
  // The position of the variable, or -1.
  int find(const std::string& name) const;
  const DORV_DataSource& source() const { return *source_; }
  const std::string& path() const { return path_; }
  const FileVersion& version() const { return version_; }
  // The cases as they are stored: in a code page, their texts are not those of the source. Each
  // result has its own place, and ends before the file.
  Cases cases();
  // Refuses if the cases that were read so far may not all be from the same content.
  void checkContent() const;
  // Once they have ended after that many: refuses if they were too few.
  void checkEnd(std::int64_t cases) const;

  // Lets go of the file between two statements, and keeps the dictionary, and the cases if they are
  // few. False if that would not be worth it: the file has changed, or so recently that a further
  // change might not show.
  bool rest();
  // Opens it again. False if it is no longer the same.
  bool wake();

  bool isInCodePage() const { return texts_.has_value(); }
  // Turns a stored text into UTF-8, in as many cells as the source's variable has.
  void convertText(int variable, const OBS* stored, OBS* target);
  // The source drops missing values that outgrow their 8 bytes in UTF-8, and cuts texts that
  // outgrow the greatest width. So these go by what is stored.
  bool hasMissingValues(int variable) const;
  bool isMissingText(int variable, const OBS* stored) const;
  bool isCutText(int variable, const OBS* stored) const;

 private:
  const SystemFileDataSource& stored() const;

  const std::string path_;
  FileVersion version_;  // just before it was opened
  DORV_DataSource* source_ = nullptr;
  std::int64_t announced_;          // the cases that the file says it has, or -1
  std::optional<UTF8Texts> texts_;  // of a file in a code page
  Cases firstCases_;                // for the first who asks: they have opened the file again
  bool hasBeenWoken_ = false;
  std::shared_ptr<const KeptCases> kept_;  // of a small file that is woken often
};

}  // namespace datafiles
