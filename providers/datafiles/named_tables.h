// Which tables a whole statement names: in FROM, in a UNION and in subqueries.
#pragma once

#include <string>
#include <vector>

#include "sqlengine_provider.h"

namespace datafiles {

// Also system tables. A name may come more than once.
std::vector<std::u16string> tablesNamedIn(DAM_HQUERY statement);

}  // namespace datafiles
