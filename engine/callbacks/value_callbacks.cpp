// The road of values out to a provider: those of INSERT, UPDATE and CALL, the arguments of its
// scalar functions, and the results of subqueries. A conversion always works on a copy.
#include "engine/callbacks/callbacks.h"
#include "engine/catalog/default_rows.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/call.h"
#include "engine/tree/factory.h"
#include "engine/types/date_time.h"
#include "engine/validate/validate.h"

using namespace engine;

namespace {

// Hands a statement's values to a provider one step at a time, and takes in scalar functions and
// values that the provider makes. The walks over insert rows, column/value pairs and subquery
// results keep their position in the state that stateOf gives for a statement or query, so a
// "first" call has to come before its "next" calls and starts that walk anew. A row handle goes
// from a row callback to firstPair, whose pairs then yield a column, a value in a requested type
// or an expression. The exported functions mostly run their work inside guarded, which is given
// the result to return on failure.
bool isRunning(const char* entry, const SqlStmtNode& node, DamStmtType type) {
  if (node.type == type && node.run) return true;
  TRACE(TM_ERROR, "%s() Statement is not initialized for the operation", entry);
  return false;
}

// The row only refers to the values, so they must live at least as long as the handle. The row
// object itself goes into the given tree.
DAM_HROW rowOf(std::span<Value> values, XmTree& memory) {
  auto* row = memory.make<ValueRow>();
  row->values = values;
  return asRowHandle(row);
}

// Takes the row at the saved position and moves on by one. With two rows the position goes 0, 1,
// 2, and from then on the result is null without a further step.
DAM_HROW nextInsertRow(SqlStmtNode& node) {
  size_t& next = stateOf(node).nextInsertRow;
  const auto& rows = node.run->inputRows();
  return next < rows.size() ? rowOf(rows[next++], node.run->callTree()) : nullptr;
}

// The result points into the state's own list of pairs, so a handle is good only until the list is
// cleared by the next firstPair or dam_getUpdateRow.
SqlValueSet* nextPair(SqlStmtNode& node) {
  CallbackState& state = stateOf(node);
  return state.nextPair < state.pairs.size() ? &state.pairs[state.nextPair++] : nullptr;
}

// Starts a walk over a row, whose values are either computed or still the expressions that were
// written. Their columns are those of SET, of a CALL's arguments or of INSERT's list.
SqlValueSet* firstPair(SqlStmtNode& node, DAM_HROW hrow) {
  CallbackState& state = stateOf(node);
  state.pairs.clear();
  state.nextPair = 0;
  // At most one of these two casts is expected to match. If neither does, count stays 0 and the
  // walk ends at once with null.
  const auto* computed = nodeCast<ValueRow>(pairsOf(hrow));
  const auto* written = nodeCast<SqlUpdateSetList>(pairsOf(hrow));
  const int count = computed ? computed->values.size() : written ? written->size() : 0;
  // Memory for values converted or computed later for the pairs. An UPDATE uses the memory that
  // dam_getUpdateRow resets for each record, and so does a statement that isn't running, as it has
  // no call tree.
  XmTree* memory =
      node.type == DAM_UPDATE || !node.run ? &state.updateMemory : &node.run->callTree();
  for (int i = 0; i < count; ++i) {
    // A written row brings its own columns. A computed row has values only, so its columns are
    // matched by position with setRow: value 2 belongs to setRow[2].
    const SqlUpdateSet* pair = written                  ? (*written)[i]
                               : i < node.setRow.size() ? node.setRow[i]
                                                        : nullptr;
    SqlColNode* column = pair ? pair->column : nullptr;
    // For example, with an empty setRow and three insert columns, value 1 gets insertColumns[1].
    // The column stays null if neither list reaches that far.
    if (!column && i < node.insertColumns.size()) column = node.insertColumns[i];
    // A pair has either a value or an expression at first, never both. The value is a pointer into
    // the row, not a copy, so the row must outlive the walk.
    state.pairs.push_back({column, computed ? &computed->values[i] : nullptr,
                           written ? pair->value : nullptr, &node, memory});
  }
  return nextPair(node);
}

// The expression of a pair, which for a row of computed values is made of its value.
DAM_HVALEXP expressionOf(const SqlValueSet* pair, DAM_HCOL* column) {
  // Also runs at the end of the walk, so that the caller's column becomes null together with the
  // returned expression.
  setOut(column, pair ? pair->column : nullptr);
  if (!pair) return nullptr;
  // A written expression is handed out as it is. A computed value gets a new expression on each
  // call, placed in the memory of the pair.
  return pair->expression ? const_cast<SqlValExp*>(pair->expression)
                          : makeValueExpression(*pair->memory, *pair->value);
}

// Builds the node in memory that the caller has reserved, which must have room for a whole
// SqlValNode.
SqlValNode& makeValue(void* place, const Value& value) {
  auto* node = new (place) SqlValNode;
  // The cast relies on ValueKind and SqlValType numbering their members alike, so a change to one
  // must be made in the other.
  node->type = static_cast<SqlValType>(value.kind);
  node->value = value;
  return *node;
}

// A node that can be freed by itself. It holds its data unless that is a chain or an array.
SqlValNode& makeFreeableValue(XmTree& tree, Value value) {
  // Lets copyValue put the data into the same block, directly behind the node.
  struct Behind {
    void* place;
    void* allocate(size_t) const { return place; }
  };
  // A literal of length 5 needs the node plus 5 bytes plus the terminator. Other values add
  // nothing, as their data stays where it is.
  const size_t size = value.isLiteral() ? value.length + kTerminatorSize : 0;
  auto* place = static_cast<SqlValNode*>(tree.allocateItem(sizeof(SqlValNode) + size));
  // Adding 1 to a SqlValNode pointer gives the address just past the node, which is where the
  // extra bytes begin.
  Behind behind{place + 1};
  // The copy is made first and fills only the bytes behind the node, and makeValue then constructs
  // the node in front of them. Both lie in one block, so freeing the node frees its data too.
  SqlValNode& node = makeValue(place, value.isLiteral() ? copyValue(value, behind) : value);
  // The mark that dam_freeVal looks for. Without it the node would be left to its tree.
  node.freeAfterUse = true;
  return node;
}

XmTree& orDefault(XM_TREE tree) { return tree ? *tree : threadContext().tree; }

// What `compute` gives. Its failure is traced as that of the callback.
template <class Compute>
Value literalValue(const char* entry, Compute compute) try {
  return compute();
} catch (const Failure&) {
  // The trace names the callback that the provider called, and the failure then travels on
  // unchanged to the caller's guarded.
  TRACE(TM_ERROR, "%s(): Could not get the literal value.", entry);
  throw;
}

// Calls `use` with the value of an expression of `list` and memory that lasts while it runs.
// Outside a function's call there is no row, and only constants have a value.
template <class Use>
int withArgument(const char* entry, SqlNode* list, const SqlValExp& expression, Use use) {
  // A list that is being served by a call has that call's row behind it, so arguments that are
  // columns can be evaluated here as well.
  if (Call* call = Call::served(list)) {
    const Value value = literalValue(entry, [&] { return call->valueOf(expression); });
    // Opened after the value has been computed, so it covers only what `use` puts into the arena.
    // Whatever is to last longer must be copied out by `use` itself.
    const Arena::Scope scope(call->arena());
    return use(value, call->arena());
  }
  // The evaluation lives until the return, which keeps both the value and its scratch memory
  // usable while `use` runs.
  Evaluation evaluation(statementOf(expression));
  return use(literalValue(entry, [&] { return evaluation->evaluate(expression, nullptr); }),
             evaluation->scratch());
}

// Shared by dam_getValueOfExp and dam_getValueOfExpEx. The argument is evaluated, converted in the
// short-lived arena and then copied to the provider's tree, either as a node of its own when hval
// is wanted or as a plain value.
int getArgument(XM_TREE tree, SqlNode* list, const SqlValExp* expression, XoType type,
                const void** data, int* length, DAM_HVAL* hval) {
  // The outputs are set to null before anything can fail, so the provider never reads leftovers. A
  // missing expression counts as success with a null value.
  handOut(Value::null(type), data, length);
  setOut(hval, nullptr);
  if (!expression) return DAM_SUCCESS;
  return guarded(DAM_FAILURE, [&] {
    return withArgument(
        "dam_getValueOfExpEx", list, *expression, [&](const Value& argument, Arena& arena) {
          // The conversion may use the arena freely, since the result is copied out of it below.
          Value value = inRequestedType(asWritten(*expression, argument, type, arena), type, arena);
          // A chain keeps the place of the next piece, so one that is the argument's own isn't
          // copied.
          if (argument.kind != ValueKind::Chain) value = flatten(value, arena);
          // Decides how long the data lives: as long as the tree that the provider passed, or the
          // thread's own tree if it passed none.
          XmTree& memory = orDefault(tree);
          // The data handed out lies in the same block as the node, so it is gone once the
          // provider frees hval.
          if (hval)
            return handOut((*hval = &makeFreeableValue(memory, value))->value, data, length);
          return handOut(*memory.make<Value>(value.isLiteral() ? copyValue(value, memory) : value),
                         data, length);
        });
  });
}

const SqlScalarCall* callOf(SqlNode* list) {
  // During a call the call itself knows its node. Otherwise the list's parent in the tree is
  // tried, and the result is null if that isn't a scalar call.
  if (const Call* call = Call::served(list)) return &call->node();
  return list ? nodeCast<SqlScalarCall>(list->parent) : nullptr;
}

// Reaching the end gives null and marks the walk as over. dam_getQueryNextResultValue uses that
// mark to tell a first call past the end from later ones.
SqlValNode* nextResult(SqlStmtNode& query) {
  CallbackState& state = stateOf(query);
  if (state.nextResult < state.results.size()) return state.results[state.nextResult++];
  state.nextResult = CallbackState::kNoWalk;
  return nullptr;
}

// Collects all the results up front, so the next calls only step through an array.
SqlValNode* firstResult(SqlStmtNode& query) {
  CallbackState& state = stateOf(query);
  // The old array lies in the memory reset on the next line, so it is dropped first. The reset
  // also ends the life of nodes copied there for an earlier walk of this query.
  state.results = {};
  state.resultMemory.reset();
  XmTree& memory = state.resultMemory;
  Evaluation evaluation(statementOf(query));
  // Copies value and node into the query's result memory, because the evaluation and its own
  // memory end with this function.
  auto nodeOf = [&](const Value& value) {
    return &makeValue(memory.allocate(sizeof(SqlValNode)), copyValue(value, memory));
  };
  std::vector<SqlValNode*> results;
  for (const SqlUpdateSetList* row : query.rows) {
    // Only the first value of each row is taken.
    const SqlValExp& element = *row->front()->value;
    // A plain literal already has a node in the statement tree, which is handed out directly. A
    // negated one or a subquery has to be evaluated: for -5 the node alone would give 5.
    const bool plain = element.value && !element.negated && !element.query();
    results.push_back(plain ? element.value : nodeOf(evaluation->evaluate(element, nullptr)));
  }
  // A query that isn't a bare table also adds the values that it yields when run, after those of
  // its listed rows.
  if (query.type != DAM_TABLE)
    for (const Value& value : evaluation->valuesOf(query, nullptr))
      results.push_back(nodeOf(value));
  // The number of results is known only now, so they were gathered in a vector and move to an
  // array that lasts beyond this call.
  state.results = memory.makeArray<SqlValNode*>(results.size());
  std::ranges::copy(results, state.results.begin());
  state.nextResult = 0;
  return nextResult(query);
}

// No result is reported as DAM_NO_DATA_FOUND, which is different from the DAM_FAILURE of an error.
int describeResult(const SqlValNode* result, int* type, const void** data, int* length) {
  if (!result) return DAM_NO_DATA_FOUND;
  return damex_describeVal(const_cast<SqlValNode*>(result), nullptr, type, data, length, nullptr,
                           nullptr);
}

}  // namespace

