#include "engine/exec/join_table.h"

#include "engine/eval/comparison.h"
#include "engine/plan/chains.h"

namespace engine {
namespace {

std::vector<KeyPart> partsOf(const DamConn& connection,
                             const std::vector<JoinKeys::Equality>& equalities) {
  std::vector<KeyPart> parts;
  parts.reserve(equalities.size());
  for (const auto& [cond, inner, outer] : equalities) {
    parts.push_back(
        {RowLayout::kNoSlot, cond->compareType, comparisonFlags(connection, cond->left)});
  }
  return parts;
}

}  // namespace

int rowsReadBy(SqlValExp* side, const SqlResultTable& table) {
  int rows = kNeither;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(side, Reach::kOwnStatement)) {
    if (exp->query() || (exp->call && !exp->call->constant)) return kBoth;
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
                   const std::vector<Equality>& equalities)
    : evaluator_(evaluator), encoder_(partsOf(evaluator.statement().connection, equalities)) {
  for (const auto& [cond, inner, outer] : equalities) {
    innerSides_.push_back({inner, plainSlotOf(*inner, table)});
    outerSides_.push_back({outer, plainSlotOf(*outer, table)});
  }
}

// The way of a key that has to be computed or converted, and of a NULL.
bool JoinKeys::append(size_t part, Side side, const SqlRow& row) {
  const Arena::Scope scope(evaluator_.scratch());
  Value value = side.slot == RowLayout::kNoSlot ? evaluator_.evaluate(*side.expression, &row)
                                                : row.read(side.slot);
  if (value.isNull()) return false;
  const XoType type = encoder_.parts()[part].type;
  // A value that stays wider than the comparison's type equals none that is of that type.
  if (value.type != type &&
      !(makeComparable(value, type, evaluator_.scratch()) && encodeAlike(value.type, type))) {
    return false;
  }
  encoder_.append(part, value);
  return true;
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
