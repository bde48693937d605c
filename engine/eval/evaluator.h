// Computes expressions and decides conditions for rows.
//
// One evaluator serves one execution. The first time that it meets a condition it settles all that
// doesn't depend on the row (the comparison, constants in their converted form, a prepared LIKE
// pattern, the sorted values of an IN) and notes it in the node; constant expressions are likewise
// computed when they are first needed. The notes lapse with the evaluator, so the next execution
// sees new markers and a new clock.
//
// A failure is recorded and thrown. A value that can't be converted for a comparison is no failure:
// like a NULL, it makes the comparison unknown.
#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

#include "engine/base/statement.h"
#include "engine/eval/remembered_answers.h"
#include "engine/tree/nodes.h"
#include "engine/types/row.h"

namespace engine {

// The first column of a subquery, if that has outgrown memory.
struct StoredValues {
  virtual ~StoredValues() = default;
  virtual bool contains(const Value& value) = 0;

  Value least, greatest;  // empty if there are only NULLs
  bool hasNull = false;
};

// How the evaluator has subqueries run. Value lists never come here.
class Subqueries {
 public:
  static constexpr size_t kAllRows = SIZE_MAX;

  // The result of `query`, of which only the first `enough` rows will be looked at. A correlated
  // query is run anew, and its rows must last until it is run again; its correlated columns are
  // read through the evaluator, which knows the enclosing rows. Any other is asked for once.
  virtual std::span<SqlRow* const> rowsOf(SqlStmtNode& query, size_t enough) = 0;
  // Its values as a comparison with `type` and `flags` has them, if they are too many for memory;
  // else null. Each query is asked for in one way only.
  virtual StoredValues* storedValuesOf(SqlStmtNode&, XoType, unsigned) { return nullptr; }
  // Of one that isn't correlated.
  virtual bool isEmpty(SqlStmtNode& query) { return rowsOf(query, kAllRows).empty(); }
  // Whether a correlated query may be left out for an outer row with the same values as another.
  virtual bool canRepeatAnswers(SqlStmtNode&) { return false; }

 protected:
  ~Subqueries() = default;
};

// A text must be all of the number that it is taken for, or empty, which is 0.
Value operandAs(const Value& value, XoType type, Arena& arena, std::string_view advice = {});

// Whether any operand of an AND or an OR decides it. One that fails, as x / y = 2 where y is 0,
// does so only for a row that none of the others decides. `errors` is where it fails.
template <class Operands, class Decides>
bool anyDecides(ErrorList& errors, const Operands& operands, const Decides& decides) {
  const size_t known = errors.size();
  auto operand = operands.begin();
  try {
    for (; operand != operands.end(); ++operand)
      if (decides(*operand)) return true;
    return false;
  } catch (const Failure&) {
    const auto decidesQuietly = [&](const auto& other) {
      bool decided = false;
      return succeedsQuietly([&] { decided = decides(other); }) && decided;
    };
    if (!std::any_of(operand + 1, operands.end(), decidesQuietly)) throw;
    errors.resize(known);
    return true;
  }
}

class BoundCondition;

// What `column = 7` asks of a row.
struct WantedNumber {
  int slot;
  double number;
};

class Evaluator {
 public:
  // It is `statement.evaluator` for as long as it lives. Without `subqueries` a subquery fails.
  explicit Evaluator(DamStmt& statement, Subqueries* subqueries = nullptr);
  ~Evaluator();
  Evaluator(const Evaluator&) = delete;

  // `row` may be null if no column of the query is read. A set function gives its result if the row
  // holds results, and otherwise its operand. The value points into the row, the tree or scratch():
  // put an Arena::Scope around the call and the value's use.
  //
  // This is where decimals are rounded: what leaves an expression to be selected, compared, grouped
  // by or given to a function is finished, and nothing before. SUM and AVG get their operands
  // unrounded.
  Value evaluate(const SqlValExp& expression, const SqlRow* row);
  // The same for what goes on into exact arithmetic: a decimal comes as it was computed.
  Value evaluateUnrounded(const SqlValExp& expression, const SqlRow* row);

  // Computes a constant expression now, and not when it is first needed.
  void precompute(const SqlValExp& expression);

  // Whether it is true, as a null expression is. These leave nothing behind in scratch().
  bool holds(const SqlLogicExp* expression, const SqlRow* row) {
    return !expression || comesOut(Truth::True, *expression, row);
  }
  bool holds(const SqlCond& condition, const SqlRow* row) {
    return test(condition, row) == Truth::True;
  }
  // The conjuncts in fewer steps: planning spells a NOT IN out, and here it is put together again.
  // They last as long as the evaluator.
  std::vector<SqlLogicExp*> gathered(const std::vector<SqlLogicExp*>& conjuncts) {
    return gather(conjuncts, SqlLogicType::kAnd);
  }

  // What the condition asks of rows with this layout, if it is such a one. Rows without the number
  // can be left out.
  std::optional<WantedNumber> wantedNumber(const SqlCond& condition, const SqlRow& row);

