// The five strategies. Conditions and foreign keys are looked up by the pair of tables, so even the
// relaxation, which may pass over all pairs once for each table, takes cubic time at most. Users
// tune their queries by the trace lines, so those tell every step.
#include "engine/validate/join_strategies.h"

#include <ranges>
#include <set>

#include "engine/base/strings.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

constexpr unsigned kEntry = TM_INFORMATION | TM_CALL;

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

// Whether WHERE sets one of the table's columns equal to an operand of this class.
bool isTiedTo(const JoinOrderTableInfo& info, EvalClass operand) {
  return std::ranges::any_of(
      chainOperands(info.restriction, SqlLogicType::kAnd), [&](const SqlLogicExp* conjunct) {
        const SqlCond* cond = conjunct->cond;
        if (!cond || cond->op != kOpEqual) return false;
        const EvalClass left = cond->left->evalClass, right = cond->right->evalClass;
        return (left == EvalClass::kColumn && right == operand) ||
               (left == operand && right == EvalClass::kColumn);
      });
}

bool isSameTable(const SqlTableNode& a, const SqlTableNode& b) {
  return haveSameSchema(a, b) && sameName(a.name, b.name);
}

}  // namespace

int compareSearches(const JoinOrderTableInfo& a, const JoinOrderTableInfo& b) {
  TRACE(TM_CALL, "Comparing search information for TableName:%ls and TableName:%ls", a.table->name,
        b.table->name);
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
  if (verdict) {
    TRACE(TM_DETAIL, "dam_cmp_search_info() Table:%ls will be processed before Table:%ls",
          (verdict > 0 ? a : b).table->name, (verdict > 0 ? b : a).table->name);
  }
  return verdict;
}

void dumpBanner(std::string_view text) {
  if (!verbose(kVerboseStatements)) return;
  const std::string line(71, '*');
  dump("%s\n*********** %s *************\n%s\n", line, text, line);
}

JoinStrategies::JoinStrategies(Validation& v, std::vector<JoinOrderTableInfo> tables,
                               const std::vector<SqlCond*>& joinConds, SqlLogicExp* where)
    : v_(v),
      tables_(std::move(tables)),
      count_(static_cast<int>(tables_.size())),
      verifyIndex_(v.connection.hasOption(kVerifyIndexOnJoinCondition)),
      joinsByAnyCondition_(joinsByAnyCondition(v.connection)),
      where_(where),
      links_(count_ * count_),
      followed_(count_) {
  for (const SqlCond* cond : joinConds) {
    const SqlColNode& a = *cond->left->column();
    const SqlColNode& b = *cond->right->column();
    links_[a.tableNumber * count_ + b.tableNumber].push_back({&a, indexLedBy(a)});
    links_[b.tableNumber * count_ + a.tableNumber].push_back({&b, indexLedBy(b)});
  }
  for (int i = 0; i < count_; ++i) startRanks_.push_back(startRank(i));
}

// ---- Shared steps

void JoinStrategies::setOrder(int table, int number, const char* role) {
  order(table) = number;
  TRACE(TM_INFORMATION, "*** Setting order of %stable:%ls. OrderNum:%d", role, name(table), number);
}

void JoinStrategies::resetOrders() {
  for (int i = 0; i < count_; ++i) order(i) = kNotSet;
}

// Also writes the order so far to the trace.
int JoinStrategies::countUndecided() const {
  int undecided = 0;
  TRACE(TM_INFORMATION, "\n");
  for (int i = 0; i < count_; ++i) {
    undecided += !isSet(i);
    TRACE(TM_INFORMATION,
          isSet(i) ? "* Join order of table:%ls is %d."
                   : "* Join order of table:%ls could not be decided.",
          name(i), order(i));
  }
  return undecided;
}

// Always true, for the strategy to return.
bool JoinStrategies::announce(const char* strategy) const {
  TRACE(TM_INFORMATION, "********* Join order decided using %s", strategy);
  if (verbose(kVerboseStatements)) dumpBanner(formatted("Join order decided using %s", strategy));
  return true;
}

// A number behind all that have been given, and high enough for the other tables to fit before it.
int JoinStrategies::startingMaxOrder() const {
  int maxOrder = count_;
  for (int i = 0; i < count_; ++i) maxOrder = std::max(maxOrder, order(i) + 1);
  TRACE(TM_INFORMATION, "MaxOrder being used is %d", maxOrder);
  return maxOrder;
}

