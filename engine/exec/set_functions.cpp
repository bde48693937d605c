/*
 * Computes the set functions of a statement over groups, whose states are plain blocks of bytes.
 * The constructor gives each function an offset in the block. For each row accumulate adds the
 * operands to the state of its group, endGroups adds the distinct ones that had to wait, and
 * finish turns the state into result cells; the calls must come in this order. No constructor runs
 * on a state, so zero bytes have to mean that nothing has been met yet.
 */
#include "engine/exec/set_functions.h"

#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/exec/external_sort.h"
#include "engine/exec/key_index.h"
#include "engine/types/arithmetic.h"

namespace engine {
namespace {

// The count is of operands that were not null. At zero the result is null, whatever the sum holds.
struct Total {
  int64_t count;
  Sum sum;
};

// Where the operands' types are not known beforehand, the result is of the type that they all have
// in common.
struct OpenTotal {
  Total total;
  XoType type;
};

// All zero at first, which must read as an empty value: that is how `take` knows the first
// operand.
struct Extreme {
  Value value;
  char* room;  // for the value's data, used again while the next one fits
  size_t roomSize;
};

// The operands that a function with DISTINCT has met, each with the number of its group. Once these
// fill their memory, others wait in a sort, and are taken when all have come.
class SeenValues {
 public:
  static constexpr int kGroup = 0, kValue = 1, kBoth[] = {kGroup, kValue};

  // The index and the sort can hold rows at the same time, so each gets half of the bytes. A limit
  // in rows is not split.
  SeenValues(DamStmt& statement, const KeyPart& value, MemoryLimit limit)
      : statement_(statement), limit_(limit.dividedBy(2)), keys_({{kGroup, SQL_BIGINT}, value}) {}

  // True if the caller should count the value now. False means a repeat or, once the index is
  // full, also a value that it does not know, which is put off until `finish`. A value in the
  // index never goes to the sort, so none is counted twice.
  bool isNew(int64_t group, const Value& value) {
    keys_.begin();
    keys_.append(kGroup, Value::ofInteger(group, SQL_BIGINT));
    keys_.append(kValue, value);
    if (isFull_) {
      if (index_.find(keys_.key()) == KeyIndex::kAbsent) putOff(group, value);
      return false;
    }
    const size_t before = index_.size();
    // A new key gets the size from before as its number: with three keys inside, a fourth gets 3.
    // Any other number belongs to a key that was there already.
    if (index_.insert(keys_.key()) != before) return false;
    // The value that fills the index is still counted at once; the ones after it are put off.
    isFull_ = limit_.reachedBy(index_.size(), index_.bytes());
    return true;
  }

  // Gives those that wait to take(group, value), each once, and forgets all.
  template <class Take>
  void finish(Take take) {
    if (waiting_) {
      waiting_->finish();
      std::optional<std::string> last;
      Arena memory;
      while (const SortEntry* entry = waiting_->next()) {
        // The sort brings equal keys together, so a look at the last one is enough. Group and
        // value pairs (1,5), (2,5), (1,5) come as (1,5), (1,5), (2,5), and the second is skipped.
        if (last && keys_.compare(entry->key(), *last) == 0) continue;
        last = entry->key();
        // The data of a cell may lie here until the next entry, so `take` has to copy what it
        // wants to keep.
        memory.reset();
        Value cells[std::size(kBoth)];
        FieldReader(entry->payload(), memory).decode(kBoth, cells);
        take(cells[kGroup].integer, cells[kValue]);
      }
      waiting_.reset();
    }
    // The keys contain group numbers, which may be used again for other groups after this.
    index_.clear();
    isFull_ = false;
  }

 private:
  void putOff(int64_t group, const Value& value) {
    if (!waiting_) waiting_.emplace(statement_, keys_, limit_);
    pair_->cells()[kGroup] = Value::ofInteger(group, SQL_BIGINT);
    pair_->cells()[kValue] = value;
    waiting_->add(keys_.key(), *pair_, kBoth);
  }

