#include "engine/exec/query.h"

#include "engine/base/trace.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

void traceCacheMode(const SqlStmtNode& node, MemoryLimit limit) {
  if (!node.tables.empty() && node.hstmt->connection.cacheOptions.enabled()) {
    TRACE(TM_INFORMATION, "dam_enable_cache_mode() Disk cache %s. First Table=%ls",
          limit == MemoryLimit{} ? "should be disabled" : "can be enabled",
          node.tables.front()->name);
  }
  for (const SqlStmtNode* joined : node.joinStmts) {
    TRACE(TM_INFORMATION, "dam_execute_single_stmt() iCacheResults=%d. FirstTable=%ls. Table=%ls",
          joined == node.joinStmts.back() && limit != MemoryLimit{}, node.tables.front()->name,
          joined->tables.front()->name);
  }
}

}  // namespace

Query::Query(SqlStmtNode& node, NestedQueries& nested, bool passThrough) : node_(node) {
  for (SqlStmtNode* member = &node; member; member = passThrough ? nullptr : member->nextUnion) {
    members_.push_back(std::make_unique<Select>(*member, nested, passThrough));
  }
  limit_ = memoryLimitOf(members_.front()->lastNode());
  traceCacheMode(node, limit_);
  buffer_ = makeResultBuffer(*node.resultTable, limit_);
}

void Query::add(const SqlRow& row) {
  if (static_cast<size_t>(buffer_->size()) < wantedRows_) buffer_->add(row);
}

bool Query::full() const {
  return isFullBlock(node_, buffer_->size()) || static_cast<size_t>(buffer_->size()) >= enoughRows_;
}

// A UNION has none. That of its first member is only its own, also where the provider combines
// them.
size_t Query::top() const { return node_.nextUnion ? SIZE_MAX : members_.front()->top(); }

void Query::run(size_t wantedRows) {
  wantedRows_ = wantedRows;
  buffer_->clear();
  if (members_.size() > 1) {
    const SqlResultTable& table = *node_.resultTable;
    std::unique_ptr<RowStage> ordered =
        table.orderBy.empty() ? nullptr : makeOrderBy(table, limit_, wantedRows);
    BatchSink& block = *this;
    union_.emplace(members_, table, limit_, ordered ? static_cast<RowSink&>(*ordered) : block,
                   block);
    pending_ = union_->produce();
    if (ordered) ordered->finish();
    lastStep_ = std::move(ordered);
    return;
  }
  Select& select = *members_.front();
  steps_.emplace(select.lastNode(), select.lastRun(), select.stepsAtDatabase(),
                 std::min(wantedRows, top()), static_cast<BatchSink&>(*this));
  pending_ = select.open() && select.produce(*steps_);
  if (!pending_) lastStep_ = steps_->finish();
}

RowBuffer& Query::collect(size_t enough) {
  enoughRows_ = std::min(enough, top());
  run(enoughRows_);
  if (const auto last = std::move(lastStep_)) drain(*last, *this);
  buffer_->finish();
  return *buffer_;
}

ResultState Query::open() {
  const int64_t maxRows = node_.hstmt->maxRows;
  enoughRows_ = std::min<size_t>(maxRows > 0 ? maxRows : SIZE_MAX, top());
  run(SIZE_MAX);
  // The caller is told the number of rows, which groups on disk know only once they are all read.
  if (lastStep_ && lastStep_->size() == RowStage::kUnknownSize) {
    drain(*lastStep_, *buffer_);
    lastStep_.reset();
  }
  buffer_->finish();
  result_ = lastStep_ ? lastStep_.get() : buffer_.get();
  if (pending_) return ResultState::kPending;
  return result_->onDisk() ? ResultState::kOnDisk : ResultState::kComplete;
}

void Query::nextBlock() {
  buffer_->clear();
  pending_ = false;  // also if the block fails
  pending_ = union_ ? union_->produce() : members_.front()->produce(*steps_);
  buffer_->finish();
}

void Query::close(bool forGood) {
  pending_ = false;
  closeAll(members_, [&](auto& member) { member->close(forGood); });
}

// ---- NestedQueries

Query& NestedQueries::queryOf(SqlStmtNode& node) {
  if (!byNode_.contains(&node)) {
    auto query = std::make_unique<Query>(node, *this);
    byNode_[&node] = queries_.emplace_back(std::move(query)).get();
  }
  return *byNode_[&node];
}

void NestedQueries::runAhead(SqlStmtNode& root) {
  // Those that go into a database's text are never run here, so each waits until it is needed.
  if (statement_.connection.distribution) return;
  for (SqlStmtNode* node : nodesOf<SqlStmtNode>(&root)) {
    const SqlStmtNode* parent = nodeCast<SqlStmtNode>(node->parent);
    const bool laterMember = parent && parent->nextUnion == node;
    if (node == &root || !node->isQuery() || node->isCorrelated() || laterMember) continue;
    // Above a subquery stand its value, its expression and perhaps a condition. EXISTS needs one
    // row.
    const SqlCond* cond = node->parent->kind == SqlNodeKind::kVal
                              ? nodeCast<SqlCond>(node->parent->parent->parent)
                              : nullptr;
    resultOf(*node, cond && (cond->op & kOpExists) ? 1 : kAllRows);
  }
}