void JoinStrategies::traceChecking(int pivot) const {
  TRACE(TM_INFORMATION, "Checking order of tables relative to table:%ls. ProcessOrder=%d",
        name(pivot), order(pivot));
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
    TRACE(TM_PROVIDER_RESULT, "Found PKEY_TABLE:%s FKEY_TABLE:%s", relation.primary.name,
          relation.foreign.name);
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
  TRACE(kEntry, "Checking FKEY condition for OuterTable:%ls and InnerTable:%ls", name(pivot),
        name(candidate));
  for (const Link& link : links(candidate, pivot)) {
    TRACE(TM_INFORMATION, "Found join condition between table:%ls and table:%ls", name(pivot),
          name(candidate));
    if (!verifyIndex) return true;
    TRACE(TM_INFORMATION, "Index %savailable on join condition of table:%ls and col:%ls",
          link.index ? "" : "not ", name(candidate), link.column->name);
    if (link.index) return true;
    if (tables_[candidate].searchCond) {
      TRACE(TM_INFORMATION, "Search condition is available for table:%ls", name(candidate));
      return true;
    }
  }
  return false;
}

// Whether `a` could come before `b` without becoming a product with the tables up to there.
bool JoinStrategies::checkJoinConditionWithOuterTables(int a, int b) const {
  TRACE(TM_CALL,
        "Checking join conditions between TableName:%ls and other tables already ordered except "
        "Table:%ls",
        name(a), name(b));
  bool hasOuter = false;
  for (int outer = 0; outer < count_; ++outer) {
    if (outer == a || outer == b || !isSet(outer) || order(outer) > order(b)) continue;
    hasOuter = true;
    if (links(a, outer).empty()) continue;
    TRACE(TM_INFORMATION,
          "dam_check_join_cond_with_outer_tables() Found Join condition between Tables:%ls and %ls",
          name(a), name(outer));
    return true;
  }
  if (hasOuter)
    TRACE(TM_INFORMATION,
          "dam_check_join_cond_with_outer_tables() Did not find any Join condition for Table:%ls",
          name(a));
  return !hasOuter;
}

// The table that can be looked up through an index goes second.
JoinStrategies::Verdict JoinStrategies::getOrderWithJoinCondition(int a, int b) const {
  TRACE(TM_CALL, "Checking indexed join conditions between TableName:%ls and TableName:%ls",
        name(a), name(b));
  for (size_t i = 0; i < links(a, b).size(); ++i) {
    TRACE(TM_INFORMATION, "Found Join condition between Tables:%ls and %ls", name(a), name(b));
    const SqlIndexCol* ofA = links(a, b)[i].index;
    const SqlIndexCol* ofB = links(b, a)[i].index;
    if (!ofA && !ofB) {
      TRACE(TM_CALL, "Index was not found for Join condition between Tables:%ls and %ls", name(a),
            name(b));
      continue;
    }
    bool aFirst = !ofA;
    if (!ofA || !ofB) {
      TRACE(TM_DETAIL, "Table:%ls does not have index on join condition.", name(aFirst ? a : b));
    } else {
      TRACE(TM_DETAIL,
            "dam_get_order_with_join_cond() Index found on join column of both Table:%ls and "
            "Table:%ls",
            name(a), name(b));
      // Either can be looked up. `b` goes first, unless `a` is free to and has the better index.
      if (checkJoinConditionWithOuterTables(a, b)) {
        if (isSet(a)) {
          TRACE(TM_INFORMATION,
                "dam_get_order_with_join_cond()Order of tables is not being changed. Table:%ls and "
                "Table:%ls",
                name(a), name(b));
          return Verdict::kNone;
        }
        if (compareIndexes(*ofA, *ofB) == 0) {
          TRACE(TM_INFORMATION,
                "dam_get_order_with_join_cond() Table:%ls and Table:%ls can be processed in any "
                "order",
                name(a), name(b));
          return Verdict::kEither;
        }
        aFirst = compareIndexes(*ofA, *ofB) > 0;
      }
    }
    TRACE(TM_INFORMATION,
          "dam_get_order_with_join_cond() Table:%ls will be processed before Table:%ls",
          name(aFirst ? a : b), name(aFirst ? b : a));
    return aFirst ? Verdict::kFirstBefore : Verdict::kSecondBefore;
  }
  return Verdict::kNone;
}

