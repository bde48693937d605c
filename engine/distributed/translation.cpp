/*
 * Has the coordinator restate a validated statement, parses and plans what comes back, and checks
 * it against the original. planStatement leads back into planTranslation, so
 * connection.schemaFunction tells the two passes apart: while it is schema_translated, the tree is
 * only adjusted, and false lets its planning go on. The definition of a view takes a shorter path:
 * ViewQuery parses and validates it under schema_view, and translatedViewQuery names its items
 * after the view's columns before the same translator restates it.
 */
#include "engine/distributed/translation.h"

#include <set>

#include "engine/base/trace.h"
#include "engine/distributed/target.h"
#include "engine/eval/comparison.h"
#include "engine/parse/parse.h"
#include "engine/plan/planner.h"
#include "engine/tree/factory.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/walk.h"
#include "engine/validate/validate.h"
#include "platform/scoped_value.h"
#include "platform/text.h"

namespace engine {
namespace {

std::u16string translatedText(SqlStmtNode& query) {
  std::u16string text =
      DistributedConnection::of(*query.hstmt).coordinator().query_translator(query);
  TRACE(TM_INFORMATION,
        "damdqp_prepare_stmt() IP query_translator() finished processing. Return status=%d.", 0);
  TRACE(TM_INFORMATION, "Translated query Length:[%d]", text.size());
  return text;
}

// The nodes go into statement.queryTree, which must be set before the call. Whatever Failure the
// parser throws is replaced by one general syntax error.
SqlStmtNode* parsed(DamStmt& statement, std::u16string_view text) {
  try {
    return parseGenerated(&statement, *statement.queryTree, text);
  } catch (const Failure&) {
    failWithText(Message::General, "Syntax Error in the SQL statement.");
  }
}

// A data source of our own has no transactions, so what it can do by itself must be one text. With
// VALUES that is so anyway. Empty for all else.
std::u16string wholeText(DamStmt& statement, SqlStmtNode& change) {
  const bool reads = change.type == DAM_INSERT
                         ? change.source->isQuery()
                         : change.type == DAM_UPDATE || change.type == DAM_DELETE;
  if (!reads) return {};
  const std::u16string& database = change.tables.front()->location->database;
  const DamDqpDatabase& connected =
      DistributedConnection::of(statement).connectedDatabase(database);
  const DatabaseSettings& settings = connected.settings;
  // The names lose their qualifier and owner below, so a source that is set to use either cannot
  // be given this text.
  if (!connected.provider->dialect().isOurs || settings.bUseTableQualifier ||
      settings.bUseTableOwner)
    return {};
  // USER() and NOW() would answer as that source's.
  const auto isOfConnection = [](const SqlScalarCall* call) { return call->arguments.empty(); };
  if (std::ranges::any_of(nodesOf<SqlScalarCall>(&change), isOfConnection)) return {};
  // Its DECIMAL is a NUMERIC here, and its LONGVARCHAR can be compared.
  const auto isConverted = [](const SqlColNode* column) {
    return column->traits & kColumnIsConverted;
  };
  if (std::ranges::any_of(nodesOf<SqlColNode>(&change), isConverted)) return {};
  // A view counts whether its query has been put in already or its table is still marked as one.
  // Either way the user's text would name the view, so the validated tree is used instead.
  bool hasViews = change.viewsReplaced;
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(&change)) {
    hasViews |= table->flags & kTableView;
    if (table->location &&
        (table->location->database != database || table->columns.find(isTranslated)))
      return {};
  }
  // As it was written, it has its lists. Validation makes an OR of each, which takes longer.
  XmTree memory;
  // With views this is the global tree itself, and the loops below blank names in it for good. The
  // translator must therefore have had it before, and planTranslation reads no table names from it
  // afterwards. Without views it is a fresh parse whose nodes belong to `memory`, so the text has
  // to be rebuilt before the function returns.
  SqlStmtNode& written =
      hasViews ? change : *parseStatement(nullptr, memory, std::u16string(statement.text));
  const auto takeDatabaseFrom = [](SqlTableNode* table) {
    if (table) table->qualifier = table->owner = u"";
  };
  std::ranges::for_each(nodesOf<SqlTableNode>(&written), takeDatabaseFrom);
  for (const SqlColNode* column : nodesOf<SqlColNode>(&written))
    takeDatabaseFrom(column->qualifier);
  std::u16string text = rebuildForOthers(written, hasViews);
  constexpr size_t kUsualLimit = 32'768;
  // A text of exactly 32,768 UTF-16 units still goes; with one more, the change has no whole text.
  return text.size() > kUsualLimit ? u"" : text;
}

std::set<int> markersOf(SqlStmtNode& query) {
  std::set<int> numbers;
  for (const SqlValNode* value : nodesOf<SqlValNode>(&query)) {
    if (value->type == SqlValType::kParam) numbers.insert(value->param.number);
  }
  return numbers;
}

void checkTranslatedQuery(SqlStmtNode& global, SqlStmtNode& translated) {
  TRACE(TM_CALL, "damdqp_check_translated_query() called.");
  const auto refuse = [](const std::string& text) { failWithText(Message::General, text); };
  if (global.resultColumnCount != translated.resultColumnCount) {
    refuse(
        "The number of result columns of the translated distributed query do not match the global "
        "query.");
  }
  const auto typeOf = [](const SqlValExp* item) { return item->describedType().code; };
  // Only the type codes are compared, place by place; names and lengths may differ. An INTEGER
  // where the global query has a VARCHAR is refused.
  if (!std::ranges::equal(global.selectList, translated.selectList, {}, typeOf, typeOf)) {
    refuse(
        "The type of the result columns of the translated distributed query and the global query "
        "do not match.");
  }
  TRACE(TM_INFORMATION, "Global query has:%d parameters. Translated query has %d parameters",
        global.paramCount, translated.paramCount);
  const std::set<int> markers = markersOf(translated);
  for (const int number : markersOf(global)) {
    if (!markers.contains(number))
      refuse(formatted("Parameter:%d is not mapped in the translated query.", number));
  }
  // Numbers from paramCount on are extra. With a paramCount of 2 and the markers {0, 1, 2},
  // lower_bound stops at 2 and the query is refused; with {0, 1} it reaches the end.
  if (const auto extra = markers.lower_bound(global.paramCount); extra != markers.end())
    refuse(formatted("Translated query contains additional parameter:%d.", *extra));
  // The translation may use a marker more than once, which the sets above don't show. Its own
  // count is therefore never compared, only replaced by that of the global query.
  translated.paramCount = global.paramCount;
}

// Beside a translated column, a call without arguments stands for its name.
void nameCallsBesideCodes(XmTree& tree, SqlCond& cond) {
  const SqlColNode* column = cond.left->column();
  if (!isTranslated(column) || cond.left->setFunctions) return;
  TRACE(
      TM_INFORMATION,
      "damdqp_translate_literal() Search condition found on column:<%s> with translation enabled.",
      column->name);
  for (SqlValExp* operand : {cond.right, cond.third}) {
    if (!operand) continue;
    if (!operand->call || !operand->call->arguments.empty()) {
      if (isConstant(*operand) && !operand->query() && !operand->holds(SqlValType::kParam)) {
        TRACE(TM_INFORMATION,
              "damdqp_translate_value() Search condition on translated column:<%s> refers to "
              "literal expression.",
              column->name);
      }
      continue;
    }
    TRACE(TM_INFORMATION,
          "damdqp_translate_value() Search condition on translated column:<%s> refers to scalar "
          "function.",
          column->name);
    *operand = *makeValueExpression(tree, Value::ofText(operand->call->name));
    // The new node has overwritten the whole operand, class and types included, so they are set
    // again. A condition `CODE = OPEN()` ends up comparing with the VARCHAR constant 'OPEN'.
    operand->evalClass = EvalClass::kConstant;
    operand->operandType = operand->resultType.code = SQL_VARCHAR;
  }
}

}  // namespace

