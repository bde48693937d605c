// The five strategies. Conditions and foreign keys are looked up by the pair of tables, so even the
// relaxation, which may pass over all pairs once for each table, takes cubic time at most.
#include "engine/validate/join_strategies.h"

#include "engine/base/strings.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

bool isEqualityLike(const SqlCond& cond) { return cond.op == kOpEqual || cond.op == kOpIn; }

const SqlIndexCol* indexLedBy(const SqlColNode& column) {
  const SqlIndex* index = column.table->indexes.find([&](SqlIndex* candidate) {
    return candidate->front()->type != DAM_INDEX_TABLE_STAT &&
           candidate->front()->columnNumber == column.columnNumber;
  });
  return index ? index->front() : nullptr;
}

// Above 0 when `a` is the better index: the unique one, else the one with more distinct keys.
int compareIndexes(const SqlIndexCol& a, const SqlIndexCol& b) {
  if (!a.nonUnique != !b.nonUnique) return a.nonUnique ? -1 : 1;
  return (a.cardinality > b.cardinality) - (a.cardinality < b.cardinality);
}

// Whether WHERE sets one of the table's columns equal to a value of the enclosing query's row.
bool isTiedToOuterRow(const JoinOrderTableInfo& info) {
  using enum EvalClass;
  return std::ranges::any_of(
      chainOperands(info.restriction, SqlLogicType::kAnd), [&](const SqlLogicExp* conjunct) {
        const SqlCond* cond = conjunct->cond;
        if (!cond || cond->op != kOpEqual) return false;
        const EvalClass left = cond->left->evalClass, right = cond->right->evalClass;
        return (left == kColumn && right == kOuterColumn) ||
               (left == kOuterColumn && right == kColumn);
      });
}

bool isSameTable(const SqlTableNode& a, const SqlTableNode& b) {
  return haveSameSchema(a, b) && sameName(a.name, b.name);
}

}  // namespace

int compareSearches(const JoinOrderTableInfo& a, const JoinOrderTableInfo& b) {
  JoinOrderTrace::comparing(*a.table, *b.table);
  // Having an indexed condition counts first, then that it is an equality, then a unique index,
  // then more distinct keys.
  int verdict;
  if (!a.searchCond || !b.searchCond) {
    verdict = !b.searchCond - !a.searchCond;
  } else if (isEqualityLike(*a.searchCond) != isEqualityLike(*b.searchCond)) {
    verdict = isEqualityLike(*a.searchCond) ? 1 : -1;
  } else if (a.searchIndex->nonUnique == b.searchIndex->nonUnique) {
    verdict = a.searchIndex->cardinality > b.searchIndex->cardinality ? 1 : -1;
  } else {
    verdict = !a.searchIndex->nonUnique;
  }
  if (verdict > 0) JoinOrderTrace::compared(*a.table, *b.table);
  if (verdict < 0) JoinOrderTrace::compared(*b.table, *a.table);
  return verdict;
}

JoinStrategies::JoinStrategies(Validation& v, const SqlStmtNode& stmt,
                               std::vector<JoinOrderTableInfo> tables,
                               const std::vector<SqlCond*>& joinConds)
    : v_(v),
      tables_(std::move(tables)),
      count_(static_cast<int>(tables_.size())),
      trace_(stmt.tables),
      verifyIndex_(v.connection.hasOption(kVerifyIndexOnJoinCondition)),
      links_(count_ * count_) {
  for (const SqlCond* cond : joinConds) {
    const SqlColNode& a = *cond->left->column();
    const SqlColNode& b = *cond->right->column();
    links_[a.tableNumber * count_ + b.tableNumber].push_back({&a, indexLedBy(a)});
    links_[b.tableNumber * count_ + a.tableNumber].push_back({&b, indexLedBy(b)});
  }
}

// ---- Shared steps

void JoinStrategies::setOrder(int table, int number, const char* role) {
  order(table) = number;
  trace_.placed(role, table);
}

void JoinStrategies::resetOrders() {
  for (int i = 0; i < count_; ++i) order(i) = kNotSet;
}

