// How a provider gets, walks and reads the conditions on its table, and what it may know of a join.
// What it gets is made in restrictions.cpp.
#include "engine/callbacks/callbacks.h"
#include "engine/callbacks/restrictions.h"
#include "engine/eval/comparison.h"
#include "engine/provider/condition_dumps.h"
#include "engine/tree/walk.h"

using namespace engine;

namespace {

// Gives a provider the conditions on its table as sets, lists and single conditions, and reads
// each condition as operator, type and value. A provider asks for a set or a list, steps through
// it with the first and next calls, then describes or evaluates what it finds. The walks pass no
// position, so it lives in the set or list itself. Values made here are put into the memory of the
// running call, because scratch memory ends with its `Evaluation`. The join functions at the end
// work from the statement's run, above all from its outer row.
constexpr unsigned kCallOrInformation = TM_CALL | TM_INFORMATION;

// One half of a condition's description. a BETWEEN 1 AND 5 is described as ">= 1" and "<= 5", and
// a LIKE as its pattern and its escape. Other conditions have only the first.
struct Part {
  // The bits of the condition's operator, or 0 for the escape of a LIKE and for an empty part.
  int op = 0;
  XoType type = 0;
  SqlValNode* value = nullptr;  // null if the part has none
};

// The operand as a node that holds its value in `type`. In a copy made for the provider it is one.
SqlValNode* literalOf(SqlStmtNode* node, const SqlCond& condition, SqlValExp& operand,
                      XoType type) {
  // A literal can be handed out as it stands if its type fits, or if the column takes any type. A
  // negated one cannot: -5 may be held as 5 with `negated` set, and the provider would read 5.
  if (operand.holds(SqlValType::kNull) ||
      (operand.holds(SqlValType::kLiteral) && !operand.negated &&
       (operand.value->value.type == type || type == XO_TYPE_ANY)))
    return operand.value;
  // dam_describeCond has no statement to pass, so the nearest one above the condition is used.
  if (!node) node = findAncestor<SqlStmtNode>(condition.parent);
  // The run supplies both the outer row for the evaluation and the memory for the result, so
  // without one an operand that is not yet a fitting literal cannot be described.
  if (!node || !node->run) fail(Message::InvalidLeftValueArguments);
  Evaluation evaluation(*node->hstmt);
  Arena& arena = evaluation->scratch();
  const Value value = evaluation->evaluate(operand, node->run->outerRow());
  const Value converted = flatten(convert(value, type, arena), arena);
  // Within a family of types the conversion must keep the value. If 1.5 became 1, the provider
  // would search for the wrong value, so the call fails instead. Values of different families are
  // not compared.
  if (!value.isNull() && areOfOneFamily(value.type, type) && compareValues(value, converted) != 0)
    fail(Message::ValueConversion, value.type, type);
  // `converted` may lie in the scratch memory, which ends when this function returns, while the
  // provider goes on reading the node. Hence both the node and a copy of the value go into the
  // call's tree.
  XmTree& tree = node->run->callTree();
  auto* literal = tree.make<SqlValNode>();
  // The cast relies on the kinds of a value and SqlValType having the same numbers. A null result
  // thereby becomes a kNull node, which `put` reports as having no data.
  literal->type = static_cast<SqlValType>(converted.kind);
  literal->value = copyValue(converted, tree);
  return literal;
}

// Builds half `number` of the description. For a BETWEEN 1 AND 5, number 1 takes the right operand
// and gives ">= 1", and number 2 takes the third operand and gives "<= 5". Other numbers give an
// empty part.
Part describe(SqlStmtNode* node, const SqlCond& condition, int number) {
  const uint32_t op = condition.op;
  // The type of the value comes from the column, so a condition whose left side is an expression,
  // such as a + 1 = 5, cannot be described. The cast is there because the callback takes a handle
  // that is not const.
  const SqlColNode* column = dam_getColInCond(const_cast<SqlCond*>(&condition));
  if (!column || op & (kOpIn | kOpQuantifier)) fail(Message::InvalidLeftValueArguments);
  Part part{static_cast<int>(op), column->type.code};
  SqlValExp* operand = number == 1 ? condition.right : number == 2 ? condition.third : nullptr;
  // A condition without a right operand still has its operator and the column's type to report. A
  // missing second half is reported as empty.
  if (!operand) return number == 1 ? part : Part{};
  if (op & kOpBetween) {
    // An open end drops the equality: with kOpOpenLeft the first half is "> 1" rather than ">= 1".
    // kOpNot is carried into both halves.
    const bool open = op & (number == 1 ? kOpOpenLeft : kOpOpenRight);
    part.op =
        (number == 1 ? SQL_OP_GREATER : SQL_OP_SMALLER) | (open ? 0 : SQL_OP_EQUAL) | (op & kOpNot);
  } else if (number == 2) {
    // Outside BETWEEN the third operand is the escape of a LIKE. It is a text whatever the
    // column's type, and it has no operator of its own.
    part = {0, SQL_CHAR};
  }
  part.value = literalOf(node, condition, *operand, part.type);
  // For a column of any type the provider learns the type from the literal, as the column's code
  // does not say how to read the data.
  if (part.type == XO_TYPE_ANY && part.value->value.isLiteral()) part.type = part.value->value.type;
  return part;
}

// Distinguishes three cases by the length: a value reports its own, an SQL null reports
// XO_NULL_DATA with null data, and a part without a value reports 0. An empty part therefore also
// serves to clear the outputs.
void put(const Part& part, int* op, const void** data, int* type, int* length = nullptr) {
  const bool hasData = part.value && part.value->type != SqlValType::kNull;
  setOut(op, part.op);
  setOut(type, part.type);
  setOut(data, hasData ? part.value->value.data() : nullptr);
  setOut(length, hasData ? part.value->value.reportedLength() : part.value ? XO_NULL_DATA : 0);
}

// The shared body of the two callbacks that take a column. If making the set fails, the result is
// a null set marked as partial.
Restriction handOutSet(const char* entry, SqlStmtNode& node, int type, const SqlColNode* column,
                       bool mayBePartial) {
  TRACE(kCallOrInformation, "%s(hcol=0x%lx) called.", entry, column);
  const Restriction result = guarded(Restriction{nullptr, true}, [&] {
    Restriction found = restrictionSet(node, static_cast<SetType>(type), column);
    // A caller that has no output for the flag must not take a partial set for the whole, so it
    // gets none.
    if (found.partial && !mayBePartial) found = {};
    if (verbose(kVerboseConditions)) dumpSet(entry, node, columnHeading(column), found);
    return found;
  });
  TRACE(TM_CALL, "%s(hcol=0x%lx) returns. hset_of_cond_list=0x%lx. bPartialLists=%d", entry, column,
        result.set, result.partial);
  return result;
}

SqlCondList* returned(const char* entry, SqlCondList* list) {
  TRACE(TM_CALL, "%s() returns. hcond_list=0x%lx.", entry, list);
  return list;
}

// Whether the condition compares a column of the table with one of an earlier table.
bool isSimpleJoin(const SqlStmtNode& node, const SqlCond& condition) {
  // Yields null for a missing operand and for anything but a plain column, so that the test below
  // needs no further checks of the operands.
  auto columnOf = [](const SqlValExp* e) {
    return e && e->evalClass == EvalClass::kColumn ? e->column() : nullptr;
  };
  const SqlColNode *inner = columnOf(condition.left), *outer = columnOf(condition.right);
  const SqlTableNode& table = *node.tables.front();
  // The sides are not swapped: this table's column must be on the left. With process orders a = 1
  // and b = 2, b.x = a.y qualifies for b, but a.y = b.x does not. The operator is left open, as
  // the provider is told it.
  return inner && outer && !condition.third && inner->tableNumber == table.number &&
         outer->table->processOrder < table.processOrder &&
         holdsExactly(inner->type.code, outer->type.code);
}

}  // namespace

