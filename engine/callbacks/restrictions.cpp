// Copies the planner's conditions for a provider.
#include "engine/callbacks/restrictions.h"

#include <cmath>

#include "engine/callbacks/callbacks.h"
#include "engine/eval/comparison.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/factory.h"
#include "engine/types/decimal.h"

namespace engine {
namespace {

constexpr double kLargestExactInDouble = 0x1p53;  // up to here a double holds every integer

SqlSubquery* passOf(SqlStmtNode& node) { return node.run ? node.run->currentPass() : nullptr; }

// What one of the planner's conditions becomes: mostly one condition, but a IN (1, 2) is an OR of
// two and a NOT IN (1, 2) an AND of two. Without any conditions it admits every row. A term is
// misplaced when its operator is not that of its list.
struct Term {
  std::vector<SqlCond*> conditions;
  ListType joinedBy = ListType::kAnd;
  bool exact = true;
  bool restricts() const { return !conditions.empty(); }
};
const Term kUnknown{.exact = false};

// A list as terms. Without any it restricts nothing.
struct ResolvedList {
  ListType type;
  std::vector<Term> terms;
  bool exact = true;
  bool needsOuterRow = false;

  bool isMisplaced(const Term& term) const {
    return term.joinedBy != type && term.conditions.size() > 1;
  }
  bool hasMisplaced() const {
    return std::ranges::any_of(terms, [&](const Term& term) { return isMisplaced(term); });
  }
  // The number of plain lists that say the same, or more than `limit`.
  int64_t expandedCount(int64_t limit) const {
    int64_t count = 1;
    for (const Term& term : terms)
      if (isMisplaced(term) && count <= limit) count *= term.conditions.size();
    return count;
  }
};

class RestrictionCopier {
 public:
  explicit RestrictionCopier(SqlStmtNode& node)
      : node_(node), tree_(node.run->callTree()), evaluation_(*node.hstmt) {
    node.run->noteThatConditionsAreHandedOut();
  }

  // With `keepOthers`, conditions that are no restrictions of a column stay as they are.
  ResolvedList resolve(const SqlCondList& list, bool keepOthers = false) {
    ResolvedList resolved{list.type};
    bool alwaysTrue = false;
    for (SqlCond* condition : list.conditions) {
      const bool waits = !node_.run->outerRow() && isJoinColumnIn(condition, node_);
      Term term;
      if (keepOthers && (waits || !isColumnRestriction(node_, nullptr, *condition))) {
        term.conditions.push_back(condition);
      } else {
        if (waits)
          TRACE(TM_DETAIL, "dam_check_pushdown_join_condition_exists() Join conditions exists");
        resolved.needsOuterRow |= waits;
        term = waits ? kUnknown : resolveOrGiveUp(*condition);
      }
      resolved.exact &= term.exact;
      alwaysTrue |= !term.restricts() && list.type == ListType::kOr;
      if (term.restricts()) resolved.terms.push_back(std::move(term));
    }
    if (alwaysTrue) resolved.terms.clear();
    return resolved;
  }

  // The plain lists that together say what `list` does: one for each way to choose a condition from
  // every misplaced term. The AND list [a IN (1, 2), b = 3] gives [a = 1, b = 3] and [a = 2, b =
  // 3].
  std::vector<SqlCondList*> expand(const ResolvedList& list) {
    std::vector<SqlCondList*> lists(list.expandedCount(INT32_MAX));
    for (size_t n = 0; n < lists.size(); ++n) {
      lists[n] = tree_.make<SqlCondList>(list.type);
      // `n` is read as a number with one digit for each misplaced term, which picks its condition.
      size_t stride = lists.size();
      for (const Term& term : list.terms) {
        std::span<SqlCond* const> taken = term.conditions;
        if (list.isMisplaced(term)) {
          stride /= taken.size();
          taken = taken.subspan(n / stride % taken.size(), 1);
        }
        for (SqlCond* condition : taken) lists[n]->conditions.append(tree_, condition);
      }
    }
    return lists;
  }

