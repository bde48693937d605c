// What stands in for WHERE CURRENT OF when the data source has no positioned statements: a
// condition that compares every usable column of the cursor with its value in the current row.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "odbc/framework/statement/descriptor.h"

namespace odbc {

struct PositionedSearch {
  struct Column {
    SQLUSMALLINT number;
    std::u16string source;  // its name in the table, or the expression that it shows
    bool isComputed;
    bool likeOnly;  // the data source compares it with LIKE and nothing else
    bool operator==(const Column&) const = default;
  };
  enum class Comparison { kEquals, kLike, kLikeEscaped, kIsNull, kIsEmpty, kNever, kNone };

  std::vector<Comparison> usualComparisons() const;
  // The whole statement, with one comparison for each column.
  std::u16string textFor(const std::vector<Comparison>& comparisons) const;

  std::u16string before, after;  // the statement's text around the clause
  uint64_t resultVersion = 0;    // of the cursor's IRD, for which `columns` hold
  std::vector<Column> columns;
  std::unique_ptr<BaseCofC> parameters;  // one for each column that is not NULL
  std::vector<Comparison> prepared;      // those that the driver has; empty before it has any
};

// The cursor's current row, as the search looks for it.
struct SearchedRow {
  struct Value {
    const BaseIRDRecord* column;
    std::string bytes;
  };
  std::vector<PositionedSearch::Comparison> comparisons;  // one for each column of the search
  std::vector<Value> values;                              // one for each marker among them
};

}  // namespace odbc
