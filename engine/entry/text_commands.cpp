/*
 * Splits a text at its first blank and lets the keyword choose which field of the statement, the
 * transaction or the connection the value goes to. The helpers cut values out as views into the
 * command text. Malformed values that are detected end in `refuse`, which throws.
 */
#include "engine/entry/text_commands.h"

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/entry/transactions.h"

namespace engine {
namespace {

[[noreturn]] void refuse(std::string_view keyword) {
  failWithText(Message::General, formatted("Invalid %s set information.", keyword));
}

// What stands between the first character and the next apostrophe.
std::string_view quoted(std::string_view keyword, std::string_view value) {
  // The search starts behind the first character, which is skipped unchecked: '100' in apostrophes
  // gives 100. Empty or one-character values find nothing and are refused.
  const size_t end = value.find('\'', 1);
  if (end == value.npos) refuse(keyword);
  return value.substr(1, end - 1);
}

void setMaxRowsOnce(DamStmt& statement, int rows) {
  // Zero means that no limit is set yet, so the first nonzero limit stays.
  if (statement.maxRows == 0) {
    statement.maxRows = rows;
  } else {
    TRACE(TM_INFORMATION, "MAX_ROWS setting is being ignored as query has TOP N setting.");
  }
}

// `options` is a list such as MROWS=100;QT=30. Unknown keys are ignored.
void setStatementOptions(DamStmt& statement, std::string_view options) {
  while (!options.empty()) {
    std::string_view value = takeField(options, ';');
    // Without this check a bare QT would read as the number 0 and overwrite the timeout.
    if (value.find('=') == value.npos) continue;
    const std::string_view key = takeField(value, '=');
    const int number = leadingNumber(value);
    if (sameName(key, "MROWS")) setMaxRowsOnce(statement, number);
    if (sameName(key, "QT")) statement.queryTimeout = number;
    if (sameName(key, "OP")) statement.uniqueResultRequested = number & 1;
    if (sameName(key, "FETCH_BLOCK_SIZE")) statement.fetchBlockSize = std::max(number, 1);
  }
}

void setTransactionGuids(Transaction& transaction, std::string_view fields) {
  const std::string_view guid = takeField(fields, ',');
  const std::string_view resourceManager = takeField(fields, ',');
  // Checked before the first assignment, so a refused text leaves the transaction as it was. The
  // third field may be empty.
  if (guid.empty() || resourceManager.empty()) refuse("TXN_GUID");
  transaction.guid = guid;
  transaction.resourceManagerGuid = resourceManager;
  transaction.coordinatorGuid = fields;
}

}  // namespace

void runTextCommand(ConnectionDriver& connection, DamStmt* statement, std::string_view command) {
  TRACE(TM_INFORMATION, "Set information: %s.", command);
  if (command.find(' ') == command.npos) return;
  std::string_view value = command;
  const std::string_view keyword = takeField(value, ' ');
  // Called only for keywords that need a statement, so the others work with a null one.
  const auto target = [&]() -> DamStmt& {
    if (!statement) refuse(keyword);
    return *statement;
  };

  if (keyword == "XA") {
    setXaInfo(connection, statement, value);
  } else if (keyword == "TXN_GUID") {
    setTransactionGuids(connection.transaction, unwrapped(value));
  } else if (keyword == "STMT_MAXROWS") {
    setMaxRowsOnce(target(), leadingNumber(quoted(keyword, value)));
  } else if (keyword == "STMT_OPTIONS") {
    // Drops the leading character. On an empty value `substr(1)` would throw `std::out_of_range`,
    // hence the offset 0 there.
    setStatementOptions(target(), value.substr(!value.empty()));
  } else if (keyword == "SQL_AUTOCOMMIT") {
    const std::string_view mode = quoted(keyword, value);
    if (mode != "0" && mode != "1") refuse(keyword);
    connection.setAutocommit(mode == "1");
  } else if (keyword == "SQL_CURRENT_QUALIFIER") {
    connection.setCurrentQualifier(platform::toUtf16(unwrapped(value)), false);
  } else if (keyword == "SQL_TXN_ISOLATION") {
    connection.setIsolation(leadingNumber(quoted(keyword, value)));
  }
}

}  // namespace engine
