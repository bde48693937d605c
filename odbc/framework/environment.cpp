// An environment's attributes, and the connections that it owns.
#include "odbc/framework/environment.h"

#include "odbc/framework/connection/connection.h"

namespace odbc {
namespace {

// The driver's part of a connection is gone before the framework's destructor runs, so whatever
// needs the hooks happens here.
void destroy(std::unique_ptr<BaseConnection> connection) {
  // Disconnecting runs under `serve` like an ODBC function. Its answer is ignored: the connection
  // is being freed, so its handles are released whatever came of it.
  connection->diagnostics.serve(SQL_API_SQLFREEHANDLE, [&] {
    return !connection->connected || connection->disconnectInternal();
  });
  connection->releaseHandles();
}

}  // namespace

BaseEnv::BaseEnv(Driver& driver) : driver_(driver) { ++driver_.environments; }

BaseEnv::~BaseEnv() {
  // Connections go first, while the environment they refer to still exists, and the driver's count
  // drops after them.
  for (auto& connection : connections_) destroy(std::move(connection));
  --driver_.environments;
}

ReturnCode BaseEnv::getEnvAttr(SQLINTEGER attribute, SQLPOINTER value) {
  const auto held = lock();
  return diagnostics.serve(SQL_API_SQLGETENVATTR, [&] {
    if (attribute == SQL_ATTR_ODBC_VERSION) {
      storeValue<SQLINTEGER>(value, odbc2() ? SQL_OV_ODBC2 : SQL_OV_ODBC3);
    } else if (attribute == SQL_ATTR_OUTPUT_NTS || attribute == kAttrUnicodeDriver) {
      storeValue<SQLINTEGER>(value, SQL_TRUE);
    } else {
      return postFailure(SqlState::kHYC00);
    }
    return true;
  });
}

ReturnCode BaseEnv::setEnvAttr(SQLINTEGER attribute, SQLPOINTER value) {
  const auto held = lock();
  return diagnostics.serve(SQL_API_SQLSETENVATTR, [&] {
    if (attribute == SQL_ATTR_ODBC_VERSION) odbc2_ = attributeNumber(value) == SQL_OV_ODBC2;
    return true;
  });
}

ReturnCode BaseEnv::endTran(SQLSMALLINT completion) {
  const auto held = lock();
  return diagnostics.serve(SQL_API_SQLTRANSACT, [&] {
    bool allEnded = true;
    for (const auto& connection : connections_) {
      const HandleLock connectionHeld = connection->lock();
      // `&=` and not `&&`, so that one failure doesn't keep the remaining connections from ending
      // their transactions.
      allEnded &= connection->endTransaction(completion);
    }
    return allEnded;
  });
}

ReturnCode BaseEnv::allocConnection(SQLHANDLE* handle) {
  const auto held = lock();
  return diagnostics.serve(SQL_API_SQLALLOCHANDLE, [&] {
    *handle = SQL_NULL_HANDLE;
    std::unique_ptr<BaseConnection> connection = driver_.createConnection(*this);
    // A connection that fails to initialize never enters the list; its pointer destroys it here,
    // and the handle stays null.
    if (!connection || !connection->initialize()) return false;
    *handle = connections_.emplace_back(std::move(connection)).get();
    return true;
  });
}

void BaseEnv::freeConnection(BaseConnection& connection) {
  // If `releaseShare` answers true, the connection stays in the list and alive.
  if (connection.releaseShare()) return;
  std::unique_ptr<BaseConnection> removed;
  {
    const auto held = lock();
    for (auto& candidate : connections_) {
      // Moving leaves a null entry, which is erased after the loop, as erasing within it would
      // invalidate the iteration.
      if (candidate.get() == &connection) removed = std::move(candidate);
    }
    std::erase(connections_, nullptr);
  }
  // Destroyed after the environment's lock is released, so that a slow disconnect doesn't hold up
  // other connections.
  if (removed) destroy(std::move(removed));
}

}  // namespace odbc
