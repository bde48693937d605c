#include "engine/distributed/database_call.h"

#include <cmath>

#include "engine/base/trace.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"

namespace engine {
namespace {

// Whether the value suggests that its column has got another type since. A sum of integers has no
// places. And SQLite's column of numbers, a DOUBLE so far, may have got a key of 64 bits.
bool mayBeChanged(XoType type, const Value& value) {
  constexpr double kMostExact = 0x1p53;
  if (value.isNull()) return false;
  if (isFloating(value.type)) return std::abs(value.floating()) >= kMostExact;
  return type == SQL_BIGINT && isDecimal(value.type) && DecimalDigits(value.text()).places() > 0;
}

}  // namespace

DatabaseCall::DatabaseCall(SqlStmtNode& node, RowSink& sink) : node_(node), sink_(sink) {
  takeLayout();
  node_.exchange = this;
}

DatabaseCall::~DatabaseCall() { node_.exchange = nullptr; }

void DatabaseCall::setValue(int number, Value value) {
  const Column& column = columns[number];
  if (column.translated) {
    value = DistributedConnection::of(statement())
                .translate(Direction::kToGlobal, *column.translated, value, rowMemory);
  }
  if (!hasAskedAgain_ && mayBeChanged(column.type, value)) {
    hasAskedAgain_ = true;
    requireSameDefinitions();
  }
  // An average is cut, however near to a whole number it is.
  if (isInteger(column.type) && isFloating(value.type) && !value.isNull())
    value = Value::ofDouble(std::trunc(value.floating()));
  if (value.type != column.type && !column.isAsStored)
    value = convert(value, column.type, rowMemory);
  row().cells()[column.slot] = withZeros(value, column.places, rowMemory);
}

void DatabaseCall::requireSameDefinitions() {
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(statement().query))
    if (table->location)
      DistributedConnection::of(statement()).requireSameDefinition(statement(), *table);
}

void DatabaseCall::addRow() {
  // A procedure has changed already what it changes, and is asked between the blocks of its rows.
  if (!node_.procedure) statement().checkAbortAfterWait();
  SqlRow& finished = row();
  for (const Column& column : columns) {
    if (finished[column.slot].isEmpty())
      failWithText(Message::General, "The database's provider has left a value out of a row.");
  }
  sink_.add(finished);
  ++rowsAdded;
  std::fill_n(finished.cells(), finished.slotCount, Value{});
  rowMemory.reset();
}

void announceText(const DamDqpDatabase& database, std::u16string_view text, uint32_t takenOver) {
  constexpr unsigned kVerboseDatabaseTexts = 0x80;
  TRACE(TM_INFORMATION, "Database:%ls is being called to execute query:", database.name);
  TRACE(TM_INFORMATION, "[%ls]", text);
  if (!verbose(kVerboseDatabaseTexts)) return;
  dump("\nQuery(%s%s%s) to database:%ls:\n%ls\n", takenOver ? "Pushdown Mode" : "Non-Pushdown-Mode",
       takenOver & kStepSetFunctions ? ":select-list" : "",
       takenOver & kStepOrderBy ? ":order-by" : "", database.name, text);
}

}  // namespace engine
