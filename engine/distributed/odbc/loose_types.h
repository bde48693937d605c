// The types of an SQLite table's columns, by what they hold where their declarations don't tell.
#pragma once

#include <vector>

#include "engine/distributed/odbc/loose_values.h"

namespace engine {

void findLooseTypes(OdbcSession& session, LooseValues& values, LooseValues::Name table,
                    std::vector<CatalogColumn>& columns);

}  // namespace engine
