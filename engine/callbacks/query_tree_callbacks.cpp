// The query tree for providers that run whole queries. These callbacks only read the tree's nodes;
// those that have to compute a value are in value_callbacks.cpp.
#include "engine/callbacks/callbacks.h"
#include "engine/tree/factory.h"
#include "engine/tree/walk.h"

using namespace engine;

namespace {

// A clause without entries goes out as a null handle, so a provider can tell an absent GROUP BY
// from a present one without walking it. Otherwise the result points at the list inside the node
// itself, not at a copy.
template <class List>
SqlNode* unlessEmpty(List& list) {
  return list.empty() ? nullptr : &list;
}

// Reads the front entry of the table list and gives null if the statement has no table. It doesn't
// call first(), which would restart the walk that damex_getNextTable continues.
SqlTableNode* targetOf(const SqlStmtNode& query) {
  return query.tables.empty() ? nullptr : query.tables.front();
}

// An unset type is not written: the caller's variable keeps its old value and an error is traced,
// provided the type was asked for. damex_describeCol still returns DAM_SUCCESS then.
void putType(const char* entry, const SqlColNode& column, int* type) {
  if (column.type.code != XO_TYPE_NONE) return setOut(type, column.type.code);
  if (type) TRACE(TM_ERROR, "%s(hCol=0x%lx) Column XoType information is not set.", entry, &column);
}

// Finds the next column, starting with the given one, whose usage shares a bit with the table's
// walkedUsage. With a mask of 2 that isn't DAM_COL_ALL, a column of usage 1 is skipped (1 & 2 = 0)
// and one of usage 3 is returned (3 & 2 = 2).
SqlColNode* usedFrom(SqlTableNode& table, SqlColNode* column) {
  // Skipping moves the list's own position, so the next call goes on behind the column returned
  // here. A null column ends the loop, and is then the result.
  while (column && table.walkedUsage != DAM_COL_ALL && !(column->usage & table.walkedUsage))
    column = table.columns.next();
  return column;
}

}  // namespace

// The handle wraps the engine's statement, which holds the outermost query. Both pointers are
// followed without a test, so neither may be null.
DAM_HQUERY damex_getQuery(DAM_HSTMT hstmt) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx) returns. hquery=0x%lx", __func__, hstmt, hstmt->hstmt->query);
  return hstmt->hstmt->query;
}

// The members of a UNION hang on each other, but none encloses another.
DAM_HQUERY damex_getParentQuery(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  SqlStmtNode* parent = findAncestor<SqlStmtNode>(hquery->parent);
  // A parent whose nextUnion is this query is the previous member of the same UNION, so the search
  // climbs on from there. For A UNION B UNION C inside Q, starting at C: the parent B links to C,
  // then A links to B, then Q doesn't link to A, so Q is the result. The link must be compared
  // with the member just left, which is why both variables move together.
  while (parent && parent->nextUnion == hquery)
    hquery = std::exchange(parent, findAncestor<SqlStmtNode>(parent->parent));
  // Null for an outermost query, and likewise for the members of an outermost UNION.
  return parent;
}

int damex_getQueryType(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return hquery->type;
}

int damex_isDQPViewTranslateMode(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return hstmt->hstmt->translatesView;
}

// The handles point into the query's own tree. List handles are the lists themselves, so two walks
// over the same list share one position and disturb each other.
int damex_describeSelectQuery(DAM_HQUERY hquery, int* quantifier, DAM_HVALEXP_LIST* selectList,
                              DAM_HLOGEXP* where, DAM_HVALEXP_LIST* groupBy, DAM_HLOGEXP* having,
                              DAM_HVALEXP_LIST* orderBy) {
  TRACE_HANDLE(hquery);
  setOut(quantifier, hquery->distinct ? SQL_SELECT_DISTINCT : SQL_SELECT_ALL);
  setOut(selectList, unlessEmpty(hquery->selectList));
  setOut(where, hquery->where);
  setOut(groupBy, unlessEmpty(hquery->groupBy));
  setOut(having, hquery->having);
  setOut(orderBy, unlessEmpty(hquery->orderBy));
  return DAM_SUCCESS;
}

int damex_describeSelectTopClause(DAM_HQUERY hquery, int* rows, int* percent) {
  TRACE_HANDLE(hquery);
  setOut(rows, hquery->top);
  setOut(percent, hquery->topPercent);
  return DAM_SUCCESS;
}

// Gives one link of the chain. A provider reaches the later members by calling this again with
// `next` until that is null.
int damex_describeUnionQuery(DAM_HQUERY hquery, int* all, DAM_HQUERY* next) {
  TRACE_HANDLE(hquery);
  setOut(all, hquery->unionAll);
  setOut(next, hquery->nextUnion);
  return DAM_SUCCESS;
}

