#include "engine/exec/query.h"

#include "engine/base/trace.h"
#include "engine/exec/provider_scan.h"
#include "engine/provider/distribution.h"
#include "engine/storage/store_access.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

size_t topOf(const SqlStmtNode& node) { return node.top == kNotSet ? SIZE_MAX : node.top; }

// A UNION has none. That of its first member is only its own, also where the provider combines
// them.
size_t topOfWhole(const SqlStmtNode& node) { return node.nextUnion ? SIZE_MAX : topOf(node); }

// MAX(a) - MIN(a) passes validation on a distributed connection, but only a database computes it.
void refuseSetFunctionsAsOperands(SqlStmtNode& node) {
  for (SqlValExp* exp : nodesOf<SqlValExp>(&node, Reach::kOwnStatement)) {
    if (exp->value || exp->setFunctions || !hasSetFunction(exp)) continue;
    failWithText(Message::ColumnNotGrouped,
                 damdrv_getErrorString(Message::SetFunctionInExpression));
  }
}

void traceDistributedMode(SqlStmtNode& node) {
  if (!tracing(TM_INFORMATION)) return;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(&node, Reach::kOwnStatement)) {
    if (!exp->call || exp->evalClass != EvalClass::kConstantCall) continue;
    TRACE(TM_INFORMATION,
          "dam_evaluate_simple_exp() Running in DQP mode. Constant Scalar function:%s will not be "
          "pre-evaluated.",
          exp->call->name);
  }
  if (!node.joinStmts.empty())
    TRACE(TM_INFORMATION,
          "dam_verify_blockjoin_compatible() DQP Mode. Block Join will be enabled for all inner "
          "tables.");
}

// For the tables that no provider gives: none at all, or a subquery in FROM.
void traceOwnTable(SqlStmtNode& node, const SqlTableNode* table, bool derived) {
  if (!table) {
    TRACE(TM_INFORMATION, "dam_execute_subquery() Processing constant query");
    TRACE(TM_CALL | TM_INFORMATION, "dam_execute_constant_query(StmtType=%d) called.", node.type);
    if (verbose(kVerboseStatements)) dump("Executing constant query. hstmt:<0x%lx>\n", &node);
  }
  if (derived)
    TRACE(TM_INFORMATION, "dam_execute_table_subquery(hstmt_da=0x%lx, pStmt=0x%lx, iStmtType=%d)",
          node.hstmt, &node, node.type);
}

void tracePassThrough(bool byProvider) {
  TRACE(TM_INFORMATION, byProvider ? "Pass Through query - IP will handle post processing."
                                   : "Pass Through query - SQL Engine will handle post processing "
                                     "(except UNION)");
  TRACE(TM_PROVIDER_RESULT,
        "dam_execute_passthrough_dml_stmt() Calling IP execute function to get results in pass "
        "through query "
        "mode.");
}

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

// Takes the rows of a UNION's member, and passes them on as rows of the first member. It is full
// with them, and as soon as `pace` is.
class UnionSink final : public BatchSink {
 public:
  UnionSink(const SqlResultTable& result, size_t wantedRows, RowSink& next, const BatchSink& pace)
      : result_(result), wantedRows_(wantedRows), next_(next), pace_(pace), row_(result) {}

  void add(const SqlRow& row) override {
    if (wantedRows_ == 0) return;
    --wantedRows_;
    memory_.reset();
    for (size_t i = 0; i < result_.outputSlots.size(); ++i) {
      const Value& value = row.read(row.layout->outputSlots[i]);
      const SqlColNode& column = *result_.outputColumns[i];
      const bool fits = value.type == column.type.code || column.arrayIndex != kNotSet;
      row_->cells()[result_.outputSlots[i]] =
          fits ? value : convert(value, column.type.code, memory_);
    }
    next_.add(*row_);
  }
  bool full() const override { return wantedRows_ == 0 || pace_.full(); }

  bool hasAllWanted() const { return wantedRows_ == 0; }

 private:
  const SqlResultTable& result_;
  size_t wantedRows_;
  RowSink& next_;
  const BatchSink& pace_;
  ScratchRow row_;
  Arena memory_;
};

}  // namespace

// The members of a UNION, one after the other, as far as their rows are taken.
//
// Duplicates go from all members up to the last one that is joined without ALL. In a UNION ALL b
// UNION c UNION ALL d, the rows of a, b and c pass through DISTINCT, and those of d are added as
// they are.
class UnionReader {
 public:
  using Members = std::span<const std::unique_ptr<Select>>;

  // The rows go to `result`, until `pace` is full.
  UnionReader(Members members, const SqlResultTable& table, MemoryLimit limit, RowSink& result,
              const BatchSink& pace)
      : members_(members), table_(table), result_(result), pace_(pace) {
    distinctMembers_ = members.size();
    while (distinctMembers_ > 1 && members[distinctMembers_ - 2]->node().unionAll)
      --distinctMembers_;
    if (distinctMembers_ > 1) distinct_ = makeDistinct(table, limit);
  }