DAM_HROW dam_getFirstInsertRow(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  if (!isRunning(__func__, *hstmt, DAM_INSERT)) return nullptr;
  return guarded(nullptr, [&] {
    // Rewinds the walk, so a provider can go through the same rows again.
    stateOf(*hstmt).nextInsertRow = 0;
    return nextInsertRow(*hstmt);
  });
}

DAM_HROW dam_getNextInsertRow(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  if (!isRunning(__func__, *hstmt, DAM_INSERT)) return nullptr;
  return guarded(nullptr, [&] { return nextInsertRow(*hstmt); });
}

DAM_HROW dam_getInputRow(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  if (!isRunning(__func__, *hstmt, DAM_CALL)) return nullptr;
  return guarded(nullptr, [&] {
    // A CALL without input rows gets an empty row instead of null. firstPair on it simply finds no
    // pairs.
    const auto& rows = hstmt->run->inputRows();
    return rowOf(rows.empty() ? std::span<Value>() : rows.front(), hstmt->run->callTree());
  });
}

// Computes the SET values for one record. The result lives in memory that the next call for this
// statement resets, so a provider must finish with one record's row before it asks for the next.
DAM_HROW dam_getUpdateRow(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  if (!isRunning(__func__, *hstmt, DAM_UPDATE)) return nullptr;
  return guarded(nullptr, [&] {
    CallbackState& state = stateOf(*hstmt);
    // The pairs point to values in updateMemory, so they have to go before that memory is reset.
    state.pairs.clear();
    XmTree& memory = state.updateMemory;
    memory.reset();
    // The SET expressions may read columns of the record, so those must have been supplied by the
    // provider before anything is computed.
    if (!succeeds([&] { requireComplete(*hrow, kUsedInSetValue, false); })) {
      TRACE(TM_ERROR,
            "dam_preexec_validate_update_stmt() Values for all the columns used in update query "
            "are not specified.");
      throw Failure{};
    }
    const std::span<const int> slots = hrow->layout->outputSlots;
    for (int slot : slots) hrow->clear(slot);  // a provider may use one row for all its records
    // Fills the slots just cleared. A result left from the previous record would otherwise be
    // there already.
    hstmt->run->completeCalculatedRow(*hrow);
    // Output slot i belongs to setRow[i], so both lists must keep the same order. Each value is
    // copied out of the record and then fitted to its column, which leaves the record free for
    // reuse.
    const std::span<Value> values = memory.makeArray<Value>(slots.size());
    for (size_t i = 0; i < slots.size(); ++i)
      values[i] = valueForColumn(hstmt->hstmt->connection, memory, *hstmt->setRow[i]->column,
                                 copyValue((*hrow)[slots[i]], memory));
    return rowOf(values, memory);
  });
}

