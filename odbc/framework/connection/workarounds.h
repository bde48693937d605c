// The bits of the connection keywords WORKAROUNDS and WORKAROUNDS2. Each bends one rule of ODBC for
// applications that depend on it; `BaseConnection::uses` tests them.
#pragma once

#include <cstdint>

namespace odbc {

enum class Workaround : uint64_t {
  kReprepareAfterCommit = 0x1,    // a commit that deletes prepared statements seems to keep them
  kHideCatalogs = 0x2,            // no catalog names in information and catalog results
  kHideConnectionLimit = 0x4,     // a limit of one connection is reported as none
  kUnknownRowCountIsOne = 0x8,    // SQLRowCount answers 1 for -1
  kHideIndexQualifier = 0x10,     // SQLStatistics has NULL there
  kUnbindOnClose = 0x20,          // SQL_CLOSE also unbinds the columns
  kNameUnnamedColumns = 0x40,     // "C" and the column number
  kEmptyIsNull = 0x80,            // an empty value is fetched as NULL
  kSingleConnection = 0x100,      // the driver sees a limit of one, the application none
  kComputeRowIdentifier = 0x200,  // SQLSpecialColumns doesn't ask the driver
  kHideExtendedFetch = 0x400,     // SQLGetFunctions denies it
  kShareCount = 0xF000,           // a number: how many more handles share the connection
  kTrimFractionZeros = 0x10000,   // in the text of a decimal number
  kQuotesToBackquotes = 0x20000,  // in statement texts
  kLargeDecimalParameters = 0x80000,      // always precision 40, scale 20
  kDefaultZeroSize = 0x100000,            // a parameter of size 0 gets a usual size
  kDefaultUnknownSize = 0x200000,         // a parameter of size -1 gets 2000
  kUpperCaseSearchNames = 0x400000,       // unquoted arguments of catalog functions
  kEmptyCatalogName = 0x800000,           // no current catalog where catalogs aren't supported
  kNarrowForWide = 0x1000000,             // wide types default to SQL_C_CHAR
  kQuietMessageTruncation = 0x2000000,    // a cut diagnostic text is SQL_SUCCESS
  kParameterTypesMayChange = 0x20000000,  // between executions
  kSelectOrderByColumns = 0x40000000,     // ORDER BY expressions join the select list, hidden
  kAppendForUpdate = 0x80000000,          // to plain queries of updatable cursors
};

enum class Workaround2 : uint64_t {
  kBackquoteIdentifiers = 0x1,    // reported as the quote character and removed from texts
  kTimestampSizeOfType = 0x2,     // timestamp parameters take the data source's size and scale
  kOffsetColumnToken = 0x8,       // SQLParamData adds the bind offset to a column's token
  kKeepParameters = 0x10,         // SQL_RESET_PARAMS does nothing
  kNameDefaultDataSource = 0x20,  // the output connection string always has a DSN
  kHideStatementLimit = 0x80,
  kSkipLengthProbes = 0x100,  // a long value isn't read just to learn its length
  kBraceLiterals = 0x200,     // SQLGetTypeInfo encloses date literals in bare braces
  kHideMultipleResults = 0x400,
  kOdbc2DateTypes = 0x800,     // SQLBindCol takes them from ODBC 3 applications too
  kEmptyIsZeroByte = 0x1000,   // an empty value is fetched as one zero byte
  kNarrowSortOrder = 0x2000,   // ASC_OR_DESC comes as one byte into a buffer of two
  kAlwaysPrepare = 0x4000,     // even the text that is prepared already
  kCloseOpenCursor = 0x10000,  // in place of 24000
  kCancelCloses = 0x40000,     // as for ODBC 2 applications
  kHideRowNumbers = 0x80000,   // SQL_ATTR_ROW_NUMBER is always unknown
};

}  // namespace odbc