  // `planned` is the set of the pass that `source` was drawn from, if it was.
  Restriction copySet(const SqlSetOfCondLists& source, SqlSetOfCondLists* planned,
                      bool keepOthers = false) {
    const bool isUnion = source.type == SetType::kUnion;
    const int64_t limit = node_.hstmt->connection.properties.inListNormalizationLimit;
    auto* set = tree_.make<SqlSetOfCondLists>(source.type);
    std::vector<std::pair<SqlCondList*, SqlCondList*>> exact;  // a planner's list, and its one copy
    int64_t expanded = 0;
    bool weakened = false, withheld = false;
    for (SqlCondList* list : source.lists) {
      const ResolvedList resolved = resolve(*list, keepOthers);
      weakened |= !resolved.exact;
      if (resolved.terms.empty() || resolved.needsOuterRow) {
        // A list that admits every row can be left out of an AND of lists. In an OR of lists it
        // makes the whole set admit every row.
        if ((withheld = isUnion)) break;
        continue;
      }
      if (resolved.hasMisplaced()) {
        // A detail and not a warning, which would go into every log: the list is spelled out.
        TRACE(TM_DETAIL, "dam_checkInPredicateInCondition() Found %s condition list",
              resolved.type == ListType::kAnd ? "IN condition in AND" : "NOT IN condition in OR");
        expanded += resolved.expandedCount(limit);
      }
      if (expanded > limit) {
        TRACE(TM_INFORMATION,
              "IN Query normalization exceeds resource limits. Query will be processed without IN "
              "normalization.");
        TRACE(TM_INFORMATION,
              "dam_getSetOfConditionListsEx() IN Query will be created without IN normalized "
              "condition list.");
        withheld = true;
        break;
      }
      const std::vector<SqlCondList*> copies = expand(resolved);
      for (SqlCondList* copy : copies) set->lists.append(tree_, copy);
      if (resolved.exact) exact.emplace_back(list, copies.size() == 1 ? copies[0] : nullptr);
    }
    if (withheld || (isUnion && weakened)) exact.clear();
    if (planned) recordExactness(*planned, source, exact);
    return {withheld || set->lists.empty() ? nullptr : set,
            expanded > limit || (isUnion && weakened)};
  }

  // One OR list, or null. A NOT IN would make several, of which any one is a restriction.
  SqlCondList* copyList(SqlCondList& planned) {
    SqlCondList* source = node_.run->expandBlockJoinConditions(&planned);
    ResolvedList resolved = source ? resolve(*source) : ResolvedList{};
    const bool exact = resolved.exact && !resolved.hasMisplaced() && source == &planned;
    for (Term& term : resolved.terms)
      if (resolved.isMisplaced(term)) term.conditions.resize(1);
    SqlCondList* copy = resolved.terms.empty() ? nullptr : expand(resolved).front();
    setExactness(planned, copy && exact, copy);
    return copy;
  }

 private:
  static void setExactness(SqlCondList& planned, bool exact, SqlCondList* copy) {
    planned.handedOutExactly = exact;
    if (!exact) planned.appliedByProvider = false;
    if (exact && copy) copy->origin = &planned;
  }

  void recordExactness(SqlSetOfCondLists& planned, const SqlSetOfCondLists& source,
                       const std::vector<std::pair<SqlCondList*, SqlCondList*>>& exact) {
    // The alternatives of a UNION are exact all together or not at all.
    const bool isUnion = planned.type == SetType::kUnion;
    const bool whole = std::ranges::equal(planned.lists, source.lists);
    auto next = exact.begin();
    for (SqlCondList* list : isUnion ? planned.lists : source.lists) {
      const bool isExact = (whole || !isUnion) && next != exact.end() && next->first == list;
      setExactness(*list, isExact, isExact ? next++->second : nullptr);
    }
    if (planned.claimedByProvider) claimSet(node_, true);
  }

  // A value that can't be computed is no error here. Another condition may keep it from ever being
  // needed, and if it is needed the row test reports it.
  Term resolveOrGiveUp(const SqlCond& condition) {
    const Arena::Scope scope(evaluation_->scratch());
    Term term = kUnknown;
    succeedsQuietly([&] { term = resolve(condition); });
    return term;
  }

  Term resolve(const SqlCond& condition) {
    const uint32_t op = condition.op;
    if (op & kOpIsNull) return {{copyOf(condition, op)}};
    if (op & kOpIn) return resolveIn(condition);
    const SqlRow* outer = node_.run->outerRow();
    const XoType type = comparisonType(condition);
    const auto compared = [&](const SqlValExp* e) {
      return e ? comparedValue(*e, evaluation_->evaluate(*e, outer), type, op,
                               evaluation_->scratch())
               : Value{};
    };
    const Value right = compared(condition.right), third = compared(condition.third);
    return op & kOpLike ? resolveLike(condition, right, third)
                        : resolveComparison(condition, op, right, third);
  }