DAM_HROW dam_getUpdateRowAsExp(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  // Gives the SET list as it was written, without a record and without the statement running.
  // firstPair recognizes it and hands out expressions instead of values.
  return hstmt->type == DAM_UPDATE ? asRowHandle(&hstmt->setRow) : nullptr;
}

DAM_HVALUESET dam_getFirstValueSet(DAM_HSTMT hstmt, DAM_HROW hrow) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, hrow=0x%lx) called.", __func__, hstmt, hrow);
  return guarded(nullptr, [&] { return firstPair(*hstmt, hrow); });
}

DAM_HVALUESET dam_getNextValueSet(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return guarded(nullptr, [&] { return nextPair(*hstmt); });
}

DAM_HCOL dam_getColToSet(DAM_HVALUESET hValueSet) {
  TRACE_HANDLE(hValueSet);
  return hValueSet->column;
}

int dam_getValueToSet(DAM_HVALUESET hValueSet, int type, const void** data, int* length) {
  TRACE_HANDLE(hValueSet);
  // Set first, so the outputs hold a null of the requested type if the evaluation or conversion
  // fails.
  handOut(Value::null(type), data, length);
  return guarded(DAM_FAILURE, [&] {
    SqlValueSet& pair = *hValueSet;
    // No conversion is needed if the type already matches, so the kept data is handed out without
    // another copy.
    if (pair.value && pair.value->isLiteral() && pair.value->type == type)
      return handOut(*pair.value, data, length);
    Evaluation evaluation(statementOf(*pair.node));
    // Puts a value into the memory of the pair, where it outlasts the evaluation of this call.
    auto keep = [&](const Value& v) {
      return pair.memory->make<Value>(copyValue(v, *pair.memory));
    };
    // The expression is evaluated only once. Its value is kept in the pair, so asking again, even
    // for another type, starts from the same value.
    if (!pair.value)
      pair.value = keep(literalValue(
          "dam_getValueToSet", [&] { return evaluation->evaluate(*pair.expression, nullptr); }));
    // Converts from the kept value, never from an earlier conversion: asking for a string and then
    // for an integer converts the original both times.
    const Value value = inRequestedType(*pair.value, type, evaluation->scratch());
    // The converted literal may lie in scratch memory that ends with this call, so it is copied to
    // the pair's memory before it is handed out.
    return handOut(pair.value->isLiteral() ? *keep(value) : value, data, length);
  });
}

