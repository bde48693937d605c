// One table's part of a running query: its file's cases, turned into the engine's rows.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "providers/datafiles/folder.h"
#include "providers/datafiles/support.h"

namespace datafiles {

class Scan {
 public:
  // Opens the file, and refuses if the columns in use are no longer as they were prepared.
  Scan(DAM_HSTMT hstmt, Folder& folder);

  // Goes to the first case. The inner table of a join may be read many times.
  void start();
  // Hands over the next block of rows that meet the condition; false when they were the last.
  bool addBlock();

 private:
  struct Column {
    DAM_HCOL handle;
    int type;
    const DORV_Variable* variable;
    const OBS* cell;  // in the iterator's area
    bool hasMissingValues;
  };

  void bind(DAM_HCOL handle);
  void addValues(DAM_HROW row, const std::vector<Column>& columns) const;
  void addText(DAM_HROW row, const Column& column) const;
  void addDate(DAM_HROW row, const Column& column) const;
  void checkEnd() const;

  const DAM_HSTMT hstmt_;
  const std::string path_;
  DataFile file_;
  DORV_InputCaseIterator& cases_;
  const std::int64_t announced_;  // the cases that the file says it has, or -1
  std::vector<Column> tested_;    // those that the condition needs
  std::vector<Column> others_;
  int blockRows_ = 0;
};

// A number that dam_getInfo tells of a statement.
int smallInfo(DAM_HSTMT hstmt, int item);

}  // namespace datafiles
