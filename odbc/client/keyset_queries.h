// The two queries that a keyset-driven cursor runs in place of the application's: one lists the
// identifiers of the qualifying rows, in their order, and the other reads one row by its
// identifier.
#pragma once

#include <optional>

#include "odbc/framework/sql/sql_text.h"

namespace odbc::client {

struct KeysetQueries {
  std::u16string keyQuery;  // its first column is the identifier; it has all of the markers
  std::u16string rowQuery;  // its only marker is the identifier
};

// `query` has been scanned, and `key` names the identifier's column. With `keyStandsAlone` that may
// not be selected beside "*". Nothing when a row of the result isn't simply a row of one table.
std::optional<KeysetQueries> keysetQueriesOf(const BaseSqlStringW& query, std::u16string_view key,
                                             bool keyStandsAlone);

}  // namespace odbc::client
