// SELECT, clause by clause: FROM, WHERE, the order of the join, the select list, GROUP BY, HAVING
// and ON for each member of a UNION; then the members' common types, and ORDER BY.
#include <map>
#include <tuple>

#include "engine/base/strings.h"
#include "engine/tree/copy.h"
#include "engine/tree/print.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

// A coordinator can name the column of a view in its user data, as in "0:name:more".
std::u16string_view nameInUserData(const SqlColNode& column) {
  const size_t colon = column.userData.find(':');
  if (!column.table->location || colon == column.userData.npos) return {};
  const std::u16string_view rest = column.userData.substr(colon + 1);
  return rest.substr(0, rest.find(':'));
}

const SqlColNode* starOf(const SqlValExp& item) {
  return item.column() && item.column()->isStar() ? item.column() : nullptr;
}

// A second table of a name could not be meant by it, and would be joined with every row.
void checkTableNames(const SqlTableList& tables) {
  const auto nameOf = [](const SqlTableNode& table) {
    return std::u16string_view(table.visibleName());
  };
  for (const SqlTableNode* table : tables) {
    for (const SqlTableNode* other : tables) {
      if (other == table) break;
      const bool haveAliases = !table->alias.empty() || !other->alias.empty();
      if (nameOf(*table).empty() || !sameName(nameOf(*table), nameOf(*other)) ||
          !(haveAliases || haveSameSchema(*table, *other))) {
        continue;
      }
      failWithState("42000", formatted("Two tables go by the name %ls. Give one of them an "
                                       "alias of its own.",
                                       nameOf(*table)));
    }
  }
}

void bindTables(Validation& v, Scope& scope) {
  SqlStmtNode& stmt = scope.stmt;
  if (v.viewDepth == 0 && !v.root.viewsReplaced) checkTableNames(stmt.tables);
  int number = 0;
  for (SqlTableNode* table : stmt.tables) {
    table->number = number++;
    validateTableHeader(v, scope, *table);
    if (!v.passThrough &&
        (table->joinType == SqlJoinType::kRight || table->joinType == SqlJoinType::kFull)) {
      const char* const type = table->joinType == SqlJoinType::kRight ? "RIGHT" : "FULL";
      // A table that is joined with a join in parentheses has moved behind that.
      const bool isNested = table->writtenPosition < stmt.tables.front()->writtenPosition;
      refuse(Message::OuterJoinNotSupported, isNested ? "NESTED JOIN" : formatted("%s JOIN", type),
             type);
    }
  }
  const int limit = v.connection.properties.maxTablesInSelect;
  if (limit > 0 && number > limit)
    failUnder(Message::FreeText, Message::TablesInSelectLimit, limit);
  scope.tables.assign(stmt.tables.begin(), stmt.tables.end());
  std::ranges::stable_sort(scope.tables, {}, &SqlTableNode::writtenPosition);

  // Before any single column is loaded on demand, so that * gives them in the schema's order.
  for (const SqlValExp* item : stmt.selectList) {
    if (!starOf(*item) || item->setFunctions) continue;
    for (SqlTableNode* table : tablesOfStar(scope, *item->column()))
      getDynamicColumnInfo(v, *table);
  }
  for (SqlTableNode* table : stmt.tables) bindIndexColumns(v, *table);
}

// ---- a.x = b.y (+)

const SqlColNode* markedColumn(const SqlValExp* exp) {
  return exp && exp->evalClass == EvalClass::kColumn && exp->column()->outerJoinMarker
             ? exp->column()
             : nullptr;
}

// Turned so that the marked column is on the right.
bool isOuterJoinCondition(SqlCond* cond) {
  if (!cond || cond->op != kOpEqual) return false;
  if (markedColumn(cond->left)) std::swap(cond->left, cond->right);
  return cond->left->evalClass == EvalClass::kColumn && !markedColumn(cond->left) &&
         markedColumn(cond->right) && cond->left->column()->table != cond->right->column()->table;
}

// The tables behind which others have to be read.
using Partners = std::map<const SqlTableNode*, const SqlTableNode*>;

