/*
 * Takes a parsed statement through its rewrites in place, with planStatement as the driver. Syntax
 * is rewritten first and the result validated; if views are then replaced by their queries,
 * planning starts over on the newly parsed root. Next come the EXISTS joins, the join chains and
 * result tables, the provider's query mode and the rewrites by type. The stages share the nodes of
 * one memory tree, and those that build or move nodes are followed by setParent, which renews the
 * links.
 */
#include "engine/plan/planner.h"

#include "engine/base/preparation_budget.h"
#include "engine/base/trace.h"
#include "engine/parse/parse.h"
#include "engine/plan/exists_joins.h"
#include "engine/plan/join_plan.h"
#include "engine/plan/result_table.h"
#include "engine/plan/rewrites.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/distribution.h"
#include "engine/storage/store_access.h"
#include "engine/tree/print.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/walk.h"
#include "engine/validate/validate.h"

namespace engine {
namespace {

// Puts `rewrite` of each search condition that `node` itself holds in that condition's place.
template <class Rewrite>
void rewriteConditions(SqlStmtNode& node, Rewrite rewrite) {
  // The result is stored back because a rewrite may return another root. Absent conditions are
  // passed on too, so a rewrite has to accept null.
  for (SqlLogicExp** exp : {&node.where, &node.having, &node.joinExp}) *exp = rewrite(*exp);
  for (SqlTableNode* table : node.tables) table->joinCondition = rewrite(table->joinCondition);
}

// Once a join is planned, its members hold logic trees of their own, and these are reached through
// `joinStmts`. Before that the list is empty and the inner loop does nothing.
template <class Rewrite>
void rewriteAllConditions(SqlStmtNode& root, Rewrite rewrite) {
  for (SqlCaseWhen* when : nodesOf<SqlCaseWhen>(&root)) when->condition = rewrite(when->condition);
  for (SqlStmtNode* node : nodesOf<SqlStmtNode>(&root)) {
    rewriteConditions(*node, rewrite);
    for (SqlStmtNode* table : node->joinStmts) rewriteConditions(*table, rewrite);
  }
}

// Completes a view's name from the connection. The qualifier is filled in even when an owner was
// given; an owner that was given is kept.
void validateObjectReference(DamStmt& statement, SqlTableNode& view) {
  const DamConn& connection = statement.connection;
  XmTree& tree = *statement.queryTree;
  if (view.qualifier.empty()) view.qualifier = WideText(tree, connection.currentQualifier);
  if (!view.owner.empty()) return;
  view.owner = connection.user.empty() ? WideText(u"LFUSER") : WideText(tree, connection.user);
}

// With fewer than two tables the statement gets its result table directly. Otherwise each member
// of the chain gets one, and the join takes that of the last member, which carries the select
// list.
void generatePlanStatement(XmTree& tree, SqlStmtNode& node) {
  TRACE(TM_CALL, "dam_generate_plan_stmt() called.");
  if (node.tables.size() < 2) return initialiseResultTable(tree, node);
  planJoin(tree, node);
  TRACE(TM_INFORMATION, "dam_generate_plan_stmt() List of join statements");
  for (SqlStmtNode* table : node.joinStmts) {
    TRACE(TM_INFORMATION, "dam_generate_plan_stmt() Table:%ls(AS %ls). sql_stmt=0x%lx.",
          table->tables.front()->name, table->tables.front()->alias, table);
    initialiseResultTable(tree, *table, &node);
    // Each member maps the columns of all tables up to its own. Three tables of 10 columns cost 10
    // + 20 + 30 = 60 entries, so long joins are charged for more than their number of tables.
    PreparationBudget::spend(table->resultTable->columnMap.size() *
                             PreparationBudget::kVisitingNode);
  }
  node.resultTable = node.joinStmts.back()->resultTable;
  // A provider may give the value of a result's alias with the rows of any table.
  if (!node.hstmt->connection.properties.supportValueForResultAlias) return;
  // The last member has the most slots, as the select items are computed there. If a and b use two
  // column slots each and there are two items, it has 6, and the rows of a grow from 2 to 6.
  for (SqlStmtNode* table : node.joinStmts)
    table->resultTable->slotCount = node.resultTable->slotCount;
}

// Views are replaced as text: the statement is written out with their queries, and read again.
bool replaceViewReferences(DamStmt& statement) {
  SqlStmtNode& root = *statement.query;
  if (!root.hasTableQueries || root.viewsReplaced ||
      std::ranges::none_of(nodesOf<SqlTableNode>(&root),
                           [](const SqlTableNode* table) { return table->flags & kTableMerged; })) {
    return false;
  }
  TRACE(TM_INFORMATION,
        "dam_replace_view_references() Detected VIEWS in query. Query will be transformed to use "
        "base tables.");
  const size_t limit = statement.connection.settings().config.translatedQueryMaxSize;
  TRACE(TM_INFORMATION, "Size of original query=%d. Allocating Buffer of Size:%d.",
        statement.text.size(), limit);
  TRACE(TM_INFORMATION, "Building translated query to replace view definitions.");
  const std::u16string text = rebuildSelectStatement(root, true);
  // The limit counts UTF-16 units, not bytes, and a text of just that length still passes.
  if (text.size() > limit) {
    TRACE(
        TM_INFORMATION,
        "dam_replace_view_references() The new query is too long. Its views will be pre-executed.");
    // Without the flag the views stay queries in the FROM list, and the current root is planned
    // on.
    for (SqlTableNode* table : nodesOf<SqlTableNode>(&root)) table->flags &= ~kTableMerged;
    return false;
  }
  TRACE(TM_INFORMATION, "New Query:<%ls>", text);
  TRACE(TM_INFORMATION, "New Query Size:<%d>", text.size());
  SqlStmtNode* replaced = nullptr;
  // `statement.query` is set only after the text has been parsed, so a failure here leaves the old
  // root in place.
  try {
    replaced = parseGenerated(&statement, *statement.queryTree, text);
  } catch (const Failure&) {
    fail(Message::SyntaxErrorToo);
  }
  replaced->comments = root.comments;
  replaced->viewsReplaced = true;
  statement.query = replaced;
  return true;
}

void transformStatementSemantics(XmTree& tree, SqlStmtNode& root) {
  TRACE(TM_CALL, "dam_transform_stmt_semantics() called.");
  // Conditions are changed in place, and join members share them with the WHERE they came from.
  // The logic trees above them are separate, which is why the next step goes through the members
  // as well.
  for (SqlCond* cond : nodesOf<SqlCond>(&root)) transformSimpleCondition(tree, *cond);
  rewriteAllConditions(root, [&](SqlLogicExp* exp) {
    return moveSubqueriesBack(tree, transformAndToBetween(tree, exp));
  });
}

void dumpValidated(SqlStmtNode& root) {
  dump(
      "********************* Validated Query  **********************\n%s%s"
      "******************* End Validated Query ********************\n",
      printStatement(&root), printStatementList(root.joinStmts));
}

// Every statement is made as a nested one. The root is not, nor are the members of its join.
void markAsOutermost(SqlStmtNode& root) {
  root.flags &= ~kStmtNested;
  TRACE(TM_INFORMATION,
        root.tables.empty() ? "%s() Reset NestedMode." : "%s() Reset NestedMode. First Table=%ls",
        __func__, root.tables.empty() ? u"" : root.tables.front()->name.c_str());
  for (SqlStmtNode* table : root.joinStmts) {
    table->flags &= ~kStmtNested;
    TRACE(TM_INFORMATION, "%s() Reset NestedMode. Table=%ls", __func__,
          table->tables.front()->name);
  }
}

// Checks a statement that defines something. Returns false when that is all the planning it needs,
// true for the others and for CREATE VIEW, which holds a query.
bool planDefinition(DamStmt& statement, SqlStmtNode& root) {
  const bool view = root.type == DAM_CREATE_VIEW || root.type == DAM_DROP_VIEW;
  if (view) validateObjectReference(statement, *root.tables.front());
  // This relies on the order of the type constants: whatever comes before DAM_CREATE_TABLE needs
  // full planning.
  if (root.type < DAM_CREATE_TABLE || root.type == DAM_CALL || root.type == DAM_CREATE_VIEW)
    return true;
  if (!root.dcl) validateDdl(statement, root);
  checkStatementAuthority(statement, root);
  return false;
}

}  // namespace

void transformStatementSyntax(DamStmt& statement, SqlStmtNode& root) {
  TRACE(TM_CALL, "dam_transform_stmt_syntax() called.");
  XmTree& tree = *statement.queryTree;
  const bool passThrough = isPassThroughMode(statement);
  for (SqlStmtNode* node : nodesOf<SqlStmtNode>(&root)) {
    node->hstmt = &statement;
    if (!passThrough) transformInnerJoin(tree, *node);
  }
  for (SqlScalarCall* call : nodesOf<SqlScalarCall>(&root)) modifyScalarExpression(tree, *call);
  // NOT is worked in before IN lists are spelled out, so that the second pass meets conditions
  // whose negation is settled.
  rewriteAllConditions(root, [&](SqlLogicExp* exp) { return transformNotExpression(tree, exp); });
  rewriteAllConditions(root, [&](SqlLogicExp* exp) { return transformInCondition(tree, exp); });
  // A query parsed during validation may be nested already, so the root keeps the parent it has.
  setParent(&root, root.parent);
}

void planStatement(DamStmt& statement) {
  TRACE(TM_CALL, "dam_plan_stmt() called.");
  XmTree& tree = *statement.queryTree;
  SqlStmtNode& root = *statement.query;
  root.hstmt = &statement;
  setParent(&root, nullptr);
  if (root.type == DAM_NATIVE_COMMAND || !planDefinition(statement, root)) return;

  if (tracing(TM_INFORMATION) && nodesOf<SqlStmtNode>(&root).size() > 1)
    TRACE(TM_INFORMATION, "Detected Nested Queries.");
  transformStatementSyntax(statement, root);
  validateStatement(statement, tree, root);
  if (root.type != DAM_CREATE_VIEW && !isPassThroughMode(statement) &&
      replaceViewReferences(statement)) {
    // The new statement has `viewsReplaced`, so this happens once.
    return planStatement(statement);
  }
  Distribution* const distribution = statement.connection.distribution;
  if (distribution && distribution->replaceByTranslation(statement)) return;

  // A view is stored as text, in which two comparisons would forget the type of their BETWEEN.
  if (root.type != DAM_CREATE_VIEW) {
    rewriteAllConditions(root, [&](SqlLogicExp* exp) { return splitNotBetween(tree, exp); });
    // This must precede generatePlanStatement: a SELECT on one table with one such EXISTS now has
    // two tables and needs a join chain.
    if (!distribution) {
      for (SqlStmtNode* node : nodesOf<SqlStmtNode>(&root)) joinExistsQueries(tree, *node);
    }
    setParent(&root, nullptr);
  }
  for (SqlStmtNode* node : nodesOf<SqlStmtNode>(&root)) {
    // Set again, since validation and the rewrites may have added statements after the first pass.
    node->hstmt = &statement;
    if (!node->resultTable) generatePlanStatement(tree, *node);
  }
  if (!root.hasTableQueries && statement.connection.properties.queryModeSelection) {
    callProviderSetQueryMode(statement, root);
    if (statement.passThrough) {
      TRACE(TM_INFORMATION, "dam_plan_stmt() Query will be processed in Pass Through mode.");
    }
  }
  transformStatementSemantics(tree, root);
  setParent(&root, nullptr);
  if (verbose(kVerboseStatements)) dumpValidated(root);
  // The members of the root's join are made by generatePlanStatement as nested statements, so the
  // flag can be cleared only after it.
  markAsOutermost(root);
}

}  // namespace engine
