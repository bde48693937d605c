// One table's part of a running query: its file's cases, turned into the engine's rows.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "providers/datafiles/data_file.h"
#include "providers/datafiles/support.h"
#include "providers/datafiles/wanted_number.h"

namespace datafiles {

class Scan {
 public:
  // Refuses if the columns in use are no longer as they were prepared. Cases without the wanted
  // number may be left out.
  Scan(DAM_HSTMT hstmt, std::shared_ptr<DataFile> file, std::optional<WantedNumber> wanted);

  // Goes to the first case. The inner table of a join may be read many times.
  void start();
  // Hands over the next block of rows that meet the condition; false when they were the last.
  bool addBlock();

 private:
  struct Column {
    DAM_HCOL handle;
    int type;
    int index;
    int width;  // of a string
    const DORV_Variable* variable;
    const OBS* stored;  // in the iterator's area
    const OBS* cell;    // the same, or in `text`
    bool hasMissingValues;
    std::vector<OBS> text;  // room to convert it, in a file in a code page
  };

  void bind(DAM_HCOL handle);
  bool isNull(const Column& column) const;
  void addValues(DAM_HROW row, std::vector<Column>& columns) const;
  void addText(DAM_HROW row, const Column& column) const;
  void addDate(DAM_HROW row, const Column& column) const;
  [[noreturn]] void refuseValue(const char* sqlState, const Column& column,
                                const char* reason) const;

  const DAM_HSTMT hstmt_;
  const std::shared_ptr<DataFile> file_;
  const std::optional<WantedNumber> wanted_;
  const DataFile::Cases cases_;
  std::vector<Column> tested_;  // those that the condition needs
  std::vector<Column> others_;
  DAM_HCOL unread_ = nullptr;  // in use only for COUNT(*), and given as NULL
  int blockRows_ = 0;
};

// A number that dam_getInfo tells of a statement.
int smallInfo(DAM_HSTMT hstmt, int item);

}  // namespace datafiles
