// How many rows the steps of a join may have to look at, by the sizes of its tables and by how many
// different values their columns have.
//
// The engine keeps no such numbers. Where it reads the tables itself, it looks at the first rows of
// each. Of another table its indexes tell a little.
#pragma once

#include <vector>

#include "engine/validate/validation.h"

namespace engine {

class JoinEstimates {
 public:
  // The tables' numbers, in the order in which they are joined.
  using Order = std::vector<int>;

  // `restrictions` has what WHERE demands of each table alone, and `equalities` those between the
  // columns of two.
  JoinEstimates(Validation& v, const SqlStmtNode& stmt,
                const std::vector<SqlLogicExp*>& restrictions,
                const std::vector<SqlCond*>& equalities);

  // Without the rows of the result, which are the same in every order.
  double costOf(const Order& order) const;
  // The cheapest that is found by beginning with each table in turn, and going on with the one that
  // leaves the fewest rows.
  Order findOrder() const;

 private:
  struct Table {
    double rows, matching;         // all of them, and those that meet the table's own conditions
    std::vector<double> distinct;  // values, by the column's number
  };
  // Of the pairs of rows that a condition joins it leaves a share. The engine can look those up, or
  // has to try each pair.
  struct Effect {
    double share;
    bool isLookup;
  };
  struct Link {
    std::vector<int> others;  // the tables that it needs beside its own
    Effect effect;
    // Of an equality, the columns that are equal by it and others: after a.x = b.x AND b.x = c.x,
    // a.x = c.x leaves no fewer rows.
    int set;
  };
  struct Progress {
    std::vector<bool> isJoined;
    double rows = 1, cost = 0;
  };

  void describe(Validation& v, const SqlStmtNode& stmt, const SqlTableNode& node,
                SqlLogicExp* restriction);
  double distinctValues(SqlValExp* exp) const;
  Effect effectOf(const SqlCond& cond, int table) const;
  Effect effectOf(SqlLogicExp* exp, int table) const;
  // The number of rows and the cost after one more table.
  std::pair<double, double> step(const Progress& before, int table) const;

  std::vector<Table> tables_;
  std::vector<std::vector<Link>> links_;  // by table
};

}  // namespace engine
