// The providers that the engine comes with.
#include "engine/distributed/providers.h"

#include "engine/distributed/coordinator.h"
#include "engine/distributed/odbc/odbc_database.h"

namespace engine {

DqpRegistry& dqpRegistry() {
  static DqpRegistry registry{{{"LFDQP", makeCoordinator}}, {{"ODBC", makeOdbcDatabase}}};
  return registry;
}

}  // namespace engine
