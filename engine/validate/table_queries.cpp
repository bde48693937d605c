// Views and derived tables. Each is validated as a query of its own, whose result is the table:
// that is always right. Merging it into the statement around it lets the provider see its tables
// and indexes, and is chosen, once all is validated, only where the result stays the same. Here the
// table is just marked; the planner then has the statement written out and parsed again, so that
//
//   SELECT n FROM (SELECT name AS n FROM emp WHERE age > 30) v WHERE n LIKE 'A%'
//
// runs as
//
//   SELECT SQT1.name AS n FROM emp AS SQT1 WHERE SQT1.age > 30 AND SQT1.name LIKE 'A%'
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/parse/parse.h"
#include "engine/plan/planner.h"
#include "engine/tree/rebuild.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"
#include "engine/validate/views.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr int kMaxViewDepth = 32;
constexpr size_t kMaxMergedNodes = 200;  // of one select item
constexpr int kSettingNotSet = -1;
constexpr uint32_t kComparisonTraits =
    DAM_COLUMN_IGNORES_CASE | DAM_COLUMN_IGNORES_TRAILING_BLANKS | DAM_COLUMN_IGNORES_CASE_IN_LIKE;

WideText generatedName(Validation& v) {
  return {v.tree, platform::toUtf16(formatted("LfDerivedTable%d", ++v.hstmt.derivedTableCount))};
}

void setTranslatedColumnDefinitions(Validation& v, SqlTableNode& table) {
  XmTree& tree = v.tree;
  table.columns = {};
  for (const SqlValExp* item : table.query->selectList) {
    SqlColNode* column = makeColumn(tree, nullptr, item->name);
    column->userData = {tree, columnDefinition(*table.query, item->selectPosition)};
    column->type = item->describedType();
    column->pseudoColumn = SqlColNode::kNotPseudo;
    // A column compares alike whether or not its table is merged.
    column->operatorSupport = kOpEqual;
    column->traits = traitsOfResult(*table.query, item->selectPosition);
    if (item->column()) column->traits |= item->column()->traits & kComparisonTraits;
    if (ignoresCase(*table.query, item->selectPosition)) column->traits |= DAM_COLUMN_IGNORES_CASE;
    addColumn(tree, table, column);
  }
  table.columnsComplete = true;
}

void prepareTableQueryBeforeExecution(Validation& v, SqlTableNode& table, const Scope* outer) {
  v.root.hasTableQueries = true;
  validateSingleStatement(v, *table.query, outer);
  table.flags |= kTableSubquery;
  table.functionSupport |= kSupportSelect;
  table.query->flags |= kStmtTableSubquery;
  setTranslatedColumnDefinitions(v, table);
}

void translateViewToTableQuery(Validation& v, SqlTableNode& view) {
  TRACE(TM_CALL, "dam_translate_view_to_tablequery() called.");
  if (view.viewText.empty()) {
    failWithText(
        Message::FreeText,
        formatted("dam_check_view_to_tablequery(): Table:%ls does not have view text", view.name));
  }
  if (++v.viewDepth > kMaxViewDepth)
    failWithText(Message::FreeText, "Nested view definitions are not supported");
  const std::u16string text = rebuildViewQuery(view);
  TRACE(TM_INFORMATION, "View Definition Query:<%ls>", text);
  view.query = parseGenerated(&v.hstmt, v.tree, text);
  setParent(view.query, &view);
  transformStatementSyntax(v.hstmt, *view.query);
  prepareTableQueryBeforeExecution(v, view, nullptr);
  --v.viewDepth;
}

bool hasCommentHint(const SqlStmtNode& root, std::string_view hint) {
  return root.comments.find([&](SqlComment* comment) {
    return platform::toLower(comment->narrow).find(platform::toLower(hint)) != std::string::npos;
  });
}

bool hasJoinSyntax(const SqlStmtNode& stmt) {
  return stmt.tables.find([](SqlTableNode* table) { return table->joinCondition; });
}

