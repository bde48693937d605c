#include "engine/exec/join_table.h"

#include "engine/eval/comparison.h"

namespace engine {
namespace {

// '1.5' beside an INTEGER is compared as 1.5, and a time of day beside a DATE as a TIMESTAMP. No
// such value equals one of the comparison's type, but in an order it has its place.
XoType typeOfKey(const JoinKeys::Equality& equality) {
  const SqlCond& cond = *equality.cond;
  const bool isExact = isInteger(cond.compareType);
  if (!equality.isRange || !(isExact || cond.compareType == SQL_DATE)) return cond.compareType;
  for (const SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (operand && !encodeAlike(operand->resultType.code, cond.compareType))
      return isExact ? SQL_NUMERIC : SQL_TIMESTAMP;
  }
  return cond.compareType;
}

std::vector<KeyPart> partsOf(const DamConn& connection,
                             const std::vector<JoinKeys::Equality>& equalities) {
  std::vector<KeyPart> parts;
  parts.reserve(equalities.size());
  for (const JoinKeys::Equality& equality : equalities) {
    parts.push_back(
        {RowLayout::kNoSlot, typeOfKey(equality), comparisonFlags(connection, *equality.cond)});
  }
  return parts;
}

}  // namespace

int rowsReadBy(SqlNode* root, const SqlResultTable& table) {
  int rows = kNeither;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(root, Reach::kOwnStatement)) {
    // The list of a NOT IN has no columns.
    if ((exp->query() && !nodesOf<SqlColNode>(exp->query()).empty()) ||
        (exp->call && !exp->call->constant))
      return kBoth;
    if (const SqlColNode* column = exp->column()) {
      const bool own = !column->isCorrelated() && table.slotOf(*column) >= table.firstOwnSlot;
      rows |= own ? kOwnRecord : kOuterRow;
    }
  }
  return rows;
}

std::optional<JoinKeys::Equality> equalityOf(const SqlCond* cond, const SqlResultTable& table) {
  if (!cond || cond->op != kOpEqual || cond->compareType == XO_TYPE_ANY) return std::nullopt;
  for (const auto& [own, outer] : {std::pair(cond->left, cond->right), {cond->right, cond->left}}) {
    if (rowsReadBy(own, table) == kOwnRecord && !(rowsReadBy(outer, table) & kOwnRecord))
      return JoinKeys::Equality{cond, own, outer};
  }
  return std::nullopt;
}

int plainSlotOf(const SqlValExp& exp, const SqlResultTable& table) {
  const SqlColNode* column = exp.column();
  const bool plain =
      column && !exp.negated && !column->isCorrelated() && column->arrayIndex == kNotSet;
  return plain ? table.slotOf(*column) : RowLayout::kNoSlot;
}

JoinKeys::JoinKeys(Evaluator& evaluator, const SqlResultTable& table,
                   const std::vector<Equality>& equalities, const Operands& beside)
    : evaluator_(evaluator),
      table_(table),
      beside_(beside),
      encoder_(partsOf(evaluator.statement().connection, equalities)) {
  const auto sideOf = [&](const Equality& equality, const SqlValExp* exp) {
    return Side{exp, plainSlotOf(*exp, table), equality.cond->compareType, equality.isRange,
                engine::dropsBlanks(evaluator.statement().connection, *equality.cond, exp)};
  };
  for (const Equality& equality : equalities) {
    innerSides_.push_back(sideOf(equality, equality.inner));
    outerSides_.push_back(sideOf(equality, equality.outer));
  }
}

// The way of a key that has to be computed or converted, and of a NULL.
bool JoinKeys::append(size_t part, const Side& side, const SqlRow& row) {
  const Arena::Scope scope(evaluator_.scratch());
  Value value;
  if (side.slot != RowLayout::kNoSlot) {
    value = row.read(side.slot);
  } else {
    const size_t known = evaluator_.errors().size();
    try {
      value = evaluator_.evaluate(*side.expression, &row);
    } catch (const Failure&) {
      if (!isRuledOut(row, rowsReadBy(const_cast<SqlValExp*>(side.expression), table_))) throw;
      evaluator_.errors().resize(known);
      return false;
    }
  }
  if (value.isNull()) return false;
  const XoType type = side.compareType;
  const uint32_t op = side.isRange ? kOpOrder : kOpEqual;
  if (value.type != type && !makeComparable(value, type, evaluator_.scratch(), op)) return false;
  // SQLite's INTEGER may hold more than 32 bits, as a barcode that is a text in the other table.
  if (!side.isRange && isInteger(type) && !isInteger(value.type))
    makeComparable(value, SQL_BIGINT, evaluator_.scratch());
  // A value that stays wider than the comparison's type equals none that is of that type.
  if (!side.isRange && !encodeAlike(value.type, type)) return false;
  encoder_.append(part, side.dropsBlanks ? withoutBlanks(value) : value);
  return true;
}

// Whether a condition on constants and columns of `rows` alone, which `row` has, keeps it from any
// match.
bool JoinKeys::isRuledOut(const SqlRow& row, int rows) {
  return std::ranges::any_of(beside_, [&](SqlLogicExp* condition) {
    bool holds = true;
    return (rowsReadBy(condition, table_) | rows) == rows &&
           succeedsQuietly([&] { holds = evaluator_.holds(condition, &row); }) && !holds;
  });
}

JoinTable::Entry& JoinTable::add(JoinKeys::Key key, const SqlRow& row) {
  int count = slotCount_;
  while (count > 0 && row.read(firstSlot_ + count - 1).isEmpty()) --count;
  auto* entry =
      new (memory_.allocate(sizeof(Entry) + count * sizeof(Value))) Entry{.cellCount = count};
  auto* cells = reinterpret_cast<Value*>(entry + 1);
  for (int i = 0; i < count; ++i)
    new (cells + i) Value(copyValue(row.read(firstSlot_ + i), memory_));
  const uint32_t number = key ? index_.insert(*key) : KeyIndex::kAbsent;
  List& list = !key ? keyless_ : number == lists_.size() ? lists_.append({}) : lists_[number];
  if (list.last) entry->place = std::min<uint8_t>(list.last->place + 1, kMany + 1);
  (list.last ? list.last->next : list.first) = entry;
  list.last = entry;
  ++size_;
  return *entry;
}

void JoinTable::clear() {
  index_.clear();
  memory_.release();
  lists_.clear();
  keyless_ = {};
  size_ = 0;
}

void fillWithNulls(SqlRow& row) {
  const SqlResultTable& table = resultTableOf(row);
  for (int slot = table.firstOwnSlot; slot < table.columnSlotCount; ++slot) {
    row.cells()[slot] = Value::null(table.slotColumns[slot]->type.code);
    row.cells()[slot].flags = Value::kOuterJoinNull;
  }
}

}  // namespace engine