// Also writes the order so far to the trace.
int JoinStrategies::countUndecided() const {
  int undecided = 0;
  trace_.emptyLine();
  for (int i = 0; i < count_; ++i) {
    undecided += !isSet(i);
    trace_.orderOf(i);
  }
  return undecided;
}

bool JoinStrategies::isDecidedBy(const char* strategy) const {
  const bool decided = countUndecided() == 0;
  if (decided) trace_.decidedBy(strategy);
  return decided;
}

// A number behind all that have been given, and high enough for the other tables to fit before it.
int JoinStrategies::startingMaxOrder() const {
  int maxOrder = count_;
  for (int i = 0; i < count_; ++i) maxOrder = std::max(maxOrder, order(i) + 1);
  trace_.maxOrder(maxOrder);
  return maxOrder;
}

// Asks for the foreign keys when they are first needed. The rows come one for each column of a key.
// The first row that is not a key's first column ends the list: it and all later ones are ignored.
const std::vector<JoinStrategies::Relation>& JoinStrategies::relations() {
  if (relations_) return *relations_;
  DamObjList& keys = newObjectList(v_.tree, DAMOBJ_TYPE_FKEY);
  for (const JoinOrderTableInfo& info : tables_) getTableForeignKeyInfo(v_, *info.table, keys);
  relations_.emplace();
  hasKeyRows_ = !keys.empty();
  bool counts = true;
  for (const DamFkeyObjW& key : objectsOf<DamFkeyObjW>(keys)) {
    Relation relation;
    relation.primary.qualifier = {v_.tree, DAMOBJ_TEXT_OF(key, pktable_qualifier)};
    relation.primary.owner = {v_.tree, DAMOBJ_TEXT_OF(key, pktable_owner)};
    relation.primary.name = {v_.tree, DAMOBJ_TEXT_OF(key, pktable_name)};
    relation.foreign.qualifier = {v_.tree, DAMOBJ_TEXT_OF(key, fktable_qualifier)};
    relation.foreign.owner = {v_.tree, DAMOBJ_TEXT_OF(key, fktable_owner)};
    relation.foreign.name = {v_.tree, DAMOBJ_TEXT_OF(key, fktable_name)};
    trace_.foreignKey(relation.primary.name, relation.foreign.name);
    counts = counts && key.key_seq == 1;
    if (counts && !relation.foreign.name.empty()) relations_->push_back(relation);
  }
  isReferenced_.resize(links_.size());
  for (const Relation& relation : *relations_) {
    for (int p = 0; p < count_; ++p) {
      if (!isSameTable(relation.primary, *tables_[p].table)) continue;
      for (int f = 0; f < count_; ++f) {
        if (isSameTable(relation.foreign, *tables_[f].table)) isReferenced_[p * count_ + f] = true;
      }
    }
  }
  return *relations_;
}

// ---- Rules for pairs

// Whether `candidate` may follow `pivot`.
bool JoinStrategies::checkJoinCondition(int pivot, int candidate, bool verifyIndex) const {
  trace_.checkingJoin(pivot, candidate);
  for (const Link& link : links(candidate, pivot)) {
    trace_.joined(pivot, candidate);
    if (!verifyIndex) return true;
    trace_.indexOnJoin(candidate, link.column->name, link.index);
    if (link.index) return true;
    if (tables_[candidate].searchCond) {
      trace_.hasSearchCondition(candidate);
      return true;
    }
  }
  return false;
}

// Whether `a` could come before `b` without becoming a product with the tables up to there.
bool JoinStrategies::checkJoinConditionWithOuterTables(int a, int b) const {
  trace_.checkingOuterTables(a, b);
  bool hasOuter = false;
  for (int outer = 0; outer < count_; ++outer) {
    if (outer == a || outer == b || !isSet(outer) || order(outer) > order(b)) continue;
    hasOuter = true;
    if (links(a, outer).empty()) continue;
    trace_.joinedToOuter(a, outer);
    return true;
  }
  if (hasOuter) trace_.joinedToNoOuter(a);
  return !hasOuter;
}