  DamStmt& statement_;
  const MemoryLimit limit_;
  KeyEncoder keys_;
  KeyIndex index_{keys_};
  bool isFull_ = false;
  const RowLayout layout_{.slotCount = std::size(kBoth)};
  ScratchRow pair_{layout_};
  std::optional<ExternalSort> waiting_;
};

template <class State>
State& stateAt(const char* bytes) {
  // Looks at the bytes where they lie, so they must be aligned for State. The cast lets `finish`
  // use this on a const state, which it only reads.
  return *reinterpret_cast<State*>(const_cast<char*>(bytes));
}

void keep(Extreme& extreme, const Value& value, Arena& memory) {
  if (value.isSelfContained() || !value.isLiteral()) {
    extreme.value = copyValue(value, memory);
    return;
  }
  const size_t size = value.length + kTerminatorSize;
  if (size > extreme.roomSize) {
    // Room at least doubles, so that ever longer texts do not take new memory each time. Sizes of
    // 10, 12 and 18, with terminator, lead to rooms of 10 and 20, and the third fits into the
    // second.
    extreme.roomSize = std::max(size, 2 * extreme.roomSize);
    extreme.room = static_cast<char*>(memory.allocate(extreme.roomSize));
  }
  std::fill_n(std::copy_n(value.bytes, value.length, extreme.room), kTerminatorSize, '\0');
  extreme.value = Value::pointingTo(extreme.room, value.length, value.type);
}

void add(OpenTotal& total, Value value, Arena& scratch) {
  // What is not a number is added as a DOUBLE. If the conversion gives null, it does not count for
  // an average either.
  if (!isNumber(value.type)) value = convert(value, SQL_DOUBLE, scratch);
  if (value.isNull()) return;
  // Before the first operand the type means nothing, so that operand sets it and later ones are
  // combined with it.
  total.type = total.total.count++ ? commonType(total.type, value.type) : value.type;
  total.total.sum.add(value);
}

Value resultOf(const Total& total, bool average, XoType type, DecimalForm form, Arena& memory) {
  // No operands make a sum null rather than 0, and an average never divides by zero.
  if (total.count == 0) return Value::null(type);
  return average ? total.sum.average(type, total.count, memory, form)
                 : total.sum.total(type, memory, form);
}

}  // namespace

struct SetFunctions::Function {
  bool isSum() const { return kind & (kSetSum | kSetAvg); }
  // Must agree with the type that take, takeConverted and finish read at the function's offset.
  size_t stateBytes() const {
    if (isSum()) return type == XO_TYPE_ANY ? sizeof(OpenTotal) : sizeof(Total);
    return kind & (kSetMin | kSetMax) ? sizeof(Extreme) : sizeof(int64_t);
  }

  // For a sum or an extreme: an operand of the type `direct`, and one of any type.
  [[gnu::always_inline]] void take(char* state, const Value& value, Arena& memory) const {
    if (isSum()) {
      Total& total = stateAt<Total>(state);
      ++total.count;
      return isExact ? total.sum.addExactly(value) : total.sum.add(value);
    }
    Extreme& extreme = stateAt<Extreme>(state);
    const int order = extreme.value.isEmpty() ? 0 : compare(value, extreme.value);
    // An equal operand changes nothing, so the first of several equal ones stays.
    if (extreme.value.isEmpty() || (kind == kSetMax ? order > 0 : order < 0))
      keep(extreme, value, memory);
  }
  [[gnu::noinline]] void takeConverted(char* state, Value value, Arena& memory,
                                       Arena& scratch) const {
    const Arena::Scope scope(scratch);
    const bool isTaken = encodeAlike(value.type, type) || (isExact && exactValue(value));
    if (!isTaken) value = convert(value, type, scratch);
    if (value.isNull()) return;  // an empty text, where a number is wanted
    // An open total has a type to keep up to date, which the common path does not do.
    if (isSum() && type == XO_TYPE_ANY) return add(stateAt<OpenTotal>(state), value, scratch);
    take(state, value, memory);
  }