// WHERE a.x = b.y (+) becomes LEFT JOIN b ON a.x = b.y. The leaf is taken out of WHERE by the
// caller.
void moveOuterJoinExpression(SqlLogicExp& leaf, Partners& partners) {
  SqlColNode& marked = *leaf.cond->right->column();
  SqlTableNode& table = *marked.table;
  if (table.joinCondition)
    fail(Message::SeveralOuterJoinConditions, "dam_move_outer_join_exp", table.name);
  marked.outerJoinMarker = false;
  table.joinCondition = &leaf;
  table.joinType = SqlJoinType::kLeft;
  for (SqlColNode* column : table.columns) column->type.nullable = 1;
  partners[&table] = leaf.cond->left->column()->table;
}

// Otherwise they keep their order. Of a circle, each ON but one is found to name a later table.
void placeBehindPartners(SqlTableList& tables, const Partners& partners) {
  std::vector<SqlTableNode*> waiting(tables.begin(), tables.end());
  for (SqlTableNode*& place : tables) {
    auto next = std::ranges::find_if(waiting, [&](const SqlTableNode* table) {
      const auto partner = partners.find(table);
      return partner == partners.end() || std::ranges::count(waiting, partner->second) == 0;
    });
    if (next == waiting.end()) next = waiting.begin();
    place = *next;
    waiting.erase(next);
  }
}

void rearrangeOuterJoinSearchExpression(XmTree& tree, SqlStmtNode& stmt) {
  const std::vector<SqlLogicExp*> conjuncts = chainOperands(stmt.where, SqlLogicType::kAnd);
  if (std::ranges::any_of(conjuncts, isOuterJoinCondition, &SqlLogicExp::cond)) {
    Partners partners;
    for (int i = 1; i < stmt.tables.size(); ++i)  // a LEFT JOIN stays behind the table before it
      if (stmt.tables[i]->joinCondition) partners[stmt.tables[i]] = stmt.tables[i - 1];
    stmt.where = nullptr;
    for (SqlLogicExp* conjunct : conjuncts) {
      if (isOuterJoinCondition(conjunct->cond)) {
        moveOuterJoinExpression(*conjunct, partners);
      } else {
        stmt.where = makeLogicExpression(tree, SqlLogicType::kAnd, stmt.where, conjunct);
      }
    }
    placeBehindPartners(stmt.tables, partners);
  }
  const auto columns = nodesOf<SqlColNode>(stmt.where, Reach::kOwnStatement);
  if (std::ranges::any_of(columns, &SqlColNode::outerJoinMarker)) refuseOuterJoinMarker();
}

// ---- The join

void reportJoinOrder(const SqlStmtNode& stmt) {
  TRACE(TM_INFORMATION | TM_CALL, "************* Join Order ********************.");
  TRACE(TM_INFORMATION, "Query will be procesed in the following order:");
  for (SqlTableNode* table : stmt.tables)
    TRACE(TM_INFORMATION, "Table:%ls(%ls)", table->name, table->alias);
  TRACE(TM_INFORMATION | TM_CALL, "************* End Join Order *****************.");
  if (verbose(kVerboseStatements)) {
    dumpText(
        "******************************************************\n\n"
        "Query will be procesed in the following order:\n");
    for (SqlTableNode* table : stmt.tables) dump("%s\n", printTable(table));
    dumpText("********** END *************\n");
  }
  if (stmt.tables.size() > 1 && verbose(kVerboseJoinOrderOnly)) {
    failWithText(Message::FreeText, "Join Order Debug mode. Query execution is aborted.");
  }
}

// ON is decided when its table is joined, so neither it nor its subqueries can name a later one.
void validateJoinCondition(Validation& v, const Scope& scope, const SqlTableNode& table) {
  validateCondition(v, scope, table.joinCondition, Place::kOn);
  for (const SqlColNode* column : nodesOf<SqlColNode>(table.joinCondition)) {
    const bool isOfJoin = column->table && std::ranges::count(scope.tables, column->table);
    if (isOfJoin && column->table->processOrder > table.processOrder)
      fail(Message::ColumnNotFound, column->name);
  }
}