// The table that can be looked up through an index goes second.
JoinStrategies::Verdict JoinStrategies::getOrderWithJoinCondition(int a, int b) const {
  trace_.checkingIndexes(a, b);
  for (size_t i = 0; i < links(a, b).size(); ++i) {
    trace_.joinFound(a, b);
    const SqlIndexCol* ofA = links(a, b)[i].index;
    const SqlIndexCol* ofB = links(b, a)[i].index;
    if (!ofA && !ofB) {
      trace_.neitherHasIndex(a, b);
      continue;
    }
    Verdict verdict = ofA ? Verdict::kSecondBefore : Verdict::kFirstBefore;
    if (ofA && ofB)
      verdict = getOrderWithIndexes(a, *ofA, b, *ofB);
    else
      trace_.lacksIndex(ofA ? b : a);
    trace_.byIndexes(verdict, a, b);
    return verdict;
  }
  return Verdict::kNone;
}

// Either can be looked up. `b` goes first, unless `a` is free to and has the better index.
JoinStrategies::Verdict JoinStrategies::getOrderWithIndexes(int a, const SqlIndexCol& ofA, int b,
                                                            const SqlIndexCol& ofB) const {
  trace_.bothHaveIndex(a, b);
  if (!checkJoinConditionWithOuterTables(a, b)) return Verdict::kSecondBefore;
  if (isSet(a)) return Verdict::kNone;
  const int better = compareIndexes(ofA, ofB);
  if (better == 0) return Verdict::kEither;
  return better > 0 ? Verdict::kFirstBefore : Verdict::kSecondBefore;
}

// The table with the primary key goes first.
JoinStrategies::Verdict JoinStrategies::getOrderWithForeignKeyInfo(int a, int b) const {
  trace_.checkingKeys(a, b);
  if (!isReferenced_[a * count_ + b]) return Verdict::kNone;
  trace_.refersTo(a, b);
  const Verdict verdict = verifyIndex_                    ? getOrderWithJoinCondition(a, b)
                          : isReferenced_[b * count_ + a] ? Verdict::kEither
                                                          : Verdict::kFirstBefore;
  trace_.byKeys(verdict, a, b);
  return verdict;
}

// ---- Star join

// The table with the most foreign keys, if that is more than one; else kNotSet.
int JoinStrategies::findFactTable(std::vector<bool>& isDimension) {
  int fact = kNotSet;
  int most = 1;
  for (int i = 0; i < count_; ++i) {
    trace_.countingKeysOf(i);
    int count = 0;
    for (const Relation& relation : relations()) {
      if (!isSameTable(relation.foreign, *tables_[i].table)) continue;
      trace_.keyFound(relation.primary.name, i);
      ++count;
    }
    trace_.keysCounted(i, count);
    if (count > most) {
      most = count;
      fact = i;
    }
  }
  for (int i = 0; fact != kNotSet && i < count_; ++i) {
    isDimension[i] = isReferenced_[i * count_ + fact];
    if (isDimension[i]) trace_.isDimension(i);
  }
  return fact;
}

// The best dimension, the facts, and then the other dimensions: those with conditions first.
void JoinStrategies::placeDimensions(int fact, const std::vector<bool>& isDimension, int& next) {
  trace_.placing("dimension tables with indexed search condition");
  int best;
  do {
    best = kNotSet;
    for (int i = 0; i < count_; ++i) {
      if (!isDimension[i] || isSet(i) || !tables_[i].searchCond) continue;
      if (best == kNotSet || compareSearches(tables_[i], tables_[best]) > 0) best = i;
    }
    if (best != kNotSet) setOrder(best, next++, "dimension ");
    if (!isSet(fact)) setOrder(fact, next++, "fact ");
  } while (best != kNotSet);
  for (const bool restricted : {true, false}) {
    trace_.placing(restricted ? "dimension tables with search condition"
                              : "dimension tables with no conditions");
    const int number = next;
    for (int i = 0; i < count_; ++i) {
      if (!isDimension[i] || isSet(i) || (restricted && !tables_[i].restriction)) continue;
      setOrder(i, number, "dimension ");
      next = number + 1;
    }
  }
}