// Whether the item can stand wherever its column does, and be computed any number of times.
bool isSubstitutable(const Validation& v, SqlValExp& item, const SqlColNode& column,
                     const SqlStmtNode& parent) {
  if (item.evalClass == EvalClass::kColumn && !item.negated) {
    // Its table may be merged, too, and then what it selects there takes the place.
    const SqlColNode& own = *item.column();
    const bool isReplaced = own.table && own.table->flags & kTableMerged;
    return own.arrayIndex == kNotSet &&
           (!isReplaced ||
            isSubstitutable(v, *own.table->query->selectList[own.columnNumber], column, parent));
  }
  if (column.usage & kUsedInCondition || !parent.groupBy.empty() || parent.having) return false;
  // INSERT would store what IFNULL chooses as it is, and no longer as the column shows it.
  if (v.root.type == DAM_INSERT && !resultsOfChoice(item).empty()) return false;
  bool hasColumn = false;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(&item)) {
    if (exp->caseExp || exp->holds(SqlValType::kInterval) || (exp->call && !exp->call->constant))
      return false;
    hasColumn |= exp->column() != nullptr;
  }
  return hasColumn;
}

// The number of nodes that `exp` has once the merged tables below it have put their select items in
// the place of their columns. `a + a` over a table that selects `a + a` has seven.
size_t mergedSize(SqlValExp& exp) {
  size_t size = 0;
  for (const SqlValExp* node : nodesOf<SqlValExp>(&exp)) {
    const SqlColNode* column = node->column();
    const bool replaced = column && column->table && column->table->flags & kTableMerged;
    size += replaced ? mergedSize(*column->table->query->selectList[column->columnNumber]) : 1;
  }
  return size;
}

bool isTooLargeToMerge(SqlStmtNode& query) {
  return query.selectList.find([](SqlValExp* item) {
    return mergedSize(*item) > kMaxMergedNodes;
  }) || rebuildTableList(query.tables).size() > kMaxClauseLength ||
         rebuildLogicExpression(query.where).size() > kMaxClauseLength;
}

// Why the table can't be merged, in the words of the trace; null if it can. Most reasons are that
// the result could differ. Where one test has several texts, they only tell the trace more.
const char* obstacleToMerging(const Validation& v, const SqlTableNode& table, SqlStmtNode& parent) {
  SqlStmtNode& query = *table.query;
  if (parent.type != DAM_SELECT || (v.root.type != DAM_SELECT && v.root.type != DAM_INSERT)) {
    return "Query is not a SELECT query";
  }
  if (query.distinct) return "Subquery has DISTINCT quantifier";
  if (!query.groupBy.empty() || query.having) {
    return parent.tables.size() > 1 ? "Subquery has GROUP BY and parent query is a JOIN"
                                    : "Subquery has GROUP BY";
  }
  const bool parentAggregates = hasSetFunction(&parent.selectList);
  if (hasSetFunction(&query.selectList)) {
    return parent.tables.size() > 1 ? "Subquery has set functions and parent query is a JOIN"
           : parent.where     ? "Subquery has set functions and parent query has search condition"
           : parentAggregates ? "Subquery and parent query have set functions"
                              : "Subquery has set functions";
  }
  if (query.nextUnion) {
    return parentAggregates || parent.distinct
               ? "Subquery has Union and parent query has set functions/Distinct clause"
               : "Subquery has Union";
  }
  if (query.top != kNotSet) return "Subquery has TOP";
  if (query.type != DAM_SELECT || query.tables.empty())
    return "Subquery is not a plain query on tables";
  if (hasJoinSyntax(parent)) return "Parent query has Outer Joins";
  if (hasJoinSyntax(query) && parent.tables.size() > 1)
    return "Subquery has Outer Joins and parent query is a join";
  for (const SqlColNode* column : table.columns) {
    if (column->usage &&
        !isSubstitutable(v, *query.selectList[column->columnNumber], *column, parent)) {
      return "Subquery has expressions that the parent query cannot take";
    }
  }
  return isTooLargeToMerge(query) ? "Subquery is too large" : nullptr;
}

// What the mode, the hints and the settings wish.
bool isMergingWanted(const Validation& v, const SqlTableNode& table) {
  auto decided = [](const char* by, bool wanted) {
    TRACE(TM_INFORMATION, "dam_check_tablequery()%s. %s.", by,
          wanted ? "Marking it for Transform" : "Cannot be transformed");
    return wanted;
  };
  const SqlEngineConfig& config = v.connection.settings().config;
  if (v.passThrough) return decided("Pass Through query mode", false);
  if (table.flags & kTableView && config.viewTransform != kSettingNotSet) {
    TRACE(TM_INFORMATION,
          "dam_check_view_to_tablequery()Configuration for view to subquery transform is set. %s.",
          config.viewTransform ? "Marking it for Transform" : "Cannot be transformed");
    // A view that is not treated as a subquery is one to be replaced by its text.
    if (!config.viewTransform) return true;
  }
  constexpr const char* kByComment = "Comment for subquery transform is set";
  if (hasCommentHint(v.root, "LF_SubQueryTransform=0")) return decided(kByComment, false);
  if (hasCommentHint(v.root, "LF_SubQueryTransform=1")) return decided(kByComment, true);
  return config.subqueryTransform == kSettingNotSet ||
         decided("Configuration for subquery transform is set", config.subqueryTransform);
}