// ---- The select list

SqlColNode* appendColumn(Validation& v, const Scope& scope, SqlTableNode& table,
                         SqlColNode& column) {
  SqlColNode* reference = makeColumn(v.tree, nullptr, column.name);
  if (scope.tables.size() > 1) {
    reference->qualifier = v.tree.make<SqlTableNode>();
    reference->qualifier->name = table.visibleName();
  }
  bindColumn(*reference, table, column, kUsedInResult);
  scope.stmt.selectList.append(v.tree, makeValueExpression(v.tree, reference));
  validateExpression(v, scope, *scope.stmt.selectList.back(), Place::kSelectList);
  return reference;
}

void expandAllColumns(Validation& v, const Scope& scope, const SqlColNode& star) {
  const int before = scope.stmt.selectList.size();
  for (SqlTableNode* table : tablesOfStar(scope, star)) {
    for (SqlColNode* column : table->columns) {
      if (!column->isPseudo() && column->elementText.empty() && !isReading(*column))
        appendColumn(v, scope, *table, *column);
    }
  }
  if (scope.stmt.selectList.size() == before) fail(Message::NoMatchingColumns);
}

// For COUNT(*): a provider gives a row only with some column in it.
void useFirstColumns(Validation& v, const Scope& scope) {
  for (SqlTableNode* table : scope.tables) {
    if (table->columns.empty()) getDynamicColumnInfo(v, *table);
    if (table->columns.empty()) fail(Message::NoColumnInformation, table->name);
    SqlColNode& first = *table->columns.front();
    if (!first.usage) first.isOnlyCounted = true;
    first.usage |= kUsedInResult;
  }
}

// Makes sure that the result has the columns of a unique index, for clients that update through it.
void makeResultSetUnique(Validation& v, const Scope& scope) {
  TRACE(TM_CALL, "dam_make_result_set_unique() called.");
  SqlStmtNode& stmt = scope.stmt;
  const char* obstacle = stmt.tables.size() != 1            ? "Join queries"
                         : stmt.nextUnion                   ? "Union queries"
                         : stmt.distinct                    ? "Queries with DISTINCT"
                         : !stmt.groupBy.empty()            ? "Queries with GROUP BY"
                         : hasSetFunction(&stmt.selectList) ? "Queries with Set Functions"
                                                            : nullptr;
  if (obstacle) {
    TRACE(TM_DETAIL, "dam_make_result_set_unique() %s will not be processed.", obstacle);
    return;
  }
  SqlTableNode& table = *stmt.tables.front();
  const SqlIndex* index = table.indexes.find([](SqlIndex* i) {
    return i->front()->type != DAM_INDEX_TABLE_STAT && !i->front()->nonUnique;
  });
  if (!index) {
    TRACE(TM_DETAIL, "dam_get_unique_index() Table does not have %s.",
          table.indexes.empty() ? "indexes" : "Unique index");
    return;
  }
  TRACE(TM_INFORMATION, "dam_make_result_set_unique() Using Index:%s to make Result Unique.",
        index->front()->name);
  for (const SqlIndexCol* key : *index) {
    const SqlValExp* item = stmt.selectList.find([&](SqlValExp* exp) {
      return exp->evalClass == EvalClass::kColumn &&
             exp->column()->columnNumber == key->columnNumber;
    });
    if (item) {
      item->column()->resultFlags |= kUniqueKeyColumn;
    } else {
      appendColumn(v, scope, table, *table.columns[key->columnNumber])->resultFlags =
          kAddedByEngine | kUniqueKeyColumn;
    }
  }
}