// The table with the primary key goes first.
JoinStrategies::Verdict JoinStrategies::getOrderWithForeignKeyInfo(int a, int b) const {
  TRACE(TM_CALL, "Checking FKEY information for PKTableName:%ls and FKTableName:%ls", name(a),
        name(b));
  if (!isReferenced_[a * count_ + b]) return Verdict::kNone;
  TRACE(TM_DETAIL, "Found FKEY for PKTableName:%ls and FKTableName:%ls", name(a), name(b));
  const Verdict verdict = verifyIndex_                    ? getOrderWithJoinCondition(a, b)
                          : isReferenced_[b * count_ + a] ? Verdict::kEither
                                                          : Verdict::kFirstBefore;
  constexpr const char* kLines[] = {"", "%ls() Table:%ls should be processed before Table:%ls",
                                    "%ls() Table:%ls should be processed after Table:%ls",
                                    "%ls() Table:%ls and Table:%ls can be processed in any order"};
  if (verdict != Verdict::kNone)
    TRACE(TM_INFORMATION, kLines[static_cast<int>(verdict)], "dam_get_order_with_fkey_info",
          name(a), name(b));
  return verdict;
}

// ---- Star join

// The table with the most foreign keys, if that is more than one; else kNotSet.
int JoinStrategies::findFactTable(std::vector<bool>& isDimension) {
  int fact = kNotSet;
  int most = 1;
  for (int i = 0; i < count_; ++i) {
    TRACE(TM_INFORMATION, "Searching for relationships of FKEY table:%ls", name(i));
    int count = 0;
    for (const Relation& relation : relations()) {
      if (!isSameTable(relation.foreign, *tables_[i].table)) continue;
      TRACE(TM_INFORMATION, "Found FKEY for PKTableName:%ls and FKTableName:%ls",
            relation.primary.name, name(i));
      ++count;
    }
    TRACE(TM_INFORMATION, "*** FKEY table:%ls has %d relations", name(i), count);
    if (count > most) {
      most = count;
      fact = i;
    }
  }
  for (int i = 0; fact != kNotSet && i < count_; ++i) {
    isDimension[i] = isReferenced_[i * count_ + fact];
    if (isDimension[i]) TRACE(TM_INFORMATION, "PKEY table:%ls", name(i));
  }
  return fact;
}

// The best dimension, the facts, and then the other dimensions: those with conditions first.
void JoinStrategies::placeDimensions(int fact, const std::vector<bool>& isDimension, int& next) {
  TRACE(TM_INFORMATION, "****** Setting order of dimension tables with indexed search condition");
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
    TRACE(TM_INFORMATION, "****** Setting order of dimension tables with %s",
          restricted ? "search condition" : "no conditions");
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
  TRACE(TM_INFORMATION, "****** Join query is a Star Join");
  TRACE(kEntry, "dam_order_tables_with_starjoin_info() called.");
  TRACE(TM_INFORMATION, "*** Table:%ls is selected as Fact table.", name(fact));
  int next = 0;
  if (tables_[fact].restriction) {
    TRACE(TM_INFORMATION, "Fact table:%ls has condition.", name(fact));
    setOrder(fact, next++, "fact ");
  }
  placeDimensions(fact, isDimension, next);

  TRACE(TM_INFORMATION, "****** Setting order of other tables based on join conditions");
  // In rounds: the tables that are joined to one placed in an earlier round share the number
  // `next`.
  for (bool placed = true; std::exchange(placed, false); ++next) {
    for (int i = 0; i < count_; ++i) {
      if (!isSet(i) || order(i) == next) continue;
      TRACE(TM_INFORMATION, "* Checking order of tables relative to table:%ls. ProcessOrder=%d",
            name(i), order(i));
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
    TRACE(TM_INFORMATION, "*** Unordered TableCount of %d exceeds allowed limit of %f", undecided,
          limit);
    TRACE(TM_INFORMATION, "*** Join order could not be decided using Star Join information");
    resetOrders();
    return false;
  }
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i)) setOrder(i, next, "unordered ");
  }
  return announce("Star Join information");
}

// ---- Search condition: breadth first from the best table