DAM_HVALEXP damex_getFirstInsertValueExp(DAM_HQUERY hquery, DAM_HROW hrow) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return expressionOf(firstPair(*hquery, hrow), nullptr); });
}

DAM_HVALEXP damex_getNextInsertValueExp(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return expressionOf(nextPair(*hquery), nullptr); });
}

DAM_HVALEXP damex_getFirstUpdateSet(DAM_HQUERY hquery, DAM_HROW hrow, DAM_HCOL* column) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return expressionOf(firstPair(*hquery, hrow), column); });
}

DAM_HVALEXP damex_getNextUpdateSet(DAM_HQUERY hquery, DAM_HCOL* column) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return expressionOf(nextPair(*hquery), column); });
}

int dam_add_scalarEx(XM_TREE tree, DAM_HSCALARLIST functions, const char* name, int iMapAsColumn,
                     int iConstantFunc, int iResXoType, int iLength, int iPrecision, int iScale,
                     int iNumInputParams, DAM_SCALAR_FUNCTION function) {
  TRACE(TM_CALL | TM_INFORMATION,
        "%s(%s) called. iMapAsColumn=%d, iConstantFunc=%d, iResXoType=%d, iLength=%d, "
        "iPrecision=%d, iScale=%d",
        __func__, name, iMapAsColumn, iConstantFunc, iResXoType, iLength, iPrecision, iScale);
  return guarded(DAM_FAILURE, [&] {
    // The name is copied to the tree, so the provider's buffer may go away after the call, but the
    // tree must outlive the function list.
    const std::string_view kept = orDefault(tree).copy(textOf(name));
    // A provider's CONVERT takes the name of its type, as the built-in one that it hides does.
    const SqlScalarDesc* const hidden = findBuiltInFunction(kept);
    // Without a scale, a NUMERIC result takes the default scale of its type. Other types keep
    // kNotSet, and a scale that was given is kept as it is.
    const bool isBareNumeric = iResXoType == SQL_NUMERIC && iScale == kNotSet;
    // The entry runs through Call::runRegistered, with the provider's function kept beside it. A
    // built-in function of the same name lends its rules for the result's type and size.
    functions->functions.push_back(
        {.name = kept,
         .body = Call::runRegistered,
         .resultType = {iResXoType, hidden ? hidden->resultType.size : largestSize},
         .argumentCount = iNumInputParams,
         .messageName = kept,
         .result = hidden ? hidden->result : ResultIs::kComputed,
         .constant = iConstantFunc != 0,
         .mapAsColumn = iMapAsColumn != 0,
         .length = iLength,
         .precision = iPrecision,
         .scale = isBareNumeric ? getTypeDefaults(SQL_NUMERIC).scale : iScale,
         .registered = function});
    return DAM_SUCCESS;
  });
}