void validateSelectList(Validation& v, const Scope& scope) {
  SqlStmtNode& stmt = scope.stmt;
  for (SqlValExp* item : std::exchange(stmt.selectList, {})) {
    if (starOf(*item) && !item->setFunctions) {
      expandAllColumns(v, scope, *item->column());
      continue;
    }
    // If it fails, what it takes for a number matters to another plan.
    stmt.selectList.append(v.tree, item);
    validateExpression(v, scope, *item, Place::kSelectList);
    if (starOf(*item)) useFirstColumns(v, scope);
  }
  if (&stmt == &v.root && v.hstmt.uniqueResultRequested) makeResultSetUnique(v, scope);
  stmt.resultColumnCount = 0;
  for (SqlValExp* item : stmt.selectList) {
    item->selectPosition = stmt.resultColumnCount++;
    if (item->name.empty() && v.hstmt.translatesView && item->evalClass == EvalClass::kColumn)
      item->name = {v.tree, nameInUserData(*item->column())};
    if (item->name.empty())
      item->name = {v.tree, makeResultColumnName(*item, item->selectPosition)};
  }
}

// ---- UNION and ORDER BY

void traceUnionType(XoType code, const SqlTypeInfo& a, const SqlTypeInfo& b) {
  if (std::tie(a.code, a.length, a.precision, a.scale, a.nullable) ==
      std::tie(b.code, b.length, b.precision, b.scale, b.nullable)) {
    TRACE(TM_INFORMATION, "dam_validate_union_result_type() Result type of Union is %d. No Change.",
          code);
  } else {
    TRACE(TM_INFORMATION,
          "dam_validate_union_result_type() Result type of Union is set to %d. Input Types are "
          "%d, %d",
          code, a.code, b.code);
  }
}

bool isBareNull(const SqlValExp& item) { return item.holds(SqlValType::kNull) && !item.unionType; }

// A bare NULL is of the other query's type.
void giveType(SqlValExp& item, SqlTypeInfo type) {
  type.nullable = 1;
  if (isBareNull(item)) item.resultType = type;
}

// Widens the types of `first`'s select items to hold `member`'s too. Unless the provider computes
// the UNION, the two must be of one type, both texts, both integers, or both decimals.
void validateUnionQuery(Validation& v, SqlStmtNode& first, const SqlStmtNode& member) {
  if (member.resultColumnCount != first.resultColumnCount) fail(Message::UnionColumnCount);
  for (SqlValExp* item : first.selectList) {
    SqlValExp& beside = *member.selectList[item->selectPosition];
    if (isBareNull(*item) && isBareNull(beside)) continue;  // a later query may have the type
    giveType(beside, item->describedType());
    giveType(*item, beside.resultType);
    if (!item->unionType) takeTypeBeside(v, *item, beside.resultType);
    takeTypeBeside(v, beside, item->describedType());
    const SqlTypeInfo& a = item->describedType();
    const SqlTypeInfo& b = member.selectList[item->selectPosition]->resultType;
    const bool alike = a.code == b.code || (isText(a.code) && isText(b.code)) ||
                       (isInteger(a.code) && isInteger(b.code)) ||
                       (isDecimal(a.code) && isDecimal(b.code));
    const XoType code = typeOfEither(a.code, b.code);
    if (code == XO_TYPE_NONE || (!alike && !v.providerComputes)) {
      const std::string common = !isNumber(a.code) || !isNumber(b.code) ? "VARCHAR"
                                 : isDecimal(code)                      ? "NUMERIC(20,5)"
                                                   : std::string(getSqlTypeName(code));
      failWithText(Message::UnionColumnType,
                   formatted(damdrv_getErrorString(Message::UnionColumnType) +
                                 " Write CAST(... AS %s) in each of them.",
                             item->selectPosition + 1, common));
    }
    traceUnionType(code, a, b);
    item->unionType = v.tree.make<SqlTypeInfo>(widened(v.tree, code, a, b));
  }
}

// The select item that is written like the key, whose names are then the tables'. In the key alone
// they would be the result's, as that of YEAR(day) AS day.
const SqlValExp* selectItemLike(Validation& v, const Scope& scope, const SqlValExp& key) {
  SqlValExp* const copy = copyTree(v.tree, &key);
  const auto isRenamed = [&](const SqlColNode* column) {
    const SqlValExp* const item = selectItemNamed(scope.stmt, *column);
    const bool isColumn = item && item->column() && !item->setFunctions;
    return item && !(isColumn && sameName(item->column()->name, column->name));
  };
  if (copy->setFunctions || !std::ranges::any_of(nodesOf<SqlColNode>(copy), isRenamed) ||
      !succeedsQuietly([&] { validateExpression(v, scope, *copy, Place::kSelectList); }))
    return nullptr;
  return scope.stmt.selectList.find(
      [&](SqlValExp* item) { return matchValueExpression(*copy, *item); });
}

