// The entry of validation, and the statements other than SELECT: INSERT, UPDATE, DELETE, CALL, the
// rows of VALUES, and the limits on definitions.
#include "engine/base/strings.h"
#include "engine/catalog/column_defaults.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/stored_forms.h"
#include "engine/tree/copy.h"
#include "engine/tree/type_names.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

SqlTableNode& bindTarget(Validation& v, Scope& scope) {
  SqlTableNode& table = *scope.stmt.tables.front();
  table.number = table.processOrder = 0;
  getTableSchemaInfo(v, table, scope.stmt.type != DAM_DELETE);
  if (scope.stmt.type != DAM_INSERT) bindIndexColumns(v, table);
  scope.tables = {&table};
  return table;
}

void bindTargetColumn(Validation& v, const Scope& scope, SqlColNode& column, int position) {
  if (!validateColumn(v, scope, column, kUsedInResult)) fail(Message::ColumnNotFound, column.name);
  column.resultPosition = position;
}

// SET pay = CASE WHEN id = 1 THEN 5 ELSE pay END stores in each row what SET pay = 5 or SET pay =
// pay would: what CASE, DECODE or IFNULL chooses goes to the column as it is. In the type of the
// choice, DECODE(id, 1, 5, pay) would lose its cents, and 00501 its zeros beside a number. And a
// number goes into a column of decimals or text with the digits that were written.
void storeAsGiven(XmTree& tree, const SqlColNode& column, SqlValExp& exp) {
  if (exp.setFunctions) return;
  keepDigitsFor(typeOfColumn(column), exp);
  if (exp.holds(SqlValType::kLiteral)) {
    Arena arena;
    Value& value = exp.value->value;
    const XoType type = typeStoredIn(column, value.type);
    if (isNumber(value.type)) value = copyValue(asWritten(exp, value, type, arena), tree);
    return;
  }
  const std::vector<SqlValExp*> results = resultsOfChoice(exp);
  if (results.empty()) return;
  // Decimals have the places of the choice, as they are shown.
  const auto isExact = [](const SqlValExp* result) {
    return (isInteger(result->resultType.code) || result->isExact) &&
           !result->holds(SqlValType::kParam);
  };
  if (isDecimal(exp.resultType.code) && std::ranges::all_of(results, isExact)) return;
  bool differ = false;
  for (SqlValExp* result : results) {
    storeAsGiven(tree, column, *result);
    differ |= result->resultType.code != exp.resultType.code;
  }
  exp.isExact = false;  // each result is finished in its own type
  if (exp.caseExp) exp.caseExp->isStored = true;
  if (exp.call) exp.call->resultType = XO_TYPE_ANY;
  // DISTINCT compares all values in one type, and another database stores or gives them in one.
  if (differ && !isText(exp.resultType.code) && !isLoose(column)) exp.resultType = column.type;
}

// The same for what a query gives. A group has the type by which its rows were put together, and a
// UNION that of all its members.
void storeItem(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& column) {
  storeSelected(v, query, place, column);
  if (query.groupBy.empty() && !query.nextUnion)
    storeAsGiven(v.tree, column, *query.selectList[place]);
}

void describeStoredMarker(SqlParam& marker, const SqlColNode& column) {
  if (!isLoose(column)) return describeMarker(marker, column.type);
  // Many programs convert a value to the type that they are told, and any fits into a text.
  constexpr int kRoom = 65535;
  describeMarker(marker, {.code = SQL_VARCHAR, .length = kRoom, .precision = kRoom, .nullable = 1},
                 LFDS_PARAM_ANY_VALUE);
}

void validateTableStatement(Validation& v, const Scope& scope) {
  for (SqlUpdateSetList* row : scope.stmt.rows) {
    for (SqlUpdateSet* item : *row) {
      SqlValExp& value = *item->value;
      validateExpression(v, scope, value, Place::kValues);
      if (!v.passThrough && value.call && !value.call->function)
        refuseCall(*value.call, Message::UnsupportedFunction);
    }
  }
}

// Whether every row of VALUES has NULL at this position: all that a pseudo column may be given.
bool isInsertValueNull(const SqlStmtNode& source, int position) {
  return source.type == DAM_TABLE && !source.rows.find([&](SqlUpdateSetList* row) {
    return position >= row->size() || !(*row)[position]->value->holds(SqlValType::kNull);
  });
}

// Binds the columns that the INSERT names. Without a list, all but the pseudo columns are meant.
void bindInsertColumns(Validation& v, const Scope& scope, SqlTableNode& table) {
  SqlColList& targets = scope.stmt.insertColumns;
  for (int i = 0; i < targets.size(); ++i) {
    bindTargetColumn(v, scope, *targets[i], i);
    for (int earlier = 0; earlier < i; ++earlier) {
      if (targets[earlier]->columnNumber == targets[i]->columnNumber)
        failWithText(Message::General,
                     formatted("Column <%ls> is named more than once.", targets[i]->name));
    }
    if (targets[i]->isPseudo() && !isInsertValueNull(*scope.stmt.source, i)) {
      fail(Message::PseudoColumnAsTarget, targets[i]->name);
    }
  }
  if (!targets.empty()) return;
  scope.stmt.insertsInOrder = true;
  for (SqlColNode* column : table.columns) {
    if (column->isPseudo()) continue;
    column->usage = kUsedInResult;
    column->resultPosition = targets.size();
    targets.append(v.tree, v.tree.make<SqlColNode>(*column));
  }
}