void NestedQueries::precomputeConstants(SqlStmtNode& node) {
  TRACE(TM_CALL, "dam_evaluate_simple_exp() called.");
  // The walk lists an expression directly behind its operands. So, going from the end, what lies
  // below a constant, a call or a CASE is skipped by dropping as many entries as that has nodes.
  std::vector<SqlValExp*> rest = nodesOf<SqlValExp>(&node, Reach::kOwnStatement), constants;
  while (!rest.empty()) {
    SqlValExp* exp = rest.back();
    const bool constant = !exp->setFunctions && (exp->evalClass == EvalClass::kConstantCall ||
                                                 exp->evalClass == EvalClass::kConstantArithmetic);
    if (constant) constants.push_back(exp);
    const bool whole = constant || !(exp->value || exp->isArithmetic());
    rest.resize(rest.size() - (whole ? nodesOf<SqlValExp>(exp, Reach::kOwnStatement).size() : 1));
  }
  // Where a condition has others beside it, these may make its value needless: as in
  // WHERE ? <> 0 AND x = 100 / ?. Such a value fails once it is needed.
  const auto mayBeNeedless = [](SqlValExp* exp) {
    const SqlLogicExp* condition = findAncestor<SqlLogicExp>(exp);
    return condition && condition->parent && condition->parent->kind == SqlNodeKind::kLogicExp;
  };
  for (auto exp = constants.rbegin(); exp != constants.rend(); ++exp) {
    if (mayBeNeedless(*exp)) {
      succeedsQuietly([&] { evaluator_.precompute(**exp); });
    } else {
      evaluator_.precompute(**exp);
    }
  }
}

// What is asked again after a failure, since conditions beside it might have made it needless, has
// no result that could be told from an empty one. So it fails again.
template <class Work>
void NestedQueries::keepFailure(const SqlStmtNode& node, Work work) {
  const ErrorList& errors = currentErrors();
  const size_t known = errors.size();
  if (succeeds(work)) return;
  failures_[&node].assign(errors.begin() + known, errors.end());
  throw Failure{};
}

RowBuffer& NestedQueries::resultOf(SqlStmtNode& node, size_t enough) {
  if (const auto failure = failures_.find(&node); failure != failures_.end()) {
    currentErrors().insert(currentErrors().end(), failure->second.begin(), failure->second.end());
    throw Failure{};
  }
  const bool isNew = !byNode_.contains(&node);
  Query& query = queryOf(node);
  if (isNew) keepFailure(node, [&] { query.collect(enough); });
  return query.collected();
}

StoredValues* NestedQueries::storedValuesOf(SqlStmtNode& node, XoType type, unsigned flags) {
  RowBuffer& rows = resultOf(node);
  if (!rows.onDisk()) return nullptr;
  StoredValues* values = nullptr;
  keepFailure(node, [&] {
    values = &stored_.try_emplace(&node, statement_, rows, type, flags).first->second;
  });
  return values;
}

std::span<SqlRow* const> NestedQueries::rowsOf(SqlStmtNode& node, size_t enough) {
  if (!node.isCorrelated()) {
    RowBuffer& result = resultOf(node);
    if (!result.onDisk()) return result.rows();
    // For a provider that asks for all values of an IN.
    const auto [known, isNew] = broughtBack_.try_emplace(
        &node, statement_.connection, *node.resultTable,
        Slots(node.resultTable->outputSlots.begin(), node.resultTable->outputSlots.end()));
    if (isNew)
      keepFailure(node, [&] {
        result.finish();
        drain(result, known->second);
      });
    return known->second.rows();
  }
  TRACE(TM_CALL, "dam_execute_correlated_stmt() called.");
  // This happens inside a call of the enclosing query's provider.
  SqlStmtNode* const enclosing = statement_.currentTableStatement;
  Query& query = queryOf(node);
  const bool collected = succeeds([&] { query.collect(enough); });
  const bool closed = succeeds([&] { query.close(false); });
  TRACE(TM_CALL, "dam_execute_correlated_stmt() returns with status=%d.",
        collected && closed ? DAM_SUCCESS : DAM_FAILURE);
  statement_.currentTableStatement = enclosing;
  if (!collected || !closed) throw Failure{};
  TRACE(TM_CALL, "dam_execute_single_correlated_stmt() Correlated query has %d result rows.",
        query.collected().size());
  return query.collected().rows();
}

// A provider is asked for each outer row, as it expects. The first run tells who reads the tables.
bool NestedQueries::canRepeatAnswers(SqlStmtNode& query) {
  const auto known = byNode_.find(&query);
  return known != byNode_.end() && known->second->isRepeatable();
}

void NestedQueries::close() {
  closeAll(queries_, [](auto& query) { query->close(true); });
}

}  // namespace engine