bool JoinStrategies::orderTablesWithSearchCondition(int best) {
  TRACE(kEntry, "dam_order_tables_with_search_cond() called.");
  order(best) = 0;
  TRACE(TM_INFORMATION, "*** Setting order of BestSearchTable:%ls is set to %d.", name(best), 0);
  for (int level = 0; level < count_; ++level) {
    TRACE(TM_INFORMATION, "\nChecking order of tables relative to tables with ProcessOrder=%d",
          level);
    for (int i = 0; i < count_; ++i) {
      if (order(i) != level) continue;
      traceChecking(i);
      for (int j = 0; j < count_; ++j) {
        if (!isSet(j) && checkJoinCondition(i, j, verifyIndex_)) setOrder(j, level + 1, "");
      }
    }
  }
  if (countUndecided() == 0) return announce("search condition");
  TRACE(TM_INFORMATION,
        "*** Join order could not be decided using search condition. Ordering will be reset.");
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
  TRACE(kEntry, "%s() called.", strategy);
  int maxOrder = startingMaxOrder();
  for (int attempt = 1; attempt <= count_; ++attempt) {
    TRACE(TM_INFORMATION, "*** %s() %d attempt at ordering.", strategy, attempt);
    bool stable = true;
    for (int pivot = 0; pivot < count_; ++pivot) {
      TRACE(TM_INFORMATION, "\n");
      bool unrelated = !isSet(pivot);
      if (unrelated) {
        order(pivot) = maxOrder;
        TRACE(TM_INFORMATION, "Setting the process order of table:%ls to %d%s", name(pivot),
              maxOrder, pivotNote);
      }
      traceChecking(pivot);
      for (int j = 0; j < count_; ++j) {
        const Verdict verdict = j == pivot ? Verdict::kNone : (this->*rule)(j, pivot);
        if (verdict == Verdict::kNone) continue;
        // Where `j` belongs: -1 before the pivot, 1 behind it, 0 anywhere.
        const int step = verdict == Verdict::kFirstBefore ? -1 : verdict == Verdict::kSecondBefore;
        if (step == 0 || (isSet(j) && (order(j) - order(pivot)) * step > 0)) {
          TRACE(TM_INFORMATION, "No change to process order of table:%ls. Existing order:%d",
                name(j), order(j));
        } else {
          TRACE(TM_INFORMATION, "%sSetting the process order of table:%ls to %d",
                isSet(j) ? "Re-" : "", name(j), order(pivot) + step);
          stable = stable && !isSet(j);
          order(j) = order(pivot) + step;
        }
        if (step > 0 && order(j) >= maxOrder) {
          maxOrder = order(j) + 1;
          TRACE(TM_INFORMATION, "MaxOrder being changed to %d", maxOrder);
        }
        unrelated = unrelated && step == 0;
      }
      // A number that nothing has confirmed is taken back, to leave the table to the next strategy.
      if (!unrelated) continue;
      order(pivot) = kNotSet;
      TRACE(TM_INFORMATION,
            "Re-Setting the process order of table:%ls to NOT_SET. No relationships were found.",
            name(pivot));
    }
    if (stable) return maxOrder;
  }
  resetOrders();
  return std::nullopt;
}

bool JoinStrategies::orderTablesWithForeignKeyInfo() {
  relations();
  if (!hasKeyRows_) {
    TRACE(TM_INFORMATION,
          "*** Join order could not be decided using FKEY conditions. There are no FKEY entries.");
    return false;
  }
  const std::optional<int> maxOrder =
      relax(&JoinStrategies::getOrderWithForeignKeyInfo, "dam_order_tables_with_fkey_info",
            " and checking relationships");
  if (!maxOrder) {
    TRACE(TM_INFORMATION,
          "*** Join order could not be decided using FKEY conditions. There appears to be "
          "conflicting FKEY information. Ordering will be reset.");
    return false;
  }
  if (countUndecided() == 0) return announce("FKEY information");
  TRACE(TM_INFORMATION, "*** Join order could not be decided using FKEY information");
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i)) continue;
    order(i) += *maxOrder;
    TRACE(TM_INFORMATION, "* Join order of table:%ls is updated to %d.", name(i), order(i));
  }
  return false;
}

bool JoinStrategies::orderTablesWithIndexedJoinCondition() {
  const bool stable = relax(&JoinStrategies::getOrderWithJoinCondition,
                            "dam_order_tables_with_indexed_join_cond", "")
                          .has_value();
  if (stable && countUndecided() == 0) return announce("Indexed Join Conditions");
  TRACE(TM_INFORMATION, "*** Join order could not be decided using Indexed Join Conditions%s",
        stable ? "" : ". Ordering will be reset.");
  return false;
}

