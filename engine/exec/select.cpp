/*
 * Builds a SELECT as a chain of links and opens and closes them in order, from the first table to
 * the last. A link gets its outer rows from the link before it, one by one where that reader
 * offers a source, and otherwise through an OuterRows that keeps batches. The constructor decides
 * how each table is read. After close(false) the chain can be opened again, and its direct links
 * have then kept their runs.
 */
#include "engine/exec/select.h"

#include "engine/base/advice.h"
#include "engine/base/trace.h"
#include "engine/exec/query.h"
#include "engine/plan/search_plan.h"
#include "engine/provider/distribution.h"
#include "engine/storage/store_access.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

// MAX(a) - MIN(a) passes validation on a distributed connection, but only a database computes it.
void refuseSetFunctionsAsOperands(SqlStmtNode& node) {
  for (SqlValExp* exp : nodesOf<SqlValExp>(&node, Reach::kOwnStatement)) {
    // A set function that is the whole expression passes; one that is merely an operand somewhere
    // below it does not.
    if (exp->value || exp->setFunctions || !hasSetFunction(exp)) continue;
    failWithText(
        Message::ColumnNotGrouped,
        advised(damdrv_getErrorString(Message::SetFunctionInExpression), "EXPRESSION SUM"));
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

}  // namespace

Select::Select(SqlStmtNode& node, NestedQueries& nested, bool passThrough)
    : node_(node), passThrough_(passThrough) {
  if (passThrough) {
    // One link stands for the whole statement here, however many tables it joins.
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
  // The maximum gives one round to a statement without joinStmts, even one without tables. A
  // remote link may take several places: if the first of three tables starts a link with a
  // tableCount of 2, place goes from 0 to 2 and then to 3.
  for (int place = 0; place < std::max(node.joinStmts.size(), 1);) {
    const bool remote = !node.tables.empty() && node.tables[place]->location;
    remote ? addRemoteLink(place) : addLink(place, nested);
    place += remote ? links_.back().remote->tableCount() : 1;
  }
  // stepsAtDatabase asks the last link, so this has to wait until the chain is complete.
  if (distributed && !(stepsAtDatabase() & kStepSetFunctions)) refuseSetFunctionsAsOperands(node);
}

void Select::addRemoteLink(int place) {
  Link link;
  // OuterRows refers to the reader and not to its Link. The reader lies on the heap, so it stays
  // where it is when links_ grows.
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
  // Reading once for all outer rows applies where the table would otherwise be asked again and
  // again: after the first place, or in a correlated subquery. A join for kValues needs the
  // consent of canReadForAllOuterRows as well.
  const bool readForAll =
      table && !derived && !isStored && (place > 0 || node_.isCorrelated()) &&
      (table->joinPurpose != SqlJoinPurpose::kValues || canReadForAllOuterRows(node));
  if (table && !derived && !readForAll) link.run = std::make_unique<ProviderRun>(node);
  // Without a run the link is direct: a constant query, a subquery in FROM, or a table read for
  // all outer rows. A stored table is direct too, although it has a run.
  link.direct = !link.run || isStored;

  // Points into links_, so it is good only until the push_back at the end.
  Link* before = links_.empty() ? nullptr : &links_.back();
  // Only a direct link can pull single rows. If this link calls a provider, or the reader before
  // it has no source, the rows go through batches instead.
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
    // The run of a direct link starts at the first open only, since the exchange leaves `started`
    // set. Other runs start at each open, as close has ended them in between.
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
  // The links are open by now, so they still have to be closed.
  return false;
}

void Select::close(bool forGood) {
  TRACE(TM_CALL, "dam_close_single_stmt() called.");
  closeAll(links_, [&](Link& link) {
    // A direct link keeps its run and its reader between repeated scans; `started` stays true, and
    // the next open goes straight to the reader.
    if (!forGood && link.direct) return;
    if (link.run) link.run->close();
    link.reader->close();
  });
}

}  // namespace engine