// The provider cannot be told here that a set is partial, so a partial one comes back as null.
// `hstmt` must not be null.
DAM_HSET_OF_CONDLIST dam_getSetOfConditionLists(DAM_HSTMT hstmt, int iType, DAM_HCOL hcol) {
  return handOutSet(__func__, *hstmt, iType, hcol, false).set;
}

DAM_HSET_OF_CONDLIST dam_getSetOfConditionListsEx(DAM_HSTMT hstmt, int iType, DAM_HCOL hcol,
                                                  int* pbPartialLists) {
  const Restriction result = handOutSet(__func__, *hstmt, iType, hcol, true);
  setOut(pbPartialLists, result.partial);
  return result.set;
}

// The set belongs to no single column, so the dump has no heading. The closing trace is written
// inside `guarded`, so a failed call returns null without it.
DAM_HSET_OF_CONDLIST damex_getSetOfConditionLists(DAM_HSTMT hstmt, int iType) {
  TRACE(kCallOrInformation, "%s(SetType=%s) called.", __func__,
        iType == SQL_SET_INTERSECT ? "INTERSECT" : "UNION");
  return guarded(nullptr, [&] {
    SqlSetOfCondLists* set = wholeSet(*hstmt, static_cast<SetType>(iType));
    if (verbose(kVerboseConditions)) dumpSet("damex_getSetOfConditionLists", *hstmt, "", {set});
    TRACE(TM_CALL, "damex_getSetOfConditionLists() returns. hset_of_cond_list=0x%lx", set);
    return set;
  });
}

