/*
 * Reads a single table record by record into one row that is used again and again, testing the
 * conditions on the way unless a provider has already done so. The constructor sorts the wanted
 * columns into early ones, which conditions read, and late ones, which are fetched only for
 * records that pass. The first startScan() chooses and opens the scan, and later calls just rewind
 * it. next() gives the bare row, while produce() also fills the calculated slots before the row
 * goes to the sink.
 */
#include "engine/exec/direct_reader.h"

#include "engine/exec/join_reader.h"
#include "engine/exec/join_table.h"
#include "engine/exec/provider_scan.h"
#include "engine/storage/store_access.h"

namespace engine {
namespace {

// The one empty record of a query without a table.
class ConstantScan final : public TableScan {
 public:
  bool next(Value*) override { return !std::exchange(read_, true); }
  void complete(Value*) override {}
  void rewind() override { read_ = false; }

 private:
  bool read_ = false;
};

class DerivedScan final : public TableScan {
 public:
  DerivedScan(RowBuffer& rows, std::span<const ScanColumn> early, std::span<const ScanColumn> late)
      : rows_(rows), early_(early), late_(late) {
    rewind();
  }

  bool next(Value* cells) override {
    current_ = rows_.next();
    if (current_) fill(early_, cells);
    return current_;
  }
  // Reads from current_, so it is valid only after a next() that returned true and before the
  // following one.
  void complete(Value* cells) override { fill(late_, cells); }
  void rewind() override { rows_.finish(); }

 private:
  void fill(std::span<const ScanColumn> columns, Value* cells) const {
    for (const auto& [column, slot] : columns) {
      // The column's number leads through the derived query's layout to the slot of its value
      // there, which need not be the slot it gets here. With outputSlots {4, 2}, column number 1
      // is read from slot 2.
      cells[slot] = (*current_)[current_->layout->outputSlots[column->columnNumber]];
      cells[slot].flags = 0;
    }
  }

  RowBuffer& rows_;
  std::span<const ScanColumn> early_, late_;
  const SqlRow* current_ = nullptr;
};

// COUNT(*) counts as a use of each table's first column, since a provider gives a row only with
// some column in it. A scan needs none, but reads one in any case, so that it notices a damaged
// record.
bool isOnlyThereToBeCounted(int slot, const SqlResultTable& table) {
  const SqlResultTable& result = *table.query->resultTable;
  // Only the first table's first column can be left out, and only if another own slot remains.
  // SELECT COUNT(*) FROM t has one own slot, 1 < 2, and keeps it.
  if (!(result.setFunctions & kSetCountAll) || table.columnSlotCount - table.firstOwnSlot < 2 ||
      table.slotColumns[slot] != table.statement->tables.front()->columns.front()) {
    return false;
  }
  const auto reads = [&](const SqlValExp* exp) {
    return exp->column() && table.slotOf(*exp->column()) == slot;
  };
  return std::ranges::count(result.outputSlots, slot) == 0 &&
         std::ranges::none_of(nodesOf<SqlValExp>(const_cast<SqlStmtNode*>(table.query)), reads);
}

class ScanReader final : public DirectReader {
 public:
  ScanReader(SqlStmtNode& node, RowBuffer* derived)
      : DirectReader(node, derived), conditions_(conjunctsOf(node.where)) {}

  // The scan is started or rewound by the first next(), so a reader that is opened but not read
  // costs no scan.
  void open() override { started_ = false; }
  bool produce(BatchSink& sink) override {
    return produceFrom([this] { return next(); }, sink);
  }
  const SqlRow* next() override {
    if (!std::exchange(started_, true)) startScan(conditions_);
    return nextRecord() ? &*row_ : nullptr;
  }
  // Needs an earlier next(), because the scan does not exist before that.
  double shareGiven() const override { return shareRead(); }

 private:
  const Operands conditions_;
  bool started_ = false;
};

}  // namespace

bool isOnlyTestedForRows(const SqlStmtNode& query) {
  const SqlNode* operand = query.parent ? query.parent->parent : nullptr;
  const SqlCond* cond = operand ? nodeCast<SqlCond>(operand->parent) : nullptr;
  // A set function rules this out: SELECT COUNT(*) gives a row even for an empty table, so its
  // presence says nothing about records.
  return cond && cond->op & kOpExists && !query.nextUnion && !query.distinct &&
         query.groupBy.empty() && !query.having && !query.resultTable->setFunctions;
}

DirectReader::DirectReader(SqlStmtNode& node, RowBuffer* derived)
    : node_(node),
      table_(*node.resultTable),
      statement_(*node.hstmt),
      evaluator_(*statement_.evaluator),
      row_(table_),
      givesValues_(table_.query->tables.size() > 1 || !isOnlyTestedForRows(*table_.query)),
      derived_(derived) {
  for (int slot = table_.firstOwnSlot; slot < table_.columnSlotCount; ++slot) {
    const SqlColNode* column = table_.slotColumns[slot];
    // A column that is both tested and selected is early only; its value is already in the row
    // when the record passes.
    if (column->usage & kUsedInCondition) {
      early_.push_back({column, slot});
    } else if (givesValues_ && !isOnlyThereToBeCounted(slot, table_)) {
      late_.push_back({column, slot});
    }
  }
  // An expression that is just a column keeps that column's slot as its source, and produceFrom()
  // then copies the value instead of evaluating.
  for (const auto& [slot, exp] : table_.calculated) {
    if (givesValues_ && !(exp->setFunctions & kSetCountAll))
      calculated_.push_back({slot, exp, plainSlotOf(*exp, table_)});
  }
}

bool DirectReader::eachHolds(const Operands& conjuncts) {
  const auto fails = [&](const SqlLogicExp* conjunct) {
    return !(conjunct->cond ? evaluator_.holds(*conjunct->cond, &*row_)
                            : evaluator_.holds(conjunct, &*row_));
  };
  // front() needs at least one conjunct, which allHold() ensures.
  if (conjuncts.size() < 2) return !fails(conjuncts.front());
  return !anyDecides(evaluator_.errors(), conjuncts, fails);
}

void DirectReader::startScan(const Operands& conditions) {
  checkQueryAbort(statement_);
  // Scan and tests are set up once, so the conditions of a later call are not looked at.
  if (scan_) return scan_->rewind();
  tests_ = evaluator_.gathered(conditions);
  if (derived_) {
    scan_ = std::make_unique<DerivedScan>(*derived_, early_, late_);
  } else if (node_.tables.empty()) {
    scan_ = std::make_unique<ConstantScan>();
  } else if (takesDirectRoad(statement_.connection)) {
    // The first condition that yields a number decides. Whatever the scan makes of it, its records
    // still go through all of tests_.
    std::optional<WantedNumber> wanted;
    for (const SqlLogicExp* each : conditions)
      if (!wanted && each->cond) wanted = evaluator_.wantedNumber(*each->cond, *row_);
    scan_ = openStoreScan(node_, early_, late_, wanted);
  } else {
    scan_ = openProviderScan(node_, conditions, early_, late_);
    tests_.clear();  // the provider's rows have passed them
  }
}

std::unique_ptr<TableReader> makeDirectReader(SqlStmtNode& node, RowStream* outer,
                                              RowBuffer* derived) {
  // A correlated query runs anew for each outer row, so it gets the join reader even without a
  // stream of outer rows.
  const bool runsOften = node.resultTable->query->isCorrelated() && !node.tables.empty();
  if (outer || runsOften) return makeJoinReader(node, outer, derived);
  return std::make_unique<ScanReader>(node, derived);
}

}  // namespace engine