// A column that is left out must be able to do without a value.
void requireValuesForNotNull(const Validation& v, const SqlTableNode& table) {
  for (const SqlColNode* column : table.columns) {
    const bool isFilledIn =
        column->traits & DAM_COLUMN_HAS_DEFAULT ||
        (v.connection.usesBuiltInStore() && hasDefault(column->userData, column->type.code));
    if (!(column->usage & kUsedInResult) && !column->type.nullable && !column->isPseudo() &&
        !isFilledIn) {
      fail(Message::MissingValueForNotNull, column->name);
    }
  }
}

void validateInsertStatement(Validation& v, Scope& scope) {
  SqlStmtNode& source = *scope.stmt.source;
  const SqlColList& targets = scope.stmt.insertColumns;
  validateSingleStatement(v, source);
  SqlTableNode& table = bindTarget(v, scope);
  bindInsertColumns(v, scope, table);
  if (source.isQuery() && source.resultColumnCount != targets.size())
    fail(Message::InsertListMismatch);
  if (source.isQuery())
    for (int i = 0; i < targets.size(); ++i) storeItem(v, source, i, *targets[i]);
  for (SqlUpdateSetList* row : source.rows) {
    if (row->size() != targets.size()) fail(Message::InsertListMismatch);
    for (int i = 0; i < targets.size(); ++i) {
      SqlUpdateSet& item = *(*row)[i];
      item.column = targets[i];
      if (item.value->holds(SqlValType::kParam))
        describeStoredMarker(item.value->value->param, *item.column);
      if (isNumber(item.column->type.code)) takeSumAsNumber(v, *item.value);
    }
  }
  requireValuesForNotNull(v, table);
}

// In SET c = ? + 1 the marker has the type of c; as a function's argument it hasn't.
void setUpdateExpressionParameterInfo(SqlValExp& value, const SqlColNode& target) {
  std::vector<SqlValExp*> pending{&value};
  while (!pending.empty()) {
    SqlValExp& exp = *pending.back();
    pending.pop_back();
    if (exp.holds(SqlValType::kParam)) describeMarker(exp.value->param, target.type);
    if (exp.sharesType(target.type.code)) pending.insert(pending.end(), {exp.left, exp.right});
  }
}

// DELETE is an UPDATE without assignments.
void validateChange(Validation& v, Scope& scope) {
  bindTarget(v, scope);
  int position = 0;
  for (SqlUpdateSet* assignment : scope.stmt.setRow) {
    SqlColNode& target = *assignment->column;
    bindTargetColumn(v, scope, target, position++);
    if (target.isPseudo()) fail(Message::PseudoColumnAsTarget, target.name);
    SqlValExp& value = *assignment->value;
    if (value.holds(SqlValType::kParam))
      describeStoredMarker(value.value->param, target);
    else
      setUpdateExpressionParameterInfo(value, target);
    validateExpression(v, scope, value, Place::kSetValue);
    if (isNumber(target.type.code)) takeSumAsNumber(v, value);
    if (value.query() && !value.negated) storeItem(v, *value.query(), 0, target);
  }
  validateCondition(v, scope, scope.stmt.where, Place::kWhere);
}

void numberResultColumns(SqlStmtNode& call) {
  call.resultColumnCount = 0;
  for (SqlColNode* column : call.procedure->columns) {
    if (column->columnType != kProcResultColumn) continue;
    column->tableNumber = 0;
    column->usage = kUsedInResult;
    column->columnNumber = call.resultColumnCount++;
  }
}

void validateProcedureStatement(Validation& v, const Scope& scope) {
  SqlStmtNode& call = scope.stmt;
  SqlProcCall& procedure = *call.procedure;
  validateProcedureHeader(v, procedure);
  std::vector<SqlColNode*> parameters;
  for (SqlColNode* column : procedure.columns) {
    if (column->columnType == kProcInput || column->columnType == kProcOutput)
      parameters.push_back(column);
  }
  if (call.setRow.size() != std::ssize(parameters)) {
    fail(Message::WrongParameterCount, call.setRow.size(), parameters.size());
  }
  const SqlColNode* returned =
      procedure.columns.find([](SqlColNode* c) { return c->columnType == kProcReturnValue; });
  if (procedure.returnValue) {
    if (!returned) fail(Message::NoReturnValue);
    describeMarker(procedure.returnValue->param, returned->type, kProcReturnValue);
  }
  procedure.ignoreReturnValue = returned && !procedure.returnValue;
  for (int i = 0; i < call.setRow.size(); ++i) {
    SqlUpdateSet& argument = *call.setRow[i];
    argument.column = copyTree(v.tree, parameters[i]);
    if (argument.value->holds(SqlValType::kParam)) {
      describeMarker(argument.value->value->param, parameters[i]->type, parameters[i]->columnType);
    }
    validateExpression(v, scope, *argument.value, Place::kValues);
  }
  numberResultColumns(call);
}