  Term resolveLike(const SqlCond& condition, const Value& pattern, const Value& escape) {
    const XoType type = condition.left->column()->type.code;
    Arena& arena = evaluation_->scratch();
    if (escape.isNull()) return kUnknown;
    const Value text = convert(pattern, isText(type) ? type : XO_TYPE_ANY, arena);
    return {{copyOf(condition, condition.op, flatten(text, arena),
                    escape.isEmpty() ? escape : convert(escape, SQL_CHAR, arena))}};
  }

  Term resolveIn(const SqlCond& condition) {
    const bool negated = condition.op & kOpNot;
    Term all{.joinedBy = negated ? ListType::kAnd : ListType::kOr};
    const std::span<const Value> values =
        evaluation_->valuesOf(*condition.right->query(), node_.run->outerRow());
    for (const Value& value : values) {
      const Term one = resolveComparison(condition, kOpEqual | (condition.op & kOpNot), value, {});
      if (!one.restricts() && !negated) return kUnknown;
      all.exact &= one.exact;
      all.conditions.insert(all.conditions.end(), one.conditions.begin(), one.conditions.end());
    }
    if (values.empty() && !negated)
      all.conditions.push_back(
          copyOf(condition, kOpEqual, Value::null(condition.left->column()->type.code)));
    return all;
  }

  // A value that had to be cut or rounded is next to the true one, with no value of the column's
  // type between them. So the same comparison, with equality allowed, loses no row: on an INTEGER,
  // a < 2.5 becomes a <= 2 and a > 2.5 becomes a >= 2. The row test then drops what is too much.
  Term resolveComparison(const SqlCond& condition, uint32_t op, Value first, Value second) {
    const SqlColNode& column = *condition.left->column();
    const bool negated = op & kOpNot;
    bool exact = true;
    for (Value* value : {&first, &second}) {
      if (value->isNull() && negated && op & kOpBetween) return kUnknown;
      if (!value->isEmpty() && !toColumnType(*value, condition, exact)) return kUnknown;
    }
    if (!exact) {
      if (negated || (op & kOpLess && op & kOpGreater)) return kUnknown;
      op = op & kOpBetween ? op & ~(kOpOpenLeft | kOpOpenRight) : op | kOpEqual;
      if (op != condition.op && !(condition.op & kOpIn) &&
          !isProviderOperatorSupported(*node_.hstmt, node_, column, op))
        return kUnknown;
    }
    return {.conditions = {copyOf(condition, op, first, second)}, .exact = exact};
  }

  // False if the value has no place among the column's. Clears `exact` if it lies between two.
  bool toColumnType(Value& value, const SqlCond& condition, bool& exact) {
    Arena& arena = evaluation_->scratch();
    const XoType type = condition.left->column()->type.code;
    const XoType compared = comparisonType(condition);
    if (value.isNull()) value = Value::null(type);
    if (value.isNull() || type == XO_TYPE_ANY) return true;
    if (!makeComparable(value, compared, arena)) return false;
    // The row test compares the column in that type too, which must keep its values apart.
    const bool smallEnough = type == SQL_BIGINT && holdsExactly(compared, SQL_DOUBLE) &&
                             isFloating(value.type) &&
                             std::abs(value.floating()) < kLargestExactInDouble;
    Value converted;
    if (!(holdsExactly(compared, type) || smallEnough) ||
        convertValue(value, type, arena, converted) != Conversion::Done)
      return false;
    exact &= compareValues(converted, value) == 0;
    // A text such as "7 " is a number for the engine. The provider gets one that it can compare.
    value = isDecimal(type) ? plainDecimal(converted, arena) : flatten(converted, arena);
    return true;
  }

  SqlCond* copyOf(const SqlCond& condition, uint32_t op, const Value& right = {},
                  const Value& third = {}) {
    auto literal = [&](const Value& value) -> SqlValExp* {
      if (value.isEmpty()) return nullptr;
      auto* exp = tree_.make<SqlValExp>();
      exp->value = tree_.make<SqlValNode>();
      exp->value->type = static_cast<SqlValType>(value.kind);
      exp->value->value = copyValue(value, tree_);
      exp->resultType.code = value.type;
      exp->evalClass = EvalClass::kConstant;
      return exp;
    };
    SqlCond* copy = makeCondition(tree_, op, condition.left, literal(right), literal(third));
    copy->compareType = condition.left->column()->type.code;
    copy->parent = &node_;
    return copy;
  }