  // Whether more may follow.
  bool produce() {
    while (!pace_.full()) {
      if (finished_) {
        passOn();
      } else if (steps_) {
        readMember();
      } else if (begun_ == distinctMembers_ && distinct_) {
        distinct_->finish();
        finished_ = std::move(distinct_);
        finishedFor_ = &result_;
      } else if (begun_ < members_.size()) {
        beginMember();
      } else {
        return false;
      }
    }
    return true;
  }

 private:
  void beginMember() {
    Select& member = *members_[begun_];
    const size_t wanted = topOf(member.node());
    sink_.emplace(table_, wanted, distinct_ ? *distinct_ : result_, pace_);
    steps_.emplace(member.lastNode(), member.lastRun(), member.stepsAtDatabase(), wanted, *sink_);
    more_ = member.open();
    ++begun_;
  }

  void readMember() {
    if (more_ && !sink_->hasAllWanted()) {
      more_ = members_[begun_ - 1]->produce(*steps_);
      return;
    }
    finished_ = steps_->finish();
    finishedFor_ = &*sink_;
    steps_.reset();
  }

  void passOn() {
    if (const SqlRow* row = finished_->next()) {
      finishedFor_->add(*row);
    } else {
      finished_.reset();
    }
  }

  const Members members_;
  const SqlResultTable& table_;
  RowSink& result_;
  const BatchSink& pace_;
  size_t distinctMembers_, begun_ = 0;
  std::unique_ptr<RowStage> distinct_;

  // Of the member that was begun last.
  std::optional<UnionSink> sink_;
  std::optional<PostProcessing> steps_;
  bool more_ = false;

  std::unique_ptr<RowStage> finished_;  // a last step that still has rows
  RowSink* finishedFor_ = nullptr;
};

// ---- Select

Select::Select(SqlStmtNode& node, NestedQueries& nested, bool passThrough)
    : node_(node), passThrough_(passThrough) {
  if (passThrough) {
    Link& link = links_.emplace_back(Link{.run = std::make_unique<ProviderRun>(lastNode())});
    link.reader = makeProviderReader(*link.run, nullptr, nullptr);
    return;
  }
  const bool distributed = node.hstmt->connection.distribution;
  if (distributed) {
    traceDistributedMode(node);
  } else {
    nested.precomputeConstants(node);
  }
  for (int place = 0; place < std::max(node.joinStmts.size(), 1);) {
    const bool remote = !node.tables.empty() && node.tables[place]->location;
    remote ? addRemoteLink(place) : addLink(place, nested);
    place += remote ? links_.back().remote->tableCount() : 1;
  }
  if (distributed && !(stepsAtDatabase() & kStepSetFunctions)) refuseSetFunctionsAsOperands(node);
}

void Select::addRemoteLink(int place) {
  Link link;
  if (place > 0)
    link.outerRows =
        std::make_unique<OuterRows>(*links_.back().reader, *node_.joinStmts[place - 1]);
  std::unique_ptr<RemoteReader> reader =
      node_.hstmt->connection.distribution->makeReader(node_, place, link.outerRows.get());
  link.remote = reader.get();
  link.reader = std::move(reader);
  links_.push_back(std::move(link));
}

void Select::addLink(int place, NestedQueries& nested) {
  TRACE(TM_CALL, "dam_init_execute_single_table_stmt() called.");
  SqlStmtNode& node = node_.joinStmts.empty() ? node_ : *node_.joinStmts[place];
  const SqlTableNode* table = node.tables.empty() ? nullptr : node.tables.front();
  const bool derived = table && (table->flags & kTableSubquery);
  Link link;
  traceOwnTable(node, table, derived);
  const bool isStored =
      table && !(table->flags & kTableSystem) && takesDirectRoad(node.hstmt->connection);
  const bool readForAll = table && !derived && !isStored && (place > 0 || node_.isCorrelated()) &&
                          canReadForAllOuterRows(node);
  if (table && !derived && !readForAll) link.run = std::make_unique<ProviderRun>(node);
  link.direct = !link.run || isStored;

  Link* before = links_.empty() ? nullptr : &links_.back();
  RowStream* outer = before && link.direct ? before->reader->asSource() : nullptr;
  if (before && !outer) {
    link.outerRows = std::make_unique<OuterRows>(*before->reader, *node_.joinStmts[place - 1]);
    outer = link.outerRows.get();
  }
  if (link.direct) {
    link.reader =
        makeDirectReader(node, outer, derived ? &nested.resultOf(*table->query) : nullptr);
  } else {
    link.reader =
        makeProviderReader(*link.run, link.outerRows.get(), before ? before->run.get() : nullptr);
  }
  // The direct road needs no passes, but whoever asks for dumps wants to see them.
  if (link.run && (!link.direct || verbose(kVerboseStatements))) link.run->planPasses();
  links_.push_back(std::move(link));
}