int damex_describeInsertQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HCOL_LIST* columns,
                              DAM_HROW_LIST* rows, DAM_HQUERY* source) {
  TRACE_HANDLE(hquery);
  // The rows of a VALUES clause are kept in a source query of type DAM_TABLE. They go out through
  // `rows`, and any other source through `source`, so at most one of the two is set. Without a
  // source both are null.
  const bool values = hquery->source && hquery->source->type == DAM_TABLE;
  setOut(table, targetOf(*hquery));
  setOut(columns, unlessEmpty(hquery->insertColumns));
  setOut(rows, values ? &hquery->source->rows : nullptr);
  setOut(source, values ? nullptr : hquery->source);
  return DAM_SUCCESS;
}

int damex_describeUpdateQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HROW* assignments,
                              DAM_HLOGEXP* where) {
  TRACE_HANDLE(hquery);
  // The assignments are a single row stored within the query, handed out in the same form as the
  // rows of an INSERT.
  setOut(assignments, asRowHandle(&hquery->setRow));
  setOut(table, targetOf(*hquery));
  setOut(where, hquery->where);
  return DAM_SUCCESS;
}

int damex_describeDeleteQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HLOGEXP* where) {
  TRACE_HANDLE(hquery);
  setOut(table, targetOf(*hquery));
  setOut(where, hquery->where);
  return DAM_SUCCESS;
}

int damex_describeTableQuery(DAM_HQUERY hquery, DAM_HROW_LIST* rows) {
  TRACE_HANDLE(hquery);
  // An empty list still gives a handle here, unlike the lists of damex_describeSelectQuery.
  setOut(rows, &hquery->rows);
  return DAM_SUCCESS;
}

// Defines the callbacks that take or return names, once per character type. damex_getTable
// searches the tables of the outermost query and not those of subqueries. The limit for userData
// is one lower for char than for the wide type. Each line but the last must end in a backslash, so
// a // comment inside would swallow the rest of the macro.
#define NAMING_CALLBACKS(W, Char)                                                               \
  DAM_HTABLE damex_getTable##W(DAM_HSTMT hstmt, const Char* name) {                             \
    TRACE_HANDLE(hstmt);                                                                        \
    return findByName(hstmt->hstmt->query->tables, name);                                       \
  }                                                                                             \
  void damex_describeTable##W(DAM_HTABLE hTable, int* number, Char* qualifier, Char* owner,     \
                              Char* name, Char* path, Char* userData) {                         \
    TRACE_HANDLE(hTable);                                                                       \
    setOut(number, hTable->number);                                                             \
    putNames(*hTable, qualifier, owner, name, path, userData);                                  \
  }                                                                                             \
  DAM_HCOL damex_getCol##W(DAM_HTABLE hTable, const Char* name) {                               \
    TRACE_HANDLE(hTable);                                                                       \
    return findByName(hTable->columns, name);                                                   \
  }                                                                                             \
  int damex_describeCol##W(DAM_HCOL hCol, int* tableNumber, int* number, Char* name, int* type, \
                           int* usage, Char* userData, int* rowPosition) {                      \
    TRACE_HANDLE(hCol);                                                                         \
    setOut(tableNumber, hCol->tableNumber);                                                     \
    setOut(number, hCol->columnNumber);                                                         \
    putOwnName(*hCol, name);                                                                    \
    putType(__func__, *hCol, type);                                                             \
    setOut(usage, hCol->usage);                                                                 \
    copyOut(hCol->userData, userData, DAM_TEXT_SIZE - (sizeof(Char) == 1));                     \
    setOut(rowPosition, hCol->resultPosition);                                                  \
    return DAM_SUCCESS;                                                                         \
  }                                                                                             \
  int damex_describeValExpEx##W(DAM_HVALEXP hValExp, Char* alias, int* negated) {               \
    TRACE_HANDLE(hValExp);                                                                      \
    putName(hValExp->name, alias);                                                              \
    setOut(negated, hValExp->negated);                                                          \
    return DAM_SUCCESS;                                                                         \
  }
// The empty first argument gives the names without a suffix.
NAMING_CALLBACKS(, char)
NAMING_CALLBACKS(W, DAM_WCHAR)

#define WALK(first, next, Item, List, list) \
  Item first(DAM_HLIST list) {              \
    TRACE_HANDLE(list);                     \
    return firstOf<List>(list);             \
  }                                         \
  Item next(DAM_HLIST list) {               \
    TRACE_HANDLE(list);                     \
    return nextOf<List>(list);              \
  }
WALK(damex_getFirstColInList, damex_getNextColInList, DAM_HCOL, SqlColList, hColList)
WALK(damex_getFirstValExp, damex_getNextValExp, DAM_HVALEXP, SqlValExpList, hValExpList)
WALK(damex_getFirstCaseElem, damex_getNextCaseElem, DAM_HCASE_ELEM, SqlCaseWhenList, hCaseElemList)

