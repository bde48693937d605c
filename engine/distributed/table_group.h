// The plan of one text: which neighbours in a join's chain go to their database together, and what
// the database and the engine each do for them.
//
// Of `a, b, c WHERE b.k = a.k AND c.k = b.k AND c.x LIKE 'x%'`, with a in one database and b and c
// in another, b and c are one group. `b.k = a.k` is its key, which becomes an IN list for each
// block of a's rows; `c.k = b.k` is pushed; and the LIKE is left to the engine.
#pragma once

#include "engine/distributed/target.h"
#include "engine/exec/join_table.h"

namespace engine {

struct TableGroup {
  struct Member {
    const SqlTableNode* table;
    SqlLogicExp* on;  // null: it is only listed
    bool outer;
  };
  struct Output {
    int slot;
    SqlValExp* expression;     // a select item or an order key; or else
    const SqlColNode* column;  // a column of a table

    // The column whose values are selected as they are, or null.
    const SqlColNode* source() const {
      return !expression                                   ? column
             : expression->evalClass == EvalClass::kColumn ? expression->column()
                                                           : nullptr;
    }
    bool isAsStored() const { return source() && source()->traits & kColumnReadAsStored; }
  };

  // Takes the table at the place `first` of `query`, and all that can follow it.
  TableGroup(SqlStmtNode& query, int first);

  bool pushes(Step step) const { return takenOver & step; }
  // Whether each row of the text is one of the query's, and in its order.
  bool givesRowsOfQuery() const;

  // Two ways to a shorter text: the steps after the join stay with the engine, or the longer half
  // of the conditions does.
  void takeOverNothing();
  void sendFewerConditions();
  // Leaves one that is to be sent to the engine.
  void testHere(SqlLogicExp* conjunct);

  SqlStmtNode& query;
  Target target;
  std::vector<Member> members;
  SqlStmtNode* last;  // the statement of the last member, in whose layout the rows are
  int firstSlot;      // those before it are the earlier tables'

  // The group is one table, on the inner side of a LEFT JOIN with the earlier ones.
  bool keepsUnmatched = false;
  std::vector<JoinKeys::Equality> keys;      // the engine pairs rows by all of them,
  std::vector<JoinKeys::Equality> sentKeys;  // and the database is sent these
  SqlLogicExp* pushdownExp = nullptr;
  bool readsOuterRow = false;             // as `pushdownExp` may, so that a block is one row
  SqlLogicExp* pushdownForRow = nullptr;  // what a text for one row may have besides
  SqlLogicExp* restOfMatch = nullptr;     // the rest of what makes a match
  SqlLogicExp* afterJoin = nullptr;       // also tests the rows without a match
  bool isIncomplete = false;  // the text lacks conditions, which the rows are yet to meet

  // kStepSetFunctions stands for the whole select list.
  uint32_t takenOver = 0;
  std::vector<Output> outputs;

 private:
  SqlStmtNode& statementAt(int place) const;
  bool tryAddTable(int place, std::vector<SqlLogicExp*>& conditions);
  bool isPairedHere(const SqlStmtNode& statement, const std::vector<SqlLogicExp*>& conditions);
  void generateSplitExpression(SqlLogicExp* conjunct, bool isOnlyOne);
  bool addKey(const SqlCond* cond);
  bool addComputedKey(SqlLogicExp* conjunct, bool isSent, bool isOnlyOne);
  void askForSameRows();
  void chooseSteps();
  bool canPushSelectList();
  bool canPushOrder();
  void chooseOutputs();

  XmTree tree_;
};

}  // namespace engine