void validateOwnClauses(Validation& v, Scope& scope) {
  switch (scope.stmt.type) {
    case DAM_SELECT:
    case DAM_SELECT_FOR_UPDATE: return validateSelectStatement(v, scope);
    case DAM_INSERT: return validateInsertStatement(v, scope);
    case DAM_UPDATE:
    case DAM_DELETE: return validateChange(v, scope);
    case DAM_TABLE: return validateTableStatement(v, scope);
    case DAM_CALL: return validateProcedureStatement(v, scope);
    case DAM_CREATE_VIEW: return validateCreateView(v, scope.stmt);
    default: fail(Message::UnsupportedStatementType, "dam_validate_single_stmt", scope.stmt.type);
  }
}

void checkLimit(size_t amount, int limit, Message message) {
  if (limit > 0 && amount > static_cast<size_t>(limit))
    failUnder(Message::FreeText, message, limit);
}

}  // namespace

Validation::Validation(DamStmt& hstmt, XmTree& tree, SqlStmtNode& root)
    : hstmt(hstmt),
      connection(hstmt.connection),
      tree(tree),
      root(root),
      passThrough(isPassThroughMode(hstmt)),
      providerComputes(isPassThroughPostProcessing(hstmt)) {}

void validateSingleStatement(Validation& v, SqlStmtNode& stmt, const Scope* outer,
                             bool mayUseOuter) {
  Scope first{stmt, outer, mayUseOuter};
  uint32_t correlated = 0;
  for (SqlStmtNode* member = &stmt; member; member = member->nextUnion) {
    Scope later{*member, outer, mayUseOuter};
    member->hstmt = &v.hstmt;
    validateOwnClauses(v, member == &stmt ? first : later);
    correlated |= member->flags & kStmtCorrelated;
  }
  // The rest needs ORDER BY bound, and a UNION is correlated as a whole if any member is.
  if (stmt.isQuery()) validateUnionAndOrder(v, first);
  for (SqlStmtNode* member = &stmt; member; member = member->nextUnion) {
    member->flags |= correlated;
    if (member->isQuery()) validateGrouping(v, *member);
    if (member->type != DAM_TABLE && !v.root.viewsReplaced)
      checkStatementAuthority(v.hstmt, *member);
    chooseMergedTables(v, *member);
    member->validated = true;
  }
}

void validateStatement(DamStmt& hstmt, XmTree& tree, SqlStmtNode& root) {
  TRACE(TM_CALL, "dam_validate_stmt() called.");
  const TypeNameScope names(hstmt.connection.provider.entries.map_system_table_lf_types);
  Validation v(hstmt, tree, root);
  validateSingleStatement(v, root);
  setParent(&root, root.parent);
  for (const SqlUpdateSet* item : nodesOf<SqlUpdateSet>(&root))
    if (item->column) storeAsGiven(tree, *item->column, *item->value);
  if (v.connection.distribution) requireClearMeaning(root);
}

void checkStatementAuthority(DamStmt& hstmt, SqlStmtNode& stmt) {
  if (hstmt.connection.provider.functionSupport & kSupportPrivileges) {
    callProviderAuthority(hstmt, stmt, stmt.type);
  }
}

void validateDdl(DamStmt& hstmt, SqlStmtNode& stmt) {
  TRACE(TM_CALL, "dam_validate_ddl() called.");
  const ConnectionProperties& limits = hstmt.connection.properties;
  if (stmt.type == DAM_CREATE_INDEX) {
    checkLimit(stmt.ddl->stats.size(), limits.maxColumnsInIndex, Message::ColumnsInIndexLimit);
  }
  if (stmt.type != DAM_CREATE_TABLE) return;
  checkLimit(stmt.tables.front()->name.size(), limits.maxTableNameLength, Message::TableNameLimit);
  checkLimit(stmt.ddl->columns.size(), limits.maxColumnsInTable, Message::ColumnsInTableLimit);
  for (const DamColumnObjW& column : objectsOf<DamColumnObjW>(stmt.ddl->columns)) {
    checkLimit(DAMOBJ_TEXT_OF(column, column_name).size(), limits.maxColumnNameLength,
               Message::ColumnNameLimit);
  }
}

void describeNextResultSet(DamStmt& hstmt, XmTree& tree, SqlStmtNode& call) {
  TRACE(TM_CALL, "dam_get_proc_dynamic_info() called.");
  const TypeNameScope names(hstmt.connection.provider.entries.map_system_table_lf_types);
  if (hstmt.connection.properties.dynamicSchema) reloadResultColumns(hstmt, tree, call);
  numberResultColumns(call);
  if (call.resultColumnCount == 0) fail(Message::NoProcedureResultColumn);
}

}  // namespace engine