bool planTranslation(DamStmt& statement) {
  SqlStmtNode& global = *statement.query;
  const auto isRemote = [](const SqlTableNode* table) { return table->location; };
  if (global.type == DAM_CREATE_VIEW ||
      std::ranges::none_of(nodesOf<SqlTableNode>(&global), isRemote)) {
    TRACE(TM_INFORMATION, "sqldrv_prepare_stmt() Processing constant query in normal mode");
    return false;
  }
  DistributedConnection& connection = DistributedConnection::of(statement);
  // planStatement below comes back here with the translation, which is then planned as it is.
  if (connection.schemaFunction == &DamDqpIpInterface::schema_translated) {
    for (SqlCond* cond : nodesOf<SqlCond>(&global))
      nameCallsBesideCodes(*statement.queryTree, *cond);
    for (SqlColNode* column : connection.columnsWithLooseValues(global))
      column->operatorSupport &= ~kOpEqual;
    return false;
  }
  TRACE(TM_CALL, "damdqp_prepare_stmt() called. giMaxTranslatedQueryLen=%d",
        maxTranslatedQueryLength(statement.connection));
  const bool translates = statement.connection.properties.translationMode;
  // Without translationMode the statement's own text is taken, yet it is parsed, planned and
  // checked as a second tree just the same.
  const std::u16string text = translates ? translatedText(global) : statement.text;
  TRACE(TM_INFORMATION,
        translates ? "Translated query:[%ls]" : "DQP> Default Translated query: %ls", text);

  // This must stand before planStatement: it makes the inner call return early instead of
  // translating the translation again. The end of the scope puts the former function back, also
  // after a failure.
  const platform::ScopedValue lookup(connection.schemaFunction,
                                     &DamDqpIpInterface::schema_translated);
  statement.query = parsed(statement, text);
  statement.query->comments = global.comments;
  statement.wholeText = wholeText(statement, global);
  // A rebuilt text has had its views put in.
  statement.query->viewsReplaced = text != statement.text;
  statement.query->insertsInOrder = global.insertsInOrder;
  planStatement(statement);
  checkTranslatedQuery(global, *statement.query);
  return true;
}

