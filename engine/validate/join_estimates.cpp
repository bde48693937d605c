/*
 * Guesses the rows and the cost of each step of a join, and looks for a cheap order by these
 * guesses. The constructor first gives each table its rows, its matching rows and its columns'
 * distinct values, from usual numbers, indexes or a sample. Only then does it turn the conditions
 * on several tables into links, whose shares are computed from those values. step() puts tables
 * and links together to add one table to a partial join; costOf() runs it over a given order, and
 * findOrder() also chooses the next table by it.
 */
#include "engine/validate/join_estimates.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "engine/provider/capabilities.h"
#include "engine/tree/chains.h"
#include "engine/validate/table_sample.h"

namespace engine {
namespace {

// Where nothing is known: the rows of a table, the values of a column, and the share of the rows
// that meet a condition.
constexpr double kUsualRows = 10'000, kUsualValues = 100, kUsualShare = .3;

std::set<int> tablesIn(SqlNode* root) {
  std::set<int> tables;
  for (const SqlColNode* column : nodesOf<SqlColNode>(root, Reach::kOwnStatement))
    if (column->table && !column->isCorrelated()) tables.insert(column->tableNumber);
  return tables;
}

// The column that an equality sets to something that is the same for all rows; null without one.
const SqlColNode* fixedColumn(const SqlLogicExp& exp) {
  if (!exp.cond || exp.cond->op != kOpEqual) return nullptr;
  // Tried both ways round, so that 7 = a.x finds a.x too. A column of an outer statement also
  // counts as fixed, since tablesIn passes over it.
  for (const auto& [column, other] :
       {std::pair(exp.cond->left, exp.cond->right), {exp.cond->right, exp.cond->left}})
    if (column->evalClass == EvalClass::kColumn && tablesIn(other).empty()) return column->column();
  return nullptr;
}

// Whether it can be decided for a row before the statement runs.
bool canBeTried(SqlLogicExp* exp) {
  return std::ranges::none_of(nodesOf<SqlValNode>(exp),
                              [](const SqlValNode* value) {
                                return value->type == SqlValType::kParam ||
                                       (value->query && value->query->isQuery());
                              }) &&
         std::ranges::none_of(nodesOf<SqlColNode>(exp), &SqlColNode::isCorrelated);
}

}  // namespace

JoinEstimates::JoinEstimates(Validation& v, const SqlStmtNode& stmt,
                             const std::vector<SqlLogicExp*>& restrictions,
                             const std::vector<SqlCond*>& equalities)
    : tables_(stmt.tables.size()), links_(stmt.tables.size()) {
  // Every table must be described before the links are made, because effectOf reads the distinct
  // values of both sides.
  for (const SqlTableNode* table : stmt.tables)
    describe(v, stmt, *table, restrictions[table->number]);
  // Columns that are equal, be it by way of others, belong to the same set.
  std::map<std::pair<int, int>, int> sets;
  const auto setOf = [&](const SqlValExp* side) {
    const SqlColNode& column = *side->column();
    return sets.try_emplace({column.tableNumber, column.columnNumber}, sets.size()).first->second;
  };
  for (const SqlCond* cond : equalities) {
    const int left = setOf(cond->left), right = setOf(cond->right);
    // Everything in the right set moves to the left one. After a.x = b.x both are in set 0; b.x =
    // c.x gives c.x number 2, then changes it to 0.
    for (auto& [column, set] : sets)
      if (set == right) set = left;
  }
  for (SqlLogicExp* conjunct : conjunctsOf(stmt.where)) {
    const std::set<int> tables = tablesIn(conjunct);
    if (tables.size() < 2) continue;
    const bool isEquality = std::ranges::count(equalities, conjunct->cond);
    const int set = isEquality ? setOf(conjunct->cond->left) : kNotSet;
    for (const int table : tables) {
      // The order isn't known yet, so each table gets the link. step() counts it only when the
      // others are joined, hence just once, at the last of them.
      std::set<int> others = tables;
      others.erase(table);
      links_[table].push_back({{others.begin(), others.end()}, effectOf(conjunct, table), set});
    }
  }
}

void JoinEstimates::describe(Validation& v, const SqlStmtNode& stmt, const SqlTableNode& node,
                             SqlLogicExp* restriction) {
  Table& table = tables_[node.number];
  table.rows = kUsualRows;
  // What is computed before the join is mostly grouped by what joins it.
  table.distinct.assign(node.columns.size(), node.query ? kUsualRows : kUsualValues);
  for (int i = 0; i < node.columns.size(); ++i) {
    if (node.columns[i]->type.code == SQL_BIT) table.distinct[i] = 2;
  }
  for (const SqlIndex* index : node.indexes) {
    const SqlIndexCol& first = *index->front();
    if (first.type == DAM_INDEX_TABLE_STAT) continue;
    double& distinct = table.distinct[first.columnNumber];
    // An index can raise the count but not lower it: a unique one on this column alone to 10,000
    // values, any other that begins with it to 1,000.
    distinct =
        std::max(distinct, index->size() == 1 && !first.nonUnique ? kUsualRows : kUsualRows / 10);
  }

  // Only equalities read the distinct values, so only their columns are counted. The sample's
  // counts follow the order of this list.
  std::vector<const SqlColNode*> compared;
  std::set<int> known;
  for (const SqlCond* cond : nodesOf<SqlCond>(stmt.where, Reach::kOwnStatement)) {
    if (cond->op != kOpEqual) continue;
    for (SqlValExp* side : {cond->left, cond->right})
      for (const SqlColNode* column : nodesOf<SqlColNode>(side, Reach::kOwnStatement))
        if (column->table == &node && !column->isCorrelated() &&
            known.insert(column->columnNumber).second)
          compared.push_back(column);
  }
  // Between two tables there is little to choose.
  const bool isSampled = stmt.tables.size() > 2 && !node.query && node.flags & kTableBase &&
                         joinsByAnyCondition(v.connection);
  const std::vector<SqlLogicExp*> conditions = conjunctsOf(restriction);
  SqlLogicExp* tried = nullptr;
  for (SqlLogicExp* conjunct : conditions)
    if (canBeTried(conjunct))
      tried = makeLogicExpression(v.tree, SqlLogicType::kAnd, tried, conjunct);
  const auto sample =
      isSampled ? sampleTable(v.hstmt, v.tree, node, compared, tried) : std::nullopt;
  double share = 1;
  if (sample) {
    // At least one row, because step() divides by this number.
    table.rows = std::max(sample->rows, 1.0);
    for (size_t i = 0; i < compared.size(); ++i)
      table.distinct[compared[i]->columnNumber] = sample->distinct[i];
    share = sample->share;
  }
  // Without a sample the shares multiply: of 10,000 rows, a.x = 7 with 100 values and a.y > 3
  // leave .01 * .3, which is 30 rows. With one, the conditions that were tried are in its share
  // already, and only the others multiply.
  for (SqlLogicExp* conjunct : conditions) {
    const SqlColNode* const fixed = fixedColumn(*conjunct);
    const double usual = fixed ? 1 / table.distinct[fixed->columnNumber] : kUsualShare;
    if (!sample || !canBeTried(conjunct))
      share *= usual;
    else if (fixed && !sample->isWhole)  // the value is hardly among the first rows
      share = std::min(share, usual);
    // The rows that match have one value here, so for a.x = 7 AND a.x = b.x the join goes by the
    // values of b.x. This must come after the old count was used above; a second equality on the
    // column then takes nothing more away.
    if (fixed) table.distinct[fixed->columnNumber] = 1;
  }
  table.matching = table.rows * share;
}

double JoinEstimates::distinctValues(SqlValExp* exp) const {
  double most = 1;
  for (const SqlColNode* column : nodesOf<SqlColNode>(exp, Reach::kOwnStatement))
    if (column->table && !column->isCorrelated())
      most = std::max(most, tables_[column->tableNumber].distinct[column->columnNumber]);
  return most;
}

JoinEstimates::Effect JoinEstimates::effectOf(const SqlCond& cond, int table) const {
  const std::set<int> left = tablesIn(cond.left);
  std::set<int> right = tablesIn(cond.right);
  right.merge(tablesIn(cond.third));
  const auto isAlone = [&](const std::set<int>& side, const std::set<int>& other) {
    return side == std::set{table} && !other.contains(table);
  };
  // By a.x = b.y + 1 the rows of either table can be looked up; by a.x = b.y + a.z those of
  // neither, as the right side needs both.
  const bool isSided = isAlone(left, right) || isAlone(right, left);
  if (cond.op == kOpEqual)
    return {1 / std::max(distinctValues(cond.left), distinctValues(cond.right)), isSided};
  const bool isRange = cond.op & kOpOrder && !(cond.op & kOpNot);
  if (!isRange) return {kUsualShare, false};
  // A range has mostly two ends that are close together, and may be written as two comparisons.
  constexpr double kShareOfEnd = .1;
  // BETWEEN gets .01, the same as two comparisons of .1 each once they are multiplied.
  return {cond.op & kOpBetween ? kShareOfEnd * kShareOfEnd : kShareOfEnd, isSided};
}

JoinEstimates::Effect JoinEstimates::effectOf(SqlLogicExp* exp, int table) const {
  if (exp->cond) return effectOf(*exp->cond, table);
  // An OR can be looked up only if each operand can, so it begins with true; for AND one is
  // enough. NOT is taken to leave all pairs.
  Effect whole{1, exp->type == SqlLogicType::kOr};
  if (exp->type == SqlLogicType::kNot) return whole;
  double failing = 1;
  for (SqlLogicExp* operand : chainOperands(exp, exp->type)) {
    const Effect effect = effectOf(operand, table);
    failing *= 1 - effect.share;
    whole.share *= effect.share;
    whole.isLookup = exp->type == SqlLogicType::kOr ? whole.isLookup && effect.isLookup
                                                    : whole.isLookup || effect.isLookup;
  }
  // With two operands of .1 each, .9 * .9 = .81 of the pairs fail both, so .19 are left.
  if (exp->type == SqlLogicType::kOr) whole.share = 1 - failing;
  return whole;
}

// No condition leaves less than a key does: one row of the table for each joined one. The table
// isn't read if there are no rows to join it to.
std::pair<double, double> JoinEstimates::step(const Progress& before, int table) const {
  const auto& [all, matching, distinct] = tables_[table];
  // The first narrows the pairs to be looked at. The second drops rows only after they were tried,
  // so it lessens the result but not the cost of this step.
  double found = 1, passed = 1;
  std::map<int, double> equalities;  // by their set, which counts once
  for (const auto& [others, effect, set] : links_[table]) {
    if (!std::ranges::all_of(others, [&](int other) { return before.isJoined[other]; })) continue;
    if (set == kNotSet)
      (effect.isLookup ? found : passed) *= effect.share;
    else
      equalities[set] = std::max(equalities[set], effect.share);
  }
  for (const auto& [set, share] : equalities) found *= share;
  // Shares of .01 and .001 make .00001, which a table of 10,000 rows raises to .0001.
  const double pairs = before.rows * matching * std::max(found, 1 / all);
  // A lookup for each row so far, one reading of the table, and the pairs. A first table with 100
  // matching rows costs 1 + 100 + 100 = 201.
  const double cost = before.rows + std::min(before.rows, 1.0) * matching + pairs;
  return {pairs > 0 ? std::max(pairs * passed, 1.0) : 0, before.cost + cost};
}

double JoinEstimates::costOf(const Order& order) const {
  Progress joined{std::vector<bool>(tables_.size())};
  for (const int table : order) {
    std::tie(joined.rows, joined.cost) = step(joined, table);
    joined.isJoined[table] = true;
  }
  return joined.cost - joined.rows;
}

JoinEstimates::Order JoinEstimates::findOrder() const {
  const int count = static_cast<int>(tables_.size());
  Order best;
  double leastCost = INFINITY;
  for (int start = 0; start < count; ++start) {
    Order order;
    Progress joined{std::vector<bool>(count)};
    for (int next = start; next != kNotSet;) {
      std::tie(joined.rows, joined.cost) = step(joined, next);
      joined.isJoined[next] = true;
      order.push_back(next);
      next = kNotSet;
      std::pair<double, double> least;
      for (int table = 0; table < count; ++table) {
        if (joined.isJoined[table]) continue;
        const auto after = step(joined, table);
        // Pairs compare by rows first, and by cost where these are equal; a full tie keeps the
        // lower number.
        if (next != kNotSet && after >= least) continue;
        least = after;
        next = table;
      }
    }
    const double cost = costOf(order);
    if (cost >= leastCost) continue;
    leastCost = cost;
    best = std::move(order);
  }
  return best;
}

}  // namespace engine
