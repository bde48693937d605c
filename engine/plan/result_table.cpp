#include "engine/plan/result_table.h"

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

template <class T>
std::span<T> keep(XmTree& tree, const std::vector<T>& items) {
  const std::span<T> array = tree.makeArray<T>(items.size());
  std::ranges::copy(items, array.begin());
  return array;
}

// Hands out slots, and at the end copies what it has gathered into the statement's tree.
//
// For SELECT b.name, a.x + 1 FROM a, b WHERE a.id = b.id over a(id, note, x) and b(id, name):
//
//   slot   0     1    2     3       4
//          a.id  a.x  b.id  b.name  a.x + 1       the output slots are 3 and 4
//
// A column is found through two arrays: `map_` is {0, none, 1, 2, 3}, the slots of all columns, and
// `bases_` is {0, 3}, where each table begins in it.
class LayoutBuilder {
 public:
  LayoutBuilder(XmTree& tree, SqlStmtNode& node, const SqlStmtNode& query)
      : tree_(tree), table_(*tree.make<SqlResultTable>()) {
    table_.statement = &node;
    table_.query = &query;
  }

  // The last table added is the statement's own.
  template <class Columns>
  void addTable(size_t number, const Columns& columns) {
    while (bases_.size() <= number) bases_.push_back(RowLayout::kNoSlot);
    bases_[number] = table_.ownColumnBase = static_cast<int>(map_.size());
    table_.firstOwnSlot = nextSlot();
    for (SqlColNode* column : columns) {
      map_.push_back(column->usage ? nextSlot() : RowLayout::kNoSlot);
      if (column->usage) slotColumns_.push_back(column);
    }
    table_.columnSlotCount = nextSlot();
  }

  int slotOf(const SqlColNode& column) const {
    return map_[bases_[column.tableNumber] + column.columnNumber];
  }

  int addCalculated(SqlValExp* exp) {
    const int slot = nextSlot();
    calculated_.push_back({slot, exp});
    slotColumns_.push_back(nullptr);
    table_.setFunctions |= exp->setFunctions;
    if (exp->setFunctions) exp->resultSlot = slot;
    return slot;
  }

  void addHaving(SqlLogicExp* having) {
    for (SqlValExp* exp : nodesOf<SqlValExp>(having, Reach::kOwnStatement)) {
      // The comparisons that spell out an IN list share their left operand.
      if (!exp->setFunctions || exp->resultSlot != kNotSet) continue;
      addCalculated(exp);
      ++havingCount_;
    }
  }

  void addOutput(int slot, SqlColNode* column) {
    outputSlots_.push_back(slot);
    outputColumns_.push_back(column);
  }

  // In SELECT a, a ... UNION SELECT b, c ... the two a's can't share a slot: b and c go there too.
  bool takesOtherMembersValues(const SqlColNode& column) const {
    return table_.query->nextUnion && std::ranges::count(outputSlots_, slotOf(column));
  }

  std::span<SqlResultTable::Key> addKeys(const SqlValExpList& clause) {
    std::vector<SqlResultTable::Key> keys;
    for (SqlValExp* item : clause) keys.push_back({keySlot(item), item});
    return keep(tree_, keys);
  }

  SqlResultTable& table() { return table_; }

  SqlResultTable* finish() {
    std::vector<SqlColNode*> own(slotColumns_.begin() + table_.firstOwnSlot,
                                 slotColumns_.begin() + table_.columnSlotCount);
    std::ranges::stable_partition(own, [](auto* c) { return c->type.code != SQL_LONGVARBINARY; });
    table_.slotCount = nextSlot();
    table_.columnBase = keep(tree_, bases_);
    table_.columnMap = keep(tree_, map_);
    table_.slotColumns = keep(tree_, slotColumns_);
    table_.calculated = keep(tree_, calculated_);
    table_.ownColumns = keep(tree_, own);
    table_.outputSlots = keep(tree_, outputSlots_);
    table_.outputColumns = keep(tree_, outputColumns_);
    TRACE(TM_INFORMATION, "dam_init_result_table()CalResSize=%d HavingCalcResSize=%d",
          calculated_.size(), havingCount_);
    TRACE(TM_INFORMATION, "dam_init_result_table()Result TableSize=%d", table_.slotCount);
    return &table_;
  }

 private:
  int nextSlot() const { return static_cast<int>(slotColumns_.size()); }

  int keySlot(SqlValExp* item) {
    if (item->evalClass != EvalClass::kColumn || item->negated) return addCalculated(item);
    const SqlColNode& column = *item->column();
    if (column.resultPosition != kNotSet) return outputSlots_[column.resultPosition];
    return column.arrayIndex == kNotSet ? slotOf(column) : addCalculated(item);
  }

  XmTree& tree_;
  SqlResultTable& table_;
  std::vector<int> bases_, map_, outputSlots_;
  std::vector<SqlColNode*> slotColumns_, outputColumns_;
  std::vector<RowLayout::Calculated> calculated_;
  int havingCount_ = 0;
};