DAM_HROW damex_getFirstInsertRow(DAM_HROW_LIST hRowList) {
  TRACE_HANDLE(hRowList);
  // Written out instead of using WALK, because a row has to be turned into its handle.
  return asRowHandle(firstOf<SqlValueRows>(hRowList));
}

DAM_HROW damex_getNextInsertRow(DAM_HROW_LIST hRowList) {
  TRACE_HANDLE(hRowList);
  return asRowHandle(nextOf<SqlValueRows>(hRowList));
}

DAM_HTABLE damex_getTableByNum(DAM_HQUERY hquery, int iTableNum) {
  TRACE_HANDLE(hquery);
  return findTableByNumber(iTableNum, hquery->tables);
}

// Restarts the walk over the query's tables. The position lies in the query, so a nested walk over
// the same query would move the outer one.
DAM_HTABLE damex_getFirstTable(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return hquery->tables.first();
}

DAM_HTABLE damex_getNextTable(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return hquery->tables.next();
}

DAM_HQUERY damex_isTableSubQuery(DAM_HTABLE hTable) {
  TRACE_HANDLE(hTable);
  // The flag decides and not the pointer, so a table without the flag gives null whatever its
  // query member holds.
  return hTable->flags & kTableSubquery ? hTable->query : nullptr;
}

void damex_describeTableJoinInfo(DAM_HTABLE hTable, int* joinType, DAM_HLOGEXP* condition) {
  TRACE_HANDLE(hTable);
  setOut(joinType, hTable->joinType);
  setOut(condition, hTable->joinCondition);
}

DAM_HCOL damex_getFirstCol(DAM_HTABLE hTable, int iColType) {
  TRACE_HANDLE(hTable);
  if (hTable->columns.empty()) TRACE(TM_CALL, "%s() Column list is empty.", __func__);
  // Must be set before usedFrom reads it. It stays on the table as the filter for the following
  // damex_getNextCol calls.
  hTable->walkedUsage = iColType;
  return usedFrom(*hTable, hTable->columns.first());
}

// Takes its filter and position from the last damex_getFirstCol on this table, so that call has to
// come first.
DAM_HCOL damex_getNextCol(DAM_HTABLE hTable) {
  TRACE_HANDLE(hTable);
  return usedFrom(*hTable, hTable->columns.next());
}

DAM_HCOL damex_getColByNum(DAM_HTABLE hTable, int number) {
  TRACE_HANDLE(hTable);
  // Looks in the whole list, whatever usage a walk is filtering by.
  return findColumnByNumber(number, hTable->columns);
}

int damex_isCorrelatedCol(DAM_HCOL hCol) {
  TRACE_HANDLE(hCol);
  return hCol->isCorrelated();
}

// Describes one node and not what hangs below it. The provider descends by passing the handles on
// to the callback for their kind, such as damex_describeScalarValExp for `call`.
int damex_describeValExp(DAM_HVALEXP hValExp, int* type, int* setFunctions, DAM_HVALEXP* left,
                         DAM_HVALEXP* right, DAM_HVAL* value, DAM_HSCALAR_VALEXP* call,
                         DAM_HCASE_VALEXP* choice) {
  TRACE_HANDLE(hValExp);
  setOut(type, hValExp->type);
  setOut(setFunctions, hValExp->setFunctions);
  setOut(left, hValExp->left);
  setOut(right, hValExp->right);
  setOut(value, hValExp->value);
  setOut(call, hValExp->call);
  setOut(choice, hValExp->caseExp);
  return DAM_SUCCESS;
}

int damex_describeScalarValExp(DAM_HSCALAR_VALEXP hScalarValExp, char* name,
                               DAM_HVALEXP_LIST* arguments) {
  TRACE_HANDLE(hScalarValExp);
  copyOut(hScalarValExp->name, name, DAM_NAME_SIZE);
  // The link has to be in place before the list goes out, because the list's handle alone must
  // lead back to its call.
  hScalarValExp->arguments.parent = hScalarValExp;  // for dam_describeScalarEx
  setOut(arguments, &hScalarValExp->arguments);
  return DAM_SUCCESS;
}

int damex_describeCaseValExp(DAM_HCASE_VALEXP hCaseValExp, DAM_HVALEXP* operand,
                             DAM_HCASE_ELEM_LIST* elements, DAM_HVALEXP* otherwise) {
  TRACE_HANDLE(hCaseValExp);
  setOut(operand, hCaseValExp->operand);
  setOut(elements, &hCaseValExp->whens);
  setOut(otherwise, hCaseValExp->otherwise);
  return DAM_SUCCESS;
}