DAM_HCONDLIST dam_getRestrictionList(DAM_HSTMT hstmt, DAM_HCOL hcol) {
  TRACE(kCallOrInformation, "%s(hcol=0x%lx) called.", __func__, hcol);
  return guarded(nullptr, [&] {
    SqlCondList* list = restrictionList(*hstmt, hcol);
    if (verbose(kVerboseConditions))
      dumpList("dam_getRestrictionList", *hstmt, columnHeading(hcol), list);
    TRACE(TM_CALL, "dam_getRestrictionList(hcol=0x%lx) returns. hcond_list=0x%lx", hcol, list);
    return list;
  });
}

DAM_HCONDLIST dam_getSearchList(DAM_HSTMT hstmt) {
  TRACE_CALL();
  return guarded(nullptr, [&] {
    SqlCondList* list = searchList(*hstmt);
    if (verbose(kVerboseConditions)) dumpList("dam_getSearchList", *hstmt, "", list);
    return list;
  });
}

// The status is DAM_SUCCESS even if nothing is found or the search fails. The provider has to
// judge by the two handles.
int dam_getOptimalIndexAndConditions(DAM_HSTMT hstmt, DAM_HINDEX* phindex,
                                     DAM_HSET_OF_CONDLIST* phset_of_condlist) {
  TRACE(kCallOrInformation, "%s(hstmt=0x%lx) called.", __func__, hstmt);
  const auto found = guarded(TableRun::IndexConditions{}, [&] {
    const TableRun::IndexConditions best = indexConditions(*hstmt);
    if (verbose(kVerboseConditions))
      dumpSet("dam_getOptimalIndexAndConditions", *hstmt,
              best.index ? formatted("INDEX:%ls\n", best.index->front()->name) : "", {best.set});
    return best;
  });
  setOut(phindex, found.index);
  setOut(phset_of_condlist, found.set);
  TRACE(TM_CALL, "%s() returns. hindex=0x%lx, hset_of_condlist=0x%lx", __func__, found.index,
        found.set);
  return DAM_SUCCESS;
}

// A set goes with the call for which it was made.
int dam_freeSetOfConditionList(DAM_HSET_OF_CONDLIST hset_of_condlist) {
  TRACE_HANDLE(hset_of_condlist);
  return DAM_SUCCESS;
}

// Starts the walk anew. As the set keeps the position, a second walk begun over the same set moves
// the first one too. Null stands both for a null set and for a set without lists.
DAM_HCONDLIST dam_getFirstCondList(DAM_HSET_OF_CONDLIST hset_of_condlist) {
  TRACE_HANDLE(hset_of_condlist);
  return returned(__func__, hset_of_condlist ? hset_of_condlist->lists.first() : nullptr);
}

DAM_HCONDLIST dam_getNextCondList(DAM_HSET_OF_CONDLIST hset_of_condlist) {
  TRACE_HANDLE(hset_of_condlist);
  return returned(__func__, hset_of_condlist ? hset_of_condlist->lists.next() : nullptr);
}

DAM_HCOND dam_getFirstCond(DAM_HSTMT hstmt, DAM_HCONDLIST hlist) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hlist=0x%lx) called.", __func__, hstmt, hlist);
  // An empty list is reported in the trace but is no failure for the provider.
  if (hlist && hlist->conditions.empty())
    TRACE(TM_ERROR, "dam_getFirstCond() Condition List is empty");
  return hlist ? hlist->conditions.first() : nullptr;
}

DAM_HCOND dam_getNextCond(DAM_HSTMT hstmt, DAM_HCONDLIST hlist) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hlist=0x%lx) called.", __func__, hstmt, hlist);
  return hlist ? hlist->conditions.next() : nullptr;
}

// Also used by `describe`. The condition must have a left operand; a null condition, or a left
// side that is no plain column, gives null.
DAM_HCOL dam_getColInCond(DAM_HCOND hcond) {
  TRACE_HANDLE(hcond);
  return hcond && hcond->left->evalClass == EvalClass::kColumn ? hcond->left->column() : nullptr;
}

