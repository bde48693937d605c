// Finds the column that a reference means. Tables are tried in written order, so that neither an
// index nor a hint can change the answer, and the first that has the name wins.
#include "engine/base/strings.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

struct Candidate {
  const Scope* scope;
  SqlTableNode* table;
};

// The tables that a qualifier can mean, from the inside out. A table's own name counts behind its
// alias only when no table in sight goes by that name, and only one has it: in a self-join, the
// nearest would be the wrong one as often as not.
std::vector<Candidate> tablesNamed(const Scope& innermost, const SqlTableNode& qualifier) {
  std::vector<Candidate> visible, hidden;
  for (const Scope* scope = &innermost; scope; scope = scope->outer) {
    for (SqlTableNode* table : scope->tables) {
      if (!haveSameSchema(qualifier, *table)) continue;
      if (sameName(qualifier.name, table->visibleName())) {
        visible.push_back({scope, table});
      } else if (sameName(qualifier.name, table->name)) {
        hidden.push_back({scope, table});
      }
    }
  }
  // Further out than the query around this one, none can be meant.
  const Scope* const outer = innermost.mayUseOuter ? innermost.outer : nullptr;
  const auto isInReach = [&](Candidate c) { return c.scope == &innermost || c.scope == outer; };
  if (visible.empty() && std::ranges::count_if(hidden, isInReach) > 1) {
    failWithState("42000",
                  formatted("%ls can be the table %ls or %ls. Write the one that is meant.",
                            qualifier.name, hidden[0].table->alias, hidden[1].table->alias));
  }
  return visible.empty() ? hidden : visible;
}

}  // namespace

bool haveSameSchema(const SqlTableNode& a, const SqlTableNode& b) {
  auto agree = [](WideText x, WideText y) { return x.empty() || y.empty() || sameName(x, y); };
  return agree(a.qualifier, b.qualifier) && agree(a.owner, b.owner);
}

void bindColumn(SqlColNode& reference, SqlTableNode& table, SqlColNode& column, uint16_t usage) {
  column.usage |= usage;
  column.isOnlyCounted = false;
  reference.usage = usage;
  reference.table = &table;
  reference.tableNumber = table.number;
  reference.columnNumber = column.columnNumber;
  reference.type = column.type;
  reference.userData = column.userData;
  reference.operatorSupport = column.operatorSupport;
  reference.traits = column.traits;
  reference.pseudoColumn = column.pseudoColumn;
  reference.columnType = column.columnType;
}

bool validateColumn(Validation& v, const Scope& scope, SqlColNode& reference, uint16_t usage,
                    bool mayBeCorrelated) {
  // Only the query directly around this one lends its columns. A qualifier that names a table
  // further out is found by tablesNamed, and then refused.
  const Scope* outer = mayBeCorrelated && scope.mayUseOuter ? scope.outer : nullptr;
  auto bindIn = [&](const Scope* owner, SqlTableNode* table) {
    if (owner != &scope && owner != outer) return false;
    SqlColNode* column = findTableColumn(v, *table, reference.name);
    if (!column) return false;
    // To the outer query, a column that a subquery reads is one that a condition needs.
    bindColumn(reference, *table, *column, owner == outer ? +kUsedInCondition : usage);
    if (owner == outer) {
      TRACE(TM_INFORMATION,
            "dam_validate_col_with_parent_stmt() Found Correlated column reference");
      reference.outerStmt = &outer->stmt;
      scope.stmt.flags |= kStmtCorrelated;
    }
    return true;
  };
  if (reference.qualifier) {
    return std::ranges::any_of(tablesNamed(scope, *reference.qualifier),
                               [&](Candidate c) { return bindIn(c.scope, c.table); });
  }
  for (const Scope* owner : {&scope, outer}) {
    if (owner &&
        std::ranges::any_of(owner->tables, [&](auto* table) { return bindIn(owner, table); })) {
      return true;
    }
  }
  return false;
}

std::vector<SqlTableNode*> tablesOfStar(const Scope& scope, const SqlColNode& star) {
  if (!star.qualifier) return scope.tables;
  const std::vector<Candidate> candidates = tablesNamed(scope, *star.qualifier);
  if (candidates.empty() || candidates.front().scope != &scope) {
    fail(Message::ColumnNotFound, std::u16string(star.qualifier->name) + u".*");
  }
  return {candidates.front().table};
}

}  // namespace engine
