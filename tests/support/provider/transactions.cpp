// Local, nested and prepared transactions, and XA branches. Definitions are never undone.
#include <algorithm>
#include <utility>

#include "tests/support/provider/connection.h"

namespace provider {
namespace {

// Keeps an undo log for each connection and marks where each nesting level began in it, so that a
// rollback puts back only what came after its mark. Changes are in the shared tables at once, so a
// commit has nothing to write and, at the outermost level, just forgets the log. An XA branch
// takes the log over from its connection at the end operation. The branch is kept in the database,
// where another connection can find it by its xid to commit it or roll it back.
constexpr int kNoSuchBranch = -4, kBranchExists = -8;
constexpr int kJoinOrResume = 0x00200000 | 0x08000000;

std::string textOf(Connection& connection, int item) {
  char text[DAM_TEXT_SIZE + 1];
  check(dam_getInfo(connection.handle, nullptr, item, text, sizeof text, nullptr));
  return text;
}

void listBranches(DAM_HSTMT hstmt, const std::vector<Branch>& branches) {
  for (const auto& [xid, changes, prepared] : branches) {
    if (!prepared) continue;
    DAM_HROW row = check(dam_allocRow(hstmt));
    const auto add = [&](const char* column, int type, const void* data, int length) {
      check(dam_addValToRow(hstmt, row, dam_getCol(hstmt, column), type, data, length));
    };
    add("XID_FORMAT", SQL_INTEGER, &xid.formatId, sizeof xid.formatId);
    add("XID_GTRID_LENGTH", SQL_INTEGER, &xid.globalLength, sizeof xid.globalLength);
    add("XID_BQUAL_LENGTH", SQL_INTEGER, &xid.branchLength, sizeof xid.branchLength);
    // The branch part follows the global part in the same bytes, so lengths of 3 and 2 give one
    // value of 5 bytes.
    add("XID_DATA", SQL_LONGVARBINARY, xid.data, xid.globalLength + xid.branchLength);
    check(dam_isTargetRow(hstmt, row) == DAM_TRUE ? dam_addRowToTable(hstmt, row)
                                                  : dam_freeRow(row));
  }
}

}  // namespace

void startTransaction(Connection& connection) {
  const int level = ask<int16_t>(connection.handle, nullptr, DAM_INFO_TXN_NESTING_LEVEL);
  const int isolation = ask<int32_t>(connection.handle, nullptr, DAM_INFO_TXN_ISO_LEVEL);
  if (!std::exchange(connection.scriptJustRan, false)) {
    connection.note(level ? "begin nested " + std::to_string(level) : "begin",
                    isolation ? "isolation " + std::to_string(isolation) : "");
  }
  // A mark is the length of the log when its level began. Resizing drops the marks of transactions
  // that have ended, as endTransaction removes none. With 5 changes logged, a start at level 1
  // leaves the marks 0 and 5, and its rollback keeps the first 5.
  connection.transactions.resize(level);
  connection.transactions.push_back(level ? connection.changes.size() : 0);
}

int endTransaction(Connection& connection, int kind) {
  if (kind == DAM_PREPARE_TO_COMMIT) {
    connection.note("prepare " + textOf(connection, DAM_INFO_TXN_ID),
                    textOf(connection, DAM_INFO_TXN_INFO));
    return connection.changes.empty() ? DAM_TRANSACTION_COMPLETE : DAM_SUCCESS;
  }
  if (!connection.scriptJustRan) connection.note(kind == DAM_COMMIT ? "commit" : "rollback");
  const size_t level = ask<int16_t>(connection.handle, nullptr, DAM_INFO_TXN_NESTING_LEVEL);
  const std::lock_guard lock(connection.database->mutex);
  if (kind == DAM_ROLLBACK) undo(connection.changes, connection.transactions.at(level));
  // After a nested commit the changes stay in the log, because a rollback further out must still
  // undo them.
  if (level == 0) connection.changes.clear();
  return DAM_SUCCESS;
}

int runXaOperation(Connection& connection, DAM_HSTMT hstmt, int operation, const DamXid* xid,
                   int flags) {
  constexpr const char* kNames[] = {"",       "start",    "end",    "prepare",
                                    "commit", "rollback", "forget", "recover"};
  char hexFlags[16];
  std::snprintf(hexFlags, sizeof hexFlags, "%x", flags);
  const std::string id =
      xid ? std::string(xid->data, xid->globalLength + xid->branchLength) : "all";
  connection.note(std::string("xa ") + kNames[operation], id + " " + hexFlags);

  const std::lock_guard lock(connection.database->mutex);
  std::vector<Branch>& branches = connection.database->branches;
  if (operation == DAM_XA_RECOVER) return listBranches(hstmt, branches), DAM_SUCCESS;
  const auto branch = std::ranges::find_if(
      branches, [&](const Branch& each) { return !std::memcmp(&each.xid, xid, sizeof *xid); });
  if (operation == DAM_XA_START && !(flags & kJoinOrResume)) {
    if (branch != branches.end()) return kBranchExists;
    branches.push_back({*xid});
    return DAM_SUCCESS;
  }
  if (branch == branches.end()) return kNoSuchBranch;
  if (operation == DAM_XA_END) {
    // Emptying the connection's log keeps its next rollback from undoing what now belongs to the
    // branch.
    const UndoLog changes = std::exchange(connection.changes, {});
    branch->changes.insert(branch->changes.end(), changes.begin(), changes.end());
  }
  branch->prepared |= operation == DAM_XA_PREPARE;
  // Undoing comes first, as erasing the branch destroys its log. By the order of the names above,
  // commit, rollback and forget erase it.
  if (operation == DAM_XA_ROLLBACK) undo(branch->changes);
  if (operation >= DAM_XA_COMMIT) branches.erase(branch);
  return DAM_SUCCESS;
}

}  // namespace provider
