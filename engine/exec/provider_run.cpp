/*
 * Routes what a provider asks or hands over to the parts of one run, and settles what belongs to
 * none of them. Where planPasses() is used, it comes before start(), which resets the parts; each
 * callProvider() then lets the provider call back in here. A row usually goes from newRow(),
 * perhaps through isTargetRow() as an early test, to addRowToTable(). The limit told to the
 * provider depends on the steps it has taken over so far.
 */
#include "engine/exec/provider_run.h"

#include "engine/base/trace.h"
#include "engine/exec/index_conditions.h"
#include "engine/exec/post_processing.h"

namespace engine {

// The members are built in the order of their declaration in the class, whatever stands here.
// Later parts are given earlier ones, so passes_ must stay declared before filter_, and both
// before rows_ and join_.
ProviderRun::ProviderRun(SqlStmtNode& node)
    : node_(node),
      statement_(*node.hstmt),
      passes_(node),
      filter_(node, passes_),
      rowSets_(*this),
      rows_(node, reusedRow(), filter_, rowSets_),
      join_(node, passes_, filter_, rows_) {
  node_.run = this;
}

ProviderRun::~ProviderRun() { node_.run = nullptr; }

void ProviderRun::planPasses() {
  rows_.plan();
  passes_.plan();
  if (verbose(kVerboseStatements)) dumpText(dumpPlan(node_, plan(), offeredSteps()));
  filter_.plan(passes_.planTree());
  if (node_.flags & kStmtInnerJoinMember) join_.plan();
}

// START QUERY goes last, since a step taken over during it would be lost if takenOver_ were
// cleared afterwards. rowsHandedOver_ and outputRow_ are not reset, and so span all starts of the
// run.
void ProviderRun::start() {
  passes_.rewind();
  join_.restart();
  takenOver_ = 0;
  rows_.restart();
  rowSets_.dropHandedOver();
  passes_.sendStartQuery();
}

// ---- Questions and decisions

bool ProviderRun::offerForPushdownJoin() {
  if (passes_.size() > 1)
    TRACE(TM_INFORMATION,
          "dam_getJoinStatement() More than one subquery in the next join stmt. Disabling pushdown "
          "join");
  if (!filter_.isPlanned() || passes_.size() > 1) return false;
  passes_.goToFirst();
  return true;
}

uint32_t ProviderRun::offeredSteps() const {
  return node_.resultTable && passes_.size() <= 1 ? node_.resultTable->offeredSteps : 0;
}

void ProviderRun::takeOver(Step step, bool byProvider) {
  if (!(offeredSteps() & step)) return;
  takenOver_ = byProvider ? takenOver_ | step : takenOver_ & ~step;
}

// A provider that runs a whole UNION gives more than the first member, whose TOP that is.
int64_t ProviderRun::getTopRowsForProvider() const {
  // The first rows suffice only if the engine has no step left. With TOP 10 and an ORDER BY still
  // to be done here, the answer is 0, since a row of the first ten may arrive last.
  const bool firstRowsCount = node_.isQuery() && !(node_.flags & kStmtJoinMember) &&
                              !node_.nextUnion && passes_.size() <= 1 &&
                              !stepsLeft(node_, takenOver_);
  return firstRowsCount ? std::max(node_.top, 0) : 0;
}

const InputRows& ProviderRun::inputRows() {
  // The maker is taken out before it is called, so it runs once, even if it fails.
  if (makeInputRows_) inputRows_ = std::exchange(makeInputRows_, nullptr)();
  return inputRows_;
}

bool ProviderRun::nextInputRows() {
  if (!nextInputRows_) return false;
  inputRows_ = nextInputRows_();
  return !inputRows_.empty();
}

TableRun::IndexConditions ProviderRun::getOptimalIndexConditions() {
  SqlSubquery* const pass = passes_.current();
  return pass ? optimalIndexConditions(callTree(), node_, *pass) : IndexConditions{};
}

SqlCondList* ProviderRun::expandBlockJoinConditions(SqlCondList* list) {
  return join_.blocks() && list ? join_.blocks()->expand(callTree(), list) : list;
}

SqlSetOfCondLists* ProviderRun::expandBlockJoinConditionSets(SqlSetOfCondLists* set) {
  return join_.blocks() && set ? join_.blocks()->expand(callTree(), set) : set;
}

// ---- Rows

bool ProviderRun::isTargetRow(SqlRow& row) {
  TRACE(TM_CALL, "sql_isTargetRow(hstmt=0x%lx, hRow=0x%lx) called.", &node_, &row);
  statement_.checkAbortAfterWait();
  if (!filter_.isPlain()) return filter_.accepts(row);
  if (filter_.acceptsPlainly(row)) {
    reusedRow().noteRejected(nullptr);
    return true;
  }
  // A row of another layout, such as one from newOutputRow(), is not noted for re-use, nor is the
  // row accepted last, nor any row while row sets are attached.
  if (!rowSets_.areAttached() && !filter_.hasLastAccepted(row) && row.layout == node_.resultTable)
    reusedRow().noteRejected(&row);
  return false;
}

void ProviderRun::completeCalculatedRow(SqlRow& row) {
  statement_.evaluator->completeCalculatedSlots(row);
}

bool ProviderRun::holdsAllResults(const SqlRow& row) const {
  const auto filled = [&](int slot) { return !row[slot].isEmpty(); };
  return std::ranges::all_of(row.layout->outputSlots, filled) &&
         (statement_.connection.hasOption(kNoPostProcessing) ||
          std::ranges::all_of(row.layout->calculated, filled, &RowLayout::Calculated::slot));
}

// Takes over the row: it is delivered, or freed once a block has added it or the filter has
// rejected it. False comes only from a block that doesn't add the row.
bool ProviderRun::addRowToTable(SqlRow* row, bool mayHoldResultsOnly) {
  TRACE(TM_CALL, "sql_addRowToTable() called.");
  statement_.checkAbortAfterWait();
  ++rowsHandedOver_;
  const bool isPlanned = filter_.isPlanned();
  if (node_.type == DAM_CALL || (mayHoldResultsOnly && !isPlanned && holdsAllResults(*row))) {
    rows_.deliverAsItIs(row);
    return true;
  }
  if (!hasOwnColumns(*row, rows_.plannedLayout(), kUsedAtAll))
    requireComplete(*row, kUsedAtAll, isPlanned);
  if (filter_.isInBlock()) {
    if (!join_.blocks()->add(*row)) return false;
    rows_.free(row);
    return true;
  }
  row->outer = filter_.outerRow();
  filter_.noteMatch();
  if (filter_.acceptsAdded(*row)) {
    // Must come before deliver(), which gives the row away.
    join_.remember(*row);
    rows_.deliver(row);
  } else {
    rows_.free(row);
  }
  return true;
}

SqlRow* ProviderRun::newOutputRow() {
  const SqlResultTable* layout = node_.resultTable ? node_.resultTable->outputParameters : nullptr;
  return layout ? rows_.makeFor(*layout) : nullptr;
}

void ProviderRun::addOutputRow(SqlRow* row) {
  // Providers list the return value before the other outputs, so it has the first slot.
  if (node_.procedure->ignoreReturnValue) row->borrow(0, Value::null((*row)[0].type));
  // The first output row stays, and a later one is freed.
  if (outputRow_) return freeRow(row);
  outputRow_ = row;
}

void ProviderRun::attachRowSet(SqlRow& row, SqlRowList* set) {
  rowSets_.attach(row, set);
  reusedRow().noteRejected(nullptr);
}

}  // namespace engine
