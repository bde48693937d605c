// The coordinator LFDQP, which takes its databases, codes and views from databases.ini in the
// connection's schema path.
#pragma once

#include "engine/distributed/providers.h"

namespace engine {

std::unique_ptr<DamDqpIpInterface> makeCoordinator(DistributedConnection& connection);

}  // namespace engine
