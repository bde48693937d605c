/*
 * Keeps the connection's transaction state in step with the provider's answers. `startTransaction`
 * makes the transaction active; commit, rollback and prepare require that, call the provider
 * through `endTransaction`, and go through `leaveLevel` once the work is finished. That either
 * steps out of one nesting level or closes the transaction and, if asked, starts the next. The
 * text helpers at the end also serve the parsers of commands.
 */
#include "engine/entry/transactions.h"

#include <charconv>
#include <utility>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/entry/refusals.h"
#include "engine/provider/calls.h"
#include "platform/text.h"

namespace engine {
namespace {

void enterTransactionStep(const DamConn& connection, const char* step) {
  TRACE(TM_CALL, "%s() called.", step);
  if (!connection.transaction.active) failAsInvalidOperation(step, "No active transaction");
}

void leaveLevel(DamConn& connection, bool startNext) {
  Transaction& transaction = connection.transaction;
  transaction.guid.clear();
  // Leaving level 1 makes it 0 and keeps `active` set, because the outer transaction goes on;
  // nothing new is started.
  if (transaction.nestingLevel > 0) {
    --transaction.nestingLevel;
    return;
  }
  // Cleared before the restart, so if that throws, the connection counts as having no transaction
  // and later steps are refused.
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
    // Takes back the level added above, since the next call throws and the nested transaction
    // never began.
    transaction.nestingLevel -= nested;
    failForProvider(connection);
  }
  TRACE(TM_INFORMATION,
        "sqldrv_start_transaction(): Returning from IP startTransaction() with success.");
  transaction.active = true;
}

int endTransaction(DamConn& connection, int kind, const char* step) {
  const ProviderConnection& provider = connection.provider;
  TRACE(TM_INFORMATION, "%s(): Calling IP endTransaction().", step);
  const int status = provider.entries.endTransaction(&connection, provider.hdbc, kind);
  TRACE(TM_INFORMATION, "%s(): Returning from IP endTransaction().Return code=%d", step, status);
  // A completed transaction is no error here, as `prepareToCommit` expects that answer. Commit and
  // rollback accept only DAM_SUCCESS.
  if (status != DAM_SUCCESS && status != DAM_TRANSACTION_COMPLETE) {
    TRACE(TM_ERROR, "%s(): IP endTransaction() returned error.", step);
  }
  return status;
}

void commit(DamConn& connection) {
  constexpr char kStep[] = "sqldrv_commit";
  enterTransactionStep(connection, kStep);
  // On failure this throws before any state changes, so the transaction stays active and can still
  // be rolled back.
  if (endTransaction(connection, DAM_COMMIT, kStep) != DAM_SUCCESS) failForProvider(connection);
  connection.transaction.hasWrittenThrough = false;
  leaveLevel(connection, true);
}

void rollback(DamConn& connection, bool startNext) {
  constexpr char kStep[] = "sqldrv_rollback";
  enterTransactionStep(connection, kStep);
  if (endTransaction(connection, DAM_ROLLBACK, kStep) != DAM_SUCCESS) {
    // Unlike after a failed commit, the transaction is given up: further steps are refused until
    // one is started.
    connection.transaction.active = false;
    failForProvider(connection);
  }
  leaveLevel(connection, startNext);
  // Reads and clears the flag at once, so the failure is reported a single time. It comes after
  // `leaveLevel`, so the state is already settled when this throws.
  if (std::exchange(connection.transaction.hasWrittenThrough, false)) {
    failWithState("HYC00",
                  "The ROLLBACK has undone nothing. Each statement has taken effect at once, "
                  "and what it changed stays.");
  }
}

bool prepareToCommit(DamConn& connection, std::string_view information) {
  constexpr char kStep[] = "sqldrv_prepare_to_commit";
  constexpr int kLongestData = 253;
  Transaction& transaction = connection.transaction;
  enterTransactionStep(connection, kStep);
  if (transaction.nestingLevel > 0) failAsInvalidOperation(kStep, "Nested transaction active");
  TRACE(TM_INFORMATION, "Prepare information: %s.", information);
  // "(G1,3,abc)" becomes G1,3,abc, which yields the GUID G1, the length 3 and the data abc. The
  // data is all that remains, commas included.
  std::string_view data = unwrapped(information);
  const std::string_view guid = takeField(data, ',');
  const int length = leadingNumber(takeField(data, ','));
  if (guid.empty() || length == 0 || length > kLongestData || data.empty()) {
    failWithText(Message::General, "Invalid prepare information.");
  }
  transaction.guid = guid;
  transaction.prepareData = data;

  const int status = endTransaction(connection, DAM_PREPARE_TO_COMMIT, kStep);
  // Prepared but still active: a commit or rollback must follow. DAM_TRANSACTION_COMPLETE instead
  // means that it is over, so the level is left at once.
  if (status == DAM_SUCCESS) return false;
  if (status != DAM_TRANSACTION_COMPLETE) failForProvider(connection);
  leaveLevel(connection, true);
  return true;
}

int leadingNumber(std::string_view text) {
  text = platform::trim(text);
  int number = 0;
  // `from_chars` leaves the 0 in place when there are no digits or the number doesn't fit an int;
  // "12abc" gives 12.
  std::from_chars(text.begin(), text.end(), number);
  return number;
}

std::string_view takeField(std::string_view& text, char separator) {
  const std::string_view field = text.substr(0, text.find(separator));
  // With a separator, "a,b" leaves "b". Without one the field is the whole text, and the minimum
  // keeps the removal within its size, leaving it empty.
  text.remove_prefix(std::min(field.size() + 1, text.size()));
  return field;
}

std::string_view unwrapped(std::string_view text) {
  // Below two characters there is nothing between first and last, and the subtraction could wrap
  // around.
  return text.size() < 2 ? std::string_view() : text.substr(1, text.size() - 2);
}

}  // namespace engine