bool JoinStrategies::orderTablesWithStarJoinInfo() {
  std::vector<bool> isDimension(count_);
  const int fact = findFactTable(isDimension);
  if (fact == kNotSet) return false;
  trace_.isStar(fact);
  int next = 0;
  if (tables_[fact].restriction) {
    trace_.factHasCondition(fact);
    setOrder(fact, next++, "fact ");
  }
  placeDimensions(fact, isDimension, next);

  trace_.placing("other tables based on join conditions");
  // In rounds: the tables that are joined to one placed in an earlier round share the number
  // `next`.
  for (bool placed = true; std::exchange(placed, false); ++next) {
    for (int i = 0; i < count_; ++i) {
      if (!isSet(i) || order(i) == next) continue;
      trace_.checkingStarNeighbours(i);
      for (int j = 0; j < count_; ++j) {
        if (isSet(j) || !checkJoinCondition(i, j, false)) continue;
        setOrder(j, next, "");
        placed = true;
      }
    }
  }
  // Tables that are joined to nothing may go last, but too many of them mean that it is no star.
  const int undecided = countUndecided();
  const double limit =
      static_cast<double>(count_) * v_.connection.properties.joinOrderUnorderedPercentLimit / 100;
  if (undecided > limit) {
    trace_.tooManyUnordered(undecided, limit);
    trace_.undecidedBy("Star Join information");
    resetOrders();
    return false;
  }
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i)) setOrder(i, next, "unordered ");
  }
  trace_.decidedBy("Star Join information");
  return true;
}

// ---- Search condition: breadth first from the best table

bool JoinStrategies::orderTablesWithSearchCondition(int best) {
  trace_.entering("dam_order_tables_with_search_cond");
  order(best) = 0;
  trace_.startsFrom(best);
  for (int level = 0; level < count_; ++level) {
    trace_.checkingLevel(level);
    for (int i = 0; i < count_; ++i) {
      if (order(i) != level) continue;
      trace_.checkingNeighbours(i);
      for (int j = 0; j < count_; ++j) {
        if (!isSet(j) && checkJoinCondition(i, j, verifyIndex_)) setOrder(j, level + 1, "");
      }
    }
  }
  if (isDecidedBy("search condition")) return true;
  trace_.undecidedAndReset("search condition");
  resetOrders();
  return false;
}

// ---- Relaxation: tables are moved until `rule` is content with every pair

// Each table in turn is the pivot. One without a number gets `maxOrder`, and every table that
// `rule` wants before or behind it, and isn't there yet, gets the pivot's number less or plus one.
// Moving a table that had a number may upset a pair that was content, and so calls for another
// attempt.
//
// With foreign keys from item to orders and from orders to customer, and in that written order:
// the pivot item gets 3 and gives orders 2; the pivot orders gives customer 1; none had to move.
//
// Returns `maxOrder` as it stands at the end. When the tables never come to rest, as with keys that
// refer to each other in a circle, it returns nothing and takes all numbers away.
std::optional<int> JoinStrategies::relax(Verdict (JoinStrategies::*rule)(int, int) const,
                                         const char* strategy, const char* pivotNote) {
  trace_.entering(strategy);
  int maxOrder = startingMaxOrder();
  for (int attempt = 1; attempt <= count_; ++attempt) {
    trace_.attempt(strategy, attempt);
    bool stable = true;
    for (int pivot = 0; pivot < count_; ++pivot) {
      trace_.emptyLine();
      bool unrelated = !isSet(pivot);
      if (unrelated) {
        order(pivot) = maxOrder;
        trace_.set(pivot, pivotNote);
      }
      trace_.checkingNeighbours(pivot);
      for (int j = 0; j < count_; ++j) {
        const Verdict verdict = j == pivot ? Verdict::kNone : (this->*rule)(j, pivot);
        if (verdict == Verdict::kNone) continue;
        // Where `j` belongs: -1 before the pivot, 1 behind it, 0 anywhere.
        const int step = verdict == Verdict::kFirstBefore ? -1 : verdict == Verdict::kSecondBefore;
        if (step == 0 || (isSet(j) && (order(j) - order(pivot)) * step > 0)) {
          trace_.stays(j);
        } else {
          trace_.moves(j, order(pivot) + step);
          stable = stable && !isSet(j);
          order(j) = order(pivot) + step;
        }
        if (step > 0 && order(j) >= maxOrder) {
          maxOrder = order(j) + 1;
          trace_.maxOrderChanged(maxOrder);
        }
        unrelated = unrelated && step == 0;
      }
      // A number that nothing has confirmed is taken back, to leave the table to the next strategy.
      if (!unrelated) continue;
      order(pivot) = kNotSet;
      trace_.unrelated(pivot);
    }
    if (stable) return maxOrder;
  }
  resetOrders();
  return std::nullopt;
}