// The select item that an ORDER BY item numbers, names or equals; else null, and it is validated.
const SqlValExp* selectItemOf(Validation& v, const Scope& scope, SqlValExp& key) {
  const SqlValExpList& items = scope.stmt.selectList;
  if (!key.setFunctions && !key.negated) {
    if (key.holds(SqlValType::kLiteral) && key.value->value.type == SQL_INTEGER) {
      const int64_t number = key.value->value.integer;
      if (number < 1 || number > items.size())
        fail(Message::InvalidOrderByNumber, number, items.size());
      return items[number - 1];
    }
    const SqlValExp* named = key.column() ? selectItemNamed(scope.stmt, *key.column()) : nullptr;
    if (named) return named;
  }
  if (const SqlValExp* like = selectItemLike(v, scope, key)) return like;
  validateExpression(v, scope, key, Place::kOrderBy);
  return items.find([&](SqlValExp* item) { return matchValueExpression(key, *item); });
}

// An ORDER BY key that only points at a select item, so that the item isn't computed twice.
SqlValExp* referenceTo(XmTree& tree, const SqlValExp& item) {
  auto* column = item.evalClass == EvalClass::kColumn ? tree.make<SqlColNode>(*item.column())
                                                      : tree.make<SqlColNode>();
  column->qualifier = nullptr;
  column->resultPosition = item.selectPosition;
  SqlValExp* reference = makeValueExpression(tree, column);
  reference->resultType = column->type = item.describedType();
  reference->operandType = column->type.code;
  reference->evalClass = EvalClass::kColumn;
  return reference;
}

void validateOrderBy(Validation& v, const Scope& scope) {
  for (SqlValExp*& key : scope.stmt.orderBy) {
    const bool descending = key->sortOrder == SqlSortOrder::kDescending;
    if (const SqlValExp* item = selectItemOf(v, scope, *key)) {
      key = referenceTo(v.tree, *item);
    } else if (scope.stmt.distinct) {
      fail(Message::OrderByWithDistinct);
    } else if (scope.stmt.nextUnion) {
      failUnder(Message::OrderByWithDistinct, Message::OrderByWithUnion);
    }
    key->sortOrder = descending ? SqlSortOrder::kDescending : SqlSortOrder::kAscending;
  }
}

}  // namespace

void refuseOuterJoinMarker() {
  failWithText(
      Message::InvalidOuterJoinCondition,
      "Invalid usage of outer join condition. (+) belongs to one side of an equality of two "
      "tables' columns in WHERE, as in a.x = b.y (+), and not under OR.");
}

void validateSelectStatement(Validation& v, Scope& scope) {
  SqlStmtNode& stmt = scope.stmt;
  if (stmt.type == DAM_SELECT_FOR_UPDATE && stmt.tables.size() > 1) fail(Message::ForUpdateInJoin);
  if (stmt.topPercent && !v.passThrough) fail(Message::PercentNotSupported);
  bindTables(v, scope);
  validateCondition(v, scope, stmt.where, Place::kWhere);
  rearrangeOuterJoinSearchExpression(v.tree, stmt);
  orderJoinTableList(v, stmt);
  reportJoinOrder(stmt);
  validateSelectList(v, scope);
  for (SqlValExp* key : stmt.groupBy) validateExpression(v, scope, *key, Place::kGroupBy);
  validateHavingExpression(v, scope);
  for (const SqlTableNode* table : stmt.tables) validateJoinCondition(v, scope, *table);
}

void validateUnionAndOrder(Validation& v, const Scope& firstMember) {
  SqlStmtNode& first = firstMember.stmt;
  for (SqlStmtNode* member = first.nextUnion; member; member = member->nextUnion) {
    validateUnionQuery(v, first, *member);
  }
  validateOrderBy(v, firstMember);
}

}  // namespace engine
