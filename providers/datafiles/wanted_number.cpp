/*
 * Searches a statement's WHERE for a comparison that each of its rows must meet, column = number.
 * The search starts at the top of the condition and goes down through ANDs only, since one side of
 * an OR need not hold for a row that passes. Each comparison it reaches is split into two
 * operands, and the first that fits is the answer. Finding nothing is no error.
 */
#include "providers/datafiles/wanted_number.h"

#include <cstdint>
#include <vector>

namespace datafiles {
namespace {

struct Operand {
  int kind = 0, type = 0;
  const void* data = nullptr;
  DAM_HCOL column = nullptr;
};

// Of anything but a plain column or value, nothing.
Operand operandOf(DAM_HVALEXP expression) {
  int shape, setFunctions;
  DAM_HVAL value;
  damex_describeValExp(expression, &shape, &setFunctions, nullptr, nullptr, &value, nullptr,
                       nullptr);
  Operand operand;
  if (shape == SQL_VAL_EXP_VAL && !setFunctions && value) {
    damex_describeVal(value, &operand.kind, &operand.type, &operand.data, nullptr, &operand.column,
                      nullptr);
  }
  return operand;
}

std::optional<double> numberOf(const Operand& operand) {
  if (operand.kind != SQL_VAL_LITERAL) return {};
  switch (operand.type) {
    // Both integer types fit a double exactly, so the number loses nothing.
    case SQL_SMALLINT: return *static_cast<const std::int16_t*>(operand.data);
    case SQL_INTEGER: return *static_cast<const std::int32_t*>(operand.data);
    case SQL_DOUBLE: return *static_cast<const double*>(operand.data);
    default: return {};
  }
}

std::optional<WantedNumber> wantedBy(DAM_HCOND condition) {
  int operation;
  DAM_HVALEXP left, right;
  damex_describeCond(condition, &operation, &left, &right, nullptr);
  if (operation != SQL_OP_EQUAL) return {};
  const Operand column = operandOf(left);
  const std::optional<double> number = numberOf(operandOf(right));
  // The column must stand on the left and be a double: id = 7 fits, 7 = id doesn't.
  if (column.kind != SQL_VAL_COL || column.type != SQL_DOUBLE || !number) return {};
  char name[DAM_NAME_SIZE];
  damex_describeCol(column.column, nullptr, nullptr, name, nullptr, nullptr, nullptr, nullptr);
  return WantedNumber{name, *number};
}

}  // namespace

std::optional<WantedNumber> wantedNumberIn(DAM_HQUERY statement) {
  const DAM_HTABLE table = damex_getFirstTable(statement);
  DAM_HLOGEXP where = nullptr;
  if (table && !damex_isTableSubQuery(table))
    damex_describeSelectQuery(statement, nullptr, nullptr, &where, nullptr, nullptr, nullptr);
  // An AND may be as deep as it is long.
  for (std::vector<DAM_HLOGEXP> pending{where}; !pending.empty();) {
    const DAM_HLOGEXP expression = pending.back();
    pending.pop_back();
    if (!expression) continue;
    int type;
    DAM_HLOGEXP left, right;
    DAM_HCOND condition;
    damex_describeLogicExp(expression, &type, &left, &right, &condition);
    // The left side goes in last and so comes out first: of a = 1 AND b = 2, the answer is a = 1.
    if (type == SQL_EXP_AND) pending.insert(pending.end(), {right, left});
    if (type != SQL_EXP_COND) continue;
    if (const auto wanted = wantedBy(condition)) return wanted;
  }
  return {};
}

}  // namespace datafiles
