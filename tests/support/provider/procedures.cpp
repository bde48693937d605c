// Scripted procedures. Their results are tables; with several, the engine takes the dynamic road:
// it announces the call, and then asks for each result's columns and for its rows in turn.
#include <algorithm>
#include <functional>

#include "tests/support/provider/row_writer.h"
#include "tests/support/provider/width.h"

namespace provider {
namespace {

enum { kBeginCall = 1 };

struct Call final : Cursor {
  Procedure procedure;
  std::vector<std::pair<std::string, Cell>> arguments;
  // Index in procedure.results of the result to open next. It is 1 once the first is open, which
  // is how callProcedure knows when the outputs are due.
  size_t nextResult = 0;
  TableRef table;
  std::optional<Rows> rows;
};

void addOutputs(DAM_HSTMT hstmt, const Call& call) {
  DAM_HROW row = nullptr;
  for (const auto& [column, kind, value] : call.procedure.parameters) {
    if (kind == Procedure::kInput) continue;
    // Allocated at the first parameter that isn't an input, so a procedure with inputs alone adds
    // no output row.
    if (!row) row = check(dam_allocOutputRow(hstmt));
    // An empty value gives a null of the column's type. Other text is the output itself, unless an
    // argument has that name: then the argument is passed back.
    Cell cell = value.empty() ? Cell{column.type} : Cell::ofText(value);
    for (const auto& [name, argument] : call.arguments) {
      if (sameName(name, value)) cell = argument;
    }
    DAM_HCOL target =
        check(dam_getColByNameAndType(hstmt, column.name.c_str(), DAM_COL_IN_PROC_OUTPUT));
    giveCell(cell, kIsWide, std::bind_front(dam_addValToRow, hstmt, row, target));
  }
  if (row) check(dam_addOutputRow(hstmt, row));
}

std::unique_ptr<Call> begin(Connection& connection, DAM_HSTMT hstmt, int64_t& rows) {
  const Name name = procedureNameOf(hstmt);
  auto call = std::make_unique<Call>();
  // Without a match the default Procedure stays, and of several matches the last one wins.
  for (const Procedure& procedure : connection.procedures) {
    if (procedure.name.matches(name)) call->procedure = procedure;
  }
  call->arguments = valuesOf(hstmt, check(dam_getInputRow(hstmt)));
  // A SCRIPT call needs at least one argument, whose bytes are the script. It returns before the
  // note and leaves rows alone.
  if (sameName(name.name, "SCRIPT")) {
    connection.runScript(call->arguments.front().second.bytes);
    connection.scriptJustRan =
        ask<int16_t>(connection.handle, nullptr, DAM_INFO_TXN_TYPE) == DAM_TXN_AUTOCOMMIT;
    return call;
  }
  connection.note("call", name.name);
  if (!call->procedure.insertsInto.empty()) {
    const TableRef table = connection.database->get({.name = call->procedure.insertsInto});
    // Arguments go in by position: with three columns and two arguments the third column stays
    // null, and surplus arguments are dropped.
    Row row = emptyRow(*table);
    for (size_t i = 0; i < std::min(row.size(), call->arguments.size()); ++i)
      row[i] = call->arguments[i].second;
    const std::lock_guard lock(connection.database->mutex);
    connection.change(table, table->nextNumber++, std::move(row));
    rows = 1;
  }
  return call;
}

// False when the block is full.
bool addBlock(Connection& connection, DAM_HSTMT hstmt, Call& call) {
  const int64_t size =
      connection.has(kFetchBlocks)
          ? std::max<int>(ask<int16_t>(nullptr, hstmt, DAM_INFO_FETCH_BLOCK_SIZE), 1)
          : INT64_MAX;
  // Three rows in blocks of two come as two and one. Two rows fill their block exactly, so the end
  // shows at the next fetch, which adds nothing.
  for (int64_t added = 0; added < size; ++added) {
    const Row* row = call.rows->next();
    if (!row) return true;
    connection.note("row", call.table->name.name);
    DAM_HROW target = check(dam_allocRow(hstmt));
    for (size_t i = 0; i < row->size(); ++i) {
      const std::string& name = call.table->columns[i].name;
      if (sameName(name, call.procedure.omitted)) continue;
      DAM_HCOL column = check(dam_getColByNameAndType(hstmt, name.c_str(), DAM_COL_IN_RESULT));
      giveCell((*row)[i], kIsWide, std::bind_front(dam_addValToRow, hstmt, target, column));
    }
    check(dam_addRowToTable(hstmt, target));
  }
  return false;
}

}  // namespace

int callProcedure(Connection& connection, DAM_HSTMT hstmt, int type, int64_t& rows) {
  std::unique_ptr<Cursor> cursor = connection.takeCursor(hstmt);
  const bool begins = type == DAM_CALL || type == kBeginCall;
  // Beginning a call requires that none is open; a fetch, a further result or a close requires
  // that one is.
  if (!cursor != begins) refuse("HY010", cursor ? "The last call is open" : "No call is open");
  if (type == DAM_CLOSE) return connection.note("close", procedureNameOf(hstmt).name), DAM_SUCCESS;
  if (begins) cursor = begin(connection, hstmt, rows);

  auto& call = static_cast<Call&>(*cursor);
  const std::vector<std::string>& results = call.procedure.results;
  int status = DAM_SUCCESS;
  // An announced call opens no result yet. It is just put into cursors below, where nextResultOf
  // can find it and describe the first result.
  if (type != kBeginCall) {
    if (type != DAM_FETCH && !results.empty()) {
      call.table = connection.database->get({.name = results.at(call.nextResult++)});
      connection.note("result", call.table->name.name);
      const std::lock_guard lock(connection.database->mutex);
      call.rows.emplace(*call.table);
    }
    if (type != DAM_FETCH && call.nextResult <= 1) addOutputs(hstmt, call);
    // With two results, reading the first to its end gives DAM_MORE_RESULT_SETS, as 1 < 2, and the
    // second gives DAM_SUCCESS. Then, or when something throws, the cursor isn't put back and the
    // call is over.
    status = call.rows && !addBlock(connection, hstmt, call) ? DAM_RESULT_PENDING
             : call.nextResult < results.size()              ? DAM_MORE_RESULT_SETS
                                                             : DAM_SUCCESS;
    if (status == DAM_SUCCESS) return status;
  }
  connection.cursors[hstmt] = std::move(cursor);
  return status;
}

// Looks without advancing nextResult, so the next result that callProcedure opens is the one
// described here. The call must be in cursors, and at() throws when no result is left.
std::pair<Name, TableRef> nextResultOf(Connection& connection, DAM_HSTMT hstmt) {
  const auto& call = static_cast<Call&>(*connection.cursors.at(hstmt));
  const std::string& table = call.procedure.results.at(call.nextResult);
  connection.note("describe", table);
  return {call.procedure.name, connection.database->get({.name = table})};
}

}  // namespace provider