  // The same as `holds` without notes, for a condition that is made for one use or whose literals
  // change.
  bool holdsOnce(const SqlCond& condition, const SqlRow* row);

  // Whether constants alone show that no row can satisfy `where`.
  bool neverHolds(const SqlLogicExp* where);

  // Fills the calculated slots that are still empty, except those of COUNT(*).
  void completeCalculatedSlots(SqlRow& row);

  // The values of a value list, or the first column of a subquery, in scratch().
  std::span<const Value> valuesOf(SqlStmtNode& query, const SqlRow* row);

  // A correlated column is read from the row of its own query.
  Value readColumn(const SqlColNode& column, const SqlRow* row) const;

  // dam_get_cur_ordinal: counts the calls that have come in a row with this name.
  int nextOrdinal(std::u16string_view name);

  Arena& scratch() { return scratch_; }
  DamStmt& statement() const { return statement_; }
  // The same as currentErrors(), but cheap enough for each row.
  ErrorList& errors() const { return *statement_.connection.context.errors; }

 private:
  friend class Call;
  friend class BoundCondition;
  enum class Truth : uint8_t { False, True, Unknown };
  // A row whose correlated subquery is running.
  struct EnclosingRow {
    const SqlRow* row;
    const EnclosingRow* outer;
  };
  // While it lives, `row` heads the list in which readColumn looks for outer columns.
  struct Entered : EnclosingRow {
    Entered(const EnclosingRow*& innermost, const SqlRow* row)
        : EnclosingRow{row, innermost}, innermost(innermost) {
      innermost = this;
    }
    ~Entered() { innermost = outer; }
    const EnclosingRow*& innermost;
  };

  // What is noted about a constant expression: its value, that in the type first asked for, and
  // that for exact arithmetic.
  struct Constant {
    Value value, converted, unrounded;
  };

  Constant& constant(const SqlValExp& expression);
  // The value of a constant expression in `type`; null for any other, or if it doesn't convert.
  const Value* constantAs(const SqlValExp& expression, XoType type);
  Value evaluateQuietly(const SqlValExp& expression, const SqlRow* row);
  Value compute(const SqlValExp& expression, const SqlRow* row);
  Value computeChain(const SqlValExp& expression, const SqlRow* row);
  Value combine(const SqlValExp& operation, Value left, Value right);
  Value combineExactly(const SqlValExp& operation, Value left, Value right);
  // A decimal as its expression shows it, in the type and with the places of that.
  Value finished(const SqlValExp& expression, const Value& value);
  Value choose(const SqlValExp& expression, const SqlRow* row);
  // What CASE, DECODE or IFNULL gives for a row: the `value` of `chosen`, in the type of the whole.
  // A text among numbers must be one: '-' isn't 0, nor '0.99' among integers.
  Value convertChosen(const SqlValExp& chosen, const Value& value, XoType type);
  Value readLeaf(const SqlValNode& leaf, const SqlRow* row);
  Value readSubquery(SqlStmtNode& query, const SqlRow* row);
  std::span<SqlRow* const> run(SqlStmtNode& query, const SqlRow* row, size_t enough);
  bool exists(SqlStmtNode& query, const SqlRow* row);
  // Null if the query must be run.
  RememberedAnswers::Answer* answerFor(SqlStmtNode& query, const SqlRow* row);

  bool comesOut(Truth wanted, const SqlLogicExp& expression, const SqlRow* row);
  std::span<SqlLogicExp* const> operandsOf(const SqlLogicExp& chain);
  std::vector<SqlLogicExp*> gather(const std::vector<SqlLogicExp*>& operands, SqlLogicType type);
  BoundCondition& bound(const SqlCond& condition);
  // Whether `value`, which is that of `operand`, equals what the WHEN names.
  bool matches(const SqlValExp& operand, const Value& value, const SqlCaseWhen& when,
               const SqlRow* row);
  Truth test(const SqlCond& condition, const SqlRow* row);

  template <class T>
  T* noted(const ExecutionNote& note) const {
    return note.execution == execution_ ? static_cast<T*>(note.data) : nullptr;
  }
  template <class T>
  T* note(ExecutionNote& note, T* data) const {
    note.execution = execution_;
    note.data = data;
    return data;
  }

  DamStmt& statement_;
  Subqueries* subqueries_;
  Evaluator* previous_;
  uint64_t execution_;
  bool dumps_;
  bool precomputing_ = false;
  Arena scratch_;
  XmTree notes_;
  std::unordered_map<const SqlStmtNode*, std::span<SqlRow* const>> fixedResults_;
  std::unordered_map<const SqlStmtNode*, RememberedAnswers> answers_;
  const EnclosingRow* enclosing_ = nullptr;
  XmTree providerMemory_;  // for registered functions; emptied when the outermost returns
  int providerCalls_ = 0;
  std::u16string ordinalName_;
  int ordinal_ = 0;
};

// Fails unless the row has a value for every column that is used in one of the ways of `usageMask`,
// or for those of the statement's own table only.
void requireComplete(const SqlRow& row, unsigned usageMask, bool ownColumnsOnly);

}  // namespace engine
