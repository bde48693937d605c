// How a connection to a database ends. Once a program has asked for pooling, newer versions of
// unixODBC pool all its connections, and hold the pool's lock while they disconnect an old one. If
// that is one of ours, the databases behind it must be disconnected under the lock, which each of
// them needs, too. So they end on a thread of their own, and are only waited for a while.
#pragma once

#include <sql.h>

namespace engine {

// Disconnects the connection, and frees it and its environment.
void endConnection(SQLHDBC connection, SQLHENV environment);

}  // namespace engine