int dam_describeCond(DAM_HCOND hcond, int* piType, const void** ppLeftData, int* piLeftXoType,
                     int* piRightType, const void** ppRightData, int* piRightXoType) {
  TRACE_HANDLE(hcond);
  // The outputs are cleared before anything can fail, so a failed call leaves no old pointers
  // behind. `setOut` passes over outputs that are null, which the checks below have yet to look
  // at.
  put({}, piType, ppLeftData, piLeftXoType);
  put({}, piRightType, ppRightData, piRightXoType);
  return guarded(DAM_FAILURE, [&] {
    if (!piType || !ppLeftData || !piLeftXoType) fail(Message::InvalidLeftValueArguments);
    // The right outputs are required just for a BETWEEN, where half of the meaning would otherwise
    // be lost.
    if (hcond->op & kOpBetween && (!piRightType || !ppRightData || !piRightXoType))
      fail(Message::InvalidRightValueArguments);
    put(describe(nullptr, *hcond, 1), piType, ppLeftData, piLeftXoType);
    put(describe(nullptr, *hcond, 2), piRightType, ppRightData, piRightXoType);
    return DAM_SUCCESS;
  });
}

// Describes the half that `iCondPart` names, 1 or 2. For an SQL null `phVal` gets a node although
// the data is null. A null `hstmt` is replaced by the statement above the condition.
int dam_describeCondEx(DAM_HSTMT hstmt, DAM_HCOND hcond, int iCondPart, int* piType,
                       const void** ppData, int* piXoType, int* plValLen, DAM_HVAL* phVal) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hcond=0x%lx, iCondPart=%d) called.", __func__, hstmt, hcond,
        iCondPart);
  put({}, piType, ppData, piXoType, plValLen);
  setOut(phVal, nullptr);
  return guarded(DAM_FAILURE, [&] {
    if (!piType || !ppData || !piXoType || !plValLen || !phVal)
      fail(Message::InvalidLeftValueArguments);
    const Part part = describe(hstmt, *hcond, iCondPart);
    put(part, piType, ppData, piXoType, plValLen);
    *phVal = part.value;
    return DAM_SUCCESS;
  });
}

// Tests a value that the provider holds against the condition, without a row of the table. The
// left side must be a column. The result is the truth of the condition, or DAM_ERROR if it cannot
// be computed.
int dam_evaluateColCond(DAM_HSTMT hstmt, DAM_HCOND hcond, int type, const void* data, int length) {
  TRACE_HANDLE(hcond);
  return guarded(DAM_ERROR, [&]() -> int {
    Evaluation evaluation(*hstmt->hstmt);
    // The value takes the column's place, and the column stays to say how texts compare.
    SqlValNode value;
    value.type = SqlValType::kLiteral;
    Arena& scratch = evaluation->scratch();
    value.value = checkedDecimal(copyValue(viewOfData(type, data, length), scratch), scratch);
    // The condition and its left side are copied, as the originals belong to the statement's tree
    // and must keep their column. The copies point to local objects, so they must not outlive this
    // call.
    SqlValExp left = *hcond->left;
    left.type = SqlExpType::kVal;
    left.value = &value;
    value.column = hcond->left->column();
    SqlCond condition = *hcond;
    condition.left = &left;
    return evaluation->holdsOnce(condition, hstmt->run ? hstmt->run->outerRow() : nullptr);
  });
}

DAM_HSTMT dam_getNextJoinStmt(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  SqlStmtNode* next = guarded(nullptr, [&]() -> SqlStmtNode* {
    const SqlStmtNode* join = joinOf(*hstmt);
    // The last member has no successor. Ruling it out first is what makes the access to the
    // element behind `hstmt` valid. In a chain A, B, C the call gives C for B, and null for C.
    if (!join || join->joinStmts.back() == hstmt) return nullptr;
    // The one behind `hstmt`.
    SqlStmtNode* node = std::ranges::find(join->joinStmts, hstmt)[1];
    // The neighbour is handed out just when its run agrees to a pushdown join; otherwise the
    // provider sees the end of the chain.
    if (!node->run || !node->run->offerForPushdownJoin()) return nullptr;
    if (verbose(kVerbosePrompt)) debugConditionsPrompt(*node);
    return node;
  });
  TRACE(TM_CALL, "%s(hstmt=0x%lx) returns. hNextJoinStmt=0x%lx", __func__, hstmt, next);
  return next;
}

// Looks the table up by its number in the statement, whereas dam_getTableSearchExp goes by the
// order of processing.
DAM_HSTMT dam_getTableStmt(DAM_HSTMT hstmt, int iTableNum) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, iTableNum=%d) called.", __func__, hstmt, iTableNum);
  return tableStatement(*hstmt, &SqlTableNode::number, iTableNum);
}