// ---- Join conditions: each table after one that it is joined to

// How well a join begins with the table. A correlated subquery looks up a few rows of one that is
// tied to the outer row, and would read all of another. Of more than two tables, a few rows of the
// first keep the join small, and one that no equality joins can wait.
int JoinStrategies::startRank(int table) const {
  const int outer = isTiedTo(tables_[table], EvalClass::kOuterColumn);
  if (count_ == 2 || !joinsByAnyCondition_) return outer;
  const int constant = isTiedTo(tables_[table], EvalClass::kConstant);
  const int joined = std::ranges::any_of(std::views::iota(0, count_),
                                         [&](int other) { return !links(table, other).empty(); });
  return 4 * outer + 2 * constant + joined;
}

// The best of the undecided tables, or kNotSet if there is none.
int JoinStrategies::findStart() const {
  int best = kNotSet;
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i) && (best == kNotSet || startRanks_[i] > startRanks_[best])) best = i;
  }
  return best;
}

// Places all that equalities join to a placed table, be it through others.
void JoinStrategies::followJoinConditions() {
  int maxOrder = startingMaxOrder();
  for (bool placed = true; std::exchange(placed, false);) {
    for (int i = 0; i < count_; ++i) {
      if (!isSet(i) || followed_[i]) continue;
      followed_[i] = true;
      TRACE(TM_INFORMATION, "\n");
      traceChecking(i);
      for (int j = 0; j < count_; ++j) {
        if (isSet(j)) continue;
        TRACE(TM_DETAIL, "Index %sfound on join column of table:%ls or table:%ls",
              links(j, i).empty() ? "not " : "", name(j), name(i));
        if (links(j, i).empty()) continue;
        order(j) = maxOrder++;
        placed = true;
        TRACE(TM_INFORMATION, "Setting the process order of table:%ls to %d", name(j), order(j));
      }
    }
  }
}

bool JoinStrategies::orderTablesWithJoinCondition() {
  TRACE(kEntry, "dam_order_tables_with_join_cond() called.");
  if (std::ranges::none_of(tables_,
                           [](auto& info) { return info.table->processOrder != kNotSet; })) {
    const int first = findStart();
    order(first) = count_;
    TRACE(TM_INFORMATION, "Setting the process order of First table:%ls to %d", name(first),
          count_);
  }
  followJoinConditions();
  if (countUndecided() == 0) return announce("Join Conditions");
  TRACE(TM_INFORMATION, "*** Join order could not be decided using Join Conditions");
  return false;
}

// ---- The rest

// An undecided table that some other condition joins to placed ones alone, as b.x = a.x + 1 or
// b.x > a.x joins b to a. An equality is the best such condition.
int JoinStrategies::findFurtherJoined() const {
  int found = kNotSet;
  for (SqlLogicExp* conjunct : chainOperands(where_, SqlLogicType::kAnd)) {
    std::set<int> placed, undecided;
    for (const SqlColNode* column : nodesOf<SqlColNode>(conjunct, Reach::kOwnStatement)) {
      if (column->table && !column->isCorrelated())
        (isSet(column->tableNumber) ? placed : undecided).insert(column->tableNumber);
    }
    if (placed.empty() || undecided.size() != 1) continue;
    if (conjunct->cond && conjunct->cond->op == kOpEqual) return *undecided.begin();
    if (found == kNotSet) found = *undecided.begin();
  }
  return found;
}

void JoinStrategies::placeUndecidedLast() {
  const auto place = [&](int table, int number) {
    order(table) = number;
    TRACE(TM_INFORMATION, "Setting process order for undecided table:%ls to %d", name(table),
          number);
  };
  while (joinsByAnyCondition_) {
    int next = findFurtherJoined();
    // Any other is combined with every row before it.
    if (next == kNotSet) next = findStart();
    if (next == kNotSet) return;
    place(next, startingMaxOrder());
    followJoinConditions();
  }
  int last = 0;
  for (int i = 0; i < count_; ++i) last = std::max(last, order(i));
  for (int i = 0; i < count_; ++i) {
    if (!isSet(i)) place(i, last + 1);
  }
}

}  // namespace engine
