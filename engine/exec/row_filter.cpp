#include "engine/exec/row_filter.h"

#include <array>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// A catalog row counts if it is a system table's or has the current qualifier.
bool isTargetSchemaRow(const SqlStmtNode& node, const SqlRow& row, Arena& scratch) {
  TRACE(TM_CALL, "dam_isTargetSchemaRow() called.");
  const auto valueOf = [&](std::u16string_view name) {
    const SqlColNode* column = findColumnByName(name, node.tables.front()->columns);
    if (!column || !(column->usage & kUsedAtAll)) return Value{};
    const Value& value = row[node.resultTable->slotOf(*column)];
    return value.isLiteral() ? convert(value, SQL_WVARCHAR, scratch) : value;
  };
  const Arena::Scope scope(scratch);
  const Value qualifier = valueOf(u"table_qualifier"), owner = valueOf(u"table_owner");
  if (qualifier.isEmpty() || owner.isEmpty()) return true;
  if (qualifier.isNull()) return false;
  return sameName(qualifier.wideText(), node.hstmt->connection.currentQualifier) ||
         (sameName(qualifier.wideText(), u"SCHEMA") && owner.isLiteral() &&
          sameName(owner.wideText(), u"SYSTEM"));
}

}  // namespace

RowFilter::RowFilter(SqlStmtNode& node, const ProviderPasses& passes)
    : node_(node), evaluator_(*node.hstmt->evaluator), passes_(passes) {}

void RowFilter::plan(XmTree& tree) {
  isPlanned_ = true;
  if (node_.flags & kStmtInnerJoinMember || passes_.size() != 1 || node_.joinExp) return;
  const SqlSubquery& pass = passes_.searchPlan().passes.front();
  plainTest_ = both(tree, pass.search, pass.rest);
  const SqlResultTable& table = *node_.resultTable;
  for (int slot = table.firstOwnSlot; slot < table.columnSlotCount; ++slot) {
    if (table.slotColumns[slot]->usage & kUsedInCondition) plainSlots_.push_back(slot);
  }
}

// While the rows of a block arrive there is no outer row.
bool RowFilter::listHolds(const SqlCondList& list, const SqlRow& row) {
  if (list.appliedByProvider) return true;
  const auto holds = [&](const SqlCond* cond) {
    return (block_ && block_->joins(cond)) || evaluator_.holds(*cond, &row);
  };
  const bool decisive = list.type != ListType::kAnd;
  const auto decides = [&](const SqlCond* cond) { return holds(cond) == decisive; };
  return anyDecides(evaluator_.errors(), list.conditions, decides) == decisive;
}

// Planning has taken an AND apart, but its parts still guard each other: see anyDecides.
bool RowFilter::meetsAll(std::initializer_list<const SqlLogicExp*> parts, const SqlRow& row) {
  const auto fails = [&](const SqlLogicExp* part) { return !evaluator_.holds(part, &row); };
  return !anyDecides(evaluator_.errors(), parts, fails);
}

template <class First, class Second>
bool RowFilter::bothHold(const First& first, const Second& second) {
  const auto fails = [&](bool isFirst) { return !(isFirst ? first() : second()); };
  return !anyDecides(evaluator_.errors(), std::array{true, false}, fails);
}

// Whether the row matches the outer one, and the rest of the join's condition holds. What matches
// counts for a LEFT JOIN, even if the rest then drops it.
template <class Matches>
bool RowFilter::joins(const SqlRow& row, const Matches& matches) {
  const auto meetsRest = [&] { return evaluator_.holds(node_.joinExp, &row); };
  if (node_.tables.front()->joinType != SqlJoinType::kLeft) return bothHold(matches, meetsRest);
  if (!matches()) return false;
  matched_ = true;
  return meetsRest();
}

bool RowFilter::meetsCurrentPass(const SqlRow& row) {
  const SqlSubquery& pass = *passes_.current();
  // The expression is shorter than its normal form, and has its conditions in the written order.
  if (!block_ && !passes_.hasMarks()) return meetsAll({pass.search, pass.rest}, row);
  const auto meetsSearch = [&] { return !pass.searchList || listHolds(*pass.searchList, row); };
  const auto meetsRest = [&] {
    if (!pass.set) return evaluator_.holds(pass.rest, &row);
    if (pass.set->appliedByProvider) return true;
    const bool decisive = pass.set->type == SetType::kUnion;
    const auto decides = [&](const SqlCondList* list) { return listHolds(*list, row) == decisive; };
    return anyDecides(evaluator_.errors(), pass.set->lists, decides) == decisive;
  };
  return bothHold(meetsSearch, meetsRest);
}

// A row that meets id = 1 OR name = 'x' in both ways comes in both passes, and counts in the first.
bool RowFilter::meetsEarlierPass(const SqlRow& row) {
  return std::ranges::any_of(passes_.passesBefore(), [&](const SqlSubquery& earlier) {
    return meetsAll({earlier.search, earlier.rest}, row);
  });
}

bool RowFilter::passesWholeTest(SqlRow& row) {
  if (byQualifier_ && !isTargetSchemaRow(node_, row, evaluator_.scratch())) return false;
  if (!isPlanned_ || (!passes_.current() && !node_.joinExp)) return true;
  if (!hasOwnColumns(row, node_.resultTable, kUsedInCondition))
    requireComplete(row, kUsedInCondition, true);
  if (block_) return !passes_.current() || meetsCurrentPass(row);
  if (!outerRow_ && (node_.flags & kStmtInnerJoinMember)) return true;  // gathered for a row set
  row.outer = outerRow_;
  const auto meetsPass = [&] {
    return !passes_.current() || (meetsCurrentPass(row) && !wasAlreadyWanted(row));
  };
  if (!joins(row, meetsPass)) return false;
  lastAccepted_ = &row;
  return true;
}

bool RowFilter::acceptsKnown(SqlRow& row) {
  requireComplete(row, kUsedInCondition, true);
  row.outer = outerRow_;
  return joins(row, [&] {
    return meetsAll({node_.tables.front()->joinCondition, node_.where}, row);
  });
}

bool RowFilter::acceptsPair(const SqlRow& row, const SqlLogicExp* furtherConditions) {
  return joins(row, [&] { return evaluator_.holds(furtherConditions, &row); });
}

bool RowFilter::satisfies(SqlRow& row, const SqlCondList& list) {
  row.outer = outerRow_;
  return listHolds(list, row);
}

}  // namespace engine