// tree_ is declared ahead of statement_ because the statement is built on it. If schema_view is
// already in force, another view is just being validated and this one is nested in it, which is
// refused.
ViewQuery::ViewQuery(DamConn& connection, std::u16string_view view, std::u16string text)
    : statement_(connection, tree_) {
  DistributedConnection& distributed = DistributedConnection::of(statement_);
  if (distributed.schemaFunction == &DamDqpIpInterface::schema_view)
    failWithText(Message::FreeText, "Nested view definitions are not supported");
  TRACE(TM_INFORMATION, "View query Length:[%d]", text.size());
  TRACE(TM_INFORMATION, "View query:[%ls]", text);
  statement_.queryTree = &tree_;
  statement_.text = std::move(text);
  statement_.translatesView = true;

  const platform::ScopedValue lookup(distributed.schemaFunction, &DamDqpIpInterface::schema_view);
  ErrorList& errors = currentErrors();
  // Errors from this place on are the view's; those before it were there already and must survive.
  const size_t known = errors.size();
  const bool valid = succeeds([&] {
    SqlStmtNode& query = *(statement_.query = parsed(statement_, statement_.text));
    if (query.type != DAM_SELECT || query.paramCount > 0)
      failWithText(Message::General, "Only SELECT queries without markers are supported");
    setParent(&query, nullptr);
    transformStatementSyntax(statement_, query);
    validateStatement(statement_, tree_, query);
  });
  if (valid) return;
  // A cancel or a time-out is no fault of the view's.
  if (connection.describedFor && connection.describedFor->isAskedToStop()) throw Failure{};
  std::string message = formatted("Invalid definition for View:<%ls>.", view);
  // With two errors known and two added, errors[2] is the first new one. Its text ends the
  // message, which must be composed before the list is cut back to two.
  if (errors.size() > known) message += " " + errors[known].text;
  errors.resize(known);
  failWithText(Message::General, message);
}

std::u16string translatedViewQuery(DamStmt& statement, const SqlTableNode& view) {
  TRACE(TM_CALL, "damdqp_translate_view_query() called.");
  DamDqpIpInterface& coordinator = DistributedConnection::of(statement).coordinator();
  std::u16string definition = coordinator.view_translator(QualifiedName::of(view));
  TRACE(TM_INFORMATION,
        "damdqp_set_view_info() IP view_translator() finished processing. Return status=%d.",
        DAM_SUCCESS);
  // `items` refers into this object, so it has to live until the translator is done.
  const ViewQuery query(statement.connection, view.name, std::move(definition));
  const SqlValExpList& items = query.node().selectList;
  if (items.size() != view.columns.size()) {
    failWithText(Message::General,
                 formatted("ColumnCount:%d of table:%s does not match with select list count:%d",
                           view.columns.size(), view.name, items.size()));
  }
  // The names are given before the translation, so that the translator sees the view's own. The
  // counts have been found equal, so one index serves both lists.
  for (int i = 0; i < items.size(); ++i) items[i]->name = view.columns[i]->name;
  std::u16string text = translatedText(query.node());
  TRACE(TM_INFORMATION, "Translated View query:[%ls]", text);
  return text;
}

size_t maxTranslatedQueryLength(const DamConn& connection) {
  return connection.settings().config.translatedQueryMaxSize;
}

// A text just as long as the limit passes. The length is counted in UTF-16 units, not in bytes.
void requireWithinLimit(const DamConn& connection, std::u16string_view text) {
  const size_t limit = maxTranslatedQueryLength(connection);
  if (text.size() > limit) fail(Message::TranslatedQueryTooLong, limit);
}

}  // namespace engine