int dam_getTableSearchExp(DAM_HSTMT hstmt, int iTableProcessOrder, DAM_HLOGEXP* phSearchExp,
                          int* piJoinType, DAM_HLOGEXP* phJoinExp, int* pbPartialExp) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, iTableProcessOrder=%d) called.", __func__, hstmt,
        iTableProcessOrder);
  const SqlStmtNode* node = tableStatement(*hstmt, &SqlTableNode::processOrder, iTableProcessOrder);
  if (!node) return DAM_NOT_AVAILABLE;
  return guarded(DAM_FAILURE, [&] {
    // The expressions go into the memory of the asking statement's call. Before an execution there
    // is none, and the statement's own tree takes them.
    const TablePushdown split =
        planPushdown(hstmt->run ? hstmt->run->callTree() : *hstmt->hstmt->queryTree, *node);
    setOut(phSearchExp, split.tableExp);
    setOut(piJoinType, node->tables.front()->joinType);
    setOut(phJoinExp, split.joinExp);
    setOut(pbPartialExp, split.partial);
    return DAM_SUCCESS;
  });
}

int dam_describeJoinCond(DAM_HSTMT hstmt, int* piColNum, int* piOpType,
                         int* piOuterTableProcessOrder, int* piOuterColNum) {
  TRACE_HANDLE(hstmt);
  const SqlSubquery* pass = hstmt->run ? hstmt->run->currentPass() : nullptr;
  auto joins = [&](const SqlCondList* list) {
    // A list with more conditions would restrict the rows further than one column pair can say.
    return list && list->conditions.size() == 1 && isSimpleJoin(*hstmt, *list->conditions.front());
  };
  const SqlCondList* list = pass && joins(pass->searchList) ? pass->searchList : nullptr;
  // In an intersection each list must hold, so one that is a simple join can be used alone to
  // narrow the rows: for b.x = a.y and b.z = 3 in two lists, the first will do. In a union the
  // other list could admit rows that this one excludes.
  if (!list && pass && pass->set && pass->set->type == SetType::kIntersect)
    list = pass->set->lists.find(joins);
  if (!list) return DAM_NOT_AVAILABLE;
  const SqlCond& condition = *list->conditions.front();
  setOut(piColNum, condition.left->column()->columnNumber);
  setOut(piOpType, condition.op);
  setOut(piOuterTableProcessOrder, condition.right->column()->table->processOrder);
  setOut(piOuterColNum, condition.right->column()->columnNumber);
  TRACE(TM_CALL,
        "%s(hstmt=0x%lx) returns. OuterTable_ProcessOrder=%d.ColumnNumber=%d, "
        "InnerTable_ColumnNumber=%d, OpType=0x%lx",
        __func__, hstmt, condition.right->column()->table->processOrder,
        condition.right->column()->columnNumber, condition.left->column()->columnNumber,
        condition.op);
  return DAM_SUCCESS;
}

int dam_getJoinColValue(DAM_HSTMT hstmt, DAM_HCOL hcol, int iXoType, const void** data,
                        int* length) {
  TRACE(TM_CALL, "%s(iXoType=%d) called.", __func__, iXoType);
  // Until a value is found, the outputs say null in the requested type.
  handOut(Value::null(iXoType), data, length);
  if (!hstmt->run) return DAM_FAILURE;
  const SqlRow* outer = hstmt->run->outerRow();
  // A column of the joined tables has its value in the outer row, so that row must exist and have
  // a slot for it. A correlated column is exempt and left to `readColumn`.
  if (!hcol->isCorrelated() &&
      (!outer ||
       outer->layout->slotOf(hcol->tableNumber, hcol->columnNumber) == RowLayout::kNoSlot)) {
    TRACE(TM_ERROR, "%s(): Row does not have the value for column :%s", __func__, hcol->name);
    return DAM_FAILURE;
  }
  return guarded(DAM_FAILURE, [&] {
    Evaluation evaluation(*hstmt->hstmt);
    const Value own = evaluation->readColumn(*hcol, outer);
    const Value value = inRequestedType(own, iXoType, evaluation->scratch());
    XmTree& tree = hstmt->run->callTree();
    // The provider reads the data after this call, when the evaluation's scratch memory is gone.
    // So the Value and, for a literal, its data are put into the call's tree.
    return handOut(*tree.make<Value>(own.isLiteral() ? copyValue(value, tree) : value), data,
                   length);
  });
}
