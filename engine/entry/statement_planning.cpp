// A statement's plan. It is made again when a table isn't as it was, and when parameters have other
// types than it assumes.
#include <tuple>

#include "engine/base/preparation_budget.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_database.h"
#include "engine/entry/statement_driver.h"
#include "engine/parse/parse.h"
#include "engine/plan/planner.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/distribution.h"

namespace engine {
namespace {

bool haveSameResult(const SqlStmtNode& a, const SqlStmtNode& b) {
  const auto typeOf = [](const SqlValExp* item) { return item->describedType().code; };
  return std::ranges::equal(a.selectList, b.selectList, {}, typeOf, typeOf);
}

bool areDescribedAlike(const SqlStmtNode& a, const SqlStmtNode& b) {
  if (!a.resultTable || !b.resultTable) return a.resultTable == b.resultTable;
  const auto description = [](const SqlColNode* column) {
    const SqlTypeInfo& type = column->type;
    return std::tuple(std::u16string_view(column->name), type.code, type.length, type.precision,
                      type.scale, type.nullable);
  };
  return std::ranges::equal(a.resultTable->outputColumns, b.resultTable->outputColumns, {},
                            description, description);
}

bool haveSameNames(const auto& a, const auto& b) {
  return std::ranges::equal(a, b, [](const SqlColNode* column, const SqlColNode* other) {
    return sameName(column->name, other->name);
  });
}

// Whether an INSERT takes its values from columns of the same names, and puts them into such.
bool movesValuesAlike(const SqlStmtNode& a, const SqlStmtNode& b) {
  if (!haveSameNames(a.insertColumns, b.insertColumns)) return false;
  const auto* const from = a.source ? a.source->resultTable : nullptr;
  const auto* const fromNow = b.source ? b.source->resultTable : nullptr;
  if (!from || !fromNow) return from == fromNow;
  return haveSameNames(from->outputColumns, fromNow->outputColumns);
}

}  // namespace

void StatementDriver::plan() {
  // Looking tables up may mean waiting for another's change.
  clearCancel();
  startClock();
  const PreparationBudget budget(*this);
  const auto planText = [&] {
    passThrough = false;
    derivedTableCount = 0;
    wholeText.clear();
    definitions = nullptr;
    query = currentTableStatement = nullptr;
    query = parseStatement(this, *queryTree, text);
    planStatement(*this);
  };
  // What SQLite's columns hold by now may only be asked once it is known what is done with them.
  const auto isOutdated = [&](bool isRefused) {
    return connection.distribution && query && !findChangedTable(isRefused).empty();
  };
  const auto planFresh = [&] {
    planText();
    if (isOutdated(false)) planText();
  };
  if (!succeedsQuietly(planFresh, [&] { return isOutdated(true); })) planText();
  verifyStatementSupport(*this);
  deadline = 0;
}

// The old plan stays until the new one stands, since the caller may go on with other values. After
// a `changed` definition, the caller must find everything as it was described.
void StatementDriver::planAgain(std::vector<OperandType> types, std::u16string_view changed) {
  TRACE(TM_INFORMATION, "sqldrv_execute_stmt() Planning again for the %s.",
        changed.empty() ? "types of the parameters" : "changed definition of a table");
  const std::tuple old{queryTree, query, definitions, passThrough, operandTypes, wholeText};
  XmTree* const oldTree = std::exchange(queryTree, tree.newChild());
  const SqlStmtNode& oldQuery = *query;
  operandTypes = std::move(types);
  try {
    plan();
    if (!query->tables.empty() && !haveSameResult(oldQuery, *query))
      failForChangedDefinition(changed.empty() ? query->tables.front()->name : changed);
    if (!changed.empty()) {
      Parameters anew;
      anew.collect(query);
      // The rows of an UPDATE are nobody else's.
      const bool isAlike = query->type == DAM_UPDATE || areDescribedAlike(oldQuery, *query);
      if (!isAlike || !movesValuesAlike(oldQuery, *query) || !parameters.areDescribedAs(anew))
        failForChangedDefinition(changed);
    }
  } catch (...) {
    XmTree::free(queryTree);
    std::tie(queryTree, query, definitions, passThrough, operandTypes, wholeText) = old;
    currentTableStatement = nullptr;
    throw;
  }
  XmTree::free(oldTree);
  describeResult(query->resultTable, query->resultColumnCount);
  parameters.moveTo(*query);
}

std::u16string StatementDriver::findChangedTable(bool isRefused) {
  return connection.distribution ? connection.distribution->findChangedTable(*query, isRefused)
                                 : findChangedDefinition(*this);
}

void StatementDriver::planForChangedTable() {
  if (const std::u16string changed = findChangedTable(); !changed.empty()) planAgain({}, changed);
}

void StatementDriver::planForOperands() {
  std::vector<OperandType> types = parameters.operandTypes(operandTypes);
  if (types == operandTypes) {
    if (!types.empty()) parameters.bindAll();
    return;
  }
  // Only a plan without such types tells whether a table still has what the caller was told.
  planForChangedTable();
  planAgain(std::move(types));
}

}  // namespace engine
