// What the tests of cases share: stores in a folder of their own, and reading them out.
#pragma once

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "backend/casebook/dictionary/testing/dictionaries.h"
#include "casebook/temporary_store.h"
#include "platform/file.h"

namespace casebook::testing {

// Made before the first test, so that no temporary file lands elsewhere.
inline const struct TemporaryFiles : platform::TemporaryFolder {
  TemporaryFiles() { setenv("DORVTMPDIR", path().c_str(), true); }
} temporaryFiles;

using Cases = std::unique_ptr<DORV_InputCaseIterator>;
using Row = std::vector<std::string>;
using Rows = std::vector<Row>;

struct Store : TempFileDataStore {
  // A value for a numeric variable is given as its text.
  Store(Columns columns, const Rows& rows = {}) {
    addColumns(*this, columns);
    for (const Row& row : rows) add(row);
  }

  void add(const Row& values) {
    DORV_Case row(*this);
    for (int index = 0; index < std::ssize(values); ++index)
      if (GetVariable(index).GetType() == 0)
        row.SetColumnValue(index, std::stod(values[index]));
      else
        row.SetColumnValue(index, values[index].c_str());
    AddCase(row);
  }
};

// Numbers as integers or ".", and strings with all their cells but without their padding.
inline Row currentRow(const DORV_InputCaseIterator& cases) {
  const DORV_DataSource& source = cases.GetDataSource();
  Row row;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    const double number = cases.GetNumericValue(index);
    if (const int type = source.GetVariable(index).GetType(); type > 0) {
      std::string& text = row.emplace_back(cases.GetStringValue(index), CellBytes(type));
      text.erase(text.find_last_not_of(' ') + 1);
    } else {
      row.push_back(number == source.SystemMissing() ? "." : std::to_string(long(number)));
    }
  }
  return row;
}

inline Rows rowsOf(const DORV_DataSource& source) {
  Rows rows;
  for (Cases cases(source.MakeIterator(nullptr)); cases->NextCase();)
    rows.push_back(currentRow(*cases));
  return rows;
}

}  // namespace casebook::testing