SqlColNode* resultColumnOf(XmTree& tree, const SqlValExp& item, int position) {
  const bool plain = item.evalClass == EvalClass::kColumn;
  auto* column = plain ? tree.make<SqlColNode>(*item.column()) : tree.make<SqlColNode>();
  column->baseName = column->name;
  column->name = item.name;
  column->type = item.describedType();
  column->resultPosition = position;
  return column;
}

void addSelect(XmTree& tree, LayoutBuilder& builder, const SqlStmtNode& node) {
  const bool aliasValues = node.hstmt->connection.properties.supportValueForResultAlias;
  // The element of an array is picked when it is fetched, unless some step needs it before.
  const bool elementAtFetch = builder.table().query == node.hstmt->query &&
                              !node.hstmt->query->nextUnion && !node.distinct &&
                              node.orderBy.empty();
  int position = 0;
  for (SqlValExp* item : node.selectList) {
    // A plain column is given out from its own slot; all else is computed into a new one.
    const bool direct = item->evalClass == EvalClass::kColumn && !item->negated && !aliasValues &&
                        (elementAtFetch || item->column()->arrayIndex == kNotSet) &&
                        !builder.takesOtherMembersValues(*item->column());
    builder.addOutput(direct ? builder.slotOf(*item->column()) : builder.addCalculated(item),
                      resultColumnOf(tree, *item, position++));
  }
  builder.table().groupBy = builder.addKeys(node.groupBy);
  builder.table().orderBy = builder.addKeys(node.orderBy);
  builder.addHaving(node.having);
}

// A provider knows only its table's columns, and what it does is done before all other steps.
uint32_t stepsToOffer(const SqlStmtNode& node, const SqlResultTable& table) {
  if (node.flags & kStmtJoinMember) return 0;
  const auto onColumns = [&](std::span<SqlResultTable::Key> keys) {
    return !keys.empty() &&
           std::ranges::all_of(keys, [&](auto& key) { return key.slot < table.columnSlotCount; });
  };
  const bool grouped = !table.groupBy.empty() || table.setFunctions;
  uint32_t steps = 0;
  if (onColumns(table.groupBy)) steps |= kStepGroupBy;
  if (onColumns(table.orderBy) && !grouped && !node.distinct && !node.nextUnion)
    steps |= kStepOrderBy;
  if (node.distinct && table.calculated.empty() && !grouped) steps |= kStepDistinct;
  return steps;
}

SqlResultTable* procedureTable(XmTree& tree, SqlStmtNode& call,
                               const std::vector<SqlColNode*>& columns) {
  LayoutBuilder builder(tree, call, call);
  builder.addTable(0, columns);
  for (SqlColNode* column : columns) {
    if (column->usage != kExcludedFromResult) builder.addOutput(builder.slotOf(*column), column);
  }
  return builder.finish();
}

SqlResultTable* initialiseProcedureOutputTable(XmTree& tree, SqlStmtNode& call) {
  std::vector<SqlColNode*> outputs;
  for (SqlColNode* column : call.procedure->columns) {
    if (column->columnType != kProcOutput && column->columnType != kProcReturnValue) continue;
    column->tableNumber = 0;
    column->columnNumber = static_cast<int>(outputs.size());
    column->usage = kUsedAsOutputParameter;
    outputs.push_back(column);
  }
  return outputs.empty() ? nullptr : procedureTable(tree, call, outputs);
}

}  // namespace

void updateProcedureResultTable(XmTree& tree, SqlStmtNode& call) {
  std::vector<SqlColNode*> columns;
  for (SqlColNode* column : call.procedure->columns) {
    if (column->columnType == kProcResultColumn && column->usage) columns.push_back(column);
  }
  SqlResultTable* table = procedureTable(tree, call, columns);
  table->outputParameters = call.resultTable ? call.resultTable->outputParameters
                                             : initialiseProcedureOutputTable(tree, call);
  call.resultTable = table;
  call.resultColumnCount = static_cast<int>(table->outputSlots.size());
}

void initialiseResultTable(XmTree& tree, SqlStmtNode& node, const SqlStmtNode* join) {
  if (node.type == DAM_CALL) return updateProcedureResultTable(tree, node);
  if (!node.isQuery() && node.type != DAM_UPDATE && node.type != DAM_DELETE) {
    TRACE(TM_INFORMATION, "Statement does not require a plan");
    return;
  }
  LayoutBuilder builder(tree, node, join ? *join : node);
  for (const SqlTableNode* table : (join ? *join : node).tables) {
    builder.addTable(table->number, table->columns);
    // A member of a join covers the tables up to its own.
    if (table->number == node.tables.back()->number) break;
  }
  if (node.isQuery()) addSelect(tree, builder, node);
  for (SqlUpdateSet* assignment : node.setRow) {
    builder.addOutput(builder.addCalculated(assignment->value), assignment->column);
  }
  node.resultTable = builder.finish();
  node.resultTable->offeredSteps = stepsToOffer(node, *node.resultTable);
}

}  // namespace engine
