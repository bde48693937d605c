#include "engine/entry/transactions.h"

#include <charconv>

#include "engine/base/trace.h"
#include "engine/provider/calls.h"
#include "platform/text.h"

namespace engine {
namespace {

void requireTransaction(const DamConn& connection) {
  if (!connection.transaction.active) {
    failWithText(Message::General, "Invalid operation. No active transaction");
  }
}

void leaveLevel(DamConn& connection, bool startNext) {
  Transaction& transaction = connection.transaction;
  transaction.guid.clear();
  if (transaction.nestingLevel > 0) {
    --transaction.nestingLevel;
    return;
  }
  transaction.active = false;
  if (startNext) startTransaction(connection);
}

}  // namespace

void startTransaction(DamConn& connection, bool nested, std::string_view information) {
  TRACE(TM_CALL, "sqldrv_start_transaction() called.");
  Transaction& transaction = connection.transaction;
  transaction.isolationLevel = 0;
  if (!information.empty()) {
    TRACE(TM_INFORMATION, "Start Txn information: %s.", information);
    transaction.isolationLevel = leadingNumber(information.substr(1));
  }
  transaction.nestingLevel += nested;
  TRACE(TM_INFORMATION, "sqldrv_start_transaction(): Calling IP startTransaction().");
  const ProviderConnection& provider = connection.provider;
  if (provider.entries.startTransaction(&connection, provider.hdbc) != DAM_SUCCESS) {
    TRACE(TM_ERROR, "sqldrv_start_transaction(): IP startTransaction() returned error.");
    transaction.nestingLevel -= nested;
    failForProvider(connection);
  }
  TRACE(TM_INFORMATION,
        "sqldrv_start_transaction(): Returning from IP startTransaction() with success.");
  transaction.active = true;
}

int endTransaction(DamConn& connection, int kind) {
  const ProviderConnection& provider = connection.provider;
  TRACE(TM_INFORMATION, "%s(): Calling IP endTransaction().", __func__);
  const int status = provider.entries.endTransaction(&connection, provider.hdbc, kind);
  TRACE(TM_INFORMATION, "%s(): Returning from IP endTransaction().Return code=%d", __func__,
        status);
  if (status != DAM_SUCCESS && status != DAM_TRANSACTION_COMPLETE) {
    TRACE(TM_ERROR, "%s(): IP endTransaction() returned error.", __func__);
  }
  return status;
}

void commit(DamConn& connection) {
  requireTransaction(connection);
  if (endTransaction(connection, DAM_COMMIT) != DAM_SUCCESS) failForProvider(connection);
  leaveLevel(connection, true);
}

void rollback(DamConn& connection, bool startNext) {
  requireTransaction(connection);
  if (endTransaction(connection, DAM_ROLLBACK) != DAM_SUCCESS) {
    connection.transaction.active = false;
    failForProvider(connection);
  }
  leaveLevel(connection, startNext);
}

bool prepareToCommit(DamConn& connection, std::string_view information) {
  constexpr int kLongestData = 253;
  Transaction& transaction = connection.transaction;
  requireTransaction(connection);
  if (transaction.nestingLevel > 0) {
    failWithText(Message::General, "Invalid operation. Nested transaction active");
  }
  TRACE(TM_INFORMATION, "Prepare information: %s.", information);
  std::string_view data = unwrapped(information);
  const std::string_view guid = takeField(data, ',');
  const int length = leadingNumber(takeField(data, ','));
  if (guid.empty() || length == 0 || length > kLongestData || data.empty()) {
    failWithText(Message::General, "Invalid prepare information.");
  }
  transaction.guid = guid;
  transaction.prepareData = data;

  const int status = endTransaction(connection, DAM_PREPARE_TO_COMMIT);
  if (status == DAM_SUCCESS) return false;
  if (status != DAM_TRANSACTION_COMPLETE) failForProvider(connection);
  leaveLevel(connection, true);
  return true;
}

int leadingNumber(std::string_view text) {
  text = platform::trim(text);
  int number = 0;
  std::from_chars(text.begin(), text.end(), number);
  return number;
}

std::string_view takeField(std::string_view& text, char separator) {
  const std::string_view field = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(field.size() + 1, text.size()));
  return field;
}

std::string_view unwrapped(std::string_view text) {
  return text.size() < 2 ? std::string_view() : text.substr(1, text.size() - 2);
}

}  // namespace engine