bool Select::open() {
  TRACE(TM_CALL, passThrough_ ? "dam_execute_passthrough_dml_stmt() called."
                              : "dam_execute_single_stmt() called.");
  if (passThrough_) {
    const bool byProvider = node_.hstmt->connection.hasOption(kNoPostProcessing);
    tracePassThrough(byProvider);
    links_.back().run->leaveToProvider(byProvider ? kAllSteps : kStepUnion);
    return true;
  }
  if (links_.size() > 1) TRACE(TM_CALL, "dam_execute_join_stmt() called.");
  for (Link& link : links_) {
    if (link.run && !(link.direct && std::exchange(link.started, true))) link.run->start();
    if (link.outerRows) link.outerRows->open();
    link.reader->open();
  }
  // Asking would run subqueries that a database may be sent.
  if (node_.hstmt->connection.distribution) return true;
  if (!node_.hstmt->evaluator->neverHolds(node_.where)) return true;
  TRACE(TM_INFORMATION,
        "dam_execute_single_stmt() Detected FALSE Search Condition. Query Processing will be "
        "skipped.");
  return false;
}

void Select::close(bool forGood) {
  TRACE(TM_CALL, "dam_close_single_stmt() called.");
  closeAll(links_, [&](Link& link) {
    if (!forGood && link.direct) return;
    if (link.run) link.run->close();
    link.reader->close();
  });
}

// ---- Query

Query::Query(SqlStmtNode& node, NestedQueries& nested, bool passThrough) : node_(node) {
  for (SqlStmtNode* member = &node; member; member = passThrough ? nullptr : member->nextUnion) {
    members_.push_back(std::make_unique<Select>(*member, nested, passThrough));
  }
  limit_ = memoryLimitOf(members_.front()->lastNode());
  traceCacheMode(node, limit_);
  buffer_ = makeResultBuffer(*node.resultTable, limit_);
}

Query::~Query() = default;

void Query::add(const SqlRow& row) {
  if (static_cast<size_t>(buffer_->size()) < wantedRows_) buffer_->add(row);
}

bool Query::full() const {
  return isFullBlock(node_, buffer_->size()) || static_cast<size_t>(buffer_->size()) >= enoughRows_;
}

void Query::run(size_t wantedRows) {
  wantedRows_ = wantedRows;
  buffer_->clear();
  if (members_.size() > 1) {
    const SqlResultTable& table = *node_.resultTable;
    std::unique_ptr<RowStage> ordered =
        table.orderBy.empty() ? nullptr : makeOrderBy(table, limit_, wantedRows);
    BatchSink& block = *this;
    union_ = std::make_unique<UnionReader>(
        members_, table, limit_, ordered ? static_cast<RowSink&>(*ordered) : block, block);
    pending_ = union_->produce();
    if (ordered) ordered->finish();
    lastStep_ = std::move(ordered);
    return;
  }
  Select& select = *members_.front();
  steps_.emplace(select.lastNode(), select.lastRun(), select.stepsAtDatabase(),
                 std::min(wantedRows, topOfWhole(node_)), static_cast<BatchSink&>(*this));
  pending_ = select.open() && select.produce(*steps_);
  if (!pending_) lastStep_ = steps_->finish();
}

RowBuffer& Query::collect(size_t enough) {
  enoughRows_ = std::min(enough, topOfWhole(node_));
  run(enoughRows_);
  if (const auto last = std::move(lastStep_)) drain(*last, *this);
  buffer_->finish();
  return *buffer_;
}

ResultState Query::open() {
  const int64_t maxRows = node_.hstmt->maxRows;
  enoughRows_ = std::min<size_t>(maxRows > 0 ? maxRows : SIZE_MAX, topOfWhole(node_));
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
  for (auto exp = constants.rbegin(); exp != constants.rend(); ++exp) evaluator_.precompute(**exp);
}

RowBuffer& NestedQueries::resultOf(SqlStmtNode& node, size_t enough) {
  const bool isNew = !byNode_.contains(&node);
  Query& query = queryOf(node);
  return isNew ? query.collect(enough) : query.collected();
}

std::span<SqlRow* const> NestedQueries::rowsOf(SqlStmtNode& node, size_t enough) {
  if (!node.isCorrelated()) return resultOf(node).rows();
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
  return known != byNode_.end() && known->second->isDirect();
}

void NestedQueries::close() {
  closeAll(queries_, [](auto& query) { query->close(true); });
}

}  // namespace engine