int dam_add_scalar(XM_TREE tree, DAM_HSCALARLIST functions, const char* name, int iConstantFunc,
                   int iResXoType, int iNumInputParams, DAM_SCALAR_FUNCTION function) {
  TRACE(TM_CALL | TM_INFORMATION,
        "%s(%s) called. iConstantFunc=%d, iResXoType=%d, iNumInputParams=%d", __func__, name,
        iConstantFunc, iResXoType, iNumInputParams);
  // The short form leaves length, precision and scale unset, so a NUMERIC result gets the default
  // scale.
  return dam_add_scalarEx(tree, functions, name, false, iConstantFunc, iResXoType, kNotSet, kNotSet,
                          kNotSet, iNumInputParams, function);
}

int dam_describeScalarEx(DAM_HVALEXP_LIST hValExpList, char* name, int* argumentCount, int* type,
                         int* length, int* precision, int* scale) {
  TRACE_HANDLE(hValExpList);
  const SqlScalarCall* call = callOf(hValExpList);
  if (!call) return DAM_FAILURE;
  // The name buffer must have room for DAM_NAME_SIZE. The numeric outputs may be null, as
  // dam_describeScalar shows.
  copyOut(call->name, name, DAM_NAME_SIZE);
  setOut(argumentCount, call->arguments.size());
  setOut(type, call->resultType);
  setOut(length, call->length);
  setOut(precision, call->precision);
  setOut(scale, call->scale);
  return DAM_SUCCESS;
}