void translateTableQueryToView(Validation& v, SqlTableNode& table) {
  TRACE(TM_INFORMATION | TM_CALL, "dam_translate_tablequery_to_view() called.");
  table.flags |= kTableMerged;
  table.alias = table.visibleName();
  table.name = generatedName(v);
  TRACE(TM_INFORMATION, "Table:%ls(%ls) will be merged into its query.", table.name, table.alias);
}

}  // namespace

void validateTableHeader(Validation& v, const Scope& scope, SqlTableNode& table) {
  if (table.query) {
    // A derived table can't use the columns of any query around it. It gets the scope outside this
    // statement only so that a qualifier which names a table there is known for what it is.
    prepareTableQueryBeforeExecution(v, table, scope.outer);
    // Without an alias it goes by the name of its own first table.
    if (table.alias.empty()) {
      const SqlTableNode* first = findTableByNumber(0, table.query->tables);
      table.alias = !first                        ? generatedName(v)
                    : first->flags & kTableMerged ? first->alias
                                                  : first->name;
    }
    table.name = table.alias;
    return;
  }
  getTableSchemaInfo(v, table, false);
  if (!(table.flags & kTableView)) return;
  if ((table.functionSupport | v.connection.provider.functionSupport) & kSupportQueryView) {
    TRACE(TM_INFORMATION,
          "dam_check_view_to_tablequery()Views will be supported by IP. View cannot be translated "
          "to subquery.");
    TRACE(TM_INFORMATION, "dam_validate_tbl_hdr() View will not be translated as table subquery.");
    return;
  }
  TRACE(TM_INFORMATION, "dam_validate_tbl_hdr() View will be translated as table subquery.");
  translateViewToTableQuery(v, table);
}

void chooseMergedTables(Validation& v, SqlStmtNode& stmt) {
  for (SqlTableNode* table : stmt.tables) {
    if (!table->query) continue;
    if (!v.root.viewsReplaced && isMergingWanted(v, *table)) {
      const char* obstacle = obstacleToMerging(v, *table, stmt);
      if (!obstacle) {
        translateTableQueryToView(v, *table);
        continue;
      }
      TRACE(TM_INFORMATION, "dam_check_tablequery()%s. Cannot be transformed.", obstacle);
    }
    TRACE(TM_INFORMATION, "dam_validate_tbl_hdr() Table subquery will be pre-executed.");
  }
}

void tryToRead(DamStmt& statement, std::u16string_view viewQuery) {
  XmTree& tree = *statement.queryTree;
  const std::u16string text = u"SELECT * FROM ( " + std::u16string(viewQuery) + u" ) AS \"SQT\"";
  SqlStmtNode* reading = parseGenerated(&statement, tree, text);
  transformStatementSyntax(statement, *reading);
  validateStatement(statement, tree, *reading);
}

void validateCreateView(Validation& v, SqlStmtNode& stmt) {
  SqlStmtNode& query = *stmt.source;
  const SqlTableNode& view = *stmt.tables.front();
  validateSingleStatement(v, query);
  const bool keptByEngine = !(v.connection.provider.functionSupport & kSupportCreateView);
  if (keptByEngine) {
    if (!v.connection.properties.viewsInEngine) refuse(Message::CreateViewNotSupported, "NO VIEWS");
    if (isInSchema(v, view)) fail(Message::ViewExists, view.name);
  }
  if (!stmt.insertColumns.empty() && stmt.insertColumns.size() != query.resultColumnCount) {
    fail(Message::DerivedTableDegree);
  }
  // A marker would have no value when the view is read.
  if (query.type != DAM_SELECT || (keptByEngine && stmt.paramCount > 0)) {
    failWithText(Message::DerivedTableDegree,
                 "Unsupported View Definition. Only SELECT queries are supported");
  }
}

}  // namespace engine