bool JoinStrategies::orderTablesWithForeignKeyInfo() {
  relations();
  if (!hasKeyRows_) {
    trace_.noForeignKeys();
    return false;
  }
  const std::optional<int> maxOrder =
      relax(&JoinStrategies::getOrderWithForeignKeyInfo, "dam_order_tables_with_fkey_info",
            " and checking relationships");
  if (!maxOrder) {
    trace_.foreignKeysConflict();
    return false;
  }
  if (isDecidedBy("FKEY information")) return true;
  trace_.undecidedBy("FKEY information");
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i)) continue;
    order(i) += *maxOrder;
    trace_.movedBehindOthers(i);
  }
  return false;
}

bool JoinStrategies::orderTablesWithIndexedJoinCondition() {
  const bool stable = relax(&JoinStrategies::getOrderWithJoinCondition,
                            "dam_order_tables_with_indexed_join_cond", "")
                          .has_value();
  if (!stable) {
    trace_.undecidedAndReset("Indexed Join Conditions");
    return false;
  }
  if (isDecidedBy("Indexed Join Conditions")) return true;
  trace_.undecidedBy("Indexed Join Conditions");
  return false;
}

// ---- Join conditions: each table after one that it is joined to

// A correlated subquery looks up a few rows of a table that is tied to the outer row, and would
// read all of another.
int JoinStrategies::findStart() const {
  const auto tied = std::ranges::find_if(tables_, isTiedToOuterRow);
  return tied == tables_.end() ? 0 : static_cast<int>(tied - tables_.begin());
}

bool JoinStrategies::orderTablesWithJoinCondition() {
  trace_.entering("dam_order_tables_with_join_cond");
  if (std::ranges::none_of(tables_,
                           [](auto& info) { return info.table->processOrder != kNotSet; })) {
    const int first = findStart();
    order(first) = count_;
    trace_.first(first);
  }
  int maxOrder = startingMaxOrder();
  std::vector<bool> followed(count_);
  for (bool placed = true; std::exchange(placed, false);) {
    for (int i = 0; i < count_; ++i) {
      if (!isSet(i) || followed[i]) continue;
      followed[i] = true;
      trace_.emptyLine();
      trace_.checkingNeighbours(i);
      for (int j = 0; j < count_; ++j) {
        if (isSet(j)) continue;
        trace_.joinColumnIndexed(j, i, !links(j, i).empty());
        if (links(j, i).empty()) continue;
        order(j) = maxOrder++;
        placed = true;
        trace_.set(j);
      }
    }
  }
  if (isDecidedBy("Join Conditions")) return true;
  trace_.undecidedBy("Join Conditions");
  return false;
}

void JoinStrategies::placeUndecidedLast() {
  int last = 0;
  for (int i = 0; i < count_; ++i) last = std::max(last, order(i));
  for (int i = 0; i < count_; ++i) {
    if (isSet(i)) continue;
    order(i) = last + 1;
    trace_.undecidedSet(i);
  }
}

}  // namespace engine