int damex_describeCaseElem(DAM_HCASE_ELEM hCaseElem, DAM_HVALEXP* match, DAM_HLOGEXP* condition,
                           DAM_HVALEXP* result) {
  TRACE_HANDLE(hCaseElem);
  setOut(match, hCaseElem->match);
  setOut(condition, hCaseElem->condition);
  setOut(result, hCaseElem->result);
  return DAM_SUCCESS;
}

int damex_describeOrderByExp(DAM_HVALEXP hValExp, int* resultColumn, int* sortOrder) {
  TRACE_HANDLE(hValExp);
  // An expression that is no plain column has no position to report and gives kNotSet.
  setOut(resultColumn, hValExp->column() ? hValExp->column()->resultPosition : kNotSet);
  // Whatever isn't explicitly descending is reported as ascending.
  setOut(sortOrder,
         hValExp->sortOrder == SqlSortOrder::kDescending ? SQL_ORDER_DESC : SQL_ORDER_ASC);
  return DAM_SUCCESS;
}

int damex_describeLogicExp(DAM_HLOGEXP hLogExp, int* type, DAM_HLOGEXP* left, DAM_HLOGEXP* right,
                           DAM_HCOND* condition) {
  TRACE_HANDLE(hLogExp);
  setOut(type, hLogExp->type);
  setOut(left, hLogExp->left);
  setOut(right, hLogExp->right);
  setOut(condition, hLogExp->cond);
  return DAM_SUCCESS;
}

// `third` is the second bound of a BETWEEN or the escape character of a LIKE.
int damex_describeCond(DAM_HCOND hCond, int* op, DAM_HVALEXP* left, DAM_HVALEXP* right,
                       DAM_HVALEXP* third) {
  TRACE_HANDLE(hCond);
  setOut(op, hCond->op);
  setOut(left, hCond->left);
  setOut(right, hCond->right);
  setOut(third, hCond->third);
  return DAM_SUCCESS;
}

int damex_describeVal(DAM_HVAL hVal, int* kind, int* type, const void** data, int* length,
                      DAM_HCOL* column, DAM_HQUERY* query) {
  TRACE_HANDLE(hVal);
  // A null handle is described as a NULL value, but with DAM_FAILURE. Type, data, column and query
  // are left unwritten.
  if (!hVal) {
    TRACE(TM_ERROR, "%s(hVal=0x%lx) Invalid Handle.", __func__, hVal);
    setOut(kind, SQL_VAL_NULL);
    setOut(length, XO_NULL_DATA);
    return DAM_FAILURE;
  }
  const Value& value = hVal->value;
  // A parameter that already has a value is described as that value: one holding a literal appears
  // as SQL_VAL_LITERAL with its data and length. Without a value it stays a parameter, with its
  // declared type and the length XO_NTS.
  const bool bound = hVal->type == SqlValType::kParam && !value.isEmpty();
  // Both enums are cast to the same SQL_VAL_ numbers, so their members must keep matching values.
  const int described = bound ? static_cast<int>(value.kind) : static_cast<int>(hVal->type);
  // The default for `data` is the column's or the subquery's handle, or null if there is neither.
  // The next two lines replace it for kinds that carry data of their own.
  const void* address = hVal->column ? static_cast<void*>(hVal->column) : hVal->query;
  if (described == SQL_VAL_LITERAL || described == SQL_VAL_ARRAY) address = value.data();
  // The text belongs to the node, so the pointer is good only while the node lives and its text is
  // unchanged.
  if (described == SQL_VAL_INTERVAL) address = hVal->text.c_str();
  setOut(kind, described);
  // The column's type comes first. The parameter's type is the fallback when there is no value to
  // ask.
  setOut(type, hVal->column      ? hVal->column->type.code
               : value.isEmpty() ? hVal->param.type
                                 : value.type);
  setOut(data, address);
  // Only a literal has a measured length. XO_NTS also goes out for columns and subqueries, where
  // `data` is a handle and not text.
  setOut(length, described == SQL_VAL_NULL      ? XO_NULL_DATA
                 : described == SQL_VAL_LITERAL ? value.reportedLength()
                                                : XO_NTS);
  setOut(column, hVal->column);
  setOut(query, hVal->query);
  return DAM_SUCCESS;
}

int damex_describeDataChainVal(DAM_HVAL hVal, const void** data, int* length) {
  TRACE_HANDLE(hVal);
  // A value that isn't a chain fails without touching the outputs.
  return hVal->value.kind == ValueKind::Chain ? handOut(hVal->value, data, length) : DAM_FAILURE;
}

int damex_describeParamVal(DAM_HVAL hVal, int* number) {
  TRACE_HANDLE(hVal);
  // Works for a bound parameter too, although damex_describeVal reports that under the kind of its
  // value.
  setOut(number, hVal->param.number);
  return DAM_SUCCESS;
}
