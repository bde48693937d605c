// The rows of a static cursor that the driver cannot scroll. They lie in two temporary files, each
// with a small cache in memory: one entry of fixed size for every cell, row after row, and the
// bytes of the values. Numbers and dates are kept in their binary forms, text as UTF-8 or, for the
// wide types, UTF-16.
#pragma once

#include <optional>
#include <string>

#include "odbc/base/temporary_file.h"
#include "odbc/framework/conversion/value_kinds.h"

namespace odbc {

class RowCache {
 public:
  struct Cell {
    uint64_t offset;
    int64_t length;  // or SQL_NULL_DATA
    BaseValueKind kind;
    bool truncated;
    char unused[6];
  };

  explicit RowCache(int columns) : columns_(columns) {}

  // Adds the next cell; a row is complete with its last column's.
  [[nodiscard]] bool append(const std::optional<std::string>& value, BaseValueKind kind,
                            bool truncated);
  SQLLEN rows() const { return cellCount_ / columns_; }

  // False when there is no such row.
  bool moveTo(SQLLEN row);
  // A cell of the current row. Its bytes are in `value()` until the next call.
  [[nodiscard]] bool read(int column, Cell& cell);
  const std::string& value() const { return value_; }

 private:
  int columns_;
  uint64_t cellCount_ = 0;
  SQLLEN row_ = 1;
  KvTmpFile cells_;
  KvTmpFile bytes_;
  std::string value_;
};

}  // namespace odbc
