// The strategies that order the tables of a join. Each gives tables relative numbers, lower first,
// and tells whether every table has got one; some leave a part of their work to the next.
// `orderByStrategies` in join_order.cpp tries them in turn.
#pragma once

#include <optional>
#include <vector>

#include "engine/validate/join_order_trace.h"
#include "engine/validate/validation.h"

namespace engine {

struct JoinOrderTableInfo {
  SqlTableNode* table;
  SqlLogicExp* restriction = nullptr;  // what WHERE demands of this table alone
  SqlCond* searchCond = nullptr;       // one of those conditions that an index serves
  SqlIndexCol* searchIndex = nullptr;
};

// Above 0 when `a` is the better table to start from.
int compareSearches(const JoinOrderTableInfo& a, const JoinOrderTableInfo& b);

class JoinStrategies {
 public:
  // `tables` are those of `stmt`, in the order of their numbers; `joinConds` are the equalities
  // between two of them.
  JoinStrategies(Validation& v, const SqlStmtNode& stmt, std::vector<JoinOrderTableInfo> tables,
                 const std::vector<SqlCond*>& joinConds);

  bool orderTablesWithStarJoinInfo();
  bool orderTablesWithSearchCondition(int best);
  bool orderTablesWithForeignKeyInfo();
  bool orderTablesWithIndexedJoinCondition();
  bool orderTablesWithJoinCondition();
  void placeUndecidedLast();

 private:
  using Verdict = JoinVerdict;
  // A join condition as one of its tables sees it: its own column, and the index that this leads.
  struct Link {
    const SqlColNode* column;
    const SqlIndexCol* index;
  };
  // A foreign key whose primary key is of a table of the join.
  struct Relation {
    SqlTableNode primary, foreign;
  };

  int& order(int table) const { return tables_[table].table->processOrder; }
  bool isSet(int table) const { return order(table) != kNotSet; }
  const std::vector<Link>& links(int from, int to) const { return links_[from * count_ + to]; }

  void setOrder(int table, int number, const char* role);
  void resetOrders();
  int countUndecided() const;
  bool isDecidedBy(const char* strategy) const;
  int startingMaxOrder() const;

  const std::vector<Relation>& relations();
  bool checkJoinCondition(int pivot, int candidate, bool verifyIndex) const;
  bool checkJoinConditionWithOuterTables(int a, int b) const;
  Verdict getOrderWithJoinCondition(int a, int b) const;
  Verdict getOrderWithIndexes(int a, const SqlIndexCol& ofA, int b, const SqlIndexCol& ofB) const;
  Verdict getOrderWithForeignKeyInfo(int a, int b) const;
  std::optional<int> relax(Verdict (JoinStrategies::*rule)(int, int) const, const char* strategy,
                           const char* pivotNote);
  int findFactTable(std::vector<bool>& isDimension);
  void placeDimensions(int fact, const std::vector<bool>& isDimension, int& next);
  int findStart() const;

  Validation& v_;
  const std::vector<JoinOrderTableInfo> tables_;
  const int count_;
  const JoinOrderTrace trace_;
  const bool verifyIndex_;
  std::vector<std::vector<Link>> links_;  // for each pair of tables
  std::optional<std::vector<Relation>> relations_;
  bool hasKeyRows_ = false;
  // For each pair of tables, whether the first has the key that the second refers to.
  std::vector<bool> isReferenced_;
};

}  // namespace engine
