// What fetching a rowset and changing its rows have in common.
#pragma once

#include <optional>

#include "odbc/framework/statement/descriptor.h"

namespace odbc {

// A binding, resolved for the current result.
struct BoundColumn {
  SQLUSMALLINT column;
  SQLSMALLINT cType;
  SQLLEN elementSize;
  BoundValue binding;
};

// A walk over the rows of a rowset, which may be left and taken up again.
struct RowWalk {
  SQLULEN end = 0;
  size_t watermark = 0;       // the diagnostics before the current row's
  bool anySucceeded = false;  // otherwise the function fails, with:
  std::optional<size_t> firstError;
};

}  // namespace odbc