  SqlStmtNode& node_;
  XmTree& tree_;
  Evaluation evaluation_;
};

// The pass's set if it is of this type; `partial` if there are conditions but no such set.
Restriction plannedSet(SqlStmtNode& node, SetType type) {
  const SqlSubquery* pass = passOf(node);
  if (!pass) return {};
  if (pass->set && pass->set->type == type) return {pass->set};
  if (pass->set) TRACE(TM_DETAIL, "dam_getSetOfConditionListsEx() User is requesting invalid type");
  return {nullptr, pass->rest != nullptr};
}

}  // namespace

Restriction restrictionSet(SqlStmtNode& node, SetType type, const SqlColNode* column) {
  const Restriction planned = plannedSet(node, type);
  if (!planned.set) return planned;
  XmTree& tree = node.run->callTree();
  auto* chosen = tree.make<SqlSetOfCondLists>(type);
  bool partial = false;
  for (SqlCondList* list : planned.set->lists) {
    if (!isColumnRestrictionList(node, column, *list)) {
      // An AND of lists can do without one. Of an OR every branch must stay, if only in part.
      if (type == SetType::kIntersect) continue;
      if (!std::exchange(partial, true))
        TRACE(TM_CALL, "dam_getSetOfPartialConditionLists(iType=%d, hcol=0x%lx) called.", type,
              column);
      list = getPartialConditionList(tree, node, column, *list);
      if (!list) return {nullptr, partial};
    }
    chosen->lists.append(tree, list);
  }
  if (!chosen->lists.empty()) chosen = node.run->expandBlockJoinConditionSets(chosen);
  if (!chosen) return {nullptr, partial};
  const Restriction copy = RestrictionCopier(node).copySet(*chosen, planned.set);
  return {copy.set, partial || copy.partial};
}

SqlSetOfCondLists* wholeSet(SqlStmtNode& node, SetType type) {
  SqlSetOfCondLists* planned = plannedSet(node, type).set;
  return planned ? RestrictionCopier(node).copySet(*planned, planned, true).set : nullptr;
}

SqlCondList* restrictionList(SqlStmtNode& node, const SqlColNode* column) {
  const SqlSetOfCondLists* planned = plannedSet(node, SetType::kIntersect).set;
  if (!planned) return nullptr;
  RestrictionCopier copier(node);
  SqlCondList* copy = nullptr;
  for (SqlCondList* list : planned->lists) {
    if (isColumnRestrictionList(node, column, *list) && (copy = copier.copyList(*list))) break;
  }
  if (planned->claimedByProvider) claimSet(node, true);
  return copy;
}

SqlCondList* searchList(SqlStmtNode& node) {
  const SqlSubquery* pass = passOf(node);
  return pass && pass->searchList ? RestrictionCopier(node).copyList(*pass->searchList) : nullptr;
}

TableRun::IndexConditions indexConditions(SqlStmtNode& node) {
  if (!node.run) return {};
  auto [index, set] = node.run->getOptimalIndexConditions();
  if (set) set = node.run->expandBlockJoinConditionSets(set);
  if (set) set = RestrictionCopier(node).copySet(*set, nullptr).set;
  return {set ? index : nullptr, set};
}

bool holdsExactly(XoType to, XoType from) {
  if (to == from) return true;
  if (isInteger(from)) {
    if (isInteger(to)) return fixedSize(to) >= fixedSize(from) && to != SQL_BIT;
    return isDecimal(to) || (isFloating(to) && fixedSize(to) > fixedSize(from));
  }
  if (isFloating(from)) return isFloating(to) && fixedSize(to) >= fixedSize(from);
  if (isDecimal(from)) return isDecimal(to);
  if (isDateTime(from)) return from == SQL_DATE && to == SQL_TIMESTAMP;
  return (isText(from) && isText(to)) || (isBinary(from) && isBinary(to));
}

void claimList(SqlCondList& handedOut, bool applied) {
  handedOut.appliedByProvider = applied;
  if (handedOut.origin) handedOut.origin->appliedByProvider = applied;
}

void claimSet(SqlStmtNode& node, bool applied) {
  const SqlSubquery* pass = passOf(node);
  if (!pass || !pass->set) return;
  SqlSetOfCondLists& set = *pass->set;
  set.claimedByProvider = applied;
  set.appliedByProvider = applied && std::ranges::all_of(set.lists, &SqlCondList::handedOutExactly);
  if (set.type == SetType::kIntersect)
    for (SqlCondList* list : set.lists) list->appliedByProvider = applied && list->handedOutExactly;
}

}  // namespace engine