int dam_describeScalar(DAM_HVALEXP_LIST hValExpList, char* name, int* argumentCount) {
  TRACE_HANDLE(hValExpList);
  return dam_describeScalarEx(hValExpList, name, argumentCount, nullptr, nullptr, nullptr, nullptr);
}

DAM_HVALEXP dam_getFirstValExp(DAM_HVALEXP_LIST hValExpList) {
  TRACE_HANDLE(hValExpList);
  return firstOf<SqlValExpList>(hValExpList);
}

DAM_HVALEXP dam_getNextValExp(DAM_HVALEXP_LIST hValExpList) {
  TRACE_HANDLE(hValExpList);
  return nextOf<SqlValExpList>(hValExpList);
}

int dam_getValueOfExp(XM_TREE tree, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp, int type,
                      const void** data, int* length) {
  TRACE_HANDLE(hValExp);
  return getArgument(tree, hValExpList, hValExp, type, data, length, nullptr);
}

int dam_getValueOfExpEx(XM_TREE tree, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp, int type,
                        const void** data, int* length, DAM_HVAL* hval) {
  TRACE_HANDLE(hValExp);
  return getArgument(tree, hValExpList, hValExp, type, data, length, hval);
}

// The type is found by evaluating the argument, not by looking at its declaration. The result is 0
// if there is no expression or the evaluation fails.
int dam_getValueTypeOfExp(XM_TREE, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp) {
  TRACE_HANDLE(hValExp);
  if (!hValExp) return 0;
  return guarded(0, [&] {
    return withArgument("dam_getValueTypeOfExp", hValExpList, *hValExp,
                        [](const Value& value, Arena&) { return value.type; });
  });
}

// Copies the provider's data and checks it. The node isn't marked for freeing, so it lasts as long
// as its tree and dam_freeVal leaves it alone.
DAM_HVAL dam_createVal(XM_TREE tree, int type, const void* data, int length) {
  TRACE(TM_CALL, "%s(iXoType=%d, Length=%ld) called.", __func__, type, length);
  return guarded(nullptr, [&] {
    XmTree& memory = orDefault(tree);
    Value value = copyData(type, data, length, memory);
    // Only a literal has a date to look at, so a null of a date type passes without this check.
    if (value.isLiteral() && isDateTime(type) && !validateDateTime(*value.dateTime, type))
      fail(Message::InvalidDateTimeLiteral);
    // Working memory for the decimal check. It ends with this block, which is why the checked
    // decimal is copied to the tree again.
    Arena arena;
    if (isDecimal(type)) value = copyValue(checkedDecimal(value, arena), memory);
    return &makeValue(memory.allocate(sizeof(SqlValNode)), value);
  });
}

void dam_freeVal(DAM_HVAL hval) {
  TRACE_HANDLE(hval);
  // Null and nodes without the mark are ignored, so a provider may call this for any value that it
  // was given.
  if (!hval || !hval->freeAfterUse) return;
  TRACE(TM_DETAIL, "%s(hval=0x%lx) is marked for FreeAfterUse.", __func__, hval);
  XmTree::freeItem(hval);
}

int dam_get_cur_ordinal(DAM_HSTMT hstmt, const DAM_WCHAR* name) {
  return guarded(0, [&] { return Evaluation(*hstmt->hstmt)->nextOrdinal(textOf(name)); });
}

DAM_HVAL damex_getFirstTableQueryVal(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return firstResult(*hquery); });
}

DAM_HVAL damex_getNextTableQueryVal(DAM_HQUERY hquery) {
  TRACE_HANDLE(hquery);
  return guarded(nullptr, [&] { return nextResult(*hquery); });
}

int dam_getQueryFirstResultValue(DAM_HQUERY hquery, int* type, const void** data, int* length) {
  TRACE_HANDLE(hquery);
  return guarded(DAM_FAILURE,
                 [&] { return describeResult(firstResult(*hquery), type, data, length); });
}

int dam_getQueryNextResultValue(DAM_HQUERY hquery, int* type, const void** data, int* length) {
  TRACE_HANDLE(hquery);
  return guarded(DAM_FAILURE, [&]() -> int {
    // With two results, the calls after the first give the second one, then DAM_NO_DATA_FOUND,
    // then DAM_FAILURE, since by then the walk is over.
    if (stateOf(*hquery).nextResult == CallbackState::kNoWalk) return DAM_FAILURE;
    return describeResult(nextResult(*hquery), type, data, length);
  });
}
