// Local transactions. In manual-commit mode the first prepare or execution opens one, and its end
// closes or resets the statements as the data source's cursor behaviour demands.
#include "odbc/framework/statement/statement.h"
#include "odbc/framework/transactions/enlistment.h"

namespace odbc {

ReturnCode BaseConnection::endTran(SQLSMALLINT completion) {
  return call(SQL_API_SQLTRANSACT, [&] { return endTransaction(completion); });
}

bool BaseConnection::beginTransactionIfNeeded() {
  if (autocommit || transactionOpen || enlistment_->kind() != Enlistment::kNone) return true;
  const std::lock_guard held(transactionLock_);
  if (autocommit || transactionOpen) return true;
  if (!beginTransaction()) return false;
  transactionOpen = true;
  return true;
}

bool BaseConnection::endTransaction(SQLSMALLINT completion) {
  if (completion != SQL_COMMIT && completion != SQL_ROLLBACK) return postFailure(SqlState::kHY012);
  std::unique_lock held(transactionLock_);
  if (autocommit || !transactionOpen) return true;
  const auto behavior = infoNumber(completion == SQL_COMMIT ? SQL_CURSOR_COMMIT_BEHAVIOR
                                                            : SQL_CURSOR_ROLLBACK_BEHAVIOR);
  if (!behavior) return false;
  bool succeeded = driverEndTran(completion);
  // A rollback ends the transaction also if it can't undo everything: the connection can be closed.
  if (!succeeded && completion == SQL_COMMIT) return false;
  transactionOpen = false;
  held.unlock();

  if (*behavior == SQL_CB_PRESERVE) return succeeded;
  for (const auto& statement : statements()) succeeded &= statement->transactionEnded(*behavior);
  return succeeded;
}

bool BaseConnection::suspendAutocommit() {
  const std::lock_guard held(transactionLock_);
  return setConnectAttrValue(SQL_ATTR_AUTOCOMMIT, attributePointer(SQL_AUTOCOMMIT_OFF), 0) &&
         beginTransactionIfNeeded();
}

bool BaseConnection::resumeAutocommit() {
  const std::lock_guard held(transactionLock_);
  const bool committed = !transactionOpen || driverEndTran(SQL_COMMIT);
  if (!committed) driverEndTran(SQL_ROLLBACK);
  transactionOpen = false;
  const bool resumed =
      setConnectAttrValue(SQL_ATTR_AUTOCOMMIT, attributePointer(SQL_AUTOCOMMIT_ON), 0);
  return committed && resumed;
}

}  // namespace odbc
