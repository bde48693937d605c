/*
 * Asks the host, through a callback in the settings, whether the client is still there. A check
 * that is switched off or can't be made counts as alive, so only a nonzero status gives false.
 */
#include "engine/base/connection.h"

#include "engine/base/trace.h"

namespace engine {

bool isConnectionAlive(DamConn& connection) {
  const Settings& settings = connection.settings();
  if (!settings.config.checkAlive) {
    TRACE(TM_DETAIL, "Checking for client status is not enabled. Returning Alive status");
    return true;
  }
  if (!settings.checkClient || !connection.client) {
    TRACE(TM_DETAIL,
          "dam_isConnectionAlive(LFDS_CONN_INFO_CONNECTION_ALIVE) Could not check status. "
          "Returning Alive status");
    return true;
  }
  int32_t status = 0;
  settings.checkClient(connection.client->hostConnection, &status);
  TRACE(TM_DETAIL, "dam_isConnectionAlive(LFDS_CONN_INFO_CONNECTION_ALIVE) ClientStatus=%d",
        status == 0);
  if (status != 0) {
    // Sends the error to the connection's list, whichever list the thread was serving.
    const ContextScope scope(connection.context, &connection.errors);
    addError(Message::ConnectionNotAlive);
  }
  return status == 0;
}

}  // namespace engine
