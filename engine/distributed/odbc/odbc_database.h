// The database provider "ODBC": any database for which unixODBC has a driver.
#pragma once

#include "engine/distributed/providers.h"

namespace engine {

std::unique_ptr<DamDbIpInterface> makeOdbcDatabase(const std::u16string& name);

}  // namespace engine