  uint32_t kind;
  int slot;
  // Where its state begins in the block of a group.
  size_t offset;
  XoType type;
  XoType direct;  // the operands' own type, if it needs no conversion
  bool isExact;   // of a sum: a DOUBLE stands for a decimal
  DecimalForm form;
  Compare compare;
  // Null without DISTINCT.
  std::unique_ptr<SeenValues> seen;
};

SetFunctions::SetFunctions() = default;
SetFunctions::SetFunctions(SetFunctions&&) noexcept = default;
SetFunctions::~SetFunctions() = default;

SetFunctions::SetFunctions(DamStmt& statement, const SqlResultTable& table, MemoryLimit limit)
    : scratch_(std::make_unique<Arena>()) {
  const DamConn& connection = statement.connection;
  const auto isDistinct = [](const auto& each) {
    return (each.expression->setFunctions & kSetDistinct) != 0;
  };
  // The functions with DISTINCT share the bytes evenly, and the maximum avoids a division by zero
  // if there are none. Of 12 MB, three such functions get 4 MB each, which SeenValues splits into
  // 2 and 2.
  const MemoryLimit share =
      limit.dividedBy(std::max<size_t>(std::ranges::count_if(table.calculated, isDistinct), 1));
  for (const auto& [slot, exp] : table.calculated) {
    if (!exp->setFunctions) continue;
    const SqlTypeInfo& type = exp->resultType;
    const bool isDirect = type.code != XO_TYPE_ANY && encodeAlike(exp->operandType, type.code);
    const bool isExactSum = exp->isExact && exp->setFunctions & (kSetSum | kSetAvg);
    Function& function = functions_.emplace_back(
        Function{exp->setFunctions & ~kSetDistinct, slot, stateBytes_, type.code,
                 isDirect ? exp->operandType : XO_TYPE_NONE, isExactSum,
                 DecimalForm{type.shownPlaces(), roundingOfResults(connection)},
                 compareByType(type.code), nullptr});
    if (exp->setFunctions & kSetDistinct) {
      const KeyPart operand{SeenValues::kValue, exp->operandType,
                            comparisonFlags(connection, exp->column())};
      function.seen = std::make_unique<SeenValues>(
          statement, asShown(connection, operand, exp->operandPlaces), share);
    }
    // The next function begins where this one ends: COUNT(a), COUNT(b) and MAX(c) get the offsets
    // 0, 8 and 16.
    stateBytes_ += function.stateBytes();
  }
  TRACE(TM_INFORMATION,
        "dam_initialize_set_function_result_row() CalcResSize=%d. Number of SetFunctions=%d",
        table.calculated.size(), functions_.size());
}

Slots SetFunctions::operandSlots() const {
  Slots slots;
  for (const Function& function : functions_) {
    // A function of the kind kSetCountAll counts rows and reads no operand.
    if (function.kind != kSetCountAll) slots.push_back(function.slot);
  }
  return slots;
}

// Left to itself, the compiler calls it, and a join with three functions takes a tenth longer.
[[gnu::always_inline]] inline void SetFunctions::take(const Function& function, char* state,
                                                      const Value& value, Arena& memory) {
  char* own = state + function.offset;
  if (function.kind == kSetCount) {
    ++stateAt<int64_t>(own);
  } else if (value.type == function.direct || value.type == kUnrounded) [[likely]] {
    function.take(own, value, memory);
  } else {
    function.takeConverted(own, value, memory, *scratch_);
  }
}

void SetFunctions::accumulate(char* state, int64_t group, const SqlRow& row, Arena& memory) {
  for (const Function& function : functions_) {
    if (function.kind == kSetCountAll) {
      ++stateAt<int64_t>(state + function.offset);
      continue;
    }
    const Value& value = row.read(function.slot);
    // Nulls go first, so that they are neither counted nor remembered as seen. isNew records the
    // value, so it must be asked just once for each operand.
    if (value.isNull() || (function.seen && !function.seen->isNew(group, value))) continue;
    take(function, state, value, memory);
  }
}

void SetFunctions::endGroups(const std::function<char*(int64_t)>& stateOf, Arena& memory) {
  for (const Function& function : functions_) {
    if (!function.seen) continue;
    // These are distinct already, so they go to `take` directly; accumulate would ask isNew again.
    // Values of different groups follow each other, hence a stateOf for each.
    function.seen->finish(
        [&](int64_t group, const Value& value) { take(function, stateOf(group), value, memory); });
  }
}

void SetFunctions::finish(const char* state, Value* cells, Arena& memory) const {
  for (const Function& function : functions_) {
    const char* own = state + function.offset;
    const bool average = function.kind == kSetAvg;
    Value& result = cells[function.slot];
    if (function.kind & (kSetCountAll | kSetCount)) {
      result = Value::ofInteger(stateAt<int64_t>(own));
      // Counted in 64 bits, but the result has to fit an INTEGER: 2147483647 passes and 2147483648
      // fails.
      if (!fitsInteger(result.integer, SQL_INTEGER)) failOutOfRange();
    } else if (!function.isSum()) {
      const Value& extreme = stateAt<Extreme>(own).value;
      result = extreme.isEmpty() ? Value::null(function.type) : extreme;
    } else if (function.type == XO_TYPE_ANY) {
      const OpenTotal& open = stateAt<OpenTotal>(own);
      // Without operands open.type was never set, so the null gets XO_TYPE_ANY.
      result =
          resultOf(open.total, average, open.total.count ? open.type : XO_TYPE_ANY, {}, memory);
    } else {
      result = resultOf(stateAt<Total>(own), average, function.type, function.form, memory);
    }
  }
}

}  // namespace engine
